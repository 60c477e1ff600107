// Kernels that look at the neighbours of a sample. A picture is a grid of bytes here: the neighbours to the left and
// right of a sample are a pixel's bytes away, whatever the channel.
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

// ---- Wiener: in groups of samples that start with the same channel every time ----

using FloatsTag = hn::Repartition<float, BytesTag>;
using Floats = hn::Vec<FloatsTag>;
using IntegersTag = hn::Repartition<std::int32_t, BytesTag>;
constexpr std::size_t FloatLanes = Lanes / 4, Group = 3 * FloatLanes;  // whole pixels of any kind

struct SmMoments {
    Floats sum;       // of the nine samples
    Floats variance;  // times 81
};
HWY_INLINE SmMoments GetMoments(const Byte* const (&rows)[3], std::size_t x, std::size_t bytes) {
    const IntegersTag d;
    const hn::Rebind<std::uint8_t, IntegersTag> quarter;
    auto sum = hn::Zero(d), squares = hn::Zero(d);
    for (const Byte* row : rows)
        for (const Byte* at : {row + x - bytes, row + x, row + x + bytes}) {
            const auto value = hn::PromoteTo(d, hn::LoadU(quarter, at));
            sum = hn::Add(sum, value);
            squares = hn::Add(squares, hn::Mul(value, value));
        }
    const Floats total = hn::ConvertTo(FloatsTag(), sum);
    return {total, hn::NegMulAdd(total, total, hn::Mul(hn::ConvertTo(FloatsTag(), squares), hn::Set(FloatsTag(), 9)))};
}

// Calls work(rows, target, samples) for every group of inner samples. The pointers lead to the first of them in the
// three rows and in the target, where a whole group may be read and written; `samples` of them count.
template <class Work>
HWY_INLINE void ForGroups(const SmSource& source, const SmTarget& target, std::size_t bytes, Work work) {
    const std::size_t end = (target.width - 1) * bytes;
    for (std::uint32_t y = 1; y + 1 < target.height; ++y)
        for (std::size_t x = bytes; x < end; x += Group) {
            const Byte* rows[3] = {source.Row(y - 1) + x, source.Row(y) + x, source.Row(y + 1) + x};
            Byte* to = target.Row(y) + x;
            const std::size_t samples = std::min(Group, end - x);
            if (samples == Group) {
                work(rows, to, samples);
                continue;
            }
            Byte buffers[3][Group + 8], result[Group];
            for (int i = 0; i < 3; ++i) {
                std::memcpy(buffers[i], rows[i] - bytes, samples + 2 * bytes);
                rows[i] = buffers[i] + bytes;
            }
            std::memcpy(result, to, samples);
            work(rows, result, samples);
            std::memcpy(to, result, samples);
        }
}

void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    const std::size_t bytes = BytesPerPixel(pixel);
    for (std::uint32_t y = 0; y < target.height; ++y) std::memcpy(target.Row(y), source.Row(y), target.width * bytes);
    if (target.width < 3 || target.height < 3) return;

    const FloatsTag d;
    std::uint64_t total[12] = {};  // by the place in a group, modulo 12, which all kinds of pixels divide
    ForGroups(source, target, bytes, [&](const Byte* const(&rows)[3], Byte*, std::size_t samples) {
        alignas(64) std::int32_t variances[Group];
        for (std::size_t i = 0; i < Group; i += FloatLanes)
            hn::Store(hn::ConvertTo(IntegersTag(), GetMoments(rows, i, bytes).variance), IntegersTag(), variances + i);
        std::fill(variances + samples, variances + Group, 0);
        for (std::size_t i = 0; i < Group; i += 12)
            for (std::size_t k = 0; k < 12; ++k) total[k] += static_cast<std::uint32_t>(variances[i + k]);
    });
    alignas(64) float noise[Group] = {};
    for (std::size_t i = 0; i < Group; ++i) {
        std::uint64_t sum = 0;
        for (std::size_t k = i % bytes; k < 12; k += bytes) sum += total[k];
        noise[i] = static_cast<float>(static_cast<double>(sum) / ((target.width - 2.0) * (target.height - 2.0)));
    }

    ForGroups(source, target, bytes, [&](const Byte* const(&rows)[3], Byte* to, std::size_t) {
        const hn::Rebind<std::uint8_t, FloatsTag> quarter;
        const IntegersTag integers;
        for (std::size_t i = 0; i < Group; i += FloatLanes) {
            const SmMoments moments = GetMoments(rows, i, bytes);
            const Floats ofNoise = hn::Load(d, noise + i), mean = hn::Mul(moments.sum, hn::Set(d, 1.0f / 9));
            const Floats above = hn::Max(hn::Sub(moments.variance, ofNoise), hn::Zero(d));
            // Where both are 0, so is the upper one, and the mean remains.
            const Floats larger = hn::Max(hn::Max(moments.variance, ofNoise), hn::Set(d, 1e-6f));
            const Floats here = hn::ConvertTo(d, hn::PromoteTo(integers, hn::LoadU(quarter, rows[1] + i)));
            const Floats value = hn::MulAdd(hn::Div(above, larger), hn::Sub(here, mean), mean);
            hn::StoreU(hn::DemoteTo(quarter, hn::ConvertTo(integers, hn::Add(value, hn::Set(d, 0.5f)))), quarter,
                       to + i);
        }
    });
}

// ---- Fields ----

// A row of the bottom field. Where it stands out from both rows of the top field beside it, and so does a row of its
// own field from its neighbour, the fields were taken at different moments: the mean of the top field's rows replaces
// it.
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
        // Rows beyond the picture look like the top field's nearest one, which never counts as motion.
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
