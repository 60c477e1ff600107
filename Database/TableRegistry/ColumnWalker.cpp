#include "Database/TableRegistry/ColumnWalker.h"

#include <utility>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/CursorSupport.h"
#include "Database/Table/Table.h"
#include "Primitives/Common/Strings.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

CmColumnWalker::CmColumnWalker(const SmTimeLine& timeLine, std::string name, SmColumnKind kind)
    : mTimeLine(timeLine), mName(std::move(name)), mKind(kind) {}

CmColumnWalker::~CmColumnWalker() {
    if (mHandle.table) mTimeLine.cache.ReleaseCursor(mHandle);
}

// --- Choosing a table ---

// Returns an empty string if no table has such a record. The live table holds the newest records, so it is tried first
// when looking back and last when looking ahead.
std::string CmColumnWalker::SelectTable(CmTimeStamp time, SmMoveMode mode) const {
    ImArchiveTableBrowseSupport& archives = mTimeLine.archives;
    const std::string& live = mTimeLine.liveName;
    const SmContinuations continuations = IsStateColumn(mKind) ? SmContinuations::Skip : SmContinuations::Include;
    const bool ahead = mode == SmMoveMode::After || mode == SmMoveMode::AtOrAfter;
    const CmTimeSlice edge =
        ahead ? mTimeLine.live.GetColumnLastTimeSlice(mName) : mTimeLine.live.GetColumnFirstTimeSlice(mName);
    const auto orLiveIf = [&](std::string archive, bool liveHasIt) {
        if (archive.empty() && edge.IsValid() && liveHasIt) archive = live;
        return archive;
    };

    switch (mode) {
        case SmMoveMode::Nearest:
            return orLiveIf(archives.GetNearestArchiveOfColumn(live, mName, time, edge), true);
        case SmMoveMode::Before:
            if (edge.IsValid() && time > edge.GetBegin() && time >= edge.GetEnd()) return live;
            return archives.GetPreviousArchiveOfColumn(live, mName, continuations, time);
        case SmMoveMode::AtOrBefore:
            if (edge.IsValid() && time >= edge.GetBegin()) return live;
            return archives.GetArchiveOfColumnAtOrBefore(live, mName, time);
        case SmMoveMode::After:
            return orLiveIf(archives.GetNextArchiveOfColumn(live, mName, continuations, time), time < edge.GetBegin());
        case SmMoveMode::AtOrAfter:
            return orLiveIf(archives.GetArchiveOfColumnAtOrAfter(live, mName, time),
                            time < edge.GetEnd() || time <= edge.GetBegin());
    }
    return {};
}

void CmColumnWalker::SwitchTable(const std::string& table) {
    // The name alone is not enough: an archive that was moved to another bank is a new table with the same name.
    if (mHandle.table && NmCommon::EqualsNoCase(table, mHandle.table->GetTableBank()->GetName()) &&
        mHandle.cursor->IsActive())
        return;
    mPositioned = false;
    const SmOpenTableCursor previous = std::exchange(mHandle, mTimeLine.cache.GetCursor(table, mName));
    if (previous.table) mTimeLine.cache.ReleaseCursor(previous);
}

// --- Moving ---

template <class Move>
bool CmColumnWalker::MoveInTable(const Move& move) {
    CmReadCursor& cursor = *mHandle.cursor;
    const CmScopedCriticalSectionLock lock(mHandle.column->GetLock());
    mPositioned = false;
    if (!move(cursor)) return false;
    const bool mayBeCut = IsStateColumn(mKind) && (cursor.IsFirstRecord() || cursor.IsLastRecord());
    mPiece = {cursor.GetTimeSlice(), mayBeCut ? cursor.GetMetaData() : 0, mayBeCut};
    return mPositioned = true;
}

bool CmColumnWalker::Seek(CmTimeStamp time, SmMoveMode mode) {
    mPositioned = false;
    const std::string table = SelectTable(time, mode);
    if (table.empty()) return false;
    SwitchTable(table);
    return MoveInTable([&](CmReadCursor& cursor) { return cursor.MoveTo(time, mode); });
}

void CmColumnWalker::UnpositionUnlessAt(CmTimeStamp time) {
    // The next record may begin exactly where this one ends.
    if (time < mPiece.slice.GetBegin() || time >= mPiece.slice.GetEnd()) mPositioned = false;
}

CmColumnWalker::CmMoveResult CmColumnWalker::MoveFirst() {
    mPositioned = false;
    const std::string archive = mTimeLine.archives.GetFirstArchiveOfColumn(mTimeLine.liveName, mName);
    SwitchTable(archive.empty() ? mTimeLine.liveName : archive);
    if (!MoveInTable([](CmReadCursor& cursor) { return cursor.MoveFirst(); })) return std::nullopt;
    return mPiece.slice.GetBegin();
}

CmColumnWalker::CmMoveResult CmColumnWalker::MoveLast() {
    mPositioned = false;
    const std::string table = mTimeLine.live.GetColumnNumberOfRecords(mName) != 0
                                  ? mTimeLine.liveName
                                  : mTimeLine.archives.GetLastArchiveOfColumn(mTimeLine.liveName, mName);
    if (table.empty()) return std::nullopt;
    SwitchTable(table);
    if (!MoveInTable([](CmReadCursor& cursor) { return cursor.MoveLast(); })) return std::nullopt;
    return GetJoinedSlice().GetBegin();
}

