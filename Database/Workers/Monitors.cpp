/*
 * Runs passes on a thread that sleeps until a deadline or a wake-up, where each pass returns the
 * next wait or nothing to end the loop. The three monitors differ only in the pass and the waits
 * that they hand to this loop.
 */
#include "Database/Workers/Monitors.h"

#include <algorithm>
#include <utility>

#include "Database/Workers/WorkerSupport.h"

namespace NmDatabase {

using NmTimeStamp::CmTimeSpan;

void CmMonitorThread::Start(CmTimeSpan firstWait, CmTimeSpan waitAfterFailure, CmPass pass) {
    Stop();
    mFirstWait = firstWait;
    mWaitAfterFailure = waitAfterFailure;
    mPass = std::move(pass);
    Run(nullptr);
}

void CmMonitorThread::Stop() {
    // Leave mWake alone if the thread was never started. It may hold a trigger that came before the first Start.
    if (!IsRunning(/*startedOnly=*/true)) return;
    // Set before the wake-up, so that the woken thread sees it and runs no further pass.
    mStopping = true;
    mWake.Set();
    Join();
    // A thread that had already ended by itself leaves the signal set, which would cut short the
    // first wait after a restart.
    mWake.Reset();
    mStopping = false;
}

bool CmMonitorThread::ThreadFunction(void*) {
    SetThreadName(mName);
    for (std::optional<CmTimeSpan> wait = mFirstWait; wait;) {
        mWake.WaitUntil(NmThread::CmDeadline::ExactlyAfter(*wait));
        if (mStopping) break;
        if (!RunAndLogFailure(mLogger, mName, [&] { wait = mPass(); })) wait = mWaitAfterFailure;
    }
    return true;
}

void CmDiskSpaceUsageMonitor::Start(ImDatabase& database, CmTimeSpan interval) {
    mThread.Start(interval, interval, [&database, interval] {
        return database.CheckDiskUsage(SmLateBanks::Leave) ? std::optional(interval) : std::nullopt;
    });
}

void CmBankAvailabilityMonitor::Start(ImDatabase& database) {
    mThread.Start(mPeriod, mPeriod, [this, &database, wait = mPeriod]() mutable -> std::optional<CmTimeSpan> {
        // The trigger is taken before the banks are opened, so one that arrives during the pass
        // counts for the next. With a period of 60 s, the waits after a trigger are 1, 2, 4, 8,
        // 16, 32 and then 60, as 64 is capped.
        wait = mTriggered.exchange(false) ? CmTimeSpan::FromSeconds(1) : std::min(wait * 2, mPeriod);
        database.OpenMonitoredBanks(mRepairInfo, SmLateBanks::Leave);
        if (mRepairInfo.IsStopRequested()) return std::nullopt;
        return wait;
    });
}

void CmArchiveScheduleMonitor::Start(ImDatabase& database) {
    mThread.Start(CmTimeSpan::FromSeconds(1), CmTimeSpan::FromMinutes(1),
                  [&database] { return database.RunScheduledArchiving(); });
}

}  // namespace NmDatabase
