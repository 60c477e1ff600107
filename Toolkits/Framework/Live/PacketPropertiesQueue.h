// Keeps the properties of the packets that were fed to a video decoder until their pictures come out.
//
// A decoder delays and reorders pictures, so the packet that was fed last says nothing about the picture that comes out
// next. Using its privacy mask would show private areas whenever the mask changes.
//
//     queue.Add(packetTime, properties);
//     ...
//     const auto found = queue.Take(decoder.GetPacketTime().GetAsMilliseconds(), pictureTime);
//     if (!found) return;  // A picture whose mask is unknown must not be shown.
//
// Not thread-safe. Failures: ImInvalidArgumentError for a mask property of another type.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// Returns true if the set has a privacy mask that hides something.
bool HasMaskedCells(const ImPropertySet& properties);

// Gives a picture the mask of the packet whose time it bears, unless the packet that it was coded in has its own. The
// two packets differ in streams with B pictures.
void AddMaskOfPictureTime(CmPropertySet& properties, const ImPropertySet& propertiesAtPictureTime);

class CmPacketPropertiesQueue {
public:
    // Call this once for each packet, before it is fed. If it throws, nothing was added.
    void Add(std::int64_t packetTime, CmPropertySet properties);
    // Returns the properties of a picture, following AddMaskOfPictureTime. Returns nothing if its packet is unknown, or
    // if several packets with different masks have that time.
    std::optional<CmPropertySet> Take(std::int64_t packetTime, std::int64_t pictureTime);
    // Gives all packets this mask. The pictures that are still in the decoder are then drawn with it.
    void ReplaceMasks(const ImProperty& mask);
    void Clear() { mPackets.clear(); }

private:
    struct SmPacket {
        std::int64_t time;
        CmPropertySet properties;
        bool taken = false;  // It stays in the queue, because it may hold further pictures or lend its time to one.
    };

    SmPacket* FindPacket(std::int64_t time);

    std::deque<SmPacket> mPackets;  // The oldest first.
};

}  // namespace NmToolkit
