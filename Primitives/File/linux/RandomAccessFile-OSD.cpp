/*
 * Reads and writes a file at offsets that the caller passes in. Both directions repeat short
 * transfers, but they end differently: a read may return less at the end of the file, while a
 * write either completes or throws. Failures in these loops become a CmFileError that names the
 * path and carries the system error as its cause.
 */
#include "Primitives/File/RandomAccessFile.h"

#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {

CmRandomAccessFile::CmRandomAccessFile(const std::string& path, std::uint32_t openMode, std::uint32_t access)
    : mPath(path), mFile(CmFileHelpersOS::Open(path, openMode, access, 0)) {}

std::uint64_t CmRandomAccessFile::GetSize() const { return CmFileHelpersOS::GetSize(mFile.Get(), mPath); }

std::size_t CmRandomAccessFile::ReadAt(std::uint64_t offset, void* buffer, std::size_t count) const {
    std::size_t done = 0;
    try {
        while (done < count) {
            // If 10 bytes are wanted and the first call delivers 6, the next one asks for 4 at
            // offset + 6.
            const ssize_t bytes = CmFileCalls::Get().ReadAt(mFile.Get(), static_cast<char*>(buffer) + done,
                                                            std::min(count - done, mMaxRead), offset + done);
            if (bytes < 0) NM_THROW(CmSystemError, "ReadFile");
            // This is the end of the file. The caller sees it as a result smaller than count.
            if (bytes == 0) break;
            done += static_cast<std::size_t>(bytes);
        }
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to read from file '" + mPath + "'!", CmFileError::ReadFile, cause);
    }
    return done;
}

std::uint64_t CmRandomAccessFile::FindData(std::uint64_t offset) const {
    const off_t found = ::lseek(mFile.Get(), static_cast<off_t>(offset), SEEK_DATA);
    if (found >= 0) return static_cast<std::uint64_t>(found);
    // ENXIO means that no data follows. In a hole at the end the result is the file size, and for
    // an offset of 100 in a file of 60 bytes it stays 100, so the result is not below the offset.
    // After other errors the offset itself is returned, as if data began there.
    return errno == ENXIO ? std::max(offset, GetSize()) : offset;  // Some file systems cannot tell.
}

void CmRandomAccessFile::WriteAt(std::uint64_t offset, const void* data, std::size_t count) const {
    WriteAt(offset, {SmPiece{data, count}});
}

void CmRandomAccessFile::WriteAt(std::uint64_t offset, std::span<const SmPiece> pieces) const {
    std::size_t done = 0;  // Bytes already written, counted from the start of the first remaining piece.
    try {
        for (;;) {
            // With pieces of 4 and 6 bytes and 7 written, the first is dropped and done becomes 3,
            // the part of the second to skip. Empty pieces at the front are dropped too, so the
            // first one left has bytes to write.
            for (; !pieces.empty() && done >= pieces.front().size; pieces = pieces.subspan(1))
                done -= pieces.front().size;
            if (pieces.empty()) return;

            std::array<iovec, 64> batch;
            std::size_t count = 0;
            for (std::size_t room = mMaxWrite; room != 0 && count < batch.size() && count < pieces.size(); ++count) {
                // Only the first piece can be partly written, because the loop above removed the
                // finished ones.
                const std::size_t skipped = count == 0 ? done : 0;
                const std::size_t size = std::min(pieces[count].size - skipped, room);
                // The cast is needed because iovec has no const pointer. Writing only reads from
                // the memory.
                batch[count] = {static_cast<char*>(const_cast<void*>(pieces[count].data)) + skipped, size};
                room -= size;
            }

            const ssize_t bytes = CmFileCalls::Get().WriteAt(mFile.Get(), std::span(batch.data(), count), offset);
            if (bytes == 0) errno = EIO;  // Retrying a write that makes no progress would never end.
            if (bytes <= 0) NM_THROW(CmSystemError, "WriteFile");
            done += static_cast<std::size_t>(bytes);
            // The offset grows by the full amount, whereas done shrinks again when finished pieces
            // are dropped.
            offset += static_cast<std::uint64_t>(bytes);
        }
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to write to file '" + mPath + "'!", CmFileError::WriteFile, cause);
    }
}

void CmRandomAccessFile::SetSize(std::uint64_t size) const { CmFileHelpersOS::SetSize(mFile.Get(), mPath, size); }

void CmRandomAccessFile::Sync() const { CmFileHelpersOS::Flush(mFile.Get(), mPath); }

void CmRandomAccessFile::StartWriteBack(std::uint64_t offset, std::uint64_t count) const noexcept {
    (void)CmFileCalls::Get().StartWriteBack(mFile.Get(), offset, count);
}

// Throws CmFileError if the system reports a failed write only on closing.
void CmRandomAccessFile::Close() { CloseFile(mFile, mPath); }

}  // namespace NmFile
