// How records are written, and how a live table is split into archives.
#include <gmock/gmock.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

TEST_P(Engine, SplitsAGrowingTableAndReadsItBackAfterEveryKindOfStart) {
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(20);
    Restart();
    db.Record("Gate", "a", 0, 70);
    EXPECT_THAT(Archives(), SizeIs(3));
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ArchiveTableChanged));
    const auto check = [&] {
        EXPECT_EQ(db.Read("gate"), Numbers(0, 70));
        EXPECT_EQ(db->Public_GetEarliestMediaTime("Gate"), TimeOfRecord(0));
        ExpectCountedAsOnTheDisk("a");
    };
    check();
    Restart();
    check();
    RestartWithoutCache();
    check();
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::RepairingTableBegun)));
}

TEST_P(Engine, ANegativeTimeLimitIsNone) {
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(-1);
    Restart();
    db.Record("Gate", "a", 0, 70);
    EXPECT_THAT(Archives(), IsEmpty());
}

TEST(EngineAfterAPowerCut, HasWhatWasThereAtTheLastSplitOrClose) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    bool struck = true;
    for (int change = 1; struck && !testing::Test::HasFailure(); ++change) {
        SCOPED_TRACE(change);
        CmTestDatabase database(SmCatalogue::None);
        int safe = 0;
        {
            CmPowerCut cut(database.folder.GetPath(), CmPowerCut::Never, static_cast<CmPowerCut::SmLoss>(change % 3));
            database.Start({"a"});
            Attempt([&] {
                const auto note = [&](int records) {
                    if (!cut.HasStruck()) safe = records;
                };
                CmTestRecorder recorder(*database, "Gate", database.GetPath("a"));
                cut.CutAt(change);
                recorder.Write(0, 3);
                CmTestRecorder other(*database, "Gate", database.GetPath("a"));  // This splits the table.
                note(3);
                recorder.Write(3, 5);
                database.Split("Gate");
                note(5);
                recorder.Write(5, 6);
                other.Close();
                recorder.Close();
                note(6);
            });
            struck = cut.HasStruck();
            cut.Cut();
            database.Stop();
        }
        database.Start({"a"});
        const std::vector<int> records = database.Read("Gate");
        EXPECT_GE(static_cast<int>(records.size()), safe);
        EXPECT_EQ(records, Numbers(0, static_cast<int>(records.size())));
    }
}

// The last rename of a split is not synced.
TEST_P(Engine, FindsAnArchiveWhoseNameAPowerCutHasTakenBack) {
    db.Record("Gate", "a", 0, 3);
    const std::string archive = db.Split("Gate");
    db.Record("Gate", "a", 3, 5);
    db.Stop();
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    fs::rename(db.GetPath("a") + "/" + archive, db.GetPath("a") + "/Gate_TEMP");
    Restart();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Exclude), ElementsAre("Gate"));
}

TEST_P(Engine, PostponesASplitWhileTheMainLockIsBusy) {
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(10);
    Restart();
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    {
        const NmThread::CmScopedCriticalSectionLock lock(db->GetMainLock());
        std::thread([&] { recorder.Write(0, 13); }).join();
    }
    EXPECT_THAT(Archives(), IsEmpty());
    recorder.Write(13, 14);
    EXPECT_THAT(Archives(), SizeIs(1));
}

// Counts how often somebody waits for the disk with the main lock, and without it. Every look-up of a table takes that
// lock, so a change of one table on a slow disk would stall all other cameras.
struct SmWatchedDisk : CmForwardingFiles {
    explicit SmWatchedDisk(NmThread::CmCriticalSection& lock) : mainLock(lock) {}
    int Sync(int file) override { return Look(), mNext.Sync(file); }
    int Remove(int folder, const char* name, int flags) override { return Look(), mNext.Remove(folder, name, flags); }
    void Look() {
        const std::lock_guard onlyOne(looking);  // Syncs may come at the same time.
        std::thread([this] {
            const bool entered = mainLock.TryEnter();
            if (entered) mainLock.Leave();
            ++(entered ? free : blocked);
        }).join();
    }
    NmThread::CmCriticalSection& mainLock;
    std::mutex looking;
    int free = 0, blocked = 0;
};

