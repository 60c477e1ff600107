// The index of all archive tables: which live table each belongs to, which bank holds it, and which time it covers. It
// also keeps the live tables' stickers, and marks the archives that they lock.
//
// Names are compared ignoring case. A query about an unknown live table gives an empty result. Every change to a live
// table's archives is announced by one ArchiveTableChanged event at the next flush; adding an archive flushes.
//
// Thread-safe under one lock, which comes after the locks of the database, its tables and its banks. The map asks a
// table only before it takes that lock or after it has left it. Failures throw NmError::CmError.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/ArchiveMap/ArchiveTimeline.h"
#include "Database/ArchiveMap/DatabaseArchives.h"
#include "Database/ArchiveMap/StickerSet.h"
#include "Database/Catalogue/ITableDatabase.h"
#include "Database/Events/EventSink.h"
#include "Database/Table/NameOrder.h"
#include "Database/Table/Table.h"
#include "Database/TableRegistry/ArchiveTableBrowseSupport.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/ReadWriteLock.h"

namespace NmDatabase {

// What the upkeep of buffering archives needs from the database.
class ImArchiveMapDatabase {
public:
    virtual ~ImArchiveMapDatabase() = default;
    // Throws TableReservationError if the name is reserved. CloseTable ends the opening and the reservation.
    virtual std::shared_ptr<CmTable> OpenTableAndReserve(const std::string& name) = 0;
    virtual void CloseTable(const std::shared_ptr<CmTable>& table) = 0;
    // Closes the table and opens it again, which stores its indexes.
    virtual void ReopenTable(CmTable& table) = 0;
    // The caller has reserved the name.
    virtual void DeleteTable(const std::string& name) = 0;
    virtual void UpdateTableDatabase(const CmTable& table, ITableDatabase::RecoveryAction action) = 0;
    virtual void UpdateTableDatabaseState(const CmTable& table, ITableDatabase::RecoveryAction action) = 0;
};

class CmArchiveMap final : public ImDatabaseArchives, public ImArchiveTableBrowseSupport {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmSlices = std::vector<CmTimeSlice>;
    using CmTablePtr = std::shared_ptr<CmTable>;

    explicit CmArchiveMap(ImEventSink& events) : mEvents(events) {}

    // --- Registration. It replaces an archive of the same name in one step, and changes nothing if it throws. ---

    // The table must be open; its files are read. These return false if it holds no data, and so is not listed.
    bool AddArchiveTable(const std::string& liveName, const CmTablePtr& table);
    bool AddArchiveTableOfSource(const CmTablePtr& table);
    // Takes what the column banks have cached, so the table may be closed.
    bool AddArchiveTableFromColumnBanks(const std::string& liveName, const CmTablePtr& table);
    // The same for the archives of a bank that is being loaded, with one event for each live table.
    void AddArchiveTablesFromColumnBanks(const std::list<CmTablePtr>& tables);

    void RemoveArchiveTable(const std::string& liveName, const std::string& name);
    // Tests the sticker lock and removes the archive in one step. Returns false if it is locked and therefore stays.
    [[nodiscard]] bool RemoveArchiveTableUnlessLocked(const std::string& liveName, const std::string& name);
    // Removes the entry if it is an archive, and flushes.
    void ForgetArchiveTable(const SmArchiveTableEntry& entry);
    // Others can use the map meanwhile, and still find some of the archives.
    void RemoveArchivesOfBank(const ImStorageBank* bank);
    // Call this before RemoveArchivesOfBank if the files will be deleted. From then on no sticker locks the bank's
    // archives. Returns false, and changes nothing, if one does already.
    [[nodiscard]] bool GiveUpArchivesOfBankUnlessLocked(const ImStorageBank* bank);
    void FlushArchiveChangeEvents();
    // Also forgets the stickers. No archive cursor may exist.
    void Clear();

    // --- The archives of one live table, in the order of their start times ---

    bool TableHasArchives(const std::string& liveName) const;
    std::list<std::string> GetArchivesOfTable(const std::string& liveName) const;
    // Returns the archives that held buffered records when they were registered, listed or not.
    std::list<std::string> GetBufferedArchives(const std::string& liveName) const;
    std::list<std::string> GetArchivesInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const;
    // Returns those that have media, in the order in which they were recorded. Copies are left out.
    std::vector<SmRecordedTable> GetRecordedTables(const std::string& liveName) const;
    // Rises whenever the live table gets or loses an archive.
    std::uint64_t GetRevision(const std::string& liveName) const;
    std::optional<CmTimeStamp> GetEarliestMediaTime(const std::string& liveName) const;
    // Returns the latest age of the archives that end at or before the time; see CmTable::GetRecordingTime.
    std::optional<CmTimeStamp> GetAgeBefore(const std::string& liveName, CmTimeStamp time) const;
    // Returns the bytes of the table and its archives for each storage id.
    CmNameMap<SmArchiveBankUsage> GetBankInfo(const CmTable& table) const;
    // The options are SmSelectTables bits. Archives come before their live table.
    SmArchiveTableSelection SelectArchiveTables(const CmTable& table, std::uint16_t options) const;

