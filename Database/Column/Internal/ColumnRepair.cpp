#include "Database/Column/Internal/ColumnRepair.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <list>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/Blocks/FileNames.h"
#include "Database/Column/Internal/RecordOrder.h"
#include "Database/Column/TableColumn.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/Clock/Clock.h"
#include "Primitives/Thread/Deadline.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// The inventory takes the first ten percent. The rest is divided by the expected cost of the other three phases.
constexpr double InventoryShare = 10;
constexpr double SizeWeight = 0.5, TableWeight = 1, PartialScanWeight = 5, BlockScanWeight = 20;
constexpr double SmallestCount = 0.1;

// A new record is refused unless it follows the last one, so one damaged end time in the future would stop the
// recording. Unlike the clock of a camera that is ahead, it makes the record much longer than a group of pictures.
constexpr CmTimeSpan IgnoredClockError = CmTimeSpan::FromSeconds(60), LongestGroup = IgnoredClockError;

enum class SmPassResult { Done, Cancelled, NeedsFullRepair };

class CmRepairPass {
public:
    CmRepairPass(CmColumnData& data, SmRepairInfo& info, SmRepairDepth depth, SmUnsavedIndexes unsaved)
        : mData(data), mBank(data.bank), mFiles(data.files), mInfo(info), mDepth(depth), mUnsaved(unsaved) {}

    // Finds the records. If it returns Done, Save stores the indexes.
    SmPassResult Find();
    bool HasUnreadableBytes() const { return mHasUnreadableBytes; }
    bool LosesAll() const { return mLosesAll; }
    std::size_t CountRecords() const;
    void Save() NM_REQUIRES(ColumnLock);

private:
    struct SmBlock {
        void Add(const SmSecondaryEntry& record) {
            slice = slice.Unite(record.times.GetSlice());
            endOffset = std::max(endOffset, record.endOffset);
        }

        std::uint32_t fileSize = 0;
        std::uint32_t usedEnd = 0;  // All bytes behind it are zero.
        std::vector<SmByteRange> indexed;
        // Only records that go into the indexes count.
        CmTimeSlice slice;
        std::uint32_t endOffset = 0;
    };
    // A secondary table of the repaired column: one that is kept, or a new one for some of the records in mRecords.
    struct SmTable {
        std::uint32_t number;
        CmTimeSlice slice;
        std::size_t records;
        const SmSecondaryEntry* first = nullptr;  // Null if the table is kept.
    };

    // Does one phase, and returns false if the repair was cancelled.
    template <class Items, class Step>
    bool ForEach(Items& items, double share, const Step& step);

    void BeginChange();
    void TakeInventory(const std::string& name);
    void RecoverTemporaryBlock(const std::string& name);
    void CheckTable(std::uint32_t number);
    bool Fits(const std::vector<SmSecondaryEntry>& records);
    SmEntryCheck CheckEntry(const SmSecondaryEntry& entry);
    void DropDuplicates();
    void ScanBlock(std::uint32_t number, SmBlock& block);
    void DropRecordsInsideTables();
    void DropRecordInTheFuture();
    bool ArrangeTables();
    bool ArrangeBlocks();
    void CutBlocks();
    void WriteIndexes() NM_REQUIRES(ColumnLock);
    void RememberIndexes() NM_REQUIRES(ColumnLock);
    void ReportDamages();
    [[noreturn]] void ThrowUnreadable() const {
        mFiles.ThrowInconsistency(NM_LOCATION, "The block files cannot be read!");
    }

    CmColumnData& mData;
    CmColumnBank& mBank;
    CmColumnFiles& mFiles;
    SmRepairInfo& mInfo;
    const SmRepairDepth mDepth;
    const SmUnsavedIndexes mUnsaved;
    double mProgress = 0;
    bool mChanging = false;
    bool mHasConflict = false;
    bool mHasUnreadableBytes = false;
    bool mLosesAll = false;

    std::map<std::uint32_t, SmBlock> mBlocks;
    std::set<std::uint32_t> mTableFiles;
    CmReadOpen<CmBlock> mCheckedBlock;
    // The records that no kept table describes.
    std::vector<SmSecondaryEntry> mRecords;
    std::vector<SmSecondaryEntry> mDropped;
    std::vector<std::pair<std::uint32_t, SmByteRange>> mDamages;  // With the number of the block.
    std::vector<SmTable> mTables;
    std::vector<SmCompoundEntry> mCompound;
};

