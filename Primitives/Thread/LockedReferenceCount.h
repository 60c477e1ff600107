// A reference count with its own mutex, for use as a count policy of NmCountedPtr::CmCountedPtr.
#pragma once

#include <cstdint>

#include "Primitives/Thread/Mutex.h"

namespace NmThread {

class CmLockedReferenceCount {
public:
    void AddReference() {
        const CmScopedMutexLock lock(mMutex);
        ++mCount;
    }
    // Returns true if the caller was the last owner.
    [[nodiscard]] bool ReleaseReference() {
        const CmScopedMutexLock lock(mMutex);
        return mCount-- == 1;
    }

    // The same operations under the names that CmCountedPtr uses.
    void InitCount() { AddReference(); }
    void IncrementCount() { AddReference(); }
    [[nodiscard]] bool DecrementCount() { return ReleaseReference(); }

private:
    std::uint32_t mCount NM_GUARDED_BY(mMutex) = 0;
    CmMutex mMutex;
};

}  // namespace NmThread
