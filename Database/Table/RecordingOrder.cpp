#include "Database/Table/RecordingOrder.h"

#include <algorithm>
#include <cstdint>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

namespace NmDatabase {

CmTimeStamp GetPlaceAfter(CmTimeStamp highest) {
    constexpr std::int64_t minute = 60'000;
    const std::int64_t before = highest.GetAsMilliseconds(), now = CmTimeStamp(SmStampKind::Now).GetAsMilliseconds();
    return CmTimeStamp(before < now + minute ? std::max(now, before + 1)
                                             : now + ((before - now) / minute + 1) * minute);
}

CmTimeStamp GetPlaceWithoutNote(CmTimeStamp endOfData) {
    constexpr std::uint64_t divisor = 256;  // Even the last possible time becomes one before 1970.
    return CmTimeStamp::FromTicks(endOfData.GetTicks() / divisor);
}

// If the clock said an earlier time than the place, either the place is too late because the clock had been ahead
// before, or the clock was behind. The times of the pictures tell which, unless the difference is so large that nobody
// had overlooked a clock ahead.
CmTimeStamp FindArrival(CmTimeStamp place, CmTimeStamp noted, const CmTimeSlice& media) {
    constexpr CmTimeSpan mostClockWasAhead = CmTimeSpan::FromDays(60), mostCameraIsAhead = CmTimeSpan::FromDays(2);
    if (noted >= place) return place;
    const CmTimeSpan difference = place - noted, half = CmTimeSpan::FromTicks(difference.GetTicks() / 2);
    if (media.GetBegin() > noted + std::min(half, mostCameraIsAhead))
        return std::min(media.GetBegin(), place + difference);
    return difference > mostClockWasAhead ? place : noted;
}

// A gap that is filled late has old pictures, and a clock that is ahead must not keep pictures any longer.
CmTimeSlice GetPeriod(CmTimeStamp arrival, const CmTimeSlice& media) {
    // Only tables of earlier versions can cover more, because a clock was wrong.
    const CmTimeSpan duration = media.GetEnd() - std::max(media.GetBegin(), media.GetEnd() - CmTimeSpan::FromDays(1));
    return {std::min(media.GetBegin(), arrival), std::min(media.GetEnd(), arrival + duration)};
}

CmTimeStamp GoBack(CmTimeSpan span, CmTimeStamp time) {
    const bool underflows = !span.IsNegative() && static_cast<std::uint64_t>(span.GetTicks()) > time.GetTicks();
    return underflows ? CmTimeStamp(SmStampKind::Minimum) : time - span;
}

CmTimeStamp GoBack(CmTimeSpan span) { return GoBack(span, CmTimeStamp(SmStampKind::Now)); }

}  // namespace NmDatabase
