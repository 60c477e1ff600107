// What the three index tables share: the entries in memory, the counted opens, and the search by time.
//
// The first open reads the whole file. The first writer marks it "OPEN", all changes are made in memory, and the last
// writer's Close rewrites it with "CLOS". Entries count as used space once they are saved.
//
// Not thread-safe. A failure throws the table's own error class, except that Close throws NmFile::CmFileError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "Database/ColumnBank/IndexFile.h"

namespace NmDatabase {

// Instantiated for the three kinds of index in IndexTable.cpp.
template <class Header, class Entry>
class CmIndexTable {
public:
    CmIndexTable(const CmIndexTable&) = delete;
    CmIndexTable& operator=(const CmIndexTable&) = delete;

    // Creates the file if it is missing and the table is closed.
    void Open();
    void OpenReadOnly();
    // Takes the content from the caller instead of the file. The table must be closed.
    void OpenReadOnly(Header header, std::vector<Entry> entries);
    // The open has ended even if this throws. A secondary table without entries is deleted instead of saved.
    void Close();
    // Ends an open for writing and leaves the file marked "OPEN". The Close of any remaining writer then fails.
    void Abandon();
    void CloseReadOnly();
    bool IsOpen() const { return mWriters + mReaders != 0; }

    // These two need a closed table. Verify returns true if the file ends in "CLOS".
    void Delete();
    bool Verify() const;

    const std::vector<Entry>& GetEntries() const { return mEntries; }
    bool IsEmpty() const { return mEntries.empty(); }
    // Returns the index of the entry with begin <= time < end, or else of the nearer neighbour, the earlier one on a
    // tie. The table must not be empty.
    std::size_t Find(NmTimeStamp::CmTimeStamp time) const;

    // Changes need an open for writing.
    void SetTimeSlice(std::size_t index, const NmTimeStamp::CmTimeSlice& slice) {
        mEntries[index].times = SmIndexTimes::Of(slice);
    }

protected:
    // The references must outlive the table. Only a secondary table has a number.
    CmIndexTable(CmColumnBank& column, const SmBlockFileSettings& settings, std::uint32_t number = 0)
        : mFile(column, settings, number) {}
    ~CmIndexTable() = default;

    void Append(const Entry& entry);
    void Erase(std::size_t index);
    using CmNumberTest = std::function<bool(std::uint32_t)>;
    // Returns the smallest number that no entry has in that field and that passes the test, if there is one.
    std::uint32_t FindFreeNumber(std::uint32_t Entry::*field, const CmNumberTest& isUsable = {}) const;

    Header mHeader;  // Its count is brought up to date when the table is saved.
    std::vector<Entry> mEntries;

private:
    void ForgetIfClosed();

    CmIndexFile<Header, Entry> mFile;
    std::uint64_t mWriters = 0;
    std::uint64_t mReaders = 0;
    bool mAbandoned = false;
};

// "pindex.idx": one entry for each secondary table, and the number of records in the column.
class CmPrimaryTable final : public CmIndexTable<SmPrimaryHeader, SmPrimaryEntry> {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    CmPrimaryTable(CmColumnBank& column, const SmBlockFileSettings& settings) : CmIndexTable(column, settings) {}

    std::uint32_t GetRecordCount() const { return mHeader.recordCount; }
    // From the first record to the last; invalid if there is none.
    CmTimeSlice GetTimeSlice() const;

    // Adds an entry without records, and returns its secondary number.
    std::uint32_t AddEntry(const CmTimeSlice& slice);
    void AddEntryWithNumber(const CmTimeSlice& slice, std::uint32_t records, std::uint32_t number);
    // Counts a record that was added to the last secondary table.
    void AddRecord(const CmTimeSlice& slice);
    // An invalid slice erases the entry.
    void UpdateEntry(std::size_t index, const CmTimeSlice& slice, std::uint32_t removedRecords);
};

// "sindex<n>.idx": one entry for each record.
class CmSecondaryTable final : public CmIndexTable<SmSecondaryHeader, SmSecondaryEntry> {
public:
    // A repair writes this many entries into one table. The write cursor starts a new table when there are more.
    static constexpr std::size_t Capacity = 2000;

    CmSecondaryTable(CmColumnBank& column, std::uint32_t number, const SmBlockFileSettings& settings)
        : CmIndexTable(column, settings, number), mNumber(number) {}

    std::uint32_t GetNumber() const { return mNumber; }
    void AddRecord(const SmSecondaryEntry& entry) { Append(entry); }
    void ReplaceEntries(std::vector<SmSecondaryEntry> entries);

private:
    const std::uint32_t mNumber;
};

// "cindex.idx": one entry for each block file.
class CmCompoundTable final : public CmIndexTable<SmCompoundHeader, SmCompoundEntry> {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;

    CmCompoundTable(CmColumnBank& column, const SmBlockFileSettings& settings) : CmIndexTable(column, settings) {}

    // Returns the entry of the record's block, or null.
    const SmCompoundEntry* FindBlockOf(const SmSecondaryEntry& record) const;

    // Adds an empty block and returns its number, which is the smallest that is not in the table and can be used.
    std::uint32_t AddBlock(const CmTimeSlice& slice, const CmNumberTest& isUsable = {});
    void AddBlockWithNumber(std::uint32_t number, const CmTimeSlice& slice, std::uint32_t validDataSize);
    // Notes a record that was appended to the last block.
    void AddRecord(const SmSecondaryEntry& record);
    // `entry` is one of the table's own. An invalid slice erases it.
    void UpdateBlock(const SmCompoundEntry& entry, std::uint32_t validDataSize, const CmTimeSlice& slice);
};

}  // namespace NmDatabase
