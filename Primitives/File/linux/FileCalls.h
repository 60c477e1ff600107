// The system calls by which files are changed and read, in one place that a test can replace: Testing/FaultyFiles.h
// lets any one of them fail. Everything that writes files goes through here, except the standard library's streams.
//
// Each answers as the system call behind it, -1 and errno for a failure; interrupted calls are repeated.
//
// Threads: any; replacing is for tests, while nothing else is at work.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace NmFile {

class CmFileCalls {
public:
    virtual ~CmFileCalls() = default;
    // Descriptors are never inherited by programs that this one starts.
    virtual int Open(int folder, const char* path, int flags, mode_t mode);
    virtual ssize_t Read(int file, void* buffer, std::size_t count);
    virtual ssize_t Write(int file, const void* data, std::size_t count);
    // Moves bytes from one file to another inside the system.
    virtual ssize_t CopyRange(int source, int target, std::size_t count);
    // Reserves room on the disk, which also makes the file that long.
    virtual int Allocate(int file, std::uint64_t length);
    virtual int SetLength(int file, std::uint64_t length);
    virtual int Sync(int file);
    // Closes it in any case. Network disks may tell only here that what was written did not fit.
    virtual int Close(int file);
    virtual int Rename(const char* source, const char* target, unsigned flags);
    virtual int Remove(int folder, const char* name, int flags);
    virtual int MakeFolder(int folder, const char* name);

    static CmFileCalls& Get() { return *mCurrent.load(std::memory_order_acquire); }
    // Answers those that were in use before.
    static CmFileCalls& Replace(CmFileCalls& calls) { return *mCurrent.exchange(&calls); }

private:
    static std::atomic<CmFileCalls*> mCurrent;
};

}  // namespace NmFile
