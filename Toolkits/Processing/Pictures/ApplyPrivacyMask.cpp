#include "Toolkits/Processing/Pictures/ApplyPrivacyMask.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

namespace NmToolkit {

CmPropertyNames CmApplyPrivacyMask::PrepareConnect(const CmPropertyNames&) {
    Configure();
    if (mHasOwnMask) return {};
    return {PropertyKeys::PrivacyMask};
}

void CmApplyPrivacyMask::Configure() {
    CmImageTransform::Configure();
    const auto text = Settings().GetConfigurationValue("mask");
    if (text)
        mApplier.SetMask(
            std::make_shared<NmMediaProcessing::CmPrivacyMaskGridDefinition>(PrivacyMaskFromString(*text)));
    // This comes last, so that the masks of the items stay in force if the text is refused.
    mHasOwnMask = text.has_value();
}

CmDataPtr CmApplyPrivacyMask::Process(CmDataPtr item) {
    if (!mHasOwnMask) mApplier.UpdateFromProperty(GetPrivacyMaskProperty(*item));
    return CmImageTransform::Process(std::move(item));
}

}  // namespace NmToolkit
