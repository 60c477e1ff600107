// What is at a path, and small things that files and directories share.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <string>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmFile {

enum class SmKind { Missing = 0, File = 1, Directory = 2 };

// Follows links; one that leads nowhere still is something, a file.
SmKind KindOf(const std::string& path);

// Of the name within an open folder. A link to a directory is one, too.
inline bool IsDirectoryAt(int folder, const char* name) {
    struct stat info;
    return ::fstatat(folder, name, &info, 0) == 0 && S_ISDIR(info.st_mode);
}
inline bool IsLinkToDirectoryAt(int folder, const char* name) {
    struct stat info;
    return ::fstatat(folder, name, &info, AT_SYMLINK_NOFOLLOW) == 0 && S_ISLNK(info.st_mode) &&
           IsDirectoryAt(folder, name);
}

// However the two are named.
inline bool IsSameFile(const struct stat& a, const struct stat& b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// Whether nobody may write it. Such a file is not removed, although the system would let its folder's owner do so.
inline bool IsWriteProtected(const struct stat& info) { return (info.st_mode & 0222) == 0; }

// Cut to whole milliseconds. Throws CmTimeError for a time that no stamp can hold.
inline NmTimeStamp::CmTimeStamp LastWriteOf(const struct stat& info) {
    constexpr std::int64_t never = std::int64_t{1} << 50;  // beyond every stamp, and still a number in milliseconds
    const std::int64_t seconds = std::clamp<std::int64_t>(info.st_mtim.tv_sec, -never, never);
    return NmTimeStamp::CmTimeStamp(seconds * 1000 + info.st_mtim.tv_nsec / 1000000);
}

// False and errno when it fails, as it does for any existing target.
bool MoveWithoutReplacing(const char* source, const char* target);

}  // namespace NmFile
