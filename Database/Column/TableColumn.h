// One column of a table: its records in time order, in one folder of block files and index files. See README.md.
//
// Open the column, which repairs it if needed, and then use it through its cursors. A record that cannot be read fails
// alone, and damaged indexes are repaired by the operation that finds them. A failed write becomes the column's fatal
// error: all further work is refused until HandleFatalError has repaired the column. In a bank that is not writable, no
// operation changes a file.
//
// Thread-safe. One recursive lock guards the column and its cursors; take it after the table's lock and before those of
// the banks. Failures throw CmTableColumnError, or the error of the cursor that an operation uses. Closing and
// deactivating throw nothing: if they cannot save the indexes, that becomes the fatal error.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Database/Bank/RepairInfo.h"
#include "Database/Column/ColumnLock.h"
#include "Database/Column/ColumnOwner.h"
#include "Database/Column/ReadCursor.h"
#include "Database/Column/RepairDepth.h"
#include "Database/Column/TableColumnSlices.h"
#include "Database/Column/WriteCursor.h"
#include "Database/ColumnBank/ColumnBank.h"
#include "Primitives/Error/Attempt.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// Selects the records that a removal takes.
struct SmRemoval {
    bool buffered = false;
    bool committed = false;
    // Matters only in a state column. If it is false, records of zero length stay, and a running sequence in the
    // interval is moved to the interval's end.
    bool zeroLength = false;
};

enum class SmRepairWhen { IfNeeded, Always };
enum class SmClearBuffer { Everything, KeepNewest };
// The bank's time range includes buffered records.
enum class SmEmptyTest { AskBank, CommittedRecords };

// Maps a folder's path to file names.
using CmDataFiles = std::map<std::string, std::vector<std::string>>;

class CmTableColumn {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    // The owner and the bank must outlive the column, or at least its Deactivate. Nothing is opened.
    CmTableColumn(ImColumnOwner& owner, CmColumnBank& bank, const SmBlockFileSettings& settings,
                  CmTimeSpan bufferTimeSpan);
    ~CmTableColumn();
    CmTableColumn(const CmTableColumn&) = delete;
    CmTableColumn& operator=(const CmTableColumn&) = delete;

    // --- Life cycle ---

    // Opens are counted. The last Close destroys all cursors and removes the records that are still buffered.
    void Open();
    void Open(SmRepairInfo& repairInfo);
    void Close();
    bool IsOpen() const;
    // Saves and releases all files for good. The opens and the cursors remain, but can only be closed.
    void Deactivate();
    bool IsActive() const;

    // --- Properties. These take no lock. ---

    NmThread::CmCriticalSection& GetLock() const;
    CmColumnBank& GetColumnBank() const;
    SmColumnKind GetType() const;
    bool IsStateColumn() const { return NmDatabase::IsStateColumn(GetType()); }
    std::string GetName() const { return GetColumnBank().GetName(); }
    std::string GetTableName() const;
    signing_algorithm_t GetHashingAlgorithm() const;

    // --- Cursors. The column owns them; the pointers are never null. ---

    CmReadCursor* OpenReadCursor(SmVisibility visibility);
    void CloseReadCursor(CmReadCursor* cursor);
    // All writers get the same cursor. The last close removes the records that are still buffered.
    CmWriteCursor* OpenWriteCursor();
    // If this creates the cursor, it stores records as they are given, the last ones only at its close. For copying.
    CmWriteCursor* OpenWriteCursorUntyped();
    void CloseWriteCursor(CmWriteCursor* cursor);
    // Saves the indexes and releases all files, so that the folder can be moved; check HasFatalError afterwards. Hold
    // the column's lock until ReopenCursors, which returns each read cursor to its record or leaves it invalid.
    // While a fatal error is pending, the cursors stay closed until HandleFatalError succeeds.
    void CloseCursorsTemporarily();
    void ReopenCursors();

    // --- Records. A running sequence lasts until the reference time. Without a record, a slice is invalid. ---

