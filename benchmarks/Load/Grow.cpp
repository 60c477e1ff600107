// How the costs of the database grow with the site: with its cameras, archives, tables, stickers and records. It prints
// each cost for three sizes, and fails if one of them grows faster than the work.
//
// The banks are made as cheaply as the measured work allows, so an archive often has a folder but no files. This is a
// program of its own, because it uses the database's modules directly and the load program uses the library.
#include <malloc.h>
#include <time.h>

#include <atomic>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <list>
#include <optional>
#include <thread>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/DatabaseForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Server/Server.h"
#include "Database/Server/SocketClientForTests.h"
#include "GrowthReport.h"
#include "Primitives/Process/Process.h"
#include "Testing/FaultyFiles.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Usage.h"

namespace NmLoad {
namespace {

using namespace NmDatabase;
using namespace NmMeasure;
using NmFile::CmDirectory;
using NmTesting::CmTestDatabase;
using NmTesting::CmTestRecorder;
using NmTesting::Require;
using NmTesting::SmCatalogue;
using NmTesting::TimeOfRecord;
using SmLimit = CmGrowthReport::SmLimit;
using CmCosts = std::vector<CmGrowthReport::SmCost>;
namespace fs = std::filesystem;

const std::string SmallPayload(200, 'x');

template <class Work>
double MillisecondsOf(const Work& work) {
    return NanosecondsPerCall(work, {}) / 1e6;
}
// The processor time of this thread. Unlike the time that passes, it hardly depends on what else the machine does.
template <class Work>
double ProcessorMillisecondsOf(const Work& work) {
    const auto getTime = [] {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
    };
    const double begin = getTime();
    work();
    return getTime() - begin;
}
// The median of many short rounds, in microseconds.
template <class Work>
double MicrosecondsOfEach(const Work& work) {
    std::vector<double> rounds;
    for (int round = 0; round < 25; ++round) rounds.push_back(NanosecondsPerCall(work, std::chrono::milliseconds(4)));
    return Median(rounds) / 1e3;
}

// Short work is tried so often, because other programs disturb it.
constexpr int Rounds = 3;

// Keeps the least of the values for the same size.
void AddLeast(CmCosts& costs, double size, double value) {
    if (costs.empty() || costs.back().size != size)
        costs.push_back({size, value});
    else
        costs.back().value = std::min(costs.back().value, value);
}

std::string GetCamera(int number) { return "Camera" + std::to_string(number); }

// --- One camera ---

// A reader of the camera's recordings that is somewhere in the middle of them.
class CmTestReader {
public:
    CmTestReader(CmTestDatabase& database, const std::string& name)
        : mDatabase(database), mTable(database->Public_OpenTable(name)) {
        mCursor = mDatabase->Public_OpenArchiveTableReadCursor(*mTable);
        mColumns[0] = mCursor->GetColumnId(MediaColumnName);
        mColumns[1] = mCursor->GetColumnId(CommitSequenceColumnName);
    }
    ~CmTestReader() {
        mDatabase->Public_CloseTableReadCursor(*mTable, mCursor);
        mDatabase->Public_CloseTable(mTable);
    }
    void Seek(int record) { Require(mCursor->MoveTo(mColumns[0], TimeOfRecord(record), SmMoveMode::Nearest)); }
    void Step() { Require(mCursor->MoveNext(mColumns[0])); }
    // Also reads the sequence, as an export does.
    void Read() {
        SmRecordRequest requests[2];
        mCursor->GetRecords(mColumns, requests);
        Require(requests[0].record && requests[1].record);
    }

private:
    CmTestDatabase& mDatabase;
    const CmTablePtr mTable;
    CmDatabase::CmReadCursorHandle mCursor;
    CmColumnId mColumns[2];
};

void MeasureArchivesOfACamera(CmGrowthReport& report) {
    constexpr int recordsInArchive = 20;
    CmTestDatabase database(SmCatalogue::None);
    database.Start({"a"});
    CmCosts seeks, steps;
    CmTestRecorder recorder(*database, "Gate", database.GetPath("a"), SmColumnSet::Standard);
    int archives = 0;
    for (const int size : {100, 1000, 10000}) {
        for (; archives < size; ++archives) {
            recorder.Write(archives * recordsInArchive, (archives + 1) * recordsInArchive);
            database.Split("Gate", "Gate_LOCAL_" + std::to_string(archives));
        }
        CmTestReader reader(database, "Gate");
        const int middle = size / 2 * recordsInArchive;
        int next = 0;
        seeks.push_back({double(size), MicrosecondsOfEach([&] {
                             reader.Seek(middle + next++ % recordsInArchive);
                             reader.Read();
                         })});
        steps.push_back({double(size), MicrosecondsOfEach([&] {
                                           reader.Seek(middle);
                                           for (int i = 1; i < recordsInArchive; ++i) {
                                               reader.Step();
                                               reader.Read();
                                           }
                                       }) / recordsInArchive});
    }
    report.Add("seek and read, with the sequence; archives", "us", seeks, SmLimit::SameCost);
    report.Add("step and read, with the sequence; archives", "us", steps, SmLimit::SameCost);
}

void MeasureRecordsOfACamera(CmGrowthReport& report) {
    CmTestDatabase database(SmCatalogue::None);
    database.Start({"a"});
    CmCosts appends, seeks;
    CmTestRecorder recorder(*database, "Gate", database.GetPath("a"), SmColumnSet::Standard);
    int records = 0;
    for (const int size : {10'000, 100'000, 1'000'000}) {
        while (records < size) recorder.Write(records++, SmallPayload);
        appends.push_back({double(size), MicrosecondsOfEach([&] { recorder.Write(records++, SmallPayload); })});
        CmTestReader reader(database, "Gate");
        // Each seek goes to another fifth of the records, so that none finds its index in the cache.
        int next = 0;
        seeks.push_back({double(size), MicrosecondsOfEach([&] {
                             next = (next + size / 5 + 7) % size;
                             reader.Seek(next);
                             reader.Read();
                         })});
    }
    report.Add("append a record of 200 bytes; records", "us", appends, SmLimit::SameCost);
    report.Add("seek and read it; records", "us", seeks, SmLimit::SameCost);
}

double CountWrittenBytes() {
    std::ifstream file("/proc/self/io");
    for (std::string key; file >> key;) {
        double value = 0;
        file >> value;
        if (key == "wchar:") return value;
    }
    return 0;
}

// The camera keeps ten seconds from before each event, and there is an event of ten seconds in each minute.
void MeasurePreBuffer(CmGrowthReport& report) {
    constexpr int recordsInSecond = 5, secondsInMinute = 60, secondsOfEvent = 10;
    CmCosts costs;
    for (const int minutes : {10, 100, 1000}) {
        CmTestDatabase database(SmCatalogue::None);
        database.Start({"a"});
        CmTestRecorder recorder(*database, "Gate", database.GetPath("a"), SmColumnSet::Standard);
        database.ConfigureTable("Gate",
                                "<prebuffer_mode>disk</prebuffer_mode>"
                                "<buffered_millisecs_to_keep>10000</buffered_millisecs_to_keep>");
        CmTable& table = recorder.GetTable();
        const double before = CountWrittenBytes();
        int next = 0;
        const auto record = [&](int seconds) {
            for (int i = 0; i < seconds * recordsInSecond; ++i) recorder.Write(next++, SmallPayload);
        };
        for (int minute = 0; minute < minutes; ++minute) {
            database->Public_BeginBufferingRecordsOfTable(table);
            record(secondsInMinute - secondsOfEvent);
            database->Public_CommitRecordsOfTable(table, TimeOfRecord(next - secondsOfEvent));
            record(secondsOfEvent);
        }
        costs.push_back({double(minutes), (CountWrittenBytes() - before) / (double(next) * SmallPayload.size())});
    }
    report.Add("bytes written for each received; minutes", "", costs, SmLimit::SameCost);
}

// --- The tables of a bank ---

// Writes a bank's cache file, and the empty folders of the archives that it lists. Nobody may open them.
void MakeArchives(const std::string& bank, int cameras, int archives) {
    int number = 0;
    CmXmlCacheConfigHandler::WriteStorageBankCacheFile(bank + "/" + CacheFileName, [&](auto& table) {
        if (number == archives) return false;
        const int camera = number % cameras, hour = number / cameras;
        const std::uint64_t begin = 1700000000000 + std::uint64_t{3600000} * hour, end = begin + 3600000;
        table = {};
        table.name = GetCamera(camera) + "_LOCAL_" + std::to_string(hour);
        table.size = 1 << 20;
        table.configuration.archiveSource = GetCamera(camera);
        table.columns.push_back({MediaColumnName, true, 1 << 20, 0, 0, begin, end, end - 40, begin + 40});
        table.columns.push_back({CommitSequenceColumnName, true, 100, 7, 7, begin, end, begin, end});
        fs::create_directory(bank + "/" + table.name);
        ++number;
        return true;
    });
}

double GetHeapMebibytes() {
    const struct mallinfo2 heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd) / 1024 / 1024;
}

// A client that opens a table again and again while others work.
class CmBystander {
public:
    CmBystander(CmTestDatabase& database, const std::string& table)
        : mThread([this, &database, table](const std::stop_token& stop) {
              while (!stop.stop_requested()) {
                  const double wait =
                      MillisecondsOf([&] { database->Public_CloseTable(database->Public_OpenTable(table)); });
                  database.events.Take();  // Otherwise they become so many that posting one takes long now and then.
                  mLongestWait = std::max(mLongestWait.load(), wait);
                  ++mCalls;
              }
          }) {}

