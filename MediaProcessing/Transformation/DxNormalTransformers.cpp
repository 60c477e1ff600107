/*
 * Decides which of three passes a surface needs and runs them through one shared helper, which
 * carries the device, output format and target size. Each pass replaces the caller's surface by
 * its result, so later decisions can look at the new format. The helper needs a device before
 * Process runs, and Normalize sets it.
 */
#include "MediaProcessing/Transformation/DxNormalTransformers.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace NmMediaProcessing {

namespace {

// Capped before the cast, because converting a double that is out of range is undefined.
std::uint32_t RoundSide(double side) {
    return static_cast<std::uint32_t>(std::min<double>(std::round(side), std::numeric_limits<std::int32_t>::max()));
}

}  // namespace

void CmDxNormalTransformers::Normalize(DxSurfacePtr& surface) {
    if (!surface ||
        !(IsSizeDifferent(surface) || IsFormatDifferent(surface) || NeedsRotation(surface) || IsInterlaced(surface)))
        return;
    if (mHelper->SetDeviceFromSurface(surface)) ReleaseResources();
    Process(surface);
    surface->SetSyncPoint();
}

void CmDxNormalTransformers::Process(DxSurfacePtr& surface) {
    mHelper->SetOutputFormat(mOutputFormat);
    // Only the conversion can read NV12 and make gray of colours; the other passes handle all other pairs of formats.
    const auto needsConversion = [&] {
        // Evaluated anew at each call: once the first conversion has replaced an NV12 surface,
        // this turns false.
        return IsNV12(surface) || (mOutputFormat == SmTextureFormat::Gray && IsFormatDifferent(surface));
    };
    // Measured before deinterlacing, so a height changed by that pass does not cause scaling.
    const bool needsScaling = IsSizeDifferent(surface);
    const bool isInterlaced = IsInterlaced(surface), needsRotation = NeedsRotation(surface);
    if (isInterlaced) {
        if (needsConversion()) Convert(surface, surface->GetTextureSize());
        mDeinterlacing.Execute(surface, surface);
    }
    if (needsScaling || needsConversion() || (!isInterlaced && !needsRotation)) Convert(surface, mTargetSize);
    if (needsRotation) mRotation.Execute(surface, surface);
}

void CmDxNormalTransformers::Convert(DxSurfacePtr& surface, SmSurfaceSize size) {
    mHelper->SetTargetSize(size.width, size.height);
    mConversion.Execute(surface, surface);
}

void CmDxNormalTransformers::ReleaseResources() {
    mConversion.ReleaseResources();
    mDeinterlacing.ReleaseResources();
    mRotation.ReleaseResources();
}

bool CmDxNormalTransformers::IsTargetLarger(const DxSurfacePtr& surface) const {
    const auto isLarger = [](std::uint32_t target, std::uint32_t side) {
        return target != CmDxTransformationHelper::NotSet && target > side;
    };
    const SmSurfaceSize size = surface->GetTextureSize();
    return isLarger(mTargetSize.width, size.width) && isLarger(mTargetSize.height, size.height);
}

SmSurfaceSize CmDxNormalTransformers::GetDisplaySize(const DxSurfacePtr& surface) {
    const SmSurfaceSize size = surface->GetImageSize();
    const double ratio = surface->GetPixelAspectRatio();
    if (surface->GetAspectFactor() == 1 || !std::isfinite(ratio) || ratio <= 0) return size;
    // The picture is enlarged, not shrunk: 704x576 becomes 1056x576 at a ratio of 1.5 and 704x1152
    // at 0.5.
    if (ratio >= 1) return {RoundSide(size.width * ratio), size.height};
    return {size.width, RoundSide(size.height / ratio)};
}

}  // namespace NmMediaProcessing
