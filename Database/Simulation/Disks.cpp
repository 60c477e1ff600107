#include "Database/Simulation/Disks.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <fstream>
#include <functional>
#include <future>
#include <iterator>
#include <list>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "Database/Simulation/Site.h"

namespace NmSimulation {
namespace {

using namespace NmDatabase;
using NmTesting::CmPowerCut;
using NmTesting::CmTestDatabase;
namespace fs = std::filesystem;

// --- The server ---

void KillServerSoon(CmSite& site) { site.disks.files.FailAt(1 + site.Draw(3000)); }

void CutPowerSoon(CmSite& site) {
    using SmLoss = CmPowerCut::SmLoss;
    constexpr SmLoss losses[] = {SmLoss::Everything, SmLoss::ContentsOnly, SmLoss::NamesOnly};
    site.StopServer();
    const int change = 1 + site.Draw(3000);
    site.disks.power.emplace(site.database.folder.GetPath(), change, losses[site.Draw(std::size(losses))]);
    site.StartServer();
}

// --- Disks that fail ---

void Break(CmSite& site, SmDiskFault fault, int failures) {
    const SmDisk& disk = site.DrawFrom(site.disks.all);
    site.disks.faults.Break(site.GetPath(disk), fault, site.Draw(1000), failures);
    site.Note(disk.bank);
}

void FillDisk(CmSite& site) { Break(site, SmDiskFault::Full, 0); }
void ProtectDisk(CmSite& site) { Break(site, SmDiskFault::ReadOnly, 0); }

void DisturbDisk(CmSite& site) {
    constexpr SmDiskFault faults[] = {SmDiskFault::Broken, SmDiskFault::Stale};
    Break(site, site.DrawFrom(faults), 1 + site.Draw(50));
}

void UseUpDescriptors(CmSite& site) { Break(site, SmDiskFault::NoDescriptors, 1 + site.Draw(20)); }

// The server's own checks wait for the disk. The cameras on the other disks must not.
void SilenceDisk(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power) return;
    CmFaultyDisks& faults = site.disks.faults;
    const SmDisk& disk = site.DrawFrom(site.disks.all);
    const std::string path = site.GetPath(disk);
    site.Note(disk.bank);
    for (SmCamera& camera : site.cameras) site.Ask([&] { (void)FindTable(site, camera); });
    faults.Break(path, SmDiskFault::Silent);
    {
        const auto check = std::async(std::launch::async, [&] { site.database->CheckDiskUsage(); });
        faults.AwaitCaller(check);
        for (SmCamera& camera : site.cameras) {
            if (&site.disks.all[camera.disk] == &disk) continue;
            CloseRecorder(site, camera);
            site.Ask([&] { OpenRecorder(site, camera); });
        }
        faults.Mend(path);
    }
    if (faults.HasWaitedInVain()) throw std::runtime_error("Cameras on other disks have waited for the silent disk");
}

// --- Disks that are full ---

// All disks of the site are one. Counting its files takes long, and most callers ask again before the next change.
class CmSiteDisk : public NmTesting::CmSmallDisk {
public:
    explicit CmSiteDisk(const CmSite& site)
        : CmSmallDisk(site.database.folder.GetPath(), std::uint64_t{1} << 40), mChanges(site.disks.files) {}

private:
    void Count(std::uint64_t& bytes, std::uint64_t& files) const override {
        const std::lock_guard lock(mLock);
        if (const int changes = mChanges.GetChangeCount(); std::exchange(mCountedAt, changes) != changes) {
            mBytes = mFiles = 0;
            CmSmallDisk::Count(mBytes, mFiles);
        }
        bytes += mBytes;
        files += mFiles;
    }

    const NmTesting::CmFaultyFiles& mChanges;
    mutable std::mutex mLock;
    mutable int mCountedAt = -1;  // The number of changes then.
    mutable std::uint64_t mBytes = 0, mFiles = 0;
};

// A full disk may delete whatever is older than these pictures.
void RecordForFullDisks(CmSite& site) {
    for (SmCamera& camera : site.cameras) {
        for (SmExpectedRecord& record : camera.expected.records)
            if (record.fate == SmFate::Kept && !camera.expected.IsLocked(record.time)) record.fate = SmFate::Unknown;
        RecordNewestPictures(site, camera);
    }
}

// Returns false if the site is not ready for full disks.
bool ExpectFullDisks(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power || site.database.configuration.forceDeleteLimit == 0) return false;
    RecordForFullDisks(site);
    return true;
}

