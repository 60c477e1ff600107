#include "MediaProcessing/Image/Overlays/ColorKeyOverlay.h"

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

namespace {

// Subsamples a 4:4:4 image or a mask by taking each chroma sample from a single pixel, because a mean would mix the key
// colour into the edges. It takes the first pixel, which is in the same chroma sample of the frame even if the overlay
// begins in the middle of one.
void PickChroma(CmImage& image, SmColorFormat format) {
    const ImImageMemoryAllocation& planes = image.Allocator();
    CmImage picked;
    picked.Allocate(image.GetWidth(), image.GetHeight(), format);
    CmImageBufferHelpers::CopyPlaneContents(planes.GetPlane(0), picked.Allocator().GetWriteablePlane(0));
    const std::uint64_t rowStep = format == SmColorFormat::YCbCr420_Planar ? 2 : 1;
    for (std::uint64_t i = 1; i < picked.Allocator().GetPlaneCount(); ++i) {
        const CmPlane& source = planes.GetPlane(planes.GetPlaneCount() == 1 ? 0 : i);
        const CmWriteablePlane& target = picked.Allocator().GetWriteablePlane(i);
        for (std::uint64_t y = 0; y < target.height; ++y) {
            const std::uint8_t* const from = source.GetPixelAddress(0, y * rowStep);
            std::uint8_t* const to = target.GetPixelAddress(0, y);
            for (std::uint64_t x = 0; x < target.width; ++x) to[x] = from[2 * x];
        }
    }
    picked.CopyDescription(image);
    image = picked;
}

}  // namespace

CmColorKeyOverlay::CmColorKeyOverlay(const CmImage& overlay, const SmOverlayPlacement& placement,
                                     const NmPixels::SmColor& key)
    : CmBaseOverlayTransformation(placement), mOverlay(overlay), mKey(key) {
    const SmColorFormat format = mOverlay.GetColorFormat();
    // Subsampled planes would be scaled differently than the mask, and the key colour would show at the edges.
    if (IsSubsampled(format)) CmImageColorFormatConvert(SmColorFormat::YCbCr444_Planar, 0).Execute(mOverlay);
    if (format != SmColorFormat::RGB32 && format != SmColorFormat::BGR32) return;
    // The conversion sets the unused fourth byte to 255 everywhere, so the key needs that value too.
    CmImageColorFormatConvert(format == SmColorFormat::RGB32 ? SmColorFormat::RGBA : SmColorFormat::BGRA, 0)
        .Execute(mOverlay);
    mKey[3] = 255;
}

std::unique_ptr<ImImageOverlayTransformation> CmColorKeyOverlay::CloneOverlay() const {
    return ReleaseClone(std::make_unique<CmColorKeyOverlay>(mOverlay, GetPlacement(), mKey));
}

void CmColorKeyOverlay::UpdateScaledOverlay(const CmImage& frame) {
    if (IsOverlayMatching(frame, mOverlay, mScaledOverlay) && HasSameFormat(mScaledOverlay, frame)) return;
    const SmColorFormat format = frame.GetColorFormat();
    CmImage scaled;
    CreateScaledOverlay(scaled, frame, mOverlay, SmQuality::Fast);
    CmImageColorFormatConvert(IsSubsampled(format) ? SmColorFormat::YCbCr444_Planar : format,
                              frame.GetAttributes().subColorFormat, 0)
        .Execute(scaled);
    if (IsSubsampled(format)) PickChroma(scaled, format);
    if (scaled.GetWidth() == 0 || scaled.GetHeight() == 0)
        NM_THROW(CmIntegrityError, "Invalid image during overlay update", CmIntegrityErrorCode::InvalidState);
    mScaledOverlay = scaled;
    mMask.Reset();
}

namespace {

// Returns a gray image with 255 for each pixel that equals the key, and 0 elsewhere.
CmImage FindKey(const CmPlane& plane, const NmPixels::SmColor& key) {
    CmImage found;
    found.Allocate(plane.width, plane.height, SmColorFormat::Gray);
    found.GetAttributes().subColorFormat = SmSubColorFormat::FullRange;
    CmImageBufferHelpers::Compare(plane, key, NmPixels::SmComparison::Equal, found.Allocator().GetWriteablePlane(0));
    return found;
}

}  // namespace

void CmColorKeyOverlay::UpdateMask(const CmImage& frame) {
    if (mMask.IsValid()) return;
    // Look for the key in the original overlay, because a conversion may have changed its colours slightly.
    const ImImageMemoryAllocation& planes = mOverlay.Allocator();
    CmImage whole = FindKey(planes.GetPlane(0), mKey);
    const CmWriteablePlane& cells = whole.Allocator().GetWriteablePlane(0);
    for (std::uint64_t i = 1; i < planes.GetPlaneCount(); ++i) {
        const CmImage further = FindKey(planes.GetPlane(i), {mKey[i]});
        CmImageBufferHelpers::BitwiseAndPlaneContents(further.Allocator().GetPlane(0), cells);
    }
    CmImageBufferHelpers::BitwiseNotPlaneContents(cells);
    whole.CopyDescription(mOverlay);
    whole.GetAttributes().subColorFormat = SmSubColorFormat::FullRange;

    CmImage mask;
    CreateScaledOverlay(mask, frame, whole, SmQuality::Fast);
    if (IsSubsampled(frame.GetColorFormat())) PickChroma(mask, frame.GetColorFormat());
    if (mask.GetWidth() == 0 || mask.GetHeight() == 0)
        NM_THROW(CmIntegrityError, "Invalid image during overlay mask update", CmIntegrityErrorCode::InvalidState);
    mMask = mask;
}

bool CmColorKeyOverlay::KeepsKey(const CmImage& frame) const {
    return mOverlay.Allocator().GetPlaneCount() == 1 && HasSameFormat(mOverlay, frame);
}

void CmColorKeyOverlay::Draw(CmImage& image) {
    const ImImageMemoryAllocation& picture = mScaledOverlay.Allocator();
    const bool keepsKey = KeepsKey(image);
    if (!keepsKey) UpdateMask(image);
    CmOverlayRegion region(*this, mScaledOverlay);
    ImImageMemoryAllocation& covered = region.GetWriteableRegion(image.Allocator());
    if (keepsKey)
        CmImageBufferHelpers::ColorKeyOverlay(picture.GetPlane(0), mKey, covered.GetWriteablePlane(0));
    else
        CmImageBufferHelpers::CopyAllocatorMasked(picture, mMask.Allocator(), covered);
}

void CmColorKeyOverlay::Execute(CmImage& image) {
    UpdateScaledOverlay(image);
    Draw(image);
}

void CmColorKeyOverlay::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    UpdateScaledOverlay(input);
    if (KeepsKey(input) && HasSameSize(mScaledOverlay, input)) {
        output.ResetIfShared();
        output.Allocate(input.GetWidth(), input.GetHeight(), input.GetColorFormat());
        const CmWriteablePlane& target = output.Allocator().GetWriteablePlane(0);
        CmImageBufferHelpers::ColorKeyOverlay(mScaledOverlay.Allocator().GetPlane(0), mKey,
                                              input.Allocator().GetPlane(0), target);
        output.CopyDescription(input);
        return;
    }
    CmImage drawn(input);
    Draw(drawn);
    output = drawn;
}

}  // namespace NmMediaProcessing
