// Counts the readers of a resource. Any number of threads may hold it, even recursively. The resource's owner calls
// HasReaders before it removes the resource.
//
// Thread-safe; the releasing thread may differ from the acquiring one. Failures: CmReadWriteLockError if it is released
// more often than it was acquired.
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
