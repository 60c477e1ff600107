/*
 * Lets a reader move through a live table and its archives as if they were one table. Open makes
 * one CmColumnWalker for each column, and the walkers find the records in whichever table holds
 * them. A move runs in one walker and, if it finds a record, AfterMove makes its time the cursor's
 * place, to which the other columns then adapt. Reads refer to that place and, where possible, to
 * the table of the column that moved last. Calls on records hold the browse lock for reading and
 * are repeated if the live table is split meanwhile.
 */
#include "Database/TableRegistry/ArchiveTableReadCursor.h"

#include <cstdint>
#include <stdexcept>
#include <utility>

#include "Database/Table/CursorSupport.h"
#include "Database/Table/HashSigning.h"
#include "Database/Table/Table.h"
#include "Database/TableRegistry/ColumnWalker.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/Thread/Thread.h"

using NmThread::CmReadLock;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

using CmCursorError = CmTableReadCursorError;

// Each attempt looks the table up in the archive map again, so it fails only if another table is removed at the same
// moment.
constexpr int MaxFailedAttempts = 8;

// A null pointer is refused while the member is initialized, so the methods use mInner without
// checking it.
std::unique_ptr<CmTableReadCursor> Require(std::unique_ptr<CmTableReadCursor> inner) {
    if (!inner) throw std::logic_error("Table Read Cursor was null");
    return inner;
}

// Walks the whole chain of nested errors and compares the codes too. An error of type E with
// another code does not end the search, so a matching one nested inside it still counts.
template <class E>
bool HasCause(const NmError::CmError& error, typename E::SmCode code) {
    for (const NmError::CmError* each = &error; each != nullptr; each = each->GetNestedError())
        if (const auto* coded = dynamic_cast<const E*>(each); coded != nullptr && coded->GetErrorCode() == code)
            return true;
    return false;
}

// Returns true if the error says that a table, a column or a record no longer exists, and false if it could not be
// read.
bool IsAboutVanishedData(const NmError::CmError& error) {
    // A system error anywhere in the chain means that reading failed, even if an outer error
    // carries one of the codes below.
    if (NmError::FindCause<NmError::CmSystemError>(error) != nullptr) return false;
    const auto* const table = NmError::FindCause<CmTableError>(error);
    // A table error without a nested cause counts as vanished data whatever its code is. With a
    // cause, the codes decide.
    const bool droppedFromCache = table != nullptr && table->GetNestedError() == nullptr;
    return droppedFromCache || HasCause<CmTableError>(error, CmTableError::DoesNotExist) ||
           HasCause<CmTableColumnError>(error, CmTableColumnError::Deactivated) ||
           HasCause<CmTableColumnError>(error, CmTableColumnError::MissingOrInUse) ||
           HasCause<CmReadCursorError>(error, CmReadCursorError::Deactivated) ||
           HasCause<CmReadCursorError>(error, CmReadCursorError::NoRecord) ||
           HasCause<CmReadCursorError>(error, CmReadCursorError::GetNumberOfSubRecords);
}

}  // namespace

CmArchiveTableReadCursor::CmArchiveTableReadCursor(const CmCertificate& certificate,
                                                   ImArchiveTableBrowseSupport& archives, ImTableSource& tables,
                                                   CmTable& liveTable, std::unique_ptr<CmTableReadCursor> inner,
                                                   const SmRecordedSpan& recorded)
    : mCertificate(certificate),
      mArchives(archives),
      mLiveTable(liveTable),
      mLiveName(liveTable.GetName()),
      mInner(Require(std::move(inner))),
      mBrowseLock(archives.AcquireBrowseLock(mLiveName)),
      mCache(tables),
      mRecorded(recorded),
      mCurrent(recorded.start ? recorded.start->time : GetInitialCursorTime()) {
    if (!recorded.start) return;
    // The recording place comes from the replaced cursor, because records keep it when a split
    // gives them another table.
    mCurrentTable = {mLiveName, recorded.start->recordingPlace};
    mSearchedAt = recorded.start->searchedAt;
}

// Gives back the share taken in the constructor. The lock need not outlive the last release, so
// mBrowseLock must not be used after this.
CmArchiveTableReadCursor::~CmArchiveTableReadCursor() { mArchives.ReleaseBrowseLock(mLiveName); }

// --- Life cycle ---

