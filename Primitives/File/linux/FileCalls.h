// The system calls that read and change files, gathered in one class that a test can replace. Testing/FaultyFiles.h
// uses this to simulate failing disks and power cuts. All code that writes files goes through this class, except for
// the standard library's streams.
//
// Each method returns what its system call returns, with -1 and errno on failure. Interrupted calls are retried.
//
// Threads: all methods are thread-safe. Call Replace only while no other thread is using files.
#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

namespace NmFile {

// The size of a file system, in bytes.
struct SmSpace {
    std::uint64_t available = 0;  // Free for an unprivileged user.
    std::uint64_t total = 0;
    // Many file systems can only hold a fixed number of files. Zero stands for any number.
    std::uint64_t mostFiles = 0;
    std::uint64_t availableFiles = 0;
};

class CmFileCalls {
public:
    virtual ~CmFileCalls() = default;
    // Child processes never inherit the descriptor.
    virtual int Open(int folder, const char* path, int flags, mode_t mode);
    virtual ssize_t Read(int file, void* buffer, std::size_t count);
    virtual ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset);
    virtual ssize_t Write(int file, const void* data, std::size_t count);
    virtual ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset);
    // Copies bytes from one file to another inside the kernel.
    virtual ssize_t CopyRange(int source, int target, std::size_t count);
    // Allocates disk space, which also extends the file to that length.
    virtual int Allocate(int file, std::uint64_t length);
    virtual int SetLength(int file, std::uint64_t length);
    virtual int Sync(int file);
    virtual int SyncFileSystem(int folder);
    // Starts writing dirty pages to the disk without waiting. This makes nothing durable.
    virtual int StartWriteBack(int file, std::uint64_t offset, std::uint64_t count);
    // Always closes the descriptor. Network file systems may report a failed write only here.
    virtual int Close(int file);
    virtual int Rename(const char* source, const char* target, unsigned flags);
    virtual int Remove(int folder, const char* name, int flags);
    virtual int MakeFolder(int folder, const char* name);
    virtual int GetSpace(const char* path, SmSpace& space);

    static CmFileCalls& Get() { return *mCurrent.load(std::memory_order_acquire); }
    // Returns the object that was in use before.
    static CmFileCalls& Replace(CmFileCalls& calls) { return *mCurrent.exchange(&calls); }

private:
    static std::atomic<CmFileCalls*> mCurrent;
};

}  // namespace NmFile
