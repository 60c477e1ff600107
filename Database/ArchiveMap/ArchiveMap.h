// The index of all archive tables: which live table each belongs to, which bank holds it, and which time it covers. It
// also knows which time of a live table is locked, and marks the archives there.
//
// Names are compared ignoring case. A query about an unknown live table gives an empty result. Every change to a live
// table's archives is announced by one ArchiveTableChanged event at the next flush; adding an archive flushes.
//
// Thread-safe under one lock, which comes after the locks of the database, its tables and its banks. The map asks a
// table only before it takes that lock or after it has left it. Failures throw NmError::CmError.
#pragma once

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
    // Tests the lock and removes the archive in one step. Returns false if it is locked and therefore stays.
    [[nodiscard]] bool RemoveArchiveTableUnlessLocked(const std::string& liveName, const std::string& name);
    // Removes the entry if it is an archive, and flushes.
    void ForgetArchiveTable(const SmArchiveTableEntry& entry);
    // Others can use the map meanwhile, and still find some of the archives.
    void RemoveArchivesOfBank(const ImStorageBank* bank);
    // Call this before RemoveArchivesOfBank if the files will be deleted. From then on the bank's archives cannot be
    // locked. Returns false, and changes nothing, if one is locked already.
    [[nodiscard]] bool GiveUpArchivesOfBankUnlessLocked(const ImStorageBank* bank);
    void FlushArchiveChangeEvents();
    // No archive cursor may exist.
    void Clear();

    // --- The archives of one live table, in the order of their start times ---

    // Returns true if there has been an archive of the live table, a cursor on it, or locked time.
    bool HasLiveTable(const std::string& liveName) const;
    bool TableHasArchives(const std::string& liveName) const;
    std::list<std::string> GetArchivesOfTable(const std::string& liveName) const;
    // Returns the archives that held buffered records when they were registered, listed or not.
    std::list<std::string> GetBufferedArchives(const std::string& liveName) const;
    std::list<std::string> GetArchivesInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const;
    std::uint64_t GetSizeInTimeSlice(const std::string& liveName, const CmTimeSlice& slice) const;
    // Returns those that have media, in the order in which they were recorded. Copies are left out.
    std::vector<SmRecordedTable> GetRecordedTables(const std::string& liveName) const;
    // Rises whenever the live table gets or loses an archive.
    std::uint64_t GetRevision(const std::string& liveName) const;
    std::optional<CmTimeStamp> GetEarliestMediaTime(const std::string& liveName) const;
    // Returns the highest place in the order of recording of the archives that end at or before the time.
    std::optional<CmTimeStamp> GetPlaceBefore(const std::string& liveName, CmTimeStamp time) const;
    // Returns the highest place in the order of recording that any table of any bank has had.
    CmTimeStamp GetHighestPlace() const;
    // Returns a place after all tables so far, and before all that are recorded from now on.
    CmTimeStamp TakePlace();
    void NotePlace(CmTimeStamp place);
    // Call this for each live table that is loaded, or that has got another place.
    void NotePlace(const CmTable& table);
    // See CmTable::NoteArrival.
    void NoteArrival(CmTable& liveTable);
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
    std::optional<SmEarliest> GetEarliestInBank(const ImStorageBank* bank) const override;
    std::optional<CmTimeStamp> GetNewestArrival(CmTimeStamp before) const override;
    std::list<SmArchiveTableInfo> GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                         CmTimeStamp olderThan,
                                                         const CmArchiveFilter* filter) const override;
    std::list<SmArchiveTableInfo> GetArchivesOlderThan(const ImStorageBank* bank, CmTimeSpan maximumAge) const override;

    // --- Locked time: nothing may delete the archives that overlap it. CmStickers says which time that is. ---

    // Replaces the locked time of the live table by sorted slices that share no instant. They may differ from those
    // before only within `changed`.
    void LockTime(const std::string& liveName, CmSlices locked, const CmTimeSlice& changed);
    bool HasLockedTime() const;
    bool HasLockedTimeIn(const std::string& liveName, const CmTimeSlice& slice) const;
    // Returns true if records of the table are locked, whether it is live or an archive.
    bool IsLocked(const CmTable& table) const;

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
    struct SmMappedArchive;
    using CmArchiveOrder = std::multimap<CmTimeStamp, SmMappedArchive*>;
    struct SmBankArchives {
        CmArchiveOrder byPlace, byArrival, byBegin;
        CmTimeStamp monotonicStart;  // The time of day at which the monotonic clock began, at the last FollowClock.
    };
    struct SmMappedArchive : SmArchiveTable {
        NmTimeStamp::CmTimeSlice period;  // See SmArchiveTableInfo.
        CmTimeStamp storedArrival;        // FollowClock may assume another one.
        CmTimeStamp placeInOrder;         // The stored recording place, or GetPlaceWithoutNote.
        CmArchiveOrder::iterator entryByPlace, entryByArrival, entryByBegin;
    };
    struct CmTableArchiveMap {
        CmNameMap<SmMappedArchive> archives;  // Those with data.
        CmArchiveTimeline timeline;
        CmNameMap<const ImStorageBank*> buffering;
        CmSlices lockedSlices;
        NmThread::CmReadWriteLock browseLock;
    };

    // Returns nothing if the table does not belong to the time line. Call it after Browse.
    static std::optional<SmPlayingPlace> FindPlayingPlace(const CmTableArchiveMap& live, const SmBrowsedColumn& column,
                                                          const SmTableKey& table);
    bool Register(SmArchiveTable archive);
    // Returns the table that it replaces, for which the same holds as for Unregister.
    CmTablePtr RegisterQuietly(SmArchiveTable archive) NM_REQUIRES(mLock);
    // Returns the table, which the caller must release outside the lock because that may destroy it.
    CmTablePtr Unregister(const std::string& liveName, const std::string& name) NM_REQUIRES(mLock);
    CmTablePtr Unregister(CmTableArchiveMap& live, CmNameMap<SmMappedArchive>::iterator archive) NM_REQUIRES(mLock);
    static void AddToOrder(SmBankArchives& bank, SmMappedArchive& archive);
    static void RemoveFromOrder(SmBankArchives& bank, const SmMappedArchive& archive);
    static void ChangeArrival(SmBankArchives& bank, SmMappedArchive& archive, CmTimeStamp time);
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
    static bool IsLocked(const CmTableArchiveMap& live, const CmTimeSlice& slice);
    void UpdateLock(const CmTableArchiveMap& live, SmArchiveTable& archive) NM_REQUIRES(mLock);

    ImEventSink& mEvents;
    mutable NmThread::CmCriticalSection mLock{"Database::ArchiveMap"};
    CmNameMap<CmTableArchiveMap> mLiveTables NM_GUARDED_BY(mLock);
    mutable std::map<const ImStorageBank*, SmBankArchives> mBanks NM_GUARDED_BY(mLock);  // See FollowClock.
    std::set<const ImStorageBank*> mGivenUpBanks NM_GUARDED_BY(mLock);
    CmNameSet mChangedLiveTables NM_GUARDED_BY(mLock);
    CmTimeStamp mHighestPlace NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
