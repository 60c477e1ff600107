// A cursor over all columns of a table, with one position in time.
//
// Moving along one column sets the current time stamp to the start of that column's record. Every other column then
// shows the record that contains this time, if it has one. Only committed records are visible. Column ids count from 0
// in the order of the column names.
//
// A cursor serves one thread at a time; only Deactivate may be called from another. Failures throw
// CmTableReadCursorError with the code of the operation.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Database/Column/ReadCursor.h"
#include "Database/ColumnBank/ColumnNames.h"
#include "Database/Record/Record.h"
#include "Database/Table/NameOrder.h"

namespace NmDatabase {

class CmTableColumn;

using CmColumnId = std::uint32_t;

struct SmRecordRequest {
    // A record that is passed in is reused. It becomes null if the column has no record at the current time stamp.
    std::unique_ptr<CmRecord> record;
    // Unless they are null, these receive the slices of the record's neighbours, or invalid slices.
    NmTimeStamp::CmTimeSlice* previousSlice = nullptr;
    NmTimeStamp::CmTimeSlice* nextSlice = nullptr;
    // Unless it is null, this receives the slices of all records that overlap the first requested record.
    std::vector<NmTimeStamp::CmTimeSlice>* overlapping = nullptr;
};

namespace NmInterface {

// Where a cursor is, for another one that replaces it. Unknown places in the order of recording (RecordingOrder.h) are
// 1970.
struct SmCursorPlace {
    bool operator==(const SmCursorPlace&) const = default;

    NmTimeStamp::CmTimeStamp time;
    NmTimeStamp::CmTimeStamp recordingPlace;  // That of the current table.
    NmTimeStamp::CmTimeStamp searchedAt;      // That of the live table when a search last led to another table.
    std::size_t liveTable = 0;                // The number of the current table's, if several are read as one.
};

class ImTableReadCursor {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    virtual ~ImTableReadCursor() = default;

    // Starts at 1970-01-01 00:00 local time.
    virtual CmTimeStamp GetCurrentTimeStamp() const = 0;
    virtual SmCursorPlace GetPlace() const { return {GetCurrentTimeStamp(), {}, {}}; }
    virtual CmColumnId GetColumnId(const std::string& name) const = 0;

    // These return false if there is no such record. The current time stamp then stays.
    virtual bool MoveFirst(CmColumnId column) = 0;
    virtual bool MoveLast(CmColumnId column) = 0;
    virtual bool MovePrevious(CmColumnId column) = 0;
    virtual bool MoveNext(CmColumnId column) = 0;
    virtual bool MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) = 0;

    // These describe the column's record nearest to the current time stamp, and throw if the column is empty.
    virtual CmTimeSlice GetTimeSlice(CmColumnId column) = 0;
    virtual std::uint32_t GetNumberOfSubRecords(CmColumnId column) = 0;
    // Fills one request for each column. Where records wait to be signed, the signature column delivers a provisional
    // signature over them.
    virtual void GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) = 0;

    virtual SmColumnKind GetColumnType(CmColumnId column) const = 0;
    // Appends to the list.
    virtual void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const = 0;
};

}  // namespace NmInterface

// The side of a cursor that its table uses.
class ImServerTableReadCursor : public NmInterface::ImTableReadCursor {
public:
    // The columns must stay open until Close. After a failure the cursor is closed.
    virtual void Open(const CmNameMap<CmTableColumn*>& columns) = 0;
    virtual void Close() = 0;
    virtual bool IsOpen() const = 0;
    // Makes every further move and read fail.
    virtual void Deactivate() = 0;
};

}  // namespace NmDatabase
