/*
 * Removes the records that lie inside given time slices from the block files, the index tables and
 * the runs of a column. The constructor only plans: it visits the affected secondary tables,
 * collects for each block the gaps that will arise and for each run what it loses, and checks both
 * plans against the files. Execute then cuts the blocks, shifts the entries in the tables by the
 * bytes removed before them, and corrects the runs. The order matters, since cutting a block can
 * still change the displacements that the tables use. Finally, a sequence at the edge of a state
 * column may be shortened.
 */
#include "Database/Column/Internal/RecordRemover.h"

#include <algorithm>
#include <iterator>

#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmFileError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr char RunsOutOfSync[] = "Time slice data out of synchronization!";
constexpr char IndexesOutOfSync[] = "Index files out of sync!";

}  // namespace

CmRecordRemover::CmRecordRemover(CmColumnData& data, std::span<const CmTimeSlice> slices, const SmRemoval& removal,
                                 SmIndexTrust trust)
    : mData(data), mFiles(data.files), mSlices(slices), mRemoval(removal), mTrust(trust) {
    // The span of the selected runs limits the search, so tables outside it need not be read. Runs
    // between them that are not selected are still visited, and Goes keeps their records.
    CmTimeSlice selected;
    for (const SmColumnSlice& run : data.slices.GetRuns())
        if (IsSelected(run)) selected = selected.Unite(run.GetSpan());
    // Expects at least one slice, and the slices in time order, because Goes searches them by
    // halving.
    const CmTimeSlice asked(slices.front().GetBegin(), slices.back().GetEnd());
    if (!selected.Overlaps(asked)) return;

    const CmIndexReader reader(mFiles);
    VisitTables({std::max(asked.GetBegin(), selected.GetBegin()), std::min(asked.GetEnd(), selected.GetEnd())});
    // Visit also makes plans for blocks and runs that lose nothing. They must go before CheckPlans
    // and CutBlocks, which take the first or last gap of each block.
    std::erase_if(mBlocks, [](const auto& each) { return each.second.gaps.empty(); });
    std::erase_if(mRuns, [](const auto& each) { return each.second.removed == 0; });
    CheckPlans();
}

// A record goes only if a single slice holds all of it. With slices 10 to 20 and 30 to 40, a
// record from 12 to 18 goes, and one from 15 to 25 stays. In a state column, records of zero
// length stay unless the removal asks for them.
bool CmRecordRemover::Goes(const CmTimeSlice& record, const SmColumnSlice& run) const {
    if (!IsSelected(run) || (record.IsEmpty() && IsStateColumn(mData.kind) && !mRemoval.zeroLength)) return false;
    const auto after = std::partition_point(mSlices.begin(), mSlices.end(), [&](const CmTimeSlice& slice) {
        return slice.GetBegin() <= record.GetBegin();
    });
    return after != mSlices.begin() && record.GetEnd() <= std::prev(after)->GetEnd();
}

void CmRecordRemover::VisitTables(const CmTimeSlice& span) {
    const std::vector<SmPrimaryEntry>& tables = mFiles.GetPrimary().GetEntries();
    const auto first = std::partition_point(tables.begin(), tables.end(), [&](const SmPrimaryEntry& entry) {
        return entry.times.GetEnd() < span.GetBegin();
    });
    // From here on, the two indexes enclose the tables that have been visited. RewriteTable is
    // called for exactly these.
    mTablesBegin = mTablesEnd = static_cast<std::size_t>(first - tables.begin());

    std::optional<std::uint32_t> firstBlock;
    std::uint32_t lastBlock = 0;
    for (; mTablesEnd != tables.size() && tables[mTablesEnd].times.GetBegin() <= span.GetEnd(); ++mTablesEnd) {
        const CmReadOpen<CmSecondaryTable> table = mFiles.ReadSecondary(mTablesEnd);
        for (const SmSecondaryEntry& record : table->GetEntries()) Visit(record);
        if (!firstBlock) firstBlock = table->GetEntries().front().blockNumber;
        lastBlock = table->GetEntries().back().blockNumber;
    }
    if (!firstBlock) return;
    // The plan of a block that loses records needs all its entries: the end offset, the kept time
    // span and the displacements depend on them. A block without gaps is not changed, so its rest
    // does not matter.
    if (!mBlocks[*firstBlock].gaps.empty()) VisitRestOfBlock(SmColumnEnd::First, *firstBlock);
    if (!mBlocks[lastBlock].gaps.empty()) VisitRestOfBlock(SmColumnEnd::Last, lastBlock);
}

