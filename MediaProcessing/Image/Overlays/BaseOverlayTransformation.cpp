/*
 * Turns a placement into pixels: how large an overlay becomes, which part of it remains if it is
 * too large, and where it lands in the stored frame. CreateScaledOverlay turns the picture to the
 * frame's orientation and scales only the part that is kept. IsOverlayMatching decides whether
 * that result still fits a later frame. GetOverlayRectangle derives the position from the prepared
 * overlay and the frame size, and CmOverlayRegion crops views of the frame's memory to it. The
 * constructor refuses contradictory placements, so the other methods use the flags unchecked.
 */
#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/Image/Operations/RoundToSize.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace {

// Where an overlay is aligned in one direction.
enum SmAnchor : std::uint64_t { Start, Centre, End };

// Start is 0 and End is 2, so this exchanges them and leaves Centre, which is 1. GetOffset depends
// on the same values.
SmAnchor Opposite(SmAnchor anchor) { return static_cast<SmAnchor>(End - anchor); }

// Returns the offset of a part that is aligned within the whole. A part that does not fit begins at 0.
std::uint64_t GetOffset(std::uint64_t whole, std::uint64_t part, SmAnchor anchor) {
    // The anchor counts halves of the free space: a part of 100 in 640 leaves 540, which gives 0,
    // 270 or 540. The comparison also keeps the unsigned subtraction from wrapping around.
    return part < whole ? (whole - part) * anchor / 2 : 0;
}

struct SmAnchors {
    SmAnchor across, down;
};

// Converts the alignment flags, which refer to the upright picture, to the stored pixels.
SmAnchors GetAnchors(std::uint32_t flags, SmImageOrientation orientation) {
    SmAnchors anchors{flags & AlignLeft    ? Start
                      : flags & AlignRight ? End
                                           : Centre,
                      flags & AlignTop      ? Start
                      : flags & AlignBottom ? End
                                            : Centre};
    orientation.Normalize();
    if (orientation.horizontalMirror) anchors.across = Opposite(anchors.across);
    if (orientation.verticalFlip) anchors.down = Opposite(anchors.down);
    // In a frame on its side, the upright top is the stored right edge and the upright left is the
    // stored top. Left and top thus become End and Start, and a 50x100 overlay in 640x480 pixels
    // lands at 590,0. Mirroring is applied before this, while the anchors still refer to the
    // upright directions.
    if (orientation.IsOnItsSide()) anchors = {Opposite(anchors.down), anchors.across};
    return anchors;
}

// Limits a coordinate of an exact placement to the range from 0 to 1. A missing coordinate and NaN become 0.
double GetShare(double coordinate) { return coordinate > 0 ? std::min(coordinate, 1.0) : 0; }

}  // namespace

CmBaseOverlayTransformation::CmBaseOverlayTransformation(const SmOverlayPlacement& placement) : mPlacement(placement) {
    const auto has = [&](std::uint32_t flags) { return (placement.flags & flags) == flags; };
    // The negated comparison also refuses NaN. Without ScaleWithImage the factor is not used, so
    // it is not checked.
    if (has(ScaleWithImage) && !(placement.scalingFactor > 0))
        NM_THROW(CmIntegrityError, "Scaling factor must be positive if scaling is enabled",
                 CmIntegrityErrorCode::OutOfRange);
    if (has(AlignLeft | AlignRight))
        NM_THROW(CmIntegrityError, "Overlay cannot be both left- and right-aligned", CmIntegrityErrorCode::OutOfRange);
    if (has(AlignTop | AlignBottom))
        NM_THROW(CmIntegrityError, "Overlay cannot be both top- and bottom-aligned", CmIntegrityErrorCode::OutOfRange);
    // One coordinate other than -1 is enough to get past this line. NaN does too, and GetShare
    // later turns it into 0.
    if (!IsPlacedExactly()) return;
    if (!has(AlignLeft | AlignTop))
        NM_THROW(CmIntegrityError, "Exact positioning of overlay requires top and left flags to be set",
                 CmIntegrityErrorCode::OutOfRange);
    if (has(ScaleWithImage))
        NM_THROW(CmIntegrityError, "Exact positioned overlays cannot be scaled", CmIntegrityErrorCode::OutOfRange);
}

