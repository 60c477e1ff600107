// Converts between RGB and YCbCr. Samples are scaled by 128 or 256, so that the truncation of each multiplication is
// much smaller than the rounding of the result.
//
// RGB and BGR share the same code. It only knows the first and the last byte of a pixel and the chroma plane that
// belongs to each: Cr to red, and Cb to blue. For the other order, the callers exchange the planes and the factors. The
// functions for rows take the factors by value, because the compiler would reload them through a reference after every
// store.
#include <cmath>
#include <utility>

#include "Primitives/Pixels/Matrices.h"
#include "Primitives/Pixels/Pixels.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Color.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {
#if HWY_TARGET == HWY_SCALAR

using NmPlain::ToPacked;
using NmPlain::ToPlanar;

#else

enum SmChroma { None, Full, Half, Quarter };  // The number of chroma samples for each pixel.

// --- To planes. Factors are scaled by 65536, and chroma factors are absolute values. ---

struct SmPlanarFactors {
    std::uint16_t luma[3], first[3], last[3];  // For the three bytes of a pixel.
    std::uint16_t black;                       // Scaled by 256. It includes the rounding.
};

SmPlanarFactors GetPlanarFactors(SmMatrix matrix, bool blueFirst) {
    const SmCoefficients& k = GetCoefficients(matrix);
    const auto factor = [](double share) { return static_cast<std::uint16_t>(std::lround(std::abs(share) * 65536)); };
    SmPlanarFactors result;
    for (int i = 0; i < 3; ++i) {
        const int colour = blueFirst ? 2 - i : i;
        result.luma[i] = factor(k.luma[colour]);
        result.first[i] = factor(blueFirst ? k.cb[colour] : k.cr[colour]);
        result.last[i] = factor(blueFirst ? k.cr[colour] : k.cb[colour]);
    }
    // Truncation takes half a unit from each of the three products on average, so add one more.
    result.black = static_cast<std::uint16_t>(k.black * 256 + 128 + 1);
    return result;
}

// The colours and the result are scaled by 256.
HWY_INLINE Words Luma(const SmPlanarFactors& k, Words first, Words middle, Words last) {
    const WordsTag d;
    const Words sum = hn::Add(hn::MulHigh(first, hn::Set(d, k.luma[0])), hn::MulHigh(middle, hn::Set(d, k.luma[1])));
    return hn::Add(hn::Add(sum, hn::MulHigh(last, hn::Set(d, k.luma[2]))), hn::Set(d, k.black));
}

HWY_INLINE Bytes Luma(const SmPlanarFactors& k, const Bytes (&pixels)[4]) {
    const Words even = Luma(k, EvenUp(pixels[0]), EvenUp(pixels[1]), EvenUp(pixels[2]));
    const Words odd = Luma(k, OddUp(pixels[0]), OddUp(pixels[1]), OddUp(pixels[2]));
    return JoinUpper(even, odd);
}

// The colours are scaled by 128. The result is not clamped to 0..255.
HWY_INLINE Shorts Chroma(Words plus, std::uint16_t plusFactor, Words middle, std::uint16_t middleFactor, Words minus,
                         std::uint16_t minusFactor) {
    const WordsTag d;
    const ShortsTag s;
    const Words down =
        hn::Add(hn::MulHigh(middle, hn::Set(d, middleFactor)), hn::MulHigh(minus, hn::Set(d, minusFactor)));
    const Words difference = hn::Sub(hn::MulHigh(plus, hn::Set(d, plusFactor)), down);
    return hn::Add(hn::ShiftRight<7>(hn::Add(hn::BitCast(s, difference), hn::Set(s, 64))), hn::Set(s, 128));
}

struct SmChromaPair {
    Shorts first, last;
};
HWY_INLINE SmChromaPair Chroma(const SmPlanarFactors& k, Words first, Words middle, Words last) {
    return {Chroma(first, k.first[0], middle, k.first[1], last, k.first[2]),
            Chroma(last, k.last[2], middle, k.last[1], first, k.last[0])};
}

HWY_INLINE Words Clamp(Shorts value) {
    const ShortsTag s;
    return hn::BitCast(WordsTag(), hn::Min(hn::Max(value, hn::Zero(s)), hn::Set(s, 255)));
}

