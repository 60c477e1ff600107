// The vectorized kernels of Differences.h. CmLevels turns pixels of any layout into one byte of difference each, and
// the kernels consume those bytes.
#include "Primitives/Pixels/Differences.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Differences.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::CountChanged;
using NmPlain::CountDifferences;
using NmPlain::PaintChanged;

#else

// The kernels keep a byte for each column on the stack, and take wider pictures in strips.
constexpr std::uint32_t StripWidth = 4096;

// Computes differences in whole levels. They are rounded so that a level is above GetLevelLimit(limit) exactly if the
// difference is above the limit. The limit RoundDown gives plain truncation.
class CmLevels {
public:
    static constexpr std::uint32_t RoundDown = DifferencePerLevel - 1;
    static Byte GetLevelLimit(std::uint32_t limit) {
        return static_cast<Byte>(std::min(limit / DifferencePerLevel, 255u));
    }

    CmLevels(const SmPicturePair& pair, std::uint32_t limit)
        : mPair(pair), mBias(static_cast<std::int32_t>(RoundDown - limit % DifferencePerLevel)) {}

    // Calls work(x, levels) for each vector of `width` pixels from (left, y). Levels beyond the last pixel are 0.
    template <class Work>
    HWY_INLINE void ForRow(std::size_t left, std::uint32_t y, std::size_t width, Work work) const {
        const std::size_t bytes = BytesPerPixel(mPair.pixel);
        const Byte *const a = mPair.before.Row(y) + left * bytes, *const b = mPair.after.Row(y) + left * bytes;
        std::size_t x = 0;
        if (bytes == 1)
            for (; x + Lanes <= width; x += Lanes) work(x, OfGray(a + x, b + x));
        else
            for (; x + Lanes <= width; x += Lanes) work(x, OfColor(a + x * bytes, b + x * bytes));
        if (x < width) work(x, OfRest(a + x * bytes, b + x * bytes, width - x));
    }

private:
    static HWY_INLINE Bytes OfGray(const Byte* a, const Byte* b) {
        const Bytes before = hn::LoadU(BytesTag(), a), after = hn::LoadU(BytesTag(), b);
        return hn::Or(hn::SaturatedSub(before, after), hn::SaturatedSub(after, before));
    }

    HWY_NOINLINE Bytes OfColor(const Byte* a, const Byte* b) const {
        const hn::ScalableTag<std::int32_t> d;
        Bytes before[4], after[4];
        if (mPair.pixel == SmPixel::Three) {
            LoadPixels<3>(a, before);
            LoadPixels<3>(b, after);
        } else {
            LoadPixels<4>(a, before);
            LoadPixels<4>(b, after);
        }
        const std::uint32_t weights[] = {mPair.blueFirst ? BlueWeight : RedWeight, GreenWeight,
                                         mPair.blueFirst ? RedWeight : BlueWeight};
        auto levels = hn::Zero(d);
        // Each round takes one byte of every 32-bit lane.
        for (int shift = 0; shift < 32; shift += 8) {
            const auto widen = [&](Bytes samples) {
                return hn::And(hn::ShiftRightSame(hn::BitCast(d, samples), shift), hn::Set(d, 0xFF));
            };
            auto sum = hn::Zero(d);
            for (int i = 0; i < 3; ++i)
                sum = hn::Add(sum, hn::Mul(hn::Sub(widen(before[i]), widen(after[i])), hn::Set(d, weights[i])));
            // n / 1000 equals (n / 8 * 33555) >> 22 for all n below 256000.
            const auto eighths = hn::ShiftRight<3>(hn::Add(hn::Abs(sum), hn::Set(d, mBias)));
            levels = hn::Or(levels, hn::ShiftLeftSame(hn::ShiftRight<22>(hn::Mul(eighths, hn::Set(d, 33555))), shift));
        }
        return hn::BitCast(BytesTag(), levels);
    }

    HWY_NOINLINE Bytes OfRest(const Byte* a, const Byte* b, std::size_t pixels) const {
        const BytesTag d;
        const std::size_t bytes = BytesPerPixel(mPair.pixel);
        alignas(64) Byte before[4 * Lanes] = {}, after[4 * Lanes] = {};
        std::memcpy(before, a, pixels * bytes);
        std::memcpy(after, b, pixels * bytes);
        return hn::IfThenElseZero(hn::FirstN(d, pixels), bytes == 1 ? OfGray(before, after) : OfColor(before, after));
    }

    const SmPicturePair mPair;
    const std::int32_t mBias;
};

// Returns 1 for each level above the limit and 0 for the others.
HWY_INLINE Bytes IsAbove(Bytes levels, Bytes limit) {
    return hn::Min(hn::SaturatedSub(levels, limit), hn::Set(BytesTag(), 1));
}

