/*
 * Flips images by choosing a mirror axis and leaving the pixels and the attributes to MirrorImage,
 * either in place or into a second image.
 */
#include "MediaProcessing/Image/Operations/ImageFlip.h"

#include "MediaProcessing/Image/Operations/MirrorImage.h"

namespace NmMediaProcessing {

using NmPixels::SmAxis;

// The axis is the line about which the picture is mirrored, so swapping top and bottom takes the
// horizontal one.
void CmImageFlipVertically::Execute(CmImage& image) { MirrorImage(image, SmAxis::Horizontal); }

void CmImageFlipVertically::Execute(const CmImage& input, CmImage& output) {
    MirrorImage(input, output, SmAxis::Horizontal);
}

std::unique_ptr<ImImageTransformation> CmImageFlipVertically::Clone() const {
    return ReleaseClone(std::make_unique<CmImageFlipVertically>());
}

void CmImageFlipHorizontally::Execute(CmImage& image) { MirrorImage(image, SmAxis::Vertical); }

void CmImageFlipHorizontally::Execute(const CmImage& input, CmImage& output) {
    MirrorImage(input, output, SmAxis::Vertical);
}

std::unique_ptr<ImImageTransformation> CmImageFlipHorizontally::Clone() const {
    return ReleaseClone(std::make_unique<CmImageFlipHorizontally>());
}

}  // namespace NmMediaProcessing
