// Wrappers for process-private futex calls on a 32-bit word.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>

#include "Primitives/Thread/Deadline.h"

namespace NmThread {

// Returns immediately if the word differs from the value, and may also return spuriously, so callers must check again.
// Returns false if the deadline has passed.
inline bool FutexWait(const void* word, std::uint32_t value, const CmDeadline& deadline) {
    const CmTimedWait wait(deadline);
    do {
        const timespec end = deadline.GetTimespec();
        const long result = syscall(SYS_futex, word, FUTEX_WAIT_BITSET_PRIVATE, value,
                                    deadline.IsNever() ? nullptr : &end, nullptr, FUTEX_BITSET_MATCH_ANY);
        if (result == 0 || errno != ETIMEDOUT) return true;
    } while (!deadline.IsOver());
    return false;
}

// The word may already have been destroyed, because the kernel uses only its address.
inline void FutexWake(const void* word, int count) { syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, count); }

}  // namespace NmThread
