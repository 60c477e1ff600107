// Kernels that reorder channels, subsample and expand chroma, or scale the range of samples.
#include "Primitives/Pixels/Pixels.h"

#undef HWY_TARGET_INCLUDE
// Highway's foreach_target.h includes the file named here again for each target it compiles for.
// Code between HWY_BEFORE_NAMESPACE and HWY_AFTER_NAMESPACE is thus compiled several times, and
// HWY_NAMESPACE keeps the copies apart. The #undef is needed because the macro may still name
// another source.
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Channels.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::CompressRange;
using NmPlain::ExpandChroma;
using NmPlain::ExpandRange;
using NmPlain::FillFourth;
using NmPlain::JoinPairs;
using NmPlain::ReduceChroma;
using NmPlain::Shuffle;
using NmPlain::SplitPairs;

#else

// Converts four-byte pixels to four-byte pixels. The bits in `taken` come from the source, with red and blue exchanged
// if requested. The others keep the target's value or, without Keep, are those of `set`.
template <bool Keep>
void RowFourToFour(std::size_t width, const Byte* source, Byte* target, bool exchange, std::uint32_t taken,
                   std::uint32_t set) {
    const SmFrom sources[] = {{source, 4}};
    const SmTo targets[] = {{target, 4}};
    // The loop has no tail and moves whole vectors, as in the other ForRow callbacks below. Each
    // run must therefore stay readable and writable when its length is rounded up to a whole
    // vector.
    ForRow(width, sources, targets, [=](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        const hn::Repartition<std::uint32_t, BytesTag> d32;
        alignas(16) static constexpr Byte orders[2][16] = {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
                                                           {2, 1, 0, 3, 6, 5, 4, 7, 10, 9, 8, 11, 14, 13, 12, 15}};
        // TableLookupBytes looks up within each 16-byte block, so the table is repeated for every
        // block of a wider vector. Four-byte pixels never cross a block.
        const Bytes order = hn::LoadDup128(d, orders[exchange]);
        // On little-endian processors the highest byte of a 32-bit lane is the pixel's fourth
        // byte, so a `taken` of 0x00FFFFFF covers the first three.
        const Bytes mask = hn::BitCast(d, hn::Set(d32, taken)), fixed = hn::BitCast(d, hn::Set(d32, set));
        for (std::size_t x = 0; x < pixels * 4; x += Lanes) {
            // The mask applies after the exchange, so `taken` refers to positions in the target
            // pixel.
            const Bytes moved = hn::And(hn::TableLookupBytes(hn::LoadU(d, from[0] + x), order), mask);
            // AndNot keeps the bits outside the mask. `fixed` is combined without masking, so
            // `set` must have no bits in common with `taken`, or they would leak into the copied
            // bytes.
            const Bytes rest = Keep ? hn::AndNot(mask, hn::LoadU(d, to[0] + x)) : fixed;
            hn::StoreU(hn::Or(moved, rest), d, to[0] + x);
        }
    });
}