    // Returns the archives that would still be in the live table if no recorder had opened it again, because together
    // they have reached neither the time span nor the size at which it is split. A size of zero is not tested.
    std::vector<std::string> GetNewestHour(const std::string& liveName, SmLivePart live, CmTimeSpan longest,
                                           std::uint64_t largest) const;

    // These append to their results.
    void GetArchiveTimeRangesOfColumn(const std::string& liveName, const std::string& column, CmSlices& ranges) const;
    // An inner range runs from the end of the first record to the start of the last.
    void GetArchiveTimeRangesOfColumnExt(const std::string& liveName, const std::string& column, CmSlices& outer,
                                         CmSlices& inner) const;
    void GetArchiveTimeSlicesOfTable(const std::string& liveName, SmRangeSource source, CmSlices& slices) const;

    // --- The archives of one bank ---

    std::uint64_t GetLockedArchiveSizeOfBank(const ImStorageBank* bank) const;
    std::list<std::string> GetLockedArchivesOfBank(const ImStorageBank* bank) const;
    std::optional<SmAges> GetAgesInBank(const ImStorageBank* bank) const override;
    std::optional<CmTimeStamp> GetNewestArrival(CmTimeStamp before) const override;
    std::list<SmArchiveTableInfo> GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                         CmTimeStamp olderThan,
                                                         const CmArchiveFilter* filter) const override;
    std::list<SmArchiveTableInfo> GetArchivesOlderThan(const ImStorageBank* bank, CmTimeSpan maximumAge) const override;

    // --- Stickers, in ArchiveStickers.cpp. A failure throws CmDatabaseError and changes nothing. ---

    // Replaces the stickers that were restored by the list of the client that keeps them. Those that clients have
    // created or changed since the start stay. An empty list changes nothing, because clients without stickers send it
    // too. Throws if a client has already sent a list with stickers.
    void SetStickers(const CmStickerList& stickers);
    // The next four throw unless AreStickersInitialized.
    void CreateSticker(const std::string& liveName, const SmSticker& sticker);
    void UpdateSticker(const std::string& liveName, const SmSticker& sticker);
    void DeleteSticker(const std::string& liveName, const std::string& id);
    // Returns the bytes of the archives that the sticker overlaps.
    std::int64_t GetStickerSize(const std::string& liveName, const std::string& id) const;
    bool HasStickerInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const;
    bool HasStickers() const;
    // Returns true if a sticker overlaps the records of the table, whether it is live or an archive.
    bool IsLocked(const CmTable& table) const;
    // Call this before an archive that covers the slice is listed under another live table. The stickers that lock the
    // archive then keep doing so, and keep the name of the live table for which they were created.
    void InheritStickers(const std::string& liveName, const std::string& previousLiveName, const CmTimeSlice& slice);
    // Returns true after a client has called SetStickers. Until then, nothing may be deleted.
    bool AreStickersInitialized() const { return mStickersInitialized; }

    // For storing the stickers, and for restoring those of each bank, which puts them in force at once. They are merged
    // one by one. The later change of a sticker counts, but not what another server has deleted.
    SmStickerSet GetStickerSet() const;
    // Rises with each change of the set. It is 0 as long as nobody has said which stickers there are.
    std::uint64_t GetStickerRevision() const;
    void RestoreStickers(const SmStickerSet& stored);
    // Call this when a bank with our stickers leaves, because another server may use it next. The lists in the other
    // banks then tell that this server went on without it.
    void BeginStickerRun();
    // These cameras are stored with the stickers, until their recordings in the banks that were away are gone, or
    // belong to the successor. What had been handed to the camera before goes the same way.
    void NoteDeletedCamera(const std::string& camera, const std::string& successor,
                           const std::vector<std::string>& missingBanks);
    void ForgetDeletedCameras(const std::vector<SmDeletedCamera>& cameras);
    // Forgets all cameras of the bank.
    void ForgetDeletedCameras(const NmFile::CmDirectory& bank);
    // Returns nothing before AreStickersInitialized.
    std::vector<SmDeletedCamera> GetDeletedCameras(const NmFile::CmDirectory& bank) const;
    // Does without a client's SetStickers if all stickers have been restored. Returns AreStickersInitialized.
    bool UseRestoredStickers();
    // There may be stickers that no bank has stored, so UseRestoredStickers must wait for the client.
    void AwaitStickers();
    // Some stored stickers could not be read. From now on, SetStickers refuses an empty list.
    void RequireStickers();

