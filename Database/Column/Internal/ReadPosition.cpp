/*
 * Walks the entries of a column's secondary tables as if they were one list, and reads the record
 * under the position. The position is a primary index plus an index into that secondary table.
 * Moves change it, while peeks open a neighbouring table and leave it alone. A read is answered
 * from the remembered header of a record without data, from an earlier read of the same stored
 * record, or from the block file. If the block contradicts the entry, the neighbours narrow down
 * where the record can lie.
 */
#include "Database/Column/Internal/ReadPosition.h"

#include <cstdint>
#include <span>

#include "Database/Errors/CodedErrors.h"

using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

// If a record's header is damaged, a scan takes its sub-records for records. They lie inside the record, and none has
// its times, unless it is the only one.
bool IsPartOf(const SmSecondaryEntry& found, const SmSecondaryEntry& record) {
    // With a record at 100 to 900, a find at 140 to 400 with other times is a part of it. A find
    // that begins at 100 is the record itself.
    return found.blockNumber == record.blockNumber && found.beginOffset > record.beginOffset &&
           found.endOffset <= record.endOffset && found.times.GetSlice() != record.times.GetSlice();
}

}  // namespace

void SmEarlyRead::Read(CmRecord& record) {
    try {
        stored->Get(record);
    } catch (const CmBlockError&) {
        // Kept instead of thrown, because the column may change the record before GetRecord runs.
        // GetRecord throws it only if it still finds the same stored record.
        failure = std::current_exception();
        check = stored->Check();
    }
}

void TableColumnData::EnterTable(std::size_t primaryIndex) {
    if (IsValid() && primaryIndex == mPrimaryIndex) return;
    // This can throw, so the index changes only after the table is there.
    mSecondary = mFiles.ReadSecondary(primaryIndex);
    mPrimaryIndex = primaryIndex;
}

bool TableColumnData::MoveTo(NmTimeStamp::CmTimeStamp time) {
    if (mFiles.GetPrimary().IsEmpty()) return false;
    EnterTable(mFiles.GetPrimary().Find(time));
    mSecondaryIndex = mSecondary->Find(time);
    return true;
}

bool TableColumnData::MoveNext() {
    if (!IsAtLastEntry()) {
        ++mSecondaryIndex;
        return true;
    }
    if (IsInLastTable()) return false;
    EnterTable(mPrimaryIndex + 1);
    // Set after the table has been loaded, so that a failure leaves the position on the old entry.
    mSecondaryIndex = 0;
    return true;
}

bool TableColumnData::MovePrevious() {
    if (mSecondaryIndex != 0) {
        --mSecondaryIndex;
        return true;
    }
    if (mPrimaryIndex == 0) return false;
    EnterTable(mPrimaryIndex - 1);
    mSecondaryIndex = mSecondary->GetEntries().size() - 1;
    return true;
}

std::optional<SmSecondaryEntry> TableColumnData::PeekNext() const {
    if (!IsAtLastEntry()) return mSecondary->GetEntries()[mSecondaryIndex + 1];
    if (IsInLastTable()) return std::nullopt;
    return mFiles.ReadSecondary(mPrimaryIndex + 1)->GetEntries().front();
}

std::optional<SmSecondaryEntry> TableColumnData::PeekPrevious() const {
    if (mSecondaryIndex != 0) return mSecondary->GetEntries()[mSecondaryIndex - 1];
    if (mPrimaryIndex == 0) return std::nullopt;
    return mFiles.ReadSecondary(mPrimaryIndex - 1)->GetEntries().back();
}

std::optional<CmStoredRecord> TableColumnData::FindRecord() {
    const SmSecondaryEntry& entry = GetEntry();
    if (mEntryOfEmpty == entry) return std::nullopt;
    if (!mBlock || mBlock->GetNumber() != entry.blockNumber) {
        // Emptied first, so that a failing ReadBlock leaves no block behind. GetRecord tells by
        // this whether the block could be opened.
        mBlock = {};
        mBlock = mFiles.ReadBlock(entry.blockNumber);
    }
    return mBlock->FindRecord(entry);
}

