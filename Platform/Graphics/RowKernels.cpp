/*
 * Turns one row of a mesh into source positions, samples the source at them, and keeps the running
 * sums from which a blurred row is scaled, using Highway vectors. InterpolateMeshRow fills the xs
 * and ys that SampleRow then reads; the sum functions work on 32-bit totals, and ScaleSums turns a
 * difference of two totals back into bytes. The first part is compiled once for each enabled
 * instruction set, and the wrappers at the end choose among those builds at run time. Vector loops
 * may run past the count in float and sum arrays, but not in byte targets.
 */
#include "Platform/Graphics/RowKernels.h"

#include <algorithm>
#include <cstring>

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it has to name this very
// file.
#define HWY_TARGET_INCLUDE "Platform/Graphics/RowKernels.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace NmPlatform::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using FloatsTag = hn::CappedTag<float, KernelPadding>;
using IntsTag = hn::RebindToSigned<FloatsTag>;
using PixelsTag = hn::RebindToUnsigned<FloatsTag>;
using BytesTag = hn::Rebind<std::uint8_t, FloatsTag>;
using Floats = hn::Vec<FloatsTag>;
using Ints = hn::Vec<IntsTag>;
using Pixels = hn::Vec<PixelsTag>;
// A compile-time bound, so it can size the arrays below. Capping the tag at KernelPadding keeps it
// at 16 or less, so a loop that steps by Lanes overruns its count by 15 elements at most.
constexpr std::size_t Lanes = hn::MaxLanes(FloatsTag());

// Stores the first `count` lanes, or all if there are fewer.
template <class Tag>
HWY_INLINE void StoreUpTo(hn::Vec<Tag> vector, Tag tag, std::size_t count, std::uint8_t* target) {
    hn::TFromD<Tag> lanes[Lanes];
    hn::StoreU(vector, tag, lanes);
    // The full case copies a size known at compile time; the short one keeps the write inside a
    // row that ends before a whole vector does.
    if (count >= Lanes)
        std::memcpy(target, lanes, sizeof lanes);
    else
        std::memcpy(target, lanes, count * sizeof lanes[0]);
}

// Interpolates down the vertical edges of the cells first, then across between two neighbouring
// edges, so the result is bilinear within a cell. The mesh needs a vertex row below and a vertex
// column to the right of the last cell that is used.
void InterpolateMeshRow(const SmMesh& mesh, std::uint32_t y, std::uint32_t count, float* xs, float* ys) {
    const FloatsTag d;
    const std::size_t cellSize = mesh.cellSize, stride = mesh.columns + std::size_t{1};
    const SmVertex* const above = mesh.vertices.data() + y / cellSize * stride;
    // Pixels are taken at their centres. With cells of 16, row 35 lies in cell row 2 and down is
    // (3 + 0.5) / 16 = 0.21875.
    const float perPixel = 1 / static_cast<float>(cellSize),
                down = (static_cast<float>(y % cellSize) + 0.5f) * perPixel;
    const auto getEdge = [=](std::size_t column) {
        const SmVertex &top = above[column], &bottom = above[column + stride];
        return SmVertex{top.x + (bottom.x - top.x) * down, top.y + (bottom.y - top.y) * down};
    };
    // With 8 lanes and cells of 16, first holds 0.5/16 to 7.5/16 and step is 0.5.
    const Floats first = hn::Mul(hn::Iota(d, 0.5f), hn::Set(d, perPixel)), step = hn::Set(d, Lanes * perPixel);
    SmVertex left = getEdge(0);
    for (std::size_t column = 0, begin = 0; begin < count; ++column, begin += cellSize) {
        const SmVertex right = getEdge(column + 1);
        // A vector that reaches beyond its cell is overwritten by the next cell.
        Floats across = first;
        for (std::size_t x = begin; x < std::min<std::size_t>(begin + cellSize, count); x += Lanes) {
            hn::StoreU(hn::MulAdd(across, hn::Set(d, right.x - left.x), hn::Set(d, left.x)), d, xs + x);
            hn::StoreU(hn::MulAdd(across, hn::Set(d, right.y - left.y), hn::Set(d, left.y)), d, ys + x);
            across = hn::Add(across, step);
        }
        // The right edge of this cell is the left edge of the next, so each edge is computed once.
        left = right;
    }
}