    // --- Passing a live table's commits and clears on to its buffering archives, in BufferedArchives.cpp. ---
    // An archive that is left without data is deleted. The caller must not hold a table's lock.

    void CommitBufferedArchives(const CmTable& liveTable, CmTimeStamp time, ImArchiveMapDatabase& database);
    void ClearBufferedArchives(const std::string& liveName, SmClearBuffer clear, ImArchiveMapDatabase& database);
    // Drops the buffered records that are too old to be committed. It skips archives that are reserved.
    void CommitAgedBufferedArchives(const CmTable& liveTable, ImArchiveMapDatabase& database);

    // --- ImArchiveTableBrowseSupport, in ArchiveBrowsing.cpp ---

    NmThread::CmReadWriteLock& AcquireBrowseLock(const std::string& liveName) override;
    // The lock belongs to the live table's entry, which stays until Clear.
    void ReleaseBrowseLock(const std::string&) override {}
    std::vector<SmPlayedTable> FindTablesAt(const SmBrowsedColumn& column, CmTimeStamp time, const SmTableKey& current,
                                            SmRecordings recordings) override;
    SmPlayedTable FindNeighbour(const SmBrowsedColumn& column, const SmTableKey& table,
                                SmPlayDirection direction) override;
    SmWholeRecord FindWholeRecord(const SmBrowsedColumn& column, const SmTableKey& table,
                                  const CmTimeSlice& piece) override;

private:
    // The name of a live table, and the id of one of its stickers.
    using CmStickerKey = std::pair<NmCommon::cistring_t, NmCommon::cistring_t>;
    struct SmMappedArchive;
    using CmArchiveOrder = std::multimap<CmTimeStamp, SmMappedArchive*>;
    struct SmBankArchives {
        CmArchiveOrder byArrival, byAge;
        CmTimeStamp monotonicStart;  // The time of day at which the monotonic clock began, at the last FollowClock.
    };
    struct SmMappedArchive : SmArchiveTable {
        NmTimeStamp::CmTimeSlice period;  // See SmArchiveTableInfo.
        CmTimeStamp storedArrivalTime;    // FollowClock may assume another one.
        CmArchiveOrder::iterator placeByArrival, placeByAge;
    };
    struct CmTableArchiveMap {
        CmNameMap<SmMappedArchive> archives;  // Those with data.
        CmArchiveTimeline timeline;
        CmNameMap<const ImStorageBank*> buffering;
        TableStickerHandler stickers;
        std::set<CmStickerKey> inheritedStickers;  // See InheritStickers. Some may have been deleted since.
        CmSlices lockedSlices;                     // All these stickers, merged and sorted.
        NmThread::CmReadWriteLock browseLock;
    };

