// When a wait ends: an instant of the monotonic clock, which no change of the wall clock moves, or never.
//
// A blocking operation makes one deadline at its start and gives it to each of its steps, so that a peer or another
// waiter cannot stretch the whole by interrupting it.
//
// The clock is that of Primitives/Clock, which a test can replace. A deadline is a plain value. Only Within throws.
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
    // The span's whole milliseconds from now. Never for a negative span, and for 0xFFFFFFFF milliseconds or more.
    static CmDeadline After(const NmTimeStamp::CmTimeSpan& span);
    // The same for waits that refuse a negative span: it throws an integrity error of code 2.
    static CmDeadline Within(const NmTimeStamp::CmTimeSpan& span);
    // To the tick and of any length, for pacing. Now for a negative span.
    static CmDeadline ExactlyAfter(const NmTimeStamp::CmTimeSpan& span);

    bool IsNever() const { return *this == Never(); }
    bool IsOver() const;
    // Zero once it is over; the longest span for never.
    NmTimeStamp::CmTimeSpan GetRemaining() const;
    // The time-out for one call of poll: whole milliseconds, rounded up so that the caller does not spin, or -1 for
    // never. The call may return before the deadline, so repeat it until IsOver.
    int GetPollTimeout() const;
    // The absolute end, on CLOCK_MONOTONIC, for one system call. Repeat that call too until IsOver.
    timespec GetTimespec() const;

    // A negative span counts as none.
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
