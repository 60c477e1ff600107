// Whether the machine admits approved cryptography only (FIPS mode). Asks the system at every call.
// Threads: any. Failures: a system that cannot tell counts as not in that mode.
#pragma once

namespace NmCommon {

bool IsFipsModeEnabled();

}  // namespace NmCommon
