/*
 * Draws one picture over frame after frame. Each Execute first brings mScaledOverlay into line
 * with the frame, and Blend relies on that. A frame in the overlay's format is blended directly;
 * for any other, BlendConverted converts the covered part, blends there and converts it back.
 * mScaledOverlay and mMask are kept between frames, and replacing the first discards the second,
 * which is computed from its pixels.
 */
#include "MediaProcessing/Image/AlphaBlendOverlay.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/ImageColorFormatConvert.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmPixels::SmComposition;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

CmAlphaBlendOverlay::CmAlphaBlendOverlay(const CmImage& overlay, const SmOverlayPlacement& placement)
    : CmBaseOverlayTransformation(placement), mOverlay(overlay) {
    if (!HasAlpha(mOverlay.GetColorFormat()))
        NM_THROW(CmIntegrityError, "An overlay with an alpha channel is required for alpha blend", 2);
}

// The clone is built from the original overlay, not the scaled one, so it starts without a scaled
// overlay or mask and makes its own when it gets a frame.
std::unique_ptr<ImImageOverlayTransformation> CmAlphaBlendOverlay::CloneOverlay() const {
    return ReleaseClone(std::make_unique<CmAlphaBlendOverlay>(mOverlay, GetPlacement()));
}

void CmAlphaBlendOverlay::UpdateScaledOverlay(const CmImage& frame) {
    const bool canBlend = HasAlpha(frame.GetColorFormat());
    // For a frame without alpha the cached format doesn't matter: BlendConverted converts the
    // frame's part to whatever format mScaledOverlay has.
    if (IsOverlayMatching(frame, mOverlay, mScaledOverlay) && (!canBlend || HasSameFormat(mScaledOverlay, frame)))
        return;
    // Built in a local image, so that an exception before the assignment leaves the previous
    // overlay together with its matching mask.
    CmImage scaled;
    CreateScaledOverlay(scaled, frame, mOverlay, SmQuality::High);
    const CmImage& wanted = canBlend ? frame : mOverlay;
    CmImageColorFormatConvert(wanted.GetColorFormat(), 0).Execute(scaled);
    if (scaled.GetWidth() == 0 || scaled.GetHeight() == 0)
        NM_THROW(CmIntegrityError, "Invalid image during overlay update", 1);
    mScaledOverlay = scaled;
    // UpdateMask compares just place, size and format, so it wouldn't notice that an old mask
    // belongs to other overlay pixels.
    mMask.Reset();
}

void CmAlphaBlendOverlay::Execute(CmImage& image) {
    UpdateScaledOverlay(image);
    Blend(image, image);
}

void CmAlphaBlendOverlay::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    UpdateScaledOverlay(input);
    // Read before the reset, after which GetAlignment would return the default.
    const std::uint64_t alignment = output.GetAlignment();
    // An overlay of the frame's size and format yields the whole output in one pass, so the input
    // needn't be copied first.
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

void CmAlphaBlendOverlay::Blend(const CmImage& input, CmImage& output) {
    if (!HasSameFormat(mScaledOverlay, input)) return BlendConverted(output);
    CmOverlayRegion region(*this, mScaledOverlay);
    const CmWriteablePlane& target = region.GetWriteableRegion(output.Allocator()).GetWriteablePlane(0);
    CmImageBufferHelpers::AlphaBlend(SmComposition::PremultipliedOver, mScaledOverlay.Allocator().GetPlane(0),
                                     region.GetReadOnlyRegion(input.Allocator()).GetPlane(0), target);
}

namespace {

using SmRectangle = CmBaseOverlayTransformation::SmRectangle;

// As many pixels more as make whole chroma samples.
SmRectangle WidenToChroma(const SmRectangle& region, const CmImage& frame) {
    SmRectangle wide = region;
    // Rounds begin down and the end up to even numbers, but not past the frame: begin 3 and size 4
    // become 2 and 6 (end 8), or 2 and 5 in a frame 7 wide. The end has to be computed before
    // begin changes.
    const auto widen = [](std::uint64_t& begin, std::uint64_t& size, std::uint64_t whole) {
        const std::uint64_t end = std::min((begin + size + 1) / 2 * 2, whole);
        begin = begin / 2 * 2;
        size = end - begin;
    };
    if (IsSubsampled(frame.GetColorFormat())) widen(wide.x, wide.width, frame.GetWidth());
    if (frame.GetColorFormat() == SmColorFormat::YCbCr420_Planar) widen(wide.y, wide.height, frame.GetHeight());
    return wide;
}

}  // namespace

