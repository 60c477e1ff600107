// Decides where MoveTo goes, given the server's answer to a "goto" at the wanted time. That answer is the last record
// that begins at or before the time, or else the first record. Times are milliseconds since 1970, and any values are
// allowed. The functions are thread-safe and do not throw.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>

#include "Toolkits/ImageServer/Settings.h"
#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmToolkit {

// Returns the time at which the response's last packet ends, or 0 if the packet does not tell.
std::int64_t GetResponseEndTime(const NmImageServer::CmMediaResponse& response, SmImageServerMediaType type);

struct SmGotoAnswer {
    std::int64_t previous, current, next;  // begin times; a missing neighbor has the current time
    std::int64_t end;                      // of the record itself
    bool isPastData;                       // The wanted time is after both `next` and the record's data.
};

enum class SmMoveToChoice { GiveUp, Keep, GoToPrevious, GoToNext };

SmMoveToChoice ChooseRecord(std::int64_t time, MoveToMode mode, const SmGotoAnswer& answer);

}  // namespace NmToolkit
