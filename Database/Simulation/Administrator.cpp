/*
 * Plays an administrator's slips and the loss of the system disk against a simulated site, and
 * throws when the server reacts wrongly. Each event returns early if the disks don't suit it, and
 * acts on a camera or disk drawn from the site. A wrong setting must be refused, while an unknown
 * name or a locked bank must be reported exactly once.
 */
#include "Database/Simulation/Administrator.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>

#include "Database/Simulation/Site.h"

namespace NmSimulation {
namespace {

using namespace NmDatabase;
namespace fs = std::filesystem;

// Does something wrong. The server must say so once, and name what is wrong.
void ExpectOneEvent(CmSite& site, SmEventId id, const std::string& name, const std::function<void()>& slip) {
    // Drops what was reported earlier, so that only the slip's own events are counted.
    site.TakeEvents();
    if (!site.Ask(slip)) return;
    const std::vector<CmDatabaseEvent> events = site.TakeEvents();
    const auto count = std::ranges::count_if(events, [&](const CmDatabaseEvent& event) {
        // The quotes keep a name from matching a longer one: 'a 1' is not found in 'a 12x'.
        return event.GetId() == id && event.GetMessage().find("'" + name + "'") != std::string::npos;
    });
    if (count != 1) throw std::runtime_error(name + " is wrong, which was said " + std::to_string(count) + " times");
}

void MistakeNumberOrLink(CmSite& site) {
    if (!site.AreDisksWell()) return;
    const SmDisk& disk = site.DrawFrom(site.disks.all);
    const bool isLinked = site.cameras.front().expected.isThinned && disk.bank == "archive";
    const std::string slips[] = {"<max_minutes>2 days</max_minutes>", "<max_size_in_mb>1,000</max_size_in_mb>",
                                 site.database.LinkTo(isLinked ? "a" : disk.bank)};
    const std::string& slip = site.DrawFrom(slips);
    site.Ask([&] {
        // Only Configure runs inside Attempt. Its refusal is the expected result, whereas the
        // error about an accepted slip is thrown outside and isn't swallowed there.
        if (NmError::Attempt([&] { site.database.Configure(disk.bank, slip); }))
            throw std::runtime_error("The server accepts " + slip);
    });
    site.Note(disk.bank + " " + slip);
}

void MisspellCamera(CmSite& site) {
    // A renamed camera ends in a bare hour, such as "a 12", so "a 12x" belongs to none.
    const std::string name = site.DrawCamera().name + " " + std::to_string(site.hour) + "x";
    if (site.disks.power) return;
    ExpectOneEvent(site, SmEventId::UnknownName, name, [&] {
        if (site.Draw(2) == 0) return site.database.ConfigureTable(name, "<description>Misspelt</description>");
        site.database->Public_CreateSticker(name, {"slip", site.now - Hour, site.now});
    });
    site.Note(name);
}

// The catalogue and the banks' master passwords are lost. One bank has a password of its own, which the administrator
// has written down. The others record meanwhile.
void LoseSystemDisk(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power || site.disks.all.size() > 3) return;
    const char* const password = "written down";
    const SmDisk& disk = site.DrawFrom(site.disks.all);
    const std::string path = site.GetPath(disk);
    site.Note(disk.bank);
    site.disks.files.FailAt(NmTesting::CmFaultyFiles::Never);
    site.database->Public_SetMasterPasswordOfBank(path, password);
    site.StopServer();
    fs::remove_all(site.GetCatalogue());
    // The chosen bank loses its file too, so that only the written password opens it again.
    for (const SmDisk& each : site.disks.all)
        for (const auto& file : fs::directory_iterator(site.GetPath(each)))
            if (file.path().string().ends_with("_password.txt")) fs::remove(file.path());

    ExpectOneEvent(site, SmEventId::BankUnavailable, path, [&] { site.StartServer(); });
    for (SmCamera& camera : site.cameras) {
        // Goes from disk 0 to 1 or back, as its own is locked.
        if (&site.disks.all[camera.disk] == &disk) camera.disk = 1 - camera.disk;
        RecordNewestPictures(site, camera);
    }
    site.database->Public_AddBank({.path = path, .alternateId = {}, .password = password});
    // Without this restart, the check below could pass on what the running server still remembers
    // from AddBank.
    site.RestartServer();
    if (site.database->Public_GetStorageIdOfBank(path).empty())
        throw std::runtime_error("The server has forgotten the password of " + disk.bank);
    site.database->Public_SetMasterPasswordOfBank(path, {});
}

}  // namespace

std::vector<SmEvent> GetAdministratorEvents() {
    return {
        {"An administrator mistakes a number or a link", 1, MistakeNumberOrLink},
        {"An administrator misspells a camera", 1, MisspellCamera},
        {"The system disk is lost", 1, LoseSystemDisk},
    };
}

}  // namespace NmSimulation
