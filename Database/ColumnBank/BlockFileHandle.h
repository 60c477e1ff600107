// One block file that several readers and writers share: the open file, who uses it, and how many of its bytes hold
// records. The first user opens the file and the last one closes it.
//
// If the last user is a writer, the file is returned to the column bank, which cuts off its preallocated tail. If the
// last writer leaves before the readers, the file keeps that tail.
//
// Not thread-safe, but any thread may read from the file that ShareFile returns. Opening throws NmFile::CmFileError and
// then changes nothing; closing throws nothing.
#pragma once

#include <cstdint>
#include <memory>

#include "Database/ColumnBank/ColumnBank.h"

namespace NmDatabase {

class CmBlockFileHandle {
public:
    // The references must outlive the handle.
    CmBlockFileHandle(CmColumnBank& column, std::uint32_t blockNumber, const SmBlockFileSettings& settings)
        : mColumn(column), mBlockNumber(blockNumber), mSettings(settings) {}
    // Ends the remaining opens, the readers' first.
    ~CmBlockFileHandle();
    CmBlockFileHandle(const CmBlockFileHandle&) = delete;
    CmBlockFileHandle& operator=(const CmBlockFileHandle&) = delete;

    // Only the first writer sets the used bytes. Open creates the file if it is missing and nobody uses it.
    void Open(std::uint32_t usedBytes);
    void OpenReadOnly();
    // These do nothing if there is no user of that kind.
    void Close();
    void CloseReadOnly();

    // Readers and writers.
    std::uint64_t GetOpenCount() const { return mWriters + mReaders; }
    bool IsOpen() const { return GetOpenCount() != 0; }
    bool IsOpenForWriting() const { return mWriters != 0; }

    // The handle must be open.
    const NmFile::CmRandomAccessFile& GetFile() const { return *mFile; }
    // The file stays open as long as the caller keeps it, whatever becomes of this handle. The result is null if nobody
    // has the handle open, and it is another one after each time that the last user has closed the handle.
    std::shared_ptr<const NmFile::CmRandomAccessFile> ShareFile() const { return mFile; }
    std::uint32_t GetBlockNumber() const { return mBlockNumber; }
    std::uint32_t GetUsedBytes() const { return mUsedBytes; }
    void SetUsedBytes(std::uint32_t bytes) { mUsedBytes = bytes; }
    // Keeps the file from being cut when the current writers have left. Call it if the used bytes are in doubt.
    void KeepTail() { mKeepTail = true; }

private:
    CmColumnBank& mColumn;
    const std::uint32_t mBlockNumber;
    const SmBlockFileSettings& mSettings;

    std::shared_ptr<NmFile::CmRandomAccessFile> mFile;  // Null while nobody has it open.
    std::uint64_t mWriters = 0;
    std::uint64_t mReaders = 0;
    std::uint32_t mUsedBytes = 0;
    bool mKeepTail = false;
};

}  // namespace NmDatabase
