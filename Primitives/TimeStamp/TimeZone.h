// Time stamps in a named time zone.
//
// A zone has either a Windows name ("Romance Standard Time") or a tz database name ("Europe/Copenhagen"). An empty
// name, "local" and any unknown name select the machine's zone.
//
// Thread-safe. Failures: CmTimeError (GetYear) if the instant is out of the calendar's range in that zone.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/ZoneRules.h"

namespace NmTimeStamp {

class CmTimeStampOS {
public:
    // Returns false for an empty name, "local" and unknown names.
    static bool IsKnownTimeZone(const std::string& zone);

    // Gets the zone's rules for the year of the stamp.
    static void GetTimeZoneInfo(const CmTimeStamp& stamp, const std::string& zone, SmTimeZoneInfo& info);
    static void GetSystemTimeForTimeZone(const CmTimeStamp& stamp, const std::string& zone, SmSystemTime& time);
    static std::uint32_t GetYear(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetMonth(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetDay(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetHour(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetMinute(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetSecond(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetMillisecond(const CmTimeStamp& stamp, const std::string& zone);
    // Returns how many milliseconds the zone is ahead of UTC.
    static std::int64_t GetOffset(const CmTimeStamp& stamp, const std::string& zone);
    // Formats like CmTimeStamp::GetAsString. Never throws.
    static std::string GetAsString(const CmTimeStamp& stamp, const std::string& zone);
};

}  // namespace NmTimeStamp