    // Returns the longest wait, in milliseconds, during the work.
    template <class Work>
    double GetLongestWait(const Work& work) {
        AwaitCalls();
        mLongestWait = 0;
        work();
        AwaitCalls();
        return mLongestWait;
    }

private:
    // After two more calls, one has begun and ended.
    void AwaitCalls() const {
        for (const int end = mCalls + 2; mCalls < end;) std::this_thread::yield();
    }

    std::atomic<double> mLongestWait{0};
    std::atomic<int> mCalls{0};
    std::jthread mThread;
};

void MeasureBanks(CmGrowthReport& report) {
    constexpr int cameras = 100;
    constexpr double shortWait = 20;  // Milliseconds, which the scheduler of a busy machine may take too.
    CmCosts adding, memory, retention, removing, waits[3];
    const auto tryBank = [&](int archives) {
        CmTestDatabase database(SmCatalogue::None);
        database.Start({"live", "archives"});
        for (int camera = 0; camera < cameras; ++camera) database.Record(GetCamera(camera), "live", 0, 2);
        database->Public_SetStickers({});
        const CmDirectory bank(database.GetPath("archives"));
        database->Public_RemoveBank(bank, SmBankFiles::Keep);
        MakeArchives(bank.GetPath(), cameras, archives);

        CmBystander bystander(database, GetCamera(0));
        const auto measure = [&](CmCosts& costs, CmCosts& longestWaits, const auto& work) {
            // Earlier work has left memory that a small bank would use and a large one would not.
            malloc_trim(0);
            double duration = 0;
            AddLeast(longestWaits, archives,
                     bystander.GetLongestWait([&] { duration = ProcessorMillisecondsOf(work); }));
            AddLeast(costs, archives, duration);
        };
        const double heapBefore = GetHeapMebibytes();
        measure(adding, waits[0], [&] { database->Public_AddBank(database.Describe("archives")); });
        AddLeast(memory, archives, GetHeapMebibytes() - heapBefore);
        Require(std::ssize(database->Public_ListTableNames(bank, SmArchives::Include)) == archives);
        database.Configure("archives", "<max_size_in_mb>1</max_size_in_mb>");
        measure(retention, waits[1], [&] { database->CheckDiskUsage(); });
        measure(removing, waits[2], [&] { database->Public_RemoveBank(bank, SmBankFiles::Keep); });
    };
    for (const int archives : {1000, 10'000, 100'000})
        for (int round = 0; round < Rounds; ++round) tryBank(archives);
    report.Add("add a bank; archives", "ms", adding, SmLimit::TwelveTimes);
    report.Add("  others wait", "ms", waits[0], SmLimit::SameCost, shortWait);
    report.Add("memory of the bank; archives", "MiB", memory, SmLimit::TwelveTimes);
    report.Add("select all archives for deletion; archives", "ms", retention, SmLimit::TwelveTimes);
    report.Add("  others wait", "ms", waits[1], SmLimit::SameCost, shortWait);
    report.Add("remove the bank; archives", "ms", removing, SmLimit::TwelveTimes);
    report.Add("  others wait", "ms", waits[2], SmLimit::SameCost, shortWait);
}

void MeasureStickers(CmGrowthReport& report) {
    CmCosts costs;
    const auto tryStickers = [&](int cameras) {
        CmTestDatabase database(SmCatalogue::None);
        database.Start({"a"});
        CmStickerList stickers;
        for (int camera = 0; camera < cameras; ++camera) {
            database->Public_CloseTable(database->Public_CreateTable(
                {.name = GetCamera(camera), .bankDirectory = CmDirectory(database.GetPath("a"))}));
            stickers.push_back({GetCamera(camera), {"incident", TimeOfRecord(0), TimeOfRecord(10)}});
        }
        AddLeast(costs, cameras, ProcessorMillisecondsOf([&] { database->Public_SetStickers(stickers); }));
    };
    for (const int cameras : {50, 500, 5000})
        for (int round = 0; round < Rounds; ++round) tryStickers(cameras);
    report.Add("set the stickers of all cameras; cameras", "ms", costs, SmLimit::TwelveTimes);
}

void MeasureMissingLiveTables(CmGrowthReport& report) {
    CmCosts costs;
    const auto tryTick = [&](int cameras) {
        CmTestDatabase database(SmCatalogue::None);
        database.Start({"a"});
        database->Public_SetStickers({});
        database->Public_RemoveBank(CmDirectory(database.GetPath("a")), SmBankFiles::Keep);
        MakeArchives(database.GetPath("a"), cameras, 10 * cameras);
        database->Public_AddBank(database.Describe("a"));
        database.Configure("a", "<max_size_in_mb>1</max_size_in_mb>");
        AddLeast(costs, cameras, ProcessorMillisecondsOf([&] { database->CheckDiskUsage(); }));
    };
    for (const int cameras : {30, 300, 3000})
        for (int round = 0; round < Rounds; ++round) tryTick(cameras);
    report.Add("a tick of retention; missing live tables", "ms", costs, SmLimit::TwelveTimes, 1);
}

// --- Cameras that record through the port ---

// A server whose cameras have a connection each. Their ends of the connections are in this process too.
class CmCrowd {
public:
    // If the limit is 0, the server takes as many descriptors as the system allows.
    explicit CmCrowd(int descriptorLimit) {
        const std::string files =
            "<precreate_sizes><regular>65536</regular><sequence>4096</sequence>"
            "<signature>4096</signature></precreate_sizes><reserve_file_handles_for_process>" +
            std::to_string(descriptorLimit) + "</reserve_file_handles_for_process>";
        NmProcess::CmProcess::SetUpperFileHandlesLimit(UsualDescriptorLimit);
        mServer.Start("<database_server><banks><bank><path>" + mBank + "</path></bank></banks><disk_utilization>" +
                          files +
                          "</disk_utilization><socket_communication><port_number>0</port_number>"
                          "</socket_communication></database_server>",
                      SmMaintenance::With);
        mEvents = mServer.Connect();
        mEvents->StartListeningForEvents(1000, {static_cast<int>(SmEventId::ConnectionRefused)});
    }

