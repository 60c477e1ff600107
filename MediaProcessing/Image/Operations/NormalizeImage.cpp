#include "MediaProcessing/Image/Operations/NormalizeImage.h"

#include "MediaProcessing/Image/Operations/ImageDeinterlace.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/Image/Operations/RoundToSize.h"

namespace NmMediaProcessing {

// With square pixels, the deinterlacer may halve the pixel aspect ratio of a single field, because the resize that
// follows corrects it.
CmNormalizeImage::CmNormalizeImage(bool squarePixels, const SmImageOrientation& target)
    : CmNormalizeImage(squarePixels, target, CmImageDeinterlace(squarePixels)) {}

CmNormalizeImage::CmNormalizeImage(bool squarePixels, const SmImageOrientation& target,
                                   const ImImageTransformation& deinterlacer)
    : mSquarePixels(squarePixels), mTarget(target), mDeinterlacer(deinterlacer.Clone()) {}

std::unique_ptr<CmImageResize> CmNormalizeImage::CreateAspectRatioResize(const CmImage& image) const {
    if (!mSquarePixels) return nullptr;
    const double ratio = image.GetAttributes().pixelAspectRatio;
    std::uint64_t width = image.GetWidth(), height = image.GetHeight();
    // Always enlarge one side, so that no detail is lost.
    if (ratio >= 1.0)
        width = RoundToSize(static_cast<double>(width) * ratio);
    else if (ratio > 1e-9)
        height = RoundToSize(static_cast<double>(height) / ratio);
    if (width == image.GetWidth() && height == image.GetHeight()) return nullptr;
    return std::make_unique<CmImageResize>(width, height, false, true);
}

void CmNormalizeImage::Execute(CmImage& image) {
    const CmStandardImageAttributes& attributes = image.GetAttributes();
    const bool isNormal = attributes.interlacing == SmInterlacing::Progressive && attributes.orientation == mTarget &&
                          CreateAspectRatioResize(image) == nullptr;
    // This works on another image, so that a failed step leaves this one unchanged.
    if (!isNormal) CmBaseImageTransformation::Execute(image);
}

void CmNormalizeImage::Execute(const CmImage& input, CmImage& output) {
    if (&input == &output) return Execute(output);
    const bool isProgressive = input.GetAttributes().interlacing == SmInterlacing::Progressive;
    if (isProgressive && input.GetAttributes().orientation == mTarget) {
        if (const auto resize = CreateAspectRatioResize(input))
            resize->Execute(input, output);
        else
            output = input;
        return;
    }
    // The output cannot hold this intermediate picture, because a caller's memory may only have room for the result.
    CmImage picture;
    if (isProgressive) {
        CmNormalizeImageOrientation(mTarget).Execute(input, picture);
    } else {
        mDeinterlacer->Execute(input, picture);
        CmNormalizeImageOrientation(mTarget).Execute(picture);
    }
    if (const auto resize = CreateAspectRatioResize(picture))
        resize->Execute(picture, output);
    else
        output = picture;
}

std::unique_ptr<ImImageTransformation> CmNormalizeImage::Clone() const {
    return ReleaseClone(std::make_unique<CmNormalizeImage>(mSquarePixels, mTarget, *mDeinterlacer));
}

}  // namespace NmMediaProcessing
