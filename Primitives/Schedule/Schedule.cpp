// Finds the occurrences of a schedule. ScheduleXml.cpp reads and writes its XML form.
#include "Primitives/Schedule/Schedule.h"

#include <algorithm>

#include "Primitives/Schedule/LocalDay.h"

namespace NmSchedule {
namespace {

// A clock change can skip a day's whole time window. In that case, the next scheduled day is used.
constexpr int DaysToTry = 2;

}  // namespace

// Returns the day whose time window contains the time. This may be the day before, if windows cross midnight. Outside
// all windows, returns the day of the time itself.
SmDay CmSchedule::GetStartDay(CmTimeStamp after) const {
    const SmDay day = SmDay::Of(after);
    const bool crossesMidnight = mSubdayType == Recurring && mRecurringEnd < mRecurringStart;
    return crossesMidnight && after <= day.GetTime(mRecurringEnd) ? day.AddDays(-1) : day;
}

// Returns the day of the month for an offset such as "second Tuesday", or -1 if the month has no such day.
int CmSchedule::GetRelativeDayOfMonth(const SmDay& firstOfMonth) const {
    int found = -1;
    std::uint32_t count = 0;
    for (int day = 1; day <= firstOfMonth.GetDaysInMonth(); ++day) {
        const auto weekday = static_cast<std::uint32_t>((firstOfMonth.weekday + day - 1) % 7 + Monday);
        const bool isWeekend = weekday >= Sunday - 1;
        const bool matches = mRelativeDay == weekday || mRelativeDay == AnyDay ||
                             (mRelativeDay == Weekday && !isWeekend) || (mRelativeDay == WeekendDay && isWeekend);
        if (!matches) continue;
        if (++count == mRelativeOffset && mRelativeOffset != Last) return day;
        if (mRelativeOffset == Last) found = day;
    }
    return found;
}

bool CmSchedule::IsScheduledDay(const SmDay& day) const {
    if (mFrequencyType == Daily) return true;
    if (mFrequencyType == Weekly) return mWeekdays[static_cast<std::size_t>(day.weekday)];
    if (mFrequencyType != Monthly) return false;
    if (mMonthlyType == AbsoluteDay) return day.day == mAbsoluteDay;
    return mMonthlyType == RelativeDay && day.day == GetRelativeDayOfMonth(day.AddMonths(0));
}

// If the month does not have the day, its last day is used instead.
SmDay CmSchedule::GetNextMonthlyDay(const SmDay& day) const {
    if (mMonthlyType == AbsoluteDay) {
        const bool isInThisMonth = day.day < mAbsoluteDay && day.day < day.GetDaysInMonth();
        const SmDay first = day.AddMonths(isInThisMonth ? 0 : mMonthlyEvery);
        const int last = first.GetDaysInMonth();
        return first.AddDays((mAbsoluteDay < 1 ? last : std::min(mAbsoluteDay, last)) - 1);
    }
    if (mMonthlyType == RelativeDay) {
        const SmDay first = day.AddMonths(mMonthlyEvery);
        const int found = GetRelativeDayOfMonth(first);
        if (found < 0)
            NM_THROW(NmError::CmError, "Error generating next schedule time, no days scheduled in the month!");
        return first.AddDays(found - 1);
    }
    NM_THROW(NmError::CmError, "Error generating next schedule time, monthly type unsupported!");
}

SmDay CmSchedule::GetNextScheduledDay(const SmDay& day) const {
    if (mFrequencyType == Daily) return day.AddDays(mDailyEvery);
    if (mFrequencyType == Monthly) return GetNextMonthlyDay(day);
    if (mFrequencyType != Weekly)
        NM_THROW(NmError::CmError, "Error generating next schedule time, frequency type unsupported!");
    const auto next = std::find(mWeekdays.begin() + day.weekday + 1, mWeekdays.end(), true);
    if (next != mWeekdays.end()) return day.AddDays(next - mWeekdays.begin() - day.weekday);
    const auto first = std::find(mWeekdays.begin(), mWeekdays.end(), true);
    if (first == mWeekdays.end())
        NM_THROW(NmError::CmError, "Error generating next schedule time, no weekdays are enabled for weekly schedule!");
    return day.AddDays(std::int64_t{7} * mWeeklyEvery - day.weekday + (first - mWeekdays.begin()));
}

std::optional<NmTimeStamp::CmTimeStamp> CmSchedule::FindOccurrenceInDay(const SmDay& day, CmTimeStamp after) const {
    if (mSubdayType == Once) {
        const CmTimeStamp time = day.GetTime(mOnceTimeOfDay);
        return time > after ? std::optional(time) : std::nullopt;
    }
    if (mSubdayType != Recurring) return std::nullopt;
    CmTimeStamp time = day.GetTime(mRecurringStart);
    const SmDay lastDay = mRecurringEnd < mRecurringStart ? day.AddDays(1) : day;
    if (time <= after) {
        // Without an interval, the window's start is the only occurrence.
        const std::int64_t interval = mRecurringInterval.GetTicks();
        if (interval <= 0) return std::nullopt;
        time += CmTimeSpan::FromTicks(((after - time).GetTicks() / interval + 1) * interval);
    }
    return time <= lastDay.GetTime(mRecurringEnd) ? std::optional(time) : std::nullopt;
}

NmTimeStamp::CmTimeStamp CmSchedule::GetNextScheduleTime(CmTimeStamp after) const {
    SmDay day = GetStartDay(after);
    if (IsScheduledDay(day))
        if (const auto time = FindOccurrenceInDay(day, after)) return *time;
    for (int i = 0; i < DaysToTry; ++i) {
        day = GetNextScheduledDay(day);
        if (const auto time = FindOccurrenceInDay(day, after)) return *time;
    }
    NM_THROW(NmError::CmError, "Error generating next schedule time!");
}

// Returns the same time as calling GetNextScheduleTime repeatedly, starting from the creation time. It is faster,
// because it goes day by day and skips whole periods of days and weeks. The results only differ if an occurrence looks
// like one of another day, that is at 24:00, or where a clock change closes the gap between two windows. Repeated calls
// would then shift all later days, and this function does not.
NmTimeStamp::CmTimeStamp CmSchedule::GetNextScheduleTimeAfter(CmTimeStamp after) const {
    after = std::max(after, mCreationTime);
    const SmDay lastDay = GetStartDay(after);  // No earlier day has an occurrence after the time.
    SmDay day = GetStartDay(mCreationTime);
    const std::int64_t period = mFrequencyType == Daily    ? mDailyEvery
                                : mFrequencyType == Weekly ? std::int64_t{7} * mWeeklyEvery
                                                           : 0;
    if (period > 0) day = day.AddDays((lastDay.number - day.number) / period * period);
    int daysTried = 0;
    for (bool wasReached = false;; wasReached = true) {
        if (day >= lastDay) {
            // If the last day of a month replaces a missing day, only its first occurrence counts.
            const bool isScheduled = IsScheduledDay(day);
            const auto time = isScheduled  ? FindOccurrenceInDay(day, after)
                              : wasReached ? FindOccurrenceInDay(day, CmTimeStamp::FromTicks(0))
                                           : std::nullopt;
            if (time && *time > after) return *time;
        }
        if (day > lastDay && ++daysTried == DaysToTry) break;
        const SmDay next = GetNextScheduledDay(day);
        if (next <= day) break;
        day = next;
    }
    NM_THROW(NmError::CmError, "Error generating next schedule time!");
}

}  // namespace NmSchedule
