/*
 * Presents two tables as one cursor. mPosition holds the index of the current table and, for the
 * media and the sequence column, a window of previous, current and next slice. Moves try the
 * window first, then the search of GetPrecedence, and bring the table's own cursor into line
 * through SyncCurrentCursor. Reading goes to the current table, and records are cut to the merged
 * slice. Searches made while reading move the table cursors, so the position is saved first and
 * restored afterwards. Calls nest under mLock, so one thread must be able to enter it repeatedly.
 */
#include "Database/Merge/MergeTableReadCursor.h"

#include <stdexcept>

#include "Database/Operations/ClientErrors.h"
#include "Primitives/Common/Strings.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

using CmCursorError = CmClientTableReadCursorError;

// A cursor's index in this list is its table number in mPosition and in the tableIds of each
// column. A given start serves as the position until the first successful move.
CmMergeTableReadCursor::CmMergeTableReadCursor(std::vector<ImTableReadCursor*> cursors,
                                               const std::optional<NmInterface::SmCursorPlace>& start)
    : mCursors(std::move(cursors)), mStart(start) {
    if (mCursors.size() != 2) throw std::logic_error("Error only 2 cursors supported!");
}

// Holds the lock for the whole work and wraps a CmError in one with the code and message of the
// call. Other exceptions pass unchanged.
template <class Work>
auto CmMergeTableReadCursor::Run(const std::string& location, std::uint32_t code, const char* message,
                                 const Work& work) const {
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        return work();
    } catch (const CmError& error) {
        throw CmCursorError(location, message, static_cast<CmCursorError::SmCode>(code), error);
    }
}

// --- Columns ---

CmColumnId CmMergeTableReadCursor::GetColumnId(const std::string& name) const {
    return Run(NM_LOCATION, CmCursorError::GetColumnId, "Failed to get column id of merge table read cursor!", [&] {
        mLock.AssertHeld();
        // An id is an index into mColumns. Names are compared without case, so asking again with
        // other capitals gives the same id.
        CmColumnId id = 0;
        while (id < mColumns.size() && !NmCommon::EqualsNoCase(mColumns[id].name, name)) ++id;
        if (id < mColumns.size()) return id;

        SmColumn column{name, SmMergedColumn::Media, {}};
        for (ImTableReadCursor* cursor : mCursors) {
            column.tableIds.push_back(cursor->GetColumnId(name));
            if (cursor != mCursors.front()) continue;
            const SmColumnKind kind = cursor->GetColumnType(column.tableIds.front());
            if (kind == SmColumnKind::CommitSequence)
                column.role = SmMergedColumn::Sequence;
            else if (kind != SmColumnKind::Master)
                NM_THROW(CmCursorError, "Merge table read cursor does not support column " + name + "!",
                         CmCursorError::GetColumnId);
        }
        // Added only after both tables have supplied their ids, so a failed lookup leaves no
        // incomplete column behind.
        mColumns.push_back(std::move(column));
        return id;
    });
}

const CmMergeTableReadCursor::SmColumn& CmMergeTableReadCursor::GetColumn(CmColumnId column) const {
    if (column >= mColumns.size())
        NM_THROW(CmCursorError, "Error getting mapped table column id!", CmCursorError::GetColumnId);
    return mColumns[column];
}

// The caller may have asked for one column only, while the search needs both. The missing one is
// then registered under the first name that a table gives for its kind.
const CmMergeTableReadCursor::SmColumn& CmMergeTableReadCursor::GetColumn(SmMergedColumn role) const {
    for (const SmColumn& column : mColumns)
        if (column.role == role) return column;
    const bool media = role == SmMergedColumn::Media;
    std::list<std::string> names;
    GetColumnNamesOfType(media ? SmColumnKind::Master : SmColumnKind::CommitSequence, names);
    if (names.empty())
        NM_THROW(CmCursorError, media ? "Error getting media column id!" : "Error getting sequence column id!",
                 CmCursorError::GetColumnId);
    return GetColumn(GetColumnId(names.front()));
}

SmColumnKind CmMergeTableReadCursor::GetColumnType(CmColumnId column) const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (column >= mColumns.size()) NM_THROW(CmCursorError, "Error getting column type!", CmCursorError::GetColumnType);
    return mColumns[column].role == SmMergedColumn::Media ? SmColumnKind::Master : SmColumnKind::CommitSequence;
}