SmPassResult CmRepairPass::Find() {
    mInfo.SetRepairRunning();
    if (mBank.IsWritable()) mBank.CreateDirectoryIfMissing();
    std::list<NmFile::CmFile> files;
    try {
        CmDatabaseStorage::ListFiles(mBank.GetDirectory(), files);
    } catch (const CmError& error) {
        // Another process that splits the table deletes its empty columns.
        const auto* const cause = NmError::FindCause<NmError::CmSystemError>(error);
        if (mBank.IsWritable() || cause == nullptr || cause->GetErrorCode() != ENOENT) throw;
    }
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
        !ForEach(mTableFiles, tables * unit, [&](std::uint32_t number) { CheckTable(number); }))
        return SmPassResult::Cancelled;
    mCheckedBlock = {};
    DropDuplicates();
    if (!ForEach(mBlocks, scan * unit, [&](auto& block) { ScanBlock(block.first, block.second); }))
        return SmPassResult::Cancelled;

    DropContradictions(mRecords, mDropped);
    DropRecordsInsideTables();
    DropRecordInTheFuture();
    if (mHasConflict || !ArrangeTables() || !ArrangeBlocks()) return SmPassResult::NeedsFullRepair;
    // Of all columns, only that of the recorded periods can be made again by the table.
    mLosesAll = mHasUnreadableBytes && mCompound.empty() && mData.kind != SmColumnKind::CommitSequence;
    // A table is played without one of its smaller columns, but not without its media, or if it has nothing else.
    const bool canBePlayed =
        !mLosesAll || (mData.kind != SmColumnKind::Master && mData.owner.GetReferenceTime() > CmTimeStamp());
    if (!canBePlayed || (mHasUnreadableBytes && mInfo.GetUnreadable() == SmUnreadable::Fail)) ThrowUnreadable();
    return SmPassResult::Done;
}

std::size_t CmRepairPass::CountRecords() const {
    std::size_t count = 0;
    for (const SmTable& table : mTables) count += table.records;
    return count;
}

void CmRepairPass::Save() {
    try {
        if (mLosesAll && mBank.IsWritable()) ThrowUnreadable();  // The disk may come back.
        mBank.IsWritable() ? WriteIndexes() : RememberIndexes();
    } catch (const CmError& error) {
        if (mUnsaved == SmUnsavedIndexes::Fail) throw;
        RememberIndexes();
        mData.SetFatalError(NM_LOCATION, "The repaired indexes cannot be stored!", error);
    }
    ReportDamages();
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
        mTableFiles.insert(*table);
    } else if (name.ends_with(TemporaryBlockSuffix) && mBank.IsWritable()) {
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
    if (mDepth == SmRepairDepth::Normal) {
        const auto table = std::make_shared<CmSecondaryTable>(mBank, number, mData.settings);
        CmReadOpen<CmSecondaryTable> open;
        try {
            open = CmReadOpen<CmSecondaryTable>(table);
        } catch (const CmError&) {
            // After a crash, the last secondary table is always marked as open and cannot be loaded.
        }
        const std::vector<SmSecondaryEntry>& records = table->GetEntries();
        if (open && Fits(records)) {
            mTables.push_back(
                {number, {records.front().times.GetBegin(), records.back().times.GetEnd()}, records.size()});
            for (const SmSecondaryEntry& record : records) {
                SmBlock& block = mBlocks[record.blockNumber];
                block.Add(record);
                if (!block.indexed.empty() && block.indexed.back().end == record.beginOffset)
                    block.indexed.back().end = record.endOffset;
                else
                    block.indexed.push_back({record.beginOffset, record.endOffset});
            }
            return;
        }
    }
    for (const SmSecondaryEntry& record : CmSecondaryIndexFile(mBank, mData.settings, number).Salvage())
        if (CheckEntry(record) != SmEntryCheck::Differs) mRecords.push_back(record);
}

// The entries must be in order, and each stretch of neighbours in a block must begin and end with the right record.
// That also finds offsets from before a compaction.
bool CmRepairPass::Fits(const std::vector<SmSecondaryEntry>& records) {
    const auto areNeighbours = [](const SmSecondaryEntry& a, const SmSecondaryEntry& b) {
        return a.blockNumber == b.blockNumber && a.endOffset == b.beginOffset;
    };
    if (!AreInOrder(records)) return false;
    for (std::size_t first = 0, index = 0; index != records.size(); ++index) {
        if (index + 1 != records.size() && areNeighbours(records[index], records[index + 1])) continue;
        if (CheckEntry(records[first]) == SmEntryCheck::Differs || CheckEntry(records[index]) == SmEntryCheck::Differs)
            return false;
        first = index + 1;
    }
    return true;
}

