#include "Toolkits/Processing/Flow/SetProperty.h"

#include <Ostrakit/PropertyKeys.h>

#include <stdexcept>
#include <utility>

#include "Primitives/Common/Strings.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Stage/StandAloneAPM.h"

namespace NmToolkit {
namespace {

constexpr std::uint64_t FirstMaskId = 42;

}  // namespace

CmCommit CmSetProperty::ReadSettings() {
    const bool enabled = Settings().IsOn("enable", true);
    const std::string name = Settings().GetStringValue("name", "");
    const std::string type = Settings().GetStringValue("type", "string");
    const std::string value = Settings().GetStringValue("value", "");
    Settings().RefuseMisspelling();

    std::shared_ptr<const ImProperty> property;
    if (type == "boolean")
        property = std::make_shared<CmBooleanProperty>(value == "true");
    else if (name == PropertyKeys::PrivacyMask)
        property = MakeMask(value);
    else if (NmCommon::EqualsNoCase(name, PropertyKeys::PrivacyMask))
        throw std::invalid_argument("The name of a mask is '" + std::string(PropertyKeys::PrivacyMask) + "'");
    else
        property = std::make_shared<CmStringProperty>(value);
    if (type != "string" && type != "boolean") Settings().ReportUnknown("type", type);
    return [=, this] {
        mEnabled = enabled;
        mName = name;
        mProperty = property;
    };
}

std::shared_ptr<const ImProperty> CmSetProperty::MakeMask(const std::string& text) const {
    auto grid = std::make_shared<NmMediaProcessing::CmPrivacyMaskGridDefinition>(PrivacyMaskFromString(text));
    const auto* const current = dynamic_cast<const CmPrivacyMaskProperty*>(mProperty.get());
    if (current == nullptr) return std::make_shared<CmPrivacyMaskProperty>(FirstMaskId, *grid);
    if (IsSamePrivacyMaskGrid(grid, current->GetSharedGrid())) return mProperty;
    return std::make_shared<CmPrivacyMaskProperty>(current->GetMaskId() + 1, *grid);
}

std::optional<std::string> CmSetProperty::FindMaskingValue(const std::string& setting, const std::string& value) {
    const auto* const mask = dynamic_cast<const CmPrivacyMaskProperty*>(mProperty.get());
    if (mask == nullptr) return std::nullopt;
    if (setting == "enable" && value != "false") return "true";
    if (setting == "value" && HidesAtLeast(value, mask->GetGridDefinition())) return value;
    return std::nullopt;
}

const ImProperty* CmSetProperty::GetImposedMask() const {
    return mEnabled && mName == PropertyKeys::PrivacyMask ? mProperty.get() : nullptr;
}

void CmSetProperty::SetMaskDrawnLater(const CmSharedMaskGrid& mask) {
    const auto* const own = dynamic_cast<const CmPrivacyMaskProperty*>(GetImposedMask());
    CmZKRSourceToolkit::SetMaskDrawnLater(
        NmMediaProcessing::JoinMasks(mask, own != nullptr ? own->GetSharedGrid() : nullptr));
}

CmDataPtr CmSetProperty::Process(CmDataPtr item) {
    if (!mEnabled) return item;
    if (const ImProperty* mask = GetImposedMask()) return ReplaceMask(std::move(item), *mask);
    return AddProperties(std::move(item),
                         [this](CmPropertySet& properties) { properties.SetProperty(mName, mProperty->Clone()); });
}

}  // namespace NmToolkit
