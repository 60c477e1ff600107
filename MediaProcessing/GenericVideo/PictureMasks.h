// Decides which privacy mask covers a decoded picture. Every decoder has one, and nothing else in the library decides
// it.
//
// A picture has the mask of the packet in which it was coded. If that hides nothing, it has the mask of the packet
// whose time it bears, which is another one in streams with B pictures.
//
// What is missing in a picture is filled from earlier ones, up to the next sound key frame. Where packets were lost,
// such a picture is hidden as a whole if its mask differs from those of the pictures from which it may have been
// filled, or lies over them in another way. Where data is corrupt, or parameter sets were lost, a codec may also put
// the hidden parts somewhere else, so the picture is hidden as a whole if there is any mask.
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
    void NoteDamage() { mPackets.back().damage = SmDamage::Corrupt; }
    // Gives a picture that was coded in the packet with that number its mask and the packet's notes.
    void Describe(std::uint64_t number, CmDxSurface& picture);
    // Gives all packets up to now this mask.
    void Replace(const CmSharedMaskGrid& mask);

private:
    enum class SmDamage { None, Lost, Corrupt };
    struct SmPacket {
        bool IsSoundKeyFrame() const { return isKeyFrame && damage == SmDamage::None; }

        NmTimeStamp::CmTimeStamp time;
        bool isKeyFrame;
        SmDamage damage;  // This packet's, or that of one on which it depends.
        std::uint32_t orientation;
        CmSharedMaskGrid mask;
        CmSharedNotes notes;  // They may hold the whole packet, so they are kept no longer than necessary.
    };
    using CmPackets = std::deque<SmPacket>;

    CmSharedMaskGrid FindOwnMask(const SmPacket& own, NmTimeStamp::CmTimeStamp pictureTime) const;
    // Returns what hides everything that was hidden in the pictures from which that of a damaged packet may be filled.
    CmSharedMaskGrid FindEarlierMasks(CmPackets::const_iterator own) const;

    CmPackets mPackets;  // The latest ones. The last of them has mLastNumber.
    std::uint64_t mLastNumber = 0;
    std::uint64_t mDescribed = 0;  // The packet of the latest picture.
    std::int32_t mLastSequenceNumber = 0;
    CmSharedMaskGrid mOlder;  // What the packets before them have hidden, beginning with a sound key frame.
    SmSurfaceSize mSize;      // The latest picture's.
};

}  // namespace NmMediaProcessing
