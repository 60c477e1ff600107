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

// The same for columns, 8 target bytes at a time: the samples that they are made of lie within 16 bytes of a row, where
// the processor picks them all at once.
struct SmColumnSums {
    const std::uint32_t* offsets;  // of the 16 bytes, for every 8 of the target
    const std::uint8_t* places;    // for each target byte 0x80 and the place of its first sample within them
    const std::int16_t* weights;   // tap by tap, `stride` of them each; their sum is 2^13
    std::size_t stride;            // target bytes, rounded up to a multiple of 64
    std::uint32_t taps;
    std::uint32_t pixelBytes;  // from one tap to the next
    std::uint32_t tapsAtOnce;  // that lie within the same 16 bytes
};

// The row has to be readable for 64 bytes more than it has.
using ColumnSum = void (*)(const SmColumnSums& sums, const std::uint8_t* row, std::uint8_t* target, std::size_t bytes);
// Null where the processor can't.
ColumnSum GetColumnSum() noexcept;

}  // namespace NmPixels
