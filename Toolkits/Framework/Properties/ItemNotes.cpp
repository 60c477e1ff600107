#include "Toolkits/Framework/Properties/ItemNotes.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {

SmItemNotes::SmItemNotes(std::shared_ptr<const ImData> owner, const ImData& element)
    : item(std::move(owner)), packet(element) {
    mask = GetDrawableMask(AsPrivacyMaskProperty(GetProperty(PropertyKeys::PrivacyMask)));
    followsLoss = IsTrue(FollowsLoss);
}

const ImProperty* SmItemNotes::GetProperty(const std::string& name) const {
    const ImProperty* const own = packet.GetProperty(name);
    return own != nullptr || &packet == item.get() ? own : item->GetProperty(name);
}

bool SmItemNotes::IsPreamble() const { return IsTrue(PropertyKeys::LivePreamble); }

bool SmItemNotes::IsTrue(const char* property) const {
    const auto* const value = dynamic_cast<const ImBooleanProperty*>(GetProperty(property));
    return value != nullptr && value->GetValue();
}

}  // namespace NmToolkit
