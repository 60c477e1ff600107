#include "Database/Simulation/Cameras.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <limits>
#include <list>
#include <stdexcept>
#include <utility>

#include "Database/Simulation/Site.h"
#include "Testing/Clips.h"

namespace NmSimulation {

using namespace NmDatabase;
using NmTesting::CmTestRecorder;

namespace {

constexpr int RecordsInAnHour = 3;
constexpr CmTimeSpan RecordInterval = CmTimeSpan::FromMinutes(60 / RecordsInAnHour);
// No record ends when the next one begins.
constexpr CmTimeSpan RecordLength = RecordInterval - CmTimeSpan::FromMilliseconds(1);

// Each picture says whose it is, and they have different sizes. Short ones are small, because each camera's newest
// three and the space that is preallocated for further ones must fit into its share of a full disk.
std::string PayloadOf(const SmCamera& camera, std::size_t number) {
    const CmTimeSlice& slice = camera.expected.records[number].time;
    const bool isShort = slice.GetEnd() - slice.GetBegin() < RecordLength;
    const std::size_t size = number * 7919 % (isShort ? 500 : 10000);
    const std::string text = camera.label + " " + std::to_string(number) + std::string(size, '.');
    const std::int64_t time = slice.GetBegin().GetAsMilliseconds();
    const std::vector<std::uint8_t> picture(text.begin(), text.end());
    const auto packet = NmTesting::MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, picture, time, time).bytes;
    return {packet.begin(), packet.end()};
}

bool Exists(CmSite& site, const std::string& table) {
    return site.database->Public_TableExists(table, SmArchives::Exclude);
}

// Like any recorder, it opens the table anew after a failure and where the time goes back, and goes on on another disk
// if its own is away.
void Record(CmSite& site, SmCamera& camera, const CmTimeSlice& time) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    if (!records.empty() && time.GetBegin() < records.back().time.GetEnd()) CloseRecorder(site, camera);
    if (site.disks.all[camera.disk].isAway) {
        CloseRecorder(site, camera);
        camera.disk = camera.disk == 0 ? 1 : 0;
        if (site.disks.all[camera.disk].isAway) return;
    }
    const auto getRecorder = [&]() -> CmTestRecorder& {
        if (!camera.recorder) OpenRecorder(site, camera);
        return *camera.recorder;
    };
    for (bool wasOpen = camera.recorder != nullptr;; wasOpen = false) {
        if (SendPicture(site, camera, time, getRecorder) || site.disks.IsServerDown()) return;
        CloseRecorder(site, camera);
        if (!wasOpen) break;
    }
    if (!site.IsTroubled(site.disks.all[camera.disk]))
        throw std::runtime_error(camera.name + " cannot be recorded, although its disk is well");
}

// --- Events ---

void SplitTable(CmSite& site) {
    const SmCamera& camera = site.DrawCamera();
    site.Ask([&] {
        if (Exists(site, camera.name)) site.database.Split(camera.name);
    });
}

// A recorder that doesn't know what it has stored already writes it again. Players see both copies.
void SendAgain(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    const CmTimeSlice last = camera.expected.records.back().time;
    for (CmTimeStamp begin = last.GetBegin() - RecordInterval * site.Draw(5); begin <= last.GetBegin();
         begin = begin + RecordInterval)
        Record(site, camera, {begin, begin + RecordLength});
    site.Note(camera.name);
}

void FallSilent(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    camera.silentUntil = site.hour + site.Draw(100);
    site.Note(camera.name + " until hour " + std::to_string(camera.silentUntil));
}

void RestartRecorder(CmSite& site) { CloseRecorder(site, site.DrawCamera()); }

// A clock without a battery says 1970 after a loss of power.
void SetClock(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    const CmTimeSpan errors[] = {{},        {},        CmTimeSpan::FromSeconds(-3),    Hour * -1,
                                 Hour * -8, Hour * 30, CmTimeStamp() + Hour - site.now};
    camera.clockError = site.DrawFrom(errors);
    site.Note(camera.name + " is wrong by " + std::to_string(camera.clockError.GetSeconds()) + " s");
}

