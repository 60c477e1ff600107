// The interfaces through which the table layer reaches a column's files. CmColumnBank implements all of them.
//
// The caller serializes the operations that change one column. Failures throw NmFile::CmFileError unless a comment says
// otherwise. Every operation that changes a file first has the bank's cache file deleted.
#pragma once

#include <cstdint>
#include <vector>

#include "Database/Bank/SpaceAndTime.h"
#include "Database/ColumnBank/ColumnNames.h"
#include "Database/ColumnBank/IndexFormat.h"
#include "Database/Configuration/BlockFileSettings.h"
#include "Primitives/File/File.h"
#include "Primitives/File/RandomAccessFile.h"

namespace NmDatabase {

// Counts a column's bytes and its time range. Thread-safe; nothing throws.
class ImTimeSpaceAllocator : public IFileSpace {
public:
    virtual void ReleaseAllSpace() = 0;
    virtual void AddTimeSlice(const NmTimeStamp::CmTimeSlice& slice) = 0;
    // See CmSpaceAndTime::Cut.
    virtual void RemoveTimeSlice(const NmTimeStamp::CmTimeSlice& slice) = 0;
    virtual void ClearTimeSlice() = 0;
    // Returns true if the column is known to have no records.
    virtual bool IsEmpty() const = 0;
};

// Every change in a file's size that these operations make is reported to the allocator. The kind selects the
// preallocation and the transfer limits from the settings.
class ImBlockFileStorage {
public:
    using CmRandomAccessFile = NmFile::CmRandomAccessFile;

    virtual ~ImBlockFileStorage() = default;

    virtual NmFile::CmFile GetBlockFile(std::uint32_t block) const = 0;
    // Returns one of NmFile::SmFileState.
    int GetBlockFileState(std::uint32_t block) const { return GetBlockFile(block).GetState(); }
    bool BlockFileExists(std::uint32_t block) const { return GetBlockFile(block).IsRegular(); }
    std::uint64_t GetBlockFileSize(std::uint32_t block) const { return GetBlockFile(block).GetSize(); }
    // Returns 0 if precreation is off.
    static std::uint64_t GetPrecreateSize(SmColumnKind kind, const SmBlockFileSettings& settings);

    virtual CmRandomAccessFile OpenBlockFileForReading(SmColumnKind kind, std::uint32_t block,
                                                       const SmBlockFileSettings& settings) const = 0;

    // These two lend a file for reading and writing, extended to the precreation size. Every save of the primary index
    // syncs it, up to and including the first save after ReturnBlockFile or FinishWriting.
    virtual CmRandomAccessFile CreateBlockFile(SmColumnKind kind, std::uint32_t block,
                                               const SmBlockFileSettings& settings, IFileSpace& allocator) = 0;
    virtual CmRandomAccessFile OpenBlockFileForWriting(SmColumnKind kind, std::uint32_t block,
                                                       const SmBlockFileSettings& settings, IFileSpace& allocator) = 0;
    // Ends a loan: closes the file and, if the settings ask for it, cuts it to the used bytes. It throws nothing. If
    // the close reports lost data, the next save of the primary index fails.
    virtual void ReturnBlockFile(CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                                 const SmBlockFileSettings& settings, IFileSpace& allocator) = 0;
    // Ends a loan but leaves the file open for readers.
    virtual void FinishWriting(const CmRandomAccessFile& file, std::uint32_t block) = 0;

    virtual void TruncateBlockFile(std::uint32_t block, std::uint32_t size, IFileSpace& allocator) = 0;
    virtual void DeleteBlockFile(std::uint32_t block, IFileSpace& allocator) = 0;
    void DeleteBlockFileIfExists(std::uint32_t block, IFileSpace& allocator) {
        if (GetBlockFileState(block) != NmFile::SmFileState::Missing) DeleteBlockFile(block, allocator);
    }

