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
// After a reconnection, cameras repeat their current group of pictures, or all that they have buffered.
constexpr CmTimeSpan LongestGroup = CmTimeSpan::FromMinutes(1), LongestRepetition = CmTimeSpan::FromMinutes(60);
// Between two records that follow each other without a gap.
constexpr CmTimeSpan LongestInterval = CmTimeSpan::FromMilliseconds(500);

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
    mPlayedPart.reset();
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
    return !IsOverlapped(GetNearerTimes(time, mode, mPiece.slice)) || SeekInAllTables(time, mode);
}

// --- Overlapping tables ---

// Where a time was recorded twice, a search stays in the recording from which it starts, if that has no gap there.
// Returns false if all tables have to be searched.
bool CmColumnWalker::SeekInCurrentRecording(CmTimeStamp time, SmMoveMode mode) {
    if (!SeekInCurrentTable(time, mode)) return false;
    if (mode != SmMoveMode::AtOrAfter || mPiece.slice.GetBegin() == time || !IsOverlapped({time, time})) return true;
    // A caller who names the begin of a record in the other recording wants to go there.
    const std::string table = mHandle.table->GetName();
    if (Seek(time, SmMoveMode::AtOrBefore) && mPiece.slice.GetBegin() == time) return true;
    SwitchTable(table);
    return SeekInCurrentTable(time, mode);
}

bool CmColumnWalker::SeekInCurrentTable(CmTimeStamp time, SmMoveMode mode) {
    const bool isHere = mPlace.IsValid() && mHandle.table && mHandle.cursor->IsActive();
    if (!isHere || IsStateColumn(mKind) || mode > SmMoveMode::AtOrAfter) return false;
    const auto follow = [](const CmTimeSlice& earlier, const CmTimeSlice& later) {
        return earlier.IsValid() && later.IsValid() && later.GetBegin() - earlier.GetEnd() <= LongestInterval;
    };
    const bool acceptsEnd = mode == SmMoveMode::AtOrBefore || mode == SmMoveMode::Nearest;
    bool isAtEndOfTable = false;
    const bool found = MoveInTable([&](CmReadCursor& cursor) {
        if (!cursor.MoveTo(time, SmMoveMode::AtOrBefore)) return false;
        const CmTimeSlice slice = cursor.GetTimeSlice();
        const bool isInside = time < slice.GetEnd() || time == slice.GetBegin();
        if (mode == SmMoveMode::Before && isInside)
            return follow(cursor.GetPreviousTimeSlice(), slice) && cursor.MovePrevious();
        if (isInside && mode != SmMoveMode::After) return true;
        if (acceptsEnd && time == slice.GetEnd()) {
            isAtEndOfTable = cursor.IsLastRecord();
            return true;
        }
        return follow(slice, cursor.GetNextTimeSlice()) && cursor.MoveTo(time, mode);
    });
    if (!found || !isAtEndOfTable) return found;
    const auto next = GetNeighbour(mHandle.table->GetName(), SmPlayDirection::Forward);
    return next && next->first.GetBegin() != time;
}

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
    mFollows = false;
    if (!IsStateColumn(mKind))
        return EnterTable(GetNeighbour({}, SmPlayDirection::Forward), CmTimeStamp(NmTimeStamp::SmStampKind::Minimum),
                          SmPlayDirection::Forward);
    mPositioned = false;
    const std::string archive = mTimeLine.archives.GetFirstArchiveOfColumn(mTimeLine.liveName, mName);
    SwitchTable(archive.empty() ? mTimeLine.liveName : archive);
    if (!MoveInTable([](CmReadCursor& cursor) { return cursor.MoveFirst(); })) return std::nullopt;
    return mPiece.slice.GetBegin();
}

