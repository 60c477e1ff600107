/*
 * Blocks most signals in the calling thread while the object lives, then restores the earlier
 * mask. Threads created in between inherit the blocked set.
 */
#include "Primitives/Thread/Signals.h"

#include <initializer_list>

namespace NmThread {

CmBlockedSignals::CmBlockedSignals() {
    sigset_t blocked;
    sigfillset(&blocked);
    for (const int raisedByTheThread : {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP, SIGPROF})
        sigdelset(&blocked, raisedByTheThread);
    pthread_sigmask(SIG_BLOCK, &blocked, &mBefore);
}

CmBlockedSignals::~CmBlockedSignals() { pthread_sigmask(SIG_SETMASK, &mBefore, nullptr); }

}  // namespace NmThread
