// The three threads that wake up now and then and let the database look after itself.
//
// A pass leaves the work on banks whose disks do not answer to threads of their own, so it always ends soon. If a pass
// throws, the error is logged and the monitor continues. Any thread may call TriggerCheck; only the owner
// calls Start and Stop, which waits for a running pass. A monitor can be started again. Failures:
// NmThread::CmThreadError.
#pragma once

#include <atomic>
#include <functional>
#include <optional>

#include "Database/Events/Logger.h"
#include "Database/Workers/ImDatabase.h"
#include "Primitives/Thread/Thread.h"

namespace NmDatabase {

// The monitors as the database sees them. A trigger starts a pass at once, or right after the running one.
class ImBankAvailabilityMonitor {
public:
    virtual ~ImBankAvailabilityMonitor() = default;
    virtual void TriggerCheck() = 0;
};

class ImArchiveScheduleMonitor {
public:
    virtual ~ImArchiveScheduleMonitor() = default;
    virtual void TriggerCheck() = 0;
};

// The loop of waiting, waking and stopping.
class CmMonitorThread final : private NmThread::CmThread {
public:
    // Returns the wait before the next pass, or nothing to end the thread.
    using CmPass = std::function<std::optional<NmTimeStamp::CmTimeSpan>()>;

    CmMonitorThread(const char* name, ILogger& logger) : mName(name), mLogger(logger) {}
    ~CmMonitorThread() override { Stop(); }

    void Start(NmTimeStamp::CmTimeSpan firstWait, NmTimeStamp::CmTimeSpan waitAfterFailure, CmPass pass);
    void Stop();
    void Wake() { mWake.Set(); }

private:
    bool ThreadFunction(void*) override;

    const char* const mName;
    ILogger& mLogger;
    // These three change only while no thread runs.
    NmTimeStamp::CmTimeSpan mFirstWait, mWaitAfterFailure;
    CmPass mPass;
    std::atomic<bool> mStopping{false};
    NmThread::CmCondition mWake{/*initiallySet=*/false, /*autoReset=*/true};
};

class CmDiskSpaceUsageMonitor {
public:
    explicit CmDiskSpaceUsageMonitor(ILogger& logger) : mThread("DiskSpaceUsageMonitor", logger) {}
    // The interval passes before the first check, and between the end of one and the start of the next.
    void Start(ImDatabase& database, NmTimeStamp::CmTimeSpan interval);
    void Stop() { mThread.Stop(); }

private:
    CmMonitorThread mThread;
};

// Most disks that fail answer again within seconds, so the waits after a trigger begin with one second, and double
// until they have reached the period.
class CmBankAvailabilityMonitor final : public ImBankAvailabilityMonitor {
public:
    // The thread ends after a pass during which the repair information asked to stop.
    CmBankAvailabilityMonitor(SmRepairInfo& repairInfo, NmTimeStamp::CmTimeSpan period, ILogger& logger)
        : mRepairInfo(repairInfo), mPeriod(period), mThread("BankAvailabilityMonitor", logger) {}
    void Start(ImDatabase& database);
    void Stop() { mThread.Stop(); }
    void TriggerCheck() override {
        mTriggered = true;
        mThread.Wake();
    }

private:
    SmRepairInfo& mRepairInfo;
    const NmTimeStamp::CmTimeSpan mPeriod;
    std::atomic<bool> mTriggered{false};
    CmMonitorThread mThread;
};

class CmArchiveScheduleMonitor final : public ImArchiveScheduleMonitor {
public:
    explicit CmArchiveScheduleMonitor(ILogger& logger) : mThread("ArchiveScheduleMonitor", logger) {}
    // The first pass comes after one second.
    void Start(ImDatabase& database);
    void Stop() { mThread.Stop(); }
    void TriggerCheck() override { mThread.Wake(); }

private:
    CmMonitorThread mThread;
};

}  // namespace NmDatabase
