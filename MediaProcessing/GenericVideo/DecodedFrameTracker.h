// Remembers what only a packet's header knows until the packet's picture leaves the decoder.
//
// Decoders delay and reorder pictures and carry only a small number through: the tag that this class issues. Tags run
// from 1 to LastTag and then start again, so the table is bounded. Not thread-safe.
#pragma once

#include <cstdint>
#include <map>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/Image/ImageAttributes.h"

namespace NmMediaProcessing {

struct SmDecodedFrameInfo {
    SmImageOrientation orientation;
    SmInterlacing interlacing = SmInterlacing::Progressive;
    NmTimeStamp::CmTimeStamp packetTime;  // The packet's first time.
    std::uint64_t packetNumber = 0;       // See CmPictureMasks.
};

class CmDecodedFrameTracker {
public:
    static constexpr std::int32_t LastTag = 10000;

    std::int32_t Add(const CmRawVideoByteDataAccess& packet, std::uint64_t packetNumber = 0);
    // Issues a tag for a further picture of the last packet. If that packet is forgotten, returns the last tag again.
    std::int32_t AddRepeat();
    // Adds the packet's orientation to that of the attributes, and sets their interlacing if the packet has any.
    // Without it the decoder's value stays, because many cameras leave the packet's flag out. For a key picture, the
    // older half of the tag cycle is forgotten. Returns false, and changes nothing, for an unknown tag.
    bool Lookup(std::int32_t tag, CmStandardImageAttributes& attributes);
    // Returns null for an unknown tag.
    const SmDecodedFrameInfo* Find(std::int32_t tag) const;
    // Includes both ends.
    void EraseRange(std::int32_t first, std::int32_t last);
    void Reset();

private:
    std::int32_t Issue(SmDecodedFrameInfo info);

    std::map<std::int32_t, SmDecodedFrameInfo> mEntries;
    std::int32_t mLastTag = 0;
};

}  // namespace NmMediaProcessing
