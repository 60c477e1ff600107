// Formats the names and lines of log files. See doc/log-files.md.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmLog {

struct SmLogFileName {
    std::uint16_t year = 0;
    std::uint16_t month = 0;
    std::uint16_t day = 0;
    std::uint32_t number = 0;  // Starts at 1 on each date.
};

std::string FormatLogFileName(const std::string& prefix, const SmLogFileName& name);
// Returns nothing if the file does not belong to the log with this prefix. The date is not validated.
std::optional<SmLogFileName> ParseLogFileName(const std::string& prefix, const std::string& text);

std::string FormatLogEntry(const NmTimeStamp::CmTimeStamp& time, std::uint32_t threadId, const std::string& level,
                           const std::string& message);
// Returns the level of the entry that begins with this line, or nothing if the line continues another entry.
std::optional<std::string_view> ReadLogLevel(std::string_view line);
// Returns the entry as it is stored. Every line break becomes CR LF, including the optional leading one.
std::string EncodeLogEntry(const std::string& entry, bool newLineFirst);

}  // namespace NmLog
