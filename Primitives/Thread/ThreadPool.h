// Runs tasks on a fixed number of threads, in the order in which they were assigned, each on whichever is free.
//
// Threads: Assign may be called by anybody, tasks included. Start, Stop and the destructor belong to the owner and
// must not be called from a task. Failures: CmThreadPoolError over what went wrong. An NmError::CmError that leaves a
// task is dropped.
#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <vector>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Mutex.h"
#include "Primitives/Thread/Thread.h"

namespace NmThread {

class CmThreadPoolError : public NmError::CmCodedError<CmThreadPoolError> {
public:
    enum SmCode : std::uint32_t { Start = 0, Stop = 1, Assign = 2 };
    using CmCodedError::CmCodedError;
};

class ImThreadPoolTask {
public:
    virtual ~ImThreadPoolTask() = default;
    virtual void Execute() = 0;
};

class CmThreadPool {
public:
    CmThreadPool() = default;
    // Stops without discarding. Tasks that nobody ran are not deleted.
    ~CmThreadPool();
    CmThreadPool(const CmThreadPool&) = delete;
    CmThreadPool& operator=(const CmThreadPool&) = delete;

    // Called only on a stopped pool. Tasks assigned before wait for it.
    void Start(std::size_t threads);
    // Never waits. With deleteWhenDone the pool owns the task from here on.
    void Assign(ImThreadPoolTask* task, bool deleteWhenDone);
    // Returns when every thread has ended. The tasks assigned so far run before that, unless discardPending: then
    // those not begun are dropped, and deleted if the pool owns them.
    void Stop(bool discardPending);

private:
    struct SmEntry {
        ImThreadPoolTask* task;
        bool deleteWhenDone;
    };

    static bool WorkerFunction(void* pool);
    // False when the thread shall end.
    bool TakeEntry(SmEntry& entry);
    void EndWorkers(bool discardPending);

    CmMutex mLock;
    CmConditionVariable mWake;
    std::deque<SmEntry> mEntries NM_GUARDED_BY(mLock);
    bool mStopping NM_GUARDED_BY(mLock) = false;
    std::size_t mRunBeforeEnd NM_GUARDED_BY(mLock) = 0;  // while stopping: how many of the entries still run
    std::vector<std::unique_ptr<CmThread>> mWorkers;
};

}  // namespace NmThread
