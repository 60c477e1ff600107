// A condition variable for use with a CmMutex.
//
// Each wake-up is addressed to the oldest waiter. No other thread can steal it, a simultaneous timeout does not lose
// it, and it is never saved for later. Signal and Broadcast do nothing if no thread is waiting, so check the predicate
// under the mutex before and after each wait.
//
// Threads: Signal and Broadcast may be called with or without the mutex. Do not destroy the object while a thread is in
// Wait. Failures: CmConditionVariableError if the caller does not hold the mutex or the span is negative.
#pragma once

#include <atomic>
#include <cstdint>

#include "Primitives/Lock/PlainLock.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/Mutex.h"

namespace NmThread {

class CmConditionVariableOS {
public:
    virtual ~CmConditionVariableOS() = default;
    CmConditionVariableOS(const CmConditionVariableOS&) = delete;
    CmConditionVariableOS& operator=(const CmConditionVariableOS&) = delete;

protected:
    // One waiting thread. The object lives on that thread's stack until its word is set.
    struct SmWaiter {
        SmWaiter* previous = nullptr;
        SmWaiter* next = nullptr;
        bool listed = false;  // Guarded by the list's lock.
        std::atomic<std::uint32_t> woken{0};
    };

    CmConditionVariableOS() = default;
    void Enlist(SmWaiter& waiter);
    // Blocks until the waiter is woken. If the deadline passes first, removes it from the list and returns false.
    bool Sleep(SmWaiter& waiter, const CmDeadline& deadline);
    // These remove the oldest waiter, or all of them as a chain, for the caller to wake. They return null if there is
    // none.
    SmWaiter* TakeOldest() { return mOldest.load(std::memory_order_acquire) != nullptr ? TakeOldestListed() : nullptr; }
    SmWaiter* TakeAll();
    static void Wake(SmWaiter* chain);

private:
    SmWaiter* TakeOldestListed();
    void TakeOff(SmWaiter& waiter) NM_REQUIRES(mLock);

    CmPlainLock mLock;
    std::atomic<SmWaiter*> mOldest{nullptr};  // Written under the lock. If null, Signal skips the lock.
    SmWaiter* mNewest NM_GUARDED_BY(mLock) = nullptr;
};

class CmConditionVariable : public CmConditionVariableOS {
public:
    // Collects wake-ups and delivers them in its destructor. Declare it before the mutex guard, so the woken threads
    // find the mutex free. The destructor touches neither the mutex nor the condition variable, which may be gone by
    // then.
    class CmWakeUps {
    public:
        CmWakeUps() = default;
        ~CmWakeUps() { Wake(mFirst); }
        CmWakeUps(const CmWakeUps&) = delete;
        CmWakeUps& operator=(const CmWakeUps&) = delete;
        // Like CmConditionVariable::Signal, but the wake-up is deferred to the destructor.
        void Signal(CmConditionVariable& variable) {
            if (SmWaiter* const waiter = variable.TakeOldest()) {
                waiter->next = mFirst;
                mFirst = waiter;
            }
        }

    private:
        SmWaiter* mFirst = nullptr;
    };

    // The caller must hold the mutex exactly once, and holds it again on return.
    void Wait(CmMutex& mutex) NM_REQUIRES(mutex);
    // Returns false on timeout. The span is interpreted as in CmCondition::Wait.
    bool Wait(CmMutex& mutex, const NmTimeStamp::CmTimeSpan& span) NM_REQUIRES(mutex);
    // Use this to keep one deadline across several waits. It throws the mutex's own errors.
    bool WaitUntil(CmMutex& mutex, const CmDeadline& deadline) NM_REQUIRES(mutex);
    // An overload for the cheaper lock that this module uses internally.
    bool WaitUntil(CmPlainLock& lock, const CmDeadline& deadline) NM_REQUIRES(lock);

    // Wakes the thread that has waited longest, if any.
    void Signal() { Wake(TakeOldest()); }
    // Wakes all threads that wait at that moment.
    void Broadcast() { Wake(TakeAll()); }
};

}  // namespace NmThread
