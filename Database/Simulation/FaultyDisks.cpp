/*
 * Turns file calls into failures while a fault is set on a folder above their file, and passes the
 * others on to mNext. The overrides work out a path and a kind of access, and Fails looks for a
 * trouble that matches, counts it down and sets errno. One lock guards the maps and flags, but
 * mCount is read without it, so calls skip the search while no trouble is set. A silent disk holds
 * its caller inside Fails, so another thread has to call Mend, and AwaitCaller tells it when.
 */
#include "Database/Simulation/FaultyDisks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>

namespace NmSimulation {
namespace {

constexpr std::chrono::minutes Patience(1);

// For a descriptor of /a/b and the name c, the link in /proc leads to /a/b/c. Without a name, the
// result ends in a slash, which IsBelow tolerates.
std::string GetPath(int folder, const std::string& name = {}) {
    if (folder == AT_FDCWD || name.starts_with('/')) return name;
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder), error).string() + '/' + name;
}

// The added slashes keep /disk10 from lying below /disk1, and let a folder lie below itself.
bool IsBelow(const std::string& path, const std::string& disk) { return (path + '/').starts_with(disk + '/'); }

}  // namespace

// Replaces a trouble that the disk already has, with its counts. With callsBefore 2 and failures
// 1, two checks below the disk pass, the next one to which the fault applies fails, and the
// trouble is gone.
void CmFaultyDisks::Break(const std::string& disk, SmDiskFault fault, int callsBefore, int failures) {
    const std::lock_guard lock(mLock);
    mTroubles[disk] = {fault, callsBefore, failures};
    mCount = mTroubles.size();
}

// Notifying lets a call that waits for a silent disk look again whether one is left.
void CmFaultyDisks::Mend(const std::string& disk) {
    const std::lock_guard lock(mLock);
    if (mTroubles.erase(disk) != 0) mUnsettled.insert(disk);
    mCount = mTroubles.size();
    mChanged.notify_all();
}

// The disk takes the place of the path here, so a fault on a folder above it counts too.
bool CmFaultyDisks::IsTroubled(const std::string& disk) const {
    const std::lock_guard lock(mLock);
    return std::any_of(mTroubles.begin(), mTroubles.end(),
                       [&](const auto& each) { return IsBelow(disk, each.first); }) ||
           std::any_of(mUnsettled.begin(), mUnsettled.end(), [&](const auto& each) { return IsBelow(disk, each); });
}

bool CmFaultyDisks::HasFailed() const {
    const std::lock_guard lock(mLock);
    return mHasFailed;
}

void CmFaultyDisks::ForgetFailures() {
    const std::lock_guard lock(mLock);
    mHasFailed = false;
}

void CmFaultyDisks::Settle() {
    const std::lock_guard lock(mLock);
    mUnsettled.clear();
}

// The end of the task does not notify mChanged, so the wait is cut into steps of a millisecond,
// and the future is polled between them. Each step releases the lock, which a caller needs to
// reach WaitForMending.
bool CmFaultyDisks::AwaitCaller(const std::future<void>& task) {
    constexpr std::chrono::milliseconds pause(1);
    std::unique_lock lock(mLock);
    while (mWaiting == 0) {
        if (task.wait_for(std::chrono::seconds(0)) == std::future_status::ready) return false;
        mChanged.wait_for(lock, pause);
    }
    return true;
}

bool CmFaultyDisks::HasWaitedInVain() const {
    const std::lock_guard lock(mLock);
    return mHasWaitedInVain;
}

int CmFaultyDisks::GetError(SmDiskFault fault, SmAccess access) {
    switch (fault) {
        case SmDiskFault::Full:
            // Overwriting, renaming and removing still work on a full disk.
            return access == SmAccess::Grow ? ENOSPC : 0;
        case SmDiskFault::ReadOnly:
            // Relies on the order of SmAccess, where Read and Open come before Change and Grow.
            return access >= SmAccess::Change ? EROFS : 0;
        case SmDiskFault::Broken:
            return EIO;
        case SmDiskFault::Stale:
            return ESTALE;
        case SmDiskFault::NoDescriptors:
            return access == SmAccess::Open ? EMFILE : 0;
        case SmDiskFault::Silent:
            break;
    }
    return 0;
}

// A trouble that still counts down, or whose fault allows this access, does not end the search,
// because one on another folder above the file may apply.
bool CmFaultyDisks::Fails(const std::string& path, SmAccess access) {
    std::unique_lock lock(mLock);
    for (auto next = mTroubles.begin(); next != mTroubles.end();) {
        const auto each = next++;
        SmTrouble& trouble = each->second;
        if (!IsBelow(path, each->first)) continue;
        if (trouble.callsBefore > 0) {
            --trouble.callsBefore;
            continue;
        }
        if (trouble.fault == SmDiskFault::Silent) {
            WaitForMending(lock);
            // Mend can erase this entry during the wait, so the iterators must not be used any
            // more.
            return false;
        }
        const int error = GetError(trouble.fault, access);
        if (error == 0) continue;
        // Has to precede the erasure, which destroys the key.
        mUnsettled.insert(each->first);
        mHasFailed = true;
        // Zero means that the fault lasts, so it is not counted down. With 2, the first failure
        // leaves 1, and the second erases the trouble.
        if (trouble.failures > 0 && --trouble.failures == 0) mTroubles.erase(each);
        mCount = mTroubles.size();
        // Set after the work on the containers, which could change errno.
        errno = error;
        return true;
    }
    return false;
}

