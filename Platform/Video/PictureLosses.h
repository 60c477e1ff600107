// Notices which parts of a decoded picture are missing, and fills them with those of the picture before it.
//
// After a loss, a codec can put hidden parts of earlier pictures anywhere, up to the next complete key picture. They
// are therefore erased from all pictures to which later ones can refer, and from each new one.
//
// libavcodec does not say which parts have never arrived, so each block of a frame is marked before it is decoded, and
// Complete looks for the marks that are left. It must run before libavcodec gets the next packet, which rules out
// threads that work on several pictures.
#pragma once

#include <limits>
#include <span>
#include <vector>

#include "Platform/Video/LibavFrames.h"
#include "Platform/Video/PictureTimes.h"
#include "Platform/Video/VideoEngine.h"

namespace NmPlatform {

void PaintBlack(const AVFrame& frame);

// Not thread-safe.
class CmPictureLosses {
public:
    using Id = CmPictureTimes::Id;

    CmPictureLosses(SmCodec codec, const SmEngineOptions& options);

    // Call this before each packet with what it hides, and whether no part of its picture can be in the wrong place if
    // data is missing.
    void BeginPacket(CmSharedHiddenCells hidden, bool staysInPlace);
    // Call this for each frame that libavcodec allocates for the packet. Returns false without memory.
    bool AddFrame(const AVFrame& frame, const AVCodecContext& context);
    // Only for H.265. The results are those of libavcodec's decoding functions.
    void BeginSlice();
    void EndSlice(std::span<const int> results);
    // Returns whether the packet's picture is complete and differs from the last one of the other object.
    bool IsCompleteAndNotLatestOf(const CmPictureLosses& other) const;
    // Fills what is missing of the packet's picture, if it has one. An invalid one may show what has arrived in the
    // wrong place.
    void Complete(Id packet, bool isKey, bool isInvalid);

    // Something is lost to which later pictures may refer.
    void NoteLoss();
    // No picture may take parts from those before this call.
    void DropLatest() {
        mLatest.reset();
        mCompleteKey = 0;
    }

    bool HasHidden() const { return mHasHidden; }
    bool HasCompleteKey() const { return mCompleteKey != 0; }
    // See SmPicture::damaged.
    bool IsInIncompleteGroup(Id picture) const {
        return mIncompleteKey <= picture && (mCompleteKey <= mIncompleteKey || picture < mCompleteKey);
    }

private:
    struct SmHeld {
        Owned<AVFrame> frame;
        CmSharedHiddenCells hidden;
        bool isMissing;  // A reference of the current H.265 picture, which libavcodec paints gray.
    };

    const SmCodec mCodec;
    const SmEngineOptions mOptions;
    std::vector<SmHeld> mHeld;           // The frames to which libavcodec may still refer.
    const AVFrame* mDecoding = nullptr;  // The picture that is being decoded.
    bool mHasInvalidSlice = false;       // That picture.
    Owned<AVFrame> mLatest;              // The one before it.
    CmSharedHiddenCells mHidden;         // Those of the current packet.
    bool mStaysInPlace = false;          // The current picture. See BeginPacket.
    bool mHasHidden = false;             // In any packet until now.
    bool mErases = false;                // Something has been lost since the last complete key picture.
    // The first incomplete one since the last complete one, and the first complete one behind it.
    Id mIncompleteKey = std::numeric_limits<Id>::max(), mCompleteKey = 0;
};

}  // namespace NmPlatform
