// Writes batches of records into the columns of one table. All writers of a table share one cursor, and use its
// address as their handle; see CmTable::OpenWriteCursor.
//
// With signing enabled, the cursor also maintains the derived columns. It hashes the master column's records, signs
// them every 30 seconds of record time, and keeps a sequence running in the commit sequence column unless the table is
// buffering. Without, it only writes, which is what a copy of another table needs.
//
// The table calls every function with its lock held. Failures throw CmTableWriteCursorError.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "Database/Column/TableColumn.h"
#include "Database/Signing/Certificate.h"
#include "Database/Table/NameOrder.h"
#include "Database/Table/RecordBatch.h"
#include "Primitives/Thread/Deadline.h"

namespace NmDatabase {

enum class SmSigning { Disabled, Enabled };

// The columns that have a role in their table. Each may be null.
struct SmSpecialColumns {
    CmTableColumn* master = nullptr;
    CmTableColumn* commitSequence = nullptr;
    CmTableColumn* signature = nullptr;
};

class CmTableWriteCursor {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    // Opens a write cursor on each column, and ends a sequence that an earlier writer left running at the end of
    // `lastRecord`. The columns must stay open as long as the cursor lives. `buffering` is the table's flag.
    CmTableWriteCursor(const CmCertificate& certificate, const CmNameMap<CmTableColumn*>& columns,
                       const SmSpecialColumns& special, const bool& buffering, SmSigning signing,
                       const CmTimeSlice& lastRecord);

    // A failure leaves the records before the failing one written.
    void AddRecords(CmColumnNames names, CmRecordsToWrite records, SmCommit commit);
    // Throws what AddRecords would throw before it writes anything.
    void CheckBatch(CmColumnNames names, CmRecordsToWrite records) const;
    // Returns the name as it was given, if the column exists.
    std::string GetColumnId(const std::string& name) const;
    // Returns true if no record has been hashed for a while, by the server's clock.
    bool IsPausing() const { return mPauseBegin.IsOver(); }
    void Deactivate() { mActive = false; }
    // Ends the running sequence and closes all column cursors. Returns the first fatal error of a column, or null if
    // everything is stored. Afterwards the cursor can only be destroyed.
    [[nodiscard]] std::unique_ptr<NmError::CmError> Close();

private:
    struct SmTableWriteCursorColumn {
        std::string name;
        CmTableColumn* column = nullptr;
        std::unique_ptr<CmScopedWriteCursor> cursor;
    };
    using SmColumn = SmTableWriteCursorColumn;

    void CheckActive() const;
    const SmColumn& GetColumn(const std::string& name) const;
    void AddRecord(const SmColumn& column, const SmRecordToWrite& record, SmCommit commit);
    void UpdateSequenceForRecord(const CmTableColumn& column, const CmRecord& record);
    void AlignSequenceColumn(const CmTimeSlice& lastRecord);

    const CmCertificate& mCertificate;
    const SmSpecialColumns mSpecial;  // A table neither gains nor loses a column while it has a cursor.
    const bool& mBuffering;
    const SmSigning mSigning;
    bool mActive = true;
    std::vector<SmColumn> mColumns;
    CmWriteCursor* mSequenceCursor = nullptr;  // Null if the table lacks the column or signing is disabled.
    NmThread::CmDeadline mPauseBegin = NmThread::CmDeadline::Never();
};

}  // namespace NmDatabase
