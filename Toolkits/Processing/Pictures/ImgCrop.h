// The stage "image_crop". Its rectangle is given in pixels, or in fractions of each picture.
#pragma once

#include <optional>

#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "Toolkits/Processing/Pictures/ImageTransform.h"

namespace NmToolkit {

class CmImgCrop : public CmImageTransform {
public:
    using CmImageTransform::CmImageTransform;

private:
    void Configure() override;
    CmDataPtr Process(CmDataPtr item) override;
    void Transform(NmMediaProcessing::CmImage& image) override { image.Transform(*mCrop); }

    bool mRelative = true;
    double mX = 0, mY = 0, mWidth = 1, mHeight = 1;
    std::optional<NmMediaProcessing::CmImageCrop> mCrop;  // For the current picture.
};

}  // namespace NmToolkit