// Needs the lock held, and the wait releases it. It ends when no disk at all is silent, not just
// the caller's.
void CmFaultyDisks::WaitForMending(std::unique_lock<std::mutex>& lock) {
    ++mWaiting;
    mChanged.notify_all();
    const bool isOver = mChanged.wait_for(lock, Patience, [this] {
        return mHasWaitedInVain || std::none_of(mTroubles.begin(), mTroubles.end(), [](const auto& each) {
                   return each.second.fault == SmDiskFault::Silent;
               });
    });
    // The flag is part of the condition above, so the other waiting calls give up as well, and
    // later ones return at once.
    if (!isOver) mHasWaitedInVain = true;
    mChanged.notify_all();
    --mWaiting;
}

bool CmFaultyDisks::Fails(int file, SmAccess access) { return IsAnyFaulty() && Fails(GetPath(file), access); }

// A write that ends at byte 100 grows a file of 99 bytes, but only changes one of 100. If the size
// is unknown, it counts as a change.
bool CmFaultyDisks::FailsToWrite(int file, std::uint64_t end) {
    if (!IsAnyFaulty()) return false;
    struct stat info {};
    const bool grows = ::fstat(file, &info) == 0 && end > static_cast<std::uint64_t>(info.st_size);
    return Fails(file, grows ? SmAccess::Grow : SmAccess::Change);
}

int CmFaultyDisks::Open(int folder, const char* path, int flags, mode_t mode) {
    if (IsAnyFaulty()) {
        const std::string name = GetPath(folder, path);
        // A read-only disk lets SmAccess::Open pass, so flags that can alter the file need a
        // second check.
        const bool changes = (flags & (O_CREAT | O_TRUNC)) != 0 || (flags & O_ACCMODE) != O_RDONLY;
        if (Fails(name, SmAccess::Open) || (changes && Fails(name, SmAccess::Change))) return -1;
    }
    return mNext.Open(folder, path, flags, mode);
}

ssize_t CmFaultyDisks::Read(int file, void* buffer, std::size_t count) {
    return Fails(file, SmAccess::Read) ? -1 : mNext.Read(file, buffer, count);
}

ssize_t CmFaultyDisks::ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) {
    return Fails(file, SmAccess::Read) ? -1 : mNext.ReadAt(file, buffer, count, offset);
}

ssize_t CmFaultyDisks::Write(int file, const void* data, std::size_t count) {
    const off_t offset = IsAnyFaulty() ? ::lseek(file, 0, SEEK_CUR) : 0;
    return FailsToWrite(file, static_cast<std::uint64_t>(offset) + count) ? -1 : mNext.Write(file, data, count);
}

ssize_t CmFaultyDisks::WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) {
    std::uint64_t end = offset;
    for (const iovec& piece : pieces) end += piece.iov_len;
    return FailsToWrite(file, end) ? -1 : mNext.WriteAt(file, pieces, offset);
}

ssize_t CmFaultyDisks::CopyRange(int source, int target, std::size_t count) {
    // The copy counts as growth of the target, whatever its size is.
    return Fails(source, SmAccess::Read) || Fails(target, SmAccess::Grow) ? -1 : mNext.CopyRange(source, target, count);
}

int CmFaultyDisks::Allocate(int file, std::uint64_t length) {
    return FailsToWrite(file, length) ? -1 : mNext.Allocate(file, length);
}

int CmFaultyDisks::SetLength(int file, std::uint64_t length) {
    return Fails(file, SmAccess::Change) ? -1 : mNext.SetLength(file, length);
}

// Counts as reading, so full and read-only disks let it pass.
int CmFaultyDisks::Sync(int file) { return Fails(file, SmAccess::Read) ? -1 : mNext.Sync(file); }

int CmFaultyDisks::Rename(const char* source, const char* target, unsigned flags) {
    return IsAnyFaulty() && Fails(target, SmAccess::Change) ? -1 : mNext.Rename(source, target, flags);
}

int CmFaultyDisks::Remove(int folder, const char* name, int flags) {
    const bool fails = IsAnyFaulty() && Fails(GetPath(folder, name), SmAccess::Change);
    return fails ? -1 : mNext.Remove(folder, name, flags);
}

int CmFaultyDisks::MakeFolder(int folder, const char* name) {
    const bool fails = IsAnyFaulty() && Fails(GetPath(folder, name), SmAccess::Grow);
    return fails ? -1 : mNext.MakeFolder(folder, name);
}

int CmFaultyDisks::GetSpace(const char* path, NmFile::SmSpace& space) {
    if (IsAnyFaulty() && Fails(path, SmAccess::Read)) return -1;
    const int result = mNext.GetSpace(path, space);
    // Comes after mNext, whose figures would replace the zero. The space is gone from Break on,
    // even while callsBefore still lets calls pass.
    const std::lock_guard lock(mLock);
    for (const auto& [disk, trouble] : mTroubles)
        if (trouble.fault == SmDiskFault::Full && IsBelow(path, disk)) space.available = 0;
    return result;
}

}  // namespace NmSimulation
