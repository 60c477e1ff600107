/*
 * Remembers the properties of packets and finds them again, by time, for the pictures decoded from
 * them. Add drops the oldest packet once 128 are held, and ReplaceMasks changes all that are
 * remembered. Take copies the properties and marks the packet as taken, but leaves it in the queue
 * for later pictures.
 */
#include "Toolkits/Framework/Live/PacketPropertiesQueue.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

namespace NmToolkit {
namespace {

// More than any decoder holds back for reordering and for its threads together.
constexpr std::size_t RememberedPackets = 128;

bool HaveSameMask(const ImPropertySet& a, const ImPropertySet& b) {
    return IsSamePrivacyMaskGrid(SharePrivacyMaskGrid(GetPrivacyMaskProperty(a)),
                                 SharePrivacyMaskGrid(GetPrivacyMaskProperty(b)));
}

}  // namespace

bool HasMaskedCells(const ImPropertySet& properties) {
    const ImPrivacyMaskProperty* const mask = GetPrivacyMaskProperty(properties);
    return mask != nullptr && !mask->IsEmpty(/*removableLifted=*/false);
}

void AddMaskOfPictureTime(CmPropertySet& properties, const ImPropertySet& propertiesAtPictureTime) {
    if (!HasMaskedCells(properties) && HasMaskedCells(propertiesAtPictureTime))
        properties.SetProperty(PropertyKeys::PrivacyMask, GetPrivacyMaskProperty(propertiesAtPictureTime)->Clone());
}

void CmPacketPropertiesQueue::Add(std::int64_t packetTime, CmPropertySet properties) {
    GetPrivacyMaskProperty(properties);  // Checks its type.
    if (mPackets.size() == RememberedPackets) mPackets.pop_front();
    mPackets.push_back({packetTime, std::move(properties)});
}

void CmPacketPropertiesQueue::ReplaceMasks(const ImProperty& mask) {
    for (SmPacket& packet : mPackets) packet.properties.SetProperty(PropertyKeys::PrivacyMask, mask.Clone());
}

// Packets with equal times are taken in the order in which they were fed.
CmPacketPropertiesQueue::SmPacket* CmPacketPropertiesQueue::FindPacket(std::int64_t time) {
    SmPacket* waiting = nullptr;
    SmPacket* newest = nullptr;
    bool isAmbiguous = false;
    for (SmPacket& packet : mPackets) {
        if (packet.time != time) continue;
        newest = &packet;
        if (packet.taken) continue;
        if (waiting == nullptr)
            waiting = &packet;
        else if (!HaveSameMask(waiting->properties, packet.properties))
            isAmbiguous = true;
    }
    // If all packets of this time are taken, a further picture gets the properties of the last one
    // again.
    if (waiting == nullptr) return newest;
    // The packet is marked even if the result is null. If two waiting packets of equal time have
    // different masks, the first picture gets null, and the next gets the second packet, which is
    // then the only one waiting.
    waiting->taken = true;
    return isAmbiguous ? nullptr : waiting;
}

std::optional<CmPropertySet> CmPacketPropertiesQueue::Take(std::int64_t packetTime, std::int64_t pictureTime) {
    const SmPacket* const own = FindPacket(packetTime);
    if (own == nullptr) return std::nullopt;
    CmPropertySet properties = own->properties;
    // The search runs from the newest packet and changes nothing more once the picture has masked
    // cells, so the newest mask with such cells wins.
    if (pictureTime != packetTime)
        for (auto packet = mPackets.rbegin(); packet != mPackets.rend(); ++packet)
            if (packet->time == pictureTime) AddMaskOfPictureTime(properties, packet->properties);
    return properties;
}

}  // namespace NmToolkit