    std::uint64_t GetNumberOfRecords(SmVisibility visibility) const;
    // Committed records only, without meta data. These throw if the column is deactivated or has a fatal error.
    SmFirstAndLastRecord GetOuterRecords() const;
    CmTimeSlice GetLastTimeSlice() const;
    CmTimeSlice GetColumnTimeSlice() const;
    // These include buffered records and never throw.
    CmTimeSlice GetFirstRecordTimeSlice() const;
    CmTimeSlice GetLastRecordTimeSlice() const;
    // The last record as it is stored, so a running sequence has zero length.
    CmTimeSlice GetLatestRawTimeSlice() const;
    // Returns the bytes that are preallocated for further records. The bank counts them as used.
    std::uint64_t GetUnusedSize() const;
    // Appends the names of the block files that overlap the slice, in time order.
    void GetDataFiles(const CmTimeSlice& slice, CmDataFiles& files) const;

    // --- Summaries and the bank's cached values ---

    SmFirstAndLastRecord GetCachedSummary() const { return GetColumnBank().GetFirstAndLastRecord(); }
    // Reads the first and the last committed record, and stores their values in the bank.
    SmFirstAndLastRecord ComputeSummary();
    // The same, but it also widens the bank's time range to the committed records.
    void RefreshCachedRecordValues();
    // Stores the values of the first and the last record, buffered ones included.
    void UpdateCachedRecordValues();
    // A closed column asks its bank.
    bool HasCommittedRecords() const;
    bool IsEmpty(SmEmptyTest test) const;
    bool IsBankEmpty() const { return GetColumnBank().IsEmpty(); }

    // --- Buffering ---

    // Buffers new records until the next commit.
    void BeginBufferingRecords();
    // Commits the runs from `time` on, and returns the first record that this committed.
    CmTimeSlice CommitRecords(CmTimeStamp time);
    // KeepNewest spares the records within `keep` of the column's end.
    void ClearBuffer(CmTimeSpan keep, SmClearBuffer mode);
    void ClearBufferIfOpen(CmTimeSpan keep, SmClearBuffer mode);
    // Removes buffered records before the cutoff. Where it can, it waits until a whole block file is outdated.
    void RemoveOutdatedBufferedRecords(CmTimeStamp cutoff);
    // The same, but these throw CmTableError. The first returns the cutoff to use for the table's other columns.
    CmTimeStamp RemoveOutdatedBufferedRecordsOnMaster(CmTimeStamp cutoff);
    void RemoveOutdatedBufferedRecordsOnNonMaster(CmTimeStamp cutoff);
    bool HasBufferedRecords() const;
    CmTimeSlice GetBufferedTimeSliceAt(CmTimeStamp time) const;
    void SetBufferTimeSpan(CmTimeSpan span);
    // Exchanges the runs and their hashes. Use it when the column's folder has been swapped.
    void SwapTimeSliceList(CmTableColumnSlices& list);

    // --- Sequences of state columns ---

    // Starts a sequence at `time`, or lets the one that covers `time` run again. Later records are removed.
    void CommitState(CmTimeStamp time);
    // Starts a sequence at `time`, unless one is running or the last record ends later.
    void AddEndRecord(CmTimeStamp time, CmWriteCursor& cursor);
    // Starts a sequence with the given meta data.
    void AddMarkerRecord(CmTimeStamp time, std::uint64_t metaData);
    // Empties the column if it holds nothing but such a marker.
    void RemoveInheritedSequence();
    // Ends a running sequence: at the reference time in a column of the kind State, and at the end of `slice` in a
    // commit sequence column. Returns false if none was running.
    bool EndOpenRecord(const CmTimeSlice& slice);
    // Only for an open column of the kind State.
    void EndOpenRecordNow();
    // Ends the running sequence of a commit sequence column at the end of `slice`. If the slice is invalid or leaves
    // the sequence no time, the sequence is removed together with the records in the slice.
    void AlignOpenRecord(const CmTimeSlice& slice, CmWriteCursor* cursor = nullptr);
    // Stretches the first and the last record to cover the slice. An empty column gets one record.
    void ExpandTimeSlice(const CmTimeSlice& slice);

    // --- Signing ---

    CmHashLists GetPendingHashLists() const;
    // See CmTableColumnSlices::TakeHashesForSigning.
    void TakeRecordHashes(CmTimeSpan minimumSpan, std::uint64_t keep, CmHashLists& output);
    std::string GetSignatureHash() const;
    void SetSignatureHash(const std::string& hash);

    // --- Removal ---

    // Removes the selected records that lie wholly inside the closed interval. In a state column, a first record that
    // reaches beyond the interval is shortened. An invalid slice changes nothing.
    void RemoveRecordsInTimeSlice(const CmTimeSlice& slice, const SmRemoval& removal);
    void RemoveAllRecords();