// Blends two bytes of each pixel at once: those selected by 0x00FF00FF. The weight of b is in 1/256.
HWY_INLINE Pixels Blend(Pixels a, Pixels b, Pixels weight) {
#if HWY_TARGET == HWY_SCALAR
    // Both bytes are blended in one 32-bit sum: a field reaches 65408 at most, so nothing carries
    // from the lower into the upper one.
    return hn::Set(PixelsTag(), (a.raw * (256 - weight.raw) + b.raw * weight.raw + 0x00800080) >> 8 & 0x00FF00FF);
#else
    // Each 16-bit lane holds one byte value, so the weight is copied into both halves of the
    // pixel. The exact sum is a * (256 - weight) + b * weight + 128, at most 255 * 256 + 128 =
    // 65408. For a = 10, b = 20 and weight 64 it is 3328, which gives 13 for 12.5.
    const hn::Repartition<std::uint16_t, PixelsTag> d;
    const auto from = hn::BitCast(d, a), weights = hn::BitCast(d, hn::Or(weight, hn::ShiftLeft<16>(weight)));
    const auto start = hn::Add(hn::ShiftLeft<8>(from), hn::Set(d, 128));
    // The product may wrap around, but the sum fits.
    return hn::BitCast(PixelsTag(),
                       hn::ShiftRight<8>(hn::Add(start, hn::Mul(hn::Sub(hn::BitCast(d, b), from), weights))));
#endif
}

HWY_INLINE Pixels EvenBytes(Pixels pixels) { return hn::And(pixels, hn::Set(PixelsTag(), 0x00FF00FF)); }
// Moves the other two bytes into the places that Blend works on: 0x44332211 becomes 0x00440022,
// while EvenBytes yields 0x00330011.
HWY_INLINE Pixels OddBytes(Pixels pixels) { return EvenBytes(hn::ShiftRight<8>(pixels)); }

HWY_INLINE Pixels Gather(const std::uint8_t* base, Ints offsets) {
#if HWY_TARGET == HWY_AVX3 || HWY_TARGET == HWY_AVX2
    return hn::GatherOffset(PixelsTag(), reinterpret_cast<const std::uint32_t*>(base), offsets);
#else
    // The library's emulation expects aligned addresses.
    std::int32_t each[Lanes];
    std::uint32_t pixels[Lanes];
    hn::StoreU(offsets, IntsTag(), each);
    for (std::size_t i = 0; i < Lanes; ++i) std::memcpy(&pixels[i], base + each[i], sizeof pixels[i]);
    return hn::LoadU(PixelsTag(), pixels);
#endif
}

// The first of the two pixels between which a position lies, and the weight of the second.
struct SmTaps {
    Ints index;
    Pixels weight;
};

// Works in 1/256 of a pixel. Pixel centres lie at half positions, hence minus 128, and the
// remaining 0.5 makes the truncating conversion round. Position 2.25 gives 448.5, so 448: index 1
// and weight 192.
HWY_INLINE SmTaps FindTaps(Floats position, std::int32_t size) {
    const FloatsTag df;
    const IntsTag d;
    // Limiting the integer is what keeps every read inside the source.
    const Ints unlimited = hn::ConvertTo(d, hn::MulAdd(position, hn::Set(df, 256), hn::Set(df, -127.5f)));
    const Ints fixed = hn::Min(hn::Max(unlimited, hn::Zero(d)), hn::Set(d, (size - 1) * 256));
    // The index stops at the last but one pixel so that a second one exists; the last pixel is
    // then reached with weight 256. In a row of 10, the limit 2304 gives index 8 and weight 2304 -
    // 2048. With size 1 both are zero.
    const Ints index = hn::Min(hn::ShiftRight<8>(fixed), hn::Set(d, std::max(size - 2, 0)));
    return {index, hn::BitCast(PixelsTag(), hn::Sub(fixed, hn::ShiftLeft<8>(index)))};
}