void CmArchiveTableReadCursor::Open(const CmNameMap<CmTableColumn*>& columns) {
    // Cursors share the lock, so they do not hold each other up. Whoever takes it for writing
    // waits until this call has ended.
    const CmReadLock lock(mBrowseLock);
    WrapReadErrors(NM_LOCATION, CmCursorError::Open, "Error opening archive table read cursor!", [&] {
        mInner->Open(columns);
        SmTimeLine timeLine{mLiveName, mLiveTable, *mInner,       mArchives,  mCache,
                            mRecorded, mCurrent,   mCurrentTable, mSearchedAt};
        // The special columns are found in a loop of their own, so that even the first walker gets
        // a time line that names them.
        for (const auto& [name, column] : columns) {
            if (column->GetType() == SmColumnKind::CommitSequence) timeLine.sequenceColumn = name;
            if (column->GetType() == SmColumnKind::Master) timeLine.mediaColumn = name;
        }
        try {
            for (const auto& [name, column] : columns) {
                // The index of a walker in mColumns is the id of its column, so the order must not
                // change while the cursor is open.
                mColumns.push_back(std::make_unique<CmColumnWalker>(timeLine, name, column->GetType()));
                mColumns.back()->SwitchTable({mLiveName, {}});
            }
        } catch (...) {
            // Some walkers may exist already. Close drops them and closes the inner cursor before
            // the error goes on to the caller.
            Close();
            throw;
        }
        // This is set last, so the state check refuses a cursor whose opening failed.
        mOpen = true;
    });
}

void CmArchiveTableReadCursor::Close() {
    const CmReadLock lock(mBrowseLock);
    // The walkers work with the cache and the inner cursor, so they go before those are closed.
    // The time in mCurrent is kept.
    mColumns.clear();
    mMovedColumn.reset();
    mCurrentTable = {};
    mCache.CloseAll();
    mInner->Close();
    mOpen = false;
}

// Takes no lock and so does not wait for a running call. RepeatAfterSplits checks the state in
// each round, so a call that is being repeated ends with an error. Open does not undo the
// deactivation.
void CmArchiveTableReadCursor::Deactivate() {
    mActive = false;
    mInner->Deactivate();
}

void CmArchiveTableReadCursor::CheckStateIsOpenActive() const {
    if (!mActive)
        NM_THROW(CmCursorError, "Archive table read cursor has been deactivated!", CmCursorError::Deactivated);
    if (!mOpen) NM_THROW(CmCursorError, "Archive table read cursor is not open!", CmCursorError::NotOpen);
}

// --- Columns ---

void CmArchiveTableReadCursor::CheckColumnId(CmColumnId id) const {
    // A closed cursor has no column ids. The caller checks the state next, which gives a better error message.
    if (mOpen) CheckColumnIdInRange(id, mColumns.size());
}

CmColumnId CmArchiveTableReadCursor::GetColumnId(const std::string& name) const {
    const char* const message = "Error getting column id for archive table column of table read cursor!";
    return WrapReadErrors(NM_LOCATION, CmCursorError::GetColumnId, message, [&] {
        CheckStateIsOpenActive();
        for (CmColumnId id = 0; id < mColumns.size(); ++id)
            if (NmCommon::EqualsNoCase(mColumns[id]->GetName(), name)) return id;
        NM_THROW(CmCursorError, "Specified column name '" + name + "' does not exist!",
                 CmCursorError::ColumnDoesNotExist);
    });
}

SmColumnKind CmArchiveTableReadCursor::GetColumnType(CmColumnId column) const {
    // The id is checked outside the wrapper, so an id out of range is reported by its own error
    // and not as a failed read.
    CheckColumnId(column);
    return WrapReadErrors(NM_LOCATION, CmCursorError::GetColumnType, "Error getting type of specified column!", [&] {
        CheckStateIsOpenActive();
        return mColumns[column]->GetKind();
    });
}

// Runs the work until a round ends with the same split count as at its start. If the count goes
// from 5 to 6 meanwhile, the result may mix tables from before and after the split, so it is
// dropped, all walkers lose their positions and the work runs again. Rounds lost to splits are not
// limited, but other failures are. The work can therefore run several times and must not rely on
// running once.
template <class Work>
auto CmArchiveTableReadCursor::RepeatAfterSplits(CmColumnWalker& column, const Work& work) {
    const auto searchAgain = [&] {
        for (const auto& each : mColumns) each->Unposition();
    };
    for (int failures = 0;; searchAgain()) {
        // The count must be read before the work starts, or a split in between would go unnoticed.
        const std::uint64_t splits = mLiveTable.GetSplitCount();
        CheckStateIsOpenActive();
        try {
            const auto result = work(column);
            if (mLiveTable.GetSplitCount() == splits) return result;
        } catch (const NmError::CmError& error) {
            // All columns search again, because the reason can be that the media is still in a table that has gone.
            searchAgain();
            // A split explains any error of the round, so the next one starts at once and no
            // failure is counted.
            const bool wasSplit = mLiveTable.GetSplitCount() != splits;
            if (wasSplit) continue;
            column.CheckTableExists();
            // An error that is not about vanished data is thrown on again at once. Otherwise the
            // first seven failures wait for 4, 8 and so on up to 256, which makes 508 in all, and
            // the eighth is thrown.
            if (!IsAboutVanishedData(error) || ++failures == MaxFailedAttempts) throw;
            NmThread::CmThread::Sleep(2U << failures);  // Let the other thread finish the removal.
        }
    }
}

