#include "Database/Merge/Precedence.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

using enum SmMoveMode;

namespace {

constexpr std::size_t First = 0, Second = 1;
constexpr auto Millisecond = NmTimeStamp::CmTimeSpan::FromMilliseconds(1);

bool Covers(const CmTimeSlice& outer, const CmTimeSlice& inner) {
    return outer.IsValid() && outer.GetBegin() <= inner.GetBegin() && outer.GetEnd() >= inner.GetEnd();
}

bool IsBackward(SmMoveMode mode) { return mode == Before || mode == AtOrBefore; }

// Returns true if a search with this mode can find the slice.
bool Suits(const CmTimeSlice& slice, CmTimeStamp time, SmMoveMode mode) {
    if (!slice.IsValid()) return false;
    if (mode == Before) return LiesBefore(slice, time);
    if (mode == After) return slice.GetBegin() > time;
    return mode == AtOrBefore ? slice.GetBegin() <= time : slice.GetBegin() == time || slice.GetEnd() > time;
}

}  // namespace

// --- Searching the merged time line ---

SmMergedRecord CmPrecedence::FindFirst(SmMergedColumn column) {
    CmTimeSlice first;
    for (CmMergedTable& table : mTables) first = first.Unite(table.MoveFirst(column));
    return first.IsValid() ? FindPast(column, first.GetBegin() - Millisecond, After) : SmMergedRecord();
}

SmMergedRecord CmPrecedence::FindLast(SmMergedColumn column) {
    CmTimeSlice last;
    for (CmMergedTable& table : mTables) last = last.Unite(table.MoveLast(column));
    return last.IsValid() ? FindPast(column, last.GetEnd() + Millisecond, Before) : SmMergedRecord();
}

// The other modes choose between the record before the time and its successor, so they always agree with a walk.
SmMergedRecord CmPrecedence::Find(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode) {
    if (mode == Before || mode == After) return FindPast(column, time, mode);
    const SmMergedRecord earlier = FindPast(column, time, Before);
    const SmMergedRecord later =
        earlier.slice.IsValid() ? FindPast(column, earlier.slice.GetBegin(), After) : FindFirst(column);
    if (mode == AtOrAfter || (later.slice.IsValid() && later.slice.GetBegin() <= time)) return later;
    if (mode == AtOrBefore || !later.slice.IsValid()) return earlier;
    if (!earlier.slice.IsValid()) return later;
    const auto toEarlier = time - earlier.slice.GetEnd(), toLater = later.slice.GetBegin() - time;
    return toLater < toEarlier || (toLater == toEarlier && later.table != earlier.table) ? later : earlier;
}

SmMergedRecord CmPrecedence::FindPast(SmMergedColumn column, CmTimeStamp time, SmMoveMode direction) {
    SmMergedRecord best;
    CmTimeStamp from = time;
    for (std::size_t table = 0; table < mTables.size(); ++table) {
        const CmTimeSlice slice = FindPastInTable(table, column, time, direction, from);
        const bool isNearer =
            direction == Before ? slice.GetEnd() > best.slice.GetEnd() : slice.GetBegin() < best.slice.GetBegin();
        if (slice.IsValid() && (!best.slice.IsValid() || isNearer)) best = {table, slice};
    }
    return best;
}

CmTimeSlice CmPrecedence::FindPastInTable(std::size_t table, SmMergedColumn column, CmTimeStamp time,
                                          SmMoveMode direction, CmTimeStamp& from) {
    const bool media = column == SmMergedColumn::Media, forward = direction == After;
    // The record at the time comes first, because clipping may leave a piece of it on the requested side.
    SmCandidate found = FindInCursor(table, column, from, forward ? AtOrAfter : AtOrBefore);
    if (!found[column].IsValid()) return {};

    SmCandidate candidate = found;
    CmTimeSlice& target = candidate[column];
    CmTimeStamp resumeAt = from;
    const auto clip = [&] {
        media ? ClipMediaSlice(table, candidate, direction, resumeAt)
              : ClipSequenceSlice(table, target, from, direction);
    };
    clip();
    const bool endsItsSequence = !media || found.media.GetEnd() == found.sequence.GetEnd();
    if (forward && target.Contains(from) && endsItsSequence) from = candidate.sequence.GetEnd();
    if (Suits(target, time, direction)) return target;

    const SmMoveMode mode = !forward && resumeAt != from ? AtOrBefore : direction;
    if (mode == Before && found[column].Contains(from)) from = found.sequence.GetBegin();
    candidate = FindInCursor(table, column, resumeAt, mode);
    if (!target.IsValid()) return {};
    resumeAt = from;
    clip();
    if (media && forward && !target.IsValid()) from = found.sequence.GetEnd();
    return Suits(target, time, direction) ? target : CmTimeSlice();
}

