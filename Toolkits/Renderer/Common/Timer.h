// The render clock, which tells an image queue the media time that is due on the screen.
//
// It runs from a base time at some speed against the library's steady clock, so setting the time of day does not affect
// it. Media times are milliseconds since 1970. Not thread-safe. Nothing throws.
#pragma once

#include <cstdint>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmToolkit {

// Milliseconds since an arbitrary point.
std::int64_t GetSteadyTime();
// Milliseconds since 1970.
std::int64_t GetTimeOfDay();

// Returns the nearest time that a CmTimeStamp can hold. Differences of such times cannot overflow.
std::int64_t LimitMediaTime(std::int64_t time);
inline NmTimeStamp::CmTimeStamp ToTimeStamp(std::int64_t time) {
    return NmTimeStamp::CmTimeStamp(LimitMediaTime(time));
}
// Returns the media time that is reached after playing for `elapsed` milliseconds. The speed must be finite.
std::int64_t AdvanceMediaTime(std::int64_t time, std::int64_t elapsed, double speed);

class CmTimer {
public:
    std::int64_t GetTime() const { return AdvanceMediaTime(mBase, GetSteadyTime() - mStart, mSpeed); }
    void Set(std::int64_t time, double speed = 1);
    // Continues from the current media time.
    void SetSpeed(double speed) { Set(GetTime(), speed); }

private:
    std::int64_t mStart = GetSteadyTime();
    std::int64_t mBase = 0;
    double mSpeed = 1;
};

}  // namespace NmToolkit