// The archive disk is always full, and shares it with the cameras here. Then another program takes all the space. The
// newest pictures of each camera must survive that, although its recorder begins again and again.
void FillDisksForAWhile(CmSite& site) {
    if (!ExpectFullDisks(site)) return;
    CmSiteDisk disk(site);
    disk.Fill(site.database.configuration.forceDeleteLimit);
    site.TakeEvents();
    const bool isDone = site.Ask([&] {
        site.database->Public_TriggerArchivingOfBank(site.GetPath(site.disks.all[2]));
        site.database.RunTasks();
    });
    // A table whose pictures still wait for an event is moved later, however full the disk is.
    for (const CmDatabaseEvent& event : site.TakeEvents())
        if (isDone && event.GetId() == SmEventId::ArchivingTableFailed &&
            event.GetMessage().find("buffered records within the commit window") == std::string::npos)
            throw std::runtime_error("On a full disk: " + event.GetMessage());
    disk.Fill(0);
    for (int tick = 0; tick < 3; ++tick)
        site.Ask([&] {
            site.database->CheckDiskUsage();
            site.database.RunTasks();
        });
}

// Holds the space of what is deleted, as a snapshot does.
class CmSnapshot final : public CmSiteDisk {
public:
    using CmSiteDisk::CmSiteDisk;
    void Release() { mHeld = 0; }
    int Remove(int folder, const char* name, int flags) override {
        struct stat file {};
        if (::fstatat(folder, name, &file, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(file.st_mode))
            mHeld += static_cast<std::uint64_t>(file.st_size);
        return CmSiteDisk::Remove(folder, name, flags);
    }
    int GetSpace(const char* path, NmFile::SmSpace& space) override {
        const int result = CmSiteDisk::GetSpace(path, space);
        space.available -= std::min<std::uint64_t>(space.available, mHeld);
        return result;
    }

private:
    std::atomic<std::uint64_t> mHeld{0};
};

// On a full disk, deleting frees space only after a minute, or never. The server tries five times in 20 minutes. It may
// lose as much as the delete limit, or one large archive each time.
void HoldDeletedSpace(CmSite& site) {
    if (!ExpectFullDisks(site)) return;
    const bool isFreedLater = site.Draw(2) == 0;
    site.Note(isFreedLater ? "a minute later" : "never");
    CmSnapshot disk(site);
    const std::uint64_t limit = site.database.configuration.forceDeleteLimit;
    disk.Fill(limit - 1);
    std::map<std::string, std::uint64_t> sizes = MeasureTables(site);
    std::uint64_t deleted = 0, largest = 0;
    for (int minute = 0; minute < 20; ++minute) {
        const bool isAlive = site.Ask([&] {
            site.database->CheckDiskUsage();
            site.database.RunTasks();
        });
        if (!isAlive) return;  // A killed server says that it deletes everything, and deletes nothing.
        for (const CmDatabaseEvent& event : site.TakeEvents())
            if (event.GetId() == SmEventId::DeletingForDiskSpace ||
                event.GetId() == SmEventId::DeletingForDiskSpaceBeforeTimeLimit) {
                deleted += sizes[event.GetTableName()];
                largest = std::max(largest, sizes[event.GetTableName()]);
            }
        site.clock.Advance(CmTimeSpan::FromMinutes(1));
        if (isFreedLater) disk.Release();
    }
    if (deleted > std::max(limit, 5 * largest))
        throw std::runtime_error("Archives of " + std::to_string(deleted) + " bytes were deleted in vain");
}

// The archive disk stops answering in the middle of a copy or a deletion, and another program fills the cameras' disks.
// Archives that nobody copies must make room, and the cameras record on.
void HangArchiveDisk(CmSite& site) {
    if (!site.cameras.front().expected.isThinned || !site.AreDisksWell()) return;
    std::set<std::string> archives;  // Those that nothing protects.
    for (const SmCamera& camera : site.cameras)
        site.Ask([&] {
            if (!site.database->Public_TableExists(camera.name, SmArchives::Exclude)) return;
            const std::string archive = site.database.Split(camera.name);
            // What waits for an event stays, however full the disk is.
            if (!camera.isIdle && camera.expected.stickers.empty() && camera.expected.possibleStickers.empty())
                archives.insert(archive);
        });
    if (!ExpectFullDisks(site)) return;
    CmFaultyDisks& faults = site.disks.faults;
    const std::string path = site.GetPath(site.disks.all[2]);
    const std::list<std::string> old = site.database->Public_ListTableNames(path, SmArchives::Include);
    const bool isCopy = old.empty() || site.Draw(2) == 0;
    site.Note(isCopy ? "in a copy" : "in a deletion");
    if (isCopy) site.Ask([&] { site.database->Public_TriggerArchivingOfBank(path); });
    CmSiteDisk space(site);
    const std::uint64_t limit = site.database.configuration.forceDeleteLimit;
    bool isFull = false;
    faults.Break(path, SmDiskFault::Silent, site.Draw(isCopy ? 100 : 10));
    {
        const auto task = std::async(std::launch::async, [&] {
            if (isCopy) return void(site.database.RunTasks());
            (void)Attempt([&] { site.database->Public_DeleteTable(old.front(), SmSelectTables::Table); });
        });
        if (faults.AwaitCaller(task)) {
            std::size_t count = 0;
            for (const char* const bank : {"a", "b"})
                for (const std::string& name :
                     site.database->Public_ListTableNames(site.database.GetPath(bank), SmArchives::Include))
                    count += archives.contains(name);
            space.Fill(limit - 1);
            isFull = count > 1;  // One may be the one that is being copied.
            for (int attempt = 0; attempt < 10 && isFull; ++attempt) {
                const bool isAlive = site.Ask([&] {
                    site.database->CheckDiskUsage(SmLateBanks::Leave);
                    site.database.RunDeletions();
                });
                isFull = isAlive && space.Measure().available < limit;
            }
            RecordForFullDisks(site);
        }
        faults.Mend(path);
    }
    space.Empty();
    (void)Attempt([&] { site.database->CheckDiskUsage(); });  // Waits for the threads that may still use `space`.
    if (faults.HasWaitedInVain()) throw std::runtime_error("Cameras on other disks have waited for the archive disk");
    if (isFull) throw std::runtime_error("The cameras' disks stay full while the archive disk does not answer");
}

// --- Disks that come and go ---

std::string GetPathOfMissing(const CmSite& site, const SmDisk& disk) { return site.GetPath(disk) + ".away"; }

// The disk's folder gives way to a mount point that cannot be written. A file in its place does the same for root.
void TakeOutDisk(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power) return;
    SmDisk& disk = site.DrawFrom(site.disks.all);
    fs::rename(site.GetPath(disk), GetPathOfMissing(site, disk));
    std::ofstream(site.GetPath(disk)).flush();
    disk.isAway = true;
    for (SmCamera& camera : site.cameras)
        if (&site.disks.all[camera.disk] == &disk) CloseRecorder(site, camera);
    site.Ask([&] { site.database->CheckDiskUsage(); });
    site.Note(disk.bank);
}

