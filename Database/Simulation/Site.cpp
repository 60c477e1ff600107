#include "Database/Simulation/Site.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

namespace NmSimulation {

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
namespace fs = std::filesystem;

namespace {

constexpr CmTimeSpan Hour = CmTimeSpan::FromMinutes(60);
constexpr int RecordsInAnHour = 3;
constexpr CmTimeSpan RecordLength = CmTimeSpan::FromMinutes(60 / RecordsInAnHour);
constexpr std::uint16_t Everything =
    SmSelectTables::Table | SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks;

// The payloads have different sizes, and each says whose it is.
std::string PayloadOf(const SmCamera& camera, std::size_t number) {
    return camera.label + " " + std::to_string(number) + std::string(number * 7919 % 1000, '.');
}

}  // namespace

const std::vector<CmSite::SmEvent> CmSite::Events = {
    {"A table is split", 10, &CmSite::SplitTable},
    {"A recorder restarts", 10, &CmSite::RestartRecorder},
    {"The server restarts", 2, &CmSite::RestartServer},
    {"The server will be killed", 5, &CmSite::KillServerSoon},
    {"The power will fail", 3, &CmSite::CutPowerSoon},
    {"A camera's clock is set", 3, &CmSite::SetCameraClock},
    {"A camera is deleted with its recordings", 1, &CmSite::DeleteCamera},
    {"A sticker is added", 3, &CmSite::AddSticker},
    {"A sticker is removed", 2, &CmSite::RemoveSticker},
    {"A disk is taken out", 1, &CmSite::TakeOutDisk},
    {"The missing disk returns", 2, &CmSite::ReturnDisk},
    {"A camera waits for an event", 5, &CmSite::WaitForEvent},
    {"An event is recorded", 5, &CmSite::CommitEvent},
    {"A camera moves to another disk", 1, &CmSite::MoveCamera},
    {"A camera is renamed", 1, &CmSite::RenameCamera},
    {"A camera's recordings are encrypted", 1, &CmSite::EncryptCamera},
    {"Somebody plays a camera", 5, &CmSite::PlayCamera},
};

CmSite::CmSite(std::uint64_t seed) : mRandom(seed) {
    mDatabase.configuration.tableSplit.maxTime = SplitLength;
    mCameras.push_back({"Gate", 0, ""});
    mCameras.push_back({"Door", 1, ""});
    mCameras.push_back({"Yard", 0, "memory"});
    mCameras.push_back({"Roof", 1, "disk"});
    mClock.SetWallTime(mNow);
    for (const SmDisk& disk : mDisks) fs::create_directories(GetPath(disk));
    StartServer();
    const bool hasArchive = Draw(2) == 0;
    const std::string link = mDatabase.LinkTo("archive", "<minimum_millisecs_between_records>" +
                                                             std::to_string(ThinningStep.GetMilliseconds()) +
                                                             "</minimum_millisecs_between_records>");
    for (const SmDisk& disk : mDisks) {
        const bool isSource = hasArchive && disk.bank != "archive";
        mDatabase.Configure(disk.bank, "<max_minutes>" +
                                           std::to_string((isSource ? ThinningAge : MaxAge).GetMinutes()) +
                                           "</max_minutes>" + (isSource ? link : ""));
    }
    for (SmCamera& camera : mCameras) camera.expected.isThinned = hasArchive;
}

std::string CmSite::LiveFor(int days) {
    constexpr std::size_t shownEvents = 30;
    try {
        for (int hour = 1; hour <= days * 24; ++hour) {
            mClock.Advance(Hour);
            mClock.SetWallTime(mNow += Hour);
            for (SmCamera& camera : mCameras) RecordHour(camera);
            RunBackgroundTasks();
            if (IsServerDown()) RestartServer();
            HappenAtRandom();
            for (SmCamera& camera : mCameras) Watch(camera);
            if (IsServerDown()) RestartServer();
            if (hour % 24 == 0) Compare();
        }
        return {};
    } catch (const CmError& error) {
        Note("A request failed: " + error.GetDescription());
    } catch (const std::runtime_error& brokenPromise) {
        Note(brokenPromise.what());
    }
    std::string report;
    for (std::size_t i = mDiary.size() - std::min(mDiary.size(), shownEvents); i < mDiary.size(); ++i)
        report += mDiary[i] + "\n";
    return report;
}

// --- Each hour ---

void CmSite::RecordHour(SmCamera& camera) {
    for (int i = RecordsInAnHour; i > 0; --i) {
        const CmTimeStamp begin = mNow + camera.clockError - RecordLength * i;
        Record(camera, {begin, begin + RecordLength});
    }
}

// Like any recorder, it opens the table again where the time goes back, and continues on another disk if its own is
// away.
void CmSite::Record(SmCamera& camera, const CmTimeSlice& time) {
    std::vector<SmExpectedRecord>& records = camera.expected.records;
    if (!records.empty() && time.GetBegin() < records.back().time.GetEnd()) CloseRecorder(camera);
    if (mDisks[camera.disk].isAway) {
        CloseRecorder(camera);
        camera.disk = 1 - camera.disk;
    }
    records.push_back({time, mNow});
    const std::string payload = PayloadOf(camera, records.size() - 1);
    const CmTimeStamp begin = time.GetBegin();
    CmRecord picture(SmRecordData{begin, time.GetEnd(), 0, payload.size(), payload.data()});
    CmRecord motion(SmRecordData{begin, begin, 0, 0, nullptr});
    const bool hasMotion = Draw(4) == 0;
    const std::string columns[] = {MediaColumnName, MotionColumnName};
    const SmRecordToWrite batch[] = {{&picture}, {&motion, hasMotion}};
    const bool isAcknowledged = Ask([&] {
        if (!camera.recorder) OpenRecorder(camera);
        camera.recorder->Write(columns, batch);
    });
    if (!isAcknowledged) return;
    camera.hasSettings = true;
    records.back().fate = camera.isWaiting ? SmFate::Waiting : SmFate::Kept;
    records.back().hasMotion = hasMotion;
}

void CmSite::Watch(SmCamera& camera) {
    constexpr int steps = 5;
    const SmPlayer& player = camera.player;
    if (!player.table) return;
    try {
        const CmColumnId media = player.cursor->GetColumnId(MediaColumnName);
        for (int i = 0; i < steps && player.cursor->MoveNext(media); ++i) Read(camera, *player.cursor);
    } catch (const CmError&) {
        // It connects again if the camera was deleted or moved, or is on a missing disk.
        if (player.table->IsActive() && !IsAnyDiskAway() && !IsServerDown()) throw;
        ClosePlayer(camera);
    }
}

void CmSite::HappenAtRandom() {
    int weights = 0;
    for (const SmEvent& event : Events) weights += event.weight;
    int drawn = Draw(weights);
    auto event = Events.begin();
    while (drawn >= event->weight) drawn -= event++->weight;
    Note(event->name);
    (this->*event->happen)();
}

void CmSite::RunBackgroundTasks() {
    Ask([&] {
        mDatabase->OpenMonitoredBanks(mDatabase.repairInfo);
        if (Draw(3) == 0) mDatabase.RunRepairs();
        mDatabase->CheckDiskUsage();
        mDatabase.RunTasks();
    });
}

void CmSite::FinishBackgroundTasks() {
    AskUntilDone([&] {
        mDatabase->OpenMonitoredBanks(mDatabase.repairInfo);
        mDatabase.RunRepairs();
        for (int turn = 0; turn < 3; ++turn) {
            mDatabase->CheckDiskUsage();
            mDatabase.RunTasks();
        }
    });
}

// --- At random ---

void CmSite::SplitTable() {
    const SmCamera& camera = DrawCamera();
    Ask([&] {
        if (mDatabase->Public_TableExists(camera.name, SmArchives::Exclude)) mDatabase.Split(camera.name);
    });
}

void CmSite::RestartRecorder() { CloseRecorder(DrawCamera()); }

void CmSite::RestartServer() {
    StopServer();
    StartServer();
}

void CmSite::KillServerSoon() { mFiles.FailAt(1 + Draw(3000)); }

void CmSite::CutPowerSoon() {
    using SmLoss = CmPowerCut::SmLoss;
    constexpr SmLoss losses[] = {SmLoss::Everything, SmLoss::ContentsOnly, SmLoss::NamesOnly};
    StopServer();
    mPower.emplace(mDatabase.folder.GetPath(), 1 + Draw(3000), losses[Draw(std::size(losses))]);
    StartServer();
}

// A clock without a battery says 1970 after a loss of power.
void CmSite::SetCameraClock() {
    SmCamera& camera = DrawCamera();
    const CmTimeSpan errors[] = {{}, {}, CmTimeSpan::FromSeconds(-3), Hour * -1, Hour * 30, CmTimeStamp() - mNow};
    camera.clockError = errors[Draw(std::size(errors))];
    Note(camera.name + " is wrong by " + std::to_string(camera.clockError.GetSeconds()) + " s");
}

void CmSite::DeleteCamera() {
    SmCamera& camera = DrawCamera();
    if (!camera.expected.stickers.empty()) return;
    CloseRecorder(camera);
    for (SmExpectedRecord& record : camera.expected.records)
        if (record.fate == SmFate::Kept) record.fate = SmFate::Unknown;
    const bool isDeleted = Ask([&] {
        if (mDatabase->Public_TableExists(camera.name, SmArchives::Exclude))
            mDatabase->Public_DeleteTable(camera.name, Everything);
    });
    // What lies on a missing disk comes back with it.
    if (isDeleted && !IsAnyDiskAway())
        for (SmExpectedRecord& record : camera.expected.records) record.fate = SmFate::Deleted;
    Note(camera.name);
}

void CmSite::AddSticker() {
    SmCamera& camera = DrawCamera();
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const SmExpectedRecord& evidence =
        records[records.size() - 1 - static_cast<std::size_t>(Draw(100)) % records.size()];
    const std::string id = "case " + std::to_string(mDiary.size());
    const CmTimeSlice time(evidence.time.GetBegin(), evidence.time.GetBegin() + Hour * Draw(10));
    if (Ask([&] { mDatabase->Public_CreateSticker(camera.name, {id, time.GetBegin(), time.GetEnd()}); }))
        camera.expected.AddSticker(id, time, mNow);
    Note(camera.name + " " + id + " " + time.GetAsString());
}

void CmSite::RemoveSticker() {
    SmCamera& camera = DrawCamera();
    if (camera.expected.stickers.empty()) return;
    const std::string id = camera.expected.stickers.begin()->first;
    camera.expected.stickers.erase(id);
    Ask([&] { mDatabase->Public_DeleteSticker(camera.name, id); });
    Note(camera.name + " " + id);
}

// The disk's folder gives way to an empty mount point.
void CmSite::TakeOutDisk() {
    if (IsAnyDiskAway() || mPower) return;
    SmDisk& disk = mDisks[static_cast<std::size_t>(Draw(static_cast<int>(mDisks.size())))];
    fs::rename(GetPath(disk), GetPath(disk) + ".away");
    disk.isAway = true;
    for (SmCamera& camera : mCameras)
        if (&mDisks[camera.disk] == &disk) CloseRecorder(camera);
    mDatabase->Public_CheckBankAvailability();
    Note(disk.bank);
}

void CmSite::ReturnDisk() {
    for (SmDisk& disk : mDisks) {
        if (!disk.isAway) continue;
        if (fs::exists(GetPath(disk))) throw std::runtime_error("Something was written in place of the missing disk");
        fs::rename(GetPath(disk) + ".away", GetPath(disk));
        disk.isAway = false;
        if (!disk.isKnown) RestartServer();
    }
}

void CmSite::WaitForEvent() {
    SmCamera& camera = DrawCamera();
    if (camera.preBuffer.empty() || !camera.recorder) return;
    camera.isWaiting = Ask([&] { mDatabase->Public_BeginBufferingRecordsOfTable(camera.recorder->GetTable()); });
    Note(camera.name);
}

// The hour before the event is kept. Older records may stay where they were written together with it.
void CmSite::CommitEvent() {
    SmCamera& camera = DrawCamera();
    if (!camera.isWaiting) return;
    const CmTimeStamp from = mNow + camera.clockError - Hour;
    const bool isCommitted = Ask([&] { mDatabase->Public_CommitRecordsOfTable(camera.recorder->GetTable(), from); });
    for (SmExpectedRecord& record : camera.expected.records)
        if (record.fate == SmFate::Waiting) {
            record.fate = isCommitted && record.time.GetBegin() >= from ? SmFate::Kept : SmFate::Unknown;
            record.hasMotion = record.hasMotion && isCommitted;
        }
    camera.isWaiting = false;
    Note(camera.name);
}

void CmSite::MoveCamera() {
    SmCamera& camera = DrawCamera();
    if (IsAnyDiskAway()) return;
    CloseRecorder(camera);
    camera.disk = 1 - camera.disk;
    AskUntilDone([&] {
        if (mDatabase->Public_TableExists(camera.name, SmArchives::Exclude))
            mDatabase->Public_MoveTableToOtherBank(camera.name, GetPath(mDisks[camera.disk]), {}, SmSignTable::No);
    });
    Note(camera.name);
}

void CmSite::RenameCamera() {
    SmCamera& camera = DrawCamera();
    if (IsAnyDiskAway() || !camera.expected.stickers.empty()) return;
    CloseRecorder(camera);
    const std::string before = std::exchange(camera.name, camera.label + " " + std::to_string(mDiary.size()));
    AskUntilDone([&] {
        if (mDatabase->Public_TableExists(before, SmArchives::Exclude))
            mDatabase->Public_MakeTableArchiveOfOtherTable(before, camera.name);
        OpenRecorder(camera);
    });
    Note(camera.name);
}

void CmSite::EncryptCamera() {
    SmCamera& camera = DrawCamera();
    CloseRecorder(camera);
    const std::string password = Draw(2) == 0 ? "" : std::to_string(Draw(100));
    Ask([&] {
        if (mDatabase->Public_TableExists(camera.name, SmArchives::Exclude))
            mDatabase->Public_EncryptTable(camera.name, {password, encryption_algorithm_t::Aes, 0});
    });
    Note(camera.name);
}

void CmSite::PlayCamera() {
    SmCamera& camera = DrawCamera();
    ClosePlayer(camera);
    Ask([&] {
        camera.player.table = mDatabase->Public_OpenTableToPlay(camera.name);
        camera.player.cursor = mDatabase->Public_OpenArchiveTableReadCursor(*camera.player.table);
        const CmColumnId media = camera.player.cursor->GetColumnId(MediaColumnName);
        const CmTimeStamp time = mNow - Hour * Draw(100);
        if (camera.player.cursor->MoveTo(media, time, SmMoveMode::Nearest)) Read(camera, *camera.player.cursor);
    });
    Note(camera.name);
}

// --- Each day ---

void CmSite::Compare() {
    // Until its recorder comes back, a table that was created during a kill can lack columns.
    for (SmCamera& camera : mCameras)
        if (!camera.recorder && !mDisks[camera.disk].isAway) AskUntilDone([&] { OpenRecorder(camera); });
    FinishBackgroundTasks();
    for (SmCamera& camera : mCameras) Compare(camera);
}

void CmSite::Compare(SmCamera& camera) {
    CmTablePtr table;
    CmCursor* cursor = nullptr;
    std::vector<int> played, backward;
    if (mDatabase->Public_TableExists(camera.name, SmArchives::Exclude)) {
        table = mDatabase->Public_OpenTable(camera.name);
        cursor = mDatabase->Public_OpenArchiveTableReadCursor(*table);
        played = Play(camera, *cursor, SmDirection::Forward);
        backward = Play(camera, *cursor, SmDirection::Backward);
    }
    const std::string brokenPromise =
        camera.expected.Compare(played, mNow, IsAnyDiskAway() ? SmDisks::SomeAway : SmDisks::AllThere);
    if (!brokenPromise.empty()) throw std::runtime_error(camera.name + ": " + brokenPromise);
    if (table) {
        Search(camera, *cursor);
        mDatabase->Public_CloseTableReadCursor(*table, cursor);
        mDatabase->Public_CloseTable(table);
    }
    std::reverse(backward.begin(), backward.end());
    if (played != backward) throw std::runtime_error(camera.name + " is played differently backward");
}

std::size_t CmSite::Read(const SmCamera& camera, CmCursor& cursor) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const CmColumnId columns[] = {cursor.GetColumnId(MediaColumnName), cursor.GetColumnId(MotionColumnName),
                                  cursor.GetColumnId(CommitSequenceColumnName)};
    SmRecordRequest requests[std::size(columns)];
    cursor.GetRecords(columns, requests);
    const auto payload = requests[0].record->GetPayload();
    const std::string text(payload.begin(), payload.end());
    const auto number = std::strtoul(text.c_str() + camera.label.size(), nullptr, 10);
    if (number >= records.size() || text != PayloadOf(camera, number) ||
        requests[0].record->GetBeginTime() != records[number].time.GetBegin())
        throw std::runtime_error(camera.name + " has a damaged record " + text);
    if (records[number].hasMotion && !requests[1].record)
        throw std::runtime_error(camera.name + " lacks the motion of record " + std::to_string(number));
    if (!requests[2].record)
        throw std::runtime_error(camera.name + " has record " + std::to_string(number) + " in no sequence");
    return number;
}

