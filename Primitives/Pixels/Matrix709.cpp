// Turns BT.709 planes into BT.601 planes. Chroma is centred at 0 and scaled by 256.
#include <cmath>

#include "Primitives/Pixels/Matrices.h"
#include "Primitives/Pixels/Pixels.h"

#undef HWY_TARGET_INCLUDE
// Highway's foreach_target.h includes the file named here once for each enabled instruction set,
// with a different HWY_NAMESPACE each time. The path must therefore keep naming this very file.
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Matrix709.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::ToBT601;

#else

// MulFixedPoint15 takes signed 16-bit factors, so each share must stay below 1. The largest,
// 0.98985, becomes 32435, while 1.0 would become 32768 and no longer fit.
struct SmFactors {  // Scaled by 32768.
    std::int16_t lumaCb, lumaCr, cbCb, cbCr, crCb, crCr;
};

SmFactors GetFactors(bool fullRange) {
    const SmFrom709 k = GetFrom709(fullRange);
    const auto factor = [](double share) { return static_cast<std::int16_t>(std::lround(share * 32768)); };
    return {factor(k.lumaCb), factor(k.lumaCr), factor(k.cbCb), factor(k.cbCr), factor(k.crCb), factor(k.crCr)};
}

// The product of a sample scaled by 256 and a factor scaled by 32768 keeps the scale of 256. A
// centred cb of 50 is 12800, and with the factor 3329 it gives 1300, or about 5.08. The two shares
// of a chroma sample can add up to more than 16 bits hold, so the addition must saturate.
HWY_INLINE Shorts Combine(Shorts cb, std::int16_t cbFactor, Shorts cr, std::int16_t crFactor) {
    const ShortsTag s;
    return hn::SaturatedAdd(hn::MulFixedPoint15(cb, hn::Set(s, cbFactor)),
                            hn::MulFixedPoint15(cr, hn::Set(s, crFactor)));
}
// Both return a sample for each word.
HWY_INLINE Shorts Round(Shorts value) { return hn::ShiftRight<8>(hn::SaturatedAdd(value, hn::Set(ShortsTag(), 128))); }
// Round returns -128..127, so adding 128 cannot overflow and the word holds 0..255.
HWY_INLINE Words RoundToChroma(Shorts value) {
    return hn::BitCast(WordsTag(), hn::Add(Round(value), hn::Set(ShortsTag(), 128)));
}

// What the chroma of a pixel adds to its luma, as two bytes of which one is 0.
struct SmChange {
    Bytes more, less;
};
// Bytes are unsigned, so a negative change has to be carried separately: -5 gives more = 0 and
// less = 5. The shares limit a change of luma to about 38 in either direction, which fits in a
// byte.
HWY_INLINE SmChange GetChange(Shorts even, Shorts odd) {
    const ShortsTag s;
    const WordsTag w;
    const auto positive = [&](Shorts value) { return hn::BitCast(w, hn::Max(value, hn::Zero(s))); };
    return {Join(positive(even), positive(odd)),
            Join(positive(hn::Sub(hn::Zero(s), even)), positive(hn::Sub(hn::Zero(s), odd)))};
}