    // Returns nothing if the table does not belong to the time line. Call it after Browse.
    static std::optional<SmTablePlace> FindPlace(const CmTableArchiveMap& live, const SmBrowsedColumn& column,
                                                 const SmTableKey& table);
    bool Register(SmArchiveTable archive);
    // Returns the table that it replaces, for which the same holds as for Unregister.
    CmTablePtr RegisterQuietly(SmArchiveTable archive) NM_REQUIRES(mLock);
    // Returns the table, which the caller must release outside the lock because that may destroy it.
    CmTablePtr Unregister(const std::string& liveName, const std::string& name) NM_REQUIRES(mLock);
    CmTablePtr Unregister(CmTableArchiveMap& live, CmNameMap<SmMappedArchive>::iterator archive) NM_REQUIRES(mLock);
    static void AddToOrder(SmBankArchives& bank, SmMappedArchive& archive);
    static void RemoveFromOrder(SmBankArchives& bank, const SmMappedArchive& archive);
    static void ChangeArrivalTime(SmBankArchives& bank, SmMappedArchive& archive, CmTimeStamp time);
    // Call this before archives are chosen. It puts those of the bank that arrived before the server's clock was set
    // back where they belong. Returns false if there may be more of them.
    bool FollowClock(const ImStorageBank* bank) const;
    // These return an empty object for an unknown name or bank.
    const CmTableArchiveMap& FindLiveTable(const std::string& liveName) const NM_REQUIRES(mLock);
    const SmBankArchives& FindBank(const ImStorageBank* bank) const NM_REQUIRES(mLock);
    // Returns the next archives of the bank, and none at its end. They are those after the time `last`, which is
    // updated. There can be more than `count`, because archives with the same time stay together.
    std::vector<SmArchiveTableInfo> GetPortion(const ImStorageBank* bank, CmArchiveOrder SmBankArchives::*order,
                                               std::size_t count, std::optional<CmTimeStamp>& last) const;
    void CheckStickersInitialized() const;
    void CheckLiveTableExists(const std::string& liveName) const NM_REQUIRES(mLock);
    const std::string& GetStickerRun() const NM_REQUIRES(mLock);
    bool IsOurRun(const std::string& run) const NM_REQUIRES(mLock);
    // For a start: finds out which earlier runs were those of this server, with the runs of one more bank.
    void FollowRuns(const std::vector<std::string>& runs) NM_REQUIRES(mLock);
    void NoteStickerChange(const std::string& liveName, const std::string& id, bool deleted) NM_REQUIRES(mLock);
    void ForgetOldDeletions() NM_REQUIRES(mLock);
    // The two steps of RestoreStickers for each sticker.
    bool ReplacesSticker(const SmStoredSticker& stored) const NM_REQUIRES(mLock);
    void RestoreSticker(const SmStoredSticker& stored) NM_REQUIRES(mLock);
    // Call this after a client's change to the live table's stickers in the slice. It also updates the live tables that
    // have inherited them.
    void FinishStickerChange(const std::string& liveName, const CmTimeSlice& changed) NM_REQUIRES(mLock);
    // Returns null if the sticker does not exist.
    const CmTimeSlice* FindSticker(const CmStickerKey& key) const NM_REQUIRES(mLock);
    // Asks all stickers of the live table, also those that it has inherited.
    static bool IsLocked(const CmTableArchiveMap& live, const CmTimeSlice& slice);
    void UpdateLock(const CmTableArchiveMap& live, SmArchiveTable& archive) NM_REQUIRES(mLock);
    void UpdateLocks(CmTableArchiveMap& live) NM_REQUIRES(mLock);
    // Only updates the archives that overlap the slice.
    void UpdateLocks(CmTableArchiveMap& live, const CmTimeSlice& changed) NM_REQUIRES(mLock);
    void Inherit(const std::string& liveName, const CmStickerKey& key) NM_REQUIRES(mLock);

    ImEventSink& mEvents;
    mutable NmThread::CmCriticalSection mLock{"Database::ArchiveMap"};
    CmNameMap<CmTableArchiveMap> mLiveTables NM_GUARDED_BY(mLock);
    mutable std::map<const ImStorageBank*, SmBankArchives> mBanks NM_GUARDED_BY(mLock);  // See FollowClock.
    // For each live table, those that have ever inherited one of its stickers.
    CmNameMap<CmNameSet> mHeirs NM_GUARDED_BY(mLock);
    std::set<const ImStorageBank*> mGivenUpBanks NM_GUARDED_BY(mLock);
    CmNameSet mChangedLiveTables NM_GUARDED_BY(mLock);
    std::atomic<bool> mStickersInitialized{false};
    struct SmStickerChange {
        CmTimeStamp time;
        std::string run;  // Who has made it.
        bool deleted = false;
    };
    std::map<CmStickerKey, SmStickerChange> mStickerChanges NM_GUARDED_BY(mLock);  // Existing and deleted ones.
    std::set<SmDeletedCamera> mDeletedCameras NM_GUARDED_BY(mLock);
    CmTimeStamp mLastDeparture NM_GUARDED_BY(mLock);  // When a bank has left, in case the clock is set back then.
    std::uint64_t mStickerRevision NM_GUARDED_BY(mLock) = 0;
    mutable std::string mStickerRun NM_GUARDED_BY(mLock);        // See SmStickerSet. It is made up when it is needed.
    std::vector<std::string> mStickerRuns NM_GUARDED_BY(mLock);  // The earlier runs of this server, oldest first.
    bool mStickersAwaited NM_GUARDED_BY(mLock) = false;
    bool mStickersRequired NM_GUARDED_BY(mLock) = false;
    // What clients have done to the stickers since the start.
    enum class SmStickerState { Untouched, Changed, Replaced } mStickerState NM_GUARDED_BY(mLock){};
};

}  // namespace NmDatabase
