// A live table together with its archives, which the archive map knows. Thread-safe.
#pragma once

#include <string>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/Table/Table.h"
#include "Database/Table/TableArchives.h"

namespace NmDatabase {

class CmTableArchives final : public ImTableArchives {
public:
    CmTableArchives(CmArchiveMap& map, ImArchiveMapDatabase& database) : mMap(map), mDatabase(database) {}

    // See the functions of CmTable with the same names.
    bool CommitRecords2(CmTable& table, NmTimeStamp::CmTimeStamp from) { return table.CommitRecords2(*this, from); }
    bool BeginBufferingAndCommitRecords(CmTable& table, NmTimeStamp::CmTimeStamp from) {
        return table.BeginBufferingAndCommitRecords(*this, from);
    }
    void ClearBuffer2(CmTable& table, SmClearBuffer clear) { table.ClearBuffer2(*this, clear); }
    bool GetTimeRangesOfColumn(CmTable& table, const std::string& column, SmRangeSource source, CmTimeSlices& ranges) {
        return table.GetTimeRangesOfColumn(*this, column, source, ranges);
    }
    bool GetTimeRangesOfColumnInTimeRange(CmTable& table, const std::string& column, SmRangeSource source,
                                          const NmTimeStamp::CmTimeSlice& range, CmTimeSlices& ranges) {
        return table.GetTimeRangesOfColumnInTimeRange(*this, column, source, range, ranges);
    }
    bool GetTimeRangesOfColumnExt(CmTable& table, const std::string& column, CmTimeSlices& ranges,
                                  CmTimeSlices& innerRanges) {
        return table.GetTimeRangesOfColumnExt(*this, column, ranges, innerRanges);
    }

    void CommitBufferedArchivesOfTable(const std::string& table, NmTimeStamp::CmTimeStamp from,
                                       NmTimeStamp::CmTimeSpan keepTime) override {
        mMap.CommitBufferedArchives(table, from, keepTime, mDatabase);
    }
    void ClearBufferedArchivesOfTable(const std::string& table, SmClearBuffer clear) override {
        mMap.ClearBufferedArchives(table, clear, mDatabase);
    }
    void GetArchiveTimeSlicesOfTable(const std::string& table, SmRangeSource source, CmTimeSlices& ranges) override {
        mMap.GetArchiveTimeSlicesOfTable(table, source, ranges);
    }
    void GetArchiveTimeSlicesInTimeRange(const std::string& table, SmRangeSource source,
                                         const NmTimeStamp::CmTimeSlice& range, CmTimeSlices& ranges) override {
        mMap.GetArchiveTimeSlicesInTimeRange(table, source, range, ranges);
    }
    void GetArchiveTimeRangesOfColumn(const std::string& table, const std::string& column,
                                      CmTimeSlices& ranges) override {
        mMap.GetArchiveTimeRangesOfColumn(table, column, ranges);
    }
    void GetArchiveTimeRangesOfColumnInTimeRange(const std::string& table, const std::string& column,
                                                 const NmTimeStamp::CmTimeSlice& range, CmTimeSlices& ranges) override {
        mMap.GetArchiveTimeRangesOfColumnInTimeRange(table, column, range, ranges);
    }
    void GetArchiveTimeRangesOfColumnExt(const std::string& table, const std::string& column, CmTimeSlices& ranges,
                                         CmTimeSlices& innerRanges) override {
        mMap.GetArchiveTimeRangesOfColumnExt(table, column, ranges, innerRanges);
    }

private:
    CmArchiveMap& mMap;
    ImArchiveMapDatabase& mDatabase;
};

}  // namespace NmDatabase
