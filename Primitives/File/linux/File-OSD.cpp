// The system calls behind CmFile.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <memory>
#include <random>

#include "Primitives/Clock/Clock.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"
#include "Primitives/File/linux/Status.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {
namespace {

std::string NotAFile(const std::string& path) { return "'" + path + "' is not a regular file!"; }

constexpr std::size_t OverwriteBlock = 1 << 20;

// Fills the buffer with the pattern of an overwriting pass. The passes write zeros, ones, two random patterns, two
// alternating patterns and a last random one.
void FillPattern(char* buffer, std::size_t count, std::uint64_t pass) {
    std::array<char, 16> tile;
    std::random_device random;
    switch (pass % 7) {
        case 0:
            tile.fill('\x00');
            break;
        case 1:
            tile.fill('\xFF');
            break;
        case 4:
        case 5:
            for (std::size_t i = 0; i < tile.size(); ++i) tile[i] = (i + pass % 7) % 2 == 0 ? '\x00' : '\xFF';
            break;
        default:
            for (char& each : tile) each = static_cast<char>(random());
    }
    for (std::size_t i = 0; i < count; i += tile.size())
        std::copy_n(tile.begin(), std::min(tile.size(), count - i), buffer + i);
}

void WriteRegion(int file, const char* block, std::uint64_t offset, std::uint64_t region) {
    if (::lseek(file, static_cast<off_t>(offset), SEEK_SET) == -1) NM_THROW(CmSystemError, "");
    while (region > 0) {
        const ssize_t bytes = CmFileCalls::Get().Write(file, block, std::min<std::uint64_t>(region, OverwriteBlock));
        if (bytes <= 0) NM_THROW(CmSystemError, "");
        region -= static_cast<std::uint64_t>(bytes);
    }
}

void OverwriteAt(int folder, const char* name, const std::string& path, std::uint64_t offset, std::uint64_t passes,
                 int flags) {
    try {
        const std::unique_ptr<char[]> block(new char[OverwriteBlock]);
        const CmFileHandle file(CmFileCalls::Get().Open(folder, name, O_WRONLY | O_NONBLOCK | O_DSYNC | flags, 0));
        struct stat info;
        if (!file || ::fstat(file.Get(), &info) != 0) NM_THROW(CmSystemError, "");
        const auto size = static_cast<std::uint64_t>(info.st_size);
        if (offset >= size) return;
        for (std::uint64_t pass = 0; pass < passes; ++pass) {
            FillPattern(block.get(), std::min<std::uint64_t>(size - offset, OverwriteBlock), pass);
            WriteRegion(file.Get(), block.get(), offset, size - offset);
        }
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error overwriting file '" + path + "'!", CmFileError::OverwriteFile, cause);
    }
}

// The last step of a move, after the target was created. Removes the source or, if that fails, the target.
bool RemoveOrUndo(const char* source, const char* target) {
    CmFileCalls& calls = CmFileCalls::Get();
    if (calls.Remove(AT_FDCWD, source, 0) == 0) return true;
    const int reason = errno;
    (void)calls.Remove(AT_FDCWD, target, 0);
    errno = reason;
    return false;
}

// For file systems without RENAME_NOREPLACE. Creating a hard link also fails if the target exists.
bool MoveInSteps(const char* source, const char* target) {
    struct stat info;
    if (::lstat(source, &info) != 0) return false;
    if (!S_ISDIR(info.st_mode)) {
        if (::link(source, target) == 0) return RemoveOrUndo(source, target);
        if (errno == EEXIST) return false;
    }
    if (::lstat(target, &info) == 0) {
        errno = EEXIST;
        return false;
    }
    return errno == ENOENT && CmFileCalls::Get().Rename(source, target, 0) == 0;
}

// Removes the source only after the copy has been synced to the other disk.
void MoveToOtherFileSystem(const std::string& source, const std::string& target, const std::string& targetFolder) {
    CopyFileAt(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), false);
    if (!SyncFileAt(AT_FDCWD, target.c_str()) || !SyncFolder(targetFolder.c_str())) {
        const int reason = errno;
        (void)CmFileCalls::Get().Remove(AT_FDCWD, target.c_str(), 0);
        errno = reason;
        NM_THROW(CmSystemError, "");
    }
    if (!RemoveOrUndo(source.c_str(), target.c_str())) NM_THROW(CmSystemError, "");
}

}  // namespace

