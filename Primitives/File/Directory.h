// A directory named by its path, and what can be done with it: list, make, copy, move and remove whole trees, ask for
// space, mount points and volumes.
//
// The path is kept without one trailing separator. Directories compare and order by path, ignoring case, the shorter
// path first: maps are keyed by them. Whether two paths are the same place on disk never goes by text.
//
// A link to a directory is listed as a directory, but no walk descends into it, and removing removes the link alone.
//
// Threads: a plain value. Failures: CmFileError (codes in FileError.h) over the step that failed.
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
    // For the constructor that makes a directory from a constant.
    static constexpr std::uint32_t Temporary = 0;

    CmDirectory() = default;
    // Implicit, so that whatever takes a directory also takes the text of its path.
    CmDirectory(const std::string& path);
    CmDirectory(const std::string& parentPath, const std::string& name);
    explicit CmDirectory(std::uint32_t constant) { InitFromConstant(constant); }
    CmDirectory(const CmDirectory&) = default;
    CmDirectory& operator=(const CmDirectory&) = default;
    virtual ~CmDirectory() = default;

    std::string GetPath() const { return mPath; }
    std::string GetName() const;
    std::string GetParentPath() const;
    // ".\" when the path has none.
    std::string GetRoot() const;
    bool IsAbsolute() const;
    // By path, ignoring case. A directory is none of its own subdirectories.
    bool IsSubdirectoryOf(const CmDirectory& ancestor) const;
    bool operator==(const CmDirectory& other) const;
    bool operator<(const CmDirectory& other) const;
    CmDirectory operator+(const CmDirectory& subdirectory) const { return CmDirectory(mPath, subdirectory.mPath); }
    CmDirectory operator+(const std::string& name) const { return CmDirectory(mPath, name); }
    CmFile operator+(const CmFile& file) const { return CmFile(mPath, file.GetPath()); }

    // Returns one of SmDirectoryState.
    int GetState() const { return GetStateOfDirectory(mPath); }
    static int GetStateOfDirectory(const std::string& path);
    // Whether files can be made in it. Never throws.
    bool IsWritable() const;
    // The bytes of all files below it.
    std::uint64_t GetSize() const;

    // Listings empty their results first and hold this directory's own entries, in the file system's order.
    void List(std::list<SmFileInfo>& files, std::list<CmDirectory>& subdirectories) const;
    void List(std::list<CmFile>& files, std::list<CmDirectory>& subdirectories) const;
    // Keeps the entries for which the filter answers true.
    using CmFilter = std::function<bool(const std::string& name, bool isDirectory)>;
    void ListFilter(std::list<CmFile>& files, std::list<CmDirectory>& subdirectories, const CmFilter& filter) const;
    static void ListFilter(const std::string& path, std::list<CmFile>& files, std::list<CmDirectory>& subdirectories,
                           const CmFilter& filter);
    // Names only: files with their sizes, and subdirectories.
    void Index(std::map<std::string, std::uint64_t>& files, std::set<std::string>& subdirectories) const;
    // Calls back for every entry, a directory before what it holds; false from the callback ends the walk and is the
    // result. CmFileHelpers::Enumerate does the same with UTF-8 texts.
    using CmWideCallback =
        std::function<bool(const wchar_t* directory, const wchar_t* name, std::uint64_t size, bool isDirectory)>;
    static bool Enumerate(const std::string& path, bool recursive, const CmWideCallback& callback);

    // An existing directory is an error.
    void Make(bool recursive) const;
    void Move(const CmDirectory& target) const { Move(mPath, target.mPath); }
    // Fails when anything exists at the target, and from one file system to another.
    static void Move(const std::string& source, const std::string& target);
    // Calls back before each subdirectory and after each file; false ends the copying and is the result. Files of the
    // same name are replaced. Nothing is copied into the directory itself or below it: that is an error.
    using CmCopyCallback = std::function<bool(bool isDirectory)>;
    bool CopyTo(const CmDirectory& target, const CmCopyCallback& callback) const;
    // Recursive also removes everything below, each file as CmFile::Delete does.
    void Remove(bool recursive, std::uint64_t overwritePasses = 0) const;
    static void RemoveTree(const std::string& path);

    // Returns when the directory's entries are on the disk: the names that were created, renamed or removed in it. This
    // covers neither the content of its files nor its own name in its parent. An empty path is the working directory.
    void Sync() const;
    // Syncs every file and directory below this one, and then this one. Links are not followed.
    void SyncTree() const;

    // Bytes of the file system that holds the path: free for the caller, and in total.
    std::uint64_t GetAvailableSpace() const { return GetAvailableSpace(mPath); }
    static std::uint64_t GetAvailableSpace(const std::string& path);
    static std::uint64_t GetTotalSpace(const std::string& path);
    // The mount points whose kind is in the mask: 0x1 fixed, 0x2 CD-ROM, 0x4 removable, 0x8 memory, 0x10 remote.
    // "/" counts as fixed.
    static std::list<CmDirectory> GetRoots(std::uint32_t kinds);
    // A text that is equal exactly for directories on one file system.
    std::wstring GetVolumeName() const { return GetVolumeName(mPath); }
    static std::wstring GetVolumeName(const std::string& path);
    // Names the folder for desktop programs, in its "desktop.ini"; an empty name takes that away. Answers by how many
    // bytes that file grew.
    std::int64_t SetDisplayName(const std::string& name) const;

private:
    void InitFromConstant(std::uint32_t constant);

    std::string mPath;
};

}  // namespace NmFile
