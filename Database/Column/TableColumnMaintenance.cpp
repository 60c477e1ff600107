// The operations of CmTableColumn that remove, stretch and repair records.
#include "Database/Column/TableColumn.h"

#include <list>
#include <utility>

#include "Database/Bank/CountedChange.h"
#include "Database/Blocks/FileNames.h"
#include "Database/Column/Internal/ColumnData.h"
#include "Database/Column/Internal/ColumnRepair.h"
#include "Database/Column/Internal/RecordRemover.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

using SmColumnOperation = SmOperation<CmTableColumnError>;

// Shared by RemoveRecords and RemoveAllRecords. Its code is also what CheckWritable gets, so a
// refusal for a bank that is not writable carries the same code as a failed removal.
constexpr SmColumnOperation Removing{CmTableColumnError::RemoveRecords, "Error removing table column records!",
                                     "Fatal error occurred while removing records from table column!"};
constexpr SmColumnOperation Repairing{CmTableColumnError::Repair, "Error repairing table column!"};

// Decides which files DeleteColumnFiles may delete; a name that matches no pattern stays in the
// folder. A temporary copy counts only if the part before the suffix is itself a block file name,
// so "block1.blk,tmp" is accepted and "x,tmp" is not.
bool IsRecordOrIndexFile(std::string_view name) {
    if (name.ends_with(TemporaryBlockSuffix))
        return ParseBlockFileName(name.substr(0, name.rfind(TemporaryBlockSuffix))).has_value();
    return ParseBlockFileName(name) || ParseSecondaryIndexFileName(name) || name == CompoundIndexFileName;
}

}  // namespace

// An invalid slice is ignored without an error, unlike in ExpandTimeSlice, which throws for it.
void CmTableColumn::RemoveRecordsInTimeSlice(const CmTimeSlice& slice, const SmRemoval& removal) {
    if (slice.IsValid()) RemoveRecords({slice}, removal);
}

// Works out what would change before it touches cursors or files. The trust lives outside the
// body, because the body can run a second time after a repair: the first run takes Unknown and
// leaves Repaired behind for the next one.
void CmTableColumn::RemoveRecords(const std::vector<CmTimeSlice>& slices, const SmRemoval& removal) {
    SmIndexTrust trust = SmIndexTrust::Unknown;
    mData->RunAndRepair(NM_LOCATION, Removing, SmRepairDepth::Full, [&]() NM_REQUIRES(ColumnLock) {
        CheckStateForChange();
        LoadRunsUnlessInUse();
        CmRecordRemover remover(*mData, slices, removal, std::exchange(trust, SmIndexTrust::Repaired));
        // Comes before the check for a writable bank. A removal that would change nothing
        // therefore succeeds in a read-only bank and leaves the open cursors alone.
        if (!remover.ChangesAnything()) return;
        CheckWritable(Removing.code);

        // Keeps the indexes open for writing while the write cursor is suspended. Otherwise each removal during a
        // recording would save and sync them.
        CmIndexWriter indexes(mData->files);
        // The records are rearranged while no cursor stands on them. The cursors reopen only after
        // Execute, and the state is checked on both sides of the change.
        CloseCursorsTemporarily();
        CheckState();
        remover.Execute();
        ReopenCursors();
        CheckState();
        // Closed here and not by the destructor, so that the writer has ended before the outer
        // records are stored.
        indexes.Close();
        if (remover.RemovesRecords() && !mData->owner.IsLiveTable()) StoreOuterRecords(SmVisibility::IncludeBuffered);
    });
}

void CmTableColumn::RemoveAllRecords() {
    // Checks for a writable bank at once, without first looking whether there is anything to
    // remove. So even an empty column refuses this in a read-only bank.
    mData->Run(NM_LOCATION, Removing, [&]() NM_REQUIRES(ColumnLock) {
        CheckStateForChange();
        CheckWritable(Removing.code);
        CloseCursorsTemporarily();
        CheckState();
        DeleteColumnFiles();
        // Zero records leave no run and set both counts to zero. Reset is used and not Clear,
        // because Clear would also end buffering; a column that was buffering goes on doing so.
        // The bank's time slice and the new empty index files follow before the cursors reopen, so
        // that these meet a summary and a folder that agree.
        mData->slices.Reset({}, {}, 0);
        mData->bank.ClearTimeSlice();
        mData->bank.CreateEmptyIndexFiles();
        ReopenCursors();
        CheckState();
    });
}

