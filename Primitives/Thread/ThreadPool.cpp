/*
 * Worker threads take entries from one queue under a lock and run them without it. Start adds
 * threads up to the wanted number, and ends those it has if one fails. To stop, EndWorkers sets a
 * flag and notes how many entries are queued; the workers run that many, end, and are joined.
 */
#include "Primitives/Thread/ThreadPool.h"

#include <exception>

namespace NmThread {

CmThreadPool::~CmThreadPool() {
    try {
        EndWorkers(false);
    } catch (const std::exception&) {
    }
}

void CmThreadPool::Start(std::size_t threads) {
    try {
        if (threads == 0)
            NM_THROW(NmError::CmIntegrityError, "Thread pool size must be greater than zero!",
                     NmError::CmIntegrityErrorCode::OutOfRange);
        while (mWorkers.size() < threads) {
            mWorkers.push_back(std::make_unique<CmThread>(WorkerFunction));
            mWorkers.back()->Run(this);
        }
    } catch (const NmError::CmError& error) {
        try {
            EndWorkers(false);
        } catch (const std::exception&) {
        }
        NM_THROW(CmThreadPoolError, "Error starting thread pool!", CmThreadPoolError::Start, error);
    }
}

void CmThreadPool::Assign(ImThreadPoolTask* task, bool deleteWhenDone) {
    try {
        if (task == nullptr)
            NM_THROW(NmError::CmIntegrityError, "No task to assign!", NmError::CmIntegrityErrorCode::InvalidInput);
        // Declared before the lock, so that it is destroyed after the lock is released and the
        // woken worker does not run into a held mutex.
        CmConditionVariable::CmWakeUps next;
        const CmScopedMutexLock lock(mLock);
        mEntries.push_back({task, deleteWhenDone});
        next.Signal(mWake);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmThreadPoolError, "Error assigning task to thread pool!", CmThreadPoolError::Assign, error);
    }
}

void CmThreadPool::Stop(bool discardPending) {
    try {
        EndWorkers(discardPending);
    } catch (const NmError::CmError& error) {
        NM_THROW(CmThreadPoolError, "Error stopping thread pool!", CmThreadPoolError::Stop, error);
    }
}

void CmThreadPool::EndWorkers(bool discardPending) {
    std::deque<SmEntry> discarded;
    {
        const CmScopedMutexLock lock(mLock);
        if (discardPending) discarded.swap(mEntries);
        mStopping = true;
        // Fixes the number now, so that tasks which keep assigning others cannot prolong the stop.
        // With 3 entries queued, a fourth that arrives later waits for the next Start.
        mRunBeforeEnd = mEntries.size();
        mWake.Broadcast();
    }
    for (const SmEntry& entry : discarded)
        if (entry.deleteWhenDone) delete entry.task;
    // The lock is not held here, because the workers need it in TakeEntry before they can end.
    for (const auto& worker : mWorkers) worker->Join();
    mWorkers.clear();
    const CmScopedMutexLock lock(mLock);
    mStopping = false;
}

bool CmThreadPool::WorkerFunction(void* argument) {
    auto& pool = *static_cast<CmThreadPool*>(argument);
    for (SmEntry entry; pool.TakeEntry(entry);) {
        // Deletes an owned task even if Execute throws. It stays null for a task that the caller
        // keeps.
        const std::unique_ptr<ImThreadPoolTask> owned(entry.deleteWhenDone ? entry.task : nullptr);
        try {
            entry.task->Execute();
        } catch (const std::exception&) {
        }
    }
    return true;
}

bool CmThreadPool::TakeEntry(SmEntry& entry) {
    const CmScopedMutexLock lock(mLock);
    while (mEntries.empty() && !mStopping) mWake.Wait(mLock);
    if (mStopping) {
        if (mRunBeforeEnd == 0) return false;
        --mRunBeforeEnd;
    }
    entry = mEntries.front();
    mEntries.pop_front();
    return true;
}

}  // namespace NmThread
