// Small queries about paths that the file and directory code share.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <string>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmFile {

enum class SmKind { Missing = 0, File = 1, Directory = 2 };

// Follows links. A dangling link counts as a file.
SmKind KindOf(const std::string& path);

// The name is relative to the open directory. A link to a directory counts as a directory.
inline bool IsDirectoryAt(int folder, const char* name) {
    struct stat info;
    return ::fstatat(folder, name, &info, 0) == 0 && S_ISDIR(info.st_mode);
}
inline bool IsLinkToDirectoryAt(int folder, const char* name) {
    struct stat info;
    return ::fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && S_ISLNK(info.st_mode) &&
           IsDirectoryAt(folder, name);
}

// Compares device and inode, so the names do not matter.
inline bool IsSameFile(const struct stat& a, const struct stat& b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// Returns true if no one has write permission. The library refuses to delete such a file, although the system would
// allow it.
inline bool IsWriteProtected(const struct stat& info) { return (info.st_mode & 0222) == 0; }

// Returns the modification time truncated to milliseconds. Throws CmTimeError if it is out of range.
inline NmTimeStamp::CmTimeStamp LastWriteOf(const struct stat& info) {
    constexpr std::int64_t never = std::int64_t{1} << 50;  // Out of range, but does not overflow as milliseconds.
    const std::int64_t seconds = std::clamp<std::int64_t>(info.st_mtim.tv_sec, -never, never);
    return NmTimeStamp::CmTimeStamp(seconds * 1000 + info.st_mtim.tv_nsec / 1000000);
}

// Returns false and sets errno on failure. It always fails if the target exists.
bool MoveWithoutReplacing(const char* source, const char* target);

}  // namespace NmFile
