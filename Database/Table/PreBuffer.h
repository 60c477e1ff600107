// The three ways in which a table holds records back until an event commits them: not at all, on disk, or in memory.
//
// Whether the table is buffering is the table's state; a pre-buffer only decides where a batch goes meanwhile. The
// table calls every function with its lock held. Errors of the table's operations pass through unchanged.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "Database/Column/TableColumn.h"
#include "Database/Configuration/Enumerations.h"
#include "Database/Table/NameOrder.h"
#include "Database/Table/RecordBatch.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

class CmTable;
class CmTableWriteCursor;

class CmPreBufferBase {
public:
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    // An unknown mode gives a CmNoPrebuffer.
    static std::unique_ptr<CmPreBufferBase> Create(pre_buffer_mode_t mode, CmTable& table, CmTimeSpan keepTime);

    CmPreBufferBase(CmTable& table, CmTimeSpan keepTime) : mTable(table), mKeepTime(keepTime) {}
    virtual ~CmPreBufferBase() = default;

    virtual void BeginBufferingRecords() { mRunningStates.clear(); }
    virtual void AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim trim) = 0;
    virtual void ClearBuffer(SmClearBuffer) {}
    // The next recorder tells anew whether there is motion.
    void ForgetStates() { mRunningStates.clear(); }
    // Returns true if there were records to commit.
    virtual bool CommitRecords(CmTimeStamp from);
    // Called before the pre-buffer is replaced by another.
    virtual void AbandonBuffer() {}
    virtual void SetPreBufferTime(CmTimeSpan keepTime) { mKeepTime = keepTime; }
    CmTimeSpan GetPreBufferTime() const { return mKeepTime; }

protected:
    // A recorder tells once that motion has begun. If that record is dropped, the motion begins with the next one that
    // is stored.
    void NoteDroppedStates(CmColumnNames names, CmRecordsToWrite records);
    void ContinueStates(CmTableWriteCursor* handle, CmTimeStamp begin);

    CmTable& mTable;

private:
    CmTimeSpan mKeepTime;
    CmNameSet mRunningStates;  // The columns whose last dropped record was "on".
};

// Drops the records that arrive while the table is buffering.
class CmNoPrebuffer final : public CmPreBufferBase {
public:
    using CmPreBufferBase::CmPreBufferBase;
    void AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim trim) override;
};

// Writes every record at once, and lets the columns keep track of those that are not committed.
class CmDiskPrebuffer final : public CmPreBufferBase {
public:
    CmDiskPrebuffer(CmTable& table, CmTimeSpan keepTime);
    void BeginBufferingRecords() override;
    void AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim trim) override;
    void ClearBuffer(SmClearBuffer clear) override;
    void AbandonBuffer() override;
    void SetPreBufferTime(CmTimeSpan keepTime) override;
};

// Keeps copies of the batches that end within the keep time before the newest one, and writes them on a commit.
class CmMemoryPrebuffer final : public CmPreBufferBase {
public:
    using CmPreBufferBase::CmPreBufferBase;
    void AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim trim) override;
    void ClearBuffer(SmClearBuffer) override;
    // After a failure the batches that were not written yet are gone, and the recorder has to open the table again.
    bool CommitRecords(CmTimeStamp from) override;
    void AbandonBuffer() override { mBatches.clear(); }
    void SetPreBufferTime(CmTimeSpan keepTime) override;

private:
    struct SmPreBufferedBatch {
        NmTimeStamp::CmTimeSlice slice;
        std::vector<std::string> names;
        std::vector<CmRecord> copies;
        std::vector<SmRecordToWrite> records;  // These point into `copies`.
    };

    void DropBatchesEndingBefore(CmTimeStamp time);
    void DropBatchesOfLaterClock(const SmPreBufferedBatch& next);
    // Empties the queue, which must have batches, and returns the earliest begin among them.
    CmTimeStamp WriteBatches();

    std::deque<SmPreBufferedBatch> mBatches;  // In the order of arrival.
};

}  // namespace NmDatabase
