// The events that report the work of retention. All of their strings are in one table.
#pragma once

#include <cstdint>
#include <string>

#include "Database/Workers/Requests.h"

namespace NmDatabase {

// What the messages name. Each uses only some of it.
struct SmRetentionSubject {
    NmFile::CmDirectory bank;
    std::string storageId;
    std::string name;
    std::string archiveSource;
    NmTimeStamp::CmTimeSpan maxAge{};
    std::uint64_t bytes = 0;          // The limit of size or of free space that was reached.
    const char* spaceLimitName = "";  // "delete" or "archive"
    const char* reason = "";          // A further sentence, after a blank.
};

// Returns the event of the given id, which must be one that begins an archiving, a move or a deletion, together with
// the events for its success and its failure.
SmArchiveTableWork DescribeWork(SmEventId begun, const SmRetentionSubject& subject);

}  // namespace NmDatabase
