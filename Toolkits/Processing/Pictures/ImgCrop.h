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
    CmCommit ReadSettings() override;
    CmDataPtr Process(CmDataPtr item) override;
    CmSharedMaskGrid MoveMaskToInput(const CmSharedMaskGrid& mask) const override;
    void Transform(NmMediaProcessing::CmImage& image) override { image.Transform(*mCrop); }

    struct SmArea {
        bool relative = true;
        double x = 0, y = 0, width = 1, height = 1;
    };

    SmArea mArea;
    std::optional<NmMediaProcessing::CmImageCrop> mCrop;  // For the current picture.
};

}  // namespace NmToolkit