// One row of pixels or, with a quarter of the chroma samples, two; an odd last row is passed twice.
template <int PixelBytes, SmChroma Kind>
void RowToPlanar(const SmPlanarFactors k, std::size_t width, const Byte* upper, const Byte* lower, Byte* upperLuma,
                 Byte* lowerLuma, Byte* firstChroma, Byte* lastChroma) {
    constexpr std::size_t sharedBy = Kind == Full || Kind == None ? 1 : 2;
    constexpr std::size_t chromaBytes = Kind == None ? 0 : 1;
    const SmFrom sources[] = {{upper, PixelBytes}, {lower, PixelBytes}};
    const SmTo targets[] = {{upperLuma, 1},
                            {lowerLuma, Kind == Quarter ? 1 : 0},
                            {firstChroma, chromaBytes, sharedBy},
                            {lastChroma, chromaBytes, sharedBy}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        const hn::Half<BytesTag> half;
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            Bytes row[4], below[4];
            LoadPixels<PixelBytes>(from[0] + x * PixelBytes, row);
            hn::StoreU(Luma(k, row), d, to[0] + x);
            if constexpr (Kind == Quarter) {
                LoadPixels<PixelBytes>(from[1] + x * PixelBytes, below);
                hn::StoreU(Luma(k, below), d, to[1] + x);
            }
            if constexpr (Kind == Full) {
                const auto even = [&](int c) { return hn::ShiftLeft<7>(Even(row[c])); };
                const auto odd = [&](int c) { return hn::ShiftLeft<7>(Odd(row[c])); };
                const SmChromaPair a = Chroma(k, even(0), even(1), even(2)), b = Chroma(k, odd(0), odd(1), odd(2));
                hn::StoreU(Join(Clamp(a.first), Clamp(b.first)), d, to[2] + x);
                hn::StoreU(Join(Clamp(a.last), Clamp(b.last)), d, to[3] + x);
            }
            if constexpr (Kind == Half || Kind == Quarter) {
                const auto mean = [&](int c) {
                    const Words sum = SumOfPairs(row[c]);
                    if constexpr (Kind == Half) return hn::ShiftLeft<6>(sum);
                    return hn::ShiftLeft<5>(hn::Add(sum, SumOfPairs(below[c])));
                };
                const SmChromaPair both = Chroma(k, mean(0), mean(1), mean(2));
                hn::StoreU(hn::DemoteTo(half, both.first), half, to[2] + x / 2);
                hn::StoreU(hn::DemoteTo(half, both.last), half, to[3] + x / 2);
            }
        }
    });
}

template <int PixelBytes>
void PackedToPlanes(const SmPlanarFactors& k, const SmSource& source, const SmTargetPlanes& target, SmChroma kind) {
    const auto convert = kind == None   ? RowToPlanar<PixelBytes, None>
                         : kind == Full ? RowToPlanar<PixelBytes, Full>
                         : kind == Half ? RowToPlanar<PixelBytes, Half>
                                        : RowToPlanar<PixelBytes, Quarter>;
    const std::uint32_t rows = kind == Quarter ? 2 : 1;
    for (std::uint32_t y = 0; y < source.height; y += rows) {
        const std::uint32_t below = std::min(y + rows, source.height) - 1;
        // Gray has no chroma planes, but the pointers must be valid.
        Byte *luma = target.y.Row(y), *first = kind == None ? luma : target.cr.Row(y / rows);
        Byte* last = kind == None ? luma : target.cb.Row(y / rows);
        convert(k, source.width, source.Row(y), source.Row(below), luma, target.y.Row(below), first, last);
    }
}

template <class Byte>
SmChroma GetChromaKind(const SmPlanes<Byte>& planes) {
    if (planes.cb.data == nullptr) return None;
    if (planes.cb.height < planes.y.height) return Quarter;
    return planes.cb.width < planes.y.width ? Half : Full;
}

void ToPlanar(const SmSource& source, SmPixel pixel, bool blueFirst, SmMatrix matrix, const SmTargetPlanes& target) {
    const SmPlanarFactors factors = GetPlanarFactors(matrix, blueFirst);
    SmTargetPlanes planes = target;
    if (blueFirst) std::swap(planes.cb, planes.cr);
    const auto convert = pixel == SmPixel::Three ? PackedToPlanes<3> : PackedToPlanes<4>;
    convert(factors, source, planes, GetChromaKind(target));
}

