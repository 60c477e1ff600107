// The common lock of the library, its holder and its scoped guard.
//
// A section is recursive and must be left as often as entered. Its name shows only in trace events: it is kept as a
// pointer, so pass literals. All of it is inline, since about every function above locks.
//
// Threads: that is what it is for. Failures: none; misuse (leaving what is not held) is undefined.
#pragma once

#include <pthread.h>

#include "Primitives/Lock/Annotations.h"
#include "Primitives/Lock/Trace.h"

namespace NmThread {

class CmCriticalSectionOS {
public:
    virtual ~CmCriticalSectionOS() { pthread_mutex_destroy(&mMutex); }
    CmCriticalSectionOS(const CmCriticalSectionOS&) = delete;
    CmCriticalSectionOS& operator=(const CmCriticalSectionOS&) = delete;

protected:
    CmCriticalSectionOS() = default;
    pthread_mutex_t mMutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;  // A call of pthread_mutex_init costs 10 ns more.
};

class NM_LOCK CmCriticalSection : public CmCriticalSectionOS {
public:
    explicit CmCriticalSection(const char* name = nullptr) : mName(name) { TraceCriticalSectionCreated(this, mName); }
    ~CmCriticalSection() override { TraceCriticalSectionDestroyed(this, mName); }

    void Enter() NM_ACQUIRE() {
        TraceCriticalSectionEntering(this);
        pthread_mutex_lock(&mMutex);
        TraceCriticalSectionEntered(this, mName);
    }
    void Leave() NM_RELEASE() {
        pthread_mutex_unlock(&mMutex);
        TraceCriticalSectionLeft(this);
    }
    [[nodiscard]] bool TryEnter() NM_TRY_ACQUIRE(true) {
        TraceCriticalSectionTryEnter(this);
        const bool entered = pthread_mutex_trylock(&mMutex) == 0;
        if (entered)
            TraceCriticalSectionEntered(this, mName);
        else
            TraceCriticalSectionTryFailed(this, mName);
        return entered;
    }

private:
    const char* mName;
};

// Holds a section for a while that is no scope. The lock checker cannot follow it: prefer the guard below.
class CmCriticalSectionLock {
public:
    explicit CmCriticalSectionLock(CmCriticalSection& section, bool lockNow = true, bool releaseAtDestruction = true)
        : mSection(&section), mReleaseAtDestruction(releaseAtDestruction) {
        if (lockNow) Lock();
    }
    ~CmCriticalSectionLock() {
        if (mReleaseAtDestruction && mLocked) Unlock();
    }
    CmCriticalSectionLock(const CmCriticalSectionLock&) = delete;
    CmCriticalSectionLock& operator=(const CmCriticalSectionLock&) = delete;

    void Lock() NM_NO_LOCK_CHECK {
        mSection->Enter();
        mLocked = true;
    }
    void Unlock() NM_NO_LOCK_CHECK {
        mSection->Leave();
        mLocked = false;
    }
    [[nodiscard]] bool TryLock() NM_NO_LOCK_CHECK { return mLocked = mSection->TryEnter(); }

private:
    CmCriticalSection* mSection;
    bool mLocked = false;
    const bool mReleaseAtDestruction;
};

// Holds a section for a scope, or, in the inverse mode, releases a held one for a scope to call out of it:
//     const CmScopedCriticalSectionLock lock(section);
//     { const CmScopedCriticalSectionLock unlock(section, SmInverse::Unlock);  CallOut(); }
// A copy does the same once more.
class NM_SCOPED_LOCK CmScopedCriticalSectionLock {
public:
    explicit CmScopedCriticalSectionLock(CmCriticalSection& section) NM_ACQUIRE(section) : mSection(&section) {
        section.Enter();
    }
    CmScopedCriticalSectionLock(CmCriticalSection& section, SmInverse) NM_RELEASE(section)
        : mSection(&section), mMode(false) {
        section.Leave();
    }
    // The checker cannot know which section a copy works on.
    CmScopedCriticalSectionLock(const CmScopedCriticalSectionLock& other) NM_NO_LOCK_CHECK : mSection(other.mSection),
                                                                                             mMode(other.mMode) {
        if (mMode)
            mSection->Enter();
        else
            mSection->Leave();
    }
    CmScopedCriticalSectionLock& operator=(const CmScopedCriticalSectionLock&) = delete;
    ~CmScopedCriticalSectionLock() NM_RELEASE() {
        if (mMode)
            mSection->Leave();
        else
            mSection->Enter();
    }

private:
    CmCriticalSection* mSection;
    const bool mMode = true;
};

}  // namespace NmThread
