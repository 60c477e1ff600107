// Lets one thread watch and stop a long operation of another: the repair of a table, or the loading of a bank.
// Thread-safe. Nothing throws.
#pragma once

#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class SmRepairInfo {
public:
    static constexpr double NoProgress = -1.0;

    struct SmProgress {
        bool started = false;  // A repair was needed and has begun.
        bool running = false;  // A pass of it has begun.
        bool finished = false;
        double percent = NoProgress;
    };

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

    // For the worker.
    bool IsStopRequested() const {
        const CmLock lock(mLock);
        return mStopRequested;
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

    mutable NmThread::CmCriticalSection mLock{"ZodidUr::RepairInfo"};
    bool mStopRequested NM_GUARDED_BY(mLock) = false;
    SmProgress mProgress NM_GUARDED_BY(mLock);
};

// For operations whose repair information is optional.
inline bool IsStopRequested(const SmRepairInfo* repairInfo) {
    return repairInfo != nullptr && repairInfo->IsStopRequested();
}

}  // namespace NmDatabase
