// Parses date-times. Accepted ones must not change when they are written and read again.
#include <cstdlib>

#include "Primitives/TimeStamp/TimeStamp.h"

// A zone with clock changes. Its oldest offset is not a whole number of minutes.
static const int zoneIsSet = setenv("TZ", "Europe/Copenhagen", 1);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmTimeStamp::CmTimeStamp stamp, again;
    if (!NmCommon::FromString(stamp, std::string(data, data + size))) return 0;
    if (stamp.GetYear(true) > 9999) return 0;  // The offset led beyond the years that can be written.
    if (!NmCommon::FromString(again, stamp.GetAsRFC3339String(true)) || again != stamp) std::abort();
    return 0;
}
