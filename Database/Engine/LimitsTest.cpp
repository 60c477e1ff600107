// What limits delete, and what they leave alone, on full disks and after a clock was wrong.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <optional>

#include "Database/Engine/EngineForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/OrdinaryUser.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::AnyOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::Pair;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

// One record number stands for one second, so Hour is 3600 numbers, and the same arithmetic serves
// for record numbers and for wall times through TimeOfRecord.
constexpr int Minute = 60, Hour = 60 * Minute;  // in record numbers
// The 64-bit type matters, because products such as 100'000'000 * Kilobyte, about 10^11 bytes, do
// not fit into 32 bits.
constexpr std::uint64_t Kilobyte = 1 << 10;

// Each test fills a simulated disk, moves a manual clock and then counts or reads what is left.
// The limits have to be in db.configuration before Start, and the disk is usually created after
// the archives, so that recording them does not yet meet the limit.
class FullDisks : public testing::Test {
protected:
    // Calling this a second time is how the tests restart the server. It also tells the engine
    // that there are no stickers. A test that needs them to be unknown calls db.Start itself.
    void Start() {
        db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
        db.Start({"a", "b"});
        db->Public_SetStickers({});
    }
    // Writes one record of 100 KB at its own wall time and splits it off, so each archive has a
    // known size and age. The recorder is a temporary and is gone before the split. The clock
    // stays at the record's time, also if that is earlier than before.
    std::string RecordArchive(const std::string& camera, const std::string& bank, int number) {
        mClock.SetWallTime(TimeOfRecord(number));
        CmTestRecorder(*db, camera, db.GetPath(bank)).Write(number, std::string(100 * Kilobyte, '.'));
        return db.Split(camera);
    }
    // The check only queues what has to be deleted or archived, and nothing happens to the tables
    // until the tasks run. Tests that interfere in between call the two separately.
    void Tick() {
        db->CheckDiskUsage();
        db.RunTasks();
    }
    // Archives are the tables that are listed only with Include. A bank with the live table "Old"
    // and its five archives gives 6 - 1 = 5.
    std::size_t CountArchives(const std::string& bank) {
        return db->Public_ListTableNames(db.GetPath(bank), SmArchives::Include).size() -
               db->Public_ListTableNames(db.GetPath(bank), SmArchives::Exclude).size();
    }

    // The order of these members counts: the clock and the skipped syncs exist before the database
    // starts to use them, and they are destroyed after it.
    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase db{SmCatalogue::None};
};

// An archive disk is full all the time, but for the delete limit.
TEST_F(FullDisks, MakeRoomForAnArchiveBeforeItIsCopied) {
    constexpr std::uint64_t limit = 200 * Kilobyte;
    db.configuration.forceDeleteLimit = limit;
    Start();
    // Five archives of 100 KB are in the destination, and the three that will be copied there are
    // newer than all of them.
    for (int hour = 0; hour < 5; ++hour) RecordArchive("Old", "b", hour * Hour);
    for (int hour = 5; hour < 8; ++hour) RecordArchive("Gate", "a", hour * Hour);
    CmSmallDisk disk(db.GetPath("b"), 100'000 * Kilobyte);
    // Fill leaves the given number of bytes available, here 201 KB. One copy of 100 KB would leave
    // 101 KB, less than the limit of 200 KB, so an old archive must go before each copy.
    disk.Fill(limit + Kilobyte);
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    std::uint64_t lowest = limit;
    // The progress callback runs while the tasks work, so it also sees the space in the middle of
    // a copy. Measuring only at the end would miss a disk that was below the limit for a moment.
    db.RunTasks(CmTestProgress([&] {
        lowest = std::min(lowest, disk.Measure().available);
        return true;
    }));
    EXPECT_GE(disk.Measure().available, limit);
    EXPECT_GE(lowest, limit);
    EXPECT_EQ(CountArchives("a"), 0u);
    // These are the live table "Old", two of its five archives and the three new ones. The live
    // table "Gate" stays in bank "a".
    EXPECT_THAT(db->Public_ListTableNames(db.GetPath("b"), SmArchives::Include), SizeIs(1 + 2 + 3))
        << "The oldest archives have made room for as many new ones.";

    // If that is not possible, nothing is deleted for it.
    mClock.SetWallTime(TimeOfRecord(9 * Hour));
    // This archive is larger than everything that could make room for it: the five archives in "b"
    // hold about 500 KB, and with the 200 KB that are available that is 700 KB, not 1000 KB.
    CmTestRecorder(*db, "Gate", db.GetPath("a")).Write(9 * Hour, std::string(1000 * Kilobyte, '.'));
    db.Split("Gate");
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    disk.Fill(limit);
    // Drops the events of the successful copies, so that the failure found below belongs to this
    // attempt.
    db.events.Take();
    db.RunTasks();
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ArchivingTableFailed));
    // Deleting all five would still not have been enough, so all five must be there: two old ones
    // and three copies.
    EXPECT_EQ(CountArchives("b"), 5u);
}

