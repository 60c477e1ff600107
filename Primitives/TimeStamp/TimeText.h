// Calendar helpers that TimeStamp.h and TimeZone.h share.
//
// Thread-safe. Only ReadBuildTime throws, like CmTimeStamp::Set.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {

// Computes the fields in UTC or in the machine's zone. Returns false if the time is out of range there.
[[nodiscard]] bool GetCalendarTime(const CmTimeStamp& stamp, bool utc, SmSystemTime& time);

// Formats the time in that zone in the current locale, or returns "--/--/-- --:--:--" if it is out of range.
std::string MakeLocaleText(std::uint64_t utcTicks, const absl::TimeZone& zone);

// Parses the strings of __DATE__ and __TIME__, such as "Sep  7 2021" and "10:36:59", as local time.
CmTimeStamp ReadBuildTime(const char* date, const char* time);

}  // namespace NmTimeStamp
