// Reports the faults that a recorder lives with, to its log and to OSTRAKIT_DEBUG. A fault that lasts is reported once,
// and again when its cause changes or after it was cleared.
//
// Not thread-safe. Nothing throws, because a log that fails must not stop a recording.
#pragma once

#include <map>
#include <string>

#include "Toolkits/Framework/Log/LogEventWriter.h"

namespace NmToolkit {

class CmFaultReporter {
public:
    // The log must outlive this object.
    explicit CmFaultReporter(CmLogEventWriter& log) : mLog(log) {}

    // The id and the text are those of the log event, and the cause becomes its variable "error".
    void Report(const char* id, const char* text, const std::string& cause) noexcept;
    // Call this in an exception handler. The cause is the exception with its inner errors.
    void ReportException(const char* id, const char* text) noexcept;
    void Clear(const char* id) noexcept;

private:
    CmLogEventWriter& mLog;
    std::map<std::string, std::string> mCauses;  // By event id.
};

}  // namespace NmToolkit
