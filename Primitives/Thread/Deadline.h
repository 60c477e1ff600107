// The end of a wait: either an instant on the monotonic clock, which setting the time of day does not affect, or never.
//
// A blocking operation creates one deadline at its start and passes it to each step, so that interruptions by a peer or
// another waiter cannot extend the total time.
//
// The clock is that of Primitives/Clock, which a test can replace. A deadline is a value type. Only Within throws.
#pragma once

#include <compare>
#include <cstdint>
#include <ctime>
#include <limits>

#include "Primitives/Clock/Clock.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmThread {

class CmDeadline {
public:
    static constexpr CmDeadline Never() { return CmDeadline(std::numeric_limits<std::int64_t>::max()); }
    // The span is truncated to milliseconds. A negative span, or one of 0xFFFFFFFF milliseconds or more, gives Never.
    static CmDeadline After(const NmTimeStamp::CmTimeSpan& span);
    // Like After, but a negative span throws CmIntegrityError (OutOfRange).
    static CmDeadline Within(const NmTimeStamp::CmTimeSpan& span);
    // Keeps the span's full precision and length, for pacing. A negative span gives the current time.
    static CmDeadline ExactlyAfter(const NmTimeStamp::CmTimeSpan& span);

    bool IsNever() const { return *this == Never(); }
    bool IsOver() const;
    // Returns zero once the deadline has passed, and the longest possible span for Never.
    NmTimeStamp::CmTimeSpan GetRemaining() const;
    // The timeout for one call of poll: whole milliseconds, rounded up so that the caller does not spin, or -1 for
    // never. The call may return before the deadline, so repeat it until IsOver.
    int GetPollTimeout() const;
    // The absolute end, on CLOCK_MONOTONIC, for one system call. Repeat that call too until IsOver.
    timespec GetTimespec() const;

    // A negative span is treated as zero.
    CmDeadline operator+(const NmTimeStamp::CmTimeSpan& span) const;
    NmTimeStamp::CmTimeSpan operator-(const CmDeadline& other) const;
    constexpr auto operator<=>(const CmDeadline&) const = default;

private:
    friend class CmTimedWait;

    constexpr explicit CmDeadline(std::int64_t nanoseconds) : mNanoseconds(nanoseconds) {}

    std::int64_t mNanoseconds;
};

// Lives while a thread blocks until a deadline, so that a test's clock knows of the wait. Otherwise it does nothing.
class CmTimedWait {
public:
    explicit CmTimedWait(const CmDeadline& deadline)
        : mClock(deadline.IsNever() ? nullptr : CmClock::GetReplacement()), mDeadline(deadline.mNanoseconds) {
        if (mClock != nullptr) mClock->OnWaitBegun(mDeadline);
    }
    ~CmTimedWait() {
        if (mClock != nullptr) mClock->OnWaitEnded(mDeadline);
    }
    CmTimedWait(const CmTimedWait&) = delete;
    CmTimedWait& operator=(const CmTimedWait&) = delete;

private:
    ImClock* const mClock;
    const std::int64_t mDeadline;
};

}  // namespace NmThread
