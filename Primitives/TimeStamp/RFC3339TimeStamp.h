// An RFC 3339 date-time as separate fields, and its string form.
//
// Fractions are truncated to milliseconds, not rounded. Parse does not check ranges; CmTimeStamp::Set does that.
//
// Not thread-safe. Parse returns false on invalid input and does not throw.
#pragma once

#include <cstdint>
#include <string>

namespace NmTimeStamp {

class CmRFC3339TimeStamp {
public:
    virtual ~CmRFC3339TimeStamp() = default;

    // A second above 59 is stored as 59. Any characters after a complete numeric offset are ignored.
    [[nodiscard]] bool Parse(const std::string& text);
    std::string GetAsString(bool withFraction) const;

    std::int32_t GetYear() const { return mYear; }
    std::int32_t GetMonth() const { return mMonth; }
    std::int32_t GetDay() const { return mDay; }
    std::int32_t GetHour() const { return mHour; }
    std::int32_t GetMinute() const { return mMinute; }
    std::int32_t GetSecond() const { return mSecond; }
    std::int32_t GetFraction() const { return mFraction; }  // In milliseconds.
    std::int32_t GetSign() const { return mSign; }          // The sign of the offset, which is local time minus UTC.
    std::int32_t GetOffsetHours() const { return mOffsetHours; }
    std::int32_t GetOffsetMinutes() const { return mOffsetMinutes; }
    void SetYear(std::int32_t year) { mYear = year; }
    void SetMonth(std::int32_t month) { mMonth = month; }
    void SetDay(std::int32_t day) { mDay = day; }
    void SetHour(std::int32_t hour) { mHour = hour; }
    void SetMinute(std::int32_t minute) { mMinute = minute; }
    void SetSecond(std::int32_t second) { mSecond = second; }
    void SetFraction(std::int32_t milliseconds) { mFraction = milliseconds; }
    void SetSign(std::int32_t sign) { mSign = sign < 0 ? -1 : 1; }
    void SetOffsetHours(std::int32_t hours) { mOffsetHours = hours; }
    void SetOffsetMinutes(std::int32_t minutes) { mOffsetMinutes = minutes; }

private:
    std::int32_t mYear = 0, mMonth = 0, mDay = 0, mHour = 0, mMinute = 0, mSecond = 0, mFraction = 0;
    std::int32_t mSign = 1, mOffsetHours = 0, mOffsetMinutes = 0;
};

// Reads exactly count decimal digits and advances the position. Throws NmError::CmError if they are not there.
std::int32_t ReadInt(std::uint32_t count, const char*& position);

}  // namespace NmTimeStamp
