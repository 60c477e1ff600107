// A client's handle of an open table, and the owner of the cursors on it. Get it from CmClientConnection, which owns
// it.
//
// One thread at a time may use a connection and all its handles. Failures throw CmClientTableError, or the error of the
// cursor that could not be opened. Closing never throws.
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "Database/Client/ClientCursors.h"

namespace NmDatabase {

struct SmTimeRange {
    NmTimeStamp::CmTimeSlice slice;
    bool isLive = false;  // The range is that of the table itself, and not of one of its archives.
};

struct SmTimeRangeExt {
    bool operator<(const SmTimeRangeExt& other) const { return slice < other.slice; }

    NmTimeStamp::CmTimeSlice slice;
    bool isLive = false;
    NmTimeStamp::CmTimeSlice innerSlice;  // See CmTableArchives::GetTimeRangesOfColumnExt.
};

class CmClientTable {
public:
    CmClientTable(ImDirectRequestHandler& session, SmCreateMode mode, const SmCreateTable& table);
    ~CmClientTable() { Close(); }
    CmClientTable(const CmClientTable&) = delete;
    CmClientTable& operator=(const CmClientTable&) = delete;

    void CreateColumn(const std::string& column, SmCreateColumn mode = SmCreateColumn::OrOpen);
    void SetMetaData(const std::string& key, const std::string& value);

    // These three include the archives. An empty column name stands for the whole table.
    std::list<SmTimeRange> GetTimeRangesInTimeRange(const std::string& column, SmRangeSource source,
                                                    const NmTimeStamp::CmTimeSlice& range);
    std::list<SmTimeRange> GetTableTimeRangesOfCommittedRecords(const NmTimeStamp::CmTimeSlice& range);
    std::set<SmTimeRangeExt> GetColumnTimeRangesExt(const std::string& column);

    // See ImDirectRequestHandler.
    std::optional<std::vector<SmRecordedTable>> GetRecordedTables();
    std::uint64_t GetRevision();

    // A cursor is valid until the table is closed. If it includes the archives, it sees only the tables that were
    // recorded in the given time.
    CmClientTableReadCursor* OpenTableReadCursor(SmArchives archives, const SmRecordedSpan& recorded = {});
    // A handle has at most one write cursor at a time.
    CmClientTableWriteCursor* OpenTableWriteCursor(SmWriteMode mode = SmWriteMode::Direct);
    // Returns null if all records have been stored, and otherwise the error. The cursor is gone either way.
    [[nodiscard]] std::unique_ptr<NmError::CmError> CloseTableWriteCursor(const CmClientTableWriteCursor* cursor);

private:
    friend class CmClientConnection;

    // Returns the first failure, or null.
    std::unique_ptr<NmError::CmError> Close();

    ImDirectRequestHandler& mSession;
    const CmTableId mId;
    bool mOpen = true;
    std::list<CmClientTableReadCursor> mReadCursors;
    std::unique_ptr<CmClientTableWriteCursor> mWriteCursor;
};

}  // namespace NmDatabase
