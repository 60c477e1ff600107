// The notes of a packet that a toolkit has delivered. Its pictures get their properties and their privacy mask from
// here.
//
//     packet.SetNotes(std::make_shared<SmItemNotes>(record, *element));
//
// Failures: the constructor throws ImInvalidArgumentError if the property "Privacy_Mask" is no mask.
#pragma once

#include <Ostrakit/Data.h>

#include <memory>
#include <string>

#include "MediaProcessing/GenericByteData/PacketNotes.h"

namespace NmToolkit {

// An ImBooleanProperty. Whoever drops live video inside a group of pictures sets it on the next item with video,
// because not every camera numbers its packets. Key frames have it if their parameter sets were dropped.
inline constexpr char FollowsLoss[] = "Follows_Loss";

struct SmItemNotes : NmMediaProcessing::SmPacketNotes {
    // The packet is the item itself or one of its elements.
    SmItemNotes(std::shared_ptr<const ImData> item, const ImData& packet);

    // The packet's own properties take precedence over the item's.
    const ImProperty* GetProperty(const std::string& name) const;
    // Returns true for a packet from before the start of a live stream, which only primes the decoder.
    bool IsPreamble() const;

    const std::shared_ptr<const ImData> item;
    const ImData& packet;

private:
    bool IsTrue(const char* property) const;
};

}  // namespace NmToolkit