// Somebody corrects the server's clock within minutes, perhaps twice. Then only its own time tells when a record had
// arrived, so a camera whose clock is ahead too would be kept for longer.
void SetServerClockAhead(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (camera.clockError > CmTimeSpan()) return;
    const CmTimeStamp right = site.now, wrong = right + Hour * (3 + site.Draw(1000));
    CmTimeStamp begin = right + camera.clockError;
    for (int starts = 1 + site.Draw(2); starts > 0; --starts) {
        site.now = wrong;
        if (site.Draw(2) == 0) site.RestartServer();  // That is when a clock is wrong most often.
        site.Ask([&] {
            if (Exists(site, camera.name)) site.database.Split(camera.name);
        });
        const CmTimeStamp end = begin + CmTimeSpan::FromMinutes(1);
        Record(site, camera, {std::exchange(begin, end), end});
        site.Ask([&] {
            site.database->CheckDiskUsage();
            site.database.RunTasks();
        });
        site.now = right;
    }
    for (SmExpectedRecord& record : camera.expected.records) record.arrival = std::min(record.arrival, right);
    for (SmCamera& each : site.cameras) each.expected.wasServerWrong = true;
    site.Note(camera.name);
}

// A full disk must delete the archive after all others.
void CheckDeletedLast(CmSite& site, const std::string& newest) {
    if (newest.empty()) return;
    const CmTablePtr table = site.database->Public_OpenTable(newest);
    const std::list<SmArchiveTableInfo> archives = site.database.archiveMap.GetArchivesToFreeSpace(
        table->GetStorageBank(), std::numeric_limits<std::uint64_t>::max(), CmTimeStamp(), nullptr);
    site.database->Public_CloseTable(table);
    // An archive that waits for an event is not among them.
    const auto found = std::ranges::find(archives, newest, &SmArchiveTableInfo::name);
    if (found != archives.end() && std::next(found) != archives.end())
        throw std::runtime_error("Full disks would delete new pictures before older ones");
}

// It is corrected within minutes, or only the next day. A clock without a battery begins at the same time at each
// start. The cameras' clocks are right, or as wrong as before. If the server's clock had been ahead earlier, being less
// than two days behind would be taken for a camera whose clock is ahead.
void SetServerClockBehind(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    const CmTimeStamp begin = site.now;
    const CmTimeStamp starts[] = {CmTimeStamp(), CmTimeStamp(1577836800000)};  // 1970, or when the computer was made.
    const bool hasBattery = site.Draw(2) == 0;
    const CmTimeStamp wrong =
        hasBattery ? begin - CmTimeSpan::FromDays(3 + site.Draw(30)) : CmTimeStamp(site.DrawFrom(starts));
    const CmTimeSpan pause = site.Draw(2) == 0 ? Hour * 8 : CmTimeSpan::FromMinutes(1);
    CmTimeStamp right = begin;
    site.now = wrong;
    for (int i = 0; i < 3; ++i) {
        if (!hasBattery) site.now = wrong;
        if (!hasBattery || site.Draw(4) == 0) site.RestartServer();
        site.clock.Advance(pause);
        site.now += pause;
        right += pause;
        site.Ask([&] {
            if (Exists(site, camera.name)) site.database.Split(camera.name);
        });
        const std::size_t first = camera.expected.records.size();
        const CmTimeStamp time = right + camera.clockError;
        Record(site, camera, {time, time + CmTimeSpan::FromSeconds(59)});
        for (std::size_t j = first; j < camera.expected.records.size(); ++j) camera.expected.records[j].arrival = right;
        if (site.Draw(2) == 0) CloseRecorder(site, camera);
        site.Ask([&] {
            if (Exists(site, camera.name)) CheckDeletedLast(site, site.database.Split(camera.name));
            site.database->CheckDiskUsage();
            site.database.RunTasks();
        });
    }
    camera.expected.wasServerWrong = true;
    site.now = right;
    site.Note(camera.name + (hasBattery ? "" : ", which begins at " + wrong.GetAsRFC3339String(false)));
}

void DeleteCamera(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (!camera.expected.stickers.empty() || !camera.expected.possibleStickers.empty()) return;
    CloseRecorder(site, camera);
    for (SmExpectedRecord& record : camera.expected.records)
        if (record.fate == SmFate::Kept) record.fate = SmFate::Unknown;
    bool exists = false;  // After a kill, a silent camera has no table until it is repaired.
    const bool isDone = site.Ask([&] {
        exists = Exists(site, camera.name);
        if (exists) site.database->Public_DeleteTable(camera.name, WithAllArchives);
    });
    // What lies on a missing disk comes back with it.
    camera.wasDeletedApart |= !site.AreDisksWell();
    if (exists && isDone && site.AreDisksWell())
        for (SmExpectedRecord& record : camera.expected.records) record.fate = SmFate::Deleted;
    site.Note(camera.name);
}

