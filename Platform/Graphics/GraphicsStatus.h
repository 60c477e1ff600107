// The result of a call of the graphics layer. Negative values are failures.
//
// The numbers are those that graphics drivers commonly use. They reach hosts as the codes of system errors.
#pragma once

#include <cstdint>
#include <string>

namespace NmPlatform {

enum class SmGraphicsStatus : std::int32_t {
    Ok = 0,
    False = 1,  // Not a failure: a fence has not been reached yet.
    Failed = static_cast<std::int32_t>(0x80004005),
    OutOfMemory = static_cast<std::int32_t>(0x8007000E),
    InvalidArgument = static_cast<std::int32_t>(0x80070057),
    NotFound = static_cast<std::int32_t>(0x887A0002),
    DeviceRemoved = static_cast<std::int32_t>(0x887A0005),
    NotCurrentlyAvailable = static_cast<std::int32_t>(0x887A0022),
};

constexpr bool Failed(SmGraphicsStatus status) { return static_cast<std::int32_t>(status) < 0; }

// Returns a sentence for the statuses above, and a text with the number for any other value.
std::string GetStatusText(SmGraphicsStatus status);

}  // namespace NmPlatform
