// The sticker operations of CmArchiveMap.
#include "Database/ArchiveMap/ArchiveMap.h"

#include <algorithm>
#include <iterator>

#include "Database/Errors/DatabaseError.h"
#include "Database/Table/Table.h"
#include "Primitives/GUID/GUID.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

// Only one slice needs testing, because the locked slices are sorted and share no instant: the
// first that does not end before the slice begins. With 10-20 and 30-40 locked, a query for 25-35
// skips the first, as 20 < 25, and overlaps the second. A query for 22-28 also lands on 30-40 and
// returns false.
bool CmArchiveMap::IsLocked(const CmTableArchiveMap& live, const CmTimeSlice& slice) {
    const auto first =
        std::partition_point(live.lockedSlices.begin(), live.lockedSlices.end(),
                             [&](const CmTimeSlice& locked) { return locked.GetEnd() < slice.GetBegin(); });
    return first != live.lockedSlices.end() && first->Overlaps(slice);
}

void CmArchiveMap::UpdateLock(const CmTableArchiveMap& live, SmArchiveTable& archive) {
    // An archive in a bank that was given up stays unlocked even under a sticker, because its
    // files are about to be deleted.
    archive.locked = IsLocked(live, archive.slice) && !mGivenUpBanks.contains(archive.bank);
    archive.table->SetLocked(archive.locked);  // SetLocked only marks the table and takes no mutex.
}

// Returns null if the owner no longer has the sticker, which is normal for an inherited key. The
// pointer leads into the owner's handler, so use it only under mLock and before that handler
// changes.
const CmArchiveMap::CmTimeSlice* CmArchiveMap::FindSticker(const CmStickerKey& key) const {
    const TableStickerHandler::CmSlicesById& slices = FindLiveTable(key.first.GetText()).stickers.GetTimeSlices();
    const auto found = slices.find(key.second);
    return found == slices.end() ? nullptr : &found->second;
}

// For changes that are not confined to a known time: every archive of the live table is marked
// anew.
void CmArchiveMap::UpdateLocks(CmTableArchiveMap& live) {
    UpdateLocks(live, {CmTimeStamp(NmTimeStamp::SmStampKind::Minimum), CmTimeStamp(NmTimeStamp::SmStampKind::Maximum)});
}

// The merged slices are rebuilt in full, but only archives that overlap `changed` are marked
// again. The caller must therefore pass a range that covers the sticker's old and new time, or
// archives outside it keep a stale mark.
void CmArchiveMap::UpdateLocks(CmTableArchiveMap& live, const CmTimeSlice& changed) {
    CmSlices inherited;
    // An inherited sticker is stored as a key and looked up each time, so a change by its owner
    // takes effect here without copying. Keys of deleted stickers add nothing.
    for (const CmStickerKey& key : live.inheritedStickers)
        if (const CmTimeSlice* const slice = FindSticker(key)) inherited.push_back(*slice);
    live.lockedSlices = live.stickers.GetMergedTimeSlices(std::move(inherited));
    for (SmArchiveTable* const archive : live.timeline.GetOverlapping(changed)) UpdateLock(live, *archive);
}

// Keeps both directions in step: the heir knows its keys, and mHeirs leads from the owner to the
// live tables that must follow its changes. Locks are not updated, so the caller must call
// UpdateLocks afterwards.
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
    // Stickers that the previous table had itself inherited are passed on under their first owner.
    // If A's sticker went to B and now goes to C, C refers to A directly, so a change at A reaches
    // C without going through B.
    for (const CmStickerKey& key : previous.inheritedStickers) {
        const CmTimeSlice* const locked = FindSticker(key);
        if (locked != nullptr && locked->Overlaps(slice)) Inherit(liveName, key);
    }
    // A repeated call that adds no key leaves the revision alone.
    if (live.inheritedStickers.size() != before) ++mStickerRevision;
    UpdateLocks(live);
}

// The caller holds mLock. The flag is set by SetStickers or UseRestoredStickers, and until then a
// client's changes are refused.
void CmArchiveMap::CheckStickersInitialized() const {
    if (!mStickersInitialized) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
}

