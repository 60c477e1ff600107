/*
 * Decides for each batch whether it is written to the table, copied into a queue or dropped, and
 * what a later commit has to write. Batches reach the table through AddRecordsToWriteCursor. If a
 * dropped batch leaves a state "on", the column's name is remembered, and a marker record is
 * written ahead of the next batch that is stored. The disk variant instead writes each batch at
 * once and leaves trimming and clearing to the table.
 */
#include "Database/Table/PreBuffer.h"

#include <algorithm>
#include <utility>

#include "Database/Table/Table.h"

using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

std::unique_ptr<CmPreBufferBase> CmPreBufferBase::Create(pre_buffer_mode_t mode, CmTable& table, CmTimeSpan keepTime) {
    if (mode == pre_buffer_mode_t::Disk) return std::make_unique<CmDiskPrebuffer>(table, keepTime);
    if (mode == pre_buffer_mode_t::Memory) return std::make_unique<CmMemoryPrebuffer>(table, keepTime);
    return std::make_unique<CmNoPrebuffer>(table, keepTime);
}

bool CmPreBufferBase::CommitRecords(CmTimeStamp from) { return mTable.CommitRecords(from); }

// names[i] belongs to records[i], and a later call overrides an earlier one: "on" and then "off"
// leaves the column out of the set. The flag is noted for columns of every kind; ContinueStates
// sorts out those that are not of the kind State.
void CmPreBufferBase::NoteDroppedStates(CmColumnNames names, CmRecordsToWrite records) {
    for (std::size_t i = 0; i < records.size(); ++i)
        if (records[i].state)
            mRunningStates.insert(names[i]);
        else
            mRunningStates.erase(names[i]);
}

void CmPreBufferBase::ContinueStates(CmTableWriteCursor* handle, CmTimeStamp begin) {
    // The set is emptied before anything is written, so each remembered state is continued at most
    // once, even if a write throws.
    for (const std::string& name : std::exchange(mRunningStates, {})) {
        if (CmScopedColumn(mTable, mTable.OpenTableColumn(name))->GetType() != SmColumnKind::State) continue;
        // The marker begins and ends at the same time and has no data. It only carries the "on"
        // flag to the begin of the first stored batch.
        CmRecord marker(SmRecordData{begin, begin, 0, 0, nullptr});
        const SmRecordToWrite record{&marker, true};
        mTable.AddRecordsToWriteCursor(handle, {&name, 1}, {&record, 1}, SmCommit::Immediately);
    }
}

void CmNoPrebuffer::AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim) {
    if (mTable.IsBuffering()) return NoteDroppedStates(names, records);
    // The markers must go in before the batch, since they carry its begin time and a column takes
    // only rising times.
    if (!records.empty()) ContinueStates(handle, records.front().record->GetBeginTime());
    mTable.AddRecordsToWriteCursor(handle, names, records);
}

// --- CmDiskPrebuffer ---

CmDiskPrebuffer::CmDiskPrebuffer(CmTable& table, CmTimeSpan keepTime) : CmPreBufferBase(table, keepTime) {
    mTable.SetBufferTimeSpan(keepTime);
}

void CmDiskPrebuffer::BeginBufferingRecords() { mTable.BeginBufferingOfOpenColumns(); }

void CmDiskPrebuffer::AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records,
                                 SmTrim trim) {
    mTable.AddRecordsToWriteCursor(handle, names, records);
    if (trim != SmTrim::Yes || records.empty() || GetPreBufferTime() == CmTimeSpan()) return;
    // If the recorder's clock is behind this system's, its newest records must not count as outdated.
    CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
    // The earliest end in the batch limits the time. With a keep time of 10 seconds, a clock at
    // 12:00:00 and a record ending at 11:59:50, trimming goes back to 11:59:40.
    for (const SmRecordToWrite& each : records) now = std::min(now, each.record->GetEndTime());
    mTable.RemoveOutdatedBufferedRecordsTS(GoBack(GetPreBufferTime(), now));
}

void CmDiskPrebuffer::ClearBuffer(SmClearBuffer clear) { mTable.ClearBuffer(clear); }

void CmDiskPrebuffer::AbandonBuffer() {
    if (mTable.IsOpen()) ClearBuffer(SmClearBuffer::Everything);
}

void CmDiskPrebuffer::SetPreBufferTime(CmTimeSpan keepTime) {
    // Compared before the base class overwrites the old value. Only a shorter time can make
    // records outdated that were kept until now.
    const bool shorter = keepTime < GetPreBufferTime();
    CmPreBufferBase::SetPreBufferTime(keepTime);
    mTable.SetBufferTimeSpan(keepTime);
    if (shorter && mTable.IsOpen()) mTable.RemoveOutdatedBufferedRecords();
}

// --- CmMemoryPrebuffer ---

