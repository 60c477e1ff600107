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
    CmCommit ReadSettings() override {
        const bool maybeSmaller = !Settings().IsExactlyTrue("allow_upscaling", true);
        return [this, base = CmImageTransform::ReadSettings(), maybeSmaller]() mutable {
            base();
            mHasBordersAllAround = maybeSmaller;
        };
    }
    // How wide the borders are depends on the picture. They can only move a part of it towards the centre, and a
    // picture that is scaled to fit has them on two sides only.
    CmSharedMaskGrid MoveMaskToInput(const CmSharedMaskGrid& mask) const override {
        constexpr double centre = 0.5;
        return NmMediaProcessing::MakeMaskOfParts([&](const NmMediaProcessing::SmPicturePart& part) {
            NmMediaProcessing::SmPicturePart across = part, down = part;
            across.left = std::min(part.left, centre);
            across.right = std::max(part.right, centre);
            down.top = std::min(part.top, centre);
            down.bottom = std::max(part.bottom, centre);
            return mHasBordersAllAround ? mask->HidesAnyOf({across.left, down.top, across.right, down.bottom})
                                        : mask->HidesAnyOf(across) || mask->HidesAnyOf(down);
        });
    }

    bool mHasBordersAllAround = false;
};

}  // namespace NmToolkit
