// A duration, stored as a signed count of 100-nanosecond ticks.
//
// This is a value type. Sums wrap on overflow, and nothing throws.
#pragma once

#include <compare>
#include <cstdint>
#include <string>

namespace NmTimeStamp {

class CmTimeSpan {
public:
    static constexpr std::int64_t TicksPerMillisecond = 10000;

    constexpr CmTimeSpan() = default;
    // The first argument is days. For a duration in a single unit, use the From functions.
    constexpr explicit CmTimeSpan(std::int32_t days, std::int32_t hours = 0, std::int32_t minutes = 0,
                                  std::int32_t seconds = 0, std::int64_t milliseconds = 0, std::int64_t ticks = 0)
        : mTicks(Wrap(Wrap(((std::int64_t{days} * 24 + hours) * 60 + minutes) * 60 + seconds, 1000, milliseconds),
                      TicksPerMillisecond, ticks)) {}
    static constexpr CmTimeSpan FromDays(std::int32_t days) { return CmTimeSpan(days); }
    static constexpr CmTimeSpan FromMinutes(std::int32_t minutes) { return CmTimeSpan(0, 0, minutes); }
    static constexpr CmTimeSpan FromSeconds(std::int32_t seconds) { return CmTimeSpan(0, 0, 0, seconds); }
    static constexpr CmTimeSpan FromMilliseconds(std::int64_t milliseconds) {
        return CmTimeSpan(0, 0, 0, 0, milliseconds);
    }
    static constexpr CmTimeSpan FromTicks(std::int64_t ticks) { return CmTimeSpan(0, 0, 0, 0, 0, ticks); }

    // These return the total length in each unit, truncated toward zero.
    constexpr std::int64_t GetDays() const { return GetHours() / 24; }
    constexpr std::int64_t GetHours() const { return GetMinutes() / 60; }
    constexpr std::int64_t GetMinutes() const { return GetSeconds() / 60; }
    constexpr std::int64_t GetSeconds() const { return GetMilliseconds() / 1000; }
    constexpr std::int64_t GetMilliseconds() const { return mTicks / TicksPerMillisecond; }
    constexpr std::int64_t GetTicks() const { return mTicks; }
    constexpr bool IsNegative() const { return mTicks < 0; }
    // Returns a string such as "1 day, 2 hours and 3 minutes".
    std::string GetAsString() const;

    constexpr CmTimeSpan operator+(CmTimeSpan other) const { return FromTicks(Wrap(mTicks, 1, other.mTicks)); }
    constexpr CmTimeSpan operator-(CmTimeSpan other) const {
        return FromTicks(
            static_cast<std::int64_t>(static_cast<std::uint64_t>(mTicks) - static_cast<std::uint64_t>(other.mTicks)));
    }
    constexpr CmTimeSpan& operator+=(CmTimeSpan other) { return *this = *this + other; }
    constexpr CmTimeSpan& operator-=(CmTimeSpan other) { return *this = *this - other; }
    // The result is truncated toward zero to whole ticks. It saturates on overflow, and NaN gives 0.
    constexpr CmTimeSpan operator*(double factor) const { return Cut(static_cast<double>(mTicks) * factor); }
    constexpr CmTimeSpan operator/(double divisor) const { return Cut(static_cast<double>(mTicks) / divisor); }
    constexpr auto operator<=>(const CmTimeSpan&) const = default;

private:
    // Computes value * factor + more with wraparound instead of undefined overflow.
    static constexpr std::int64_t Wrap(std::int64_t value, std::int64_t factor, std::int64_t more) {
        return static_cast<std::int64_t>(static_cast<std::uint64_t>(value) * static_cast<std::uint64_t>(factor) +
                                         static_cast<std::uint64_t>(more));
    }
    static constexpr CmTimeSpan Cut(double ticks) {
        if (ticks > -0x1p63 && ticks < 0x1p63) return FromTicks(static_cast<std::int64_t>(ticks));
        return FromTicks(ticks > 0 ? INT64_MAX : ticks < 0 ? INT64_MIN : 0);
    }

    std::int64_t mTicks = 0;
};

}  // namespace NmTimeStamp