void CmAlphaBlendOverlay::BlendConverted(CmImage& image) {
    const SmColorFormat format = image.GetColorFormat();
    const SmSubColorFormat subFormat = image.GetAttributes().subColorFormat;
    const SmRectangle place = GetOverlayRectangle({image.GetWidth(), image.GetHeight()}, mScaledOverlay);
    const SmRectangle covered = WidenToChroma(place, image);
    // The overlay's place within the widened part: with place.x 3 and covered.x 2 it starts at 1.
    const SmRectangle inside{place.x - covered.x, place.y - covered.y, place.width, place.height};

    // The view works on the image's own memory, so what is copied into frame at the end lands in
    // the image.
    auto view = std::make_unique<CmStaticImageAllocator>(image.Allocator());
    view->Crop(covered.x, covered.y, covered.width, covered.height);
    CmImage frame(std::move(view)), part;
    frame.GetAttributes().subColorFormat = subFormat;
    CmImageColorFormatConvert(mScaledOverlay.GetColorFormat(), 0).Execute(frame, part);
    CmWriteablePlane target = part.Allocator().GetWriteablePlane(0);
    target.Crop(inside.x, inside.y, inside.width, inside.height);
    CmImageBufferHelpers::AlphaBlend(SmComposition::PremultipliedOver, mScaledOverlay.Allocator().GetPlane(0), target,
                                     target);
    CmImageColorFormatConvert(format, subFormat, 0).Execute(part);
    if (!IsYCbCrOrGray(format)) return CmImageBufferHelpers::CopyAllocatorContents(part.Allocator(), frame.Allocator());
    // The way there and back is not exact: what the overlay doesn't change keeps its samples.
    UpdateMask(inside, {covered.width, covered.height}, format);
    CmImageBufferHelpers::CopyAllocatorMasked(part.Allocator(), mMask.Allocator(), frame.Allocator());
}

void CmAlphaBlendOverlay::UpdateMask(const SmRectangle& overlay, const SmSize& part, SmColorFormat format) {
    // IsValid comes first because GetColorFormat throws on an empty mask.
    if (mMask.IsValid() && mMask.GetColorFormat() == format && overlay == mMaskedPlace &&
        part == SmSize{mMask.GetWidth(), mMask.GetHeight()})
        return;
    CmImage mask;
    mask.Allocate(part.width, part.height,
                  format == SmColorFormat::Gray ? SmColorFormat::Gray : SmColorFormat::YCbCr444_Planar);
    mask.GetAttributes().subColorFormat = SmSubColorFormat::FullRange;
    const CmWriteablePlane& luma = mask.Allocator().GetWriteablePlane(0);
    CmImageBufferHelpers::FillPlaneContents(0, luma);
    CmWriteablePlane inner = luma;
    inner.Crop(overlay.x, overlay.y, overlay.width, overlay.height);
    // A premultiplied pixel of zeros adds nothing and hides nothing. Compare marks the pixels
    // equal to zero, and the inversion leaves 0 there and a set value on the rest. Outside inner,
    // the 0 from the fill remains.
    CmImageBufferHelpers::Compare(mScaledOverlay.Allocator().GetPlane(0), {}, NmPixels::SmComparison::Equal, inner);
    CmImageBufferHelpers::BitwiseNotPlaneContents(inner);
    for (std::uint64_t i = 1; i < mask.Allocator().GetPlaneCount(); ++i)
        CmImageBufferHelpers::CopyPlaneContents(luma, mask.Allocator().GetWriteablePlane(i));
    // The mean over a chroma sample is above 0 as soon as one of its pixels counts.
    CmImageColorFormatConvert(format, 0).Execute(mask);
    mMask = mask;
    mMaskedPlace = overlay;
}

}  // namespace NmMediaProcessing
