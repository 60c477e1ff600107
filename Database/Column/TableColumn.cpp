// The life cycle, the cursors and the queries of CmTableColumn.
#include "Database/Column/TableColumn.h"

#include <algorithm>

#include "Database/Column/Internal/ColumnData.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

using SmColumnOperation = SmOperation<CmTableColumnError>;

// The error type is a parameter so that column, read cursor and write cursor callers each get
// their own class, with the pending error as its cause. Any fatal error counts here. Code that
// just reads asks StopsReaders first, which lets it continue with repaired indexes that exist only
// in memory.
template <class Error>
void CheckNoFatalError(const CmColumnData& data) NM_REQUIRES(ColumnLock) {
    if (data.fatalError)
        NM_THROW(Error,
                 "Previously occurred fatal error must be dealt with before continuing work on given table column!",
                 Error::PendingFatalError, *data.fatalError);
}

}  // namespace

CmTableColumn::CmTableColumn(ImColumnOwner& owner, CmColumnBank& bank, const SmBlockFileSettings& settings,
                             CmTimeSpan bufferTimeSpan)
    : mData(std::make_unique<CmColumnData>(owner, bank, settings, bufferTimeSpan)) {
    // The callback captures `this`, so the column must stay at its address for as long as mData
    // can call it.
    mData->handleFatalError = [this](SmRepairDepth depth) { HandleFatalError(depth); };
}

CmTableColumn::~CmTableColumn() {
    if (!IsInUse()) return;
    // Close does its full cleanup only at a count of 1. Setting it covers a column opened several
    // times as well as one that is in use through cursors alone, where the count of 0 would make
    // Close return at once. Attempt is there because an exception that leaves a destructor ends
    // the program.
    mOpenCount = 1;
    NmError::Attempt([this] { Close(); });
}

void CmTableColumn::CheckActive() const {
    if (!mActive) NM_THROW(CmTableColumnError, "Table column has been deactivated!", CmTableColumnError::Deactivated);
}

void CmTableColumn::CheckState() const {
    CheckActive();
    if (mData->StopsReaders()) CheckNoFatalError<CmTableColumnError>(*mData);
}

void CmTableColumn::CheckStateForChange() {
    CheckActive();
    // This has to come before the check. Repaired indexes held in memory go together with a fatal
    // error that stops writers, so they get another chance to reach the disk before that error
    // refuses the change.
    SaveRepairedIndexes();
    CheckNoFatalError<CmTableColumnError>(*mData);
}

void CmTableColumn::CheckWritable(CmTableColumnError::SmCode code) const {
    if (!mData->bank.IsWritable())
        NM_THROW(CmTableColumnError, "The bank '" + mData->bank.GetPath() + "' is not writable!", code);
}

void CmTableColumn::Open() {
    SmRepairInfo repairInfo;
    Open(repairInfo);
}

void CmTableColumn::Open(SmRepairInfo& repairInfo) {
    static constexpr SmColumnOperation Operation{CmTableColumnError::Open, "Error opening table column!",
                                                 "Fatal error occurred while opening a table column!"};
    mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        // The first user repairs and loads; later ones share the runs in memory. The count rises
        // last, so an Open that throws needs no matching Close.
        if (!IsInUse()) RepairAndLoadRuns(repairInfo);
        ++mOpenCount;
    });
}

// Escalates in steps: a normal repair if needed, then a full one if that fails, and another full
// one if the runs still cannot be loaded. An error after that goes to the caller. Unsaved indexes
// are tolerated throughout, so a column on a failing disk can still be read.
void CmTableColumn::RepairAndLoadRuns(SmRepairInfo& repairInfo) {
    // Must be read before the repair, which may change the state. The final report is made only
    // for a bank that was not already damaged.
    const bool wasDamaged = mData->bank.IsDamaged();
    constexpr SmUnsavedIndexes unsaved = SmUnsavedIndexes::KeepInMemory;
    try {
        Repair(repairInfo, SmRepairWhen::IfNeeded, SmRepairDepth::Normal, unsaved);
    } catch (const CmError&) {
        // A requested stop also arrives as an error. It must not start the longer full repair.
        if (repairInfo.IsStopRequested()) throw;
        Repair(repairInfo, SmRepairWhen::Always, SmRepairDepth::Full, unsaved);
    }
    try {
        mData->LoadRuns();
    } catch (const CmError&) {
        Repair(repairInfo, SmRepairWhen::Always, SmRepairDepth::Full, unsaved);
        mData->LoadRuns();
    }
    if (mData->fatalError && !wasDamaged) ReportUnsavedIndexes();
}

