// The parts of BoxMean that its plain and vectorized versions share. Private to this module.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "Primitives/Pixels/Areas.h"

namespace NmPixels {

// The arrays in the scratch memory have this many spare elements, so that a last vector may run over their end.
constexpr std::size_t BoxMeanPadding = 16;

// Returns the elements in an array that has one for each sample of a row and of the replicated edges beside it.
constexpr std::size_t GetPaddedRowLength(std::uint32_t width, SmPixel pixel, std::uint32_t boxSize) {
    return (std::size_t{width} + boxSize) * BytesPerPixel(pixel) + BoxMeanPadding;
}

// Returns the columns from the leftmost area of the bands to the rightmost.
inline SmRange GetColumnExtent(std::span<const SmBand> bands) {
    SmRange extent = bands.front().columns.front();
    for (const SmBand& band : bands)
        for (const SmRange& range : band.columns)
            extent = {std::min(extent.begin, range.begin), std::max(extent.end, range.end)};
    return extent;
}

// Slides the box down the bands. For each sample of the reached columns, `sums` holds the sum over the box's rows.
// slide(entering, leaving) must add one row to these sums and subtract another; a null `leaving` subtracts nothing.
// write(band, y) is called when the sums are those for row y.
template <class Sum, class Slide, class Write>
void SlideBoxDown(const SmSource& source, std::size_t firstByte, std::span<Sum> sums, std::uint32_t boxSize,
                  std::span<const SmBand> bands, Slide slide, Write write) {
    const std::int64_t radius = boxSize / 2;
    const auto row = [&](std::int64_t y) {
        return source.Row(static_cast<std::uint32_t>(std::clamp<std::int64_t>(y, 0, source.height - 1))) + firstByte;
    };
    std::int64_t centre = 0;
    for (const SmBand& band : bands) {
        // Starting again is cheaper than sliding across a gap that is higher than the box.
        if (&band == bands.data() || band.rows.begin - centre > boxSize) {
            centre = band.rows.begin;
            std::fill(sums.begin(), sums.end(), Sum{0});
            for (std::int64_t y = centre - radius; y <= centre + radius; ++y) slide(row(y), nullptr);
        }
        for (std::uint32_t y = band.rows.begin; y < band.rows.end; ++y) {
            for (; centre < y; ++centre) slide(row(centre + radius + 1), row(centre - radius));
            write(band, y);
        }
    }
}

}  // namespace NmPixels