void AddSticker(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (camera.expected.hasSizeLimit) return;  // What is locked would push out everything else.
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const SmExpectedRecord& evidence =
        records[records.size() - 1 - static_cast<std::size_t>(site.Draw(100)) % records.size()];
    const std::string id = "case " + std::to_string(site.hour);
    const CmTimeSlice time(evidence.time.GetBegin(), evidence.time.GetBegin() + Hour * site.Draw(10));
    // After a kill, the next start sends it again.
    camera.expected.AddSticker(id, time, site.now);
    // On a missing disk, the name may still be another camera's, whose recordings are locked as well when it returns.
    if (!site.AreDisksWell() && camera.name != camera.label)
        for (SmCamera& each : site.cameras) each.expected.possibleStickers.push_back(time);
    site.hasNewStickers |= !site.Ask([&] {
        site.database->Public_CreateSticker(camera.name, {id, time.GetBegin(), time.GetEnd()});
    });
    site.Note(camera.name + " " + id + " " + time.GetAsString());
}

void RemoveSticker(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (camera.expected.stickers.empty()) return;
    const auto [id, time] = *camera.expected.stickers.begin();
    camera.expected.stickers.erase(id);
    if (!site.AreDisksWell()) camera.expected.possibleStickers.push_back(time);
    const auto remove = [&, &id = id] { site.database->Public_DeleteSticker(camera.name, id); };
    // A kill leaves open whether it was removed.
    if (!site.Ask(remove)) site.AskUntilDone([&] { NmError::Attempt(remove); });
    site.Note(camera.name + " " + id);
}

void BeginWaiting(CmSite& site, SmCamera& camera) {
    site.database->Public_BeginBufferingRecordsOfTable(camera.recorder->GetTable());
    camera.isWaiting = true;
    camera.hasMotion = false;
}

void WaitForEvent(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (camera.preBuffer.empty() || !camera.recorder) return;
    camera.isIdle = true;
    site.Ask([&] { BeginWaiting(site, camera); });
    site.Note(camera.name);
}

// The three hours before the event are kept. Older records may stay where they were written together with it.
void CommitEvent(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (!camera.isWaiting || !camera.recorder) return;
    const CmTimeStamp from = site.now + camera.clockError - Hour * 3;
    // What was recorded before the event can lie in two tables.
    if (site.Draw(2) == 0) site.Ask([&] { site.database.Split(camera.name); });
    const bool isCommitted =
        site.Ask([&] { site.database->Public_CommitRecordsOfTable(camera.recorder->GetTable(), from); });
    for (SmExpectedRecord& record : camera.expected.records) {
        if (record.fate != SmFate::Waiting) continue;
        const SmFate stored = record.time.GetBegin() >= from ? SmFate::Kept : SmFate::Unknown;
        // If the disk has refused the event, a repair can still find its records.
        const SmFate fate = isCommitted ? stored : SmFate::Unneeded;
        record.fate = camera.preBuffer == "disabled" ? SmFate::Deleted : fate;
        record.hasMotion = record.hasMotion && isCommitted;
    }
    camera.isIdle = camera.isWaiting = false;
    if (!isCommitted) CloseRecorder(site, camera);  // The table still waits.
    site.Note(camera.name);
}

void MoveCamera(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (!site.AreDisksWell()) return;
    CloseRecorder(site, camera);
    camera.disk = camera.disk == 0 ? 1 : 0;
    site.AskUntilDone([&] {
        if (Exists(site, camera.name))
            site.database->Public_MoveTableToOtherBank(camera.name, site.GetPath(site.disks.all[camera.disk]), {},
                                                       SmSignTable::No);
    });
    site.Note(camera.name);
}

// Before a disk is replaced, its recordings move to another one.
void EmptyDisk(CmSite& site) {
    if (!site.AreDisksWell()) return;
    const auto number = static_cast<std::size_t>(site.Draw(2));
    const SmDisk &disk = site.disks.all[number], &other = site.disks.all[1 - number];
    for (SmCamera& camera : site.cameras) CloseRecorder(site, camera);
    site.Ask([&] {
        site.database.RunRepairs();
        site.database->Public_MoveAllTablesToOtherBank(site.GetPath(disk), site.GetPath(other));
        site.database.RunTasks();
    });
    site.AskUntilDone([&] { site.SetLimits(disk); });
    site.Note(disk.bank);
}

