// Decides which privacy mask covers a decoded picture. Every decoder has one, and nothing else in the library decides
// it.
//
// A picture has the mask of the packet in which it was coded. If that hides nothing, it has the mask of the packet
// whose time it bears, which is another one in streams with B pictures.
//
// After a loss, a codec can put hidden parts of earlier pictures anywhere, up to the next sound key frame. The software
// decoders are told of it and erase those parts from the pictures that they keep. With any other decoder, the pictures
// are then hidden as a whole if anything has ever been hidden.
//
// Not thread-safe.
#pragma once

#include <cstdint>
#include <deque>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericVideo/DecodedFrameTracker.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"

namespace NmMediaProcessing {

class CmPictureMasks {
public:
    // Returns whether packets are missing between the last one that was added and this one.
    bool IsGapBefore(const CmRawVideoByteDataAccess& packet) const;
    // Call this once for each packet, before it is decoded. Returns a number for Describe.
    std::uint64_t Add(const CmRawVideoByteDataAccess& packet, CmSharedNotes notes);
    // Tells the decoder what the latest packet hides, and for its first picture whether anything was lost before it.
    void PrepareDecoding(const SmDecodedFrameInfo& packet, bool isFirstPicture, SmFrameInfo& input);
    // The pictures will get this mask after they have been delivered. It is not in their description, but erased too.
    void SetMaskDrawnLater(CmSharedMaskGrid mask);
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
        bool followsLoss;
        bool isDamaged;  // This packet, or one on which it depends, or that was lost.
        CmSharedMaskGrid mask;
        CmSharedNotes notes;  // They may hold the whole packet, so they are kept no longer than necessary.
    };

    struct SmMasksOfPicture {
        CmSharedMaskGrid own, drawnLater;
        SmImageOrientation orientation;
        bool fieldsAreStacked = false;
        bool operator==(const SmMasksOfPicture&) const = default;
    };

    CmSharedMaskGrid FindOwnMask(const SmPacket& own, NmTimeStamp::CmTimeStamp pictureTime) const;

    std::deque<SmPacket> mPackets;  // The latest ones. The last of them has mLastNumber.
    std::uint64_t mLastNumber = 0;
    std::uint64_t mDescribed = 0;  // The packet of the latest picture.
    std::int32_t mLastSequenceNumber = 0;
    bool mHasHidden = false;  // Until now, in any packet or by a stage outside.

    CmSharedMaskGrid mDrawnLater;

    // What the decoder is told, and what it was made from.
    std::shared_ptr<const NmPlatform::SmHiddenCells> mHidden;
    SmMasksOfPicture mHiddenMasks;
};

}  // namespace NmMediaProcessing
