/*
 * Cuts a rectangle out of an image, avoiding copies of the pixels where it can. A region that
 * covers the image leaves it as it is. A region that starts inside a chroma sample is first
 * converted to 4:4:4, so such a crop changes the colour format. Otherwise the allocation is
 * narrowed, or its region copied, and installed together with the old description.
 */
#include "MediaProcessing/Image/Operations/ImageCrop.h"

#include <utility>

#include "MediaProcessing/Image/Operations/ChromaRows.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace {

using SmRectangle = CmImageCrop::SmRectangle;

// Shares the pixels if the source's memory is reference-counted, and copies the region otherwise.
std::unique_ptr<ImImageMemoryAllocation> CutOut(const ImImageMemoryAllocation& source, const SmRectangle& region) {
    auto result = std::make_unique<CmReferenceCountingImageAllocator>();
    if (dynamic_cast<const CmReferenceCountingImageAllocator*>(&source) != nullptr) {
        result->Copy(source);
        result->Crop(region.x, region.y, region.width, region.height);
    } else {
        // The cast is safe because the view is only read.
        CmStaticImageAllocator view(const_cast<ImImageMemoryAllocation&>(source));
        // Cropping the view first means that only the region is copied.
        view.Crop(region.x, region.y, region.width, region.height);
        result->Copy(view);
    }
    return result;
}

// The described image may be the target itself, as in the in-place Execute. The description is
// therefore set aside before SetAllocator, whatever that does to it.
void Install(std::unique_ptr<ImImageMemoryAllocation> pixels, const CmImage& described, CmImage& image) {
    CmImage description;
    description.CopyDescription(described);
    image.SetAllocator(std::move(pixels));
    image.CopyDescription(description);
}

}  // namespace

// Only the size is checked here, as no image is known yet. A negative size arrives as a huge
// unsigned number and fails the upper limit.
CmImageCrop::CmImageCrop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height)
    : mRegion{x, y, width, height} {
    constexpr std::uint64_t largest = ImImageMemoryAllocation::MaximumSize;
    if (width < 1 || width > largest)
        NM_THROW(CmIntegrityError, "Cropping area width out of range", CmIntegrityErrorCode::OutOfRange);
    if (height < 1 || height > largest)
        NM_THROW(CmIntegrityError, "Cropping area height out of range", CmIntegrityErrorCode::OutOfRange);
}

bool CmImageCrop::IsWhole(const CmImage& image) const {
    return mRegion.x == 0 && mRegion.y == 0 && mRegion.width == image.GetWidth() && mRegion.height == image.GetHeight();
}

// Only the start matters. At x = 3 in 4:2:0, the first pixel would share its chroma with pixel 2,
// which is cut off. 4:2:2 halves only the width, so any y will do.
bool CmImageCrop::SplitsChroma(const CmImage& image) const {
    const SmColorFormat format = image.GetColorFormat();
    const bool isOddX = mRegion.x % 2 != 0;
    const bool isOddY = mRegion.y % GetChromaPeriod(image.GetAttributes().interlacing) != 0;
    const bool hasHalfHeight = format == SmColorFormat::YCbCr420_Planar || format == SmColorFormat::NV12;
    return (hasHalfHeight && (isOddX || isOddY)) || (format == SmColorFormat::YCbCr422_Planar && isOddX);
}

void CmImageCrop::Execute(CmImage& image) {
    if (IsWhole(image)) return;
    if (SplitsChroma(image)) return CmBaseImageTransformation::Execute(image);
    // The image stays in the caller's memory here, whereas the two-image Execute gives its output
    // a reference-counted allocation.
    if (const auto* const callers = dynamic_cast<const CmStaticImageAllocator*>(&image.Allocator())) {
        auto cropped = std::make_unique<CmStaticImageAllocator>(*callers);
        cropped->Crop(mRegion.x, mRegion.y, mRegion.width, mRegion.height);
        return Install(std::move(cropped), image, image);
    }
    Install(CutOut(image.Allocator(), mRegion), image, image);
}

void CmImageCrop::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    if (IsWhole(input)) {
        output = input;
    } else if (SplitsChroma(input)) {
        // NV12 can only be converted to 4:2:0, which the second call then converts to 4:4:4.
        const bool isNV12 = input.GetColorFormat() == SmColorFormat::NV12;
        CmImage converted;
        CmImageColorFormatConvert(isNV12 ? SmColorFormat::YCbCr420_Planar : SmColorFormat::YCbCr444_Planar, 0)
            .Execute(input, converted);
        // NV12 passes through here twice. The recursion ends at 4:4:4, which SplitsChroma never
        // reports.
        Execute(converted, output);
    } else {
        Install(CutOut(input.Allocator(), mRegion), input, output);
    }
}

std::unique_ptr<ImImageTransformation> CmImageCrop::Clone() const {
    return ReleaseClone(std::make_unique<CmImageCrop>(mRegion.x, mRegion.y, mRegion.width, mRegion.height));
}

}  // namespace NmMediaProcessing