bool SyncFileAt(int folder, const char* name) {
    const CmFileHandle file(CmFileCalls::Get().Open(folder, name, O_RDONLY | O_NONBLOCK, 0));
    return file && CmFileCalls::Get().Sync(file.Get()) == 0;
}

bool SyncFolder(const char* path) {
    const CmFileHandle folder(CmFileCalls::Get().Open(AT_FDCWD, path, O_RDONLY | O_DIRECTORY, 0));
    return folder ? CmFileCalls::Get().Sync(folder.Get()) == 0 || errno == EINVAL : errno == EACCES;
}

bool MoveWithoutReplacing(const char* source, const char* target) {
    if (CmFileCalls::Get().Rename(source, target, RENAME_NOREPLACE) == 0) return true;
    return (errno == EINVAL || errno == ENOSYS) && MoveInSteps(source, target);
}

int CmFile::GetStateOfFile(const std::string& path) { return static_cast<int>(KindOf(path)); }

bool CmFile::IsRegular() const {
    struct stat info;
    return ::stat(SystemPath(mPath).c_str(), &info) == 0 && S_ISREG(info.st_mode);
}

std::uint64_t CmFile::GetSizeOfFile(const std::string& path) {
    try {
        struct stat info;
        if (::stat(SystemPath(path).c_str(), &info) != 0) NM_THROW(CmSystemError, "CreateFile failed to open file!");
        if (S_ISDIR(info.st_mode)) NM_THROW(CmFileError, "File is not a regular file!", CmFileError::WrongKind);
        return static_cast<std::uint64_t>(info.st_size);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to get file size of '" + path + "'!", CmFileError::GetFileSize, cause);
    }
}

NmTimeStamp::CmTimeStamp CmFile::GetTimeStamp() const {
    try {
        struct stat info;
        if (::stat(SystemPath(mPath).c_str(), &info) != 0) NM_THROW(CmSystemError, "");
        if (S_ISDIR(info.st_mode)) NM_THROW(CmFileError, NotAFile(mPath), CmFileError::WrongKind);
        return LastWriteOf(info);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error getting time stamp of file '" + mPath + "'!", CmFileError::GetTimeStamp, cause);
    }
}

void CmFile::Copy(const CmFile& target, bool overwrite) const {
    try {
        if (GetState() == SmFileState::Directory) NM_THROW(CmFileError, NotAFile(mPath), CmFileError::WrongKind);
        CopyFileAt(AT_FDCWD, SystemPath(mPath).c_str(), AT_FDCWD, SystemPath(target.mPath).c_str(), overwrite);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error copying file '" + mPath + "' to file '" + target.mPath + "'!",
                 CmFileError::CopyFile, cause);
    }
}

void CmFile::Move(const CmFile& target) const {
    try {
        if (GetState() == SmFileState::Directory) NM_THROW(CmFileError, NotAFile(mPath), CmFileError::WrongKind);
        const std::string from = SystemPath(mPath), to = SystemPath(target.mPath);
        if (MoveWithoutReplacing(from.c_str(), to.c_str())) return;
        if (errno != EXDEV) NM_THROW(CmSystemError, "");
        const std::string folder = SystemPath(target.GetDirectoryPath());
        MoveToOtherFileSystem(from, to, folder.empty() ? "." : folder);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error moving file '" + mPath + "' to file '" + target.mPath + "'!",
                 CmFileError::MoveFile, cause);
    }
}

void CmFile::MoveReplacing(const CmFile& target) const {
    try {
        if (GetState() == SmFileState::Directory) NM_THROW(CmFileError, NotAFile(mPath), CmFileError::WrongKind);
        if (CmFileCalls::Get().Rename(SystemPath(mPath).c_str(), SystemPath(target.mPath).c_str(), 0) != 0)
            NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error moving file '" + mPath + "' to file '" + target.mPath + "'!",
                 CmFileError::MoveFile, cause);
    }
}

void CmFile::Sync() const {
    try {
        if (!SyncFileAt(AT_FDCWD, SystemPath(mPath).c_str())) NM_THROW(CmSystemError, "FlushFileBuffers");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Failed to flush buffers to file '" + mPath + "'!", CmFileError::Flush, cause);
    }
}

void CmFile::Delete(std::uint64_t overwritePasses) const {
    DeleteFileAt(AT_FDCWD, SystemPath(mPath).c_str(), mPath, overwritePasses);
}

