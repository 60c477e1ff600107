// Tells which H.265 pictures were not decoded completely. libavcodec delivers them like all others.
//
// A picture consists of blocks, which its slices hold in order. For each slice that libavcodec decodes it returns the
// number of blocks up to the slice's end, or an error. The last slice of a whole picture therefore gives the number of
// all blocks, and no other slice does.
//
// Thread-safe. Only AddPicture allocates memory, so the other functions may be called from inside libavcodec.
#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "Platform/Video/PictureTimes.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmPlatform {

class CmSliceResults {
public:
    using Id = CmPictureTimes::Id;

    // Call this before the picture is decoded. Ids rise.
    void AddPicture(Id id, int blocks);
    // Takes the results of one slice. A slice that several threads decode has one for each row, and only the last row
    // of the picture gives a number of blocks.
    void NoteSlice(Id id, std::span<const int> results);
    void NoteMissingReference(Id id);
    // Returns how many blocks were decoded from the start of the picture. That is the number of all blocks unless the
    // data ended too early.
    int GetDecodedBlocks(Id id);
    // Returns false for an unknown id.
    bool IsDamaged(Id id);
    void Clear();

private:
    struct SmPicture {
        Id id;
        int blocks;
        int decoded;
        bool damaged;
    };

    // Returns null for an unknown id.
    SmPicture* Find(Id id) NM_REQUIRES(mSection);

    NmThread::CmCriticalSection mSection{"CmSliceResults"};
    std::deque<SmPicture> mPictures NM_GUARDED_BY(mSection);
};

}  // namespace NmPlatform
