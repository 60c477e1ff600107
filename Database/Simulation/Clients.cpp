/*
 * Acts as the clients of the simulated site and checks what they are shown against each camera's
 * expected records. Read ties a payload back to its expected record, Play walks a column in either
 * direction, and the checks build on these two, with Complain ending them by an exception. A
 * lasting player lives in camera.player: Connect fills it, GoOnWatching moves it on and
 * ClosePlayer empties it, so it must be closed before the next Connect. Compare, PlayAll and
 * SearchCamera leave that player alone and open a table and cursors of their own.
 */
#include "Database/Simulation/Clients.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <stdexcept>
#include <utility>

#include "Database/Simulation/Site.h"

namespace NmSimulation {

using namespace NmDatabase;
using NmError::CmError;

namespace {

using CmCursor = NmInterface::ImTableReadCursor;
enum class SmDirection { Forward, Backward };

// The camera's name becomes the subject of the message, so `brokenPromise` has to start with a
// verb, as in "lacks the motion of record 7".
[[noreturn]] void Complain(const SmCamera& camera, const std::string& brokenPromise) {
    throw std::runtime_error(camera.name + " " + brokenPromise);
}

// Returns the number of the record at the cursor.
std::size_t Read(const SmCamera& camera, CmCursor& cursor) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    // The order here fixes the indexes below: 0 is the picture, 1 the motion and 2 the commit
    // sequence.
    const CmColumnId columns[] = {cursor.GetColumnId(MediaColumnName), cursor.GetColumnId(MotionColumnName),
                                  cursor.GetColumnId(CommitSequenceColumnName)};
    SmRecordRequest requests[std::size(columns)];
    cursor.GetRecords(columns, requests);
    const auto payload = requests[0].record->GetPayload();
    // The number is used as an index into `records` without another check, so this relies on
    // Identify to throw for a payload that isn't the camera's.
    const std::size_t number = Identify(camera, {payload.begin(), payload.end()});
    if (requests[0].record->GetTimeSlice() != records[number].time)
        Complain(camera, "has record " + std::to_string(number) + " at a wrong time");
    // If a disk fails while a table drops what was not needed, the pictures alone can stay.
    const bool mayLackMotion = camera.expected.hasPoorDisks && records[number].fate == SmFate::Unneeded;
    // Only missing motion is a complaint here. Motion that is there without a reason is found by
    // CompareMotion.
    if (records[number].hasMotion && !mayLackMotion && !requests[1].record)
        Complain(camera, "lacks the motion of record " + std::to_string(number));
    // What was dropped before an event, or not acknowledged, may belong to nothing that was recorded.
    if (!requests[2].record && records[number].fate == SmFate::Kept)
        Complain(camera, "has record " + std::to_string(number) + " in no sequence");
    return number;
}

// Calls `visit` at each record of the column.
void Play(const SmCamera& camera, CmCursor& cursor, const char* column, SmDirection direction,
          const std::function<void(CmColumnId)>& visit) {
    const CmColumnId id = cursor.GetColumnId(column);
    const bool forward = direction == SmDirection::Forward;
    std::size_t count = 0;
    // MoveFirst or MoveLast returns false if the column has nothing to play, and then `visit` is
    // never called.
    for (bool more = forward ? cursor.MoveFirst(id) : cursor.MoveLast(id); more;
         more = forward ? cursor.MoveNext(id) : cursor.MovePrevious(id)) {
        // A cursor that goes round in circles would keep this loop running forever. With 100
        // expected records, step 201 complains. With none, the first step does. The limit counts
        // expected pictures for the other columns, too.
        if (++count > 2 * camera.expected.records.size()) Complain(camera, "is played without end");
        visit(id);
    }
}

// Returns the numbers of the pictures in the order in which they are played.
std::vector<int> PlayPictures(const SmCamera& camera, CmCursor& cursor) {
    std::vector<int> numbers, backward;
    // Makes a visitor that checks each record with Read and appends its number to the given
    // vector, which must outlive the visitor.
    const auto readInto = [&](std::vector<int>& played) {
        return [&](CmColumnId) { played.push_back(static_cast<int>(Read(camera, cursor))); };
    };
    Play(camera, cursor, MediaColumnName, SmDirection::Forward, readInto(numbers));
    Play(camera, cursor, MediaColumnName, SmDirection::Backward, readInto(backward));
    std::reverse(backward.begin(), backward.end());
    // If 3, 4, 5 are played forward, the way back gives 5, 4, 3, which is equal after the
    // reversal. A record that is skipped or repeated in one direction only shows up here.
    if (numbers != backward) Complain(camera, "is played differently backward");
    return numbers;
}

// Returns the time slices of a column in playing order, without looking at payloads. As with the
// pictures, both directions must agree. Compare drops the result for the commit sequences, because
// there this agreement is all it wants.
std::vector<CmTimeSlice> PlayPeriods(const SmCamera& camera, CmCursor& cursor, const char* column) {
    std::vector<CmTimeSlice> periods, backward;
    Play(camera, cursor, column, SmDirection::Forward,
         [&](CmColumnId id) { periods.push_back(cursor.GetTimeSlice(id)); });
    Play(camera, cursor, column, SmDirection::Backward,
         [&](CmColumnId id) { backward.push_back(cursor.GetTimeSlice(id)); });
    std::reverse(backward.begin(), backward.end());
    if (periods != backward) Complain(camera, std::string("has other periods backward in ") + column);
    return periods;
}

// Each period of motion has a picture with motion. From there, a client goes on to the next period.
void CompareMotion(const SmCamera& camera, const std::vector<int>& played, CmCursor& cursor) {
    // The first part of a period may have been deleted with an archive, and a clock that jumps during motion leaves a
    // period of a millisecond.
    constexpr CmTimeSpan rest = CmTimeSpan::FromMilliseconds(1);
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    std::vector<CmTimeSlice> periods = PlayPeriods(camera, cursor, MotionColumnName);
    for (const CmTimeSlice& period : periods)
        if (period.GetEnd() > period.GetBegin() + rest &&
            std::none_of(records.begin(), records.end(), [&](const SmExpectedRecord& record) {
                // One picture that saw motion and overlaps the period is enough. The period may be
                // longer than that picture.
                return record.sawMotion && record.time.Overlaps(period);
            }))
            Complain(camera, "has motion that nobody saw at " + period.GetAsString());

    const CmColumnId media = cursor.GetColumnId(MediaColumnName), motion = cursor.GetColumnId(MotionColumnName);
    // The loop above must be done by now, because this empty slice is no real period. It stands
    // for the empty slice that `steps` gets when MoveNext finds no more motion.
    periods.emplace_back();  // Nothing follows the last one.
    // Takes a sample, the played pictures 0, 10, 20 and so on, each with a search of its own.
    for (std::size_t i = 0; i < played.size(); i += 10) {
        const SmExpectedRecord& record = records[static_cast<std::size_t>(played[i])];
        const CmTimeStamp time = record.time.GetBegin();
        if (!record.hasMotion || !cursor.MoveTo(media, time, SmMoveMode::Nearest)) continue;
        SmRecordRequest own;
        cursor.GetRecords({&motion, 1}, {&own, 1});
        if (!own.record) continue;  // The search has found another recording of that time.
        // Initializers in braces are evaluated from left to right, so the picture's own period is
        // read before MoveNext leaves it.
        const CmTimeSlice steps[] = {own.record->GetTimeSlice(),
                                     cursor.MoveNext(motion) ? cursor.GetTimeSlice(motion) : CmTimeSlice()};
        // The two steps must be neighbours in `periods`. With periods A, B, C and the empty one, a
        // picture in A must lead to A, B, and one in C to C and the empty slice. A, C would mean
        // that the cursor has skipped B.
        if (std::search(periods.begin(), periods.end(), std::begin(steps), std::end(steps)) == periods.end())
            Complain(camera, "has other motion after record " + std::to_string(played[i]));
    }
}

// A search for the time of a record finds it, or another one of that time. Each search has a cursor of its own, because
// it would stay in the recording where the cursor is.
void Search(CmSite& site, const SmCamera& camera, CmTable& table) {
    const std::vector<SmExpectedRecord>& records = camera.expected.records;
    // Tries every tenth of the last 100 records: of 250 these are 150, 160 and so on up to 240, of
    // 30 they are 0, 10 and 20. Without std::min, the unsigned subtraction would wrap round for
    // fewer than 100.
    for (std::size_t i = records.size() - std::min<std::size_t>(records.size(), 100); i < records.size(); i += 10) {
        const CmTimeStamp time = records[i].time.GetBegin();
        if (!site.AreDisksWell() || !camera.expected.MustExist(records[i], site.now)) continue;
        for (const char* const column : {MediaColumnName, CommitSequenceColumnName, MotionColumnName}) {
            if (column == MotionColumnName && !records[i].hasMotion) continue;
            CmCursor* const cursor = site.database->Public_OpenArchiveTableReadCursor(table);
            const CmColumnId id = cursor->GetColumnId(column);
            // Nearest can also end at a neighbouring time, so a successful move proves nothing
            // until the slice is known to contain the time.
            if (!cursor->MoveTo(id, time, SmMoveMode::Nearest) || !cursor->GetTimeSlice(id).Contains(time))
                Complain(camera,
                         "has record " + std::to_string(i) + ", but a search doesn't find its time in " + column);
            site.database->Public_CloseTableReadCursor(table, cursor);
        }
    }
}

// A viewer's time line shows a recording wherever there is a picture.
void CompareTimeLine(CmSite& site, const SmCamera& camera, const std::vector<int>& played, CmTable& table) {
    std::vector<CmTimeSlice> ranges;
    site.database->Public_GetTimeRangesOfColumn(table, MediaColumnName, SmRangeSource::Columns, ranges);
    for (const int number : played) {
        const CmTimeStamp time = camera.expected.records[static_cast<std::size_t>(number)].time.GetBegin();
        // Only the beginning of each picture has to be inside a range.
        if (std::none_of(ranges.begin(), ranges.end(), [&](const CmTimeSlice& each) { return each.Contains(time); }))
            Complain(camera, "has record " + std::to_string(number) + " beside its time line");
    }
}

// --- Events ---

void Connect(CmSite& site, SmCamera& camera) {
    // The table is stored in camera.player before the cursor is opened. If a later step throws,
    // ClosePlayer still finds what is to be closed.
    site.Ask([&] {
        SmPlayer& player = camera.player;
        player.table = site.database->Public_OpenTableToPlay(camera.name);
        player.cursor = site.database->Public_OpenArchiveTableReadCursor(*player.table);
        const CmColumnId media = player.cursor->GetColumnId(MediaColumnName);
        // Starts between 0 and 99 hours ago. If there is nothing to move to, the player stays
        // connected without having read a picture.
        if (player.cursor->MoveTo(media, site.now - Hour * site.Draw(100), SmMoveMode::Nearest))
            Read(camera, *player.cursor);
    });
}

// The old player must be closed first, since Connect overwrites the table and the cursor without
// closing them.
void PlayCamera(CmSite& site) {
    SmCamera& camera = site.DrawCamera();
    ClosePlayer(site, camera);
    Connect(site, camera);
    site.Note(camera.name);
}

// Until all tables are repaired, something may be missing.
void SearchCamera(CmSite& site) {
    const SmCamera& camera = site.DrawCamera();
    site.Ask([&] {
        if (!site.database->Public_TableExists(camera.name, SmArchives::Exclude)) return;
        const CmTablePtr table = site.database->Public_OpenTable(camera.name);
        if (site.database->Public_GetRecordedTables(*table)) Search(site, camera, *table);
        site.database->Public_CloseTable(table);
    });
    site.Note(camera.name);
}

// Each bank has an owner, so it refuses the second server, and the first one records on.
void StartSecondServer(CmSite& site) {
    // This server has no catalogue and no banks of its own, so each bank it gets is one that the
    // site's server uses.
    NmTesting::CmTestDatabase second(NmTesting::SmCatalogue::None);
    second.Start({});
    for (const SmDisk& disk : site.disks.all)
        if (!site.disks.IsServerDown() && !site.IsTroubled(disk) && NmError::Attempt([&] {
                // Success is the error here. Attempt stands last in the condition, so the bank
                // isn't even tried while the first server is down or the disk is in trouble.
                second->Public_AddBank({site.GetPath(disk), disk.bank, {}});
            }))
            throw std::runtime_error("Two servers use the bank " + disk.bank);
}

// The server refuses that while a sticker locks something in the bank.
void DeleteBank(CmSite& site) {
    if (!site.AreDisksWell()) return;
    const SmDisk& disk = site.DrawFrom(site.disks.all);
    site.Note(disk.bank);
    // All cameras are prepared, not only those that record to this disk now, because their
    // archives can be on other disks. The fates change before the deletion, so they also fit one
    // that is refused or stops halfway. Locked records stay Kept and must still be there
    // afterwards.
    for (SmCamera& camera : site.cameras) {
        ClosePlayer(site, camera), CloseRecorder(site, camera);
        for (SmExpectedRecord& record : camera.expected.records)
            if (record.fate == SmFate::Kept && !camera.expected.IsLocked(record.time)) record.fate = SmFate::Unknown;
    }
    site.AskUntilDone([&] {
        (void)NmError::Attempt([&] { site.database->Public_RemoveBank(site.GetPath(disk), SmBankFiles::Delete); });
        // An empty storage id shows that the bank is gone, and only then is it added again. After
        // a refusal it is still there.
        if (!site.disks.IsServerDown() && site.database->Public_GetStorageIdOfBank(site.GetPath(disk)).empty())
            site.database->Public_AddBank(site.database.Describe(disk.bank));
        site.SetLimits(disk);
    });
}

}  // namespace

