// When a wait ends: an instant of the monotonic clock, which no change of the wall clock moves, or never.
//
// A blocking operation makes one deadline at its start and gives it to each of its steps, so that a peer or another
// waiter cannot stretch the whole by interrupting it.
//
// Threads: a plain value. Failures: only Within, for a negative span.
#pragma once

#include <compare>
#include <cstdint>
#include <ctime>
#include <limits>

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
    // The same for poll: whole milliseconds, rounded up so that nobody spins; -1 for never.
    int GetPollTimeout() const;
    timespec GetTimespec() const;

    // A negative span counts as none.
    CmDeadline operator+(const NmTimeStamp::CmTimeSpan& span) const;
    NmTimeStamp::CmTimeSpan operator-(const CmDeadline& other) const;
    constexpr auto operator<=>(const CmDeadline&) const = default;

private:
    constexpr explicit CmDeadline(std::int64_t nanoseconds) : mNanoseconds(nanoseconds) {}

    std::int64_t mNanoseconds;
};

}  // namespace NmThread
