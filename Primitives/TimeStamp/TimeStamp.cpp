/*
 * Converts the tick count to and from calendar fields, local time and text. The ticks are in UTC,
 * and the zone is applied only on the way in or out. The calendar getters share one helper, which
 * turns a failed conversion into the error code of the field. RFC 3339 strings pass through
 * CmRFC3339TimeStamp for the grammar and through Set for the ranges. Set and SetFromRFC3339String
 * assign only after their last check, so a throw leaves the stamp as it was.
 */
#include "Primitives/TimeStamp/TimeStamp.h"

#include <cstdlib>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/RFC3339TimeStamp.h"
#include "Primitives/TimeStamp/TimeText.h"
#include "Primitives/TimeStamp/ZoneRules.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {
namespace {

// Returns one field of the calendar time. The code and the name are used in the error.
std::uint32_t GetField(const CmTimeStamp& stamp, bool utc, std::uint16_t SmSystemTime::*field, std::uint32_t code,
                       const char* name) {
    SmSystemTime time;
    // Converts the whole date for a single field. Code that needs several fields does better to
    // convert once, as GetAsRFC3339String does.
    if (!GetCalendarTime(stamp, utc, time))
        NM_THROW(CmTimeError, std::string("Error getting ") + name + " of time stamp!", code,
                 MakeRangeError(NM_LOCATION, "Error getting local time of time stamp!"));
    return time.*field;
}

}  // namespace

CmTimeStamp::CmTimeStamp(std::int64_t milliseconds) {
    // The sum is unsigned, so a time before 1601 wraps to a huge number and fails the same test as
    // one that is too late: -11644473600001 gives 2^64 - 1.
    const std::uint64_t since1601 = static_cast<std::uint64_t>(milliseconds) + MillisecondsTo1970;
    // The largest accepted value, 1844674407370955, gives 18446744073709550000 ticks, just below
    // 2^64 = 18446744073709551616.
    if (since1601 >= 1844674407370956)  // The ticks would not fit into 64 bits.
        NM_THROW(CmTimeError, "Error initializing time stamp. Invalid number of milliseconds given!",
                 CmTimeError::OutOfRange);
    mTicks = since1601 * CmTimeSpan::TicksPerMillisecond;
}

// SetSpecial ignores BuildTime, so that kind is handled here. The macros give the time at which
// this source file was compiled, which can be earlier than the rest of the program.
CmTimeStamp::CmTimeStamp(SmStampKind kind) {
    if (kind == SmStampKind::BuildTime)
        *this = ReadBuildTime(__DATE__, __TIME__);
    else
        SetSpecial(kind);
}

CmTimeStamp::CmTimeStamp(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour,
                         std::uint16_t minute, std::uint16_t second, std::uint16_t millisecond, bool utc) {
    Set(year, month, day, hour, minute, second, millisecond, utc);
}

std::uint32_t CmTimeStamp::GetYear(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::year, CmTimeError::GetYear, "year");
}
std::uint32_t CmTimeStamp::GetMonth(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::month, CmTimeError::GetMonth, "month");
}
std::uint32_t CmTimeStamp::GetDay(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::day, CmTimeError::GetDay, "day");
}
std::uint32_t CmTimeStamp::GetWeekDay(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::dayOfWeek, CmTimeError::GetWeekDay, "week day");
}
std::uint32_t CmTimeStamp::GetHour(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::hour, CmTimeError::GetHour, "hour");
}
std::uint32_t CmTimeStamp::GetMinute(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::minute, CmTimeError::GetMinute, "minute");
}
std::uint32_t CmTimeStamp::GetSecond(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::second, CmTimeError::GetSecond, "second");
}
std::uint32_t CmTimeStamp::GetMillisecond(bool utc) const {
    return GetField(*this, utc, &SmSystemTime::milliseconds, CmTimeError::GetMillisecond, "millisecond");
}

CmTimeSpan CmTimeStamp::GetOffset() const {
    std::uint64_t local = 0;
    if (!UtcToLocalFileTime(*this, local, nullptr))
        NM_THROW(CmTimeError, "Error getting utc-time offset!", CmTimeError::GetOffset,
                 MakeRangeError(NM_LOCATION, "Error getting utc-offset of time stamp!"));
    // Reads the local ticks as if they were UTC, so the difference is the offset alone.
    return FromTicks(local) - *this;
}

std::string CmTimeStamp::GetAsString() const { return MakeLocaleText(mTicks, GetMachineZone()); }

