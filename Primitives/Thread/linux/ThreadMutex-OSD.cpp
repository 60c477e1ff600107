/*
 * Sets up a recursive, robust POSIX mutex and turns its error codes into exceptions. The pthread
 * calls return their errors, so these are put into errno before a system error is built.
 */
#include <cerrno>

#include "Primitives/Thread/Mutex.h"

namespace NmThread {

CmMutexOS::CmMutexOS() {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    errno = pthread_mutex_init(&mMutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
    if (errno != 0)
        NM_THROW(CmMutexError, "Error initializing mutex!", CmMutexError::Create,
                 NmError::CmSystemError(NM_LOCATION, ""));
}

CmMutexOS::~CmMutexOS() { pthread_mutex_destroy(&mMutex); }

void CmMutex::TakeOver(const std::string& location, int error) {
    // The owner ended while holding the mutex, and this thread now has it. Without this call,
    // unlocking would make the mutex unusable for good.
    if (error == EOWNERDEAD) error = pthread_mutex_consistent(&mMutex);
    if (error == 0) return;
    errno = error;
    throw CmMutexError(location, "Error locking mutex!", CmMutexError::Lock, NmError::CmSystemError(location, ""));
}

void CmMutex::ThrowUnlockError(const std::string& location, int error) {
    errno = error;
    throw CmMutexError(location, "Error unlocking mutex!", CmMutexError::Unlock, NmError::CmSystemError(location, ""));
}

}  // namespace NmThread
