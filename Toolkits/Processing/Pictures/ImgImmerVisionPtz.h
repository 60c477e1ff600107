// The stage "ptz_immer_vision", which turns the pictures of a panoramic lens into a flat view that can be steered.
//
// An update rebuilds the dewarper only if the lens or its mounting changes. Otherwise it is just aimed again.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "MediaProcessing/ImmerVision/ImmerVisionTransformation.h"
#include "Toolkits/Processing/Pictures/Transformations.h"

namespace NmToolkit {

class CmImgImmerVisionPtz : public CmImageTransform {
public:
    using CmImageTransform::CmImageTransform;

private:
    struct SmLens {
        bool operator==(const SmLens&) const = default;

        NmMediaProcessing::SmCameraPosition position;
        std::string definition, rpl;
    };
    struct SmView {
        bool operator==(const SmView&) const = default;

        double pan, tilt, zoom;
    };

    CmCommit ReadSettings() override;
    void Transform(NmMediaProcessing::CmImage& image) override;

    using CmDewarperPtr = std::unique_ptr<NmMediaProcessing::CmImmerVisionTransformation>;

    static CmDewarperPtr MakeDewarper(const SmLens& lens);

    CmDewarperPtr mDewarper;
    // What the dewarper has been given.
    std::optional<SmLens> mLens;
    std::optional<SmView> mView;
    std::optional<SmOutputSize> mSize;
    bool mIsInitialized = false;
};

}  // namespace NmToolkit
