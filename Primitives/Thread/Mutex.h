// The lock that condition variables release while they wait, its holder and its scoped guard.
//
// It is recursive, and a thread that ends while holding it leaves it free for the next one. Where no condition
// variable is involved, take a CmCriticalSection: it is cheaper.
//
// Threads: that is what it is for. Failures: CmMutexError over the system's error, above all when a thread unlocks
// what it does not hold.
#pragma once

#include <pthread.h>

#include "Primitives/Error/Error.h"
#include "Primitives/Lock/Annotations.h"

namespace NmThread {

class CmMutexError : public NmError::CmCodedError<CmMutexError> {
public:
    enum SmCode : std::uint32_t { Create = 0, Lock = 2, Unlock = 3 };
    using CmCodedError::CmCodedError;
};

class CmMutexOS {
public:
    virtual ~CmMutexOS();
    CmMutexOS(const CmMutexOS&) = delete;
    CmMutexOS& operator=(const CmMutexOS&) = delete;

protected:
    CmMutexOS();
    pthread_mutex_t mMutex;
};

class NM_LOCK CmMutex : public CmMutexOS {
public:
    CmMutex() = default;
    void Lock() NM_ACQUIRE() {
        if (const int error = pthread_mutex_lock(&mMutex); error != 0) TakeOver(NM_LOCATION, error);
    }
    void Unlock() NM_RELEASE() {
        if (const int error = pthread_mutex_unlock(&mMutex); error != 0) ThrowUnlockError(NM_LOCATION, error);
    }

private:
    // The lock is held when it was its last owner that died; any other error is thrown.
    void TakeOver(const std::string& location, int error);
    [[noreturn]] static void ThrowUnlockError(const std::string& location, int error);
};

// Holds a mutex for a while that is no scope. The lock checker cannot follow it: prefer the guard below.
class CmMutexLock {
public:
    CmMutexLock(CmMutex& mutex, bool lockNow) : mMutex(&mutex) {
        if (lockNow) Lock();
    }
    ~CmMutexLock() {
        if (mLocked) Unlock();
    }
    CmMutexLock(const CmMutexLock&) = delete;
    CmMutexLock& operator=(const CmMutexLock&) = delete;

    void Lock() NM_NO_LOCK_CHECK {
        mMutex->Lock();
        mLocked = true;
    }
    void Unlock() NM_NO_LOCK_CHECK {
        mMutex->Unlock();
        mLocked = false;
    }

private:
    CmMutex* mMutex;
    bool mLocked = false;
};

// Holds a mutex for a scope, or, in the inverse mode, releases a held one for a scope to call out of it.
class NM_SCOPED_LOCK CmScopedMutexLock {
public:
    explicit CmScopedMutexLock(CmMutex& mutex) NM_ACQUIRE(mutex) : mMutex(&mutex), mMode(true) { mutex.Lock(); }
    CmScopedMutexLock(CmMutex& mutex, SmInverse) NM_RELEASE(mutex) : mMutex(&mutex), mMode(false) { mutex.Unlock(); }
    ~CmScopedMutexLock() NM_RELEASE() {
        if (mMode)
            mMutex->Unlock();
        else
            mMutex->Lock();
    }
    CmScopedMutexLock(const CmScopedMutexLock&) = delete;
    CmScopedMutexLock& operator=(const CmScopedMutexLock&) = delete;

private:
    CmMutex* mMutex;
    const bool mMode;
};

}  // namespace NmThread
