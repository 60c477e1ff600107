// Lets one thread watch and stop a long operation of another: the repair of a table, or the loading of a bank.
// Thread-safe. Nothing throws.
#pragma once

#include <cstdint>

#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// What a repair does about records that the disk cannot read. A disk that fails for a moment still has them, but a bad
// sector stays.
enum class SmUnreadable { LeaveOut, Fail };

class SmRepairInfo {
public:
    static constexpr double NoProgress = -1.0;

    struct SmProgress {
        bool started = false;  // A repair was needed and has begun.
        bool running = false;  // A pass of it has begun.
        bool finished = false;
        double percent = NoProgress;
    };

    SmRepairInfo() = default;
    // For a part of a larger operation, which must live longer. A stop request to that one also stops the part.
    explicit SmRepairInfo(const SmRepairInfo* whole, SmUnreadable unreadable = SmUnreadable::LeaveOut)
        : mWhole(whole), mUnreadable(unreadable) {}

    // For the watcher.
    void RequestStop() { SetStop(true); }
    void ClearStopRequest() { SetStop(false); }
    SmProgress GetProgress() const {
        const CmLock lock(mLock);
        return mProgress;
    }
    void ClearProgress() {
        const CmLock lock(mLock);
        mProgress = {};
    }
    // Grows as long as the operation continues, because it checks for a stop request at each table or file. If it waits
    // for a disk that does not answer, the number stays the same.
    std::uint64_t GetSignsOfLife() const {
        const CmLock lock(mLock);
        return mSignsOfLife;
    }

    // For the worker.
    SmUnreadable GetUnreadable() const { return mUnreadable; }
    bool IsStopRequested() const {
        const bool isWholeStopped = mWhole != nullptr && mWhole->IsStopRequested();
        const CmLock lock(mLock);
        ++mSignsOfLife;
        return mStopRequested || isWholeStopped;
    }
    void SetRepairStarted() {
        const CmLock lock(mLock);
        mProgress.started = true;
    }
    // Begins a pass at 0 percent.
    void SetRepairRunning() {
        const CmLock lock(mLock);
        mProgress = {mProgress.started, true, false, 0.0};
    }
    void SetRepairProgress(double percent) {
        const CmLock lock(mLock);
        mProgress.percent = percent;
    }
    void AddRepairProgress(double percent) {
        const CmLock lock(mLock);
        mProgress.percent += percent;
    }
    void SetRepairFinished() {
        const CmLock lock(mLock);
        mProgress.finished = true;
        mProgress.percent = 100.0;
    }

private:
    using CmLock = NmThread::CmScopedCriticalSectionLock;

    void SetStop(bool stop) {
        const CmLock lock(mLock);
        mStopRequested = stop;
    }

    const SmRepairInfo* const mWhole = nullptr;
    const SmUnreadable mUnreadable = SmUnreadable::LeaveOut;
    mutable NmThread::CmCriticalSection mLock{"Database::RepairInfo"};
    bool mStopRequested NM_GUARDED_BY(mLock) = false;
    mutable std::uint64_t mSignsOfLife NM_GUARDED_BY(mLock) = 0;
    SmProgress mProgress NM_GUARDED_BY(mLock);
};

// For operations whose repair information is optional.
inline bool IsStopRequested(const SmRepairInfo* repairInfo) {
    return repairInfo != nullptr && repairInfo->IsStopRequested();
}

}  // namespace NmDatabase