void CmArchiveMap::CheckLiveTableExists(const std::string& liveName) const {
    CheckStickersInitialized();
    if (!mLiveTables.contains(liveName)) NM_THROW(CmDatabaseError, "FindExistingLiveTable did not find " + liveName);
}

void CmArchiveMap::SetStickers(const CmStickerList& stickers) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Only a list with stickers leads to this state. After an empty one, a full list is still
    // accepted.
    if (mStickerState == SmStickerState::Replaced) NM_THROW(CmDatabaseError, "SetStickers already called");
    // An empty list deletes nothing: restored stickers stay in force and the map merely becomes
    // initialized. A revision of zero means that stickers were neither set nor restored, so it is
    // raised to show that this is over.
    if (stickers.empty()) {
        if (mStickersRequired) NM_THROW(CmDatabaseError, "Stored stickers could not be read, so send all of them");
        if (mStickerRevision == 0) ++mStickerRevision;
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
        for (auto& [liveName, live] : mLiveTables) {
            // Every old sticker is noted as deleted first. Those that are also in the new list are
            // noted as present again below, so this order must stay. The deletions that remain
            // keep a returning bank from bringing old stickers back.
            for (const auto& [id, slice] : live.stickers.GetTimeSlices())
                NoteStickerChange(liveName, id.GetText(), true);
            live.stickers = {};
        }
    for (const auto& [liveName, handler] : handlers) mLiveTables[liveName].stickers.AddStickers(handler);
    for (const auto& [liveName, sticker] : stickers) NoteStickerChange(liveName, sticker.id, false);
    ForgetOldDeletions();
    // This waits until all handlers are filled, because an heir looks up its stickers in the
    // handler of another live table.
    for (auto& each : mLiveTables) UpdateLocks(each.second);
    mStickerState = SmStickerState::Replaced;
    mStickersInitialized = true;
}

// --- Storing and restoring ---

const std::string& CmArchiveMap::GetStickerRun() const {
    if (mStickerRun.empty()) {
        NmGUID::CmGUID id;
        id.GenerateNew();
        mStickerRun = id.GetAsString();
    }
    return mStickerRun;
}

void CmArchiveMap::NoteStickerChange(const std::string& liveName, const std::string& id, bool deleted) {
    SmStickerChange& change = mStickerChanges[{liveName, id}];
    // A change is later than the one before it, even if the clock was set back.
    const CmTimeStamp next = change.time + CmTimeSpan::FromTicks(1);
    change = {std::max(CmTimeStamp(NmTimeStamp::SmStampKind::Now), next), GetStickerRun(), deleted};
    ++mStickerRevision;
}

// A deletion is of use only until the last bank that still has the sticker is back.
void CmArchiveMap::ForgetOldDeletions() {
    constexpr std::ptrdiff_t mostDeletions = 1000;
    const auto isDeletion = [](const auto& each) { return each.second.deleted; };
    // The pair sorts deletions before existing stickers and then by time, so the oldest deletion
    // is the minimum. With 1003 deletions the surplus is 3 and the three oldest go. With fewer
    // than 1000 it is negative and the loop does not run, which is why the count is signed.
    for (auto surplus = std::ranges::count_if(mStickerChanges, isDeletion) - mostDeletions; surplus > 0; --surplus)
        mStickerChanges.erase(std::ranges::min_element(
            mStickerChanges, {}, [&](const auto& each) { return std::pair(!isDeletion(each), each.second.time); }));
}

std::uint64_t CmArchiveMap::GetStickerRevision() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mStickerRevision;
}

