#include "Database/Column/Internal/ColumnRepair.h"

#include <algorithm>
#include <list>
#include <map>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "Database/Blocks/FileNames.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

// The inventory takes the first ten percent. The rest is divided by the expected cost of the other three phases.
constexpr double InventoryShare = 10;
constexpr double SizeWeight = 0.5, TableWeight = 1, PartialScanWeight = 5, BlockScanWeight = 20;
constexpr double SmallestCount = 0.1;

enum class SmPassResult { Done, Cancelled, Restart };

class CmRepairPass {
public:
    CmRepairPass(CmColumnData& data, SmRepairInfo& info, SmRepairDepth depth)
        : mData(data), mBank(data.bank), mFiles(data.files), mInfo(info), mDepth(depth) {}

    SmPassResult Run();

private:
    struct SmBlock {
        void Add(const SmSecondaryEntry& record) {
            slice = slice.Unite(record.times.GetSlice());
            endOffset = std::max(endOffset, record.endOffset);
        }

        std::uint32_t fileSize = 0;
        std::vector<SmByteRange> indexed;
        CmTimeSlice slice;
        std::uint32_t endOffset = 0;
    };
    // A secondary table of the repaired column: one that is kept, or a new one for records that the scan has found.
    struct SmTable {
        std::uint32_t number;
        CmTimeSlice slice;
        std::size_t records;
        const SmScannedRecord* scanned = nullptr;
    };

    // Does one phase, and returns false if the repair was cancelled.
    template <class Items, class Step>
    bool ForEach(Items& items, double share, const Step& step);

    void BeginChange();
    void TakeInventory(const std::string& name);
    void RecoverTemporaryBlock(const std::string& name);
    void CheckTable(std::uint32_t number);
    bool Fits(const std::vector<SmSecondaryEntry>& records);
    void ScanBlock(std::uint32_t number, SmBlock& block);
    void ArrangeTables();
    std::vector<std::uint32_t> ArrangeBlocks();
    void DeleteOverlappingBlocks(const std::vector<std::uint32_t>& numbers);
    void WriteIndexes();

    CmColumnData& mData;
    CmColumnBank& mBank;
    CmColumnFiles& mFiles;
    SmRepairInfo& mInfo;
    const SmRepairDepth mDepth;
    double mProgress = 0;
    bool mChanging = false;

    std::map<std::uint32_t, SmBlock> mBlocks;
    std::set<std::uint32_t> mTableFiles;
    std::vector<SmScannedRecord> mScanned;
    std::vector<SmTable> mTables;
    std::vector<SmCompoundEntry> mCompound;
};

SmPassResult CmRepairPass::Run() {
    mInfo.SetRepairRunning();
    mBank.CreateDirectoryIfMissing();
    std::list<NmFile::CmFile> files;
    CmDatabaseStorage::ListFiles(mBank.GetDirectory(), files);
    if (!ForEach(files, InventoryShare, [&](const NmFile::CmFile& file) { TakeInventory(file.GetName()); }))
        return SmPassResult::Cancelled;

    const double blocks = std::max(static_cast<double>(mBlocks.size()), SmallestCount);
    const double sizes = SizeWeight * blocks;
    const double tables = TableWeight * std::max(static_cast<double>(mTableFiles.size()), SmallestCount);
    const double scan = mTableFiles.empty() ? BlockScanWeight * blocks : PartialScanWeight;
    const double unit = (100 - InventoryShare) / (sizes + tables + scan);
    const auto measure = [&](auto& block) {
        block.second.fileSize =
            static_cast<std::uint32_t>(std::min(mBank.GetBlockFileSize(block.first), CmBlock::MaxDataSize));
    };
    if (!ForEach(mBlocks, sizes * unit, measure) ||
        !ForEach(mTableFiles, tables * unit, [&](std::uint32_t number) { CheckTable(number); }) ||
        !ForEach(mBlocks, scan * unit, [&](auto& block) { ScanBlock(block.first, block.second); }))
        return SmPassResult::Cancelled;

    mFiles.GetPrimary().Delete();
    ArrangeTables();
    if (const std::vector<std::uint32_t> overlapping = ArrangeBlocks(); !overlapping.empty()) {
        DeleteOverlappingBlocks(overlapping);
        return SmPassResult::Restart;
    }
    WriteIndexes();
    return SmPassResult::Done;
}

template <class Items, class Step>
bool CmRepairPass::ForEach(Items& items, double share, const Step& step) {
    for (auto& item : items) {
        if (mInfo.IsStopRequested()) return false;
        step(item);
        mInfo.AddRepairProgress(share / static_cast<double>(items.size()));
    }
    mProgress += share;
    mInfo.SetRepairProgress(mProgress);
    return !mInfo.IsStopRequested();
}

void CmRepairPass::BeginChange() {
    if (mChanging) return;
    mBank.BeginChange();
    mFiles.GetPrimary().Delete();
    mChanging = true;
}

