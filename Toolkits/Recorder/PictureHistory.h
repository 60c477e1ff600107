// Recognizes pictures that a source delivers again. After a reconnection, cameras and forks repeat at least their
// current group of pictures, which may have been cut short the first time.
//
// A repetition begins with a key frame and has the same packets in the same order. Pictures are compared by a hash of
// their header, with its times and sequence number, and of the end of their payload. Cameras with a buffer of their own
// repeat many minutes. Of groups that long ago, only the key frame is compared, and the pictures after it are counted.
//
// Not thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

namespace NmToolkit {

enum class SmPictureMatch {
    New,
    Known,
    Resumed,  // The first new picture after a repetition up to the latest known one. Nothing is missing between them.
    Skipped   // A picture that was missing the first time. Its place is taken.
};

class CmPictureHistory {
public:
    // A picture is forgotten when its group is marked as lost.
    using CmIsLost = std::shared_ptr<const bool>;

    SmPictureMatch Find(const NmMediaProcessing::SmStreamPacketHeader& picture);
    void Add(const NmMediaProcessing::SmStreamPacketHeader& picture, CmIsLost isLost);
    // Returns whether the latest picture was a repeated one.
    bool IsRepeating() const { return mNext.has_value(); }

private:
    struct SmPicture {
        std::size_t hash;
        CmIsLost isLost;
    };

    struct SmGroup {
        std::size_t keyFrameHash, pictures;
    };

    bool IsInEarlierGroup(const NmMediaProcessing::SmStreamPacketHeader& picture);
    void DropFirst();
    std::optional<std::size_t> FindFrom(std::size_t first, std::size_t hash) const;

    std::deque<SmGroup> mEarlierGroups;  // They end before mPictures, or continue there.
    std::size_t mLeftInGroup = 0;        // Pictures in the earlier group that is being repeated.
    std::deque<SmPicture> mPictures;
    NmTimeStamp::CmTimeStamp mLatestTime{NmTimeStamp::SmStampKind::Minimum};
    std::optional<std::size_t> mNext;  // The position of the next picture during a repetition.
};

}  // namespace NmToolkit
