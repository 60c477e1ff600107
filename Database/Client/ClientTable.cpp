/*
 * Carries out a client's operations on one open table by forwarding them to the session under the
 * table id that the constructor obtained. Requests to the session run inside Wrap, so a failure
 * reaches the caller as a CmClientTableError that holds the original error as its cause. Cursors
 * are created here and handed out as plain pointers, while the table keeps owning them. Closing
 * returns errors instead of throwing them, and takes down the cursors before the table.
 */
#include "Database/Client/ClientTable.h"

#include <utility>

#include "Database/Client/ClientSupport.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

using NmClient::Wrap;
using CmFailure = CmClientTableError;

}  // namespace

// If the session refuses, the exception leaves the initializer list. No object exists then, so the
// destructor does not run and no id is closed.
CmClientTable::CmClientTable(ImDirectRequestHandler& session, SmCreateMode mode, const SmCreateTable& table)
    : mSession(session),
      mId(Wrap<CmFailure>(
          NM_LOCATION, CmFailure::Open, [&] { return "Error opening table '" + table.name + "'!"; },
          [&] { return session.OpenTable(mode, table); })) {}

std::unique_ptr<CmError> CmClientTable::Close() {
    // Cleared before anything else, so that the destructor does nothing after an explicit Close.
    if (!std::exchange(mOpen, false)) return nullptr;
    mReadCursors.clear();
    std::unique_ptr<CmError> writeFailure = CloseTableWriteCursor(mWriteCursor.get());
    // The table is closed even if the write cursor failed. The earlier failure is the one
    // reported, as it tells of lost records.
    std::unique_ptr<CmError> closeFailure = NmClient::CatchError([&] { mSession.CloseTable(mId); });
    return writeFailure ? std::move(writeFailure) : std::move(closeFailure);
}

void CmClientTable::CreateColumn(const std::string& column, SmCreateColumn mode) {
    Wrap<CmFailure>(
        NM_LOCATION, CmFailure::CreateColumn, [&] { return "Error creating column '" + column + "'!"; },
        [&] { mSession.CreateTableColumn(mId, mode, column); });
}

void CmClientTable::SetMetaData(const std::string& key, const std::string& value) {
    Wrap<CmFailure>(NM_LOCATION, CmFailure::SetMetaData, "Error setting meta data of table!",
                    [&] { mSession.SetMetaDataOfTable(mId, key, value); });
}

std::list<SmTimeRange> CmClientTable::GetTimeRangesInTimeRange(const std::string& column, SmRangeSource source,
                                                               const CmTimeSlice& range) {
    return Wrap<CmFailure>(NM_LOCATION, CmFailure::GetColumnTimeRanges, "Error getting column time ranges!", [&] {
        std::vector<CmTimeSlice> slices;
        const bool lastIsLive = mSession.GetTimeRangesOfColumnInTimeRange(mId, column, source, range, slices);
        std::list<SmTimeRange> ranges;
        // Only the last slice can be live, and it is recognised by its address, so the loop must
        // run over references. Three slices with lastIsLive set give false, false, true.
        for (const CmTimeSlice& slice : slices) ranges.push_back({slice, lastIsLive && &slice == &slices.back()});
        return ranges;
    });
}

std::list<SmTimeRange> CmClientTable::GetTableTimeRangesOfCommittedRecords(const CmTimeSlice& range) {
    return Wrap<CmFailure>(NM_LOCATION, CmFailure::GetTimeRanges, "Error getting time ranges of table!",
                           [&] { return GetTimeRangesInTimeRange({}, SmRangeSource::Columns, range); });
}

std::set<SmTimeRangeExt> CmClientTable::GetColumnTimeRangesExt(const std::string& column) {
    return Wrap<CmFailure>(
        NM_LOCATION, CmFailure::GetColumnTimeRanges, "Error getting time ranges of table column!", [&] {
            std::vector<CmTimeSlice> slices, innerSlices;
            const bool lastIsLive = mSession.GetTimeRangesOfColumnExt(mId, column, slices, innerSlices);
            // The loop below reads innerSlices at the indexes of slices, so a shorter list would
            // be read past its end.
            if (slices.size() != innerSlices.size())
                NM_THROW(NmError::CmIntegrityError, "Response error: the two time slice lists do not have same size!",
                         NmError::CmIntegrityErrorCode::Unexpected);
            // The set is ordered by slice alone. Of two entries with equal slices, the first one
            // inserted stays.
            std::set<SmTimeRangeExt> ranges;
            for (std::size_t i = 0; i < slices.size(); ++i)
                ranges.insert({slices[i], lastIsLive && i + 1 == slices.size(), innerSlices[i]});
            return ranges;
        });
}

std::optional<std::vector<SmRecordedTable>> CmClientTable::GetRecordedTables() {
    return Wrap<CmFailure>(NM_LOCATION, CmFailure::GetTimeRanges, "Error getting the recorded tables!",
                           [&] { return mSession.GetRecordedTables(mId); });
}

std::uint64_t CmClientTable::GetRevision() {
    return Wrap<CmFailure>(NM_LOCATION, CmFailure::GetTimeRanges, "Error getting the revision of the recorded tables!",
                           [&] { return mSession.GetRevisionOfTable(mId); });
}

CmClientTableReadCursor* CmClientTable::OpenTableReadCursor(SmArchives archives, const SmRecordedSpan& recorded) {
    // A list does not move its elements, so pointers given out earlier stay valid when more
    // cursors are opened.
    return &mReadCursors.emplace_back(mSession, mId, archives, recorded);
}

CmClientTableWriteCursor* CmClientTable::OpenTableWriteCursor(SmWriteMode mode) {
    if (mWriteCursor)
        NM_THROW(CmClientTableWriteCursorError, "Only one table write cursor can be open at any one time.",
                 CmClientTableWriteCursorError::Open);
    // If this constructor throws, mWriteCursor is still null and the caller can try again.
    mWriteCursor = std::make_unique<CmClientTableWriteCursor>(mSession, mId, mode);
    return mWriteCursor.get();
}

std::unique_ptr<CmError> CmClientTable::CloseTableWriteCursor(const CmClientTableWriteCursor* cursor) {
    // A null pointer, or the cursor of another table, is ignored. Close relies on this when no
    // write cursor is open.
    if (cursor == nullptr || cursor != mWriteCursor.get()) return nullptr;
    // The member is emptied first, so a new write cursor can be opened even after a failure. The
    // old one is destroyed once its error has been returned.
    return std::exchange(mWriteCursor, nullptr)->Close();
}

}  // namespace NmDatabase
