// Kernels that hide areas of a picture by filling or blurring them. The rules of Pixels.h apply.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels {

void FillPixels(const SmTarget& target, SmPixel pixel, const SmColor& color) noexcept;

// A range of columns or rows. The end is exclusive.
struct SmRange {
    std::uint32_t begin = 0, end = 0;

    std::uint32_t GetLength() const { return end - begin; }
    bool operator==(const SmRange&) const = default;
};

template <class Byte>
SmRows<Byte> Crop(const SmRows<Byte>& picture, SmPixel pixel, SmRange columns, SmRange rows) {
    return {picture.Row(rows.begin) + std::size_t{columns.begin} * BytesPerPixel(pixel), picture.step,
            columns.GetLength(), rows.GetLength()};
}

// Areas that share their rows. No range may be empty, and there must be at least one range of columns.
struct SmBand {
    SmRange rows;
    std::vector<SmRange> columns;
};

// The rectangle of source pixels that BoxMean may read.
struct SmReach {
    SmRange columns, rows;
};
SmReach GetBoxMeanReach(SmSize picture, std::uint32_t boxSize, std::span<const SmBand> bands) noexcept;
// Returns the bytes of scratch memory that BoxMean needs. The memory must be aligned to 8 bytes.
std::size_t BoxMeanScratch(std::uint32_t width, SmPixel pixel, std::uint32_t boxSize) noexcept;

// Sets each target sample inside the bands to the mean of the boxSize x boxSize source samples around it, to within 1.
// The edges of the source are replicated. boxSize is odd, and the bands are ordered from the top and do not overlap.
// It keeps running sums, so its cost depends on neither the box size nor the number of areas. It does not work in
// place.
void BoxMean(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t boxSize,
             std::span<const SmBand> bands, std::uint8_t* scratch) noexcept;

namespace NmPlain {
void BoxMean(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t boxSize,
             std::span<const SmBand> bands, std::uint8_t* scratch);
}

}  // namespace NmPixels
