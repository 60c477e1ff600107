// A bounded first-in, first-out queue for passing items between threads.
//
// The blocking calls wait for space or for an item. CancelBlocking releases all of them, even if ContinueBlocking
// follows immediately. Until ContinueBlocking, every blocking call returns false, even if there are items. The
// non-blocking calls are not affected.
//
// The queue stores copies of the items. Only EnqueueUnique requires T to have operator==.
//
// Thread-safe, but do not destroy it while a call is in progress. Failures: CmThreadQueueError. If copying an item
// throws, the item stays where it was.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <type_traits>
#include <utility>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Mutex.h"

namespace NmThread {

class CmThreadQueueError : public NmError::CmCodedError<CmThreadQueueError> {
public:
    enum SmCode : std::uint32_t {
        IsEmpty = 0,
        GetSize = 1,
        CancelBlocking = 2,
        ContinueBlocking = 3,
        Enqueue = 4,
        Dequeue = 5,
    };
    using CmCodedError::CmCodedError;
};

template <class T>
class CmThreadQueue {
public:
    explicit CmThreadQueue(std::size_t maxSize) : mMaxSize(maxSize) {}
    virtual ~CmThreadQueue() = default;
    CmThreadQueue(const CmThreadQueue&) = delete;
    CmThreadQueue& operator=(const CmThreadQueue&) = delete;

    std::size_t GetSize() const {
        try {
            const CmScopedMutexLock lock(mMutex);
            return mItems.size();
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error getting number of elements in thread queue!",
                     CmThreadQueueError::GetSize, error);
        }
    }

    bool IsEmpty() const {
        try {
            const CmScopedMutexLock lock(mMutex);
            return mItems.empty();
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error checking for emptiness of thread queue!", CmThreadQueueError::IsEmpty,
                     error);
        }
    }

    // Returns false if the queue is full.
    bool Enqueue(const T& item) {
        try {
            CmWakeUps next;
            const CmScopedMutexLock lock(mMutex);
            if (IsFull()) return false;
            Append(item, next);
            return true;
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error enqueuing element!", CmThreadQueueError::Enqueue, error);
        }
    }

    // Like Enqueue, but if an equal item is queued, the first such item is replaced in place.
    bool EnqueueUnique(const T& item) {
        try {
            SmAfterwards afterwards;
            const CmScopedMutexLock lock(mMutex);
            if (IsFull()) return false;
            for (T& queued : mItems) {
                if (!(queued == item)) continue;
                T copy(item);
                std::swap(queued, copy);
                afterwards.replaced.emplace(std::move(copy));
                return true;
            }
            Append(item, afterwards.next);
            return true;
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error enqueuing element!", CmThreadQueueError::Enqueue, error);
        }
    }

    // Blocks while the queue is full. Returns false if it is cancelled.
    bool EnqueueBlocking(const T& item) {
        try {
            CmWakeUps next;
            const CmScopedMutexLock lock(mMutex);
            const std::uint64_t cancels = mCancels;
            while (!IsCancelled(cancels) && IsFull()) mNotFull.Wait(mMutex);
            if (IsCancelled(cancels)) return false;
            Append(item, next);
            return true;
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error enqueuing element (blocking)!", CmThreadQueueError::Enqueue, error);
        }
    }

    // Returns false if the queue is empty.
    bool Dequeue(T& out) {
        try {
            SmAfterwards afterwards;
            const CmScopedMutexLock lock(mMutex);
            if (mItems.empty()) return false;
            RemoveOldest(out, afterwards);
            return true;
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error dequeuing element!", CmThreadQueueError::Dequeue, error);
        }
    }

    // Blocks while the queue is empty. Returns false if it is cancelled or times out. A negative timeout throws only if
    // the call has to wait.
    bool DequeueBlocking(T& out) {
        try {
            return DequeueWaiting(out, [this]() NM_REQUIRES(mMutex) {
                mNotEmpty.Wait(mMutex);
                return true;
            });
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error dequeuing element (blocking)!", CmThreadQueueError::Dequeue, error);
        }
    }
    bool DequeueBlocking(T& out, const NmTimeStamp::CmTimeSpan& timeout) {
        try {
            const CmDeadline deadline = CmDeadline::After(timeout);
            return DequeueWaiting(out, [&]() NM_REQUIRES(mMutex) {
                if (timeout.IsNegative()) mNotEmpty.Wait(mMutex, timeout);  // This throws.
                return mNotEmpty.WaitUntil(mMutex, deadline);
            });
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error dequeuing element (blocking)!", CmThreadQueueError::Dequeue, error);
        }
    }

    void CancelBlocking() {
        try {
            const CmScopedMutexLock lock(mMutex);
            mCancelled = true;
            ++mCancels;
            mNotFull.Broadcast();
            mNotEmpty.Broadcast();
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error entering cancel mode!", CmThreadQueueError::CancelBlocking, error);
        }
    }

    void ContinueBlocking() {
        try {
            const CmScopedMutexLock lock(mMutex);
            mCancelled = false;
        } catch (const NmError::CmError& error) {
            NM_THROW(CmThreadQueueError, "Error leaving cancel mode!", CmThreadQueueError::ContinueBlocking, error);
        }
    }

