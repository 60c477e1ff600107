// What limits delete, and what they leave alone, on full disks and after a clock was wrong.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "Database/Engine/DatabaseForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/OrdinaryUser.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using testing::Contains;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

constexpr int Minute = 60, Hour = 60 * Minute;  // in record numbers
constexpr std::uint64_t Kilobyte = 1 << 10;

class FullDisks : public testing::Test {
protected:
    void Start() {
        db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
        db.Start({"a", "b"});
        db->Public_SetStickers({});
    }
    std::string RecordArchive(const std::string& camera, const std::string& bank, int number) {
        mClock.SetWallTime(TimeOfRecord(number));
        CmTestRecorder(*db, camera, db.GetPath(bank)).Write(number, std::string(100 * Kilobyte, '.'));
        return db.Split(camera);
    }
    void Tick() {
        db->CheckDiskUsage();
        db.RunTasks();
    }
    std::size_t CountArchives(const std::string& bank) {
        return db->Public_ListTableNames(db.GetPath(bank), SmArchives::Include).size() -
               db->Public_ListTableNames(db.GetPath(bank), SmArchives::Exclude).size();
    }

    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase db{SmCatalogue::None};
};

// An archive disk is full all the time, but for the delete limit.
TEST_F(FullDisks, MakeRoomForAnArchiveBeforeItIsCopied) {
    constexpr std::uint64_t limit = 200 * Kilobyte;
    db.configuration.forceDeleteLimit = limit;
    Start();
    for (int hour = 0; hour < 5; ++hour) RecordArchive("Old", "b", hour * Hour);
    for (int hour = 5; hour < 8; ++hour) RecordArchive("Gate", "a", hour * Hour);
    CmSmallDisk disk(db.GetPath("b"), 100'000 * Kilobyte);
    disk.Fill(limit + Kilobyte);
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    std::uint64_t lowest = limit;
    db.RunTasks(CmTestProgress([&] {
        lowest = std::min(lowest, disk.Measure().available);
        return true;
    }));
    EXPECT_GE(disk.Measure().available, limit);
    EXPECT_GE(lowest, limit);
    EXPECT_EQ(CountArchives("a"), 0u);
    EXPECT_THAT(db->Public_ListTableNames(db.GetPath("b"), SmArchives::Include), SizeIs(1 + 2 + 3))
        << "The oldest archives have made room for as many new ones.";

    // If that is not possible, nothing is deleted for it.
    mClock.SetWallTime(TimeOfRecord(9 * Hour));
    CmTestRecorder(*db, "Gate", db.GetPath("a")).Write(9 * Hour, std::string(1000 * Kilobyte, '.'));
    db.Split("Gate");
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    disk.Fill(limit);
    db.events.Take();
    db.RunTasks();
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ArchivingTableFailed));
    EXPECT_EQ(CountArchives("b"), 5u);
}

TEST_F(FullDisks, KeepTheNewestHourOfEachCameraHoweverOftenItsRecorderBeginsAnew) {
    db.configuration.forceDeleteLimit = 10'000 * Kilobyte;
    Start();
    CmSmallDisk disk(db.GetPath("a"), 1'000'000 * Kilobyte);
    const auto record = [&](int begin, int end) {
        for (int number = begin; number < end; number += 10 * Minute) {
            mClock.SetWallTime(TimeOfRecord(number));
            db.Record("Gate", "a", number, number + 1);
        }
    };
    record(0, 3 * Hour);
    const auto readFrom = [&](int begin) {
        std::vector<int> numbers;
        for (int number = begin; number < 3 * Hour; number += 10 * Minute) numbers.push_back(number);
        return numbers;
    };
    EXPECT_EQ(db.Read("Gate"), readFrom(0));
    disk.Fill(0);
    for (int tick = 0; tick < 3; ++tick) Tick();
    const std::vector<int> newestHour = readFrom(2 * Hour);
    EXPECT_EQ(db.Read("Gate"), newestHour);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::NothingToDelete));
    Start();
    Tick();
    EXPECT_EQ(db.Read("Gate"), newestHour) << "also after a start";

    // Its age ends it.
    disk.Empty();
    db.Configure("a", "<max_minutes>60</max_minutes>");
    mClock.SetWallTime(TimeOfRecord(9 * Hour));
    Tick();
    mClock.Advance(CmTimeSpan::FromMinutes(11));
    Tick();
    EXPECT_THAT(db.Read("Gate"), SizeIs(1)) << "Only the live table is left.";
}

TEST_F(FullDisks, LoseTheirOldestMinutesIfTheyHoldLessThanAnHour) {
    db.configuration.forceDeleteLimit = 300 * Kilobyte;
    db.configuration.tableSplit.periodicCheckInterval = CmTimeSpan::FromSeconds(1);
    Start();
    CmSmallDisk disk(db.GetPath("a"), 4000 * Kilobyte);
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    for (int number = 0; number < 100; ++number) {
        mClock.SetWallTime(TimeOfRecord(number));
        recorder.Write(number, std::string(100 * Kilobyte, '.'));
        Tick();
        EXPECT_GE(db.Read("Gate").size(), std::min<std::size_t>(number + 1, 20)) << number;
        ASSERT_GT(disk.Measure().available, 0u) << number;
    }
}

