/*
 * Reads the clocks in milliseconds and computes media times that stay within the range of a time
 * stamp.
 */
#include "Toolkits/Renderer/Common/Timer.h"

#include <algorithm>

#include "Primitives/Clock/Clock.h"

namespace NmToolkit {

using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

std::int64_t GetSteadyTime() { return NmThread::CmClock::GetMonotonicTime() / 1'000'000; }

std::int64_t GetTimeOfDay() { return CmTimeStamp(SmStampKind::Now).GetAsMilliseconds(); }

std::int64_t LimitMediaTime(std::int64_t time) {
    static const std::int64_t earliest = CmTimeStamp(SmStampKind::Minimum).GetAsMilliseconds() + 1;
    static const std::int64_t latest = CmTimeStamp(SmStampKind::Maximum).GetAsMilliseconds() - 1;
    return std::clamp(time, earliest, latest);
}

std::int64_t AdvanceMediaTime(std::int64_t time, std::int64_t elapsed, double speed) {
    constexpr double longestStep = 1e18;  // Beyond all time stamps, but within 64 bits.
    // The product is limited while it is still a double, because converting one beyond 64 bits is
    // undefined. 500 ms at speed -2 give a step of -1000.
    const double step = std::clamp(static_cast<double>(elapsed) * speed, -longestStep, longestStep);
    // Limiting the start as well keeps the sum from overflowing.
    return LimitMediaTime(LimitMediaTime(time) + static_cast<std::int64_t>(step));
}

void CmTimer::Set(std::int64_t time, double speed) {
    mStart = GetSteadyTime();
    mBase = time;
    mSpeed = speed;
}

}  // namespace NmToolkit