std::string CmTimeStamp::GetAsRFC3339String(bool withFraction) const {
    SmSystemTime time;
    std::uint64_t local = 0;
    if (!UtcToLocalFileTime(*this, local, nullptr) || !TicksToSystemTime(local, time))
        NM_THROW(CmTimeError, "Error getting time stamp as RFC 3339 string!", CmTimeError::GetAsString,
                 MakeRangeError(NM_LOCATION, "Error getting local time of time stamp!"));
    // Write UTC if the local time is already in the year 10000, because a year of five digits cannot be parsed. Such
    // times often mean "never".
    if (time.year == 10000 && GetYear(true) == 9999 && TicksToSystemTime(mTicks, time)) local = mTicks;
    CmRFC3339TimeStamp record;
    record.SetYear(time.year);
    record.SetMonth(time.month);
    record.SetDay(time.day);
    record.SetHour(time.hour);
    record.SetMinute(time.minute);
    record.SetSecond(time.second);
    record.SetFraction(time.milliseconds);
    // If UTC was chosen above, local equals mTicks, and the offset of 0 makes the text end in Z.
    // Otherwise the offset is cut to whole minutes.
    const auto offset = static_cast<std::int32_t>((FromTicks(local) - *this).GetMinutes());
    record.SetSign(offset);
    // The sign is stored apart, so both parts are written without one: -210 minutes become the
    // sign -1, 3 hours and 30 minutes.
    record.SetOffsetHours(std::abs(offset) / 60);
    record.SetOffsetMinutes(std::abs(offset) % 60);
    return record.GetAsString(withFraction);
}

void CmTimeStamp::SetFromRFC3339String(const std::string& text) {
    CmRFC3339TimeStamp record;
    // Does not return, so the code after a call can rely on the condition that was checked.
    const auto refuse = [] {
        NM_THROW(CmTimeError, "Error setting time stamp from rfc 3339 string!", CmTimeError::ParseRFC3339);
    };
    if (!record.Parse(text)) refuse();
    // Nothing is lost here, because Parse reads at most four digits per field.
    const auto field = [](std::int32_t value) { return static_cast<std::uint16_t>(value); };
    // Takes the local fields as if they were UTC; the offset is removed below. A field out of
    // range throws here with the code Set, not ParseRFC3339.
    const CmTimeStamp local(field(record.GetYear()), field(record.GetMonth()), field(record.GetDay()),
                            field(record.GetHour()), field(record.GetMinute()), field(record.GetSecond()),
                            field(record.GetFraction()), true);
    const CmTimeSpan offset = CmTimeSpan::FromMinutes(record.GetOffsetHours() * 60 + record.GetOffsetMinutes());
    // The offset is local time minus UTC, so it is subtracted: 12:36 at +02:00 is 10:36 UTC.
    const CmTimeStamp utc = record.GetSign() < 0 ? local + offset : local - offset;
    // A subtraction below tick 0 wraps to a huge value, which is then later than local. With a
    // negative offset, UTC is rightly later, so the sign must be tested too.
    if (utc > local && record.GetSign() > 0) refuse();  // The time is before 1601.
    *this = utc;
}

void CmTimeStamp::Set(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour,
                      std::uint16_t minute, std::uint16_t second, std::uint16_t millisecond, bool utc) {
    // The third value is the day of the week, which the caller does not give.
    const SmSystemTime time{year, month, 0, day, hour, minute, second, millisecond};
    std::uint64_t ticks = 0;
    // For UTC input the zone conversion is skipped. Otherwise it replaces the local ticks in
    // place. Until both steps have succeeded, mTicks is untouched.
    if (!SystemTimeToTicks(time, ticks) || !(utc || LocalToUtcFileTime(ticks, ticks)))
        NM_THROW(CmTimeError, "Error setting time stamp from broken time!", CmTimeError::Set,
                 MakeRangeError(NM_LOCATION, utc ? "Error converting broken down time structure to seconds!"
                                                 : "Error converting broken down time structure to seconds in UTC!"));
    mTicks = ticks;
}

void CmTimeStamp::SetSpecial(std::uint32_t kind) {
    if (kind == static_cast<std::uint32_t>(SmStampKind::Now)) SetCurrentTime();
    if (kind == static_cast<std::uint32_t>(SmStampKind::Minimum)) mTicks = 0;
    if (kind == static_cast<std::uint32_t>(SmStampKind::Maximum)) mTicks = ~std::uint64_t{0};
}

bool FromString(CmTimeStamp& value, const std::string& text, std::string* typeName) {
    // Set before parsing, so the caller has the name for a message even if the text is refused.
    if (typeName != nullptr) *typeName = "NmTimeStamp::CmTimeStamp";
    // Only CmTimeError becomes false; other exceptions pass through. The value is unchanged after
    // a failure.
    try {
        value.SetFromRFC3339String(text);
        return true;
    } catch (const CmTimeError&) {
        return false;
    }
}

}  // namespace NmTimeStamp
