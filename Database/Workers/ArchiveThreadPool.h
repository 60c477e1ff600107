// Archives tables in the background, and keeps track of the progress between each pair of banks. Each pair has threads
// of its own, so that a disk that does not answer holds up only the banks that archive from or to it.
//
// A task is registered from AddTask until it is destroyed, whether it succeeded, threw or was discarded. The first task
// of a pair of banks reports OnArchivingBegun and the last one OnArchivingCompleted. The pool never calls the database
// with its lock held.
//
// Any thread may use ImArchiveThreadPool; only the owner calls Start and Stop. Failures: NmThread::CmThreadPoolError.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <utility>

#include "Database/Workers/ImDatabase.h"
#include "Database/Workers/WorkerSupport.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

using CmBankPair = std::pair<NmFile::CmDirectory, NmFile::CmDirectory>;  // The source and the destination.
struct SmArchiveProgress {
    NmTimeStamp::CmTimeStamp beginTime;
    double percent = 0;
};
// The inner key is the name of a pool.
using CmArchiveProgressMap = std::map<CmBankPair, std::map<std::string, SmArchiveProgress>>;

class ImArchiveThreadPool {
public:
    virtual ~ImArchiveThreadPool() = default;
    // Adds this pool's pairs to the map.
    virtual void GetArchiveProgress(const std::string& poolName, CmArchiveProgressMap& progress) const = 0;
    // Returns false, without an event, if the request's archive source is queued on this pool or the pool is stopped.
    virtual bool AddTask(const SmArchiveRequest& request) = 0;
    // Ignores the case of letters.
    virtual bool IsQueued(const std::string& name) const = 0;
};

class CmArchiveThreadPool final : public ImArchiveThreadPool {
public:
    explicit CmArchiveThreadPool(ILogger& logger) : mLogger(logger) {}

    // The number of threads is that of each pair of banks.
    void Start(ImDatabase& database, std::size_t threads);
    // Cancels the running tasks at their next report of progress, waits for them, and discards the others.
    void Stop();

    void GetArchiveProgress(const std::string& poolName, CmArchiveProgressMap& progress) const override;
    bool AddTask(const SmArchiveRequest& request) override;
    bool IsQueued(const std::string& name) const override;

private:
    class CmArchiveTask;
    struct SmBankPairTasks {
        std::uint64_t count = 0;  // Includes the finished tasks.
        NmTimeStamp::CmTimeStamp beginTime{NmTimeStamp::SmStampKind::Now};
        std::list<const CmArchiveTask*> unfinished;
    };

    ILogger& mLogger;
    std::atomic<bool> mCancelled{false};
    mutable NmThread::CmCriticalSection mLock{"Database::ArchiveThreadPool"};
    ImDatabase* mDatabase NM_GUARDED_BY(mLock) = nullptr;  // Null while stopped.
    CmQueuedNames mQueuedNames NM_GUARDED_BY(mLock);
    std::map<CmBankPair, SmBankPairTasks> mPairs NM_GUARDED_BY(mLock);
    // The pools of the pairs of banks. They are destroyed first, and finish their tasks then. New ones are only added
    // with the lock held and while mDatabase is set.
    CmThreadPools<CmBankPair> mPools;
};

}  // namespace NmDatabase
