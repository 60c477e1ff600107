/*
 * Converts between UTC and local time, either with the machine's zone, when no rules are given, or
 * with a set of yearly rules, and derives such rules from the zone database. A bias is the number
 * of minutes to add to local time to get UTC. Both directions place the time between the two clock
 * changes of its year and then pick the standard or the daylight bias. Changes are stored as a
 * month, a weekday and its occurrence, which have to be resolved to a date for the month at hand.
 */
#include "Primitives/TimeStamp/ZoneRules.h"

#include <algorithm>
#include <tuple>

#include "Primitives/TimeStamp/TimeText.h"
#include "Primitives/TimeStamp/TimeZone.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {
namespace {

constexpr std::int64_t TicksPerMinute = std::int64_t{CmTimeSpan::TicksPerMillisecond} * 60 * 1000;

// Negative minutes work through unsigned wraparound, so a result below zero turns into a huge
// value. Callers have to check the range.
std::uint64_t AddMinutes(std::uint64_t ticks, std::int32_t minutes) {
    return ticks + static_cast<std::uint64_t>(minutes * TicksPerMinute);
}

// Month 0 means that there is no change. Days 1 to 5 count occurrences of the weekday, and 5
// stands for the last one.
bool IsOccurrence(const SmSystemTime& rule) { return rule.month != 0 && rule.day >= 1 && rule.day <= 5; }
// Returns true if daylight saving time spans the new year.
bool IsSouthern(const SmTimeZoneInfo& zone) { return zone.daylightDate.month >= zone.standardDate.month; }

// Converts a clock change to a rule, such as "the last Sunday of the month at 2:00".
SmSystemTime MakeRule(const absl::CivilSecond& change) {
    const auto day = static_cast<std::uint16_t>(change.day());
    SmSystemTime rule;
    rule.month = static_cast<std::uint16_t>(change.month());
    // absl counts weekdays from Monday = 0, the rules from Sunday = 0.
    rule.dayOfWeek = static_cast<std::uint16_t>((static_cast<int>(absl::GetWeekday(change)) + 1) % 7);
    // A day with no same weekday left in the month is stored as 5: 28 March 2021 gives 35 > 31. 14
    // March gives 13 / 7 + 1 = 2, the second Sunday.
    rule.day = day + 7 > GetDaysInMonth(static_cast<std::uint32_t>(change.year()), rule.month) ? 5 : (day - 1) / 7 + 1;
    rule.hour = static_cast<std::uint16_t>(change.hour());
    rule.minute = static_cast<std::uint16_t>(change.minute());
    return rule;
}

}  // namespace

// Returns -1, 0 or 1 for a time before, at or after the change in the time's own year. The day of
// the week in `time` must be filled in unless the months differ or the rule names a fixed day.
int CompareTransitionDate(const SmSystemTime& time, const SmSystemTime& rule) {
    if (time.month != rule.month) return time.month < rule.month ? -1 : 1;
    int day = rule.day;
    if (rule.dayOfWeek < 7) {
        // Finds the first date in the month with the rule's weekday. For Wednesday, 10 March 2021,
        // and a Sunday rule, (10 - 3 + 0 + 6) % 7 + 1 = 7. Adding 6 keeps the left side of % from
        // going negative.
        const int first = (time.day - time.dayOfWeek + rule.dayOfWeek + 6) % 7 + 1;
        day = first + 7 * (rule.day - 1);
        // The fifth occurrence may not exist: 7 + 28 = 35 is past 31 March, so the last Sunday is
        // the 28th. One step back is enough, as the date is at most 35 and no month has fewer than
        // 28 days.
        if (day > GetDaysInMonth(time.year, time.month)) day -= 7;
    }
    const auto now = std::tuple(int{time.day}, time.hour, time.minute, time.second);
    const auto change = std::tuple(day, rule.hour, rule.minute, std::uint16_t{0});
    return now < change ? -1 : now > change ? 1 : 0;
}

