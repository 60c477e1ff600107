/*
 * Keeps the stickers of the live tables, notes when and in which run each was changed, and passes
 * the resulting locked time to the archive map. A client's call changes the handler of one live
 * table, then NoteChange records it and FinishChange recomputes the locks of that table and its
 * heirs. RestoreStickers uses the same notes to merge a bank's list, and GetStickerSet builds the
 * list to be stored from them. Until SetStickers or UseRestoredStickers has set mInitialized,
 * creating, changing, deleting and measuring stickers throws.
 */
#include "Database/Stickers/Stickers.h"

#include <algorithm>
#include <iterator>
#include <list>

#include "Database/Errors/DatabaseError.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {

const CmStickers::SmLiveTable& CmStickers::FindLiveTable(const std::string& liveName) const {
    // One shared empty object stands for all unknown names, so a lookup adds no entry to the map.
    static const SmLiveTable none;
    const auto found = mLiveTables.find(liveName);
    return found == mLiveTables.end() ? none : found->second;
}

// The pointer leads into the owner's handler, so use it only under the lock and before that
// handler changes.
const CmTimeSlice* CmStickers::FindSticker(const CmKey& key) const {
    const TableStickerHandler::CmSlicesById& slices = FindLiveTable(key.first.GetText()).stickers.GetTimeSlices();
    const auto found = slices.find(key.second);
    return found == slices.end() ? nullptr : &found->second;
}

// --- Locking time ---

void CmStickers::UpdateLocks(const std::string& liveName, const CmTimeSlice& changed) {
    // The locks are computed afresh from the stickers that exist now. An inherited key whose
    // sticker is gone is skipped, so deleting a sticker frees the heirs' archives too, although
    // their keys remain.
    const SmLiveTable& live = FindLiveTable(liveName);
    std::vector<CmTimeSlice> inherited;
    for (const CmKey& key : live.inherited)
        if (const CmTimeSlice* const slice = FindSticker(key)) inherited.push_back(*slice);
    mArchives.LockTime(liveName, live.stickers.GetMergedTimeSlices(std::move(inherited)), changed);
}

void CmStickers::UpdateLocks(const std::string& liveName) {
    UpdateLocks(liveName, {CmTimeStamp(SmStampKind::Minimum), CmTimeStamp(SmStampKind::Maximum)});
}

// Both directions are recorded: UpdateLocks needs the keys of an heir, and FinishChange needs the
// heirs of an owner. Both are sets, so inheriting the same sticker twice does no harm.
void CmStickers::Inherit(const std::string& liveName, const CmKey& key) {
    mLiveTables[liveName].inherited.insert(key);
    mHeirs[key.first.GetText()].insert(liveName);
}

void CmStickers::InheritStickers(const std::string& liveName, const std::string& previousLiveName,
                                 const CmTimeSlice& slice) {
    const CmScopedCriticalSectionLock lock(mLock);
    const SmLiveTable& live = mLiveTables[liveName];
    const SmLiveTable& previous = FindLiveTable(previousLiveName);
    const std::size_t before = live.inherited.size();
    for (const auto& [id, locked] : previous.stickers.GetTimeSlices())
        if (locked.Overlaps(slice)) Inherit(liveName, {previousLiveName, id});
    // Stickers that the previous table had itself inherited are passed on under their first owner.
    // If an archive goes from A to B and then to C, C gets the key of A, so a change to A's
    // sticker reaches C directly.
    for (const CmKey& key : previous.inherited) {
        const CmTimeSlice* const locked = FindSticker(key);
        if (locked != nullptr && locked->Overlaps(slice)) Inherit(liveName, key);
    }
    // Keys are only added here, so an equal size means that there is nothing new to store.
    if (live.inherited.size() != before) ++mRevision;
    UpdateLocks(liveName);
}

// --- Changing ---

void CmStickers::CheckInitialized() const {
    if (!mInitialized) NM_THROW(CmDatabaseError, "Stickers has not been initialized");
}

void CmStickers::CheckLiveTableExists(const std::string& liveName) const {
    CheckInitialized();
    // A live table may have stickers but no archives yet, or archives but no stickers, so either
    // is enough.
    if (!mLiveTables.contains(liveName) && !mArchives.HasLiveTable(liveName))
        NM_THROW(CmDatabaseError, "FindExistingLiveTable did not find " + liveName);
}