// Another program has filled it. On the archive's own disk, the source frees as much as the copy takes.
// Without a further destination, the archive limit deletes, too.
TEST_F(FullDisks, GetNoCopyThatTheNextCheckWouldDelete) {
    // With 250 KB available the disk is below this limit already, and a copy of 100 KB would leave
    // 150 KB.
    db.configuration.forceArchiveLimit = 300 * Kilobyte;
    Start();
    db.Configure("a", db.LinkTo("b"));
    // The archive that was not copied in the first round is still in "a" in the second one. On a
    // shared disk both are then moved, which explains the count of 2.
    for (const bool isSameDisk : {false, true}) {
        SCOPED_TRACE(isSameDisk);
        RecordArchive("Gate", "a", 0);
        CmSmallDisk disk(isSameDisk ? db.folder.GetPath() : db.GetPath("b"), 100'000 * Kilobyte);
        disk.Fill(250 * Kilobyte);
        db->Public_TriggerArchivingOfBank(db.GetPath("b"));
        db.RunTasks();
        EXPECT_EQ(CountArchives("b"), isSameDisk ? 2u : 0u);
    }
}

// The queue holds both a deletion and a copy when the tables disappear. Each task has to accept
// that its archive is gone and end without reporting a failure.
TEST_F(FullDisks, ReportNoFailureIfSomebodyElseDeletesAnArchiveFirst) {
    db.configuration.forceDeleteLimit = 200 * Kilobyte;
    Start();
    for (int hour = 0; hour < 5; ++hour) RecordArchive("Old", "b", hour * Hour);
    RecordArchive("Gate", "a", 5 * Hour);
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    CmSmallDisk disk(db.GetPath("b"), 100'000 * Kilobyte);
    // With 100 KB left of the required 200 KB, the check below queues deletions in addition to the
    // archiving that was triggered before.
    disk.Fill(100 * Kilobyte);
    db->CheckDiskUsage();
    db.events.Take();
    db.RunTasks(CmTestProgress([&] {
        // The callback can run again after the tables are gone, and Attempt keeps the exception of
        // such a call from ending the test.
        for (const char* const camera : {"Old", "Gate"}) Attempt([&] { db->Public_DeleteTable(camera, Everything); });
        return true;
    }));
    EXPECT_THAT(db.events.TakeIds(),
                Not(AnyOf(Contains(SmEventId::DeletingTableFailed), Contains(SmEventId::ArchivingTableFailed))));
}

// Keeps the space of what is deleted, for a while or for good.
class CmSnapshot : public CmForwardingFiles {
public:
    // The default delay is for tests in which deleting never gives space back while the object
    // lives. With a positive delay the space returns that long after the last removal.
    explicit CmSnapshot(std::string folder, CmTimeSpan delay = CmTimeSpan::FromMilliseconds(-1))
        : mFolder(std::move(folder)), mDelay(delay) {}
    int Remove(int at, const char* name, int flags) override {
        struct stat file {};
        // The size has to be read before the file is removed, since there is nothing to ask
        // afterwards. Only regular files count, and a symbolic link is not followed, so its target
        // is not counted by mistake.
        if (::fstatat(at, name, &file, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(file.st_mode)) mKept += file.st_size;
        // Each removal starts the delay anew, so the space of an archive with several files comes
        // back in one piece, after the last of them.
        mEnd = NmThread::CmDeadline::After(mDelay);
        return mNext.Remove(at, name, flags);
    }
    int GetSpace(const char* path, NmFile::SmSpace& space) override {
        const int result = mNext.GetSpace(path, space);
        // This must come before the subtraction below, so that the first question after the
        // deadline already gets the full space.
        if (mEnd.load().IsOver()) mKept = 0;
        // Other folders keep their real numbers. The subtraction is bounded because the values are
        // unsigned: with 50 KB available and 100 KB kept, the result is 0 and not a huge number.
        if (std::string_view(path).starts_with(mFolder))
            space.available -= std::min<std::uint64_t>(space.available, mKept.load());
        return result;
    }

private:
    const std::string mFolder;
    const CmTimeSpan mDelay;
    // Both values are atomic because files may be removed on one thread while another one asks for
    // the space.
    std::atomic<std::uint64_t> mKept = 0;
    // Before the first removal there is nothing to give back, so the deadline starts as one that
    // never ends.
    std::atomic<NmThread::CmDeadline> mEnd{NmThread::CmDeadline::Never()};
};

TEST_F(FullDisks, GoOnDeletingWhereSpaceAppearsAMomentLater) {
    constexpr std::uint64_t limit = 300 * Kilobyte;
    db.configuration.forceDeleteLimit = limit;
    Start();
    for (int hour = 0; hour < 10; ++hour) RecordArchive("Old", "a", hour * Hour);
    CmSmallDisk disk(db.folder.GetPath(), 1'000'000 * Kilobyte);
    const CmSnapshot xfs(db.folder.GetPath(), CmTimeSpan::FromMilliseconds(8));
    // Each round begins 1 KB below the limit, so a single archive of 100 KB is enough. An engine
    // that looked only once, before the 8 ms were over, would see no gain and delete more than one
    // or give up. After five rounds 5 of the 10 archives are left.
    for (std::size_t left = 9; left >= 5; --left) {
        disk.Fill(limit - Kilobyte);
        Tick();
        EXPECT_EQ(CountArchives("a"), left);
    }
}

TEST_F(FullDisks, LoseOnlyAFewArchivesIfThatFreesNoSpace) {
    constexpr std::uint64_t limit = 300 * Kilobyte;
    constexpr std::size_t count = 45;
    db.configuration.forceDeleteLimit = limit;
    // The loss has to be bounded on both ways to a deletion: the check of the limit, and making
    // room for a copy.
    for (const bool isForCopy : {false, true}) {
        SCOPED_TRACE(isForCopy ? "for a copy" : "for the limit");
        Start();
        for (int hour = 0; hour < int{count}; ++hour) RecordArchive("Old", "a", hour * Hour);
        RecordArchive("Gate", "b", count * Hour);
        db.Configure("b", db.LinkTo("a"));
        CmSmallDisk disk(db.folder.GetPath(), 1'000'000 * Kilobyte);
        std::optional<CmSnapshot> snapshot(db.folder.GetPath());
        // For the limit, 299 KB are 1 KB too few. For a copy, 350 KB satisfy the limit of 300 KB,
        // but not after a copy of 100 KB, so only the copy asks for deletions.
        disk.Fill(isForCopy ? limit + 50 * Kilobyte : limit - Kilobyte);
        const auto live = [&] {
            for (int minute = 0; minute < 25; ++minute) {
                // Restarts at minutes 5 and 15. Together with the Start above that makes three
                // before the archives are counted, and whatever the engine has learned only in
                // memory is lost each time.
                if (minute % 10 == 5) Start();
                if (isForCopy) db->Public_TriggerArchivingOfBank(db.GetPath("a"));
                Tick();
                mClock.Advance(CmTimeSpan::FromMinutes(1));
            }
        };
        live();
        const std::size_t left = CountArchives("a");
        // At least 15 of the 45 archives must survive, although no deletion shows any effect.
        // Without a bound, the engine would go on until none were left.
        EXPECT_GE(left, count / 3) << "The server was started three times.";
        EXPECT_TRUE(db.events.GetProblems().Has(SmEventId::NothingToDelete, db.GetPath("a")));
        // Now the space of everything that was deleted appears. One archive of 100 KB is enough to
        // be above the limit again, so the problem must end, and the second run must cost no
        // further archive.
        snapshot.reset();
        live();
        EXPECT_FALSE(db.events.GetProblems().Has(SmEventId::NothingToDelete, db.GetPath("a")));
        EXPECT_EQ(CountArchives("a"), left);
        // The next round uses the same cameras and counts from the beginning, so nothing of this
        // one may remain.
        for (const char* const camera : {"Old", "Gate"})
            db->Public_DeleteTable(camera, SmSelectTables::Table | SmSelectTables::ArchivesInSameBank |
                                               SmSelectTables::ArchivesInOtherBanks);
    }
}

// There can be few more files, and large archives free few of them.
TEST_F(FullDisks, GoOnDeletingWhereFilesAreShortAndNotBytes) {
    // Leaves bytes in plenty but few files. What other programs hold is a fixed number, so that
    // files freed by a deletion show up in the result.
    class CmFewFiles : public CmSmallDisk {
    public:
        // The share of the others is measured once, when the archives are already there. At that
        // moment exactly `left` files are available, and each one deleted later adds to that.
        CmFewFiles(const std::string& folder, std::uint64_t left)
            : CmSmallDisk(folder, 1'000'000 * Kilobyte, 1'000'000), mOthers(Measure().availableFiles - left) {}
        int GetSpace(const char* path, NmFile::SmSpace& space) override {
            const int result = CmSmallDisk::GetSpace(path, space);
            // The bound keeps the unsigned count from wrapping below zero.
            space.availableFiles -= std::min(space.availableFiles, mOthers);
            return result;
        }

    private:
        const std::uint64_t mOthers;
    };
    constexpr std::uint64_t limit = 400 * Kilobyte;
    db.configuration.forceDeleteLimit = limit;
    Start();
    for (int hour = 0; hour < 20; ++hour) RecordArchive("Old", "a", hour * Hour);
    // At 1 KB each, 300 files count as 300 KB against a limit of 400 KB, so about 100 files must
    // be freed. One archive has only a few of them, and the engine must go on over many deletions
    // without deciding that they are useless.
    const CmFewFiles disk(db.folder.GetPath(), 300);  // 1 KB each.
    for (int minute = 0; minute < 30; ++minute) {
        Tick();
        mClock.Advance(CmTimeSpan::FromMinutes(1));
    }
    EXPECT_FALSE(db.events.GetProblems().Has(SmEventId::NothingToDelete, db.GetPath("a")));
    EXPECT_GE(CmDatabaseStorage::GetAvailableSpace(db.GetPath("a")), limit);
    // More than 5 of the 20 archives have to remain, so it must stop once the 100 files are free.
    EXPECT_GT(CountArchives("a"), 5u);
}

struct SmQuotaCase {
    const char *name, *limited, *recorded;  // The latter two are banks.
};
// GoogleTest finds this by its argument's type and shows the name of the case. Otherwise it would
// print the bytes of the pointers.
void PrintTo(const SmQuotaCase& c, std::ostream* out) { *out << c.name; }
class Quotas : public FullDisks, public testing::WithParamInterface<SmQuotaCase> {};

// Only one of the banks on a disk is in a folder that has a quota. Another one has older archives.
TEST_P(Quotas, OnlyDeleteWhatIsInTheirFolder) {
    const SmQuotaCase& c = GetParam();
    // These lines repeat the fixture's Start for three banks, because that one starts only "a" and
    // "b".
    db.configuration.forceDeleteLimit = 300 * Kilobyte;
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    db.Start({"a", "b", "c"});
    db->Public_SetStickers({});
    // The view makes this a comparison of the text. Two plain pointers would be compared as
    // addresses.
    const bool isCopied = std::string_view(c.limited) != c.recorded;
    if (isCopied) db.Configure(c.recorded, db.LinkTo(c.limited));
    for (int hour = 0; hour < 5; ++hour) RecordArchive("Old", "b", hour * Hour);
    // The disk itself has plenty of room, and only the folder of one bank is limited to 1500 KB.
    // Deleting the older archives in "b" would free nothing under that quota.
    const CmSmallDisk disk(db.folder.GetPath(), 10'000'000 * Kilobyte), quota(db.GetPath(c.limited), 1500 * Kilobyte);
    for (int hour = 5; hour < 25; ++hour) {
        RecordArchive("New", "b", hour * Hour);
        // These 20 archives of 100 KB need 2000 KB, more than the quota. They get into the limited
        // bank either directly or, if the banks differ, as copies.
        RecordArchive("Gate", c.recorded, hour * Hour);
        if (isCopied) db->Public_TriggerArchivingOfBank(db.GetPath(c.limited));
        Tick();
        ASSERT_GT(quota.Measure().available, 150 * Kilobyte) << hour;
    }
    // The 5 old archives and the 20 of "New" are all still there, although the oldest of all are
    // among them.
    EXPECT_EQ(CountArchives("b"), 25u);
    EXPECT_GT(CountArchives(c.limited), 5u);
}
INSTANTIATE_TEST_SUITE_P(, Quotas,
                         testing::Values(SmQuotaCase{"OfTheFirstBank", "a", "a"},
                                         SmQuotaCase{"OfTheLastBank", "c", "c"},
                                         SmQuotaCase{"OfABankForCopies", "a", "c"}),
                         [](const auto& info) { return std::string(info.param.name); });

// The other disk may have stopped answering.
TEST_F(FullDisks, DoNotWaitForAnArchiveThatIsBeingCopied) {
    constexpr std::uint64_t limit = 200 * Kilobyte;
    db.configuration.forceDeleteLimit = limit;
    Start();
    for (const int hour : {0, 1}) RecordArchive("Gate", "a", hour * Hour);
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    CmSmallDisk disk(db.folder.GetPath(), 1'000'000 * Kilobyte);
    bool isFull = false;
    // The first call comes while an archive is being copied, and only then does the disk fall to
    // 150 KB, below the limit. The exchange makes this happen once; later calls do nothing.
    db.RunTasks(CmTestProgress([&] {
        if (std::exchange(isFull, true)) return true;
        disk.Fill(limit - 50 * Kilobyte);
        // Checking from inside the running task queues the deletion while the copy still has its
        // archive in use. The engine has to pick the other archive instead of waiting for that
        // one.
        db->CheckDiskUsage();
        return true;
    }));
    // One archive was moved to "b" and the other one was deleted, so none is left in "a". The
    // deleted one was also waiting to be copied, and its disappearance must not count as a failed
    // copy.
    EXPECT_EQ(CountArchives("a"), 0u);
    EXPECT_EQ(CountArchives("b"), 1u);
    const auto ids = db.events.TakeIds();
    EXPECT_THAT(ids, Contains(SmEventId::DeletingTableSucceeded).Times(1));
    EXPECT_THAT(ids, Not(Contains(SmEventId::ArchivingTableFailed)));
}

TEST_F(FullDisks, LoseNothingToAMoveWhileTheStickersAreUnknown) {
    db.configuration.forceDeleteLimit = 200 * Kilobyte;
    Start();
    for (int hour = 0; hour < 5; ++hour) RecordArchive("Old", "a", hour * Hour);
    RecordArchive("Gate", "b", 5 * Hour);
    CmSmallDisk disk(db.GetPath("a"), 1'000'000 * Kilobyte);
    // The move brings 100 KB and would leave 110 KB, below the limit of 200 KB, so with known
    // stickers it would be a reason to delete old archives.
    disk.Fill(210 * Kilobyte);
    // This is not the fixture's Start, so after the restart the engine has not been told which
    // archives have stickers.
    db.Start({"a", "b"});
    db->Public_MoveAllTablesToOtherBank(db.GetPath("b"), db.GetPath("a"));
    db.RunTasks();
    // The five old archives are untouched, and the moved one has arrived all the same.
    EXPECT_EQ(CountArchives("a"), 5u + 1u);
}

TEST_F(FullDisks, KeepTheNewestHourOfEachCameraHoweverOftenItsRecorderBeginsAnew) {
    db.configuration.forceDeleteLimit = 10'000 * Kilobyte;
    Start();
    CmSmallDisk disk(db.GetPath("a"), 1'000'000 * Kilobyte);
    // Each call of db.Record is a new recorder, as if the camera connected again every ten
    // minutes. Three hours give 18 short records.
    const auto record = [&](int begin, int end) {
        for (int number = begin; number < end; number += 10 * Minute) {
            mClock.SetWallTime(TimeOfRecord(number));
            db.Record("Gate", "a", number, number + 1);
        }
    };
    record(0, 3 * Hour);
    // Computes what a reader must see if everything before `begin` is gone. From 2 * Hour on,
    // these are the six numbers 7200, 7800 and so on up to 10200.
    const auto readFrom = [&](int begin) {
        std::vector<int> numbers;
        for (int number = begin; number < 3 * Hour; number += 10 * Minute) numbers.push_back(number);
        return numbers;
    };
    EXPECT_EQ(db.Read("Gate"), readFrom(0));
    // No deletion can reach the limit now, so the engine would take everything if the newest hour
    // were not exempt. Several ticks show that it also stops there.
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
    // The exemption holds only against a full disk. An age limit of one hour must still delete the
    // same records at nine hours.
    db.Configure("a", "<max_minutes>60</max_minutes>");
    mClock.SetWallTime(TimeOfRecord(9 * Hour));
    Tick();
    mClock.Advance(CmTimeSpan::FromMinutes(11));
    Tick();
    EXPECT_THAT(db.Read("Gate"), SizeIs(1)) << "Only the live table is left.";
}

// It takes what is deleted, too.
TEST_F(FullDisks, KeepTheNewestHourFromAProgramThatFillsThem) {
    db.configuration.forceDeleteLimit = 1500 * Kilobyte;
    Start();
    CmSmallDisk disk(db.GetPath("a"), 16'000 * Kilobyte);
    // Fifteen archives hold 1500 KB, and eight records of one second each follow in the next hour.
    // Only these eight belong to what must be kept.
    for (int hour = 0; hour < 15; ++hour) RecordArchive("Gate", "a", hour * Hour);
    for (int number = 15 * Hour; number < 15 * Hour + 8; ++number)
        CmTestRecorder(*db, "Gate", db.GetPath("a")).Write(number, std::string(100 * Kilobyte, '.'));
    for (int tick = 0; tick < 6; ++tick) {
        // Filling the disk again before each tick takes away what the last deletion gave back, so
        // the engine never gets nearer to its limit.
        disk.Fill(0);
        Tick();
        mClock.Advance(CmTimeSpan::FromSeconds(10));
    }
    EXPECT_THAT(db.Read("Gate"), SizeIs(8));
}

// A record of 100 KB arrives each second, so a disk of 4000 KB holds 40 seconds, less the limit
// and what others use. With a limit of 800 and 2500 for others, 4000 - 2500 - 800 = 700 KB are
// left, or 7 seconds, of which at least 4 must be kept.
struct SmSmallDiskCase {
    const char* name;
    std::uint64_t limit, others;  // kilobytes, of a disk with 4000
    int secondsBetweenChecks;
    std::size_t kept;     // seconds, at least
    int secondsLate = 0;  // From a record's begin by the camera's clock until it arrives, just before the check.
};
void PrintTo(const SmSmallDiskCase& c, std::ostream* out) { *out << c.name; }
class SmallDisks : public FullDisks, public testing::WithParamInterface<SmSmallDiskCase> {};

TEST_P(SmallDisks, LoseOnlyTheirOldestMinutes) {
    const SmSmallDiskCase& c = GetParam();
    db.configuration.forceDeleteLimit = c.limit * Kilobyte;
    // The engine is given the same interval in which the test calls the check, so it can know how
    // much arrives until the next one.
    db.configuration.tableSplit.periodicCheckInterval = CmTimeSpan::FromSeconds(c.secondsBetweenChecks);
    Start();
    CmSmallDisk disk(db.GetPath("a"), 4000 * Kilobyte);
    disk.Fill((4000 - c.others) * Kilobyte);
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    for (int number = 0; number < 100; ++number) {
        mClock.SetWallTime(TimeOfRecord(number));
        // A late camera stamps its records in the past. With secondsLate = 3600, the record that
        // arrives at second 10 claims to begin at -3590, and it must not be taken for an old one.
        recorder.Write(number - c.secondsLate, std::string(100 * Kilobyte, '.'));
        if (number % c.secondsBetweenChecks != 0) continue;
        // Moves the clock past the end of the record that has just arrived. In the late cases the
        // clock stays, so the check follows directly on the arrival.
        if (c.secondsLate == 0) mClock.SetWallTime(TimeOfRecord(number + 1));
        Tick();
        // At the beginning there are fewer records than the case demands: at number 5 with kept =
        // 20, all 6 must be there.
        EXPECT_GE(db.Read("Gate").size(), std::min<std::size_t>(number + 1, c.kept)) << number;
        ASSERT_GT(disk.Measure().available, 0u) << number;
    }
}
INSTANTIATE_TEST_SUITE_P(, SmallDisks,
                         testing::Values(SmSmallDiskCase{"OfLessThanAnHour", 300, 0, 1, 20},
                                         SmSmallDiskCase{"OfWhichMostMustStayFree", 3500, 0, 1, 3},
                                         SmSmallDiskCase{"ThatOtherProgramsUse", 800, 2500, 1, 4},
                                         SmSmallDiskCase{"ThatOtherProgramsHaveNearlyFilled", 100, 3600, 1, 2},
                                         SmSmallDiskCase{"ThatAreSplitJustBeforeACheck", 3500, 0, 10, 10, 1},
                                         SmSmallDiskCase{"OfACameraWithASlowClock", 3500, 0, 10, 10, Hour}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(FullDisks, LoseOnlyTheOldestMinutesOfABankThatIsSmallerThanAnHour) {
    Start();
    // The disk is far too large to matter, so that only the size of the bank, 2 MB, can delete
    // anything.
    const CmSmallDisk disk(db.GetPath("a"), 1'000'000 * Kilobyte);
    db.Configure("a", "<max_size_in_mb>2</max_size_in_mb>");
    // Ten more cameras record in "b". If they had a share in the size of "a", too little of it
    // would be left for "Gate".
    for (int number = 0; number < 10; ++number) db.Record("Yard " + std::to_string(number), "b", 0, 1);
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    for (int minute = 0; minute < 70; ++minute) {
        mClock.SetWallTime(TimeOfRecord(minute * Minute));
        recorder.Write(minute * Minute, std::string(100 * Kilobyte, '.'));
        Tick();
        // At 100 KB per minute, 2 MB hold about 20 minutes, and an hour would need 6000 KB. If
        // tables were split only after an hour, one deletion would take nearly everything, so at
        // least 10 minutes must remain after each tick.
        EXPECT_GE(db.Read("Gate").size(), std::min<std::size_t>(minute + 1, 10)) << minute;
    }
    EXPECT_LE(db.Read("Gate").size(), 20u);
    EXPECT_LE(CountArchives("a"), 2u) << "Cameras of other banks take nothing of its size.";
}

TEST_F(FullDisks, HaveRoomForTheNextEventsOfAllCameras) {
    db.configuration.forceDeleteLimit = 300 * Kilobyte;
    Start();
    const CmSmallDisk disk(db.GetPath("a"), 4000 * Kilobyte);
    const auto name = [](int number) { return "Gate " + std::to_string(number % 10); };
    // A small record for each of the ten cameras makes them all known to the engine before the
    // large ones begin.
    for (int number = 0; number < 10; ++number) db.Record(name(number), "a", number, number + 1);
    // The cameras take turns, one record of 100 KB per second. The 90 records need 9000 KB on a
    // disk of 4000 KB, and there must be something available after each tick, whichever camera
    // comes next.
    for (int number = 10; number < 100; ++number) {
        mClock.SetWallTime(TimeOfRecord(number));
        CmTestRecorder(*db, name(number), db.GetPath("a")).Write(number, std::string(100 * Kilobyte, '.'));
        Tick();
        ASSERT_GT(disk.Measure().available, 0u) << number;
    }
}

TEST_F(FullDisks, AreFullAsSoonAsTheyCanHoldNoMoreFiles) {
    constexpr std::uint64_t size = 100'000'000 * Kilobyte, mostFiles = 500;
    // Bytes are never short here: 100 archives of 100 KB are nothing against the nine tenths that
    // may be used. Only the 500 files can run out.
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
    // Without the right to write to this folder, its files can be read and copied but not removed.
    // A move would thus leave the source behind and could be repeated at each check.
    fs::permissions(folder,
                    fs::perms::owner_read | fs::perms::owner_exec | fs::perms::others_read | fs::perms::others_exec);
    {
        // The engine must still be able to write everywhere else, so all but this folder gets the
        // other owner. The negation only silences the compiler's warning about an ignored result.
        for (const auto& each : fs::recursive_directory_iterator(db.folder.GetPath()))
            if (each.path() != folder) (void)!::chown(each.path().c_str(), 65534, 65534);
        // A privileged process ignores the permission bits, so the engine runs as an ordinary user
        // until the end of this block. The permissions are restored after that.
        const CmOrdinaryUser user({db.folder.GetPath()});
        for (int hour = 10; hour < 15; ++hour) {
            mClock.SetWallTime(TimeOfRecord(hour * Hour));
            Tick();
        }
    }
    // No copy may exist as long as the source cannot be deleted, and the record must still be read
    // once.
    EXPECT_EQ(CountArchives("b"), 0u);
    EXPECT_THAT(db.Read("Gate"), SizeIs(1));
    fs::permissions(folder, fs::perms::all);
    // Once the folder can be written, the archive must be moved after all, so the failure may
    // delay it but not exclude it.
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
    // 4320 minutes are three days, or 72 hourly archives.
    db.Configure("a", "<max_minutes>4320</max_minutes>");
    std::vector<int> numbers;
    std::vector<std::string> archives;
    // `error` is how far the clock is behind while these hours are recorded. The camera's own
    // times stay right throughout.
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
    // A hundred hours arrive under a clock that is a month behind. Judged by that clock, they
    // would all be a month old as soon as it is corrected.
    record(3 * Hour, 100, month);
    record(103 * Hour, 2, 0);
    for (int minutes = 0; minutes < 30; minutes += 5) {
        mClock.Advance(CmTimeSpan::FromMinutes(5));
        Tick();
    }
    // The first hours are older than three days by now.
    const std::vector<int> played = db.Read("Gate");
    // The last record is at hour 104, and half an hour has passed since. Three days before that is
    // about hour 32, so 72 records from hour 33 on must be there, and up to two more may be.
    EXPECT_THAT(played, SizeIs(testing::AllOf(testing::Ge(72u), testing::Le(74u))));
    // Both lists are compared from their ends, so what is left must be the newest part of all
    // records, without a gap.
    EXPECT_TRUE(std::equal(played.rbegin(), played.rend(), numbers.rbegin()));
}

// Only the recordings of other cameras tell that the clock is behind.
TEST_P(Ages, ANewOrSilentCameraIsKeptForTheLimitEvenIfTheClockWasBehindWhenItBegan) {
    constexpr int day = 24 * Hour;
    Start();
    // This archive is older than the limit of two days in any case. It is gone from all the
    // results below.
    RecordArchive("Silent", "a", -25 * day);
    RecordArchive("Yard", "b", 0);
    db.Configure("a", "<max_minutes>2880</max_minutes>");
    // The clock shows 19 days too little while both cameras record at their own time Hour. Yard's
    // archive at 0 is the evidence that this time cannot be right.
    mClock.SetWallTime(TimeOfRecord(Hour - 19 * day));
    for (const char* const camera : {"New", "Silent"}) {
        db.Record(camera, "a", Hour, Hour + 1);
        db.Split(camera);
    }
    const auto readAfter = [&](int number) {
        mClock.SetWallTime(TimeOfRecord(number));
        if (GetParam()) Start();
        for (int tick = 0; tick < 3; ++tick) {
            mClock.Advance(CmTimeSpan::FromMinutes(11));
            Tick();
        }
        return std::pair(db.Read("New"), db.Read("Silent"));
    };
    // By the time of their arrival the records would be 19 days old here. By a right clock they
    // are about an hour old.
    EXPECT_THAT(readAfter(2 * Hour), Pair(ElementsAre(Hour), ElementsAre(Hour)));
    // The records are 46 hours old, plus the 33 minutes of the ticks, so they are still within the
    // 48 hours. At three days they are 71 hours old and must go.
    EXPECT_THAT(readAfter(2 * day - Hour), Pair(ElementsAre(Hour), ElementsAre(Hour)));
    EXPECT_THAT(readAfter(3 * day), Pair(IsEmpty(), IsEmpty()));
}

TEST_F(FullDisks, AStartWhileTheClockIsFurtherBehindMakesNoArchiveOlder) {
    constexpr int day = 24 * Hour;
    Start();
    db.Configure("a", "<max_minutes>2880</max_minutes>");
    // The second record arrives when the clock shows day -5 instead of day 2. By that clock it
    // would seem a week older than it is.
    for (const int behind : {0, 7 * day}) {
        const int number = behind == 0 ? 0 : 2 * day;
        mClock.SetWallTime(TimeOfRecord(number - behind));
        db.Record("Gate", "a", number, number + 1);
        db.Split("Gate");
    }
    // The restart happens at day -9, even earlier than the wrong arrival, so day -5 looks
    // plausible to the engine when it starts.
    mClock.SetWallTime(TimeOfRecord(-9 * day));
    Start();
    mClock.SetWallTime(TimeOfRecord(2 * day + 15 * Hour));
    for (int tick = 0; tick < 3; ++tick) {
        mClock.Advance(CmTimeSpan::FromMinutes(11));
        Tick();
    }
    // At the end the first record is 63 hours old and exceeds the 48 hours. The second one is 15
    // hours old and stays.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(2 * day));
}

TEST_P(Ages, ALiveTableIsNeverOlderThanWhatWasRecordedBefore) {
    constexpr int day = 24 * Hour;
    Start();
    for (int number = 0; number < 9 * day; number += day) {
        mClock.SetWallTime(TimeOfRecord(number));
        for (const char* const camera : {"Gate", "Yard"}) {
            db.Record(camera, "a", number, number + 1);
            // The record of day 8 is not split off, so each camera has archives of days 0 to 7 and
            // a live table with day 8.
            if (number < 8 * day) db.Split(camera);
        }
    }
    // An earlier version has made these archives, and has left the place in the live table.
    for (const char* const camera : {"Gate", "Yard"}) {
        const CmTablePtr live = db->Public_OpenTable(camera);
        db->Public_SetMetaDataOfTable(*live, RecordingPlaceKey, std::to_string(TimeOfRecord(0).GetAsMilliseconds()));
        db->Public_CloseTable(live);
    }
    if (GetParam()) Start();
    // From here on the archives of "Yard" belong to another camera name, and the rule must hold
    // for a live table that takes them over, too.
    db->Public_MakeTableArchiveOfOtherTable("Yard", "Renamed");
    db.Configure("a", "<max_minutes>7200</max_minutes>");
    for (const char* const camera : {"Gate", "Renamed"}) db.Record(camera, "a", 8 * day + Minute, 8 * day + Minute + 1);
    for (int tick = 0; tick < 2; ++tick) {
        mClock.Advance(CmTimeSpan::FromMinutes(11));
        Tick();
    }
    for (const char* const camera : {"Gate", "Renamed"}) {
        // The limit is 7200 minutes, or five days, and the time is a little after day 8. Days 4, 7
        // and 8 must stay, and day 0 must go. Day 3 is close to the limit and is left open. By its
        // stored place, the live table would be 8 days old.
        EXPECT_THAT(db.Read(camera), testing::IsSupersetOf({4 * day, 7 * day, 8 * day, 8 * day + Minute})) << camera;
        EXPECT_THAT(db.Read(camera), Not(Contains(0))) << camera;
    }
}

// --- Wrong clocks, with the catalogue and without ---

TEST_P(Engine, ACamerasClockDecidesNeitherWhenItsTableIsSplitNorWhoseRecordsGoFirst) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    Restart();
    {
        CmTestRecorder slow(*db, "Slow", db.GetPath("a")), right(*db, "Right", db.GetPath("a"));
        for (int minutes = 0; minutes < 200; minutes += 10) {
            // By its own clock this camera covers only 20 seconds in 200 minutes, so its table
            // would never be split after an hour. The split has to follow the arrival.
            slow.Write(minutes / 10, minutes / 10 + 1);  // A second for each ten minutes.
            // The second between the two writes gives each pair of tables a definite order.
            clock.Advance(CmTimeSpan::FromSeconds(1));
            right.Write(minutes * 60, minutes * 60 + 1);
            clock.Advance(CmTimeSpan::FromMinutes(10));
        }
    }
    db.Record("Fast", "a", 1'000'000, 1'000'001);
    db.Split("Fast");

    const auto getOrder = [&] {
        // The table is opened only to get at its bank. The pointer is used after the table is
        // closed, which relies on the bank living on in the storage.
        const CmTablePtr table = db->Public_OpenTable("Slow");
        const ImStorageBank* const bank = table->GetStorageBank();
        db->Public_CloseTable(table);
        std::vector<std::string> order;
        // Asking for a gigabyte is far more than these archives hold, so the result lists all of
        // them in the order in which they would be deleted.
        for (const SmArchiveTableInfo& each : db.archiveMap.GetArchivesToFreeSpace(bank, 1 << 30, {}, nullptr)) {
            order.push_back(each.archiveSource);
        }
        return order;
    };
    const auto inTheOrderOfTheirArrival = ElementsAre("Slow", "Right", "Slow", "Right", "Slow", "Right", "Fast");
    EXPECT_THAT(getOrder(), inTheOrderOfTheirArrival);
    Restart();
    EXPECT_THAT(getOrder(), inTheOrderOfTheirArrival);
    // Without the cache the order has to be found again from the tables themselves.
    RestartWithoutCache();
    EXPECT_THAT(getOrder(), inTheOrderOfTheirArrival);
}

TEST_P(Engine, NoTableCoversMuchMoreTimeThanTheLimit) {
    constexpr int day = 86'400;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (const char* const mode : {"disabled", "disk", "memory"}) {
        SCOPED_TRACE(mode);
        db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
        Restart();
        db.ConfigureTable(mode, "<prebuffer_mode>" + std::string(mode) +
                                    "</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        CmTestRecorder recorder(*db, mode, db.GetPath("a"));
        // The clock is years behind, is corrected and is set back by a day, and two quiet days follow.
        for (const int begin : {-9999 * day, 9 * day, 8 * day, 10 * day}) {
            recorder.Write(begin, begin + 3);
            if (begin == 9 * day) db.Split(mode);  // Its sequence continues in the live table.
        }
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(12 * day, 12 * day + 3);
        db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(12 * day));
        recorder.Write(12 * day + 3, 12 * day + 6);
        recorder.Close();
        db.Split(mode);
        for (const std::string& name : Archives(mode)) {
            const CmTablePtr archive = db->Public_OpenTable(name);
            EXPECT_LT(archive->GetDuration(), CmTimeSpan::FromMinutes(60));
            db->Public_CloseTable(archive);
        }
        // One archive each for the days -9999, 9, 8, 10 and 12. The last one holds what was
        // written around the commit.
        EXPECT_EQ(Archives(mode).size(), 5u);
        // Six groups of three records were written. In the mode "disabled", three of these 18 are
        // not read.
        EXPECT_EQ(db.Read(mode).size(), mode == std::string("disabled") ? 15u : 18u);
    }
}

TEST_P(Engine, WhateverTimesARecorderSendsItsRecordsAreDeletedForTheirAge) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    Restart();
    db.Configure("a", "<max_minutes>60</max_minutes>");
    for (const std::int64_t time : {std::int64_t{-1}, 1833029933770955}) {  // Before 1970, and the last possible one.
        static const std::string column = MediaColumnName;
        CmTestRecorder recorder(*db, time < 0 ? "Early" : "Late", db.GetPath("a"));
        CmRecord record(SmRecordData{CmTimeStamp(time), CmTimeStamp(time), 0, 1, "x"});
        const SmRecordToWrite toWrite{&record};
        recorder.Write({&column, 1}, {&toWrite, 1});
        // Whatever time the record claims, its place is within a minute of the server's clock, so
        // its age can be computed from that.
        EXPECT_LT(recorder.GetTable().GetRecordingPlace() - TimeOfRecord(0), CmTimeSpan::FromMinutes(1));
        EXPECT_GE(recorder.GetTable().GetRecordingPlace(), TimeOfRecord(0));
        recorder.Write(0, 3);
        db.Split(recorder.GetTable().GetName());
    }
    for (int hour = 0; hour < 4; ++hour) {
        db->CheckDiskUsage();
        db.RunTasks();
        clock.Advance(CmTimeSpan::FromMinutes(60));
    }
    // Only the two live tables are left after four hours. By their own times, the records of
    // "Late" would never have reached the age of an hour.
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Early", "Late"));
}

// The places of "Gate" run ahead of the server's clock, and its own clock is a day behind.
TEST_P(Engine, AfterAClockWasAheadASizeLimitDeletesTheOldestFirst) {
    constexpr int day = 24 * 3600;
    for (const char* const bank : {"a", "b"}) {
        CmManualClock clock(SmSleeps::AdvanceTheClock);
        std::vector<std::string> archives;
        // Adds the archives in the order of their arrival, which is the order in which the size
        // limit has to delete them. The bank's name is part of the camera's, so the second round
        // starts with new tables.
        const auto record = [&](const std::string& camera, int number) {
            CmTestRecorder(*db, camera + bank, db.GetPath(bank)).Write(number, std::string(300'000, '.'));
            archives.push_back(db.Split(camera + bank));
        };
        clock.SetWallTime(TimeOfRecord(day));
        record("Gate", 10);
        record("Gate", 20);
        for (int second = 30; second < 90; second += 20) {
            clock.SetWallTime(TimeOfRecord(second));
            record("Door", second - 1);
            clock.SetWallTime(TimeOfRecord(second + 10));
            record("Gate", second - day);
        }
        if (bank == std::string("b")) Restart();
        ExpectASizeLimitDeletesTheFirst(archives, bank);
    }
}

// After a kill, only the settings on the disk tell when the records of the new table arrived.
TEST_P(Engine, AfterAClockWasAheadASplitStoresWhenTheNextRecordsArrive) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(24 * 3600));
    db.Record("Gate", "a", 0, 1);
    db.Split("Gate");
    clock.SetWallTime(TimeOfRecord(10));
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(1, 2);
    clock.SetWallTime(TimeOfRecord(3600));
    db.Split("Gate");
    // The clock had been a day ahead for the first table. The settings of the live table must have
    // the corrected hour and not a continuation from that day.
    EXPECT_THAT(ReadText(db.GetPath("a") + "/Gate/" + ConfigFileName),
                HasSubstr(std::to_string(TimeOfRecord(3600).GetAsMilliseconds())));
}

TEST_P(Engine, AfterAClockWasAheadAQuietCameraIsSplitInTimeAndNoSooner) {
    constexpr int minute = 60, day = 24 * 3600;
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    db.configuration.tableSplit.checkInterval = CmTimeSpan::FromMinutes(1);
    Restart();
    db.ConfigureTable("Gate", "<monitor_live_table_for_old_data>true</monitor_live_table_for_old_data>");
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(day));
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(-day, 1 - day);
    clock.SetWallTime(TimeOfRecord(0));
    for (int second = 0; second <= 65 * minute; second += 2 * minute) {
        clock.Advance(CmTimeSpan::FromMinutes(2));
        db->CheckDiskUsage();
        // What had arrived before the clock was corrected is split off at once.
        EXPECT_THAT(Archives(), SizeIs(second < 62 * minute ? 1 : 2)) << second;
        if (second < 10 * minute) recorder.Write(second + 1 - day, second + 2 - day);
    }
}

// A machine without a clock battery starts years behind, until the network corrects it.
TEST_P(Engine, AfterAClockWasBehindNothingIsDeletedEarly) {
    constexpr int minute = 60, years = 700 * 24 * 3600;
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    for (const std::string camera : {"running", "restarted", "of an earlier version"}) {
        SCOPED_TRACE(camera);
        CmManualClock clock(SmSleeps::AdvanceTheClock);
        const auto readAfterTheCheck = [&](int second) {
            clock.SetWallTime(TimeOfRecord(second));
            db->CheckDiskUsage();
            db.RunTasks();
            return db.Read(camera);
        };
        clock.SetWallTime(TimeOfRecord(0));
        Restart();
        db.Configure("a", "<max_minutes>60</max_minutes>");
        db.Record(camera, "a", 0, 5);
        const CmTablePtr archive = db->Public_OpenTable(db.Split(camera));
        // An empty value stands for an archive that was made without places.
        if (camera == "of an earlier version") db->Public_SetMetaDataOfTable(*archive, RecordingPlaceKey, "");
        db->Public_CloseTable(archive);
        clock.SetWallTime(TimeOfRecord(-years));
        if (camera != "running") Restart();
        db.Record(camera, "a", 5, 7);
        db.Record(camera, "a", 7, 10);  // Its table is split after the clock has been corrected.
        // Neither the clock's jump back nor the one forward in the next line may delete anything,
        // since not a minute of real recording has passed.
        EXPECT_EQ(readAfterTheCheck(-years), Numbers(0, 10));
        EXPECT_EQ(readAfterTheCheck(10), Numbers(0, 10));
        db.Split(camera);
        EXPECT_EQ(readAfterTheCheck(20 * minute), Numbers(0, 10));
        if (camera != "running") Restart();
        // All records are younger than the limit of 60 minutes, with or without the restart after
        // the correction.
        EXPECT_EQ(readAfterTheCheck(50 * minute), Numbers(0, 10));
        readAfterTheCheck(100 * minute);
        // They do go in the end. An engine that had given the archives a place in the future would
        // keep them far too long.
        EXPECT_THAT(readAfterTheCheck(150 * minute), IsEmpty());
    }
}

// On a large site, the queue that a mistake has filled takes minutes.
TEST_P(Engine, AfterALimitWasCorrectedNothingMoreIsDeletedForIt) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.Record("Gate", "a", 0, 5);
    db.Split("Gate");
    clock.SetWallTime(TimeOfRecord(3600));
    db.Configure("a", "<max_minutes>1</max_minutes>");
    // This queues the deletion under the wrong limit, since the archive is an hour old and the
    // limit is a minute.
    db->CheckDiskUsage();
    db.Configure("a", "<max_minutes>1000</max_minutes>");
    // The queued task still runs and is counted, but it must look at the limit again and find that
    // the archive may stay.
    EXPECT_EQ(db.RunTasks(), 1u);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    db.Configure("a", "<max_minutes>1</max_minutes>");
    db->CheckDiskUsage();
    // Setting the same limit again must not cancel the queued deletion, or a client that does so
    // regularly would keep the disk full.
    db.Configure("a", "<max_minutes>1</max_minutes>");  // Some clients repeat their settings.
    db.RunTasks();
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
}

TEST_P(Engine, WhatAnEarlierVersionHasRecordedIsAsOldAsItsRecords) {
    constexpr int day = 24 * 3600;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    std::string place;
    for (const int days : {0, 7, 8, 9}) {
        clock.SetWallTime(TimeOfRecord(days * day));
        db.Record("Gate", "a", days * day, days * day + 1);
        const CmTablePtr archive = db->Public_OpenTable(db.Split("Gate"));
        // It knows no places, and copies that of the live table.
        if (days == 0) place = archive->GetMetaDataValue(RecordingPlaceKey);
        // All four archives get the place of day 0. By that they would all be nine days old, over
        // the limit of five, so only the times of the records can tell them apart.
        db->Public_SetMetaDataOfTable(*archive, RecordingPlaceKey, place);
        db->Public_CloseTable(archive);
    }
    db.Configure("a", "<max_minutes>7200</max_minutes>");
    // Repeated starts and checks must not make the engine change its mind about the three newer
    // archives.
    for (int start = 0; start < 3; ++start) {
        Restart();
        db->CheckDiskUsage();
        clock.Advance(CmTimeSpan::FromMinutes(11));
        db->CheckDiskUsage();
        db.RunTasks();
    }
    EXPECT_THAT(db.Read("Gate"), ElementsAre(7 * day, 8 * day, 9 * day));
}

TEST_P(Engine, AClockThatIsDaysBehindForAMomentMakesNoArchiveOlder) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Configure("a", "<max_minutes>60</max_minutes>");
    clock.SetWallTime(TimeOfRecord(0));
    db.Record("Gate", "a", 0, 5);
    db.Split("Gate");
    // The clock goes ten days back, then returns. When it reads 20 minutes the archive is 20
    // minutes old, well within the hour, and the ten days in between must not count as time that
    // has passed.
    for (const int second : {-10 * 24 * 3600, 10, 20 * 60}) {
        clock.SetWallTime(TimeOfRecord(second));
        db->CheckDiskUsage();
        db.RunTasks();
    }
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

TEST_P(Engine, AClockThatIsAheadAfterEachStartDeletesNothing) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Configure("a", "<max_minutes>60</max_minutes>");
    for (const int second : {0, 10, 20}) {
        // From the second round on, the server starts with the clock ten days ahead, and the
        // archives made before look that old against a limit of an hour. The clock is corrected
        // only after the check.
        clock.SetWallTime(TimeOfRecord(second == 0 ? 0 : 10 * 24 * 3600 + second));
        if (second != 0) Restart();
        db.Record("Gate", "a", second, second + 5);
        db.Split("Gate");
        db->CheckDiskUsage();
        db.RunTasks();
        clock.SetWallTime(TimeOfRecord(second + 5));
    }
    // Three rounds of five records each, none of them deleted.
    EXPECT_EQ(db.Read("Gate").size(), 15u);
}

