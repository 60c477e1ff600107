// Kernels that select or blend pixels.
#include "Primitives/Pixels/Pixels.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this file again for each enabled instruction set, so the kernels are
// compiled once for each, in a namespace of its own. What may exist only once stands under
// HWY_ONCE.
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Blending.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::BlendSamples;
using NmPlain::ColorKey;
using NmPlain::Compare;
using NmPlain::Compose;
using NmPlain::CopyWhere;
using NmPlain::Tint;

#else

using QuadsTag = hn::Repartition<std::uint32_t, BytesTag>;  // One four-byte pixel in each lane.
HWY_INLINE hn::Vec<QuadsTag> LoadQuads(const Byte* from) {
    return hn::BitCast(QuadsTag(), hn::LoadU(BytesTag(), from));
}
HWY_INLINE void StoreQuads(hn::Vec<QuadsTag> quads, Byte* to) {
    hn::StoreU(hn::BitCast(BytesTag(), quads), BytesTag(), to);
}

// Returns a mask of the bytes of a four-byte pixel that are used.
std::uint32_t GetBits(SmPixel pixel) { return pixel == SmPixel::ThreeOfFour ? 0x00FFFFFF : 0xFFFFFFFF; }

// --- Comparing ---
//
// Every comparison with a constant is a test for a range, which is given by its lowest value and its length.

template <int PixelBytes>
void RowInRange(std::size_t width, const Byte* source, const SmColor& least, const SmColor& length, Byte* mask) {
    // A pixel passes if every channel is in its range. The loop works in whole vectors, so the
    // last one may go beyond `pixels`, and it relies on ForRow for pointers that allow this.
    const SmFrom sources[] = {{source, PixelBytes}};
    const SmTo targets[] = {{mask, 1}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            Bytes pixel[4], outside = hn::Zero(d);
            LoadPixels<PixelBytes>(from[0] + x * PixelBytes, pixel);
            // The inner subtraction wraps, so samples below the range become large, and the
            // saturated one leaves 0 only inside it. With a least value of 100 and a length of 50,
            // 120 gives 20 and then 0, 151 gives 51 and then 1, and 90 gives 246 and then 196.
            for (int c = 0; c < PixelBytes; ++c)
                outside =
                    hn::Or(outside, hn::SaturatedSub(hn::Sub(pixel[c], hn::Set(d, least[c])), hn::Set(d, length[c])));
            hn::StoreU(hn::VecFromMask(d, hn::Eq(outside, hn::Zero(d))), d, to[0] + x);
        }
    });
}

void Compare(const SmSource& source, SmPixel pixel, const SmColor& constant, SmComparison comparison,
             const SmTarget& mask) {
    // These limits accept every value. The fourth byte of ThreeOfFour keeps them, so RowInRange<4>
    // tests it without effect.
    SmColor least{}, length{255, 255, 255, 255};
    const int channels = pixel == SmPixel::One ? 1 : pixel == SmPixel::Four ? 4 : 3;
    for (int c = 0; c < channels; ++c) {
        // These are ints because Greater with 255 gives 256 and Less with 0 gives -1, which a byte
        // cannot hold.
        int from = 0, to = 255;
        if (comparison == SmComparison::Equal || comparison == SmComparison::GreaterOrEqual) from = constant[c];
        if (comparison == SmComparison::Equal || comparison == SmComparison::LessOrEqual) to = constant[c];
        if (comparison == SmComparison::Greater) from = constant[c] + 1;
        if (comparison == SmComparison::Less) to = constant[c] - 1;
        // An empty range in one channel means that no pixel can pass, so the whole mask becomes 0
        // without comparing any row.
        if (from > to) return NmPixels::Fill(mask, 0);
        least[c] = static_cast<Byte>(from);
        length[c] = static_cast<Byte>(to - from);
    }
    const auto compare = channels == 1 ? RowInRange<1> : pixel == SmPixel::Three ? RowInRange<3> : RowInRange<4>;
    for (std::uint32_t y = 0; y < mask.height; ++y) compare(mask.width, source.Row(y), least, length, mask.Row(y));
}

// --- Selecting ---