// A block can continue in neighbouring tables. Visiting at least one of them also finds the new edge of a run.
void CmRecordRemover::VisitRestOfBlock(SmColumnEnd end, std::uint32_t block) {
    const bool backward = end == SmColumnEnd::First;
    while (backward ? mTablesBegin != 0 : mTablesEnd != mFiles.GetPrimary().GetEntries().size()) {
        // Tables before the span hold only records that stay. Reading them backward therefore adds
        // no gaps, and the gaps of a block remain in the order of their offsets.
        const CmReadOpen<CmSecondaryTable> table = mFiles.ReadSecondary(backward ? --mTablesBegin : mTablesEnd++);
        for (const SmSecondaryEntry& record : table->GetEntries()) Visit(record);
        if ((backward ? table->GetEntries().front() : table->GetEntries().back()).blockNumber != block) return;
    }
}

void CmRecordRemover::Visit(const SmSecondaryEntry& record) {
    const CmTimeSlice slice = record.times.GetSlice();
    if (!slice.IsValid()) mFiles.ThrowInconsistency(NM_LOCATION, RunsOutOfSync);
    const std::size_t runIndex = mData.slices.FindRun(slice);
    const SmColumnSlice& run = mData.slices.GetRuns()[runIndex];
    SmRunPlan& runPlan = mRuns[runIndex];
    SmBlockPlan& block = mBlocks[record.blockNumber];
    block.endOffset = std::max(block.endOffset, record.endOffset);

    if (!Goes(slice, run)) {
        block.kept = block.kept.Unite(slice);
        // Compared by time instead of taking the first and last visit, because tables can be
        // visited backward.
        if (!runPlan.firstKept.IsValid() || slice < runPlan.firstKept) runPlan.firstKept = slice;
        if (!runPlan.lastKept.IsValid() || runPlan.lastKept < slice) runPlan.lastKept = slice;
        return;
    }

    ++mRemovedRecords;
    ++runPlan.removed;
    runPlan.losesFirst |= slice == run.first;
    runPlan.losesLast |= slice == run.last;

    // Removed records must come in rising offsets without overlap, or the displacements would be
    // wrong.
    const std::uint32_t position = block.gaps.empty() ? 0 : block.gaps.back().last.endOffset;
    if (record.beginOffset < position || record.endOffset <= record.beginOffset)
        mFiles.ThrowInconsistency(NM_LOCATION, IndexesOutOfSync);
    // A record that directly follows the last gap extends it, and any other starts a new one. The
    // byte count starts with that of the gap before, so it is a running total. If 0 to 100 and 250
    // to 300 go, the gaps carry 100 and 150, and a record at 300 later moves to 150.
    if (block.gaps.empty() || record.beginOffset != position)
        block.gaps.push_back({record, record, block.gaps.empty() ? 0 : block.gaps.back().removedBytes});
    block.gaps.back().last = record;
    block.gaps.back().removedBytes += record.endOffset - record.beginOffset;
}

// Records lie in their file in time order. So if both ends of a gap are the records that the index claims, the gap
// holds nothing that was not asked for, however damaged the index may be.
void CmRecordRemover::CheckPlans() {
    for (const auto& each : mBlocks) {
        const SmBlockPlan& block = each.second;
        for (const SmGap& gap : block.gaps) {
            mFiles.VerifyRecord(gap.first);
            if (mFiles.VerifyRecord(gap.last).validDataSize != block.endOffset)
                mFiles.ThrowInconsistency(NM_LOCATION,
                                          "Secondary index file does not agree with the size of the block file!");
        }
        // The running total of the last gap equals the end offset only if every byte goes. That
        // contradicts a kept record. If nothing is kept and bytes are left over, as with 250 of
        // 300, they are searched for records that the index lost.
        const bool goesWhole = block.gaps.back().removedBytes == block.endOffset;
        if (block.kept.IsValid() ? goesWhole : !goesWhole && HidesRecords(each.first, block))
            mFiles.ThrowInconsistency(NM_LOCATION, IndexesOutOfSync);
    }
    for (const auto& each : mRuns) {
        const SmRunPlan& plan = each.second;
        const std::uint64_t records = mData.slices.GetRuns()[each.first].records;
        // A run survives if a kept record was seen or if one of its edges stays. It must then keep
        // at least one record by its own count, and a lost edge needs a kept record to replace it.
        // A run that does not survive must lose exactly as many records as it counts.
        const bool survives = plan.firstKept.IsValid() || !plan.losesFirst || !plan.losesLast;
        const bool lacksEdge = (plan.losesFirst || plan.losesLast) && !plan.firstKept.IsValid();
        if (survives ? plan.removed >= records || lacksEdge : plan.removed != records)
            mFiles.ThrowInconsistency(NM_LOCATION, RunsOutOfSync);
    }
}

