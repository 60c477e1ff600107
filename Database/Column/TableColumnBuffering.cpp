// The operations of CmTableColumn on buffered records and on the sequences of state columns.
#include "Database/Column/TableColumn.h"

#include <algorithm>
#include <cstdint>
#include <optional>

#include "Database/Column/Internal/ColumnData.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {
namespace {

using SmColumnOperation = SmOperation<CmTableColumnError>;

constexpr SmOperation<CmTableError> Trimming{CmTableError::RemoveRecords, "Error removing records from table columns!"};

// The record begins and ends at `time`. As the last record of a state column, such a record of
// zero length is a running sequence.
void AddPoint(CmWriteCursor& cursor, CmTimeStamp time, std::uint64_t metaData, const SmAddOptions& options = {}) {
    CmRecord record(SmRecordData{time, time, metaData});
    cursor.AddRecord(record, options);
}

// Storing the start as meta data lets RemoveInheritedSequence tell a sequence that began here from
// one that was carried over.
void StartSequence(CmWriteCursor& cursor, CmTimeStamp time) {
    AddPoint(cursor, time, static_cast<std::uint64_t>(time.GetAsMilliseconds()));
}

// Returns true if enough of the block is outdated. Removing records rewrites the rest of their block. If that happened
// for each record, small records would be written again and again until their block is full. So it waits until a third
// of the block's time is to go, or all of its buffered records.
bool IsWorthRewriting(const CmTimeSlice& block, const std::vector<SmColumnSlice>& runs, CmTimeStamp cutoff) {
    constexpr std::int64_t part = 3;
    // From here on the block reaches the cutoff or goes beyond it, so clipping a run's end to the
    // cutoff also keeps it inside the block.
    if (block.GetEnd() < cutoff) return true;
    CmTimeSpan outdated;
    for (const SmColumnSlice& run : runs) {
        // For a block from 100 to 190 and a buffered run from 120 to 300, a cutoff of 140 gives 20
        // outdated ticks. That is less than 90 / 3 = 30, so the block waits. A cutoff of 150 gives
        // 30, which is enough.
        const CmTimeSlice span(std::max(run.first.GetBegin(), block.GetBegin()), std::min(run.last.GetEnd(), cutoff));
        if (!run.committed && span.IsValid()) outdated += span.GetEnd() - span.GetBegin();
    }
    return outdated.GetTicks() >= (block.GetEnd() - block.GetBegin()).GetTicks() / part;
}

// Returns the time slices in which buffered records are outdated.
std::vector<CmTimeSlice> FindOutdatedSlices(CmColumnData& data, CmTimeStamp cutoff) NM_REQUIRES(ColumnLock) {
    const CmIndexReader reader(data.files);
    const CmCompoundTable& compound = data.files.GetCompound();
    if (compound.IsEmpty()) return {};
    // Deleting a whole block file is much cheaper than compacting it. But a block that also holds committed records is
    // never outdated as a whole, so buffered records between two recordings are removed individually.
    const SmColumnSlice& firstRun = data.slices.GetRuns().front();
    // True if all committed records are in the first run, or if there are none. Runs of 50
    // committed and 20 buffered records give 50 == 50. With 30 more committed records behind them
    // it is 80 against 50, so a recording follows buffered records and blocks must be cut
    // individually.
    const bool wholeBlocks = data.slices.GetCommittedCount() == (firstRun.committed ? firstRun.records : 0);

    std::vector<CmTimeSlice> slices;
    for (std::size_t index = compound.Find(data.slices.GetBufferedTimeSlice().GetBegin());
         index != compound.GetEntries().size(); ++index) {
        const CmTimeSlice block = compound.GetEntries()[index].times.GetSlice();
        // Blocks come in time order, so the first one that fails ends the search. With a cutoff of
        // 150, a block from 100 to 190 stops it where whole blocks are required. Otherwise the
        // block goes on to IsWorthRewriting, and may be cut at 150.
        if ((IsStateColumn(data.kind) || wholeBlocks ? block.GetEnd() : block.GetBegin()) >= cutoff) break;
        // One outdated block is enough for a state column: a single slice then runs from its begin
        // to the cutoff, across later blocks too.
        if (IsStateColumn(data.kind)) return {{block.GetBegin(), cutoff}};
        if (!IsWorthRewriting(block, data.slices.GetRuns(), cutoff)) continue;
        slices.emplace_back(block.GetBegin(), std::min(block.GetEnd(), cutoff));
    }
    return slices;
}

}  // namespace

void CmTableColumn::BeginBufferingRecords() {
    static constexpr SmColumnOperation Operation{CmTableColumnError::BufferRecords,
                                                 "Error buffering records of table column!"};
    mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        mData->slices.BeginBuffering();
    });
}

CmTimeSlice CmTableColumn::CommitRecords(CmTimeStamp time) {
    static constexpr SmColumnOperation Operation{CmTableColumnError::CommitRecords,
                                                 "Error committing records of table column!"};
    return mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckState();
        // This must come before the commit. The removal selects buffered records only, so it would
        // pass over any that the commit had already turned into committed ones.
        if (IsStateColumn()) RemoveOutdatedBufferedRecords(time);
        return mData->slices.CommitRecords(time);
    });
}

