/*
 * Moves through the columns of one table along a single shared time stamp and reads the records
 * found there. Open gives each column its own column cursor, and the index in that list is the id
 * that callers pass back. A successful move sets the shared time stamp to the begin of the record
 * found and marks the other columns as out of position; reading a column first realigns it. For
 * signature columns, a read can return a signature made from pending hash lists instead of a
 * stored one. Moves and GetRecords need Open first and throw after Deactivate.
 */
#include "Database/Table/TableReadCursor.h"

#include "Database/Column/TableColumn.h"
#include "Database/Table/CursorSupport.h"
#include "Database/Table/HashSigning.h"
#include "Primitives/Common/Strings.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

using CmCursorError = CmTableReadCursorError;

// The certificate and the lock are kept as references, so both must outlive the cursor. Even the
// destructor takes the lock, through Close.
CmTableReadCursor::CmTableReadCursor(const CmCertificate& certificate, NmThread::CmCriticalSection& tableLock)
    : mCertificate(certificate), mLock(tableLock), mCurrent(GetInitialCursorTime()) {}

// --- Life cycle ---

void CmTableReadCursor::Open(const CmNameMap<CmTableColumn*>& columns) {
    const CmScopedCriticalSectionLock lock(mLock);
    WrapReadErrors(NM_LOCATION, CmCursorError::Open, "Error opening table read cursor!", [&] {
        CheckActive();
        if (mOpen) NM_THROW(CmCursorError, "Table read cursor is already open!", CmCursorError::AlreadyOpen);
        try {
            for (const auto& [name, column] : columns) {
                // A column enters the list only after its cursor is open, so the handler below
                // closes just the cursors that were opened.
                mColumns.push_back({name, column, column->OpenReadCursor(SmVisibility::Committed)});
                if (column->GetType() == SmColumnKind::Master) mMaster = column;
            }
        } catch (...) {
            // Close takes the table's lock again, which therefore has to be re-entrant.
            Close();
            throw;
        }
        mOpen = true;
    });
}

// Makes no state check, because the destructor calls it in any state. A second call finds an empty
// list and does nothing. Column ids from before are void afterwards.
void CmTableReadCursor::Close() {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmColumn& each : mColumns) each.column->CloseReadCursor(each.cursor);
    mColumns.clear();
    mMaster = nullptr;
    mOpen = false;
}

bool CmTableReadCursor::IsOpen() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mOpen;
}

void CmTableReadCursor::Deactivate() {
    // The table deactivates the columns, which releases the files of their cursors.
    const CmScopedCriticalSectionLock lock(mLock);
    // Nothing sets this back to true. The column cursors stay in the list until Close gives them
    // back.
    mActive = false;
}

void CmTableReadCursor::CheckActive() const {
    if (!mActive) NM_THROW(CmCursorError, "Table read cursor has been deactivated!", CmCursorError::Deactivated);
}

void CmTableReadCursor::CheckStateIsOpenActive() const {
    // Comes first, so a deactivated cursor reports that reason even if it is closed too.
    CheckActive();
    if (!mOpen) NM_THROW(CmCursorError, "Table read cursor is not open!", CmCursorError::NotOpen);
}

// --- Columns ---

void CmTableReadCursor::CheckColumnId(CmColumnId id) const {
    // A closed cursor has no column ids. The caller checks the state next, which gives a better error message.
    if (mOpen) CheckColumnIdInRange(id, mColumns.size());
}

template <class Work>
auto CmTableReadCursor::WithColumn(const std::string& location, CmColumnId id, CmCursorError::SmCode code,
                                   const char* message, const Work& work) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Checked outside the wrapper, so an id out of range is reported as such and not under the
    // code and message of the operation.
    CheckColumnId(id);
    return WrapReadErrors(location, code, message, [&] {
        // Must come before the list is indexed: for a closed cursor CheckColumnId tests nothing,
        // and the list is empty.
        CheckStateIsOpenActive();
        const CmScopedCriticalSectionLock columnLock(mColumns[id].column->GetLock());
        return work(mColumns[id]);
    });
}

CmColumnId CmTableReadCursor::FindColumn(const std::string& name) const {
    // Case is ignored and the first match wins. Among three columns, an unknown name gives 3, one
    // past the last id.
    CmColumnId id = 0;
    while (id < mColumns.size() && !NmCommon::EqualsNoCase(mColumns[id].name, name)) ++id;
    return id;
}

CmColumnId CmTableReadCursor::GetColumnId(const std::string& name) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const char* const message = "Error getting column id for table column of table read cursor!";
    return WrapReadErrors(NM_LOCATION, CmCursorError::GetColumnId, message, [&] {
        CheckStateIsOpenActive();
        const CmColumnId id = FindColumn(name);
        if (id == mColumns.size())
            NM_THROW(CmCursorError, "Specified column name '" + name + "' does not exist!",
                     CmCursorError::ColumnDoesNotExist);
        return id;
    });
}

