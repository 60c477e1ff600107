// The moves of CmMergeTableReadCursor.
#include "Database/Merge/MergeTableReadCursor.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

using enum SmMoveMode;

namespace {

// A record of one picture begins and ends at the same time and does not count as ending there.
bool EndsAt(const CmTimeSlice& slice, CmTimeStamp time) { return slice.GetEnd() == time && slice.GetBegin() < time; }

// Unknown means that the known neighbours do not settle the move and the full search has to.
enum class SmStep { Unknown, Stay, Back, Forward };

// Decides a move from the current record and its known neighbours alone.
SmStep FindStep(const CmTimeSlice& previous, const CmTimeSlice& current, const CmTimeSlice& next, CmTimeStamp time,
                SmMoveMode mode) {
    if (!current.IsValid()) return SmStep::Unknown;
    if (mode == Before) {
        if (EndsAt(current, time)) return SmStep::Stay;
        if (LiesBefore(previous, time) && time <= current.GetEnd()) return SmStep::Back;
        if (EndsAt(next, time)) return SmStep::Forward;
        // With 1120-1200 as current and 1240-1320 as next, time 1300 stays: next has not ended
        // yet.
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
    // The current record follows the previous one directly, so skipping the previous leads to the
    // current.
    if (previous.Contains(time)) return skips(previous) ? SmStep::Stay : SmStep::Back;
    return next.Contains(time) && !skips(next) ? SmStep::Forward : SmStep::Unknown;
}

}  // namespace

// Moves the current table's own cursor to the start of the merged record, unless it is there
// already. Returns false if no record is known, which leaves the cursor where it is.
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
    // The sync stands first so that it also runs when the search found nothing.
    return SyncCurrentCursor() && record.slice.IsValid();
}

bool CmMergeTableReadCursor::TryCachedMove(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) {
    // A copy, since the windows are cleared before the new one is built from it.
    const SmWindow window = mPosition[column];
    const SmStep step = FindStep(window.previous, window.current, window.next, time, mode);
    if (step == SmStep::Unknown || step == SmStep::Stay) return step == SmStep::Stay;
    mPosition.media = mPosition.sequence = {};
    // Remembered neighbours come from the same table, so mPosition.table stays. After a step back,
    // the old current becomes next and the new previous is unknown.
    mPosition[column] = step == SmStep::Back ? SmWindow{{}, window.previous, window.current}
                                             : SmWindow{window.current, window.next, {}};
    return SyncCurrentCursor();
}

bool CmMergeTableReadCursor::Move(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) {
    // A cached move whose sync fails also ends in the full search.
    return TryCachedMove(column, time, mode) || StandOn(column, GetPrecedence().Find(column, time, mode));
}

}  // namespace NmDatabase