std::vector<SmEvent> GetClientEvents() {
    return {
        {"Somebody plays a camera", 5, PlayCamera},
        {"Somebody searches a camera", 5, SearchCamera},
        {"Somebody starts a second server", 1, StartSecondServer},
        {"Somebody deletes a bank", 1, DeleteBank},
    };
}

// `server` need not be the site's own: a disk that is used elsewhere is played through the other
// server, and the numbers still refer to the same expected records.
std::vector<int> PlayAll(CmDatabase& server, const SmCamera& camera) {
    const CmTablePtr table = server.Public_OpenTableToPlay(camera.name);
    CmCursor* const cursor = server.Public_OpenArchiveTableReadCursor(*table);
    const std::vector<int> numbers = PlayPictures(camera, *cursor);
    server.Public_CloseTableReadCursor(*table, cursor);
    server.Public_CloseTable(table);
    return numbers;
}

// Plays up to five more pictures and checks each with Read. The cursor stays where it stops, so
// the next call goes on from there. Without a cursor there is nobody watching, and nothing
// happens.
void GoOnWatching(CmSite& site, SmCamera& camera) {
    constexpr int steps = 5;
    const SmPlayer& player = camera.player;
    if (player.cursor == nullptr) return;
    try {
        const CmColumnId media = player.cursor->GetColumnId(MediaColumnName);
        // Only a CmError can lead to a new connection. What Complain throws passes the handler
        // below, so a wrong picture is never taken for a lost connection.
        for (int i = 0; i < steps && player.cursor->MoveNext(media); ++i) Read(camera, *player.cursor);
    } catch (const CmError&) {
        // It connects again if the camera was deleted or moved, or if its disk is missing or has failed.
        if (player.table->IsActive() && site.AreDisksWell() && !site.disks.faults.HasFailed() &&
            !site.disks.IsServerDown())
            throw;
        // `player` refers to camera.player, which is empty after this call, so the table had to be
        // asked before.
        ClosePlayer(site, camera);
        Connect(site, camera);
    }
}

