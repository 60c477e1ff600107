// Mirroring and transposing.
#include "Primitives/Pixels/Pixels.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each instruction set, so it must name this very
// file. Each pass compiles the kernels into another HWY_NAMESPACE.
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Geometry.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::Mirror;
using NmPlain::Transpose;

#else

template <class Rows>
Rows BottomUp(Rows rows) {
    // Find the last row before the step is negated, because Row() depends on the step.
    rows.data = rows.Row(rows.height - 1);
    rows.step = -rows.step;
    return rows;
}

// --- Mirror ---

// Loads the pixels that are mirrored at once, in reverse order.
template <int PixelBytes>
struct SmReversed {
    // Three-byte pixels take three vectors, which hold as many pixels as one vector has bytes:
    // with 32 lanes, 96 bytes are 32 pixels.
    static constexpr std::size_t Pixels = PixelBytes == 3 ? Lanes : Lanes / PixelBytes;

    explicit SmReversed(const Byte* from) {
        const BytesTag d;
        // The first order reverses single bytes. The second one reverses groups of four and keeps
        // the order of the bytes within each pixel.
        alignas(16) static constexpr Byte orders[2][16] = {{15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0},
                                                           {12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3}};
        const Bytes order = hn::LoadDup128(d, orders[PixelBytes == 4]);
        LoadPixels<PixelBytes == 3 ? 3 : 1>(from, mParts);
        // The table lookup reverses only within each block of 16 bytes, so the blocks themselves
        // must be reversed as well.
        for (int i = 0; i < (PixelBytes == 3 ? 3 : 1); ++i)
            mParts[i] = hn::ReverseBlocks(d, hn::TableLookupBytes(mParts[i], order));
    }
    // For four-byte pixels, `bits` selects the bytes that are written.
    void Store(Byte* to, std::uint32_t bits) {
        if constexpr (PixelBytes == 4) {
            const BytesTag d;
            const Bytes mask = hn::BitCast(d, hn::Set(hn::Repartition<std::uint32_t, BytesTag>(), bits));
            // Bytes outside of the mask are read back from the target, so `to` must hold valid
            // pixels before the call.
            mParts[0] = hn::Or(hn::And(mParts[0], mask), hn::AndNot(mask, hn::LoadU(d, to)));
        }
        StorePixels<PixelBytes == 3 ? 3 : 1>(mParts, to);
    }

private:
    Bytes mParts[4];
};

// Works from both ends towards the middle, so that a row can be mirrored in place.
template <int PixelBytes>
void MirrorRow(std::size_t width, const Byte* source, Byte* target, std::uint32_t bits) {
    using Reversed = SmReversed<PixelBytes>;
    constexpr std::size_t step = Reversed::Pixels * PixelBytes;
    std::size_t left = 0, right = width * PixelBytes;
    // Both ends are loaded before either is stored, since in place each store overwrites the
    // source of the other. With one-byte pixels, 32 lanes and a width of 100, one round leaves the
    // 36 bytes from 32 to 68.
    for (; right - left >= 2 * step; left += step, right -= step) {
        Reversed first(source + left), last(source + right - step);
        last.Store(target + left, bits);
        first.Store(target + right - step, bits);
    }
    // Mirror the middle through buffers. The result is at the end of the second one.
    alignas(64) Byte from[2 * step], to[2 * step];
    const std::size_t rest = right - left;
    // Less than two steps remain, possibly nothing. Mirroring the whole buffer moves these first
    // `rest` bytes to its end: with a step of 32 and a rest of 36, to offset 28.
    std::memcpy(from, source + left, rest);
    // Store() merges with what is in the buffer, so the target's bytes must be there first, or
    // masked fourth bytes would be lost.
    std::memcpy(to + 2 * step - rest, target + left, rest);
    Reversed(from + step).Store(to, bits);
    Reversed(from).Store(to + step, bits);
    std::memcpy(target + left, to + 2 * step - rest, rest);
}

void ExchangeRows(std::size_t rowBytes, Byte* upper, Byte* lower, std::uint32_t bits) {
    const SmFrom sources[] = {{upper, 1}, {lower, 1}};
    const SmTo targets[] = {{upper, 1}, {lower, 1}};
    ForRow(rowBytes, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t bytes) {
        const BytesTag d;
        const Bytes mask = hn::BitCast(d, hn::Set(hn::Repartition<std::uint32_t, BytesTag>(), bits));
        for (std::size_t x = 0; x < bytes; x += Lanes) {
            const Bytes a = hn::LoadU(d, from[0] + x), b = hn::LoadU(d, from[1] + x);
            // An exchange by exclusive or, limited to the mask: 5 and 9 differ by 12, and 5 ^ 12 =
            // 9 while 9 ^ 12 = 5. Where the mask is 0, the difference is 0 and both rows keep
            // their bytes.
            const Bytes difference = hn::And(hn::Xor(a, b), mask);
            hn::StoreU(hn::Xor(a, difference), d, to[0] + x);
            hn::StoreU(hn::Xor(b, difference), d, to[1] + x);
        }
    });
}

