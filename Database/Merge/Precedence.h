// The rules that decide which of the merged tables serves a stretch of time, and where its records are cut.
//
// The sequences of the first table take precedence over the second table. A group of the second table that outlasts
// such a sequence takes precedence in turn, because its later pictures cannot be decoded without its key frame.
//
// An invalid slice means "nothing". Every call moves the tables' cursors. Not thread-safe.
#pragma once

#include <cstddef>
#include <vector>

#include "Database/Merge/MergedTable.h"

namespace NmDatabase {

// A record of the merged time line: the table that serves it, and the part of it that is served.
struct SmMergedRecord {
    std::size_t table = 0;
    NmTimeStamp::CmTimeSlice slice;
};

// The condition of SmMoveMode::Before.
inline bool LiesBefore(const NmTimeStamp::CmTimeSlice& slice, NmTimeStamp::CmTimeStamp time) {
    return slice.IsValid() && slice.GetBegin() < time && slice.GetEnd() <= time;
}

class CmPrecedence {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    explicit CmPrecedence(std::vector<CmMergedTable> tables) : mTables(std::move(tables)) {}

    CmMergedTable& GetTable(std::size_t table) { return mTables[table]; }

    SmMergedRecord FindFirst(SmMergedColumn column);
    SmMergedRecord FindLast(SmMergedColumn column);
    SmMergedRecord Find(SmMergedColumn column, CmTimeStamp time, SmMoveMode mode);

private:
    // What one table offers. A search in the sequence column leaves `media` invalid, and a search in the media column
    // of the last table leaves `sequence` invalid.
    struct SmCandidate {
        CmTimeSlice media, sequence;

        CmTimeSlice& operator[](SmMergedColumn column) { return column == SmMergedColumn::Media ? media : sequence; }
    };
    struct SmCuts {
        bool hidden = false;
        bool begin = false;
        bool end = false;
    };

    // A direction is the mode Before or After.
    SmMergedRecord FindPast(SmMergedColumn column, CmTimeStamp time, SmMoveMode direction);
    // The search begins at `from`, which is then moved past the stretch that this table serves itself.
    CmTimeSlice FindPastInTable(std::size_t table, SmMergedColumn column, CmTimeStamp time, SmMoveMode direction,
                                CmTimeStamp& from);

    // These return a record of one table before clipping. They skip sequences that lie within a single media record of
    // a later table.
    SmCandidate FindInCursor(std::size_t table, SmMergedColumn column, CmTimeStamp time, SmMoveMode mode);
    SmCandidate FindMedia(std::size_t table, CmTimeStamp time, SmMoveMode mode);
    CmTimeSlice FindSequenceSlice(std::size_t table, CmTimeStamp time, SmMoveMode mode);
    bool IsCoveredByLaterMedia(std::size_t table, const CmTimeSlice& sequence);

    // These cut a candidate where another table takes precedence, and make it invalid if nothing remains. If a later
    // table hides the media, `resumeAt` receives the time at which the search continues.
    void ClipMediaSlice(std::size_t table, SmCandidate& candidate, SmMoveMode direction, CmTimeStamp& resumeAt);
    void ClipSequenceSlice(std::size_t table, CmTimeSlice& sequence, CmTimeStamp time, SmMoveMode direction);
    void ClipFirstTablesSequence(CmTimeSlice& sequence);
    void ClipSecondTablesSequence(CmTimeSlice& sequence, CmTimeStamp time, SmMoveMode direction);
    SmCuts CutAroundTime(CmTimeSlice& sequence, CmTimeStamp time, SmMoveMode direction);

    std::vector<CmMergedTable> mTables;  // At most two.
};

}  // namespace NmDatabase