// Cursors can be opened and records changed without an Open. The runs are then loaded from the indexes first.
void CmTableColumn::LoadRunsUnlessInUse() {
    // In use, the runs are already in memory and can include buffered records.
    if (IsInUse()) return;
    try {
        mData->LoadRuns();
    } catch (const CmError& cause) {
        // If the repair declines, the original error goes on to the caller. The second load is not
        // guarded, so indexes that fail again after a repair are reported and not repaired in a
        // loop.
        if (!mData->RepairIndexes(cause, SmRepairDepth::Normal)) throw;
        mData->LoadRuns();
    }
}

void CmTableColumn::Close() {
    const CmColumnLock lock(mData->lock);
    // A surplus Close does nothing, so the count cannot fall below zero.
    if (mOpenCount == 0) return;
    if (mOpenCount == 1) {
        // The column owns its cursors, so every pointer from OpenReadCursor dangles after this.
        // The write cursor can have been opened several times, and each CloseWriteCursor takes
        // back one opening, hence the loop.
        mReadCursors.clear();
        while (mWriteCursor) CloseWriteCursor(mWriteCursor.get());
        // Buffered records have to go while the list of runs can still tell them from committed
        // ones, so this comes before the list is cleared.
        DropBufferedRecords();
        mData->slices.Clear();
        mData->files.Forget();
        mData->reportedDamages.clear();
        RequestRepairIfFailed();
    }
    // The count drops last. The column counts as in use during the cleanup, and if a step throws,
    // Close can be called again.
    --mOpenCount;
}

bool CmTableColumn::IsOpen() const {
    const CmColumnLock lock(mData->lock);
    return mOpenCount != 0;
}

// Unlike Close, this keeps the cursor objects. Clients may still hold pointers to them, and their
// calls then fail with a Deactivated error instead of touching freed memory.
void CmTableColumn::Deactivate() {
    const CmColumnLock lock(mData->lock);
    for (const std::unique_ptr<CmReadCursor>& cursor : mReadCursors) cursor->Deactivate();
    if (mWriteCursor) mWriteCursor->Deactivate();
    mData->slices.Clear();
    // Has to run before mActive is cleared, because RequestRepairIfFailed ignores an inactive
    // column.
    if (mOpenCount != 0) RequestRepairIfFailed();
    mActive = false;
}

bool CmTableColumn::IsActive() const {
    const CmColumnLock lock(mData->lock);
    return mActive;
}

// After a read error the indexes still say "CLOS". Without the primary index, the next opening repairs the column.
void CmTableColumn::RequestRepairIfFailed() {
    if (!mActive || !mData->fatalError || !mData->bank.IsWritable()) return;
    try {
        mData->files.GetPrimary().Delete();
    } catch (const CmError&) {
        // The next user of the column will run into the same error and request the repair again.
    }
}

NmThread::CmCriticalSection& CmTableColumn::GetLock() const { return mData->lock; }
CmColumnBank& CmTableColumn::GetColumnBank() const { return mData->bank; }
SmColumnKind CmTableColumn::GetType() const { return mData->kind; }
std::string CmTableColumn::GetTableName() const { return mData->owner.GetTableName(); }
signing_algorithm_t CmTableColumn::GetHashingAlgorithm() const { return mData->owner.GetHashingAlgorithm(); }

