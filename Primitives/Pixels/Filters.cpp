// Kernels that use the neighbours of each sample. They treat a row as plain bytes: the left and right neighbours of a
// sample are one pixel's length away, whatever its channel.
#include "Primitives/Pixels/Pixels.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Filters.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::Deinterlace;
using NmPlain::Median;
using NmPlain::Wiener;

#else

HWY_INLINE Bytes MedianOfThree(Bytes a, Bytes b, Bytes c) { return hn::Max(hn::Min(a, b), hn::Min(hn::Max(a, b), c)); }

void Median(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    const std::size_t bytes = BytesPerPixel(pixel), rowBytes = target.width * bytes;
    if (target.height < 3 || rowBytes < Lanes + 2 * bytes) return NmPlain::Median(source, target, pixel);
    const BytesTag d;
    const Bytes mask =
        hn::BitCast(d, hn::Set(hn::Repartition<std::uint32_t, BytesTag>(), bytes == 4 ? 0x00FFFFFF : ~0u));
    std::memcpy(target.Row(0), source.Row(0), rowBytes);
    for (std::uint32_t y = 1; y + 1 < target.height; ++y) {
        const Byte *above = source.Row(y - 1), *row = source.Row(y), *below = source.Row(y + 1);
        Byte* to = target.Row(y);
        std::memcpy(to, row, bytes);
        const std::size_t last = rowBytes - bytes - Lanes;
        for (std::size_t next = bytes; next < rowBytes - bytes; next += Lanes) {
            const std::size_t x = std::min(next, last);
            const Bytes left = hn::LoadU(d, row + x - bytes), right = hn::LoadU(d, row + x + bytes);
            const Bytes up = hn::LoadU(d, above + x), down = hn::LoadU(d, below + x), here = hn::LoadU(d, row + x);
            const Bytes low = hn::Max(hn::Min(left, right), hn::Min(up, down));
            const Bytes high = hn::Min(hn::Max(left, right), hn::Max(up, down));
            const Bytes median = MedianOfThree(low, high, here);
            hn::StoreU(hn::Or(hn::And(median, mask), hn::AndNot(mask, here)), d, to + x);
        }
        std::memcpy(to + rowBytes - bytes, row + rowBytes - bytes, bytes);
    }
    std::memcpy(target.Row(target.height - 1), source.Row(target.height - 1), rowBytes);
}

// --- Wiener ---

using FloatsTag = hn::Repartition<float, BytesTag>;
using Floats = hn::Vec<FloatsTag>;
using IntegersTag = hn::Repartition<std::int32_t, BytesTag>;
using Integers = hn::Vec<IntegersTag>;
constexpr std::size_t FloatLanes = Lanes / 4, Group = 3 * FloatLanes;  // A whole number of pixels of any kind.
constexpr std::size_t Block = 16 * Group;  // The samples of a row that are processed together.

// The values must be below 2^15.
HWY_INLINE Integers AddSquare(Integers sum, Integers value) {
    const Shorts halves = hn::BitCast(ShortsTag(), value);
    Integers unused = hn::Zero(IntegersTag());
    return hn::ReorderWidenMulAccumulate(IntegersTag(), halves, halves, sum, unused);
}

struct SmMoments {
    Integers sum;       // The nine samples' sum.
    Integers variance;  // Scaled by 81.
};

// The sums of each column of three samples. Three adjacent ones add up to the sum of nine samples.
class CmColumns {
public:
    void Set(const Byte* const (&rows)[3], std::size_t count) {
        const IntegersTag d;
        const hn::Rebind<std::uint8_t, IntegersTag> quarter;
        for (std::size_t next = 0; next < count; next += FloatLanes) {
            const std::size_t i = std::min(next, count - FloatLanes);
            Integers sum = hn::Zero(d), squares = sum;
            for (const Byte* row : rows) {
                const Integers value = hn::PromoteTo(d, hn::LoadU(quarter, row + i));
                sum = hn::Add(sum, value);
                squares = AddSquare(squares, value);
            }
            hn::StoreU(sum, d, mSums + i);
            hn::StoreU(squares, d, mSquares + i);
        }
    }
    // Returns the moments around the samples that begin at i + Bytes.
    template <std::size_t Bytes>
    HWY_INLINE SmMoments GetMoments(std::size_t i) const {
        const auto sumAt = [i](const std::int32_t* sums) {
            const IntegersTag d;
            return hn::Add(hn::Add(hn::LoadU(d, sums + i), hn::LoadU(d, sums + i + Bytes)),
                           hn::LoadU(d, sums + i + 2 * Bytes));
        };
        const Integers sum = sumAt(mSums), squares = sumAt(mSquares);
        const Integers nineTimes = hn::Add(hn::ShiftLeft<3>(squares), squares);
        return {sum, hn::Sub(nineTimes, AddSquare(hn::Zero(IntegersTag()), sum))};
    }

private:
    std::int32_t mSums[Block + Group + 8] = {}, mSquares[Block + Group + 8] = {};
};