SmEntryCheck CmRepairPass::CheckEntry(const SmSecondaryEntry& entry) {
    if (!mBlocks.contains(entry.blockNumber) || !entry.times.GetSlice().IsValid()) return SmEntryCheck::Differs;
    if (!mCheckedBlock || mCheckedBlock->GetNumber() != entry.blockNumber)
        mCheckedBlock = CmReadOpen<CmBlock>(mFiles.GetBlock(entry.blockNumber));
    return mCheckedBlock->Check(entry);
}

// Two tables can describe the same records if a power cut has brought an old one back.
void CmRepairPass::DropDuplicates() {
    std::sort(mRecords.begin(), mRecords.end(), [](const SmSecondaryEntry& a, const SmSecondaryEntry& b) {
        return std::pair(a.blockNumber, a.beginOffset) < std::pair(b.blockNumber, b.beginOffset);
    });
    std::size_t kept = 0;
    for (const SmSecondaryEntry& record : mRecords) {
        SmBlock& block = mBlocks[record.blockNumber];
        const bool isFirst = kept == 0 || mRecords[kept - 1].blockNumber != record.blockNumber;
        if (!isFirst && record.beginOffset < mRecords[kept - 1].endOffset) continue;
        if (!isFirst && record.beginOffset == mRecords[kept - 1].endOffset)
            block.indexed.back().end = record.endOffset;
        else
            block.indexed.push_back({record.beginOffset, record.endOffset});
        mRecords[kept++] = record;
    }
    mRecords.resize(kept);
}

// Searches the bytes that no index entry covers.
void CmRepairPass::ScanBlock(std::uint32_t number, SmBlock& block) {
    std::sort(block.indexed.begin(), block.indexed.end(),
              [](const SmByteRange& a, const SmByteRange& b) { return a.begin < b.begin; });
    block.indexed.push_back({block.fileSize, block.fileSize});
    std::uint32_t position = 0;
    for (const SmByteRange& range : block.indexed) {
        block.usedEnd = std::max(block.usedEnd, position);
        mHasConflict |= range.begin < position;
        if (position < range.begin) {
            const SmBlockScan scan = mFiles.GetBlock(number)->Scan({position, range.begin});
            mRecords.insert(mRecords.end(), scan.records.begin(), scan.records.end());
            for (const SmByteRange& damage : scan.damages) mDamages.emplace_back(number, damage);
            mHasUnreadableBytes |= scan.hasUnreadableBytes;
            block.usedEnd = std::max(block.usedEnd, scan.usedEnd);
            if (scan.hasUnreadableBytes) block.usedEnd = block.fileSize;
        }
        position = std::max(position, range.end);
    }
}

// A kept table has been checked at both ends, so a record whose time lies inside is the one that is damaged.
void CmRepairPass::DropRecordsInsideTables() {
    std::sort(mTables.begin(), mTables.end(), [](const SmTable& a, const SmTable& b) { return a.slice < b.slice; });
    const auto liesInside = [&](const SmSecondaryEntry& record) {
        const auto next = std::partition_point(mTables.begin(), mTables.end(), [&](const SmTable& each) {
            return each.slice.GetEnd() <= record.times.GetBegin();
        });
        return next != mTables.end() && next->slice.GetBegin() < record.times.GetEnd();
    };
    const auto inside = std::stable_partition(mRecords.begin(), mRecords.end(),
                                              [&](const SmSecondaryEntry& each) { return !liesInside(each); });
    mDropped.insert(mDropped.end(), inside, mRecords.end());
    mRecords.erase(inside, mRecords.end());
}

// Drops the last record if its end alone lies in the future. State columns are exempt, because their sequences may.
void CmRepairPass::DropRecordInTheFuture() {
    if (IsStateColumn(mData.kind) || mRecords.empty()) return;
    const CmTimeStamp limit = CmTimeStamp(NmTimeStamp::SmStampKind::Now) + IgnoredClockError;
    const auto isInTheFuture = [&](const SmSecondaryEntry& record) { return record.times.GetEnd() > limit; };
    if (std::count_if(mRecords.begin(), mRecords.end(), isInTheFuture) != 1) return;
    if (std::any_of(mTables.begin(), mTables.end(), [&](const SmTable& each) { return each.slice.GetEnd() > limit; }))
        return;
    if (mRecords.size() == 1 && mTables.empty()) return;
    const auto record = std::find_if(mRecords.begin(), mRecords.end(), isInTheFuture);
    // A camera that takes a picture every few minutes can store records that last until the next one.
    CmTimeSpan longest = LongestGroup;
    for (const SmSecondaryEntry& each : mRecords)
        if (&each != &*record)
            longest = std::max(longest, each.times.GetEnd() - each.times.GetBegin() + IgnoredClockError);
    if (record->times.GetEnd() <= record->times.GetBegin() + longest) return;
    mDropped.push_back(*record);
    mRecords.erase(record);
}

