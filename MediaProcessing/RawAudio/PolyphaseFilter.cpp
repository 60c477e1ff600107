/*
 * Computes output samples as dot products of 256 input samples with a row of precomputed taps.
 * Highway compiles the first half, up to HWY_AFTER_NAMESPACE, once for each instruction set, and
 * Run picks the best one at run time. The second half is compiled once; it builds the tap tables
 * and keeps them in a process-wide cache behind a lock. The vector code relies on the table layout
 * made there: aligned rows, and one extra row if it interpolates.
 */
#include "MediaProcessing/RawAudio/PolyphaseFilter.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "MediaProcessing/RawAudio/Samples.h"
#include "Primitives/Lock/PlainLock.h"

#undef HWY_TARGET_INCLUDE
// foreach_target.h includes this file again under this path, so the path must change if the file
// moves.
#define HWY_TARGET_INCLUDE "MediaProcessing/RawAudio/PolyphaseFilter.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace NmMediaProcessing::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

// The samples are not aligned, so wider vectors would cross a cache line with every load.
using FloatTag = hn::CappedTag<float, 8>;
// Must be a multiple of the vector length, which is at most 8 lanes, because StoreBatch handles
// whole vectors.
constexpr std::size_t BatchLength = 64;

HWY_INLINE float Convolve(const float* samples, const CmPolyphaseFilter::SmRow& row) {
    const FloatTag tag;
    const std::size_t lanes = hn::Lanes(tag);
    // Four independent sums hide the latency of the multiplications.
    auto a = hn::Zero(tag), b = a, c = a, d = a;
    // Each pass takes at most 4 * 8 = 32 taps, which divides 256 evenly, so no remainder is left.
    // The rows are aligned to 64 bytes and permit aligned loads.
    for (std::size_t i = 0; i < CmPolyphaseFilter::Length; i += 4 * lanes) {
        a = hn::MulAdd(hn::LoadU(tag, samples + i), hn::Load(tag, row.taps + i), a);
        b = hn::MulAdd(hn::LoadU(tag, samples + i + lanes), hn::Load(tag, row.taps + i + lanes), b);
        c = hn::MulAdd(hn::LoadU(tag, samples + i + 2 * lanes), hn::Load(tag, row.taps + i + 2 * lanes), c);
        d = hn::MulAdd(hn::LoadU(tag, samples + i + 3 * lanes), hn::Load(tag, row.taps + i + 3 * lanes), d);
    }
    return hn::GetLane(hn::SumOfLanes(tag, hn::Add(hn::Add(a, b), hn::Add(c, d))));
}

HWY_INLINE float ConvolveBetweenRows(const float* samples, const CmPolyphaseFilter::SmRow* rows, double exactRow) {
    // Row 10.25 gives three quarters of row 10 and one quarter of row 11. The row after the
    // truncated one must exist.
    const auto row = static_cast<std::size_t>(exactRow);
    const float below = Convolve(samples, rows[row]), above = Convolve(samples, rows[row + 1]);
    return below + (above - below) * static_cast<float>(exactRow - static_cast<double>(row));
}

// Rounds to the nearest integer and saturates.
HWY_INLINE void StoreBatch(const float* values, std::size_t count, std::uint8_t* output) {
    const FloatTag tag;
    const hn::Rebind<std::int16_t, FloatTag> narrowTag;
    std::int16_t samples[BatchLength];
    // The last vector may reach beyond `count`, but not beyond the batch. The loop below copies
    // just the valid samples, so the output needs no spare room.
    for (std::size_t i = 0; i < count; i += hn::Lanes(tag))
        hn::StoreU(hn::DemoteTo(narrowTag, hn::NearestInt(hn::LoadU(tag, values + i))), narrowTag, samples + i);
    for (std::size_t i = 0; i < count; ++i) StoreSample(output, i, samples[i]);
}

