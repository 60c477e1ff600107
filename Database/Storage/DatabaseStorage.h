// The file operations of the database: whole-file I/O, safe replacement, marker files, probes and retrying variants.
//
// A function described as durable returns only when its change is on the disk. Functions named WithRetry, and those
// that say so, follow the policy in Retry.h. No file stays open between calls.
//
// Thread-safe; callers serialize access to the same files themselves. Failures throw NmFile::CmFileError unless a
// function says otherwise.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "Database/Storage/Retry.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"

namespace NmDatabase {

inline constexpr char RepairFileName[] = "repair.txt";
inline constexpr char TemporaryFileName[] = "temporary.txt";

// Says whether missing parents are created too, or whether a directory's content is removed too.
enum class SmRecursion { NotRecursive, Recursive };
enum class SmFilePresence { Exists, Missing };

class ImProgressSink {
public:
    virtual ~ImProgressSink() = default;
    // The progress runs from 0 to 100. Returning false cancels the operation.
    virtual bool ReportProgress(double percent) = 0;
};

struct SmDiskSpace {
    std::uint64_t available = 0;
    std::uint64_t total = 0;
};

struct SmVolume {
    std::string rootPath;
    std::wstring name;  // See NmFile::CmDirectory::GetVolumeName.
};

class CmDatabaseStorage {
public:
    using CmDirectory = NmFile::CmDirectory;
    using CmFile = NmFile::CmFile;

    // --- Questions about paths ---

    static bool DirectoryExists(const CmDirectory& directory);
    // Returns true if something other than a directory is at the path.
    static bool IsOccupiedByFile(const CmDirectory& directory);
    // These return true only for a regular file.
    static bool FileExists(const CmFile& file);
    static bool FileExists(const CmDirectory& directory, const std::string& name);
    // Only a path that starts with a separator is absolute.
    static bool IsAbsolutePath(const CmDirectory& directory);
    // These compare the paths as text, ignoring case. A directory does not overlap itself.
    static bool IsSubdirectoryOf(const CmDirectory& directory, const CmDirectory& ancestor);
    static bool Overlaps(const CmDirectory& first, const CmDirectory& second);

    // --- Probes ---

    static bool IsDirectoryWritable(const CmDirectory& directory);
    // Creates the directory and removes it again; parents that it creates remain. Returns false if it already exists.
    static bool CanCreateDirectory(const CmDirectory& directory);
    // Returns true if the directory can be written, or if it can at least be listed and its disk works, or if only a
    // lack of descriptors or memory kept this process from trying.
    static bool CheckBankAccess(const CmDirectory& directory);
    // Returns true if the file system refuses every change, as it does when it is mounted read-only or after the disk
    // has failed. Any other obstacle does not count.
    static bool IsOnReadOnlyDisk(const CmDirectory& directory);
    // Returns true if the error says that the disk has dropped out.
    static bool IsDiskLost(const NmError::CmError& error);
    // Calls CanOpenForWrite for each name. A missing directory is created for the check and removed again.
    static void CheckFilesWritable(const CmDirectory& directory, const std::vector<std::string>& names);

    // --- Listings and sizes ---

    // These four look at the directory's own entries only. They clear their output arguments first.
    static void IndexDirectory(const CmDirectory& directory, std::map<std::string, std::uint64_t>& files,
                               std::set<std::string>& subdirectories);
    static void ListFiles(const CmDirectory& directory, std::list<CmFile>& files);
    static bool HasSubdirectories(const CmDirectory& directory);
    static std::uint64_t GetDirectorySize(const CmDirectory& directory, std::uint64_t& subdirectoryCount);
    // Returns the subdirectories, or all mount points for an empty path. Throws CmDatabaseError.
    static std::list<CmDirectory> ListDirectories(const CmDirectory& directory);
    // Counts the files in the whole tree.
    static std::uint64_t CountFiles(const CmDirectory& directory);
    static std::uint64_t GetFileSize(const CmFile& file);
    static std::vector<SmVolume> GetFixedVolumes();
    // Returns zeros if the file system cannot be queried.
    static SmDiskSpace GetSpace(const CmDirectory& directory);
    // If the file system can hold few more files, this is no more than their share of it.
    static std::uint64_t GetAvailableSpace(const CmDirectory& directory);
    // Returns the share of the file system that each file takes at least, or 0 if it can hold any number of files.
    static std::uint64_t GetSizeOfFile(const CmDirectory& directory);
    // Returns the free bytes that a database cannot use, because the file system can hold few more files, or because
    // they are reserved for the administrator's programs.
    static std::uint64_t GetUnusableSpace(const CmDirectory& directory);

