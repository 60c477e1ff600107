// Keeps count of the readers of a resource. Any number may hold it, the same thread several times too; whoever owns
// the lock asks HasReaders before it takes the resource away.
//
// Threads: any, and another one may release than has acquired. Failures: CmReadWriteLockError when more is released
// than was acquired.
#pragma once

#include <atomic>
#include <cstdint>

#include "Primitives/Error/Error.h"

namespace NmThread {

class CmReadWriteLockError : public NmError::CmCodedError<CmReadWriteLockError> {
public:
    enum SmCode : std::uint32_t { Release = 3 };
    using CmCodedError::CmCodedError;
};

class CmReadWriteLockOS {
public:
    virtual ~CmReadWriteLockOS() = default;
};

class CmReadWriteLock : public CmReadWriteLockOS {
public:
    CmReadWriteLock() = default;
    CmReadWriteLock(const CmReadWriteLock&) = delete;
    CmReadWriteLock& operator=(const CmReadWriteLock&) = delete;

    void AcquireReadLock() { mReaders.fetch_add(1); }
    void ReleaseReadLock();
    bool HasReaders() const { return mReaders.load() != 0; }

private:
    std::atomic<std::uint32_t> mReaders{0};
};

// Holds a read lock for a scope.
class CmReadLock {
public:
    explicit CmReadLock(CmReadWriteLock& lock) : mLock(&lock) { mLock->AcquireReadLock(); }
    ~CmReadLock() { mLock->ReleaseReadLock(); }
    CmReadLock(const CmReadLock&) = delete;
    CmReadLock& operator=(const CmReadLock&) = delete;

private:
    CmReadWriteLock* mLock;
};

}  // namespace NmThread
