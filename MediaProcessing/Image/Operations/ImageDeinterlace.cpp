/*
 * Makes interlaced images progressive. Both classes first ask whether the image has two fields and
 * whether its pixels must change at all; if they need not, only the attributes are rewritten.
 * Otherwise the two-argument Execute brings the image step by step, by calling itself on converted
 * copies, to a format whose rows can be woven, or doubles the height of a single field. The CAVT
 * class uses the plain weave as its first stage and then filters the woven planes into the output.
 */
#include "MediaProcessing/Image/Operations/ImageDeinterlace.h"

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ChromaRows.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using enum SmInterlacing;

namespace {

// Interleaves two fields that are stored one above the other.
void WeaveFields(const CmImage& input, CmImage& output) {
    output.ResetIfShared();
    output.Allocate(input.GetWidth(), input.GetHeight(), input.GetColorFormat());
    const CmStandardImageAttributes& attributes = input.GetAttributes();
    // Only separate fields get here: KeepsPixels accepts interleaved ones in every format but
    // 4:2:0 and NV12, and those two are converted before weaving.
    const SmInterlacing woven =
        attributes.interlacing == SeparateTopFirst ? InterleavedTopFirst : InterleavedBottomFirst;
    // In a picture that is stored on its side, the fields are still rows of the stored picture, the top field first.
    SmImageOrientation orientation = attributes.orientation;
    orientation.Normalize();
    if (orientation.IsOnItsSide()) orientation = {};
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
        const auto& target = output.Allocator().GetWriteablePlane(i);
        const auto& source = input.Allocator().GetPlane(i);
        for (const SmField field : {SmField::Top, SmField::Bottom}) {
            // For a picture of four rows stored top field first, rows 0 and 1 go to rows 0 and 2
            // of the target, and rows 2 and 3 go to rows 1 and 3.
            const auto rows = CmImageBufferHelpers::GetFieldPlane(source, attributes.interlacing, orientation, field);
            CmImageBufferHelpers::CopyPlaneContents(
                rows, CmImageBufferHelpers::GetFieldPlane(target, woven, orientation, field));
        }
    }
    output.CopyDescription(input);
}

}  // namespace

bool CmImageDeinterlace::KeepsPixels(const CmImage& image, const std::string& location) const {
    switch (image.GetAttributes().interlacing) {
        case Progressive:
            return true;
        case InterleavedTopFirst:
        case InterleavedBottomFirst:
            // Interleaved rows are already in picture order, so a new label is enough. The
            // exceptions are the formats in which a chroma row serves two rows of luma, because
            // neighbouring rows belong to different fields.
            return image.GetColorFormat() != SmColorFormat::YCbCr420_Planar &&
                   image.GetColorFormat() != SmColorFormat::NV12;
        case SeparateTopFirst:
        case SeparateBottomFirst:
            // With a single row there is nothing to weave.
            return image.GetHeight() == 1;
        case TopField:
        case BottomField:
            // When the ratio is not to be halved, the height must be doubled, and that needs new
            // pixels.
            return mHalvePixelAspectRatio;
    }
    throw CmIntegrityError(location, "Unknown interlacing format", CmIntegrityErrorCode::InvalidState);
}

void CmImageDeinterlace::Execute(CmImage& image) {
    if (!KeepsPixels(image, NM_LOCATION)) return CmBaseImageTransformation::Execute(image);
    CmStandardImageAttributes& attributes = image.GetAttributes();
    // A lone field has half the rows of its frame, so each pixel stands for twice the height:
    // 720x288 at ratio 1 becomes ratio 0.5 and keeps the 720:576 shape. KeepsPixels lets a field
    // through only if mHalvePixelAspectRatio is set, so the flag is not tested again.
    if (!HasTwoFields(attributes.interlacing) && attributes.interlacing != Progressive)
        attributes.pixelAspectRatio *= 0.5;
    attributes.interlacing = Progressive;
}

void CmImageDeinterlace::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    // This comes before the NV12 conversion, so that progressive NV12 images keep their format.
    if (KeepsPixels(input, NM_LOCATION)) {
        output = input;
        return Execute(output);
    }
    if (input.GetColorFormat() == SmColorFormat::NV12) {
        CmImage planar;
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(input, planar);
        return Execute(planar, output);
    }
    if (!HasTwoFields(input.GetAttributes().interlacing)) {
        // Doubling the rows restores the shape of the frame, so the pixel aspect ratio is kept.
        // Upscaling must be allowed, or CmImageResize would keep the size of the field.
        CmImageResize(input.GetWidth(), 2 * input.GetHeight(), true, true).Execute(input, output);
    } else if (input.GetColorFormat() != SmColorFormat::YCbCr420_Planar) {
        WeaveFields(input, output);
    } else {
        // Convert while the image is still marked as interlaced, so that each row gets the chroma of its own field.
        CmImage converted;
        CmImageColorFormatConvert(SmColorFormat::YCbCr422_Planar, 0).Execute(input, converted);
        return Execute(converted, output);
    }
    // This must come last, because the steps above copy the input's description to the output.
    output.GetAttributes().interlacing = Progressive;
}

std::unique_ptr<ImImageTransformation> CmImageDeinterlace::Clone() const {
    return ReleaseClone(std::make_unique<CmImageDeinterlace>(mHalvePixelAspectRatio));
}

void CmImageDeinterlaceCAVT::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    CmImageDeinterlace weave(mHalvePixelAspectRatio);
    // The comb pattern arises only between two fields, so progressive images and single fields
    // need no threshold.
    if (!HasTwoFields(input.GetAttributes().interlacing)) return weave.Execute(input, output);

    CmImage planar, woven;
    if (input.GetColorFormat() == SmColorFormat::NV12)
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(input, planar);
    // The local planar is valid only if the NV12 conversion has filled it.
    weave.Execute(planar.IsValid() ? planar : input, woven);
    const SmColorFormat format = woven.GetColorFormat();
    if (format != SmColorFormat::Gray && format != SmColorFormat::YCbCr444_Planar)
        CmImageColorFormatConvert(SmColorFormat::YCbCr422_Planar, 0).Execute(woven);

    output.ResetIfShared();
    output.Allocate(woven.GetWidth(), woven.GetHeight(), woven.GetColorFormat());
    // The filter reads the woven copy and writes to the output, so interpolated lines never serve
    // as input for their neighbours. Each plane is handled as rows of one-component pixels, which
    // is why packed formats were converted above.
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i)
        NmPixels::Deinterlace(ToPixelRows(woven.Allocator().GetPlane(i), NmPixels::SmPixel::One),
                              ToPixelRows(output.Allocator().GetWriteablePlane(i), NmPixels::SmPixel::One), mThreshold);
    output.CopyDescription(woven);
}

void CmImageDeinterlaceCAVT::Execute(CmImage& image) {
    if (HasTwoFields(image.GetAttributes().interlacing))
        CmBaseImageTransformation::Execute(image);
    else
        CmImageDeinterlace(mHalvePixelAspectRatio).Execute(image);
}

std::unique_ptr<ImImageTransformation> CmImageDeinterlaceCAVT::Clone() const {
    return ReleaseClone(std::make_unique<CmImageDeinterlaceCAVT>(mHalvePixelAspectRatio, mThreshold));
}

}  // namespace NmMediaProcessing