    // Returns the reason if the camera cannot record.
    std::string Add() {
        const std::string name = GetCamera(static_cast<int>(mCameras.size()));
        try {
            CmTestSocketClient client(mServer.GetPort());
            const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, name, mBank);
            mCameras.push_back({std::move(client), writer});
            RecordSecond(mCameras.back(), 0);
            return {};
        } catch (const std::runtime_error& error) {
            return error.what();
        }
    }
    // Each camera stores one second in ten of a megabit a second, for long enough to write signatures too.
    void Record() {
        constexpr int end = 80, step = 10;
        for (int second = step; second < end; second += step)
            for (SmCamera& camera : mCameras) RecordSecond(camera, second);
    }
    double CountCameras() const { return static_cast<double>(mCameras.size()); }
    int CountRefusals() {
        int count = 0;
        for (CmDatabaseEvent event; event = mEvents->GetEvent(0), event.GetId() == SmEventId::ConnectionRefused;)
            ++count;
        return count;
    }

private:
    struct SmCamera {
        CmTestSocketClient client;
        SmOpenColumn writer;
    };
    static void RecordSecond(SmCamera& camera, int second) {
        constexpr int pictures = 25;
        constexpr std::size_t pictureSize = 5000;
        camera.client.Ask(SmRequestId::AddRecords, AddRequest(camera.writer, MakeGroup(second, pictures, pictureSize)));
    }
    static constexpr int UsualDescriptorLimit = 1024;

