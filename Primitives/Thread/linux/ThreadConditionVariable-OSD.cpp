/*
 * Implements condition variables as a doubly linked list of waiters that live on the stacks of the
 * waiting threads. WaitUntil() enlists a waiter, releases the caller's lock, sleeps on the
 * waiter's own word and takes the lock again. The signalling side removes waiters from the list
 * under mLock, and Wake() then sets their words. The listed flag decides who owns a waiter when a
 * timeout and a signal meet.
 */
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/linux/Futex.h"

namespace NmThread {

void CmConditionVariableOS::Enlist(SmWaiter& waiter) {
    const CmScopedPlainLock lock(mLock);
    waiter.listed = true;
    waiter.previous = mNewest;
    if (mNewest != nullptr)
        mNewest->next = &waiter;
    else
        mOldest.store(&waiter, std::memory_order_release);
    mNewest = &waiter;
}

// The caller must hold mLock, and the waiter must be in the list.
void CmConditionVariableOS::TakeOff(SmWaiter& waiter) {
    waiter.listed = false;
    if (waiter.previous != nullptr)
        waiter.previous->next = waiter.next;
    else
        mOldest.store(waiter.next, std::memory_order_release);
    if (waiter.next != nullptr)
        waiter.next->previous = waiter.previous;
    else
        mNewest = waiter.previous;
}

void CmConditionVariableOS::Wake(SmWaiter* chain) {
    while (chain != nullptr) {
        // Read before the store, because the waiter may leave its function as soon as woken is
        // set, and its memory goes with it.
        SmWaiter* const next = chain->next;
        const void* const word = &chain->woken;
        chain->woken.store(1, std::memory_order_release);
        FutexWake(word, 1);  // The waiter may already have returned.
        chain = next;
    }
}

bool CmConditionVariableOS::Sleep(SmWaiter& waiter, const CmDeadline& deadline) {
    CmDeadline end = deadline;
    while (waiter.woken.load(std::memory_order_acquire) == 0) {
        if (FutexWait(&waiter.woken, 0, end)) continue;
        const CmScopedPlainLock lock(mLock);
        // Still listed means that no signal has chosen this waiter, so the timeout stands.
        if (waiter.listed) {
            TakeOff(waiter);
            return false;
        }
        end = CmDeadline::Never();  // A signalling thread has already selected this waiter and will wake it.
    }
    return true;
}

CmConditionVariableOS::SmWaiter* CmConditionVariableOS::TakeOldestListed() {
    const CmScopedPlainLock lock(mLock);
    SmWaiter* const oldest = mOldest.load(std::memory_order_relaxed);
    if (oldest != nullptr) {
        TakeOff(*oldest);
        // Ends the chain here, so that Wake() does not go on to waiters that are still listed.
        oldest->next = nullptr;
    }
    return oldest;
}

CmConditionVariableOS::SmWaiter* CmConditionVariableOS::TakeAll() {
    const CmScopedPlainLock lock(mLock);
    SmWaiter* const oldest = mOldest.exchange(nullptr, std::memory_order_relaxed);
    mNewest = nullptr;
    // The next links stay, as they form the chain for Wake(). Clearing the flag keeps a waiter
    // that times out now from unlinking itself.
    for (SmWaiter* each = oldest; each != nullptr; each = each->next) each->listed = false;
    return oldest;
}

void CmConditionVariable::Wait(CmMutex& mutex) {
    try {
        WaitUntil(mutex, CmDeadline::Never());
    } catch (const NmError::CmError& error) {
        NM_THROW(CmConditionVariableError, "Error waiting for condition variable!",
                 CmConditionVariableError::WaitForConditionVariable, error);
    }
}

bool CmConditionVariable::Wait(CmMutex& mutex, const NmTimeStamp::CmTimeSpan& span) {
    try {
        return WaitUntil(mutex, CmDeadline::Within(span));
    } catch (const NmError::CmError& error) {
        NM_THROW(CmConditionVariableError, "Error waiting for condition variable!",
                 CmConditionVariableError::WaitForConditionVariable, error);
    }
}

bool CmConditionVariable::WaitUntil(CmMutex& mutex, const CmDeadline& deadline) {
    SmWaiter waiter;
    // Must come before the unlock. A signal sent between the unlock and the sleep then finds the
    // waiter, and Sleep() returns at once.
    Enlist(waiter);
    try {
        mutex.Unlock();
    } catch (...) {
        // The waiter must be out of the list before the exception destroys it.
        if (Sleep(waiter, CmDeadline::After({}))) Signal();  // Pass the signal on, because this thread has not waited.
        throw;
    }
    const bool woken = Sleep(waiter, deadline);
    // The mutex is held again on return, even after a timeout.
    mutex.Lock();
    return woken;
}

bool CmConditionVariable::WaitUntil(CmPlainLock& lock, const CmDeadline& deadline) {
    SmWaiter waiter;
    Enlist(waiter);
    lock.Unlock();
    const bool woken = Sleep(waiter, deadline);
    lock.Lock();
    return woken;
}

}  // namespace NmThread