// Converts three-byte pixels to three-byte pixels, five at a time. A vector has one byte more than five pixels, which
// is written back unchanged, because it belongs to the next pixel if the source is also the target.
void RowThreeToThree(std::size_t width, const Byte* source, Byte* target, bool exchange) {
    const std::size_t bytes = 3 * width;
    if (!exchange) {
        std::memmove(target, source, bytes);
        return;
    }
    // The vector has 16 bytes on every target, because the step of five pixels, or 15 bytes, is
    // built around that size.
    const hn::FixedTag<std::uint8_t, 16> d;
    alignas(16) static constexpr Byte exchanged[16] = {2, 1, 0, 5, 4, 3, 8, 7, 6, 11, 10, 9, 14, 13, 12, 15};
    const auto order = hn::Load(d, exchanged);
    std::size_t x = 0;
    if (bytes >= 16) {
        // Load the next pixels before storing these. In place, the two overlap, and the load would have to wait for the
        // store.
        auto pixels = hn::LoadU(d, source);
        // With 11 pixels, or 33 bytes, the loop runs once and stores at 0, the store after it
        // writes at 15, and the last pixel at 30 is left for the scalar loop. The limit x + 31
        // covers the load of `next`, so the final store also stays inside the row.
        HWY_UNROLL(4)
        for (; x + 15 + 16 <= bytes; x += 15) {
            const auto next = hn::LoadU(d, source + x + 15);
            hn::StoreU(hn::TableLookupBytes(pixels, order), d, target + x);
            pixels = next;
        }
        hn::StoreU(hn::TableLookupBytes(pixels, order), d, target + x);
        x += 15;
    }
    // Handles rows below 16 bytes and the one to five pixels left after the vectors. At least one
    // is left, since the row length is a multiple of 3, so the extra byte of the last vector is
    // always overwritten with its proper value.
    for (; x < bytes; x += 3) {
        // All three bytes are read before any is written, which an exchange in place requires.
        const Byte pixel[] = {source[x + 2], source[x + 1], source[x]};
        std::memcpy(target + x, pixel, 3);
    }
}

// Converts between three and four bytes per pixel by way of one vector per channel, so an exchange
// only swaps two vectors. `keep` has no effect if the target has three bytes.
template <int From, int To>
void RowShuffle(std::size_t width, const Byte* source, Byte* target, bool exchange, bool keep) {
    const SmFrom sources[] = {{source, From}};
    const SmTo targets[] = {{target, To}};
    ForRow(width, sources, targets, [=](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            Bytes pixel[4], old[4];
            LoadPixels<From>(from[0] + x * From, pixel);
            if (exchange) std::swap(pixel[0], pixel[2]);
            if constexpr (To == 4) {
                // A three-byte source has no fourth channel to copy, so the target gets 255 unless
                // its own value is kept. That value has to be read before StorePixels overwrites
                // it.
                pixel[3] = hn::Set(BytesTag(), 255);
                if (keep) {
                    LoadPixels<4>(to[0] + x * 4, old);
                    pixel[3] = old[3];
                }
            }
            StorePixels<To>(pixel, to[0] + x * To);
        }
    });
}

// Chooses a row kernel by pixel sizes. The target determines how many rows and pixels are
// processed, so the source must have at least as many.
void Shuffle(const SmSource& source, SmPixel from, const SmTarget& target, SmPixel to, bool exchangeRedBlue,
             SmFourth fourth) {
    const bool fromThree = from == SmPixel::Three, toThree = to == SmPixel::Three, keep = fourth == SmFourth::Keep;
    // For Copy, all 32 bits come from the source and ~taken is 0. Otherwise ~taken is 0xFF000000,
    // which sets the fourth byte to 255. RowFourToFour<true> ignores it and keeps the target's
    // byte.
    const std::uint32_t taken = fourth == SmFourth::Copy ? 0xFFFFFFFF : 0x00FFFFFF;
    for (std::uint32_t y = 0; y < target.height; ++y) {
        const Byte* row = source.Row(y);
        Byte* out = target.Row(y);
        if (!fromThree && !toThree) {
            const auto move = keep ? RowFourToFour<true> : RowFourToFour<false>;
            move(target.width, row, out, exchangeRedBlue, taken, ~taken);
        } else if (fromThree && toThree) {
            RowThreeToThree(target.width, row, out, exchangeRedBlue);
        } else {
            const auto move = fromThree ? RowShuffle<3, 4> : RowShuffle<4, 3>;
            move(target.width, row, out, exchangeRedBlue, keep);
        }
    }
}

void FillFourth(const SmTarget& target, Byte value) {
    // Source and target are the same row, so the first three bytes are rewritten unchanged. A
    // value of 128 gives a `set` of 0x80000000. It is widened before the shift, because a plain
    // byte would become a signed int, which cannot hold that result.
    for (std::uint32_t y = 0; y < target.height; ++y)
        RowFourToFour<false>(target.width, target.Row(y), target.Row(y), false, 0x00FFFFFF, std::uint32_t{value} << 24);
}

