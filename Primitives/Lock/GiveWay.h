// For long work that is done in portions, each under a lock that others need too.
#pragma once

#include <chrono>
#include <thread>

namespace NmThread {

// Call this between two portions, without the lock. A thread that waits for a lock takes some microseconds to wake up.
// Without a pause, the next portion would lock again first, and the others would wait for all of them.
inline void GiveWay() { std::this_thread::sleep_for(std::chrono::microseconds(20)); }

}  // namespace NmThread
