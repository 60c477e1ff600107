// The folder of one column: its block files and index files, the bytes they use, and the time range of its records.
//
// IndexFile.h has the operations on the index files. Every change in bytes or time is passed on to the table bank,
// which owns the column bank and must outlive it.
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
#include "Database/Bank/SpaceAndTime.h"
#include "Database/ColumnBank/ColumnNames.h"
#include "Database/ColumnBank/IndexFormat.h"
#include "Database/ColumnBank/UnsyncedFiles.h"
#include "Database/Configuration/BlockFileSettings.h"
#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/File/RandomAccessFile.h"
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

class CmJointSave;

class CmColumnBank final : public IFileSpace {
public:
    using CmRandomAccessFile = NmFile::CmRandomAccessFile;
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
    NmFile::CmDirectory GetDirectory() const { return mParent.GetOpenDirectory() + GetName(); }
    // The path to show to people.
    std::string GetPath() const { return (mParent.GetDirectory() + GetName()).GetPath(); }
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
    // Gives a column without files its index files, durably.
    void CreateEmptyIndexFiles();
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

    void AllocateSpace(std::uint64_t bytes) override;
    void ReleaseSpace(std::uint64_t bytes) override;
    void ReleaseAllSpace() { ReleaseSpace(GetSize()); }
    void AddTimeSlice(const CmTimeSlice& slice);
    // See CmSpaceAndTime::Cut.
    void RemoveTimeSlice(const CmTimeSlice& slice);
    void ClearTimeSlice();
    // Returns true if the column is known to have no records. Of a damaged column, that is not known.
    bool IsEmpty() const { return !HasTimeSlice() && !IsDamaged(); }

    // --- Block files, in BlockFiles.cpp. The settings have the preallocation and the transfer limits. ---

    NmFile::CmFile GetBlockFile(std::uint32_t block) const { return GetFile(GetBlockFileName(block)); }
    // Returns the file's path to show to people.
    std::string DescribeBlockFile(std::uint32_t block) const {
        return NmFile::CmFile(GetPath(), GetBlockFileName(block)).GetPath();
    }
    // Returns one of NmFile::SmFileState.
    int GetBlockFileState(std::uint32_t block) const { return GetBlockFile(block).GetState(); }
    bool BlockFileExists(std::uint32_t block) const { return GetBlockFile(block).IsRegular(); }
    std::uint64_t GetBlockFileSize(std::uint32_t block) const { return GetBlockFile(block).GetSize(); }

    CmRandomAccessFile OpenBlockFileForReading(std::uint32_t block, const SmBlockFileSettings& settings) const;
    // These two lend a file for reading and writing, extended to the precreation size. Every save of the primary index
    // syncs it, up to and including the first save after ReturnBlockFile or FinishWriting.
    CmRandomAccessFile CreateBlockFile(std::uint32_t block, const SmBlockFileSettings& settings);
    CmRandomAccessFile OpenBlockFileForWriting(std::uint32_t block, const SmBlockFileSettings& settings);
    // Ends a loan: closes the file and, if the settings ask for it, cuts it to the used bytes. It throws nothing. If
    // the close reports lost data, the next save of the primary index fails.
    void ReturnBlockFile(CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                         const SmBlockFileSettings& settings);
    // Ends a loan but leaves the file open for readers.
    void FinishWriting(const CmRandomAccessFile& file, std::uint32_t block);
    // The same, but it also cuts the file as ReturnBlockFile does. The readers must need no more than the used bytes.
    void FinishWriting(const CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                       const SmBlockFileSettings& settings);
    // Throws if the close of a block file has reported that its records were lost. Some disks tell only then that they
    // are full.
    void CheckForLostRecords() const { mUnsynced.CheckForLostWrite(GetDirectory()); }

    void TruncateBlockFile(std::uint32_t block, std::uint32_t size);
    void DeleteBlockFile(std::uint32_t block) { DeleteFile(GetBlockFileName(block)); }
    void DeleteBlockFileIfExists(std::uint32_t block) {
        if (GetBlockFileState(block) != NmFile::SmFileState::Missing) DeleteBlockFile(block);
    }
    // Creates the block's ",tmp" file, which must not exist. It does not count as used space.
    CmRandomAccessFile CreateTemporaryBlockFile(std::uint32_t block, const SmBlockFileSettings& settings);
    // Atomic, and durable unless the block itself has never been synced.
    void ReplaceBlockFileWithTemporary(std::uint32_t block);

private:
    // The first record runs from the start of the time range to firstEnd, and the last from lastBegin to its end.
    struct SmOuterRecords {
        std::uint64_t firstMetaData = 0;
        std::uint64_t lastMetaData = 0;
        CmTimeStamp firstEnd;
        CmTimeStamp lastBegin;
    };
    template <class Header, class Entry>
    friend class CmIndexFile;
    friend class CmJointSave;

    CmColumnBank(ImColumnBankParent& parent, std::string_view name, bool writable);
    NmFile::CmFile GetFile(const std::string& name) const { return {GetDirectory().GetPath(), name}; }
    // Returns true if the information has a time range.
    bool TakeCachedValues(const SmColumnInformation& information);
    SmOuterRecords ExchangeOuterRecords(const SmOuterRecords& records);
    CmRandomAccessFile LendBlockFile(std::uint32_t openMode, std::uint32_t block, const SmBlockFileSettings& settings);
    void DeleteFile(const std::string& name);

    ImColumnBankParent& mParent;
    const SmStandardColumn& mColumn;
    const std::unique_ptr<const std::string> mSpelling;  // Null unless the name contains capital letters.
    std::atomic<bool> mWritable;
    std::atomic<bool> mDamaged = false;
    CmUnsyncedFiles mUnsynced;
    CmJointSave* mJointSave = nullptr;

    mutable NmThread::CmPlainLock mLock;
    CmSpaceAndTime mRecord NM_GUARDED_BY(mLock);
    SmOuterRecords mOuter NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
