// A client's handles of the cursors in its session. Get them from CmClientTable, which owns them. A handle is open from
// its construction, and its destructor closes it.
//
// One thread at a time may use a connection and all its handles. Failures throw CmClientTableReadCursorError and
// CmClientTableWriteCursorError.
#pragma once

#include <memory>

#include "Database/Operations/ClientErrors.h"
#include "Database/Operations/DirectRequestHandler.h"

namespace NmDatabase {

class CmClientTableReadCursor final : public NmInterface::ImTableReadCursor {
public:
    CmClientTableReadCursor(ImDirectRequestHandler& session, CmTableId table, SmArchives archives,
                            const SmRecordedSpan& recorded);
    ~CmClientTableReadCursor() override;
    CmClientTableReadCursor(const CmClientTableReadCursor&) = delete;
    CmClientTableReadCursor& operator=(const CmClientTableReadCursor&) = delete;

    CmTimeStamp GetCurrentTimeStamp() const override;
    NmInterface::SmCursorPlace GetPlace() const override { return mSession.GetPlaceOfTableReadCursor(mId); }
    CmColumnId GetColumnId(const std::string& name) const override;
    bool MoveFirst(CmColumnId column) override;
    bool MoveLast(CmColumnId column) override;
    bool MovePrevious(CmColumnId column) override;
    bool MoveNext(CmColumnId column) override;
    bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) override;
    CmTimeSlice GetTimeSlice(CmColumnId column) override;
    std::uint32_t GetNumberOfSubRecords(CmColumnId column) override;
    void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) override;
    SmColumnKind GetColumnType(CmColumnId column) const override;
    // Replaces the content of the list.
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override;

private:
    ImDirectRequestHandler& mSession;
    const CmCursorId mId;
};

// See SmCursorKind.
enum class SmWriteMode { Recording, Direct };

class CmClientTableWriteCursor {
public:
    CmClientTableWriteCursor(ImDirectRequestHandler& session, CmTableId table, SmWriteMode mode);
    ~CmClientTableWriteCursor() { Close(); }
    CmClientTableWriteCursor(const CmClientTableWriteCursor&) = delete;
    CmClientTableWriteCursor& operator=(const CmClientTableWriteCursor&) = delete;

    CmColumnId GetColumnId(const std::string& name);
    // Adds one record to each column. The records stay the caller's.
    void AddRecords(std::span<const CmColumnId> columns, CmRecordsToWrite records);

private:
    friend class CmClientTable;

    // Returns null if everything has been stored.
    std::unique_ptr<NmError::CmError> Close();

    ImDirectRequestHandler& mSession;
    const CmCursorId mId;
    bool mOpen = true;
};

}  // namespace NmDatabase
