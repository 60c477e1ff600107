#include "Primitives/Pixels/ResizeSide.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace NmPixels {

CmResizeSide::CmResizeSide(std::uint32_t from, std::uint32_t to, std::uint32_t begin, std::uint32_t count,
                           SmFilter filter, CmScratch& scratch)
    : mFilter(from == to ? SmFilter::Nearest : filter), mFrom(from), mTo(to), mBegin(begin), mCount(count) {
    mStride = mFilter == SmFilter::Nearest ? 1 : mFilter == SmFilter::Linear ? 2 : 6;
    if (mFilter == SmFilter::Area) {
        // An area that does not begin at a sample's edge covers one more sample.
        mStride = from % to == 0 ? from / to : from / to + 2;
        // With more samples the weights get smaller, so scale them up. The weighted sum still fits into 31 bits.
        for (std::uint32_t rest = from / to; rest > 1 && mShift < 22; rest /= 2) ++mShift;
    }
    mTaps = std::min(mStride, from);
    mFirst = scratch.Take<std::int32_t>(count);
    mWeights = scratch.Take<std::int16_t>(std::size_t{count} * mStride);
}

std::uint32_t CmResizeSide::GetEqualTaps() const {
    if (mFilter == SmFilter::Nearest) return 1;
    if (mFilter == SmFilter::Lanczos || mFrom % mTo != 0) return 0;
    const std::uint32_t factor = mFrom / mTo;
    return mFilter == SmFilter::Area ? factor : 2 - factor % 2;  // Linear: exactly at a sample, or halfway between two.
}

void CmResizeSide::Prepare() {
    // The weights repeat. From 1920 to 1280 samples, for example, there are only two different sets.
    const std::uint32_t common = std::gcd(mFrom, mTo), period = mTo / common;
    for (std::uint32_t i = 0; i < std::min(period, mCount); ++i) Compute(i);
    for (std::uint32_t done = period; done < mCount; done *= 2) {
        const std::uint32_t more = std::min(done, mCount - done);
        const auto offset = static_cast<std::int32_t>(done / period * (mFrom / common));
        std::transform(mFirst, mFirst + more, mFirst + done, [=](std::int32_t first) { return first + offset; });
        std::copy_n(mWeights, std::size_t{more} * mStride, WeightsOf(done));
    }
    for (std::uint32_t i = 0; i < mCount && mFirst[i] < 0; ++i) KeepInside(i);
    for (std::uint32_t i = mCount; i > 0 && mFirst[i - 1] + std::int64_t{mStride} > mFrom; --i) KeepInside(i - 1);
}

// Sets the weights to the differences of a rounded running sum, so that their total is exact.
template <class RunningSum>
void CmResizeSide::SetWeights(std::int16_t* weights, RunningSum sumUpTo) const {
    long before = 0;
    for (std::uint32_t tap = 0; tap < mStride; ++tap) {
        const long sum =
            tap + 1 == mStride ? 1L << mShift : std::lround(sumUpTo(tap) * static_cast<double>(1 << mShift));
        weights[tap] = static_cast<std::int16_t>(sum - before);
        before = sum;
    }
}

namespace {

// For angles of at most 90 degrees.
double Cosine(double angle) {
    const double x = angle * angle;
    return 1 - x / 2 * (1 - x / 12 * (1 - x / 30 * (1 - x / 56 * (1 - x / 90 * (1 - x / 132)))));
}

// Computes the running sums of sin (pi d) * sin (pi d / 3) / d^2 for six samples. d is a sample's distance from a
// position between the third and the fourth.
void SumLanczos(double share, double (&sums)[6]) {
    using std::numbers::pi;
    constexpr double high = std::numbers::sqrt3 / 2;  // The sines and cosines of -120, -60, ... 180 degrees.
    constexpr double sines[] = {-high, -high, 0, high, high, 0}, cosines[] = {-0.5, 0.5, 1, 0.5, -0.5, -1};
    const double whole = Cosine(pi * (share - 0.5));
    const double thirdCosine = Cosine(pi / 3 * share), thirdSine = Cosine(pi / 2 - pi / 3 * share);
    double sum = 0;
    for (int tap = 0; tap < 6; ++tap) {
        const double distance = tap - 2 - share;
        const double third = sines[tap] * thirdCosine - cosines[tap] * thirdSine;
        const double product = (tap % 2 == 0 ? -whole : whole) * third;
        sum += share < 1e-6 ? (tap == 2 ? 1 : 0) : product / (distance * distance);
        sums[tap] = sum;
    }
}

}  // namespace

void CmResizeSide::Compute(std::uint32_t index) {
    std::int16_t* const weights = WeightsOf(index);
    const std::uint32_t place = mBegin + index;
    const double scale = static_cast<double>(mFrom) / mTo;
    // The centre is at (place + 0.5) * scale - 0.5. This is computed with integers, because rounding errors could move
    // a centre that is exactly at a sample to just before it.
    const std::int64_t unit = 2 * std::int64_t{mTo}, centre = (2 * std::int64_t{place} + 1) * mFrom - mTo;
    const std::int64_t left = (centre + unit) / unit - 1;
    const double share = static_cast<double>(centre - left * unit) / static_cast<double>(unit);
    switch (mFilter) {
        case SmFilter::Nearest:
            mFirst[index] = static_cast<std::int32_t>((2ull * place + 1) * mFrom / (2ull * mTo));
            return SetWeights(weights, [](std::uint32_t) { return 1.0; });
        case SmFilter::Linear:
            mFirst[index] = static_cast<std::int32_t>(left);
            return SetWeights(weights, [&](std::uint32_t) { return 1 - share; });
        case SmFilter::Area: {
            const double begin = place * scale, first = std::floor(begin);
            mFirst[index] = static_cast<std::int32_t>(first);
            return SetWeights(weights,
                              [&](std::uint32_t tap) { return std::min((first + 1 + tap - begin) / scale, 1.0); });
        }
        case SmFilter::Lanczos: {
            double sums[6];
            SumLanczos(share, sums);
            mFirst[index] = static_cast<std::int32_t>(left) - 2;
            return SetWeights(weights, [&](std::uint32_t tap) { return sums[tap] / sums[5]; });
        }
    }
}

// Replicates the edges of the source by moving the weights of samples outside of it to the sample at the edge.
void CmResizeSide::KeepInside(std::uint32_t index) {
    const auto stride = static_cast<std::int32_t>(mStride), size = static_cast<std::int32_t>(mFrom);
    const std::int32_t begin = mFirst[index];
    std::int16_t* const weights = WeightsOf(index);
    const std::int32_t start = std::clamp(begin, 0, std::max(size - stride, 0));
    const auto move = [&](std::int32_t tap, bool isDown) {
        const std::int32_t place = std::clamp(begin + tap, 0, size - 1) - start;
        if (place == tap || (place < tap) != isDown) return;
        weights[place] = static_cast<std::int16_t>(weights[place] + weights[tap]);
        weights[tap] = 0;
    };
    // Start on the side that weights move towards, so that each place has passed on its own weight before it gets
    // another.
    for (std::int32_t tap = 0; tap < stride; ++tap) move(tap, true);
    for (std::int32_t tap = stride - 1; tap >= 0; --tap) move(tap, false);
    mFirst[index] = start;
}

}  // namespace NmPixels