void ReturnDisk(CmSite& site) {
    for (SmDisk& disk : site.disks.all) {
        if (!disk.isAway) continue;
        const std::string path = site.GetPath(disk);
        if (!fs::remove(path)) throw std::runtime_error("The mount point of the missing disk is gone");
        fs::rename(GetPathOfMissing(site, disk), path);
        disk.isAway = false;
        for (const SmForeignSticker& each : std::exchange(disk.foreignStickers, {}))
            site.cameras[each.camera].expected.AddSticker(each.id, each.time, site.now);
        site.Note(disk.bank);
    }
}

// What a wrong limit or link has chosen must still be there after its correction.
void CorrectLimit(CmSite& site) {
    const SmDisk& disk = site.disks.all[static_cast<std::size_t>(site.Draw(3))];
    if (!site.AreDisksWell()) return;
    const bool hasLink = site.cameras.front().expected.isThinned && disk.bank != "archive";
    const std::string mistake =
        hasLink && site.Draw(2) == 0 ? site.LinkToArchive(MaxAge) : "<max_minutes>1</max_minutes>";
    site.Ask([&] {
        site.database.Configure(disk.bank, mistake);
        site.database->CheckDiskUsage();
    });
    site.AskUntilDone([&] { site.SetLimits(disk); });
    site.Ask([&] { site.database.RunTasks(); });
    site.Note(disk.bank);
}

