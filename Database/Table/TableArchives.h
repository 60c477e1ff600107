// What a live table asks of its archives. The engine implements it with the archive map.
//
// A table calls these functions without holding its own lock. Failures throw NmError::CmError.
#pragma once

#include <string>
#include <vector>

#include "Database/Column/TableColumn.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// Where the time range of a whole table comes from.
enum class SmRangeSource {
    Columns,  // The committed records of the columns; for an archive, the range under which it was registered.
    Stored,   // The table bank's current range, which includes buffered records.
};

class ImTableArchives {
public:
    using CmTimeSlices = std::vector<NmTimeStamp::CmTimeSlice>;

    virtual ~ImTableArchives() = default;

    // A split leaves buffered records in the archive, so a commit or a clear of a disk pre-buffer has to reach it.
    virtual void CommitBufferedArchivesOfTable(const std::string& table, NmTimeStamp::CmTimeStamp from,
                                               NmTimeStamp::CmTimeSpan keepTime) = 0;
    virtual void ClearBufferedArchivesOfTable(const std::string& table, SmClearBuffer clear) = 0;

    // These append one slice for each archive, oldest first.
    virtual void GetArchiveTimeSlicesOfTable(const std::string& table, SmRangeSource source, CmTimeSlices& ranges) = 0;
    virtual void GetArchiveTimeSlicesInTimeRange(const std::string& table, SmRangeSource source,
                                                 const NmTimeStamp::CmTimeSlice& range, CmTimeSlices& ranges) = 0;
    virtual void GetArchiveTimeRangesOfColumn(const std::string& table, const std::string& column,
                                              CmTimeSlices& ranges) = 0;
    virtual void GetArchiveTimeRangesOfColumnInTimeRange(const std::string& table, const std::string& column,
                                                         const NmTimeStamp::CmTimeSlice& range,
                                                         CmTimeSlices& ranges) = 0;
    // An inner range runs from the end of the first record to the begin of the last.
    virtual void GetArchiveTimeRangesOfColumnExt(const std::string& table, const std::string& column,
                                                 CmTimeSlices& ranges, CmTimeSlices& innerRanges) = 0;
};

}  // namespace NmDatabase