// The returned cursor belongs to the column. Callers give it back through CloseReadCursor and must
// not delete it. Read cursor errors leave unchanged, and other errors are wrapped as the cause of
// one.
CmReadCursor* CmTableColumn::OpenReadCursor(SmVisibility visibility) try {
    const CmColumnLock lock(mData->lock);
    CheckActive();
    if (mData->StopsReaders()) CheckNoFatalError<CmReadCursorError>(*mData);
    LoadRunsUnlessInUse();
    // The cursor is in the list while it opens, so that a repair of damaged indexes releases its files.
    CmReadCursor* const cursor = mReadCursors.emplace_back(new CmReadCursor(*mData, visibility)).get();
    try {
        cursor->Open();
    } catch (const CmError&) {
        // Takes the half-opened cursor off the list again, since the caller never gets a pointer
        // with which to close it.
        CloseReadCursor(cursor);
        throw;
    }
    return cursor;
} catch (const CmReadCursorError&) {
    throw;
} catch (const CmError& cause) {
    NM_THROW(CmReadCursorError, "Error opening read cursor for table column!", CmReadCursorError::Open, cause);
}

void CmTableColumn::CloseReadCursor(CmReadCursor* cursor) {
    const CmColumnLock lock(mData->lock);
    // Only addresses are compared, so null or a pointer that was already closed matches nothing
    // and is ignored.
    std::erase_if(mReadCursors, [&](const std::unique_ptr<CmReadCursor>& each) { return each.get() == cursor; });
}

CmWriteCursor* CmTableColumn::OpenWriteCursor() { return OpenWriteCursor_Internal(GetType()); }

CmWriteCursor* CmTableColumn::OpenWriteCursorUntyped() {
    const CmColumnLock lock(mData->lock);
    // The mode is chosen before the cursor is created and lasts until CloseWriteCursor destroys
    // it. A write cursor that already exists keeps the mode it has. The lock spans both steps, so
    // no other thread can open one in between.
    if (!mWriteCursor) mData->writesInBatches = true;
    return OpenWriteCursor_Internal(SmColumnKind::Ordinary);
}

CmWriteCursor* CmTableColumn::OpenWriteCursor_Internal(SmColumnKind kind) try {
    const CmColumnLock lock(mData->lock);
    CheckActive();
    SaveRepairedIndexes();
    CheckNoFatalError<CmWriteCursorError>(*mData);
    // A column has at most one write cursor. Further calls open the same one again and return the
    // same pointer, and `kind` then has no effect.
    if (mWriteCursor) {
        mWriteCursor->Open();
    } else {
        LoadRunsUnlessInUse();
        mWriteCursor.reset(new CmWriteCursor(*mData, kind));
        try {
            mWriteCursor->Open();
        } catch (const CmError&) {
            // A new cursor that failed to open must not stay, or the next call would take it for
            // an existing one and skip loading the runs.
            mWriteCursor.reset();
            throw;
        }
    }
    return mWriteCursor.get();
} catch (const CmWriteCursorError&) {
    throw;
} catch (const CmError& cause) {
    NM_THROW(CmWriteCursorError, "Error opening write cursor for table column!", CmWriteCursorError::Open, cause);
}

void CmTableColumn::CloseWriteCursor(CmWriteCursor* cursor) {
    const CmColumnLock lock(mData->lock);
    // The null test is needed on its own: without a write cursor, null would equal
    // mWriteCursor.get() and be dereferenced below.
    if (cursor == nullptr || cursor != mWriteCursor.get()) return;
    cursor->Close();
    // Other openings remain, so the buffered records and the cursor are still needed.
    if (cursor->IsOpen()) return;
    // The cursor is destroyed only afterwards, so that the column counts as in use and the runs are not reloaded.
    DropBufferedRecords();
    mWriteCursor.reset();
    mData->writesInBatches = false;
}

// The cursors stay in their lists and just let go of their files, so clients' pointers remain
// valid. ReopenCursors is the counterpart.
void CmTableColumn::CloseCursorsTemporarily() {
    const CmColumnLock lock(mData->lock);
    for (const std::unique_ptr<CmReadCursor>& cursor : mReadCursors) cursor->Suspend();
    if (mWriteCursor) mWriteCursor->Suspend();
}