// --- Other servers ---

// A server of another site, which uses the disk at the path.
class CmOtherServer {
public:
    explicit CmOtherServer(const std::string& path) : mPath(path) {
        database.configuration.tableSplit.maxTime = SplitLength;
        database.Start({});
        database->Public_AddBank({path, "guest", {}, SmBankValue::KeepTrying});
        database->Public_SetStickers({});
        database.RunRepairs();
    }
    bool HasCamera(const SmCamera& camera) { return database->Public_TableExists(camera.name, SmArchives::Exclude); }

    void Record(CmSite& site, SmCamera& camera) {
        const bool hadMotion = std::exchange(camera.hasMotion, false);
        // It doesn't wait for an event here.
        const bool wasIdle = std::exchange(camera.isIdle, false), wasWaiting = std::exchange(camera.isWaiting, false);
        NmTesting::CmTestRecorder recorder(*database, camera.name, mPath);
        SendPicture(
            site, camera, {site.now, site.now + CmTimeSpan::FromMinutes(1)}, [&]() -> auto& { return recorder; });
        // If the site's clock was ahead before, the picture can look older than the deletion of the camera there.
        if (camera.wasDeletedApart && camera.expected.wasServerWrong)
            camera.expected.records.back().fate = SmFate::Unknown;
        camera.hasMotion = hadMotion;
        camera.isIdle = wasIdle;
        camera.isWaiting = wasWaiting;
    }
    void Delete(const CmSite& site, SmCamera& camera) {
        const std::vector<int> numbers = PlayAll(*database, camera);
        const bool isDeleted = Attempt([&] { database->Public_DeleteTable(camera.name, WithAllArchives); });
        for (const int number : numbers) {
            SmExpectedRecord& record = camera.expected.records[static_cast<std::size_t>(number)];
            if (isDeleted && !record.isCopied)
                record.fate = SmFate::Deleted;
            else if (isDeleted || site.disks.faults.HasFailed() || !camera.expected.IsLocked(record.time))
                record.fate = SmFate::Unknown;
        }
    }

    CmTestDatabase database{NmTesting::SmCatalogue::None};

private:
    const std::string mPath;
};

void UseElsewhere(CmSite& site, SmDisk& disk) {
    CmOtherServer server(GetPathOfMissing(site, disk));
    for (std::size_t i = 0; i < site.cameras.size(); ++i) {
        SmCamera& camera = site.cameras[i];
        const int event = site.Draw(5);
        if (!server.HasCamera(camera)) continue;
        if (event == 0) server.Record(site, camera);
        if (event == 1) server.Delete(site, camera);
        if (event != 2) continue;
        const SmForeignSticker sticker{
            i, "foreign case " + std::to_string(site.hour), {site.now - Hour * site.Draw(50), site.now}};
        server.database->Public_CreateSticker(camera.name,
                                              {sticker.id, sticker.time.GetBegin(), sticker.time.GetEnd()});
        // A kill leaves open whether the disk brings it.
        if (site.disks.IsServerDown())
            camera.expected.possibleStickers.push_back(sticker.time);
        else
            disk.foreignStickers.push_back(sticker);
    }
    // The limits apply there, too. The disk has brought the stickers.
    server.database->CheckDiskUsage();
    server.database.RunTasks();
}

void LendDisk(CmSite& site) {
    for (SmDisk& disk : site.disks.all) {
        if (!disk.isAway || site.disks.power) continue;
        site.now += CmTimeSpan::FromSeconds(1);  // Tables that two servers make at the same time count as copies.
        site.Ask([&] { UseElsewhere(site, disk); });
    }
}

// --- Copies of a disk ---

void CopyDisk(const std::string& source, const std::string& target) {
    fs::remove_all(target);
    fs::copy(source, target, fs::copy_options::recursive);
}

