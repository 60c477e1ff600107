// Reads one table; see ImTableReadCursor.h. Get one from CmTable::OpenTableReadCursor.
//
// It holds one column cursor for each column. A move only touches the chosen column, and the others catch up when they
// are read. Every function takes the table's lock, and then the lock of the column that it works on.
#pragma once

#include <vector>

#include "Database/ColumnBank/ColumnBank.h"
#include "Database/Errors/CodedErrors.h"
#include "Database/Signing/Certificate.h"
#include "Database/Table/ImTableReadCursor.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class CmTableReadCursor final : public ImServerTableReadCursor {
public:
    CmTableReadCursor(const CmCertificate& certificate, NmThread::CmCriticalSection& tableLock);
    ~CmTableReadCursor() override { Close(); }
    CmTableReadCursor(const CmTableReadCursor&) = delete;
    CmTableReadCursor& operator=(const CmTableReadCursor&) = delete;

    void Open(const CmNameMap<CmTableColumn*>& columns) override;
    void Close() override;
    bool IsOpen() const override;
    void Deactivate() override;

    CmTimeStamp GetCurrentTimeStamp() const override;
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
    void GetColumnNamesOfType(SmColumnKind kind, std::list<std::string>& names) const override;

    // For an archive cursor: the committed records of a column, by name. Only state columns have meta data. This leaves
    // the current time stamp alone.
    SmFirstAndLastRecord GetOuterRecords(const std::string& name);

private:
    struct SmTableReadCursorColumn {
        std::string name;
        CmTableColumn* column = nullptr;
        CmReadCursor* cursor = nullptr;
        // The column cursor was brought to the current time stamp. A removal can have taken its record since.
        bool positioned = false;
    };
    using SmColumn = SmTableReadCursorColumn;

    // Runs the work on one column with both locks held.
    template <class Work>
    auto WithColumn(const std::string& location, CmColumnId id, CmTableReadCursorError::SmCode code,
                    const char* message, const Work& work);

    // Everything below expects the table's lock.
    void CheckActive() const;
    void CheckStateIsOpenActive() const;
    void CheckColumnId(CmColumnId id) const;
    // Returns the number of columns if there is no such name.
    CmColumnId FindColumn(const std::string& name) const;
    CmColumnId GetColumnInfo(const std::string& name) const;
    bool IsPositioned(const SmColumn& column) const;
    void Realign(SmColumn& column);
    bool UpdatePosition(SmColumn& column, bool moved);
    void GetRecord(SmColumn& column, SmRecordRequest& request);
    bool GetStoredRecord(SmColumn& column, SmRecordRequest& request);
    static std::vector<CmTimeSlice> FindOverlapping(SmColumn& column, const CmRecord* record);

    const CmCertificate& mCertificate;
    NmThread::CmCriticalSection& mLock;  // Guards everything below.
    bool mActive = true;
    bool mOpen = false;
    CmTimeStamp mCurrent;
    CmTableColumn* mMaster = nullptr;
    std::vector<SmColumn> mColumns;  // Indexed by id.
};

}  // namespace NmDatabase