CmBaseOverlayTransformation::SmSize CmBaseOverlayTransformation::GetActualOverlaySize(const CmImage& target,
                                                                                      const CmImage& overlay,
                                                                                      SmClip clip) const {
    const CmStandardImageAttributes &frame = target.GetAttributes(), &picture = overlay.GetAttributes();
    SmSize size{overlay.GetWidth(), overlay.GetHeight()};
    double aspectRatio = picture.pixelAspectRatio;
    // Accepts the original overlay as well as one already turned like the frame. If the sides are
    // exchanged, the pixel shape is inverted too: 100x50 with ratio 2 counts as 50x100 with ratio
    // 0.5.
    if (frame.orientation.IsOnItsSide() != picture.orientation.IsOnItsSide()) {
        std::swap(size.width, size.height);
        aspectRatio = 1 / aspectRatio;
    }
    if (target.GetWidth() == 0 || target.GetHeight() == 0 || size.width == 0 || size.height == 0)
        NM_THROW(CmIntegrityError, "Invalid image for overlay", CmIntegrityErrorCode::OutOfRange);
    size = GetWantedSize({target.GetWidth(), target.GetHeight()}, size, aspectRatio / frame.pixelAspectRatio);
    if (clip == SmClip::ToTarget) {
        double left = 0, top = 0;
        if (IsPlacedExactly()) {
            left = GetShare(mPlacement.x);
            top = GetShare(mPlacement.y);
            if (frame.orientation.IsOnItsSide()) std::swap(left, top);
        }
        size.width = std::min(size.width, RoundToSize((1 - left) * static_cast<double>(target.GetWidth())));
        size.height = std::min(size.height, RoundToSize((1 - top) * static_cast<double>(target.GetHeight())));
    }
    // A position at the far edge leaves no room, but one pixel is kept. IsOverlayMatching also
    // divides by these sizes.
    return {std::max<std::uint64_t>(size.width, 1), std::max<std::uint64_t>(size.height, 1)};
}

CmBaseOverlayTransformation::SmSize CmBaseOverlayTransformation::GetWantedSize(const SmSize& target,
                                                                               const SmSize& overlay,
                                                                               double aspectRatio) const {
    const bool keepsShape = !(mPlacement.flags & IgnorePixelAspectRatio);
    const auto width = static_cast<double>(overlay.width), height = static_cast<double>(overlay.height);
    if (!(mPlacement.flags & ScaleWithImage)) {
        // Always enlarge one side, so that no detail is lost.
        if (keepsShape && aspectRatio > 1) return {RoundToSize(width * aspectRatio), overlay.height};
        return {overlay.width, keepsShape ? RoundToSize(height / aspectRatio) : overlay.height};
    }
    const double largestWidth = static_cast<double>(target.width) * mPlacement.scalingFactor;
    const double largestHeight = static_cast<double>(target.height) * mPlacement.scalingFactor;
    if (!keepsShape) return {RoundToSize(largestWidth), RoundToSize(largestHeight)};
    // Scale to the full width if the height then fits, and to the full height otherwise.
    const double heightByWidth = largestWidth * height / (width * aspectRatio);
    // A factor of 0.5 in 640x480 pixels gives the limits 320x240. At full width, a 100x50 overlay
    // is 160 high and fits. A 50x100 overlay would be 640 high, so it becomes 120x240.
    if (heightByWidth <= largestHeight) return {RoundToSize(largestWidth), RoundToSize(heightByWidth)};
    return {RoundToSize(largestHeight * width * aspectRatio / height), RoundToSize(largestHeight)};
}

