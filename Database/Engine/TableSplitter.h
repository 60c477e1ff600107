// Splits a live table: its stored records become a local archive, and the table continues with an empty folder.
//
// Nothing is copied. The folders of the table and of a new, empty archive change places while the locks of both are
// held, so readers and writers of this table wait and their cursors stay valid. Other tables are not affected.
// doc/database-recovery.md follows a split step by step.
//
// Thread-safe. Failures throw CmTableError (CreateLocalArchive); whichever step fails, no record is lost.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "Database/Engine/FolderSwap.h"
#include "Database/Engine/TableLifeCycle.h"
#include "Database/Table/TableSplit.h"
#include "Primitives/Thread/Deadline.h"

namespace NmDatabase {

class CmTableSplitter {
public:
    CmTableSplitter(CmEngineContext& context, CmTableLifeCycle& lifeCycle) : mContext(context), mLifeCycle(lifeCycle) {}

    // Runs with the live table's lock held, so it must not take the main lock.
    using CmChange = std::function<void()>;

    // --- The caller has reserved the table's name. ---

    // Returns the archive's name, which is made up if it is empty. If the test finds the table empty,
    // nothing happens and the result is empty. A power cut does not change the archive's name any more.
    std::string CreateLocalArchiveInternal(const std::string& name, std::string archiveName, SmEmptyTest emptyTest);
    // Splits the table unless it is empty, and then runs the change. No record can be written in between, so the change
    // finds the table without records. Returns the archive's name, or an empty string if none was made.
    std::string SplitAndChange(const std::string& name, SmContinuity continuity, const CmChange& change);
    // Returns an empty string if there was nothing to split.
    std::string SplitLiveTable(const std::string& name, SmContinuity continuity = SmContinuity::ContinueSequences);
    // The same for a recorder that opens the table. What is split off still belongs to the camera's newest hour.
    void SplitForWriter(CmTable& table);
    // Makes sure that the live table comes after its archives in the order of recording. A split does this itself, but
    // only as long as the archives are still the table's.
    void CorrectPlace(CmTable& live);
    // Splits the table if it has reached the largest size or the span, and reports a split that took too long.
    void SplitTableIfNeeded(CmTable& table, NmTimeStamp::CmTimeSpan longestSpan);

    // --- These reserve the names themselves. ---

    // Splits the table if one of its stickers overlaps its records, because only archives can be locked.
    void SplitTableIfStickered(const std::string& name);
    // Splits the bank's monitored tables that have recorded nothing for the given time. It skips names that are
    // reserved.
    void SplitLiveTablesWithOldData(const NmFile::CmDirectory& bank, NmTimeStamp::CmTimeSpan age);
    // Calls SplitLiveTablesWithOldData if the configured interval has passed since it last did for this bank. It also
    // measures the bank's disk for GetLargestSize.
    void CheckLiveTables(const NmFile::CmDirectory& bank);

    // No table that is recorded covers much more time than this: `max_minutes`, or a day if that is not set.
    NmTimeStamp::CmTimeSpan GetLongestSpan() const;
    // Nor is any much larger than this: `max_size_in_mb`, or a share of its disk. So a disk that holds less than an
    // hour of its cameras has archives that can be deleted. Zero stands for any size.
    std::uint64_t GetLargestSize(const CmTable& table);
    // The archives that limits of space spare; see CmArchiveMap.
    std::vector<std::string> GetNewestHour(const std::string& name);
    // The span is that of the records or of their arrival, whichever is longer, because a camera's clock may have
    // stopped. A size of zero is not tested.
    static bool IsSplitDue(CmTable& table, std::uint64_t maximumSize, NmTimeStamp::CmTimeSpan maximumSpan);

private:
    std::string ReserveFreeName(const CmTable& live, const std::string& stem, std::string_view suffix,
                                TableReservationsScope& scope);
    std::unique_ptr<CmTable> CreateArchive(const CmTable& live, const std::string& name);
    std::string Split(const std::string& name, std::string archiveName, SmEmptyTest emptyTest, SmContinuity continuity,
                      const CmChange& change);
    void SplitInto(const CmTablePtr& live, std::unique_ptr<CmTable> newArchive, const std::string& temporaryName,
                   SmContinuity continuity, const CmChange& change);
    void ExchangeContents(CmTable& live, const CmTablePtr& archive, CmFolderSwap& swap, SmContinuity continuity);
    void HandOverRecords(CmTable& live, const CmTablePtr& archive, CmFolderSwap& swap, SmContinuity continuity);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    void MeasureDisk(const NmFile::CmDirectory& bank);

    NmThread::CmCriticalSection mCheckLock;
    std::map<NmFile::CmDirectory, NmThread::CmDeadline> mNextChecks NM_GUARDED_BY(mCheckLock);
    // The bytes of the disk for each live table.
    std::map<NmFile::CmDirectory, std::uint64_t> mShares NM_GUARDED_BY(mCheckLock);
};

}  // namespace NmDatabase
