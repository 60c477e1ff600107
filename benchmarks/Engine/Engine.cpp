// The database engine: recording while its workers archive and delete, archiving, and what idle archives cost.
#include <fcntl.h>
#include <malloc.h>

#include <cstdlib>
#include <deque>
#include <future>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/WorkersForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Usage.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
namespace fs = std::filesystem;

namespace {

const std::string Payload(20'000, 'x');
const std::string MaxAge = "<max_minutes>1</max_minutes>";  // All records are years old.

template <class Work>
double SecondsOf(const Work& work) {
    return NmMeasure::NanosecondsPerCall(work, {}) / 1e9;
}

// Each side returns the seconds that count, so that it can prepare and clean up outside them.
template <class Ours, class Peer>
void CompareTimed(const char* name, const Ours& ours, const char* peerName, const Peer& peer) {
    // The sides take turns, so a slow phase of the machine touches both, and the medians drop
    // single outliers.
    constexpr int Rounds = 5;
    std::vector<double> ourTimes, peerTimes;
    for (int round = 0; round < Rounds; ++round) {
        ourTimes.push_back(ours());
        peerTimes.push_back(peer());
    }
    const double own = NmMeasure::Median(ourTimes), other = NmMeasure::Median(peerTimes);
    std::printf("%-44s %12.3f s    %-32s %12.3f s    ratio %5.2f\n", name, own, peerName, other, own / other);
    std::fflush(stdout);
}

// --- Recording ---

// In each round every camera records 100 pictures, and a quarter of the cameras begin a new table or file.
constexpr int Cameras = 256, Writers = 8, RecordsInRound = 100, RoundsInArchive = 4;

// Splits the cameras among 8 threads: writer 3 serves cameras 3, 11, 19 and so on up to 251. A
// camera belongs to one writer in a round, so its counters need no lock. The round ends when all
// threads are joined.
template <class Write>
void WriteOneRound(const Write& write) {
    std::vector<std::jthread> writers;
    for (int first = 0; first < Writers; ++first)
        writers.emplace_back([&write, first] {
            for (int record = 0; record < RecordsInRound; ++record)
                for (int camera = first; camera < Cameras; camera += Writers) write(camera);
        });
}

// The records with which a camera starts. They spread the splits evenly over rounds and writers.
int GetHeadStart(int camera) { return camera * RecordsInRound * RoundsInArchive / Cameras; }

// Appends to plain files. One thread copies and syncs the full ones, and another deletes both.
class CmPlainRecorder {
public:
    CmPlainRecorder() {
        for (int camera = 0; camera < Cameras; ++camera) Open(camera);
    }
    // Waits for the tasks, which still work on files in mFolder, before that folder is removed.
    ~CmPlainRecorder() { Drain(); }

    // May run in several threads at once, but only for different cameras.
    void Write(int camera) {
        SmFile& file = mFiles[camera];
        Require(::write(file.descriptor, Payload.data(), Payload.size()) == std::ssize(Payload));
        // The count is never reset. It tells when the file has its 400 records, and also names the
        // next one: camera 5 writes 5-0, then 5-400, then 5-800.
        if (++file.records % (RecordsInRound * RoundsInArchive) != 0) return;
        ::close(file.descriptor);
        // Must come before Open, which replaces file.path with the new name.
        Archive(file.path);
        Open(camera);
    }
    // Waiting for the last deletion is enough, since it waits for its copy and for the deletion
    // before it, and so on back to the first. There is nothing to wait for while no file has been
    // full.
    void Drain() {
        if (mLastDeletion.valid()) mLastDeletion.wait();
    }

private:
    struct SmFile {
        std::string path;
        int descriptor = -1, records = 0;
    };

    void Open(int camera) {
        SmFile& file = mFiles[camera];
        file.path = mFolder / (std::to_string(camera) + "-" + std::to_string(file.records));
        file.descriptor = ::creat(file.path.c_str(), 0600);
    }
    // Each task waits for the one before it, so one copy and one deletion run at a time.
    void Archive(const std::string& path) {
        // Writers of different cameras can fill their files at the same time, and each must add
        // its tasks to the end of the chain.
        const std::lock_guard lock(mLock);
        // The task holds its own reference to the previous result. That also keeps this assignment
        // from blocking, because giving up the last reference to a result of std::async waits for
        // its task.
        mLastCopy = std::async(std::launch::async, [path, previous = mLastCopy] {
            if (previous.valid()) previous.wait();
            fs::copy_file(path, path + ".copy");
            const NmFile::CmFileHandle copy(::open((path + ".copy").c_str(), O_RDONLY));
            Require(::fsync(copy.Get()) == 0);
        });
        mLastDeletion = std::async(std::launch::async, [path, copied = mLastCopy, previous = mLastDeletion] {
            if (previous.valid()) previous.wait();
            // The files may go only when the copy is complete and synced.
            copied.wait();
            Require(fs::remove(path) && fs::remove(path + ".copy"));
        });
    }

    const CmTemporaryFolder mFolder;
    SmFile mFiles[Cameras];
    std::mutex mLock;
    std::shared_future<void> mLastCopy, mLastDeletion;
};

void MeasureRecording() {
    CmTestDatabase db(SmCatalogue::None, fs::temp_directory_path());
    db.configuration.diskUtilization = SmBlockFileSettings::GetServerDefaults();
    // The same product decides when CmPlainRecorder begins a new file.
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(RecordsInRound * RoundsInArchive);
    const CmTestWorkers workers(db, {"a", "b"}, CmTimeSpan::FromTicks(1'000'000));  // 100 ms
    // Bank a archives to b, and the age limit of b then has the archives deleted, so both kinds of
    // work run during the recording.
    db.Configure("a", MaxAge + db.LinkTo("b"));
    db.Configure("b", MaxAge);
    db->Public_SetStickers({});

    // A deque adds elements at its end without moving the ones it has.
    std::deque<CmTestRecorder> recorders;
    int next[Cameras] = {};
    const auto write = [&](int camera) { recorders[camera].Write(next[camera]++, Payload); };
    CmPlainRecorder plain;
    for (int camera = 0; camera < Cameras; ++camera) {
        recorders.emplace_back(*db, "Camera" + std::to_string(camera), db.GetPath("a"), SmColumnSet::Standard);
        // Camera 64 starts with 64 * 100 * 4 / 256 = 100 records, camera 192 with 300. In the
        // first round the plain files of cameras 192 to 255 reach 400 records, and the other
        // quarters follow in the next rounds. Neighbouring cameras belong to different writers, so
        // each writer gets a share.
        for (int i = GetHeadStart(camera); i > 0; --i) {
            write(camera);
            plain.Write(camera);
        }
    }
    ::sync();
    CompareTimed(
        "AddRecords, 256 tables, 8 threads, 512 MB",
        [&] {
            const double seconds = SecondsOf([&] { WriteOneRound(write); });
            // Waits, outside the counted time, until one table for each camera is left. Otherwise
            // work left over from this round would slow the next measurement.
            Require(Eventually([&] { return db->Public_ListTableNames({}, SmArchives::Include).size() == Cameras; }));
            return seconds;
        },
        "write to 256 files",
        [&] {
            const double seconds = SecondsOf([&] { WriteOneRound([&](int camera) { plain.Write(camera); }); });
            plain.Drain();
            return seconds;
        });
}

// --- Archiving ---

void MeasureArchiving(const char* name, const std::string& linkOptions) {
    CmTestDatabase db(SmCatalogue::None, fs::temp_directory_path());
    db.configuration.diskUtilization = SmBlockFileSettings::GetServerDefaults();
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        // Writes 53688 records of 20000 bytes, the first number that reaches 1 GiB.
        for (int number = 0; number * Payload.size() < 1 << 30; ++number) recorder.Write(number, Payload);
    }
    db.Split("Gate");
    ::sync();

    // The names are swapped after each round, so the data goes back and forth and is recorded only
    // once.
    std::string here = "a", there = "b";
    CompareTimed(
        name,
        [&] {
            // Takes away the link that this bank had in the round before, when it was the source.
            db.Configure(there, "<archive><link/></archive>");
            db.Configure(here, db.LinkTo(there, linkOptions));
            db->Public_TriggerArchivingOfBank(db.GetPath(there));
            const double seconds = SecondsOf([&] { db.RunTasks(); });
            // Makes sure that the tasks have really filled the target before the time is accepted.
            Require(db->Public_BankHasData(db.GetPath(there)));
            std::swap(here, there);
            return seconds;
        },
        "cp -r, sync -f",
        [&] {
            const std::string copy = db.GetPath("copy");
            // Runs after the swap, so here is the bank that holds the data now. Without
            // --reflink=never some file systems would only share the blocks, and sync -f adds the
            // time until the copy is on the disk.
            const std::string command =
                "cp -r --reflink=never " + db.GetPath(here) + " " + copy + " && sync -f " + copy;
            const double seconds = SecondsOf([&] { Require(std::system(command.c_str()) == 0); });
            // The copy is removed and the disk is left quiet outside the counted time.
            fs::remove_all(copy);
            ::sync();
            return seconds;
        });
}

// --- Idle archives ---

// Records one camera, and makes the others from links to its files. Prints what adding the bank costs.
void AddManyArchives(CmTestDatabase& db, int cameras, int archives) {
    const std::string model = "Model";
    db.Start({"a"});
    // Makes archives + 1 tables, the last of which is not counted as an archive in the check
    // below.
    for (int i = 0; i <= archives; ++i) db.Record(model, "a", i * 10, i * 10 + 2);
    const fs::path bank = db.GetPath("a");
    const std::list<std::string> tables = db->Public_ListTableNames({}, SmArchives::Include);
    // Closes the bank, so that its files can be copied and changed while the engine does not use
    // them.
    db.Start({});
    for (int camera = 1; camera < cameras; ++camera) {
        // Replaces every occurrence of the model's name. The loop ends because the new name does
        // not contain the old one.
        const auto rename = [&](std::string text) {
            for (std::size_t at; (at = text.find(model)) != std::string::npos;)
                text.replace(at, model.size(), "Camera" + std::to_string(camera));
            return text;
        };
        for (const std::string& table : tables) {
            const fs::path copy = bank / rename(table);
            // Hard links make many tables without storing their data again.
            fs::copy(bank / table, copy, fs::copy_options::recursive | fs::copy_options::create_hard_links);
            // The link has to go before the new text is written, or the write would go through it
            // and change the model's own file.
            fs::remove(copy / ConfigFileName);
            WriteText(copy / ConfigFileName, rename(ReadText(bank / table / ConfigFileName)));
        }
    }
    db.Start({"a"});  // This opening writes the cache file for the next.
    db.Start({});
    db.events.Take();

    // Adds the blocks that malloc maps separately to those in its arenas, since large allocations
    // are missing from the first number.
    const auto heapBytes = [] { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd); };
    const double bytes = heapBytes(), descriptors = NmMeasure::CountDescriptors();
    const double seconds = SecondsOf([&] { db->Public_AddBank(db.Describe("a")); });
    db.events.Take();
    // Shows that the engine has accepted the linked files as archives of the new camera.
    Require(std::ssize(db.archiveMap.GetArchivesOfTable("Camera1")) == archives);
    // With 500 cameras and 200 archives these are 100500 tables, with 2 archives 1500.
    const double count = cameras * (archives + 1.0);
    std::printf("adding a bank of %.0f tables: %.1f us and %.1f KiB for each, %.0f descriptors in all\n", count,
                seconds * 1e6 / count, (heapBytes() - bytes) / 1024 / count,
                NmMeasure::CountDescriptors() - descriptors);
    // Limits this wide are meant to leave the tick nothing to delete, which MeasureIdleTick
    // confirms.
    db.Configure("a", "<max_minutes>50000000</max_minutes><max_size_in_mb>1000000</max_size_in_mb>");
    db->Public_SetStickers({});
}

void MeasureIdleTick() {
    const CmSkippedSyncs skippedSyncs;
    CmTestDatabase many(SmCatalogue::None), few(SmCatalogue::None);
    AddManyArchives(few, 500, 2);
    AddManyArchives(many, 500, 200);
    // Both databases have equally many cameras, so the ratio shows what the additional archives
    // cost.
    NmMeasure::Compare(
        "idle tick, 500 cameras of 200 archives", 1, [&] { many->CheckDiskUsage(); }, "of 2 archives",
        [&] { few->CheckDiskUsage(); });
    // The ticks have queued no task, so they really were idle.
    Require(many.RunTasks() == 0);
}

}  // namespace

int main() {
    // Raises the soft limit on open files to the hard one, which a process may do without
    // privileges. The benchmarks keep hundreds of files open.
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);

    MeasureRecording();
    MeasureArchiving("archiving 1 GiB whole", "");
    MeasureArchiving("archiving 1 GiB record by record",
                     "<minimum_millisecs_between_records>1</minimum_millisecs_between_records>");
    MeasureIdleTick();
}
