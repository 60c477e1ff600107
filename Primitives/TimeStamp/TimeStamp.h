// A point in time, stored as an unsigned 64-bit count of 100-nanosecond ticks since 1601-01-01 00:00 UTC.
//
// Files and peers use either milliseconds since 1970 (GetAsMilliseconds) or the raw ticks (GetTicks). Local time
// appears only in strings and calendar fields. For named time zones, see TimeZone.h.
//
// This is a value type, and any thread may call SetCurrentTime. Failures: CmTimeError. Arithmetic and comparisons never
// throw.
#pragma once

#include <compare>
#include <cstdint>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmTimeStamp {

class CmTimeError : public NmError::CmCodedError<CmTimeError> {
public:
    enum SmCode : std::uint32_t {
        OutOfRange = 0,
        GetYear = 1,  // Also converting to another time zone.
        GetMonth = 2,
        GetDay = 3,
        GetWeekDay = 4,
        GetHour = 5,
        GetMinute = 6,
        GetSecond = 7,
        GetMillisecond = 8,
        GetAsString = 9,
        Set = 10,
        GetCurrentTime = 11,
        ParseRFC3339 = 12,
        GetOffset = 14,
    };
    using CmCodedError::CmCodedError;
};

enum class SmStampKind : std::uint32_t { Now = 0, Minimum = 1, Maximum = 2, BuildTime = 3 };

class CmTimeStamp {
public:
    // The default is 1970-01-01 00:00 UTC.
    constexpr CmTimeStamp() = default;
    // Takes milliseconds since 1970. Throws CmTimeError (OutOfRange) outside -11644473600000 to 1833029933770955.
    explicit CmTimeStamp(std::int64_t milliseconds);
    explicit CmTimeStamp(SmStampKind kind);
    // See Set.
    CmTimeStamp(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour, std::uint16_t minute,
                std::uint16_t second, std::uint16_t millisecond, bool utc);
    static constexpr CmTimeStamp FromTicks(std::uint64_t ticks) {
        CmTimeStamp stamp;
        stamp.mTicks = ticks;
        return stamp;
    }
    static CmTimeStamp GetEpoch() { return CmTimeStamp(); }

    constexpr std::int64_t GetAsMilliseconds() const {
        return static_cast<std::int64_t>(mTicks / CmTimeSpan::TicksPerMillisecond) - MillisecondsTo1970;
    }
    constexpr std::uint64_t GetTicks() const { return mTicks; }

    // These return calendar fields in UTC or in the machine's zone. For the week day, 0 is Sunday and 6 is Saturday.
    std::uint32_t GetYear(bool utc) const;
    std::uint32_t GetMonth(bool utc) const;
    std::uint32_t GetDay(bool utc) const;
    std::uint32_t GetWeekDay(bool utc) const;
    std::uint32_t GetHour(bool utc) const;
    std::uint32_t GetMinute(bool utc) const;
    std::uint32_t GetSecond(bool utc) const;
    std::uint32_t GetMillisecond(bool utc) const;
    // Returns local time minus UTC at this instant.
    CmTimeSpan GetOffset() const;

    // Formats the local time in the current locale, or returns "--/--/-- --:--:--" if it is out of range. Never throws.
    std::string GetAsString() const;
    // Formats the local time with its offset.
    std::string GetAsRFC3339String(bool withFraction) const;
    void SetFromRFC3339String(const std::string& text);
    // The pattern consists of runs of letters and quoted literals, such as "YYYY'-'MM'-'DD' 'HH':'mm':'SS'.'fffZ".
    std::string GetAsFormattedString(const std::string& pattern, bool utc) const;

    void Set(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour, std::uint16_t minute,
             std::uint16_t second, std::uint16_t millisecond, bool utc);
    // Successive calls hide backward steps of up to 0.1 s. A larger step of the system's clock is passed through.
    void SetCurrentTime();
    void SetSpecial(SmStampKind kind) { SetSpecial(static_cast<std::uint32_t>(kind)); }
    // Takes the value of SmStampKind::Now, Minimum or Maximum. Any other value has no effect.
    void SetSpecial(std::uint32_t kind);

    constexpr auto operator<=>(const CmTimeStamp&) const = default;
    constexpr CmTimeStamp operator+(CmTimeSpan span) const {
        return FromTicks(mTicks + static_cast<std::uint64_t>(span.GetTicks()));
    }
    constexpr CmTimeStamp operator-(CmTimeSpan span) const {
        return FromTicks(mTicks - static_cast<std::uint64_t>(span.GetTicks()));
    }
    constexpr CmTimeSpan operator-(CmTimeStamp other) const {
        return CmTimeSpan::FromTicks(static_cast<std::int64_t>(mTicks - other.mTicks));
    }
    constexpr CmTimeStamp& operator+=(CmTimeSpan span) { return *this = *this + span; }
    constexpr CmTimeStamp& operator-=(CmTimeSpan span) { return *this = *this - span; }

private:
    static constexpr std::int64_t MillisecondsTo1970 = 11644473600000;

    std::uint64_t mTicks = MillisecondsTo1970 * CmTimeSpan::TicksPerMillisecond;
};

// Parses an RFC 3339 string. See Primitives/Common/ValueText.h.
[[nodiscard]] bool FromString(CmTimeStamp& value, const std::string& text, std::string* typeName = nullptr);

}  // namespace NmTimeStamp

namespace NmCommon {
using NmTimeStamp::FromString;
}  // namespace NmCommon
