#include "Database/Column/Internal/RecordAppender.h"

#include <algorithm>
#include <vector>

using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {

void CmRecordAppender::Append(const CmRecord& record) {
    const CmTimeSlice slice = record.GetTimeSlice();
    TakeLastFiles();
    // Dropping a part of what waits for an event rewrites its files, so they hold no large earlier recording.
    constexpr std::uint32_t mostToRewrite = 16384;
    const bool startsFiles = mBlock && mBlock->GetDataSize() > mostToRewrite && mData.slices.IsNextRecordFirstToWait();
    if (startsFiles || !mBlock || IsBlockFull(record.GetTotalSize())) StartBlock(slice);
    if (startsFiles || !mSecondary || mSecondary->GetEntries().size() > CmSecondaryTable::Capacity)
        StartSecondary(slice);

    const SmSecondaryEntry entry = mBlock->AddRecord(record);
    ++mRecordsInBlock;
    mSecondary->AddRecord(entry);
    mFiles.GetCompound().AddRecord(entry);
    mFiles.GetPrimary().AddRecord(slice);
    mData.bank.AddTimeSlice(slice);
}

void CmRecordAppender::TakeLastFiles() {
    if (mSecondary) return;
    const std::vector<SmPrimaryEntry>& tables = mFiles.GetPrimary().GetEntries();
    const std::vector<SmCompoundEntry>& blocks = mFiles.GetCompound().GetEntries();
    if (tables.empty() != blocks.empty())
        mFiles.ThrowInconsistency(NM_LOCATION, "Primary table and compound table out of sync!");
    if (tables.empty()) return;

    // Opening the block discards everything beyond its valid size, so the indexes and the file must agree on it.
    const CmReadOpen<CmSecondaryTable> secondary = mFiles.ReadSecondary(tables.size() - 1);
    const SmSecondaryEntry& last = secondary->GetEntries().back();
    if (last.blockNumber != blocks.back().blockNumber || last.endOffset != blocks.back().validDataSize)
        mFiles.ThrowInconsistency(NM_LOCATION, "Secondary index file does not agree with the size of the block file!");
    mFiles.VerifyRecord(last);

    mSecondary = mFiles.WriteSecondary(secondary->GetNumber());
    // A block whose end is damaged is left alone, because what lies there may be saved another day.
    const auto isIntact = [&] {
        const CmReadOpen<CmBlock> block = mFiles.ReadBlock(last.blockNumber);
        return block->Check(last) == SmEntryCheck::Matches && block->CanBeContinued(last.endOffset);
    };
    if (isIntact()) mBlock = mFiles.WriteBlock(blocks.back());
}

bool CmRecordAppender::IsBlockFull(std::uint64_t recordSize) const {
    const std::uint64_t maxBytes = std::min(mData.settings.maxBytesInBlockFile, CmBlock::MaxDataSize);
    return mBlock->GetDataSize() + recordSize > maxBytes || mRecordsInBlock >= mData.settings.maxRecordsInBlockFile;
}

void CmRecordAppender::StartBlock(const CmTimeSlice& slice) {
    CloseBlock();
    mData.bank.CheckForLostRecords();
    mRecordsInBlock = 0;
    // A file that is missing from the index may still hold records. An empty one was left by a crash.
    mFiles.GetCompound().AddBlock(slice, [this](std::uint32_t number) {
        return !mData.bank.BlockFileExists(number) || mData.bank.GetBlockFileSize(number) == 0;
    });
    mBlock = mFiles.WriteBlock(mFiles.GetCompound().GetEntries().back());
    if (mWritesInBatches) mBlock->BeginBatches();
}

void CmRecordAppender::StartSecondary(const CmTimeSlice& slice) {
    mSecondary.Close();
    mSecondary = mFiles.WriteSecondary(mFiles.GetPrimary().AddEntry(slice));
    if (!mSecondary->IsEmpty()) mFiles.ThrowInconsistency(NM_LOCATION, "Index files out of sync!");
}

void CmRecordAppender::CloseBlock() {
    if (mBlock) mBlock->Flush();
    mBlock.Close();
}

void CmRecordAppender::Close() {
    CloseBlock();
    mSecondary.Close();
    mIndexes.Close();
}

}  // namespace NmDatabase
