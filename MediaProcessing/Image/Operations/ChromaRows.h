// Maps luma rows to chroma rows in a picture whose chroma planes have half the height.
//
// In a progressive picture, each chroma row belongs to two adjacent luma rows. Interleaved fields have separate chroma:
// luma rows 0 and 2 share one chroma row, rows 1 and 3 share the next, and so on in groups of four. Up to two remaining
// rows are treated as progressive. Stacked fields must not mix at their boundary.
//
// Thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "MediaProcessing/Image/ImageAttributes.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

constexpr bool HasTwoFields(SmInterlacing interlacing) {
    return interlacing >= SmInterlacing::InterleavedTopFirst && interlacing <= SmInterlacing::SeparateBottomFirst;
}

// Every step-th row, starting at the first.
struct SmRowSet {
    std::uint32_t first, step, count;
};

template <class Byte>
NmPixels::SmRows<Byte> SelectRows(const NmPixels::SmRows<Byte>& rows, const SmRowSet& set) {
    return {rows.Row(set.first), rows.step * static_cast<std::ptrdiff_t>(set.step), rows.width, set.count};
}

// Rows that can be converted like a separate progressive picture. They have one chroma row for every two luma rows, or
// for a single luma row.
struct SmChromaGroup {
    SmRowSet luma, chroma;
};

// If a chroma row is in two groups, the later group takes precedence.
std::vector<SmChromaGroup> GetChromaGroups(std::uint32_t height, SmInterlacing interlacing,
                                           SmImageOrientation orientation);

// Returns the number of luma rows after which the pairing repeats. Rows can be cropped in multiples of this.
std::uint32_t GetChromaPeriod(SmInterlacing interlacing);

}  // namespace NmMediaProcessing
