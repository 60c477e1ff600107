// Reports whether the machine allows only approved cryptography (FIPS mode). Each call queries the system.
//
// Thread-safe. If the system cannot say, the mode counts as off.
#pragma once

namespace NmCommon {

bool IsFipsModeEnabled();

}  // namespace NmCommon
