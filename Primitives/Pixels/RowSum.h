// Weighted sums of rows of bytes, the heart of resizing.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmPixels {

struct SmRowSum {
    const std::uint8_t* first;    // row
    std::ptrdiff_t step;          // to the next
    const std::int16_t* weights;  // one a row
    std::uint32_t taps;           // rows
    std::uint32_t shift;          // the sum of the weights is 2^shift
};

// Writes `bytes` sums, rounded to the nearest and kept between 0 and 255.
using RowSum = void (*)(const SmRowSum& rows, std::uint8_t* target, std::size_t bytes);
// The fastest one that this processor runs.
RowSum GetRowSum() noexcept;

}  // namespace NmPixels