TEST_P(Engine, WaitsForTheDiskWithoutTheMainLock) {
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(10);
    Restart();
    db.Configure("a", db.LinkTo("b"));
    std::optional<CmTestRecorder> recorder;
    const SmEncryptionRequest secret{"secret", encryption_algorithm_t::Aes, 0};
    const struct {
        const char* name;
        std::function<void()> run;
    } operations[] = {
        {"Create", [&] { recorder.emplace(*db, "Gate", db.GetPath("a")); }},
        {"Split", [&] { recorder->Write(0, 13); }},
        {"Encrypt", [&] { db->Public_EncryptTable("Gate", secret); }},
        {"Sign", [&] { recorder->Write(13, 15), db->Public_SignTable("Gate", SmSignTable::Yes); }},
        {"Describe",
         [&] {
             db->Public_CloseTable(db->Public_CreateTable({"Gate", db.GetPath("a"), "text"}));
         }},
        {"Archive", [&] { db->Public_TriggerArchivingOfBank(db.GetPath("b")), db.RunTasks(); }},
        {"Move", [&] { db->Public_MoveTableToOtherBank("Gate", db.GetPath("b"), secret, SmSignTable::Yes); }},
        {"MakeAnArchive",
         [&] {
             db->Public_CloseTable(db->Public_CreateTable({"Empty", db.GetPath("a")})),
                 db->Public_MakeTableArchiveOfOtherTable("Empty", "Gate");
         }},
        {"Delete", [&] { recorder.reset(), db->Public_DeleteTable("Gate", Everything); }}};
    for (const auto& operation : operations) {
        SmWatchedDisk disk(db->GetMainLock());
        operation.run();
        EXPECT_GT(disk.free, 0) << operation.name;
        EXPECT_EQ(disk.blocked, 0) << operation.name;
    }
}

TEST_P(Engine, ABankArrivesWithoutTheMainLock) {
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "a", 0, 3);
    db.Stop();
    WriteText(db.GetPath("a") + "/Door/" + RepairFileName, "Door");
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    fs::remove_all(db.folder / "catalogue");
    db.Start({"b"});
    db.ConfigureTable("Gate", "<description>Main gate</description>");
    {
        SmWatchedDisk disk(db->GetMainLock());
        db->Public_AddBank(db.Describe("a"));
        db.RunRepairs();
        EXPECT_GT(disk.free, 0);
        EXPECT_EQ(disk.blocked, 0);
    }
    EXPECT_EQ(db->Public_GetConfigurationOfTable("Gate").description, "Main gate");
    EXPECT_EQ(db.Read("Door"), Numbers(0, 3));
}

TEST_P(Engine, MovingABankWaitsForASplit) {
    db.Record("Gate", "a", 0, 3);
    struct SmDisk : CmForwardingFiles {
        explicit SmDisk(std::function<void()> work) : move(std::move(work)) {}
        int Rename(const char* source, const char* target, unsigned flags) override {
            if (!begun.exchange(true)) {
                moved = std::async(std::launch::async, move);
                clock->AwaitWaiters(1);
            }
            return mNext.Rename(source, target, flags);
        }
        const std::function<void()> move;
        std::atomic<bool> begun = false;
        std::optional<CmManualClock> clock{std::in_place};
        std::future<void> moved;
    };
    {
        SmDisk disk([this] { db->Public_MoveAllTablesToOtherBank(db.GetPath("a"), db.GetPath("b")); });
        db.Split("Gate");
        disk.clock.reset();  // The move wakes up.
        EXPECT_NO_THROW(disk.moved.get());
    }
    EXPECT_THAT(db->Public_ListTableNames(db.GetPath("b"), SmArchives::Include), ElementsAre("Gate"));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, RefusesOneWriteInEachPeriodOnANearlyFullDisk) {
    db.configuration.tableSplit.minimumFreeDisk = 1000;
    Restart();
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    CmFakeFreeSpace space;
    space.Set(db.GetPath("a"), NmFile::SmSpace{999, 5000});
    EXPECT_THROW(recorder.Write(0, 1), CmWriteCursorNoDiskSpaceError);
    recorder.Write(1, 10);
    space.Set(db.GetPath("a"), NmFile::SmSpace{1000, 5000});
    recorder.Write(10, 11);
    recorder.Close();
    EXPECT_EQ(db.Read("Gate"), Numbers(1, 11));
}

TEST_P(Engine, ASplitSparesATableWithItsTemporaryName) {
    db.Record("Gate_TEMP", "a", 100, 102);
    db.Record("Gate", "a", 0, 2);
    EXPECT_EQ(CodeOf<CmTableError>([&] { db.Split("Gate", "gate_temp"); }), CmTableError::CreateLocalArchive);
    const std::string archive = db.Split("Gate");
    EXPECT_EQ(db.Split("Gate"), "");
    EXPECT_THAT(FailureOf([&] { db.Split(archive); }), HasSubstr("already an archive"));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate_TEMP"), Numbers(100, 102));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
}