void Rename(CmSite& site, SmCamera& camera, const std::string& name) {
    CloseRecorder(site, camera);
    const std::string before = std::exchange(camera.name, name);
    if (site.disks.all[camera.disk].isAway) camera.disk = camera.disk == 0 ? 1 : 0;
    site.AskUntilDone([&] {
        if (Exists(site, before)) site.database->Public_MakeTableArchiveOfOtherTable(before, camera.name);
        OpenRecorder(site, camera);
    });
    site.Note(before + " becomes " + name);
}

// The recordings on a missing disk follow when it returns, but a table that is missing itself cannot be renamed.
bool CanBeRenamed(CmSite& site, const SmCamera& camera) {
    return camera.expected.stickers.empty() &&
           (site.AreDisksWell() || (!camera.expected.hasPoorDisks && Exists(site, camera.name)));
}

void RenameCamera(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    if (CanBeRenamed(site, camera)) Rename(site, camera, camera.label + " " + std::to_string(site.hour));
}

// Their names were mixed up.
void ExchangeNames(CmSite& site) {
    SmCamera &first = site.DrawCamera(), &second = site.DrawCamera();
    // An older copy of a disk would bring the old names back.
    if (&first == &second || first.expected.hasPoorDisks) return;
    if (!CanBeRenamed(site, first) || !CanBeRenamed(site, second)) return;
    const std::string name = first.name, other = second.name;
    // Whoever plays a name goes on with it, and would see the other camera.
    ClosePlayer(site, first);
    ClosePlayer(site, second);
    Rename(site, first, "Exchanged " + std::to_string(site.hour));
    Rename(site, second, name);
    Rename(site, first, other);
}

void EncryptCamera(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    CloseRecorder(site, camera);
    const std::string password = site.Draw(2) == 0 ? "" : std::to_string(site.Draw(100));
    site.Ask([&] {
        if (Exists(site, camera.name))
            site.database->Public_EncryptTable(camera.name, {password, encryption_algorithm_t::Aes, 0});
    });
    site.Note(camera.name);
}

}  // namespace

std::vector<SmEvent> GetCameraEvents() {
    return {
        {"A table is split", 10, SplitTable},
        {"A recorder restarts", 10, RestartRecorder},
        {"A camera sends pictures again", 3, SendAgain},
        {"A camera falls silent", 1, FallSilent},
        {"A camera's clock is set", 3, SetClock},
        {"The server's clock is ahead for a moment", 1, SetServerClockAhead},
        {"The server's clock is behind for a while", 1, SetServerClockBehind},
        {"A camera is deleted with its recordings", 1, DeleteCamera},
        {"A sticker is added", 3, AddSticker},
        {"A sticker is removed", 2, RemoveSticker},
        {"A camera waits for an event", 5, WaitForEvent},
        {"An event is recorded", 5, CommitEvent},
        {"A camera moves to another disk", 1, MoveCamera},
        {"A disk is emptied", 1, EmptyDisk},
        {"A camera is renamed", 1, RenameCamera},
        {"Two cameras exchange their names", 1, ExchangeNames},
        {"A camera's recordings are encrypted", 1, EncryptCamera},
    };
}

void RecordHour(CmSite& site, SmCamera& camera) {
    if (site.hour < camera.silentUntil) return;
    for (int i = RecordsInAnHour; i > 0; --i) {
        const CmTimeStamp begin = site.now + camera.clockError - RecordInterval * i;
        Record(site, camera, {begin, begin + RecordLength});
    }
}

void RecordNewestPictures(CmSite& site, SmCamera& camera) {
    if (camera.isIdle || site.hour < camera.silentUntil) return;
    for (int i = 0; i < 3; ++i) {
        const CmTimeStamp begin = site.now + camera.clockError + CmTimeSpan::FromMinutes(i);
        CloseRecorder(site, camera);
        site.Ask([&] { OpenRecorder(site, camera); });
        if (!camera.recorder) break;
        SendPicture(
            site, camera, {begin, begin + CmTimeSpan::FromSeconds(59)}, [&]() -> auto& { return *camera.recorder; });
    }
}

