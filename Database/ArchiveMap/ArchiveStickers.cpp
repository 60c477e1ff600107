// The sticker operations of CmArchiveMap.
#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>
#include <iterator>

#include "Database/Errors/DatabaseError.h"
#include "Database/Table/Table.h"
#include "Primitives/GUID/GUID.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

void CmArchiveMap::UpdateLock(const CmTableArchiveMap& live, SmArchiveTable& archive) {
    const auto first =
        std::partition_point(live.lockedSlices.begin(), live.lockedSlices.end(),
                             [&](const CmTimeSlice& slice) { return slice.GetEnd() < archive.slice.GetBegin(); });
    archive.locked =
        first != live.lockedSlices.end() && first->Overlaps(archive.slice) && !mGivenUpBanks.contains(archive.bank);
    archive.table->SetLocked(archive.locked);  // SetLocked only marks the table and takes no mutex.
}

const CmArchiveMap::CmTimeSlice* CmArchiveMap::FindSticker(const CmStickerKey& key) const {
    const TableStickerHandler::CmSlicesById& slices = FindLiveTable(key.first.GetText()).stickers.GetTimeSlices();
    const auto found = slices.find(key.second);
    return found == slices.end() ? nullptr : &found->second;
}

void CmArchiveMap::UpdateLocks(CmTableArchiveMap& live) {
    UpdateLocks(live, {CmTimeStamp(NmTimeStamp::SmStampKind::Minimum), CmTimeStamp(NmTimeStamp::SmStampKind::Maximum)});
}

void CmArchiveMap::UpdateLocks(CmTableArchiveMap& live, const CmTimeSlice& changed) {
    CmSlices inherited;
    for (const CmStickerKey& key : live.inheritedStickers)
        if (const CmTimeSlice* const slice = FindSticker(key)) inherited.push_back(*slice);
    live.lockedSlices = live.stickers.GetMergedTimeSlices(std::move(inherited));
    for (SmArchiveTable* const archive : live.timeline.GetOverlapping(changed)) UpdateLock(live, *archive);
}

void CmArchiveMap::Inherit(const std::string& liveName, const CmStickerKey& key) {
    mLiveTables[liveName].inheritedStickers.insert(key);
    mHeirs[key.first.GetText()].insert(liveName);
}

void CmArchiveMap::InheritStickers(const std::string& liveName, const std::string& previousLiveName,
                                   const CmTimeSlice& slice) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableArchiveMap& live = mLiveTables[liveName];
    const CmTableArchiveMap& previous = FindLiveTable(previousLiveName);
    const std::size_t before = live.inheritedStickers.size();
    for (const auto& [id, locked] : previous.stickers.GetTimeSlices())
        if (locked.Overlaps(slice)) Inherit(liveName, {previousLiveName, id});
    for (const CmStickerKey& key : previous.inheritedStickers) {
        const CmTimeSlice* const locked = FindSticker(key);
        if (locked != nullptr && locked->Overlaps(slice)) Inherit(liveName, key);
    }
    if (live.inheritedStickers.size() != before) NoteStickerChange();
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
    if (mStickerState == SmStickerState::Replaced) NM_THROW(CmDatabaseError, "SetStickers already called");
    if (stickers.empty()) {
        if (mStickersRequired) NM_THROW(CmDatabaseError, "Stored stickers could not be read, so send all of them");
        if (mStickerVersion.number == 0) mStickerVersion.number = 1;
        mStickersInitialized = true;
        return;
    }
    CmNameMap<std::list<SmSticker>> byTable;
    for (const auto& [liveName, sticker] : stickers) byTable[liveName].push_back(sticker);
    // Each list can be refused, so check all of them before changing the first live table.
    CmNameMap<TableStickerHandler> handlers;
    for (const auto& [liveName, list] : byTable) handlers[liveName].SetStickers(list);
    // The list is complete, but other clients may have created stickers since the start.
    if (mStickerState == SmStickerState::Untouched)
        for (auto& each : mLiveTables) each.second.stickers = {};
    for (const auto& [liveName, handler] : handlers) mLiveTables[liveName].stickers.AddStickers(handler);
    for (auto& each : mLiveTables) UpdateLocks(each.second);
    mStickerState = SmStickerState::Replaced;
    NoteStickerChange();
    mStickersInitialized = true;
}

// --- Storing and restoring ---

void CmArchiveMap::NoteStickerChange() {
    if (mStickerVersion.id.empty()) {
        NmGUID::CmGUID id;
        id.GenerateNew();
        mStickerVersion.id = id.GetAsString();
    }
    ++mStickerVersion.number;
}

