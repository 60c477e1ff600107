// Weighted sums of rows and columns of bytes, which are the inner loops of resizing.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmPixels {

struct SmRowSum {
    const std::uint8_t* first;    // row
    std::ptrdiff_t step;          // Bytes to the next row.
    const std::int16_t* weights;  // One for each row.
    std::uint32_t taps;           // The number of rows.
    std::uint32_t shift;          // The weights add up to 2^shift.
};

// Writes `bytes` sums, rounded to the nearest integer and clamped to 0..255.
using RowSum = void (*)(const SmRowSum& rows, std::uint8_t* target, std::size_t bytes);
// Returns the fastest implementation for this processor.
RowSum GetRowSum() noexcept;

// Weighted sums of columns, 8 target bytes at a time. Their source samples must be within 16 bytes of each other, so
// that one shuffle can gather them.
struct SmColumnSums {
    const std::uint32_t* offsets;  // The offset of the 16 source bytes for each 8 target bytes.
    const std::uint8_t* places;    // For each target byte, 0x80 and the index of its first sample.
    const std::int16_t* weights;   // `stride` weights for each tap. The taps add up to 2^13.
    std::size_t stride;            // The target's bytes, rounded up to a multiple of 64.
    std::uint32_t taps;
    std::uint32_t pixelBytes;  // The distance from one tap to the next.
    std::uint32_t tapsAtOnce;  // The number of taps within the same 16 bytes.
};

// The 64 bytes after the end of the row must be readable.
using ColumnSum = void (*)(const SmColumnSums& sums, const std::uint8_t* row, std::uint8_t* target, std::size_t bytes);
// Returns null if the processor lacks the necessary instructions.
ColumnSum GetColumnSum() noexcept;

}  // namespace NmPixels