// Looks at a copy, so that nothing on the disk changes.
CmContents ListContents(const CmSite& site, const std::string& path) {
    const NmTesting::CmTemporaryFolder folder("/dev/shm");
    CopyDisk(path, folder / "disk");
    CmOtherServer server(folder / "disk");
    CmContents contents;
    for (const SmCamera& camera : site.cameras) {
        const std::vector<int> numbers = PlayAll(*server.database, camera);
        contents[camera.name].insert(numbers.begin(), numbers.end());
    }
    return contents;
}

void StopServerForWork(CmSite& site) {
    site.StopServer();
    site.disks.files.FailAt(NmTesting::CmFaultyFiles::Never);
}

std::string GetPathOfBackup(const CmSite& site, const SmDisk& disk) { return site.GetPath(disk) + ".backup"; }

// The server goes on meanwhile, so the copy looks as if it had been killed.
void BackUpDisk(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power) return;
    SmDisk& disk = site.DrawFrom(site.disks.all);
    CopyDisk(site.GetPath(disk), GetPathOfBackup(site, disk));
    disk.backup.clear();
    site.Ask([&] { disk.backup = ListContents(site, GetPathOfBackup(site, disk)); });
    site.Note(disk.bank);
}

// What was recorded since is lost, and what was deleted since can be back.
void RestoreDisk(CmSite& site) {
    SmDisk& disk = site.DrawFrom(site.disks.all);
    if (disk.backup.empty() || !site.AreDisksWell() || site.disks.power) return;
    StopServerForWork(site);
    CmContents lost = ListContents(site, site.GetPath(disk)), restored = std::exchange(disk.backup, {});
    fs::remove_all(site.GetPath(disk));
    fs::rename(GetPathOfBackup(site, disk), site.GetPath(disk));
    for (SmCamera& camera : site.cameras) {
        camera.expected.DoubtOldRecords(site.now);
        std::vector<SmExpectedRecord>& records = camera.expected.records;
        // If the camera was renamed since, only the catalogue knows whose they are, and it can be lost, too.
        const SmFate fate = restored.contains(camera.name) ? SmFate::Unknown : SmFate::Unneeded;
        for (const std::size_t number : lost[camera.name])
            if (!restored[camera.name].contains(number)) records[number].fate = fate;
        for (const std::size_t number : restored[camera.name]) {
            if (records[number].fate == SmFate::Deleted) records[number].fate = SmFate::Unknown;
            // Archiving may have moved it to another disk since.
            records[number].isCopied |= !lost[camera.name].contains(number);
        }
    }
    site.StartServer();
    site.Note(disk.bank);
}

// The catalogue has a disk of its own. Every second time, what was copied the last time replaces it.
void RestoreCatalogue(CmSite& site) {
    const std::string catalogue = site.GetCatalogue(), backup = catalogue + ".backup";
    StopServerForWork(site);
    if (fs::exists(backup)) {
        fs::remove_all(catalogue);
        fs::rename(backup, catalogue);
    } else if (fs::exists(catalogue)) {
        CopyDisk(catalogue, backup);
    }
    site.StartServer();
}

// Does something before a folder is made, renamed or removed, as if another thread did it meanwhile.
class CmInterruptedChanges final : public NmTesting::CmForwardingFiles {
public:
    CmInterruptedChanges(int changesBefore, std::function<void()> event)
        : mChangesBefore(changesBefore), mEvent(std::move(event)) {}
    int MakeFolder(int folder, const char* name) override {
        Count();
        return mNext.MakeFolder(folder, name);
    }
    int Rename(const char* source, const char* target, unsigned flags) override {
        Count();
        return mNext.Rename(source, target, flags);
    }
    int Remove(int folder, const char* name, int flags) override {
        Count();
        return mNext.Remove(folder, name, flags);
    }

private:
    void Count() {
        if (mChangesBefore-- == 0) mEvent();
    }

    std::atomic<int> mChangesBefore;
    const std::function<void()> mEvent;
};

