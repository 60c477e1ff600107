/*
 * Gives back one read hold with a compare-and-swap loop, which checks for zero and subtracts in
 * one atomic step, so that the counter cannot wrap around.
 */
#include "Primitives/Thread/ReadWriteLock.h"

namespace NmThread {

void CmReadWriteLock::ReleaseReadLock() {
    std::uint32_t readers = mReaders.load();
    do
        if (readers == 0)
            NM_THROW(CmReadWriteLockError, "Error releasing read lock!", CmReadWriteLockError::Release,
                     NmError::CmIntegrityError(NM_LOCATION, "The lock has no readers!",
                                               NmError::CmIntegrityErrorCode::InvalidState));
    while (!mReaders.compare_exchange_weak(readers, readers - 1));
}

}  // namespace NmThread
