// Divides what was recorded into several live tables into runs. Within a run, no time of a live table repeats.
//
// The tables keep the order in which they are played: recordings whole, in the order in which they start, and that
// of the first live table at the end. So a gap that was filled late is in the run in which it was a gap.
#pragma once

#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

struct SmMergedRun {
    bool operator==(const SmMergedRun&) const = default;

    std::vector<SmRecordedSpan> recorded;  // One for each live table, which selects its tables in this run.
    NmTimeStamp::CmTimeSlice slice;        // It has no end if a live table can still grow.
};

// Returns true if a run can continue with a table that begins then.
inline bool CanFollow(const SmRecordedTable& last, NmTimeStamp::CmTimeStamp begin) {
    return last.slice.GetEnd() <= begin && last.lastRecord < begin;
}
// Returns true if a table that begins then belongs to the same recording, which is played whole.
inline bool Continues(const SmRecordedTable& last, NmTimeStamp::CmTimeStamp begin) {
    return CanFollow(last, begin) && begin <= last.slice.GetEnd() + LongestInterval;
}
// Takes the tables of each live table, in the order in which they were recorded. Returns the runs in playing order, for
// a cursor that has searched when the newest of the first live table's tables had that age.
std::vector<SmMergedRun> FindMergedRuns(const std::vector<std::vector<SmRecordedTable>>& tables,
                                        NmTimeStamp::CmTimeStamp searchedAt);

}  // namespace NmDatabase