private:
    using CmWakeUps = CmConditionVariable::CmWakeUps;

    // Work that is deferred until the lock is released: waking the next waiter, and destroying a replaced item. The
    // item's destructor may be slow, or may take a lock that another thread holds while it calls the queue.
    struct SmAfterwards {
        std::optional<T> replaced;
        CmWakeUps next;
    };

    // Wakes the next waiter if the queue now has what it is waiting for. A woken thread does this on every exit path.
    // If it swallowed the wake-up, other threads could stay blocked although they could proceed.
    class CmPassOn {
    public:
        CmPassOn(CmThreadQueue& queue, CmWakeUps& next) : mQueue(queue), mNext(next) {}
        ~CmPassOn() NM_NO_LOCK_CHECK {  // Used only in functions that hold the lock.
            if (!mQueue.mItems.empty()) mNext.Signal(mQueue.mNotEmpty);
            if (!mQueue.IsFull()) mNext.Signal(mQueue.mNotFull);
        }

    private:
        CmThreadQueue& mQueue;
        CmWakeUps& mNext;
    };

    bool IsFull() const NM_REQUIRES(mMutex) { return mItems.size() >= mMaxSize; }
    // Returns whether blocking is cancelled now, or has been since the counter had that value.
    bool IsCancelled(std::uint64_t cancels) const NM_REQUIRES(mMutex) { return mCancelled || mCancels != cancels; }
    void Append(const T& item, CmWakeUps& next) NM_REQUIRES(mMutex) {
        const CmPassOn passOn(*this, next);
        mItems.push_back(item);
    }
    void RemoveOldest(T& out, SmAfterwards& afterwards) NM_REQUIRES(mMutex) {
        const CmPassOn passOn(*this, afterwards.next);
        if constexpr (!std::is_trivially_destructible_v<T>) afterwards.replaced.emplace(std::move(out));
        out = std::move(mItems.front());
        mItems.pop_front();
    }

    // `wait` returns false on timeout.
    template <class Wait>
    bool DequeueWaiting(T& out, Wait wait) {
        SmAfterwards afterwards;
        const CmScopedMutexLock lock(mMutex);
        const std::uint64_t cancels = mCancels;
        bool inTime = true;
        while (!IsCancelled(cancels) && mItems.empty() && inTime) inTime = wait();
        if (IsCancelled(cancels) || mItems.empty()) return false;
        RemoveOldest(out, afterwards);
        return true;
    }

    const std::size_t mMaxSize;
    mutable CmMutex mMutex;
    CmConditionVariable mNotEmpty, mNotFull;
    bool mCancelled NM_GUARDED_BY(mMutex) = false;
    std::uint64_t mCancels NM_GUARDED_BY(mMutex) = 0;
    std::deque<T> mItems NM_GUARDED_BY(mMutex);
};

}  // namespace NmThread
