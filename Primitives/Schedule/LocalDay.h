// Days of the local calendar. Stepping from day to day never goes through clock time, which clock changes disturb.
// Threads: plain values. Failures: NmError::CmError for days outside the calendar, 1601 to 30827.
#pragma once

#include <compare>
#include <cstdint>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmSchedule {

struct SmDay {
    explicit SmDay(std::int64_t daysSince1601);
    static SmDay Of(NmTimeStamp::CmTimeStamp stamp);
    // The first of the month so many months on.
    SmDay AddMonths(std::int64_t months) const;
    SmDay AddDays(std::int64_t days) const { return SmDay(number + days); }
    int GetDaysInMonth() const;

    // Its midnight, or the first instant after when a clock change skips that.
    NmTimeStamp::CmTimeStamp GetStart() const;
    // A time counted from midnight. On the day of a clock change it keeps to the clock, but 02:00 to 03:59 may become
    // 03:00.
    NmTimeStamp::CmTimeStamp GetTime(NmTimeStamp::CmTimeSpan sinceMidnight) const;

    auto operator<=>(const SmDay& other) const { return number <=> other.number; }
    bool operator==(const SmDay& other) const { return number == other.number; }

    std::int64_t number;  // since 1601-01-01, a Monday
    int year, month, day;
    int weekday;  // 0, Monday, to 6
};

}  // namespace NmSchedule
