/*
 * Joins two tables into one time line on which the first table is played during its periods and
 * the second one elsewhere. A period is a sequence of the first table, trimmed to its media and
 * ended early if the second table has to start sooner at a key frame. Find reduces the search
 * modes to strict searches by FindPast, which asks both tables and keeps the nearer result.
 * FindMedia skips records that begin in the other table's time and cuts those that run into it,
 * and FindSequence builds on it. All searches move the same two table cursors, so a cursor
 * position doesn't outlast a call.
 */
#include "Database/Merge/Precedence.h"

#include <algorithm>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

using enum SmMoveMode;

namespace {

constexpr std::size_t First = 0, Second = 1;
constexpr auto Millisecond = NmTimeStamp::CmTimeSpan::FromMilliseconds(1);

bool LiesPast(const CmTimeSlice& slice, CmTimeStamp time, SmMoveMode direction) {
    return direction == Before ? LiesBefore(slice, time) : slice.IsValid() && slice.GetBegin() > time;
}

// Both lie past the time of a search. Anything is nearer than nothing.
bool IsNearer(const CmTimeSlice& slice, const CmTimeSlice& other, SmMoveMode direction) {
    if (!other.IsValid()) return true;
    // Only the edge that faces the time counts, so a long record is not farther away than a short
    // one.
    return direction == Before ? slice.GetEnd() > other.GetEnd() : slice.GetBegin() < other.GetBegin();
}

}  // namespace

// --- Searching the merged time line ---

SmMergedRecord CmPrecedence::FindFirst(SmMergedColumn column) {
    return FindPast(column, CmTimeStamp(NmTimeStamp::SmStampKind::Minimum), After);
}

SmMergedRecord CmPrecedence::FindLast(SmMergedColumn column) {
    return FindPast(column, CmTimeStamp(NmTimeStamp::SmStampKind::Maximum), Before);
}

// The other modes choose between the record before the time and its successor, so they always agree with a walk.
SmMergedRecord CmPrecedence::Find(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) {
    if (mode == Before || mode == After) return FindPast(column, time, mode);
    const SmMergedRecord earlier = FindPast(column, time, Before);
    // Starting at the begin of the earlier record instead of the time also finds a record that
    // contains the time.
    const SmMergedRecord later =
        earlier.slice.IsValid() ? FindPast(column, earlier.slice.GetBegin(), After) : FindFirst(column);
    if (mode == AtOrAfter || (later.slice.IsValid() && later.slice.GetBegin() <= time)) return later;
    if (mode == AtOrBefore || !later.slice.IsValid()) return earlier;
    if (!earlier.slice.IsValid()) return later;
    const auto toEarlier = time - earlier.slice.GetEnd(), toLater = later.slice.GetBegin() - time;
    // With an earlier end at 100 ms and a later begin at 110 ms, a search at 106 takes the later
    // one. At 105 both are 5 ms away, and the later one wins only if it is from the other table.
    return toLater < toEarlier || (toLater == toEarlier && later.table != earlier.table) ? later : earlier;
}

SmMergedRecord CmPrecedence::FindPast(SmMergedColumn column, CmTimeStamp time, SmMoveMode direction) {
    SmMergedRecord best;
    // What the second table finds ends the search in the first one, whose next sequences may all be hidden.
    for (const std::size_t table : {Second, First}) {
        const CmTimeSlice slice = column == SmMergedColumn::Media ? FindMedia(table, time, direction, best.slice)
                                                                  : FindSequence(table, time, direction, best.slice);
        // The comparison is strict, so at the same distance the second table's result stays.
        if (slice.IsValid() && IsNearer(slice, best.slice, direction)) best = {table, slice};
    }
    return best;
}

// --- Searching one table ---

CmTimeSlice CmPrecedence::FindMedia(std::size_t table, CmTimeStamp time, SmMoveMode direction,
                                    const CmTimeSlice& best) {
    CmMergedTable& own = mTables[table];
    const bool forward = direction == After;
    // A record that contains the time may be cut, so that it ends earlier.
    CmTimeSlice media = forward ? own.MoveMediaTo(time, After) : own.MoveMediaTo(time - Millisecond, AtOrBefore);
    while (media.IsValid() && IsNearer(media, best, direction)) {
        const CmTimeStamp begin = media.GetBegin();
        const CmTimeSlice period = FindPeriodAt(begin, media).value_or(CmTimeSlice());
        // The begin alone decides which table a record belongs to. One that runs on into the other
        // table's time is cut, not dropped.
        if (period.Contains(begin) == (table == First)) {
            const CmTimeSlice served = CutMedia(table, media, period);
            if (LiesPast(served, time, direction)) return served;
            media = own.MoveMediaTo(begin, direction);
        } else if (table == Second) {
            if (LiesPast(period, time, direction)) return {};  // The first table has a nearer record there.
            // The time is inside this period or beyond it, so the search goes on at the far side
            // of the period instead of trying each hidden record.
            media = forward ? own.MoveMediaTo(period.GetEnd(), After)
                            : own.MoveMediaTo(period.GetBegin() - Millisecond, AtOrBefore);
        } else {
            // Outside its periods the first table is never played, so the search jumps to the next
            // period that is not farther than the best result.
            const std::optional<CmTimeSlice> next = FindPeriod(begin, direction, best);
            if (!next) return {};
            media = forward ? own.MoveMediaTo(next->GetBegin() - Millisecond, After)
                            : own.MoveMediaTo(next->GetEnd(), AtOrBefore);
        }
    }
    return {};
}

