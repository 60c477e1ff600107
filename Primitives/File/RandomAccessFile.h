// An open file that is read and written at explicit offsets. It has no position and no buffer: each call goes straight
// to the system through CmFileCalls, so tests can make any of them fail.
//
// A write stores all of its data or throws; after a failure, part of the data may be in the file. Written data
// survives a crash of the process at once, but survives a power cut only after Sync. The name of a new file also needs
// CmDirectory::Sync on its directory.
//
// Threads: any number of threads may use the const methods at the same time. Close and assignment need exclusive
// access. Failures: CmFileError, with the failed system call as its cause.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/FileStreams.h"

namespace NmFile {

class CmRandomAccessFile {
public:
    // A block of memory to write.
    struct SmPiece {
        const void* data;
        std::size_t size;
    };

    // Creates a closed object.
    CmRandomAccessFile() = default;
    // openMode is one of SmOpenMode and access is one of SmAccess.
    CmRandomAccessFile(const std::string& path, std::uint32_t openMode, std::uint32_t access);

    // Limits the bytes of one system call; longer transfers are split. 0 means no limit, which is the default.
    void SetTransferLimits(std::size_t maxRead, std::size_t maxWrite) {
        mMaxRead = maxRead != 0 ? maxRead : SIZE_MAX;
        mMaxWrite = maxWrite != 0 ? maxWrite : SIZE_MAX;
    }

    bool IsOpen() const { return static_cast<bool>(mFile); }
    const std::string& GetPath() const { return mPath; }
    std::uint64_t GetSize() const;

    // Returns the number of bytes read, which is less than count only at the end of the file.
    [[nodiscard]] std::size_t ReadAt(std::uint64_t offset, void* buffer, std::size_t count) const;
    // Returns the first offset from the given one on that may hold anything but zeros, or the file's size. This skips
    // space that was allocated but never written, without reading it.
    std::uint64_t FindData(std::uint64_t offset) const;
    // Writing beyond the end extends the file; a gap reads as zeros.
    void WriteAt(std::uint64_t offset, const void* data, std::size_t count) const;
    // Writes the pieces one after another, normally with one system call and without copying them.
    void WriteAt(std::uint64_t offset, std::span<const SmPiece> pieces) const;
    void WriteAt(std::uint64_t offset, std::initializer_list<SmPiece> pieces) const {
        WriteAt(offset, std::span(pieces.begin(), pieces.size()));
    }
    // Truncates or extends the file. Added bytes are zero and are allocated on the disk, so a full disk fails here.
    void SetSize(std::uint64_t size) const;

    // Returns when the content and the size of the file are on the disk.
    void Sync() const;
    // Asks the system to start writing a range to the disk and does not wait, which makes a later Sync shorter. A count
    // of 0 means up to the end of the file. This is only a hint: it guarantees nothing and never fails.
    void StartWriteBack(std::uint64_t offset = 0, std::uint64_t count = 0) const noexcept;
    // Closes the file, even if it throws. Network file systems may report a failed write only here; the destructor
    // closes without reporting. Does nothing if the file is not open.
    void Close();

private:
    std::string mPath;
    CmFileHandle mFile;
    std::size_t mMaxRead = SIZE_MAX;
    std::size_t mMaxWrite = SIZE_MAX;
};

}  // namespace NmFile