    NmTesting::CmSkippedSyncs mSyncs;
    const NmTesting::CmTemporaryFolder mFolder;
    const std::string mBank = mFolder / "bank";
    CmServer mServer;
    CmDirectConnection mEvents;
    std::list<SmCamera> mCameras;
};

void MeasureCameras(CmGrowthReport& report) {
    CmCosts descriptors, memory, threads;
    for (const int cameras : {10, 100, 1000}) {
        const double descriptorsBefore = CountDescriptors(), memoryBefore = GetResidentKibibytes(),
                     threadsBefore = CountThreads();
        CmCrowd crowd(0);
        for (int camera = 0; camera < cameras; ++camera)
            if (const std::string reason = crowd.Add(); !reason.empty()) throw std::runtime_error(reason);
        crowd.Record();
        // The cameras' ends of the connections do not count.
        descriptors.push_back({double(cameras), CountDescriptors() - descriptorsBefore - cameras});
        memory.push_back({double(cameras), (GetResidentKibibytes() - memoryBefore) / 1024});
        threads.push_back({double(cameras), CountThreads() - threadsBefore});
    }
    report.Add("descriptors; cameras through the port", "", descriptors, SmLimit::TwelveTimes);
    report.Add("memory; cameras through the port", "MiB", memory, SmLimit::TwelveTimes);
    report.Add("threads; cameras through the port", "", threads, SmLimit::TwelveTimes);
}

// Those that the server has accepted must keep recording.
void TryTooFewDescriptors() {
    constexpr int cameras = 1000, limit = 2048;
    CmCrowd crowd(limit);
    std::string reason;
    for (int camera = 0; camera < cameras; ++camera)
        if (const std::string refused = crowd.Add(); !refused.empty()) reason = refused;
    crowd.Record();
    std::printf("With %d descriptors, %.0f of %d cameras record. Events: %d. The others are told:\n  %s\n", limit,
                crowd.CountCameras(), cameras, crowd.CountRefusals(), reason.c_str());
    Require(!reason.empty() && crowd.CountCameras() > 0);
}

bool RunGrowth() {
    CmGrowthReport report;
    MeasureArchivesOfACamera(report);
    MeasureRecordsOfACamera(report);
    MeasurePreBuffer(report);
    MeasureBanks(report);
    MeasureStickers(report);
    MeasureMissingLiveTables(report);
    MeasureCameras(report);
    TryTooFewDescriptors();
    return report.HasPassed();
}

}  // namespace
}  // namespace NmLoad

int main() try {
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
    return NmLoad::RunGrowth() ? 0 : 1;
} catch (const NmError::CmError& error) {
    std::cerr << error.GetDescription() << '\n';
    return 1;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
