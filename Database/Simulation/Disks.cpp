#include "Database/Simulation/Disks.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

#include "Database/Simulation/Site.h"

namespace NmSimulation {
namespace {

using NmTesting::CmPowerCut;
namespace fs = std::filesystem;

void KillServerSoon(CmSite& site) { site.disks.files.FailAt(1 + site.Draw(3000)); }

void CutPowerSoon(CmSite& site) {
    using SmLoss = CmPowerCut::SmLoss;
    constexpr SmLoss losses[] = {SmLoss::Everything, SmLoss::ContentsOnly, SmLoss::NamesOnly};
    site.StopServer();
    const int change = 1 + site.Draw(3000);
    site.disks.power.emplace(site.database.folder.GetPath(), change, losses[site.Draw(std::size(losses))]);
    site.StartServer();
}

// The disk's folder gives way to an empty mount point.
void TakeOutDisk(CmSite& site) {
    if (site.disks.IsAnyAway() || site.disks.power) return;
    SmDisk& disk = site.DrawFrom(site.disks.all);
    fs::rename(site.GetPath(disk), site.GetPath(disk) + ".away");
    disk.isAway = true;
    for (SmCamera& camera : site.cameras)
        if (&site.disks.all[camera.disk] == &disk) CloseRecorder(site, camera);
    site.database->Public_CheckBankAvailability();
    site.Note(disk.bank);
}

void ReturnDisk(CmSite& site) {
    for (SmDisk& disk : site.disks.all) {
        if (!disk.isAway) continue;
        const std::string path = site.GetPath(disk);
        if (fs::exists(path)) throw std::runtime_error("Something was written in place of the missing disk");
        fs::rename(path + ".away", path);
        disk.isAway = false;
        if (!disk.isKnown) site.RestartServer();
    }
}

}  // namespace

bool SmDisks::IsAnyAway() const {
    return std::any_of(all.begin(), all.end(), [](const SmDisk& disk) { return disk.isAway; });
}

std::vector<SmEvent> GetDiskEvents() {
    return {
        {"The server will be killed", 5, KillServerSoon},
        {"The power will fail", 3, CutPowerSoon},
        {"A disk is taken out", 1, TakeOutDisk},
        {"The missing disk returns", 2, ReturnDisk},
    };
}

}  // namespace NmSimulation
