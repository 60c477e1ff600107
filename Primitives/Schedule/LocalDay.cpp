/*
 * Converts between time stamps and numbered days of the local calendar. The constructor derives
 * the date fields from the day number, and the other ways to make a day end in it. In the other
 * direction, GetStart and GetTime build a stamp and read its local time back, since a mismatch
 * reveals a clock change. GetTime counts from the result of GetStart.
 */
#include "Primitives/Schedule/LocalDay.h"

#include <algorithm>

#include "Primitives/TimeStamp/Calendar.h"

namespace NmSchedule {
namespace {

using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

constexpr std::int64_t TicksPerDay = CmTimeSpan::FromDays(1).GetTicks();
constexpr std::int64_t TicksPerHour = TicksPerDay / 24;

// Returns the local date and time as ticks since 1601.
std::int64_t GetLocalTicks(CmTimeStamp stamp) {
    return static_cast<std::int64_t>((stamp + stamp.GetOffset()).GetTicks());
}
std::int64_t GetLocalHour(CmTimeStamp stamp) { return GetLocalTicks(stamp) / TicksPerHour % 24; }

CmTimeStamp AtHour(const SmDay& day, std::uint16_t hour) {
    return CmTimeStamp(static_cast<std::uint16_t>(day.year), static_cast<std::uint16_t>(day.month),
                       static_cast<std::uint16_t>(day.day), hour, 0, 0, 0, false);
}

}  // namespace

SmDay::SmDay(std::int64_t daysSince1601) : number(daysSince1601) {
    NmTimeStamp::SmSystemTime time;
    constexpr std::int64_t beyondCalendar = 30000 * std::int64_t{366};
    if (number < 0 || number > beyondCalendar ||
        !NmTimeStamp::TicksToSystemTime(static_cast<std::uint64_t>(number * TicksPerDay), time))
        NM_THROW(NmError::CmError, "Error generating next schedule time!");
    year = time.year;
    month = time.month;
    day = time.day;
    weekday = static_cast<int>(number % 7);
}

SmDay SmDay::Of(CmTimeStamp stamp) { return SmDay(GetLocalTicks(stamp) / TicksPerDay); }

SmDay SmDay::AddMonths(std::int64_t months) const {
    // Months are counted from zero so that division carries into the year: December 2023 plus 2
    // gives 24289, which is year 2024, remainder 1, so February.
    const std::int64_t total = std::int64_t{year} * 12 + month - 1 + months;
    NmTimeStamp::SmSystemTime first;
    // Without the clamp, a far year could wrap to a valid one when narrowed to 16 bits.
    first.year = static_cast<std::uint16_t>(std::clamp<std::int64_t>(total / 12, 0, 0xFFFF));
    first.month = static_cast<std::uint16_t>(total % 12 + 1);
    first.day = 1;
    std::uint64_t ticks = 0;
    if (total < 0 || !NmTimeStamp::SystemTimeToTicks(first, ticks))
        NM_THROW(NmError::CmError, "Error generating next schedule time!");
    return SmDay(static_cast<std::int64_t>(ticks) / TicksPerDay);
}

int SmDay::GetDaysInMonth() const {
    return NmTimeStamp::GetDaysInMonth(static_cast<std::uint32_t>(year), static_cast<std::uint32_t>(month));
}

CmTimeStamp SmDay::GetStart() const {
    const CmTimeStamp midnight = AtHour(*this, 0);
    if (GetLocalTicks(midnight) >= number * TicksPerDay) return midnight;
    // The local time was skipped by a clock change, which follows the stamp within a day. Search for the second at
    // which it happens.
    std::int32_t before = 0, after = 24 * 60 * 60;
    // At `before` the local day has not begun, and at `after` it has. If clocks jump from 00:00 to
    // 01:00 and the stamp reads 23:00, the search ends at 3600 seconds.
    while (after - before > 1) {
        const std::int32_t middle = (before + after) / 2;
        const bool isBefore = GetLocalTicks(midnight + CmTimeSpan::FromSeconds(middle)) < number * TicksPerDay;
        (isBefore ? before : after) = middle;
    }
    return midnight + CmTimeSpan::FromSeconds(after);
}

CmTimeStamp SmDay::GetTime(CmTimeSpan sinceMidnight) const {
    const CmTimeStamp start = GetStart(), elapsed = start + sinceMidnight;
    const std::int64_t expected = sinceMidnight.GetHours(), hour = GetLocalHour(elapsed);
    if (hour == expected) return elapsed;
    // Reached only if a clock change shifted the hour, so 02:30 on an ordinary day keeps its
    // minutes.
    if (expected == 2 || expected == 3) return AtHour(*this, 3);
    const bool isLate = hour == (expected + 1) % 24;
    // If 10 elapsed hours read 11:00, an hour is taken off; if they read 09:00, one is added. The
    // maximum matters when midnight is skipped: for 00:30, the correction would land on the
    // previous day, so the day's start is used.
    return std::max(start, isLate ? elapsed - CmTimeSpan(0, 1) : elapsed + CmTimeSpan(0, 1));
}

}  // namespace NmSchedule