// Writes localTicks only on success when rules are given.
bool UtcToLocalFileTime(const CmTimeStamp& stamp, std::uint64_t& localTicks, const SmTimeZoneInfo* zone) {
    const std::uint64_t ticks = stamp.GetTicks();
    if (zone == nullptr) return UtcToLocal(GetMachineZone(), ticks, localTicks);
    std::uint64_t local = AddMinutes(ticks, -zone->bias - zone->standardBias);
    SmSystemTime standardTime, daylightTime;
    if (ticks >> 63 != 0 || !TicksToSystemTime(local, standardTime)) return false;
    if (zone->daylightDate.month != 0) {
        const std::uint64_t daylight = AddMinutes(ticks, -zone->bias - zone->daylightBias);
        if (!TicksToSystemTime(daylight, daylightTime)) return false;
        // Each change is given in the clock time in force just before it, so the start is compared
        // in standard time and the end in daylight time.
        const bool begun = CompareTransitionDate(standardTime, zone->daylightDate) >= 0;
        const bool ended = CompareTransitionDate(daylightTime, zone->standardDate) >= 0;
        // With daylight time from October to April, January has neither begun nor ended and June
        // has only ended, so `begun || !ended` selects January but not June. Within one year,
        // March to October needs both conditions.
        if (IsSouthern(*zone) ? begun || !ended : begun && !ended) local = daylight;
    }
    localTicks = local;
    return true;
}

bool LocalToUtcFileTime(std::uint64_t localTicks, std::uint64_t& utcTicks) {
    return LocalToUtc(GetMachineZone(), localTicks, utcTicks);
}

bool LocalSystemTimeToUtc(const SmTimeZoneInfo* zone, const SmSystemTime& local, SmSystemTime& utc) {
    std::uint64_t ticks = 0;
    SmSystemTime time;
    if (!SystemTimeToTicks(local, ticks)) return false;
    // The same variable can be input and output because the input is passed by value.
    if (zone == nullptr) return LocalToUtcFileTime(ticks, ticks) && TicksToSystemTime(ticks, utc);
    std::int32_t bias = zone->bias + zone->standardBias;
    if (zone->daylightDate.month != 0) {
        // The rules need the day of the week, which callers do not fill in.
        if (!IsOccurrence(zone->standardDate) || !IsOccurrence(zone->daylightDate) || !TicksToSystemTime(ticks, time))
            return false;
        const bool ended = CompareTransitionDate(time, zone->standardDate) >= 0;
        const bool begun = CompareTransitionDate(time, zone->daylightDate) >= 0;
        // A local time that occurs twice when clocks go back is still before the end of daylight
        // time, so it is read as daylight time.
        if (IsSouthern(*zone) ? begun || !ended : begun && !ended) bias = zone->bias + zone->daylightBias;
    }
    // With a bias of -60 and a daylight bias of -60, 12:00 in July becomes 10:00 UTC.
    return TicksToSystemTime(AddMinutes(ticks, bias), utc);
}

void CmTimeStampOS::GetTimeZoneInfo(const CmTimeStamp& stamp, const std::string& name, SmTimeZoneInfo& info) {
    SmSystemTime now;
    if (!GetCalendarTime(stamp, false, now))
        NM_THROW(CmTimeError, "Error converting time stamp!", CmTimeError::GetYear,
                 MakeRangeError(NM_LOCATION, "Error getting local time of time stamp!"));
    const absl::TimeZone zone = GetZone(name);
    const auto offsetAt = [&zone](absl::Time time) { return zone.At(time).offset / 60; };
    // Starts at the first moment of the year in the named zone and walks through its clock changes
    // from there.
    absl::Time time = zone.At(absl::CivilSecond(now.year)).pre;
    int standard = offsetAt(time), daylight = standard;
    SmTimeZoneInfo found;
    absl::TimeZone::CivilTransition change;
    while (zone.NextTransition(time, &change) && change.from.year() == now.year) {
        const int before = offsetAt(time);
        // Moves to the instant of the change, so that the next search continues after it. `before`
        // has to be read first, while `time` still lies ahead of the change.
        time = zone.At(change.to).trans;
        const int after = offsetAt(time);
        SmSystemTime& rule = after > before ? found.daylightDate : found.standardDate;
        // Keeps the first change in each direction if the year has several.
        if (rule.month == 0) rule = MakeRule(change.from);
        standard = std::min(before, after);
        daylight = std::max(before, after);
    }
    if (found.daylightDate.month == 0 || found.standardDate.month == 0) {
        // With less than two changes in the year, there is no daylight saving time.
        found = SmTimeZoneInfo();
        standard = daylight = offsetAt(absl::FromUnixMillis(stamp.GetAsMilliseconds()));
    }
    found.bias = -standard;
    // For offsets of 60 and 120 minutes, bias is -60 and daylightBias is 60 - 120 = -60, which add
    // up to -120 in summer.
    found.daylightBias = standard - daylight;
    info = found;
}

}  // namespace NmTimeStamp
