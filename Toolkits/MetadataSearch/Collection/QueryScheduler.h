// Runs the tasks of all searches of one server on a fixed number of workers, first in, first out.
//
// The tasks wait here and not in the thread pool, which cannot give a task back. Otherwise a client that starts and
// stops searches while all workers are busy would pile up their memory and descriptors without limit.
//
// Threads: one at a time. The destructor waits for all tasks, so end their searches first. Failures: CmThreadPoolError.
#pragma once

#include <cstddef>
#include <deque>
#include <memory>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/ThreadPool.h"

namespace NmToolkit {

class CmRunningSearch;

class CmQueryScheduler {
public:
    explicit CmQueryScheduler(std::size_t workers) { mThreadPool.Start(workers); }

    // Queues one task for each query of the search, and drops the waiting tasks of searches that are over.
    void Assign(const std::shared_ptr<CmRunningSearch>& search);

private:
    struct SmQueryTask {
        std::shared_ptr<CmRunningSearch> search;
        std::size_t member = 0;
    };

    // What the pool runs, once for each turn that a worker takes.
    class CmTurn : public NmThread::ImThreadPoolTask {
    public:
        explicit CmTurn(CmQueryScheduler& scheduler) : mScheduler(scheduler) {}
        void Execute() override { mScheduler.RunFirstTask(); }

    private:
        CmQueryScheduler& mScheduler;
    };

    // Does nothing if no task is waiting.
    void RunFirstTask();

    NmThread::CmCriticalSection mSection{"CmQueryScheduler"};
    std::deque<SmQueryTask> mWaitingTasks NM_GUARDED_BY(mSection);
    // The turns that are queued in the pool. There is at least one for each waiting task.
    std::size_t mQueuedTurns NM_GUARDED_BY(mSection) = 0;
    CmTurn mTurn{*this};
    NmThread::CmThreadPool mThreadPool;  // Last, so that the workers are joined first.
};

}  // namespace NmToolkit
