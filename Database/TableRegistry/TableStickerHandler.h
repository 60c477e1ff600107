// The stickers of one table. A sticker is a named lock on a time slice, which keeps retention away from the archives
// that overlap it. Stickers live in memory only, and their ids are compared ignoring case.
//
// Not thread-safe. A failure throws CmDatabaseError and changes nothing.
#pragma once

#include <list>
#include <map>
#include <string>
#include <vector>

#include "Primitives/Common/Strings.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// Both ends are locked, so equal ends lock one instant.
struct SmSticker {
    std::string id;
    NmTimeStamp::CmTimeStamp begin;
    NmTimeStamp::CmTimeStamp end;
};

class TableStickerHandler {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    // Throws if the sticker ends before it begins.
    static void ValidateSticker(const SmSticker& sticker);

    void CreateSticker(const SmSticker& sticker);
    void UpdateSticker(const SmSticker& sticker);
    void DeleteSticker(const std::string& id);
    // Replaces all stickers.
    void SetStickers(const std::list<SmSticker>& stickers);

    bool HasStickers() const { return !mSlices.empty(); }
    CmTimeSlice GetStickerTimeSlice(const std::string& id) const;
    bool IsTimeSliceLocked(const CmTimeSlice& slice) const;
    // Returns the locked time as sorted slices that share no instant.
    std::vector<CmTimeSlice> GetMergedTimeSlices() const;

private:
    std::map<NmCommon::cistring_t, CmTimeSlice> mSlices;
};

}  // namespace NmDatabase