// The common frame of moves and reads that concern a single column. The error code and message
// given here describe the whole operation, whatever fails inside it.
template <class Work>
auto CmArchiveTableReadCursor::WithColumn(const std::string& location, CmColumnId id, CmCursorError::SmCode code,
                                          const char* message, const Work& work) {
    CheckColumnId(id);
    const CmReadLock lock(mBrowseLock);
    return WrapReadErrors(location, code, message, [&] {
        // This must come before mColumns is indexed, because CheckColumnId lets any id pass while
        // the cursor is closed.
        CheckStateIsOpenActive();
        return RepeatAfterSplits(*mColumns[id], work);
    });
}

// --- Moving ---

bool CmArchiveTableReadCursor::AfterMove(CmColumnId moved, std::optional<CmTimeStamp> time) {
    // Without a record, the cursor's time and its moved column stay as they were.
    if (!time) return false;
    mCurrent = *time;
    mMovedColumn = moved;
    mColumns[moved]->KeepPlace(mCurrentTable, mSearchedAt);
    // The other columns follow the time. A walker that is not at the new time gives up its
    // position and has to search when it is next used.
    for (CmColumnId id = 0; id < mColumns.size(); ++id)
        if (id != moved) mColumns[id]->UnpositionUnlessAt(mCurrent);
    return true;
}

// WithColumn returns the time of the record found, or nothing. AfterMove runs after it, so a move
// that throws leaves the cursor's time unchanged.
bool CmArchiveTableReadCursor::MoveFirst(CmColumnId column) {
    const char* const message = "Error moving table read cursor to first record of column!";
    const auto move = [](CmColumnWalker& walker) { return walker.Start(SmPlayDirection::Forward); };
    return AfterMove(column, WithColumn(NM_LOCATION, column, CmCursorError::MoveFirst, message, move));
}

bool CmArchiveTableReadCursor::MoveLast(CmColumnId column) {
    const char* const message = "Error moving archive table read cursor to last record of column!";
    const auto move = [](CmColumnWalker& walker) { return walker.Start(SmPlayDirection::Backward); };
    return AfterMove(column, WithColumn(NM_LOCATION, column, CmCursorError::MoveLast, message, move));
}

bool CmArchiveTableReadCursor::MovePrevious(CmColumnId column) {
    const char* const message = "Error moving archive table read cursor to previous record of column!";
    // The step starts from the time of the cursor and not from the record this column read last.
    // After a move of the media to 100, a step back in another column looks for its record before
    // 100.
    const auto move = [&](CmColumnWalker& walker) { return walker.Step(mCurrent, SmMoveMode::Before); };
    return AfterMove(column, WithColumn(NM_LOCATION, column, CmCursorError::MoveNext, message, move));
}

bool CmArchiveTableReadCursor::MoveNext(CmColumnId column) {
    const char* const message = "Error moving archive table read cursor to next record of column!";
    const auto move = [&](CmColumnWalker& walker) { return walker.Step(mCurrent, SmMoveMode::After); };
    return AfterMove(column, WithColumn(NM_LOCATION, column, CmCursorError::MoveNext, message, move));
}

bool CmArchiveTableReadCursor::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    const char* const message = "Error moving archive table read cursor to record of time stamp!";
    const auto move = [&](CmColumnWalker& walker) { return walker.MoveTo(time, mode); };
    return AfterMove(column, WithColumn(NM_LOCATION, column, CmCursorError::MoveNext, message, move));
}

// --- Reading ---

CmTimeSlice CmArchiveTableReadCursor::GetTimeSlice(CmColumnId column) {
    return WithColumn(NM_LOCATION, column, CmCursorError::GetTimeSlice,
                      "Error getting time slice of record identified by archive table read cursor!",
                      [&](CmColumnWalker& walker) { return walker.GetTimeSlice(mCurrent); });
}

std::uint32_t CmArchiveTableReadCursor::GetNumberOfSubRecords(CmColumnId column) {
    return WithColumn(NM_LOCATION, column, CmCursorError::GetNumberOfSubRecords,
                      "Error getting number of sub records of record identified by archive table read cursor!",
                      [&](CmColumnWalker& walker) { return walker.GetNumberOfSubRecords(mCurrent); });
}

