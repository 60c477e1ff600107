// What the operating system reports about the processor. Both functions return nothing if it cannot be read.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace NmHardwareInformation {

// Times since the system started, summed over all cores, in a unit of the system's choice.
struct SmProcessorTimes {
    std::uint64_t idle = 0;
    std::uint64_t total = 0;  // Includes the idle time.
};

std::optional<SmProcessorTimes> ReadProcessorTimes();
std::optional<std::string> GetProcessorName();

}  // namespace NmHardwareInformation