// Reads from 127 samples before each position to 128 after it. The caller must start at sample 127
// or later and have 128 valid samples from `end` on.
std::size_t RunFilter(const CmPolyphaseFilter::SmTable& table, const float* input, std::size_t end,
                      SmFilterPosition& position, std::uint8_t* output) {
    // From 48000 to 44100 Hz the step is 160 / 147: one whole sample and 13 phases. Phase 140 then
    // becomes 153 - 147 = 6, and the position advances by 2 samples.
    const std::uint64_t phases = table.phases, wholeStep = table.step / phases, phaseStep = table.step % phases;
    const CmPolyphaseFilter::SmRow* const rows = table.rows.data();
    const bool interpolates = table.interpolates;
    // Used for interpolation, where the table has 513 rows. With 1000 phases, phase 999 maps to
    // row 511.488, between the last two rows.
    const double rowsPerPhase = static_cast<double>(table.rows.size() - 1) / static_cast<double>(phases);

    auto [sample, phase] = position;
    float values[BatchLength] = {};
    std::size_t total = 0;
    while (sample < end) {
        std::size_t count = 0;
        for (; count < BatchLength && sample < end; ++count) {
            const float* const samples = input + sample - CmPolyphaseFilter::SamplesBefore;
            values[count] = interpolates ? ConvolveBetweenRows(samples, rows, static_cast<double>(phase) * rowsPerPhase)
                                         : Convolve(samples, rows[phase]);
            phase += phaseStep;
            const bool carry = phase >= phases;
            // Both summands were below `phases`, so one subtraction brings the phase back into
            // range.
            phase -= carry ? phases : 0;
            sample += wholeStep + carry;
        }
        StoreBatch(values, count, output + total * BytesPerSample16);
        total += count;
    }
    position = {sample, phase};
    return total;
}

}  // namespace NmMediaProcessing::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmMediaProcessing {
namespace {

constexpr double RollOff = 0.95, KaiserParameter = 9.0, Gain = 0.98;
// A row takes 1 KB. The limit admits the 640 phases of 11025 to 48000 Hz.
constexpr std::uint64_t MostExactRows = 768, InterpolatedRows = 512;
// Seeking resets the resampler, so the most recent filters are kept even while nothing uses them.
constexpr std::size_t RecentFilters = 4;

// The modified Bessel function I0, as a power series. std::cyl_bessel_i is too slow for a whole table.
double BesselI0(double x) {
    double sum = 1, term = 1;
    // The terms may grow at first, by x * x / (4 * k * k), but then shrink quickly. The loop ends
    // once a term no longer matters to the sum.
    for (int k = 1; term > sum * 1e-12; ++k) {
        term *= x * x / (4.0 * k * k);
        sum += term;
    }
    return sum;
}

// The cutoff is relative to the input's Nyquist frequency, and the fraction is the position between two input samples.
void FillRow(double cutoff, double fraction, CmPolyphaseFilter::SmRow& row) {
    double taps[CmPolyphaseFilter::Length], sum = 0;
    for (std::size_t i = 0; i < CmPolyphaseFilter::Length; ++i) {
        // With a fraction from 0 to 1 the distance stays between -128 and 128. The edge is then
        // within -1 and 1, and the square root below gets no negative argument.
        const double distance = static_cast<double>(i) - CmPolyphaseFilter::SamplesBefore - fraction;
        const double angle = std::numbers::pi * cutoff * distance, edge = distance / CmPolyphaseFilter::SamplesAfter;
        // sin(x) / x tends to 1 at 0, where the division would fail. That is the tap at index 127
        // if the fraction is 0.
        taps[i] = (angle == 0 ? 1 : std::sin(angle) / angle) * BesselI0(KaiserParameter * std::sqrt(1 - edge * edge));
        sum += taps[i];
    }
    // Dividing by the sum gives each row the same total of 0.98, so a constant 10000 becomes 9800
    // at each phase. It also cancels the constant factor by which the window is usually
    // normalized.
    for (std::size_t i = 0; i < CmPolyphaseFilter::Length; ++i) row.taps[i] = static_cast<float>(taps[i] * Gain / sum);
}

struct SmFilterCache {
    NmThread::CmPlainLock lock;
    std::vector<std::shared_ptr<const CmPolyphaseFilter>> filters NM_GUARDED_BY(lock);  // The most recent is last.
};

}  // namespace

CmPolyphaseFilter::CmPolyphaseFilter(std::uint64_t step, std::uint64_t phases)
    : mTable{step, phases, phases > MostExactRows, {}} {
    // When the rate falls, the cutoff must follow the output: from 48000 to 16000 Hz it is 0.95 /
    // 3. When the rate rises, it stays at 0.95 of the input's limit.
    const double cutoff = RollOff * std::min(1.0, static_cast<double>(phases) / static_cast<double>(step));
    const double rowsPerSample = static_cast<double>(mTable.interpolates ? InterpolatedRows : phases);
    // The extra row has the fraction 1, so that positions after row 511 have an upper neighbour.
    // An exact table needs none, as its phases end at phases - 1.
    mTable.rows.resize(mTable.interpolates ? InterpolatedRows + 1 : phases);
    for (std::size_t i = 0; i < mTable.rows.size(); ++i)
        FillRow(cutoff, static_cast<double>(i) / rowsPerSample, mTable.rows[i]);
}

std::shared_ptr<const CmPolyphaseFilter> CmPolyphaseFilter::Get(std::uint64_t inputRate, std::uint64_t outputRate) {
    // In lowest terms, 22050 to 44100 and 24000 to 48000 Hz are both 1 / 2 and share a filter.
    const std::uint64_t divisor = std::gcd(inputRate, outputRate);
    const std::uint64_t step = inputRate / divisor, phases = outputRate / divisor;

    static SmFilterCache& cache = *new SmFilterCache;  // Never freed: a host's threads may outlive static objects.
    // The lock is held while a table is built, so threads that ask for the same rates at once
    // build it a single time.
    const NmThread::CmScopedPlainLock lock(cache.lock);
    auto& filters = cache.filters;
    const auto found = std::find_if(filters.begin(), filters.end(), [&](const auto& filter) {
        return filter->mTable.step == step && filter->mTable.phases == phases;
    });
    if (found != filters.end())
        std::rotate(found, found + 1, filters.end());
    else
        filters.push_back(std::shared_ptr<const CmPolyphaseFilter>(new CmPolyphaseFilter(step, phases)));

    const auto recent = filters.end() - static_cast<std::ptrdiff_t>(std::min(filters.size(), RecentFilters));
    // A count of 1 means that the cache is the sole owner. New owners come from this function,
    // under the lock, so the count cannot rise meanwhile. The requested filter is last and
    // therefore outside the range that is searched.
    filters.erase(std::remove_if(filters.begin(), recent, [](const auto& filter) { return filter.use_count() == 1; }),
                  recent);
    return filters.back();
}

HWY_EXPORT(RunFilter);
std::size_t CmPolyphaseFilter::Run(const float* input, std::size_t end, SmFilterPosition& position,
                                   std::uint8_t* output) const {
    // Calls the RunFilter variant for the best instruction set that this processor supports.
    return HWY_DYNAMIC_DISPATCH(RunFilter)(mTable, input, end, position, output);
}

}  // namespace NmMediaProcessing
#endif
