// Runs tasks on a fixed number of threads. Tasks start in the order in which they were assigned.
//
// Threads: any thread may call Assign, including a task. Only the owner may call Start, Stop and the destructor, and
// never from a task. Failures: CmThreadPoolError. If a task throws NmError::CmError, the error is ignored.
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
    // Calls Stop without discarding tasks. Tasks that never ran are not deleted.
    ~CmThreadPool();
    CmThreadPool(const CmThreadPool&) = delete;
    CmThreadPool& operator=(const CmThreadPool&) = delete;

    // The pool must be stopped. Tasks that were assigned earlier begin to run now.
    void Start(std::size_t threads);
    // Never blocks. If deleteWhenDone is true, the pool takes ownership of the task.
    void Assign(ImThreadPoolTask* task, bool deleteWhenDone);
    // Returns when every thread has ended. The assigned tasks run first, unless discardPending is true; then those that
    // have not begun are dropped, and are deleted if the pool owns them.
    void Stop(bool discardPending);

private:
    struct SmEntry {
        ImThreadPoolTask* task;
        bool deleteWhenDone;
    };

    static bool WorkerFunction(void* pool);
    // Returns false when the thread should end.
    bool TakeEntry(SmEntry& entry);
    void EndWorkers(bool discardPending);

    CmMutex mLock;
    CmConditionVariable mWake;
    std::deque<SmEntry> mEntries NM_GUARDED_BY(mLock);
    bool mStopping NM_GUARDED_BY(mLock) = false;
    std::size_t mRunBeforeEnd NM_GUARDED_BY(mLock) = 0;  // While stopping, the number of entries that must still run.
    std::vector<std::unique_ptr<CmThread>> mWorkers;
};

}  // namespace NmThread
