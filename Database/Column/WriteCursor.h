// Appends records to a column. All writers of a column share one cursor; get it from CmTableColumn::OpenWriteCursor.
//
// A record survives a crash of the process as soon as AddRecord returns, and a power cut once the last writer has
// closed the cursor. A record that would go back in time is dropped with SmEventId::RecordIgnored.
//
// In a column of the kind State, records are on/off states: "on" writes a record of zero length, and "off" extends it
// to the time of the "off". The first open and the last close end a sequence that is still running.
//
// Thread-safe through the column's lock. Failures throw CmWriteCursorError. A failure of the files also becomes the
// column's fatal error.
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
class CmRecordAppender;

struct SmAddOptions {
    // These two matter only in a column of the kind State. Unless the flags are kept, an "on" record gets its start
    // time in milliseconds as its flags.
    bool state = false;
    bool keepFlags = false;
    // Unless this is None, the record's hashes are kept until they are taken for signing.
    signing_algorithm_t hashing = signing_algorithm_t::None;
    SmCommit commit = SmCommit::UnlessBuffering;
};

class CmWriteCursor {
public:
    ~CmWriteCursor();
    CmWriteCursor(const CmWriteCursor&) = delete;
    CmWriteCursor& operator=(const CmWriteCursor&) = delete;

    // In a column of the kind State, this may change the end time and the flags of `record`.
    void AddRecord(CmRecord& record, const SmAddOptions& options = {});
    // Moves the end of the last record forward; an earlier time changes nothing. In a commit sequence column, the
    // maximum time stamp makes the last record a running sequence again.
    void ExtendRecord(NmTimeStamp::CmTimeStamp end);
    // Records are handed to the system at once, so this only reports an unusable cursor. It does not sync.
    void Flush();

private:
    friend class CmTableColumn;

    CmWriteCursor(CmColumnData& data, SmColumnKind kind);
    void Open() NM_REQUIRES(ColumnLock);
    // These throw nothing. A failure becomes the column's fatal error.
    void Close() NM_REQUIRES(ColumnLock);
    void Suspend() NM_REQUIRES(ColumnLock);
    void Reopen() NM_REQUIRES(ColumnLock);
    void Deactivate() NM_REQUIRES(ColumnLock);
    bool IsOpen() const NM_REQUIRES(ColumnLock) { return mOpenCount != 0; }

    void CheckUsable(const char* action) const NM_REQUIRES(ColumnLock);
    void CheckOpen(const char* action) const NM_REQUIRES(ColumnLock);
    void TakeFiles() NM_REQUIRES(ColumnLock);
    void EndSequenceAndSuspend() NM_REQUIRES(ColumnLock);
    void EndRunningSequence() NM_REQUIRES(ColumnLock);
    bool DropIfLate(const NmTimeStamp::CmTimeSlice& slice) NM_REQUIRES(ColumnLock);
    void Write(const CmRecord& record, const SmAddOptions& options) NM_REQUIRES(ColumnLock);
    void ReportCommittedRangeOnce() NM_REQUIRES(ColumnLock);

    CmColumnData& mData;
    const SmColumnKind mKind;
    bool mActive NM_GUARDED_BY(ColumnLock) = true;
    bool mState NM_GUARDED_BY(ColumnLock) = false;
    bool mCommittedRangeReported NM_GUARDED_BY(ColumnLock) = false;
    std::uint64_t mOpenCount NM_GUARDED_BY(ColumnLock) = 0;
    std::unique_ptr<CmRecordAppender> mAppender NM_GUARDED_BY(ColumnLock);  // Null while closed or suspended.
    std::optional<CmRecord> mEncryptionBuffer NM_GUARDED_BY(ColumnLock);
};

}  // namespace NmDatabase