// The power fails, and the catalogue's disk loses the last writes that it has acknowledged. The other disks don't.
void LoseSecondsOfCatalogue(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power) return;
    const std::string catalogue = site.GetCatalogue(), copy = catalogue + ".before";
    {
        const CmInterruptedChanges meanwhile(site.Draw(50), [&] { CopyDisk(catalogue, copy); });
        site.Ask([&] {
            for (const SmCamera& camera : site.cameras)
                if (site.database->Public_TableExists(camera.name, SmArchives::Exclude))
                    site.database.Split(camera.name);
            site.database->CheckDiskUsage();
            site.database.RunTasks();
        });
    }
    site.disks.files.FailAt(1);
    StopServerForWork(site);
    if (fs::exists(copy)) {
        fs::remove_all(catalogue);
        fs::rename(copy, catalogue);
    }
    site.StartServer();
}

// An operator looks into a copy beside its original, and removes it again.
void AddCopy(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power || site.disks.all.size() > 3) return;
    const std::string original = site.GetPath(site.DrawFrom(site.disks.all));
    const SmDisk copy{"copy"};
    CopyDisk(original, site.GetPath(copy));
    StopServerForWork(site);
    for (const auto& [name, numbers] : ListContents(site, site.GetPath(copy)))
        for (SmCamera& camera : site.cameras)
            if (camera.name == name)
                for (const std::size_t number : numbers) camera.expected.records[number].isCopied = true;
    site.disks.all.push_back(copy);
    site.StartServer();
    site.Note(original);
}

void RemoveCopy(CmSite& site) {
    if (!site.AreDisksWell() || site.disks.power || site.disks.all.size() == 3) return;
    StopServerForWork(site);
    const std::string path = site.GetPath(site.disks.all.back());
    CmContents lost = ListContents(site, path), left;
    site.disks.all.pop_back();
    for (const SmDisk& disk : site.disks.all)
        for (const auto& [name, numbers] : ListContents(site, site.GetPath(disk)))
            left[name].insert(numbers.begin(), numbers.end());
    // Cameras may have been recorded to it while the original was away, and the original's bank can be deleted.
    for (SmCamera& camera : site.cameras) {
        camera.expected.DoubtOldRecords(site.now);
        for (const std::size_t number : lost[camera.name])
            if (!left[camera.name].contains(number)) camera.expected.records[number].fate = SmFate::Unknown;
        camera.disk %= 2;
    }
    fs::remove_all(path);
    site.StartServer();
}

}  // namespace

std::map<std::string, std::uint64_t> MeasureTables(const CmSite& site) {
    std::map<std::string, std::uint64_t> sizes;
    for (const SmDisk& disk : site.disks.all)
        for (const fs::directory_entry& file : fs::recursive_directory_iterator(site.GetPath(disk)))
            if (file.is_regular_file())
                sizes[*file.path().lexically_relative(site.GetPath(disk)).begin()] += file.file_size();
    return sizes;
}

void MendDisks(CmSite& site) {
    for (const SmDisk& disk : site.disks.all) site.disks.faults.Mend(site.GetPath(disk));
}

std::vector<SmEvent> GetDiskEvents() {
    return {
        {"The server will be killed", 5, KillServerSoon},
        {"The power will fail", 3, CutPowerSoon},
        {"A disk is taken out", 1, TakeOutDisk},
        {"The missing disk returns", 2, ReturnDisk},
        {"A disk's limit is wrong for a moment", 3, CorrectLimit},
        {"The disks are full for a while", 1, FillDisksForAWhile},
        {"A full disk holds the space of what is deleted", 1, HoldDeletedSpace},
        {"The archive disk hangs while the others are full", 1, HangArchiveDisk},
    };
}

std::vector<SmEvent> GetDiskFaults() {
    return {
        {"A disk is full", 1, FillDisk},
        {"A disk becomes read-only", 1, ProtectDisk},
        {"A disk fails for a moment", 3, DisturbDisk},
        {"No file can be opened for a moment", 2, UseUpDescriptors},
        {"A disk does not answer for a while", 1, SilenceDisk},
        {"The disks are mended", 3, MendDisks},
        {"Another server uses the missing disk", 3, LendDisk},
        {"A disk is backed up", 1, BackUpDisk},
        {"A disk is replaced by its backup", 1, RestoreDisk},
        {"The catalogue is copied or replaced by its copy", 2, RestoreCatalogue},
        {"The catalogue loses its last seconds", 1, LoseSecondsOfCatalogue},
        {"A copy of a disk is added", 1, AddCopy},
        {"The copy is removed", 1, RemoveCopy},
    };
}

}  // namespace NmSimulation
