/*
 * Draws a privacy mask into pictures, taking it from the setting if there is one, and otherwise
 * asking the source for masks and reading each item's own just before the base class transforms
 * the picture.
 */
#include "Toolkits/Processing/Pictures/ApplyPrivacyMask.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

namespace NmToolkit {

CmPropertyNames CmApplyPrivacyMask::PrepareConnect(const CmPropertyNames&) {
    if (Settings().GetConfigurationValue("mask")) return {};
    return {PropertyKeys::PrivacyMask};
}

CmCommit CmApplyPrivacyMask::ReadSettings() {
    CmCommit base = CmImageTransform::ReadSettings();
    CmSharedMaskGrid mask;
    if (const auto text = Settings().GetConfigurationValue("mask"))
        mask = std::make_shared<NmMediaProcessing::CmPrivacyMaskGridDefinition>(PrivacyMaskFromString(*text));
    Settings().RefuseMisspelling();
    return [this, commitBase = std::move(base), mask]() mutable {
        commitBase();
        // Tested before the mask is moved away. If the setting is gone, Process replaces the old
        // mask with that of the next item.
        mHasOwnMask = mask != nullptr;
        if (mask) mApplier.SetMask(std::move(mask));
    };
}

void CmApplyPrivacyMask::SetMaskDrawnLater(const CmSharedMaskGrid& mask) {
    // A disabled stage draws nothing, so its own mask must not count as drawn later.
    const bool drawsOwn = mHasOwnMask && IsEnabled();
    CmImageTransform::SetMaskDrawnLater(NmMediaProcessing::JoinMasks(mask, drawsOwn ? mApplier.GetMask() : nullptr));
}

std::optional<std::string> CmApplyPrivacyMask::FindMaskingValue(const std::string& setting, const std::string& value) {
    if (setting == "enable" && value != "false") return "true";
    if (setting == "mask" && mHasOwnMask && HidesAtLeast(value, *mApplier.GetMask())) return value;
    return std::nullopt;
}

CmDataPtr CmApplyPrivacyMask::Process(CmDataPtr item) {
    // Has to precede the base's Process, which consumes the item and draws through mApplier.
    if (!mHasOwnMask) mApplier.SetMask(GetDrawableMask(GetPrivacyMaskProperty(*item)));
    return CmImageTransform::Process(std::move(item));
}

}  // namespace NmToolkit