// --- To packed pixels. Results are scaled by 64 until they are packed. ---

struct SmPackedFactors {
    std::uint16_t luma, offset;                         // luma is scaled by 16384.
    std::int16_t first, middleFirst, middleLast, last;  // The chroma factors, divided by 2 and scaled by 16384.
};

SmPackedFactors GetPackedFactors(SmMatrix matrix, bool blueFirst) {
    const SmCoefficients& k = GetCoefficients(matrix);
    const auto factor = [](double share) { return static_cast<std::int16_t>(std::lround(share / 4 * 32768)); };
    SmPackedFactors result;
    result.luma = static_cast<std::uint16_t>(std::lround(k.scale * 16384));
    // Includes one half, which rounds the result.
    result.offset = static_cast<std::uint16_t>(std::lround((0.5 - k.black * k.scale) * 64));
    result.first = factor(blueFirst ? k.blueCb : k.redCr);
    result.middleFirst = factor(blueFirst ? k.greenCb : k.greenCr);
    result.middleLast = factor(blueFirst ? k.greenCr : k.greenCb);
    result.last = factor(blueFirst ? k.redCr : k.blueCb);
    return result;
}

// What the chroma samples add to the three bytes of a pixel.
struct SmShares {
    Shorts first, middle, last;
};
// Both chroma samples are scaled by 256.
HWY_INLINE SmShares GetShares(const SmPackedFactors& k, Words firstChroma, Words lastChroma) {
    const ShortsTag s;
    const Words centre = hn::Set(WordsTag(), 0x8000);
    const Shorts first = hn::BitCast(s, hn::Xor(firstChroma, centre));
    const Shorts last = hn::BitCast(s, hn::Xor(lastChroma, centre));
    const auto multiply = [&](Shorts chroma, std::int16_t factor) {
        return hn::MulFixedPoint15(chroma, hn::Set(s, factor));
    };
    return {multiply(first, k.first), hn::Add(multiply(first, k.middleFirst), multiply(last, k.middleLast)),
            multiply(last, k.last)};
}

// These convert the lower or the upper half of each 16 bytes to words scaled by 256.
HWY_INLINE Words LowerUp(Bytes bytes) {
    return hn::BitCast(WordsTag(), hn::InterleaveLower(BytesTag(), hn::Zero(BytesTag()), bytes));
}
HWY_INLINE Words UpperUp(Bytes bytes) {
    return hn::BitCast(WordsTag(), hn::InterleaveUpper(BytesTag(), hn::Zero(BytesTag()), bytes));
}

// Stores pixels, given their luma and the shares of their chroma. `lower` and `upper` are for the two halves of each 16
// pixels.
template <int PixelBytes>
HWY_INLINE void StoreColors(const SmPackedFactors& k, Bytes luma, const SmShares& lower, const SmShares& upper,
                            Byte* to) {
    const WordsTag w;
    const auto scale = [&](Words up) {
        return hn::BitCast(ShortsTag(), hn::Add(hn::MulHigh(up, hn::Set(w, k.luma)), hn::Set(w, k.offset)));
    };
    const Shorts left = scale(LowerUp(luma)), right = scale(UpperUp(luma));
    const auto pack = [&](Shorts SmShares::*share) {
        return Pack(hn::ShiftRight<6>(hn::SaturatedAdd(left, lower.*share)),
                    hn::ShiftRight<6>(hn::SaturatedAdd(right, upper.*share)));
    };
    const Bytes pixels[4] = {pack(&SmShares::first), pack(&SmShares::middle), pack(&SmShares::last),
                             hn::Set(BytesTag(), 255)};
    StorePixels<PixelBytes>(pixels, to);
}

