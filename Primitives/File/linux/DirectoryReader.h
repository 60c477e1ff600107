// The entries of one directory, in the file system's order, without "." and "..". Throws CmSystemError.
#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

namespace NmFile {

struct SmEntry {
    const char* name;  // until the next entry is read
    bool isDirectory;  // also a link to one
    bool isLink;
    struct stat info;  // of what a link leads to; only when asked for, and never for directories
};

class CmDirectoryReader {
public:
    enum class SmDetail { KindOnly, WithStatus };

    // A recursive walk keeps one reader open for each level. To protect the stack, a thread can have only this many
    // open; a deeper tree fails with ELOOP.
    static constexpr int MaxDepth = 256;

    // Links at the end of the path are followed unless flags hold O_NOFOLLOW.
    CmDirectoryReader(int folder, const char* path, SmDetail detail, int flags = 0);
    ~CmDirectoryReader();
    // False at the end.
    bool Next(SmEntry& entry);
    // For operations on entries by name.
    int GetFolder() const { return ::dirfd(mStream.get()); }

private:
    bool Describe(const dirent& found, SmEntry& entry) const;

    struct SmCloser {
        void operator()(DIR* stream) const { ::closedir(stream); }
    };
    std::unique_ptr<DIR, SmCloser> mStream;
    const SmDetail mDetail;
};

// Names that hold a backslash cannot be told apart from paths, so no path leads to such an entry: listings leave it
// out. Copying and removing whole trees work on the names themselves.
bool HasPath(const SmEntry& entry);

}  // namespace NmFile
