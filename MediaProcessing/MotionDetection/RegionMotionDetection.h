// Combines region detectors into one motion level for each pair of images, and feeds that level to motion checks.
//
// It is built for thousands of small regions. Their pixel rectangles are computed once for each image size and
// orientation, and regions that share their rows and sensitivity are counted in one pass.
//
// Not thread-safe. Failures: as CmDetectorHelpers::ValidateImageCompatibility, and whatever the checks throw.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "MediaProcessing/MotionDetection/BaseMotionCheck.h"
#include "MediaProcessing/MotionDetection/SimpleRegionDetector.h"

namespace NmMediaProcessing {

class CmRegionMotionDetection final {
public:
    CmRegionMotionDetection() = default;
    // A copy has clones of the checks, in their current state.
    CmRegionMotionDetection(const CmRegionMotionDetection& other);
    CmRegionMotionDetection(CmRegionMotionDetection&&) = default;
    CmRegionMotionDetection& operator=(CmRegionMotionDetection other);
    std::unique_ptr<CmRegionMotionDetection> Clone() const { return std::make_unique<CmRegionMotionDetection>(*this); }

    // Both keep a copy of their argument.
    void AddDetector(const CmSimpleRegionDetector& detector);
    void AddMotionCheck(const ImMotionCheck& check);
    void SetNoiseSensitivity(double sensitivity);

    // Returns the changed pixels of all regions divided by all their pixels. A pixel in two regions counts twice.
    // Changes up to `ignored` never count. It is in the unit of Primitives/Pixels/Differences.h.
    double GetMotionLevel(const CmImage& previous, const CmImage& current, std::uint32_t ignored = 0);
    // Feeds GetMotionLevel to every check.
    void CheckMotion(const CmImage& previous, const CmImage& current);
    // Feeds the level, clamped to the range 0 to 1, to every check.
    void CheckMotionLevel(double level, const ImBasicMotionSourceInformation& source);
    // Clears the mask and paints all regions into it. Returns the sum of their levels, each multiplied by the fraction
    // of the picture that it covers. The flags are SmMotionMaskFlag bits.
    double UpdateMotionMask(const CmImage& previous, const CmImage& current, CmImage& mask, std::uint32_t maskFlags);
    // Resets the checks.
    void Reset();

private:
    // Regions with the same rows and sensitivity.
    struct SmGroup {
        std::size_t detector;  // The index of any one of them.
        SmPixelRectangle bounds;
        std::vector<NmPixels::SmRange> columns;
    };
    struct SmPlan {
        std::uint64_t width = 0, height = 0;
        SmImageOrientation orientation;
        std::vector<SmPixelRectangle> rectangles;  // One for each detector.
        std::vector<SmGroup> groups;               // Empty regions are in no group.
        std::uint64_t total = 0;
    };

    const SmPlan& GetPlan(const CmImage& image);

    std::vector<CmSimpleRegionDetector> mDetectors;
    std::vector<std::unique_ptr<ImMotionCheck>> mChecks;
    std::optional<SmPlan> mPlan;
};

}  // namespace NmMediaProcessing
