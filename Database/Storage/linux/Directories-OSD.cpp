#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <list>
#include <system_error>

#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/File/linux/FileCalls.h"

namespace NmDatabase {
namespace {

// The fields are zero if it does not answer.
NmFile::SmSpace AskFileSystem(const NmFile::CmDirectory& directory) {
    NmFile::SmSpace space;
    if (NmFile::CmFileCalls::Get().GetSpace(directory.GetPath().c_str(), space) != 0) return {};
    return space;
}

std::uint64_t GetShareOfFile(const NmFile::SmSpace& space) {
    return space.mostFiles == 0 ? 0 : space.total / space.mostFiles;
}

}  // namespace

// The rights on the parent are not in question, because the bank creates and deletes other folders there.
bool CmDatabaseStorage::IsDeletable(const CmDirectory& directory) {
    if (::faccessat(AT_FDCWD, directory.GetPath().c_str(), W_OK | X_OK, AT_EACCESS) != 0)
        return errno != EACCES && errno != EPERM;
    try {
        std::list<CmFile> files;
        std::list<CmDirectory> subfolders;
        directory.List(files, subfolders);
        return std::ranges::all_of(subfolders, IsDeletable);
    } catch (const NmError::CmError&) {
        return true;  // The deletion will tell.
    }
}

std::uint64_t CmDatabaseStorage::GetAvailableSpace(const CmDirectory& directory) {
    const std::uint64_t available = directory.GetAvailableSpace();
    const NmFile::SmSpace space = AskFileSystem(directory);
    // A file system can hold more files than it has bytes.
    const std::uint64_t sizeOfFile = GetShareOfFile(space);
    return sizeOfFile == 0 ? available : std::min(available, space.availableFiles * sizeOfFile);
}

std::uint64_t CmDatabaseStorage::GetSizeOfFile(const CmDirectory& directory) {
    return GetShareOfFile(AskFileSystem(directory));
}

// Other programs use the disk, too, so numbers from different calls must not be compared.
std::uint64_t CmDatabaseStorage::GetUnusableSpace(const CmDirectory& directory) {
    std::error_code unknown;
    const std::filesystem::space_info bytes = std::filesystem::space(directory.GetPath(), unknown);
    const NmFile::SmSpace space = AskFileSystem(directory);
    const std::uint64_t sizeOfFile = GetShareOfFile(space);
    const std::uint64_t withoutFiles =
        sizeOfFile == 0 ? 0 : space.available - std::min(space.available, space.availableFiles * sizeOfFile);
    return bytes.free - bytes.available + withoutFiles;
}

}  // namespace NmDatabase