SmStickerSet CmArchiveMap::GetStickerSet() const {
    const CmScopedCriticalSectionLock lock(mLock);
    constexpr std::size_t mostRuns = 1000;
    // Keeps the newest 1000 earlier runs: of 1002, the first two are skipped. Taking the minimum
    // first avoids an unsigned underflow.
    const std::size_t surplus = mStickerRuns.size() - std::min(mStickerRuns.size(), mostRuns);
    SmStickerSet set{{mStickerRuns.begin() + static_cast<std::ptrdiff_t>(surplus), mStickerRuns.end()}, {}, {}};
    // The present run must come last, because RestoreStickers takes the last one as the run that
    // wrote the list.
    set.runs.push_back(GetStickerRun());
    // Goes through the changes and not the stickers, so that deletions are stored too. They have
    // no slice, and their times stay at the default.
    for (const auto& [key, change] : mStickerChanges) {
        SmStoredSticker stored{
            key.first.GetText(), {key.second.GetText(), {}, {}}, change.time, change.run, change.deleted};
        if (const CmTimeSlice* const slice = FindSticker(key)) {
            stored.sticker.begin = slice->GetBegin();
            stored.sticker.end = slice->GetEnd();
        }
        set.stickers.push_back(std::move(stored));
    }
    for (const auto& [liveName, live] : mLiveTables)
        for (const CmStickerKey& key : live.inheritedStickers)
            if (FindSticker(key) != nullptr)
                set.inherited.insert({liveName, key.first.GetText(), key.second.GetText()});
    set.deletedCameras = mDeletedCameras;
    return set;
}

void CmArchiveMap::RestoreStickers(const SmStickerSet& stored) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (stored.runs.empty()) return;
    // This comes before the stickers are compared, because ReplacesSticker depends on which runs
    // count as ours. Once the map is initialized, its runs no longer follow those of a bank.
    if (!mStickersInitialized) FollowRuns(stored.runs);
    for (const SmStoredSticker& each : stored.stickers)
        if (ReplacesSticker(each)) RestoreSticker(each);
    // The owner's sticker may be missing here. Such a key locks nothing unless the sticker turns
    // up.
    for (const SmInheritedSticker& each : stored.inherited) Inherit(each.liveName, {each.owner, each.id});
    for (auto& each : mLiveTables) UpdateLocks(each.second);
    // An older list still names cameras that have been deleted from their bank since.
    if (!mStickersInitialized && !mStickerRuns.empty() && stored.runs.back() == mStickerRuns.back())
        mDeletedCameras.insert(stored.deletedCameras.begin(), stored.deletedCameras.end());
    // The clock may have been set back since. What is recorded after the arrival of a bank is newer in any case.
    const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    // Loops over a copy, because the elements of a set cannot be changed in place and are erased
    // and inserted again.
    for (SmDeletedCamera each : std::set(mDeletedCameras)) {
        if (each.time <= now) continue;
        mDeletedCameras.erase(each);
        each.time = now;
        mDeletedCameras.insert(std::move(each));
        ++mStickerRevision;
    }
    // Even a stored list without stickers counts as restored, so that UseRestoredStickers can
    // accept it.
    if (mStickerRevision == 0) ++mStickerRevision;
}

bool CmArchiveMap::IsOurRun(const std::string& run) const {
    return run == mStickerRun || std::ranges::count(mStickerRuns, run) != 0;
}

// Decides whether the bank's history or ours is ahead. If ours is A, B, a list ending in A or B
// changes nothing, while A, B, C continues ours and is adopted. The deleted cameras are then
// cleared, and RestoreStickers takes those of the newer list.
void CmArchiveMap::FollowRuns(const std::vector<std::string>& runs) {
    const auto isAmongThem = [&](const std::string& run) { return std::ranges::count(runs, run) != 0; };
    if (IsOurRun(runs.back())) return;  // The bank was away for a while.
    if (mStickerRuns.empty() || isAmongThem(mStickerRuns.back())) {
        mStickerRuns = runs;  // The others were away.
        mDeletedCameras.clear();
        return;
    }
    // Two servers have used the banks, and nothing tells which of them this one is.
    std::erase_if(mStickerRuns, [&](const std::string& run) { return !isAmongThem(run); });
    BeginStickerRun();
}

// Ends the present run: its id joins the earlier ones, and the next GetStickerRun makes a new one.
// FollowRuns and ForgetDeletedCameras call this with mLock held, so the lock must let its own
// thread enter again.
void CmArchiveMap::BeginStickerRun() {
    const CmScopedCriticalSectionLock lock(mLock);
    mStickerRuns.push_back(GetStickerRun());
    mStickerRun.clear();
    // Never moves back, even if the clock does. NoteDeletedCamera uses it as the lower bound for
    // its times.
    mLastDeparture = std::max(mLastDeparture, CmTimeStamp(NmTimeStamp::SmStampKind::Now));
    if (mStickerRevision != 0) ++mStickerRevision;
}

