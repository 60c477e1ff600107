#include "MediaProcessing/Image/Image.h"

#include "MediaProcessing/Image/ImageTransformation.h"

namespace NmMediaProcessing {

CmImage::CmImage(const CmImage& other) : CmBaseImage(other) { CopyDescription(other); }

CmImage& CmImage::operator=(const CmImage& other) {
    CmBaseImage::operator=(other);
    CopyDescription(other);
    return *this;
}

void CmImage::Reset() {
    CmBaseImage::Reset();
    mExtension.reset();
    mAttributes = CmStandardImageAttributes();
}

void CmImage::CopyDescription(const CmImage& other) {
    mExtension = other.mExtension != nullptr ? other.mExtension->Clone() : nullptr;
    mAttributes = other.mAttributes;
    CopyDisplaySize(other);
}

void CmImage::Transform(ImImageTransformation& operation) { operation.Execute(*this); }

void CmImage::TransformTo(ImImageTransformation& operation, CmImage& output) const { operation.Execute(*this, output); }

}  // namespace NmMediaProcessing
