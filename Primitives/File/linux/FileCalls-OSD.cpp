#include "Primitives/File/linux/FileCalls.h"

#include <fcntl.h>
#include <sys/stat.h>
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

int CmFileCalls::Close(int file) { return ::close(file) == 0 || errno == EINTR ? 0 : -1; }

int CmFileCalls::Rename(const char* source, const char* target, unsigned flags) {
    return ::renameat2(AT_FDCWD, source, AT_FDCWD, target, flags);
}

int CmFileCalls::Remove(int folder, const char* name, int flags) { return ::unlinkat(folder, name, flags); }

int CmFileCalls::MakeFolder(int folder, const char* name) { return ::mkdirat(folder, name, 0777); }

}  // namespace NmFile
