// Calendar times as TimeStamp.h and TimeZone.h share them: fields, the locale's text, and the text of the compiler.
// Threads: any. Failures: none, except that ReadBuildTime throws as CmTimeStamp::Set.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {

// The fields in UTC or in the machine's zone. False when the stamp has none there.
[[nodiscard]] bool GetCalendarTime(const CmTimeStamp& stamp, bool utc, SmSystemTime& time);

// The time in that zone as the current locale writes it; "--/--/-- --:--:--" where it has none.
std::string MakeLocaleText(std::uint64_t utcTicks, const absl::TimeZone& zone);

// Of __DATE__ and __TIME__, "Sep  7 2021" and "10:36:59", as local time.
CmTimeStamp ReadBuildTime(const char* date, const char* time);

}  // namespace NmTimeStamp
