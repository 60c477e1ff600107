// The functions of CmDatabaseStorage that probe, list, create, move, copy and remove directories.
#include <algorithm>
#include <cerrno>
#include <initializer_list>

#include "Database/Errors/DatabaseError.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/File/FileHelpers.h"
#include "Primitives/File/PathText.h"

namespace NmDatabase {

namespace {

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;
using NmFile::CmFileError;
using NmFile::CmFileHelpers;

constexpr char BankProbeFileName[] = "bankchk.txt";
// Masks for CmDirectory::GetRoots.
constexpr std::uint32_t FixedDrives = 0x1;
constexpr std::uint32_t AllDrives = 0xFFFFFFFF;

// Takes both lists from one pass over the directory. The constructor throws when the directory
// cannot be listed, so an existing SmListing is always complete.
struct SmListing {
    explicit SmListing(const CmDirectory& directory) { directory.List(files, subdirectories); }
    std::list<CmFile> files;
    std::list<CmDirectory> subdirectories;
};

// Judges an error by the system error that FindCause gets from it, not by its outer type. An error
// without a system error matches no code, so callers get false for it.
bool HasCode(const CmError& error, std::initializer_list<std::uint32_t> codes) {
    const auto* const cause = NmError::FindCause<NmError::CmSystemError>(error);
    return cause != nullptr && std::ranges::find(codes, cause->GetErrorCode()) != codes.end();
}

// Returns true if the process or the system has run out of descriptors or memory, which says nothing about a disk.
bool IsShortage(const CmError& error) { return HasCode(error, {EMFILE, ENFILE, ENOMEM}); }

// Tests by really creating and deleting a file, because the error code of the failed call is what
// the callers evaluate. The file name is reserved: a file of this name in the directory would be
// deleted.
void WriteProbe(const CmDirectory& directory) {
    const CmFile probe(directory.GetPath(), BankProbeFileName);
    probe.Touch();
    probe.Delete();
}

// A move changes the entries of both parents, so each must be synced to make it durable. Moving
// /a/x to /b/x syncs /b and then /a, so the new entry is written first; moving /a/x to /a/y syncs
// /a once.
void SyncMove(const CmDirectory& source, const CmDirectory& target) {
    CmDirectory(target.GetParentPath()).Sync();
    if (source.GetParentPath() != target.GetParentPath()) CmDirectory(source.GetParentPath()).Sync();
}

}  // namespace

// False does not mean that the path is free: something other than a directory may be there, which
// IsOccupiedByFile reports.
bool CmDatabaseStorage::DirectoryExists(const CmDirectory& directory) {
    return directory.GetState() == NmFile::SmDirectoryState::Directory;
}

bool CmDatabaseStorage::IsOccupiedByFile(const CmDirectory& directory) {
    return directory.GetState() == NmFile::SmDirectoryState::Other;
}

bool CmDatabaseStorage::IsAbsolutePath(const CmDirectory& directory) {
    // CmDirectory::IsAbsolute also accepts "D:\bank" and "%x", which would end up in the working directory.
    return directory.GetPath().find_first_of(NmFile::Separators) == 0;
}

bool CmDatabaseStorage::IsSubdirectoryOf(const CmDirectory& directory, const CmDirectory& ancestor) {
    return directory.IsSubdirectoryOf(ancestor);
}

// Asks in both directions, so the order of the arguments does not matter: /a and /a/b overlap
// either way round.
bool CmDatabaseStorage::Overlaps(const CmDirectory& first, const CmDirectory& second) {
    return first.IsSubdirectoryOf(second) || second.IsSubdirectoryOf(first);
}

bool CmDatabaseStorage::IsDirectoryWritable(const CmDirectory& directory) {
    return DirectoryExists(directory) && directory.IsWritable();
}

// Finds out by trying, so the directory exists for a moment and other processes can see it. False
// also results if the new directory could not be removed again.
bool CmDatabaseStorage::CanCreateDirectory(const CmDirectory& directory) {
    try {
        CreateDirectory(directory, SmRecursion::Recursive);
        // The directory is new, so anything in it by now belongs to somebody else and must not be deleted.
        RemoveDirectory(directory, SmRecursion::NotRecursive);
        return true;
    } catch (const CmFileError&) {
        return false;
    }
}

// True only for EROFS. False therefore does not promise a writable directory: a missing permission
// or a full disk gives false too.
bool CmDatabaseStorage::IsOnReadOnlyDisk(const CmDirectory& directory) {
    try {
        WriteProbe(directory);
        return false;
    } catch (const CmError& error) {
        return HasCode(error, {EROFS});
    }
}

bool CmDatabaseStorage::IsDiskLost(const CmError& error) {
    // ENOSPC, EROFS and EACCES are left out on purpose: they come from a disk that still answers.
    return HasCode(error, {EIO, ENXIO, ENODEV, ENOTCONN, ESHUTDOWN, EUCLEAN});
}

// Works in two stages. A successful probe settles the matter, and so does an error that means a
// lost disk. After any other error, such as EACCES or ENOSPC, being able to list the directory
// decides.
bool CmDatabaseStorage::CheckBankAccess(const CmDirectory& directory) {
    try {
        WriteProbe(directory);
        return true;
    } catch (const CmError& error) {
        // A full or read-only bank is accessible too. A lost disk may still be listed, because the system has its
        // folders in memory.
        if (IsDiskLost(error)) return false;
    }
    try {
        const SmListing listing(directory);
        return true;
    } catch (const CmError& error) {
        // Without free descriptors or memory the listing fails on a healthy disk as well, so a
        // shortage must not make the bank count as inaccessible.
        return IsShortage(error);
    }
}

// Throws for the first name that fails and leaves the rest unchecked. A directory made only for
// the check is removed on both ways out. CanOpenForWrite deletes the files that it creates, so
// non-recursive removal is enough and spares files that others have put there.
void CmDatabaseStorage::CheckFilesWritable(const CmDirectory& directory, const std::vector<std::string>& names) {
    const bool created = CreateDirectoryIfMissing(directory, SmRecursion::Recursive);
    try {
        for (const std::string& name : names) {
            const CmFile file(directory.GetPath(), name);
            CanOpenForWrite(file, FileExists(file) ? SmFilePresence::Exists : SmFilePresence::Missing);
        }
    } catch (const CmError&) {
        try {
            if (created) RemoveDirectory(directory, SmRecursion::NotRecursive);
        } catch (const CmError&) {
            // The first error is the one to report.
        }
        throw;
    }
    if (created) RemoveDirectory(directory, SmRecursion::NotRecursive);
}

void CmDatabaseStorage::IndexDirectory(const CmDirectory& directory, std::map<std::string, std::uint64_t>& files,
                                       std::set<std::string>& subdirectories) {
    directory.Index(files, subdirectories);
}

void CmDatabaseStorage::ListFiles(const CmDirectory& directory, std::list<CmFile>& files) {
    // Replaces the caller's previous contents. If the listing throws, the assignment is not
    // reached and the old list remains.
    files = SmListing(directory).files;
    files.remove_if([](const CmFile& file) { return !file.IsRegular(); });
}

bool CmDatabaseStorage::HasSubdirectories(const CmDirectory& directory) {
    // The callback returns false at the first directory, which ends the enumeration early.
    // Enumerate then returns false, and the negation turns that into "has subdirectories".
    return !CmFileHelpers::Enumerate(directory.GetPath(), /*recursive=*/false,
                                     [](const auto&, const auto&, auto, bool isDirectory) { return !isDirectory; });
}

// Adds up the sizes that IndexDirectory reports: files of 10 and 20 bytes give 30. If indexing
// throws, subdirectoryCount keeps its old value.
std::uint64_t CmDatabaseStorage::GetDirectorySize(const CmDirectory& directory, std::uint64_t& subdirectoryCount) {
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> subdirectories;
    IndexDirectory(directory, files, subdirectories);
    subdirectoryCount = subdirectories.size();
    std::uint64_t total = 0;
    for (const auto& [name, size] : files) total += size;
    return total;
}

std::list<CmDirectory> CmDatabaseStorage::ListDirectories(const CmDirectory& directory) {
    try {
        // An empty path stands for the level above all roots, so a caller can start browsing there
        // without knowing a root.
        return directory.GetPath().empty() ? CmDirectory::GetRoots(AllDrives) : SmListing(directory).subdirectories;
    } catch (const CmError& cause) {
        NM_THROW(CmDatabaseError, "Error listing visible directories of database!", SmErrorKind::ListDirectories,
                 cause);
    }
}

std::uint64_t CmDatabaseStorage::CountFiles(const CmDirectory& directory) {
    std::uint64_t count = 0;
    CmFileHelpers::Enumerate(directory.GetPath(), /*recursive=*/true,
                             [&](const auto&, const auto&, auto, bool isDirectory) {
                                 if (!isDirectory) ++count;
                                 return true;
                             });
    return count;
}

std::vector<SmVolume> CmDatabaseStorage::GetFixedVolumes() {
    std::vector<SmVolume> volumes;
    for (const CmDirectory& root : CmDirectory::GetRoots(FixedDrives))
        volumes.push_back({root.GetPath(), root.GetVolumeName()});
    return volumes;
}

// Both figures come from one attempt: if either query fails, the result is a value-initialized
// SmDiskSpace and no error reaches the caller.
SmDiskSpace CmDatabaseStorage::GetSpace(const CmDirectory& directory) {
    try {
        return {directory.GetAvailableSpace(), CmDirectory::GetTotalSpace(directory.GetPath())};
    } catch (const CmError&) {
        return {};
    }
}

void CmDatabaseStorage::CreateDirectory(const CmDirectory& directory, SmRecursion recursion) {
    directory.Make(recursion == SmRecursion::Recursive);
}

// Returns true only if this call made the directory, so a caller such as CheckFilesWritable knows
// whether removing it is its own job.
bool CmDatabaseStorage::CreateDirectoryIfMissing(const CmDirectory& directory, SmRecursion recursion) {
    if (DirectoryExists(directory)) return false;
    try {
        CreateDirectory(directory, recursion);
        return true;
    } catch (const CmFileError&) {
        // The second look tells a lost race from a real failure. Only if the directory is still
        // missing does the original error go on.
        if (!DirectoryExists(directory)) throw;
        return false;  // Another thread has created it in the meantime.
    }
}

void CmDatabaseStorage::CreateDirectoryWithRetry(const CmDirectory& directory) {
    RetryWithDelay([&] { CreateDirectory(directory, SmRecursion::NotRecursive); });
}

void CmDatabaseStorage::CreateDirectoryIfMissingWithRetry(const CmDirectory& directory) {
    RetryWithDelay([&] { CreateDirectoryIfMissing(directory, SmRecursion::Recursive); });
}

void CmDatabaseStorage::EnsureParentDirectoryExists(const CmDirectory& directory) {
    try {
        // An empty parent path means there is nothing to create. An existing directory implies an
        // existing parent, which saves the second check.
        if (DirectoryExists(directory) || directory.GetParentPath().empty()) return;
        CreateDirectoryIfMissing(directory.GetParentPath(), SmRecursion::Recursive);
    } catch (const CmFileError& cause) {
        NM_THROW(CmDatabaseError, "Error ensuring that the parent directory for a storage exists.", cause);
    }
}

void CmDatabaseStorage::RemoveDirectory(const CmDirectory& directory, SmRecursion recursion) {
    directory.Remove(recursion == SmRecursion::Recursive);
}

void CmDatabaseStorage::RemoveDirectoryWithRetry(const CmDirectory& directory) {
    RetryWithDelay([&] { RemoveDirectory(directory, SmRecursion::Recursive); });
}

void CmDatabaseStorage::DeleteDirectoryWithRetry(const CmDirectory& directory) {
    RetryWithDelay([&] { CmDirectory::RemoveTree(directory.GetPath()); });
}

// Each deletion has its own retries, but the first one that finally fails ends the whole run.
// Files go first, so a stubborn file leaves every subdirectory in place.
void CmDatabaseStorage::ClearDirectory(const CmDirectory& directory) {
    try {
        const SmListing listing(directory);
        for (const CmFile& file : listing.files) DeleteFileWithRetry(file);
        for (const CmDirectory& subdirectory : listing.subdirectories) RemoveDirectoryWithRetry(subdirectory);
    } catch (const CmError&) {
        // Clearing is best effort: what could not be deleted stays.
    }
}

void CmDatabaseStorage::MoveDirectory(const CmDirectory& source, const CmDirectory& target) {
    source.Move(target);
    SyncMove(source, target);
}

void MoveDirectoryWithRetry(const CmDirectory& source, const CmDirectory& target) {
    // Only the move is repeated. The sync stays outside because a second sync may report success
    // for data that is already lost, and because a repeated move would no longer find its source.
    RetryWithDelay([&] { source.Move(target); });
    SyncMove(source, target);
}

bool CmDatabaseStorage::CopyDirectory(const CmDirectory& source, const CmDirectory& target, ImProgressSink& progress,
                                      const std::function<bool()>& goOn) {
    // Counting first costs a full pass over the source but gives the percentage its base. The
    // minimum of 1 keeps the divisor from being zero when there are no files.
    const auto total = static_cast<double>(std::max<std::uint64_t>(CountFiles(source), 1));
    std::uint64_t copied = 0;
    return source.CopyTo(target, [&](bool isDirectory) {
        // Asked for directories as well as files, so cancelling also works in a tree with few
        // files.
        if (!goOn()) return false;
        if (isDirectory) return true;
        // With 4 files the reports are 25, 50, 75 and 100. A fifth file that appeared after the
        // count would give 125, which is capped at 100. The sink can stop the copy by returning
        // false.
        return progress.ReportProgress(std::min(100.0, static_cast<double>(++copied) * 100.0 / total));
    });
}

}  // namespace NmDatabase