void CmTableColumn::ReopenCursors() { ReopenCursors(CmReadCursor::SmIfGone::Invalidate); }

void CmTableColumn::ReopenCursors(CmReadCursor::SmIfGone ifGone) {
    const CmColumnLock lock(mData->lock);
    // The writer comes first, because it makes the files of a new column.
    if (mWriteCursor && mWriteCursor->IsOpen()) mWriteCursor->Reopen();
    for (const std::unique_ptr<CmReadCursor>& cursor : mReadCursors) cursor->Reopen(ifGone);
}

std::uint64_t CmTableColumn::GetNumberOfRecords(SmVisibility visibility) const {
    static constexpr SmColumnOperation Operation{
        CmTableColumnError::GetNumberOfRecords, "Error getting number of records in table column!",
        "Fatal error occurred while getting number of records in table column!"};
    return mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) -> std::uint64_t {
        CheckState();
        const CmTableColumnSlices& slices = mData->slices;
        // In use, the list of runs answers without touching the files. Otherwise the count comes
        // from the primary index, and `visibility` makes no difference.
        if (IsInUse())
            return slices.GetCommittedCount() + (visibility == SmVisibility::Committed ? 0 : slices.GetBufferedCount());
        const CmIndexReader reader(mData->files);
        return mData->files.GetPrimary().GetRecordCount();
    });
}

SmFirstAndLastRecord CmTableColumn::GetOuterRecords() const {
    static constexpr SmColumnOperation Operation{CmTableColumnError::GetCommittedTimeSlice,
                                                 "Error getting time slices of committed records in table column!"};
    // Both ends are fetched in one locked operation, so no change can fall between them.
    return mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        return SmFirstAndLastRecord{.firstRecord = mData->GetTimeSlice(SmColumnEnd::First, SmVisibility::Committed),
                                    .lastRecord = mData->GetTimeSlice(SmColumnEnd::Last, SmVisibility::Committed)};
    });
}

CmTimeSlice CmTableColumn::GetLastTimeSlice() const {
    static constexpr SmColumnOperation Operation{CmTableColumnError::GetCommittedTimeSlice,
                                                 "Error getting time slice of last committed record in table column!"};
    return mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        return mData->GetTimeSlice(SmColumnEnd::Last, SmVisibility::Committed);
    });
}

std::uint64_t CmTableColumn::GetUnusedSize() const {
    const CmColumnLock lock(mData->lock);
    return mData->files.GetUnusedSize();
}

CmTimeSlice CmTableColumn::GetColumnTimeSlice() const {
    const SmFirstAndLastRecord outer = GetOuterRecords();
    // Gaps between records are included: a first record 10-20 and a last one 80-90 give 10-90.
    return {outer.firstRecord.GetBegin(), outer.lastRecord.GetEnd()};
}

CmTimeSlice CmTableColumn::GetFirstRecordTimeSlice() const {
    const CmColumnLock lock(mData->lock);
    return mData->GetTimeSlice(SmColumnEnd::First, SmVisibility::IncludeBuffered);
}

CmTimeSlice CmTableColumn::GetLastRecordTimeSlice() const {
    const CmColumnLock lock(mData->lock);
    return mData->GetTimeSlice(SmColumnEnd::Last, SmVisibility::IncludeBuffered);
}

CmTimeSlice CmTableColumn::GetLatestRawTimeSlice() const {
    const CmColumnLock lock(mData->lock);
    return mData->slices.GetLastAddedTimeSlice();
}

void CmTableColumn::GetDataFiles(const CmTimeSlice& slice, CmDataFiles& files) const {
    static constexpr SmColumnOperation Operation{CmTableColumnError::GetDataFiles,
                                                 "Error getting data files of time slice in table column!"};
    mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        // CheckActive alone is enough, so the files can still be listed while a fatal error is
        // pending.
        CheckActive();
        const CmIndexReader reader(mData->files);
        const std::string path = mData->bank.GetPath();
        for (const SmCompoundEntry& block : mData->files.GetCompound().GetEntries())
            if (slice.GetBegin() <= block.times.GetEnd() && slice.GetEnd() >= block.times.GetBegin())
                files[path].push_back(GetBlockFileName(block.blockNumber));
    });
}

