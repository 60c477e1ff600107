// The scalar versions of the kernels in Differences.h.
#include <algorithm>
#include <cstdlib>

#include "Primitives/Pixels/Differences.h"

namespace NmPixels::NmPlain {
namespace {

// Calls work(x, y, difference) for every pixel.
template <class Work>
void ForEachDifference(const SmPicturePair& pair, Work work) {
    const std::uint32_t bytes = BytesPerPixel(pair.pixel);
    // Green is at 1 in both orders, so only red and blue change places: with `blueFirst`, red is
    // at 2 and blue at 0.
    const int red = pair.blueFirst ? 2 : 0, blue = 2 - red;
    for (std::uint32_t y = 0; y < pair.after.height; ++y) {
        const std::uint8_t *a = pair.before.Row(y), *b = pair.after.Row(y);
        for (std::uint32_t x = 0; x < pair.after.width; ++x, a += bytes, b += bytes) {
            const auto weigh = [&](int channel, int weight) { return weight * (a[channel] - b[channel]); };
            // The weighted changes are added with their signs before the absolute value is taken,
            // so opposite changes cancel out: red changing by 10 and green by -5 give |2990 -
            // 2935| = 55.
            const int change = bytes == 1 ? weigh(0, DifferencePerLevel)
                                          : weigh(red, RedWeight) + weigh(1, GreenWeight) + weigh(blue, BlueWeight);
            work(x, y, static_cast<std::uint32_t>(std::abs(change)));
        }
    }
}

}  // namespace

void CountChanged(const SmPicturePair& pair, std::uint32_t limit, std::uint16_t* columns) {
    std::fill_n(columns, pair.after.width, std::uint16_t{0});
    // The comparison adds 0 or 1, and a difference equal to the limit does not count.
    ForEachDifference(
        pair, [&](std::uint32_t x, std::uint32_t, std::uint32_t difference) { columns[x] += difference > limit; });
}

std::uint64_t PaintChanged(const SmPicturePair& pair, std::uint32_t limit, const SmTarget& mask, SmPixel maskPixel,
                           const SmColor& color) {
    // For a ThreeOfFour mask, the position advances by four bytes but three are written, so the
    // fourth keeps its value.
    const std::size_t bytes = BytesPerPixel(maskPixel), written = maskPixel == SmPixel::ThreeOfFour ? 3 : bytes;
    std::uint64_t count = 0;
    ForEachDifference(pair, [&](std::uint32_t x, std::uint32_t y, std::uint32_t difference) {
        count += difference > limit;
        for (std::size_t i = 0; i < written; ++i) mask.Row(y)[x * bytes + i] = difference > limit ? color[i] : 0;
    });
    return count;
}

DifferenceHistogram CountDifferences(const SmPicturePair& pair) {
    DifferenceHistogram histogram{};
    ForEachDifference(pair, [&](std::uint32_t, std::uint32_t, std::uint32_t difference) {
        // The weights add up to 1000, so the largest difference is 255 * 1000, which falls into
        // the last bin, 255.
        ++histogram[difference / DifferencePerLevel];
    });
    return histogram;
}

}  // namespace NmPixels::NmPlain
