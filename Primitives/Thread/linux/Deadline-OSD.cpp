/*
 * Keeps points in time as nanoseconds on the monotonic clock and turns them into the forms that
 * poll() and futex calls take. A deadline that never ends is a value of its own, which the
 * conversions test first or leave to their caller. Waits built on these values may wake early, so
 * they run in loops that ask IsOver().
 */
#include "Primitives/Thread/Deadline.h"

#include <algorithm>

#include "Primitives/Error/Error.h"

namespace NmThread {
namespace {

constexpr std::int64_t NanosecondsPerTick = 100, NanosecondsPerMillisecond = 1000000, NanosecondsPerSecond = 1000000000;
constexpr std::int64_t WithoutLimit = 0xFFFFFFFF;  // Milliseconds.

std::int64_t Now() { return CmClock::GetMonotonicTime(); }

}  // namespace

CmDeadline CmDeadline::After(const NmTimeStamp::CmTimeSpan& span) {
    // Negative spans and those of 4294967295 ms or more mean no limit here. Within() rejects
    // negative ones before they get this far.
    if (span.IsNegative() || span.GetMilliseconds() >= WithoutLimit) return Never();
    return CmDeadline(Now() + span.GetMilliseconds() * NanosecondsPerMillisecond);
}

CmDeadline CmDeadline::Within(const NmTimeStamp::CmTimeSpan& span) {
    if (span.IsNegative())
        NM_THROW(NmError::CmIntegrityError, "Invalid (negative) time span for waiting on condition",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    return After(span);
}

CmDeadline CmDeadline::ExactlyAfter(const NmTimeStamp::CmTimeSpan& span) { return CmDeadline(Now()) + span; }

bool CmDeadline::IsOver() const { return !IsNever() && mNanoseconds <= Now(); }

NmTimeStamp::CmTimeSpan CmDeadline::GetRemaining() const {
    if (IsNever()) return NmTimeStamp::CmTimeSpan::FromTicks(std::numeric_limits<std::int64_t>::max());
    return NmTimeStamp::CmTimeSpan::FromTicks(std::max<std::int64_t>(mNanoseconds - Now(), 0) / NanosecondsPerTick);
}

CmDeadline CmDeadline::operator+(const NmTimeStamp::CmTimeSpan& span) const {
    const std::int64_t ticks = std::max<std::int64_t>(span.GetTicks(), 0);
    // Dividing the distance to Never() keeps the multiplication below from overflowing; a sum that
    // would reach it becomes Never().
    if (ticks >= (Never().mNanoseconds - mNanoseconds) / NanosecondsPerTick) return Never();
    return CmDeadline(mNanoseconds + ticks * NanosecondsPerTick);
}

NmTimeStamp::CmTimeSpan CmDeadline::operator-(const CmDeadline& other) const {
    return NmTimeStamp::CmTimeSpan::FromTicks((mNanoseconds - other.mNanoseconds) / NanosecondsPerTick);
}

int CmDeadline::GetPollTimeout() const {
    if (IsNever()) return -1;
    // The kernel cannot follow a replaced clock, so the wait is cut into short steps, after which
    // the caller checks again.
    if (CmClock::GetReplacement() != nullptr) return IsOver() ? 0 : static_cast<int>(CmClock::ReplacedWaitStep.count());
    const std::int64_t remaining = std::max<std::int64_t>(mNanoseconds - Now(), 0);
    // Rounds up, because a timeout of 0 would make the caller spin until the deadline: 1 ns gives
    // 1 ms, and 1000001 ns gives 2 ms.
    const std::int64_t milliseconds = (remaining + NanosecondsPerMillisecond - 1) / NanosecondsPerMillisecond;
    return static_cast<int>(std::min<std::int64_t>(milliseconds, std::numeric_limits<int>::max()));
}

timespec CmDeadline::GetTimespec() const {
    // With a replaced clock, the end is one step ahead on the real clock. For Never() the result
    // has no meaning, so FutexWait passes null instead.
    const std::int64_t end = CmClock::GetReplacement() == nullptr
                                 ? mNanoseconds
                                 : CmClock::GetSystemMonotonicTime() + GetPollTimeout() * NanosecondsPerMillisecond;
    return {end / NanosecondsPerSecond, end % NanosecondsPerSecond};
}

}  // namespace NmThread