CmTimeSlice CmPrecedence::FindSequence(std::size_t table, CmTimeStamp time, SmMoveMode direction,
                                       const CmTimeSlice& best) {
    CmMergedTable& own = mTables[table];
    const bool forward = direction == After;
    CmTimeSlice stored = own.MoveSequenceTo(time, forward ? AtOrAfter : AtOrBefore);
    while (stored.IsValid() && IsNearer(stored, best, direction)) {
        CmTimeSlice whole = stored, next;
        if (own.TrimSequenceSlice(whole)) {
            // FindMedia looks strictly past its start. For a sequence that begins at 1000 ms and a
            // search from 400, it starts at 999, so that a record at 1000 is still found.
            CmTimeStamp from =
                forward ? std::max(time, whole.GetBegin() - Millisecond) : std::min(time, whole.GetEnd() + Millisecond);
            CmTimeSlice media = FindMedia(table, from, direction, best);
            // Periods can divide a sequence into several pieces. Each round builds the piece
            // around one served record, until a piece lies past the time.
            for (; media.Overlaps(whole); media = FindMedia(table, from, direction, best)) {
                const CmTimeSlice served = CutSequence(table, whole, media);
                if (LiesPast(served, time, direction)) return served;
                // Including the begin of the record ensures progress even if the piece ends before
                // it.
                from = forward ? std::max(served.GetEnd(), media.GetBegin())
                               : std::min(served.GetBegin(), media.GetBegin());
            }
            // If this table has no further record to play in this direction, its further sequences
            // can't have one either.
            if (!media.IsValid()) return {};
            next = own.MoveSequenceTo(media.GetBegin(), AtOrBefore);  // The other table hides those in between.
        }
        // A jump that doesn't lead onwards would repeat the same sequence forever, so a single
        // step replaces it.
        const bool isPast =
            next.IsValid() && (forward ? next.GetBegin() > stored.GetBegin() : next.GetBegin() < stored.GetBegin());
        stored = isPast ? next : own.MoveSequenceTo(stored.GetBegin(), direction);
    }
    return {};
}

// --- Periods ---

std::optional<CmTimeSlice> CmPrecedence::FindPeriod(CmTimeStamp time, SmMoveMode direction,
                                                    const CmTimeSlice& farthest) {
    CmMergedTable& first = mTables[First];
    const bool forward = direction == After;
    const auto isTooFar = [&](const CmTimeSlice& each) {
        return farthest.IsValid() &&
               (forward ? each.GetBegin() > farthest.GetEnd() : each.GetEnd() < farthest.GetBegin());
    };
    // Trimming may move the begin past the time, so the search starts with the sequence at the time.
    CmTimeSlice stored = first.MoveSequenceTo(time, forward ? AtOrAfter : AtOrBefore);
    // The steps go by the stored begin, because the trimmed one could lead back to the same
    // sequence.
    for (; stored.IsValid() && !isTooFar(stored); stored = first.MoveSequenceTo(stored.GetBegin(), direction)) {
        CmTimeSlice period = stored;
        if (!first.TrimSequenceSlice(period)) continue;
        const CmTimeStamp entry = mTables[Second].FindEntryBeyond(period.GetEnd());
        // The second table can be played from before the period on, so the period becomes empty:
        // if the second table's record there begins at 980 ms, it goes from 980 to 979. It still
        // has a place from which a search can go on.
        if (entry <= period.GetBegin()) {
            const CmTimeStamp begin = mTables[Second].MoveMediaTo(period.GetBegin(), AtOrAfter).GetBegin();
            period = {begin, begin - Millisecond};
        } else {
            // The entry is at most one millisecond after the period, so this never extends it. For
            // a period from 1000 to 1500 ms, an entry at 1501 changes nothing, and a key frame at
            // 1400 ends it at 1399.
            period.SetEnd(entry - Millisecond);
        }
        if ((period.GetBegin() > time) == forward) return period;
    }
    return {};
}

CmTimeSlice CmPrecedence::CutMedia(std::size_t table, const CmTimeSlice& media, const CmTimeSlice& period) {
    if (period.Contains(media.GetEnd())) return media;
    const CmTimeSlice next = table == First ? mTables[Second].MoveMediaTo(period.GetEnd(), After)
                                            : FindPeriodAfter(media.GetBegin(), media).value_or(CmTimeSlice());
    // A record may run past its own time as long as the other table has nothing to play there.
    if (!next.Overlaps(media)) return media;
    // If the other table starts at 1500 ms and the sub-records end at 1300, 1600 and 1900, the
    // record ends at 1300. Without a whole sub-record before that, it ends at 1499.
    return {media.GetBegin(), mTables[table].FindEndBefore(media, next.GetBegin())};
}

CmTimeSlice CmPrecedence::CutSequence(std::size_t table, CmTimeSlice sequence, const CmTimeSlice& media) {
    CmMergedTable& own = mTables[table];
    const std::optional<CmTimeSlice> period = FindPeriodAt(media.GetEnd(), sequence);
    CmTimeStamp end = sequence.GetEnd();
    if (table == First && period) end = period->GetEnd();
    if (table == Second) {
        // The piece can't begin before the second table's first record after the period, and the
        // maximum keeps it from growing beyond the sequence.
        if (period)
            sequence.SetBegin(std::max(sequence.GetBegin(), own.MoveMediaTo(period->GetEnd(), After).GetBegin()));
        if (const auto next = FindPeriodAfter(media.GetBegin(), sequence)) end = next->GetBegin() - Millisecond;
    }
    // The end is only ever moved forward in time to an earlier moment, and then to where the last
    // record before it ends after its own cut, so that sequence and media agree.
    if (end < sequence.GetEnd())
        sequence.SetEnd(CutMedia(table, own.MoveMediaTo(end, AtOrBefore), period.value_or(CmTimeSlice())).GetEnd());
    return sequence;
}

}  // namespace NmDatabase
