// The folder of one column: its block files and index files, the bytes they use, and the time range of its records.
//
// The table layer works on the files through the interfaces of ColumnStorage.h. Every change in bytes or time is passed
// on to the table bank, which owns the column bank and must outlive it.
//
// The counts and cached values are thread-safe. Their lock is held for a few instructions and never during I/O or a
// call to the parent. The caller serializes opening and the operations that change files.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "Database/Bank/ImColumnBankParent.h"
#include "Database/ColumnBank/ColumnStorage.h"
#include "Database/ColumnBank/UnsyncedFiles.h"
#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/Lock/PlainLock.h"

namespace NmDatabase {

// The summary of a column.
struct SmFirstAndLastRecord {
    enum class SmSource : std::uint32_t { None = 0, ColumnBank = 1, Files = 2 };

    SmSource source = SmSource::None;
    bool hasRecords = false;
    std::uint64_t firstMetaData = 0;
    std::uint64_t lastMetaData = 0;
    NmTimeStamp::CmTimeSlice firstRecord;
    NmTimeStamp::CmTimeSlice lastRecord;
};

class CmColumnBank final : public ImTimeSpaceAllocator, public ImTableColumnStorage {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    // The three ways to get a column bank. They check the name before they touch the disk.
    // Creates the folder with empty index files, durably. After a failure it tries to remove the folder again.
    static std::unique_ptr<CmColumnBank> CreateNew(ImColumnBankParent& parent, std::string_view name, bool writable);
    // Measures the folder and reports its size. A missing folder is created; a subfolder is an error.
    static std::unique_ptr<CmColumnBank> CreateAndOpen(ImColumnBankParent& parent, std::string_view name,
                                                       bool writable);
    // Neither looks at the disk nor reports to the parent.
    static std::unique_ptr<CmColumnBank> CreateFromCache(ImColumnBankParent& parent, bool writable,
                                                         const SmColumnInformation& information);
    CmColumnBank(const CmColumnBank&) = delete;
    CmColumnBank& operator=(const CmColumnBank&) = delete;

    // The name is spelled as the folder is.
    std::string GetName() const { return mSpelling ? *mSpelling : std::string(mColumn.name); }
    const SmStandardColumn& GetStandardColumn() const { return mColumn; }
    SmColumnKind GetKind() const { return mColumn.kind; }
    NmFile::CmDirectory GetDirectory() const { return mParent.GetDirectory() + GetName(); }
    std::string GetPath() const { return GetDirectory().GetPath(); }
    // The column bank only stores this flag. Respecting it is up to the table layer.
    bool IsWritable() const { return mWritable; }
    void SetWritable(bool writable) { mWritable = writable; }
    // Set while the last repair of the column has failed. The bank's cache file must not vouch for such a column.
    bool IsDamaged() const { return mDamaged; }
    void SetDamaged(bool damaged) { mDamaged = damaged; }

    // Call it before changing a file of the folder by other means than this class.
    void BeginChange() { mParent.BeginChange(); }
    void ReportEvent(SmEventId id, SmSeverity severity, const std::string& message) {
        mParent.ReportColumnEvent(GetName(), id, severity, message);
    }
    void ForwardTableEncryptionRequest(SmTableEncryptionRequest& request) const { mParent.GetTableEncryption(request); }

    // Measures the folder on the disk.
    std::uint64_t GetDirectorySize() const { return GetDirectory().GetSize(); }
    void CreateDirectoryIfMissing();
    // Returns true if the folder has no files. It then counts as a closed column without records.
    bool IsNew() const;
    // Gives a new column its index files. It does nothing if there are any files, and ignores failures.
    void CreateFirstIndexFiles();
    void CreateEmptyIndexFiles(const SmBlockFileSettings& settings);
    // These two use neither an object nor its parent, and report no space.
    // Writes the index files of a column without records into its new folder. It does not sync them, because the next
    // opening makes them again if a power cut has damaged them.
    static void WriteFirstIndexFiles(const NmFile::CmDirectory& directory);
    // Deletes the folder, beginning with "pindex.idx" so that a half-deleted column never looks closed.
    static void DeleteFolder(const NmFile::CmDirectory& directory);

    // --- Counts and cached values ---

