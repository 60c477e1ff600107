// One of the tables under a merge cursor, with the searches that need only that table.
//
// An invalid slice means "not found". Every search moves the table's cursor and passes on its errors. Not thread-safe.
#pragma once

#include <memory>
#include <optional>

#include "Database/Merge/SliceCache.h"
#include "Database/Table/ImTableReadCursor.h"

namespace NmDatabase {

enum class SmMergedColumn { Media, Sequence };

class CmMergedTable {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    CmMergedTable(NmInterface::ImTableReadCursor& cursor, CmColumnId mediaColumn, CmColumnId sequenceColumn)
        : mCursor(cursor), mMedia(mediaColumn), mSequence(sequenceColumn) {}

    CmTimeSlice MoveMediaTo(CmTimeStamp time, SmMoveMode mode) { return MoveTo(mMedia, time, mode); }
    CmTimeSlice MoveSequenceTo(CmTimeStamp time, SmMoveMode mode) { return MoveTo(mSequence, time, mode); }
    // These return the first and the last stored record of a column.
    CmTimeSlice MoveFirst(SmMergedColumn column);
    CmTimeSlice MoveLast(SmMergedColumn column);
    // Returns false if all pictures wait for an event.
    bool HasSequences() { return mHasSequences = mHasSequences || MoveFirst(SmMergedColumn::Sequence).IsValid(); }
    // Returns the sequence nearest to the cursor's position. Throws if there is none.
    CmTimeSlice GetSequenceSlice() { return mCursor.GetTimeSlice(mSequence); }
    // Reads the media record at the cursor's position. Throws NmError::CmError if it was deleted in the meantime.
    std::unique_ptr<CmRecord> ReadMediaRecord();

    // Shrinks a sequence slice to the media inside it. Returns false if there is none, for example because the
    // archive was thinned.
    bool TrimSequenceSlice(CmTimeSlice& slice);
    // Returns the end of the last whole sub-record before `time` in the media record at that time, or the moment before
    // `time` if there is none.
    CmTimeStamp FindSubRecordBoundary(CmTimeStamp time);
    // Returns where the media before `time` ends, provided that it overlaps `bound`.
    std::optional<CmTimeStamp> FindMediaEndBefore(CmTimeStamp time, const CmTimeSlice& bound);
    // These shrink `slice` to the media after or before `time`. They return false if that media is not in `bound`.
    bool RaiseBeginToMedia(CmTimeStamp time, CmTimeSlice bound, CmTimeSlice& slice);
    bool LowerEndToMedia(CmTimeStamp time, CmTimeSlice bound, CmTimeSlice& slice);

private:
    CmTimeSlice MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode);

    NmInterface::ImTableReadCursor& mCursor;
    CmColumnId mMedia, mSequence;
    CmSliceCache mTrimmedSequences;
    bool mHasSequences = false;
};

}  // namespace NmDatabase
