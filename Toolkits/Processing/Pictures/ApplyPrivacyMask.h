// The stage "apply_privacy_mask". It draws the mask of its setting "mask", or else the one that each item carries.
#pragma once

#include "Toolkits/Processing/Pictures/ImageTransform.h"
#include "Toolkits/Processing/Stage/StandAloneAPM.h"

namespace NmToolkit {

class CmApplyPrivacyMask : public CmImageTransform {
public:
    using CmImageTransform::CmImageTransform;

private:
    CmPropertyNames PrepareConnect(const CmPropertyNames& requested) override;
    CmCommit ReadSettings() override;
    bool ReadEnable() override { return Settings().IsOn("enable", true); }
    std::optional<std::string> FindMaskingValue(const std::string& setting, const std::string& value) override;
    bool DrawsMasks() const override { return true; }
    CmDataPtr Process(CmDataPtr item) override;
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask) override;
    void Transform(NmMediaProcessing::CmImage& image) override { mApplier.Apply(image); }

    CmStandAloneAPM mApplier;
    bool mHasOwnMask = false;
};

}  // namespace NmToolkit
