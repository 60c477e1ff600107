// Texts of calendar times that TimeStamp.h and TimeZone.h share, and the one that the compiler writes.
// Threads: any. Failures: none, except that ReadBuildTime throws as CmTimeStamp::Set.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {

// The time in that zone as the current locale writes it; "--/--/-- --:--:--" where it has none.
std::string MakeLocaleText(std::uint64_t utcTicks, const absl::TimeZone& zone);

// Of __DATE__ and __TIME__, "Sep  7 2021" and "10:36:59", as local time.
CmTimeStamp ReadBuildTime(const char* date, const char* time);

}  // namespace NmTimeStamp