template <int PixelBytes>
void RowColorKey(std::size_t width, const Byte* first, const SmColor& key, const Byte* second, Byte* target,
                 std::uint32_t bits) {
    const SmFrom sources[] = {{first, PixelBytes}, {second, PixelBytes}};
    const SmTo targets[] = {{target, PixelBytes}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        if constexpr (PixelBytes == 4) {
            const QuadsTag d;
            std::uint32_t keyBits;
            std::memcpy(&keyBits, key.data(), 4);
            const auto sought = hn::Set(d, keyBits), mask = hn::Set(d, bits);
            for (std::size_t x = 0; x < pixels * 4; x += Lanes) {
                const auto a = LoadQuads(from[0] + x), b = LoadQuads(from[1] + x), old = LoadQuads(to[0] + x);
                // The mask takes the unused fourth byte out of the comparison, so a pixel matches
                // the key whatever that byte holds.
                const auto isKey = hn::Eq(hn::And(hn::Xor(a, sought), mask), hn::Zero(d));
                // Only the used bytes come from the chosen picture. An unused one keeps what the
                // target held, which is why the target is loaded too.
                const auto chosen = hn::And(hn::IfThenElse(isKey, b, a), mask);
                StoreQuads(hn::Or(chosen, hn::AndNot(mask, old)), to[0] + x);
            }
        } else {
            const BytesTag d;
            for (std::size_t x = 0; x < pixels * PixelBytes; x += Lanes * PixelBytes) {
                Bytes a[4], b[4], differs = hn::Zero(d);
                LoadPixels<PixelBytes>(from[0] + x, a);
                LoadPixels<PixelBytes>(from[1] + x, b);
                // A bit that differs in any channel stays set, so only a pixel that equals the key
                // in all channels leaves 0 and is taken from the second picture.
                for (int c = 0; c < PixelBytes; ++c) differs = hn::Or(differs, hn::Xor(a[c], hn::Set(d, key[c])));
                const auto isKey = hn::Eq(differs, hn::Zero(d));
                for (int c = 0; c < PixelBytes; ++c) a[c] = hn::IfThenElse(isKey, b[c], a[c]);
                StorePixels<PixelBytes>(a, to[0] + x);
            }
        }
    });
}

void ColorKey(const SmSource& first, const SmColor& key, const SmSource& second, const SmTarget& target,
              SmPixel pixel) {
    const auto choose = pixel == SmPixel::One     ? RowColorKey<1>
                        : pixel == SmPixel::Three ? RowColorKey<3>
                                                  : RowColorKey<4>;
    for (std::uint32_t y = 0; y < target.height; ++y)
        choose(target.width, first.Row(y), key, second.Row(y), target.Row(y), GetBits(pixel));
}

// Copies the pixels whose mask byte is not 0. Any other value counts, not just 255, and the
// remaining pixels are written back as they were.
template <int PixelBytes>
void RowCopyWhere(std::size_t width, const Byte* source, const Byte* mask, Byte* target, std::uint32_t bits) {
    const SmFrom sources[] = {{source, PixelBytes}, {mask, 1}};
    const SmTo targets[] = {{target, PixelBytes}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        if constexpr (PixelBytes == 4) {
            const QuadsTag d;
            const hn::Rebind<std::uint8_t, QuadsTag> quarter;
            // Each mask byte is widened to a 32-bit lane, so a step covers fewer pixels than there
            // are byte lanes: with vectors of 32 bytes, 8 mask bytes select 8 pixels.
            for (std::size_t x = 0; x < pixels; x += Lanes / 4) {
                const auto keeps = hn::Eq(hn::PromoteTo(d, hn::LoadU(quarter, from[1] + x)), hn::Zero(d));
                // `taken` is 0 for a kept pixel and `bits` for a copied one, so one blend handles
                // both the mask and the unused fourth byte.
                const auto taken = hn::IfThenZeroElse(keeps, hn::Set(d, bits));
                const auto pixel = LoadQuads(from[0] + 4 * x), old = LoadQuads(to[0] + 4 * x);
                StoreQuads(hn::Or(hn::And(pixel, taken), hn::AndNot(taken, old)), to[0] + 4 * x);
            }
        } else {
            const BytesTag d;
            for (std::size_t x = 0; x < pixels; x += Lanes) {
                Bytes pixel[4], old[4];
                LoadPixels<PixelBytes>(from[0] + x * PixelBytes, pixel);
                LoadPixels<PixelBytes>(to[0] + x * PixelBytes, old);
                const auto keeps = hn::Eq(hn::LoadU(d, from[1] + x), hn::Zero(d));
                for (int c = 0; c < PixelBytes; ++c) pixel[c] = hn::IfThenElse(keeps, old[c], pixel[c]);
                StorePixels<PixelBytes>(pixel, to[0] + x * PixelBytes);
            }
        }
    });
}

void CopyWhere(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel) {
    const auto copy = pixel == SmPixel::One     ? RowCopyWhere<1>
                      : pixel == SmPixel::Three ? RowCopyWhere<3>
                                                : RowCopyWhere<4>;
    for (std::uint32_t y = 0; y < target.height; ++y)
        copy(target.width, source.Row(y), mask.Row(y), target.Row(y), GetBits(pixel));
}

