#include "Database/TableRegistry/ColumnWalker.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/CursorSupport.h"
#include "Database/Table/Table.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/TimeStamp/Recordings.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr auto LongestDistance = static_cast<std::uint64_t>(NmTimeStamp::LongestRecordInterval.GetTicks());

// Returns the ticks between the time and the record, which does not contain its end.
std::uint64_t GetDistance(const CmTimeSlice& record, CmTimeStamp time) {
    if (record.GetBegin() >= time) return record.GetBegin().GetTicks() - time.GetTicks();
    return record.GetEnd() <= time ? time.GetTicks() - record.GetEnd().GetTicks() + 1 : 0;
}

// Returns the record that a search finds in the table, or an invalid slice if there is none. Returns nothing if only
// the table itself can tell.
std::optional<CmTimeSlice> FindAtEdge(const SmPlayedTable& table, CmTimeStamp time, SmMoveMode mode) {
    if (time < table.first.GetBegin()) {
        if (mode == SmMoveMode::Before || mode == SmMoveMode::AtOrBefore) return CmTimeSlice();
        if (mode != SmMoveMode::After || !table.continues) return table.first;
    } else if (table.last.GetBegin() < time && table.last.GetEnd() <= time) {
        if (mode == SmMoveMode::After || mode == SmMoveMode::AtOrAfter) return CmTimeSlice();
        if (mode != SmMoveMode::Before || table.end <= time) return table.last;
    }
    return std::nullopt;
}

// The rest of a record that begins in another table is not after the time, and one that continues may not be before it.
bool SeekInTable(CmReadCursor& cursor, const SmPlayedTable& table, CmTimeStamp time, SmMoveMode mode) {
    if (!cursor.MoveTo(time, mode)) return false;
    const bool isAfter = mode == SmMoveMode::After || (mode == SmMoveMode::AtOrAfter && table.first.GetEnd() <= time);
    if (isAfter && table.continues && cursor.IsFirstRecord()) return cursor.MoveNext();
    if (mode == SmMoveMode::Before && table.end > time && cursor.IsLastRecord()) return cursor.MovePrevious();
    return true;
}

}  // namespace

CmColumnWalker::CmColumnWalker(const SmTimeLine& timeLine, std::string name, SmColumnKind kind)
    : mTimeLine(timeLine), mName(std::move(name)), mKind(kind) {
    mColumn.isState = IsStateColumn(kind);
    mColumn.recorded = timeLine.recorded;
    mColumn.recorded.start.reset();  // The tables are the same wherever the cursor starts.
    mColumn.liveTable = timeLine.liveName;
    mColumn.live.name = mName;
    if (kind == SmColumnKind::CommitSequence) mColumn.media = timeLine.mediaColumn;
    if (const auto& start = timeLine.recorded.start) mPlace = {{start->time, start->time}, start->recordingPlace};
}

CmColumnWalker::~CmColumnWalker() {
    if (mHandle.table) mTimeLine.cache.ReleaseCursor(mHandle);
}

void CmColumnWalker::SwitchTable(const SmTableKey& table) {
    mRecordingPlace = table.recordingPlace;
    // The name alone is not enough: an archive that was moved to another bank is a new table with the same name.
    if (mHandle.table && NmCommon::EqualsNoCase(table.name, mHandle.table->GetTableBank()->GetName()) &&
        mHandle.cursor->IsActive())
        return;
    mPositioned = false;
    const SmOpenTableCursor previous = std::exchange(mHandle, mTimeLine.cache.GetCursor(table.name, mName));
    if (previous.table) mTimeLine.cache.ReleaseCursor(previous);
}

void CmColumnWalker::CheckTableExists() const {
    if (mHandle.table && mHandle.table->GetTableBank()->IsFolderDeleted())
        NM_THROW(CmTableError, "Another process has moved or deleted the table '" + mHandle.table->GetName() + "'!",
                 CmTableError::DoesNotExist);
}

