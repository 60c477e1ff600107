// Divides what was recorded into several live tables into runs. Within a run, no time of a live table repeats.
//
// Each live table keeps the order in which it is played alone (ArchiveMap/PlayingOrder.h), and the two are joined table
// by table, in the order of the start times. So a gap that was filled late is in the run in which it was a gap, and
// where one clock was set back, all that both had recorded until then stays together. What was recorded into the first
// live table after the search is at the end.
#pragma once

#include <set>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

struct SmMergedRun {
    // Selects the tables of one live table, by their places.
    struct SmTables {
        bool operator==(const SmTables&) const = default;

        std::set<NmTimeStamp::CmTimeStamp> only;
    };

    std::vector<SmTables> recorded;  // One for each live table.
    NmTimeStamp::CmTimeSlice slice;  // It has no end if a live table can still grow.
};

// Returns true if a run can continue with a table that begins then.
inline bool CanFollow(const SmRecordedTable& last, NmTimeStamp::CmTimeStamp begin) {
    return last.slice.GetEnd() <= begin && last.lastRecord < begin;
}
// Takes the tables of each live table, in the order in which they were recorded. Returns the runs in playing order, for
// a cursor that has searched when the newest of the first live table's tables had that place.
std::vector<SmMergedRun> FindMergedRuns(const std::vector<std::vector<SmRecordedTable>>& tables,
                                        NmTimeStamp::CmTimeStamp searchedAt);

}  // namespace NmDatabase
