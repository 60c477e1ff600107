// Lets one change of the disk fail, as a full or broken disk does. Whoever writes files that must survive tests that
// each write in turn fails once:
//
//     for (int failAt = 1, done = 0; !done; ++failAt) {
//         NmTesting::CmFaultyFiles files(failAt);
//         done = Save() ...               // throws when the fault strikes
//     }
//
// A write that fails leaves half of its data behind. With AllAfter nothing works any more from the fault on, as when
// the power goes. The object acts on every file of the process for as long as it lives.
#pragma once

#include <fcntl.h>

#include <atomic>
#include <cerrno>

#include "Primitives/File/linux/FileCalls.h"

namespace NmTesting {

class CmFaultyFiles : public NmFile::CmFileCalls {
public:
    enum class SmFault { Once, AllAfter };

    explicit CmFaultyFiles(int failAt, SmFault fault = SmFault::Once, int reason = ENOSPC)
        : mFailAt(failAt), mFault(fault), mReason(reason), mReplaced(Replace(*this)) {}
    ~CmFaultyFiles() override { Replace(mReplaced); }

    bool HasStruck() const { return mChanges >= mFailAt; }

    int Open(int folder, const char* path, int flags, mode_t mode) override {
        const bool changes = (flags & (O_CREAT | O_TRUNC)) != 0;
        return changes && Strikes() ? Fail() : CmFileCalls::Open(folder, path, flags, mode);
    }
    ssize_t Write(int file, const void* data, std::size_t count) override {
        if (!Strikes()) return CmFileCalls::Write(file, data, count);
        if (mChanges == mFailAt) (void)CmFileCalls::Write(file, data, count / 2);
        return Fail();
    }
    ssize_t CopyRange(int source, int target, std::size_t count) override {
        return Strikes() ? Fail() : CmFileCalls::CopyRange(source, target, count);
    }
    int Allocate(int file, std::uint64_t length) override {
        return Strikes() ? Fail() : CmFileCalls::Allocate(file, length);
    }
    int SetLength(int file, std::uint64_t length) override {
        return Strikes() ? Fail() : CmFileCalls::SetLength(file, length);
    }
    int Sync(int file) override { return Strikes() ? Fail() : CmFileCalls::Sync(file); }
    int Close(int file) override {
        const int result = CmFileCalls::Close(file);
        return Strikes() ? Fail() : result;
    }
    int Rename(const char* source, const char* target, unsigned flags) override {
        return Strikes() ? Fail() : CmFileCalls::Rename(source, target, flags);
    }
    int Remove(int folder, const char* name, int flags) override {
        return Strikes() ? Fail() : CmFileCalls::Remove(folder, name, flags);
    }
    int MakeFolder(int folder, const char* name) override {
        return Strikes() ? Fail() : CmFileCalls::MakeFolder(folder, name);
    }

private:
    bool Strikes() {
        const int change = ++mChanges;
        return change == mFailAt || (mFault == SmFault::AllAfter && change > mFailAt);
    }
    int Fail() const {
        errno = mReason;
        return -1;
    }

    const int mFailAt;
    const SmFault mFault;
    const int mReason;
    std::atomic<int> mChanges{0};
    NmFile::CmFileCalls& mReplaced;
};

}  // namespace NmTesting