SmFirstAndLastRecord CmTableColumn::StoreOuterRecords(SmVisibility visibility) {
    SmFirstAndLastRecord summary;
    summary.source = SmFirstAndLastRecord::SmSource::Files;
    const CmScopedReadCursor cursor(*this, visibility);
    summary.hasRecords = cursor->IsValid();
    // Without records the bank is left untouched. RefreshCachedRecordValues depends on this and
    // deals with the old values itself.
    if (!summary.hasRecords) return summary;
    // A new cursor starts at the last record, so that end is read first and a single MoveFirst
    // reaches the other.
    summary.lastRecord = cursor->GetTimeSlice();
    summary.lastMetaData = cursor->GetMetaData();
    cursor->MoveFirst();
    summary.firstRecord = cursor->GetTimeSlice();
    summary.firstMetaData = cursor->GetMetaData();

    CmColumnBank& bank = mData->bank;
    bank.SetEndTimeOfFirstRecord(summary.firstRecord.GetEnd());
    bank.SetMetaDataOfFirstRecord(summary.firstMetaData);
    bank.SetBeginTimeOfLastRecord(summary.lastRecord.GetBegin());
    bank.SetMetaDataOfLastRecord(summary.lastMetaData);
    // A sequence that a crash has left open ends with the table.
    bank.AddTimeSlice({summary.firstRecord.GetBegin(), summary.lastRecord.GetEnd()});
    return summary;
}

SmFirstAndLastRecord CmTableColumn::ComputeSummary() {
    const CmColumnLock lock(mData->lock);
    return StoreOuterRecords(SmVisibility::Committed);
}

void CmTableColumn::RefreshCachedRecordValues() {
    const CmColumnLock lock(mData->lock);
    const SmFirstAndLastRecord summary = StoreOuterRecords(SmVisibility::Committed);
    if (summary.hasRecords) return;
    // The column is empty, so these slices are still as constructed. Storing their times replaces
    // those of records that no longer exist.
    mData->bank.SetEndTimeOfFirstRecord(summary.firstRecord.GetEnd());
    mData->bank.SetBeginTimeOfLastRecord(summary.lastRecord.GetBegin());
}

void CmTableColumn::UpdateCachedRecordValues() {
    const CmColumnLock lock(mData->lock);
    StoreOuterRecords(SmVisibility::IncludeBuffered);
}

bool CmTableColumn::HasCommittedRecords() const {
    const CmColumnLock lock(mData->lock);
    // Only Open counts here. If the column is in use just through cursors, the bank still answers.
    return mOpenCount != 0 ? mData->slices.GetCommittedCount() != 0 : !IsBankEmpty();
}

bool CmTableColumn::IsEmpty(SmEmptyTest test) const {
    return test == SmEmptyTest::AskBank ? IsBankEmpty() : !HasCommittedRecords();
}

CmHashLists CmTableColumn::GetPendingHashLists() const {
    const CmColumnLock lock(mData->lock);
    // This is a copy; the hashes stay in the list until TakeRecordHashes collects them.
    return mData->slices.CopyHashes();
}

void CmTableColumn::TakeRecordHashes(CmTimeSpan minimumSpan, std::uint64_t keep, CmHashLists& output) {
    const CmColumnLock lock(mData->lock);
    mData->slices.TakeHashesForSigning(minimumSpan, keep, output);
}

std::string CmTableColumn::GetSignatureHash() const {
    const CmColumnLock lock(mData->lock);
    // Returned by value, because a reference would be read after the lock is gone.
    return mSignatureHash;
}

void CmTableColumn::SetSignatureHash(const std::string& hash) {
    const CmColumnLock lock(mData->lock);
    mSignatureHash = hash;
}

}  // namespace NmDatabase
