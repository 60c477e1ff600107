// One block file: records in their stored form, back to back from offset 0. See doc/database-column-folder.md.
//
// The file has no header and does not say where its records end. That size comes from the compound index, and the
// caller must be sure of it before opening the block for writing or removing records: both discard what lies beyond it.
//
// Opens are counted. Not thread-safe. Failures throw CmBlockError.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "Database/Blocks/BlockScan.h"
#include "Database/ColumnBank/BlockFileHandle.h"
#include "Database/Record/Record.h"

namespace NmDatabase {

// What a block file says about an index entry.
enum class SmEntryCheck {
    Matches,
    Differs,     // Something else is there, so either the entry or the record is damaged.
    Unreadable,  // The disk cannot read the header.
};

// One record of an open block. Reading it needs no lock, because the file stays open as long as this object exists,
// whatever becomes of the block.
class CmStoredRecord {
public:
    CmStoredRecord(std::shared_ptr<const NmFile::CmRandomAccessFile> file, std::uint64_t fileSize,
                   const SmSecondaryEntry& entry)
        : mFile(std::move(file)), mFileSize(fileSize), mEntry(entry) {}
    // If a record is found again and equals the first find, nobody has changed, moved or removed it in between.
    bool operator==(const CmStoredRecord& other) const { return mFile == other.mFile && mEntry == other.mEntry; }

    // Fails unless the record is the one that the entry describes.
    void Get(CmRecord& record) const;
    SmEntryCheck Check() const;

private:
    std::shared_ptr<const NmFile::CmRandomAccessFile> mFile;
    std::uint64_t mFileSize;
    SmSecondaryEntry mEntry;
};

class CmBlock {
public:
    static constexpr std::uint64_t MaxDataSize = std::numeric_limits<std::uint32_t>::max();

    // The references must outlive the block.
    CmBlock(CmColumnBank& column, std::uint32_t number, const SmBlockFileSettings& settings)
        : mColumn(column), mSettings(settings), mHandle(column, number, settings) {}

    std::uint32_t GetNumber() const { return mHandle.GetBlockNumber(); }
    bool IsOpenForWriting() const { return mHandle.IsOpenForWriting(); }
    std::uint32_t GetDataSize() const { return mHandle.GetUsedBytes(); }
    // Returns the bytes that have been preallocated for further records. Without a writer there are none.
    std::uint64_t GetUnusedSize() const {
        return IsOpenForWriting() && mFileSize > GetDataSize() ? mFileSize - GetDataSize() : 0;
    }

    // Creates the file if it is missing. The first writer clears everything beyond the valid size.
    void Open(std::uint32_t validDataSize);
    void OpenReadOnly();
    // These three throw nothing. Close cuts the file to its records if the settings say so and no reader remains.
    // Abandon ends an open for writing without cutting.
    void Close() {
        mIsBatching = false;
        mHandle.Close();
    }
    void Abandon();
    void CloseReadOnly() { mHandle.CloseReadOnly(); }

    // Appends the record and returns its index entry. A record that is cut short never looks valid to Scan.
    SmSecondaryEntry AddRecord(const CmRecord& record);
    // From now on, records are collected and written together, until the block is closed. Call Flush before that.
    void BeginBatches() { mIsBatching = true; }
    void Flush();
    // Gives the stored record a new slice. The block need not be open.
    void AdjustTimeSliceOfRecord(const SmSecondaryEntry& entry, const NmTimeStamp::CmTimeSlice& slice);

    // These need an open block.
    CmStoredRecord FindRecord(const SmSecondaryEntry& entry) const;
    void GetRecord(const SmSecondaryEntry& entry, CmRecord& record) const { FindRecord(entry).Get(record); }
    SmEntryCheck Check(const SmSecondaryEntry& entry) const;
    // Returns false if the disk cannot read the place where the next record goes, or if bytes are there that may belong
    // to a record which the index has lost. The valid size must not be 0.
    bool CanBeContinued(std::uint32_t validDataSize) const;

    // Finds the records in a part of the file, which may end before the area does.
    SmBlockScan Scan(SmByteRange area) const;
    // Removes the ranges, which are ascending and disjoint, and returns the new valid size. The records after a range
    // move down. The file is deleted if nothing remains. The block must be closed.
    std::uint32_t RemoveRecords(std::uint32_t validDataSize, std::span<const SmByteRange> ranges);
    // The block must be closed. A missing file is not an error.
    void Delete();

private:
    std::string GetPath() const { return mColumn.GetBlockFile(GetNumber()).GetPath(); }
    NmFile::CmRandomAccessFile OpenPrivately() const;
    std::uint32_t Compact(std::span<const SmByteRange> kept);

    CmColumnBank& mColumn;
    const SmBlockFileSettings& mSettings;
    CmBlockFileHandle mHandle;
    std::uint64_t mFileSize = 0;  // Known while the block is open.
    bool mIsBatching = false;
    std::vector<std::uint8_t> mBatch;  // The last bytes of the data, which are not in the file yet.
};

}  // namespace NmDatabase
