// Kernels that compare two pictures pixel by pixel, for motion detection. The rules of Pixels.h apply.
//
// The difference of two pixels is the absolute change of their luminance, in thousandths of a level: 1000 |a - b| for
// one-byte pixels, and |299 dR + 587 dG + 114 dB| for colour pixels. A fourth byte is ignored. A pixel has changed if
// its difference is above the limit.
#pragma once

#include <array>
#include <cstdint>

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels {

constexpr std::uint32_t DifferencePerLevel = 1000;
constexpr std::uint32_t RedWeight = 299, GreenWeight = 587, BlueWeight = 114;

struct SmPicturePair {
    SmSource before, after;
    SmPixel pixel = SmPixel::One;
    bool blueFirst = false;
};

using DifferenceHistogram = std::array<std::uint32_t, 256>;

// Writes the number of changed pixels in each column. The pictures have at most 65535 rows.
void CountChanged(const SmPicturePair& pair, std::uint32_t limit, std::uint16_t* columns) noexcept;
// Writes the colour for each changed pixel and zeros for all others. Returns the number of changed pixels.
std::uint64_t PaintChanged(const SmPicturePair& pair, std::uint32_t limit, const SmTarget& mask, SmPixel maskPixel,
                           const SmColor& color) noexcept;
// Returns the number of pixels for each difference in whole levels, rounded down.
DifferenceHistogram CountDifferences(const SmPicturePair& pair) noexcept;

namespace NmPlain {
void CountChanged(const SmPicturePair& pair, std::uint32_t limit, std::uint16_t* columns);
std::uint64_t PaintChanged(const SmPicturePair& pair, std::uint32_t limit, const SmTarget& mask, SmPixel maskPixel,
                           const SmColor& color);
DifferenceHistogram CountDifferences(const SmPicturePair& pair);
}  // namespace NmPlain

}  // namespace NmPixels