// Doubt is settled in favour of keeping a sticker. A foreign deletion is ignored, and a foreign
// deletion that is already known gives way to any stored sticker. Otherwise the later change wins.
// At equal times an existing sticker goes on to RestoreSticker, which compares the slices.
bool CmArchiveMap::ReplacesSticker(const SmStoredSticker& stored) const {
    const bool isOurs = IsOurRun(stored.run);
    if (stored.deleted && !isOurs) return false;
    const auto found = mStickerChanges.find({stored.liveName, stored.sticker.id});
    // If the client has sent all stickers, others that this server had stored are out of date.
    if (found == mStickerChanges.end()) return stored.deleted || !isOurs || mStickerState != SmStickerState::Replaced;
    const SmStickerChange& known = found->second;
    return stored.changed > known.time || (stored.changed == known.time && !stored.deleted) ||
           (known.deleted && !IsOurRun(known.run));
}

// Call this only if ReplacesSticker agrees. It leaves the locks to RestoreStickers, which updates
// them once for all stickers.
void CmArchiveMap::RestoreSticker(const SmStoredSticker& stored) {
    TableStickerHandler& stickers = mLiveTables[stored.liveName].stickers;
    SmStickerChange& change = mStickerChanges[{stored.liveName, stored.sticker.id}];
    SmSticker sticker = stored.sticker;
    if (stickers.HasSticker(sticker.id)) {
        const CmTimeSlice ours = stickers.GetStickerTimeSlice(sticker.id), theirs(sticker.begin, sticker.end);
        // Two lists can give the same change different slices. Their union is kept so that neither
        // loses its lock: 10-20 and 15-30 become 10-30. Equal slices return early and do not raise
        // the revision.
        if (!stored.deleted && stored.changed == change.time) {
            if (ours == theirs) return;
            sticker.begin = ours.Unite(theirs).GetBegin();
            sticker.end = ours.Unite(theirs).GetEnd();
        }
        stickers.DeleteSticker(sticker.id);
    }
    if (!stored.deleted) stickers.CreateSticker(sticker);
    // Keeps the stored time and run instead of noting a new change, so that the lists of other
    // banks are still compared with the original one.
    change = {stored.changed, stored.run, stored.deleted};
    ++mStickerRevision;
}

void CmArchiveMap::NoteDeletedCamera(const std::string& camera, const std::string& successor,
                                     const std::vector<std::string>& missingBanks) {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmTimeStamp time = std::max(CmTimeStamp(NmTimeStamp::SmStampKind::Now), mLastDeparture);
    for (SmDeletedCamera each : std::set(mDeletedCameras)) {
        // Follows a chain of successors: if A was handed over to B, and B is now deleted in favour
        // of C, the entry of A must name C.
        if (!NmCommon::EqualsNoCase(each.successor, camera)) continue;
        mDeletedCameras.erase(each);
        each.successor = successor;
        mDeletedCameras.insert(std::move(each));
    }
    for (const std::string& bank : missingBanks) mDeletedCameras.insert({bank, camera, time, successor});
    if (!missingBanks.empty()) ++mStickerRevision;
}

void CmArchiveMap::ForgetDeletedCameras(const std::vector<SmDeletedCamera>& cameras) {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmDeletedCamera& each : cameras) mDeletedCameras.erase(each);
    ++mStickerRevision;
    // With a new run, lists written earlier no longer end in our last run, so RestoreStickers does
    // not take the forgotten cameras back from them.
    BeginStickerRun();
}

void CmArchiveMap::ForgetDeletedCameras(const NmFile::CmDirectory& bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto isThere = [&](const SmDeletedCamera& each) { return NmFile::CmDirectory(each.bank) == bank; };
    if (std::erase_if(mDeletedCameras, isThere) != 0) ++mStickerRevision;
}

std::vector<SmDeletedCamera> CmArchiveMap::GetDeletedCameras(const NmFile::CmDirectory& bank) const {
    std::vector<SmDeletedCamera> cameras;
    const CmScopedCriticalSectionLock lock(mLock);
    // Before initialization the result is empty, because a bank that arrives later can still
    // replace the whole list.
    if (mStickersInitialized)
        std::ranges::copy_if(mDeletedCameras, std::back_inserter(cameras),
                             [&](const SmDeletedCamera& each) { return NmFile::CmDirectory(each.bank) == bank; });
    // A camera can have been handed over to the name of one that was handed over before.
    std::ranges::stable_sort(cameras, {}, &SmDeletedCamera::time);
    return cameras;
}

