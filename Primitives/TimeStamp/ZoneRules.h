// The rules of a time zone for one year, told by its offsets and the two times at which its clocks change, and
// conversions by them. Without rules the conversions use the machine's zone, whose data know every year's own rules.
//
// Threads: any. Failures: the functions answer false.
#pragma once

#include <cstdint>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmTimeStamp {

struct SmTimeZoneInfo {
    // Minutes. UTC is local time, plus bias, plus the bias of the time of the year.
    std::int32_t bias = 0, standardBias = 0, daylightBias = 0;
    // When standard and daylight time begin, by the clock that runs until then: `day` counts the `dayOfWeek` of the
    // month, 5 being the last one. Month 0: the clocks never change.
    SmSystemTime standardDate, daylightDate;
};

// -1, 0 or 1 for a time before, at or after such a date in its year. With a dayOfWeek of 7 or more the rule's day is
// the day of the month.
int CompareTransitionDate(const SmSystemTime& time, const SmSystemTime& rule);

[[nodiscard]] bool UtcToLocalFileTime(const CmTimeStamp& stamp, std::uint64_t& localTicks, const SmTimeZoneInfo* zone);
[[nodiscard]] bool LocalToUtcFileTime(std::uint64_t localTicks, std::uint64_t& utcTicks);
[[nodiscard]] bool LocalSystemTimeToUtc(const SmTimeZoneInfo* zone, const SmSystemTime& local, SmSystemTime& utc);

}  // namespace NmTimeStamp
