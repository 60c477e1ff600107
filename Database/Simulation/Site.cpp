#include "Database/Simulation/Site.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

namespace NmSimulation {

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;

namespace {

constexpr CmTimeSpan Hour = CmTimeSpan::FromMinutes(60);
constexpr int RecordsInAnHour = 3;
constexpr CmTimeSpan RecordLength = CmTimeSpan::FromMinutes(60 / RecordsInAnHour);
constexpr CmTimeSpan SplitLength = CmTimeSpan::FromMinutes(6 * 60);
constexpr CmTimeSpan MaxAge = CmTimeSpan::FromDays(5);

// The payloads have different sizes, and each says whose it is.
std::string PayloadOf(const SmCamera& camera, std::size_t number) {
    return camera.name + " " + std::to_string(number) + std::string(number * 7919 % 1000, '.');
}

}  // namespace

const std::vector<CmSite::SmEvent> CmSite::Events = {
    {"A table is split", 10, &CmSite::SplitTable},
    {"A recorder restarts", 10, &CmSite::RestartRecorder},
    {"The server restarts", 2, &CmSite::RestartServer},
    {"The server will be killed", 5, &CmSite::KillServerSoon},
};

CmSite::CmSite(std::uint64_t seed) : mRandom(seed) {
    mDatabase.configuration.tableSplit.maxTime = SplitLength;
    for (const char* const name : {"Gate", "Door", "Yard"}) mCameras.push_back({name, "a"});
    mClock.SetWallTime(mNow);
    StartServer();
    mDatabase.Configure("a", "<max_minutes>" + std::to_string(MaxAge.GetMinutes()) + "</max_minutes>");
}

std::string CmSite::LiveFor(int days) {
    constexpr std::size_t shownEvents = 30;
    try {
        for (int hour = 1; hour <= days * 24; ++hour) {
            mClock.Advance(Hour);
            mNow = mNow + Hour;
            for (SmCamera& camera : mCameras) Record(camera);
            RunBackgroundTasks();
            if (mFiles.HasStruck()) RestartServer();
            HappenAtRandom();
            if (mFiles.HasStruck()) RestartServer();
            if (hour % 24 == 0) Compare();
        }
        return {};
    } catch (const CmError& error) {
        Note("A request failed: " + error.GetDescription());
    } catch (const std::runtime_error& difference) {
        Note(difference.what());
    }
    std::string report;
    for (std::size_t i = mDiary.size() - std::min(mDiary.size(), shownEvents); i < mDiary.size(); ++i)
        report += mDiary[i] + "\n";
    return report;
}

void CmSite::Record(SmCamera& camera) {
    for (int i = RecordsInAnHour; i > 0; --i) {
        const CmTimeStamp begin = mNow - RecordLength * i;
        std::vector<SmExpectedRecord>& records = camera.expected.records;
        records.push_back({{begin, begin + RecordLength}, mNow});
        const bool acknowledged = Ask([&] {
            if (!camera.recorder)
                camera.recorder =
                    std::make_unique<CmTestRecorder>(*mDatabase, camera.name, mDatabase.GetPath(camera.bank));
            camera.recorder->Write(records.back().time, PayloadOf(camera, records.size() - 1));
        });
        if (acknowledged) records.back().fate = SmFate::Kept;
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
        mDatabase->CheckDiskUsage();
        mDatabase.RunTasks();
    });
}

void CmSite::SplitTable() {
    const SmCamera& camera = DrawCamera();
    Ask([&] { mDatabase.Split(camera.name); });
}

void CmSite::RestartRecorder() { DrawCamera().recorder.reset(); }

void CmSite::RestartServer() {
    StopServer();
    StartServer();
}

void CmSite::KillServerSoon() { mFiles.FailAt(1 + Draw(3000)); }

void CmSite::Compare() {
    for (SmCamera& camera : mCameras) {
        std::vector<int> played = Play(camera, /*forward=*/true), backward = Play(camera, /*forward=*/false);
        const std::string difference =
            camera.expected.Compare(played, {mNow - MaxAge + Hour, mNow - MaxAge - SplitLength * 2});
        if (!difference.empty()) throw std::runtime_error(camera.name + ": " + difference);
        std::reverse(backward.begin(), backward.end());
        if (played != backward) throw std::runtime_error(camera.name + " is played differently backward");
    }
}

std::vector<int> CmSite::Play(const SmCamera& camera, bool forward) {
    std::vector<int> numbers;
    const CmTablePtr table = mDatabase->Public_OpenTable(camera.name);
    const auto cursor = mDatabase->Public_OpenArchiveTableReadCursor(*table);
    const CmColumnId media = cursor->GetColumnId(MediaColumnName);
    for (bool more = forward ? cursor->MoveFirst(media) : cursor->MoveLast(media); more;
         more = forward ? cursor->MoveNext(media) : cursor->MovePrevious(media)) {
        SmRecordRequest request;
        cursor->GetRecords({&media, 1}, {&request, 1});
        const auto payload = request.record->GetPayload();
        const std::string text(payload.begin(), payload.end());
        const auto number = std::strtoul(text.c_str() + camera.name.size(), nullptr, 10);
        const std::vector<SmExpectedRecord>& records = camera.expected.records;
        if (number >= records.size() || text != PayloadOf(camera, number) ||
            request.record->GetBeginTime() != records[number].time.GetBegin())
            throw std::runtime_error(camera.name + " has a damaged record " + text);
        numbers.push_back(static_cast<int>(number));
    }
    mDatabase->Public_CloseTableReadCursor(*table, cursor);
    mDatabase->Public_CloseTable(table);
    return numbers;
}

template <class Request>
bool CmSite::Ask(const Request& request) {
    if (mFiles.HasStruck()) return false;
    try {
        request();
    } catch (const CmError&) {
        if (!mFiles.HasStruck()) throw;
    }
    return !mFiles.HasStruck();
}

// A kill may strike during the start, too.
void CmSite::StartServer() {
    while (!Ask([&] {
        mDatabase.Start({"a"});
        mDatabase->Public_SetStickers({});
    }))
        StopServer();
}

void CmSite::StopServer() {
    for (SmCamera& camera : mCameras) camera.recorder.reset();
    mDatabase.Stop();
    if (mFiles.HasStruck()) mFiles.FailAt(CmFaultyFiles::Never);
}

void CmSite::Note(const std::string& event) { mDiary.push_back(mNow.GetAsRFC3339String(false) + "  " + event); }

}  // namespace NmSimulation