void DeleteFileAt(int folder, const char* name, const std::string& path, std::uint64_t overwritePasses) {
    try {
        struct stat info;
        if (::fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) != 0) NM_THROW(CmSystemError, "");
        const bool isLink = S_ISLNK(info.st_mode);
        if (S_ISDIR(info.st_mode) || (isLink && IsDirectoryAt(folder, name)))
            NM_THROW(CmFileError, NotAFile(path), CmFileError::WrongKind);
        if (!isLink && IsWriteProtected(info)) {
            errno = EACCES;
            NM_THROW(CmSystemError, "");
        }
        if (overwritePasses != 0 && S_ISREG(info.st_mode))
            OverwriteAt(folder, name, path, 0, overwritePasses, O_NOFOLLOW);
        if (CmFileCalls::Get().Remove(folder, name, 0) != 0) NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error deleting file '" + path + "'!", CmFileError::DeleteFile, cause);
    }
}

void CmFile::Overwrite(std::uint64_t offset, std::uint64_t passes) const {
    OverwriteAt(AT_FDCWD, SystemPath(mPath).c_str(), mPath, offset, passes, 0);
}

void CmFile::Touch() const {
    try {
        if (GetState() == SmFileState::Directory) NM_THROW(CmFileError, NotAFile(mPath), CmFileError::WrongKind);
        const CmFileHandle file(
            CmFileCalls::Get().Open(AT_FDCWD, SystemPath(mPath).c_str(), O_WRONLY | O_CREAT | O_NONBLOCK, 0666));
        if (!file || ::futimens(file.Get(), nullptr) != 0) NM_THROW(CmSystemError, "");
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error touching file '" + mPath + "'!", CmFileError::TouchFile, cause);
    }
}

void CmFile::Truncate(std::uint64_t newSize, std::uint64_t overwritePasses) const {
    try {
        std::uint64_t size = 0;
        try {
            size = GetSize();
        } catch (const CmFileError&) {
            // The call that opens the file below reports the error.
        }
        if (newSize > size) {
            const std::string folder = GetDirectoryPath();
            if (CmDirectory::GetAvailableSpace(folder.empty() ? "." : folder) <= newSize - size)
                NM_THROW(CmFileError, "File too big '" + mPath + "'!", CmFileError::TruncateFile);
        } else if (overwritePasses != 0) {
            Overwrite(newSize, overwritePasses);
        }
        const CmFileHandle file(CmFileCalls::Get().Open(AT_FDCWD, SystemPath(mPath).c_str(), O_RDWR, 0));
        if (!file) NM_THROW(CmFileError, "Error opening file for write!", CmFileError::OpenFile);
        try {
            CmFileHelpersOS::SetSize(file.Get(), mPath, newSize);
        } catch (const CmError& cause) {
            NM_THROW(CmError, "Error resizing file!", cause);
        }
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error truncating file '" + mPath + "'!", CmFileError::TruncateFile, cause);
    }
}

void CmFile::ModifyAccessRights(bool allow, bool read, bool write, bool execute) const {
    try {
        AddAceToObjectsSecurityDescriptor(mPath, (read ? 4u : 0u) | (write ? 2u : 0u) | (execute ? 1u : 0u), allow);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error modifying access rights of file '" + mPath + "'!", CmFileError::ModifyAccessRights,
                 cause);
    }
}

void AddAceToObjectsSecurityDescriptor(const std::string& path, std::uint32_t rights, bool allow) {
    const std::string name = SystemPath(path);
    const mode_t groupRights = (rights & 7) << 3;
    struct stat info;
    if (::stat(name.c_str(), &info) != 0) NM_THROW(CmSystemError, "Error getting pointer to existing DACL of object!");
    const mode_t mode = allow ? info.st_mode | groupRights : info.st_mode & ~groupRights;
    if (::chmod(name.c_str(), mode & 07777) != 0)
        NM_THROW(CmSystemError, "Error attaching new DACL to the object's DACL!");
}

void CmFile::OpenOutputStream(std::ofstream& stream, std::ios_base::openmode mode, std::int32_t retries) const {
    const std::string path = SystemPath(mPath);
    for (std::int32_t attempt = 0;; ++attempt) {
        if (stream.rdbuf()->open(path, mode | std::ios_base::out) != nullptr)
            stream.clear();
        else
            stream.setstate(std::ios_base::failbit);
        if (stream || attempt >= retries) return;
        NmThread::CmClock::Sleep(std::chrono::milliseconds(200));
        stream.clear();
    }
}

}  // namespace NmFile