TEST_P(Engine, AfterAClockWasBehindASizeLimitDeletesTheOldestFirst) {
    constexpr int years = 700 * 24 * 3600;
    // The pictures have the cameras' times, or those of the server, as in a vehicle.
    for (const auto& [bank, wrongBy] : {std::pair("a", 0), std::pair("b", years)}) {
        CmManualClock clock(SmSleeps::AdvanceTheClock);
        std::vector<std::string> archives;
        const auto record = [&, bank = bank](const std::string& camera, int number) {
            CmTestRecorder(*db, camera + bank, db.GetPath(bank)).Write(number, std::string(300'000, '.'));
            archives.push_back(db.Split(camera + bank));
        };
        for (const int number : {0, 10, 20}) {
            clock.SetWallTime(TimeOfRecord(number));
            record(number == 10 ? "Door" : "Gate", number);
        }
        clock.SetWallTime(TimeOfRecord(-years));
        Restart();
        // In bank "b" the pictures carry the same wrong time as the server, so neither their times
        // nor the arrival alone shows that they are newer than the first three.
        record("Gate", 30 - wrongBy);
        record("Door", 40 - wrongBy);
        clock.SetWallTime(TimeOfRecord(50));
        Restart();
        record("Gate", 50);
        // The order of recording counts: three archives under a right clock, two under one that is
        // years behind, and one after the correction.
        ExpectASizeLimitDeletesTheFirst(archives, bank);
    }
}

TEST_P(Engine, WhatAnEarlierVersionHasRecordedGoesFirstAlsoIfItsClockWasAhead) {
    constexpr int year = 365 * 24 * 3600;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    std::vector<std::string> archives;
    for (const int number : {year, year + 10, 20, 30}) {
        // The server's time is 0, 10, 20 and 30, while the first two records claim to be a year
        // later. Sorted by their records alone, these two would go last.
        clock.SetWallTime(TimeOfRecord(number % year));
        const std::string camera = number < year ? "Gate" : "Door";
        CmTestRecorder(*db, camera, db.GetPath("a")).Write(number, std::string(300'000, '.'));
        const CmTablePtr archive = db->Public_OpenTable(archives.emplace_back(db.Split(camera)));
        // Only the first two archives lose their place, as if they came from a version that knew
        // none.
        if (number >= year) db->Public_SetMetaDataOfTable(*archive, RecordingPlaceKey, "");
        db->Public_CloseTable(archive);
    }
    clock.SetWallTime(TimeOfRecord(40));
    Restart();
    ExpectASizeLimitDeletesTheFirst(archives, "a");
}

// The end of the year 9999, the last possible time, and one after that.
TEST_P(Engine, ATableWithAnImpossiblePlaceStopsNoCamera) {
    for (const char* const place : {"253402300799999", "1833029933770955", "9223372036854775807"}) {
        db.Record("Gate", "b", 0, 1);
        const CmTablePtr archive = db->Public_OpenTable(db.Split("Gate"));
        db->Public_SetMetaDataOfTable(*archive, RecordingPlaceKey, place);
        db->Public_CloseTable(archive);
        // The place is read back at the start, where calculating with the largest 64-bit number
        // could overflow.
        Restart();
        // A camera in another bank has to record, split and continue as usual, whatever the
        // damaged archive says.
        db.Record("Door", "a", 0, 1);
        db.Split("Door");
        db.Record("Door", "a", 1, 2);
        EXPECT_EQ(db.Read("Door"), Numbers(0, 2));
        for (const char* const camera : {"Gate", "Door"}) db->Public_DeleteTable(camera, Everything);
    }
}

// If an attempt fails, the archive waits longer than newer ones, which would go first when the disk is mended.
TEST_P(Engine, ArchivesWaitUntilTheirDestinationCanBeWritten) {
    db.Configure("b", "<max_size_in_mb>1</max_size_in_mb><archive><link><destination_bank>" + db.GetPath("a") +
                          "</destination_bank></link></archive>");
    // Three archives of 600 KB exceed the 1 MB of bank "b", so each check wants to move some of
    // them to "a".
    for (const int number : {0, 10, 20}) {
        CmTestRecorder(*db, "Gate", db.GetPath("b")).Write(number, std::string(600'000, '.'));
        db.Split("Gate");
    }
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    // Forgets what was reported during the start, so that only the two checks below count.
    db.events.Take();
    for (int i = 0; i < 2; ++i) {
        db->CheckDiskUsage();
        db.RunTasks();
    }
    const auto events = db.events.TakeIds();
    // The unavailable destination is reported once for both checks, and no archive is tried in
    // vain, so the oldest one keeps its turn.
    EXPECT_THAT(events, Contains(SmEventId::ArchiveDestinationUnavailable).Times(1));
    EXPECT_THAT(events, Not(Contains(SmEventId::ArchivingTableFailed)));
}

}  // namespace
