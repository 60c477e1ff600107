// Keeps the current time from going back a little: what the clock tells may be up to 0.1 s behind the last answer
// without showing. A greater step back is a clock that was set, and passes.
// Threads: any. Failures: none.
#pragma once

#include <atomic>
#include <cstdint>

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmTimeStamp {

class CmPerformanceClock {
public:
    std::uint64_t Refine(std::uint64_t ticks) {
        constexpr std::uint64_t flattened = 100 * CmTimeSpan::TicksPerMillisecond;
        std::uint64_t last = mLast.load(std::memory_order_relaxed);
        do {
            if (ticks <= last && last - ticks <= flattened) return last;
        } while (!mLast.compare_exchange_weak(last, ticks, std::memory_order_relaxed));
        return ticks;
    }

private:
    alignas(64) std::atomic<std::uint64_t> mLast{0};  // alone in its cache line
};

}  // namespace NmTimeStamp
