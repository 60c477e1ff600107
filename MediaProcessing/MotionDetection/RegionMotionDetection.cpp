/*
 * Measures how much changes between two pictures inside the rectangles of a set of detectors, and
 * reports the level to motion checks. CheckMotion runs GetMotionLevel and then CheckMotionLevel;
 * UpdateMotionMask gets a level of its own while it paints a mask. Both ways of measuring use the
 * plan that GetPlan caches for one image size and orientation. The plan refers to detectors by
 * index, so it must be dropped when the list changes.
 */
#include "MediaProcessing/MotionDetection/RegionMotionDetection.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <tuple>
#include <utility>

#include "MediaProcessing/Image/PlaneRows.h"
#include "MediaProcessing/MotionDetection/DetectorHelpers.h"

namespace NmMediaProcessing {

// Checks are cloned, not shared. The plan is not copied, but built when it is first needed.
CmRegionMotionDetection::CmRegionMotionDetection(const CmRegionMotionDetection& other) : mDetectors(other.mDetectors) {
    for (const auto& check : other.mChecks) AddMotionCheck(*check);
}

// The argument is already a copy, so a failure while cloning leaves this object unchanged.
CmRegionMotionDetection& CmRegionMotionDetection::operator=(CmRegionMotionDetection other) {
    mDetectors = std::move(other.mDetectors);
    mChecks = std::move(other.mChecks);
    mPlan.reset();
    return *this;
}

void CmRegionMotionDetection::AddDetector(const CmSimpleRegionDetector& detector) {
    mDetectors.push_back(detector);
    mPlan.reset();
}

void CmRegionMotionDetection::AddMotionCheck(const ImMotionCheck& check) { mChecks.push_back(check.Clone()); }

void CmRegionMotionDetection::SetNoiseSensitivity(double sensitivity) {
    // The plan groups detectors of equal sensitivity. It stays valid, because all detectors get the same value.
    for (CmSimpleRegionDetector& detector : mDetectors) detector.SetNoiseSensitivity(sensitivity);
}

const CmRegionMotionDetection::SmPlan& CmRegionMotionDetection::GetPlan(const CmImage& image) {
    const SmImageOrientation orientation = image.GetAttributes().orientation;
    // Rectangles in pixels depend on the size and orientation of the image, so another image can
    // reuse the plan if these agree.
    if (mPlan && mPlan->width == image.GetWidth() && mPlan->height == image.GetHeight() &&
        mPlan->orientation == orientation)
        return *mPlan;

    SmPlan plan{image.GetWidth(), image.GetHeight(), orientation, {}, {}, 0};
    // Detectors with the same rows and sensitivity form a group, which needs a single pass over
    // the pixels.
    std::map<std::tuple<std::uint32_t, std::uint32_t, double>, SmGroup> groups;
    for (std::size_t i = 0; i < mDetectors.size(); ++i) {
        // Empty rectangles are stored too, because UpdateMotionMask looks them up by detector
        // index.
        const SmPixelRectangle rectangle = plan.rectangles.emplace_back(mDetectors[i].GetPixelRectangle(image));
        if (rectangle.GetPixelCount() == 0) continue;
        plan.total += rectangle.GetPixelCount();
        const std::tuple key(rectangle.rows.begin, rectangle.rows.end, mDetectors[i].GetNoiseSensitivity());
        // The first detector of a group supplies the difference limit for all of it.
        SmGroup& group = groups.try_emplace(key, SmGroup{i, rectangle, {}}).first->second;
        group.bounds.columns = {std::min(group.bounds.columns.begin, rectangle.columns.begin),
                                std::max(group.bounds.columns.end, rectangle.columns.end)};
        // Columns 0 to 5 and 5 to 10 become one range. Overlapping ranges stay separate, so shared
        // pixels count twice, as they do in the total.
        if (!group.columns.empty() && group.columns.back().end == rectangle.columns.begin)
            group.columns.back().end = rectangle.columns.end;
        else
            group.columns.push_back(rectangle.columns);
    }
    for (auto& [key, group] : groups) plan.groups.push_back(std::move(group));
    mPlan = std::move(plan);
    return *mPlan;
}

double CmRegionMotionDetection::GetMotionLevel(const CmImage& previous, const CmImage& current, std::uint32_t ignored) {
    if (mDetectors.empty()) return 0.0;
    const NmPixels::SmPicturePair pair = CmDetectorHelpers::GetPicturePair(previous, current);
    const SmPlan& plan = GetPlan(current);
    SmDetectionResult result{0, plan.total};
    std::vector<std::uint16_t> changed(pair.after.width);
    for (const SmGroup& group : plan.groups) {
        // The larger limit wins, so `ignored` can only raise the difference a pixel needs. The
        // counts are stored by picture column, hence the offset.
        NmPixels::CountChanged(CmDetectorHelpers::Crop(pair, group.bounds.columns, group.bounds.rows),
                               std::max(mDetectors[group.detector].GetDifferenceLimit(current), ignored),
                               changed.data() + group.bounds.columns.begin);
        // The bounds may span gaps between rectangles, and columns in a gap must not be added.
        for (const NmPixels::SmRange& range : group.columns)
            result.count += std::accumulate(changed.data() + range.begin, changed.data() + range.end, std::uint32_t{0});
    }
    return result.GetLevel();
}

void CmRegionMotionDetection::CheckMotion(const CmImage& previous, const CmImage& current) {
    const CmBasicMotionSourceInformation source(current);
    CheckMotionLevel(GetMotionLevel(previous, current), source);
}

void CmRegionMotionDetection::CheckMotionLevel(double level, const ImBasicMotionSourceInformation& source) {
    // Refers to the source and to this object, so checks must not keep it after the call.
    const CmMotionSourceInformation information(source, *this);
    for (const auto& check : mChecks) check->CheckMotionLevel(std::clamp(level, 0.0, 1.0), information);
}

double CmRegionMotionDetection::UpdateMotionMask(const CmImage& previous, const CmImage& current, CmImage& mask,
                                                 std::uint32_t maskFlags) {
    if (mDetectors.empty()) {
        AllocateMotionMask(current, mask, maskFlags);
        return 0.0;
    }
    // Marks from an earlier update must be gone before the painter gets the mask.
    if (mask.IsValid()) NmPixels::Fill(ToByteRows(mask.Allocator().GetWriteablePlane(0)), 0);
    const CmMotionMaskPainter painter(previous, current, mask, maskFlags);
    const SmPlan& plan = GetPlan(current);
    double level = 0.0;
    // Each level is weighted by the area of its detector: an area of 0.25 with a level of 0.5 adds
    // 0.125.
    for (std::size_t i = 0; i < mDetectors.size(); ++i)
        level += mDetectors[i].GetArea() *
                 painter.Paint(plan.rectangles[i], mDetectors[i].GetDifferenceLimit(current)).GetLevel();
    return level;
}

void CmRegionMotionDetection::Reset() {
    for (const auto& check : mChecks) check->Reset();
}

}  // namespace NmMediaProcessing