// One row of pixels or, with a quarter of the chroma samples, two; an odd last row is passed twice.
template <int PixelBytes, SmChroma Kind>
void RowToPacked(const SmPackedFactors k, std::size_t width, const Byte* upperLuma, const Byte* lowerLuma,
                 const Byte* firstChroma, const Byte* lastChroma, Byte* upper, Byte* lower) {
    constexpr std::size_t sharedBy = Kind == Full || Kind == None ? 1 : 2;
    const SmFrom sources[] = {{upperLuma, 1}, {lowerLuma, 1}, {firstChroma, 1, sharedBy}, {lastChroma, 1, sharedBy}};
    const SmTo targets[] = {{upper, PixelBytes}, {lower, Kind == Quarter ? PixelBytes : 0}};
    ForRow(width, sources, targets, [&](const Byte* const* from, Byte* const* to, std::size_t pixels) {
        const BytesTag d;
        for (std::size_t x = 0; x < pixels; x += Lanes) {
            const Shorts zero = hn::Zero(ShortsTag());
            SmShares left{zero, zero, zero}, right = left;
            if constexpr (Kind == Full) {
                const Bytes first = hn::LoadU(d, from[2] + x), last = hn::LoadU(d, from[3] + x);
                left = GetShares(k, LowerUp(first), LowerUp(last));
                right = GetShares(k, UpperUp(first), UpperUp(last));
            } else if constexpr (Kind != None) {
                const auto load = [&](const Byte* at) {
                    const hn::Half<BytesTag> half;
                    return hn::ShiftLeft<8>(hn::PromoteTo(WordsTag(), hn::LoadU(half, at + x / 2)));
                };
                const SmShares both = GetShares(k, load(from[2]), load(from[3]));
                for (const auto share : {&SmShares::first, &SmShares::middle, &SmShares::last}) {
                    left.*share = hn::InterleaveLower(ShortsTag(), both.*share, both.*share);
                    right.*share = hn::InterleaveUpper(ShortsTag(), both.*share, both.*share);
                }
            }
            StoreColors<PixelBytes>(k, hn::LoadU(d, from[0] + x), left, right, to[0] + x * PixelBytes);
            if constexpr (Kind == Quarter)
                StoreColors<PixelBytes>(k, hn::LoadU(d, from[1] + x), left, right, to[1] + x * PixelBytes);
        }
    });
}

template <int PixelBytes>
void PlanesToPacked(const SmPackedFactors& k, const SmSourcePlanes& source, const SmTarget& target, SmChroma kind) {
    const auto convert = kind == None   ? RowToPacked<PixelBytes, None>
                         : kind == Full ? RowToPacked<PixelBytes, Full>
                         : kind == Half ? RowToPacked<PixelBytes, Half>
                                        : RowToPacked<PixelBytes, Quarter>;
    const std::uint32_t rows = kind == Quarter ? 2 : 1;
    for (std::uint32_t y = 0; y < target.height; y += rows) {
        const std::uint32_t below = std::min(y + rows, target.height) - 1;
        const Byte *luma = source.y.Row(y), *first = kind == None ? luma : source.cr.Row(y / rows);
        const Byte* last = kind == None ? luma : source.cb.Row(y / rows);
        convert(k, target.width, luma, source.y.Row(below), first, last, target.Row(y), target.Row(below));
    }
}

void ToPacked(const SmSourcePlanes& source, SmMatrix matrix, const SmTarget& target, SmPixel pixel, bool blueFirst) {
    const SmPackedFactors factors = GetPackedFactors(matrix, blueFirst);
    SmSourcePlanes planes = source;
    if (blueFirst) std::swap(planes.cb, planes.cr);
    const auto convert = pixel == SmPixel::Three ? PlanesToPacked<3> : PlanesToPacked<4>;
    convert(factors, planes, target, GetChromaKind(source));
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(ToPlanar);
void ToPlanar(const SmSource& source, SmPixel pixel, bool blueFirst, SmMatrix matrix,
              const SmTargetPlanes& target) noexcept {
    HWY_DYNAMIC_DISPATCH(ToPlanar)(source, pixel, blueFirst, matrix, target);
}

HWY_EXPORT(ToPacked);
void ToPacked(const SmSourcePlanes& source, SmMatrix matrix, const SmTarget& target, SmPixel pixel,
              bool blueFirst) noexcept {
    HWY_DYNAMIC_DISPATCH(ToPacked)(source, matrix, target, pixel, blueFirst);
}

}  // namespace NmPixels
#endif
