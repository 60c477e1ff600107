/*
 * Moves a position through one column's stored records and reads the record it stands on. Two
 * sources work together: mPosition walks the files record by record, while the list of runs in
 * mData.slices knows the column's ends and which records are buffered. Where the two contradict
 * each other, the cursor throws instead of guessing. File work runs in a lambda under
 * mData.RunAndRepair, and simple queries just take the column's lock. Open must come before any
 * movement. Suspend and Reopen then drop and rebuild the position around work that needs the files
 * closed, with the record's begin time as the only memory.
 */
#include "Database/Column/ReadCursor.h"

#include <utility>

#include "Database/Column/Internal/ColumnData.h"
#include "Database/Column/Internal/ReadPosition.h"
#include "Database/Record/DamagedSubRecords.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

using SmRead = SmOperation<CmReadCursorError>;

constexpr char InvalidCursor[] = "Read cursor is invalid!";
constexpr char InvalidCursorForMove[] = "Cannot move to previous record of invalid read cursor!";

}  // namespace

CmReadCursor::CmReadCursor(CmColumnData& data, SmVisibility visibility) : mData(data), mVisibility(visibility) {}

CmReadCursor::~CmReadCursor() = default;

// In a column without visible records the last slice is invalid. The cursor is then open but
// invalid: CheckState passes, CheckValid throws, and MoveFirst or MoveLast can still be tried
// later.
void CmReadCursor::Open() {
    static constexpr SmRead Operation{CmReadCursorError::Open, "Error opening read cursor!"};
    mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        mPosition = std::make_unique<TableColumnData>(mData.files);
        MoveToRecord(mData.slices.GetLastTimeSlice(mVisibility));
    });
}

void CmReadCursor::Suspend() {
    // A second Suspend must not overwrite the remembered time, because the position it would ask
    // is already gone.
    if (!mPosition) return;
    mSuspendedAt = mPosition->IsValid() ? std::optional(mPosition->GetTimeSlice().GetBegin()) : std::nullopt;
    mPosition.reset();
}

void CmReadCursor::Reopen(SmIfGone ifGone) {
    // Nothing to do for a cursor that is deactivated or was not suspended. While a fatal error
    // stops readers the position stays null, and CheckState reports the error.
    if (!mActive || mPosition || mData.StopsReaders()) return;
    try {
        mPosition = std::make_unique<TableColumnData>(mData.files);
        // A cursor that was invalid when suspended has no time to return to, but it still gets a
        // position, so it counts as open.
        if (!mSuspendedAt || !MoveToNearest(*mSuspendedAt)) return;
        const CmTimeStamp reached = mPosition->GetTimeSlice().GetBegin();
        if (reached == *mSuspendedAt) return;
        // The nearest record can lie on either side of the one that is gone. Suppose the record at
        // 50 has vanished, and 20-30 and 55-60 remain. MoveToNearest reaches 55, which is later
        // than 50, so MoveBack steps to 20 and the caller's next MoveNext delivers 55 instead of
        // skipping it. Without an earlier record, Step returns false and the cursor stays on 55.
        if (ifGone == SmIfGone::Invalidate)
            mPosition->Invalidate();
        else if (reached > *mSuspendedAt)
            Step(SmDirection::Backward);
    } catch (const CmError& cause) {
        // The error is recorded in the column instead of thrown, so that CmTableColumn can go on
        // and reopen its other cursors.
        mData.SetFatalError(NM_LOCATION, "Fatal error occurred while opening a read cursor!", cause);
        Deactivate();
    }
}

// This is final: no method sets mActive again, and Reopen returns early for such a cursor.
void CmReadCursor::Deactivate() {
    mPosition.reset();
    mActive = false;
}

bool CmReadCursor::IsActive() const {
    const CmColumnLock lock(mData.lock);
    return mActive;
}

bool CmReadCursor::IsValid() const {
    const CmColumnLock lock(mData.lock);
    return mPosition && mPosition->IsValid();
}