// Groups the records into new tables, and puts those and the kept ones in time order. Returns false if some overlap.
bool CmRepairPass::ArrangeTables() {
    std::vector<SmTable> kept = std::exchange(mTables, {});
    std::sort(kept.begin(), kept.end(), [](const SmTable& a, const SmTable& b) { return a.slice < b.slice; });
    std::sort(mRecords.begin(), mRecords.end(), [](const SmSecondaryEntry& a, const SmSecondaryEntry& b) {
        return a.times.GetSlice() < b.times.GetSlice();
    });
    for (const SmSecondaryEntry& record : mRecords) mBlocks[record.blockNumber].Add(record);
    std::set<std::uint32_t> keptNumbers;
    for (const SmTable& table : kept) keptNumbers.insert(table.number);
    std::uint32_t nextNumber = keptNumbers.empty() ? 0 : *keptNumbers.rbegin() + 1;

    auto table = kept.begin();
    auto record = mRecords.begin();
    while (table != kept.end() || record != mRecords.end()) {
        const bool takeTable =
            record == mRecords.end() || (table != kept.end() && table->slice < record->times.GetSlice());
        const CmTimeSlice slice = takeTable ? table->slice : record->times.GetSlice();
        if (!mTables.empty() && slice.GetBegin() < mTables.back().slice.GetEnd()) return false;
        if (takeTable) {
            mTables.push_back(*table++);
            continue;
        }
        if (mTables.empty() || mTables.back().first == nullptr ||
            mTables.back().records == CmSecondaryTable::Capacity) {
            while (keptNumbers.contains(nextNumber)) ++nextNumber;  // The numbers may have wrapped.
            mTables.push_back({nextNumber++, slice, 0, &*record});
        }
        mTables.back().slice.SetEnd(slice.GetEnd());
        ++mTables.back().records;
        ++record;
    }
    return true;
}

// Puts the blocks that have records in time order. Returns false if some overlap.
bool CmRepairPass::ArrangeBlocks() {
    for (const auto& each : mBlocks)
        if (each.second.slice.IsValid())
            mCompound.push_back({each.first, each.second.endOffset, SmIndexTimes::Of(each.second.slice)});
    std::stable_sort(mCompound.begin(), mCompound.end(), [](const SmCompoundEntry& a, const SmCompoundEntry& b) {
        return a.times.GetSlice() < b.times.GetSlice();
    });
    return std::adjacent_find(
               mCompound.begin(), mCompound.end(), [](const SmCompoundEntry& a, const SmCompoundEntry& b) {
                   return b.times.GetBegin() < a.times.GetEnd() || b.times.GetBegin() == a.times.GetBegin();
               }) == mCompound.end();
}

// A recorder that was killed has left its preallocated space.
void CmRepairPass::CutBlocks() {
    if (!mData.settings.truncateBlockFiles) return;
    for (const auto& [number, block] : mBlocks)
        if (block.usedEnd < block.fileSize) mBank.TruncateBlockFile(number, block.usedEnd);
}

void CmRepairPass::WriteIndexes() {
    BeginChange();
    CutBlocks();
    for (const std::uint32_t number : mTableFiles)
        if (std::none_of(mTables.begin(), mTables.end(),
                         [&](const SmTable& each) { return each.first == nullptr && each.number == number; }))
            CmSecondaryIndexFile(mBank, mData.settings, number).Delete();
    mFiles.GetCompound().Delete();
    CmIndexWriter indexes(mFiles);
    for (const SmTable& table : mTables) {
        mFiles.GetPrimary().AddEntryWithNumber(table.slice, static_cast<std::uint32_t>(table.records), table.number);
        if (table.first == nullptr) continue;
        CmWriteOpen<CmSecondaryTable> secondary = mFiles.WriteSecondary(table.number);
        secondary->ReplaceEntries({table.first, table.first + table.records});
        secondary.Close();
    }
    for (const SmCompoundEntry& block : mCompound)
        mFiles.GetCompound().AddBlockWithNumber(block.blockNumber, block.times.GetSlice(), block.validDataSize);
    mData.RestoreTimeRange();
    indexes.Close();
    mBank.ReportResize(mBank.GetSize(), mBank.GetDirectorySize());
}

