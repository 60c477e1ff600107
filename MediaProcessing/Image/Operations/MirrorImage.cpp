#include "MediaProcessing/Image/Operations/MirrorImage.h"

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ChromaRows.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"

namespace NmMediaProcessing {

using NmPixels::SmAxis;

namespace {

// Returns the image's own format if its chroma samples can be mirrored one by one. With an odd size they cannot,
// because the samples at the last edge cover fewer pixels than the others.
SmColorFormat FindMirrorableFormat(const CmImage& image, SmAxis axis) {
    const SmColorFormat format = image.GetColorFormat();
    if (format == SmColorFormat::NV12) return SmColorFormat::YCbCr420_Planar;
    const bool hasHalfHeight = format == SmColorFormat::YCbCr420_Planar;
    const bool hasHalfWidth = hasHalfHeight || format == SmColorFormat::YCbCr422_Planar;
    if (axis != SmAxis::Horizontal && hasHalfWidth && image.GetWidth() % 2 != 0) return SmColorFormat::YCbCr444_Planar;
    // Each field has its own chroma, so each needs an even number of rows.
    const bool hasOddHeight = image.GetHeight() % (HasTwoFields(image.GetAttributes().interlacing) ? 4 : 2) != 0;
    if (axis != SmAxis::Vertical && hasHalfHeight && hasOddHeight) return SmColorFormat::YCbCr422_Planar;
    return format;
}

void MirrorOrientation(CmImage& image, SmAxis axis) {
    SmImageOrientation& orientation = image.GetAttributes().orientation;
    if (axis != SmAxis::Vertical) orientation.FlipVertically();
    if (axis != SmAxis::Horizontal) orientation.FlipHorizontally();
}

}  // namespace

void MirrorImage(CmImage& image, SmAxis axis) {
    if (image.IsShared() || FindMirrorableFormat(image, axis) != image.GetColorFormat()) {
        CmImage result;
        MirrorImage(image, result, axis);
        image = result;
        return;
    }
    CmImageBufferHelpers::FlipAllocatorContents(image.Allocator(), axis);
    MirrorOrientation(image, axis);
}

void MirrorImage(const CmImage& input, CmImage& output, SmAxis axis) {
    if (&input == &output) return MirrorImage(output, axis);
    const SmColorFormat format = FindMirrorableFormat(input, axis);
    if (format != input.GetColorFormat()) {
        CmImage converted;
        CmImageColorFormatConvert(format, 0).Execute(input, converted);
        return MirrorImage(converted, output, axis);
    }
    output.ResetIfShared();
    output.Allocate(input.GetWidth(), input.GetHeight(), format);
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
        ImImageMemoryAllocation::CmWriteablePlane target = output.Allocator().GetWriteablePlane(i);
        ImImageMemoryAllocation::CmPlane source = input.Allocator().GetPlane(i);
        // Copy unused fourth bytes too, or the output would expose what the recycled memory held before.
        source.bytesPerPixel = target.bytesPerPixel = source.pixelStride;
        CmImageBufferHelpers::FlipPlaneContents(source, target, axis);
    }
    output.CopyDescription(input);
    MirrorOrientation(output, axis);
}

}  // namespace NmMediaProcessing
