// The site's disks, and what happens to them and to the server that uses them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "Database/Simulation/ExpectedRecording.h"
#include "Database/Simulation/FaultyDisks.h"
#include "Testing/FaultyFiles.h"

namespace NmSimulation {

class CmSite;
struct SmEvent;

struct SmForeignSticker {
    std::size_t camera;
    std::string id;
    CmTimeSlice time;
};

// The numbers of the records that a disk holds, for each camera.
using CmContents = std::map<std::string, std::set<std::size_t>>;

struct SmDisk {
    std::string bank;
    bool isAway = false;
    std::vector<SmForeignSticker> foreignStickers{};  // Made on another server, while the disk was there.
    CmContents backup{};                              // What the disk's older copy holds, if there is one.
};

struct SmDisks {
    // Returns true from a kill or a power cut until the next start.
    bool IsServerDown() const { return files.HasStruck() || (power && power->HasStruck()); }

    std::vector<SmDisk> all{{"a"}, {"b"}, {"archive"}};
    const NmTesting::CmSkippedSyncs skippedSyncs{};
    // A killed server is one that can't change any file from some moment on.
    NmTesting::CmFaultyFiles files{NmTesting::CmFaultyFiles::Never, NmTesting::CmFaultyFiles::SmFault::AllAfter, EIO};
    CmFaultyDisks faults{};
    // It follows each write and each flush, and leaves what a power cut may leave.
    std::optional<NmTesting::CmPowerCut> power{};
};

std::vector<SmEvent> GetDiskEvents();
// What happens only where disks fail, travel and are copied.
std::vector<SmEvent> GetDiskFaults();

// Returns the size of each table in bytes. No disk may be missing.
std::map<std::string, std::uint64_t> MeasureTables(const CmSite& site);

// Somebody looks after the disks that are full or have failed.
void MendDisks(CmSite& site);

}  // namespace NmSimulation