void CmRepairPass::RememberIndexes() {
    CmColumnFiles::SmIndexes indexes;
    for (const SmTable& table : mTables) {
        indexes.primary.push_back({table.number, SmIndexTimes::Of(table.slice)});
        indexes.recordCount += static_cast<std::uint32_t>(table.records);
        if (table.first != nullptr) indexes.secondaries[table.number].assign(table.first, table.first + table.records);
    }
    indexes.compound = std::move(mCompound);
    mFiles.Remember(std::move(indexes));
    mData.RestoreTimeRange();
}

void CmRepairPass::ReportDamages() {
    for (const SmSecondaryEntry& record : mDropped)
        mDamages.push_back({record.blockNumber, {record.beginOffset, record.endOffset}});
    if (mDamages.empty()) return;
    constexpr std::size_t listed = 20;
    std::string message = "Column '" + mBank.GetName() + "' of table '" + mData.owner.GetTableName() +
                          "' has damaged records. They are left out, and all others are kept.\n";
    for (std::size_t index = 0; index != std::min(mDamages.size(), listed); ++index)
        message += "\n" + mBank.DescribeBlockFile(mDamages[index].first) + ": offset " +
                   std::to_string(mDamages[index].second.begin) + " to " + std::to_string(mDamages[index].second.end);
    if (mDamages.size() > listed) message += "\nand " + std::to_string(mDamages.size() - listed) + " more";
    mData.PostEvent(SmEventId::DamagedRecords, SmSeverity::Error, message);
}

// What a disk cannot read for a moment would be missing in the stored indexes for good. So they are stored if it can
// read everything, or if it still reads the same after some seconds. A bad sector can make each pass take that long.
// Nothing is stored for a column that is lost as a whole, so only its first repair waits.
SmPassResult RunPass(CmColumnData& data, SmRepairInfo& info, SmRepairDepth depth, SmUnsavedIndexes unsaved)
    NM_REQUIRES(ColumnLock) {
    constexpr int mostTries = 10, stepsOfPause = 20;
    constexpr std::chrono::milliseconds step(100);
    const auto longestMoment = NmThread::CmDeadline::After(CmTimeSpan::FromSeconds(5));
    const bool wasDamaged = data.bank.IsDamaged();
    std::size_t most = 0;
    for (int tries = 1;; ++tries) {
        const bool isLate = longestMoment.IsOver();
        CmRepairPass pass(data, info, depth, unsaved);
        if (const SmPassResult result = pass.Find(); result != SmPassResult::Done) return result;
        const std::size_t count = pass.CountRecords();
        const bool isFinal = (isLate && count == most) || (wasDamaged && pass.LosesAll());
        if (!pass.HasUnreadableBytes() || !data.bank.IsWritable() || isFinal) {
            pass.Save();
            return SmPassResult::Done;
        }
        if (tries == mostTries) data.files.ThrowInconsistency(NM_LOCATION, "The block files cannot be read!");
        most = std::max(most, count);
        for (int i = 0; i != stepsOfPause && !info.IsStopRequested(); ++i) NmThread::CmClock::Sleep(step);
    }
}

}  // namespace

void DoRepair(CmColumnData& data, SmRepairInfo& repairInfo, SmRepairDepth depth, SmUnsavedIndexes unsaved) {
    try {
        data.files.Forget();
        if (RunPass(data, repairInfo, depth, unsaved) == SmPassResult::NeedsFullRepair &&
            RunPass(data, repairInfo, SmRepairDepth::Full, unsaved) == SmPassResult::NeedsFullRepair)
            data.files.ThrowInconsistency(NM_LOCATION, "Found overlapping records!");
        repairInfo.SetRepairFinished();
        if (repairInfo.IsStopRequested()) NM_THROW(CmError, "Operation was cancelled!");
        data.bank.SetDamaged(data.bank.IsWritable() && data.files.AreRemembered());
    } catch (const CmError&) {
        // The bank keeps the size and the times that it knew: a column that cannot be read is not an empty one.
        data.bank.SetDamaged(!repairInfo.IsStopRequested());
        throw;
    }
}

}  // namespace NmDatabase
