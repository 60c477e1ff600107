// Converts between calendar fields and ticks since 1601, without changing the time zone.
//
// Thread-safe. The functions return false on failure.
#pragma once

#include <cstdint>

namespace NmTimeStamp {

struct SmSystemTime {
    std::uint16_t year = 0, month = 0;  // The month is 1 to 12.
    std::uint16_t dayOfWeek = 0;        // 0 is Sunday and 6 is Saturday.
    std::uint16_t day = 0, hour = 0, minute = 0, second = 0, milliseconds = 0;
    bool operator==(const SmSystemTime&) const = default;
};

// Returns false for the year 30828 and later.
[[nodiscard]] bool TicksToSystemTime(std::uint64_t ticks, SmSystemTime& time);
// Returns false for an invalid date or time, or a year outside 1601 to 30827. The day of the week is ignored.
[[nodiscard]] bool SystemTimeToTicks(const SmSystemTime& time, std::uint64_t& ticks);

std::uint16_t GetDaysInMonth(std::uint32_t year, std::uint32_t month);

}  // namespace NmTimeStamp