void CmMergeTableReadCursor::GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (ImTableReadCursor* cursor : mCursors) {
        try {
            // A local list keeps names of a failed call out of the result. The first table that
            // answers without an error ends the search, even with an empty list.
            std::list<std::string> found;
            cursor->GetColumnNamesOfType(kind, found);
            return names.splice(names.end(), found);
        } catch (const CmError&) {
            // The next table may know them.
        }
    }
    NM_THROW(CmCursorError, "Error getting column names!", CmCursorError::GetMergedColumnNames);
}

CmPrecedence& CmMergeTableReadCursor::GetPrecedence() {
    if (!mPrecedence) {
        // Copied, because the next call may add a column and invalidate a reference into mColumns.
        const std::vector<CmColumnId> media = GetColumn(SmMergedColumn::Media).tableIds;
        const std::vector<CmColumnId> sequence = GetColumn(SmMergedColumn::Sequence).tableIds;
        std::vector<CmMergedTable> tables;
        for (std::size_t i = 0; i < mCursors.size(); ++i) tables.emplace_back(*mCursors[i], media[i], sequence[i]);
        mPrecedence.emplace(std::move(tables));
    }
    return *mPrecedence;
}

// --- Moving ---

bool CmMergeTableReadCursor::MoveFirst(CmColumnId column) {
    return Run(NM_LOCATION, CmCursorError::MoveFirst, "Error moving merge table read cursor to first record!", [&] {
        mLock.AssertHeld();
        const SmMergedColumn role = GetColumn(column).role;
        return StandOn(role, GetPrecedence().FindFirst(role));
    });
}

bool CmMergeTableReadCursor::MoveLast(CmColumnId column) {
    return Run(NM_LOCATION, CmCursorError::MoveLast, "Error moving merge table read cursor to last record!", [&] {
        mLock.AssertHeld();
        const SmMergedColumn role = GetColumn(column).role;
        return StandOn(role, GetPrecedence().FindLast(role));
    });
}

bool CmMergeTableReadCursor::MovePrevious(CmColumnId column) {
    return Run(NM_LOCATION, CmCursorError::MovePrevious, "Error moving merge table read cursor to previous record!",
               [&] {
                   mLock.AssertHeld();
                   // Before needs a record that has ended by the start of the current one, which
                   // rules out the current one itself.
                   return Move(GetColumn(column).role, GetCurrentTimeStamp(), SmMoveMode::Before);
               });
}

bool CmMergeTableReadCursor::MoveNext(CmColumnId column) {
    return Run(NM_LOCATION, CmCursorError::MoveNext, "Error moving merge table read cursor to next record!", [&] {
        mLock.AssertHeld();
        // Searches from the start of the current record, not its end: from 1000-1080, After looks
        // for a record that begins later than 1000.
        return Move(GetColumn(column).role, GetCurrentTimeStamp(), SmMoveMode::After);
    });
}

bool CmMergeTableReadCursor::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    if (mode > SmMoveMode::AtOrAfter) mode = SmMoveMode::Nearest;
    return Run(NM_LOCATION, CmCursorError::MoveTo, "Error moving merge table read cursor to time stamp!", [&] {
        mLock.AssertHeld();
        return Move(GetColumn(column).role, time, mode);
    });
}

// --- Reading ---

NmInterface::ImTableReadCursor& CmMergeTableReadCursor::GetCurrentCursor(std::uint32_t errorCode) const {
    // No table is set until a move has succeeded. The caller passes its own code so that the error
    // names the failed call.
    if (!mPosition.table)
        NM_THROW(CmCursorError, "Error current cursor is NULL!", static_cast<CmCursorError::SmCode>(errorCode));
    return *mCursors[*mPosition.table];
}

CmTimeStamp CmMergeTableReadCursor::GetCurrentTimeStamp() const {
    return Run(NM_LOCATION, CmCursorError::GetCurrentTimeStamp, "Error getting current time stamp!", [&] {
        mLock.AssertHeld();
        if (!mPosition.table && mStart) return mStart->time;
        const ImTableReadCursor& cursor = GetCurrentCursor(CmCursorError::GetCurrentTimeStamp);
        // The merged slices come before the table's own time, which is used only when neither
        // window is known.
        if (mPosition.media.current.IsValid()) return mPosition.media.current.GetBegin();
        if (mPosition.sequence.current.IsValid()) return mPosition.sequence.current.GetBegin();
        return cursor.GetCurrentTimeStamp();
    });
}