TEST_P(Engine, SignsWhatIsLeftOfARecordingThatPauses) {
    CmManualClock clock;
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    db->Public_SignTable("Gate", SmSignTable::Yes);
    recorder.Write(0, 2);
    db->CheckDiskUsage();
    EXPECT_THAT(recorder.GetTable().GetPendingHashLists(), SizeIs(2));
    clock.Advance(CmTimeSpan::FromSeconds(30));
    db->CheckDiskUsage();
    EXPECT_THAT(recorder.GetTable().GetPendingHashLists(), IsEmpty());
}

TEST_P(Engine, SplitsAMonitoredTableThatHasStoppedRecording) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(3));
    db.configuration.tableSplit.maxTime = db.configuration.tableSplit.checkInterval = CmTimeSpan::FromSeconds(60);
    Restart();
    db.ConfigureTable("Gate", "<monitor_live_table_for_old_data>true</monitor_live_table_for_old_data>");
    // A check while the clock is ahead does not put off the others.
    clock.SetWallTime(TimeOfRecord(1'000'000));
    db->CheckDiskUsage();
    clock.SetWallTime(TimeOfRecord(3));
    for (const char* const name : {"Gate", "Door"}) db.Record(name, "a", 0, 3);

    // At 63 the records are not older than the limit yet, and at 122 the next check is not due.
    for (const int now : {63, 122, 123}) {
        clock.Advance(TimeOfRecord(now) - CmTimeStamp(NmTimeStamp::SmStampKind::Now));
        db->CheckDiskUsage();
        EXPECT_THAT(Archives(), SizeIs(now == 123 ? 1 : 0)) << now;
    }
    EXPECT_THAT(Archives("Door"), IsEmpty());
}

TEST_P(Engine, RangesAndDataFilesIncludeTheArchives) {
    using CmSlice = NmTimeStamp::CmTimeSlice;
    const auto slice = [](int begin, int end) { return CmSlice(TimeOfRecord(begin), TimeOfRecord(end)); };
    for (const int begin : {0, 10, 20, 30}) db.Record("Gate", "a", begin, begin + 3);
    const CmTablePtr table = db->Public_OpenTable("Gate");
    std::vector<CmSlice> ranges, inner;
    for (const char* const column : {"", static_cast<const char*>(MediaColumnName)}) {
        EXPECT_TRUE(db->Public_GetTimeRangesOfColumn(*table, column, SmRangeSource::Columns, ranges));
        EXPECT_THAT(ranges, ElementsAre(slice(0, 3), slice(10, 13), slice(20, 23), slice(30, 33)));
        EXPECT_FALSE(
            db->Public_GetTimeRangesOfColumnInTimeRange(*table, column, SmRangeSource::Columns, slice(11, 15), ranges));
        EXPECT_THAT(ranges, ElementsAre(slice(10, 13), slice(20, 23)));
    }
    EXPECT_TRUE(db->Public_GetTimeRangesOfColumnExt(*table, MediaColumnName, ranges, inner));
    EXPECT_THAT(inner, ElementsAre(slice(1, 2), slice(11, 12), slice(21, 22), slice(31, 32)));

    std::set<std::string> tables;
    for (const auto& [folder, files] : db->Public_GetDataFilesOfTable(*table, slice(21, 31)))
        for (const std::string& file : files) {
            EXPECT_TRUE(fs::exists(fs::path(folder) / file)) << folder << " " << file;
            tables.insert(*fs::relative(folder, db.GetPath("a")).begin());
        }
    EXPECT_THAT(tables, ElementsAre("Gate", Archives().back()));
    db->Public_CloseTable(table);
}

