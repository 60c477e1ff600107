/*
 * Blends a picture with an alpha channel over frames, keeping the derived forms of the overlay
 * between calls. Both Execute methods first bring mScaledOverlay up to date for the frame, and
 * Blend relies on that. A frame in the overlay's format is blended directly, and YCbCr or gray
 * frames with a known subformat are blended plane by plane from mPlanes and mAlpha. Otherwise the
 * covered part is converted to the overlay's format, blended and converted back.
 */
#include "MediaProcessing/Image/Overlays/AlphaBlendOverlay.h"

#include <algorithm>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPixels::SmComposition;
using NmPixels::SmPixel;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

CmAlphaBlendOverlay::CmAlphaBlendOverlay(const CmImage& overlay, const SmOverlayPlacement& placement)
    : CmBaseOverlayTransformation(placement), mOverlay(overlay) {
    // Later steps read a fourth byte per pixel as alpha, so other overlays must be refused here.
    if (!HasAlpha(mOverlay.GetColorFormat()))
        NM_THROW(CmIntegrityError, "An overlay with an alpha channel is required for alpha blend",
                 CmIntegrityErrorCode::OutOfRange);
}

std::unique_ptr<ImImageOverlayTransformation> CmAlphaBlendOverlay::CloneOverlay() const {
    return ReleaseClone(std::make_unique<CmAlphaBlendOverlay>(mOverlay, GetPlacement()));
}

// A frame with alpha needs the overlay in its own format, so that the two can be blended without
// conversion. For other frames the scaled overlay may stay in whichever alpha format it has.
void CmAlphaBlendOverlay::UpdateScaledOverlay(const CmImage& frame) {
    const bool canBlend = HasAlpha(frame.GetColorFormat());
    if (IsOverlayMatching(frame, mOverlay, mScaledOverlay) && (!canBlend || HasSameFormat(mScaledOverlay, frame)))
        return;
    CmImage scaled;
    CreateScaledOverlay(scaled, frame, mOverlay, SmQuality::High);
    const CmImage& wanted = canBlend ? frame : mOverlay;
    CmImageColorFormatConvert(wanted.GetColorFormat(), 0).Execute(scaled);
    if (scaled.GetWidth() == 0 || scaled.GetHeight() == 0)
        NM_THROW(CmIntegrityError, "Invalid image during overlay update", CmIntegrityErrorCode::InvalidState);
    mScaledOverlay = scaled;
    // UpdatePlanes compares only format and place, so without this it would go on using planes
    // made from the previous scaled overlay.
    mPlanes.Reset();
}

void CmAlphaBlendOverlay::Execute(CmImage& image) {
    UpdateScaledOverlay(image);
    Blend(image, image);
}

void CmAlphaBlendOverlay::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    UpdateScaledOverlay(input);
    const std::uint64_t alignment = output.GetAlignmentToKeep();
    // An overlay of the frame's size and format is blended straight from the input into the
    // output, which saves copying the input first.
    if (HasSameFormat(mScaledOverlay, input) && HasSameSize(mScaledOverlay, input)) {
        output.ResetIfShared();
        output.Allocate(input.GetWidth(), input.GetHeight(), input.GetColorFormat(), alignment);
        const CmWriteablePlane& target = output.Allocator().GetWriteablePlane(0);
        CmImageBufferHelpers::AlphaBlend(SmComposition::PremultipliedOver, mScaledOverlay.Allocator().GetPlane(0),
                                         input.Allocator().GetPlane(0), target);
        output.CopyDescription(input);
        return;
    }
    CmImage blended(input);
    Blend(input, blended);
    CmImageColorFormatConvert(input.GetColorFormat(), alignment).Execute(blended, output);
}

// The output must already hold the input's picture, because only the covered region is written and
// two of the three ways read the frame from the output.
void CmAlphaBlendOverlay::Blend(const CmImage& input, CmImage& output) {
    const SmSubColorFormat subFormat = input.GetAttributes().subColorFormat;
    if (IsYCbCrOrGray(input.GetColorFormat()) && subFormat != SmSubColorFormat::NotApplicable)
        return BlendPlanes(output);
    CmOverlayRegion region(*this, mScaledOverlay);
    ImImageMemoryAllocation& covered = region.GetWriteableRegion(output.Allocator());
    const CmPlane& overlay = mScaledOverlay.Allocator().GetPlane(0);
    if (HasSameFormat(mScaledOverlay, input)) {
        const CmPlane& frame = region.GetReadOnlyRegion(input.Allocator()).GetPlane(0);
        return CmImageBufferHelpers::AlphaBlend(SmComposition::PremultipliedOver, overlay, frame,
                                                covered.GetWriteablePlane(0));
    }
    // Wrapping the covered region as an image limits both conversions to the pixels under the
    // overlay. The subformat is set separately so that the conversion knows how to read the
    // samples.
    CmImage part(std::make_unique<CmStaticImageAllocator>(covered));
    part.GetAttributes().subColorFormat = subFormat;
    CmImage blended;
    CmImageColorFormatConvert(mScaledOverlay.GetColorFormat(), 0).Execute(part, blended);
    const CmWriteablePlane& target = blended.Allocator().GetWriteablePlane(0);
    CmImageBufferHelpers::AlphaBlend(SmComposition::PremultipliedOver, overlay, target, target);
    CmImageColorFormatConvert(input.GetColorFormat(), 0).Execute(blended);
    CmImageBufferHelpers::CopyAllocatorContents(blended.Allocator(), covered);
}

