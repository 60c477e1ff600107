/*
 * Scales an image, or only a part of the scaled result, to a fixed size. Both Execute overloads
 * end in ExecutePart when pixels must change: it settles the effective size, turns to CmImageCrop
 * if no scaling is needed, converts subsampled chroma where it would not line up, and lets
 * ScalePlanes do the work. The flags of the transformation choose the filter.
 */
#include "MediaProcessing/Image/Operations/ImageResize.h"

#include <algorithm>
#include <string>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPixels::SmFilter;

namespace {

constexpr std::uint64_t Largest = ImImageMemoryAllocation::MaximumSize;

SmFilter ChooseFilter(std::uint32_t flags, bool reducesBothSides) {
    // FastScaling wins if both flags are set.
    if (flags & FastScaling) return SmFilter::Nearest;
    if (!(flags & HighQualityScaling)) return SmFilter::Linear;
    // Area is used only if both sides shrink; if one side grows or stays the same, Lanczos handles
    // both.
    return reducesBothSides ? SmFilter::Area : SmFilter::Lanczos;
}

// Returns whether rounding would make the scale factor of chroma differ from that of luma.
bool HasUnevenChroma(const CmImage& input, std::uint64_t width, std::uint64_t height) {
    // Going from 101 to 50 columns, chroma would need 50.5 columns for the same factor. Odd
    // heights matter only where chroma is also halved vertically.
    const bool isOddWide = input.GetWidth() % 2 != 0 || width % 2 != 0;
    const bool isOddHigh = input.GetHeight() % 2 != 0 || height % 2 != 0;
    return IsSubsampled(input.GetColorFormat()) &&
           (isOddWide || (isOddHigh && input.GetColorFormat() == SmColorFormat::YCbCr420_Planar));
}

void RequireResizable(const CmImage& input, std::uint64_t height, const std::string& location) {
    if (!input.IsValid() || input.GetWidth() == 0 || input.GetHeight() == 0)
        throw CmIntegrityError(location, "Cannot resize invalid image with width and/or height of 0",
                               CmIntegrityErrorCode::InvalidState);
    const SmInterlacing interlacing = input.GetAttributes().interlacing;
    // Scaling rows that alternate between fields would mix two moments in time. Changing only the
    // width is fine, as each row stays in its own field.
    if (input.GetHeight() != height &&
        (interlacing == SmInterlacing::InterleavedTopFirst || interlacing == SmInterlacing::InterleavedBottomFirst))
        throw CmIntegrityError(location, "Cannot resize interleaved images vertically",
                               CmIntegrityErrorCode::InvalidState);
}

}  // namespace

CmImageResize::CmImageResize(std::uint64_t width, std::uint64_t height, bool keepPixelAspectRatio, bool allowUpscaling)
    : mWidth(width), mHeight(height), mKeepPixelAspectRatio(keepPixelAspectRatio), mAllowUpscaling(allowUpscaling) {
    if (width < 1 || width > Largest)
        NM_THROW(CmIntegrityError, "Resized width out of range", CmIntegrityErrorCode::OutOfRange);
    if (height < 1 || height > Largest)
        NM_THROW(CmIntegrityError, "Resized height out of range", CmIntegrityErrorCode::OutOfRange);
}

void CmImageResize::Execute(CmImage& image) {
    if (image.GetWidth() != mWidth || image.GetHeight() != mHeight) CmBaseImageTransformation::Execute(image);
}

void CmImageResize::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    ExecutePart(input, GetWhole(input), output);
}

CmImageCrop::SmRectangle CmImageResize::GetWhole(const CmImage& input) const {
    // The areas are compared, not the sides. With upscaling disallowed, 100x100 is still resized
    // to 200x50, because the area does not grow.
    const bool keepsSize = !mAllowUpscaling && mWidth * mHeight > input.GetWidth() * input.GetHeight();
    return {0, 0, keepsSize ? input.GetWidth() : mWidth, keepsSize ? input.GetHeight() : mHeight};
}