template <std::uint32_t PixelSize>
void SampleRowOf(const SmMesh& mesh, const NmPixels::SmSource source, const float* xs, const float* ys,
                 std::uint32_t count, std::uint8_t* target) {
    const FloatsTag df;
    const PixelsTag d;
    const Floats centreX = hn::Set(df, mesh.centre.x), centreY = hn::Set(df, mesh.centre.y);
    const Floats squaredRadius = hn::Set(df, mesh.radius * mesh.radius);
    const Pixels black = hn::Set(d, 0xFF000000);
    const Ints step = hn::Set(IntsTag(), static_cast<std::int32_t>(source.step));
    // With a single row both pointers name it, since there is no second row to read.
    const std::uint8_t *const upper = source.data, *const lower = source.Row(source.height > 1 ? 1 : 0);
    // A right pixel of three bytes is read from one byte earlier, so that the read ends with the pixel.
    constexpr int RightOffset = 2 * PixelSize - 4, RightShift = 8 * (4 - PixelSize);
    for (std::size_t i = 0; i < count; i += Lanes) {
        const Floats x = hn::LoadU(df, xs + i), y = hn::LoadU(df, ys + i);
        const Floats dx = hn::Sub(x, centreX), dy = hn::Sub(y, centreY);
        // Positions outside the circle, and NaN, fail the comparison and become 0 below, so they
        // still read inside the source; the colour found there is replaced by black.
        const auto inside = hn::Le(hn::MulAdd(dx, dx, hn::Mul(dy, dy)), squaredRadius);
        const SmTaps across = FindTaps(hn::IfThenElseZero(inside, x), source.width);
        const SmTaps down = FindTaps(hn::IfThenElseZero(inside, y), source.height);
        const Ints offsets = hn::Add(hn::Mul(down.index, step), hn::Mul(across.index, hn::Set(IntsTag(), PixelSize)));
        const Pixels a = Gather(upper, offsets), b = hn::ShiftRight<RightShift>(Gather(upper + RightOffset, offsets));
        const Pixels c = Gather(lower, offsets), e = hn::ShiftRight<RightShift>(Gather(lower + RightOffset, offsets));
        // Two neighbours are blended in each of the two rows, then the rows with each other. Even
        // and odd bytes go separately, as Blend needs a free byte above each value.
        const Pixels even = Blend(Blend(EvenBytes(a), EvenBytes(b), across.weight),
                                  Blend(EvenBytes(c), EvenBytes(e), across.weight), down.weight);
        const Pixels odd = Blend(Blend(OddBytes(a), OddBytes(b), across.weight),
                                 Blend(OddBytes(c), OddBytes(e), across.weight), down.weight);
        const Pixels result = hn::IfThenElse(hn::RebindMask(d, inside), hn::Or(even, hn::ShiftLeft<8>(odd)), black);
        StoreUpTo(result, d, count - i, target + 4 * i);
    }
}

void SampleRow(const SmMesh& mesh, const NmPixels::SmSource& source, std::uint32_t pixelSize, const float* xs,
               const float* ys, std::uint32_t count, std::uint8_t* target) {
    (pixelSize == 4 ? SampleRowOf<4> : SampleRowOf<3>)(mesh, source, xs, ys, count, target);
}

void SlideSums(const std::uint8_t* entering, const std::uint8_t* leaving, std::size_t count, std::int32_t* sums) {
    const IntsTag d;
    std::size_t i = 0;
    // Takes whole vectors only, as the byte rows may end at count. With 8 lanes and 19 elements,
    // two vectors cover 0 to 15 and the scalar loop adds 16 to 18.
    for (; i + Lanes <= count; i += Lanes) {
        const Ints change = hn::Sub(hn::PromoteTo(d, hn::LoadU(BytesTag(), entering + i)),
                                    hn::PromoteTo(d, hn::LoadU(BytesTag(), leaving + i)));
        hn::StoreU(hn::Add(hn::LoadU(d, sums + i), change), d, sums + i);
    }
    for (; i < count; ++i) sums[i] += entering[i] - leaving[i];
}

