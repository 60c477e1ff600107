#include "Database/Simulation/Clients.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "Database/Simulation/Site.h"

namespace NmSimulation {

using namespace NmDatabase;
using NmError::CmError;

namespace {

using CmCursor = NmInterface::ImTableReadCursor;
enum class SmDirection { Forward, Backward };

[[noreturn]] void Complain(const SmCamera& camera, const std::string& brokenPromise) {
    throw std::runtime_error(camera.name + " " + brokenPromise);
}

// Returns the number of the record at the cursor.
std::size_t Read(const SmCamera& camera, CmCursor& cursor) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const CmColumnId columns[] = {cursor.GetColumnId(MediaColumnName), cursor.GetColumnId(MotionColumnName),
                                  cursor.GetColumnId(CommitSequenceColumnName)};
    SmRecordRequest requests[std::size(columns)];
    cursor.GetRecords(columns, requests);
    const auto payload = requests[0].record->GetPayload();
    const std::size_t number = Identify(camera, {payload.begin(), payload.end()});
    if (requests[0].record->GetTimeSlice() != records[number].time)
        Complain(camera, "has record " + std::to_string(number) + " at a wrong time");
    if (records[number].hasMotion && !requests[1].record)
        Complain(camera, "lacks the motion of record " + std::to_string(number));
    if (!requests[2].record) Complain(camera, "has record " + std::to_string(number) + " in no sequence");
    return number;
}

// Returns the numbers of the records in the order in which they are played.
std::vector<int> Play(const SmCamera& camera, CmCursor& cursor, SmDirection direction) {
    const CmColumnId media = cursor.GetColumnId(MediaColumnName);
    const bool forward = direction == SmDirection::Forward;
    std::vector<int> numbers;
    for (bool more = forward ? cursor.MoveFirst(media) : cursor.MoveLast(media); more;
         more = forward ? cursor.MoveNext(media) : cursor.MovePrevious(media)) {
        numbers.push_back(static_cast<int>(Read(camera, cursor)));
        if (numbers.size() > 2 * camera.expected.records.size()) Complain(camera, "is played without end");
    }
    return numbers;
}

// A search for the time of a record finds it, or another one of that time.
void Search(CmSite& site, const SmCamera& camera, CmCursor& cursor) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    const CmColumnId media = cursor.GetColumnId(MediaColumnName);
    for (std::size_t i = records.size() - std::min<std::size_t>(records.size(), 100); i < records.size(); i += 10) {
        const CmTimeStamp time = records[i].time.GetBegin();
        if (site.disks.IsAnyAway() || !camera.expected.MustExist(records[i], site.now)) continue;
        if (!cursor.MoveTo(media, time, SmMoveMode::Nearest) || !cursor.GetTimeSlice(media).Contains(time))
            Complain(camera, "has record " + std::to_string(i) + ", but a search doesn't find its time");
    }
}

// --- Events ---

void PlayCamera(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    ClosePlayer(site, camera);
    site.Ask([&] {
        SmPlayer& player = camera.player;
        player.table = site.database->Public_OpenTableToPlay(camera.name);
        player.cursor = site.database->Public_OpenArchiveTableReadCursor(*player.table);
        const CmColumnId media = player.cursor->GetColumnId(MediaColumnName);
        if (player.cursor->MoveTo(media, site.now - Hour * site.Draw(100), SmMoveMode::Nearest))
            Read(camera, *player.cursor);
    });
    site.Note(camera.name);
}

}  // namespace

std::vector<SmEvent> GetClientEvents() { return {{"Somebody plays a camera", 5, PlayCamera}}; }

void GoOnWatching(CmSite& site, SmCamera& camera) {
    constexpr int steps = 5;
    const SmPlayer& player = camera.player;
    if (!player.table) return;
    try {
        const CmColumnId media = player.cursor->GetColumnId(MediaColumnName);
        for (int i = 0; i < steps && player.cursor->MoveNext(media); ++i) Read(camera, *player.cursor);
    } catch (const CmError&) {
        // It connects again if the camera was deleted or moved, or is on a missing disk.
        if (player.table->IsActive() && !site.disks.IsAnyAway() && !site.disks.IsServerDown()) throw;
        ClosePlayer(site, camera);
    }
}

void ClosePlayer(CmSite& site, SmCamera& camera) {
    const SmPlayer player = std::exchange(camera.player, {});
    if (player.cursor != nullptr)
        NmError::Attempt([&] { site.database->Public_CloseTableReadCursor(*player.table, player.cursor); });
    if (player.table) site.database->Public_CloseTable(player.table);
}

void Compare(CmSite& site, SmCamera& camera) {
    CmTablePtr table;
    CmCursor* cursor = nullptr;
    std::vector<int> played, backward;
    if (site.database->Public_TableExists(camera.name, SmArchives::Exclude)) {
        table = site.database->Public_OpenTable(camera.name);
        cursor = site.database->Public_OpenArchiveTableReadCursor(*table);
        played = Play(camera, *cursor, SmDirection::Forward);
        backward = Play(camera, *cursor, SmDirection::Backward);
    }
    const SmVisible visible = site.disks.IsAnyAway() ? SmVisible::Some : SmVisible::All;
    const std::string brokenPromise = camera.expected.Compare(played, site.now, visible);
    if (!brokenPromise.empty()) Complain(camera, brokenPromise);
    if (table) {
        Search(site, camera, *cursor);
        site.database->Public_CloseTableReadCursor(*table, cursor);
        site.database->Public_CloseTable(table);
    }
    std::reverse(backward.begin(), backward.end());
    if (played != backward) Complain(camera, "is played differently backward");
}

}  // namespace NmSimulation
