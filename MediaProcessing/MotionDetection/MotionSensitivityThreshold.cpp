#include "MediaProcessing/MotionDetection/MotionSensitivityThreshold.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "MediaProcessing/MotionDetection/DetectorHelpers.h"

namespace NmMediaProcessing {
namespace {

// Element k is the number of pixels that differ by at least k levels.
using CumulativeCounts = std::array<std::int64_t, 257>;

constexpr double LargestLevel = 255.0;
// Noise is taken to end at this multiple of the first quartile of the differences.
constexpr double NoisePerQuartile = 10.0;
// The threshold lies this many levels above the noise.
constexpr double SafetyMargin = 2.0;

CumulativeCounts Accumulate(const NmPixels::DifferenceHistogram& histogram) {
    CumulativeCounts counts{};
    for (std::size_t k = histogram.size(); k-- > 0;) counts[k] = counts[k + 1] + histogram[k];
    // Stretched or quantized pictures lack some differences. The resulting plateaus are turned into slopes.
    for (std::size_t k = 254; k >= 1; --k)
        if (counts[k] == counts[k + 1] && counts[k] != 0) counts[k] = (counts[k - 1] + 2 * counts[k + 1]) / 3;
    return counts;
}

// Returns the difference below which a quarter of the pixels lie, interpolated between whole levels. Moving pixels are
// not counted. The picture must have at least one pixel, or the search would run past the end of `counts`.
double FindFirstQuartile(const CumulativeCounts& counts, std::int64_t movingPixels) {
    const std::int64_t wanted = counts[0] - (counts[0] - movingPixels) / 4;
    std::size_t k = 1;
    while (counts[k] >= wanted) ++k;
    return static_cast<double>(k - 1) +
           static_cast<double>(counts[k - 1] - wanted) / static_cast<double>(counts[k - 1] - counts[k]);
}

// A first estimate over all pixels tells how many of them move. The second estimate leaves those out.
double EstimateNoiseLevel(const CumulativeCounts& counts) {
    const double quartile = FindFirstQuartile(counts, 0);
    if (quartile >= LargestLevel) return LargestLevel;  // Three quarters of the pixels differ as much as they can.
    const double firstMoving = std::min(NoisePerQuartile * quartile + 1.0, LargestLevel - 1);
    const auto k = static_cast<std::size_t>(firstMoving);
    const double fraction = firstMoving - static_cast<double>(k);
    const auto movingPixels = static_cast<std::int64_t>(static_cast<double>(counts[k]) * (1 - fraction) +
                                                        static_cast<double>(counts[k + 1]) * fraction);
    return std::min(NoisePerQuartile * FindFirstQuartile(counts, movingPixels), LargestLevel);
}

}  // namespace

double CmMotionSensitivityThreshold::GetMotionSensitivityThreshold(const CmImage& reference, const CmImage& current) {
    const NmPixels::SmPicturePair pair = CmDetectorHelpers::GetPicturePair(reference, current);
    const double noise = EstimateNoiseLevel(Accumulate(NmPixels::CountDifferences(pair)));
    const double range = CmDetectorHelpers::GetLuminanceRange(current);
    return std::max((range - (noise + SafetyMargin)) / range, LowestSensitivity);
}

}  // namespace NmMediaProcessing