void CmStickers::NoteChange(const std::string& liveName, const std::string& id, bool deleted) {
    SmChange& change = mChanges[{liveName, id}];
    // A change is later than the one before it, even if the clock was set back.
    const CmTimeStamp next = change.time + CmTimeSpan::FromTicks(1);
    // If the last change was at tick 100 and the clock now says 90, the new one gets 101.
    // Otherwise RestoreStickers would prefer the older change from a bank.
    change = {std::max(CmTimeStamp(SmStampKind::Now), next), mRuns.GetCurrent(), deleted};
    ++mRevision;
}

// A deletion is of use only until the last bank that still has the sticker is back.
void CmStickers::ForgetOldDeletions() {
    constexpr std::ptrdiff_t mostDeletions = 1000;
    const auto isDeletion = [](const auto& each) { return each.second.deleted; };
    // With 1003 deletions there are three rounds, and each erases the oldest. Deletions yield
    // false as the first part of the pair and so sort before existing stickers, whose notes are
    // never erased here.
    for (auto surplus = std::ranges::count_if(mChanges, isDeletion) - mostDeletions; surplus > 0; --surplus)
        mChanges.erase(std::ranges::min_element(
            mChanges, {}, [&](const auto& each) { return std::pair(!isDeletion(each), each.second.time); }));
}

void CmStickers::FinishChange(const std::string& liveName, const CmTimeSlice& changed) {
    // This keeps a later SetStickers from dropping what clients have done. Replaced must stay as
    // it is, because it makes a second list fail.
    if (mState == SmState::Untouched) mState = SmState::Changed;
    UpdateLocks(liveName, changed);
    for (const std::string& heir : mHeirs[liveName]) UpdateLocks(heir, changed);
}

void CmStickers::SetStickers(const CmStickerList& stickers) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mState == SmState::Replaced) NM_THROW(CmDatabaseError, "SetStickers already called");
    if (stickers.empty()) {
        if (mRequired) NM_THROW(CmDatabaseError, "Stored stickers could not be read, so send all of them");
        // An empty list is an answer too, so the revision must leave 0, which means that nobody
        // has said which stickers there are.
        if (mRevision == 0) ++mRevision;
        mInitialized = true;
        return;
    }
    CmNameMap<std::list<SmSticker>> byTable;
    for (const auto& [liveName, sticker] : stickers) byTable[liveName].push_back(sticker);
    // Each list can be refused, so check all of them before changing the first live table.
    CmNameMap<TableStickerHandler> handlers;
    for (const auto& [liveName, list] : byTable) handlers[liveName].SetStickers(list);
    // The list is complete, but other clients may have created stickers since the start.
    if (mState == SmState::Untouched)
        for (auto& [liveName, live] : mLiveTables) {
            // Every old sticker is first noted as deleted. Those that are also on the new list are
            // noted as existing further down, with a later time, so only the missing ones remain
            // deletions.
            for (const auto& [id, slice] : live.stickers.GetTimeSlices()) NoteChange(liveName, id.GetText(), true);
            live.stickers = {};
        }
    for (const auto& [liveName, handler] : handlers) mLiveTables[liveName].stickers.AddStickers(handler);
    for (const auto& [liveName, sticker] : stickers) NoteChange(liveName, sticker.id, false);
    ForgetOldDeletions();
    for (const auto& each : mLiveTables) UpdateLocks(each.first);
    mState = SmState::Replaced;
    mInitialized = true;
}

void CmStickers::CreateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckInitialized();
    SmLiveTable& live = mLiveTables[liveName];
    // The handler comes first, so that a sticker it refuses leaves no note of a change.
    live.stickers.CreateSticker(sticker);
    // A client that creates an inherited sticker again will delete it under the new name only.
    for (auto each = live.inherited.begin(); each != live.inherited.end();) {
        const CmTimeSlice* const old = FindSticker(*each);
        // The inherited sticker goes only if the new one locks at least the same time. A new slice
        // of 10 to 50 covers an old one of 20 to 40, but 10 to 30 does not, and the time after 30
        // would lose its lock.
        const bool covered = old == nullptr || (sticker.begin <= old->GetBegin() && old->GetEnd() <= sticker.end);
        each = each->second == sticker.id && covered ? live.inherited.erase(each) : std::next(each);
    }
    NoteChange(liveName, sticker.id, /*deleted=*/false);
    FinishChange(liveName, {sticker.begin, sticker.end});
}