// The part is given in pixels of the scaled image, not of the input. It equals the whole when
// called from Execute.
void CmImageResize::ExecutePart(const CmImage& input, const CmImageCrop::SmRectangle& part, CmImage& output) {
    const std::uint64_t inputWidth = input.GetWidth(), inputHeight = input.GetHeight();
    const CmImageCrop::SmRectangle whole = GetWhole(input);
    const std::uint64_t width = whole.width, height = whole.height;
    RequireResizable(input, height, NM_LOCATION);
    if (inputWidth == width && inputHeight == height)
        return CmImageCrop(part.x, part.y, part.width, part.height).Execute(input, output);
    const bool isWhole = part == whole;
    // A whole image is converted only for high quality and uneven chroma. A part is converted
    // whenever chroma is subsampled, since it may start or end within a chroma sample. The call
    // below does not convert again, because 4:4:4 is not subsampled.
    if (isWhole ? (GetFlags() & HighQualityScaling) && HasUnevenChroma(input, width, height)
                : IsSubsampled(input.GetColorFormat())) {
        CmImage converted;
        CmImageColorFormatConvert(SmColorFormat::YCbCr444_Planar, 0).Execute(input, converted);
        return ExecutePart(converted, part, output);
    }

    // Read this while the output still has its old memory, before the reset and the new
    // allocation.
    const std::uint64_t alignment = output.GetAlignmentToKeep();
    output.ResetIfShared();
    output.Allocate(part.width, part.height, input.GetColorFormat(), alignment);
    // The default value stands for the whole plane. Otherwise it holds the full scaled size and
    // the offset of the part within it.
    NmPixels::SmPart planePart;
    if (!isWhole)
        planePart = {{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)},
                     static_cast<std::uint32_t>(part.x),
                     static_cast<std::uint32_t>(part.y)};
    // The choice depends on the whole image, so all parts of one picture get the same filter.
    const SmFilter filter = ChooseFilter(GetFlags(), inputWidth > width && inputHeight > height);
    ScalePlanes(input.Allocator(), output.Allocator(), filter, planePart);
    output.CopyDescription(input);
    if (mKeepPixelAspectRatio) return;
    const double across = static_cast<double>(width) / static_cast<double>(inputWidth);
    const double down = static_cast<double>(height) / static_cast<double>(inputHeight);
    // Stretching the width makes each pixel narrower: 720x576 at ratio 16/15 resized to 768x576
    // gives 16/15 / (768/720) = 1. The factors use the whole size, as cutting out a part does not
    // change the shape of a pixel.
    output.GetAttributes().pixelAspectRatio *= down / across;
}

void CmImageResize::ScalePlanes(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& target, SmFilter filter,
                                const NmPixels::SmPart& part) {
    const bool superSampling = filter == SmFilter::Area;
    std::uint64_t scratchSize = 0;
    for (std::uint64_t i = 0; i < target.GetPlaneCount(); ++i) {
        const std::uint64_t size = CmImageBufferHelpers::GetResizeBufferSize(source.GetPlane(i), target.GetPlane(i), 1,
                                                                             filter, superSampling, part);
        scratchSize = std::max(scratchSize, size);
    }
    // One buffer of the largest size needed serves all planes in turn, so the sizes are collected
    // before any plane is scaled.
    std::uint8_t* const scratch = GetScratchBuffer(scratchSize);
    for (std::uint64_t i = 0; i < target.GetPlaneCount(); ++i) {
        const auto& plane = target.GetWriteablePlane(i);
        CmImageBufferHelpers::Resize(source.GetPlane(i), plane, filter, superSampling, scratch, part);
    }
}

std::unique_ptr<ImImageTransformation> CmImageResize::Clone() const {
    return ReleaseClone(std::make_unique<CmImageResize>(mWidth, mHeight, mKeepPixelAspectRatio, mAllowUpscaling));
}

}  // namespace NmMediaProcessing
