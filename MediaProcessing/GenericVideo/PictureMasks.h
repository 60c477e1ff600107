// Decides which privacy mask covers a decoded picture. Every decoder has one, and nothing else in the library decides
// it.
//
// A picture has the mask of the packet in which it was coded. If that hides nothing, it has the mask of the packet
// whose time it bears, which is another one in streams with B pictures.
//
// A damaged picture may show parts of earlier ones, because codecs fill in what is missing. So it also has the masks of
// all packets from which it may have been filled, and so have the pictures after it, up to the next sound key frame. If
// the camera has been turned in between, the whole picture is hidden.
//
// Not thread-safe.
#pragma once

#include <cstdint>
#include <deque>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

namespace NmMediaProcessing {

class CmPictureMasks {
public:
    // Call this once for each packet, before it is decoded. Returns a number for Describe.
    std::uint64_t Add(const CmRawVideoByteDataAccess& packet, CmSharedNotes notes);
    // The latest packet could not be decoded.
    void NoteDamage() { mPackets.back().isDamaged = true; }
    // Gives a picture that was coded in the packet with that number its mask and the packet's notes.
    void Describe(std::uint64_t number, CmDxSurface& picture);
    // Gives all packets up to now this mask.
    void Replace(const CmSharedMaskGrid& mask);

private:
    struct SmPacket {
        NmTimeStamp::CmTimeStamp time;
        bool isKeyFrame;
        bool isDamaged;  // Or it depends on a packet that is.
        std::uint32_t orientation;
        CmSharedMaskGrid mask;
        CmSharedNotes notes;  // They may hold the whole packet, so they are kept no longer than necessary.
    };
    using CmPackets = std::deque<SmPacket>;

    CmSharedMaskGrid FindOwnMask(const SmPacket& own, NmTimeStamp::CmTimeStamp pictureTime) const;
    // Returns everything that was hidden in the pictures from which that of a damaged packet may have been filled.
    CmSharedMaskGrid FindEarlierMasks(CmPackets::const_iterator own) const;

    CmPackets mPackets;  // The latest ones. The last of them has mLastNumber.
    std::uint64_t mLastNumber = 0;
    std::uint64_t mDescribed = 0;  // The packet of the latest picture.
    std::int32_t mLastSequenceNumber = 0;
    CmSharedMaskGrid mOlder;  // What the packets before them have hidden, beginning with a sound key frame.
    SmSurfaceSize mSize;      // Of the latest picture.
};

}  // namespace NmMediaProcessing
