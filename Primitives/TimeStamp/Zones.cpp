#include "Primitives/TimeStamp/Zones.h"

#include <unicode/ucal.h>

#include <cerrno>
#include <map>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmTimeStamp {
namespace {

constexpr std::int64_t TicksPerSecond = CmTimeSpan::TicksPerMillisecond * 1000;
constexpr std::int64_t SecondsTo1970 = static_cast<std::int64_t>(CmTimeStamp().GetTicks()) / TicksPerSecond;

// An offset from UTC, and the time range in which it is valid, in seconds since 1970.
struct SmOffset {
    absl::TimeZone zone;
    std::int64_t from, until;
    std::int64_t ticks;
};

SmOffset FindOffset(const absl::TimeZone& zone, std::int64_t second) {
    const absl::Time time = absl::FromUnixSeconds(second);
    const std::int64_t ticks = zone.At(time).offset / 60 * 60 * TicksPerSecond;
    // Zone data lists the changes for about 400 years after the last rule, and repeats them from there.
    constexpr std::int64_t listedUntil = 10413792000;  // The year 2300.
    if (second >= listedUntil) return {zone, second, second + 1, ticks};
    absl::TimeZone::CivilTransition change;
    const auto timeOf = [&] { return absl::ToUnixSeconds(zone.At(change.to).trans); };
    const std::int64_t until = zone.NextTransition(time, &change) ? timeOf() : listedUntil;
    const std::int64_t from = zone.PrevTransition(time + absl::Seconds(1), &change) ? timeOf() : -SecondsTo1970;
    return {zone, from, until, ticks};
}

std::int64_t GetOffsetTicks(const absl::TimeZone& zone, std::int64_t second) {
    // Most calls ask for the same zone and the same half of the year as the previous one.
    thread_local SmOffset last = FindOffset(zone, second);
    if (second < last.from || second >= last.until || last.zone != zone) last = FindOffset(zone, second);
    return last.ticks;
}

// Caches zones by the names that callers use. Unknown names are cached as well.
class CmNamedZones {
public:
    bool Find(const std::string& name, absl::TimeZone& zone) {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        auto found = mZones.find(name);
        if (found == mZones.end()) {
            SmZone loaded;
            loaded.known = Load(name, loaded.zone);
            found = mZones.emplace(name, loaded).first;
        }
        if (found->second.known) zone = found->second.zone;
        return found->second.known;
    }

private:
    struct SmZone {
        absl::TimeZone zone;
        bool known = false;
    };

    static bool Load(const std::string& name, absl::TimeZone& zone) {
        // Names come from configurations. Refuse paths and prefixes, which could load files outside the zone data.
        const bool plain = !name.empty() && name != "localtime" && name.front() != '/' &&
                           name.find("..") == std::string::npos && name.find(':') == std::string::npos;
        if (plain && absl::LoadTimeZone(name, &zone)) return true;
        const std::u16string windowsName(name.begin(), name.end());
        char16_t found[128];
        UErrorCode error = U_ZERO_ERROR;
        const std::int32_t length = ucal_getTimeZoneIDForWindowsID(
            windowsName.data(), static_cast<std::int32_t>(windowsName.size()), nullptr, found, 128, &error);
        return U_SUCCESS(error) && length > 0 && absl::LoadTimeZone(std::string(found, found + length), &zone);
    }

    NmThread::CmCriticalSection mSection{"TimeZoneNames"};
    std::map<std::string, SmZone> mZones NM_GUARDED_BY(mSection);
};

}  // namespace

bool FindZone(const std::string& name, absl::TimeZone& zone) {
    static CmNamedZones* const zones =
        new CmNamedZones;  // Never freed, because time stamps are used until the process ends.
    return zones->Find(name, zone);
}

absl::TimeZone GetZone(const std::string& name) {
    absl::TimeZone zone;
    return FindZone(name, zone) ? zone : GetMachineZone();
}

bool UtcToLocal(const absl::TimeZone& zone, std::uint64_t utcTicks, std::uint64_t& localTicks) {
    if (utcTicks >> 63 != 0) return false;
    const std::int64_t second = static_cast<std::int64_t>(utcTicks) / TicksPerSecond - SecondsTo1970;
    const std::int64_t offset = GetOffsetTicks(zone, second);
    const std::uint64_t local = utcTicks + static_cast<std::uint64_t>(offset);
    const bool inRange = local >> 63 == 0;
    if (!inRange && offset > 0) return false;
    localTicks = inRange ? local : utcTicks;
    return true;
}

bool LocalToUtc(const absl::TimeZone& zone, std::uint64_t localTicks, std::uint64_t& utcTicks) {
    if (localTicks >> 63 != 0) return false;
    const std::int64_t second = static_cast<std::int64_t>(localTicks) / TicksPerSecond - SecondsTo1970;
    const absl::TimeZone::TimeInfo info = zone.At(absl::CivilSecond(1970) + second);
    const bool skipped = info.kind == absl::TimeZone::TimeInfo::SKIPPED;
    const std::int64_t offset = second - absl::ToUnixSeconds(skipped ? info.post : info.pre);
    const std::uint64_t utc = localTicks - static_cast<std::uint64_t>(offset / 60 * 60 * TicksPerSecond);
    if (utc >> 63 != 0) return false;
    utcTicks = utc;
    return true;
}

NmError::CmSystemError MakeRangeError(const std::string& location, const char* message) {
    NmError::SetSystemErrorCode(EOVERFLOW);
    return NmError::CmSystemError(location, message);
}

}  // namespace NmTimeStamp
