// The names and lines of log files: doc/log-files.md.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmLog {

struct SmLogFileName {
    std::uint16_t year = 0;
    std::uint16_t month = 0;
    std::uint16_t day = 0;
    std::uint32_t number = 0;  // from 1 for each date
};

std::string FormatLogFileName(const std::string& prefix, const SmLogFileName& name);
// Empty for files that are no part of the log with this prefix. Whether the date exists is not checked.
std::optional<SmLogFileName> ParseLogFileName(const std::string& prefix, const std::string& text);

std::string FormatLogEntry(const NmTimeStamp::CmTimeStamp& time, std::uint32_t threadId, const std::string& level,
                           const std::string& message);
// The entry as it is stored: every line end becomes CR LF, also the one that may come first.
std::string EncodeLogEntry(const std::string& entry, bool newLineFirst);

}  // namespace NmLog
