// Date-times: whatever is accepted survives being written and read again.
#include <cstdlib>

#include "Primitives/TimeStamp/TimeStamp.h"

// Stamps of the year 1601 have a text only where local time is ahead of UTC.
static const int zoneIsSet = setenv("TZ", "Europe/Copenhagen", 1);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmTimeStamp::CmTimeStamp stamp, again;
    if (!NmCommon::FromString(stamp, std::string(data, data + size))) return 0;
    if (!NmCommon::FromString(again, stamp.GetAsRFC3339String(true)) || again != stamp) std::abort();
    return 0;
}
