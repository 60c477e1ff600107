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
    // Reads the media record at the cursor's position. Throws NmError::CmError if it was deleted in the meantime.
    std::unique_ptr<CmRecord> ReadMediaRecord();

    // Shrinks a sequence slice to the media inside it. Returns false if there is none, for example because the
    // archive was thinned.
    bool TrimSequenceSlice(CmTimeSlice& slice);
    // Returns the begin of the record from which the table has to be played so that it can go on beyond the time. That
    // is the one with the key frame of the group of pictures that continues then. If there is none, the result is the
    // moment after the time.
    CmTimeStamp FindEntryBeyond(CmTimeStamp time);
    // Returns the end of the last whole sub-record before the time, or the moment before it if there is none.
    CmTimeStamp FindEndBefore(const CmTimeSlice& media, CmTimeStamp time);

private:
    CmTimeSlice MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode);
    // Returns null if the record is damaged.
    std::unique_ptr<CmRecord> ReadUndamagedMediaRecord();
    // Returns the begin of the record with the key frame on which the first picture of a record depends. Returns
    // nothing if that is lost.
    std::optional<CmTimeStamp> FindKeyFrameOf(const CmRecord& record);

    NmInterface::ImTableReadCursor& mCursor;
    CmColumnId mMedia, mSequence;
    CmSliceCache mTrimmedSequences;
    CmSliceCache mEntries;  // The results of FindEntryBeyond.
};

}  // namespace NmDatabase
