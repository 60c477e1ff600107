// Where a directory really is, so that two paths to one place can be recognized through links, ".." and bind mounts.
// A plain value. The constructor asks the disk and never fails; the comparisons do not touch it.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "Primitives/File/Directory.h"

namespace NmDatabase {

class CmDirectoryLocation {
public:
    // The directory need not exist.
    explicit CmDirectoryLocation(const NmFile::CmDirectory& directory);

    bool IsSameAs(const CmDirectoryLocation& other) const;
    // Both are false for the same directory.
    bool IsBelow(const CmDirectoryLocation& ancestor) const;
    bool Overlaps(const CmDirectoryLocation& other) const { return IsBelow(other) || other.IsBelow(*this); }

private:
    using CmFileId = std::pair<std::uint64_t, std::uint64_t>;  // The device and the inode.

    std::string mResolvedPath;
    bool mExists = false;
    CmFileId mId;
    std::vector<CmFileId> mAncestorIds;
};

}  // namespace NmDatabase