void CmReadCursor::Invalidate() {
    const CmColumnLock lock(mData.lock);
    if (mPosition) mPosition->Invalidate();
    // Without this, a cursor invalidated while suspended would come back to its old record in
    // Reopen.
    mSuspendedAt.reset();
}

// The order decides which reason the caller sees. A pending fatal error keeps Reopen from making a
// position, so it has to be tested before the null position, or the caller would just hear that
// the cursor is not open.
void CmReadCursor::CheckState() const {
    if (!mActive) NM_THROW(CmReadCursorError, "Read cursor has been deactivated!", CmReadCursorError::Deactivated);
    if (mData.StopsReaders())
        NM_THROW(CmReadCursorError,
                 "Previously occurred fatal error must be dealt with before operating on read cursor!",
                 CmReadCursorError::PendingFatalError, *mData.fatalError);
    if (!mPosition) NM_THROW(CmReadCursorError, "Read cursor has not been opened!", CmReadCursorError::NotOpen);
}

void CmReadCursor::CheckValid(const char* message, CmReadCursorError::SmCode code) const {
    CheckState();
    if (!mPosition->IsValid()) NM_THROW(CmReadCursorError, message, code);
}

// Moves to the record with this time slice, which comes from the list of runs. If the slice is invalid, the cursor
// becomes invalid.
bool CmReadCursor::MoveToRecord(const CmTimeSlice& record) {
    if (!record.IsValid()) {
        mPosition->Invalidate();
        return false;
    }
    // MoveTo may reach a different record if the exact one is absent, so its success proves
    // nothing. The begins must match. The ends are not compared, since MoveToNearest can pass a
    // slice whose end has been adjusted.
    if (!mPosition->MoveTo(record.GetBegin()) || mPosition->GetTimeSlice().GetBegin() != record.GetBegin())
        mData.files.ThrowInconsistency(NM_LOCATION, "Time slice data out of synchronization!");
    return true;
}

// Searches all stored records first. The list of runs is needed only if the hit is a buffered
// record that this cursor must not see.
bool CmReadCursor::MoveToNearest(CmTimeStamp time) {
    if (!mPosition->MoveTo(time)) return false;
    const CmTimeSlice reached = mPosition->GetTimeSlice();
    if (mVisibility == SmVisibility::IncludeBuffered || !mData.slices.IsBuffered(reached)) return true;

    // The adjusted end is used, so that a running sequence is measured from the end that callers
    // are told.
    const CmTimeSlice previous =
        mData.AdjustTimeSlice(mData.slices.GetPreviousCommittedTimeSlice(reached), mVisibility);
    const CmTimeSlice next = mData.slices.GetNextCommittedTimeSlice(reached);
    // Compares the gaps on both sides. For time 100, a previous end of 90 and a next begin of 105
    // give 10 < 5, so the next record wins. A tie also goes to the next one. If neither neighbour
    // exists, the invalid previous slice reaches MoveToRecord, which invalidates the cursor and
    // returns false.
    const bool previousIsNearer =
        previous.IsValid() && (time - previous.GetEnd()).GetTicks() < (next.GetBegin() - time).GetTicks();
    return MoveToRecord(!next.IsValid() || previousIsNearer ? previous : next);
}

// Returns the stored slice of the nearest visible neighbour.
CmTimeSlice CmReadCursor::Peek(SmDirection direction) const {
    const bool forward = direction == SmDirection::Forward;
    const CmTimeSlice neighbour = forward ? mPosition->PeekNextTimeSlice() : mPosition->PeekPreviousTimeSlice();
    if (!neighbour.IsValid() || mVisibility == SmVisibility::IncludeBuffered) return neighbour;
    // The neighbour is passed on without asking whether it is buffered, so these lookups have to
    // return a committed slice itself, not the one beyond it.
    return forward ? mData.slices.GetNextCommittedTimeSlice(neighbour)
                   : mData.slices.GetPreviousCommittedTimeSlice(neighbour);
}

