#include "Primitives/Thread/ReadWriteLock.h"

namespace NmThread {

void CmReadWriteLock::ReleaseReadLock() {
    std::uint32_t readers = mReaders.load();
    do
        if (readers == 0)
            NM_THROW(CmReadWriteLockError, "Error releasing read lock!", 3,
                     NmError::CmIntegrityError(NM_LOCATION, "The lock has no readers!", 1));
    while (!mReaders.compare_exchange_weak(readers, readers - 1));
}

}  // namespace NmThread
