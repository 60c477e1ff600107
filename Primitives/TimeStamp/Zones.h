// Time zones as this module's own sources see them; everyone else uses TimeStamp.h and TimeZone.h.
// Threads: any. Failures: the functions answer false.
#pragma once

#include <absl/time/time.h>

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

namespace NmTimeStamp {

// The zone that the machine keeps its time in. A change of it shows within a second.
absl::TimeZone GetMachineZone();
// Knows the names of the system's zone data and those of Windows. False leaves the zone alone.
[[nodiscard]] bool FindZone(const std::string& name, absl::TimeZone& zone);

// As FindZone, or the machine's zone for any other name.
absl::TimeZone GetZone(const std::string& name);

// Offsets count in whole minutes, because the texts that carry them cannot tell seconds. (Before zones were introduced,
// each town had a time of its own, such as 50 minutes and 20 seconds ahead of UTC.)
// West of Greenwich the first hours of 1601 come before the calendar begins and keep UTC.
[[nodiscard]] bool UtcToLocal(const absl::TimeZone& zone, std::uint64_t utcTicks, std::uint64_t& localTicks);
// Both the hour that a clock change skips and the one that it repeats count as daylight time.
[[nodiscard]] bool LocalToUtc(const absl::TimeZone& zone, std::uint64_t localTicks, std::uint64_t& utcTicks);

// The system error that callers expect below the errors of this module, though no system call failed.
NmError::CmSystemError MakeRangeError(const std::string& location, const char* message);

}  // namespace NmTimeStamp
