#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmTimeStamp {

CmTimeStamp::CmTimeStamp(std::int64_t milliseconds) {
    const std::uint64_t since1601 = static_cast<std::uint64_t>(milliseconds) + MillisecondsTo1970;
    if (since1601 >= 1844674407370956)  // its ticks would not fit into 64 bits
        NM_THROW(CmTimeError, "Error initializing time stamp. Invalid number of milliseconds given!", 0);
    mTicks = since1601 * CmTimeSpan::TicksPerMillisecond;
}

}  // namespace NmTimeStamp
