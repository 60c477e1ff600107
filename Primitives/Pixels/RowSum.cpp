#include "Primitives/Pixels/RowSum.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/Pixels/RowSum.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {

void SumPlainly(const SmRowSum& rows, std::uint8_t* target, std::size_t bytes) {
    for (std::size_t x = 0; x < bytes; ++x) {
        std::int32_t sum = 1 << (rows.shift - 1);
        for (std::uint32_t tap = 0; tap < rows.taps; ++tap)
            sum += rows.weights[tap] * rows.first[static_cast<std::ptrdiff_t>(tap) * rows.step + static_cast<std::ptrdiff_t>(x)];
        target[x] = static_cast<std::uint8_t>(std::clamp(sum >> rows.shift, 0, 255));
    }
}

#if HWY_TARGET == HWY_SCALAR

void Sum(const SmRowSum& rows, std::uint8_t* target, std::size_t bytes) { SumPlainly(rows, target, bytes); }

#else

// Calls work(x) for every vector of a row; the last overlaps the one before.
template <class Work>
HWY_INLINE void ForOverlapping(std::size_t bytes, Work work) {
    for (std::size_t x = 0; x + Lanes < bytes; x += Lanes) work(x);
    work(bytes - Lanes);
}

// Weights between 0 and 1.
void Blend(const SmRowSum& rows, Byte* target, std::size_t bytes) {
    const BytesTag d;
    const ShortsTag s;
    const Byte* const second = rows.first + rows.step;
    const std::int32_t share = rows.weights[1] * 32768 >> rows.shift;  // of the second row, in 1/32768
    const Shorts weight = hn::Set(s, static_cast<std::int16_t>(std::min(share, 32767)));
    const auto blend = [&](Words a, Words b) {
        const Shorts difference = hn::BitCast(s, hn::ShiftLeft<7>(hn::Sub(b, a)));
        const Shorts part = hn::Add(hn::MulFixedPoint15(difference, weight), hn::Set(s, 64));
        return hn::Add(a, hn::BitCast(WordsTag(), hn::ShiftRight<7>(part)));
    };
    ForOverlapping(bytes, [&](std::size_t x) {
        const Bytes a = hn::LoadU(d, rows.first + x), b = hn::LoadU(d, second + x);
        hn::StoreU(Join(blend(Even(a), Even(b)), blend(Odd(a), Odd(b))), d, target + x);
    });
}

void SumPairs(const SmRowSum& rows, Byte* target, std::size_t bytes) {
    const BytesTag d;
    const WordsTag w;
    const ShortsTag s;
    const hn::Repartition<std::int32_t, BytesTag> d32;
    using Integers = hn::Vec<decltype(d32)>;
    const int shift = static_cast<int>(rows.shift);
    ForOverlapping(bytes, [&](std::size_t x) {
        const Integers half = hn::Set(d32, 1 << (shift - 1));
        Integers evenLower = half, evenUpper = half, oddLower = half, oddUpper = half, unused = hn::Zero(d32);
        const Byte* row = rows.first + x;
        for (std::uint32_t tap = 0; tap < rows.taps; tap += 2, row += 2 * rows.step) {
            const bool isPair = tap + 1 < rows.taps;
            const Bytes a = hn::LoadU(d, row), b = isPair ? hn::LoadU(d, row + rows.step) : a;
            const std::int32_t second = isPair ? rows.weights[tap + 1] : 0;
            const Shorts weights = hn::BitCast(s, hn::Set(d32, second * 65536 + static_cast<std::uint16_t>(rows.weights[tap])));
            const auto add = [&](Words pairs, Integers& sum) {
                sum = hn::ReorderWidenMulAccumulate(d32, hn::BitCast(s, pairs), weights, sum, unused);
            };
            add(hn::InterleaveLower(w, Even(a), Even(b)), evenLower);
            add(hn::InterleaveUpper(w, Even(a), Even(b)), evenUpper);
            add(hn::InterleaveLower(w, Odd(a), Odd(b)), oddLower);
            add(hn::InterleaveUpper(w, Odd(a), Odd(b)), oddUpper);
        }
        const auto finish = [&](Integers lower, Integers upper) {
            const Shorts sums = hn::ReorderDemote2To(s, hn::ShiftRightSame(lower, shift), hn::ShiftRightSame(upper, shift));
            return hn::BitCast(w, hn::Min(hn::Max(sums, hn::Zero(s)), hn::Set(s, 255)));
        };
        hn::StoreU(Join(finish(evenLower, evenUpper), finish(oddLower, oddUpper)), d, target + x);
    });
}

void Sum(const SmRowSum& rows, Byte* target, std::size_t bytes) {
    if (rows.taps == 1) {
        std::memcpy(target, rows.first, bytes);
    } else if (bytes < Lanes) {
        SumPlainly(rows, target, bytes);
    } else if (rows.taps == 2 && rows.weights[0] >= 0 && rows.weights[1] >= 0) {
        Blend(rows, target, bytes);
    } else {
        SumPairs(rows, target, bytes);
    }
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(Sum);
RowSum GetRowSum() noexcept { return &HWY_DYNAMIC_DISPATCH(Sum); }

}  // namespace NmPixels
#endif
