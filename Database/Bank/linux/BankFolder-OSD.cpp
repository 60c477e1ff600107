#include "Database/Bank/BankFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdint>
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

struct SmFolderId {
    std::uint64_t device, inode;
};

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
    RetryWithDelay([&] { ownership = TryOwn() ? SmOwnership::Granted : SmOwnership::NotSupported; });
    return ownership;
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
        if (!file) return false;
        if (::flock(file.Get(), LOCK_EX | LOCK_NB) != 0) {
            if (errno != EWOULDBLOCK) return false;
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