    // Creates the block's ",tmp" file, which must not exist. It does not count as used space.
    virtual CmRandomAccessFile CreateTemporaryBlockFile(SmColumnKind kind, std::uint32_t block,
                                                        const SmBlockFileSettings& settings) = 0;
    // Atomic and durable. `newSize` is the size of the ",tmp" file.
    virtual void ReplaceBlockFileWithTemporary(std::uint32_t block, std::uint64_t newSize, IFileSpace& allocator) = 0;
};

// The three kinds of index work alike:
//
// - A load replaces the header and the entries. It refuses a file that does not end in "CLOS".
// - A load for writing marks the file "OPEN". `openCount` is the number of opens before this one, and `readOnlyCount`
//   says how many of them only read. Only the first open reads the file, or creates and counts it if it is missing. If
//   the file is missing at a later open, the load fails and leaves the entries alone.
// - A save rewrites the file with "CLOS". It throws nothing and returns false if it failed. The caller reports the
//   bytes of the entries that it adds and removes.
// - Verify returns true if the file ends in "CLOS". It throws CmDatabaseError if the file cannot be read.
// - Delete releases the bytes of an empty index, whether or not the file existed.
class ImPrimaryTableStorage {
public:
    virtual ~ImPrimaryTableStorage() = default;
    virtual void LoadPrimaryTableReadOnly(const SmBlockFileSettings& settings, SmPrimaryHeader& header,
                                          std::vector<SmPrimaryEntry>& entries) const = 0;
    // "OPEN" is on the disk when this returns.
    virtual void LoadPrimaryTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                           SmPrimaryHeader& header, std::vector<SmPrimaryEntry>& entries,
                                           std::uint64_t openCount, std::uint64_t readOnlyCount) = 0;
    // This "CLOS" vouches for the whole column, so save the primary index last. All block and index files that changed
    // since the last save are synced first. If the load created the index, as in a repair, every file is synced.
    [[nodiscard]] virtual bool SavePrimaryTable(const SmBlockFileSettings& settings, const SmPrimaryHeader& header,
                                                const std::vector<SmPrimaryEntry>& entries) = 0;
    virtual bool VerifyPrimaryTableIntegrity(const SmBlockFileSettings& settings) const = 0;
    // Durable.
    virtual void DeletePrimaryTable(IFileSpace& allocator) = 0;
};

class ImSecondaryTableStorage {
public:
    virtual ~ImSecondaryTableStorage() = default;
    virtual void LoadSecondaryTableReadOnly(const SmBlockFileSettings& settings, SmSecondaryHeader& header,
                                            std::vector<SmSecondaryEntry>& entries, std::uint32_t number) const = 0;
    virtual void LoadSecondaryTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                             SmSecondaryHeader& header, std::vector<SmSecondaryEntry>& entries,
                                             std::uint64_t openCount, std::uint64_t readOnlyCount,
                                             std::uint32_t number) = 0;
    // Without entries it deletes the file instead, and releases nothing.
    [[nodiscard]] virtual bool SaveSecondaryTable(const SmBlockFileSettings& settings, const SmSecondaryHeader& header,
                                                  const std::vector<SmSecondaryEntry>& entries,
                                                  std::uint32_t number) = 0;
    // Throws CmSecondaryTableError.
    virtual bool VerifySecondaryTableIntegrity(const SmBlockFileSettings& settings, std::uint32_t number) const = 0;
    virtual void DeleteSecondaryTable(IFileSpace& allocator, std::uint32_t number) = 0;
};

// The loads convert a file of the old form in memory. The load for writing allocates the bytes by which the save will
// make such a file longer.
class ImCompoundTableStorage {
public:
    virtual ~ImCompoundTableStorage() = default;
    virtual NmFile::CmFile GetCompoundTableFile() const = 0;
    virtual void LoadCompoundTableReadOnly(const SmBlockFileSettings& settings, SmCompoundHeader& header,
                                           std::vector<SmCompoundEntry>& entries) const = 0;
    virtual void LoadCompoundTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                            SmCompoundHeader& header, std::vector<SmCompoundEntry>& entries,
                                            std::uint64_t openCount, std::uint64_t readOnlyCount) = 0;
    [[nodiscard]] virtual bool SaveCompoundTable(const SmBlockFileSettings& settings, const SmCompoundHeader& header,
                                                 const std::vector<SmCompoundEntry>& entries) = 0;
    virtual bool VerifyCompoundTableIntegrity(const SmBlockFileSettings& settings) const = 0;
    virtual void DeleteCompoundTable(IFileSpace& allocator) = 0;
};

// All files of one column.
class ImTableColumnStorage : public ImBlockFileStorage,
                             public ImPrimaryTableStorage,
                             public ImSecondaryTableStorage,
                             public ImCompoundTableStorage {};

}  // namespace NmDatabase