// A block that loses its last record is deleted, also if it has parts that no index entry covers. After a repair those
// are known to be damaged. Before, the index may have lost the records that are there.
bool CmRecordRemover::HidesRecords(std::uint32_t number, const SmBlockPlan& block) const {
    if (mTrust == SmIndexTrust::Repaired) return false;
    std::uint32_t position = 0;
    // Only the areas before the gaps are scanned. Nothing is kept in such a block, so the last gap
    // reaches its end offset.
    for (const SmGap& gap : block.gaps) {
        if (position < gap.first.beginOffset &&
            !mFiles.GetBlock(number)->Scan({position, gap.first.beginOffset}).records.empty())
            return true;
        position = gap.last.endOffset;
    }
    return false;
}

// In a state column, a sequence that reaches into the slice from its end loses the part that lies inside.
std::optional<CmRecordRemover::SmRestamp> CmRecordRemover::FindRestamp() const {
    const std::vector<SmColumnSlice>& runs = mData.slices.GetRuns();
    if (!IsStateColumn(mData.kind) || runs.empty()) return std::nullopt;
    const CmTimeStamp begin = mSlices.front().GetBegin(), end = mSlices.back().GetEnd();
    const auto beginsInside = [&](const CmTimeSlice& record) {
        return begin <= record.GetBegin() && record.GetBegin() < end;
    };

    // An open last record that began inside the slices is moved to their end, with zero length.
    // For slices from 100 to 200, one that began at 150 becomes 200 to 200.
    if (!mRemoval.zeroLength && mData.slices.IsLastRecordOpen() && IsSelected(runs.back()) &&
        beginsInside(runs.back().last))
        return SmRestamp{SmColumnEnd::Last, {end, end}};
    // For the same slices, a first sequence from 150 to 260 becomes 200 to 260. Goes has kept it,
    // because it ends outside.
    const CmTimeSlice& first = runs.front().first;
    if (IsSelected(runs.front()) && beginsInside(first) && end < first.GetEnd())
        return SmRestamp{SmColumnEnd::First, {end, first.GetEnd()}};
    return std::nullopt;
}

// The block files are changed before the secondary tables. After a crash in between, the repair finds the tables that
// no longer match their blocks and rebuilds them.
void CmRecordRemover::Execute() {
    if (RemovesRecords()) {
        CutBlocks();
        std::uint64_t removed = 0;
        // Backward, so that erasing a primary entry does not move those that are still to come.
        for (std::size_t index = mTablesEnd; index-- != mTablesBegin;) removed += RewriteTable(index);
        // The tables are rewritten by offset, while the plan counted by time. Both must arrive at
        // the same number of records.
        if (removed != mRemovedRecords) mFiles.ThrowInconsistency(NM_LOCATION, IndexesOutOfSync);
        UpdateRuns();
        mData.UpdateTimeRange();
    }
    // Also needed if no record goes, since the slices may cover only a part of a sequence. It
    // looks at the runs as UpdateRuns left them.
    if (const std::optional<SmRestamp> restamp = FindRestamp()) mData.Restamp(restamp->end, restamp->slice);
}