void CmRepairPass::TakeInventory(const std::string& name) {
    if (const auto block = ParseBlockFileName(name); block && name == GetBlockFileName(*block)) {
        mBlocks.try_emplace(*block);
    } else if (const auto table = ParseSecondaryIndexFileName(name);
               table && name == GetSecondaryIndexFileName(*table)) {
        if (mDepth == SmRepairDepth::Full) {
            BeginChange();
            mBank.DeleteSecondaryTable(mBank, *table);
        } else {
            mTableFiles.insert(*table);
        }
    } else if (name.ends_with(TemporaryBlockSuffix)) {
        RecoverTemporaryBlock(name);
    }
}

// A compaction writes a temporary copy of the block file, and replaces the original once the copy is complete. If the
// original still exists, the copy may be incomplete.
void CmRepairPass::RecoverTemporaryBlock(const std::string& name) {
    const std::string blockName = name.substr(0, name.rfind(TemporaryBlockSuffix));
    const std::optional<std::uint32_t> block = ParseBlockFileName(blockName);
    if (!block || blockName != GetBlockFileName(*block)) return;
    BeginChange();
    if (mBank.GetBlockFileState(*block) == NmFile::SmFileState::Missing) {
        RetryWithDelay([&] { CmDatabaseStorage::RenameFile(mBank.GetDirectory(), name, blockName); });
        mBlocks.try_emplace(*block);
    } else {
        CmDatabaseStorage::DeleteFileWithRetry(NmFile::CmFile(mBank.GetPath(), name));
    }
}

void CmRepairPass::CheckTable(std::uint32_t number) {
    const auto table = std::make_shared<CmSecondaryTable>(mBank, number, mBank, mData.settings);
    CmReadOpen<CmSecondaryTable> open;
    try {
        open = CmReadOpen<CmSecondaryTable>(table);
    } catch (const CmError&) {
        // After a crash, the last secondary table is always marked as open and cannot be loaded. The scan of the block
        // files finds its records.
    }
    const std::vector<SmSecondaryEntry>& records = table->GetEntries();
    if (!open || !Fits(records)) {
        open = {};
        BeginChange();
        return table->Delete();
    }

    mTables.push_back({number, {records.front().times.GetBegin(), records.back().times.GetEnd()}, records.size()});
    for (const SmSecondaryEntry& record : records) {
        SmBlock& block = mBlocks[record.blockNumber];
        block.Add(record);
        if (!block.indexed.empty() && block.indexed.back().end == record.beginOffset)
            block.indexed.back().end = record.endOffset;
        else
            block.indexed.push_back({record.beginOffset, record.endOffset});
    }
}

// The entries must be in order, and each stretch of neighbours in a block must begin and end with the right record.
// That also finds offsets from before a compaction.
bool CmRepairPass::Fits(const std::vector<SmSecondaryEntry>& records) {
    const auto areNeighbours = [](const SmSecondaryEntry& a, const SmSecondaryEntry& b) {
        return a.blockNumber == b.blockNumber && a.endOffset == b.beginOffset;
    };
    for (std::size_t first = 0, index = 0; index != records.size(); ++index) {
        const SmSecondaryEntry& record = records[index];
        const bool isLast = index + 1 == records.size();
        if (!record.times.GetSlice().IsValid() || record.beginOffset >= record.endOffset) return false;
        if (!isLast && records[index + 1].times.GetBegin() < record.times.GetEnd()) return false;
        if (!isLast && areNeighbours(record, records[index + 1])) continue;

        if (!mBlocks.contains(record.blockNumber)) return false;
        const CmReadOpen<CmBlock> block(mFiles.GetBlock(record.blockNumber), record.endOffset);
        if (!block->HoldsRecord(records[first]) || !block->HoldsRecord(record)) return false;
        first = index + 1;
    }
    return true;
}

void CmRepairPass::ScanBlock(std::uint32_t number, SmBlock& block) {
    std::sort(block.indexed.begin(), block.indexed.end(),
              [](const SmByteRange& a, const SmByteRange& b) { return a.begin < b.begin; });
    block.indexed.push_back({block.fileSize, block.fileSize});
    const std::size_t known = mScanned.size();
    std::uint32_t position = 0;
    for (const SmByteRange& range : block.indexed) {
        if (range.begin < position)
            ThrowInconsistency(
                NM_LOCATION,
                "Overlapping allocation units found! Block area is referenced by more than one seconday element!");
        if (position < range.begin) mFiles.GetBlock(number)->Scan({position, range.begin}, mScanned);
        position = range.end;
    }
    for (const SmScannedRecord& record : std::span(mScanned).subspan(known)) block.Add(record);
}