bool CmBaseOverlayTransformation::IsOverlayMatching(const CmImage& target, const CmImage& overlay,
                                                    const CmImage& prepared) const {
    const CmStandardImageAttributes& frame = target.GetAttributes();
    if (frame.interlacing != SmInterlacing::Progressive)
        NM_THROW(CmIntegrityError, "Overlays cannot be placed on interlaced images", CmIntegrityErrorCode::OutOfRange);
    if (!prepared.IsValid() || !(prepared.GetAttributes().orientation == frame.orientation)) return false;
    const SmSize size = GetActualOverlaySize(target, overlay, SmClip::ToTarget);
    if (size != SmSize{prepared.GetWidth(), prepared.GetHeight()}) return false;
    // With this flag the pixel shape does not affect the size. Otherwise equal sizes are not
    // enough, because they are clipped: a 1000x600 overlay fills 640x480 pixels at a ratio of 1
    // and of 1.01, but at different scales.
    if (mPlacement.flags & IgnorePixelAspectRatio) return true;
    // A different pixel aspect ratio only matters if it would make the overlay a pixel larger or smaller.
    const double wanted = frame.pixelAspectRatio, present = prepared.GetAttributes().pixelAspectRatio;
    const auto width = static_cast<double>(size.width), height = static_cast<double>(size.height);
    // For 100x50 pixels prepared at ratio 1, the limits are 100/99 and 51/50, so 1.004 passes. A
    // width of 1 is excepted because it would make the divisor 0.
    if (wanted > present)
        return (size.width == 1 || wanted <= present * width / (width - 1)) &&
               wanted <= present * (height + 1) / height;
    return present * width / (width + 1) <= wanted && present * (height - 1) / height <= wanted;
}

CmImage& CmBaseOverlayTransformation::CreateScaledOverlay(CmImage& result, const CmImage& target,
                                                          const CmImage& overlay, SmQuality quality) const {
    CmImage turned;
    // Turning comes first, so that both sizes and the kept part below refer to the frame's stored
    // directions.
    CmNormalizeImageOrientation(target.GetAttributes().orientation).Execute(overlay, turned);
    const SmSize whole = GetActualOverlaySize(target, turned, SmClip::No);
    CmImageResize resize(whole.width, whole.height, false, true);
    if (quality != SmQuality::Standard) resize.AddFlags(quality == SmQuality::Fast ? FastScaling : HighQualityScaling);
    const SmSize room = GetActualOverlaySize(target, turned, SmClip::ToTarget);
    // The part is given in pixels of the scaled picture, so whatever the frame cuts off is never
    // stored in the result.
    resize.ExecutePart(turned, GetKeptPart(whole, room, turned.GetAttributes().orientation), result);
    // IsOverlayMatching later reads this as the ratio that the overlay was prepared for.
    result.GetAttributes().pixelAspectRatio = target.GetAttributes().pixelAspectRatio;
    return result;
}

CmBaseOverlayTransformation::SmRectangle CmBaseOverlayTransformation::GetKeptPart(
    const SmSize& whole, const SmSize& room, const SmImageOrientation& orientation) const {
    // A 1000x600 overlay aligned right in 640x480 pixels keeps the columns from 360 and, being
    // centred vertically, the rows from 60.
    const SmAnchors anchors = GetAnchors(mPlacement.flags, orientation);
    return {GetOffset(whole.width, room.width, anchors.across), GetOffset(whole.height, room.height, anchors.down),
            std::min(whole.width, room.width), std::min(whole.height, room.height)};
}