void CmTableColumn::ClearBuffer(CmTimeSpan keep, SmClearBuffer mode) {
    static constexpr SmColumnOperation Operation{CmTableColumnError::ClearBuffer,
                                                 "Error clearing buffer of table column!"};
    mData->Run(NM_LOCATION, Operation, [&]() NM_REQUIRES(ColumnLock) {
        CheckActive();
        CmTimeSlice slice = mData->slices.GetBufferedTimeSlice();
        if (!slice.IsValid()) return;
        if (mode == SmClearBuffer::KeepNewest) {
            // `keep` counts back from the end of the last record added, buffered or not. If
            // buffered records begin at 100 and the last record ends at 500, a `keep` of 150
            // clears up to 350, and a `keep` of 450 clears nothing.
            const CmTimeStamp end = mData->slices.GetLastAddedTimeSlice().GetEnd();
            // The span may reach back beyond the minimum time stamp.
            if (keep.GetTicks() > (end - slice.GetBegin()).GetTicks()) return;
            slice.SetEnd(end - keep);
        }
        // With zeroLength set, a buffered running sequence goes too. DropBufferedRecords leaves it
        // unset, so there records of zero length stay.
        RemoveRecordsInTimeSlice(slice, {.buffered = true, .zeroLength = true});
    });
}

void CmTableColumn::ClearBufferIfOpen(CmTimeSpan keep, SmClearBuffer mode) {
    // Held across the check and the clearing, so that the column cannot be closed in between.
    // ClearBuffer takes the recursive lock again.
    const CmColumnLock lock(mData->lock);
    if (mOpenCount != 0) ClearBuffer(keep, mode);
}

void CmTableColumn::DropBufferedRecords() {
    const CmTableColumnSlices& slices = mData->slices;
    if (!slices.HasBufferedRecords()) return;
    try {
        // The slice may span committed records as well; they stay, because only buffered ones are
        // selected.
        RemoveRecordsInTimeSlice({slices.GetBufferedTimeSlice().GetBegin(), slices.GetLastAddedTimeSlice().GetEnd()},
                                 {.buffered = true});
    } catch (const CmError&) {
        // The records will count as committed after the repair.
    }
}

void CmTableColumn::RemoveOutdatedBufferedRecords(CmTimeStamp cutoff) {
    const CmColumnLock lock(mData->lock);
    CheckActive();
    // FindOutdatedSlices uses the first run and the buffered time slice, so it needs at least one
    // buffered record.
    if (!mData->slices.HasBufferedRecords()) return;
    const std::vector<CmTimeSlice> slices = FindOutdatedSlices(*mData, cutoff);
    if (!slices.empty()) RemoveRecords(slices, {.buffered = true});
}

CmTimeStamp CmTableColumn::RemoveOutdatedBufferedRecordsOnMaster(CmTimeStamp cutoff) {
    return mData->Run(NM_LOCATION, Trimming, [&]() NM_REQUIRES(ColumnLock) {
        if (mData->slices.IsEmpty()) return cutoff;
        RemoveOutdatedBufferedRecords(cutoff);
        // The other columns keep their records for as long as the block at the cutoff keeps its own.
        const CmIndexReader reader(mData->files);
        const CmCompoundTable& compound = mData->files.GetCompound();
        // The removal may have emptied the column, and the lookup below needs an entry. It comes
        // after the removal because that can delete or rewrite the block at the cutoff.
        if (compound.IsEmpty()) return cutoff;
        const CmTimeSlice block = compound.GetEntries()[compound.Find(cutoff)].times.GetSlice();
        // If the block runs from 100 to 190 and the cutoff is 150, the other columns are trimmed
        // only up to 100. A cutoff in a gap between blocks is returned unchanged.
        return block.Contains(cutoff) ? block.GetBegin() : cutoff;
    });
}

void CmTableColumn::RemoveOutdatedBufferedRecordsOnNonMaster(CmTimeStamp cutoff) {
    mData->Run(NM_LOCATION, Trimming, [&]() NM_REQUIRES(ColumnLock) {
        // A closed or empty column is skipped without an error.
        if (mOpenCount != 0 && !mData->slices.IsEmpty()) RemoveOutdatedBufferedRecords(cutoff);
    });
}

bool CmTableColumn::HasBufferedRecords() const {
    const CmColumnLock lock(mData->lock);
    return mOpenCount != 0 && mData->slices.HasBufferedRecords();
}

CmTimeSlice CmTableColumn::GetBufferedTimeSliceAt(CmTimeStamp time) const {
    const CmColumnLock lock(mData->lock);
    return mData->slices.FindBufferedTimeSlice(time);
}

void CmTableColumn::SetBufferTimeSpan(CmTimeSpan span) {
    const CmColumnLock lock(mData->lock);
    mData->slices.SetBufferTimeSpan(span);
}

