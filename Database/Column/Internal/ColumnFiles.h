// The open index tables and blocks of one column. All users of a file share one object.
//
// While somebody has the indexes open for reading, the secondary tables and blocks that were read last stay open too,
// so that a seek seldom has to load or open anything. They are dropped with the last reader, because file numbers are
// reused and the folder may be replaced.
//
// Not thread-safe. Failures throw the errors of the blocks and index tables, or NmError::CmIntegrityError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "Database/Blocks/Block.h"
#include "Database/Blocks/CountedOpen.h"
#include "Database/Blocks/IndexTable.h"
#include "Database/ColumnBank/ColumnBank.h"

namespace NmDatabase {

// Returns true if the entries are in time order and each describes a record.
bool AreInOrder(const std::vector<SmSecondaryEntry>& records);

class CmColumnFiles {
public:
    // The references must outlive this object, and it must outlive everything that it hands out.
    CmColumnFiles(CmColumnBank& bank, const SmBlockFileSettings& settings);

    // Reports files that contradict each other. The error's cause names the column's folder.
    [[noreturn]] void ThrowInconsistency(const std::string& location, const char* message) const;

    // These two have entries only while a CmIndexReader or CmIndexWriter exists.
    CmPrimaryTable& GetPrimary() const { return *mPrimary; }
    CmCompoundTable& GetCompound() const { return *mCompound; }

    // Opens the secondary table of a primary entry. It has at least one entry, and its entries are in order.
    CmReadOpen<CmSecondaryTable> ReadSecondary(std::size_t primaryIndex);
    CmWriteOpen<CmSecondaryTable> WriteSecondary(std::uint32_t number);
    CmReadOpen<CmBlock> ReadBlock(std::uint32_t number);
    // Discards what lies beyond the entry's valid size.
    CmWriteOpen<CmBlock> WriteBlock(const SmCompoundEntry& entry);
    bool HasBlock(std::uint32_t number) const { return mBank.BlockFileExists(number); }
    // Returns the block without opening it.
    std::shared_ptr<CmBlock> GetBlock(std::uint32_t number);
    // Returns the preallocated bytes of the blocks that are being written.
    std::uint64_t GetUnusedSize() const;

    // Returns the compound entry of the record's block, after checking that the block file holds that record. A header
    // that the disk cannot read contradicts nothing.
    const SmCompoundEntry& VerifyRecord(const SmSecondaryEntry& record);

    // The content of indexes that are kept in memory because their files cannot be changed.
    struct SmIndexes {
        std::uint32_t recordCount = 0;
        std::vector<SmPrimaryEntry> primary;
        std::vector<SmCompoundEntry> compound;
        // Tables that are not listed here are loaded from their files.
        std::map<std::uint32_t, std::vector<SmSecondaryEntry>> secondaries;
    };
    // These need a column without open files. Until Forget, the indexes take the place of the files.
    void Remember(SmIndexes indexes);
    void Forget();
    bool AreRemembered() const { return static_cast<bool>(mRememberedPrimary); }

private:
    friend class CmIndexReader;
    friend class CmIndexWriter;

    std::shared_ptr<CmSecondaryTable> GetSecondary(std::uint32_t number);

    CmColumnBank& mBank;
    const SmBlockFileSettings& mSettings;
    const std::shared_ptr<CmPrimaryTable> mPrimary;
    const std::shared_ptr<CmCompoundTable> mCompound;
    std::vector<std::weak_ptr<CmSecondaryTable>> mSecondaries;
    std::vector<std::weak_ptr<CmBlock>> mBlocks;
    std::size_t mReaders = 0;
    // These hold the indexes in memory, if there are any.
    CmReadOpen<CmPrimaryTable> mRememberedPrimary;
    CmReadOpen<CmCompoundTable> mRememberedCompound;
    std::vector<CmReadOpen<CmSecondaryTable>> mRememberedSecondaries;
    // The most recently used one is last.
    std::vector<CmReadOpen<CmSecondaryTable>> mRecentSecondaries;
    std::vector<CmReadOpen<CmBlock>> mRecentBlocks;
};

// Keeps the primary and the compound table open for reading.
class CmIndexReader {
public:
    explicit CmIndexReader(CmColumnFiles& files);
    ~CmIndexReader();

private:
    CmColumnFiles& mFiles;
    const CmReadOpen<CmPrimaryTable> mPrimary;
    const CmReadOpen<CmCompoundTable> mCompound;
};

// Keeps them open for writing. The primary table vouches for the whole column, so it is marked first and saved last.
// Without Close, the column is left for a repair.
class CmIndexWriter {
public:
    explicit CmIndexWriter(CmColumnFiles& files) : mPrimary(files.mPrimary), mCompound(files.mCompound) {}
    void Close() {
        mCompound.Close();
        mPrimary.Close();
    }

private:
    CmWriteOpen<CmPrimaryTable> mPrimary;
    CmWriteOpen<CmCompoundTable> mCompound;
};

}  // namespace NmDatabase
