#include "Primitives/TimeStamp/Calendar.h"

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmTimeStamp {
namespace {

constexpr std::uint64_t TicksPerDay = std::uint64_t{CmTimeSpan::TicksPerMillisecond} * 24 * 60 * 60 * 1000;

// The calculations use years that start in March, so that the leap day is the last day of a year.
constexpr std::uint32_t DaysFromMarch1600To1601 = 306;

constexpr std::uint32_t DaysSince1601(std::uint32_t year, std::uint32_t month, std::uint32_t day) {
    const std::uint32_t marchYear = year - 1600 - (month < 3 ? 1 : 0);
    const std::uint32_t marchMonth = (month + 9) % 12;
    const std::uint32_t dayOfYear = (153 * marchMonth + 2) / 5 + day - 1;
    return marchYear * 365 + marchYear / 4 - marchYear / 100 + marchYear / 400 + dayOfYear - DaysFromMarch1600To1601;
}
static_assert(DaysSince1601(1601, 1, 1) == 0 && DaysSince1601(1970, 1, 1) == 134774);

// Replaces most divisions by multiplications. The algorithm is from Neri and Schneider, "Euclidean affine functions and
// their application to calendar algorithms" (2022).
void SetDate(std::uint32_t daysSince1601, SmSystemTime& time) {
    const std::uint32_t quarters = 4 * (daysSince1601 + DaysFromMarch1600To1601) + 3;
    const std::uint32_t century = quarters / 146097, dayOfCentury = quarters % 146097 / 4;
    const std::uint64_t years =
        std::uint64_t{2939745} * (4 * dayOfCentury + 3);  // The upper 32 bits are the number of whole years.
    const std::uint32_t dayOfYear = static_cast<std::uint32_t>(years) / 2939745 / 4;
    const std::uint32_t months =
        2141 * dayOfYear + 197913;  // The bits above the lowest 16 are the month, where March is 3.
    const bool nextYear = dayOfYear >= DaysFromMarch1600To1601;
    time.day = static_cast<std::uint16_t>((months & 0xFFFF) / 2141 + 1);
    time.month = static_cast<std::uint16_t>((months >> 16) - (nextYear ? 12 : 0));
    time.year = static_cast<std::uint16_t>(1600 + 100 * century + (years >> 32) + (nextYear ? 1 : 0));
    time.dayOfWeek = static_cast<std::uint16_t>((daysSince1601 + 1) % 7);
}

}  // namespace

bool TicksToSystemTime(std::uint64_t ticks, SmSystemTime& time) {
    if (ticks >> 63 != 0) return false;
    SetDate(static_cast<std::uint32_t>(ticks / TicksPerDay), time);
    const auto ofDay = static_cast<std::uint32_t>(ticks % TicksPerDay / CmTimeSpan::TicksPerMillisecond);
    time.milliseconds = static_cast<std::uint16_t>(ofDay % 1000);
    time.second = static_cast<std::uint16_t>(ofDay / 1000 % 60);
    time.minute = static_cast<std::uint16_t>(ofDay / 60000 % 60);
    time.hour = static_cast<std::uint16_t>(ofDay / 3600000);
    return true;
}

bool SystemTimeToTicks(const SmSystemTime& time, std::uint64_t& ticks) {
    if (time.year < 1601 || time.year > 30827 || time.month < 1 || time.month > 12 || time.day < 1 ||
        time.day > GetDaysInMonth(time.year, time.month) || time.hour > 23 || time.minute > 59 || time.second > 59 ||
        time.milliseconds > 999)
        return false;
    const std::uint64_t days = DaysSince1601(time.year, time.month, time.day);
    const std::uint64_t ofDay = ((time.hour * 60u + time.minute) * 60 + time.second) * 1000 + time.milliseconds;
    ticks = days * TicksPerDay + ofDay * CmTimeSpan::TicksPerMillisecond;
    return true;
}

std::uint16_t GetDaysInMonth(std::uint32_t year, std::uint32_t month) {
    if (month == 2) return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0) ? 29 : 28;
    return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

}  // namespace NmTimeStamp
