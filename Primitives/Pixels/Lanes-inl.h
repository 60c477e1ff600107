// Helpers for the vectorized kernels. This file is included once for each target, as <hwy/foreach_target.h> requires.
//
// A source file that includes it is compiled for AVX-512, AVX2 and SSSE3. Other processors use Plain.h.
#if defined(NM_PIXELS_LANES_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef NM_PIXELS_LANES_INL_H
#undef NM_PIXELS_LANES_INL_H
#else
#define NM_PIXELS_LANES_INL_H
#endif

#include <hwy/highway.h>

#include <algorithm>
#include <cstring>

#include "Primitives/Pixels/Plain.h"

#if HWY_TARGET != HWY_SCALAR
HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using Byte = std::uint8_t;
using BytesTag = hn::ScalableTag<std::uint8_t>;
using WordsTag = hn::ScalableTag<std::uint16_t>;
using ShortsTag = hn::ScalableTag<std::int16_t>;
using Bytes = hn::Vec<BytesTag>;
using Words = hn::Vec<WordsTag>;
using Shorts = hn::Vec<ShortsTag>;
constexpr std::size_t Lanes = hn::MaxLanes(BytesTag());  // The bytes in a vector.

// These widen the samples at even and at odd positions to words.
HWY_INLINE Words Even(Bytes bytes) { return hn::And(hn::BitCast(WordsTag(), bytes), hn::Set(WordsTag(), 0x00FF)); }
HWY_INLINE Words Odd(Bytes bytes) { return hn::ShiftRight<8>(hn::BitCast(WordsTag(), bytes)); }
// Like Even and Odd, but the samples go to the upper bytes of the words and the lower bytes are 0.
HWY_INLINE Words EvenUp(Bytes bytes) { return hn::ShiftLeft<8>(hn::BitCast(WordsTag(), bytes)); }
HWY_INLINE Words OddUp(Bytes bytes) { return hn::And(hn::BitCast(WordsTag(), bytes), hn::Set(WordsTag(), 0xFF00)); }
// Adds each pair of adjacent samples.
HWY_INLINE Words SumOfPairs(Bytes bytes) {
#if HWY_TARGET == HWY_AVX3
    return Words{_mm512_maddubs_epi16(bytes.raw, _mm512_set1_epi8(1))};
#elif HWY_TARGET == HWY_AVX2
    return Words{_mm256_maddubs_epi16(bytes.raw, _mm256_set1_epi8(1))};
#elif HWY_TARGET == HWY_SSSE3
    return Words{_mm_maddubs_epi16(bytes.raw, _mm_set1_epi8(1))};
#else
    return hn::Add(Even(bytes), Odd(bytes));
#endif
}
// Packs two vectors of words into bytes with saturation. In each 16-byte block, the bytes of `lower` come first.
HWY_INLINE Bytes Pack(Shorts lower, Shorts upper) {
#if HWY_TARGET == HWY_AVX3
    return Bytes{_mm512_packus_epi16(lower.raw, upper.raw)};
#elif HWY_TARGET == HWY_AVX2
    return Bytes{_mm256_packus_epi16(lower.raw, upper.raw)};
#else
    const hn::Half<BytesTag> half;
    return hn::Combine(BytesTag(), hn::DemoteTo(half, upper), hn::DemoteTo(half, lower));
#endif
}
// Interleaves words below 256 back into bytes.
HWY_INLINE Bytes Join(Words even, Words odd) { return hn::BitCast(BytesTag(), hn::Or(even, hn::ShiftLeft<8>(odd))); }
// Like Join, but takes the upper byte of each word.
HWY_INLINE Bytes JoinUpper(Words even, Words odd) {
    const WordsTag d;
    return hn::BitCast(BytesTag(), hn::Or(hn::ShiftRight<8>(even), hn::And(odd, hn::Set(d, 0xFF00))));
}
// Joins sums of samples that were centred at 0 and scaled by 128, with saturation.
HWY_INLINE Bytes JoinCentred(Shorts even, Shorts odd) {
    const WordsTag d;
    const Words evenUp = hn::BitCast(d, hn::SaturatedAdd(even, even)),
                oddUp = hn::BitCast(d, hn::SaturatedAdd(odd, odd));
    return hn::Xor(JoinUpper(evenUp, oddUp), hn::Set(BytesTag(), 0x80));
}

// Loads 16 bytes of the row from each offset.
template <class D>
HWY_INLINE hn::Vec<D> LoadWindows(D d, const Byte* row, const std::uint32_t* offsets) {
    if constexpr (hn::MaxLanes(D()) == 16) {
        return hn::LoadU(d, row + *offsets);
    } else {
        const hn::Half<D> half;
        return hn::Combine(d, LoadWindows(half, row, offsets + hn::MaxLanes(half) / 16),
                           LoadWindows(half, row, offsets));
    }
}

