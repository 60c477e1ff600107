// A stage that applies one operation to every picture. It is also the base of the picture stages that need more.
//
// The operation works in place, so a picture that nobody else uses is not copied. If it fails, the stage delivers an
// empty picture with the time and properties of the input.
#pragma once

#include <memory>

#include "MediaProcessing/Image/ImageTransformation.h"
#include "Toolkits/Processing/Stage/StandAloneAPM.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

using CmTransformationPtr = std::unique_ptr<NmMediaProcessing::ImImageTransformation>;
// Makes an operation from a stage's settings. Throws NmError::CmError if it refuses them.
using CmTransformationMaker = CmTransformationPtr (*)(CmStageSettings& settings);

class CmImageTransform : public CmZKRSourceToolkit {
public:
    // What happens to a privacy mask that nobody has drawn yet. It would lie elsewhere once the scene has moved within
    // the picture.
    enum class SmMasks { PassOn, DrawFirst };

    // A derived class that overrides Transform needs no maker.
    explicit CmImageTransform(const SmStageDefinition& definition, CmTransformationMaker maker = nullptr,
                              SmMasks masks = SmMasks::PassOn)
        : CmZKRSourceToolkit(definition), mMaker(maker), mMasks(masks) {}

protected:
    CmCommit ReadSettings() override;
    CmDataPtr Process(CmDataPtr item) override;
    // Changes a picture that is not empty. Throwing NmError::CmError empties it.
    virtual void Transform(NmMediaProcessing::CmImage& image) { image.Transform(*mTransformation); }

    bool IsEnabled() const { return mEnabled; }
    // Returns the setting "enable".
    virtual bool ReadEnable() { return Settings().IsExactlyTrue("enable", true); }
    bool DrawsMasks() const override { return mUndrawnMask.GetMask() != nullptr; }
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask) override;
    // Is asked if the scene moves within the picture. Returns a mask for the input that hides at least what this one
    // hides in the result, for a picture of any size.
    virtual CmSharedMaskGrid MoveMaskToInput(const CmSharedMaskGrid& /*mask*/) const {
        return NmMediaProcessing::GetMaskOfWholePicture();
    }

private:
    const CmTransformationMaker mMaker;
    const SmMasks mMasks;
    CmStandAloneAPM mUndrawnMask;         // The latest item's, if it is drawn first.
    CmTransformationPtr mTransformation;  // Null if there is no maker.
    bool mPassesNonBitmaps = false;
    bool mEnabled = true;
};

}  // namespace NmToolkit
