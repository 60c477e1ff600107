// Sizes that are computed from ratios, which come from stream headers and settings and may be anything.
#pragma once

#include <cmath>
#include <cstdint>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"

namespace NmMediaProcessing {

// A length in pixels, halves rounded up. What no image can have (not a number included) becomes one more than the
// largest size, so that the check of the size refuses it.
inline std::uint64_t RoundToSize(double length) {
    constexpr std::uint64_t largest = ImImageMemoryAllocation::MaximumSize;
    const double rounded = std::floor(length + 0.5);
    return rounded >= 0 && rounded <= largest ? static_cast<std::uint64_t>(rounded) : largest + 1;
}

}  // namespace NmMediaProcessing