// Goes through the folder and not through the indexes, so blocks that no index lists are deleted
// too. The bank is told of the change before the first deletion.
void CmTableColumn::DeleteColumnFiles() {
    mData->bank.BeginChange();
    mData->files.GetPrimary().Delete();
    std::list<NmFile::CmFile> files;
    CmDatabaseStorage::ListFiles(mData->bank.GetDirectory(), files);
    for (const NmFile::CmFile& file : files) {
        if (!IsRecordOrIndexFile(file.GetName())) continue;
        // Created before the deletion and destroyed after it, once for each file, so that the
        // bank's count of bytes can follow each step even if a later file fails.
        const CmCountedChange counted(mData->bank, file);
        CmDatabaseStorage::DeleteFileWithRetry(file);
    }
}

// Stretches the outer records and adds none, unless the column is empty; then one state record
// covers the whole slice. If the records reach from 0 to 1240, the slice -50 to 1250 moves the
// begin of the first to -50 and the end of the last to 1250.
void CmTableColumn::ExpandTimeSlice(const CmTimeSlice& slice) {
    static constexpr SmColumnOperation Operation{CmTableColumnError::ExpandTimeSlice,
                                                 "Error expanding time slice of table column!",
                                                 "Fatal error occurred while expanding time slice of table column!"};
    if (!slice.IsValid()) NM_THROW(CmTableColumnError, "Expansion timeslice is not valid!", Operation.code);
    mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckStateForChange();
        LoadRunsUnlessInUse();
        const CmTimeSlice first = GetFirstRecordTimeSlice(), last = GetLastRecordTimeSlice();
        const bool growsBack = slice.GetBegin() < first.GetBegin();
        const bool growsForward = slice.GetEnd() > last.GetEnd();
        // In an empty column the first slice is invalid and the two flags mean nothing, so its
        // validity is tested first. A slice that is already covered returns before the check for a
        // writable bank.
        if (first.IsValid() && !growsBack && !growsForward) return;
        CheckWritable(Operation.code);

        if (!first.IsValid()) {
            CmRecord record(SmRecordData{slice.GetBegin(), slice.GetEnd()});
            // The temporary cursor is gone at the end of this statement, so the state is checked
            // after it has closed.
            CmScopedWriteCursor(*this)->AddRecord(record, {.state = true});
            return CheckState();
        }
        CmIndexWriter indexes(mData->files);
        // With a single record both ends are the same one, and two separate changes would undo
        // each other. For a record from 0 to 40 and the slice -50 to 100, the second would write 0
        // to 100, because it still uses the old begin. Unite gives -50 to 100 at once.
        if (first == last) {
            mData->Restamp(SmColumnEnd::Last, first.Unite(slice));
        } else {
            if (growsBack) mData->Restamp(SmColumnEnd::First, {slice.GetBegin(), first.GetEnd()});
            if (growsForward) mData->Restamp(SmColumnEnd::Last, {last.GetBegin(), slice.GetEnd()});
        }
        indexes.Close();
    });
}

bool CmTableColumn::HasFatalError() const {
    const CmColumnLock lock(mData->lock);
    return mData->fatalError != nullptr;
}

// Returns a copy made under the lock, or null without an error. The caller may keep it while the
// column handles or replaces its own.
std::unique_ptr<CmError> CmTableColumn::GetFatalError() const {
    const CmColumnLock lock(mData->lock);
    return std::unique_ptr<CmError>(mData->fatalError ? mData->fatalError->Clone() : nullptr);
}

void CmTableColumn::HandleFatalError() { HandleFatalError(SmRepairDepth::Full); }

