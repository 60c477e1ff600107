// Measures the time since its construction on the library's monotonic clock. Thread-safe.
#pragma once

#include <cstdint>

#include "Primitives/Clock/Clock.h"

namespace NmCommon {

class CmStopwatch {
public:
    std::int64_t GetElapsedMilliseconds() const { return (NmThread::CmClock::GetMonotonicTime() - mStart) / 1'000'000; }

private:
    std::int64_t mStart = NmThread::CmClock::GetMonotonicTime();
};

}  // namespace NmCommon
