/*
 * Reads and writes a file in sequence, from the current position of its descriptor. The
 * constructor only stores the settings, so Open must come before Read and Write. Both split a
 * transfer into requests of limited size and repeat until the count is reached, where a limit of 0
 * means none. Read may return less at the end of the file, while Write delivers everything or
 * throws.
 */
#include "Primitives/File/SystemFileStream.h"

#include <algorithm>

#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {

CmSystemFileStream::CmSystemFileStream(const std::string& path, std::uint32_t openMode, std::uint32_t access,
                                       std::uint64_t /*offlineReadRetries: no file here is off line*/,
                                       std::uint64_t preallocation, std::uint64_t maxWrite, std::uint64_t maxRead)
    : mPath(path),
      mOpenMode(openMode),
      mAccess(access),
      mPreallocation(preallocation),
      mMaxWrite(maxWrite),
      mMaxRead(maxRead) {}

void CmSystemFileStream::Open() {
    // The file is held in a local handle until all steps have succeeded. If resizing or seeking
    // throws, mFile keeps its former value.
    CmFileHandle file(CmFileHelpersOS::Open(mPath, mOpenMode, mAccess, 0));
    // Setting the size needs write access, so the preallocation is ignored for other kinds of
    // access.
    if (mPreallocation != 0 && (mAccess == SmAccess::Write || mAccess == SmAccess::ReadWrite)) {
        CmFileHelpersOS::SetSize(file.Get(), mPath, mPreallocation);
        // The first transfer must start at the beginning, wherever setting the size has left the
        // position.
        CmFileHelpersOS::Seek(file.Get(), mPath, 0, SmSeekOrigin::Begin);
    }
    mFile = std::move(file);
}

std::size_t CmSystemFileStream::Read(void* buffer, std::size_t count, std::uint32_t /*mode*/) {
    return ReadFromFile(mFile.Get(), buffer, count, mPath, mMaxRead);
}

// Works on a bare descriptor and uses the path only for the error message.
std::uint64_t CmSystemFileStreamOS::ReadFromFile(int file, void* buffer, std::uint64_t count, const std::string& path,
                                                 std::uint64_t maxRead) {
    CmFileCalls& calls = CmFileCalls::Get();
    char* const begin = static_cast<char*>(buffer);
    std::uint64_t done = 0;
    try {
        while (done < count) {
            // With a count of 10 and a limit of 4, full reads lead to requests of 4, 4 and 2
            // bytes.
            const std::uint64_t request = maxRead == 0 ? count - done : std::min(count - done, maxRead);
            const ssize_t bytes = calls.Read(file, begin + done, request);
            if (bytes < 0) NM_THROW(CmSystemError, "ReadFile");
            // At the end of the file the bytes read so far are returned, which is not an error.
            if (bytes == 0) break;
            done += static_cast<std::uint64_t>(bytes);
        }
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to read from file '" + path + "'!", CmFileError::ReadFile, cause);
    }
    return done;
}

std::size_t CmSystemFileStream::Write(const void* data, std::size_t count, std::uint32_t /*mode*/) {
    CmFileCalls& calls = CmFileCalls::Get();
    const char* const begin = static_cast<const char*>(data);
    std::size_t done = 0;
    while (done < count) {
        // The type is given explicitly because the limit may be wider than size_t. The result
        // still fits, as it is at most count - done.
        const std::size_t request = mMaxWrite == 0 ? count - done : std::min<std::uint64_t>(count - done, mMaxWrite);
        ssize_t bytes = 0;
        // The try block covers only the system call, so the error for 0 bytes below is thrown
        // without being wrapped.
        try {
            bytes = calls.Write(mFile.Get(), begin + done, request);
            if (bytes < 0) NM_THROW(CmSystemError, "WriteFile");
        } catch (const CmError& cause) {
            NM_THROW(CmFileError, "Failed to write to file '" + mPath + "'!", CmFileError::WriteFile, cause);
        }
        // After a short write, the next one reports the reason. A write of 0 bytes would be repeated forever.
        if (bytes == 0)
            NM_THROW(CmFileError,
                     "Wrote 0 bytes to file '" + mPath + "' which differs from bytes requested (" +
                         std::to_string(request) + ")",
                     CmFileError::WriteFile);
        done += static_cast<std::size_t>(bytes);
    }
    // Reached only after everything is written. A count of 0 gets here without a system call.
    return count;
}

void CmSystemFileStream::Close() { CloseFile(mFile, mPath); }

}  // namespace NmFile
