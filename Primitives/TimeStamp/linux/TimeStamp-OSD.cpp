// The system's part of time stamps: its clock and its own time zone.
#include <time.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "Primitives/TimeStamp/PerformanceClock.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/TimeStamp/Zones.h"

namespace NmTimeStamp {
namespace {

constinit CmPerformanceClock performanceClock;

class CmMachineZone {
public:
    absl::TimeZone Get() {
        timespec now;
        clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
        time_t looked = mLooked.load(std::memory_order_relaxed);
        if (looked != now.tv_sec && mLooked.compare_exchange_strong(looked, now.tv_sec, std::memory_order_relaxed))
            mZone.store(Find(), std::memory_order_relaxed);
        return mZone.load(std::memory_order_relaxed);
    }

private:
    // TZ where the process was started with one, else the zone that /etc/localtime links to. A file without a link
    // is read once.
    absl::TimeZone Find() const {
        if (mFromEnvironment) return absl::LocalTimeZone();
        constexpr std::string_view folder = "zoneinfo/";
        std::error_code error;
        const std::string path = std::filesystem::read_symlink("/etc/localtime", error).native();
        const std::size_t at = path.find(folder);
        absl::TimeZone zone;
        if (at != std::string::npos && absl::LoadTimeZone(path.substr(at + folder.size()), &zone)) return zone;
        return absl::LocalTimeZone();
    }

    const bool mFromEnvironment = std::getenv("TZ") != nullptr;
    std::atomic<absl::TimeZone> mZone{absl::LocalTimeZone()};
    std::atomic<time_t> mLooked{0};
};

}  // namespace

absl::TimeZone GetMachineZone() {
    static CmMachineZone* const zone = new CmMachineZone;  // never freed: stamps are written until the process ends
    return zone->Get();
}

void CmTimeStamp::SetCurrentTime() {
    timespec now;
    if (clock_gettime(CLOCK_REALTIME, &now) != 0) {
        const NmError::CmSystemError cause(NM_LOCATION, "Error converting system time to file time!");
        NM_THROW(CmTimeError, "Error setting time stamp to current time of day!", 11, cause);
    }
    const std::int64_t since1970 =
        std::int64_t{now.tv_sec} * 1000 * CmTimeSpan::TicksPerMillisecond + now.tv_nsec / 100;
    mTicks = performanceClock.Refine(CmTimeStamp().mTicks + static_cast<std::uint64_t>(since1970));
}

}  // namespace NmTimeStamp