    CmSpaceAndTime GetSpaceAndTime() const;
    std::uint64_t GetSize() const { return GetSpaceAndTime().GetUsed(); }
    bool HasTimeSlice() const { return GetSpaceAndTime().HasTimeRange(); }
    CmTimeSlice GetTimeSlice() const { return GetSpaceAndTime().GetRange(); }
    CmTimeStamp GetBeginTime() const { return GetSpaceAndTime().GetBegin(); }
    CmTimeStamp GetEndTime() const { return GetSpaceAndTime().GetEnd(); }

    SmFirstAndLastRecord GetFirstAndLastRecord() const;
    std::uint64_t GetMetaDataOfLastRecord() const { return GetFirstAndLastRecord().lastMetaData; }
    CmTimeStamp GetEndTimeOfFirstRecord() const { return GetFirstAndLastRecord().firstRecord.GetEnd(); }
    CmTimeStamp GetBeginTimeOfLastRecord() const { return GetFirstAndLastRecord().lastRecord.GetBegin(); }
    void SetMetaDataOfFirstRecord(std::uint64_t metaData);
    void SetMetaDataOfLastRecord(std::uint64_t metaData);
    void SetEndTimeOfFirstRecord(CmTimeStamp time);
    void SetBeginTimeOfLastRecord(CmTimeStamp time);

    SmColumnInformation GetCacheInformation() const;
    // Takes the times and the meta data but keeps the size, which was measured. Throws NmTimeStamp::CmTimeError and
    // changes nothing if a time is out of range.
    void ApplyCacheInformation(const SmColumnInformation& information);
    // For two columns whose folders were swapped: exchanges their sizes, times and cached values.
    void ExchangeState(CmColumnBank& other);

    // Replaces the time range in one step, so that no other thread finds the column empty in between.
    void SetTimeSlice(const CmTimeSlice& slice);

    // --- ImTimeSpaceAllocator ---

    void AllocateSpace(std::uint64_t bytes) override;
    void ReleaseSpace(std::uint64_t bytes) override;
    void ReleaseAllSpace() override { ReleaseSpace(GetSize()); }
    void AddTimeSlice(const CmTimeSlice& slice) override;
    void RemoveTimeSlice(const CmTimeSlice& slice) override;
    void ClearTimeSlice() override;
    // A damaged column is not known to be empty.
    bool IsEmpty() const override { return !HasTimeSlice() && !IsDamaged(); }

    // --- ImBlockFileStorage, in BlockFiles.cpp ---

    NmFile::CmFile GetBlockFile(std::uint32_t block) const override { return GetFile(GetBlockFileName(block)); }
    CmRandomAccessFile OpenBlockFileForReading(SmColumnKind kind, std::uint32_t block,
                                               const SmBlockFileSettings& settings) const override;
    CmRandomAccessFile CreateBlockFile(SmColumnKind kind, std::uint32_t block, const SmBlockFileSettings& settings,
                                       IFileSpace& allocator) override;
    CmRandomAccessFile OpenBlockFileForWriting(SmColumnKind kind, std::uint32_t block,
                                               const SmBlockFileSettings& settings, IFileSpace& allocator) override;
    void ReturnBlockFile(CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                         const SmBlockFileSettings& settings, IFileSpace& allocator) override;
    void FinishWriting(const CmRandomAccessFile& file, std::uint32_t block) override;
    // Throws if the close of a block file has reported that its records were lost. Some disks tell only then that they
    // are full.
    void CheckForLostRecords() const { mUnsynced.CheckForLostWrite(GetDirectory()); }
    void TruncateBlockFile(std::uint32_t block, std::uint32_t size, IFileSpace& allocator) override;
    void DeleteBlockFile(std::uint32_t block, IFileSpace& allocator) override;
    CmRandomAccessFile CreateTemporaryBlockFile(SmColumnKind kind, std::uint32_t block,
                                                const SmBlockFileSettings& settings) override;
    void ReplaceBlockFileWithTemporary(std::uint32_t block, std::uint64_t newSize, IFileSpace& allocator) override;

    // --- The index storages, in IndexFiles.cpp ---

    void LoadPrimaryTableReadOnly(const SmBlockFileSettings& settings, SmPrimaryHeader& header,
                                  std::vector<SmPrimaryEntry>& entries) const override;
    void LoadPrimaryTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings, SmPrimaryHeader& header,
                                   std::vector<SmPrimaryEntry>& entries, std::uint64_t openCount,
                                   std::uint64_t readOnlyCount) override;
    [[nodiscard]] bool SavePrimaryTable(const SmBlockFileSettings& settings, const SmPrimaryHeader& header,
                                        const std::vector<SmPrimaryEntry>& entries) override;
    bool VerifyPrimaryTableIntegrity(const SmBlockFileSettings& settings) const override;
    void DeletePrimaryTable(IFileSpace& allocator) override;

