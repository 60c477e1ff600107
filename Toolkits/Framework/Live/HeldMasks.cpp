#include "Toolkits/Framework/Live/HeldMasks.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Data/Packets.h"

namespace NmToolkit {

std::unique_ptr<ImData> UpdateMask(std::unique_ptr<ImData> item, const SmHeldMasks& then, const SmHeldMasks& now) {
    // A picture that has its mask with it has not been drawn yet.
    if (then.redraws != now.redraws && item->GetProperty(PropertyKeys::PrivacyMask) == nullptr &&
        IsSinglePicture(*item))
        return nullptr;
    if (then.mask == now.mask) return item;
    return AddProperty(HideMasksOfPackets(std::move(item)), PropertyKeys::PrivacyMask, now.mask->Clone());
}

}  // namespace NmToolkit