CmColumnWalker::CmMoveResult CmColumnWalker::MoveLast() {
    if (!IsStateColumn(mKind)) {
        const CmMoveResult last = EnterTable(GetNeighbour({}, SmPlayDirection::Backward),
                                             CmTimeStamp(NmTimeStamp::SmStampKind::Maximum), SmPlayDirection::Backward);
        mFollows = last && IsLatest(mHandle.table->GetName());
        return last;
    }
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
    // Another table can have a record of the same time, but a caller who returns to the current one means that.
    const bool returns = time == mPlace.GetBegin() && (mode == SmMoveMode::Nearest || mode == SmMoveMode::AtOrBefore ||
                                                       mode == SmMoveMode::AtOrAfter);
    if (returns && ReturnToPlace()) return mPiece.slice.GetBegin();
    mFollows = false;
    if (!SeekInCurrentRecording(time, mode) && !Seek(time, mode)) return std::nullopt;
    if (!IsStateColumn(mKind))
        return LeaveShorterCopy(time, mode) ? CmMoveResult(mPiece.slice.GetBegin()) : std::nullopt;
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
    const bool ahead = direction == SmMoveMode::After;
    if (!IsStateColumn(mKind)) return Play(current, ahead ? SmPlayDirection::Forward : SmPlayDirection::Backward);
    bool wasPositioned = false;
    const auto step = [&](CmReadCursor& cursor) {
        wasPositioned = IsAtTime(cursor, current);
        return wasPositioned && (ahead ? cursor.MoveNext() : cursor.MovePrevious());
    };
    if (mPositioned && MoveInTable(step)) return GetJoinedSlice().GetBegin();
    // At the end of a table, search from the begin of the record, because `current` can lie anywhere within it.
    return MoveTo(wasPositioned ? GetJoinedSlice().GetBegin() : current, direction);
}

// --- Playing order ---

// Returns false if the record of the last complete move no longer exists.
bool CmColumnWalker::ReturnToPlace() {
    if (IsStateColumn(mKind) || !mPlace.IsValid()) return false;
    const auto isPlace = [&](CmReadCursor& cursor) {
        return cursor.MoveTo(mPlace.GetBegin(), SmMoveMode::AtOrBefore) && cursor.GetTimeSlice() == mPlace;
    };
    CmNames tried;
    if (mHandle.table && mTimeLine.cache.IsUsable(mHandle)) {
        if (MoveInTable(isPlace)) return true;
        mPlayedPart.reset();  // The live table may have been split.
        tried.push_back(mHandle.table->GetName());
    }
    const CmTimeSlice begin(mPlace.GetBegin(), mPlace.GetBegin());
    for (;;) {
        const std::string table = GetTableInRange(begin, SmSearchFrom::Latest, tried);
        if (table.empty()) return false;
        tried.push_back(table);
        SwitchTable(table);
        if (MoveInTable(isPlace)) return true;
    }
}

// Returns nothing if the table no longer belongs to the time line.
std::optional<SmPlayedTable> CmColumnWalker::GetNeighbour(const std::string& table, SmPlayDirection direction) const {
    CmTableReadCursor& live = mTimeLine.live;
    SmLivePlace place;
    place.table = {mTimeLine.liveName, live.GetColumnFirstTimeSlice(mName), live.GetColumnLastTimeSlice(mName)};
    if (const std::string& sequences = mTimeLine.sequenceColumn; !sequences.empty()) {
        place.firstSequence = live.GetColumnFirstTimeSlice(sequences);
        place.firstSequenceMetaData = live.GetColumnMetaData(sequences);
        if (place.firstSequence.IsValid() && !mTimeLine.liveTable.HasWriteCursor())
            place.end = live.GetColumnLastTimeSlice(sequences).GetEnd();
    }
    return mTimeLine.archives.GetNeighbourInPlayingOrder(mName, table, direction, place);
}