void CmStickers::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    TableStickerHandler& stickers = mLiveTables[liveName].stickers;
    const CmTimeSlice before =
        stickers.HasSticker(sticker.id) ? stickers.GetStickerTimeSlice(sticker.id) : CmTimeSlice();
    stickers.UpdateSticker(sticker);
    NoteChange(liveName, sticker.id, /*deleted=*/false);
    // The old slice counts as well as the new one, because time that only the old one covered has
    // to be unlocked.
    FinishChange(liveName, before.Unite({sticker.begin, sticker.end}));
}

void CmStickers::DeleteSticker(const std::string& liveName, const std::string& id) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    TableStickerHandler& stickers = mLiveTables[liveName].stickers;
    // Read the slice before the deletion; afterwards nothing tells which time must be unlocked.
    const CmTimeSlice before = stickers.HasSticker(id) ? stickers.GetStickerTimeSlice(id) : CmTimeSlice();
    stickers.DeleteSticker(id);
    NoteChange(liveName, id, /*deleted=*/true);
    ForgetOldDeletions();
    FinishChange(liveName, before);
}

std::int64_t CmStickers::GetStickerSize(const std::string& liveName, const std::string& id) const {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckLiveTableExists(liveName);
    const CmTimeSlice slice = FindLiveTable(liveName).stickers.GetStickerTimeSlice(id);
    CmNameSet liveTables{liveName};
    if (const auto heirs = mHeirs.find(liveName); heirs != mHeirs.end())
        for (const std::string& heir : heirs->second)
            if (FindLiveTable(heir).inherited.contains({liveName, id})) liveTables.insert(heir);
    std::uint64_t size = 0;
    for (const std::string& name : liveTables) size += mArchives.GetSizeInTimeSlice(name, slice);
    return static_cast<std::int64_t>(size);
}

// --- Storing and restoring ---

std::uint64_t CmStickers::GetStickerRevision() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mRevision;
}

SmStickerSet CmStickers::GetStickerSet() const {
    const CmScopedCriticalSectionLock lock(mLock);
    SmStickerSet set{mRuns.GetAll(), {}, {}, mDeletedCameras.GetAll(), mArchives.GetHighestPlace()};
    // The list follows the notes and not the handlers, so that deletions are stored as well. Their
    // begin and end stay at the defaults.
    for (const auto& [key, change] : mChanges) {
        SmStoredSticker stored{
            key.first.GetText(), {key.second.GetText(), {}, {}}, change.time, change.run, change.deleted};
        if (const CmTimeSlice* const slice = FindSticker(key)) {
            stored.sticker.begin = slice->GetBegin();
            stored.sticker.end = slice->GetEnd();
        }
        set.stickers.push_back(std::move(stored));
    }
    for (const auto& [liveName, live] : mLiveTables)
        for (const CmKey& key : live.inherited)
            if (FindSticker(key) != nullptr)
                set.inherited.insert({liveName, key.first.GetText(), key.second.GetText()});
    return set;
}

void CmStickers::RestoreStickers(const SmStickerSet& stored) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (stored.runs.empty()) return;
    // This must come before the stickers are compared, because ReplacesSticker asks mRuns which
    // changes are ours. Once the stickers are initialized, a returning bank no longer alters the
    // known runs.
    if (!mInitialized) FollowRuns(stored);
    for (const SmStoredSticker& each : stored.stickers)
        if (ReplacesSticker(each)) RestoreSticker(each);
    for (const SmInheritedSticker& each : stored.inherited) Inherit(each.liveName, {each.owner, each.id});
    for (const auto& each : mLiveTables) UpdateLocks(each.first);
    // What is recorded from now on comes after all of these. Earlier versions have stored only the cameras.
    mArchives.NotePlace(stored.highestPlace);
    for (const SmDeletedCamera& each : stored.deletedCameras) mArchives.NotePlace(each.place);
    // Even a list without stickers says which ones there are, so UseRestoredStickers may then go
    // ahead.
    if (mRevision == 0) ++mRevision;
}

void CmStickers::FollowRuns(const SmStickerSet& stored) {
    const CmServerRuns::SmFollowed followed = mRuns.Follow(stored.runs);
    // The cameras gathered so far came from lists of older runs, which the later list supersedes.
    if (followed == CmServerRuns::SmFollowed::Later) mDeletedCameras.Clear();
    // The banks that have been restored so far lack this.
    if (followed != CmServerRuns::SmFollowed::Nothing) ++mRevision;
    // An older list still names cameras that have been deleted from their bank since.
    if (mRuns.IsPrevious(stored.runs.back())) mDeletedCameras.Restore(stored.deletedCameras);
}

