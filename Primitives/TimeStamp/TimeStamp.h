// A point in time: an unsigned count of 100-nanosecond ticks since 1601-01-01 00:00 UTC, 8 bytes, always UTC.
//
// Stored files and peers exchange milliseconds since 1970 (GetAsMilliseconds) or the raw ticks (GetTicks). Local time
// exists only in texts and calendar fields. Operations in a named zone are in TimeZone.h.
//
// Threads: a plain value; SetCurrentTime may be called from any thread. Failures: CmTimeError, whose codes are listed
// below; arithmetic and comparison never fail.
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
    // 1970-01-01 00:00 UTC.
    constexpr CmTimeStamp() = default;
    // Milliseconds since 1970, from -11644473600000 to 1833029933770955; outside it throws code 0.
    explicit CmTimeStamp(std::int64_t milliseconds);
    explicit CmTimeStamp(SmStampKind kind);
    // As Set.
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

    // Calendar fields in UTC or in the machine's zone. Week days go from 0, Sunday, to 6.
    std::uint32_t GetYear(bool utc) const;
    std::uint32_t GetMonth(bool utc) const;
    std::uint32_t GetDay(bool utc) const;
    std::uint32_t GetWeekDay(bool utc) const;
    std::uint32_t GetHour(bool utc) const;
    std::uint32_t GetMinute(bool utc) const;
    std::uint32_t GetSecond(bool utc) const;
    std::uint32_t GetMillisecond(bool utc) const;
    // Local time minus UTC at this instant.
    CmTimeSpan GetOffset() const;

    // The local time as the current locale writes it; "--/--/-- --:--:--" when there is none. Never throws.
    std::string GetAsString() const;
    // Local time with its offset.
    std::string GetAsRFC3339String(bool withFraction) const;
    void SetFromRFC3339String(const std::string& text);
    // Runs of pattern letters, as "YYYY'-'MM'-'DD' 'HH':'mm':'SS'.'fffZ".
    std::string GetAsFormattedString(const std::string& pattern, bool utc) const;

    void Set(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour, std::uint16_t minute,
             std::uint16_t second, std::uint16_t millisecond, bool utc);
    // Successive calls do not go back by up to 0.1 s; a greater step back of the clock shows.
    void SetCurrentTime();
    void SetSpecial(SmStampKind kind) { SetSpecial(static_cast<std::uint32_t>(kind)); }
    // 0 now, 1 the smallest, 2 the greatest stamp; any other kind changes nothing.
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

// An RFC 3339 text; see Primitives/Common/ValueText.h.
[[nodiscard]] bool FromString(CmTimeStamp& value, const std::string& text, std::string* typeName = nullptr);

}  // namespace NmTimeStamp

namespace NmCommon {
using NmTimeStamp::FromString;
}  // namespace NmCommon
