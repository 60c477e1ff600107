#include "Toolkits/Framework/Properties/ItemNotes.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {

SmItemNotes::SmItemNotes(std::shared_ptr<const ImData> owner, const ImData& element)
    : item(std::move(owner)), packet(element) {
    mask = GetDrawableMask(AsPrivacyMaskProperty(GetProperty(PropertyKeys::PrivacyMask)));
}

const ImProperty* SmItemNotes::GetProperty(const std::string& name) const {
    const ImProperty* const own = packet.GetProperty(name);
    return own != nullptr || &packet == item.get() ? own : item->GetProperty(name);
}

bool SmItemNotes::IsPreamble() const {
    const auto* const preamble = dynamic_cast<const ImBooleanProperty*>(GetProperty(PropertyKeys::LivePreamble));
    return preamble != nullptr && preamble->GetValue();
}

}  // namespace NmToolkit
