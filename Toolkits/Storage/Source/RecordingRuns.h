// Divides the recordings that storage sources play into runs. Within a run, no time repeats.
//
// A new table begins whenever a clock was set back, or a camera has sent pictures again. So a run is a series of tables
// that follow each other both in time and in the order in which they were recorded.
//
// Failures: those of the storage source's Connect, and NmXerces::CmXmlError for text that is not XML.
#pragma once

#include <Ostrakit/Data.h>

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Primitives/TimeStamp/TimeSlice.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

struct SmRecordingRun {
    // Names a live table, together with the number of the source that plays it.
    using CmKey = std::pair<std::size_t, std::string>;

    NmDatabase::SmRecordedSpan recorded = {};  // Only this run has tables of these places.
    std::map<CmKey, NmTimeStamp::CmTimeSlice> slices = {};
    std::map<std::size_t, std::vector<NmDatabase::SmRecordedTable>> tables = {};  // Of each source.
    // Two tables of one live table have the same place. In an export, one of them was added by somebody else.
    bool hasTwins = false;
};

struct SmFoundRuns {
    // Makes the result of an export that has nothing else to tell. Returns null if nothing is missing.
    std::unique_ptr<ImData> MakeExportResult(const std::string& missingRecords) const;
    // Adds the properties that tell what is missing.
    void DescribeLosses(const std::string& missingRecords, CmExportPropertySet& result) const;

    std::vector<SmRecordingRun> runs;
    // The server cannot read these banks at the moment, so nobody knows what they hold of the recordings.
    std::set<std::string> missingBanks;
    std::uint64_t absences = 0;  // Another number means that a bank has been away since.
};

// Returns the runs with records in the span, in the order in which they were recorded. The sources are those of one
// camera and its microphones, so their runs have to match. A description may have processing chains around the storage
// source. If none has a storage source, the result is one run that limits nothing.
//
// After a crash, this waits up to a minute until the database has repaired what it needs, unless isCancelled returns
// true. It then throws ImStreamError::Read.
SmFoundRuns FindRecordingRuns(const std::vector<std::string>& sources, const NmTimeStamp::CmTimeSlice& span,
                              const std::function<bool()>& isCancelled);
// Returns the description of a source that plays only this run.
std::string LimitToRun(const std::string& source, const SmRecordingRun& run);

}  // namespace NmToolkit
