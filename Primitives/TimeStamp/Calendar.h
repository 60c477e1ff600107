// Calendar time in fields, and its way to and from ticks since 1601 in the same zone.
// Threads: any. Failures: the functions answer false.
#pragma once

#include <cstdint>

namespace NmTimeStamp {

struct SmSystemTime {
    std::uint16_t year = 0, month = 0;  // month 1 to 12
    std::uint16_t dayOfWeek = 0;        // 0, Sunday, to 6
    std::uint16_t day = 0, hour = 0, minute = 0, second = 0, milliseconds = 0;
    bool operator==(const SmSystemTime&) const = default;
};

// False from the year 30828 on.
[[nodiscard]] bool TicksToSystemTime(std::uint64_t ticks, SmSystemTime& time);
// False for a time that no calendar has, and outside the years 1601 to 30827. The day of the week is not looked at.
[[nodiscard]] bool SystemTimeToTicks(const SmSystemTime& time, std::uint64_t& ticks);

std::uint16_t GetDaysInMonth(std::uint32_t year, std::uint32_t month);

}  // namespace NmTimeStamp