void CmArchiveTableReadCursor::GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) {
    // All ids are checked before any request is touched, so a bad id leaves the requests as they
    // were.
    for (const CmColumnId id : columns) CheckColumnId(id);
    const CmReadLock lock(mBrowseLock);
    WrapReadErrors(NM_LOCATION, CmCursorError::GetRecords, "Error getting records of table read cursor!", [&] {
        CheckStateIsOpenActive();
        CheckSizesMatch(columns.size(), requests.size());
        // Without columns there is no front element to lead the reading below.
        if (columns.empty()) return;
        RepeatAfterSplits(*mColumns[columns.front()], [&](const CmColumnWalker& first) {
            // If a thinned copy takes the table's place meanwhile, a picture must not get a signature of the copy.
            std::shared_ptr<CmTable> table;
            // If the first column has changed its table during a round, all requests are filled
            // again. Holding the old table in a shared pointer keeps its address from being used
            // by a new one, so comparing the pointers is reliable.
            do {
                table = first.GetHandle().table;
                for (std::size_t i = 0; i < columns.size(); ++i) {
                    GetRecord(*mColumns[columns[i]], requests[i]);
                    // The overlapping records are optional. They are looked up against the first
                    // request's record, which is already there because the loop starts with it.
                    if (requests[i].overlapping != nullptr)
                        *requests[i].overlapping =
                            mColumns[columns[i]]->FindOverlapping(first, requests[0].record.get());
                }
            } while (first.GetHandle().table != table);
            // RepeatAfterSplits stores the result of the work, so the work has to return
            // something. A column without a record is no error; its request is cleared.
            return true;
        });
    });
}

// The other columns are read beside the record to which the cursor has moved, in its table. Where recordings overlap,
// another one can have records of that time.
bool CmArchiveTableReadCursor::GetRecord(CmColumnWalker& column, SmRecordRequest& request) {
    CmColumnWalker* moved = mMovedColumn ? mColumns[*mMovedColumn].get() : nullptr;
    // The column is read by time alone if it is the moved one itself, if nothing has moved yet, or
    // if the moved column no longer finds its record.
    if (moved == &column || (moved != nullptr && !moved->EnsurePositioned(mCurrent))) moved = nullptr;
    if (column.GetKind() == SmColumnKind::Signature) return GetSignature(column, moved, request);
    const bool found =
        moved != nullptr ? column.GetRecordBeside(*moved, mCurrent, request) : column.GetRecord(mCurrent, request);
    // The request may still hold a record of an earlier round, which must not pass for a result.
    if (!found) ClearRecordRequest(request);
    return found;
}

// Returns the stored signature or, if the data of that time still waits for one, makes a signature
// record from the pending hash lists.
bool CmArchiveTableReadCursor::GetSignature(CmColumnWalker& column, const CmColumnWalker* moved,
                                            SmRecordRequest& request) {
    const auto get = [&] {
        return moved != nullptr ? column.GetRecordBeside(*moved, mCurrent, request)
                                : column.GetRecord(mCurrent, request);
    };
    const bool found = get();
    if (!found) ClearRecordRequest(request);
    // Only a record that ends exactly at the current time leaves a doubt. With a signature from 0
    // to 100, the time 60 is settled here. At 100, a pending one that begins there takes
    // precedence, and without it the search at the end returns the stored one.
    if (found && request.record->GetEndTime() != mCurrent) return true;

    const auto signPending = [&](const CmTable& table) {
        const CmHashLists pending = table.GetPendingHashLists();
        // Pending hashes that begin elsewhere do not replace a stored signature that was found.
        if (found && !BeginsAt(pending, mCurrent)) return false;
        ClearRecordRequest(request);
        request.record = MakeUnwrittenSignatureRecord(pending, mCurrent, table.GetSigningAlgorithm(), mCertificate);
        return request.record != nullptr;
    };
    // Records that wait for a signature are in the live table, or in an archive whose buffered records were committed
    // after the split.
    const CmTable& table = *(moved != nullptr ? *moved : column).GetHandle().table;
    // Without a moved column as a guide, the live table is asked before the archive. If the column
    // is in the live table anyway, the next line asks it, so it is not asked twice.
    if (moved == nullptr && &table != &mLiveTable && signPending(mLiveTable)) return true;
    if (signPending(table)) return true;
    // The writer may have stored the signature after the first search, so search again.
    column.Unposition();
    // This search also fills the request again if the attempts above have cleared it.
    return get();
}

}  // namespace NmDatabase
