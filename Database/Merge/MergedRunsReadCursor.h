// A read cursor over two tables whose clocks have jumped. It plays them run by run (MergedRuns.h), and each run
// through a merge cursor, because that one goes by time alone.
//
// A search by time stays in the current run if that has a record at the time; otherwise the nearest record of all runs
// wins. Every move knows all tables, except for a step within a run: it may pass over a gap that was filled meanwhile.
//
// Not thread-safe. Failures: those of the cursors, and of the two functions.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Database/Merge/MergedRuns.h"
#include "Database/Table/ImTableReadCursor.h"

namespace NmDatabase {

class CmMergedRunsReadCursor final : public NmInterface::ImTableReadCursor {
public:
    using CmCursor = std::shared_ptr<NmInterface::ImTableReadCursor>;
    using CmTables = std::vector<std::vector<SmRecordedTable>>;
    // Returns the tables of each live table, or nothing if neither they nor the argument have changed.
    using CmFind = std::function<std::optional<CmTables>(CmTimeStamp searchedAt)>;
    using CmOpen = std::function<CmCursor(const std::vector<SmRecordedSpan>& recorded)>;

    // If the cursor replaces another one, it starts where that was.
    CmMergedRunsReadCursor(CmFind find, CmOpen open, const NmInterface::SmCursorPlace& start);

    CmTimeStamp GetCurrentTimeStamp() const override { return mCursor->GetCurrentTimeStamp(); }
    NmInterface::SmCursorPlace GetPlace() const override;
    CmColumnId GetColumnId(const std::string& name) const override;
    bool MoveFirst(CmColumnId column) override;
    bool MoveLast(CmColumnId column) override;
    bool MovePrevious(CmColumnId column) override;
    bool MoveNext(CmColumnId column) override;
    bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) override;
    CmTimeSlice GetTimeSlice(CmColumnId column) override { return mCursor->GetTimeSlice(column); }
    std::uint32_t GetNumberOfSubRecords(CmColumnId column) override { return mCursor->GetNumberOfSubRecords(column); }
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override;
    SmColumnKind GetColumnType(CmColumnId column) const override { return mCursor->GetColumnType(column); }
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override {
        mCursor->GetColumnNamesOfType(kind, names);
    }

private:
    struct SmFound {
        std::size_t run = 0;
        CmCursor cursor;  // Null if there is no such record.
    };

    void UpdateRuns(const NmInterface::SmCursorPlace& place);
    void RenewOrder(const NmInterface::SmCursorPlace& place);
    CmCursor Open(std::size_t run) const;
    // Returns the cursor in use, or another one if that is outdated.
    CmCursor OpenCurrent() const { return mIsOutdated ? Open(mRun) : mCursor; }
    SmFound FindFrom(CmColumnId column, std::size_t run, SmMoveMode direction) const;
    bool Enter(SmFound found);
    bool LeaveRun(CmColumnId column, SmMoveMode direction);

    const CmFind mFind;
    const CmOpen mOpen;
    CmTables mTables;
    std::vector<SmMergedRun> mRuns;  // In playing order. Never empty.
    CmTimeStamp mSearchedAt;
    std::size_t mRun = 0;
    CmCursor mCursor;
    bool mIsOutdated = false;                          // The run has other tables than the cursor.
    mutable std::map<CmColumnId, std::string> mNames;  // Every cursor has the same ids.
};

}  // namespace NmDatabase
