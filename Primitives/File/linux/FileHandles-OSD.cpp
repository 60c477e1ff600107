// The system calls behind the file streams.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/FileStreams.h"
#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {
namespace {

int CreationFlags(std::uint32_t openMode) {
    switch (openMode) {
        case SmOpenMode::CreateNew:
            return O_CREAT | O_EXCL;
        case SmOpenMode::CreateOrReplace:
            return O_CREAT | O_TRUNC;
        case SmOpenMode::OpenOrCreate:
            return O_CREAT;
        case SmOpenMode::EmptyExisting:
            return O_TRUNC;
        default:
            return 0;
    }
}

bool Grow(int file, std::uint64_t oldSize, std::uint64_t size) {
    CmFileCalls& calls = CmFileCalls::Get();
    if (calls.Allocate(file, size) == 0) return true;
    if (errno == EOPNOTSUPP || errno == ENOSYS) return calls.SetLength(file, size) == 0;
    // Release the space that was reserved, so that a failure leaves the file unchanged.
    const int reason = errno;
    (void)calls.SetLength(file, oldSize);
    errno = reason;
    return false;
}

}  // namespace

std::string SystemPath(const std::string& path) {
    if (path.find('\0') != std::string::npos) return std::string();
    std::string result = path;
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

std::string SystemPathOfEntry(const std::string& path) {
    std::string result = SystemPath(path);
    while (result.size() > 1 && result.back() == '/') result.pop_back();
    return result;
}

void CmFileHandle::Reset(int file) {
    if (mFile != None && mFile != file) ::close(mFile);
    mFile = file;
}

int CmFileHelpersOS::Open(const std::string& path, std::uint32_t openMode, std::uint32_t access, std::uint32_t flags) {
    const bool writes = access == SmAccess::Write || access == SmAccess::ReadWrite;
    if (!writes && openMode <= SmOpenMode::EmptyExisting && openMode != SmOpenMode::OpenExisting)
        NM_THROW(CmFileError, "Failed to open file '" + path + "'. Refuse to create new file in read mode!",
                 CmFileError::OpenFile);
    const int direction = access == SmAccess::Write ? O_WRONLY : writes ? O_RDWR : O_RDONLY;
    try {
        CmFileHandle file(CmFileCalls::Get().Open(AT_FDCWD, SystemPath(path).c_str(),
                                                  direction | CreationFlags(openMode) | (flags == 1 ? O_DIRECT : 0),
                                                  0666));
        if (!file) NM_THROW(CmSystemError, "CreateFile");
        struct stat info;
        if (!writes && ::fstat(file.Get(), &info) == 0 && S_ISDIR(info.st_mode)) {
            errno = EISDIR;  // open() accepts directories for reading.
            NM_THROW(CmSystemError, "CreateFile");
        }
        return file.Release();
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to open file '" + path + "'!", CmFileError::OpenFile, cause);
    }
}

void CmFileHelpersOS::Seek(int file, const std::string& path, std::int64_t offset, std::uint32_t origin) {
    const int from = origin == SmSeekOrigin::Current ? SEEK_CUR : origin == SmSeekOrigin::End ? SEEK_END : SEEK_SET;
    try {
        if (::lseek(file, offset, from) == -1) NM_THROW(CmSystemError, "SetFilePointerEx");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to seek file position in '" + path + "'!", CmFileError::Seek, cause);
    }
}

std::uint64_t CmFileHelpersOS::GetPosition(int file, const std::string& path) {
    try {
        const off_t position = ::lseek(file, 0, SEEK_CUR);
        if (position == -1) NM_THROW(CmSystemError, "SetFilePointerEx");
        return static_cast<std::uint64_t>(position);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to get file pointer position of '" + path + "'!", CmFileError::GetPosition,
                 cause);
    }
}

std::uint64_t CmFileHelpersOS::GetSize(int file, const std::string& path) {
    try {
        struct stat info;
        if (::fstat(file, &info) != 0) NM_THROW(CmSystemError, "GetFileSizeEx");
        return static_cast<std::uint64_t>(info.st_size);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to get file length of '" + path + "'!", CmFileError::GetFileSize, cause);
    }
}

void CmFileHelpersOS::SetSize(int file, const std::string& path, std::uint64_t size) {
    Seek(file, path, static_cast<std::int64_t>(size), SmSeekOrigin::Begin);
    const std::uint64_t oldSize = GetSize(file, path);
    try {
        if (size > oldSize ? !Grow(file, oldSize, size) : CmFileCalls::Get().SetLength(file, size) != 0)
            NM_THROW(CmSystemError, "SetEndOfFile");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to set file length of '" + path + "'!", CmFileError::SetFileSize, cause);
    }
}

void CmFileHelpersOS::Flush(int file, const std::string& path) {
    try {
        if (CmFileCalls::Get().Sync(file) != 0) NM_THROW(CmSystemError, "FlushFileBuffers");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to flush buffers to file '" + path + "'!", CmFileError::Flush, cause);
    }
}

void CloseFile(CmFileHandle& file, const std::string& path) {
    try {
        if (file && CmFileCalls::Get().Close(file.Release()) != 0) NM_THROW(CmSystemError, "CloseHandle");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to write to file '" + path + "'!", CmFileError::WriteFile, cause);
    }
}

bool CmFileHelpersOS::IsOffline(int file, const std::string& path) {
    try {
        struct stat info;
        if (::fstat(file, &info) != 0) NM_THROW(CmSystemError, "GetFileInformationByHandle");
        return false;
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to get attributes of file '" + path + "'!", CmFileError::GetAttributes, cause);
    }
}

bool CmFileHelpersOS::IsLink(const std::string& path) {
    struct stat info;
    return ::lstat(SystemPathOfEntry(path).c_str(), &info) == 0 && S_ISLNK(info.st_mode);
}

}  // namespace NmFile
