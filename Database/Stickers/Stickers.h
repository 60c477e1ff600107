// The stickers of all live tables. A sticker locks a time slice of one live table, so that nothing deletes the archives
// that overlap it. This also holds after such an archive has been handed to another live table.
//
// After each change, the archive map knows which time of the live tables is locked. So the map needs no sticker to
// answer, and never waits for this class.
//
// Each bank stores a list of all stickers. A bank that was away or in another server comes with another list, which is
// merged with the stickers that are in force, one by one. So each sticker, existing or deleted, has a note of its last
// change. Also on the list are the cameras that were deleted while a bank was away.
//
// Live tables and ids are compared ignoring case. Thread-safe under one lock, which comes before that of the archive
// map. A failure throws CmDatabaseError and changes nothing.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/Stickers/DeletedCameras.h"
#include "Database/Stickers/ServerRuns.h"
#include "Database/Stickers/StickerSet.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmStickers {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    explicit CmStickers(CmArchiveMap& archives) : mArchives(archives) {}

    // --- For clients ---

    // Replaces the stickers that were restored by the list of the client that keeps them. Those that clients have
    // created or changed since the start stay. An empty list changes nothing, because clients without stickers send it
    // too. Throws if a client has already sent a list with stickers.
    void SetStickers(const CmStickerList& stickers);
    // Returns true after a client has called SetStickers. Until then, nothing may be deleted.
    bool AreStickersInitialized() const { return mInitialized; }
    // The next four throw unless AreStickersInitialized.
    void CreateSticker(const std::string& liveName, const SmSticker& sticker);
    void UpdateSticker(const std::string& liveName, const SmSticker& sticker);
    void DeleteSticker(const std::string& liveName, const std::string& id);
    // Returns the bytes of the archives that the sticker overlaps.
    std::int64_t GetStickerSize(const std::string& liveName, const std::string& id) const;

    // Call this before an archive that covers the slice is listed under another live table. The stickers that lock the
    // archive then keep doing so, and keep the name of the live table for which they were created.
    void InheritStickers(const std::string& liveName, const std::string& previousLiveName, const CmTimeSlice& slice);

    // --- For storing the list, and for restoring that of each bank ---

    SmStickerSet GetStickerSet() const;
    // Rises with each change of the set. It is 0 as long as nobody has said which stickers there are.
    std::uint64_t GetStickerRevision() const;
    // Puts the stickers in force at once. The later change of a sticker counts, but not what another server has
    // deleted.
    void RestoreStickers(const SmStickerSet& stored);
    // Does without a client's SetStickers if all stickers have been restored. Returns AreStickersInitialized.
    bool UseRestoredStickers();
    // There may be stickers that no bank has stored, so UseRestoredStickers must wait for the client.
    void AwaitStickers();
    // Some stored stickers could not be read. From now on, SetStickers refuses an empty list.
    void RequireStickers();
    // Call this when a bank with our stickers leaves, because another server may use it next. The lists in the other
    // banks then tell that this server went on without it.
    void BeginRun();

    // --- Cameras that were deleted while a bank was away; see CmDeletedCameras. ---

    void NoteDeletedCamera(const std::string& camera, const std::string& successor,
                           const std::vector<std::string>& missingBanks);
    void ForgetDeletedCameras(const std::vector<SmDeletedCamera>& cameras);
    // Forgets all cameras of the bank.
    void ForgetDeletedCameras(const NmFile::CmDirectory& bank);
    std::vector<SmDeletedCamera> GetDeletedCameras(const NmFile::CmDirectory& bank) const;

private:
    // The name of a live table, and the id of one of its stickers.
    using CmKey = std::pair<NmCommon::cistring_t, NmCommon::cistring_t>;
    struct SmLiveTable {
        TableStickerHandler stickers;
        std::set<CmKey> inherited;  // See InheritStickers. Some may have been deleted since.
    };
    struct SmChange {
        NmTimeStamp::CmTimeStamp time;
        std::string run;  // Who has made it.
        bool deleted = false;
    };

    void CheckInitialized() const;
    void CheckLiveTableExists(const std::string& liveName) const NM_REQUIRES(mLock);
    // Returns an empty object for an unknown name.
    const SmLiveTable& FindLiveTable(const std::string& liveName) const NM_REQUIRES(mLock);
    // Returns null if the sticker does not exist.
    const CmTimeSlice* FindSticker(const CmKey& key) const NM_REQUIRES(mLock);
    void NoteChange(const std::string& liveName, const std::string& id, bool deleted) NM_REQUIRES(mLock);
    void ForgetOldDeletions() NM_REQUIRES(mLock);
    void Inherit(const std::string& liveName, const CmKey& key) NM_REQUIRES(mLock);
    // Call this after a client's change to the live table's stickers in the slice.
    void FinishChange(const std::string& liveName, const CmTimeSlice& changed) NM_REQUIRES(mLock);
    // Tells the archive map which time of the live table is locked now.
    void UpdateLocks(const std::string& liveName) NM_REQUIRES(mLock);
    // The same if nothing has changed outside the slice.
    void UpdateLocks(const std::string& liveName, const CmTimeSlice& changed) NM_REQUIRES(mLock);
    // For RestoreStickers at a start: compares the runs, and takes the deleted cameras from the newest list.
    void FollowRuns(const SmStickerSet& stored) NM_REQUIRES(mLock);
    // The two steps of RestoreStickers for each sticker.
    bool ReplacesSticker(const SmStoredSticker& stored) const NM_REQUIRES(mLock);
    void RestoreSticker(const SmStoredSticker& stored) NM_REQUIRES(mLock);

    CmArchiveMap& mArchives;
    mutable NmThread::CmCriticalSection mLock{"Database::Stickers"};
    CmNameMap<SmLiveTable> mLiveTables NM_GUARDED_BY(mLock);
    // For each live table, those that have ever inherited one of its stickers.
    CmNameMap<CmNameSet> mHeirs NM_GUARDED_BY(mLock);
    std::map<CmKey, SmChange> mChanges NM_GUARDED_BY(mLock);  // Of existing and deleted stickers.
    CmDeletedCameras mDeletedCameras NM_GUARDED_BY(mLock);
    CmServerRuns mRuns NM_GUARDED_BY(mLock);
    std::uint64_t mRevision NM_GUARDED_BY(mLock) = 0;
    std::atomic<bool> mInitialized{false};
    bool mAwaited NM_GUARDED_BY(mLock) = false;
    bool mRequired NM_GUARDED_BY(mLock) = false;
    // What clients have done to the stickers since the start.
    enum class SmState { Untouched, Changed, Replaced } mState NM_GUARDED_BY(mLock){};
};

}  // namespace NmDatabase