const SmBrowsedColumn& CmColumnWalker::Describe() {
    mColumn.liveSlice = mTimeLine.liveTable.GetTimeSlice();
    const SmFirstAndLastRecord records = mTimeLine.live.GetOuterRecords(mName);
    mColumn.live.first = records.firstRecord;
    mColumn.live.firstMetaData = records.firstMetaData;
    mColumn.live.last = records.lastRecord;
    if (!mColumn.media.empty())
        mColumn.liveHasMedia = mTimeLine.live.GetOuterRecords(mColumn.media).firstRecord.IsValid();
    // The first record changes the place before it can be read, so the place is asked last.
    mColumn.liveRecordingPlace = mTimeLine.liveTable.GetRecordingPlace();
    return mColumn;
}

// --- Searching ---

template <class Move>
bool CmColumnWalker::MoveInTable(const Move& move) {
    CmReadCursor& cursor = *mHandle.cursor;
    const CmScopedCriticalSectionLock lock(mHandle.column->GetLock());
    mPositioned = false;
    const bool isFound = move(cursor);
    CheckTableExists();  // A folder that is being deleted seems to hold less.
    if (!isFound) return false;
    mPiece = {cursor.GetTimeSlice(), mRecordingPlace,
              IsStateColumn(mKind) && (cursor.IsFirstRecord() || cursor.IsLastRecord())};
    return mPositioned = true;
}

template <class Move>
bool CmColumnWalker::MoveToRecordAt(CmTimeStamp time, const Move& move) {
    return mPositioned = MoveInTable(move) && mPiece.slice.Contains(time);
}

bool CmColumnWalker::IsStillAt(CmTimeStamp time) {
    return mPositioned && MoveToRecordAt(time, [](const CmReadCursor& cursor) { return cursor.IsValid(); });
}

// Returns true if the table where the cursor is covers the time and has a record there. This common case needs none of
// the other tables. The records of a state column can continue in these.
bool CmColumnWalker::SeekInCurrentTable(CmTimeStamp time, SmMoveMode mode) {
    const bool isCurrent = mPositioned && mRecordingPlace == mTimeLine.currentTable.recordingPlace;
    const bool wasSplit =
        mHandle.table.get() == &mTimeLine.liveTable && mTimeLine.liveTable.GetRecordingPlace() != mRecordingPlace;
    if (!isCurrent || wasSplit || IsStateColumn(mKind)) return false;
    const bool isFound = MoveInTable([&](CmReadCursor& cursor) {
        const CmTimeSlice covered = mHandle.column->GetColumnTimeSlice();
        return covered.GetBegin() <= time && time < covered.GetEnd() && cursor.MoveTo(time, mode);
    });
    return isFound && GetDistance(mPiece.slice, time) <= LongestDistance;
}

bool CmColumnWalker::Seek(CmTimeStamp time, SmMoveMode mode) {
    if (SeekInCurrentTable(time, mode)) return true;
    mPositioned = false;
    const SmBrowsedColumn& column = Describe();
    const auto findTables = [&](SmRecordings recordings) {
        return mTimeLine.archives.FindTablesAt(column, time, mTimeLine.currentTable, recordings);
    };
    // For the current time, the caller wants the record beside that of another column. Where the table before was
    // deleted, the rest of a sequence begins before the first picture.
    const std::vector<SmPlayedTable> recording =
        findTables(time == mTimeLine.currentTime ? SmRecordings::Current : SmRecordings::Covering);
    // If a clock was set back by less than the longest interval, the tables before and after that are one recording.
    const auto current = std::find_if(recording.begin(), recording.end(), [&](const SmPlayedTable& each) {
        return each.place == 0 && each.first.GetBegin() <= time && time < each.last.GetEnd();
    });
    const bool isFound =
        (current != recording.end() && SeekAmong({*current}, time, mode)) || SeekAmong(recording, time, mode);
    if (isFound && (GetDistance(mPiece.slice, time) <= LongestDistance || IsBeingRecorded(time))) return true;
    return SeekAmong(findTables(SmRecordings::All), time, mode);
}

