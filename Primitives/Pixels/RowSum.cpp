/*
 * Computes the weighted sums behind a resize, compiled once for each Highway target and chosen at
 * run time. Sum adds up whole rows and picks a method by the number of taps, the signs of the
 * weights and the shift. SumColumns works within one row instead: it gathers samples with
 * shuffles, following tables of offsets, places and weights that the caller must fill first.
 * Callers fetch a pointer from GetRowSum or GetColumnSum and then use it for row after row. The
 * latter can be null and has to be tested.
 */
#include "Primitives/Pixels/RowSum.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this path again for each further target, so it must name this very
// file. Code outside the HWY_ONCE block is therefore compiled repeatedly, each time in another
// HWY_NAMESPACE.
#define HWY_TARGET_INCLUDE "Primitives/Pixels/RowSum.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {

void SumPlainly(const SmRowSum& rows, std::uint8_t* target, std::size_t bytes) {
    for (std::size_t x = 0; x < bytes; ++x) {
        // Starting with half a unit rounds to nearest. Samples 10 and 13 with weights of 8192 and
        // shift 14 give 8192 + 81920 + 106496 = 196608, which is 12 after the shift.
        std::int32_t sum = 1 << (rows.shift - 1);
        for (std::uint32_t tap = 0; tap < rows.taps; ++tap)
            sum += rows.weights[tap] *
                   rows.first[static_cast<std::ptrdiff_t>(tap) * rows.step + static_cast<std::ptrdiff_t>(x)];
        target[x] = static_cast<std::uint8_t>(std::clamp(sum >> rows.shift, 0, 255));
    }
}

#if HWY_TARGET == HWY_SCALAR

void Sum(const SmRowSum& rows, std::uint8_t* target, std::size_t bytes) { SumPlainly(rows, target, bytes); }
// Null makes CanPick in Resize.cpp return false, so that columns are summed in transposed tiles
// instead.
ColumnSum ChooseColumnSum() { return nullptr; }

#else

// For two rows with weights that are not negative.
void Blend(const SmRowSum& rows, Byte* target, std::size_t bytes) {
    const BytesTag d;
    const ShortsTag s;
    const Byte* const second = rows.first + rows.step;
    const std::int32_t share = rows.weights[1] * 32768 >> rows.shift;  // The weight of the second row, scaled by 32768.
    // A full share of 32768 does not fit into 16 bits. With 32767, even a difference of 255 still
    // rounds to 255.
    const Shorts weight = hn::Set(s, static_cast<std::int16_t>(std::min(share, 32767)));
    const auto blend = [&](Words a, Words b) {
        // The first weight is implied, which requires that both add up to 2^shift. Differences
        // reach 255 * 128 = 32640 and just fit. From 200 to 100 with half the weight, -12800
        // becomes -6400, and the result is 200 - 50 = 150.
        const Shorts difference = hn::BitCast(s, hn::ShiftLeft<7>(hn::Sub(b, a)));
        const Shorts part = hn::Add(hn::MulFixedPoint15(difference, weight), hn::Set(s, 64));
        return hn::Add(a, hn::BitCast(WordsTag(), hn::ShiftRight<7>(part)));
    };
    ForOverlapping(bytes, [&](std::size_t x) {
        const Bytes a = hn::LoadU(d, rows.first + x), b = hn::LoadU(d, second + x);
        hn::StoreU(Join(blend(Even(a), Even(b)), blend(Odd(a), Odd(b))), d, target + x);
    });
}

// The weights must add up to 2^14. Samples are centred at 0 and scaled by 256, and products are scaled by 128.
template <int Taps>
void SumFew(const SmRowSum& rows, Byte* target, std::size_t bytes) {
    const BytesTag d;
    const ShortsTag s;
    const Bytes centre = hn::Set(d, 0x80);
    Shorts weights[Taps];
    for (int tap = 0; tap < Taps; ++tap) weights[tap] = hn::Set(s, rows.weights[tap]);
    ForOverlapping(bytes, [&](std::size_t x) {
        Shorts even = hn::Set(s, 64), odd = even;
        for (int tap = 0; tap < Taps; ++tap) {
            const Bytes samples = hn::Xor(hn::LoadU(d, rows.first + tap * rows.step + x), centre);
            even = hn::Add(even, hn::MulFixedPoint15(hn::BitCast(s, EvenUp(samples)), weights[tap]));
            odd = hn::Add(odd, hn::MulFixedPoint15(hn::BitCast(s, OddUp(samples)), weights[tap]));
        }
        hn::StoreU(JoinCentred(even, odd), d, target + x);
    });
}

// For any number of rows and any weights.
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
            // After an odd number of rows, the last one is paired with itself at weight 0, so that
            // no row beyond it is read.
            const Bytes a = hn::LoadU(d, row), b = isPair ? hn::LoadU(d, row + rows.step) : a;
            const std::int32_t second = isPair ? rows.weights[tap + 1] : 0;
            // Both weights share one 32-bit lane, the first in the lower half. Without the
            // unsigned cast, a negative first weight would borrow from the second: -100 and 300
            // would turn into -100 and 299.
            const Shorts weights =
                hn::BitCast(s, hn::Set(d32, second * 65536 + static_cast<std::uint16_t>(rows.weights[tap])));
            const auto add = [&](Words pairs, Integers& sum) {
                sum = hn::ReorderWidenMulAccumulate(d32, hn::BitCast(s, pairs), weights, sum, unused);
            };
            add(hn::InterleaveLower(w, Even(a), Even(b)), evenLower);
            add(hn::InterleaveUpper(w, Even(a), Even(b)), evenUpper);
            add(hn::InterleaveLower(w, Odd(a), Odd(b)), oddLower);
            add(hn::InterleaveUpper(w, Odd(a), Odd(b)), oddUpper);
        }
        const auto finish = [&](Integers lower, Integers upper) {
            const Shorts sums =
                hn::ReorderDemote2To(s, hn::ShiftRightSame(lower, shift), hn::ShiftRightSame(upper, shift));
            return hn::BitCast(w, hn::Min(hn::Max(sums, hn::Zero(s)), hn::Set(s, 255)));
        };
        hn::StoreU(Join(finish(evenLower, evenUpper), finish(oddLower, oddUpper)), d, target + x);
    });
}

