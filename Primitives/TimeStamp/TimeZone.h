// Time stamps in a named zone.
//
// A zone is named as Windows does ("Romance Standard Time") or as the system's zone data do ("Europe/Copenhagen").
// An empty name, "local" and every unknown name mean the machine's own zone.
//
// Threads: any. Failures: CmTimeError code 1 for an instant that has no calendar time there.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/TimeStamp/Calendar.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/ZoneRules.h"

namespace NmTimeStamp {

class CmTimeStampOS {
public:
    // Whether the name means a zone of its own. False for an empty name, "local" and unknown names.
    static bool IsKnownTimeZone(const std::string& zone);

    // The zone's rules for the year of the stamp.
    static void GetTimeZoneInfo(const CmTimeStamp& stamp, const std::string& zone, SmTimeZoneInfo& info);
    static void GetSystemTimeForTimeZone(const CmTimeStamp& stamp, const std::string& zone, SmSystemTime& time);
    static std::uint32_t GetYear(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetMonth(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetDay(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetHour(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetMinute(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetSecond(const CmTimeStamp& stamp, const std::string& zone);
    static std::uint32_t GetMillisecond(const CmTimeStamp& stamp, const std::string& zone);
    // Milliseconds that the zone is ahead of UTC.
    static std::int64_t GetOffset(const CmTimeStamp& stamp, const std::string& zone);
    // As CmTimeStamp::GetAsString; never throws.
    static std::string GetAsString(const CmTimeStamp& stamp, const std::string& zone);
};

}  // namespace NmTimeStamp
