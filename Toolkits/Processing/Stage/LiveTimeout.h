// The timeout of one GetLiveData call. A stage may ask its source several times, and each request gets what is left.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "Primitives/Thread/Deadline.h"

namespace NmToolkit {

class CmLiveTimeout {
public:
    // A negative value means no limit.
    explicit CmLiveTimeout(std::int64_t milliseconds)
        : mMilliseconds(milliseconds),
          mDeadline(NmThread::CmDeadline::After(
              NmTimeStamp::CmTimeSpan::FromMilliseconds(std::clamp<std::int64_t>(milliseconds, -1, UINT32_MAX)))) {}

    // Returns the timeout for the next request. The first gets the caller's own, without another look at the clock.
    std::int64_t ForNextRequest() { return std::exchange(mIsFirst, false) ? mMilliseconds : GetRemaining(); }
    // Rounds up to whole milliseconds, so that a request does not end just before the deadline.
    std::int64_t GetRemaining() const {
        constexpr std::int64_t ticks = NmTimeStamp::CmTimeSpan::TicksPerMillisecond;
        return mDeadline.IsNever() ? -1 : (mDeadline.GetRemaining().GetTicks() + ticks - 1) / ticks;
    }
    bool IsZero() const { return mMilliseconds == 0; }
    bool IsOver() const { return mDeadline.IsOver(); }
    const NmThread::CmDeadline& GetDeadline() const { return mDeadline; }

private:
    const std::int64_t mMilliseconds;
    const NmThread::CmDeadline mDeadline;
    bool mIsFirst = true;
};

}  // namespace NmToolkit
