// The one clock behind every deadline, sleep, stopwatch and current time stamp of the library.
//
// Normally this is the system's clock. A test can replace it (see Testing/ManualClock.h); timed waits then end when
// the test advances the time. Product code rarely needs this header: it uses CmDeadline for timeouts and pacing,
// CmThread::Sleep or CmClock::Sleep for pauses, CmStopwatch for durations and CmTimeStamp for the time of day.
//
// Thread-safe. Nothing throws.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

namespace NmThread {

// What a test puts in the place of the system's clock. Monotonic times are in nanoseconds.
class ImClock {
public:
    virtual ~ImClock() = default;
    virtual std::int64_t GetMonotonicTime() = 0;
    // In ticks of 100 nanoseconds since 1601-01-01 UTC, like CmTimeStamp.
    virtual std::uint64_t GetWallTime() = 0;
    virtual void Sleep(std::chrono::nanoseconds duration) = 0;
    // A thread starts or stops waiting for something, at most until the given monotonic time.
    virtual void OnWaitBegun(std::int64_t deadline) = 0;
    virtual void OnWaitEnded(std::int64_t deadline) = 0;
};

class CmClock {
public:
    // The kernel knows nothing of a replaced clock, so timed waits wake up this often to look at it.
    static constexpr std::chrono::milliseconds ReplacedWaitStep{1};

    // Nanoseconds since an arbitrary point. Setting the time of day does not affect it.
    static std::int64_t GetMonotonicTime() {
        if (ImClock* const replacement = GetReplacement()) [[unlikely]]
            return replacement->GetMonotonicTime();
        return GetSystemMonotonicTime();
    }
    static std::int64_t GetSystemMonotonicTime() {
        return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    }
    static void Sleep(std::chrono::nanoseconds duration);

    // Null while the system's clock is in use.
    static ImClock* GetReplacement() { return mReplacement.load(std::memory_order_acquire); }
    // For tests. Threads may still be inside the old replacement when this returns, so it must never be destroyed.
    static void Replace(ImClock* clock) { mReplacement.store(clock, std::memory_order_release); }

private:
    static constinit inline std::atomic<ImClock*> mReplacement{nullptr};
};

}  // namespace NmThread
