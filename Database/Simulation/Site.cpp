/*
 * Builds a site from a seed and lets it live hour by hour: cameras record, background tasks run, a
 * random event happens, and once a day the recordings are compared with what is expected. Ask
 * wraps requests to the server, and tells a kill or an excusable refusal from a broken promise.
 * Broken promises travel as exceptions to LiveFor, which reports them with the end of the diary.
 * The choices here share one random generator, so one more Draw alters what follows for the same
 * seed.
 */
#include "Database/Simulation/Site.h"

#include <algorithm>
#include <stdexcept>

#include "Database/Simulation/Administrator.h"
#include "Database/Simulation/Exports.h"

namespace NmSimulation {

using NmError::CmError;

namespace {

// In bytes, the same limit as the one megabyte that SetLimits configures. Both have to change
// together.
constexpr std::uint64_t SizeLimit = 1 << 20;
constexpr std::uint64_t LiveTables = 1 << 20;  // They stay, whatever the limit is.

// The last archive that was deleted for a bank's size must have been needed for that.
void CheckSizeLimits(CmSite& site, std::map<std::string, std::uint64_t>&& sizes) {
    std::map<std::string, std::uint64_t> largest;  // Of those that were deleted from each bank.
    for (const NmDatabase::CmDatabaseEvent& event : site.TakeEvents()) {
        const std::string bank = event.GetBankDirectory().GetPath();
        // If a camera's clock is far behind, its new archives are too old, and follow those that are deleted for space.
        const bool isTooOld = event.GetId() == NmDatabase::SmEventId::DeletingForTimeLimit && largest.contains(bank);
        if (!isTooOld && event.GetId() != NmDatabase::SmEventId::DeletingForSizeLimit) continue;
        // One that was split meanwhile has not been measured, and proves nothing.
        sizes.try_emplace(event.GetTableName(), SizeLimit);
        // Of the tables deleted for space, the largest counts, and those that are too old add to
        // it. If 300 and 500 KB go for space and then 100 KB for age, the size is 600 KB, and at
        // least 424 of the 1024 KB must still be in use.
        std::uint64_t& size = largest[bank];
        size = isTooOld ? size + sizes[event.GetTableName()] : std::max(size, sizes[event.GetTableName()]);
    }
    for (const auto& [bank, size] : largest)
        if (site.database->Public_GetBankDiskUsage(bank).used + size < SizeLimit)
            throw std::runtime_error("The size limit has deleted too much from " + bank);
}

}  // namespace

CmSite::CmSite(std::uint64_t seed, SmDiskQuality quality)
    : database(quality == SmDiskQuality::Poor ? NmTesting::SmCatalogue::SQLite : NmTesting::SmCatalogue::None),
      mRandom(seed) {
    // The order of these lists belongs to the meaning of a seed, since HappenAtRandom walks
    // through them.
    for (const auto& events :
         {GetCameraEvents(), GetClientEvents(), GetExportEvents(), GetDiskEvents(), GetAdministratorEvents(),
          quality == SmDiskQuality::Poor ? GetDiskFaults() : std::vector<SmEvent>()})
        mEvents.insert(mEvents.end(), events.begin(), events.end());
    mEvents.push_back({"The server restarts", 2, [](CmSite& site) { site.RestartServer(); }});
    // The next event finds tables that still wait for their repair.
    mEvents.push_back({"The server is killed", 6, [](CmSite& site) {
                           // After the restart, another event is drawn within the same hour, and
                           // it can be a kill again.
                           site.disks.files.FailAt(1);
                           site.RestartServer();
                           site.HappenAtRandom();
                       }});

    database.configuration.tableSplit.maxTime = SplitLength;
    // A poor disk can be full for days.
    if (quality == SmDiskQuality::Good) database.configuration.forceDeleteLimit = 1 << 20;
    cameras.push_back({"Gate", 0, ""});
    cameras.push_back({"Door", 1, ""});
    cameras.push_back({"Yard", 0, Draw(3) == 0 ? "disabled" : "memory"});
    cameras.push_back({"Roof", 1, "disk"});
    // The error is either zero or minus eight hours.
    cameras.back().clockError = Hour * (Draw(2) * -8);
    clock.SetWallTime(now);
    for (const SmDisk& disk : disks.all) std::filesystem::create_directories(GetPath(disk));
    StartServer();
    // Drawn once for the whole site, so that cameras.front() can answer for all cameras in
    // SetLimits and CompareAll.
    const bool hasArchive = Draw(2) == 0, hasSizeLimit = Draw(3) == 0;
    for (SmCamera& camera : cameras) {
        camera.expected.isThinned = hasArchive;
        camera.expected.hasSizeLimit = hasSizeLimit;
        camera.expected.hasPoorDisks = quality == SmDiskQuality::Poor;
    }
    // Has to follow the loop above, because SetLimits reads the expectations.
    for (const SmDisk& disk : disks.all) SetLimits(disk);
}

// With an archive, the other banks keep their records for ThinningAge only and link to it, while
// the archive keeps them for MaxAge. Without one, all banks get MaxAge. The archive has no size
// limit in either case.
void CmSite::SetLimits(const SmDisk& disk) {
    const CmExpectedRecording& expected = cameras.front().expected;
    const bool isArchive = disk.bank == "archive", isSource = expected.isThinned && !isArchive;
    const CmTimeSpan age = isSource ? ThinningAge : MaxAge;
    database.Configure(disk.bank,
                       "<max_minutes>" + std::to_string(age.GetMinutes()) + "</max_minutes>" +
                           (expected.hasSizeLimit && !isArchive ? "<max_size_in_mb>1</max_size_in_mb>" : "") +
                           (isSource ? LinkToArchive(ThinningStep) : ""));
}

std::string CmSite::LinkToArchive(CmTimeSpan step) const {
    return database.LinkTo("archive", "<minimum_millisecs_between_records>" + std::to_string(step.GetMilliseconds()) +
                                          "</minimum_millisecs_between_records>");
}

std::string CmSite::LiveFor(int days) {
    constexpr std::size_t shownEvents = 30;
    try {
        // Within the loop, the hours count from 1, so ten days are 240 turns, and the comparisons
        // come at hours 24, 48 and so on up to 240.
        while (hour++ < days * 24) {
            clock.Advance(Hour);
            clock.SetWallTime(now += Hour);
            for (SmCamera& camera : cameras) RecordHour(*this, camera);
            RunBackgroundTasks();
            // The background tasks may have met a kill, and the event needs a running server.
            if (disks.IsServerDown()) RestartServer();
            HappenAtRandom();
            for (SmCamera& camera : cameras) GoOnWatching(*this, camera);
            TakeEvents();
            if (disks.IsServerDown()) RestartServer();
            if (hour % 24 == 0) CompareAll();
        }
        return {};
    } catch (const CmError& error) {
        Note("A request failed: " + error.GetDescription());
    } catch (const std::exception& brokenPromise) {
        Note(brokenPromise.what());
    }
    std::string report;
    // The minimum keeps the unsigned subtraction from wrapping. With 50 entries, the report starts
    // at index 20, and with 12 at 0.
    for (std::size_t i = mDiary.size() - std::min(mDiary.size(), shownEvents); i < mDiary.size(); ++i)
        report += mDiary[i] + "\n";
    return report;
}

void CmSite::HappenAtRandom() {
    int weights = 0;
    for (const SmEvent& event : mEvents) weights += event.weight;
    // With weights 2, 6 and 4, the number is from 0 to 11. A 7 passes the first event, which
    // leaves 5, and 5 is below 6, so the second one happens. As the number is less than the sum,
    // the walk ends within the list.
    int drawn = Draw(static_cast<std::size_t>(weights));
    auto event = mEvents.begin();
    while (drawn >= event->weight) drawn -= event++->weight;
    // Noted before it happens, so that the report names an event that throws.
    Note(event->name);
    event->happen(*this);
    // The monitor finds a returned disk within seconds.
    Ask([&] { database->OpenMonitoredBanks(database.repairInfo); });
}

void CmSite::RunBackgroundTasks() {
    // From here on, faults that have ended no longer count as trouble, so AreDisksWell below sees
    // only those that last or are new.
    disks.faults.Settle();
    std::map<std::string, std::uint64_t> sizes;
    const bool isDone = Ask([&] {
        database->OpenMonitoredBanks(database.repairInfo);
        // In two of three cases, the repairs are left waiting, so that later requests meet
        // unrepaired tables.
        if (Draw(3) == 0) database.RunRepairs();
        // Measured before the tasks run, because CheckSizeLimits needs the sizes of tables that
        // are deleted by then.
        if (AreDisksWell() && cameras.front().expected.hasSizeLimit) sizes = MeasureTables(*this);
        database->CheckDiskUsage();
        database.RunTasks();
    });
    // An interrupted request proves nothing about the limit, and neither does an empty map.
    if (isDone && !sizes.empty()) CheckSizeLimits(*this, std::move(sizes));
}

void CmSite::FinishBackgroundTasks() {
    // After a kill, all three turns start anew.
    AskUntilDone([&] {
        database->OpenMonitoredBanks(database.repairInfo);
        database.RunRepairs();
        for (int turn = 0; turn < 3; ++turn) {
            database->CheckDiskUsage();
            database.RunTasks();
            // If the server has just started, it waits for somebody to correct its clock.
            clock.Advance(CmTimeSpan::FromMinutes(11));
        }
    });
}

void CmSite::CompareAll() {
    MendDisks(*this);
    RunBackgroundTasks();
    // After a failure, no old player or recorder goes on into the comparison. The next loop opens
    // the recorders again where the disk is present.
    if (disks.faults.HasFailed())
        for (SmCamera& camera : cameras) ClosePlayer(*this, camera), CloseRecorder(*this, camera);
    // Until its recorder comes back, a table that was created during a kill can lack columns.
    for (SmCamera& camera : cameras)
        if (!camera.recorder && !disks.all[camera.disk].isAway) AskUntilDone([&] { OpenRecorder(*this, camera); });
    FinishBackgroundTasks();
    for (SmCamera& camera : cameras) Compare(*this, camera);
    // While a disk is still away, the failures are not forgotten here, so Ask goes on accepting
    // refusals.
    if (!AreDisksWell()) return;
    disks.faults.ForgetFailures();
    if (!cameras.front().expected.hasSizeLimit) return;
    for (const SmDisk& disk : disks.all) {
        if (disk.bank == "archive") continue;
        const NmDatabase::SmBankDiskUsage usage = database->Public_GetBankDiskUsage(GetPath(disk));
        // With nothing locked, a bank may hold 2 MB: one for the limit and one for the live
        // tables.
        if (usage.used > usage.locked + SizeLimit + LiveTables)
            throw std::runtime_error("Bank " + disk.bank + " has grown to " + std::to_string(usage.used) + " bytes");
    }
}

std::vector<NmDatabase::CmDatabaseEvent> CmSite::TakeEvents() {
    std::vector<NmDatabase::CmDatabaseEvent> events = database.events.Take();
    for (const NmDatabase::CmDatabaseEvent& event : events) {
        for (const NmDatabase::CmDatabaseEvent& problem : mProblems.GetAll())
            if (problem.GetId() == event.GetId() && problem.GetMessage() == event.GetMessage())
                throw std::runtime_error("The server repeats itself: " + event.GetMessage());
        // A bank that returns is examined anew, before the server says that it is back.
        if (event.GetId() == NmDatabase::SmEventId::BankUnavailable ||
            event.GetId() == NmDatabase::SmEventId::BankAvailableAgain)
            mProblems.ForgetBank(event.GetBankDirectory());
        // Follows the comparison, as an event noted earlier could match itself.
        mProblems.Note(event);
    }
    return events;
}

// --- The server ---

bool CmSite::Ask(const std::function<void()>& request) {
    if (disks.IsServerDown()) return false;
    // No two requests come in the same millisecond, and pauses between retries have moved the clock.
    clock.SetWallTime(now + CmTimeSpan::FromMilliseconds(++mRequests));
    try {
        request();
        // A request can return without an error although the kill struck during it, and then it
        // does not count as answered.
        return !disks.IsServerDown();
    } catch (const CmError& error) {
        if (disks.IsServerDown()) return false;
        // If no call has failed, the server has no excuse for refusing, and the error ends the
        // simulation.
        if (!disks.faults.HasFailed()) throw;
        Note("Refused: " + error.GetDescription());
        database->CheckDiskUsage();
        return false;
    }
}

// Only a kill leads to another attempt. After a refusal, the server is still up and the loop ends
// with the request undone. The request must bear being run more than once.
void CmSite::AskUntilDone(const std::function<void()>& request) {
    while (!Ask(request) && disks.IsServerDown()) RestartServer();
}

bool CmSite::AreDisksWell() const {
    return std::none_of(disks.all.begin(), disks.all.end(), [this](const SmDisk& disk) { return IsTroubled(disk); });
}

// A kill may strike during the start, too.
void CmSite::StartServer() {
    std::vector<std::string> banks;
    NmDatabase::CmStickerList stickers;
    for (const SmDisk& disk : disks.all) banks.push_back(GetPath(disk));
    for (const SmCamera& camera : cameras)
        for (const auto& [id, time] : camera.expected.stickers)
            stickers.push_back({camera.name, {id, time.GetBegin(), time.GetEnd()}});
    // A kill and a refusal both lead to a fresh attempt. The attempts count from 0, so the 21st
    // failure in a row is the one that throws.
    for (int attempt = 0; !Ask([&] {
             // The events of the previous run are still checked against its problems. Then these
             // are cleared, because a new server may report them again.
             TakeEvents();
             mProblems.Clear();
             database.Start({});
             database->AddConfiguredBanks(banks);
             // With an empty list, those that the banks have stored stay in force.
             if (hasNewStickers || Draw(2) == 0 || !NmError::Attempt([&] { database->Public_SetStickers({}); }))
                 database->Public_SetStickers(stickers);
         });
         ++attempt) {
        if (attempt == 20) throw std::runtime_error("The server does not start");
        StopServer();
    }
    // Reset only after a successful start, so that each attempt before it sends the new stickers.
    hasNewStickers = false;
}

// Must cope with a half-started server, since StartServer calls it after a failed attempt.
void CmSite::StopServer() {
    for (SmCamera& camera : cameras) ClosePlayer(*this, camera), CloseRecorder(*this, camera);
    database.Stop();
    // SQLite has gone on writing after the kill, so the catalogue is lost with its disk.
    if (disks.IsServerDown()) std::filesystem::remove_all(GetCatalogue());
    disks.power.reset();
    // Comes last, because the removal of the catalogue above depends on the server still counting
    // as down.
    if (disks.IsServerDown()) disks.files.FailAt(NmTesting::CmFaultyFiles::Never);
}

void CmSite::RestartServer() {
    StopServer();
    StartServer();
}

}  // namespace NmSimulation
