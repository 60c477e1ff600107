/*
 * Resolves a directory once, on construction, to a canonical path and to the device and inode
 * numbers of itself and its ancestors. The comparisons accept a match of either kind, because a
 * bind mount gives one directory two canonical paths.
 */
#include "Database/BankManager/DirectoryLocation.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "Primitives/File/FileHelpersOS.h"

namespace NmDatabase {

CmDirectoryLocation::CmDirectoryLocation(const NmFile::CmDirectory& directory) {
    const std::filesystem::path given = NmFile::SystemPathOfEntry(directory.GetPath());
    std::error_code error;
    std::filesystem::path path = std::filesystem::weakly_canonical(std::filesystem::absolute(given, error), error);
    if (error) path = given;
    mResolvedPath = NmFile::SystemPathOfEntry(path.string());

    struct stat info;
    mExists = ::stat(mResolvedPath.c_str(), &info) == 0;
    if (mExists) mId = {info.st_dev, info.st_ino};
    // "/a/b" yields the ids of "/a" and "/", where the loop ends because the root has no relative
    // part.
    for (path = mResolvedPath; path.has_relative_path();) {
        path = path.parent_path();
        if (::stat(path.c_str(), &info) == 0) mAncestorIds.emplace_back(info.st_dev, info.st_ino);
    }
}

bool CmDirectoryLocation::IsSameAs(const CmDirectoryLocation& other) const {
    return mResolvedPath == other.mResolvedPath || (mExists && other.mExists && mId == other.mId);
}

bool CmDirectoryLocation::IsBelow(const CmDirectoryLocation& ancestor) const {
    // The added slash keeps "/a/bc" from counting as below "/a/b".
    return mResolvedPath.starts_with(ancestor.mResolvedPath + "/") ||
           (ancestor.mExists &&
            std::find(mAncestorIds.begin(), mAncestorIds.end(), ancestor.mId) != mAncestorIds.end());
}

}  // namespace NmDatabase
