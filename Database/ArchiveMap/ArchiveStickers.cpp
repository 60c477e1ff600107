// The sticker operations of CmArchiveMap.
#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>

#include "Database/Errors/DatabaseError.h"
#include "Database/Table/Table.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

void CmArchiveMap::UpdateLock(const CmTableArchiveMap& live, SmArchiveTable& archive) {
    const auto first =
        std::partition_point(live.lockedSlices.begin(), live.lockedSlices.end(),
                             [&](const CmTimeSlice& slice) { return slice.GetEnd() < archive.slice.GetBegin(); });
    archive.locked = first != live.lockedSlices.end() && first->Overlaps(archive.slice);
    archive.table->SetLocked(archive.locked);  // SetLocked only marks the table and takes no mutex.
}

void CmArchiveMap::UpdateLocks(CmTableArchiveMap& live) {
    live.lockedSlices = live.stickers.GetMergedTimeSlices();
    for (SmArchiveTable* const archive : live.timeline.GetAll()) UpdateLock(live, *archive);
}

void CmArchiveMap::CheckStickersInitialized() const {
    if (!mStickersInitialized) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
}

void CmArchiveMap::CheckLiveTableExists(const std::string& liveName) const {
    CheckStickersInitialized();
    if (!mLiveTables.contains(liveName)) NM_THROW(CmDatabaseError, "FindExistingLiveTable did not find " + liveName);
}

void CmArchiveMap::SetStickers(const CmStickerList& stickers) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mStickersInitialized) NM_THROW(CmDatabaseError, "SetStickers already called");
    CmNameMap<std::list<SmSticker>> byTable;
    for (const auto& [liveName, sticker] : stickers) byTable[liveName].push_back(sticker);
    // Each list can be refused, so check all of them before changing the first live table.
    CmNameMap<TableStickerHandler> handlers;
    for (const auto& [liveName, list] : byTable) handlers[liveName].SetStickers(list);
    for (auto& [liveName, handler] : handlers) {
        CmTableArchiveMap& live = mLiveTables[liveName];
        live.stickers = std::move(handler);
        UpdateLocks(live);
    }
    mStickersInitialized = true;
}

void CmArchiveMap::CreateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckStickersInitialized();
    CmTableArchiveMap& live = mLiveTables[liveName];
    live.stickers.CreateSticker(sticker);
    UpdateLocks(live);
}

void CmArchiveMap::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    CmTableArchiveMap& live = mLiveTables[liveName];
    live.stickers.UpdateSticker(sticker);
    UpdateLocks(live);
}

void CmArchiveMap::DeleteSticker(const std::string& liveName, const std::string& id) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    CmTableArchiveMap& live = mLiveTables[liveName];
    live.stickers.DeleteSticker(id);
    UpdateLocks(live);
}

std::int64_t CmArchiveMap::GetStickerSize(const std::string& liveName, const std::string& id) const {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    const CmTableArchiveMap& live = FindLiveTable(liveName);
    std::uint64_t size = 0;
    for (const SmArchiveTable* const archive : live.timeline.GetOverlapping(live.stickers.GetStickerTimeSlice(id)))
        size += archive->size;
    return static_cast<std::int64_t>(size);
}

bool CmArchiveMap::HasStickerInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return FindLiveTable(liveName).stickers.IsTimeSliceLocked(slice);
}

}  // namespace NmDatabase