// Goes to the nearest record that suits the mode. If a time was recorded several times, that is the one which comes
// first on the way from the current record, or else the last one.
bool CmColumnWalker::SeekAmong(const std::vector<SmPlayedTable>& tables, CmTimeStamp time, SmMoveMode mode) {
    const auto seekIn = [&](const SmPlayedTable& table) {
        SwitchTable(table);
        return MoveInTable([&](CmReadCursor& cursor) { return SeekInTable(cursor, table, time, mode); });
    };
    const bool isBackward = time < mTimeLine.currentTime;
    // A table on the other side of the current one ranks last.
    const auto rank = [&](const SmPlayedTable& table, const CmTimeSlice& record) {
        return std::pair(static_cast<std::size_t>(isBackward ? -table.place : table.place),
                         std::numeric_limits<std::uint64_t>::max() - record.GetBegin().GetTicks());
    };
    const SmPlayedTable* best = nullptr;
    CmTimeSlice nearest;
    for (const SmPlayedTable& table : tables) {
        std::optional<CmTimeSlice> record = FindAtEdge(table, time, mode);
        if (!record) record = seekIn(table) ? mPiece.slice : CmTimeSlice();
        if (!record->IsValid()) continue;
        const std::uint64_t distance = GetDistance(*record, time), least = GetDistance(nearest, time);
        if (best != nullptr && (distance > least || (distance == least && rank(table, *record) > rank(*best, nearest))))
            continue;
        best = &table;
        nearest = *record;
    }
    if (best == nullptr) return false;
    SwitchTable(*best);
    return (mPositioned && mPiece.slice == nearest) || seekIn(*best);
}

// Goes to the record at the time, in the recording where the cursor is. Returns false if there is none.
bool CmColumnWalker::GoBeside(CmTimeStamp time) {
    const auto tables =
        mTimeLine.archives.FindTablesAt(Describe(), time, mTimeLine.currentTable, SmRecordings::Current);
    const auto isIn = [&](const std::vector<SmPlayedTable>& each) {
        return SeekAmong(each, time, SmMoveMode::AtOrBefore) && mPiece.slice.Contains(time);
    };
    // If a clock was set back a little, another table of the recording can have the same time.
    const auto current = std::ranges::find(tables, 0, &SmPlayedTable::place);
    return (current != tables.end() && isIn({*current})) || isIn(tables);
}

// Returns true if the recording where the cursor is went on at the time, although this column has no record then.
bool CmColumnWalker::IsBeingRecorded(CmTimeStamp time) const {
    if (mTimeLine.sequenceColumn.empty() || mKind == SmColumnKind::CommitSequence) return false;
    CmColumnWalker scout(mTimeLine, mTimeLine.sequenceColumn, SmColumnKind::CommitSequence);
    return scout.GoBeside(time);
}

void CmColumnWalker::UnpositionUnlessAt(CmTimeStamp time) {
    // Another recording can have the same time, and the next record may begin exactly where this one ends.
    if (!mPositioned || mRecordingPlace != mTimeLine.currentTable.recordingPlace || time < mPiece.slice.GetBegin() ||
        time >= mPiece.slice.GetEnd())
        mPositioned = false;
}

void CmColumnWalker::KeepPlace(SmTableKey& currentTable, CmTimeStamp& searchedAt) {
    mPlace = mPiece;
    currentTable.name = mHandle.table->GetTableBank()->GetName();
    currentTable.recordingPlace = mRecordingPlace;
    searchedAt = mColumn.searchedAt;
}

// Returns false if the record of the last complete move no longer exists. A split or a move to another bank gives it
// another table of the same place.
bool CmColumnWalker::ReturnToPlace() {
    if (!mPlace.slice.IsValid()) return false;
    const CmTimeStamp begin = mPlace.slice.GetBegin();
    // Another column has led to another recording of the same time.
    if (begin == mTimeLine.currentTime && mPlace.recordingPlace != mTimeLine.currentTable.recordingPlace) return false;
    for (const SmPlayedTable& table : mTimeLine.archives.FindTablesAt(Describe(), begin, {}, SmRecordings::All)) {
        if (table.recordingPlace != mPlace.recordingPlace) continue;
        SwitchTable(table);
        if (MoveInTable([&](CmReadCursor& cursor) {
                return cursor.MoveTo(begin, SmMoveMode::AtOrBefore) && cursor.GetTimeSlice().GetBegin() == begin;
            }))
            return true;
    }
    return false;
}

