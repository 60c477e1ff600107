// The position of a read cursor in the index tables. It sees every record, buffered or not.
//
// It keeps the primary and compound tables open, along with the secondary table that it points into and the block that
// it read last. Not thread-safe. If a secondary table cannot be loaded, the position does not change.
#pragma once

#include <cstddef>
#include <exception>
#include <optional>

#include "Database/Column/Internal/ColumnFiles.h"
#include "Database/Record/RecordHeader.h"

namespace NmDatabase {

// A record that was read without the column's lock, because a disk can take seconds for it. TableColumnData::GetRecord
// uses this only if the column has not changed the record meanwhile.
struct SmEarlyRead {
    // Reads the record, or finds out why it cannot be read. Needs no lock.
    void Read(CmRecord& record);

    std::optional<CmStoredRecord> stored;
    std::exception_ptr failure;
    SmEntryCheck check = SmEntryCheck::Matches;  // Only of a record that could not be read.
};

class TableColumnData {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    explicit TableColumnData(CmColumnFiles& files) : mFiles(files), mIndexes(files) {}

    bool IsValid() const { return static_cast<bool>(mSecondary); }
    void Invalidate() { mSecondary = {}; }
    // Moves to the nearest record. Returns false if the column is empty.
    bool MoveTo(NmTimeStamp::CmTimeStamp time);

    // The remaining functions need a valid position. At the end of the column, a move returns false and stays.
    bool MoveNext();
    bool MovePrevious();
    const SmSecondaryEntry& GetEntry() const { return mSecondary->GetEntries()[mSecondaryIndex]; }
    CmTimeSlice GetTimeSlice() const { return GetEntry().times.GetSlice(); }
    // These return an invalid slice at the end of the column.
    CmTimeSlice PeekNextTimeSlice() const { return GetSlice(PeekNext()); }
    CmTimeSlice PeekPreviousTimeSlice() const { return GetSlice(PeekPrevious()); }
    // Returns nothing if GetRecord does not have to read the record.
    std::optional<CmStoredRecord> FindRecord();
    // If the entry is damaged and the record is not, this finds the record in the block file.
    void GetRecord(CmRecord& record, const SmEarlyRead& early);

private:
    // These return nothing at the end of the column.
    std::optional<SmSecondaryEntry> PeekNext() const;
    std::optional<SmSecondaryEntry> PeekPrevious() const;
    std::optional<SmSecondaryEntry> FindStoredRecord();
    // Returns false if the entry contradicts those beside it.
    bool FitsNeighbours() const;
    static CmTimeSlice GetSlice(const std::optional<SmSecondaryEntry>& entry) {
        return entry ? entry->times.GetSlice() : CmTimeSlice();
    }
    bool IsInLastTable() const { return mPrimaryIndex + 1 == mFiles.GetPrimary().GetEntries().size(); }
    bool IsAtLastEntry() const { return mSecondaryIndex + 1 == mSecondary->GetEntries().size(); }
    void EnterTable(std::size_t primaryIndex);

    CmColumnFiles& mFiles;
    const CmIndexReader mIndexes;
    CmReadOpen<CmSecondaryTable> mSecondary;
    CmReadOpen<CmBlock> mBlock;
    std::size_t mPrimaryIndex = 0;
    std::size_t mSecondaryIndex = 0;
    // The last record without data that was read. A sequence is read again with each of its pictures.
    std::optional<SmSecondaryEntry> mEntryOfEmpty;
    SmRecordHeader mEmptyRecord;
};

}  // namespace NmDatabase
