// A reference count held under a mutex of its own: the third count policy of NmCountedPtr::CmCountedPtr.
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
    // True when the count was 1: the caller was the last owner.
    [[nodiscard]] bool ReleaseReference() {
        const CmScopedMutexLock lock(mMutex);
        return mCount-- == 1;
    }

    // The same under the names that the counted pointer calls.
    void InitCount() { AddReference(); }
    void IncrementCount() { AddReference(); }
    [[nodiscard]] bool DecrementCount() { return ReleaseReference(); }

private:
    std::uint32_t mCount NM_GUARDED_BY(mMutex) = 0;
    CmMutex mMutex;
};

}  // namespace NmThread