void TableColumnData::GetRecord(CmRecord& record, const SmEarlyRead& early) {
    const SmSecondaryEntry& entry = GetEntry();
    const auto copyHeader = [this](std::span<std::uint8_t> buffer) { mEmptyRecord.Store(buffer.data()); };
    bool isRead = false;
    try {
        const std::optional<CmStoredRecord> stored = FindRecord();
        if (!stored) return record.ReadSerialized(SmRecordHeader::Size, copyHeader);
        // If the early read got this same stored record, `record` is already filled, or the kept
        // failure goes to the handler below.
        isRead = early.stored == stored;
        if (!isRead) stored->Get(record);
        if (isRead && early.failure) std::rethrow_exception(early.failure);
        if (record.GetTotalSize() != SmRecordHeader::Size) return;
        mEntryOfEmpty = entry;
        mEmptyRecord = record.GetHeader();
    } catch (const CmBlockError&) {
        // A block file that exists but cannot be opened says nothing about the entry. If the file
        // is missing, the entry may name the wrong block, and the search goes on.
        if (!mBlock && mFiles.HasBlock(entry.blockNumber)) throw;
        if (mBlock && (isRead ? early.check : mBlock->Check(entry)) != SmEntryCheck::Differs) throw;
        const std::optional<SmSecondaryEntry> stored = FindStoredRecord();
        // With no record found, an entry that fits between its neighbours means that the record is
        // damaged, so the block's error stands. Otherwise the index is at fault.
        if (!stored && !FitsNeighbours()) mFiles.ThrowInconsistency(NM_LOCATION, "Index files out of sync!");
        if (!stored) throw;
        mFiles.ReadBlock(stored->blockNumber)->GetRecord(*stored, record);
    }
}

// The record lies between its neighbours, in the file and in time.
std::optional<SmSecondaryEntry> TableColumnData::FindStoredRecord() {
    constexpr std::uint32_t endOfFile = UINT32_MAX;
    const std::optional<SmSecondaryEntry> previous = PeekPrevious(), next = PeekNext();
    const auto findIn = [&](std::uint32_t block, SmByteRange area) -> std::optional<SmSecondaryEntry> {
        if (!mFiles.HasBlock(block)) return std::nullopt;
        for (const SmSecondaryEntry& each : mFiles.GetBlock(block)->Scan(area).records)
            if ((!previous || previous->times.GetEnd() <= each.times.GetBegin()) &&
                (!next || each.times.GetEnd() <= next->times.GetBegin()) && !IsPartOf(each, GetEntry()))
                return each;
        return std::nullopt;
    };
    if (previous && next && previous->blockNumber == next->blockNumber)
        return findIn(previous->blockNumber, {previous->endOffset, next->beginOffset});
    // The neighbours lie in different blocks, or one is missing. If the previous record ends at
    // 900 in block 4 and the next begins at 0 in block 6, block 4 is searched from 900 and block 6
    // has no room before its first record. The entry's own block comes last, because its number
    // may be the damaged part.
    std::optional<SmSecondaryEntry> found;
    if (previous) found = findIn(previous->blockNumber, {previous->endOffset, endOfFile});
    if (!found && next) found = findIn(next->blockNumber, {0, next->beginOffset});
    if (!found) found = findIn(GetEntry().blockNumber, {0, endOfFile});
    return found;
}

bool TableColumnData::FitsNeighbours() const {
    const SmSecondaryEntry& entry = GetEntry();
    const std::optional<SmSecondaryEntry> previous = PeekPrevious(), next = PeekNext();
    const bool followsPrevious = previous && previous->blockNumber == entry.blockNumber;
    const bool precedesNext = next && next->blockNumber == entry.blockNumber;
    // Between neighbours in the same block that end at 500 and begin at 800, only an entry from
    // 500 to 800 fits. The first entry of a block has to begin at 0.
    return mFiles.GetCompound().FindBlockOf(entry) != nullptr &&
           entry.beginOffset == (followsPrevious ? previous->endOffset : 0) &&
           (!precedesNext || entry.endOffset == next->beginOffset);
}

}  // namespace NmDatabase