// Groups the scanned records into new tables, and puts those and the kept ones in time order.
void CmRepairPass::ArrangeTables() {
    std::vector<SmTable> kept = std::exchange(mTables, {});
    std::sort(kept.begin(), kept.end(), [](const SmTable& a, const SmTable& b) { return a.slice < b.slice; });
    std::sort(mScanned.begin(), mScanned.end(), [](const SmScannedRecord& a, const SmScannedRecord& b) {
        return a.times.GetSlice() < b.times.GetSlice();
    });
    std::set<std::uint32_t> keptNumbers;
    for (const SmTable& table : kept) keptNumbers.insert(table.number);
    std::uint32_t nextNumber = keptNumbers.empty() ? 0 : *keptNumbers.rbegin() + 1;

    auto table = kept.begin();
    auto record = mScanned.begin();
    while (table != kept.end() || record != mScanned.end()) {
        const bool takeTable =
            record == mScanned.end() || (table != kept.end() && table->slice < record->times.GetSlice());
        const CmTimeSlice slice = takeTable ? table->slice : record->times.GetSlice();
        if (!mTables.empty() && slice.GetBegin() < mTables.back().slice.GetEnd())
            ThrowInconsistency(NM_LOCATION, "Found overlapping records!");
        if (takeTable) {
            mTables.push_back(*table++);
            continue;
        }
        if (mTables.empty() || mTables.back().scanned == nullptr ||
            mTables.back().records == CmSecondaryTable::Capacity) {
            while (keptNumbers.contains(nextNumber)) ++nextNumber;  // The numbers may have wrapped.
            mTables.push_back({nextNumber++, slice, 0, &*record});
        }
        mTables.back().slice.SetEnd(slice.GetEnd());
        ++mTables.back().records;
        ++record;
    }
}

// Puts the blocks that have records in time order, and returns those that overlap an earlier one.
std::vector<std::uint32_t> CmRepairPass::ArrangeBlocks() {
    std::vector<SmCompoundEntry> blocks;
    for (const auto& each : mBlocks)
        if (each.second.slice.IsValid())
            blocks.push_back({each.first, each.second.endOffset, SmIndexTimes::Of(each.second.slice)});
    std::stable_sort(blocks.begin(), blocks.end(), [](const SmCompoundEntry& a, const SmCompoundEntry& b) {
        return a.times.GetSlice() < b.times.GetSlice();
    });

    std::vector<std::uint32_t> overlapping;
    for (const SmCompoundEntry& block : blocks) {
        if (!mCompound.empty() && (block.times.GetBegin() < mCompound.back().times.GetEnd() ||
                                   block.times.GetBegin() == mCompound.back().times.GetBegin()))
            overlapping.push_back(block.blockNumber);
        else
            mCompound.push_back(block);
    }
    return overlapping;
}

void CmRepairPass::DeleteOverlappingBlocks(const std::vector<std::uint32_t>& numbers) {
    if (mDepth != SmRepairDepth::Full) ThrowInconsistency(NM_LOCATION, "Found overlapping blocks!");
    bool deletedAny = false;
    for (const std::uint32_t number : numbers) {
        try {
            mFiles.GetBlock(number)->Delete();
            deletedAny = true;
        } catch (const CmError&) {
            // The next pass of the repair finds the block again and retries.
        }
    }
    if (!deletedAny) ThrowInconsistency(NM_LOCATION, "Found overlapping blocks, but none could be deleted!");
}

void CmRepairPass::WriteIndexes() {
    mFiles.GetCompound().Delete();
    CmIndexWriter indexes(mFiles);
    for (const SmTable& table : mTables) {
        mFiles.GetPrimary().AddEntryWithNumber(table.slice, static_cast<std::uint32_t>(table.records), table.number);
        if (table.scanned == nullptr) continue;
        CmWriteOpen<CmSecondaryTable> secondary = mFiles.WriteSecondary(table.number);
        secondary->ReplaceEntries({table.scanned, table.scanned + table.records});
        secondary.Close();
    }
    for (const SmCompoundEntry& block : mCompound)
        mFiles.GetCompound().AddBlockWithNumber(block.blockNumber, block.times.GetSlice(), block.validDataSize);
    mData.UpdateTimeRange();
    indexes.Close();
    mBank.ReportResize(mBank.GetSize(), mBank.GetDirectorySize());
}

}  // namespace

void DoRepair(CmColumnData& data, SmRepairInfo& repairInfo, SmRepairDepth depth) {
    try {
        while (CmRepairPass(data, repairInfo, depth).Run() == SmPassResult::Restart) {
        }
        repairInfo.SetRepairFinished();
        if (repairInfo.IsStopRequested()) NM_THROW(CmError, "Operation was cancelled!");
    } catch (const CmError&) {
        // The repair that is still needed will measure the column again.
        if (CmTableColumn::NeedsRepair(data.bank, data.settings)) {
            data.bank.ReleaseAllSpace();
            data.bank.ClearTimeSlice();
        }
        throw;
    }
}

}  // namespace NmDatabase
