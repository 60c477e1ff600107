// Replaces the library's clock (Primitives/Clock) for as long as the object lives. Time then stands still until the
// test advances it: deadlines, timed waits, sleeps, stopwatches and current time stamps all follow.
//
// The timeouts of the test's own library calls stand still too; use the standard library's waits for those. A test
// program that loads the shared library does not reach the clock inside it.
//
// Only one may exist at a time. Thread-safe.
#pragma once

#include <chrono>
#include <condition_variable>
#include <iterator>
#include <mutex>
#include <set>
#include <stdexcept>

#include "Primitives/Clock/Clock.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmTesting {

// What CmThread::Sleep and CmClock::Sleep do. Timed waits for events and the like always wait for the test.
enum class SmSleeps {
    WaitForTheTest,
    AdvanceTheClock,  // They return at once, which suits pauses between retries.
};

class CmManualClock {
public:
    // The time of day starts at the real one.
    explicit CmManualClock(SmSleeps sleeps = SmSleeps::WaitForTheTest) {
        NmTimeStamp::CmTimeStamp now;
        now.SetCurrentTime();
        const std::lock_guard lock(mState.mutex);
        mState.sleeps = sleeps;
        mState.monotonic = NmThread::CmClock::GetSystemMonotonicTime();
        mState.wall = now.GetTicks();
        NmThread::CmClock::Replace(&mState);
    }
    // Threads that still sleep wake up.
    ~CmManualClock() {
        const std::lock_guard lock(mState.mutex);
        NmThread::CmClock::Replace(nullptr);
        mState.changed.notify_all();
    }
    CmManualClock(const CmManualClock&) = delete;
    CmManualClock& operator=(const CmManualClock&) = delete;

    // Moves both the monotonic time and the time of day.
    void Advance(NmTimeStamp::CmTimeSpan span) {
        const std::lock_guard lock(mState.mutex);
        mState.Advance(span.GetTicks() * NanosecondsPerTick);
    }
    // Like an operator who sets the clock: deadlines are not affected.
    void SetWallTime(const NmTimeStamp::CmTimeStamp& time) {
        const std::lock_guard lock(mState.mutex);
        mState.wall = time.GetTicks();
    }

    // Blocks until that many threads sleep or wait with a deadline that lies ahead. Call it before Advance, or a thread
    // may compute its deadline from the advanced time. Throws after a minute of real time.
    void AwaitWaiters(std::ptrdiff_t count) {
        std::unique_lock lock(mState.mutex);
        AwaitWaiters(lock, count);
    }
    // Waits as above, advances to the earliest deadline that lies ahead, and returns the step.
    NmTimeStamp::CmTimeSpan AdvanceToNextDeadline(std::ptrdiff_t waiters = 1) {
        std::unique_lock lock(mState.mutex);
        AwaitWaiters(lock, waiters);
        const std::int64_t step = *mState.deadlines.upper_bound(mState.monotonic) - mState.monotonic;
        mState.Advance(step);
        return NmTimeStamp::CmTimeSpan::FromTicks(step / NanosecondsPerTick);
    }

private:
    static constexpr std::int64_t NanosecondsPerTick = 100;

    struct SmState final : NmThread::ImClock {
        std::int64_t GetMonotonicTime() override { return monotonic; }
        std::uint64_t GetWallTime() override { return wall; }
        void Sleep(std::chrono::nanoseconds duration) override {
            std::unique_lock lock(mutex);
            if (sleeps == SmSleeps::AdvanceTheClock) return Advance(duration.count());
            const auto deadline = deadlines.insert(monotonic + duration.count());
            changed.notify_all();
            changed.wait(lock, [&] { return monotonic >= *deadline || NmThread::CmClock::GetReplacement() != this; });
            deadlines.erase(deadline);
        }
        void OnWaitBegun(std::int64_t deadline) override {
            const std::lock_guard lock(mutex);
            deadlines.insert(deadline);
            changed.notify_all();
        }
        void OnWaitEnded(std::int64_t deadline) override {
            const std::lock_guard lock(mutex);
            deadlines.erase(deadlines.find(deadline));
        }
        // The caller holds the mutex. The time of day moves first, so a thread that wakes up sees the new one.
        void Advance(std::int64_t nanoseconds) {
            wall += static_cast<std::uint64_t>(nanoseconds / NanosecondsPerTick);
            monotonic += nanoseconds;
            changed.notify_all();
        }

        std::mutex mutex;  // Guards all writes.
        std::condition_variable changed;
        SmSleeps sleeps = SmSleeps::WaitForTheTest;
        std::atomic<std::int64_t> monotonic{0};
        std::atomic<std::uint64_t> wall{0};
        std::multiset<std::int64_t> deadlines;
    };

    static SmState& GetState() {
        static SmState* const state = new SmState;  // Never freed: threads may be inside it after the test's end.
        return *state;
    }
    void AwaitWaiters(std::unique_lock<std::mutex>& lock, std::ptrdiff_t count) {
        const auto enough = [&] {
            return std::distance(mState.deadlines.upper_bound(mState.monotonic), mState.deadlines.end()) >= count;
        };
        if (!mState.changed.wait_for(lock, std::chrono::minutes(1), enough))
            throw std::runtime_error("Too few threads wait for the clock");
    }

    SmState& mState = GetState();
};

}  // namespace NmTesting
