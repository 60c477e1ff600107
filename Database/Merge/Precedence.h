// The rules that decide which of the merged tables serves a stretch of time, and where its records are cut.
//
// Each sequence of the first table is a period, in which that table serves the media. A group of pictures of the second
// table that outlasts the sequence ends the period early, because its later pictures cannot be decoded without its key
// frame. The second table serves what begins outside of all periods, until the next one begins.
//
// A group that also begins before the sequence hides all of it, for example an alarm with a single picture. The period
// is then empty, but the second table's sequence is still divided there: a new one begins with the record of that time.
// So "next sequence" finds each alarm, and needs to look no farther than the next one.
//
// An invalid slice means "nothing". Every call moves the tables' cursors. Not thread-safe.
#pragma once

#include <cstddef>
#include <optional>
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
    // A direction is the mode Before or After.
    SmMergedRecord FindPast(SmMergedColumn column, CmTimeStamp time, SmMoveMode direction);
    // These return what one table serves past the time. They look no farther than the best slice so far,
    // and end where the other table has a nearer one.
    CmTimeSlice FindMedia(std::size_t table, CmTimeStamp time, SmMoveMode direction, const CmTimeSlice& best);
    CmTimeSlice FindSequence(std::size_t table, CmTimeStamp time, SmMoveMode direction, const CmTimeSlice& best);

    // Returns the last period that begins at or before the time. Those that end before the slice don't count.
    std::optional<CmTimeSlice> FindPeriodAt(CmTimeStamp time, const CmTimeSlice& slice) {
        return FindPeriod(time, SmMoveMode::Before, slice);
    }
    // Returns the first period that begins after the time. Those that begin after the slice don't count.
    std::optional<CmTimeSlice> FindPeriodAfter(CmTimeStamp time, const CmTimeSlice& slice) {
        return FindPeriod(time, SmMoveMode::After, slice);
    }
    // Looks no farther than the slice, if it is valid. The slice of an empty period is invalid, and begins with the
    // first record of the second table that ends after the sequence has begun.
    std::optional<CmTimeSlice> FindPeriod(CmTimeStamp time, SmMoveMode direction, const CmTimeSlice& farthest);
    // Returns the part of the record that is served. The table serves its begin.
    CmTimeSlice CutMedia(std::size_t table, const CmTimeSlice& media, const CmTimeSlice& period);
    // Returns the part of the sequence around the record that the table serves without interruption.
    CmTimeSlice CutSequence(std::size_t table, CmTimeSlice sequence, const CmTimeSlice& media);

    std::vector<CmMergedTable> mTables;  // Two.
};

}  // namespace NmDatabase