namespace {

using SmRectangle = CmBaseOverlayTransformation::SmRectangle;

// Extends the region to whole chroma samples.
SmRectangle WidenToChroma(const SmRectangle& region, const CmImage& frame) {
    SmRectangle wide = region;
    const auto widen = [](std::uint64_t& begin, std::uint64_t& size, std::uint64_t whole) {
        // The end must be computed before begin changes. Columns 5 to 8 (begin 5, size 4) give the
        // end 10 and the begin 4, so the size becomes 6. In a frame 9 wide the end stops at 9 and
        // the size is 5.
        const std::uint64_t end = std::min((begin + size + 1) / 2 * 2, whole);
        begin = begin / 2 * 2;
        size = end - begin;
    };
    if (IsSubsampled(frame.GetColorFormat())) widen(wide.x, wide.width, frame.GetWidth());
    if (frame.GetColorFormat() == SmColorFormat::YCbCr420_Planar) widen(wide.y, wide.height, frame.GetHeight());
    return wide;
}

}  // namespace

void CmAlphaBlendOverlay::BlendPlanes(CmImage& image) {
    const SmRectangle place = GetOverlayRectangle({image.GetWidth(), image.GetHeight()}, mScaledOverlay);
    const SmRectangle covered = WidenToChroma(place, image);
    // The place passed on is relative to the widened region: an overlay at column 5 in a region
    // from column 4 has offset 1.
    UpdatePlanes({place.x - covered.x, place.y - covered.y, covered.width, covered.height}, image);
    const std::uint8_t black = image.GetAttributes().subColorFormat == SmSubColorFormat::BT601 ? 16 : 0;
    CmStaticImageAllocator frame(image.Allocator());
    frame.Crop(covered.x, covered.y, covered.width, covered.height);
    for (std::uint64_t i = 0; i < frame.GetPlaneCount(); ++i) {
        const NmPixels::SmTarget target = ToPixelRows(frame.GetWriteablePlane(i), SmPixel::One);
        // The colours are premultiplied, so a fully transparent pixel converts to black with
        // neutral chroma, not to zeros. The last argument gives that base value for each plane.
        NmPixels::BlendSamples(ToPixelRows(mPlanes.Allocator().GetPlane(i), SmPixel::One),
                               ToPixelRows(mAlpha.Allocator().GetPlane(i), SmPixel::One), target, target,
                               i == 0 ? black : 128);
    }
}

void CmAlphaBlendOverlay::UpdatePlanes(const SmRectangle& place, const CmImage& frame) {
    // Because the place is relative, moving an overlay from column 5 to 7 keeps the planes, as
    // long as the widened size is unchanged.
    if (mPlanes.IsValid() && HasSameFormat(mPlanes, frame) && place == mPlace) return;
    const SmColorFormat format = frame.GetColorFormat();
    CmImage planes, alpha;
    planes.Allocate(place.width, place.height, mScaledOverlay.GetColorFormat());
    const CmWriteablePlane& pixels = planes.Allocator().GetWriteablePlane(0);
    // The pixels added by widening are filled with 0, which makes them transparent and leaves the
    // frame visible there.
    CmImageBufferHelpers::CopyPlaneAndFill(mScaledOverlay.Allocator().GetPlane(0), 0, place.x, place.y, pixels);

    // Using the frame's format gives the alpha one plane for each plane of the frame, with
    // matching dimensions.
    alpha.Allocate(place.width, place.height, format);
    const NmPixels::SmTarget samples = ToPixelRows(alpha.Allocator().GetWriteablePlane(0), SmPixel::One);
    for (std::uint32_t y = 0; y < samples.height; ++y) {
        const std::uint8_t* const from = pixels.GetPixelAddress(0, y);
        std::uint8_t* const to = samples.Row(y);
        for (std::size_t x = 0; x < samples.width; ++x) to[x] = from[4 * x + 3];
    }
    // The colour and the alpha of a chroma sample are the means of the pixels that it covers.
    for (std::uint64_t i = 1; i < alpha.Allocator().GetPlaneCount(); ++i)
        NmPixels::ReduceChroma(samples, ToPixelRows(alpha.Allocator().GetWriteablePlane(i), SmPixel::One));
    // This must come after the alpha has been read, since the conversion replaces the pixels that
    // hold it. The members are assigned last, so a failure before that leaves the old set intact.
    CmImageColorFormatConvert(format, frame.GetAttributes().subColorFormat, 0).Execute(planes);
    mPlanes = planes;
    mAlpha = alpha;
    mPlace = place;
}

}  // namespace NmMediaProcessing
