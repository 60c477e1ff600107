/*
 * Replaces four functions of the C library with versions that first ask Strikes whether to fail,
 * and otherwise make the system call directly, since calling the function of the same name would
 * recurse. SetDiskFault chooses the fault for all threads.
 */
#include "FaultyDisk.h"

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <string>
#include <string_view>

namespace NmLoad {
namespace {

constexpr off_t BadSector = 16 * 1024;

std::string faultyFolder;  // Set before the first fault, and never changed.
std::atomic<SmDiskFault> currentFault = SmDiskFault::None;
std::atomic<int> writesToFail = 0;

// Returns whether the call has to fail, and sets errno.
bool Strikes(SmDiskFault fault, int file, int error, std::string_view extension = {}) {
    if (currentFault != fault) return false;
    char path[PATH_MAX];
    // The result has no terminating zero, hence the explicit size. A failure gives an empty name,
    // which matches no folder.
    const ssize_t size = readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path);
    const std::string_view name(path, static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
    if (!name.starts_with(faultyFolder) || !name.ends_with(extension)) return false;
    // The call that brings the counter to 0 still fails; the next one succeeds.
    if (fault == SmDiskFault::Full && --writesToFail == 0) currentFault = SmDiskFault::None;
    errno = error;
    return true;
}

}  // namespace

void SetDiskFault(const std::filesystem::path& folder, SmDiskFault fault) {
    // The kernel reports resolved paths, so the folder is resolved too. The added slash keeps
    // "/a/disk" from matching "/a/disk2/x". Later calls keep the first folder.
    if (faultyFolder.empty()) faultyFolder = canonical(folder) / "";
    // Set before the fault, so that a thread that sees Full counts down from the full number.
    writesToFail = 100;
    currentFault = fault;
}

SmDiskFault GetDiskFault() { return currentFault; }

}  // namespace NmLoad

using NmLoad::SmDiskFault;
using NmLoad::Strikes;

#pragma GCC visibility push(default)
extern "C" {

ssize_t pread(int file, void* buffer, std::size_t size, off_t offset) {
    // A read of 4096 bytes at 12288 ends just before the sector and succeeds; one at 16384 fails.
    const bool isBad = offset <= NmLoad::BadSector && NmLoad::BadSector < offset + static_cast<off_t>(size);
    if (isBad && Strikes(SmDiskFault::BadSectors, file, EIO, ".blk")) return -1;
    return syscall(SYS_pread64, file, buffer, size, offset);
}

ssize_t write(int file, const void* data, std::size_t size) {
    return Strikes(SmDiskFault::Full, file, ENOSPC) ? -1 : syscall(SYS_write, file, data, size);
}

ssize_t pwritev(int file, const iovec* pieces, int count, off_t offset) {
    return Strikes(SmDiskFault::Full, file, ENOSPC) ? -1 : syscall(SYS_pwritev, file, pieces, count, offset, 0);
}

int fallocate(int file, int mode, off_t offset, off_t size) {
    if (Strikes(SmDiskFault::Full, file, ENOSPC)) return -1;
    return static_cast<int>(syscall(SYS_fallocate, file, mode, offset, size));
}

}  // extern "C"
#pragma GCC visibility pop