// One row of luma or, with a quarter of the chroma samples, two; an odd last row is passed twice.
template <bool SharedByTwo>
void ConvertRow(const SmFactors k, std::size_t width, const Byte* const (&source)[4], Byte* const (&target)[4]) {
    constexpr std::size_t sharedBy = SharedByTwo ? 2 : 1;
    const SmFrom sources[] = {{source[0], 1}, {source[1], 1}, {source[2], 1, sharedBy}, {source[3], 1, sharedBy}};
    const SmTo targets[] = {{target[0], 1}, {target[1], 1}, {target[2], 1, sharedBy}, {target[3], 1, sharedBy}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        const Words centre = hn::Set(WordsTag(), 0x8000);
        // Flipping the top bit subtracts 128 from the sample in the upper byte. 178 is 0xB200 and
        // becomes 0x3200, which is 50 * 256; 128 becomes 0.
        const auto centred = [&](Words up) { return hn::BitCast(ShortsTag(), hn::Xor(up, centre)); };
        // Each step loads and stores a full vector, so the pointers from ForRow must have room for
        // it even where fewer pixels remain.
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            // Both rows are loaded before either is stored. This matters when both pointers name
            // the same row and the conversion is in place: the row is then still converted only
            // once.
            const Bytes upper = hn::LoadU(d, from[0] + x), lower = hn::LoadU(d, from[1] + x);
            SmChange change;
            if constexpr (SharedByTwo) {
                const hn::Half<BytesTag> half;
                const auto load = [&](const Byte* at) {
                    return centred(hn::ShiftLeft<8>(hn::PromoteTo(WordsTag(), hn::LoadU(half, at + x / 2))));
                };
                const Shorts cb = load(from[2]), cr = load(from[3]);
                const Shorts luma = Round(Combine(cb, k.lumaCb, cr, k.lumaCr));
                // Two neighbouring pixels share a chroma sample, so the even and the odd pixels
                // get the same change.
                change = GetChange(luma, luma);
                const auto store = [&](Shorts value, Byte* at) {
                    hn::StoreU(hn::DemoteTo(half, hn::BitCast(ShortsTag(), RoundToChroma(value))), half, at + x / 2);
                };
                store(Combine(cb, k.cbCb, cr, k.cbCr), to[2]);
                store(Combine(cb, k.crCb, cr, k.crCr), to[3]);
            } else {
                const Bytes first = hn::LoadU(d, from[2] + x), last = hn::LoadU(d, from[3] + x);
                const Shorts cb[] = {centred(EvenUp(first)), centred(OddUp(first))};
                const Shorts cr[] = {centred(EvenUp(last)), centred(OddUp(last))};
                change = GetChange(Round(Combine(cb[0], k.lumaCb, cr[0], k.lumaCr)),
                                   Round(Combine(cb[1], k.lumaCb, cr[1], k.lumaCr)));
                const auto convert = [&](std::int16_t cbFactor, std::int16_t crFactor) {
                    return Join(RoundToChroma(Combine(cb[0], cbFactor, cr[0], crFactor)),
                                RoundToChroma(Combine(cb[1], cbFactor, cr[1], crFactor)));
                };
                hn::StoreU(convert(k.cbCb, k.cbCr), d, to[2] + x);
                hn::StoreU(convert(k.crCb, k.crCr), d, to[3] + x);
            }
            // One of the two operands is 0 for each pixel, so the pair acts as one signed addition
            // clamped to 0..255: 250 + 10 gives 255, and 3 - 5 gives 0.
            hn::StoreU(hn::SaturatedSub(hn::SaturatedAdd(upper, change.more), change.less), d, to[0] + x);
            hn::StoreU(hn::SaturatedSub(hn::SaturatedAdd(lower, change.more), change.less), d, to[1] + x);
        }
    });
}

void ToBT601(const SmSourcePlanes& source, bool fullRange, const SmTargetPlanes& target) {
    const SmFactors factors = GetFactors(fullRange);
    // A picture one pixel wide has chroma as wide as its luma, and so takes the path without
    // sharing.
    const auto convert = source.cb.width < source.y.width ? ConvertRow<true> : ConvertRow<false>;
    const std::uint32_t rows = source.cb.height < source.y.height ? 2 : 1;
    for (std::uint32_t y = 0; y < source.y.height; y += rows) {
        // With a height of 5 and two rows per step, the last step has y = 4 and below = 4, and
        // uses chroma row 2. With one row per step, below is always y.
        const std::uint32_t below = std::min(y + rows, source.y.height) - 1;
        convert(factors, source.y.width,
                {source.y.Row(y), source.y.Row(below), source.cb.Row(y / rows), source.cr.Row(y / rows)},
                {target.y.Row(y), target.y.Row(below), target.cb.Row(y / rows), target.cr.Row(y / rows)});
    }
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

// The table holds one entry for each compiled target, and the dispatch below picks the best one
// that the processor supports. HWY_ONCE keeps this part from being compiled repeatedly.
HWY_EXPORT(ToBT601);
void ToBT601(const SmSourcePlanes& source, bool fullRange, const SmTargetPlanes& target) noexcept {
    HWY_DYNAMIC_DISPATCH(ToBT601)(source, fullRange, target);
}

}  // namespace NmPixels
#endif