TEST_P(Engine, RangesWithinATimeIncludeTheOtherSideOfItsGaps) {
    using CmSlice = NmTimeStamp::CmTimeSlice;
    const auto slice = [](int begin, int end) { return CmSlice(TimeOfRecord(begin), TimeOfRecord(end)); };
    // The clock was set back before the third recording.
    const std::vector<CmSlice> recorded{slice(0, 5), slice(10, 15), slice(20, 50), slice(30, 35), slice(60, 65)};
    for (const auto& [begin, end] : {std::pair(0, 5), {10, 15}, {30, 35}, {20, 50}, {60, 65}})
        db.Record("Gate", "a", begin, end);
    const struct {
        const char* name;
        CmSlice range;
        std::vector<std::size_t> expected;
    } cases[] = {{"InsideAnArchive", slice(1, 2), {0}},     {"InAGap", slice(6, 7), {0, 1}},
                 {"BeginsInAGap", slice(7, 12), {0, 1}},    {"EndsInAGap", slice(12, 17), {1, 2}},
                 {"BehindAShortOne", slice(40, 45), {2}},   {"AcrossAll", slice(3, 70), {0, 1, 2, 3, 4}},
                 {"BeforeTheTable", slice(52, 55), {2, 4}}, {"AfterTheTable", slice(70, 80), {4}}};
    const CmTablePtr table = db->Public_OpenTable("Gate");
    for (const char* const column : {"", static_cast<const char*>(MediaColumnName)})
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) + column);
            std::vector<CmSlice> ranges, expected;
            for (const std::size_t each : c.expected) expected.push_back(recorded[each]);
            const bool found =
                db->Public_GetTimeRangesOfColumnInTimeRange(*table, column, SmRangeSource::Columns, c.range, ranges);
            EXPECT_EQ(ranges, expected);
            EXPECT_EQ(found, expected.back() == recorded.back());
        }
    std::vector<CmSlice> ranges;
    EXPECT_FALSE(db->Public_GetTimeRangesOfColumnInTimeRange(*table, MotionLevelGridColumnName, SmRangeSource::Columns,
                                                             slice(0, 70), ranges));
    EXPECT_THAT(ranges, IsEmpty());
    db->Public_CloseTable(table);
}

TEST_P(Engine, ASplitThatCannotBeTakenBackLosesNothing) {
    // The live table's folder moves away. After that, the disk refuses every move.
    struct SmStubbornDisk : CmForwardingFiles {
        int Rename(const char* source, const char* target, unsigned flags) override {
            if (std::exchange(moved, moved || std::string_view(target).ends_with("_TEMP")) &&
                fs::is_directory(source)) {
                errno = EIO;
                return -1;
            }
            return mNext.Rename(source, target, flags);
        }
        bool moved = false;
    };
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Record("Gate", "a", 0, 3);
    {
        const SmStubbornDisk disk;
        EXPECT_THROW(db.Split("Gate"), CmError);
    }
    EXPECT_FALSE(Exists("Gate")) << "Nobody knows what its folder holds.";
    db->CheckDiskUsage();
    db.RunRepairs();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3)) << "without another start";
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, ACameraWhoseDiskDiesDuringASplitCanBeRecordedElsewhere) {
    // After the live table's folder has moved away, the bank is removed, and the disk refuses every move.
    struct SmDyingDisk : CmForwardingFiles {
        explicit SmDyingDisk(CmDatabase& engine, const std::string& path) : database(engine), bank(path) {}
        int Rename(const char* source, const char* target, unsigned flags) override {
            if (!std::exchange(moved, moved || std::string_view(target).ends_with("_TEMP")) ||
                !fs::is_directory(source))
                return mNext.Rename(source, target, flags);
            if (!removal.valid()) {
                removal =
                    std::async(std::launch::async, [this] { database.Public_RemoveBank(bank, SmBankFiles::Keep); });
                // This thread holds the table's lock, with which it may not take the main lock.
                std::thread([this] {
                    while (database.Public_ListBanks().size() == 2) std::this_thread::yield();
                }).join();
            }
            errno = EIO;
            return -1;
        }
        CmDatabase& database;
        const std::string bank;
        bool moved = false;
        std::future<void> removal;
    };
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Record("Gate", "a", 0, 3);
    {
        SmDyingDisk disk(*db, db.GetPath("a"));
        EXPECT_THROW(db.Split("Gate"), CmError);
        disk.removal.get();
    }
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "b", 3, 5); }), "no error");
}

TEST_P(Engine, ReportsASplitThatFailsAtADiskCheck) {
    struct SmUnmovableFolders : CmForwardingFiles {
        int Rename(const char* source, const char* target, unsigned flags) override {
            if (!fs::is_directory(source)) return mNext.Rename(source, target, flags);
            errno = EIO;
            return -1;
        }
    };
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.configuration.tableSplit.checkInterval = CmTimeSpan::FromTicks(1);
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(1);
    Restart();
    db.ConfigureTable("Gate", "<monitor_live_table_for_old_data>true</monitor_live_table_for_old_data>");
    db.Record("Gate", "a", 0, 3);
    clock.Advance(CmTimeSpan::FromMinutes(2));
    db.events.Take();
    {
        const SmUnmovableFolders disk;
        db->CheckDiskUsage();
    }
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DiskUsageMonitorFailed));
    db->CheckDiskUsage();
    EXPECT_THAT(Archives(), SizeIs(1));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

}  // namespace
