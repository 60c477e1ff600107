// The vectorized box mean. A sum for each column slides down the picture. Running totals of these sums along the row
// then give the sum of any box as the difference of two totals.
#include "Primitives/Pixels/Areas.h"

#include "Primitives/Pixels/AreasWalk.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Areas.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::BoxMean;

#else

using SumsTag = hn::ScalableTag<std::int32_t>;
using SamplesTag = hn::Rebind<Byte, SumsTag>;
constexpr std::size_t SumLanes = hn::MaxLanes(SumsTag());

// The sum of a larger box may not fit into 31 bits. The totals may wrap around, since only their differences are used.
constexpr std::uint32_t LargestVectorizedBox = 2901;

void SlideColumnSums(const Byte* entering, const Byte* leaving, std::int32_t* sums, std::size_t count) {
    const SumsTag d;
    const auto load = [&](const Byte* from) { return hn::PromoteTo(d, hn::LoadU(SamplesTag(), from)); };
    std::size_t i = 0;
    for (; i + SumLanes <= count; i += SumLanes) {
        const auto change = leaving != nullptr ? hn::Sub(load(entering + i), load(leaving + i)) : load(entering + i);
        hn::StoreU(hn::Add(hn::LoadU(d, sums + i), change), d, sums + i);
    }
    for (; i < count; ++i) sums[i] += entering[i] - (leaving != nullptr ? leaving[i] : 0);
}

// Sets totals[i + bytes] = totals[i] + sums[i], starting from zeros.
void AccumulateAlongRow(const std::int32_t* sums, std::size_t count, std::size_t bytes, std::int32_t* totals) {
    const hn::Full128<std::int32_t> d;
    auto total = hn::Zero(d);
    hn::StoreU(total, d, totals);
    if (bytes == 1) {
        for (std::size_t i = 0; i < count; i += 4) {
            auto four = hn::LoadU(d, sums + i);
            four = hn::Add(four, hn::ShiftLeftLanes<1>(d, four));
            four = hn::Add(four, hn::ShiftLeftLanes<2>(d, four));
            hn::StoreU(hn::Add(total, four), d, totals + i + 1);
            total = hn::Add(total, hn::Broadcast<3>(four));
        }
        return;
    }
    // With three bytes in a pixel the fourth lane is meaningless, and the next store overwrites it.
    for (std::size_t i = 0; i < count; i += bytes) {
        total = hn::Add(total, hn::LoadU(d, sums + i));
        hn::StoreU(total, d, totals + i + bytes);
    }
}

// Writes (upper - lower) * factor where `selected` is 255.
void WriteMeans(const std::int32_t* upper, const std::int32_t* lower, float factor, const Byte* selected, Byte* row,
                std::size_t count) {
    const SumsTag d;
    const SamplesTag samples;
    const hn::RebindToFloat<SumsTag> floats;
    const auto write = [&](std::size_t i, Byte* to) {
        const auto sum = hn::ConvertTo(floats, hn::Sub(hn::LoadU(d, upper + i), hn::LoadU(d, lower + i)));
        const auto mean = hn::DemoteTo(samples, hn::NearestInt(hn::Mul(sum, hn::Set(floats, factor))));
        const auto mask = hn::LoadU(samples, selected + i);
        hn::StoreU(hn::Or(hn::And(mask, mean), hn::AndNot(mask, hn::LoadU(samples, to))), samples, to);
    };
    std::size_t i = 0;
    for (; i + SumLanes <= count; i += SumLanes) write(i, row + i);
    if (i == count) return;
    Byte rest[SumLanes] = {};
    std::memcpy(rest, row + i, count - i);
    write(i, rest);
    std::memcpy(row + i, rest, count - i);
}

// Sets the bytes of the band's samples to 255 and all others in its extent to 0.
void SelectSamples(const SmBand& band, SmRange extent, SmPixel pixel, Byte* selected) {
    const std::size_t bytes = BytesPerPixel(pixel);
    std::memset(selected + extent.begin * bytes, 0, extent.GetLength() * bytes);
    for (const SmRange& range : band.columns)
        FillPixels({selected + range.begin * bytes, 0, range.GetLength(), 1}, pixel, {255, 255, 255, 255});
}

void BoxMean(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t boxSize,
             std::span<const SmBand> bands, std::uint8_t* scratch) {
    if (boxSize > LargestVectorizedBox) return NmPlain::BoxMean(source, target, pixel, boxSize, bands, scratch);
    const std::size_t bytes = BytesPerPixel(pixel), margin = boxSize / 2 * bytes;
    const std::size_t length = GetPaddedRowLength(source.width, pixel, boxSize);
    std::int32_t* const padded = reinterpret_cast<std::int32_t*>(scratch);  // The sums with a margin on each side.
    std::int32_t* const totals = padded + length;
    Byte* const selected = reinterpret_cast<Byte*>(totals + length);
    std::int32_t *const first = padded + margin, *const last = first + (source.width - 1) * bytes;

    const SmRange reach = GetBoxMeanReach({source.width, source.height}, boxSize, bands).columns;
    const std::span sums(first + reach.begin * bytes, reach.GetLength() * bytes);
    const float factor = 1.0f / static_cast<float>(boxSize * boxSize);
    const auto replicate = [&](const std::int32_t* edge, std::int32_t* to) {
        if (bytes == 1)
            std::fill_n(to, margin, *edge);
        else
            for (std::size_t i = 0; i < margin; i += bytes) std::copy_n(edge, bytes, to + i);
    };

    SmRange extent;
    const auto slide = [&](const Byte* entering, const Byte* leaving) {
        SlideColumnSums(entering, leaving, sums.data(), sums.size());
    };
    const auto write = [&](const SmBand& band, std::uint32_t y) {
        if (y == band.rows.begin) {
            extent = GetColumnExtent({&band, 1});
            SelectSamples(band, extent, pixel, selected);
        }
        if (reach.begin == 0) replicate(first, padded);
        if (reach.end == source.width) replicate(last, last + bytes);
        const std::size_t begin = extent.begin * bytes, count = extent.GetLength() * bytes;
        AccumulateAlongRow(padded + begin, count + 2 * margin, bytes, totals);
        WriteMeans(totals + boxSize * bytes, totals, factor, selected + begin, target.Row(y) + begin, count);
    };
    SlideBoxDown(source, reach.begin * bytes, sums, boxSize, bands, slide, write);
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(BoxMean);
void BoxMean(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t boxSize,
             std::span<const SmBand> bands, std::uint8_t* scratch) noexcept {
    HWY_DYNAMIC_DISPATCH(BoxMean)(source, target, pixel, boxSize, bands, scratch);
}

}  // namespace NmPixels
#endif
