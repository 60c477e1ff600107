// A live table together with its archives, which the archive map knows.
//
// A split turns records of the live table into an archive at any time, so each operation has to reach both.
// Thread-safe. Failures throw NmError::CmError.
#pragma once

#include <string>
#include <vector>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/Table/Table.h"

namespace NmDatabase {

class CmTableArchives {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSlices = std::vector<CmTimeSlice>;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    CmTableArchives(CmArchiveMap& map, ImArchiveMapDatabase& database) : mMap(map), mDatabase(database) {}

    // Keeps the buffered records from `from` on, and ends buffering. Returns true if the live table had such records.
    bool CommitRecords(CmTable& table, CmTimeStamp from) { return Commit(table, from, SmSequence::Keep); }
    // Breaks the running sequence: the next one begins with the next record.
    bool BeginBufferingAndCommitRecords(CmTable& table, CmTimeStamp from) {
        return Commit(table, from, SmSequence::Break);
    }
    // Drops buffered records. Buffering continues.
    void ClearBuffer(CmTable& table, SmClearBuffer clear);

    // These replace `ranges` by those of the archives and then the live table's own, and return true if the latter was
    // added. An empty column name stands for the whole table. A column that is missing or fails is left out.
    bool GetTimeRangesOfColumn(CmTable& table, const std::string& column, SmRangeSource source, CmTimeSlices& ranges);
    // The result has the ranges that overlap `range`. Where that begins or ends in a gap, it also has the one on the
    // far side of the gap.
    bool GetTimeRangesOfColumnInTimeRange(CmTable& table, const std::string& column, SmRangeSource source,
                                          const CmTimeSlice& range, CmTimeSlices& ranges);
    // An inner range runs from the end of the first record to the start of the last.
    bool GetTimeRangesOfColumnExt(CmTable& table, const std::string& column, CmTimeSlices& ranges,
                                  CmTimeSlices& innerRanges);
    // Returns those with media, in the order in which they were recorded.
    std::vector<SmRecordedTable> GetRecordedTables(CmTable& table);
    // Returns another number when GetRecordedTables has other tables to return. It asks no archive.
    std::uint64_t GetRevision(CmTable& table);

private:
    bool Commit(CmTable& table, CmTimeStamp from, SmSequence sequence);
    void CommitArchives(CmTable& table, CmTimeStamp from);

    CmArchiveMap& mMap;
    ImArchiveMapDatabase& mDatabase;
};

}  // namespace NmDatabase