CmColumnWalker::CmMoveResult CmColumnWalker::Play(CmTimeStamp current, SmPlayDirection direction) {
    const bool forward = direction == SmPlayDirection::Forward;
    mFollows = mFollows && forward;
    const auto step = [&](CmReadCursor& cursor) { return forward ? cursor.MoveNext() : cursor.MovePrevious(); };
    const bool isThere = mPositioned && MoveInTable([&](CmReadCursor& cursor) { return IsAtTime(cursor, current); });
    if (!isThere && !(current == mPlace.GetBegin() && ReturnToPlace()))
        return MoveTo(current, forward ? SmMoveMode::After : SmMoveMode::Before);
    while (MoveInTable(step))
        if (IsPlayed(mPiece.slice)) return mPiece.slice.GetBegin();
    const std::string table = mHandle.table->GetName();
    if (forward && !mFollows) mFollows = IsLatest(table);
    if (mFollows) direction = SmPlayDirection::Following;
    return EnterTable(GetNeighbour(table, direction), current, direction);
}

// Returns true if no table comes after this one, neither in playing order nor in that of recording.
bool CmColumnWalker::IsLatest(const std::string& table) const {
    const auto isEnd = [&](SmPlayDirection direction) {
        const std::optional<SmPlayedTable> next = GetNeighbour(table, direction);
        return next && next->name.empty();
    };
    return isEnd(SmPlayDirection::Forward) && isEnd(SmPlayDirection::Following);
}

// Goes to the first record that is played in this table or in those after it. A search from `current` takes over if
// the walker's table has left the time line.
CmColumnWalker::CmMoveResult CmColumnWalker::EnterTable(std::optional<SmPlayedTable> table, CmTimeStamp current,
                                                        SmPlayDirection direction) {
    const bool forward = direction != SmPlayDirection::Backward;
    const auto enter = [&](CmReadCursor& cursor) { return forward ? cursor.MoveFirst() : cursor.MoveLast(); };
    const auto step = [&](CmReadCursor& cursor) { return forward ? cursor.MoveNext() : cursor.MovePrevious(); };
    for (; table; table = GetNeighbour(mHandle.table->GetName(), direction)) {
        if (table->name.empty()) return std::nullopt;
        SwitchTable(table->name);
        for (bool found = MoveInTable(enter); found; found = MoveInTable(step))
            if (IsPlayed(mPiece.slice)) return mPiece.slice.GetBegin();
    }
    return MoveTo(current, forward ? SmMoveMode::After : SmMoveMode::Before);
}

// --- Repeated groups of pictures ---

bool CmColumnWalker::IsPlayed(const CmTimeSlice& record) {
    if (mKind != SmColumnKind::Master) return true;
    if (!mPlayedPart) mPlayedPart = FindPlayedPart();
    return !(mPlayedPart->earlierCopyEnd && record.GetEnd() <= *mPlayedPart->earlierCopyEnd) &&
           !(mPlayedPart->laterCopyBegin && record.GetBegin() >= *mPlayedPart->laterCopyBegin);
}

CmColumnWalker::SmPlayedPart CmColumnWalker::FindPlayedPart() const {
    const SmPlayedTable own{mHandle.table->GetName(), mHandle.column->GetFirstTimeSlice(),
                            mHandle.column->GetLastTimeSlice()};
    // Returns true if the later table's copy reaches the end of the earlier table.
    const auto isLaterLonger = [&](const SmPlayedTable& earlier, const SmPlayedTable& later) {
        CmColumnWalker scout(mTimeLine, mName, mKind);
        scout.SwitchTable(later.name);
        const auto move = [&](CmReadCursor& cursor) {
            return cursor.MoveTo(earlier.last.GetEnd(), SmMoveMode::AtOrBefore);
        };
        return scout.MoveInTable(move) && scout.mPiece.slice.GetEnd() >= earlier.last.GetEnd();
    };
    SmPlayedPart part;
    // A connection can fail several times in the same group of pictures, so there may be more than two copies.
    const auto next = [&](const SmPlayedTable& table, SmPlayDirection direction) {
        return GetNeighbour(table.name, direction).value_or(SmPlayedTable());
    };
    for (auto earlier = next(own, SmPlayDirection::Backward); IsRepeated(earlier, own);
         earlier = next(earlier, SmPlayDirection::Backward))
        if (!isLaterLonger(earlier, own) && !(part.earlierCopyEnd && earlier.last.GetEnd() <= *part.earlierCopyEnd)) {
            part.earlierCopy = earlier.name;
            part.earlierCopyEnd = earlier.last.GetEnd();
        }
    for (auto later = next(own, SmPlayDirection::Forward); IsRepeated(own, later);
         later = next(later, SmPlayDirection::Forward))
        if (isLaterLonger(own, later) && !(part.laterCopyBegin && later.first.GetBegin() >= *part.laterCopyBegin)) {
            part.laterCopy = later.name;
            part.laterCopyBegin = later.first.GetBegin();
        }
    return part;
}

