// The system's clock and its local time zone.
#include <sys/mman.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "Primitives/Clock/Clock.h"
#include "Primitives/TimeStamp/PerformanceClock.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {
namespace {

constinit CmPerformanceClock performanceClock;

std::string BigEndian(std::int64_t value, int bytes) {
    std::string text;
    while (bytes > 0) text += static_cast<char>(value >> 8 * --bytes);
    return text;
}

// Makes a zone from rules in the environment variable TZ, such as "CET-1CEST,M3.5.0,M10.5.0/3". The rules apply from
// 1950 on. Abseil can only load zones from files, so this function writes the rules into a file in memory (RFC 8536).
// Returns UTC if the string contains no rules.
absl::TimeZone LoadRules(std::string rules) {
    constexpr std::int64_t year1950 = -631152000;
    ::tzset();  // Sets the name and the offset of standard time.
    if (::daylight != 0 && rules.find(',') == std::string::npos)
        rules += ",M3.2.0,M11.1.0";  // The system's default rules.
    const std::string name = ::tzname[0], header = "TZif2" + std::string(15, '\0');
    const std::string nothing(24, '\0');  // The block for readers of version 1 is empty.
    const std::string counts =
        std::string(12, '\0') + BigEndian(1, 4) + BigEndian(1, 4) + BigEndian(std::ssize(name) + 1, 4);
    const std::string standardTime =
        BigEndian(year1950, 8) + '\0' + BigEndian(-::timezone, 4) + '\0' + '\0' + name + '\0';
    const std::string data = header + nothing + header + counts + standardTime + '\n' + rules + '\n';
    absl::TimeZone zone;
    const int file = ::memfd_create("zone", MFD_CLOEXEC);
    if (::write(file, data.data(), data.size()) == static_cast<ssize_t>(data.size()))
        absl::LoadTimeZone("/proc/self/fd/" + std::to_string(file), &zone);
    ::close(file);
    return zone;
}

class CmMachineZone {
public:
    absl::TimeZone Get() {
        if (mFromEnvironment) return mZone.load(std::memory_order_relaxed);
        timespec now;
        clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
        time_t looked = mLooked.load(std::memory_order_relaxed);
        if (looked != now.tv_sec && mLooked.compare_exchange_strong(looked, now.tv_sec, std::memory_order_relaxed))
            mZone.store(FindLink(), std::memory_order_relaxed);
        return mZone.load(std::memory_order_relaxed);
    }

private:
    // If TZ is set, it contains the name of a zone or rules. An unknown name means UTC.
    static absl::TimeZone FindAtStart() {
        const char* const rules = std::getenv("TZ");
        const absl::TimeZone zone = absl::LocalTimeZone();
        return rules != nullptr && zone == absl::UTCTimeZone() ? LoadRules(rules) : zone;
    }
    // Returns the zone that /etc/localtime links to. If it is a plain file, that is read only once.
    static absl::TimeZone FindLink() {
        constexpr std::string_view folder = "zoneinfo/";
        std::error_code error;
        const std::string path = std::filesystem::read_symlink("/etc/localtime", error).native();
        const std::size_t at = path.find(folder);
        absl::TimeZone zone;
        if (at != std::string::npos && absl::LoadTimeZone(path.substr(at + folder.size()), &zone)) return zone;
        return absl::LocalTimeZone();
    }

    const bool mFromEnvironment = std::getenv("TZ") != nullptr;
    std::atomic<absl::TimeZone> mZone{FindAtStart()};
    std::atomic<time_t> mLooked{0};
};

}  // namespace

absl::TimeZone GetMachineZone() {
    static CmMachineZone* const zone =
        new CmMachineZone;  // Never freed, because time stamps are used until the process ends.
    return zone->Get();
}

void CmTimeStamp::SetCurrentTime() {
    if (NmThread::ImClock* const replacement = NmThread::CmClock::GetReplacement()) [[unlikely]] {
        mTicks = replacement->GetWallTime();
        return;
    }
    timespec now;
    if (clock_gettime(CLOCK_REALTIME, &now) != 0) {
        const NmError::CmSystemError cause(NM_LOCATION, "Error converting system time to file time!");
        NM_THROW(CmTimeError, "Error setting time stamp to current time of day!", CmTimeError::GetCurrentTime, cause);
    }
    const std::int64_t since1970 =
        std::int64_t{now.tv_sec} * 1000 * CmTimeSpan::TicksPerMillisecond + now.tv_nsec / 100;
    mTicks = performanceClock.Refine(CmTimeStamp().mTicks + static_cast<std::uint64_t>(since1970));
}

}  // namespace NmTimeStamp