void CountChanged(const SmPicturePair& pair, std::uint32_t limit, std::uint16_t* columns) {
    const BytesTag d;
    const CmLevels source(pair, limit);
    const Bytes levelLimit = hn::Set(d, CmLevels::GetLevelLimit(limit));
    const std::uint32_t height = pair.after.height;
    std::fill_n(columns, pair.after.width, std::uint16_t{0});
    alignas(64) Byte counts[StripWidth];
    for (std::uint32_t left = 0; left < pair.after.width; left += StripWidth) {
        const std::size_t width = std::min(StripWidth, pair.after.width - left);
        // A byte counts up to 255 rows.
        for (std::uint32_t top = 0; top < height; top += 255) {
            std::memset(counts, 0, (width + Lanes - 1) / Lanes * Lanes);
            for (std::uint32_t y = top; y < std::min(top + 255, height); ++y)
                source.ForRow(left, y, width, [&](std::size_t x, Bytes levels) {
                    hn::Store(hn::Add(hn::Load(d, counts + x), IsAbove(levels, levelLimit)), d, counts + x);
                });
            for (std::size_t x = 0; x < width; ++x) columns[left + x] += counts[x];
        }
    }
}

// Expands flags of 0 and 1 to pixels of zeros and of the colour.
template <int PixelBytes, int WrittenBytes>
void PaintRow(const Byte* flags, std::size_t width, const SmColor& color, Byte* row) {
    const BytesTag d;
    ForRow(width, {{flags, 1}}, {{row, PixelBytes}}, [&](const Byte** from, Byte** to, std::size_t pixels) {
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            const auto isStill = hn::Eq(hn::LoadU(d, from[0] + x), hn::Zero(d));
            Bytes channels[4];
            if constexpr (WrittenBytes < PixelBytes) LoadPixels<PixelBytes>(to[0] + x * PixelBytes, channels);
            for (int i = 0; i < WrittenBytes; ++i) channels[i] = hn::IfThenZeroElse(isStill, hn::Set(d, color[i]));
            StorePixels<PixelBytes>(channels, to[0] + x * PixelBytes);
        }
    });
}

std::uint64_t PaintChanged(const SmPicturePair& pair, std::uint32_t limit, const SmTarget& mask, SmPixel maskPixel,
                           const SmColor& color) {
    // Region grids make thousands of calls for a few pixels each, which would all go through buffers.
    if (mask.width < 16) return NmPlain::PaintChanged(pair, limit, mask, maskPixel, color);
    const BytesTag d;
    const hn::Repartition<std::uint64_t, BytesTag> wide;
    const CmLevels source(pair, limit);
    const Bytes levelLimit = hn::Set(d, CmLevels::GetLevelLimit(limit));
    const auto paint = maskPixel == SmPixel::One     ? PaintRow<1, 1>
                       : maskPixel == SmPixel::Three ? PaintRow<3, 3>
                       : maskPixel == SmPixel::Four  ? PaintRow<4, 4>
                                                     : PaintRow<4, 3>;
    auto count = hn::Zero(wide);
    alignas(64) Byte flags[StripWidth];
    for (std::uint32_t y = 0; y < mask.height; ++y)
        for (std::size_t left = 0; left < mask.width; left += StripWidth) {
            const std::size_t width = std::min<std::size_t>(StripWidth, mask.width - left);
            source.ForRow(left, y, width, [&](std::size_t x, Bytes levels) {
                const Bytes changed = IsAbove(levels, levelLimit);
                hn::Store(changed, d, flags + x);
                count = hn::Add(count, hn::SumsOf8(changed));
            });
            paint(flags, width, color, mask.Row(y) + left * BytesPerPixel(maskPixel));
        }
    return hn::GetLane(hn::SumOfLanes(wide, count));
}

DifferenceHistogram CountDifferences(const SmPicturePair& pair) {
    // Neighbouring pixels often have the same difference. With a table each, their increments need not wait in line.
    // The tables are longer than needed so that equal entries do not lie a multiple of 4096 bytes apart.
    constexpr std::size_t tableCount = 8;
    std::uint32_t tables[tableCount][256 + 8] = {};
    const CmLevels source(pair, CmLevels::RoundDown);
    alignas(64) Byte row[StripWidth];
    for (std::uint32_t y = 0; y < pair.after.height; ++y)
        for (std::uint32_t left = 0; left < pair.after.width; left += StripWidth) {
            const std::size_t width = std::min(StripWidth, pair.after.width - left);
            source.ForRow(left, y, width, [&](std::size_t x, Bytes levels) { hn::Store(levels, BytesTag(), row + x); });
            std::size_t x = 0;
            for (; x + tableCount <= width; x += tableCount)
                for (std::size_t i = 0; i < tableCount; ++i) ++tables[i][row[x + i]];
            for (; x < width; ++x) ++tables[0][row[x]];
        }
    DifferenceHistogram histogram{};
    for (const auto& table : tables)
        for (std::size_t level = 0; level < histogram.size(); ++level) histogram[level] += table[level];
    return histogram;
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(CountChanged);
void CountChanged(const SmPicturePair& pair, std::uint32_t limit, std::uint16_t* columns) noexcept {
    HWY_DYNAMIC_DISPATCH(CountChanged)(pair, limit, columns);
}

HWY_EXPORT(PaintChanged);
std::uint64_t PaintChanged(const SmPicturePair& pair, std::uint32_t limit, const SmTarget& mask, SmPixel maskPixel,
                           const SmColor& color) noexcept {
    return HWY_DYNAMIC_DISPATCH(PaintChanged)(pair, limit, mask, maskPixel, color);
}

HWY_EXPORT(CountDifferences);
DifferenceHistogram CountDifferences(const SmPicturePair& pair) noexcept {
    return HWY_DYNAMIC_DISPATCH(CountDifferences)(pair);
}

}  // namespace NmPixels
#endif
