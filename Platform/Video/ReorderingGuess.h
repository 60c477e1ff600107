// Guesses whether an H.264 stream reorders its pictures. Many streams do not announce how far they do. libavcodec then
// learns it from the pictures, and loses some meanwhile. It can also hold back as many pictures as the level allows.
//
// Not thread-safe.
#pragma once

#include "Platform/Video/PictureTimes.h"

namespace NmPlatform {

class CmReorderingGuess {
public:
    explicit CmReorderingGuess(bool mayReorder) : mMayReorder(mayReorder) {}

    // Returns whether the decoder should hold pictures back.
    bool MayReorder() const { return mMayReorder; }
    // Call this for each picture that comes out, with the number of its packet.
    void NoteShown(CmPictureTimes::Id packet) {
        if (packet < mLastShown)
            mIsReordered = true;
        else
            ++mShownInOrder;
        mLastShown = packet;
    }
    // Returns whether the guess has changed. Most streams have no B pictures, and then nothing must be held back.
    bool Update(bool holdsBack) {
        constexpr int enoughPictures = 8;
        const bool mayReorder = mIsReordered || (mMayReorder && mShownInOrder < enoughPictures);
        if (mayReorder == mMayReorder || (mMayReorder && !holdsBack)) return false;
        mMayReorder = mayReorder;
        return true;
    }

private:
    bool mMayReorder;
    bool mIsReordered = false;
    int mShownInOrder = 0;
    CmPictureTimes::Id mLastShown = 0;
};

}  // namespace NmPlatform