// --- Searching one table ---

bool CmPrecedence::IsCoveredByLaterMedia(std::size_t table, const CmTimeSlice& sequence) {
    if (table + 1 == mTables.size()) return false;
    const CmTimeSlice media = mTables[Second].MoveMediaTo(sequence.GetBegin(), AtOrAfter);
    return media.Overlaps(sequence) && media.GetBegin() <= sequence.GetBegin() && sequence.GetEnd() < media.GetEnd();
}

// Trimming may move a slice past the time, so the search begins with the sequence at the time in any mode.
CmTimeSlice CmPrecedence::FindSequenceSlice(std::size_t table, CmTimeStamp time, SmMoveMode mode) {
    CmTimeSlice stored = mTables[table].MoveSequenceTo(time, IsBackward(mode) ? AtOrBefore : AtOrAfter);
    while (stored.IsValid()) {
        CmTimeSlice slice = stored;
        if (mTables[table].TrimSequenceSlice(slice) && Suits(slice, time, mode) && !IsCoveredByLaterMedia(table, slice))
            return slice;
        stored = mTables[table].MoveSequenceTo(stored.GetBegin(), IsBackward(mode) ? Before : After);
    }
    return {};
}

CmPrecedence::SmCandidate CmPrecedence::FindMedia(std::size_t table, CmTimeStamp time, SmMoveMode mode) {
    const bool isLast = table + 1 == mTables.size();
    if (!isLast && !mTables[table].HasSequences()) return {};
    SmCandidate found{mTables[table].MoveMediaTo(time, mode), {}};
    if (!found.media.IsValid() || isLast) return found;

    found.sequence = mTables[table].GetSequenceSlice();
    mTables[table].TrimSequenceSlice(found.sequence);
    if (IsCoveredByLaterMedia(table, found.sequence))
        return IsBackward(mode) ? FindMedia(table, found.sequence.GetBegin(), Before)
                                : FindMedia(table, found.sequence.GetEnd(), After);
    // What waits for an event is in no sequence. Another process finds it nevertheless.
    if (!found.sequence.Contains(found.media.GetBegin()))
        found.media = IsBackward(mode) ? mTables[table].MoveMediaTo(found.sequence.GetEnd(), AtOrBefore)
                                       : mTables[table].MoveMediaTo(found.sequence.GetBegin(), AtOrAfter);
    return found;
}

CmPrecedence::SmCandidate CmPrecedence::FindInCursor(std::size_t table, SmMergedColumn column, CmTimeStamp time,
                                                     SmMoveMode mode) {
    if (column == SmMergedColumn::Media) return FindMedia(table, time, mode);
    return {{}, FindSequenceSlice(table, time, mode)};
}

// --- Clipping ---

void CmPrecedence::ClipMediaSlice(std::size_t table, SmCandidate& candidate, SmMoveMode direction,
                                  CmTimeStamp& resumeAt) {
    const CmTimeSlice media = candidate.media;
    if (!media.IsValid() || mTables.size() == 1) return;
    const auto cutAt = [&](CmTimeStamp end) {
        candidate.media.SetEnd(end);
        candidate.sequence.SetEnd(end);
    };

    if (table == Second) {
        const CmTimeSlice other = FindSequenceSlice(First, media.GetEnd(), AtOrBefore);
        if (!other.Overlaps(media)) return;
        if (Covers(other, media)) {
            candidate = {};
        } else if (other.GetBegin() > media.GetBegin()) {
            const CmTimeStamp end = mTables[table].FindSubRecordBoundary(other.GetBegin());
            if (end < media.GetEnd()) cutAt(end);
        }
        return;
    }

    const CmTimeStamp sequenceEnd = candidate.sequence.GetEnd();
    const CmTimeSlice other = mTables[Second].MoveMediaTo(media.GetEnd(), AtOrAfter);
    if (!other.Overlaps(media) || other.GetEnd() <= sequenceEnd) return;
    if (other.GetBegin() > media.GetBegin()) {
        const CmTimeStamp end = mTables[table].FindSubRecordBoundary(other.GetBegin());
        if (end >= media.GetEnd()) return;
        if (direction != After || end > resumeAt) return cutAt(end);
    }
    if (direction == Before) resumeAt = other.GetBegin() - Millisecond;
    if (direction == After) resumeAt = sequenceEnd;
    candidate = {};
}