SmColumnKind CmTableReadCursor::GetColumnType(CmColumnId column) const {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckColumnId(column);
    return WrapReadErrors(NM_LOCATION, CmCursorError::GetColumnType, "Error getting type of specified column!", [&] {
        CheckStateIsOpenActive();
        return mColumns[column].column->GetType();
    });
}

void CmTableReadCursor::GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const char* const message = "Error getting column names for specified column type!";
    WrapReadErrors(NM_LOCATION, CmCursorError::GetColumnType, message, [&] {
        CheckStateIsOpenActive();
        // Names are appended, and whatever the caller's list already holds stays.
        for (const SmColumn& each : mColumns)
            if (each.column->GetType() == kind) names.push_back(each.name);
    });
}

// --- Moving ---

CmTimeStamp CmTableReadCursor::GetCurrentTimeStamp() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mCurrent;
}

bool CmTableReadCursor::IsPositioned(const SmColumn& column) const {
    // The flag alone is not enough, because Realign also sets it when the nearest record lies
    // beside the current time stamp. The Contains test rules that out.
    return column.positioned && column.cursor->IsValid() && column.cursor->GetTimeSlice().Contains(mCurrent);
}

bool CmTableReadCursor::UpdatePosition(SmColumn& column, bool moved) {
    // After a failed move the shared time stamp and the other columns stay as they were, and only
    // this column loses its position. Its next step then searches from the time stamp again.
    if (moved) {
        mCurrent = column.cursor->GetTimeSlice().GetBegin();
        for (SmColumn& each : mColumns) each.positioned = false;
    }
    return column.positioned = moved;
}

bool CmTableReadCursor::MoveFirst(CmColumnId column) {
    return WithColumn(NM_LOCATION, column, CmCursorError::MoveFirst,
                      "Error moving table read cursor to first record of column!",
                      [&](SmColumn& each) { return UpdatePosition(each, each.cursor->MoveFirst()); });
}

bool CmTableReadCursor::MoveLast(CmColumnId column) {
    return WithColumn(NM_LOCATION, column, CmCursorError::MoveLast,
                      "Error moving table read cursor to last record of column!",
                      [&](SmColumn& each) { return UpdatePosition(each, each.cursor->MoveLast()); });
}

bool CmTableReadCursor::MovePrevious(CmColumnId column) {
    const char* const message = "Error moving table read cursor to previous record of column!";
    return WithColumn(NM_LOCATION, column, CmCursorError::MovePrevious, message, [&](SmColumn& each) {
        CmReadCursor& cursor = *each.cursor;
        // Stepping is right only from the record at the current time stamp. A column that was left
        // behind must search from that time stamp, or it would go on from where it last stood.
        return UpdatePosition(each,
                              IsPositioned(each) ? cursor.MovePrevious() : cursor.MoveTo(mCurrent, SmMoveMode::Before));
    });
}

bool CmTableReadCursor::MoveNext(CmColumnId column) {
    const char* const message = "Error moving table read cursor to next record of column!";
    return WithColumn(NM_LOCATION, column, CmCursorError::MoveNext, message, [&](SmColumn& each) {
        CmReadCursor& cursor = *each.cursor;
        return UpdatePosition(each,
                              IsPositioned(each) ? cursor.MoveNext() : cursor.MoveTo(mCurrent, SmMoveMode::After));
    });
}

// The time asked for is not kept. Asking for 15 and finding a record from 10 to 20 makes the
// current time stamp 10.
bool CmTableReadCursor::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    return WithColumn(NM_LOCATION, column, CmCursorError::MoveTo,
                      "Error moving table read cursor to record of time stamp!",
                      [&](SmColumn& each) { return UpdatePosition(each, each.cursor->MoveTo(time, mode)); });
}

// --- Reading ---

void CmTableReadCursor::Realign(SmColumn& column) {
    // The shared time stamp does not change here, so reading one column does not shift the others.
    if (!IsPositioned(column)) column.positioned = column.cursor->MoveTo(mCurrent, SmMoveMode::Nearest);
}

CmTimeSlice CmTableReadCursor::GetTimeSlice(CmColumnId column) {
    const char* const message = "Error gettings time slice of record identified by table read cursor!";
    return WithColumn(NM_LOCATION, column, CmCursorError::GetTimeSlice, message, [&](SmColumn& each) {
        // No IsPositioned test follows, so in a gap this can be the slice of the nearest record.
        // GetStoredRecord does test, and finds nothing there.
        Realign(each);
        return each.cursor->GetTimeSlice();
    });
}

