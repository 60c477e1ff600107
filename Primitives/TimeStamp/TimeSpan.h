// A duration: a signed count of 100-nanosecond ticks. Plain value; sums wrap and nothing fails.
#pragma once

#include <compare>
#include <cstdint>
#include <string>

namespace NmTimeStamp {

class CmTimeSpan {
public:
    static constexpr std::int64_t TicksPerMillisecond = 10000;

    constexpr CmTimeSpan() = default;
    // Explicit and with days first: for a duration in one unit use the From functions.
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

    // The whole length in each unit, cut toward zero.
    constexpr std::int64_t GetDays() const { return GetHours() / 24; }
    constexpr std::int64_t GetHours() const { return GetMinutes() / 60; }
    constexpr std::int64_t GetMinutes() const { return GetSeconds() / 60; }
    constexpr std::int64_t GetSeconds() const { return GetMilliseconds() / 1000; }
    constexpr std::int64_t GetMilliseconds() const { return mTicks / TicksPerMillisecond; }
    constexpr std::int64_t GetTicks() const { return mTicks; }
    constexpr bool IsNegative() const { return mTicks < 0; }
    // "1 day, 2 hours and 3 minutes".
    std::string GetAsString() const;

    constexpr CmTimeSpan operator+(CmTimeSpan other) const { return FromTicks(Wrap(mTicks, 1, other.mTicks)); }
    constexpr CmTimeSpan operator-(CmTimeSpan other) const {
        return FromTicks(
            static_cast<std::int64_t>(static_cast<std::uint64_t>(mTicks) - static_cast<std::uint64_t>(other.mTicks)));
    }
    constexpr CmTimeSpan& operator+=(CmTimeSpan other) { return *this = *this + other; }
    constexpr CmTimeSpan& operator-=(CmTimeSpan other) { return *this = *this - other; }
    // Cut toward zero to whole ticks. What is too long becomes the longest span of its sign, what is no number 0.
    constexpr CmTimeSpan operator*(double factor) const { return Cut(static_cast<double>(mTicks) * factor); }
    constexpr CmTimeSpan operator/(double divisor) const { return Cut(static_cast<double>(mTicks) / divisor); }
    constexpr auto operator<=>(const CmTimeSpan&) const = default;

private:
    // value * factor + more, wrapping instead of overflowing.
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