std::vector<int> CmSite::Play(const SmCamera& camera, CmCursor& cursor, SmDirection direction) {
    const CmColumnId media = cursor.GetColumnId(MediaColumnName);
    const bool forward = direction == SmDirection::Forward;
    std::vector<int> numbers;
    for (bool more = forward ? cursor.MoveFirst(media) : cursor.MoveLast(media); more;
         more = forward ? cursor.MoveNext(media) : cursor.MovePrevious(media)) {
        numbers.push_back(static_cast<int>(Read(camera, cursor)));
        if (numbers.size() > 2 * camera.expected.records.size())
            throw std::runtime_error(camera.name + " is played without end");
    }
    return numbers;
}

// A search for the time of a record finds it, or another one of that time.
void CmSite::Search(const SmCamera& camera, CmCursor& cursor) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const CmColumnId media = cursor.GetColumnId(MediaColumnName);
    for (std::size_t i = records.size() - std::min<std::size_t>(records.size(), 100); i < records.size(); i += 10) {
        const CmTimeStamp time = records[i].time.GetBegin();
        if (records[i].fate != SmFate::Kept || IsAnyDiskAway() || camera.expected.isThinned) continue;
        if (!cursor.MoveTo(media, time, SmMoveMode::Nearest) || !cursor.GetTimeSlice(media).Contains(time))
            throw std::runtime_error(camera.name + ": a search doesn't find the time of record " + std::to_string(i));
    }
}