// Moves one visible record. On false the cursor is back where it started, which MoveTo and the
// callers' loops rely on.
bool CmReadCursor::Step(SmDirection direction) {
    const bool forward = direction == SmDirection::Forward;
    const CmTimeSlice start = mPosition->GetTimeSlice();
    if (!(forward ? mPosition->MoveNext() : mPosition->MovePrevious())) return false;

    // Callers loop until the end of the column. If a damaged index led them back in time, the loop would never end.
    const CmTimeSlice reached = mPosition->GetTimeSlice();
    // Records may touch but not overlap. From 10-20, a forward step to 20-30 is fine, but one to
    // 19-30 is refused. The step is undone before the throw, so the cursor keeps its old record.
    if (!reached.IsValid() || (forward ? reached.GetBegin() < start.GetEnd() : start.GetBegin() < reached.GetEnd())) {
        forward ? mPosition->MovePrevious() : mPosition->MoveNext();
        mData.files.ThrowInconsistency(NM_LOCATION, "Time slice data out of synchronization!");
    }
    if (mVisibility == SmVisibility::IncludeBuffered || !mData.slices.IsBuffered(reached)) return true;

    // Jumps over the whole stretch of buffered records with one lookup instead of walking through
    // it.
    const CmTimeSlice target =
        forward ? mData.slices.GetNextCommittedTimeSlice(reached) : mData.slices.GetPreviousCommittedTimeSlice(reached);
    if (target.IsValid()) return MoveToRecord(target);
    // Only one physical step has been made up to here, so a single step the other way restores the
    // start.
    forward ? mPosition->MovePrevious() : mPosition->MoveNext();
    return false;
}

bool CmReadCursor::MoveFirst() {
    static constexpr SmRead Operation{CmReadCursorError::MoveFirst,
                                      "Error moving read cursor to first record of table column!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        // CheckState is enough here, because the target comes from the list of runs and not from
        // the current record. An invalid cursor can therefore recover through this call.
        return MoveToRecord(mData.slices.GetFirstTimeSlice(mVisibility));
    });
}

bool CmReadCursor::MoveLast() {
    static constexpr SmRead Operation{CmReadCursorError::MoveLast,
                                      "Error moving read cursor to last record of table column!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        return MoveToRecord(mData.slices.GetLastTimeSlice(mVisibility));
    });
}

bool CmReadCursor::MoveNext() {
    static constexpr SmRead Operation{CmReadCursorError::MoveNext,
                                      "Error moving read cursor to next record of table column!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        // The check belongs inside the lambda, where the column's lock is held. Step needs a
        // current record to start from.
        CheckValid(InvalidCursorForMove, CmReadCursorError::NoRecord);
        return Step(SmDirection::Forward);
    });
}

bool CmReadCursor::MovePrevious() {
    static constexpr SmRead Operation{CmReadCursorError::MovePrevious,
                                      "Error moving read cursor to previous record of table column!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckValid(InvalidCursorForMove, CmReadCursorError::NoRecord);
        return Step(SmDirection::Backward);
    });
}

bool CmReadCursor::MoveTo(CmTimeStamp time, SmMoveMode mode) {
    static constexpr SmRead Operation{CmReadCursorError::MoveTo, "Error moving read cursor to time stamp of record!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        if (!MoveToNearest(time)) return false;
        // The nearest record is at most one step away from the one that the mode asks for.
        const CmTimeSlice record = mData.AdjustTimeSlice(mPosition->GetTimeSlice(), mVisibility);
        // Each case tests whether the reached record already fits and otherwise takes one step.
        // With records 10-20 and 30-40 and time 35, the search lands on 30-40. AtOrBefore and
        // AtOrAfter stay there, Before steps back to 10-20, and After steps forward, returning
        // false if nothing follows.
        switch (mode) {
            case SmMoveMode::Before:
                // The first test matters for a record without duration. One at 50-50 ends at or
                // before time 50, but it does not begin before it, so the cursor must step back.
                return (time != record.GetBegin() && time >= record.GetEnd()) || Step(SmDirection::Backward);
            case SmMoveMode::AtOrBefore:
                return time >= record.GetBegin() || Step(SmDirection::Backward);
            case SmMoveMode::After:
                return time < record.GetBegin() || Step(SmDirection::Forward);
            case SmMoveMode::AtOrAfter:
                // Equality with the begin keeps a record at 50-50 for time 50, where 50 < 50 alone
                // would skip it.
                return time == record.GetBegin() || time < record.GetEnd() || Step(SmDirection::Forward);
            default:
                return true;
        }
    });
}

