// Keeps the host's signals away from the threads of this library.
//
//     const CmBlockedSignals blocked;
//     std::async(std::launch::async, ...);  // The new thread handles no signals.
//
// A new thread takes over the signal mask of the one that starts it. While an object of this class exists, the calling
// thread blocks all signals that a host may handle, so the system delivers them to one of the host's own threads. The
// signals of faults, such as SIGSEGV, and of profilers are not blocked. CmThread does this itself.
#pragma once

#include <csignal>

namespace NmThread {

class CmBlockedSignals {
public:
    CmBlockedSignals();
    ~CmBlockedSignals();
    CmBlockedSignals(const CmBlockedSignals&) = delete;
    CmBlockedSignals& operator=(const CmBlockedSignals&) = delete;

private:
    sigset_t mBefore;
};

}  // namespace NmThread
