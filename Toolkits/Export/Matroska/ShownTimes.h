// Gives the blocks of a video track the times at which their pictures are shown.
//
// Recordings store pictures in decoding order and with rising times. B pictures are shown before the picture that was
// decoded ahead of them, so its block and theirs exchange their times. Some cameras stamp pictures with the time at
// which they are shown. As that time falls at a B picture, such a recording has each B picture one millisecond after
// the picture before it (see MediaProcessing/GenericByteData/RisingTime.h). These are spread evenly again.
//
// A block keeps its address from Add until its time is final. Not thread-safe.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "Toolkits/Export/Matroska/MatroskaEmitter.h"

namespace NmToolkit {

class CmShownTimes {
public:
    // Adds the next block in decoding order, with its recorded time. A key frame begins a group of pictures. The order
    // is that of CmPictureOrder. It is nothing if that is not known, and for pictures that were decoded, which come in
    // the order in which they are shown.
    void Add(SmBlock& block, std::optional<std::int64_t> order);
    // Must be called after the last block of a group, unless a key frame follows.
    void EndGroup();
    // Returns how many of the blocks that were added last may still change their times.
    std::size_t CountOpenBlocks() const { return mRun.size(); }

private:
    struct SmPicture {
        SmBlock* block;
        std::int64_t order;
    };

    // A picture and the B pictures that were decoded after it and are shown before it.
    std::vector<SmPicture> mRun;
    std::optional<std::int64_t> mLastTime;  // When the last picture before this run is shown.
};

}  // namespace NmToolkit
