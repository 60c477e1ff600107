#include "Database/TableRegistry/ColumnWalker.h"

#include <algorithm>
#include <utility>

#include "Database/Errors/CodedErrors.h"
#include "Database/Table/CursorSupport.h"
#include "Database/Table/Table.h"
#include "Primitives/Common/Strings.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr CmTimeSpan Tick = CmTimeSpan::FromTicks(1);

bool IsAhead(SmMoveMode mode) { return mode == SmMoveMode::After || mode == SmMoveMode::AtOrAfter; }

// The result excludes both times, and is invalid if nothing lies between them.
CmTimeSlice Between(CmTimeStamp begin, CmTimeStamp end) {
    return end > begin + Tick ? CmTimeSlice(begin + Tick, end - Tick) : CmTimeSlice();
}

// Returns the times at which a record must begin to suit the search better than the one that was found.
CmTimeSlice GetNearerTimes(CmTimeStamp time, SmMoveMode mode, const CmTimeSlice& found) {
    const CmTimeStamp begin = found.GetBegin();
    switch (mode) {
        case SmMoveMode::After:
            return Between(time, begin);
        case SmMoveMode::Before:
            return Between(begin, time);
        case SmMoveMode::AtOrAfter:
            return time < begin ? CmTimeSlice(time, begin - Tick) : CmTimeSlice();
        case SmMoveMode::AtOrBefore:
            return begin < time ? CmTimeSlice(begin + Tick, time) : CmTimeSlice();
        case SmMoveMode::Nearest:
            break;
    }
    // The found record bounds the distance on both sides.
    const std::uint64_t ticks = time.GetTicks();
    const std::uint64_t distance = begin > time            ? begin.GetTicks() - ticks
                                   : found.GetEnd() < time ? ticks - found.GetEnd().GetTicks()
                                                           : 0;
    // Of two records that contain the time, the later one is nearer.
    if (distance == 0) return GetNearerTimes(time, SmMoveMode::AtOrBefore, found);
    return Between(CmTimeStamp::FromTicks(ticks - std::min(ticks, distance)),
                   CmTimeStamp::FromTicks(ticks + std::min(~ticks, distance)));
}

}  // namespace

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
    const CmTimeSlice edge =
        IsAhead(mode) ? mTimeLine.live.GetColumnLastTimeSlice(mName) : mTimeLine.live.GetColumnFirstTimeSlice(mName);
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
            // An archive can hold later times if the clock was set back.
            if (edge.IsValid() && edge.GetBegin() <= time && time < edge.GetEnd()) return live;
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
    if (!MoveInTable([&](CmReadCursor& cursor) { return cursor.MoveTo(time, mode); })) return false;
    mOverlapped = IsOverlapped(GetNearerTimes(time, mode, mPiece.slice));
    return !mOverlapped || SeekInAllTables(time, mode);
}

// --- Overlapping tables ---

// Returns an empty string if there is none.
std::string CmColumnWalker::GetTableInRange(const CmTimeSlice& range, SmSearchFrom from, const CmNames& except) const {
    const std::string& live = mTimeLine.liveName;
    if (std::find(except.begin(), except.end(), live) == except.end()) {
        const CmTimeSlice first = mTimeLine.live.GetColumnFirstTimeSlice(mName);
        const CmTimeSlice last = mTimeLine.live.GetColumnLastTimeSlice(mName);
        if (first.IsValid() && CmTimeSlice(first.GetBegin(), last.GetBegin()).Overlaps(range)) return live;
    }
    return mTimeLine.archives.GetArchiveOfColumnInRange(live, mName, range, from, except);
}

// Returns true if another table has records in the range, or among the records of the current table.
bool CmColumnWalker::IsOverlapped(const CmTimeSlice& range) const {
    if (IsStateColumn(mKind)) return false;  // Splits cut its records, so its tables always touch.
    const std::string table = mHandle.table->GetName();
    const CmTimeStamp end = table == mTimeLine.liveName ? CmTimeStamp(NmTimeStamp::SmStampKind::Maximum)
                                                        : mHandle.column->GetLastTimeSlice().GetBegin();
    const CmTimeSlice own = Between(mHandle.column->GetFirstTimeSlice().GetBegin(), end);
    return !GetTableInRange(own.Unite(range), SmSearchFrom::Earliest, {table}).empty();
}

// Improves on the record that Seek has found in the selected table.
bool CmColumnWalker::SeekInAllTables(CmTimeStamp time, SmMoveMode mode) {
    if (mode == SmMoveMode::Nearest || mode == SmMoveMode::AtOrAfter) {
        const bool hasEarlier = Seek(time, SmMoveMode::AtOrBefore);
        const CmTimeSlice earlier = mPiece.slice;
        if (hasEarlier && (time < earlier.GetEnd() || time == earlier.GetBegin())) return true;
        const bool hasLater = Seek(time, SmMoveMode::After);
        if (mode == SmMoveMode::AtOrAfter || !hasEarlier) return hasLater;
        if (hasLater && mPiece.slice.GetBegin() - time <= time - earlier.GetEnd()) return true;
        return Seek(time, SmMoveMode::AtOrBefore);
    }

    const bool ahead = mode == SmMoveMode::After;
    const auto seek = [&](CmReadCursor& cursor) { return cursor.MoveTo(time, mode); };
    CmNames tried{mHandle.table->GetName()};
    std::string best = tried.front();
    CmTimeSlice nearest = mPiece.slice;
    for (;;) {
        const std::string table = GetTableInRange(GetNearerTimes(time, mode, nearest),
                                                  ahead ? SmSearchFrom::Earliest : SmSearchFrom::Latest, tried);
        if (table.empty()) break;
        tried.push_back(table);
        SwitchTable(table);
        if (!MoveInTable(seek)) continue;
        const CmTimeStamp begin = mPiece.slice.GetBegin();
        if (ahead ? begin >= nearest.GetBegin() : begin <= nearest.GetBegin()) continue;
        best = table;
        nearest = mPiece.slice;
    }
    SwitchTable(best);
    return MoveInTable(seek);
}

void CmColumnWalker::UnpositionUnlessAt(CmTimeStamp time) {
    // The next record may begin exactly where this one ends.
    if (time < mPiece.slice.GetBegin() || time >= mPiece.slice.GetEnd()) mPositioned = false;
}

CmColumnWalker::CmMoveResult CmColumnWalker::MoveFirst() {
    if (!IsStateColumn(mKind)) return MoveTo(CmTimeStamp(NmTimeStamp::SmStampKind::Minimum), SmMoveMode::AtOrAfter);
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
    mOverlapped = IsOverlapped({});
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
        return wasPositioned && !mOverlapped &&
               (direction == SmMoveMode::After ? cursor.MoveNext() : cursor.MovePrevious());
    };
    if (mPositioned && MoveInTable(step)) return GetJoinedSlice().GetBegin();
    // At the end of a table and where tables overlap, search from the begin of the record, because `current` can lie
    // anywhere within it.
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
    if (slice.IsValid() && !mOverlapped) {
        if (!IsStateColumn(mKind)) return slice;
        const CmTimeSlice edge = ahead ? cursor.GetTimeSliceOfLastRecord() : cursor.GetTimeSliceOfFirstRecord();
        if (slice.GetBegin() != edge.GetBegin()) return slice;
    }
    // The neighbouring record is in another table, or continues there.
    CmColumnWalker scout(mTimeLine, mName, mKind);
    return scout.MoveTo(begin, direction) ? scout.GetJoinedSlice() : CmTimeSlice();
}

}  // namespace NmDatabase