SmStickerVersion CmArchiveMap::GetStickerVersion() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mStickerVersion;
}

SmStickerSet CmArchiveMap::GetStickerSet() const {
    const CmScopedCriticalSectionLock lock(mLock);
    SmStickerSet set{mStickerVersion, {}, {}};
    for (const auto& [liveName, live] : mLiveTables) {
        for (const auto& [id, slice] : live.stickers.GetTimeSlices())
            set.stickers.emplace_back(liveName, SmSticker{id.GetText(), slice.GetBegin(), slice.GetEnd()});
        for (const CmStickerKey& key : live.inheritedStickers)
            if (FindSticker(key) != nullptr)
                set.inherited.insert({liveName, key.first.GetText(), key.second.GetText()});
    }
    return set;
}

void CmArchiveMap::RestoreStickers(const SmStickerSet& stored) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (stored.version.id.empty()) {
        if (mStickerVersion.id.empty()) mStickerVersion = stored.version;
        return;
    }
    const bool sameServer = mStickerVersion.id.empty() || mStickerVersion.id == stored.version.id;
    if (mStickerVersion.id == stored.version.id && stored.version.number <= mStickerVersion.number) return;
    if (sameServer && mStickerState == SmStickerState::Untouched) {
        for (auto& each : mLiveTables) {
            each.second.stickers = {};
            each.second.inheritedStickers.clear();
        }
        mStickerVersion = stored.version;
    } else if (sameServer) {
        mStickerVersion.number = stored.version.number + 1;
        // The client has sent all stickers that there are, so the stored ones are out of date.
        if (mStickerState == SmStickerState::Replaced) return;
    } else {
        NoteStickerChange();
    }
    for (const auto& [liveName, sticker] : stored.stickers) {
        TableStickerHandler& handler = mLiveTables[liveName].stickers;
        if (!handler.HasSticker(sticker.id)) handler.CreateSticker(sticker);
    }
    for (const SmInheritedSticker& each : stored.inherited) Inherit(each.liveName, {each.owner, each.id});
    for (auto& each : mLiveTables) UpdateLocks(each.second);
}

bool CmArchiveMap::UseRestoredStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mStickerVersion.number != 0 && !mStickersRequired) mStickersInitialized = true;
    return mStickersInitialized;
}

void CmArchiveMap::RequireStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    mStickersRequired = true;
}

// --- Changing ---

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
    FinishStickerChange(liveName, {sticker.begin, sticker.end});
}

void CmArchiveMap::FinishStickerChange(const std::string& liveName, const CmTimeSlice& changed) {
    if (mStickerState == SmStickerState::Untouched) mStickerState = SmStickerState::Changed;
    NoteStickerChange();
    UpdateLocks(mLiveTables[liveName], changed);
    for (const std::string& heir : mHeirs[liveName]) UpdateLocks(mLiveTables[heir], changed);
}

void CmArchiveMap::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    TableStickerHandler& stickers = mLiveTables[liveName].stickers;
    const CmTimeSlice before =
        stickers.HasSticker(sticker.id) ? stickers.GetStickerTimeSlice(sticker.id) : CmTimeSlice();
    stickers.UpdateSticker(sticker);
    FinishStickerChange(liveName, before.Unite({sticker.begin, sticker.end}));
}

void CmArchiveMap::DeleteSticker(const std::string& liveName, const std::string& id) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    TableStickerHandler& stickers = mLiveTables[liveName].stickers;
    const CmTimeSlice before = stickers.HasSticker(id) ? stickers.GetStickerTimeSlice(id) : CmTimeSlice();
    stickers.DeleteSticker(id);
    FinishStickerChange(liveName, before);
}

std::int64_t CmArchiveMap::GetStickerSize(const std::string& liveName, const std::string& id) const {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    const CmTimeSlice slice = FindLiveTable(liveName).stickers.GetStickerTimeSlice(id);
    CmNameSet liveTables{liveName};
    if (const auto heirs = mHeirs.find(liveName); heirs != mHeirs.end())
        for (const std::string& heir : heirs->second)
            if (FindLiveTable(heir).inheritedStickers.contains({liveName, id})) liveTables.insert(heir);
    std::uint64_t size = 0;
    for (const std::string& name : liveTables)
        for (const SmArchiveTable* const archive : FindLiveTable(name).timeline.GetOverlapping(slice))
            size += archive->size;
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