NmInterface::SmCursorPlace CmMergeTableReadCursor::GetPlace() const {
    const CmScopedCriticalSectionLock lock(mLock);
    if (!mPosition.table) return mStart.value_or(NmInterface::SmCursorPlace());
    return {GetCurrentTimeStamp(), mCursors[*mPosition.table]->GetPlace().recordingPlace, {}, *mPosition.table};
}

CmTimeSlice CmMergeTableReadCursor::FindTimeSlice(SmMergedColumn column) {
    if (mPosition[column].current.IsValid()) return mPosition[column].current;
    // Looks for the nearest record without a lasting move. The search may end in the other table,
    // so position and table cursor are put back before the slice is returned.
    const SmPosition start = mPosition;
    if (!Move(column, GetCurrentTimeStamp(), SmMoveMode::Nearest))
        NM_THROW(CmCursorError,
                 column == SmMergedColumn::Media ? "Error getting time slice of media column!"
                                                 : "Error getting time slice of sequence column!",
                 CmCursorError::GetTimeSlice);
    const CmTimeSlice slice = mPosition[column].current;
    mPosition = start;
    SyncCurrentCursor();
    return slice;
}

CmTimeSlice CmMergeTableReadCursor::GetTimeSlice(CmColumnId column) {
    const char* const message = "Error getting time slice of record at current merge table read cursor position!";
    return Run(NM_LOCATION, CmCursorError::GetTimeSlice, message, [&] {
        mLock.AssertHeld();
        if (column >= mColumns.size()) NM_THROW(CmCursorError, "Error invalid column id!", CmCursorError::GetTimeSlice);
        return FindTimeSlice(mColumns[column].role);
    });
}

std::uint32_t CmMergeTableReadCursor::GetNumberOfSubRecords(CmColumnId column) {
    constexpr auto code = CmCursorError::GetNumberOfSubRecords;
    const char* const message = "Error getting number of sub records at current merge table read cursor position!";
    return Run(NM_LOCATION, code, message, [&]() -> std::uint32_t {
        mLock.AssertHeld();
        ImTableReadCursor& cursor = GetCurrentCursor(code);
        if (column >= mColumns.size()) NM_THROW(CmCursorError, "Error invalid column id!", code);
        if (mColumns[column].role == SmMergedColumn::Sequence)
            return cursor.GetNumberOfSubRecords(mColumns[column].tableIds[*mPosition.table]);

        const SmPosition start = mPosition;
        if (!start.media.current.IsValid() && !Move(SmMergedColumn::Media, GetCurrentTimeStamp(), SmMoveMode::Nearest))
            NM_THROW(CmCursorError, "Error getting number of sub records!", code);
        // Counted on the record itself after cutting, because the table's count could include sub
        // records beyond the merged end. The table is read from mPosition after the move, which
        // may have changed it.
        const std::unique_ptr<CmRecord> record = GetPrecedence().GetTable(*mPosition.table).ReadMediaRecord();
        FitRecord(SmMergedColumn::Media, mPosition.media.current, *record);
        mPosition = start;
        SyncCurrentCursor();
        return record->GetNumberOfSubRecords();
    });
}

// Cuts a record to the merged slice. If the two have nothing in common, the table has changed and the window is stale.
void CmMergeTableReadCursor::FitRecord(SmMergedColumn column, const CmTimeSlice& slice, CmRecord& record) {
    if (!slice.Overlaps(record.GetTimeSlice())) {
        mPosition[column] = {};
    } else if (column == SmMergedColumn::Sequence) {
        record.SetTimeSlice(slice);
    } else if (record.GetEndTime() > slice.GetEnd()) {
        // Only the end of a media record is cut. With a slice of 1000-1080, a record of 1000-1200
        // loses what lies after 1080; without sub records, only its end time changes.
        if (record.GetNumberOfSubRecords() == 0)
            record.SetEndTime(slice.GetEnd());
        else
            record.TrimSubRecords(slice.GetEnd());
    }
}

