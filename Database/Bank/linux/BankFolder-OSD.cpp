#include "Database/Bank/BankFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Storage/Retry.h"
#include "Primitives/File/linux/FileCalls.h"

using NmFile::CmFileCalls;
using NmFile::CmFileHandle;

namespace NmDatabase {
namespace {

std::string DescribeThisProcess() {
    std::array<char, 256> host{};
    ::gethostname(host.data(), host.size() - 1);
    return "process " + std::to_string(::getpid()) + " (" + ::program_invocation_short_name + ") on " + host.data();
}

std::string ReadOwner(int file) {
    std::array<char, 512> text;
    const ssize_t size = CmFileCalls::Get().ReadAt(file, text.data(), text.size(), 0);
    // A full disk may have had no room for the text.
    return size > 0 ? std::string(text.data(), static_cast<std::size_t>(size)) : "another process";
}

bool IsAtPath(int file, const std::string& path) {
    struct stat opened, named;
    return ::fstat(file, &opened) == 0 && ::lstat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
           opened.st_ino == named.st_ino;
}

std::string GetOwnerPath(const NmFile::CmDirectory& directory) {
    return NmFile::SystemPath(directory.GetPath()) + '/' + OwnerFileName;
}

// Throws if the last call failed because of the disk or a shortage. Either can pass, so it doesn't mean that the file
// system has no locks.
void ThrowIfTemporary(const std::string& path) {
    for (const int error : {EIO, ESTALE, EMFILE, ENFILE, ENOMEM})
        if (errno == error) NM_THROW(NmError::CmSystemError, "Error locking file '" + path + "'!");
}

struct SmFolderId {
    std::uint64_t device, inode;
};

// Only the server of such a file system knows who uses a file, so leases tell nothing there.
bool IsOnNetwork(int file) {
    struct statfs system;
    if (::fstatfs(file, &system) != 0) return true;
    const auto type = static_cast<std::uint32_t>(system.f_type);
    return type == 0x6969 /*NFS*/ || type == 0x517B || type == 0xFF534D42 || type == 0xFE534D42 /*SMB*/;
}

// The system grants a read lease unless some process has the file open for writing.
bool IsOpenForWriting(const std::string& path) {
    const CmFileHandle file(CmFileCalls::Get().Open(AT_FDCWD, path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK, 0));
    if (!file || IsOnNetwork(file.Get())) return false;
    // If a process opens the file for writing just now, this one gets a signal. By default, SIGURG does nothing.
    (void)::fcntl(file.Get(), F_SETSIG, SIGURG);
    if (::fcntl(file.Get(), F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
    (void)::fcntl(file.Get(), F_SETLEASE, F_UNLCK);
    return false;
}

// A recorder keeps the last block file of a column open.
std::string FindLastBlock(const std::filesystem::path& column) {
    std::string last;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(column, error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string path = entry->path();
        if (path.ends_with(".blk") && std::pair(path.size(), path) > std::pair(last.size(), last)) last = path;
    }
    return last;
}

bool IsRecorded(const std::filesystem::path& table) {
    std::error_code error;
    for (std::filesystem::directory_iterator column(table, error), end; !error && column != end;
         column.increment(error))
        if (const std::string block = FindLastBlock(column->path()); !block.empty() && IsOpenForWriting(block))
            return true;
    return false;
}

// Returns nothing if there is no folder. This is asked before every record, so it takes what the system knows without
// asking a network file system's server.
std::optional<SmFolderId> FindFolder(const NmFile::CmDirectory& directory) {
    struct statx info;
    const std::string path = NmFile::SystemPath(directory.GetPath());
    if (::statx(AT_FDCWD, path.c_str(), AT_STATX_DONT_SYNC, STATX_INO, &info) != 0) return std::nullopt;
    return SmFolderId{::makedev(info.stx_dev_major, info.stx_dev_minor), info.stx_ino};
}

}  // namespace

void CmBankFolder::Remember() {
    const std::optional<SmFolderId> folder = FindFolder(mDirectory);
    if (!folder) return;
    mDevice = folder->device;
    mInode = folder->inode;
    mRemembered = true;
}

bool CmBankFolder::IsInPlace() const {
    if (!mRemembered) return true;
    const std::optional<SmFolderId> folder = FindFolder(mDirectory);
    return folder && folder->device == mDevice && folder->inode == mInode;
}

void CmBankFolder::CheckInPlace() const {
    if (!IsInPlace())
        NM_THROW(CmDatabaseError, "Bank '" + mDirectory.GetPath() +
                                      "' is unavailable! Its disk is missing, or another one has been mounted there.");
}

CmBankFolder::SmOwnership CmBankFolder::Own() {
    if (mOwnerFile) return SmOwnership::Granted;
    SmOwnership ownership = SmOwnership::Granted;
    // A process that was killed a moment ago may still hold its lock.
    RetryWithDelay([&] {
        if (!mOwnerFile && !TryOwn()) ownership = SmOwnership::NotSupported;
        CheckNobodyRecords();
    });
    return ownership;
}

void CmBankFolder::CheckNobodyRecords() const {
    std::error_code error;
    for (std::filesystem::directory_iterator table(NmFile::SystemPath(mDirectory.GetPath()), error), end;
         !error && table != end; table.increment(error)) {
        const std::string name = table->path().filename();
        // A bank can have a hundred thousand archives.
        const bool isArchive = name.find("_LOCAL_") != name.npos || name.find("_ARCHIVE_") != name.npos;
        if (!isArchive && IsRecorded(table->path()))
            NM_THROW(CmDatabaseError, "The bank '" + mDirectory.GetPath() +
                                          "' is in use, because another process records into its table '" + name +
                                          "'. Only one server at a time may write to a bank.");
    }
}

// Returns false if the file cannot be locked.
bool CmBankFolder::TryOwn() {
    const std::string path = GetOwnerPath(mDirectory);
    CmFileCalls& calls = CmFileCalls::Get();
    for (;;) {
        constexpr int flags = O_NOFOLLOW | O_NONBLOCK;
        CmFileHandle file(calls.Open(AT_FDCWD, path.c_str(), O_RDWR | O_CREAT | flags, 0666));
        // The file of another user's server can still be locked.
        if (!file && errno == EACCES) file.Reset(calls.Open(AT_FDCWD, path.c_str(), O_RDONLY | flags, 0));
        if (!file) return ThrowIfTemporary(path), false;
        if (::flock(file.Get(), LOCK_EX | LOCK_NB) != 0) {
            if (errno != EWOULDBLOCK) return ThrowIfTemporary(path), false;
            NM_THROW(CmDatabaseError, "The bank '" + mDirectory.GetPath() + "' is in use by " + ReadOwner(file.Get()) +
                                          ". Only one server at a time may write to a bank.");
        }
        // The previous owner may have deleted the file since it was opened here.
        if (!IsAtPath(file.Get(), path)) continue;
        const std::string owner = DescribeThisProcess();
        const iovec text{const_cast<char*>(owner.data()), owner.size()};
        if (calls.SetLength(file.Get(), 0) == 0) (void)calls.WriteAt(file.Get(), std::span(&text, 1), 0);
        mOwnerFile = std::move(file);
        return true;
    }
}

void CmBankFolder::Release() {
    if (!mOwnerFile) return;
    const std::string path = GetOwnerPath(mDirectory);
    if (IsAtPath(mOwnerFile.Get(), path)) (void)CmFileCalls::Get().Remove(AT_FDCWD, path.c_str(), 0);
    mOwnerFile.Close();
}

}  // namespace NmDatabase
