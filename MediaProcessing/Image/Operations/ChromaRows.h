// Which rows of luma and of chroma belong together in a picture whose chroma has half the height.
//
// In a progressive picture one row of chroma belongs to two rows that follow each other. Interleaved fields each have
// chroma of their own: the rows 0 and 2 share one, the rows 1 and 3 the next, and so on in fours, with a rest of up to
// two rows as in a progressive picture. Fields stored one above the other must not mix where they meet.
//
// Threads and failures: functions without state; std::bad_alloc.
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

// Every step-th row from the first on.
struct SmRowSet {
    std::uint32_t first, step, count;
};

template <class Byte>
NmPixels::SmRows<Byte> SelectRows(const NmPixels::SmRows<Byte>& rows, const SmRowSet& set) {
    return {rows.Row(set.first), rows.step * static_cast<std::ptrdiff_t>(set.step), rows.width, set.count};
}

// Rows that can be converted like a progressive picture of their own: there is one row of chroma for two of luma, or
// for the only one.
struct SmChromaGroup {
    SmRowSet luma, chroma;
};

// Where a row of chroma stands in two groups, the later one has the better claim to it.
std::vector<SmChromaGroup> GetChromaGroups(std::uint32_t height, SmInterlacing interlacing,
                                           SmImageOrientation orientation);

// After how many rows of luma the pairing repeats itself: rows can be cut off in such steps.
std::uint32_t GetChromaPeriod(SmInterlacing interlacing);

}  // namespace NmMediaProcessing