bool CmStickers::ReplacesSticker(const SmStoredSticker& stored) const {
    const bool isOurs = mRuns.IsOurs(stored.run);
    // Another server's deletion never removes a sticker here; its existing stickers are still
    // taken over.
    if (stored.deleted && !isOurs) return false;
    const auto found = mChanges.find({stored.liveName, stored.sticker.id});
    // If the client has sent all stickers, others that this server had stored are out of date.
    if (found == mChanges.end()) return stored.deleted || !isOurs || mState != SmState::Replaced;
    const SmChange& known = found->second;
    // The later change wins, and at equal times an existing sticker wins over a deletion. A known
    // deletion gives way even to an older sticker if its run is no longer ours, which happens when
    // Follow finds that two servers have parted.
    return stored.changed > known.time || (stored.changed == known.time && !stored.deleted) ||
           (known.deleted && !mRuns.IsOurs(known.run));
}

void CmStickers::RestoreSticker(const SmStoredSticker& stored) {
    TableStickerHandler& stickers = mLiveTables[stored.liveName].stickers;
    SmChange& change = mChanges[{stored.liveName, stored.sticker.id}];
    SmSticker sticker = stored.sticker;
    if (stickers.HasSticker(sticker.id)) {
        const CmTimeSlice ours = stickers.GetStickerTimeSlice(sticker.id), theirs(sticker.begin, sticker.end);
        if (!stored.deleted && stored.changed == change.time) {
            if (ours == theirs) return;
            // Two versions with the same time cannot be ranked, so the sticker grows to cover
            // both: 10 to 30 and 20 to 40 become 10 to 40, and neither loses its lock.
            sticker.begin = ours.Unite(theirs).GetBegin();
            sticker.end = ours.Unite(theirs).GetEnd();
        }
        stickers.DeleteSticker(sticker.id);
    }
    if (!stored.deleted) stickers.CreateSticker(sticker);
    // The stored time and run are kept, not replaced by the present ones, so that the next bank's
    // list is compared with the real change.
    change = {stored.changed, stored.run, stored.deleted};
    ++mRevision;
}

bool CmStickers::UseRestoredStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Neither flag is ever reset. After AwaitStickers or RequireStickers, only SetStickers can
    // initialize, and after RequireStickers it needs a list that is not empty.
    if (mRevision != 0 && !mAwaited && !mRequired) mInitialized = true;
    return mInitialized;
}

void CmStickers::AwaitStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    mAwaited = true;
}

void CmStickers::RequireStickers() {
    const CmScopedCriticalSectionLock lock(mLock);
    mRequired = true;
}

void CmStickers::BeginRun() {
    const CmScopedCriticalSectionLock lock(mLock);
    mRuns.BeginNext();
    // The new run has to be stored, but a revision of 0 must keep its meaning that the stickers
    // are unknown.
    if (mRevision != 0) ++mRevision;
}

// --- Deleted cameras ---

void CmStickers::NoteDeletedCamera(const std::string& camera, const std::string& successor,
                                   const std::vector<std::string>& missingBanks) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (missingBanks.empty()) return;
    // The place is taken now, so that it separates the recordings made before the deletion from
    // later ones under the same name.
    mDeletedCameras.Add(camera, successor, missingBanks, mArchives.TakePlace());
    ++mRevision;
}

void CmStickers::ForgetDeletedCameras(const std::vector<SmDeletedCamera>& cameras) {
    const CmScopedCriticalSectionLock lock(mLock);
    mDeletedCameras.Remove(cameras);
    // The lists in the banks that are away still name them. These lists are out of date once another run has begun.
    mRuns.BeginNext();
    // This rises even if no camera was removed, because the banks must store the new run.
    ++mRevision;
}

void CmStickers::ForgetDeletedCameras(const NmFile::CmDirectory& bank) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mDeletedCameras.RemoveAllOf(bank)) ++mRevision;
}

std::vector<SmDeletedCamera> CmStickers::GetDeletedCameras(const NmFile::CmDirectory& bank) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mDeletedCameras.GetAllOf(bank);
}

}  // namespace NmDatabase
