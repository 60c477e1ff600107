// A directory path, with operations to list, create, copy, move, sync and remove trees and to query file systems.
//
// One trailing separator is removed from the path. Directories are compared by path, ignoring case, and the shorter
// path comes first, so they can be map keys. Checks for the same location on disk never rely on that comparison.
//
// A symbolic link to a directory is listed as a directory, but recursive operations do not follow it, and removing it
// removes only the link. Recursive operations may refuse a tree that is more than 256 levels deep.
//
// This is a value type. Failures: CmFileError, with the failed step as its cause.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <string>

#include "Primitives/File/File.h"

namespace NmFile {

// What CmDirectory::GetState finds at a path.
struct SmDirectoryState {
    enum : int { Missing = 0, Directory = 1, Other = 2 };
};

class CmDirectory {
public:
    // Pass this to the constructor to get the system's temporary directory.
    static constexpr std::uint32_t Temporary = 0;

    CmDirectory() = default;
    // Implicit, so that a path string can be passed wherever a directory is expected.
    CmDirectory(const std::string& path);
    CmDirectory(const std::string& parentPath, const std::string& name);
    explicit CmDirectory(std::uint32_t constant) { InitFromConstant(constant); }
    CmDirectory(const CmDirectory&) = default;
    CmDirectory& operator=(const CmDirectory&) = default;
    virtual ~CmDirectory() = default;

    std::string GetPath() const { return mPath; }
    std::string GetName() const;
    std::string GetParentPath() const;
    // Returns ".\" if the path has no root.
    std::string GetRoot() const;
    bool IsAbsolute() const;
    // Compares paths, ignoring case. A directory is not a subdirectory of itself.
    bool IsSubdirectoryOf(const CmDirectory& ancestor) const;
    bool operator==(const CmDirectory& other) const;
    bool operator<(const CmDirectory& other) const;
    CmDirectory operator+(const CmDirectory& subdirectory) const { return CmDirectory(mPath, subdirectory.mPath); }
    CmDirectory operator+(const std::string& name) const { return CmDirectory(mPath, name); }
    CmFile operator+(const CmFile& file) const { return CmFile(mPath, file.GetPath()); }

    // Returns one of SmDirectoryState.
    int GetState() const { return GetStateOfDirectory(mPath); }
    static int GetStateOfDirectory(const std::string& path);
    // Returns whether files can be created in the directory. Never throws.
    bool IsWritable() const;
    // Returns the total size of all files in the tree, in bytes.
    std::uint64_t GetSize() const;

    // The listing methods clear their results first, do not recurse, and keep the file system's order.
    void List(std::list<SmFileInfo>& files, std::list<CmDirectory>& subdirectories) const;
    void List(std::list<CmFile>& files, std::list<CmDirectory>& subdirectories) const;
    // An entry is listed if the filter returns true.
    using CmFilter = std::function<bool(const std::string& name, bool isDirectory)>;
    void ListFilter(std::list<CmFile>& files, std::list<CmDirectory>& subdirectories, const CmFilter& filter) const;
    static void ListFilter(const std::string& path, std::list<CmFile>& files, std::list<CmDirectory>& subdirectories,
                           const CmFilter& filter);
    // Lists the names of the files with their sizes, and the names of the subdirectories.
    void Index(std::map<std::string, std::uint64_t>& files, std::set<std::string>& subdirectories) const;
    // Calls the callback for every entry, visiting a directory before its contents. If the callback returns false, the
    // walk stops and returns false. CmFileHelpers::Enumerate does the same with UTF-8 strings.
    using CmWideCallback =
        std::function<bool(const wchar_t* directory, const wchar_t* name, std::uint64_t size, bool isDirectory)>;
    static bool Enumerate(const std::string& path, bool recursive, const CmWideCallback& callback);

    // Throws if the directory already exists.
    void Make(bool recursive) const;
    void Move(const CmDirectory& target) const { Move(mPath, target.mPath); }
    // Throws if anything exists at the target, or if the target is on another file system.
    static void Move(const std::string& source, const std::string& target);
    // The callback is called before each subdirectory and after each file. If it returns false, CopyTo stops and
    // returns false. Files and links with the same name in the target are replaced. Copying a directory into itself
    // throws. Nothing is synced.
    using CmCopyCallback = std::function<bool(bool isDirectory)>;
    bool CopyTo(const CmDirectory& target, const CmCopyCallback& callback) const;
    // If recursive is true, this also removes the contents. Each file is deleted as by CmFile::Delete.
    void Remove(bool recursive, std::uint64_t overwritePasses = 0) const;
    static void RemoveTree(const std::string& path);

    // Returns when the directory's entries are on the disk: the names that were created, renamed or removed in it. This
    // covers neither the content of its files nor its own name in its parent. An empty path is the working directory.
    void Sync() const;
    // Syncs every file and directory below this one, and then this one. Links are not followed.
    void SyncTree() const;
    // Syncs the whole file system that holds this directory. For many files, this is much faster than SyncTree.
    void SyncFileSystem() const;

    // These return the bytes available to the caller on the file system that holds the path, and its total size.
    std::uint64_t GetAvailableSpace() const { return GetAvailableSpace(mPath); }
    static std::uint64_t GetAvailableSpace(const std::string& path);
    static std::uint64_t GetTotalSpace(const std::string& path);
    // Returns the mount points of the given kinds, which are the bits of SmMountKind (linux/Mounts.h). "/" counts as
    // fixed.
    static std::list<CmDirectory> GetRoots(std::uint32_t kinds);
    // Returns a string that is equal for two directories if and only if they are on the same file system.
    std::wstring GetVolumeName() const { return GetVolumeName(mPath); }
    static std::wstring GetVolumeName(const std::string& path);
    // Writes a display name for desktop programs to the directory's "desktop.ini". An empty name deletes that file.
    // Returns the change in the file's size.
    std::int64_t SetDisplayName(const std::string& name) const;

private:
    void InitFromConstant(std::uint32_t constant);

    std::string mPath;
};

}  // namespace NmFile
