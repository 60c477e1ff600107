// The mutex that condition variables work with, with a manual holder and a scoped guard.
//
// It is recursive and robust: if a thread ends while holding it, the next thread can lock it. Prefer the cheaper
// CmCriticalSection when no condition variable is involved.
//
// Thread-safe. Failures: CmMutexError, mainly when a thread unlocks a mutex that it does not hold.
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
    // Recovers the mutex if its previous owner died, and throws for any other error.
    void TakeOver(const std::string& location, int error);
    [[noreturn]] static void ThrowUnlockError(const std::string& location, int error);
};

// Holds a mutex for a period that does not match a scope. The thread safety analysis cannot follow it, so prefer
// CmScopedMutexLock.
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

// Holds a mutex for a scope. In inverse mode, it releases a held mutex for a scope, for example around a callback.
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
