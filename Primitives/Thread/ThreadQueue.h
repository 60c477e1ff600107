// A bounded first-in first-out queue that hands items from some threads to others.
//
// Blocking calls wait for room or for an item. CancelBlocking releases all of them, even if ContinueBlocking follows at
// once, and until then every later one answers false, items or not. The calls that never wait go on as before.
//
// The queue owns copies of the items; T's equality is needed for EnqueueUnique alone.
// Threads: any number, in any member; it must not be destroyed while one is inside. Failures: CmThreadQueueError over
// what went wrong; an item whose copy throws stays where it was.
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

    // False when the queue is full.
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

    // As Enqueue, but the first queued item that equals the new one is replaced by it, in place.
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

    // Waits while the queue is full; false when cancelled.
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

    // False when the queue is empty.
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

    // Waits while the queue is empty; false when cancelled or when the time-out passed without an item. A negative
    // time-out is refused only when it comes to waiting.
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
                if (timeout.IsNegative()) mNotEmpty.Wait(mMutex, timeout);  // throws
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

    // What is left to do once the lock is free: wake the next, then destroy what another item took the place of. That
    // may take long, and may lock what another thread holds while it calls the queue.
    struct SmAfterwards {
        std::optional<T> replaced;
        CmWakeUps next;
    };

    // Wakes the next in turn, if anybody waits for what there is now. Whoever was woken does this on every way out of a
    // change: with a wake-up kept, the others would sleep beside a full or an empty queue.
    class CmPassOn {
    public:
        CmPassOn(CmThreadQueue& queue, CmWakeUps& next) : mQueue(queue), mNext(next) {}
        ~CmPassOn() NM_NO_LOCK_CHECK {  // stands in functions that hold the lock
            if (!mQueue.mItems.empty()) mNext.Signal(mQueue.mNotEmpty);
            if (!mQueue.IsFull()) mNext.Signal(mQueue.mNotFull);
        }

    private:
        CmThreadQueue& mQueue;
        CmWakeUps& mNext;
    };

    bool IsFull() const NM_REQUIRES(mMutex) { return mItems.size() >= mMaxSize; }
    // Now, or since there were that many cancels.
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

    // The wait answers false on time-out.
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
