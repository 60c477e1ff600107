/*
 * Fits images to a bounding rectangle while keeping their displayed shape. The bounding class
 * computes a size from the shape and the mode, and passes it to a CmImageResize that it keeps
 * between calls. The filled class uses a bounding resize for the picture and then centres the
 * result on a black canvas of exactly the requested size.
 */
#include <algorithm>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/Operations/NormalizeImage.h"
#include "MediaProcessing/Image/Operations/RoundToSize.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

CmImageBoundingRectangleResize::CmImageBoundingRectangleResize(std::uint64_t width, std::uint64_t height, SmMode mode,
                                                               double pixelAspectRatio)
    : mWidth(width), mHeight(height), mMode(mode), mPixelAspectRatio(pixelAspectRatio) {
    constexpr std::uint64_t largest = ImImageMemoryAllocation::MaximumSize;
    if (width > largest)
        NM_THROW(CmIntegrityError, "Bounding rectangle width out of range", CmIntegrityErrorCode::OutOfRange);
    if (height > largest)
        NM_THROW(CmIntegrityError, "Bounding rectangle height out of range", CmIntegrityErrorCode::OutOfRange);
    // A single 0 is allowed and means that this side is not limited.
    if (width == 0 && height == 0)
        NM_THROW(CmIntegrityError, "No bounding dimensions given", CmIntegrityErrorCode::OutOfRange);
}

// Scaling 1920x1080 into 640x640 with square pixels gives an aspect of about 1.78. The full height
// would need a width of about 1138, so Fit takes the full width and gets 640x360, while Cover
// takes 1138x640.
CmImageBoundingRectangleResize::SmSize CmImageBoundingRectangleResize::FindSize(const CmImage& input) const {
    const std::uint64_t inputWidth = input.GetWidth(), inputHeight = input.GetHeight();
    // The width of the result divided by its height, in pixels.
    const double aspect = static_cast<double>(inputWidth) * input.GetAttributes().pixelAspectRatio /
                          (static_cast<double>(inputHeight) * mPixelAspectRatio);
    const auto byHeight = [&](std::uint64_t height) {
        return SmSize{RoundToSize(static_cast<double>(height) * aspect), height};
    };
    const auto byWidth = [&](std::uint64_t width) {
        return SmSize{width, RoundToSize(static_cast<double>(width) / aspect)};
    };

    // Use the rectangle's height, unless the result would then be too wide to fit or too narrow to cover it.
    const SmSize asHigh = byHeight(mHeight);
    const bool isInside = asHigh.width < mWidth;
    // If mHeight is 0, asHigh is meaningless and is not used, since the constructor guarantees a
    // width in that case.
    const bool takesHeight = mWidth == 0 || (mHeight != 0 && isInside == (mMode < SmMode::Cover));
    SmSize size = takesHeight ? asHigh : byWidth(mWidth);
    // If rounding has made the width equal to the rectangle's, the computed height may be larger than the rectangle's.
    if (mMode < SmMode::Cover && mHeight != 0 && size.height <= ImImageMemoryAllocation::MaximumSize)
        size.height = std::min(size.height, mHeight);
    // Fitting has enlarged a side, so start again from the input's own size. For 720x576 at ratio
    // 16/15 and square target pixels, the input's height gives 768x576; that is wider than 720, so
    // the result is 720x540.
    if (mMode == SmMode::FitDown && (size.width > inputWidth || size.height > inputHeight)) {
        size = byHeight(inputHeight);
        if (size.width > inputWidth) size = byWidth(inputWidth);
    }
    // Very long pictures can round to 0, which CmImageResize rejects: 1000x1 fitted into 100x100
    // would be 0.1 pixels high.
    return {std::max<std::uint64_t>(size.width, 1), std::max<std::uint64_t>(size.height, 1)};
}

void CmImageBoundingRectangleResize::Execute(const CmImage& input, CmImage& output) {
    // This must precede FindSize, which divides by the input's height.
    if (!input.IsValid()) NM_THROW(CmIntegrityError, "No valid image data", CmIntegrityErrorCode::InvalidState);
    const SmSize size = FindSize(input);
    if (mResize == nullptr || size != mResizeSize) {
        // The pixel aspect ratio is recomputed, because the two sides may be scaled by different
        // factors. Upscaling is allowed here since FindSize has already applied the limit of
        // FitDown.
        mResize = std::make_unique<CmImageResize>(size.width, size.height, false, true);
        mResizeSize = size;
    }
    mResize->AddFlags(GetFlags());
    mResize->Execute(input, output);
}

