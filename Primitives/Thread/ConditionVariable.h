// A condition variable, used with a CmMutex.
//
// Each wake-up goes to a waiter by name: the oldest one. Nobody else can take it, none is lost when a time-out comes
// at the same moment, and none is left behind for later. Without waiters, Signal and Broadcast do nothing, so callers
// test their predicate under the mutex before and after each wait.
//
// Threads: Signal and Broadcast may be called with or without the mutex. It must not be destroyed while a thread is
// inside Wait. Failures: CmConditionVariableError code 2 for a mutex that the caller does not hold, or a negative
// span.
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
    // One waiting thread; it stands on that thread's stack until its word is set.
    struct SmWaiter {
        SmWaiter* previous = nullptr;
        SmWaiter* next = nullptr;
        bool listed = false;  // guarded by the list's lock
        std::atomic<std::uint32_t> woken{0};
    };

    CmConditionVariableOS() = default;
    void Enlist(SmWaiter& waiter);
    // Sleeps until the waiter is woken; false when the deadline passed first, and then it is off the list.
    bool Sleep(SmWaiter& waiter, const CmDeadline& deadline);
    // Take waiters off the list, to be woken: the oldest, or all as a chain. Null when there is none.
    SmWaiter* TakeOldest() { return mOldest.load(std::memory_order_acquire) != nullptr ? TakeOldestListed() : nullptr; }
    SmWaiter* TakeAll();
    static void Wake(SmWaiter* chain);

private:
    SmWaiter* TakeOldestListed();
    void TakeOff(SmWaiter& waiter) NM_REQUIRES(mLock);

    CmPlainLock mLock;
    std::atomic<SmWaiter*> mOldest{nullptr};  // written under the lock; null lets Signal return without it
    SmWaiter* mNewest NM_GUARDED_BY(mLock) = nullptr;
};

class CmConditionVariable : public CmConditionVariableOS {
public:
    // Wakes what it collected when it goes. Declared before the guard of the mutex, it lets the woken threads find that
    // free; and it touches neither mutex nor condition variable then, which may be gone.
    class CmWakeUps {
    public:
        CmWakeUps() = default;
        ~CmWakeUps() { Wake(mFirst); }
        CmWakeUps(const CmWakeUps&) = delete;
        CmWakeUps& operator=(const CmWakeUps&) = delete;
        // Signals the variable, but later.
        void Signal(CmConditionVariable& variable) {
            if (SmWaiter* const waiter = variable.TakeOldest()) {
                waiter->next = mFirst;
                mFirst = waiter;
            }
        }

    private:
        SmWaiter* mFirst = nullptr;
    };

    // The caller holds the mutex, once, and holds it again afterwards.
    void Wait(CmMutex& mutex) NM_REQUIRES(mutex);
    // False on time-out. The span counts as for CmCondition.
    bool Wait(CmMutex& mutex, const NmTimeStamp::CmTimeSpan& span) NM_REQUIRES(mutex);
    // For waits in steps; it throws the mutex's own error.
    bool WaitUntil(CmMutex& mutex, const CmDeadline& deadline) NM_REQUIRES(mutex);
    // The same with the cheaper lock of this module's own objects.
    bool WaitUntil(CmPlainLock& lock, const CmDeadline& deadline) NM_REQUIRES(lock);

    // Wakes the thread that has waited longest, if any.
    void Signal() { Wake(TakeOldest()); }
    // Wakes all threads that wait at that moment.
    void Broadcast() { Wake(TakeAll()); }
};

}  // namespace NmThread
