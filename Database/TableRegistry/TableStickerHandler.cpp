#include "Database/TableRegistry/TableStickerHandler.h"

#include <algorithm>
#include <utility>

#include "Database/Errors/DatabaseError.h"

using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {

void TableStickerHandler::ValidateSticker(const SmSticker& sticker) {
    if (sticker.end < sticker.begin)
        NM_THROW(CmDatabaseError, "Sticker is not valid, the end time is before the begin time");
}

void TableStickerHandler::CreateSticker(const SmSticker& sticker) {
    ValidateSticker(sticker);
    if (!mSlices.try_emplace(sticker.id, sticker.begin, sticker.end).second)
        NM_THROW(CmDatabaseError, "Error creating sticker!. Specified sticker id already exists.");
}

void TableStickerHandler::UpdateSticker(const SmSticker& sticker) {
    ValidateSticker(sticker);
    const auto found = mSlices.find(sticker.id);
    if (found == mSlices.end()) NM_THROW(CmDatabaseError, "Error updating sticker!. Sticker id does not exist.");
    found->second = {sticker.begin, sticker.end};
}

void TableStickerHandler::DeleteSticker(const std::string& id) {
    if (mSlices.erase(id) == 0)
        NM_THROW(CmDatabaseError, "Error deleting sticker!. Specified sticker id does not exist.");
}

void TableStickerHandler::SetStickers(const std::list<SmSticker>& stickers) {
    decltype(mSlices) slices;
    for (const SmSticker& sticker : stickers)
        if (!slices.try_emplace(sticker.id, sticker.begin, sticker.end).second)
            NM_THROW(CmDatabaseError, "Stickers contain duplicate IDs");
    for (const SmSticker& sticker : stickers) ValidateSticker(sticker);
    mSlices.swap(slices);
}

CmTimeSlice TableStickerHandler::GetStickerTimeSlice(const std::string& id) const {
    const auto found = mSlices.find(id);
    if (found == mSlices.end())
        NM_THROW(CmDatabaseError, "Error getting sticker timeslice!. Specified sticker id does not exist.");
    return found->second;
}

std::vector<CmTimeSlice> TableStickerHandler::GetMergedTimeSlices(std::vector<CmTimeSlice> others) const {
    std::vector<CmTimeSlice> sorted = std::move(others);
    sorted.reserve(sorted.size() + mSlices.size());
    for (const auto& [id, slice] : mSlices) sorted.push_back(slice);
    std::sort(sorted.begin(), sorted.end());

    std::vector<CmTimeSlice> merged;
    for (const CmTimeSlice& slice : sorted) {
        if (!merged.empty() && merged.back().Overlaps(slice))
            merged.back() = merged.back().Unite(slice);
        else
            merged.push_back(slice);
    }
    return merged;
}

}  // namespace NmDatabase