    // --- Directories ---

    // Returns false if the rights on the directory, or on one inside it, do not allow its contents to be deleted.
    static bool IsDeletable(const CmDirectory& directory);

    static void CreateDirectory(const CmDirectory& directory, SmRecursion recursion);
    // Returns true if it created the directory.
    static bool CreateDirectoryIfMissing(const CmDirectory& directory, SmRecursion recursion);
    // Not recursive.
    static void CreateDirectoryWithRetry(const CmDirectory& directory);
    // Recursive.
    static void CreateDirectoryIfMissingWithRetry(const CmDirectory& directory);
    // Creates the missing parents but not the directory itself. Throws CmDatabaseError.
    static void EnsureParentDirectoryExists(const CmDirectory& directory);

    static void RemoveDirectory(const CmDirectory& directory, SmRecursion recursion);
    // These two remove the whole tree.
    static void RemoveDirectoryWithRetry(const CmDirectory& directory);
    static void DeleteDirectoryWithRetry(const CmDirectory& directory);
    // Removes the directory's content, with retries. It stops silently at the first thing that cannot be removed.
    static void ClearDirectory(const CmDirectory& directory);

    // Durable. The target must not exist. If only the sync fails, the directory has moved although the call throws.
    static void MoveDirectory(const CmDirectory& source, const CmDirectory& target);
    // Copies the tree, reporting progress after each file. Returns false if `goOn` or the sink cancelled the copy.
    // The copy is not durable until UnmarkTemporary is called for it.
    static bool CopyDirectory(const CmDirectory& source, const CmDirectory& target, ImProgressSink& progress,
                              const std::function<bool()>& goOn);

    // --- Files ---

    // Both retry opening the file. WriteFile writes in place and syncs the content, but not a new file's name; a
    // failure can leave the file truncated. It returns the size of the text.
    static std::string ReadFile(const CmFile& file);
    static std::uint64_t WriteFile(const CmFile& file, std::string_view text);
    static void TouchFile(const CmDirectory& directory, const std::string& name);
    // Overwrites an existing target. Throws StorageError.
    static void CopyFile(const CmFile& source, const CmFile& target);
    // Returns true if a regular file was there.
    static bool DeleteFileIfExists(const CmDirectory& directory, const std::string& name);
    static void DeleteFileWithRetry(const CmFile& file);
    // The target must not exist.
    static void RenameFile(const CmDirectory& directory, const std::string& sourceName, const std::string& targetName);
    // Durable, and retries the rename. Whatever fails, the target is either the old file or the complete new one.
    static void ReplaceFile(const CmDirectory& directory, const std::string& sourceName, const std::string& targetName);
    // Does the same, but the caller has already synced the content of the source.
    static void ReplaceWithSyncedFile(const CmDirectory& directory, const std::string& sourceName,
                                      const std::string& targetName);
    // Settles an interrupted replacement of an XML file. If the file is well-formed, the temporary file is deleted. If
    // it is missing or not XML, the temporary file takes its place and the result is true. Throws CmDatabaseError, also
    // when the file cannot be read; both files then remain.
    static bool RecoverTemporaryFile(const CmDirectory& directory, const std::string& name,
                                     const std::string& temporaryName);

    // --- Marker files. Writing and removing them is durable. ---

    static bool RepairFileExists(const CmDirectory& directory);
    static std::string ReadRepairFile(const CmDirectory& directory);
    // Both return the size of the file, or zero if there was none to delete.
    static std::uint64_t WriteRepairFile(const CmDirectory& directory, std::string_view text);
    static std::uint64_t DeleteRepairFile(const CmDirectory& directory);
    static void MarkTemporary(const CmDirectory& directory);
    // First syncs everything below the directory, and the directory's own name, so that a directory without the marker
    // is complete even after a power cut.
    static void UnmarkTemporary(const CmDirectory& directory);
};

// CmDatabaseStorage::MoveDirectory with retries.
void MoveDirectoryWithRetry(const NmFile::CmDirectory& source, const NmFile::CmDirectory& target);

// Throws NmError::CmError unless the file can be opened for writing, in two attempts. An existing file keeps its
// content; a missing one is created and deleted again.
void CanOpenForWrite(const NmFile::CmFile& file, SmFilePresence presence);

}  // namespace NmDatabase
