// One of the tables under a merge cursor, with the searches that need only that table.
//
// An invalid slice means "not found". Every search moves the table's cursor and passes on its errors. Not thread-safe.
#pragma once

#include <memory>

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
    // Reads the media record at the cursor's position. Throws NmError::CmError if it was deleted in the meantime.
    std::unique_ptr<CmRecord> ReadMediaRecord();

    // Shrinks a sequence slice to the media inside it. Returns false if there is none, for example because the
    // archive was thinned.
    bool TrimSequenceSlice(CmTimeSlice& slice);
    // Returns the end of the last whole sub-record before the time, or the moment before it if there is none.
    CmTimeStamp FindEndBefore(const CmTimeSlice& media, CmTimeStamp time);

private:
    CmTimeSlice MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode);

    NmInterface::ImTableReadCursor& mCursor;
    CmColumnId mMedia, mSequence;
    CmSliceCache mTrimmedSequences;
};

}  // namespace NmDatabase
