/*
 * Runs a noise filter over each plane of an image. Each Execute passes an empty image through,
 * converts formats its filter is not applied to into a temporary image, and hands the rest to
 * FilterPlanes, which allocates the output and calls the filter plane by plane.
 */
#include "MediaProcessing/Image/Operations/ImageFilters.h"

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"

namespace NmMediaProcessing {

namespace {

using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

// Input and output must be different images, because the output is allocated before the input is
// read. The callers ensure this by sending the in-place case to the other overload.
void FilterPlanes(const CmImage& input, CmImage& output, void (*filter)(const CmPlane&, const CmWriteablePlane&)) {
    output.ResetIfShared();
    output.Allocate(input.GetWidth(), input.GetHeight(), input.GetColorFormat());
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
        const CmWriteablePlane& target = output.Allocator().GetWriteablePlane(i);
        filter(input.Allocator().GetPlane(i), target);
    }
    output.CopyDescription(input);
}

}  // namespace

void CmMedianFilter::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    if (!input.IsValid()) {
        output = input;
        return;
    }
    const SmColorFormat format = input.GetColorFormat();
    if (!IsSubsampled(format)) return FilterPlanes(input, output, CmImageBufferHelpers::MedianFilter);
    CmImage converted;
    CmImageColorFormatConvert(SmColorFormat::YCbCr444_Planar, 0).Execute(input, converted);
    // The output takes its format and description from the converted image, not from the input.
    FilterPlanes(converted, output, CmImageBufferHelpers::MedianFilter);
}

std::unique_ptr<ImImageTransformation> CmMedianFilter::Clone() const {
    return ReleaseClone(std::make_unique<CmMedianFilter>());
}

void CmWienerFilter::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    if (!input.IsValid()) {
        output = input;
        return;
    }
    // Only the remaining formats are filtered directly; the result then keeps the input's format.
    if (!IsYCbCrOrGray(input.GetColorFormat())) return FilterPlanes(input, output, CmImageBufferHelpers::WienerFilter);
    CmImage converted;
    CmImageColorFormatConvert(SmColorFormat::RGB32, 0).Execute(input, converted);
    FilterPlanes(converted, output, CmImageBufferHelpers::WienerFilter);
}

std::unique_ptr<ImImageTransformation> CmWienerFilter::Clone() const {
    return ReleaseClone(std::make_unique<CmWienerFilter>());
}

}  // namespace NmMediaProcessing
