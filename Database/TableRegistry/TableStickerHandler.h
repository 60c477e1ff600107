// The stickers of one table. A sticker is a named lock on a time slice, which keeps retention away from the archives
// that overlap it. The engine stores the stickers. Their ids are compared ignoring case.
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
    using CmSlicesById = std::map<NmCommon::cistring_t, CmTimeSlice>;

    // Throws if the sticker ends before it begins.
    static void ValidateSticker(const SmSticker& sticker);

    void CreateSticker(const SmSticker& sticker);
    void UpdateSticker(const SmSticker& sticker);
    void DeleteSticker(const std::string& id);
    // Replaces all stickers.
    void SetStickers(const std::list<SmSticker>& stickers);
    // Adds the other's stickers, and replaces those that have the same ids.
    void AddStickers(const TableStickerHandler& other) {
        for (const auto& [id, slice] : other.mSlices) mSlices[id] = slice;
    }

    bool HasStickers() const { return !mSlices.empty(); }
    bool HasSticker(const std::string& id) const { return mSlices.contains(id); }
    const CmSlicesById& GetTimeSlices() const { return mSlices; }
    CmTimeSlice GetStickerTimeSlice(const std::string& id) const;
    // Returns the time that the stickers and the other slices lock, as sorted slices that share no instant.
    std::vector<CmTimeSlice> GetMergedTimeSlices(std::vector<CmTimeSlice> others = {}) const;

private:
    CmSlicesById mSlices;
};

}  // namespace NmDatabase
