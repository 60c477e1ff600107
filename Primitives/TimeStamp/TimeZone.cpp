/*
 * Reads an instant as clock time in a named zone. The field getters share one path: the stamp's
 * UTC ticks are shifted to local ticks, these are split into calendar fields, and one field is
 * returned. Each getter repeats that work, so a caller that needs several fields does better with
 * one call of GetSystemTimeForTimeZone. Errors arise in the shift to local ticks, which the text
 * function does not use.
 */
#include "Primitives/TimeStamp/TimeZone.h"

#include "Primitives/TimeStamp/TimeText.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {
namespace {

// Returns ticks that read as the zone's clock time when they are split as if they were UTC. They
// are no longer a true instant.
std::uint64_t GetLocalTicks(const CmTimeStamp& stamp, const std::string& zone) {
    std::uint64_t local = 0;
    if (UtcToLocal(GetZone(zone), stamp.GetTicks(), local)) return local;
    SmTimeZoneInfo rules;
    // Called only for the exception it may throw; the rules themselves are dropped. If it returns,
    // the error below is thrown instead.
    CmTimeStampOS::GetTimeZoneInfo(stamp, zone, rules);  // If even the year is unknown, this throws that error.
    NM_THROW(CmTimeError, "Error getting time zone specific system time!", CmTimeError::GetYear,
             MakeRangeError(NM_LOCATION, "Error getting time zone specfic time of time stamp!"));
}

SmSystemTime GetLocalTime(const CmTimeStamp& stamp, const std::string& zone) {
    SmSystemTime time;
    CmTimeStampOS::GetSystemTimeForTimeZone(stamp, zone, time);
    return time;
}

}  // namespace

bool CmTimeStampOS::IsKnownTimeZone(const std::string& zone) {
    absl::TimeZone found;
    return FindZone(zone, found);
}

void CmTimeStampOS::GetSystemTimeForTimeZone(const CmTimeStamp& stamp, const std::string& zone, SmSystemTime& time) {
    // The result is not passed on. A time that cannot be shifted to the zone has already thrown in
    // GetLocalTicks.
    [[maybe_unused]] const bool inRange = TicksToSystemTime(GetLocalTicks(stamp, zone), time);
}

std::uint32_t CmTimeStampOS::GetYear(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).year;
}
std::uint32_t CmTimeStampOS::GetMonth(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).month;
}
std::uint32_t CmTimeStampOS::GetDay(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).day;
}
std::uint32_t CmTimeStampOS::GetHour(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).hour;
}
std::uint32_t CmTimeStampOS::GetMinute(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).minute;
}
std::uint32_t CmTimeStampOS::GetSecond(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).second;
}
std::uint32_t CmTimeStampOS::GetMillisecond(const CmTimeStamp& stamp, const std::string& zone) {
    return GetLocalTime(stamp, zone).milliseconds;
}

std::int64_t CmTimeStampOS::GetOffset(const CmTimeStamp& stamp, const std::string& zone) {
    // Subtracting the true instant from the shifted one leaves the offset, daylight saving time
    // included: 7200000 for "Europe/Copenhagen" in July and 3600000 in January.
    return (CmTimeStamp::FromTicks(GetLocalTicks(stamp, zone)) - stamp).GetMilliseconds();
}

std::string CmTimeStampOS::GetAsString(const CmTimeStamp& stamp, const std::string& zone) {
    return MakeLocaleText(stamp.GetTicks(), GetZone(zone));
}

}  // namespace NmTimeStamp
