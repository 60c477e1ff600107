// The parts of Areas.h that need no hand-written vector code.
#include <algorithm>
#include <cstring>

#include "Primitives/Pixels/Areas.h"
#include "Primitives/Pixels/AreasWalk.h"

namespace NmPixels {

void FillPixels(const SmTarget& target, SmPixel pixel, const SmColor& color) noexcept {
    if (pixel == SmPixel::One) return Fill(target, color[0]);
    const std::size_t bytes = BytesPerPixel(pixel), length = target.width * bytes;
    if (pixel == SmPixel::ThreeOfFour) {
        // Ones only in the fourth byte. The mask is built in memory order, so it fits any byte
        // order, and each pixel keeps its own fourth byte.
        const SmColor fourth{0, 0, 0, 255};
        std::uint32_t kept, value;
        std::memcpy(&kept, fourth.data(), 4);
        std::memcpy(&value, color.data(), 4);
        for (std::uint32_t y = 0; y < target.height; ++y) {
            std::uint8_t* const row = target.Row(y);
            for (std::size_t i = 0; i < length; i += 4) {
                std::uint32_t old;
                std::memcpy(&old, row + i, 4);
                old = (old & kept) | (value & ~kept);
                std::memcpy(row + i, &old, 4);
            }
        }
        return;
    }
    std::memcpy(target.data, color.data(), bytes);
    // The filled part doubles with each copy, and no copy is longer than what is filled, so source
    // and destination do not overlap. A row of 15 bytes grows from 3 to 6, 12 and 15.
    for (std::size_t done = bytes; done < length; done *= 2)
        std::memcpy(target.data + done, target.data, std::min(done, length - done));
    for (std::uint32_t y = 1; y < target.height; ++y) std::memcpy(target.Row(y), target.data, length);
}

SmReach GetBoxMeanReach(SmSize picture, std::uint32_t boxSize, std::span<const SmBand> bands) noexcept {
    if (bands.empty()) return {};
    // Taking the minimum first keeps the unsigned values from wrapping at the edges. With a box of
    // 5 and a width of 100, the range 1 to 99 becomes 0 to 100.
    const auto widen = [radius = boxSize / 2](SmRange range, std::uint32_t size) {
        return SmRange{range.begin - std::min(range.begin, radius), range.end + std::min(size - range.end, radius)};
    };
    return {widen(GetColumnExtent(bands), picture.width),
            widen({bands.front().rows.begin, bands.back().rows.end}, picture.height)};
}

// The plain version needs two arrays of 64-bit elements. The vectorized one fits two arrays of
// 32-bit sums and a byte mask into the same space.
std::size_t BoxMeanScratch(std::uint32_t width, SmPixel pixel, std::uint32_t boxSize) noexcept {
    return GetPaddedRowLength(width, pixel, boxSize) * 2 * sizeof(std::uint64_t);
}

void NmPlain::BoxMean(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t boxSize,
                      std::span<const SmBand> bands, std::uint8_t* scratch) {
    const std::size_t bytes = BytesPerPixel(pixel), channels = pixel == SmPixel::ThreeOfFour ? 3 : bytes;
    const SmRange reach = GetBoxMeanReach({source.width, source.height}, boxSize, bands).columns;
    const std::span sums(reinterpret_cast<std::uint64_t*>(scratch), reach.GetLength() * bytes);
    // The totals run along the row, so that the sum of a box is the difference of two of them.
    std::uint64_t* const totals = sums.data() + sums.size();
    const std::int64_t radius = boxSize / 2;
    const std::uint64_t area = std::uint64_t{boxSize} * boxSize;

    const auto slide = [&](const std::uint8_t* entering, const std::uint8_t* leaving) {
        // A negative difference wraps in the unsigned sum, which still comes out right, because a
        // column sum itself is never negative.
        for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += entering[i] - (leaving != nullptr ? leaving[i] : 0);
    };
    const auto write = [&](const SmBand& band, std::uint32_t y) {
        const SmRange extent = GetColumnExtent({&band, 1});
        for (std::size_t channel = 0; channel < channels; ++channel) {
            std::uint64_t* total = totals;
            *total = 0;
            // For a box of 3 and columns 10 and 11, x runs from 9 to 12 and fills totals[0] to
            // totals[4]. The box around column 10 is then totals[3] - totals[0], the sums of
            // columns 9 to 11.
            for (std::int64_t x = extent.begin - radius; x < extent.end + radius; ++x, ++total) {
                // Columns outside the picture take the sum of the nearest edge. `sums` begins at
                // the first reached column, not at 0.
                const std::size_t column = std::clamp<std::int64_t>(x, 0, source.width - 1) - reach.begin;
                total[1] = total[0] + sums[column * bytes + channel];
            }
            for (const SmRange& range : band.columns)
                for (std::size_t x = range.begin; x < range.end; ++x) {
                    const std::uint64_t sum = totals[x - extent.begin + boxSize] - totals[x - extent.begin];
                    // Adding half the area rounds to the nearest: with an area of 9, a sum of 13
                    // gives 1 and 14 gives 2.
                    target.Row(y)[x * bytes + channel] = static_cast<std::uint8_t>((sum + area / 2) / area);
                }
        }
    };
    SlideBoxDown(source, reach.begin * bytes, sums, boxSize, bands, slide, write);
}

}  // namespace NmPixels