// The orientation comes from the prepared overlay, which was turned like the frame, so the target
// is needed only as a size.
CmBaseOverlayTransformation::SmRectangle CmBaseOverlayTransformation::GetOverlayRectangle(
    const SmSize& target, const CmImage& prepared) const {
    SmImageOrientation orientation = prepared.GetAttributes().orientation;
    const std::uint64_t width = prepared.GetWidth(), height = prepared.GetHeight();
    if (!IsPlacedExactly()) {
        const SmAnchors anchors = GetAnchors(mPlacement.flags, orientation);
        return {GetOffset(target.width, width, anchors.across), GetOffset(target.height, height, anchors.down), width,
                height};
    }

    struct SmSide {
        double place, size;  // As fractions of the target.
        // Added before truncation. A place that is measured from the opposite edge is rounded to the nearest pixel.
        double rounding = 1e-12;

        // Measures the place from the opposite edge. 50 of 480 rows at 0.25 move to 1 - 0.25 -
        // 50/480, which is row 310.
        void Turn() {
            // Sizes are whole pixels and at least 1, so place and size can add up to more than 1.
            // A negative place could not be converted to an unsigned pixel.
            place = std::max(0.0, 1 - place - size);
            rounding = 0.5;
        }
        std::uint64_t GetPixel(std::uint64_t whole, std::uint64_t part) const {
            const auto pixel = static_cast<std::uint64_t>(static_cast<double>(whole) * place + rounding);
            return part < whole ? std::min(pixel, whole - part) : 0;
        }
    };
    SmSide across{GetShare(mPlacement.x), static_cast<double>(width) / static_cast<double>(target.width)};
    SmSide down{GetShare(mPlacement.y), static_cast<double>(height) / static_cast<double>(target.height)};
    orientation.Normalize();
    // The places refer to the upright directions but the sizes to the stored ones. They must agree
    // before Turn combines them.
    if (orientation.IsOnItsSide()) std::swap(across.size, down.size);
    if (orientation.horizontalMirror) across.Turn();
    if (orientation.verticalFlip) down.Turn();
    if (orientation.IsOnItsSide()) {
        // Upright y runs along the stored width, counted from the right. For a 50x100 overlay at
        // 0.5, 0.25 in 640x480 pixels, y gives 1 - 0.25 - 50/640, which is column 430, and x gives
        // row 240.
        down.Turn();
        std::swap(across, down);
        // This side comes from x and may not have been turned. Now both directions are rounded to
        // the nearest pixel: 0.3 of 482 gives 145, not 144.
        down.rounding = 0.5;
    }
    return {across.GetPixel(target.width, width), down.GetPixel(target.height, height), width, height};
}

ImImageMemoryAllocation& CmOverlayRegion::GetWriteableRegion(ImImageMemoryAllocation& target) {
    // Each call starts again from the whole target, so a crop is never applied to an already
    // cropped view.
    mWriteable.emplace(target);
    CropToOverlayRegion(*mWriteable);
    return *mWriteable;
}

const ImImageMemoryAllocation& CmOverlayRegion::GetReadOnlyRegion(const ImImageMemoryAllocation& source) {
    const ImImageMemoryAllocation::CmPlane& first = source.GetPlane(0);
    std::vector<CmStaticImageAllocator::SmPlaneMemory> planes;
    for (std::uint64_t i = 0; i < source.GetPlaneCount(); ++i) {
        const ImImageMemoryAllocation::CmPlane& plane = source.GetPlane(i);
        // The cast is safe because the view is returned as const.
        planes.push_back({plane.rowStride, const_cast<std::uint8_t*>(plane.GetData())});
    }
    mReadOnly.emplace(first.width, first.height, source.GetColorFormat(), planes);
    CropToOverlayRegion(*mReadOnly);
    return *mReadOnly;
}

void CmOverlayRegion::CropToOverlayRegion(CmStaticImageAllocator& region) const {
    const ImImageMemoryAllocation::CmPlane& first = region.GetPlane(0);
    // The size must be read before the crop, while the region still covers the whole frame.
    const auto place = mOverlay.GetOverlayRectangle({first.width, first.height}, mOverlayImage);
    region.Crop(place.x, place.y, place.width, place.height);
}

}  // namespace NmMediaProcessing