void CmPrecedence::ClipSequenceSlice(std::size_t table, CmTimeSlice& sequence, CmTimeStamp time, SmMoveMode direction) {
    if (!sequence.IsValid() || mTables.size() == 1) return;
    if (table == First)
        ClipFirstTablesSequence(sequence);
    else
        ClipSecondTablesSequence(sequence, time, direction);
}

// The sequence ends before the group of the second table that outlasts it.
void CmPrecedence::ClipFirstTablesSequence(CmTimeSlice& sequence) {
    CmTimeSlice other = FindSequenceSlice(Second, sequence.GetEnd(), AtOrAfter);
    if (!other.Overlaps(sequence) || other.GetEnd() <= sequence.GetEnd()) return;
    if (!mTables[Second].RaiseBeginToMedia(sequence.GetEnd(), sequence, other)) return;
    if (const auto end = mTables[First].FindMediaEndBefore(other.GetBegin(), sequence)) sequence.SetEnd(*end);
}

// The sequences of the first table may split the sequence into several pieces. One of them is kept.
void CmPrecedence::ClipSecondTablesSequence(CmTimeSlice& sequence, CmTimeStamp time, SmMoveMode direction) {
    const CmTimeSlice whole = sequence;
    const SmCuts cuts = CutAroundTime(sequence, time, direction);
    if (cuts.hidden) {
        sequence = {};
        return;
    }
    if (!cuts.end) {
        const CmTimeSlice next = FindSequenceSlice(First, sequence.GetBegin(), After);
        if (next.Overlaps(whole) && !mTables[Second].LowerEndToMedia(next.GetBegin(), sequence, sequence))
            sequence = {};
    }
    if (!cuts.begin && sequence.IsValid()) {
        const CmTimeSlice previous = FindSequenceSlice(First, sequence.GetEnd(), AtOrBefore);
        if (previous.Overlaps(whole)) mTables[Second].RaiseBeginToMedia(previous.GetEnd(), whole, sequence);
    }
}

// Cuts a sequence of the second table at the first table's sequences on either side of its point nearest to `time`.
CmPrecedence::SmCuts CmPrecedence::CutAroundTime(CmTimeSlice& sequence, CmTimeStamp time, SmMoveMode direction) {
    const CmTimeSlice whole = sequence;
    const bool endsEarlier = whole.GetEnd()<time, beginsLater = whole.GetBegin()> time;
    const CmTimeStamp anchor = endsEarlier ? whole.GetEnd() : beginsLater ? whole.GetBegin() : time;
    CmTimeSlice previous = FindSequenceSlice(First, anchor, AtOrBefore);

    SmCuts cuts;
    cuts.hidden = Covers(previous, whole);
    if (cuts.hidden) return cuts;
    if (direction == Before && previous.GetBegin() == time) previous = {};
    cuts.begin = previous.Overlaps(whole);
    if (cuts.begin) mTables[Second].RaiseBeginToMedia(previous.GetEnd(), whole, sequence);
    if (endsEarlier) return cuts;

    const CmTimeStamp from = beginsLater ? sequence.GetBegin() : previous.IsValid() ? previous.GetEnd() : time;
    const CmTimeSlice next = FindSequenceSlice(First, from, AtOrAfter);
    cuts.end = next != previous && next.Overlaps(whole);
    cuts.hidden = cuts.end && !mTables[Second].LowerEndToMedia(next.GetBegin(), whole, sequence);
    return cuts;
}

}  // namespace NmDatabase