void CmMemoryPrebuffer::AddRecords(CmTableWriteCursor* handle, CmColumnNames names, CmRecordsToWrite records, SmTrim) {
    if (!mTable.IsBuffering()) {
        if (!records.empty()) ContinueStates(handle, records.front().record->GetBeginTime());
        return mTable.AddRecordsToWriteCursor(handle, names, records);
    }
    // A batch that cannot be written would make the later commit fail, and the valid batches after it would be lost.
    mTable.CheckBatch(handle, names, records);
    if (records.empty()) return;

    SmPreBufferedBatch batch{records.front().record->GetTimeSlice(), {names.begin(), names.end()}, {}, {}};
    // The records point into the copies, so the vector must not reallocate while it grows. Moving
    // the batch into the queue later is harmless, because a moved vector keeps its elements where
    // they are.
    batch.copies.reserve(records.size());
    batch.records.reserve(records.size());
    for (const SmRecordToWrite& each : records) {
        // The slice grows to span all records of the batch, which need not begin or end together.
        batch.slice = {std::min(batch.slice.GetBegin(), each.record->GetBeginTime()),
                       std::max(batch.slice.GetEnd(), each.record->GetEndTime())};
        batch.records.push_back({&batch.copies.emplace_back(*each.record, CmRecord::SmCopy::Deep), each.state});
    }
    DropBatchesOfLaterClock(batch);
    // Age is measured from the end of the new batch, not from the system clock. With a keep time
    // of 10 seconds and an end at 12:00:30, batches ending before 12:00:20 go, and one ending
    // exactly then stays.
    DropBatchesEndingBefore(GoBack(GetPreBufferTime(), batch.slice.GetEnd()));
    mBatches.push_back(std::move(batch));
}

// After the camera's clock was set back, its earlier batches have later times. A column takes only rising times, so
// they would keep out the new ones.
void CmMemoryPrebuffer::DropBatchesOfLaterClock(const SmPreBufferedBatch& next) {
    constexpr CmTimeSpan disorder = CmTimeSpan::FromSeconds(1);  // Sound can arrive a little after its pictures.
    const auto isLater = [&](const SmPreBufferedBatch& each) { return each.slice.GetBegin() > next.slice.GetEnd(); };
    // Only a batch with the same column names proves a clock change. If it begins at 12:00:05 and
    // the new one ends at 12:00:03, the gap of 2 seconds exceeds the tolerance, and all batches
    // beginning after 12:00:03 are dropped, whatever their columns.
    const bool wasSetBack = std::any_of(mBatches.begin(), mBatches.end(), [&](const SmPreBufferedBatch& each) {
        return isLater(each) && each.slice.GetBegin() - next.slice.GetEnd() > disorder && each.names == next.names;
    });
    if (wasSetBack) std::erase_if(mBatches, isLater);
}

bool CmMemoryPrebuffer::CommitRecords(CmTimeStamp from) {
    // States dropped here are remembered, so WriteBatches can continue them at the begin of the
    // first remaining batch.
    DropBatchesEndingBefore(from);
    if (mBatches.empty()) return mTable.CommitRecords(from, SmCommitKind::NothingWritten);
    try {
        mTable.CommitRecords(WriteBatches(), SmCommitKind::RecordsWritten);
    } catch (const NmError::CmError&) {
        // Otherwise the recorder would go on, and its next records would only reach a buffer that cannot be committed.
        mTable.DeactivateWriter();
        throw;
    }
    return true;
}

CmTimeStamp CmMemoryPrebuffer::WriteBatches() {
    // The queue is moved out first, so the member is already empty if a write throws.
    std::deque<SmPreBufferedBatch> batches = std::exchange(mBatches, {});
    CmTimeStamp earliest = batches.front().slice.GetBegin();
    CmScopedTableWriteCursor cursor(mTable, mTable.OpenWriteCursorWithSigning());
    ContinueStates(cursor.Get(), earliest);
    for (; !batches.empty(); batches.pop_front()) {
        const SmPreBufferedBatch& batch = batches.front();
        // Batches are in order of arrival, so the first need not begin earliest. The commit needs
        // the minimum to include every record written here.
        earliest = std::min(earliest, batch.slice.GetBegin());
        mTable.AddRecordsToWriteCursor(cursor.Get(), batch.names, batch.records, SmCommit::Immediately);
    }
    cursor.Close();
    return earliest;
}

void CmMemoryPrebuffer::SetPreBufferTime(CmTimeSpan keepTime) {
    // The end of the last batch to arrive serves as the present, as in AddRecords.
    if (keepTime < GetPreBufferTime() && !mBatches.empty())
        DropBatchesEndingBefore(GoBack(keepTime, mBatches.back().slice.GetEnd()));
    CmPreBufferBase::SetPreBufferTime(keepTime);
}

void CmMemoryPrebuffer::DropBatchesEndingBefore(CmTimeStamp time) {
    std::erase_if(mBatches, [&](const SmPreBufferedBatch& each) {
        // A batch is kept or dropped as a whole: one that begins before the time but ends at or
        // after it stays complete.
        const bool isDropped = each.slice.GetEnd() < time;
        if (isDropped) NoteDroppedStates(each.names, each.records);
        return isDropped;
    });
}

void CmMemoryPrebuffer::ClearBuffer(SmClearBuffer) {
    // Going through the common function, rather than clearing the queue, keeps the running states
    // of the dropped batches.
    DropBatchesEndingBefore(CmTimeStamp(NmTimeStamp::SmStampKind::Maximum));
}

}  // namespace NmDatabase