void CmTableColumn::HandleFatalError(SmRepairDepth depth) {
    static constexpr SmColumnOperation Operation{CmTableColumnError::HandleFatalError,
                                                 "Error handling fatal error of table column!"};
    mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        // An inactive column goes on even without a fatal error, so that CheckActive can report
        // it. That check has to stay ahead of the first use of the error, which may be null here.
        if (mActive && !mData->fatalError) return;
        const std::string subject =
            "Handling fatal error of column '" + GetName() + "' of table '" + GetTableName() + "'";
        std::unique_ptr<CmError> handled;
        try {
            CheckActive();
            mData->PostEvent(SmEventId::HandlingColumnErrorBegun, SmSeverity::Warning,
                             subject + "!\n\n" + mData->fatalError->GetDescription());
            // The fatal error is cleared only after this, so the write cursor does not save its damaged indexes.
            CloseCursorsTemporarily();
            handled = std::move(mData->fatalError);
            SmRepairInfo repairInfo;
            mData->Run(NM_LOCATION, Repairing, [&]() NM_REQUIRES(ColumnLock) {
                DoRepair(*mData, repairInfo, depth, SmUnsavedIndexes::KeepInMemory);
            });
            // The runs are loaded afresh from the repaired indexes, and Restore then adds what the
            // indexes do not know. If the column is not in use, the new list stays empty and
            // Restore takes over nothing but the buffer time span.
            CmTableColumnSlices before = std::exchange(mData->slices, CmTableColumnSlices(GetType()));
            if (IsInUse()) mData->LoadRuns();
            mData->slices.Restore(std::move(before));
            // Indexes that exist only in memory count as unsaved if the bank is writable. In a
            // read-only bank there is nothing to save, so the error counts as handled.
            const bool isSaved = !mData->bank.IsWritable() || !mData->files.AreRemembered();
            if (!isSaved) mData->fatalError = std::move(handled);  // Only readers continue.
            ReopenCursors(CmReadCursor::SmIfGone::MoveBack);
            CheckState();
            if (!isSaved) return ReportUnsavedIndexes();
        } catch (const CmError& error) {
            // Puts the error back if the repair or the reopening failed. If it was already put
            // back above, the pointer is null and the error in place is kept.
            if (handled) mData->fatalError = std::move(handled);
            mData->PostEvent(SmEventId::HandlingColumnErrorFailed, SmSeverity::FatalError,
                             subject + " failed!\n\n" + error.GetDescription());
            throw;
        }
        mData->PostEvent(SmEventId::HandlingColumnErrorSucceeded, SmSeverity::Info, subject + " succeeded!");
    });
}

// Reports without throwing, because readers can go on. It needs the fatal error to be back in its
// place, since its description is part of the text.
void CmTableColumn::ReportUnsavedIndexes() const {
    mData->PostEvent(SmEventId::HandlingColumnErrorFailed, SmSeverity::FatalError,
                     "Column '" + GetName() + "' of table '" + GetTableName() +
                         "' cannot record until its disk allows a repair! What the disk can read is played.\n\n" +
                         mData->fatalError->GetDescription());
}

// Tries again to write indexes that an earlier repair could keep only in memory. Without such
// indexes a pending error is left for HandleFatalError.
void CmTableColumn::SaveRepairedIndexes() {
    const CmColumnLock lock(mData->lock);
    if (mData->fatalError && mData->files.AreRemembered()) HandleFatalError(SmRepairDepth::Normal);
}

bool CmTableColumn::NeedsRepair() const {
    const CmColumnLock lock(mData->lock);
    if (IsInUse())
        NM_THROW(CmTableColumnError,
                 "Table column must be closed before it can be checked whether a repair is necessary!",
                 CmTableColumnError::NotClosed);
    return NeedsRepair(mData->bank, mData->settings);
}

// An error while verifying counts as a need for repair and does not reach the caller. The compound
// table is not looked at if the primary one already fails.
bool CmTableColumn::NeedsRepair(CmColumnBank& bank, const SmBlockFileSettings& settings) try {
    return !CmPrimaryTable(bank, settings).Verify() || !CmCompoundTable(bank, settings).Verify();
} catch (const CmError&) {
    return true;
}

void CmTableColumn::Repair(SmRepairInfo& repairInfo, SmRepairWhen when, SmRepairDepth depth) {
    Repair(repairInfo, when, depth, SmUnsavedIndexes::Fail);
}

// The public overload passes Fail, so there a repair whose indexes cannot be written is an error.
// HandleFatalError instead calls DoRepair with KeepInMemory.
void CmTableColumn::Repair(SmRepairInfo& repairInfo, SmRepairWhen when, SmRepairDepth depth, SmUnsavedIndexes unsaved) {
    mData->Run(NM_LOCATION, Repairing, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        if (IsInUse())
            mData->files.ThrowInconsistency(NM_LOCATION, "Table column must be closed before it can be repaired!");
        // Remembered indexes are already the result of a repair, so the files are not verified
        // again. With Always this shortcut does not apply.
        if (when == SmRepairWhen::IfNeeded && (mData->files.AreRemembered() || !NeedsRepair())) return;
        if (when == SmRepairWhen::IfNeeded) repairInfo.SetRepairStarted();
        DoRepair(*mData, repairInfo, depth, unsaved);
    });
}

}  // namespace NmDatabase