std::unique_ptr<ImImageTransformation> CmImageBoundingRectangleResize::Clone() const {
    return ReleaseClone(std::make_unique<CmImageBoundingRectangleResize>(mWidth, mHeight, mMode, mPixelAspectRatio));
}

namespace {

// Allocates a black image with the picture's format and attributes.
void AllocateCanvas(std::uint64_t width, std::uint64_t height, const CmImage& picture, CmImage& canvas) {
    const SmColorFormat format = picture.GetColorFormat();
    canvas.ResetIfShared();
    canvas.Allocate(width, height, format);
    canvas.CopyDescription(picture);
    // Black in the first plane is 16 for BT601 and 0 otherwise. The planes after it hold chroma,
    // where 128 is neutral.
    const std::uint8_t black = picture.GetAttributes().subColorFormat == SmSubColorFormat::BT601 ? 16 : 0;
    for (std::uint64_t i = 0; i < canvas.Allocator().GetPlaneCount(); ++i)
        CmImageBufferHelpers::FillPlaneContents(i == 0 ? black : 128, canvas.Allocator().GetWriteablePlane(i));
    // The fill has also written the black value into the alpha bytes, so they are made opaque
    // afterwards.
    if (HasFourBytePixels(format)) CmImageBufferHelpers::SetAlphaChannel(canvas.Allocator(), 255);
}

bool IsSingleField(const CmImage& image) {
    const SmInterlacing interlacing = image.GetAttributes().interlacing;
    return interlacing == SmInterlacing::TopField || interlacing == SmInterlacing::BottomField;
}

}  // namespace

CmImageFilledRectangleResize::CmImageFilledRectangleResize(std::uint64_t width, std::uint64_t height,
                                                           double pixelAspectRatio, bool allowUpscaling)
    : mWidth(width),
      mHeight(height),
      mPixelAspectRatio(pixelAspectRatio),
      mAllowUpscaling(allowUpscaling),
      mFit(width, height,
           allowUpscaling ? CmImageBoundingRectangleResize::SmMode::Fit
                          : CmImageBoundingRectangleResize::SmMode::FitDown,
           pixelAspectRatio) {
    if (width == 0)
        NM_THROW(CmIntegrityError, "Bounding rectangle width out of range", CmIntegrityErrorCode::OutOfRange);
    if (height == 0)
        NM_THROW(CmIntegrityError, "Bounding rectangle height out of range", CmIntegrityErrorCode::OutOfRange);
}

void CmImageFilledRectangleResize::Execute(const CmImage& input, CmImage& output) {
    CmNormalizeImage makeUpright(false, SmImageOrientation());
    CmImage picture;
    if (input.GetAttributes().orientation.IsOnItsSide() || IsSingleField(input)) {
        // Turning a picture on its side or stretching a single field changes the shape, so it must come before fitting.
        makeUpright.Execute(input, picture);
        mFit.Execute(picture);
    } else {
        mFit.Execute(input, picture);
    }
    if (picture.GetWidth() == mWidth && picture.GetHeight() == mHeight) {
        output = picture;
        // Sizes are whole pixels, so the ratio computed by the resize can be slightly off; this
        // sets the requested one.
        output.GetAttributes().pixelAspectRatio = mPixelAspectRatio;
        return;
    }
    // A picture that took the second branch above has not been normalized yet.
    makeUpright.Execute(picture);
    const SmColorFormat format = picture.GetColorFormat();
    // The margins can be odd, and without subsampling the same offset and size hold for every
    // plane.
    if (IsSubsampled(format)) CmImageColorFormatConvert(SmColorFormat::YCbCr444_Planar, 0).Execute(picture);

    AllocateCanvas(mWidth, mHeight, picture, output);
    const std::uint64_t width = picture.GetWidth(), height = picture.GetHeight();
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
        ImImageMemoryAllocation::CmWriteablePlane middle = output.Allocator().GetWriteablePlane(i);
        // This narrows the local copy of the plane, so the canvas keeps its size. A 640x360
        // picture on a 640x480 canvas starts at row 60; if the margin is odd, the extra row or
        // column is at the bottom or right.
        middle.Crop((mWidth - width) / 2, (mHeight - height) / 2, width, height);
        CmImageBufferHelpers::CopyPlaneContents(picture.Allocator().GetPlane(i), middle);
    }
    output.GetAttributes().pixelAspectRatio = mPixelAspectRatio;
}

std::unique_ptr<ImImageTransformation> CmImageFilledRectangleResize::Clone() const {
    return ReleaseClone(
        std::make_unique<CmImageFilledRectangleResize>(mWidth, mHeight, mPixelAspectRatio, mAllowUpscaling));
}

}  // namespace NmMediaProcessing
