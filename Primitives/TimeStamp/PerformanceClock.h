// Hides small backward steps of the current time. A reading up to 0.1 s before the previous result is replaced by that
// result. A larger step means that the clock was set, and is passed through.
//
// Thread-safe. Nothing throws.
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
    alignas(64) std::atomic<std::uint64_t> mLast{0};  // Has a cache line to itself.
};

}  // namespace NmTimeStamp