void Sum(const SmRowSum& rows, Byte* target, std::size_t bytes) {
    // A single weight is the full 2^shift, so the sum is the sample itself.
    if (rows.taps == 1) {
        std::memcpy(target, rows.first, bytes);
    } else if (bytes < Lanes) {
        // The other versions load and store whole vectors, which would run past the end of such a
        // short row.
        SumPlainly(rows, target, bytes);
    } else if (rows.taps == 2 && rows.weights[0] >= 0 && rows.weights[1] >= 0) {
        // The signs are tested because the Lanczos filter also has just two taps if the source is
        // two samples long, and its weights can be negative.
        Blend(rows, target, bytes);
    } else if (rows.taps == 3 && rows.shift == 14) {
        SumFew<3>(rows, target, bytes);
    } else if (rows.taps == 6 && rows.shift == 14) {
        SumFew<6>(rows, target, bytes);
    } else {
        SumPairs(rows, target, bytes);
    }
}

// Samples are centred at 0 and scaled by 256, and products are scaled by 64. Taps is the number of taps if all are in
// the same 16-byte loads, and 0 otherwise.
template <std::uint32_t Taps>
void SumColumnsOf(const SmColumnSums& given, const Byte* row, Byte* target, std::size_t bytes) {
    const SmColumnSums sums = given;  // A local copy, which writes to the target cannot change.
    const BytesTag d;
    const ShortsTag s;
    const hn::Half<BytesTag> half;
    const Bytes centre = hn::Set(d, 0x80);
    // Adds the pixel size to the upper byte of each pair of places. The lower one stays 0x80,
    // which makes the shuffle insert 0, so each sample lands in the upper byte, scaled by 256.
    const Bytes next = hn::BitCast(d, hn::Set(WordsTag(), static_cast<std::uint16_t>(sums.pixelBytes << 8)));
    const std::uint32_t taps = Taps == 0 ? sums.taps : Taps, atOnce = Taps == 0 ? sums.tapsAtOnce : Taps;
    const auto sumAt = [&](std::size_t x) {
        // 128 * 64 restores the offset that centring removed, and 32 rounds. If all samples are
        // 200, the sum is 72 * 64 + 8224 = 12832, and shifting by 6 gives 200.
        Shorts sum = hn::Set(s, 128 * 64 + 32);
        const std::int16_t* weights = sums.weights + x;
        const Byte* from = row;
        // Places are relative to `from`, so they start afresh with each load. From 1920 to 1280
        // one-byte pixels, 5 taps fit into a load. Six taps then take two loads, the second 5
        // bytes further on.
        for (std::uint32_t done = 0; done < taps; done += atOnce, from += atOnce * sums.pixelBytes) {
            const Bytes samples = hn::Xor(LoadWindows(d, from, sums.offsets + x / 8), centre);
            Bytes places = hn::LoadU(d, sums.places + 2 * x);
            for (std::uint32_t tap = done; tap < std::min(done + atOnce, taps); ++tap) {
                const Shorts picked = hn::BitCast(s, hn::TableLookupBytesOr0(samples, places));
                sum = hn::Add(sum, hn::MulFixedPoint15(picked, hn::LoadU(s, weights)));
                weights += sums.stride;
                places = hn::Add(places, next);
            }
        }
        return hn::DemoteTo(half, hn::ShiftRight<6>(sum));
    };
    std::size_t x = 0;
    for (; x + Lanes / 2 <= bytes; x += Lanes / 2) hn::StoreU(sumAt(x), half, target + x);
    if (x == bytes) return;
    // The tables are padded to multiples of 64 entries, so reading them past the end of the row is
    // fine, but the target may end here. Hence the detour through a buffer.
    alignas(64) Byte rest[Lanes / 2];
    hn::Store(sumAt(x), half, rest);
    std::memcpy(target + x, rest, bytes - x);
}

void SumColumns(const SmColumnSums& sums, const Byte* row, Byte* target, std::size_t bytes) {
    // The versions with a fixed number of taps load just once, so they are correct only if one
    // load holds all taps.
    const bool isOneLoad = sums.taps <= sums.tapsAtOnce;
    const auto sum = isOneLoad && sums.taps == 2   ? SumColumnsOf<2>
                     : isOneLoad && sums.taps == 3 ? SumColumnsOf<3>
                                                   : SumColumnsOf<0>;
    sum(sums, row, target, bytes);
}

ColumnSum ChooseColumnSum() { return SumColumns; }

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(Sum);
RowSum GetRowSum() noexcept { return &HWY_DYNAMIC_DISPATCH(Sum); }

HWY_EXPORT(ChooseColumnSum);
// The chosen function is called right here and returns the pointer, which lets a target without
// this kernel answer with null.
ColumnSum GetColumnSum() noexcept { return HWY_DYNAMIC_DISPATCH(ChooseColumnSum)(); }

}  // namespace NmPixels
#endif
