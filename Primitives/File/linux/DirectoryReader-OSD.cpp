#include "Primitives/File/linux/DirectoryReader.h"

#include <fcntl.h>

#include <cerrno>
#include <cstring>

#include "Primitives/Error/Error.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"

using NmError::CmSystemError;

namespace NmFile {
namespace {

thread_local int openReaders = 0;

// Returns false if the entry has been removed in the meantime, and throws if its status cannot be read.
bool GetStatus(int folder, const char* name, int flags, struct stat& info) {
    if (::fstatat(folder, name, &info, flags) == 0) return true;
    if (errno != ENOENT) NM_THROW(CmSystemError, "Error reading directory entries!");
    return false;
}

}  // namespace

CmDirectoryReader::CmDirectoryReader(int folder, const char* path, SmDetail detail, int flags) : mDetail(detail) {
    if (openReaders >= MaxDepth) {
        errno = ELOOP;
        NM_THROW(CmSystemError, "Error opening directory!");
    }
    CmFileHandle handle(CmFileCalls::Get().Open(folder, path, O_RDONLY | O_DIRECTORY | flags, 0));
    if (handle) mStream.reset(::fdopendir(handle.Get()));
    if (!mStream) NM_THROW(CmSystemError, "Error opening directory!");
    (void)handle.Release();  // The stream owns it now.
    ++openReaders;
}

CmDirectoryReader::~CmDirectoryReader() { --openReaders; }

bool CmDirectoryReader::Next(SmEntry& entry) {
    for (;;) {
        errno = 0;
        const dirent* const found = ::readdir(mStream.get());
        if (found == nullptr && errno != 0) NM_THROW(CmSystemError, "Error reading directory entries!");
        if (found == nullptr) return false;
        if (std::strcmp(found->d_name, ".") == 0 || std::strcmp(found->d_name, "..") == 0) continue;
        if (Describe(*found, entry)) return true;
    }
}

// Returns false if the entry has been removed in the meantime.
bool CmDirectoryReader::Describe(const dirent& found, SmEntry& entry) const {
    entry.name = found.d_name;
    entry.isDirectory = found.d_type == DT_DIR;
    entry.isLink = found.d_type == DT_LNK;
    const bool kindIsKnown = found.d_type != DT_UNKNOWN && found.d_type != DT_LNK;
    if (entry.isDirectory || (kindIsKnown && mDetail == SmDetail::KindOnly)) return true;
    if (found.d_type == DT_UNKNOWN) {
        if (!GetStatus(GetFolder(), found.d_name, AT_SYMLINK_NOFOLLOW, entry.info)) return false;
        entry.isLink = S_ISLNK(entry.info.st_mode);
    }
    // A broken link counts as a file, with the size and time of the link itself.
    if (::fstatat(GetFolder(), found.d_name, &entry.info, 0) != 0 &&
        !GetStatus(GetFolder(), found.d_name, AT_SYMLINK_NOFOLLOW, entry.info))
        return false;
    entry.isDirectory = S_ISDIR(entry.info.st_mode);
    return true;
}

bool HasPath(const SmEntry& entry) { return std::strchr(entry.name, '\\') == nullptr; }

}  // namespace NmFile