TEST_F(FullDisks, AreFullAsSoonAsTheyCanHoldNoMoreFiles) {
    constexpr std::uint64_t size = 100'000'000 * Kilobyte, mostFiles = 500;
    db.configuration.forceDeleteLimit = size / 10;
    Start();
    CmSmallDisk disk(db.GetPath("a"), size, mostFiles);
    std::size_t kept = 0;
    for (int hour = 0; hour < 100; ++hour) {
        RecordArchive("Gate", "a", hour * Hour);
        Tick();
        ASSERT_GT(disk.Measure().availableFiles, 0u) << hour;
        kept = CountArchives("a");
    }
    EXPECT_GT(kept, 10u) << "It deletes no more than it has to.";
}

TEST_F(FullDisks, AnArchiveThatCannotBeDeletedIsNotCopiedAgainAndAgain) {
    Start();
    const std::string archive = RecordArchive("Gate", "a", 0), folder = db.GetPath("a") + "/" + archive;
    db.Configure("a", "<max_minutes>60</max_minutes>" + db.LinkTo("b"));
    fs::permissions(folder,
                    fs::perms::owner_read | fs::perms::owner_exec | fs::perms::others_read | fs::perms::others_exec);
    {
        for (const auto& each : fs::recursive_directory_iterator(db.folder.GetPath()))
            if (each.path() != folder) (void)!::chown(each.path().c_str(), 65534, 65534);
        const CmOrdinaryUser user({db.folder.GetPath()});
        for (int hour = 10; hour < 15; ++hour) {
            mClock.SetWallTime(TimeOfRecord(hour * Hour));
            Tick();
        }
    }
    EXPECT_EQ(CountArchives("b"), 0u);
    EXPECT_THAT(db.Read("Gate"), SizeIs(1));
    fs::permissions(folder, fs::perms::all);
    mClock.Advance(CmTimeSpan::FromMinutes(90));
    Tick();
    EXPECT_EQ(CountArchives("b"), 1u);
}

// --- Ages ---

class Ages : public FullDisks, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, Ages, testing::Bool(),
                         [](const auto& info) { return info.param ? "WithRestarts" : "WhileItRuns"; });

TEST_P(Ages, AMonthThatTheClockWasBehindDeletesNothing) {
    constexpr int month = 31 * 24 * Hour;
    Start();
    db.Configure("a", "<max_minutes>4320</max_minutes>");
    std::vector<int> numbers;
    std::vector<std::string> archives;
    const auto record = [&](int begin, int hours, int error) {
        for (int number = begin; number < begin + hours * Hour; number += Hour) {
            mClock.SetWallTime(TimeOfRecord(number - error));
            db.Record("Gate", "a", number, number + 1);
            archives.push_back(db.Split("Gate"));
            numbers.push_back(number);
            Tick();
        }
        if (GetParam()) Start();
    };
    record(0, 3, 0);
    record(3 * Hour, 100, month);
    record(103 * Hour, 2, 0);
    for (int minutes = 0; minutes < 30; minutes += 5) {
        mClock.Advance(CmTimeSpan::FromMinutes(5));
        Tick();
    }
    // The first hours are older than three days by now.
    const std::vector<int> played = db.Read("Gate");
    EXPECT_THAT(played, SizeIs(testing::AllOf(testing::Ge(72u), testing::Le(74u))));
    EXPECT_TRUE(std::equal(played.rbegin(), played.rend(), numbers.rbegin()));
}

TEST_P(Ages, ALiveTableIsNeverOlderThanWhatWasRecordedBefore) {
    constexpr int day = 24 * Hour;
    Start();
    for (int number = 0; number < 9 * day; number += day) {
        mClock.SetWallTime(TimeOfRecord(number));
        db.Record("Gate", "a", number, number + 1);
        if (number < 8 * day) db.Split("Gate");
    }
    // An earlier version has made these archives, and has left the age in the live table.
    const CmTablePtr live = db->Public_OpenTable("Gate");
    db->Public_SetMetaDataOfTable(*live, RecordingTimeKey, std::to_string(TimeOfRecord(0).GetAsMilliseconds()));
    db->Public_CloseTable(live);
    if (GetParam()) Start();
    db.Configure("a", "<max_minutes>7200</max_minutes>");
    db.Record("Gate", "a", 8 * day + Minute, 8 * day + Minute + 1);
    for (int tick = 0; tick < 2; ++tick) {
        mClock.Advance(CmTimeSpan::FromMinutes(11));
        Tick();
    }
    EXPECT_THAT(db.Read("Gate"), testing::IsSupersetOf({4 * day, 7 * day, 8 * day, 8 * day + Minute}));
    EXPECT_THAT(db.Read("Gate"), Not(Contains(0)));
}

}  // namespace
