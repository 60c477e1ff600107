// Reads the entries of one directory in the file system's order, skipping "." and "..". Failures: CmSystemError.
#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>

namespace NmFile {

struct SmEntry {
    const char* name;  // Valid until the next entry is read.
    bool isDirectory;  // Also true for a link to a directory.
    bool isLink;
    struct stat info;  // Follows links. Set only with WithStatus, and never for a directory.
};

class CmDirectoryReader {
public:
    enum class SmDetail { KindOnly, WithStatus };

    // A recursive walk keeps one reader open for each level. To protect the stack, a thread can have only this many
    // open; a deeper tree fails with ELOOP.
    static constexpr int MaxDepth = 256;

    // A link at the end of the path is followed unless flags contains O_NOFOLLOW.
    CmDirectoryReader(int folder, const char* path, SmDetail detail, int flags = 0);
    ~CmDirectoryReader();
    // Returns false when there are no more entries.
    bool Next(SmEntry& entry);
    // Returns the directory's descriptor, for use with the *at system calls.
    int GetFolder() const { return ::dirfd(mStream.get()); }

private:
    bool Describe(const dirent& found, SmEntry& entry) const;

    struct SmCloser {
        void operator()(DIR* stream) const { ::closedir(stream); }
    };
    std::unique_ptr<DIR, SmCloser> mStream;
    const SmDetail mDetail;
};

// Returns false if the name contains a backslash. Such a name would be taken for a path, so listings omit it. Copying
// and removing trees use the names directly and are not affected.
bool HasPath(const SmEntry& entry);

}  // namespace NmFile
