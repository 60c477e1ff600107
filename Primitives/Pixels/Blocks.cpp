// All steps work on whole vectors, whatever the size of the blocks and pixels. For blocks of 3x3, for example, AddRows
// adds three rows into one row of sums. MeansOfMany then adds the sums of the next two pixels to each sum and divides
// by 9, which gives a mean for the block at every pixel. PickBytes keeps every third mean.
//
// If blocks have an even width, AddRows also adds pairs of adjacent pixels, which halves the number of sums and means.
// This does not work for three-byte pixels. The most common blocks, 2x2 and 4x4, need no sums in memory.
#include "Primitives/Pixels/Blocks.h"

#include <type_traits>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/Pixels/Blocks.cpp"
#include <hwy/foreach_target.h>

#include "Primitives/Pixels/Lanes-inl.h"

HWY_BEFORE_NAMESPACE();
namespace NmPixels::HWY_NAMESPACE {

// Divides sums of up to 256 samples by their number: (sum + half) * factor >> 16 >> shift. With more than 185 samples,
// a mean just below a half may be rounded up.
struct SmDivision {
    std::uint16_t half, factor;
    int shift = 0;

    explicit SmDivision(std::uint32_t count) : half(static_cast<std::uint16_t>(count / 2)) {
        while (2u << shift < count) ++shift;
        factor = static_cast<std::uint16_t>(((65536u << shift) + count - 1) / count);
    }
};

std::uint8_t PickOne(const SmPicks& picks, const std::uint8_t* row, std::size_t x) {
    std::size_t at = x % picks.period;
    while (picks.places[at] >= 16) at += picks.stride;
    return row[x / picks.period * picks.periodFrom + picks.offsets[at / 16] + picks.places[at]];
}

#if HWY_TARGET == HWY_SCALAR

void Means(const SmBlocks& blocks, std::uint8_t* target, std::size_t pixels) {
    const SmDivision division(blocks.across * blocks.down);
    const std::size_t next = blocks.pixelBytes;
    const auto meanAt = [&](const std::uint8_t* row) {
        if (blocks.across == 2 && blocks.down == 2) {
            const auto mean = [&](const std::uint8_t* at) { return (at[0] + at[blocks.step] + 1) / 2; };
            return static_cast<std::uint8_t>((mean(row) + mean(row + next) + 1) / 2);
        }
        std::uint32_t sum = division.half;
        for (std::uint32_t y = 0; y < blocks.down; ++y, row += blocks.step)
            for (std::uint32_t x = 0; x < blocks.across; ++x) sum += row[x * next];
        return static_cast<std::uint8_t>((sum * division.factor >> 16) >> division.shift);
    };
    for (std::size_t pixel = 0; pixel + blocks.across <= pixels; pixel += blocks.GetDistance())
        for (std::size_t c = 0; c < next; ++c) *target++ = meanAt(blocks.first + pixel * next + c);
}

void PickBytes(const SmPicks& picks, const std::uint8_t* row, std::uint8_t* target, std::size_t bytes) {
    for (std::size_t x = 0; x < bytes; ++x) target[x] = PickOne(picks, row, x);
}

#else

// --- Means. `bytes` is the length of the target. ---

// For blocks of 2x2.
template <std::uint32_t PixelBytes>
void MeansOfFour(const SmBlocks& blocks, Byte* target, std::size_t bytes) {
    const BytesTag d;
    const auto mean = [&](const Byte* at) {
        return hn::AverageRound(hn::LoadU(d, at), hn::LoadU(d, at + blocks.step));
    };
    if constexpr (PixelBytes == 3) {
        ForOverlapping(bytes, [&](std::size_t x) {
            const Byte* const at = blocks.first + x;
            hn::StoreU(hn::AverageRound(mean(at), mean(at + PixelBytes)), d, target + x);
        });
    } else {
        const hn::Repartition<std::conditional_t<PixelBytes == 1, std::uint8_t, std::uint32_t>, BytesTag> pixels;
        ForOverlapping(bytes, [&](std::size_t x) {
            const Byte* const at = blocks.first + 2 * x;
            const auto lower = hn::BitCast(pixels, mean(at)), upper = hn::BitCast(pixels, mean(at + Lanes));
            const Bytes even = hn::BitCast(d, hn::ConcatEven(pixels, upper, lower));
            const Bytes odd = hn::BitCast(d, hn::ConcatOdd(pixels, upper, lower));
            hn::StoreU(hn::AverageRound(even, odd), d, target + x);
        });
    }
}

// Returns the sums of pairs of adjacent pixels.
template <std::uint32_t PixelBytes>
HWY_INLINE Words SumOfNeighbours(const Byte* at) {
    const BytesTag d;
    alignas(16) static constexpr Byte neighbours[16] = {0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15};
    const Bytes samples = hn::LoadU(d, at);
    return SumOfPairs(PixelBytes == 1 ? samples : hn::TableLookupBytes(samples, hn::LoadDup128(d, neighbours)));
}

// For blocks of 4x4.
template <std::uint32_t PixelBytes>
void MeansOfSixteen(const SmBlocks& blocks, Byte* target, std::size_t bytes) {
    const BytesTag d;
    const WordsTag w;
    const hn::Repartition<std::conditional_t<PixelBytes == 1, std::uint16_t, std::uint64_t>, BytesTag> pixels;
    const auto sums = [&](const Byte* at) {
        Words pairs = hn::Set(w, 4);  // Added twice, this rounds the mean.
        for (int y = 0; y < 4; ++y) pairs = hn::Add(pairs, SumOfNeighbours<PixelBytes>(at + y * blocks.step));
        return hn::BitCast(pixels, pairs);
    };
    const auto means = [&](const Byte* at) {
        const auto lower = sums(at), upper = sums(at + Lanes);
        const Words even = hn::BitCast(w, hn::ConcatEven(pixels, upper, lower));
        const Words odd = hn::BitCast(w, hn::ConcatOdd(pixels, upper, lower));
        return hn::BitCast(d, hn::ShiftRight<4>(hn::Add(even, odd)));
    };
    ForOverlapping(bytes, [&](std::size_t x) {
        const Byte* const at = blocks.first + 4 * x;
        hn::StoreU(hn::ConcatEven(d, means(at + 2 * Lanes), means(at)), d, target + x);
    });
}

// Writes the sum of each column, or of each pair of columns if Distance is 2. `bytes` is the length of a source row.
template <std::uint32_t Distance, std::uint32_t PixelBytes>
void AddRows(const SmBlocks& blocks, std::size_t bytes) {
    const WordsTag w;
    const hn::Half<BytesTag> half;
    ForOverlapping(bytes, [&](std::size_t x) {
        Words lower = hn::Zero(w), upper = lower;
        const Byte* row = blocks.first + x;
        HWY_UNROLL(4)
        for (std::uint32_t y = 0; y < blocks.down; ++y, row += blocks.step) {
            if constexpr (Distance == 2) {
                lower = hn::Add(lower, SumOfNeighbours<PixelBytes>(row));
            } else {
                lower = hn::Add(lower, hn::PromoteTo(w, hn::LoadU(half, row)));
                upper = hn::Add(upper, hn::PromoteTo(w, hn::LoadU(half, row + Lanes / 2)));
            }
        }
        hn::StoreU(lower, w, blocks.sums + x / Distance);
        if constexpr (Distance == 1) hn::StoreU(upper, w, blocks.sums + x + Lanes / 2);
    });
}

// For all other blocks. It adds up the rows first, and then adjacent pixels.
template <std::uint32_t Distance, std::uint32_t PixelBytes>
void MeansOfMany(const SmBlocks& blocks, Byte* target, std::size_t bytes) {
    AddRows<Distance, PixelBytes>(blocks, bytes * Distance + (blocks.across - Distance) * blocks.pixelBytes);
    const BytesTag d;
    const WordsTag w;
    const SmDivision division(blocks.across * blocks.down);
    const Words half = hn::Set(w, division.half), factor = hn::Set(w, division.factor);
    const auto means = [&](const std::uint16_t* at) {
        Words sum = half;
        for (std::uint32_t x = 0; x < blocks.across; x += Distance, at += blocks.pixelBytes)
            sum = hn::Add(sum, hn::LoadU(w, at));
        return hn::BitCast(d, hn::ShiftRightSame(hn::MulHigh(sum, factor), division.shift));
    };
    ForOverlapping(bytes, [&](std::size_t x) {
        const std::uint16_t* const at = blocks.sums + x;
        hn::StoreU(hn::ConcatEven(d, means(at + Lanes / 2), means(at)), d, target + x);
    });
}

template <std::uint32_t PixelBytes>
void MeansOfAny(const SmBlocks& blocks, Byte* target, std::size_t bytes) {
    if (blocks.across == 2 && blocks.down == 2) return MeansOfFour<PixelBytes>(blocks, target, bytes);
    if constexpr (PixelBytes != 3) {
        if (blocks.GetDistance() == 4) return MeansOfSixteen<PixelBytes>(blocks, target, bytes);
        if (blocks.GetDistance() == 2) return MeansOfMany<2, PixelBytes>(blocks, target, bytes);
    }
    MeansOfMany<1, PixelBytes>(blocks, target, bytes);
}

void Means(const SmBlocks& blocks, Byte* target, std::size_t pixels) {
    const auto means = blocks.pixelBytes == 1 ? MeansOfAny<1> : blocks.pixelBytes == 3 ? MeansOfAny<3> : MeansOfAny<4>;
    means(blocks, target, blocks.CountBytes(pixels));
}

// --- Picking ---

void PickAny(const SmPicks& given, const Byte* row, Byte* target, std::size_t bytes) {
    const SmPicks picks = given;  // A local copy, which writes to the target cannot change.
    const BytesTag d;
    const auto pickAt = [&](std::size_t x) {
        Bytes picked = hn::Zero(d);
        for (std::size_t load = 0, at = x; load < picks.loads; ++load, at += picks.stride) {
            const Bytes samples = LoadWindows(d, row, picks.offsets + at / 16);
            picked = hn::Or(picked, hn::TableLookupBytesOr0(samples, hn::LoadU(d, picks.places + at)));
        }
        return picked;
    };
    std::size_t x = 0;
    for (; x + Lanes <= bytes; x += Lanes) hn::StoreU(pickAt(x), d, target + x);
    if (x == bytes) return;
    alignas(64) Byte rest[Lanes];
    hn::Store(pickAt(x), d, rest);
    std::memcpy(target + x, rest, bytes - x);
}

// For patterns that repeat, which are kept in registers.
template <std::size_t Loads>
void PickRepeated(const SmPicks& picks, const Byte* row, Byte* target, std::size_t bytes) {
    const BytesTag d;
    Bytes places[Loads];
    std::uint32_t offsets[Loads][4];
    for (std::size_t load = 0; load < Loads; ++load) {
        places[load] = hn::LoadU(d, picks.places + load * picks.stride);
        std::copy_n(picks.offsets + load * picks.stride / 16, 4, offsets[load]);
    }
    const auto pick = [&](const Byte* from, Byte* to) {
        Bytes picked = hn::TableLookupBytesOr0(LoadWindows(d, from, offsets[0]), places[0]);
        for (std::size_t load = 1; load < Loads; ++load)
            picked = hn::Or(picked, hn::TableLookupBytesOr0(LoadWindows(d, from, offsets[load]), places[load]));
        hn::StoreU(picked, d, to);
    };
    // Every vector starts at the beginning of a period, so vectors may overlap, and part of a period may be left at the
    // end. The division has 32 bits because 64-bit divisions are slow on older processors.
    const std::uint32_t periods = Lanes / picks.period;
    const std::size_t step = periods * picks.period, stepFrom = periods * picks.periodFrom;
    const std::size_t last = static_cast<std::uint32_t>(bytes - Lanes) / picks.period;
    const Byte* from = row;
    HWY_UNROLL(4)
    for (std::size_t x = 0; x + Lanes <= bytes; x += step, from += stepFrom) pick(from, target + x);
    pick(row + last * picks.periodFrom, target + last * picks.period);
    for (std::size_t x = last * picks.period + Lanes; x < bytes; ++x) target[x] = PickOne(picks, row, x);
}

void PickBytes(const SmPicks& picks, const Byte* row, Byte* target, std::size_t bytes) {
    const auto pick = !picks.IsRepeated() || bytes < Lanes ? PickAny
                      : picks.loads == 1                   ? PickRepeated<1>
                      : picks.loads == 2                   ? PickRepeated<2>
                      : picks.loads == 3                   ? PickRepeated<3>
                                                           : PickRepeated<4>;
    pick(picks, row, target, bytes);
}

#endif
}  // namespace NmPixels::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmPixels {

HWY_EXPORT(Means);
BlockMeans GetBlockMeans() noexcept { return &HWY_DYNAMIC_DISPATCH(Means); }

HWY_EXPORT(PickBytes);
Pick GetPick() noexcept { return &HWY_DYNAMIC_DISPATCH(PickBytes); }

}  // namespace NmPixels
#endif
