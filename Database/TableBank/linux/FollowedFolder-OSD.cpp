#include "Database/TableBank/FollowedFolder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <system_error>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/CodedErrors.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"

using NmFile::CmFileHandle;

namespace NmDatabase {
namespace {

std::uint64_t GetInodeOf(const CmFileHandle& folder) {
    struct stat info;
    return folder && ::fstat(folder.Get(), &info) == 0 ? info.st_ino : 0;
}

CmFileHandle OpenFolder(const std::string& path) {
    CmFileHandle folder(NmFile::CmFileCalls::Get().Open(AT_FDCWD, path.c_str(), O_PATH | O_DIRECTORY, 0));
    if (!folder && errno != ENOENT && errno != ENOTDIR)
        NM_THROW(NmError::CmSystemError, "Error opening the folder '" + path + "'!");
    return folder;
}

CmFileHandle FindRenamed(const std::string& bank, std::uint64_t inode) {
    std::error_code error;
    for (std::filesystem::directory_iterator entry(bank, error), end; !error && entry != end; entry.increment(error)) {
        struct stat info;
        if (::stat(entry->path().c_str(), &info) != 0 || info.st_ino != inode) continue;
        if (CmFileHandle folder = OpenFolder(entry->path()); GetInodeOf(folder) == inode) return folder;
    }
    return CmFileHandle();
}

}  // namespace

void CmFollowedFolder::Hold(const NmFile::CmDirectory& directory) {
    if (mFile != CmFileHandle::None) return;
    CmFileHandle folder = OpenFolder(NmFile::SystemPath(directory.GetPath()));
    if (mInode == 0) mInode = GetInodeOf(folder);
    // A listing can miss a folder that is being renamed, and a split renames it twice.
    constexpr int enoughAttempts = 4;
    for (int attempt = 0; attempt < enoughAttempts && GetInodeOf(folder) != mInode; ++attempt)
        folder = FindRenamed(NmFile::SystemPath(directory.GetParentPath()), mInode);
    if (!folder || GetInodeOf(folder) != mInode)
        NM_THROW(CmTableError, "The folder '" + directory.GetPath() + "' no longer exists!",
                 CmTableError::DoesNotExist);
    mFile = folder.Release();
}

void CmFollowedFolder::Release() { CmFileHandle(mFile.exchange(CmFileHandle::None)).Close(); }

// With the dot at its end, the path is that of a directory and not of a link.
std::string CmFollowedFolder::GetPath() const {
    const int file = mFile;
    return file == CmFileHandle::None ? std::string() : "/proc/self/fd/" + std::to_string(file) + "/.";
}

// A deletion takes the configuration first. Its marker is gone again shortly before the folder is.
bool CmFollowedFolder::IsDeleted() const {
    const int file = mFile;
    if (file == CmFileHandle::None) return false;
    const auto exists = [file](const char* name) { return ::faccessat(file, name, F_OK, 0) == 0; };
    struct stat info;
    return exists(TemporaryFileName) || !(exists(ConfigFileName) || exists(ConfigCopyFileName)) ||
           ::fstat(file, &info) != 0 || info.st_nlink == 0;
}

std::uint64_t CmFollowedFolder::FindInode(const NmFile::CmDirectory& directory) {
    return GetInodeOf(OpenFolder(NmFile::SystemPath(directory.GetPath())));
}

// A network file system asks its server for the time whenever a folder is opened.
std::int64_t CmFollowedFolder::FindChangeTime(const NmFile::CmDirectory& directory) {
    const std::string path = NmFile::SystemPath(directory.GetPath());
    const CmFileHandle folder(NmFile::CmFileCalls::Get().Open(AT_FDCWD, path.c_str(), O_RDONLY | O_DIRECTORY, 0));
    struct stat info;
    if (!folder || ::fstat(folder.Get(), &info) != 0) return 0;
    return std::int64_t{info.st_mtim.tv_sec} * 1000 + info.st_mtim.tv_nsec / 1'000'000;
}

}  // namespace NmDatabase
