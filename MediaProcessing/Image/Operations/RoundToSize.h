// Safe rounding for sizes computed from ratios, which come from stream headers and settings and can have any value.
#pragma once

#include <cmath>
#include <cstdint>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"

namespace NmMediaProcessing {

// Rounds a length to whole pixels, with halves rounded up. An impossible length, including NaN, becomes one more than
// the maximum size, so that the later size check rejects it.
inline std::uint64_t RoundToSize(double length) {
    constexpr std::uint64_t largest = ImImageMemoryAllocation::MaximumSize;
    const double rounded = std::floor(length + 0.5);
    return rounded >= 0 && rounded <= largest ? static_cast<std::uint64_t>(rounded) : largest + 1;
}

}  // namespace NmMediaProcessing
