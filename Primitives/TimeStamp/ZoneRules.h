// The rules of a time zone for one year, given by its offsets and its two clock changes, and conversions that use them.
// Without rules, the conversions use the machine's zone, whose data covers every year.
//
// Thread-safe. The functions return false on failure.
#pragma once

#include <cstdint>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmTimeStamp {

struct SmTimeZoneInfo {
    // In minutes. UTC is the local time plus bias, plus either standardBias or daylightBias.
    std::int32_t bias = 0, standardBias = 0, daylightBias = 0;
    // The starts of standard and daylight time, in the local time that applies just before each. `day` selects the n-th
    // `dayOfWeek` of the month, where 5 means the last. A month of 0 means that the clocks never change.
    SmSystemTime standardDate, daylightDate;
};

// Returns -1, 0 or 1 if the time is before, at or after the rule's date in the same year. If the rule's dayOfWeek is 7
// or more, its day is the day of the month.
int CompareTransitionDate(const SmSystemTime& time, const SmSystemTime& rule);

[[nodiscard]] bool UtcToLocalFileTime(const CmTimeStamp& stamp, std::uint64_t& localTicks, const SmTimeZoneInfo* zone);
[[nodiscard]] bool LocalToUtcFileTime(std::uint64_t localTicks, std::uint64_t& utcTicks);
[[nodiscard]] bool LocalSystemTimeToUtc(const SmTimeZoneInfo* zone, const SmSystemTime& local, SmSystemTime& utc);

}  // namespace NmTimeStamp