// Returns true if the later table begins with a copy of the end of the earlier one. A camera without signal can send
// the same picture for hours, so both ends of a long copy are compared.
bool CmColumnWalker::IsRepeated(const SmPlayedTable& earlier, const SmPlayedTable& later) const {
    const CmTimeStamp begin = later.first.GetBegin(), end = earlier.last.GetBegin();
    if (!earlier.first.IsValid() || !later.first.IsValid() || begin < earlier.first.GetBegin() ||
        (begin >= earlier.last.GetEnd() && begin != end))
        return false;
    const CmTimeSpan length = earlier.last.GetEnd() - begin;
    return length <= LongestRepetition && HaveSamePicture(earlier, later, begin) &&
           (length <= LongestGroup || later.last.GetEnd() < end || HaveSamePicture(earlier, later, end));
}

bool CmColumnWalker::HaveSamePicture(const SmPlayedTable& first, const SmPlayedTable& second, CmTimeStamp time) const {
    const auto read = [&](const SmPlayedTable& table) {
        CmColumnWalker scout(mTimeLine, mName, mKind);
        scout.SwitchTable(table.name);
        std::unique_ptr<CmRecord> record;
        if (scout.MoveInTable([&](CmReadCursor& cursor) { return cursor.MoveTo(time, SmMoveMode::AtOrBefore); }))
            scout.mHandle.cursor->GetRecordAllocating(record);
        return record;
    };
    const auto findPicture = [&](const std::unique_ptr<CmRecord>& record) {
        if (!record) return std::span<const std::uint8_t>();
        for (const CmRecord& part : record->GetSubRecords())
            if (part.GetBeginTime() == time) return part.GetPayload();
        return record->GetSubRecords().empty() ? record->GetPayload() : std::span<const std::uint8_t>();
    };
    try {
        const std::unique_ptr<CmRecord> one = read(first), other = read(second);
        const auto original = findPicture(one), copy = findPicture(other);
        return !original.empty() && std::equal(original.begin(), original.end(), copy.begin(), copy.end());
    } catch (const NmError::CmError&) {
        return false;  // A damaged picture must not end the playback before it is reached.
    }
}

