// Time zone lookups for use inside this module. Other code uses TimeStamp.h and TimeZone.h.
//
// Thread-safe. The functions return false on failure.
#pragma once

#include <absl/time/time.h>

#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"

namespace NmTimeStamp {

// Returns the machine's time zone. A change is noticed within a second.
absl::TimeZone GetMachineZone();
// Accepts tz database names and Windows names. Returns false and leaves the zone unchanged for other names.
[[nodiscard]] bool FindZone(const std::string& name, absl::TimeZone& zone);

// Like FindZone, but returns the machine's zone for an unknown name.
absl::TimeZone GetZone(const std::string& name);

// Offsets are whole minutes, because the string formats cannot express seconds. This matters only for historical local
// mean times, such as UTC+00:50:20. West of Greenwich, the first hours of 1601 would fall before the start of the
// calendar, so they stay in UTC.
[[nodiscard]] bool UtcToLocal(const absl::TimeZone& zone, std::uint64_t utcTicks, std::uint64_t& localTicks);
// Both the hour that a clock change skips and the hour that it repeats are treated as daylight time.
[[nodiscard]] bool LocalToUtc(const absl::TimeZone& zone, std::uint64_t localTicks, std::uint64_t& utcTicks);

// Creates the system error that callers expect as the cause of this module's errors, although no system call failed.
NmError::CmSystemError MakeRangeError(const std::string& location, const char* message);

}  // namespace NmTimeStamp