CmColumnWalker::CmMoveResult CmColumnWalker::MoveTo(CmTimeStamp time, SmMoveMode mode) {
    if (!Seek(time, mode)) return std::nullopt;
    if (mode == SmMoveMode::Nearest || mode == SmMoveMode::AtOrBefore) return mPiece.slice.GetBegin();

    // A record can be continued in another table. The piece that was found may lie before or after the time although
    // the whole record does not; the search then continues with the next record.
    const SmMoveMode direction = mode == SmMoveMode::Before ? mode : SmMoveMode::After;
    do {
        const CmTimeSlice whole = GetJoinedSlice();
        const CmTimeStamp begin = whole.GetBegin(), end = whole.GetEnd();
        if (mode == SmMoveMode::AtOrAfter && (begin == time || end > time)) return mPiece.slice.GetBegin();
        if (mode == SmMoveMode::After && begin > time) return begin;
        if (mode == SmMoveMode::Before && begin < time && end <= time) return begin;
    } while (Seek(mPiece.slice.GetBegin(), direction));
    return std::nullopt;
}

CmColumnWalker::CmMoveResult CmColumnWalker::Step(CmTimeStamp current, SmMoveMode direction) {
    bool wasPositioned = false;
    const auto step = [&](CmReadCursor& cursor) {
        wasPositioned = IsAtTime(cursor, current);
        return wasPositioned && (direction == SmMoveMode::After ? cursor.MoveNext() : cursor.MovePrevious());
    };
    if (mPositioned && MoveInTable(step)) return GetJoinedSlice().GetBegin();
    // At the end of a table, search from the begin of the record, because `current` can lie anywhere within it.
    return MoveTo(wasPositioned ? GetJoinedSlice().GetBegin() : current, direction);
}

// --- Reading ---

// Returns the slice of the whole record to which the current piece belongs.
CmTimeSlice CmColumnWalker::GetJoinedSlice() const {
    if (!mPiece.mayBeCut) return mPiece.slice;
    const CmTimeSlice firstLive = mTimeLine.live.GetColumnFirstTimeSlice(mName);
    const std::uint64_t firstLiveMetaData = mTimeLine.live.GetColumnMetaData(mName);
    const CmTimeSlice joined = mTimeLine.archives.GetRecordTimeSliceInArchives(
        mTimeLine.liveName, mName, mPiece.slice.GetBegin(), mPiece.metaData, firstLive, firstLiveMetaData);
    return joined.Overlaps(mPiece.slice) ? joined.Unite(mPiece.slice) : mPiece.slice;
}

// Returns false if no table has a record.
bool CmColumnWalker::EnsurePositioned(CmTimeStamp time) {
    // The current record is read again even if the cursor has not moved, because a running sequence grows and the last
    // record of the table can change.
    if (mPositioned && MoveInTable([&](CmReadCursor& cursor) { return IsAtTime(cursor, time); })) return true;
    return Seek(time, SmMoveMode::Nearest);
}

void CmColumnWalker::RequireRecord(CmTimeStamp time) {
    if (!EnsurePositioned(time)) NM_THROW(CmReadCursorError, "Read cursor is invalid!", CmReadCursorError::NoRecord);
}

CmTimeSlice CmColumnWalker::GetTimeSlice(CmTimeStamp time) {
    RequireRecord(time);
    return GetJoinedSlice();
}

std::uint32_t CmColumnWalker::GetNumberOfSubRecords(CmTimeStamp time) {
    RequireRecord(time);
    return mHandle.cursor->GetNumberOfSubRecords();
}

bool CmColumnWalker::GetRecord(CmTimeStamp time, SmRecordRequest& request) {
    if (!EnsurePositioned(time)) return false;
    const CmTimeSlice whole = GetJoinedSlice();
    if (!whole.Contains(time)) return false;
    mHandle.cursor->GetRecordAllocating(request.record);
    request.record->SetTimeSlice(whole);
    if (request.previousSlice != nullptr)
        *request.previousSlice = GetAdjacentSlice(whole.GetBegin(), SmMoveMode::Before);
    if (request.nextSlice != nullptr) *request.nextSlice = GetAdjacentSlice(whole.GetBegin(), SmMoveMode::After);
    return true;
}

CmTimeSlice CmColumnWalker::GetAdjacentSlice(CmTimeStamp begin, SmMoveMode direction) const {
    const CmReadCursor& cursor = *mHandle.cursor;
    const bool ahead = direction == SmMoveMode::After;
    const CmTimeSlice slice = ahead ? cursor.GetNextTimeSlice() : cursor.GetPreviousTimeSlice();
    if (slice.IsValid()) {
        if (!IsStateColumn(mKind)) return slice;
        const CmTimeSlice edge = ahead ? cursor.GetTimeSliceOfLastRecord() : cursor.GetTimeSliceOfFirstRecord();
        if (slice.GetBegin() != edge.GetBegin()) return slice;
    }
    // The neighbouring record is in another table, or continues there.
    CmColumnWalker scout(mTimeLine, mName, mKind);
    return scout.MoveTo(begin, direction) ? scout.GetJoinedSlice() : CmTimeSlice();
}

}  // namespace NmDatabase