// --- Chroma ---

// Computes one target row from two source rows. If there is no second row, the first is passed twice.
void RowMeans(std::size_t width, const Byte* upper, const Byte* lower, Byte* target) {
    const SmFrom sources[] = {{upper, 1}, {lower, 1}};
    const SmTo targets[] = {{target, 1}};
    ForRow(width, sources, targets, [](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        // AverageRound computes (a + b + 1) / 2, so 10 and 13 give 12.
        for (std::size_t x = 0; x < pixels; x += Lanes)
            hn::StoreU(hn::AverageRound(hn::LoadU(d, from[0] + x), hn::LoadU(d, from[1] + x)), d, to[0] + x);
    });
}

// Averages blocks of 2x2 samples. `width` counts source columns, and the 2 in `targets` stands for
// two columns per target byte.
void RowBlockMeans(std::size_t width, const Byte* upper, const Byte* lower, Byte* target) {
    const SmFrom sources[] = {{upper, 1}, {lower, 1}};
    const SmTo targets[] = {{target, 1, 2}};
    ForRow(width, sources, targets, [](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        const hn::Half<BytesTag> half;
        HWY_UNROLL(4)
        for (std::size_t x = 0; x < pixels / 2; x += Lanes / 2) {
            // Four samples add up to at most 1020, which needs 16 bits. Rounding once, after the
            // full sum, avoids the upward bias of averaging twice: 0, 0, 0 and 1 give (1 + 2) >> 2
            // = 0, whereas two rounded averages would give 1.
            const Words sum =
                hn::Add(SumOfPairs(hn::LoadU(d, from[0] + 2 * x)), SumOfPairs(hn::LoadU(d, from[1] + 2 * x)));
            const Words mean = hn::ShiftRight<2>(hn::Add(sum, hn::Set(WordsTag(), 2)));
            // A mean is at most 255, so neither the signed view nor the narrowing changes it.
            hn::StoreU(hn::DemoteTo(half, hn::BitCast(ShortsTag(), mean)), half, to[0] + x);
        }
    });
}

// Infers the reduction from the sizes: a narrower target halves the columns, a lower one halves
// the rows. The target may have at most half the source's rows, rounded up, or the upper row would
// lie outside the source.
void ReduceChroma(const SmSource& source, const SmTarget& target) {
    const bool across = target.width < source.width;
    const std::uint32_t rows = target.height < source.height ? 2 : 1;
    if (!across && rows == 1) return NmPixels::Copy(source, target);
    const auto reduce = across ? RowBlockMeans : RowMeans;
    // With five source rows, target row 2 reads row 4 twice, because min(6, 5) - 1 is 4. If the
    // rows are not reduced, both pointers also name the same row, and RowBlockMeans then yields (a
    // + b + 1) / 2 for each pair of columns.
    for (std::uint32_t y = 0; y < target.height; ++y)
        reduce(source.width, source.Row(y * rows), source.Row(std::min((y + 1) * rows, source.height) - 1),
               target.Row(y));
}

// Doubles each sample, so 7, 9 becomes 7, 7, 9, 9. `width` counts target columns. Each step reads
// half a vector, widens it to words and joins the words with themselves.
void RowRepeated(std::size_t width, const Byte* source, Byte* target) {
    const SmFrom sources[] = {{source, 1, 2}};
    const SmTo targets[] = {{target, 1}};
    ForRow(width, sources, targets, [](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const hn::Half<BytesTag> half;
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            const Words samples = hn::PromoteTo(WordsTag(), hn::LoadU(half, from[0] + x / 2));
            hn::StoreU(Join(samples, samples), BytesTag(), to[0] + x);
        }
    });
}

