// One read cursor over a list of tables. It opens a cursor on each table and keeps them open for its own lifetime.
//
// With one table, every call goes straight to that table's cursor. With two, it goes to a CmMergeTableReadCursor.
// It adds no locking and no errors to those of that cursor.
#pragma once

#include <list>
#include <memory>
#include <string>
#include <vector>

#include "Database/Merge/ImTableReadCursorContext.h"

namespace NmDatabase {

class CmMergeTableReadCursorContext final : public NmInterface::ImTableReadCursor {
public:
    // Throws NmError::CmError if there is no name or a cursor cannot be opened, and std::logic_error for more than two
    // names. Nothing stays open after a failure.
    CmMergeTableReadCursorContext(std::unique_ptr<ImTableReadCursorContext> context,
                                  const std::list<std::string>& tableNames, bool includeArchives);
    ~CmMergeTableReadCursorContext() override;

    CmTimeStamp GetCurrentTimeStamp() const override { return mCursor->GetCurrentTimeStamp(); }
    CmColumnId GetColumnId(const std::string& name) const override { return mCursor->GetColumnId(name); }
    bool MoveFirst(CmColumnId column) override { return mCursor->MoveFirst(column); }
    bool MoveLast(CmColumnId column) override { return mCursor->MoveLast(column); }
    bool MovePrevious(CmColumnId column) override { return mCursor->MovePrevious(column); }
    bool MoveNext(CmColumnId column) override { return mCursor->MoveNext(column); }
    bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) override {
        return mCursor->MoveTo(column, time, mode);
    }
    CmTimeSlice GetTimeSlice(CmColumnId column) override { return mCursor->GetTimeSlice(column); }
    std::uint32_t GetNumberOfSubRecords(CmColumnId column) override { return mCursor->GetNumberOfSubRecords(column); }
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override {
        mCursor->GetRecords(columns, requests);
    }
    SmColumnKind GetColumnType(CmColumnId column) const override { return mCursor->GetColumnType(column); }
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override {
        mCursor->GetColumnNamesOfType(kind, names);
    }

private:
    void CloseCursors();

    std::unique_ptr<ImTableReadCursorContext> mContext;
    std::vector<ImTableReadCursor*> mTableCursors;
    std::unique_ptr<ImTableReadCursor> mMergeCursor;  // Null for a single table.
    ImTableReadCursor* mCursor = nullptr;
};

}  // namespace NmDatabase
