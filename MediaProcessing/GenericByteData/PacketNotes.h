// What comes with a packet besides its bytes. A decoder hands it on with the pictures that were coded in the packet, so
// that nobody has to find it again by a time, which may occur twice.
//
// Immutable once it is attached to a packet. Callers may derive from it to add facts of their own.
#pragma once

#include <memory>
#include <utility>

namespace NmMediaProcessing {

class CmPrivacyMaskGridDefinition;
using CmSharedMaskGrid = std::shared_ptr<const CmPrivacyMaskGridDefinition>;

struct SmPacketNotes {
    SmPacketNotes() = default;
    explicit SmPacketNotes(CmSharedMaskGrid grid) : mask(std::move(grid)) {}
    virtual ~SmPacketNotes() = default;

    CmSharedMaskGrid mask;     // What is hidden in the pictures of the packet. Null if nothing is.
    bool followsLoss = false;  // Packets on which this one may depend have been dropped.
};
using CmSharedNotes = std::shared_ptr<const SmPacketNotes>;

}  // namespace NmMediaProcessing