CmColumnWalker::CmMoveResult CmColumnWalker::MoveTo(CmTimeStamp time, SmMoveMode mode) {
    const bool isBefore = mode == SmMoveMode::Before, isAfter = mode == SmMoveMode::After;
    if (mode > SmMoveMode::AtOrAfter) return std::nullopt;
    mColumn.searchedAt = mTimeLine.searchedAt;
    // Another recording can have a record of the same time, but a caller who returns to the current one means that.
    if (!isBefore && !isAfter && time == mPlace.slice.GetBegin() && ReturnToPlace()) return time;
    if (!Seek(time, mode)) return std::nullopt;
    GoToBegin();
    if (mRecordingPlace != mTimeLine.currentTable.recordingPlace) mColumn.searchedAt = mColumn.liveRecordingPlace;
    return mPiece.slice.GetBegin();
}

// --- Playing ---

CmColumnWalker::CmMoveResult CmColumnWalker::Start(SmPlayDirection direction) {
    mColumn.searchedAt = Describe().liveRecordingPlace;
    return Enter(mTimeLine.archives.FindNeighbour(mColumn, {}, direction), direction);
}

CmColumnWalker::CmMoveResult CmColumnWalker::Step(CmTimeStamp current, SmMoveMode direction) {
    const bool forward = direction == SmMoveMode::After;
    mColumn.searchedAt = mTimeLine.searchedAt;
    if (!IsStillAt(current) && !(current == mPlace.slice.GetBegin() && ReturnToPlace()) && !GoBeside(current))
        return StepBeside(current, direction);
    if (!forward) GoToBegin();
    return GoOn(forward ? SmPlayDirection::Forward : SmPlayDirection::Backward);
}

// Goes on from the record of another column, beside which this column has none.
CmColumnWalker::CmMoveResult CmColumnWalker::StepBeside(CmTimeStamp current, SmMoveMode direction) {
    const SmTableKey& table = mTimeLine.currentTable;
    const SmBrowsedColumn& column = Describe();
    if (table.name.empty()) return MoveTo(current, direction);
    if (SeekAmong(mTimeLine.archives.FindTablesAt(column, current, table, SmRecordings::Current), current, direction)) {
        GoToBegin();
        return mPiece.slice.GetBegin();
    }
    const auto towards = direction == SmMoveMode::After ? SmPlayDirection::Forward : SmPlayDirection::Backward;
    return Enter(mTimeLine.archives.FindNeighbour(column, table, towards), towards);
}

CmColumnWalker::CmMoveResult CmColumnWalker::GoOn(SmPlayDirection direction) {
    const bool forward = direction == SmPlayDirection::Forward;
    // GoToBegin finds nothing in a table that has lost its records.
    if (mPositioned &&
        MoveInTable([&](CmReadCursor& cursor) { return forward ? cursor.MoveNext() : cursor.MovePrevious(); })) {
        if (!forward) GoToBegin();
        return mPiece.slice.GetBegin();
    }
    return Enter(mTimeLine.archives.FindNeighbour(Describe(), GetTable(), direction), direction);
}

// Goes to the first record that begins in this table, or to the last one.
CmColumnWalker::CmMoveResult CmColumnWalker::Enter(SmPlayedTable table, SmPlayDirection direction) {
    const bool forward = direction == SmPlayDirection::Forward;
    for (;; table = mTimeLine.archives.FindNeighbour(Describe(), table, direction)) {
        if (table.name.empty()) return std::nullopt;
        SwitchTable(table);
        if (MoveInTable([&](CmReadCursor& cursor) {
                if (!forward) return cursor.MoveLast();
                return cursor.MoveFirst() && (!table.continues || cursor.MoveNext());
            }))
            return mPiece.slice.GetBegin();
    }
}

// From any piece of a record to its first one.
void CmColumnWalker::GoToBegin() {
    const SmPlayedTable table = FindWholeRecord().begin;
    if (table.name.empty() || table.recordingPlace == mRecordingPlace) return;
    SwitchTable(table);
    MoveInTable([](CmReadCursor& cursor) { return cursor.MoveLast(); });
}

// --- Reading ---

SmWholeRecord CmColumnWalker::FindWholeRecord() {
    if (!mPiece.mayBeCut) return {mPiece.slice, {}};
    return mTimeLine.archives.FindWholeRecord(Describe(), GetTable(), mPiece.slice);
}