// Empties camera.player before anything is closed, so a second call does nothing, even if the
// first one threw. An error while the cursor is closed is held back by Attempt, so that the table
// is closed in any case.
void ClosePlayer(CmSite& site, SmCamera& camera) {
    const SmPlayer player = std::exchange(camera.player, {});
    if (player.cursor != nullptr)
        NmError::Attempt([&] { site.database->Public_CloseTableReadCursor(*player.table, player.cursor); });
    if (player.table) site.database->Public_CloseTable(player.table);
}

// Checks one camera in full, from the list of its pictures to motion, searches and time line. The
// later checks take `played` as given, so the list is compared with the expected records first.
void Compare(CmSite& site, SmCamera& camera) {
    CmTablePtr table;
    CmCursor* cursor = nullptr;
    std::vector<int> played;
    if (site.database->Public_TableExists(camera.name, SmArchives::Exclude)) {
        table = site.database->Public_OpenTable(camera.name);
        cursor = site.database->Public_OpenArchiveTableReadCursor(*table);
        played = PlayPictures(camera, *cursor);
    }
    // While a disk is not well, some of the pictures may be out of sight, so fewer are demanded.
    const SmVisible visible = !site.AreDisksWell() ? SmVisible::Some : SmVisible::All;
    // Without a table, `played` is empty and is compared all the same. A camera that has lost
    // everything is noticed here, before the return below.
    const std::string brokenPromise = camera.expected.Compare(played, site.now, visible);
    if (!brokenPromise.empty()) Complain(camera, brokenPromise);
    if (!table) return;
    (void)PlayPeriods(camera, *cursor, CommitSequenceColumnName);
    CompareMotion(camera, played, *cursor);
    // The cursor is no longer needed, since Search opens a new one for each column it tries.
    site.database->Public_CloseTableReadCursor(*table, cursor);
    Search(site, camera, *table);
    CompareTimeLine(site, camera, played, *table);
    site.database->Public_CloseTable(table);
}

}  // namespace NmSimulation