// Calls work(columns, x, y, samples) for every block of inner samples. A block begins with a whole pixel, at byte x of
// row y.
template <std::size_t Bytes, class Work>
HWY_INLINE void ForBlocks(const SmSource& source, Work work) {
    const std::size_t end = (source.width - 1) * Bytes;
    CmColumns columns;
    for (std::uint32_t y = 1; y + 1 < source.height; ++y)
        for (std::size_t x = Bytes, samples; x < end; x += samples) {
            // Extend the last block to the end of the row, so that no remainder is shorter than a vector.
            samples = end - x <= Block + Group ? end - x : Block;
            const std::size_t first = x - Bytes;
            columns.Set({source.Row(y - 1) + first, source.Row(y) + first, source.Row(y + 1) + first},
                        samples + 2 * Bytes);
            work(columns, x, y, samples);
        }
}

// Computes the mean variance of each channel, scaled by 81, and repeats these values to fill the array.
template <std::size_t Bytes>
void EstimateNoise(const SmSource& source, float (&noise)[FloatLanes + 4]) {
    const IntegersTag d;
    std::int64_t totals[Group] = {};
    ForBlocks<Bytes>(source, [&](const CmColumns& columns, std::size_t, std::uint32_t, std::size_t samples) {
        Integers sums[3] = {hn::Zero(d), hn::Zero(d), hn::Zero(d)};
        for (std::size_t i = 0; i < samples; i += Group)
            for (std::size_t k = 0; k < 3; ++k) {
                const std::size_t at = i + k * FloatLanes;
                const auto counts = hn::FirstN(d, samples - std::min(at, samples));
                const Integers variance = columns.GetMoments<Bytes>(at).variance;
                sums[k] = hn::Add(sums[k], hn::IfThenElseZero(counts, variance));
            }
        std::int32_t stored[Group];
        for (std::size_t k = 0; k < 3; ++k) hn::StoreU(sums[k], d, stored + k * FloatLanes);
        for (std::size_t i = 0; i < Group; ++i) totals[i] += stored[i];
    });
    double means[Bytes] = {};
    const double pixels = (source.width - 2.0) * (source.height - 2.0);
    for (std::size_t i = 0; i < Group; ++i) means[i % Bytes] += static_cast<double>(totals[i]) / pixels;
    for (std::size_t i = 0; i < std::size(noise); ++i) noise[i] = static_cast<float>(means[i % Bytes]);
}

template <std::size_t Bytes>
void FilterWiener(const SmSource& source, const SmTarget& target) {
    const FloatsTag d;
    const IntegersTag integers;
    const hn::Rebind<std::uint8_t, FloatsTag> quarter;
    const std::size_t last = (source.width - 1) * Bytes;
    for (std::uint32_t y = 0; y < target.height; ++y) {
        const bool isInside = y > 0 && y + 1 < target.height;
        std::memcpy(target.Row(y), source.Row(y), isInside ? Bytes : last + Bytes);
        std::memcpy(target.Row(y) + last, source.Row(y) + last, Bytes);
    }
    float noise[FloatLanes + 4];
    EstimateNoise<Bytes>(source, noise);
    ForBlocks<Bytes>(source, [&](const CmColumns& columns, std::size_t x, std::uint32_t y, std::size_t samples) {
        const Byte* const from = source.Row(y) + x;
        Byte* const to = target.Row(y) + x;
        for (std::size_t next = 0; next < samples; next += FloatLanes) {
            const std::size_t i = std::min(next, samples - FloatLanes);
            const SmMoments moments = columns.GetMoments<Bytes>(i);
            const Floats ofNoise = hn::LoadU(d, noise + i % Bytes), variance = hn::ConvertTo(d, moments.variance);
            const Floats mean = hn::Mul(hn::ConvertTo(d, moments.sum), hn::Set(d, 1.0f / 9));
            const Floats above = hn::Max(hn::Sub(variance, ofNoise), hn::Zero(d));
            // The lower limit avoids 0 / 0. In that case `above` is 0, and the result is the mean.
            const Floats larger = hn::Max(hn::Max(variance, ofNoise), hn::Set(d, 1e-6f));
            const Floats here = hn::ConvertTo(d, hn::PromoteTo(integers, hn::LoadU(quarter, from + i)));
            const Floats value = hn::MulAdd(hn::Div(above, larger), hn::Sub(here, mean), mean);
            const auto rounded = hn::ConvertTo(integers, hn::Add(value, hn::Set(d, 0.5f)));
            hn::StoreU(hn::DemoteTo(quarter, rounded), quarter, to + i);
        }
    });
}

