/*
 * Forwards the calls on a cursor handle to the session, which does the work and knows the cursor
 * by the id that OpenCursor returned. The constructors open the cursor and the id stays the same
 * for the life of the handle. Failures of the session are rethrown as read or write cursor errors
 * with a code for the operation. Closing is the exception: its errors are caught, and only the
 * write cursor hands them on, since there they can mean that records were not stored.
 */
#include "Database/Client/ClientCursors.h"

#include <utility>

#include "Database/Client/ClientSupport.h"

namespace NmDatabase {
namespace {

using NmClient::CatchError;
using NmClient::Wrap;
using CmReadError = CmClientTableReadCursorError;
using CmWriteError = CmClientTableWriteCursorError;

// The two arrays are matched by index, so 3 columns with 2 records have no meaning. Two empty
// arrays pass. Call it inside Wrap, so that the caller gets the error class of the cursor.
void CheckSizesMatch(std::size_t columns, std::size_t records) {
    if (columns != records)
        NM_THROW(NmError::CmIntegrityError, "Size of column identification array and record pointer array must match!",
                 NmError::CmIntegrityErrorCode::InvalidState);
}

}  // namespace

// --- Reading ---

CmClientTableReadCursor::CmClientTableReadCursor(ImDirectRequestHandler& session, CmTableId table, SmArchives archives,
                                                 const SmRecordedSpan& recorded)
    : mSession(session), mId(Wrap<CmReadError>(NM_LOCATION, CmReadError::Open, "Error opening table read cursor!", [&] {
          // The archive setting only selects the kind of cursor here; after that, both kinds are
          // used through the same calls. If opening throws, no handle comes into being and its
          // destructor does not run, so there is no id to close.
          return session.OpenCursor(
              archives == SmArchives::Include ? SmCursorKind::ArchiveRead : SmCursorKind::TableRead, table, recorded);
      })) {}

CmClientTableReadCursor::~CmClientTableReadCursor() {
    // A destructor must not let an exception out. The caught error is dropped, as there is nobody
    // to give it to.
    CatchError([&] { mSession.CloseCursor(mId); });
}

// Can be const because the handle holds only a reference and an id; the position itself is kept by
// the session.
NmTimeStamp::CmTimeStamp CmClientTableReadCursor::GetCurrentTimeStamp() const {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::GetCurrentTimeStamp,
                             "Error getting current time stamp of table read cursor!",
                             [&] { return mSession.GetCurrentTimeStampOfTableReadCursor(mId); });
}

CmColumnId CmClientTableReadCursor::GetColumnId(const std::string& name) const {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::GetColumnId, "Error getting column id of table read cursor!",
                             [&] { return mSession.GetColumnIdOfTableReadCursor(mId, name); });
}

// The result of the session is passed on unchanged, here and in the other moves. A false is
// therefore an ordinary answer, and only an exception becomes a read cursor error.
bool CmClientTableReadCursor::MoveFirst(CmColumnId column) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::MoveFirst, "Error moving table read cursor to first record!",
                             [&] { return mSession.MoveFirst(mId, column); });
}

bool CmClientTableReadCursor::MoveLast(CmColumnId column) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::MoveLast, "Error moving table read cursor to last record!",
                             [&] { return mSession.MoveLast(mId, column); });
}

bool CmClientTableReadCursor::MovePrevious(CmColumnId column) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::MovePrevious,
                             "Error moving table read cursor to previous record!",
                             [&] { return mSession.MovePrevious(mId, column); });
}

bool CmClientTableReadCursor::MoveNext(CmColumnId column) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::MoveNext, "Error moving table read cursor to next record!",
                             [&] { return mSession.MoveNext(mId, column); });
}

bool CmClientTableReadCursor::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::MoveTo, "Error moving table read cursor to time stamp!",
                             [&] { return mSession.MoveTo(mId, column, time, mode); });
}

NmTimeStamp::CmTimeSlice CmClientTableReadCursor::GetTimeSlice(CmColumnId column) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::GetTimeSlice, "Error getting time slice of table read cursor!",
                             [&] { return mSession.GetTimeSliceOfCursor(mId, column); });
}

std::uint32_t CmClientTableReadCursor::GetNumberOfSubRecords(CmColumnId column) {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::GetNumberOfSubRecords,
                             "Error getting number of sub records of record at table read cursor!",
                             [&] { return mSession.GetNumberOfSubRecordsOfCursor(mId, column); });
}

SmColumnKind CmClientTableReadCursor::GetColumnType(CmColumnId column) const {
    return Wrap<CmReadError>(NM_LOCATION, CmReadError::GetColumnType, "Error getting column type of table read cursor!",
                             [&] { return mSession.GetColumnTypeByIdOfTableReadCursor(mId, column); });
}

void CmClientTableReadCursor::GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const {
    // Assigned only after the session has answered, so a failure leaves the caller's list as it
    // was.
    names =
        Wrap<CmReadError>(NM_LOCATION, CmReadError::GetColumnNames, "Error getting column names of table read cursor!",
                          [&] { return mSession.GetColumnNamesByTypeOfTheTableReadCursor(mId, kind); });
}

void CmClientTableReadCursor::GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) {
    Wrap<CmReadError>(NM_LOCATION, CmReadError::GetRecords, "Error getting records of table read cursor!", [&] {
        // Checked before the session sees the arrays, so on a mismatch no request has been filled
        // in.
        CheckSizesMatch(columns.size(), requests.size());
        mSession.GetRecords(mId, columns, requests);
    });
}

// --- Writing ---

CmClientTableWriteCursor::CmClientTableWriteCursor(ImDirectRequestHandler& session, CmTableId table, SmWriteMode mode)
    : mSession(session),
      mId(Wrap<CmWriteError>(NM_LOCATION, CmWriteError::Open, "Error opening table write cursor!", [&] {
          // Unlike a read cursor, a write cursor passes no recorded span, as that only limits what
          // is read.
          return session.OpenCursor(
              mode == SmWriteMode::Direct ? SmCursorKind::DirectWrite : SmCursorKind::RecordingWrite, table);
      })) {}

CmColumnId CmClientTableWriteCursor::GetColumnId(const std::string& name) {
    return Wrap<CmWriteError>(NM_LOCATION, CmWriteError::GetColumnId, "Error getting column id of table write cursor!",
                              [&] { return mSession.GetColumnIdOfTableWriteCursor(mId, name); });
}

void CmClientTableWriteCursor::AddRecords(std::span<const CmColumnId> columns, CmRecordsToWrite records) {
    Wrap<CmWriteError>(NM_LOCATION, CmWriteError::AddRecords, "Error adding records to table write cursor!", [&] {
        // A mismatch is refused before anything is added, so the caller can correct the arrays and
        // call again.
        CheckSizesMatch(columns.size(), records.size());
        // The session takes the records before the columns here, the reverse of this method's own
        // order and of GetRecords.
        mSession.AddRecords(mId, records, columns);
    });
}

std::unique_ptr<NmError::CmError> CmClientTableWriteCursor::Close() {
    // The flag is cleared before the session is called, so the id is closed at most once, even if
    // closing fails. When CmClientTable has closed the cursor, the later call from the destructor
    // finds false and returns null. Only the first call can therefore report an error, and its
    // result must not be lost.
    if (!std::exchange(mOpen, false)) return nullptr;
    return CatchError([&] { mSession.CloseCursor(mId); });
}

}  // namespace NmDatabase
