// The sticker operations of CmArchiveMap.
#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>
#include <iterator>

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

const CmArchiveMap::CmTimeSlice* CmArchiveMap::FindSticker(const CmStickerKey& key) const {
    const TableStickerHandler::CmSlicesById& slices = FindLiveTable(key.first.GetText()).stickers.GetTimeSlices();
    const auto found = slices.find(key.second);
    return found == slices.end() ? nullptr : &found->second;
}

void CmArchiveMap::UpdateLocks(CmTableArchiveMap& live) {
    CmSlices inherited;
    for (const CmStickerKey& key : live.inheritedStickers)
        if (const CmTimeSlice* const slice = FindSticker(key)) inherited.push_back(*slice);
    live.lockedSlices = live.stickers.GetMergedTimeSlices(std::move(inherited));
    for (SmArchiveTable* const archive : live.timeline.GetAll()) UpdateLock(live, *archive);
}

void CmArchiveMap::UpdateLocksOf(const std::string& liveName) {
    const CmTableArchiveMap* const changed = &FindLiveTable(liveName);
    for (auto& [name, live] : mLiveTables) {
        const bool inherits = std::any_of(live.inheritedStickers.begin(), live.inheritedStickers.end(),
                                          [&](const CmStickerKey& key) { return key.first == liveName; });
        if (&live == changed || inherits) UpdateLocks(live);
    }
}

void CmArchiveMap::InheritStickers(const std::string& liveName, const std::string& previousLiveName,
                                   const CmTimeSlice& slice) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableArchiveMap& live = mLiveTables[liveName];
    const CmTableArchiveMap& previous = FindLiveTable(previousLiveName);
    for (const auto& [id, locked] : previous.stickers.GetTimeSlices())
        if (locked.Overlaps(slice)) live.inheritedStickers.emplace(previousLiveName, id);
    for (const CmStickerKey& key : previous.inheritedStickers) {
        const CmTimeSlice* const locked = FindSticker(key);
        if (locked != nullptr && locked->Overlaps(slice)) live.inheritedStickers.insert(key);
    }
    UpdateLocks(live);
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
        mLiveTables[liveName].stickers = std::move(handler);
        UpdateLocksOf(liveName);
    }
    mStickersInitialized = true;
}

void CmArchiveMap::CreateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckStickersInitialized();
    CmTableArchiveMap& live = mLiveTables[liveName];
    live.stickers.CreateSticker(sticker);
    // A client that creates an inherited sticker anew will delete it under the new name only.
    for (auto each = live.inheritedStickers.begin(); each != live.inheritedStickers.end();) {
        const CmTimeSlice* const old = FindSticker(*each);
        const bool covered = old == nullptr || (sticker.begin <= old->GetBegin() && old->GetEnd() <= sticker.end);
        each = each->second == sticker.id && covered ? live.inheritedStickers.erase(each) : std::next(each);
    }
    UpdateLocksOf(liveName);
}

void CmArchiveMap::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    mLiveTables[liveName].stickers.UpdateSticker(sticker);
    UpdateLocksOf(liveName);
}

void CmArchiveMap::DeleteSticker(const std::string& liveName, const std::string& id) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    mLiveTables[liveName].stickers.DeleteSticker(id);
    UpdateLocksOf(liveName);
}

std::int64_t CmArchiveMap::GetStickerSize(const std::string& liveName, const std::string& id) const {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    const CmTableArchiveMap& owner = FindLiveTable(liveName);
    const CmTimeSlice slice = owner.stickers.GetStickerTimeSlice(id);
    std::uint64_t size = 0;
    for (const auto& [name, live] : mLiveTables) {
        if (&live != &owner && !live.inheritedStickers.contains({liveName, id})) continue;
        for (const SmArchiveTable* const archive : live.timeline.GetOverlapping(slice)) size += archive->size;
    }
    return static_cast<std::int64_t>(size);
}

bool CmArchiveMap::HasStickerInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return FindLiveTable(liveName).stickers.IsTimeSliceLocked(slice);
}

bool CmArchiveMap::IsLocked(const CmTable& table) const {
    if (!table.IsLiveTable()) return table.IsLocked();
    return !table.IsEmpty() && HasStickerInTimeSlice(table.GetName(), table.GetStoredTimeSlice());
}

}  // namespace NmDatabase
