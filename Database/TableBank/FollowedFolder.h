// The folder of a table in a bank that this process only reads.
//
// The process that records into the bank can rename the folder at any time: a split turns it into that of an archive,
// and puts another one in its place. So the object remembers which folder it is. While the folder is held, its files
// can be read by GetPath, whatever its name is.
//
// Call Hold and Release from one thread at a time. The others are thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "Primitives/File/Directory.h"

namespace NmDatabase {

class CmFollowedFolder {
public:
    CmFollowedFolder() = default;
    ~CmFollowedFolder() { Release(); }
    CmFollowedFolder(const CmFollowedFolder&) = delete;
    CmFollowedFolder& operator=(const CmFollowedFolder&) = delete;

    // The first call takes the folder at the path, and further ones the same folder. Throws CmTableError::DoesNotExist
    // if it is no longer in its bank.
    void Hold(const NmFile::CmDirectory& directory);
    void Release();
    // Returns an empty string unless the folder is held.
    std::string GetPath() const;
    // Returns true if the held folder is being deleted, or has been. Its records may be in another bank by now.
    bool IsDeleted() const;
    // Returns 0 before the first Hold.
    std::uint64_t GetInode() const { return mInode; }
    // Returns 0 if there is no folder.
    static std::uint64_t FindInode(const NmFile::CmDirectory& directory);
    // Returns when a folder was last created, renamed or deleted in this one, in milliseconds since 1970, or 0 if it
    // cannot be read.
    static std::int64_t FindChangeTime(const NmFile::CmDirectory& directory);

private:
    std::atomic<std::uint64_t> mInode{0};
    std::atomic<int> mFile{-1};
};

}  // namespace NmDatabase
