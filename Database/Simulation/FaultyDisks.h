// Makes the disks of a simulated site fail, by replacing NmFile::CmFileCalls. A disk is all that lies below a folder.
// Thread-safe.
#pragma once

#include <atomic>
#include <condition_variable>
#include <future>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "Testing/FaultyFiles.h"

namespace NmSimulation {

enum class SmDiskFault {
    Full,           // No file can grow.
    ReadOnly,       // Nothing can be changed.
    Broken,         // Each call fails.
    Stale,          // The same, as a network disk says it.
    NoDescriptors,  // No file can be opened.
    Silent,         // No call returns.
};

class CmFaultyDisks final : public NmTesting::CmForwardingFiles {
public:
    // The fault begins after some calls. It ends after some failures, or lasts if their number is zero.
    void Break(const std::string& disk, SmDiskFault fault, int callsBefore = 0, int failures = 0);
    void Mend(const std::string& disk);
    // Returns true from Break until the fault has ended and Settle was called.
    bool IsTroubled(const std::string& disk) const;
    // Returns true if a call has failed since ForgetFailures.
    bool HasFailed() const;
    void ForgetFailures();
    // From now on, only faults that last and new failures count.
    void Settle();
    // Returns true when a call waits for a silent disk, and false if the task ends without one.
    bool AwaitCaller(const std::future<void>& task);
    // Returns true if a call has waited for a minute. From then on, no call waits.
    bool HasWaitedInVain() const;

    int Open(int folder, const char* path, int flags, mode_t mode) override;
    ssize_t Read(int file, void* buffer, std::size_t count) override;
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override;
    ssize_t Write(int file, const void* data, std::size_t count) override;
    ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override;
    ssize_t CopyRange(int source, int target, std::size_t count) override;
    int Allocate(int file, std::uint64_t length) override;
    int SetLength(int file, std::uint64_t length) override;
    int Sync(int file) override;
    int Rename(const char* source, const char* target, unsigned flags) override;
    int Remove(int folder, const char* name, int flags) override;
    int MakeFolder(int folder, const char* name) override;
    int GetSpace(const char* path, NmFile::SmSpace& space) override;

private:
    enum class SmAccess { Read, Open, Change, Grow };
    struct SmTrouble {
        SmDiskFault fault;
        int callsBefore;
        int failures;
    };

    bool IsAnyFaulty() const { return mCount != 0; }
    static int GetError(SmDiskFault fault, SmAccess access);
    // Return true, and set errno, if a call fails that does this to the file.
    bool Fails(const std::string& path, SmAccess access);
    bool Fails(int file, SmAccess access);
    bool FailsToWrite(int file, std::uint64_t end);
    void WaitForMending(std::unique_lock<std::mutex>& lock);

    mutable std::mutex mLock;
    std::condition_variable mChanged;
    std::map<std::string, SmTrouble> mTroubles;
    std::atomic<std::size_t> mCount{0};  // Of the troubles, so that calls cost nothing without any.
    std::set<std::string> mUnsettled;
    int mWaiting = 0;
    bool mHasFailed = false, mHasWaitedInVain = false;
};

}  // namespace NmSimulation
