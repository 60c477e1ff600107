// Converts the counts of XML settings to bytes and time spans. Counts that are too large saturate instead of wrapping,
// because a limit that wrapped to a small value would make retention delete recordings.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmDatabase {

inline constexpr std::int64_t BytesPerMebibyte = 1 << 20;

// Returns count * factor, or the nearest multiple of the factor that fits. The factor must be positive.
constexpr std::int64_t MultiplySaturated(std::int64_t count, std::int64_t factor) {
    const std::int64_t limit = std::numeric_limits<std::int64_t>::max() / factor;
    return std::clamp(count, -limit, limit) * factor;
}

constexpr std::int32_t SaturateTo32Bits(std::int64_t count) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(count, Limits::min(), Limits::max()));
}

constexpr std::uint64_t BytesFromMebibytes(std::int64_t count) {
    return static_cast<std::uint64_t>(MultiplySaturated(count, BytesPerMebibyte));
}

constexpr NmTimeStamp::CmTimeSpan SpanFromMinutes(std::int64_t count) {
    return NmTimeStamp::CmTimeSpan::FromMinutes(SaturateTo32Bits(count));
}

constexpr NmTimeStamp::CmTimeSpan SpanFromSeconds(std::int64_t count) {
    return NmTimeStamp::CmTimeSpan::FromSeconds(SaturateTo32Bits(count));
}

constexpr NmTimeStamp::CmTimeSpan SpanFromMilliseconds(std::int64_t count) {
    return NmTimeStamp::CmTimeSpan::FromTicks(MultiplySaturated(count, NmTimeStamp::CmTimeSpan::TicksPerMillisecond));
}

}  // namespace NmDatabase
