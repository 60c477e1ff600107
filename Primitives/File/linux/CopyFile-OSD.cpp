#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "Primitives/Error/Error.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/linux/FileCalls.h"
#include "Primitives/File/linux/FilesAt.h"
#include "Primitives/File/linux/Status.h"

using NmError::CmSystemError;

namespace NmFile {
namespace {

bool CopyThroughBuffer(int source, int target) {
    constexpr std::size_t bufferSize = 128 << 10;
    const std::unique_ptr<char[]> buffer(new char[bufferSize]);
    for (;;) {
        const ssize_t bytes = CmFileCalls::Get().Read(source, buffer.get(), bufferSize);
        if (bytes <= 0) return bytes == 0;
        if (!WriteAll(target, buffer.get(), static_cast<std::size_t>(bytes))) return false;
    }
}

bool CopyContent(int source, int target, std::uint64_t size) {
    std::uint64_t done = 0;
    while (done < size) {
        const ssize_t bytes = CmFileCalls::Get().CopyRange(source, target, size - done);
        const bool impossible = errno == EXDEV || errno == EINVAL || errno == EOPNOTSUPP || errno == ENOSYS;
        if (bytes < 0 && !impossible) return false;
        if (bytes <= 0) break;
        done += static_cast<std::uint64_t>(bytes);
    }
    // The disk can write this file while the next one is copied, which shortens the sync of a large tree.
    constexpr std::uint64_t largeFile = 1 << 20;
    if (done >= largeFile) (void)CmFileCalls::Get().StartWriteBack(target, 0, 0);
    // Files in /proc and /sys report a wrong size, and the kernel may not be able to copy them directly.
    return (done > 0 && done == size) || CopyThroughBuffer(source, target);
}

// Opens and truncates an existing target. Refuses the source itself, write-protected files, and everything that is not
// a regular file.
CmFileHandle OpenToReplace(int folder, const char* target, const struct stat& source) {
    CmFileCalls& calls = CmFileCalls::Get();
    CmFileHandle file(calls.Open(folder, target, O_WRONLY | O_NONBLOCK, 0));
    struct stat info;
    if (!file || ::fstat(file.Get(), &info) != 0) return CmFileHandle();
    if (IsSameFile(info, source))
        errno = EEXIST;
    else if (!S_ISREG(info.st_mode))
        errno = EINVAL;  // The copy would change the permissions of a pipe or device.
    else if (IsWriteProtected(info))
        errno = EACCES;
    else if (calls.SetLength(file.Get(), 0) == 0)
        return file;
    return CmFileHandle();
}

}  // namespace

bool WriteAll(int file, const char* data, std::size_t count) {
    while (count > 0) {
        const ssize_t bytes = CmFileCalls::Get().Write(file, data, count);
        if (bytes <= 0) return false;
        data += bytes;
        count -= static_cast<std::size_t>(bytes);
    }
    return true;
}

void CopyFileAt(int sourceFolder, const char* source, int targetFolder, const char* target, bool overwrite) {
    CmFileCalls& calls = CmFileCalls::Get();
    struct stat info;
    const CmFileHandle from(calls.Open(sourceFolder, source, O_RDONLY | O_NONBLOCK, 0));
    if (!from || ::fstat(from.Get(), &info) != 0) NM_THROW(CmSystemError, "");
    if (!S_ISREG(info.st_mode)) {
        errno = EINVAL;  // A pipe or device cannot be copied.
        NM_THROW(CmSystemError, "");
    }
    const mode_t rights = info.st_mode & 0777;
    CmFileHandle to(calls.Open(targetFolder, target, O_WRONLY | O_CREAT | O_EXCL, rights));
    const bool created = static_cast<bool>(to);
    if (!created && errno == EEXIST && overwrite) to = OpenToReplace(targetFolder, target, info);
    if (!to) NM_THROW(CmSystemError, "");
    const bool copied = CopyContent(from.Get(), to.Get(), static_cast<std::uint64_t>(info.st_size));
    if (copied) {
        // Some file systems store neither. The copy is good anyway.
        (void)!::fchmod(to.Get(), rights);
        const timespec times[] = {{0, UTIME_OMIT}, info.st_mtim};
        (void)!::futimens(to.Get(), times);
    }
    if (!copied || calls.Close(to.Release()) != 0) {
        const int reason = errno;
        if (created) (void)calls.Remove(targetFolder, target, 0);
        errno = reason;
        NM_THROW(CmSystemError, "");
    }
}

}  // namespace NmFile