// Keeps a running total for each channel, so the sum over a stretch of pixels is the difference of
// two entries. Bytes 5 and 7 with pixelSize 1 give 0, 5, 12. sums receives count + pixelSize
// entries.
void AccumulateRow(const std::uint8_t* bytes, std::size_t count, std::uint32_t pixelSize, std::int32_t* sums) {
    std::fill_n(sums, pixelSize, 0);
#if HWY_TARGET != HWY_SCALAR
    // Four channels fit one vector of totals. Four bytes are loaded at a time, so count has to be
    // a multiple of four.
    if (pixelSize == 4) {
        const hn::FixedTag<std::int32_t, 4> d;
        auto sum = hn::Zero(d);
        for (std::size_t i = 0; i < count; i += 4) {
            sum = hn::Add(sum, hn::PromoteTo(d, hn::LoadU(hn::FixedTag<std::uint8_t, 4>(), bytes + i)));
            hn::StoreU(sum, d, sums + i + 4);
        }
        return;
    }
#endif
    for (std::size_t i = 0; i < count; ++i) sums[i + pixelSize] = sums[i] + bytes[i];
}

void ScaleSums(const std::int32_t* upper, const std::int32_t* lower, const std::int32_t* bias, float factor,
               std::size_t count, std::uint8_t* target) {
    const FloatsTag df;
    const IntsTag d;
    for (std::size_t i = 0; i < count; i += Lanes) {
        const Ints sum = hn::Add(hn::Sub(hn::LoadU(d, upper + i), hn::LoadU(d, lower + i)), hn::LoadU(d, bias + i));
        // Limiting the float first keeps large products within the range of the integer
        // conversion. DemoteTo saturates, so a negative value becomes 0. A sum of 600 with a
        // factor of 0.2 stores 120.
        const Floats scaled = hn::Min(hn::Mul(hn::ConvertTo(df, sum), hn::Set(df, factor)), hn::Set(df, 255));
        StoreUpTo(hn::DemoteTo(BytesTag(), hn::NearestInt(scaled)), BytesTag(), count - i, target + i);
    }
}

}  // namespace NmPlatform::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPlatform {

// Builds the table of per-target versions from which the dispatch below picks one that the
// processor supports.
HWY_EXPORT(InterpolateMeshRow);
void InterpolateMeshRow(const SmMesh& mesh, std::uint32_t y, std::uint32_t count, float* xs, float* ys) {
    HWY_DYNAMIC_DISPATCH(InterpolateMeshRow)(mesh, y, count, xs, ys);
}

HWY_EXPORT(SampleRow);
void SampleRow(const SmMesh& mesh, const NmPixels::SmSource& source, std::uint32_t pixelSize, const float* xs,
               const float* ys, std::uint32_t count, std::uint8_t* target) {
    HWY_DYNAMIC_DISPATCH(SampleRow)(mesh, source, pixelSize, xs, ys, count, target);
}

HWY_EXPORT(SlideSums);
void SlideSums(const std::uint8_t* entering, const std::uint8_t* leaving, std::size_t count, std::int32_t* sums) {
    HWY_DYNAMIC_DISPATCH(SlideSums)(entering, leaving, count, sums);
}

HWY_EXPORT(AccumulateRow);
void AccumulateRow(const std::uint8_t* bytes, std::size_t count, std::uint32_t pixelSize, std::int32_t* sums) {
    HWY_DYNAMIC_DISPATCH(AccumulateRow)(bytes, count, pixelSize, sums);
}

HWY_EXPORT(ScaleSums);
void ScaleSums(const std::int32_t* upper, const std::int32_t* lower, const std::int32_t* bias, float factor,
               std::size_t count, std::uint8_t* target) {
    HWY_DYNAMIC_DISPATCH(ScaleSums)(upper, lower, bias, factor, count, target);
}

}  // namespace NmPlatform
#endif