// Returns true if no other table has a sequence between the start of `previous` and `time`.
bool CmMergeTableReadCursor::IsAloneSince(const CmTimeSlice& previous, CmTimeStamp time) {
    for (std::size_t table = 0; table < mCursors.size(); ++table) {
        if (table == mPosition.table) continue;
        // With the previous slice at 1000-1080, a sequence of 900-960 does not matter, but one
        // that ends at 1000 or later could supply a closer record, so the caller must search.
        const CmTimeSlice other = GetPrecedence().GetTable(table).MoveSequenceTo(time, SmMoveMode::AtOrBefore);
        if (other.IsValid() && other.GetEnd() >= previous.GetBegin()) return false;
    }
    // Without a previous record in this table, the other one may still have one, so the answer is
    // false.
    return previous.IsValid();
}

// Returns true if no other table has a sequence between `time` and the end of `next`.
bool CmMergeTableReadCursor::IsAloneUntil(const CmTimeSlice& next, CmTimeStamp time) {
    for (std::size_t table = 0; table < mCursors.size(); ++table) {
        if (table == mPosition.table) continue;
        const CmTimeSlice other = GetPrecedence().GetTable(table).MoveSequenceTo(time, SmMoveMode::AtOrAfter);
        // With the next slice at 1240-1320, a sequence that begins at 1320 or earlier may change
        // the neighbour, one from 1360 on does not.
        if (other.IsValid() && other.GetBegin() <= next.GetEnd()) return false;
    }
    return next.IsValid();
}

void CmMergeTableReadCursor::FindNeighbour(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode,
                                           const SmPosition& start, CmTimeSlice& reported, CmTimeSlice& remembered) {
    reported = Move(column, time, mode) ? mPosition[column].current : CmTimeSlice();
    // A cached move keeps the table number, so a neighbour from the other table is reported but
    // not remembered.
    if (mPosition.table == start.table) remembered = reported;
    // Only mPosition is restored here; GetRecords brings the table cursor back into line.
    mPosition = start;
}

void CmMergeTableReadCursor::GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) {
    Run(NM_LOCATION, CmCursorError::GetRecords, "Error getting records!", [&] {
        mLock.AssertHeld();
        // The result is not needed: without a record, GetCurrentCursor throws.
        if (!mPosition.table && mStart) Move(SmMergedColumn::Media, mStart->time, SmMoveMode::Nearest);
        ImTableReadCursor& cursor = GetCurrentCursor(CmCursorError::GetRecords);
        const SmPosition start = mPosition;
        std::vector<CmColumnId> tableIds;
        for (const CmColumnId column : columns) tableIds.push_back(GetColumn(column).tableIds[*start.table]);
        cursor.GetRecords(tableIds, requests);

        // Noted before the searches below move the table cursor, for the case that no window is
        // left to restore it from.
        const CmTimeStamp time = cursor.GetCurrentTimeStamp();
        // Gathers the new windows apart from mPosition, which the searches overwrite.
        SmPosition learned = start;
        for (std::size_t i = 0; i < columns.size(); ++i) {
            const SmMergedColumn column = GetColumn(columns[i]).role;
            const SmRecordRequest& request = requests[i];
            const CmTimeSlice slice = FindTimeSlice(column);
            SmWindow& window = learned[column] = {};
            if (request.record) {
                FitRecord(column, slice, *request.record);
                // Taken from mPosition, because FitRecord clears it there if the record does not
                // fit the slice.
                window.current = mPosition[column].current;
            }

            // The table's own neighbours are the merged ones as long as no other table has anything nearby.
            const bool hasMedia = column == SmMergedColumn::Media && request.record;
            // The table has filled in its own neighbour above; it is replaced if the other table
            // may have a closer one.
            if (CmTimeSlice* previous = request.previousSlice) {
                if (hasMedia && IsAloneSince(*previous, request.record->GetBeginTime()))
                    window.previous = *previous;
                else
                    FindNeighbour(column, slice.GetBegin(), SmMoveMode::Before, start, *previous, window.previous);
            }
            if (CmTimeSlice* next = request.nextSlice) {
                if (hasMedia && IsAloneUntil(*next, request.record->GetBeginTime()))
                    window.next = *next;
                else
                    FindNeighbour(column, slice.GetBegin(), SmMoveMode::After, start, *next, window.next);
            }

            // From here on the next column and later moves start from the learned windows.
            mPosition = learned;
            // If no window is valid, the table cursor goes back to the time it had after reading.
            if (!SyncCurrentCursor()) GetPrecedence().GetTable(*start.table).MoveMediaTo(time, SmMoveMode::AtOrAfter);
        }
    });
}

}  // namespace NmDatabase