void CmRecordRemover::CutBlocks() {
    CmCompoundTable& compound = mFiles.GetCompound();
    std::vector<SmByteRange> ranges;
    for (auto& each : mBlocks) {
        SmBlockPlan& block = each.second;
        const SmCompoundEntry* const entry = compound.FindBlockOf(block.gaps.front().first);
        if (entry == nullptr) mFiles.ThrowInconsistency(NM_LOCATION, IndexesOutOfSync);
        ranges.clear();
        for (const SmGap& gap : block.gaps) ranges.push_back({gap.first.beginOffset, gap.last.endOffset});
        // If no record stays, the whole block goes, including the bytes between the gaps that no
        // entry covers.
        if (!block.kept.IsValid()) ranges = {{0, block.endOffset}};
        std::uint32_t validSize = 0;
        try {
            validSize = mFiles.GetBlock(each.first)->RemoveRecords(block.endOffset, ranges);
        } catch (const CmError& error) {
            const auto* const failure = NmError::FindCause<CmFileError>(error);
            if (failure == nullptr || failure->GetErrorCode() != CmFileError::ReadFile) throw;
            // The disk cannot read a record that stays, so the block cannot be rewritten without it. The records that
            // go are only taken out of the indexes.
            CmDatabaseStorage::DeleteFileIfExists(mData.bank.GetDirectory(),
                                                  GetBlockFileName(each.first) + TemporaryBlockSuffix);
            // Without a rewrite, only a gap at the end can be cut off. With an end offset of 1000
            // and gaps at 200 to 300 and 900 to 1000, the valid size becomes 900. With the first
            // gap alone it stays 1000. The totals become 0, so that RewriteTable does not shift
            // the records that stay where they are.
            const SmGap& last = block.gaps.back();
            validSize = last.last.endOffset == block.endOffset ? last.first.beginOffset : block.endOffset;
            for (SmGap& gap : block.gaps) gap.removedBytes = 0;
        }
        compound.UpdateBlock(*entry, validSize, block.kept);
    }
}

std::uint32_t CmRecordRemover::RewriteTable(std::size_t primaryIndex) {
    const CmReadOpen<CmSecondaryTable> table = mFiles.ReadSecondary(primaryIndex);
    std::vector<SmSecondaryEntry> kept;
    kept.reserve(table->GetEntries().size());
    for (SmSecondaryEntry record : table->GetEntries()) {
        if (const auto block = mBlocks.find(record.blockNumber); block != mBlocks.end()) {
            const std::vector<SmGap>& gaps = block->second.gaps;
            // Finds the first gap that ends behind the record's begin. If it also begins at or
            // before the record, the record lies in it and goes. Otherwise the gap before it tells
            // how many bytes were removed ahead of the record.
            const auto next = std::partition_point(
                gaps.begin(), gaps.end(), [&](const SmGap& gap) { return gap.last.endOffset <= record.beginOffset; });
            if (next != gaps.end() && next->first.beginOffset <= record.beginOffset) continue;
            const std::uint32_t displacement = next == gaps.begin() ? 0 : std::prev(next)->removedBytes;
            record.beginOffset -= displacement;
            record.endOffset -= displacement;
        }
        kept.push_back(record);
    }
    // A table that neither loses nor shifts an entry is not written.
    if (kept == table->GetEntries()) return 0;

    const auto removed = static_cast<std::uint32_t>(table->GetEntries().size() - kept.size());
    const CmTimeSlice slice =
        kept.empty() ? CmTimeSlice() : CmTimeSlice(kept.front().times.GetBegin(), kept.back().times.GetEnd());
    // The slice must be valid exactly if entries remain. Kept entries with an invalid slice are
    // out of time order.
    if (slice.IsValid() == kept.empty()) mFiles.ThrowInconsistency(NM_LOCATION, RunsOutOfSync);
    CmWriteOpen<CmSecondaryTable> writer = mFiles.WriteSecondary(table->GetNumber());
    writer->ReplaceEntries(std::move(kept));
    writer.Close();
    mFiles.GetPrimary().UpdateEntry(primaryIndex, slice, removed);
    return removed;
}

void CmRecordRemover::UpdateRuns() {
    for (const auto& each : mRuns) {
        const SmRunPlan& plan = each.second;
        SmColumnSlice& run = mData.slices.GetRun(each.first);
        run.records -= plan.removed;
        // If nothing was kept, the edges become invalid and the count reaches 0. CheckPlans has
        // made sure that the two agree.
        if (plan.losesFirst) run.first = plan.firstKept;
        if (plan.losesLast) run.last = plan.lastKept;
        std::erase_if(run.hashes, [&](const CmRecordHashes& hashes) {
            return Goes({hashes.front().first.GetBegin(), hashes.back().first.GetEnd()}, run);
        });
    }
    // Runs are dropped only after the loop, because the plans refer to them by index.
    mData.slices.DropEmptyRuns();
}

}  // namespace NmDatabase