void ExpandChroma(const SmSource& source, const SmTarget& target) {
    for (std::uint32_t y = 0; y < target.height; ++y) {
        // Rows are repeated without blending: target rows 0 and 1 use source row 0, rows 2 and 3
        // use row 1. A target of five rows needs three source rows.
        const Byte* row = source.Row(source.height < target.height ? y / 2 : y);
        if (source.width < target.width)
            RowRepeated(target.width, row, target.Row(y));
        else
            std::memmove(target.Row(y), row, target.width);
    }
}

void RowSplit(std::size_t width, const Byte* pairs, Byte* first, Byte* second) {
    const SmFrom sources[] = {{pairs, 2}};
    const SmTo targets[] = {{first, 1}, {second, 1}};
    ForRow(width, sources, targets, [](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            Bytes a, b;
            hn::LoadInterleaved2(d, from[0] + 2 * x, a, b);
            hn::StoreU(a, d, to[0] + x);
            hn::StoreU(b, d, to[1] + x);
        }
    });
}

void SplitPairs(const SmSource& pairs, const SmTarget& first, const SmTarget& second) {
    // Without pairs, both planes get 128, the neutral chroma value. The early return also protects
    // the code below, where height - 1 would wrap around and a[width - 1] would lie before the
    // row.
    if (pairs.width == 0 || pairs.height == 0) {
        NmPixels::Fill(first, 128);
        NmPixels::Fill(second, 128);
        return;
    }
    // If there are fewer pairs than the planes need, the last column and the last row are
    // repeated. With three pairs for five columns, columns 3 and 4 copy column 2. The size comes
    // from `first` alone, so `second` must be at least as large.
    const std::size_t width = std::min(pairs.width, first.width);
    for (std::uint32_t y = 0; y < first.height; ++y) {
        Byte *a = first.Row(y), *b = second.Row(y);
        RowSplit(width, pairs.Row(std::min(y, pairs.height - 1)), a, b);
        std::fill(a + width, a + first.width, a[width - 1]);
        std::fill(b + width, b + first.width, b[width - 1]);
    }
}

// The inverse of SplitPairs, but without any padding: both planes must cover the full size of
// `pairs`, whose width counts pairs, not bytes.
void JoinPairs(const SmSource& first, const SmSource& second, const SmTarget& pairs) {
    for (std::uint32_t y = 0; y < pairs.height; ++y) {
        const SmFrom sources[] = {{first.Row(y), 1}, {second.Row(y), 1}};
        const SmTo targets[] = {{pairs.Row(y), 2}};
        ForRow(pairs.width, sources, targets, [](const Byte* const* from, Byte* const* to, std::size_t pixels) {
            const BytesTag d;
            for (std::size_t x = 0; x < pixels; x += Lanes)
                hn::StoreInterleaved2(hn::LoadU(d, from[0] + x), hn::LoadU(d, from[1] + x), d, to[0] + 2 * x);
        });
    }
}

// --- Ranges ---

// Computes (v - 16) * factor / 128 for ToFull, and v * factor / 256 + 16 otherwise. Divisions round to the nearest
// integer, and ties to even.
template <bool ToFull>
void RowScale(std::size_t width, const Byte* source, Byte* target, std::uint16_t factor) {
    const SmFrom sources[] = {{source, 1}};
    const SmTo targets[] = {{target, 1}};
    ForRow(width, sources, targets, [=](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        constexpr int bits = ToFull ? 7 : 8;
        const BytesTag d;
        const WordsTag w;
        // Adding one less than half rounds ties down, and `odd` adds the missing one if the
        // quotient is odd, which makes ties go to the even neighbour. The offset of 16 is included
        // before the shift. Being even, it does not alter which neighbour that is.
        const Words added = hn::Set(w, (1 << (bits - 1)) - 1 + (ToFull ? 0 : 16 << bits));
        const auto scale = [&](Words value) {
            // The product fits 16 bits with the factors used below: at most 239 * 149 = 35611 for
            // ToFull and 255 * 224 = 57120 otherwise, which leaves room for `added`.
            const Words product = hn::Mul(value, hn::Set(w, factor));
            const Words odd = hn::And(hn::ShiftRight<bits>(product), hn::Set(w, 1));
            const Words result = hn::ShiftRight<bits>(hn::Add(hn::Add(product, added), odd));
            // Expansion can exceed a byte. A chroma sample of 240 gives 224 * 146 = 32704, a tie
            // at 255.5, which rounds to 256 and is limited to 255.
            return ToFull ? hn::Min(result, hn::Set(w, 255)) : result;
        };
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            Bytes value = hn::LoadU(d, from[0] + x);
            // Saturation turns samples below 16 into 0. A plain subtraction would wrap them around
            // to bright values.
            if constexpr (ToFull) value = hn::SaturatedSub(value, hn::Set(d, 16));
            hn::StoreU(Join(scale(Even(value)), scale(Odd(value))), d, to[0] + x);
        }
    });
}

