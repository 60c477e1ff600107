// Days of the local calendar. Day arithmetic does not use clock time, so daylight saving changes do not affect it.
//
// These are value types. Failures: NmError::CmError for a day outside the years 1601 to 30827.
#pragma once

#include <compare>
#include <cstdint>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmSchedule {

struct SmDay {
    explicit SmDay(std::int64_t daysSince1601);
    static SmDay Of(NmTimeStamp::CmTimeStamp stamp);
    // Returns the first day of the month that is `months` months later.
    SmDay AddMonths(std::int64_t months) const;
    SmDay AddDays(std::int64_t days) const { return SmDay(number + days); }
    int GetDaysInMonth() const;

    // Returns the day's midnight, or the first instant after it if a clock change skips midnight.
    NmTimeStamp::CmTimeStamp GetStart() const;
    // Returns a time of day. On the day of a clock change it follows the wall clock, but a time from 02:00 to 03:59 may
    // become 03:00.
    NmTimeStamp::CmTimeStamp GetTime(NmTimeStamp::CmTimeSpan sinceMidnight) const;

    auto operator<=>(const SmDay& other) const { return number <=> other.number; }
    bool operator==(const SmDay& other) const { return number == other.number; }

    std::int64_t number;  // Days since 1601-01-01, which was a Monday.
    int year, month, day;
    int weekday;  // 0 is Monday and 6 is Sunday.
};

}  // namespace NmSchedule
