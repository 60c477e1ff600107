// A std::mutex with thread safety annotations. The synchronization primitives use it as their innermost lock, hold it
// only briefly, and never call out while holding it. Other code should use CmCriticalSection.
#pragma once

#include <mutex>

#include "Primitives/Lock/Annotations.h"

namespace NmThread {

class NM_LOCK CmPlainLock {
public:
    void Lock() NM_ACQUIRE() { mMutex.lock(); }
    void Unlock() NM_RELEASE() { mMutex.unlock(); }

private:
    std::mutex mMutex;
};

class NM_SCOPED_LOCK CmScopedPlainLock {
public:
    explicit CmScopedPlainLock(CmPlainLock& lock) NM_ACQUIRE(lock) : mLock(lock) { lock.Lock(); }
    ~CmScopedPlainLock() NM_RELEASE() { mLock.Unlock(); }
    CmScopedPlainLock(const CmScopedPlainLock&) = delete;
    CmScopedPlainLock& operator=(const CmScopedPlainLock&) = delete;

private:
    CmPlainLock& mLock;
};

}  // namespace NmThread
