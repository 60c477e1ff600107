#include "Primitives/File/linux/FileCalls.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace NmFile {
namespace {

template <class Call>
auto Uninterrupted(Call call) {
    decltype(call()) result;
    do result = call();
    while (result == -1 && errno == EINTR);
    return result;
}

constinit CmFileCalls systemCalls;

}  // namespace

constinit std::atomic<CmFileCalls*> CmFileCalls::mCurrent{&systemCalls};

int CmFileCalls::Open(int folder, const char* path, int flags, mode_t mode) {
    return Uninterrupted([&] { return ::openat(folder, path, flags | O_CLOEXEC | O_NOCTTY, mode); });
}

ssize_t CmFileCalls::Read(int file, void* buffer, std::size_t count) {
    return Uninterrupted([&] { return ::read(file, buffer, count); });
}

ssize_t CmFileCalls::Write(int file, const void* data, std::size_t count) {
    return Uninterrupted([&] { return ::write(file, data, count); });
}

ssize_t CmFileCalls::ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) {
    return Uninterrupted([&] { return ::pread(file, buffer, count, static_cast<off_t>(offset)); });
}

ssize_t CmFileCalls::WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) {
    return Uninterrupted(
        [&] { return ::pwritev(file, pieces.data(), static_cast<int>(pieces.size()), static_cast<off_t>(offset)); });
}

ssize_t CmFileCalls::CopyRange(int source, int target, std::size_t count) {
    return Uninterrupted([&] { return ::copy_file_range(source, nullptr, target, nullptr, count, 0); });
}

int CmFileCalls::Allocate(int file, std::uint64_t length) {
    return Uninterrupted([&] { return ::fallocate(file, 0, 0, static_cast<off_t>(length)); });
}

int CmFileCalls::SetLength(int file, std::uint64_t length) {
    return Uninterrupted([&] { return ::ftruncate(file, static_cast<off_t>(length)); });
}

int CmFileCalls::Sync(int file) {
    return Uninterrupted([&] { return ::fsync(file); });
}

int CmFileCalls::SyncFileSystem(int folder) {
    return Uninterrupted([&] { return ::syncfs(folder); });
}

int CmFileCalls::StartWriteBack(int file, std::uint64_t offset, std::uint64_t count) {
    return ::sync_file_range(file, static_cast<off_t>(offset), static_cast<off_t>(count), SYNC_FILE_RANGE_WRITE);
}

int CmFileCalls::Close(int file) { return ::close(file) == 0 || errno == EINTR ? 0 : -1; }

int CmFileCalls::Rename(const char* source, const char* target, unsigned flags) {
    return ::renameat2(AT_FDCWD, source, AT_FDCWD, target, flags);
}

int CmFileCalls::Remove(int folder, const char* name, int flags) { return ::unlinkat(folder, name, flags); }

int CmFileCalls::MakeFolder(int folder, const char* name) { return ::mkdirat(folder, name, 0777); }

int CmFileCalls::GetSpace(const char* path, SmSpace& space) {
    struct statvfs info;
    if (Uninterrupted([&] { return ::statvfs(path, &info); }) != 0) return -1;
    space.available = std::uint64_t{info.f_bavail} * info.f_frsize;
    space.total = std::uint64_t{info.f_blocks} * info.f_frsize;
    space.mostFiles = info.f_files;
    space.availableFiles = info.f_favail;
    return 0;
}

}  // namespace NmFile