void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    const std::size_t bytes = BytesPerPixel(pixel);
    if (target.height < 3 || target.width * bytes < FloatLanes + 2 * bytes)
        return NmPlain::Wiener(source, target, pixel);
    (bytes == 1 ? FilterWiener<1> : bytes == 3 ? FilterWiener<3> : FilterWiener<4>)(source, target);
}

// --- Deinterlacing ---

// Filters one row of the bottom field, given the two rows before it and the two after it. A sample counts as motion if
// it is brighter than both adjacent rows of the top field, and if one of the nearest rows of its own field is also
// brighter than its neighbour; or if all are darker. It is then replaced by the mean of the two top field rows.
void RowDeinterlaced(std::size_t width, const Byte* const (&five)[5], Byte* target, Byte threshold) {
    const SmFrom sources[] = {{five[0], 1}, {five[1], 1}, {five[2], 1}, {five[3], 1}, {five[4], 1}};
    const SmTo targets[] = {{target, 1}};
    ForRow(width, sources, targets, [=](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        const Bytes limit = hn::Set(d, threshold);
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            const Bytes before = hn::LoadU(d, from[0] + x), above = hn::LoadU(d, from[1] + x);
            const Bytes here = hn::LoadU(d, from[2] + x), below = hn::LoadU(d, from[3] + x);
            const Bytes after = hn::LoadU(d, from[4] + x);
            const Bytes brighter = hn::Min(hn::Min(hn::SaturatedSub(here, above), hn::SaturatedSub(here, below)),
                                           hn::Max(hn::SaturatedSub(before, above), hn::SaturatedSub(after, below)));
            const Bytes darker = hn::Min(hn::Min(hn::SaturatedSub(above, here), hn::SaturatedSub(below, here)),
                                         hn::Max(hn::SaturatedSub(above, before), hn::SaturatedSub(below, after)));
            const auto isStill = hn::Eq(hn::SaturatedSub(hn::Max(brighter, darker), limit), hn::Zero(d));
            hn::StoreU(hn::IfThenElse(isStill, here, hn::AverageRound(above, below)), d, to[0] + x);
        }
    });
}

void Deinterlace(const SmSource& source, const SmTarget& target, std::uint32_t threshold) {
    const std::uint32_t height = target.height;
    for (std::uint32_t y = 0; y < height; ++y) {
        if (y % 2 == 0) {
            std::memcpy(target.Row(y), source.Row(y), target.width);
            continue;
        }
        // Replace rows outside of the picture with the nearest row of the top field, which never counts as motion.
        const Byte *above = source.Row(y - 1), *below = y + 1 < height ? source.Row(y + 1) : above;
        const Byte* const five[] = {y > 1 ? source.Row(y - 2) : above, above, source.Row(y), below,
                                    y + 2 < height ? source.Row(y + 2) : below};
        RowDeinterlaced(target.width, five, target.Row(y), static_cast<Byte>(std::min(threshold, 255u)));
    }
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(Median);
void Median(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept {
    HWY_DYNAMIC_DISPATCH(Median)(source, target, pixel);
}

HWY_EXPORT(Wiener);
void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept {
    HWY_DYNAMIC_DISPATCH(Wiener)(source, target, pixel);
}

HWY_EXPORT(Deinterlace);
void Deinterlace(const SmSource& source, const SmTarget& target, std::uint32_t threshold) noexcept {
    HWY_DYNAMIC_DISPATCH(Deinterlace)(source, target, threshold);
}

}  // namespace NmPixels
#endif
