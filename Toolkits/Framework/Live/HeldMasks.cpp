/*
 * Decides whether an item read earlier is dropped, passed on unchanged or given the newer mask.
 */
#include "Toolkits/Framework/Live/HeldMasks.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Data/Packets.h"

namespace NmToolkit {

std::unique_ptr<ImData> UpdateMask(std::unique_ptr<ImData> item, const SmHeldMasks& then, const SmHeldMasks& now) {
    if (then.redraws != now.redraws && IsSinglePicture(*item)) return nullptr;
    // This compares pointers, so an update with equal contents still replaces the mask.
    if (then.mask == now.mask) return item;
    return AddProperty(HideMasksOfPackets(std::move(item)), PropertyKeys::PrivacyMask, now.mask->Clone());
}

}  // namespace NmToolkit
