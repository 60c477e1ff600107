// The moves of CmMergeTableReadCursor.
#include "Database/Merge/MergeTableReadCursor.h"

#include <utility>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

using enum SmMoveMode;

namespace {

bool EndsAt(const CmTimeSlice& slice, CmTimeStamp time) { return slice.GetEnd() == time && slice.GetBegin() < time; }

enum class SmStep { Unknown, Stay, Back, Forward };

// Decides a move from the current record and its known neighbours alone.
SmStep FindStep(const CmTimeSlice& previous, const CmTimeSlice& current, const CmTimeSlice& next, CmTimeStamp time,
                SmMoveMode mode) {
    if (!current.IsValid()) return SmStep::Unknown;
    if (mode == Before) {
        if (EndsAt(current, time)) return SmStep::Stay;
        if (LiesBefore(previous, time) && time <= current.GetEnd()) return SmStep::Back;
        if (EndsAt(next, time)) return SmStep::Forward;
        return next.IsValid() && current.GetEnd() < time && time <= next.GetEnd() ? SmStep::Stay : SmStep::Unknown;
    }
    if (mode == After) {
        if (next.IsValid() && current.GetBegin() <= time && time < next.GetBegin()) return SmStep::Forward;
        const bool afterPrevious = previous.IsValid() && previous.GetBegin() <= time;
        return afterPrevious && time < current.GetBegin() ? SmStep::Stay : SmStep::Unknown;
    }
    const auto skips = [&](const CmTimeSlice& slice) { return mode == AtOrAfter && EndsAt(slice, time); };
    if (current.Contains(time))
        return !skips(current) ? SmStep::Stay : next.IsValid() ? SmStep::Forward : SmStep::Unknown;
    if (previous.Contains(time)) return skips(previous) ? SmStep::Stay : SmStep::Back;
    return next.Contains(time) && !skips(next) ? SmStep::Forward : SmStep::Unknown;
}

}  // namespace

bool CmMergeTableReadCursor::SyncCurrentCursor() {
    const CmTimeSlice &media = mPosition.media.current, &sequence = mPosition.sequence.current;
    if (!mPosition.table || (!media.IsValid() && !sequence.IsValid())) return false;
    ImTableReadCursor& cursor = *mCursors[*mPosition.table];
    const CmTimeStamp begin = sequence.IsValid() ? sequence.GetBegin() : media.GetBegin();
    return cursor.GetCurrentTimeStamp() == begin ||
           cursor.MoveTo(GetColumn(SmMergedColumn::Media).tableIds[*mPosition.table], begin, AtOrAfter);
}

// Without a record, the position stays and the cursors that the search has moved are put back.
bool CmMergeTableReadCursor::StandOn(SmMergedColumn column, const SmMergedRecord& record) {
    if (record.slice.IsValid()) {
        mPosition = {record.table, {}, {}};
        mPosition[column].current = record.slice;
    }
    return SyncCurrentCursor() && record.slice.IsValid();
}

bool CmMergeTableReadCursor::TryCachedMove(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) {
    const SmWindow window = mPosition[column];
    const SmStep step = FindStep(window.previous, window.current, window.next, time, mode);
    if (step == SmStep::Unknown || step == SmStep::Stay) return step == SmStep::Stay;
    mPosition.media = mPosition.sequence = {};
    mPosition[column] = step == SmStep::Back ? SmWindow{{}, window.previous, window.current}
                                             : SmWindow{window.current, window.next, {}};
    return SyncCurrentCursor();
}

// If a clock was set back, a table plays one recording of that time to its end, and then the other. Its own step does
// that, as long as no other table has anything nearby.
bool CmMergeTableReadCursor::StepInTable(SmMoveMode direction) {
    const CmTimeSlice current = mPosition.media.current;
    if (!mPosition.table || !current.IsValid() || !SyncCurrentCursor()) return false;
    ImTableReadCursor& cursor = *mCursors[*mPosition.table];
    const CmColumnId media = GetColumn(SmMergedColumn::Media).tableIds[*mPosition.table];
    if (cursor.GetCurrentTimeStamp() != current.GetBegin() || cursor.GetTimeSlice(media) != current) return false;
    const bool isForward = direction == After;
    if (!(isForward ? cursor.MoveNext(media) : cursor.MovePrevious(media))) return false;
    const CmTimeSlice found = cursor.GetTimeSlice(media);
    const bool isTurn = (found.GetBegin() > current.GetBegin()) != isForward;
    const bool isAlone = isTurn      ? IsAloneUntil(found, found.GetBegin())
                         : isForward ? IsAloneUntil(found, current.GetBegin())
                                     : IsAloneSince(found, current.GetBegin());
    if (!isAlone) return false;
    // A search by time can lead back to where the table has turned before, and then the walk would never end.
    if (isTurn && !mTurns.emplace(*mPosition.table, found.GetBegin()).second) return false;
    mPosition.media = {{}, found, {}};
    mPosition.sequence = {};
    return true;
}

bool CmMergeTableReadCursor::Step(CmColumnId column, SmMoveMode direction) {
    const SmMergedColumn role = GetColumn(column).role;
    const CmTimeStamp time = GetCurrentTimeStamp();
    if (std::exchange(mStepDirection, direction) != direction) mTurns.clear();
    return (role == SmMergedColumn::Media && StepInTable(direction)) || Move(role, time, direction);
}

bool CmMergeTableReadCursor::Move(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) {
    return TryCachedMove(column, time, mode) || StandOn(column, GetPrecedence().Find(column, time, mode));
}

}  // namespace NmDatabase
