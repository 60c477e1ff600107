/*
 * Turns a status into text: a fixed sentence for each named value, and otherwise a text built from
 * the number.
 */
#include "Platform/Graphics/GraphicsStatus.h"

#include <cstdio>

namespace NmPlatform {

std::string GetStatusText(SmGraphicsStatus status) {
    switch (status) {
        case SmGraphicsStatus::Ok:
            return "The operation completed successfully.";
        case SmGraphicsStatus::False:
            return "The operation has not completed yet.";
        case SmGraphicsStatus::Failed:
            return "Unspecified error";
        case SmGraphicsStatus::OutOfMemory:
            return "Not enough memory is available to complete this operation.";
        case SmGraphicsStatus::InvalidArgument:
            return "The parameter is incorrect.";
        case SmGraphicsStatus::NotFound:
            return "The object was not found.";
        case SmGraphicsStatus::DeviceRemoved:
            return "The graphics device has been removed.";
        case SmGraphicsStatus::NotCurrentlyAvailable:
            return "The resource is not currently available.";
    }
    constexpr std::uint32_t DispatchErrorBase = 0x80040200, LastDispatchError = 0x8004FFFF;
    // Unsigned, so that failures, which are negative, compare and print as their usual hexadecimal
    // codes.
    const auto code = static_cast<std::uint32_t>(status);
    // The base itself is excluded: 0x80040201 gives number 1, while 0x80040200 is reported as
    // unknown.
    if (code > DispatchErrorBase && code <= LastDispatchError)
        return "IDispatch error #" + std::to_string(code - DispatchErrorBase);
    // The longest text takes 16 characters, 8 digits and the terminating null, 25 bytes in all.
    char text[32];
    std::snprintf(text, sizeof text, "Unknown error 0x%X", code);
    return text;
}

}  // namespace NmPlatform