// Luma spans 219 steps and chroma 224, hence the two factors: 219 * 149 / 128 is about 254.9.
// Neutral chroma is preserved, as 112 * 146 / 128 = 127.75 rounds to 128.
void ExpandRange(const SmSource& source, const SmTarget& target, SmSamples samples) {
    for (std::uint32_t y = 0; y < target.height; ++y)
        RowScale<true>(target.width, source.Row(y), target.Row(y), samples == SmSamples::Luma ? 149 : 146);
}

// Multiplying by 219 or 224 and dividing by 256 shrinks the range, and 0 becomes 16. Neutral
// chroma stays at 128: 128 * 224 / 256 + 16.
void CompressRange(const SmSource& source, const SmTarget& target, SmSamples samples) {
    for (std::uint32_t y = 0; y < target.height; ++y)
        RowScale<false>(target.width, source.Row(y), target.Row(y), samples == SmSamples::Luma ? 219 : 224);
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

// HWY_EXPORT builds a table with the kernel's version for each target, and HWY_DYNAMIC_DISPATCH
// calls the one that suits the running processor. A kernel added here needs a vector version and,
// for the scalar target, a using declaration at the top.
HWY_EXPORT(Shuffle);
void Shuffle(const SmSource& source, SmPixel from, const SmTarget& target, SmPixel to, bool exchangeRedBlue,
             SmFourth fourth) noexcept {
    HWY_DYNAMIC_DISPATCH(Shuffle)(source, from, target, to, exchangeRedBlue, fourth);
}

HWY_EXPORT(FillFourth);
void FillFourth(const SmTarget& target, std::uint8_t value) noexcept {
    HWY_DYNAMIC_DISPATCH(FillFourth)(target, value);
}

HWY_EXPORT(ReduceChroma);
void ReduceChroma(const SmSource& source, const SmTarget& target) noexcept {
    HWY_DYNAMIC_DISPATCH(ReduceChroma)(source, target);
}

HWY_EXPORT(ExpandChroma);
void ExpandChroma(const SmSource& source, const SmTarget& target) noexcept {
    HWY_DYNAMIC_DISPATCH(ExpandChroma)(source, target);
}

HWY_EXPORT(SplitPairs);
void SplitPairs(const SmSource& pairs, const SmTarget& first, const SmTarget& second) noexcept {
    HWY_DYNAMIC_DISPATCH(SplitPairs)(pairs, first, second);
}

HWY_EXPORT(JoinPairs);
void JoinPairs(const SmSource& first, const SmSource& second, const SmTarget& pairs) noexcept {
    HWY_DYNAMIC_DISPATCH(JoinPairs)(first, second, pairs);
}

HWY_EXPORT(ExpandRange);
void ExpandRange(const SmSource& source, const SmTarget& target, SmSamples samples) noexcept {
    HWY_DYNAMIC_DISPATCH(ExpandRange)(source, target, samples);
}

HWY_EXPORT(CompressRange);
void CompressRange(const SmSource& source, const SmTarget& target, SmSamples samples) noexcept {
    HWY_DYNAMIC_DISPATCH(CompressRange)(source, target, samples);
}

}  // namespace NmPixels
#endif