std::uint32_t CmTableReadCursor::GetNumberOfSubRecords(CmColumnId column) {
    const char* const message = "Error gettings number of sub records of record identified by table read cursor!";
    return WithColumn(NM_LOCATION, column, CmCursorError::GetNumberOfSubRecords, message, [&](SmColumn& each) {
        Realign(each);
        return each.cursor->GetNumberOfSubRecords();
    });
}

void CmTableReadCursor::GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) {
    const CmScopedCriticalSectionLock lock(mLock);
    // All ids are checked before any request is filled.
    for (const CmColumnId id : columns) CheckColumnId(id);
    WrapReadErrors(NM_LOCATION, CmCursorError::GetRecords, "Error gettings records of table read cursor!", [&] {
        CheckStateIsOpenActive();
        CheckSizesMatch(columns.size(), requests.size());
        for (std::size_t i = 0; i < columns.size(); ++i) {
            GetRecord(mColumns[columns[i]], requests[i]);
            // Every column is compared with the record of the first request, which the first pass
            // has filled by now. If that record is null, the list is empty.
            if (requests[i].overlapping != nullptr)
                *requests[i].overlapping = FindOverlapping(mColumns[columns[i]], requests[0].record.get());
        }
    });
}

void CmTableReadCursor::GetRecord(SmColumn& column, SmRecordRequest& request) {
    const bool found = GetStoredRecord(column, request);
    if (!found) ClearRecordRequest(request);
    if (column.column->GetType() != SmColumnKind::Signature || mMaster == nullptr) return;
    // A stored signature that contains the time stamp before its end is returned as it is. For one
    // from 10 to 20, only the time stamp 20 leads on to the pending hash lists, which replace it
    // if they begin at 20.
    if (found && request.record->GetEndTime() != mCurrent) return;

    const CmHashLists pending = mMaster->GetPendingHashLists();
    if (found && !BeginsAt(pending, mCurrent)) return;
    ClearRecordRequest(request);
    request.record = MakeUnwrittenSignatureRecord(pending, mCurrent, mMaster->GetHashingAlgorithm(), mCertificate);
}

bool CmTableReadCursor::GetStoredRecord(SmColumn& column, SmRecordRequest& request) {
    // This lock ends with the function, so GetRecord does not hold it while it asks the master for
    // pending hash lists.
    const CmScopedCriticalSectionLock lock(column.column->GetLock());
    Realign(column);
    if (!IsPositioned(column)) return false;
    column.cursor->GetRecordAllocating(request.record);
    if (request.previousSlice != nullptr) *request.previousSlice = column.cursor->GetPreviousTimeSlice();
    if (request.nextSlice != nullptr) *request.nextSlice = column.cursor->GetNextTimeSlice();
    return true;
}

std::vector<CmTimeSlice> CmTableReadCursor::FindOverlapping(SmColumn& column, const CmRecord* record) {
    std::vector<CmTimeSlice> found;
    if (record == nullptr) return found;
    const CmScopedCriticalSectionLock lock(column.column->GetLock());
    // The search below moves the column cursor away from the shared time stamp, so the next read
    // has to realign it.
    column.positioned = false;
    CmReadCursor& cursor = *column.cursor;
    // Starts at or before the begin, because an earlier record can reach into this one. For a
    // record from 10 to 20 and a column with 5 to 12, 15 to 18 and 25 to 30, it starts at 5 to 12,
    // collects two slices and stops at 25.
    bool more = cursor.MoveTo(record->GetBeginTime(), SmMoveMode::AtOrBefore) || cursor.MoveFirst();
    for (; more && cursor.GetTimeSlice().GetBegin() <= record->GetEndTime(); more = cursor.MoveNext())
        if (cursor.GetTimeSlice().Overlaps(record->GetTimeSlice())) found.push_back(cursor.GetTimeSlice());
    return found;
}

CmColumnId CmTableReadCursor::GetColumnInfo(const std::string& name) const {
    const CmColumnId id = FindColumn(name);
    if (id == mColumns.size())
        NM_THROW(CmCursorError, "Could not look up table column!", CmCursorError::ColumnDoesNotExist);
    return id;
}

SmFirstAndLastRecord CmTableReadCursor::GetOuterRecords(const std::string& name) {
    const CmScopedCriticalSectionLock lock(mLock);
    // On a closed cursor the list is empty, so every name is reported as a missing column.
    SmColumn& column = mColumns[GetColumnInfo(name)];
    SmFirstAndLastRecord records = column.column->GetOuterRecords();
    if (IsStateColumn(column.column->GetType())) {
        // The meta data is read through the column cursor, so its position is given up and the
        // next read realigns it.
        column.positioned = false;
        records.firstMetaData = column.cursor->GetMetaDataOfFirstRecord();
    }
    return records;
}

}  // namespace NmDatabase
