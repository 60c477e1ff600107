// The file operations of a storage bank, as an interface that a test can replace.
//
// CmStorage forwards each call to the function of the same name in DatabaseStorage.h, where they are documented. It has
// no state and is thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "Database/Storage/DatabaseStorage.h"

namespace NmDatabase {

// Code that calls CmDatabaseStorage directly is bound to the real disk; code that takes an
// ImStorage is not. Only some of the functions are offered here, for example none of those named
// WithRetry. A new one needs a pure virtual method here and a forwarder in CmStorage.
class ImStorage {
public:
    // Lets an implementation be destroyed correctly through a pointer to ImStorage.
    virtual ~ImStorage() = default;
    // True means that this call created the directory. False means it was already there, even if
    // another thread made it during the call.
    virtual bool CreateDirectoryIfMissing(const NmFile::CmDirectory& directory, SmRecursion recursion) = 0;
    virtual void CreateDirectory(const NmFile::CmDirectory& directory, SmRecursion recursion) = 0;
    virtual void RemoveDirectory(const NmFile::CmDirectory& directory, SmRecursion recursion) = 0;
    // A missing directory gives false, not an error.
    virtual bool IsDirectoryWritable(const NmFile::CmDirectory& directory) = 0;
    virtual void TouchFile(const NmFile::CmDirectory& directory, const std::string& name) = 0;
    // Returns false and deletes nothing if the name is missing or belongs to something other than
    // a regular file, such as a directory.
    virtual bool DeleteFileIfExists(const NmFile::CmDirectory& directory, const std::string& name) = 0;
    virtual bool FileExists(const NmFile::CmDirectory& directory, const std::string& name) = 0;
    virtual bool DirectoryExists(const NmFile::CmDirectory& directory) = 0;
    // Not the opposite of DirectoryExists: for a missing path both return false.
    virtual bool IsOccupiedByFile(const NmFile::CmDirectory& directory) = 0;
    virtual bool IsAbsolutePath(const NmFile::CmDirectory& directory) = 0;
    // Not a pure query: it creates the directory and removes it again. A replacement for tests
    // need not touch the disk.
    virtual bool CanCreateDirectory(const NmFile::CmDirectory& directory) = 0;
    virtual bool Overlaps(const NmFile::CmDirectory& first, const NmFile::CmDirectory& second) = 0;
    // An existing target is overwritten.
    virtual void CopyFile(const NmFile::CmFile& source, const NmFile::CmFile& target) = 0;
    virtual void IndexDirectory(const NmFile::CmDirectory& directory, std::map<std::string, std::uint64_t>& files,
                                std::set<std::string>& subdirectories) = 0;
    virtual bool HasSubdirectories(const NmFile::CmDirectory& directory) = 0;
    virtual std::uint64_t GetFileSize(const NmFile::CmFile& file) = 0;
    // Syncs the source before it takes the target's name, and the directory afterwards. Only the
    // move between them is retried.
    virtual void ReplaceFile(const NmFile::CmDirectory& directory, const std::string& sourceName,
                             const std::string& targetName) = 0;
    // Returns true only if the temporary file has taken the place of the named one. If the named
    // file exists and loads as XML, it wins and the temporary file is deleted. Without a temporary
    // file nothing changes.
    virtual bool RecoverTemporaryFile(const NmFile::CmDirectory& directory, const std::string& name,
                                      const std::string& temporaryName) = 0;
};

// Adds no checks, retries or error translation, so whatever the static functions throw reaches the
// caller unchanged.
class CmStorage : public ImStorage {
public:
    bool CreateDirectoryIfMissing(const NmFile::CmDirectory& directory, SmRecursion recursion) override {
        // The class name in front is essential here and in the other forwarders: the bare name
        // would find this method itself and recurse without end.
        return CmDatabaseStorage::CreateDirectoryIfMissing(directory, recursion);
    }
    void CreateDirectory(const NmFile::CmDirectory& directory, SmRecursion recursion) override {
        CmDatabaseStorage::CreateDirectory(directory, recursion);
    }
    void RemoveDirectory(const NmFile::CmDirectory& directory, SmRecursion recursion) override {
        CmDatabaseStorage::RemoveDirectory(directory, recursion);
    }
    bool IsDirectoryWritable(const NmFile::CmDirectory& directory) override {
        return CmDatabaseStorage::IsDirectoryWritable(directory);
    }
    void TouchFile(const NmFile::CmDirectory& directory, const std::string& name) override {
        CmDatabaseStorage::TouchFile(directory, name);
    }
    bool DeleteFileIfExists(const NmFile::CmDirectory& directory, const std::string& name) override {
        return CmDatabaseStorage::DeleteFileIfExists(directory, name);
    }
    bool FileExists(const NmFile::CmDirectory& directory, const std::string& name) override {
        // Selects the overload that takes a directory and a name; the one for a CmFile is not part
        // of the interface.
        return CmDatabaseStorage::FileExists(directory, name);
    }
    bool DirectoryExists(const NmFile::CmDirectory& directory) override {
        return CmDatabaseStorage::DirectoryExists(directory);
    }
    bool IsOccupiedByFile(const NmFile::CmDirectory& directory) override {
        return CmDatabaseStorage::IsOccupiedByFile(directory);
    }
    bool IsAbsolutePath(const NmFile::CmDirectory& directory) override {
        return CmDatabaseStorage::IsAbsolutePath(directory);
    }
    bool CanCreateDirectory(const NmFile::CmDirectory& directory) override {
        return CmDatabaseStorage::CanCreateDirectory(directory);
    }
    bool Overlaps(const NmFile::CmDirectory& first, const NmFile::CmDirectory& second) override {
        return CmDatabaseStorage::Overlaps(first, second);
    }
    void CopyFile(const NmFile::CmFile& source, const NmFile::CmFile& target) override {
        CmDatabaseStorage::CopyFile(source, target);
    }
    void IndexDirectory(const NmFile::CmDirectory& directory, std::map<std::string, std::uint64_t>& files,
                        std::set<std::string>& subdirectories) override {
        CmDatabaseStorage::IndexDirectory(directory, files, subdirectories);
    }
    bool HasSubdirectories(const NmFile::CmDirectory& directory) override {
        return CmDatabaseStorage::HasSubdirectories(directory);
    }
    std::uint64_t GetFileSize(const NmFile::CmFile& file) override { return CmDatabaseStorage::GetFileSize(file); }
    void ReplaceFile(const NmFile::CmDirectory& directory, const std::string& sourceName,
                     const std::string& targetName) override {
        CmDatabaseStorage::ReplaceFile(directory, sourceName, targetName);
    }
    bool RecoverTemporaryFile(const NmFile::CmDirectory& directory, const std::string& name,
                              const std::string& temporaryName) override {
        return CmDatabaseStorage::RecoverTemporaryFile(directory, name, temporaryName);
    }
};

}  // namespace NmDatabase
