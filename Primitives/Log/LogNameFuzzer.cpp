// Parses the names of log files. The first line of the input is the prefix, and the rest is the name.
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "Primitives/Log/LogFormat.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string input(reinterpret_cast<const char*>(data), size);
    const std::size_t lineEnd = input.find('\n');
    if (lineEnd == std::string::npos) return 0;
    const std::string prefix = input.substr(0, lineEnd);
    const auto name = NmLog::ParseLogFileName(prefix, input.substr(lineEnd + 1));
    if (!name) return 0;
    const auto again = NmLog::ParseLogFileName(prefix, NmLog::FormatLogFileName(prefix, *name));
    if (!again || again->number != name->number || again->day != name->day) std::abort();
    return 0;
}