bool SendPicture(CmSite& site, SmCamera& camera, const CmTimeSlice& time,
                 const std::function<CmTestRecorder&()>& getRecorder) {
    std::vector<SmExpectedRecord>& records = camera.expected.records;
    records.push_back({time, site.now});
    const std::string payload = PayloadOf(camera, records.size() - 1);
    const CmTimeStamp begin = time.GetBegin();
    CmRecord picture(SmRecordData{begin, time.GetEnd(), 0, payload.size(), payload.data()});
    CmRecord motion(SmRecordData{begin, begin, 0, 0, nullptr});
    const bool hasMotion = site.Draw(4) == 0;
    records.back().sawMotion = hasMotion;
    const std::string columns[] = {MediaColumnName, MotionColumnName};
    const SmRecordToWrite batch[] = {{&picture}, {&motion, hasMotion}};
    // Like any recorder, it tells when motion begins and ends.
    const std::size_t count = hasMotion != camera.hasMotion ? 2 : 1;
    const bool isAcknowledged = site.Ask([&] { getRecorder().Write({columns, count}, {batch, count}); });
    camera.hasMotion = hasMotion;  // A new recorder has reset it.
    // Of two pictures of one time that wait for an event, one is kept.
    const auto repeated =
        std::count_if(records.end() - std::min<std::ptrdiff_t>(std::ssize(records), 20), records.end(),
                      [&](const SmExpectedRecord& record) {
                          return record.time.GetBegin() < time.GetEnd() && time.GetBegin() < record.time.GetEnd();
                      });
    if (camera.isIdle && (!isAcknowledged || repeated > 1)) records.back().fate = SmFate::Unneeded;
    if (!isAcknowledged) return false;
    camera.hasSettings = true;
    if (records.back().fate != SmFate::Unneeded)
        records.back().fate = camera.isWaiting ? SmFate::Waiting : SmFate::Kept;
    records.back().hasMotion = hasMotion;
    return true;
}

bool FindTable(CmSite& site, SmCamera& camera) {
    for (std::size_t disk = 0; disk < site.disks.all.size(); ++disk) {
        const std::list<std::string> names =
            site.database->Public_ListTableNames(site.GetPath(site.disks.all[disk]), SmArchives::Exclude);
        if (std::find(names.begin(), names.end(), camera.name) == names.end()) continue;
        camera.disk = disk;
        return true;
    }
    return false;
}

void OpenRecorder(CmSite& site, SmCamera& camera) {
    camera.hasSettings = FindTable(site, camera) && camera.hasSettings;
    camera.recorder =
        std::make_unique<CmTestRecorder>(*site.database, camera.name, site.GetPath(site.disks.all[camera.disk]));
    if (!camera.hasSettings && !camera.preBuffer.empty())
        site.database.ConfigureTable(
            camera.name, "<prebuffer_mode>" + camera.preBuffer + "</prebuffer_mode><buffered_millisecs_to_keep>" +
                             std::to_string((Hour * 4).GetMilliseconds()) + "</buffered_millisecs_to_keep>");
    if (camera.isIdle) BeginWaiting(site, camera);
}

// Records that wait for an event may be dropped. Closing stores all others.
void CloseRecorder(CmSite& site, SmCamera& camera) {
    std::vector<SmExpectedRecord>& records = camera.expected.records;
    camera.recorder.reset();
    camera.isWaiting = camera.hasMotion = false;
    const bool isStored = !site.disks.IsServerDown() && !site.disks.faults.HasFailed();
    // An event that follows soon can still need them.
    const SmFate dropped = camera.preBuffer == "disabled" ? SmFate::Deleted : SmFate::Unneeded;
    for (SmExpectedRecord& record : records) {
        if (record.fate == SmFate::Waiting) record.fate = dropped;
        // Otherwise only some columns may have been dropped.
        if (record.fate == SmFate::Unneeded) record.hasMotion = record.hasMotion && isStored;
    }
    // What a failing disk has not stored by now, a power cut can take until the table has been repaired.
    if (site.disks.power && !isStored)
        for (std::size_t i = camera.firstAtRisk; i < records.size(); ++i) {
            if (records[i].fate == SmFate::Kept) records[i].fate = SmFate::Unknown;
            records[i].hasMotion = false;
        }
    if (isStored || site.disks.IsServerDown()) camera.firstAtRisk = records.size();
}

std::size_t Identify(const SmCamera& camera, const std::string& payload) {
    const std::size_t label = std::min(payload.find(camera.label), payload.size());
    const std::size_t number = std::strtoul(payload.c_str() + label + camera.label.size(), nullptr, 10);
    if (number >= camera.expected.records.size() || payload != PayloadOf(camera, number))
        throw std::runtime_error(camera.name + " has a damaged record");
    return number;
}

}  // namespace NmSimulation
