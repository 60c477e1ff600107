// Reports whether the machine allows only approved cryptography (FIPS mode). Each call queries the system.
//
// Thread-safe. If the system cannot say, the mode counts as off.
#pragma once

#include <optional>

namespace NmCommon {

bool IsFipsModeEnabled();

// For tests (Testing/FipsMode.h): makes IsFipsModeEnabled return the given value, or ask the system again if there is
// none. Returns the previous replacement.
std::optional<bool> ReplaceFipsMode(std::optional<bool> enabled);

}  // namespace NmCommon
