// Divides the recording that a storage source plays into runs. Within a run, no time repeats.
//
// A new table begins whenever a clock was set back, or a camera has sent pictures again. So a run is a series of tables
// that follow each other both in time and in the order in which they were recorded.
//
// Failures: those of the storage source's Connect, and NmXerces::CmXmlError for text that is not XML.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmToolkit {

struct SmRecordingRun {
    std::string source;                        // Describes a source that plays only this run.
    NmTimeStamp::CmTimeStamp lastRecord = {};  // The begin of the last record at present.
};

// Returns the runs with records in the span. The description may have processing chains around the storage source. If
// it has no storage source, it is returned unchanged as the only run.
//
// After a crash, this waits up to a minute until the database has repaired what it needs, unless isCancelled returns
// true. It then throws ImStreamError::Read.
std::vector<SmRecordingRun> FindRecordingRuns(const std::string& description, const NmTimeStamp::CmTimeSlice& span,
                                              const std::function<bool()>& isCancelled);

}  // namespace NmToolkit