void Mirror(const SmSource& source, const SmTarget& target, SmPixel pixel, SmAxis axis) {
    const std::uint32_t bits = pixel == SmPixel::ThreeOfFour ? 0x00FFFFFF : 0xFFFFFFFF, height = target.height;
    const std::size_t rowBytes = std::size_t{target.width} * BytesPerPixel(pixel);
    const bool inPlace = source.data == target.data;
    SmSource from = source;
    // With a separate target, reading the source from the bottom already reverses the rows. In
    // place this would overwrite rows that are still needed, so they are exchanged at the end
    // instead.
    if (!inPlace && axis != SmAxis::Vertical) from = BottomUp(source);
    if (axis != SmAxis::Horizontal) {
        const auto mirror = pixel == SmPixel::One     ? MirrorRow<1>
                            : pixel == SmPixel::Three ? MirrorRow<3>
                                                      : MirrorRow<4>;
        for (std::uint32_t y = 0; y < height; ++y) mirror(target.width, from.Row(y), target.Row(y), bits);
    } else if (!inPlace) {
        // Copying whole rows would also overwrite the fourth bytes, which must stay as they are in
        // the target.
        if (pixel == SmPixel::ThreeOfFour) return NmPixels::Shuffle(from, pixel, target, pixel, false, SmFourth::Keep);
        for (std::uint32_t y = 0; y < height; ++y) std::memcpy(target.Row(y), from.Row(y), rowBytes);
    }
    // Half the height, rounded down, leaves the middle row alone: of 5 rows, 0 and 4 as well as 1
    // and 3 are exchanged.
    if (inPlace && axis != SmAxis::Vertical)
        for (std::uint32_t y = 0; y < height / 2; ++y)
            ExchangeRows(rowBytes, target.Row(y), target.Row(height - 1 - y), bits);
}

// --- Transpose ---
//
// Works on square blocks with sides of 16 bytes, and on as many next to each other as fit into a vector.

// Stores each 16 bytes of the vector in a different row.
template <class D>
HWY_INLINE void StoreBlocks(D d, hn::Vec<D> vector, Byte* to, std::ptrdiff_t step) {
    if constexpr (hn::MaxLanes(D()) == 16) {
        hn::StoreU(vector, d, to);
    } else {
        const hn::Half<D> half;
        StoreBlocks(half, hn::LowerHalf(half, vector), to, step);
        // The upper half continues after the rows of the lower one: for a vector of 64 bytes, a
        // half covers two blocks, so it begins two steps further.
        StoreBlocks(half, hn::UpperHalf(half, vector), to + static_cast<std::ptrdiff_t>(hn::MaxLanes(half) / 16) * step,
                    step);
    }
}

// Transposes each block, whose rows are the same 16 bytes of all vectors.
template <class Sample, class V>
HWY_INLINE void TurnBlocks(V (&rows)[16 / sizeof(Sample)]) {
    constexpr int side = 16 / sizeof(Sample);
    using D = hn::DFromV<V>;
    const D bytes;
    const hn::Repartition<Sample, D> d;
    // Each round interleaves the first half of the rows with the second. For rows a to d of four
    // samples, the first round makes a0 c0 a1 c1 and b0 d0 b1 d1, and the second a0 b0 c0 d0. A
    // side of 16 takes four rounds.
    for (int done = 1; done < side; done *= 2) {
        V next[side];
        for (int i = 0; i < side / 2; ++i) {
            const auto a = hn::BitCast(d, rows[i]), b = hn::BitCast(d, rows[i + side / 2]);
            next[2 * i] = hn::BitCast(bytes, hn::InterleaveLower(d, a, b));
            next[2 * i + 1] = hn::BitCast(bytes, hn::InterleaveUpper(d, a, b));
        }
        for (int i = 0; i < side; ++i) rows[i] = next[i];
    }
}