// --- The server ---

template <class Request>
bool CmSite::Ask(const Request& request) {
    if (IsServerDown()) return false;
    mClock.SetWallTime(mNow);  // Pauses between retries have moved it.
    try {
        request();
    } catch (const CmError&) {
        if (!IsServerDown()) throw;
    }
    return !IsServerDown();
}

template <class Request>
void CmSite::AskUntilDone(const Request& request) {
    while (!Ask(request)) RestartServer();
}

void CmSite::ClosePlayer(SmCamera& camera) {
    const SmPlayer player = std::exchange(camera.player, {});
    if (player.cursor != nullptr)
        NmError::Attempt([&] { mDatabase->Public_CloseTableReadCursor(*player.table, player.cursor); });
    if (player.table) mDatabase->Public_CloseTable(player.table);
}

void CmSite::OpenRecorder(SmCamera& camera) {
    bool exists = false;
    for (std::size_t disk = 0; disk < mDisks.size(); ++disk)
        for (const std::string& name : mDatabase->Public_ListTableNames(GetPath(mDisks[disk]), SmArchives::Exclude)) {
            if (name != camera.name) continue;
            exists = true;
            camera.disk = disk;  // It can have returned with its disk.
        }
    camera.hasSettings = camera.hasSettings && exists;
    camera.recorder = std::make_unique<CmTestRecorder>(*mDatabase, camera.name, GetPath(mDisks[camera.disk]));
    if (!camera.hasSettings && !camera.preBuffer.empty())
        mDatabase.ConfigureTable(
            camera.name, "<prebuffer_mode>" + camera.preBuffer + "</prebuffer_mode><buffered_millisecs_to_keep>" +
                             std::to_string((Hour * 4).GetMilliseconds()) + "</buffered_millisecs_to_keep>");
}