    // --- Fatal errors and repair ---

    bool HasFatalError() const;
    // Returns a copy, or null if there is none.
    std::unique_ptr<NmError::CmError> GetFatalError() const;
    // Repairs the column in full and restores its opens and cursors. Does nothing without a fatal error.
    void HandleFatalError();
    // If the disk refused the repaired indexes, it may have space again.
    void SaveRepairedIndexes();
    // These need a closed column.
    bool NeedsRepair() const;
    static bool NeedsRepair(CmColumnBank& bank, const SmBlockFileSettings& settings);
    void Repair(SmRepairInfo& repairInfo, SmRepairWhen when, SmRepairDepth depth);

private:
    void CheckActive() const NM_REQUIRES(ColumnLock);
    void CheckState() const NM_REQUIRES(ColumnLock);
    void CheckStateForChange() NM_REQUIRES(ColumnLock);
    void CheckWritable(CmTableColumnError::SmCode code) const;
    bool IsInUse() const NM_REQUIRES(ColumnLock) { return mOpenCount != 0 || mWriteCursor || !mReadCursors.empty(); }
    void RepairAndLoadRuns(SmRepairInfo& repairInfo) NM_REQUIRES(ColumnLock);
    void HandleFatalError(SmRepairDepth depth);
    void Repair(SmRepairInfo& repairInfo, SmRepairWhen when, SmRepairDepth depth, SmUnsavedIndexes unsaved);
    void ReportUnsavedIndexes() const NM_REQUIRES(ColumnLock);
    void ReopenCursors(CmReadCursor::SmIfGone ifGone);
    void LoadRunsUnlessInUse() NM_REQUIRES(ColumnLock);
    CmWriteCursor* OpenWriteCursor_Internal(SmColumnKind kind);
    void DropBufferedRecords() NM_REQUIRES(ColumnLock);
    void RequestRepairIfFailed() NM_REQUIRES(ColumnLock);
    SmFirstAndLastRecord StoreOuterRecords(SmVisibility visibility) NM_REQUIRES(ColumnLock);
    // The slices are in time order.
    void RemoveRecords(const std::vector<CmTimeSlice>& slices, const SmRemoval& removal);
    void DeleteColumnFiles() NM_REQUIRES(ColumnLock);

    const std::unique_ptr<CmColumnData> mData;
    bool mActive NM_GUARDED_BY(ColumnLock) = true;
    std::uint64_t mOpenCount NM_GUARDED_BY(ColumnLock) = 0;
    std::vector<std::unique_ptr<CmReadCursor>> mReadCursors NM_GUARDED_BY(ColumnLock);
    std::unique_ptr<CmWriteCursor> mWriteCursor NM_GUARDED_BY(ColumnLock);
    std::string mSignatureHash NM_GUARDED_BY(ColumnLock);
};

// These keep a cursor open for a scope.
class CmScopedReadCursor {
public:
    CmScopedReadCursor(CmTableColumn& column, SmVisibility visibility)
        : mColumn(column), mCursor(column.OpenReadCursor(visibility)) {}
    ~CmScopedReadCursor() {
        NmError::Attempt([this] { mColumn.CloseReadCursor(mCursor); });
    }
    CmScopedReadCursor(const CmScopedReadCursor&) = delete;
    CmScopedReadCursor& operator=(const CmScopedReadCursor&) = delete;

    CmReadCursor& operator*() const { return *mCursor; }
    CmReadCursor* operator->() const { return mCursor; }

private:
    CmTableColumn& mColumn;
    CmReadCursor* const mCursor;
};

class CmScopedWriteCursor {
public:
    explicit CmScopedWriteCursor(CmTableColumn& column) : mColumn(column), mCursor(column.OpenWriteCursor()) {}
    ~CmScopedWriteCursor() {
        NmError::Attempt([this] { mColumn.CloseWriteCursor(mCursor); });
    }
    CmScopedWriteCursor(const CmScopedWriteCursor&) = delete;
    CmScopedWriteCursor& operator=(const CmScopedWriteCursor&) = delete;

    CmWriteCursor& operator*() const { return *mCursor; }
    CmWriteCursor* operator->() const { return mCursor; }

private:
    CmTableColumn& mColumn;
    CmWriteCursor* const mCursor;
};

}  // namespace NmDatabase