// After a search that has found a shorter copy: goes to the longest one.
bool CmColumnWalker::LeaveShorterCopy(CmTimeStamp time, SmMoveMode mode) {
    const std::string table = mHandle.table->GetName();
    const auto seek = [&](CmReadCursor& cursor) { return cursor.MoveTo(time, mode); };
    while (!IsPlayed(mPiece.slice)) {
        const SmPlayedPart& part = *mPlayedPart;
        const bool isLaterLonger = part.laterCopyBegin && mPiece.slice.GetBegin() >= *part.laterCopyBegin;
        SwitchTable(std::string(isLaterLonger ? part.laterCopy : part.earlierCopy));
        if (MoveInTable(seek)) continue;
        SwitchTable(table);
        return MoveInTable(seek);
    }
    return true;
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
    if (time == mPlace.GetBegin() && ReturnToPlace()) return true;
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

bool CmColumnWalker::GetRecordBeside(const CmColumnWalker& other, CmTimeStamp time, SmRecordRequest& request) {
    const CmTable& table = *other.mHandle.table;
    if (mHandle.table.get() != &table || !mHandle.cursor->IsActive()) {
        if (!table.HasTableColumns({mName})) return false;
        SwitchTable(table.GetName());
    }
    const auto isThere = [&](CmReadCursor& cursor) { return IsAtTime(cursor, time); };
    const auto seek = [&](CmReadCursor& cursor) {
        return cursor.MoveTo(time, SmMoveMode::Nearest) && IsAtTime(cursor, time);
    };
    return ((mPositioned && MoveInTable(isThere)) || MoveInTable(seek)) && ReadCurrentRecord(time, request);
}

bool CmColumnWalker::GetRecord(CmTimeStamp time, SmRecordRequest& request) {
    return EnsurePositioned(time) && ReadCurrentRecord(time, request);
}

bool CmColumnWalker::ReadCurrentRecord(CmTimeStamp time, SmRecordRequest& request) {
    const CmTimeSlice whole = GetJoinedSlice();
    if (!whole.Contains(time)) return false;
    mHandle.cursor->GetRecordAllocating(request.record);
    request.record->SetTimeSlice(whole);
    if (request.previousSlice != nullptr)
        *request.previousSlice = GetAdjacentSlice(whole.GetBegin(), SmMoveMode::Before);
    if (request.nextSlice != nullptr) *request.nextSlice = GetAdjacentSlice(whole.GetBegin(), SmMoveMode::After);
    if (request.isRecordedTwice != nullptr) *request.isRecordedTwice = IsRecordedTwice();
    return true;
}

// Returns true if another table has a record of the current one's time that is played too.
bool CmColumnWalker::IsRecordedTwice() const {
    const CmTimeSlice own = mPiece.slice;
    CmNames tried{mHandle.table->GetName()};
    for (;;) {
        const std::string table = GetTableInRange(own, SmSearchFrom::Earliest, tried);
        if (table.empty()) return false;
        tried.push_back(table);
        CmColumnWalker scout(mTimeLine, mName, mKind);
        scout.SwitchTable(table);
        const auto seek = [&](CmReadCursor& cursor) { return cursor.MoveTo(own.GetEnd(), SmMoveMode::AtOrBefore); };
        if (!scout.MoveInTable(seek)) continue;
        const CmTimeSlice other = scout.mPiece.slice;
        const bool overlaps =
            other.GetBegin() == own.GetBegin() || (other.GetBegin() < own.GetEnd() && own.GetBegin() < other.GetEnd());
        // If the current table has just left the time line, the other one can be the copy that has taken its place.
        if (overlaps && scout.IsPlayed(other))
            return GetNeighbour(mHandle.table->GetName(), SmPlayDirection::Forward).has_value();
    }
}

CmTimeSlice CmColumnWalker::GetAdjacentSlice(CmTimeStamp begin, SmMoveMode direction) {
    const CmReadCursor& cursor = *mHandle.cursor;
    const bool ahead = direction == SmMoveMode::After;
    const CmTimeSlice slice = ahead ? cursor.GetNextTimeSlice() : cursor.GetPreviousTimeSlice();
    if (slice.IsValid()) {
        if (!IsStateColumn(mKind)) {
            if (IsPlayed(slice)) return slice;
        } else {
            const CmTimeSlice edge = ahead ? cursor.GetTimeSliceOfLastRecord() : cursor.GetTimeSliceOfFirstRecord();
            if (slice.GetBegin() != edge.GetBegin()) return slice;
        }
    }
    // The neighbouring record is in another table, or continues there.
    CmColumnWalker scout(mTimeLine, mName, mKind);
    scout.SwitchTable(mHandle.table->GetName());
    scout.mPlace = mPiece.slice;
    scout.mFollows = mFollows;
    return scout.Step(begin, direction) ? scout.GetJoinedSlice() : CmTimeSlice();
}

}  // namespace NmDatabase