// --- Blending ---

// Divides sums of products of bytes by 255 and rounds to the nearest integer: x / 255 = (x + x / 256) / 256, after
// adding 128 to x. The results are in the upper bytes.
HWY_INLINE Words DivideBy255(Words sum) {
    // The sum may be at most 255 * 255 = 65025. That becomes 65153 and then 65407, which still
    // fits into 16 bits and has 255 in its upper byte. For 12700, which is 49.8 * 255, it is 12828
    // + 50 = 12878, with 50 in the upper byte.
    const Words rounded = hn::Add(sum, hn::Set(WordsTag(), 128));
    return hn::Add(rounded, hn::ShiftRight<8>(rounded));
}

// first + second * (255 - alpha of first) / 255.
void RowPremultipliedOver(std::size_t width, const Byte* first, const Byte* second, Byte* target) {
    const SmFrom sources[] = {{first, 4}, {second, 4}};
    const SmTo targets[] = {{target, 4}};
    ForRow(width, sources, targets, [](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        // Indices that repeat the fourth byte of each pixel over all four of its bytes. The lookup
        // works within blocks of 16 bytes, so the same indices serve every block.
        alignas(16) static constexpr Byte alphas[16] = {3, 3, 3, 3, 7, 7, 7, 7, 11, 11, 11, 11, 15, 15, 15, 15};
        const Bytes alphaOf = hn::LoadDup128(d, alphas);
        for (std::size_t x = 0; x < pixels * 4; x += Lanes) {
            const Bytes a = hn::LoadU(d, from[0] + x), b = hn::LoadU(d, from[1] + x);
            const Bytes share = hn::Xor(hn::TableLookupBytes(a, alphaOf), hn::Set(d, 255));
            // Products of bytes need 16 bits, so even and odd bytes are multiplied separately, and
            // JoinUpper merges the upper bytes of both results.
            const Bytes part =
                JoinUpper(DivideBy255(hn::Mul(Even(b), Even(share))), DivideBy255(hn::Mul(Odd(b), Odd(share))));
            // With an alpha of 200, a first sample of 150 and a second of 255 give 150 + 55 = 205.
            // If a first sample exceeds its alpha, the sum may pass 255 and is clamped.
            hn::StoreU(hn::SaturatedAdd(a, part), d, to[0] + x);
        }
    });
}

void Compose(const SmSource& first, const SmSource& second, const SmTarget& target, SmComposition composition) {
    if (composition != SmComposition::PremultipliedOver) return NmPlain::Compose(first, second, target, composition);
    for (std::uint32_t y = 0; y < target.height; ++y)
        RowPremultipliedOver(target.width, first.Row(y), second.Row(y), target.Row(y));
}

void RowBlendSamples(std::size_t width, const Byte* first, const Byte* alpha, const Byte* second, Byte* target,
                     Byte zero) {
    // Computes first + rest - `zero`, clamped to a byte. An alpha of 255 makes rest equal to
    // `zero`, so the first sample stays as it is. An alpha of 0 makes rest equal to the second
    // sample.
    const SmFrom sources[] = {{first, 1}, {alpha, 1}, {second, 1}};
    const SmTo targets[] = {{target, 1}};
    ForRow(width, sources, targets, [=](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        const Bytes none = hn::Set(d, zero);
        const Words noneWords = hn::Set(WordsTag(), zero);
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            // The two weights add up to 255, so the sums below stay within the 65025 that
            // DivideBy255 can take.
            const Bytes a = hn::LoadU(d, from[1] + x), share = hn::Xor(a, hn::Set(d, 255));
            const Bytes b = hn::LoadU(d, from[2] + x);
            // The second sample, of which a share of alpha is replaced by `zero`.
            const Bytes rest =
                JoinUpper(DivideBy255(hn::Add(hn::Mul(Even(b), Even(share)), hn::Mul(noneWords, Even(a)))),
                          DivideBy255(hn::Add(hn::Mul(Odd(b), Odd(share)), hn::Mul(noneWords, Odd(a)))));
            // rest - `zero` may be negative, so it is split into two unsigned differences, of
            // which at least one is 0. With 128 for both `zero` and the first sample, a rest of
            // 100 adds 0 here and takes off 28 below, which gives 100.
            const Bytes sum = hn::SaturatedAdd(hn::LoadU(d, from[0] + x), hn::SaturatedSub(rest, none));
            hn::StoreU(hn::SaturatedSub(sum, hn::SaturatedSub(none, rest)), d, to[0] + x);
        }
    });
}