// Returns false if no table has a record.
bool CmColumnWalker::EnsurePositioned(CmTimeStamp time) {
    // The current record is read again even if the cursor has not moved, because a running sequence grows and the last
    // record of the table can change.
    if (IsStillAt(time)) return true;
    if (time == mPlace.slice.GetBegin() && ReturnToPlace()) return true;
    return Seek(time, SmMoveMode::Nearest);
}

void CmColumnWalker::RequireRecord(CmTimeStamp time) {
    if (!EnsurePositioned(time)) NM_THROW(CmReadCursorError, "Read cursor is invalid!", CmReadCursorError::NoRecord);
}

CmTimeSlice CmColumnWalker::GetTimeSlice(CmTimeStamp time) {
    RequireRecord(time);
    return FindWholeRecord().slice;
}

std::uint32_t CmColumnWalker::GetNumberOfSubRecords(CmTimeStamp time) {
    RequireRecord(time);
    return mHandle.cursor->GetNumberOfSubRecords();
}

// Returns false if that table has no such column.
bool CmColumnWalker::GoToTableOf(const CmColumnWalker& other) {
    const CmTable& table = *other.mHandle.table;
    if (mHandle.table.get() != &table || !mHandle.cursor->IsActive()) {
        if (!table.HasTableColumns({mName})) return false;
        SwitchTable(other.GetTable());
    }
    mRecordingPlace = other.mRecordingPlace;
    return true;
}

bool CmColumnWalker::GetRecordBeside(const CmColumnWalker& other, CmTimeStamp time, SmRecordRequest& request) {
    const auto seek = [&](CmReadCursor& cursor) { return cursor.MoveTo(time, SmMoveMode::Nearest); };
    return GoToTableOf(other) && (IsStillAt(time) || MoveToRecordAt(time, seek)) && ReadCurrentRecord(time, request);
}

std::vector<CmTimeSlice> CmColumnWalker::FindOverlapping(const CmColumnWalker& other, const CmRecord* record) {
    std::vector<CmTimeSlice> found;
    if (record == nullptr || !GoToTableOf(other)) return found;
    const CmTimeSlice slice = record->GetTimeSlice();
    bool more = MoveInTable([&](CmReadCursor& cursor) {
        return cursor.MoveTo(slice.GetBegin(), SmMoveMode::AtOrBefore) || cursor.MoveFirst();
    });
    for (; more && mPiece.slice.GetBegin() <= slice.GetEnd();
         more = MoveInTable([](CmReadCursor& cursor) { return cursor.MoveNext(); }))
        if (const CmTimeSlice whole = FindWholeRecord().slice; whole.Overlaps(slice)) found.push_back(whole);
    return found;
}

bool CmColumnWalker::GetRecord(CmTimeStamp time, SmRecordRequest& request) {
    return EnsurePositioned(time) && ReadCurrentRecord(time, request);
}

bool CmColumnWalker::ReadCurrentRecord(CmTimeStamp time, SmRecordRequest& request) {
    const CmTimeSlice whole = FindWholeRecord().slice;
    if (!whole.Contains(time)) return false;
    mHandle.cursor->GetRecordAllocating(request.record);
    request.record->SetTimeSlice(whole);
    if (request.previousSlice != nullptr) *request.previousSlice = GetAdjacentSlice(SmMoveMode::Before);
    if (request.nextSlice != nullptr) *request.nextSlice = GetAdjacentSlice(SmMoveMode::After);
    return true;
}

CmTimeSlice CmColumnWalker::GetAdjacentSlice(SmMoveMode direction) {
    const CmReadCursor& cursor = *mHandle.cursor;
    const bool ahead = direction == SmMoveMode::After;
    const CmTimeSlice slice = ahead ? cursor.GetNextTimeSlice() : cursor.GetPreviousTimeSlice();
    const CmTimeSlice edge = ahead ? cursor.GetTimeSliceOfLastRecord() : cursor.GetTimeSliceOfFirstRecord();
    if (slice.IsValid() && (!IsStateColumn(mKind) || slice.GetBegin() != edge.GetBegin())) return slice;
    // The neighbouring record is in another table, or continues there.
    CmColumnWalker scout(mTimeLine, mName, mKind);
    scout.mPlace = mPiece;
    return scout.Step(mPiece.slice.GetBegin(), direction) ? scout.FindWholeRecord().slice : CmTimeSlice();
}

}  // namespace NmDatabase
