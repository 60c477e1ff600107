#include "Toolkits/Processing/Flow/SetProperty.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

constexpr std::uint64_t FirstMaskId = 42;

// An element's own mask takes precedence over its vector's, so it would hide the mask that the stage imposes.
CmDataPtr HideMasksOfElements(CmDataPtr item) {
    const auto packets = GetPackets(*item);
    const auto hasOwnMask = [&](const ImData* packet) {
        return packet != item.get() && packet->GetProperty(PropertyKeys::PrivacyMask) != nullptr;
    };
    if (std::none_of(packets.begin(), packets.end(), hasOwnMask)) return item;

    std::vector<CmSharedMediaElement> elements;
    for (const ImData* packet : packets) {
        auto properties = std::make_shared<CmPropertySetHidingProperties>(new CmPropertySetFromData(packet->Clone()));
        properties->HideProperty(PropertyKeys::PrivacyMask);
        CmDataPtr element = AddPropertiesToData(CmDataPtr(packet->Clone()), std::move(properties));
        elements.emplace_back(static_cast<ImMediaData*>(element.release()));
    }
    using enum CmMediaDataVector_NEW::SmJoin;
    return std::make_unique<CmMediaDataVector_NEW>(
        CmSharedPropertySet(), std::move(elements), BeginsWithKeyFrame(*item) ? Video : Never,
        NmTimeStamp::CmTimeStamp(item->GetBeginTimeStamp()), NmTimeStamp::CmTimeStamp(item->GetEndTimeStamp()));
}

}  // namespace

void CmSetProperty::Configure() {
    mEnabled = Settings().IsExactlyTrue("enable", true);
    mName = Settings().GetStringValue("name", "");
    mType = Settings().GetStringValue("type", "string");
    mValue = Settings().GetStringValue("value", "");
}

std::unique_ptr<ImProperty> CmSetProperty::MakeProperty() {
    if (mType == "boolean") return std::make_unique<CmBooleanProperty>(mValue == "true");
    if (mName != PropertyKeys::PrivacyMask) return std::make_unique<CmStringProperty>(mValue);
    if (!mMask || mValue != mMaskText) {
        auto grid = PrivacyMaskFromString(mValue);
        const std::uint64_t id = mMask ? mMask->GetMaskId() + 1 : FirstMaskId;
        mMask.emplace(id, std::move(grid));
        mMaskText = mValue;
    }
    return std::unique_ptr<ImProperty>(mMask->Clone());
}

CmDataPtr CmSetProperty::Process(CmDataPtr item) {
    if (!mEnabled) return item;
    CmPropertySet properties = CopyProperties(*item);
    properties.SetProperty(mName, MakeProperty().release());
    if (mName == PropertyKeys::PrivacyMask) item = HideMasksOfElements(std::move(item));
    return ReplaceProperties(std::move(item), std::move(properties));
}

}  // namespace NmToolkit
