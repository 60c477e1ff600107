// The library's general-purpose lock, with a manual holder and a scoped guard.
//
// A section is recursive and must be left as often as it was entered. Its name appears only in trace events and is
// stored as a pointer, so pass a literal. Everything is inline because locking is so frequent.
//
// Thread-safe. Nothing throws; leaving a section that is not held is undefined behaviour.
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
    // Does nothing, but tells the thread safety analysis that the section is held where it cannot see that, as in a
    // lambda.
    void AssertHeld() const NM_ASSERT_HELD {}

private:
    const char* mName;
};

// Holds a section for a period that does not match a scope. The thread safety analysis cannot follow it, so prefer
// CmScopedCriticalSectionLock.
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

// Holds a section for a scope. In inverse mode, it releases a held section for a scope, for example around a callback:
//     const CmScopedCriticalSectionLock lock(section);
//     { const CmScopedCriticalSectionLock unlock(section, SmInverse::Unlock);  CallOut(); }
// A copy of a guard enters or leaves the section one more time.
class NM_SCOPED_LOCK CmScopedCriticalSectionLock {
public:
    explicit CmScopedCriticalSectionLock(CmCriticalSection& section) NM_ACQUIRE(section) : mSection(&section) {
        section.Enter();
    }
    CmScopedCriticalSectionLock(CmCriticalSection& section, SmInverse) NM_RELEASE(section)
        : mSection(&section), mMode(false) {
        section.Leave();
    }
    // The analysis cannot know which section a copy refers to.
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
