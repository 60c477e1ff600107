// Deletes archive tables in the background, in the order of the requests. Each bank has threads of its own, so that a
// disk that does not answer holds up no other.
//
// A name is queued from AddDeleteTask until its task is destroyed, whether the deletion succeeded, threw or was
// discarded. Any thread may add tasks; only the owner calls Start and Stop. Failures: NmThread::CmThreadPoolError.
#pragma once

#include <cstddef>
#include <string>

#include "Database/Workers/ImDatabase.h"
#include "Database/Workers/WorkerSupport.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class ImDeleteThreadPool {
public:
    virtual ~ImDeleteThreadPool() = default;
    // Drops the request if its name is already queued, in any letter case, or if the pool is stopped.
    virtual void AddDeleteTask(const SmArchiveTableDeletion& request) = 0;
    virtual bool IsQueued(const std::string& name) const = 0;
};

class CmDeleteThreadPool final : public ImDeleteThreadPool {
public:
    explicit CmDeleteThreadPool(ILogger& logger) : mLogger(logger) {}

    // The number of threads is that of each bank.
    void Start(ImDatabase& database, std::size_t threads);
    // Waits for the running deletions and discards the others without an event.
    void Stop();
    void AddDeleteTask(const SmArchiveTableDeletion& request) override;
    bool IsQueued(const std::string& name) const override;

private:
    class CmDeleteTask;

    ILogger& mLogger;
    mutable NmThread::CmCriticalSection mLock;
    ImDatabase* mDatabase NM_GUARDED_BY(mLock) = nullptr;  // Null while stopped.
    CmQueuedNames mQueuedNames NM_GUARDED_BY(mLock);
    // The pools of the banks. They are destroyed first, and finish their tasks then. New ones are only added with the
    // lock held and while mDatabase is set.
    CmThreadPools<NmFile::CmDirectory> mPools;
};

}  // namespace NmDatabase