CmTimeSlice CmReadCursor::GetTimeSlice() const {
    const CmColumnLock lock(mData.lock);
    CheckValid("Cannot get time slice of invalid read cursor!", CmReadCursorError::GetTimeSlice);
    return mData.AdjustTimeSlice(mPosition->GetTimeSlice(), mVisibility);
}

std::uint64_t CmReadCursor::GetMetaData() const {
    const CmColumnLock lock(mData.lock);
    CheckValid("Error getting meta data of record of invalid read cursor!", CmReadCursorError::GetMetaData);
    return mPosition->GetEntry().flags;
}

std::uint32_t CmReadCursor::GetNumberOfSubRecords() const {
    const CmColumnLock lock(mData.lock);
    CheckValid("Error getting number of sub records in record of invalid read cursor!",
               CmReadCursorError::GetNumberOfSubRecords);
    return mPosition->GetEntry().subRecordCount;
}

std::uint32_t CmReadCursor::GetFileSize() const {
    const CmColumnLock lock(mData.lock);
    CheckValid("Cannot get file size of invalid read cursor!", CmReadCursorError::NoRecord);
    return mPosition->GetEntry().endOffset - mPosition->GetEntry().beginOffset;
}

SmEarlyRead CmReadCursor::ReadWithoutLock(CmRecord& record, std::optional<CmTimeStamp>& begin) {
    SmEarlyRead early;
    {
        // This inner scope ends the lock before the slow read below. The begin is noted even if
        // FindRecord fails, so that GetRecord can tell whether the cursor has moved since.
        const CmColumnLock lock(mData.lock);
        if (!mPosition || !mPosition->IsValid()) return early;
        begin = mPosition->GetTimeSlice().GetBegin();
        try {
            early.stored = mPosition->FindRecord();
        } catch (const CmError&) {
            // The caller tries again, and reports the error.
        }
    }
    if (early.stored) early.Read(record);
    return early;
}

void CmReadCursor::GetRecord(CmRecord& record) {
    static constexpr SmRead Operation{CmReadCursorError::GetRecord, "Error getting record!"};
    std::optional<CmTimeStamp> begin;
    SmEarlyRead early = ReadWithoutLock(record, begin);
    mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckValid(InvalidCursor, CmReadCursorError::NoRecord);
        const CmTimeStamp current = mPosition->GetTimeSlice().GetBegin();
        // Between the two locks another thread may move the cursor, and a repair may set it back
        // to an earlier record. The bytes read early, or those read now, would then belong to a
        // record the caller did not ask for. An empty begin accepts the current record.
        if (begin.value_or(current) != current)
            NM_THROW(CmReadCursorError, "The record is damaged!", CmReadCursorError::NoRecord);
        begin = current;
        try {
            // The exchange also leaves `early` empty, so a further run of this lambda cannot use
            // the same early read twice.
            mPosition->GetRecord(record, std::exchange(early, {}));  // Releases the file before the lock.
        } catch (const CmBlockError& cause) {
            mData.ReportDamagedRecord(mPosition->GetEntry(), "cannot be read.", cause.GetDescription());
            throw;
        }
        record.SetTimeSlice(mData.AdjustTimeSlice(record.GetTimeSlice(), mVisibility));

        SmTableEncryptionRequest& encryption = mData.encryption;
        mData.bank.ForwardTableEncryptionRequest(encryption);
        // Decryption writes to a second record, and the swap then gives the caller the plain data.
        // The buffer stays with the cursor, so later reads can reuse its memory. A record without
        // data is left alone.
        if (encryption.algorithm != encryption_algorithm_t::Disabled && record.GetDataSize() != 0) {
            if (!mDecryptionBuffer) mDecryptionBuffer.emplace();
            record.DecryptRecord(encryption.password, *mDecryptionBuffer, encryption.algorithm,
                                 encryption.sizeToEncrypt);
            record.Swap(*mDecryptionBuffer);
        }
        const std::uint32_t readable = record.GetNumberOfSubRecords();
        // This runs after decryption, because it looks inside the data. It is skipped only if both
        // the record and the index count no sub-records; 0 readable against 4 in the index is
        // still examined. Damage found here is reported without an exception, so the caller keeps
        // the readable part.
        if ((readable != 0 || mPosition->GetEntry().subRecordCount != 0) && HasDamagedSubRecords(record))
            mData.ReportDamagedRecord(mPosition->GetEntry(), "is damaged inside.",
                                      "Only its first " + std::to_string(readable) + " sub-records can be read.");
    });
}

