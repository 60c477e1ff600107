// Divides what was recorded into several live tables into runs. Within a run, no time of a live table repeats.
//
// A new table begins whenever a clock was set back, or a camera has sent pictures again. So a run is a series of tables
// that follow each other both in time and in the order in which they were recorded.
#pragma once

#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"

namespace NmDatabase {

struct SmRecordedRun {
    SmRecordedSpan recorded;                       // Only this run has tables of this age.
    std::vector<NmTimeStamp::CmTimeSlice> slices;  // One for each live table, invalid if it has nothing in this run.
};

// Takes the tables of each live table, and returns the runs in the order in which they were recorded.
std::vector<SmRecordedRun> FindRecordedRuns(const std::vector<std::vector<SmRecordedTable>>& tables);

}  // namespace NmDatabase