// Equivalent to hn::LoadInterleaved4 with half as many shuffles. It sorts each 16 bytes by channel, and then transposes
// four such blocks.
HWY_INLINE void LoadPixelsOfFour(const Byte* from, Bytes (&channels)[4]) {
    const BytesTag d;
    const hn::ScalableTag<std::uint32_t> quads;
    const hn::ScalableTag<std::uint64_t> octets;
    static constexpr std::uint32_t offsets[] = {0, 64, 128, 192};
    alignas(16) static constexpr Byte byChannel[] = {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15};
    const auto sorted = [&](int window) {
        const Bytes pixels = LoadWindows(d, from + 16 * window, offsets);
        return hn::BitCast(quads, hn::TableLookupBytes(pixels, hn::LoadDup128(d, byChannel)));
    };
    const auto a = sorted(0), b = sorted(1), c = sorted(2), e = sorted(3);
    const auto split = [&](auto left, auto right, Bytes* two) {
        two[0] = hn::BitCast(d, hn::InterleaveLower(octets, hn::BitCast(octets, left), hn::BitCast(octets, right)));
        two[1] = hn::BitCast(d, hn::InterleaveUpper(octets, hn::BitCast(octets, left), hn::BitCast(octets, right)));
    };
    split(hn::InterleaveLower(quads, a, b), hn::InterleaveLower(quads, c, e), channels);
    split(hn::InterleaveUpper(quads, a, b), hn::InterleaveUpper(quads, c, e), channels + 2);
}

// Loads pixels of 1, 3 or 4 bytes into one vector for each channel.
template <int PixelBytes>
HWY_INLINE void LoadPixels(const Byte* from, Bytes (&channels)[4]) {
    const BytesTag d;
    if constexpr (PixelBytes == 1) channels[0] = hn::LoadU(d, from);
    if constexpr (PixelBytes == 3) hn::LoadInterleaved3(d, from, channels[0], channels[1], channels[2]);
    if constexpr (PixelBytes == 4) LoadPixelsOfFour(from, channels);
}
template <int PixelBytes>
HWY_INLINE void StorePixels(const Bytes (&channels)[4], Byte* to) {
    const BytesTag d;
    if constexpr (PixelBytes == 1) hn::StoreU(channels[0], d, to);
    if constexpr (PixelBytes == 3) hn::StoreInterleaved3(channels[0], channels[1], channels[2], d, to);
    if constexpr (PixelBytes == 4) hn::StoreInterleaved4(channels[0], channels[1], channels[2], channels[3], d, to);
}

// Calls work(x) for every vector of a row. The last vector overlaps the previous one.
template <class Work>
HWY_INLINE void ForOverlapping(std::size_t bytes, Work work) {
    for (std::size_t x = 0; x + Lanes < bytes; x += Lanes) work(x);
    work(bytes - Lanes);
}

// A row that a kernel reads or writes, with its bytes for each pixel, or for each two pixels that share a sample.
template <class Sample>
struct SmRun {
    Sample* data;
    std::size_t bytes;
    std::size_t sharedBy = 1;

    std::size_t BytesFor(std::size_t pixels) const { return (pixels + sharedBy - 1) / sharedBy * bytes; }
};
using SmFrom = SmRun<const Byte>;
using SmTo = SmRun<Byte>;

// Calls work(from, to, pixels) with pointers into the rows and a multiple of `Lanes` pixels. The remainder of a row
// goes through buffers in which the last pixel is repeated, so that an odd last pixel has a partner. Target bytes that
// work does not write are unchanged. A source may also be a target.
template <std::size_t Sources, std::size_t Targets, class Work>
HWY_INLINE void ForRow(std::size_t width, const SmFrom (&sources)[Sources], const SmTo (&targets)[Targets], Work work) {
    alignas(64) Byte buffers[Sources + Targets][4 * Lanes];
    const Byte* from[Sources];
    Byte* to[Targets];
    for (std::size_t i = 0; i < Sources; ++i) from[i] = sources[i].data;
    for (std::size_t i = 0; i < Targets; ++i) to[i] = targets[i].data;
    const std::size_t rest = width % Lanes, whole = width - rest;
    for (std::size_t pixels = whole;; pixels = Lanes) {
        if (pixels > 0) work(from, to, pixels);
        if (rest == 0 || from[0] == buffers[0]) break;
        for (std::size_t i = 0; i < Sources; ++i) {
            const std::size_t bytes = sources[i].bytes, length = sources[i].BytesFor(rest);
            std::memcpy(buffers[i], sources[i].data + sources[i].BytesFor(whole), length);
            std::memcpy(buffers[i] + length, buffers[i] + length - bytes, bytes);
            from[i] = buffers[i];
        }
        for (std::size_t i = 0; i < Targets; ++i) {
            to[i] = buffers[Sources + i];
            std::memcpy(to[i], targets[i].data + targets[i].BytesFor(whole), targets[i].BytesFor(rest));
        }
    }
    if (rest == 0) return;
    for (std::size_t i = 0; i < Targets; ++i)
        std::memcpy(targets[i].data + targets[i].BytesFor(whole), to[i], targets[i].BytesFor(rest));
}

}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
#endif  // HWY_SCALAR
#endif  // NM_PIXELS_LANES_INL_H
