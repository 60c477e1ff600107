// Remembers which pictures of a stream are damaged. libavcodec delivers many of them like all others.
//
// A picture consists of parts, which are decoded in order, and is damaged if some of them never were. Pictures that
// refer to a damaged one show its damage too, up to the next intra picture.
//
// Thread-safe. Only AddPicture allocates memory, so the other functions may be called from inside libavcodec. They
// ignore unknown ids.
#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "Platform/Video/PictureTimes.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmPlatform {

class CmPictureDamage {
public:
    using Id = CmPictureTimes::Id;

    // Call this before the picture is decoded. Ids rise in coding order.
    void AddPicture(Id id);
    void NoteDamage(Id id);
    void ExpectParts(Id id, int parts);
    void AddParts(Id id, int parts);
    // H.265: takes the results of one slice. libavcodec returns the number of parts up to the slice's end, or an error.
    // A slice that several threads decode has one result for each row, and only the last row of the picture gives a
    // number.
    void NoteSlice(Id id, std::span<const int> results);
    // Returns how many parts were decoded from the start of the picture.
    int GetDecodedParts(Id id);
    // Call this for each picture in display order. Returns whether it is damaged, or may refer to a damaged one, which
    // can also be one that is shown later.
    bool ShowsDamage(Id id, bool isIntra);
    void Clear();

private:
    struct SmPicture {
        bool IsDamaged() const { return isDamaged || decoded < parts; }

        Id id;
        int parts = 0, decoded = 0;
        bool isDamaged = false;
    };

    // Returns null for an unknown id.
    SmPicture* Find(Id id) NM_REQUIRES(mSection);

    NmThread::CmCriticalSection mSection{"CmPictureDamage"};
    std::deque<SmPicture> mPictures NM_GUARDED_BY(mSection);
    Id mSoundIntra NM_GUARDED_BY(mSection) = 0;  // The latest one.
};

}  // namespace NmPlatform
