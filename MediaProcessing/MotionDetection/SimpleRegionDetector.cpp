/*
 * Compares a region of two images and reports how many pixels changed, optionally painting them
 * into a mask. Both ways crop a shared picture pair to the region's pixel rectangle and apply the
 * limit from GetDifferenceLimit. Counting adds up counts by column, while painting goes through
 * CmMotionMaskPainter, which first makes sure that the mask fits. A mask that fits is kept, so
 * several detectors can paint into it one after the other.
 */
#include "MediaProcessing/MotionDetection/SimpleRegionDetector.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "MediaProcessing/Image/PlaneRows.h"
#include "MediaProcessing/MotionDetection/DetectorHelpers.h"

namespace NmMediaProcessing {
namespace {

bool HasFittingFormat(const CmImage& mask, std::uint32_t maskFlags) {
    const SmColorFormat format = mask.GetColorFormat();
    // Alpha is tested first, so with both flags the mask needs an alpha format and colour only
    // affects the paint.
    if (maskFlags & AlphaMotionMask) return HasAlpha(format);
    if (maskFlags & ColorMotionMask) return IsRGB(format) && !HasAlpha(format);
    const SmSubColorFormat subFormat = mask.GetAttributes().subColorFormat;
    return format == SmColorFormat::Gray &&
           (subFormat == SmSubColorFormat::JFIF || subFormat == SmSubColorFormat::FullRange);
}

bool Fits(const CmImage& mask, const CmImage& image, std::uint32_t maskFlags) {
    return mask.IsValid() && mask.GetWidth() == image.GetWidth() && mask.GetHeight() == image.GetHeight() &&
           HasFittingFormat(mask, maskFlags) && mask.GetAttributes().orientation == image.GetAttributes().orientation &&
           mask.GetAttributes().pixelAspectRatio == image.GetAttributes().pixelAspectRatio;
}

// Green is the middle byte in both RGB and BGR order, so one colour serves both. With alpha the
// values are premultiplied by 0.75: 255 becomes 191 and 100 becomes 75.
NmPixels::SmColor GetMaskColor(std::uint32_t maskFlags) {
    const std::uint8_t strong = maskFlags & AlphaMotionMask ? 191 : 255, weak = maskFlags & AlphaMotionMask ? 75 : 100;
    if (maskFlags & ColorMotionMask) return {weak, strong, weak, strong};
    return {strong, strong, strong, strong};
}

}  // namespace

void AllocateMotionMask(const CmImage& image, CmImage& mask, std::uint32_t maskFlags) {
    const SmColorFormat format = maskFlags & AlphaMotionMask   ? SmColorFormat::BGRA
                                 : maskFlags & ColorMotionMask ? SmColorFormat::BGR32
                                                               : SmColorFormat::Gray;
    mask.ResetIfShared();
    mask.Allocate(image.GetWidth(), image.GetHeight(), format);
    // Painting touches only the region, so all pixels outside it keep this 0.
    NmPixels::Fill(ToByteRows(mask.Allocator().GetWriteablePlane(0)), 0);
    CmStandardImageAttributes& attributes = mask.GetAttributes();
    // Fits checks the range, orientation and aspect ratio that are set from here on. Without them
    // the next painter could replace the mask and lose the marks already in it.
    if (format == SmColorFormat::Gray) attributes.subColorFormat = SmSubColorFormat::FullRange;
    attributes.orientation = image.GetAttributes().orientation;
    attributes.pixelAspectRatio = image.GetAttributes().pixelAspectRatio;
}

CmMotionMaskPainter::CmMotionMaskPainter(const CmImage& previous, const CmImage& current, CmImage& mask,
                                         std::uint32_t maskFlags)
    : mPair(CmDetectorHelpers::GetPicturePair(previous, current)), mColor(GetMaskColor(maskFlags)) {
    // The picture pair is already made at this point, so images that it refuses throw before the
    // mask is changed.
    if (!Fits(mask, current, maskFlags)) AllocateMotionMask(current, mask, maskFlags);
    const auto& plane = mask.Allocator().GetWriteablePlane(0);
    mMaskPixel = GetPixelKind(plane).value();
    mMask = ToPixelRows(plane, mMaskPixel);
}

SmDetectionResult CmMotionMaskPainter::Paint(const SmPixelRectangle& rectangle, std::uint32_t limit) const {
    if (rectangle.GetPixelCount() == 0) return {};
    return {NmPixels::PaintChanged(CmDetectorHelpers::Crop(mPair, rectangle.columns, rectangle.rows), limit,
                                   Crop(mMask, mMaskPixel, rectangle.columns, rectangle.rows), mMaskPixel, mColor),
            rectangle.GetPixelCount()};
}

CmSimpleRegionDetector::CmSimpleRegionDetector(const CmSimpleImageRegion& region, double noiseSensitivity)
    : CmSimpleImageRegion(region) {
    SetNoiseSensitivity(noiseSensitivity);
}

SmDetectionResult CmSimpleRegionDetector::DetectExt(const CmImage& previous, const CmImage& current) const {
    const NmPixels::SmPicturePair pair = CmDetectorHelpers::GetPicturePair(previous, current);
    const SmPixelRectangle rectangle = GetPixelRectangle(current);
    // The images are validated before this return, so an incompatible pair is refused even when
    // the region is empty.
    if (rectangle.GetPixelCount() == 0) return {};
    std::vector<std::uint16_t> changed(rectangle.columns.GetLength());
    NmPixels::CountChanged(CmDetectorHelpers::Crop(pair, rectangle.columns, rectangle.rows),
                           GetDifferenceLimit(current), changed.data());
    // The start value makes this a 32-bit sum of the 16-bit column counts. Ten columns with 2
    // changed pixels each give 20.
    return {std::accumulate(changed.begin(), changed.end(), std::uint32_t{0}), rectangle.GetPixelCount()};
}

SmDetectionResult CmSimpleRegionDetector::UpdateMotionMaskExt(const CmImage& previous, const CmImage& current,
                                                              CmImage& mask, std::uint32_t maskFlags) const {
    const CmMotionMaskPainter painter(previous, current, mask, maskFlags);
    return painter.Paint(GetPixelRectangle(current), GetDifferenceLimit(current));
}

void CmSimpleRegionDetector::SetNoiseSensitivity(double sensitivity) {
    mNoiseSensitivity = sensitivity > 0.0 ? std::min(sensitivity, 1.0) : 0.0;  // NaN becomes 0.
}

std::uint32_t CmSimpleRegionDetector::GetDifferenceLimit(const CmImage& image) const {
    // The threshold is truncated to millionths of a level for colour pixels, and to whole levels for all others.
    const double fraction = 1.0 - mNoiseSensitivity;
    // The first cast gives millionths of a level, at most 255,000,000, which fits into 32 bits.
    // The division turns them into the unit of the kernels.
    if (IsRGB(image.GetColorFormat()))
        return static_cast<std::uint32_t>(fraction * 255'000'000) / (1'000'000 / NmPixels::DifferencePerLevel);
    // With a sensitivity of 0.9 and a range of 255, 25.5 is cut to 25 levels, so a difference of
    // 26 levels is the first whole one to count.
    return static_cast<std::uint32_t>(fraction * CmDetectorHelpers::GetLuminanceRange(image)) *
           NmPixels::DifferencePerLevel;
}

}  // namespace NmMediaProcessing
