// The real background workers around a test database, started and stopped in the server's order.
#pragma once

#include <initializer_list>

#include "Database/Engine/DatabaseForTests.h"
#include "Testing/Eventually.h"

namespace NmTesting {

// The database and the workers refer to each other: Start hands the monitors and the task manager
// to the database, and each worker is then started with the running database. The CmTestDatabase
// stays the caller's and must outlive this object.
class CmTestWorkers {
public:
    // Starts the database with the banks. Every monitor runs at the interval.
    CmTestWorkers(CmTestDatabase& database, std::initializer_list<const char*> banks, NmTimeStamp::CmTimeSpan interval)
        : mDatabase(database), mAvailabilityMonitor(database.repairInfo, interval, database.events) {
        const NmDatabase::SmThreadPoolSettings threads;
        // The database opens first, because each worker below is started with it. What it refers
        // to here is already constructed, as the members are complete before this body runs.
        database.Start(banks, {database.events, database.archiveMap, mScheduleMonitor, mAvailabilityMonitor, mTasks,
                               database.repairInfo});
        database->StartRepairs();
        mDeletePool.Start(*database, threads.deleteThreads);
        mLowPriorityPool.Start(*database, threads.lowPriorityArchiveThreads);
        mHighPriorityPool.Start(*database, threads.highPriorityArchiveThreads);
        mDiskMonitor.Start(*database, interval);
        mScheduleMonitor.Start(*database);
        mAvailabilityMonitor.Start(*database);
    }
    // Also stops the database, which refers to the workers.
    ~CmTestWorkers() {
        // A test that has called Stop itself leaves only the database to be stopped here.
        if (!mStopped) Stop();
        mDatabase.Stop();
    }
    CmTestWorkers(const CmTestWorkers&) = delete;
    CmTestWorkers& operator=(const CmTestWorkers&) = delete;

    // Leaves the database open.
    void Stop() {
        // The request comes before the first wait and is withdrawn only after StopRepairs, so
        // repairs see it during the whole shutdown. The workers in between stop in the reverse
        // order of their start.
        mDatabase.repairInfo.RequestStop();
        mAvailabilityMonitor.Stop();
        mScheduleMonitor.Stop();
        mDiskMonitor.Stop();
        mHighPriorityPool.Stop();
        mLowPriorityPool.Stop();
        mDeletePool.Stop();
        mDatabase->StopRepairs();
        mDatabase.repairInfo.ClearStopRequest();
        mStopped = true;
    }

private:
    // Members are constructed in the order of declaration. This one comes before the workers whose
    // initialisers read mDatabase.events, and the pools come before mTasks, which receives them.
    CmTestDatabase& mDatabase;
    bool mStopped = false;
    NmDatabase::CmBankAvailabilityMonitor mAvailabilityMonitor;
    NmDatabase::CmArchiveScheduleMonitor mScheduleMonitor{mDatabase.events};
    NmDatabase::CmDiskSpaceUsageMonitor mDiskMonitor{mDatabase.events};
    NmDatabase::CmDeleteThreadPool mDeletePool{mDatabase.events};
    NmDatabase::CmArchiveThreadPool mLowPriorityPool{mDatabase.events}, mHighPriorityPool{mDatabase.events};
    NmDatabase::CmArchiveTaskManager mTasks{mLowPriorityPool, mHighPriorityPool, mDeletePool};
};

}  // namespace NmTesting
