// The stage "image_filled_resize", which scales a picture to fit, and adds black borders.
#pragma once

#include <algorithm>

#include "Toolkits/Processing/Pictures/Transformations.h"

namespace NmToolkit {

class CmImgFilledResize : public CmImageTransform {
public:
    explicit CmImgFilledResize(const SmStageDefinition& definition)
        : CmImageTransform(definition, MakeFilledResize, SmMasks::DrawFirst) {}

private:
    // How wide the borders are depends on the picture. They can only move a part of it towards the centre.
    CmSharedMaskGrid MoveMaskToInput(const CmSharedMaskGrid& mask) const override {
        constexpr double centre = 0.5;
        return NmMediaProcessing::MakeMaskOfParts([&](const NmMediaProcessing::SmPicturePart& part) {
            return mask->HidesAnyOf({std::min(part.left, centre), std::min(part.top, centre),
                                     std::max(part.right, centre), std::max(part.bottom, centre)});
        });
    }
};

}  // namespace NmToolkit