    void LoadSecondaryTableReadOnly(const SmBlockFileSettings& settings, SmSecondaryHeader& header,
                                    std::vector<SmSecondaryEntry>& entries, std::uint32_t number) const override;
    void LoadSecondaryTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                     SmSecondaryHeader& header, std::vector<SmSecondaryEntry>& entries,
                                     std::uint64_t openCount, std::uint64_t readOnlyCount,
                                     std::uint32_t number) override;
    [[nodiscard]] bool SaveSecondaryTable(const SmBlockFileSettings& settings, const SmSecondaryHeader& header,
                                          const std::vector<SmSecondaryEntry>& entries, std::uint32_t number) override;
    bool VerifySecondaryTableIntegrity(const SmBlockFileSettings& settings, std::uint32_t number) const override;
    void DeleteSecondaryTable(IFileSpace& allocator, std::uint32_t number) override;
    // Returns what can be read of the entries in a damaged or unfinished file. Any of them may be wrong.
    std::vector<SmSecondaryEntry> SalvageSecondaryTable(const SmBlockFileSettings& settings,
                                                        std::uint32_t number) const;

    NmFile::CmFile GetCompoundTableFile() const override { return GetFile(CompoundIndexFileName); }
    void LoadCompoundTableReadOnly(const SmBlockFileSettings& settings, SmCompoundHeader& header,
                                   std::vector<SmCompoundEntry>& entries) const override;
    void LoadCompoundTableReadWrite(IFileSpace& allocator, const SmBlockFileSettings& settings,
                                    SmCompoundHeader& header, std::vector<SmCompoundEntry>& entries,
                                    std::uint64_t openCount, std::uint64_t readOnlyCount) override;
    [[nodiscard]] bool SaveCompoundTable(const SmBlockFileSettings& settings, const SmCompoundHeader& header,
                                         const std::vector<SmCompoundEntry>& entries) override;
    bool VerifyCompoundTableIntegrity(const SmBlockFileSettings& settings) const override;
    void DeleteCompoundTable(IFileSpace& allocator) override;

    // Returns true if the index file ends in "CLOS". Throws CmDatabaseError.
    static bool VerifyTableIntegrity(const NmFile::CmFile& file, const SmBlockFileSettings& settings);

private:
    // The first record runs from the start of the time range to firstEnd, and the last from lastBegin to its end.
    struct SmOuterRecords {
        std::uint64_t firstMetaData = 0;
        std::uint64_t lastMetaData = 0;
        CmTimeStamp firstEnd;
        CmTimeStamp lastBegin;
    };
    template <class Header, class Entry>
    class CmIndexWriter;
    using CmPrimaryWriter = CmIndexWriter<SmPrimaryHeader, SmPrimaryEntry>;
    using CmSecondaryWriter = CmIndexWriter<SmSecondaryHeader, SmSecondaryEntry>;
    using CmCompoundWriter = CmIndexWriter<SmCompoundHeader, SmCompoundEntry>;

    CmColumnBank(ImColumnBankParent& parent, std::string_view name, bool writable);
    NmFile::CmFile GetFile(const std::string& name) const { return {GetPath(), name}; }
    // Returns true if the information has a time range.
    bool TakeCachedValues(const SmColumnInformation& information);
    SmOuterRecords ExchangeOuterRecords(const SmOuterRecords& records);
    CmRandomAccessFile LendBlockFile(std::uint32_t openMode, SmColumnKind kind, std::uint32_t block,
                                     const SmBlockFileSettings& settings, IFileSpace& allocator);
    void DeleteFile(const std::string& name);

    ImColumnBankParent& mParent;
    const SmStandardColumn& mColumn;
    const std::unique_ptr<const std::string> mSpelling;  // Null unless the name contains capital letters.
    std::atomic<bool> mWritable;
    std::atomic<bool> mDamaged = false;
    CmUnsyncedFiles mUnsynced;

    mutable NmThread::CmPlainLock mLock;
    CmSpaceAndTime mRecord NM_GUARDED_BY(mLock);
    SmOuterRecords mOuter NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
