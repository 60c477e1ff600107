// Sleeping on a 32-bit word until another thread of this process changes it.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>

#include "Primitives/Thread/Deadline.h"

namespace NmThread {

// Returns at once when the word differs from the value, and now and then for no reason: callers look again.
// False when the deadline passed.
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

// The word may be gone already: the kernel only looks for sleepers at its address.
inline void FutexWake(const void* word, int count) { syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, count); }

}  // namespace NmThread