// Drops the records that wait for an event. Closing stores all others.
void CmSite::CloseRecorder(SmCamera& camera) {
    std::vector<SmExpectedRecord>& records = camera.expected.records;
    // While somebody has the table open, it keeps waiting for an event.
    if (std::exchange(camera.isWaiting, false)) ClosePlayer(camera);
    camera.recorder.reset();
    // A split can have taken a part of a pre-buffer on disk, which a later event may need.
    const SmFate dropped = camera.preBuffer == "disk" ? SmFate::Unneeded
                           : IsServerDown()           ? SmFate::Unknown
                                                      : SmFate::Deleted;
    for (SmExpectedRecord& record : records)
        if (record.fate == SmFate::Waiting) record.fate = dropped;
    if (mPower && IsServerDown())
        for (std::size_t i = camera.firstAtRisk; i < records.size(); ++i) {
            if (records[i].fate == SmFate::Kept) records[i].fate = SmFate::Unknown;
            records[i].hasMotion = false;
        }
    camera.firstAtRisk = records.size();
}

// A kill may strike during the start, too.
void CmSite::StartServer() {
    std::vector<std::string> banks;
    CmStickerList stickers;
    for (SmDisk& disk : mDisks) {
        disk.isKnown = !disk.isAway;
        if (disk.isKnown) banks.push_back(GetPath(disk));
    }
    for (const SmCamera& camera : mCameras)
        for (const auto& [id, time] : camera.expected.stickers)
            stickers.push_back({camera.name, {id, time.GetBegin(), time.GetEnd()}});
    while (!Ask([&] {
        mDatabase.Start({});
        mDatabase->AddConfiguredBanks(banks);
        mDatabase->Public_SetStickers(stickers);
    }))
        StopServer();
}

void CmSite::StopServer() {
    for (SmCamera& camera : mCameras) ClosePlayer(camera), CloseRecorder(camera);
    mDatabase.Stop();
    mPower.reset();
    if (IsServerDown()) mFiles.FailAt(CmFaultyFiles::Never);
}

bool CmSite::IsAnyDiskAway() const {
    return std::any_of(mDisks.begin(), mDisks.end(), [](const SmDisk& disk) { return disk.isAway; });
}

void CmSite::Note(const std::string& event) { mDiary.push_back(mNow.GetAsRFC3339String(false) + "  " + event); }

}  // namespace NmSimulation