// Lets the map work without a client's list. Returns false if nothing was restored, or if a
// client's list is awaited or required.
bool CmArchiveMap::UseRestoredStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mStickerRevision != 0 && !mStickersAwaited && !mStickersRequired) mStickersInitialized = true;
    return mStickersInitialized;
}

// Keeps UseRestoredStickers from initializing the map. Any list from the client will do, even an
// empty one.
void CmArchiveMap::AwaitStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    mStickersAwaited = true;
}

// Stricter than AwaitStickers: SetStickers then also refuses an empty list.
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
    // A client that creates an inherited sticker again will delete it under the new name only.
    for (auto each = live.inheritedStickers.begin(); each != live.inheritedStickers.end();) {
        const CmTimeSlice* const old = FindSticker(*each);
        // The inherited sticker is dropped only if no locked time is lost. With 10-20 inherited, a
        // new 5-25 replaces it, but 12-25 does not, because 10-12 would be unlocked.
        const bool covered = old == nullptr || (sticker.begin <= old->GetBegin() && old->GetEnd() <= sticker.end);
        each = each->second == sticker.id && covered ? live.inheritedStickers.erase(each) : std::next(each);
    }
    NoteStickerChange(liveName, sticker.id, /*deleted=*/false);
    // The new slice is enough as the changed range, since a dropped sticker lies within it.
    FinishStickerChange(liveName, {sticker.begin, sticker.end});
}

void CmArchiveMap::FinishStickerChange(const std::string& liveName, const CmTimeSlice& changed) {
    // From now on SetStickers merges its list with the existing stickers instead of dropping them.
    if (mStickerState == SmStickerState::Untouched) mStickerState = SmStickerState::Changed;
    UpdateLocks(mLiveTables[liveName], changed);
    for (const std::string& heir : mHeirs[liveName]) UpdateLocks(mLiveTables[heir], changed);
}

void CmArchiveMap::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    TableStickerHandler& stickers = mLiveTables[liveName].stickers;
    // Taken before the update, because the old time must be unlocked as well. A move from 10-20 to
    // 30-40 updates the archives in 10-40.
    const CmTimeSlice before =
        stickers.HasSticker(sticker.id) ? stickers.GetStickerTimeSlice(sticker.id) : CmTimeSlice();
    stickers.UpdateSticker(sticker);
    NoteStickerChange(liveName, sticker.id, /*deleted=*/false);
    FinishStickerChange(liveName, before.Unite({sticker.begin, sticker.end}));
}

void CmArchiveMap::DeleteSticker(const std::string& liveName, const std::string& id) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    TableStickerHandler& stickers = mLiveTables[liveName].stickers;
    const CmTimeSlice before = stickers.HasSticker(id) ? stickers.GetStickerTimeSlice(id) : CmTimeSlice();
    stickers.DeleteSticker(id);
    // The deletion stays on record, so that an older list from a returning bank does not restore
    // the sticker.
    NoteStickerChange(liveName, id, /*deleted=*/true);
    ForgetOldDeletions();
    FinishStickerChange(liveName, before);
}

// Counts each overlapping archive in full, even if the sticker covers only a part of it. A sticker
// across the border of archives of 100 and 200 bytes gives 300.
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
    return IsLocked(FindLiveTable(liveName), slice);
}

bool CmArchiveMap::HasStickers() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::ranges::any_of(mLiveTables, [](const auto& live) { return !live.second.lockedSlices.empty(); });
}

// An archive carries the mark that UpdateLock set, so mLock is not needed. A live table has no
// such mark and is compared by time, unless it is empty. The table is asked before
// HasStickerInTimeSlice takes mLock, which keeps the lock order.
bool CmArchiveMap::IsLocked(const CmTable& table) const {
    if (!table.IsLiveTable()) return table.IsLocked();
    return !table.IsEmpty() && HasStickerInTimeSlice(table.GetName(), table.GetStoredTimeSlice());
}

}  // namespace NmDatabase