void BlendSamples(const SmSource& first, const SmSource& alpha, const SmSource& second, const SmTarget& target,
                  Byte zero) {
    for (std::uint32_t y = 0; y < target.height; ++y)
        RowBlendSamples(target.width, first.Row(y), alpha.Row(y), second.Row(y), target.Row(y), zero);
}

// Where the mask is not 0, a sample becomes sample * weight / 65536 + colour. Elsewhere the source
// is copied, and so are the channels from `channels` on, so the fourth byte of ThreeOfFour comes
// from the source and not from the old target.
template <int PixelBytes>
void RowTint(std::size_t width, const Byte* source, const Byte* mask, Byte* target, const SmTint& tint, int channels) {
    const SmFrom sources[] = {{source, PixelBytes}, {mask, 1}};
    const SmTo targets[] = {{target, PixelBytes}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        // A weight of 65536 does not fit into a word, so the sample itself is then used instead of the product.
        const Words weight = hn::Set(WordsTag(), static_cast<std::uint16_t>(tint.weight));
        // The cast above turns 65536 into 0, which makes the product 0, so the OR below yields the
        // sample itself.
        const Bytes whole = hn::Set(d, tint.weight >= 65536 ? 255 : 0);
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            Bytes pixel[4];
            LoadPixels<PixelBytes>(from[0] + x * PixelBytes, pixel);
            const auto stays = hn::Eq(hn::LoadU(d, from[1] + x), hn::Zero(d));
            for (int c = 0; c < PixelBytes; ++c) {
                if (c >= channels) break;
                // MulHigh keeps the upper 16 bits, which rounds down: at a weight of 32768, 200
                // gives 100 and 255 gives 127.
                const Bytes product = Join(hn::MulHigh(Even(pixel[c]), weight), hn::MulHigh(Odd(pixel[c]), weight));
                // This addition wraps instead of clamping, so weight and colour must keep every
                // sum within 255. At a weight of 32768 the colour may be up to 128.
                const Bytes tinted = hn::Add(hn::Or(product, hn::And(pixel[c], whole)), hn::Set(d, tint.colour[c]));
                pixel[c] = hn::IfThenElse(stays, pixel[c], tinted);
            }
            StorePixels<PixelBytes>(pixel, to[0] + x * PixelBytes);
        }
    });
}

void Tint(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel, const SmTint& tint) {
    const auto colour = pixel == SmPixel::One ? RowTint<1> : pixel == SmPixel::Three ? RowTint<3> : RowTint<4>;
    // For One and Three the count of 4 has no effect, since RowTint stops at PixelBytes.
    for (std::uint32_t y = 0; y < target.height; ++y)
        colour(target.width, source.Row(y), mask.Row(y), target.Row(y), tint, pixel == SmPixel::ThreeOfFour ? 3 : 4);
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

// HWY_EXPORT builds a table of the versions for all compiled targets, from which
// HWY_DYNAMIC_DISPATCH picks the best one that the processor supports at run time. Each kernel
// below needs its own table.
HWY_EXPORT(Compare);
void Compare(const SmSource& source, SmPixel pixel, const SmColor& constant, SmComparison comparison,
             const SmTarget& mask) noexcept {
    HWY_DYNAMIC_DISPATCH(Compare)(source, pixel, constant, comparison, mask);
}

HWY_EXPORT(ColorKey);
void ColorKey(const SmSource& first, const SmColor& key, const SmSource& second, const SmTarget& target,
              SmPixel pixel) noexcept {
    HWY_DYNAMIC_DISPATCH(ColorKey)(first, key, second, target, pixel);
}

HWY_EXPORT(CopyWhere);
void CopyWhere(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel) noexcept {
    HWY_DYNAMIC_DISPATCH(CopyWhere)(source, mask, target, pixel);
}

HWY_EXPORT(Compose);
void Compose(const SmSource& first, const SmSource& second, const SmTarget& target,
             SmComposition composition) noexcept {
    HWY_DYNAMIC_DISPATCH(Compose)(first, second, target, composition);
}

HWY_EXPORT(BlendSamples);
void BlendSamples(const SmSource& first, const SmSource& alpha, const SmSource& second, const SmTarget& target,
                  std::uint8_t zero) noexcept {
    HWY_DYNAMIC_DISPATCH(BlendSamples)(first, alpha, second, target, zero);
}

HWY_EXPORT(Tint);
void Tint(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel,
          const SmTint& tint) noexcept {
    HWY_DYNAMIC_DISPATCH(Tint)(source, mask, target, pixel, tint);
}

}  // namespace NmPixels
#endif