void CmTableColumn::SwapTimeSliceList(CmTableColumnSlices& list) {
    const CmColumnLock lock(mData->lock);
    mData->slices.Swap(list);
}

void CmTableColumn::CommitState(CmTimeStamp time) {
    const CmColumnLock lock(mData->lock);
    const CmTimeStamp maximum(SmStampKind::Maximum);
    RemoveRecordsInTimeSlice({time, maximum}, {.buffered = true, .committed = true, .zeroLength = true});
    // Read only after the removal, since that can change which record is the last.
    const CmTimeSlice last = GetLastTimeSlice();
    const CmScopedWriteCursor cursor(*this);
    // If the last record is still 100 to 200, a `time` of 150 makes it run again, while 200 starts
    // a new sequence.
    if (last.IsValid() && time < last.GetEnd())
        cursor->ExtendRecord(maximum);
    else
        StartSequence(*cursor, time);
}

void CmTableColumn::AddEndRecord(CmTimeStamp time, CmWriteCursor& cursor) {
    const CmColumnLock lock(mData->lock);
    const CmTimeSlice last = mData->slices.GetLastAddedTimeSlice();
    // An empty slice is a sequence that is still running. After a record from 100 to 200, a `time`
    // of 150 adds nothing and 200 starts a sequence. A column without records gets one in any
    // case.
    if (last.IsValid() && (last.IsEmpty() || time < last.GetEnd())) return;
    StartSequence(cursor, time);
}

void CmTableColumn::AddMarkerRecord(CmTimeStamp time, std::uint64_t metaData) {
    const CmColumnLock lock(mData->lock);
    // The temporary cursor lives until the end of this statement, so it is open while the record
    // is added and closed right after.
    AddPoint(*CmScopedWriteCursor(*this), time, metaData, {.state = true, .keepFlags = true});
}

void CmTableColumn::RemoveInheritedSequence() {
    const CmColumnLock lock(mData->lock);
    if (GetNumberOfRecords(SmVisibility::IncludeBuffered) != 1) return;
    const CmTimeSlice only = mData->slices.GetLastAddedTimeSlice();
    // A sequence that has begun here has its start as its meta data.
    const std::uint64_t begin = CmScopedReadCursor(*this, SmVisibility::IncludeBuffered)->GetMetaData();
    // In a column of the kind State, a record that begins at 5000 ms with meta data 5000 began
    // here; with 3000 it was inherited. For other kinds the length alone decides.
    const bool isInherited =
        GetType() != SmColumnKind::State || begin != static_cast<std::uint64_t>(only.GetBegin().GetAsMilliseconds());
    // The limit of one millisecond also covers a sequence that AlignOpenRecord has stretched by
    // that much.
    if (isInherited && only.GetEnd() <= only.GetBegin() + CmTimeSpan::FromMilliseconds(1)) RemoveAllRecords();
}

bool CmTableColumn::EndOpenRecord(const CmTimeSlice& slice) {
    const CmColumnLock lock(mData->lock);
    if (!mData->slices.IsLastRecordOpen()) return false;
    const CmScopedWriteCursor cursor(*this);
    // This kind ignores `slice`, which is why EndOpenRecordNow can pass an empty one.
    if (GetType() == SmColumnKind::State)
        cursor->EndRunningSequence();
    else
        cursor->ExtendRecord(slice.GetEnd());
    return true;
}

void CmTableColumn::EndOpenRecordNow() {
    const CmColumnLock lock(mData->lock);
    if (mOpenCount != 0 && GetType() == SmColumnKind::State) EndOpenRecord({});
}

void CmTableColumn::AlignOpenRecord(const CmTimeSlice& slice, CmWriteCursor* cursor) {
    if (GetType() != SmColumnKind::CommitSequence) return;
    const CmColumnLock lock(mData->lock);
    if (!mData->slices.IsLastRecordOpen()) return;
    const CmTimeSlice open = mData->slices.GetLastAddedTimeSlice();
    CmTimeSlice target = slice.IsValid() ? slice : open;
    // With a sequence running from 100 ms, a slice from 50 to 300 just ends it at 300. A slice
    // from 50 to 100, or an invalid one, leaves no time. The sequence is then first stretched to
    // 101, because the removal below spares records of zero length and would only move a running
    // sequence.
    const bool leavesNoTime = target.GetEnd() == open.GetBegin();
    if (leavesNoTime) target.SetEnd(open.GetBegin() + CmTimeSpan::FromMilliseconds(1));

    // Declared outside the condition so that a cursor opened here stays open until the function
    // returns, through the removal too.
    std::optional<CmScopedWriteCursor> ownCursor;
    if (cursor == nullptr) cursor = &*ownCursor.emplace(*this);
    cursor->ExtendRecord(target.GetEnd());
    // A slice that is exactly the sequence's instant stands for one record of zero length, so the sequence stays.
    if (leavesNoTime && slice != open) RemoveRecordsInTimeSlice(target, {.buffered = true, .committed = true});
}

}  // namespace NmDatabase