// For pixels of one or four bytes. The last blocks of a row or column overlap the previous ones.
template <class D, class Sample>
void TransposeBlocks(const SmSource& source, const SmTarget& target) {
    constexpr std::uint32_t side = 16 / sizeof(Sample), across = hn::MaxLanes(D()) / sizeof(Sample);
    const D d;
    for (std::uint32_t column = 0; column < source.width; column += across) {
        // Requires a width of at least `across`. For 20 columns and 16 across, the blocks begin at
        // 0 and 4, and the shared columns are written twice with the same values.
        const std::uint32_t x = std::min(column, source.width - across);
        for (std::uint32_t row = 0; row < source.height; row += side) {
            const std::uint32_t y = std::min(row, source.height - side);
            hn::Vec<D> rows[side];
            for (std::uint32_t i = 0; i < side; ++i) rows[i] = hn::LoadU(d, source.Row(y + i) + x * sizeof(Sample));
            TurnBlocks<Sample>(rows);
            // Neighbouring blocks of a source row end up below each other, `side` target rows
            // apart.
            for (std::uint32_t i = 0; i < side; ++i)
                StoreBlocks(d, rows[i], target.Row(x + i) + y * sizeof(Sample), side * target.step);
        }
    }
}

// For pixels of three bytes, which are extended to four bytes and transposed in blocks of 4x4 pixels. A load reads 16
// bytes although only 12 are needed. At the end of a row it starts earlier, so the source must have at least 6 columns.
void TransposeThree(const SmSource& source, const SmTarget& target) {
    using D = hn::Full128<std::uint8_t>;
    const D d;
    constexpr Byte none = 0x80;
    alignas(16) static constexpr Byte widenings[2][16] = {
        {0, 1, 2, none, 3, 4, 5, none, 6, 7, 8, none, 9, 10, 11, none},
        {4, 5, 6, none, 7, 8, 9, none, 10, 11, 12, none, 13, 14, 15, none}};
    alignas(16) static constexpr Byte narrowing[16] = {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, none, none, none, none};
    const auto narrow = hn::Load(d, narrowing);
    for (std::uint32_t column = 0; column < source.width; column += 4) {
        const std::uint32_t x = std::min(column, source.width - 4);
        // A load of 16 bytes covers more than five pixels, so it needs six from x on. Otherwise it
        // starts 4 bytes earlier and ends exactly after pixel x + 3. With 6 columns, x = 2 reads
        // bytes 2 to 17 of 18.
        const bool atEnd = x + 6 > source.width;
        const auto widen = hn::Load(d, widenings[atEnd]);
        for (std::uint32_t row = 0; row < source.height; row += 4) {
            const std::uint32_t y = std::min(row, source.height - 4);
            hn::Vec<D> rows[4];
            for (std::uint32_t i = 0; i < 4; ++i)
                rows[i] = hn::TableLookupBytesOr0(hn::LoadU(d, source.Row(y + i) + 3 * x - (atEnd ? 4 : 0)), widen);
            TurnBlocks<std::uint32_t>(rows);
            for (std::uint32_t i = 0; i < 4; ++i) {
                alignas(16) Byte pixels[16];
                hn::Store(hn::TableLookupBytesOr0(rows[i], narrow), d, pixels);
                // Copy just the 12 bytes of four pixels, as a full store would overwrite the next
                // pixels or pass the end of the row.
                std::memcpy(target.Row(x + i) + 3 * y, pixels, 12);
            }
        }
    }
}

void Transpose(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    const std::uint32_t bytes = BytesPerPixel(pixel), side = 16 / bytes;
    // The overlapping blocks need at least one full block in each direction. The 6 is for
    // TransposeThree, whose early load would otherwise begin before the row.
    if (source.width < std::max(side, 6u) || source.height < side) return NmPlain::Transpose(source, target, pixel);
    // Rows shorter than a full vector can still be processed with vectors of 16 bytes.
    const bool isWide = source.width * std::size_t{bytes} >= Lanes;
    if (pixel == SmPixel::Three) return TransposeThree(source, target);
    using Whole = BytesTag;
    using Narrow = hn::Full128<std::uint8_t>;
    if (pixel == SmPixel::One)
        (isWide ? TransposeBlocks<Whole, std::uint8_t> : TransposeBlocks<Narrow, std::uint8_t>)(source, target);
    else
        (isWide ? TransposeBlocks<Whole, std::uint32_t> : TransposeBlocks<Narrow, std::uint32_t>)(source, target);
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

// Builds the table of the versions for all instruction sets, from which the dispatch below chooses
// at run time. HWY_ONCE keeps this part from being compiled in every pass.
HWY_EXPORT(Mirror);
void Mirror(const SmSource& source, const SmTarget& target, SmPixel pixel, SmAxis axis) noexcept {
    HWY_DYNAMIC_DISPATCH(Mirror)(source, target, pixel, axis);
}

HWY_EXPORT(Transpose);
void Transpose(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept {
    HWY_DYNAMIC_DISPATCH(Transpose)(source, target, pixel);
}

}  // namespace NmPixels
#endif
