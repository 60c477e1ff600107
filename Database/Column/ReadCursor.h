// Points at one record of a column, reads it, and moves through the column in time order.
//
// Get one from CmTableColumn::OpenReadCursor. A new cursor points at the last record, or is invalid if there is none. A
// cursor that sees only committed records steps over buffered ones. When records are removed, the cursor stays on its
// record or becomes invalid.
//
// Thread-safe through the column's lock. Failures throw CmReadCursorError. If GetRecord fails, the cursor can move on
// and read the other records.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "Database/Column/ColumnLock.h"
#include "Database/Column/TableColumnSlices.h"
#include "Database/Errors/CodedErrors.h"
#include "Database/Record/Record.h"

namespace NmDatabase {

class CmColumnData;
class TableColumnData;
struct SmEarlyRead;

// The record that MoveTo looks for, given a time t. Clients send these numbers; any other one means Nearest.
enum class SmMoveMode : std::uint32_t {
    Nearest = 0,     // The record with begin <= t < end, or else the nearer neighbour.
    Before = 1,      // The last record that begins before t and ends at or before t.
    AtOrBefore = 2,  // The last record that begins at or before t.
    After = 3,       // The first record that begins after t.
    AtOrAfter = 4,   // The first record that begins at t or ends after t.
};

class CmReadCursor {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    ~CmReadCursor();
    CmReadCursor(const CmReadCursor&) = delete;
    CmReadCursor& operator=(const CmReadCursor&) = delete;

    // Returns false once the column has been deactivated, or if the cursor could not be reopened after a removal.
    bool IsActive() const;
    // Returns true if the cursor points at a record.
    bool IsValid() const;
    void Invalidate();

    // These return false if there is no such record. The cursor then stays on the record at that end of the column; it
    // is invalid only if it sees no records at all. MoveNext and MovePrevious need a valid cursor.
    bool MoveFirst();
    bool MoveLast();
    bool MoveNext();
    bool MovePrevious();
    bool MoveTo(CmTimeStamp time, SmMoveMode mode);

    // These need a valid cursor. A running sequence is reported as lasting until the table's reference time.
    CmTimeSlice GetTimeSlice() const;
    std::uint64_t GetMetaData() const;
    std::uint32_t GetNumberOfSubRecords() const;
    // The bytes that the record takes in its block file.
    std::uint32_t GetFileSize() const;
    // Reads and decrypts the record. `record` grows if it is too small.
    void GetRecord(CmRecord& record);
    // The same, but a null pointer first gets a new record.
    void GetRecordAllocating(std::unique_ptr<CmRecord>& record);
    // These return an invalid slice if there is no such neighbour.
    CmTimeSlice GetNextTimeSlice() const;
    CmTimeSlice GetPreviousTimeSlice() const;

    // These also work on an invalid cursor.
    bool IsFirstRecord() const;
    bool IsLastRecord() const;
    CmTimeSlice GetTimeSliceOfFirstRecord() const;
    CmTimeSlice GetTimeSliceOfLastRecord() const;

    // These move the cursor first, and describe the record that it reaches even if the move returns false.
    CmTimeSlice GetTimeSliceAt(CmTimeStamp time, SmMoveMode mode);
    std::uint32_t GetNumberOfSubRecordsAt(CmTimeStamp time, SmMoveMode mode);
    // Returns 0 if there is no record.
    std::uint64_t GetMetaDataOfFirstRecord();

private:
    friend class CmTableColumn;
    enum class SmDirection { Backward, Forward };

    CmReadCursor(CmColumnData& data, SmVisibility visibility);
    void Open() NM_REQUIRES(ColumnLock);
    // Suspend releases all files. Reopen takes them again and returns to the same record. If that is gone, the cursor
    // becomes invalid or, after a repair, moves to the record before it, so that a caller can continue.
    enum class SmIfGone { Invalidate, MoveBack };
    void Suspend() NM_REQUIRES(ColumnLock);
    void Reopen(SmIfGone ifGone) NM_REQUIRES(ColumnLock);
    void Deactivate() NM_REQUIRES(ColumnLock);

    void CheckState() const NM_REQUIRES(ColumnLock);
    void CheckValid(const char* message, CmReadCursorError::SmCode code) const NM_REQUIRES(ColumnLock);
    bool MoveToRecord(const CmTimeSlice& record) NM_REQUIRES(ColumnLock);
    bool MoveToNearest(CmTimeStamp time) NM_REQUIRES(ColumnLock);
    bool Step(SmDirection direction) NM_REQUIRES(ColumnLock);
    CmTimeSlice Peek(SmDirection direction) const NM_REQUIRES(ColumnLock);
    // The recorder must not wait for a disk that takes seconds to read a record. `begin` gets the record's begin.
    SmEarlyRead ReadWithoutLock(CmRecord& record, std::optional<CmTimeStamp>& begin);

    CmColumnData& mData;
    const SmVisibility mVisibility;
    bool mActive NM_GUARDED_BY(ColumnLock) = true;
    std::unique_ptr<TableColumnData> mPosition NM_GUARDED_BY(ColumnLock);  // Null while suspended and after Deactivate.
    std::optional<CmTimeStamp> mSuspendedAt NM_GUARDED_BY(ColumnLock);     // The start of the record to return to.
    std::optional<CmRecord> mDecryptionBuffer NM_GUARDED_BY(ColumnLock);
};

}  // namespace NmDatabase