void CmReadCursor::GetRecordAllocating(std::unique_ptr<CmRecord>& record) {
    if (!record) record = std::make_unique<CmRecord>();
    GetRecord(*record);
}

CmTimeSlice CmReadCursor::GetNextTimeSlice() const {
    static constexpr SmRead Operation{CmReadCursorError::GetTimeSlice, "Error getting time slice of next record!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckValid(InvalidCursor, CmReadCursorError::NoRecord);
        const CmTimeSlice next = Peek(SmDirection::Forward);
        return mVisibility == SmVisibility::Committed ? mData.AdjustTimeSlice(next, mVisibility) : next;
    });
}

CmTimeSlice CmReadCursor::GetPreviousTimeSlice() const {
    static constexpr SmRead Operation{CmReadCursorError::GetTimeSlice, "Error getting time slice of previous record!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckValid(InvalidCursor, CmReadCursorError::NoRecord);
        return Peek(SmDirection::Backward);
    });
}

bool CmReadCursor::IsFirstRecord() const {
    const CmColumnLock lock(mData.lock);
    CheckState();
    // An invalid cursor yields false here instead of an exception. The stored slice is compared,
    // not the adjusted one that GetTimeSlice returns.
    return mPosition->IsValid() && mPosition->GetTimeSlice() == mData.slices.GetFirstTimeSlice(mVisibility);
}

bool CmReadCursor::IsLastRecord() const {
    const CmColumnLock lock(mData.lock);
    CheckState();
    return mPosition->IsValid() && mPosition->GetTimeSlice() == mData.slices.GetLastTimeSlice(mVisibility);
}

CmTimeSlice CmReadCursor::GetTimeSliceOfFirstRecord() const {
    static constexpr SmRead Operation{CmReadCursorError::GetTimeSlice, "Error getting time slice of first record!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        return mData.GetTimeSlice(SmColumnEnd::First, mVisibility);
    });
}

CmTimeSlice CmReadCursor::GetTimeSliceOfLastRecord() const {
    static constexpr SmRead Operation{CmReadCursorError::GetTimeSlice, "Error getting time slice of last record!"};
    return mData.RunAndRepair(NM_LOCATION, Operation, SmRepairDepth::Normal, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        return mData.GetTimeSlice(SmColumnEnd::Last, mVisibility);
    });
}

CmTimeSlice CmReadCursor::GetTimeSliceAt(CmTimeStamp time, SmMoveMode mode) {
    // Holding the lock across both calls keeps other threads from moving the cursor in between.
    // The inner calls take it again, so the lock must allow nested entry by one thread. If no
    // record was reached at all, GetTimeSlice throws.
    const CmColumnLock lock(mData.lock);
    MoveTo(time, mode);
    return GetTimeSlice();
}

std::uint32_t CmReadCursor::GetNumberOfSubRecordsAt(CmTimeStamp time, SmMoveMode mode) {
    const CmColumnLock lock(mData.lock);
    MoveTo(time, mode);
    return GetNumberOfSubRecords();
}

std::uint64_t CmReadCursor::GetMetaDataOfFirstRecord() {
    const CmColumnLock lock(mData.lock);
    // A result of 0 can also be the first record's own flags.
    return MoveFirst() ? mPosition->GetEntry().flags : 0;
}

}  // namespace NmDatabase
