// The site's disks, and what happens to them and to the server that uses them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Testing/FaultyFiles.h"

namespace NmSimulation {

struct SmEvent;

struct SmDisk {
    std::string bank;
    bool isAway = false;
    bool isKnown = true;  // False if the server was started without it.
};

struct SmDisks {
    bool IsAnyAway() const;
    // Returns true from a kill or a power cut until the next start.
    bool IsServerDown() const { return files.HasStruck() || (power && power->HasStruck()); }

    std::vector<SmDisk> all{{"a"}, {"b"}, {"archive"}};
    const NmTesting::CmSkippedSyncs skippedSyncs{};
    // A killed server is one that can't change any file from some moment on.
    NmTesting::CmFaultyFiles files{NmTesting::CmFaultyFiles::Never, NmTesting::CmFaultyFiles::SmFault::AllAfter, EIO};
    // It follows each write and each flush, and leaves what a power cut may leave.
    std::optional<NmTesting::CmPowerCut> power{};
};

std::vector<SmEvent> GetDiskEvents();

}  // namespace NmSimulation
