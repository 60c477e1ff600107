/*
 * Checks which archives retention queues for moving or deletion, and which events and problems it
 * reports. CmFakes is both the list of archives and the task queue, and notes requests as short
 * strings that the tests compare. CmRetention joins it with two banks and an archiver, and Tick()
 * runs one check of the limits. CmFullDisk adds a simulated disk on a manual clock, whose space
 * runs out and comes back at once, late or not at all. Queued deletions take effect only when a
 * test calls Delete(), so until then repeated ticks meet the same archives.
 */
#include <gmock/gmock.h>

#include <deque>
#include <set>

#include "Database/Retention/DatabaseArchiver.h"
#include "Database/Retention/RetentionEvents.h"
#include "Database/StorageBank/BankForTests.h"
#include "Testing/ManualClock.h"

namespace {

using namespace NmDatabase;
using NmFile::CmDirectory;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using Strings = std::vector<std::string>;

constexpr std::uint64_t Megabyte = 1 << 20;

// Each archive takes a megabyte. The first letter of the name is its kind: 'l' is locked, 'o' has no live table, 'n'
// belongs to the newest hour, 'q' waits to be archived, and 'r' is reserved, because somebody copies it.
struct SmArchive {
    std::string name;
    // The begin is the larger number. A negative end lies in the future, as from a camera whose
    // clock is ahead.
    int beginMinutesAgo, endMinutesAgo;
    // Index into CmRetention::mBanks.
    int bank = 0;
};

class CmFakes : public ImDatabaseArchives, public ImArchiveTaskManager {
public:
    // Archives are found in the order in which they were added, and nothing sorts them. So a test
    // has to add the oldest of a bank first.
    void Add(const SmArchive& archive, const ImStorageBank& bank) {
        SmArchiveTable& table = mArchives.emplace_back();
        table.name = archive.name;
        table.archiveSource = archive.name[0] == 'o' ? "missing" : "live";
        table.bank = &bank;
        table.locked = archive.name[0] == 'l';
        table.slice = {GoBack(CmTimeSpan::FromMinutes(archive.beginMinutesAgo)),
                       GoBack(CmTimeSpan::FromMinutes(archive.endMinutesAgo))};
    }
    std::optional<SmEarliest> GetEarliestInBank(const ImStorageBank* bank) const override {
        // One byte is enough to get the first archive of the bank, which is its oldest if they
        // were added in order.
        const auto oldest = GetArchivesToFreeSpace(bank, 1, CmTimeStamp(), nullptr);
        if (oldest.empty()) return std::nullopt;
        const CmTimeStamp begin = oldest.front().period.GetBegin();
        return SmEarliest{begin, begin};
    }
    std::optional<CmTimeStamp> GetNewestArrival(CmTimeStamp before) const override {
        const CmTimeStamp time = newest.value_or(CmTimeStamp(NmTimeStamp::SmStampKind::Now));
        return time < before ? std::optional(time) : std::nullopt;
    }
    std::list<SmArchiveTableInfo> GetArchivesToFreeSpace(const ImStorageBank* bank, std::uint64_t bytes,
                                                         CmTimeStamp olderThan,
                                                         const CmArchiveFilter* filter) const override {
        std::list<SmArchiveTableInfo> found;
        for (const SmArchiveTable& each : mArchives) {
            const SmArchiveTableInfo info{each.name, each.archiveSource, each.slice,          each.slice.GetEnd(),
                                          Megabyte,  each.locked,        each.name[0] == 'n', each.slice.GetBegin()};
            // An archive is taken while the amount is not reached, or at any amount if it began
            // before `olderThan`. For 2 MB, the first two are taken, and a third only comes along
            // for its age. What the filter rejects does not count towards the amount. Locked and
            // queued archives are not left out here, so that is up to the filter.
            if (each.bank == bank && (found.size() * Megabyte < bytes || info.period.GetBegin() < olderThan) &&
                (filter == nullptr || filter->Accept(info)))
                found.push_back(info);
        }
        return found;
    }
    std::list<SmArchiveTableInfo> GetArchivesOlderThan(const ImStorageBank* bank, CmTimeSpan age) const override {
        // With zero bytes only the age decides, and it is measured from the begin of the archive,
        // not from its end.
        return GetArchivesToFreeSpace(bank, 0, GoBack(age), nullptr);
    }

    bool AddTableMoveTask(SmArchiveRequest request) override { return Note(request); }
    bool AddHighPriorityArchiveTask(const SmArchiveRequest& request) override {
        return Note(request, request.dropBuffered == SmDropBuffered::All ? " forced" : " urgent");
    }
    bool AddLowPriorityArchiveTask(const SmArchiveRequest& request) override { return Note(request); }
    void AddDeleteTask(const SmArchiveTableDeletion& request) override {
        // The archive stays in the list until Delete() runs, and IsDeleteTaskQueued() reports it
        // meanwhile. So a test can see whether later ticks count its space as expected.
        deleting.insert(request.name);
        Note(request);
    }
    // Only the name decides, and requested moves are not remembered. So in the next tick, a move
    // looks as if it had failed.
    bool IsArchiveTaskQueued(const std::string& name) const override { return name[0] == 'q'; }
    bool IsDeleteTaskQueued(const std::string& name) const override { return deleting.contains(name); }
    std::string GetArchiveInfo(const CmAlternateIdOfBank&) const override { return {}; }
    // Does the queued deletions, and returns how many those were.
    std::size_t Delete() {
        // The archives have to go before the set is emptied, because the set tells which ones they
        // are.
        std::erase_if(mArchives, [this](const SmArchiveTable& each) { return deleting.contains(each.name); });
        return std::exchange(deleting, {}).size();
    }

    Strings queued;
    std::set<std::string> deleting;
    std::optional<CmTimeStamp> newest;  // When the newest archive was recorded. By default, that is now.

private:
    bool Note(const SmArchiveTableWork& work, const char* how = "") {
        // An entry is the name, the number of the event that begins the work, and how urgent it
        // is, such as "l 4009 forced". So the tests also check for which reason an archive goes.
        queued.push_back(work.name + ' ' + std::to_string(static_cast<int>(work.begun)) + how);
        return true;
    }
    std::vector<SmArchiveTable> mArchives;
};

// The limits of free space are 10 and 20 MB, and live tables are split after 30 minutes.
class CmRetention : public testing::Test {
protected:
    // The bank's own files are its only used space, so a maximum of one byte is exceeded by less than one archive.
    void Configure(int maxMinutes, std::uint64_t maxSize, const std::string& destination) {
        SmBankConfigurationUpdate update;
        update.maxTime = CmTimeSpan::FromMinutes(maxMinutes);
        update.maxSize = maxSize;
        if (!destination.empty()) update.archiveLink = SmArchiveLink({}, destination, false, {});
        // Only the first bank gets limits and a destination here. The second one keeps what a test
        // bank starts with.
        mBanks[0]->ApplyConfiguration(update);
    }
    void Add(const std::vector<SmArchive>& archives) {
        for (const SmArchive& archive : archives) mFakes.Add(archive, *mBanks[archive.bank]);
    }
    // Fixed answers take the place of a server's state. The only live table is "live", so an
    // archive whose source is "missing" is an orphan. Only a destination called "there" can be
    // reached, and "/gone" cannot. The archive called "newest" belongs to the newest hour by this
    // list as well as by its first letter.
    SmArchiverServices GetServices() {
        return {mFakes,
                mRepairInfo,
                mEvents,
                mFakes,
                [](const std::string& name) { return name == "live"; },
                [](const std::string& name) { return name[0] == 'r'; },
                [](const std::string&) { return Strings{"newest"}; },
                [](const CmDirectory& bank) { return bank.GetName() == "there"; }};
    }
    bool Tick(std::uint64_t freeMegabytes) {
        // Both banks are on one disk and report the same free space. The second bank comes first
        // here, so a test that expects 'a' before 'x' shows that the age decides and not this
        // order.
        return mArchiver.EnforceLimits(
            {{&*mBanks[1], L"/", freeMegabytes * Megabyte}, {&*mBanks[0], L"/", freeMegabytes * Megabyte}});
    }

    NmTesting::CmTestBank mBanks[2];
    CmFakes mFakes;
    SmRepairInfo mRepairInfo;
    NmTesting::CmRecordedEvents mEvents;
    // This stays behind the members that GetServices() hands over, because they have to exist
    // before it and outlive it. The limit for deleting is 10 MB, and that for moving is 20 MB.
    CmDatabaseArchiver mArchiver{GetServices(), {CmTimeSpan::FromMinutes(30), 10 * Megabyte, 20 * Megabyte}};
};

struct SmTickCase {
    const char* name;
    std::uint64_t freeMegabytes;
    int maxMinutes;
    std::uint64_t maxSize;
    const char* destination;
    std::vector<SmArchive> archives;
    Strings queued;
    // How many events the tick has to report, such as one for orphans that are passed over.
    std::size_t skipEvents = 0;
};
void PrintTo(const SmTickCase& c, std::ostream* out) { *out << c.name; }
class CmRetentionTick : public CmRetention, public testing::WithParamInterface<SmTickCase> {};

TEST_P(CmRetentionTick, QueuesWhatTheRulesSay) {
    const SmTickCase& c = GetParam();
    Configure(c.maxMinutes, c.maxSize, c.destination);
    Add(c.archives);
    EXPECT_FALSE(Tick(c.freeMegabytes));
    EXPECT_EQ(mFakes.queued, c.queued);
    EXPECT_EQ(mEvents.Take().size(), c.skipEvents);
}
// With a maximum age of 60 minutes and a split after 30, an archive that began 91 minutes ago
// goes, and one that began 80 minutes ago stays. Eight free megabytes are two short of the 10 for
// deleting, so 'a' and 'b' go, but not the locked 'l'. Nineteen are one short of the 20 for
// moving, which may take 'l'. Seven are three short, and the oldest of both banks go in turn: 'a',
// 'x' and 'b'.
INSTANTIATE_TEST_SUITE_P(
    , CmRetentionTick,
    testing::Values(
        SmTickCase{"NoLimitIsReached", 20, 60, 0, "", {{"a", 80, 70}}, {}},
        SmTickCase{"TooOld", 20, 60, 0, "", {{"l", 200, 190}, {"a", 91, 70}, {"b", 80, 70}}, {"a 4210"}},
        SmTickCase{"OldBeginButRecentEnd", 20, 60, 0, "", {{"a", 500, 5}, {"b", 400, 390}}, {"b 4210"}},
        SmTickCase{"AgeReachesBeforeTheCalendar", 20, 0x7FFFFFFF, 0, "", {{"a", 500, 400}}, {}},
        SmTickCase{"TooLarge", 20, 0, 1, "", {{"a", 9, 8}, {"b", 8, 7}}, {"a 4201"}},
        SmTickCase{"SizeTakesARecentEndButAgeDoesNot", 20, 60, 1, "", {{"a", 500, 5}, {"b", 400, 5}}, {"a 4209"}},
        SmTickCase{"DestinationTakesLockedOnesToo",
                   20,
                   60,
                   0,
                   "/there",
                   {{"l", 200, 190}, {"a", 500, 5}, {"q", 100, 90}},
                   {"l 4011 urgent"}},
        SmTickCase{"DeleteLimitIgnoresTheDestination",
                   8,
                   60,
                   0,
                   "/there",
                   {{"l", 9, 8}, {"a", 8, 7}, {"b", 7, 6}, {"c", 6, 5}},
                   {"a 4208", "b 4208"}},
        SmTickCase{"ArchiveLimit", 19, 0, 0, "/there", {{"l", 9, 8}, {"a", 8, 7}, {"x", 7, 6, 1}}, {"l 4009 forced"}},
        SmTickCase{"AQuietBankKeepsAsMuchTimeAsABusyOne",
                   7,
                   0,
                   0,
                   "",
                   {{"a", 9, 8}, {"b", 7, 6}, {"c", 5, 4}, {"x", 8, 7, 1}, {"y", 3, 2, 1}, {"z", 2, 1, 1}},
                   {"a 4207", "x 4207", "b 4207"}},
        SmTickCase{"OrphansDoNotFillTheAmount", 9, 0, 0, "", {{"o1", 9, 8}, {"o2", 8, 7}, {"a", 7, 6}}, {"a 4207"}, 1},
        SmTickCase{"ABankOfOrphansPassesItsTurn", 9, 0, 0, "", {{"o", 9, 8}, {"x", 7, 6, 1}}, {"x 4207"}, 1},
        SmTickCase{
            "AnUnpluggedDestinationPassesItsTurn", 19, 0, 0, "/gone", {{"a", 9, 8}, {"x", 7, 6, 1}}, {"x 4207"}, 1},
        SmTickCase{"TheNewestHourOnlyGoesForItsAge", 8, 0, 0, "", {{"newest", 9, 8}, {"a", 8, 7}}, {"a 4207"}},
        SmTickCase{"ANewestHourThatIsTooOldGoes", 20, 60, 1, "", {{"newest", 99, 98}}, {"newest 4209"}},
        SmTickCase{
            "WhatIsBeingCopiedIsNotWaitedFor", 9, 0, 0, "/there", {{"r", 9, 8}, {"q", 8, 7}, {"a", 7, 6}}, {"q 4207"}},
        SmTickCase{"RunningWorkKeepsItsTurn", 19, 0, 0, "/there", {{"q", 9, 8}, {"x", 7, 6, 1}}, {}}),
    [](const auto& info) { return std::string(info.param.name); });

TEST_F(CmRetention, CountsWhatIsBeingDeletedAndCopiedAlready) {
    // Without a limit for moving, only deletions are left to look at.
    CmDatabaseArchiver archiver{GetServices(), {CmTimeSpan::FromMinutes(30), 10 * Megabyte, 0}};
    const auto tick = [&](std::uint64_t freeMegabytes) {
        archiver.EnforceLimits({{&*mBanks[0], L"/", freeMegabytes * Megabyte}});
    };
    Add({{"a", 9, 8}, {"b", 8, 7}, {"c", 7, 6}, {"d", 6, 5}});
    // Nine free megabytes are one short of 10, so 'a' goes. In the second tick it is still queued
    // and counts as 1 MB to come, so nothing more is needed.
    tick(9);
    tick(9);
    EXPECT_EQ(mFakes.queued, Strings{"a 4207"});
    // The copy takes 2 MB and has to leave 10. From 11 that would leave 9, and from 12 it is just
    // enough.
    EXPECT_FALSE(archiver.ReserveRoom(L"/", 11 * Megabyte, 2 * Megabyte, 10 * Megabyte));
    EXPECT_TRUE(archiver.ReserveRoom(L"/", 12 * Megabyte, 2 * Megabyte, 10 * Megabyte));
    // The reservation counts against the free space: 10 - 2 + 1 is 9, which is one short again.
    tick(10);
    EXPECT_EQ(mFakes.queued, (Strings{"a 4207", "b 4207"})) << "The copy takes 2 MB, and a gives one.";
    archiver.ReturnRoom(L"/", 2 * Megabyte);

    const std::vector<SmBankDiskSpace> disk{{&*mBanks[0], L"/", 10 * Megabyte}};
    // 10 MB are free, and 'a' and 'b' will add 2. To give 5 and keep 10 takes 15, but 'c' and 'd'
    // only raise the sum to 14, so nothing is deleted for a copy that cannot fit. For 3 MB, 13 are
    // needed and 'c' is enough. The second request finds it on its way already.
    EXPECT_FALSE(archiver.MakeRoom(disk, 5 * Megabyte)) << "The disk does not have that much.";
    EXPECT_EQ(mFakes.queued.size(), 2u);
    EXPECT_TRUE(archiver.MakeRoom(disk, 3 * Megabyte));
    EXPECT_TRUE(archiver.MakeRoom(disk, 3 * Megabyte));
    EXPECT_EQ(mFakes.queued, (Strings{"a 4207", "b 4207", "c 4207"}));
}

TEST_F(CmRetention, DeletesTheOldestAlsoIfItCouldNotBeMoved) {
    Configure(0, 0, "/there");
    Add({{"a", 9, 8}, {"b", 8, 7}});
    // The fake forgets moves, so 'a' is still there in each tick. After two attempts, the turn
    // passes to 'b'.
    for (int attempt = 0; attempt < 3; ++attempt) Tick(19);
    EXPECT_EQ(mFakes.queued, (Strings{"a 4009 forced", "a 4009 forced", "b 4009 forced"}));
    mFakes.queued.clear();
    // For a deletion the failed moves do not matter, and the oldest goes first again.
    Tick(9);
    EXPECT_EQ(mFakes.queued, Strings{"a 4207"});
}

TEST_F(CmRetention, ABankExceedsItsSizeByWhatCouldNotBeMoved) {
    Configure(0, 1, "/there");
    Add({{"a", 9, 8}, {"b", 8, 7}});
    // The third tick queues nothing, not even 'b'. The size limit does not make newer archives go
    // in place of one that cannot be moved.
    for (int attempt = 0; attempt < 3; ++attempt) Tick(20);
    EXPECT_EQ(mFakes.queued, (Strings{"a 4012 urgent", "a 4012 urgent"}));
}

TEST_F(CmRetention, MakesRoomForACopyFromAFullDiskAmongAllThatAreHandedToItsBank) {
    Configure(0, 0, mBanks[1]->GetPath());
    Add({{"a", 9, 8}, {"x", 8, 7, 1}, {"b", 7, 6}});
    const std::vector<SmBankDiskSpace> disk{{&*mBanks[1], L"/", 20 * Megabyte}, {&*mBanks[0], L"/", 20 * Megabyte}};
    // The first bank hands its archives to the second one on the same disk. Without the flag, the
    // request is refused. With it, the 2 MB come from the two oldest archives of both banks
    // together, so 'a' and 'x' go and 'b' stays.
    EXPECT_FALSE(mArchiver.MakeRoom(disk, 2 * Megabyte, /*isFromFullDisk=*/false));
    EXPECT_TRUE(mArchiver.MakeRoom(disk, 2 * Megabyte, /*isFromFullDisk=*/true));
    EXPECT_EQ(mFakes.queued, (Strings{"a 4207", "x 4207"}));
}

// `Never` is merely longer than any test here lasts, so Live() needs no special case for a disk
// that keeps what is deleted.
constexpr CmTimeSpan Second = CmTimeSpan::FromSeconds(1), Minute = Second * 60, Hour = Minute * 60, Never = Hour * 999;

// A full disk on which cameras record 6 MB a minute.
struct SmDiskCase {
    const char* name;
    CmTimeSpan delay;  // Until the space of a deleted archive is free.
    int others;        // The megabytes that other programs write in each minute of the first half hour.
    int deleted;       // In an hour, at most.
    int refused;       // Ticks in which cameras could not record.
    bool isNamed;      // The server says that deleting frees no space.
};
void PrintTo(const SmDiskCase& c, std::ostream* out) { *out << c.name; }
class CmFullDisk : public CmRetention, public testing::WithParamInterface<SmDiskCase> {
protected:
    CmFullDisk() {
        // One archive of a megabyte for each minute, the oldest first, as CmFakes needs it.
        for (int i = 2000; i > 0; --i) Add({{"a" + std::to_string(i), i + 1, i}});
    }
    // Plays the disk in steps of ten seconds. Space whose time has come appears first, then the
    // archiver checks the limits, and its deletions are done and noted at once. Other programs
    // write before the cameras do, so the cameras get what is left.
    void Live(CmTimeSpan time, CmTimeSpan delay, int others) {
        constexpr int ticksInMinute = 6;
        for (const CmDeadline end = CmDeadline::ExactlyAfter(time); !end.IsOver(); mClock.Advance(Second * 10)) {
            // The deadlines are not sorted. Of three deletions in one step, the first frees its
            // space 9 seconds after the delay and the last one 3 seconds after it. So a look at
            // the front alone would miss some.
            available += static_cast<int>(std::erase_if(mLate, [](const CmDeadline& each) { return each.IsOver(); }));
            mArchiver.EnforceLimits({GetDisk()});
            for (std::size_t i = mFakes.Delete(); i > 0; --i, ++deleted) {
                if (delay == CmTimeSpan())
                    ++available;
                else
                    mLate.push_back(CmDeadline::ExactlyAfter(delay + Second * 3 * static_cast<int>(i)));
                // The archiver gets the disk as it is after the deletion, so `available` has to be
                // raised before this call. The last argument says whether it was.
                mArchiver.NoteDeletion(GetDisk(), 10 * Megabyte, delay == CmTimeSpan());
            }
            // This is in whole megabytes for each step: 30 in a minute are 5, and 100 are 16.
            // Below zero, the unsigned product in GetDisk() would become a huge amount of free
            // space, which the minimum prevents.
            available -= std::min(available, others / ticksInMinute);
            // Cameras leave 2 MB free. With 3 they still record one, and with 2 the step counts as
            // refused.
            available > 2 ? --available : ++refused;
        }
    }
    bool IsNamed() { return mEvents.GetProblems().Has(SmEventId::NothingToDelete, mBanks[0]->GetDirectory()); }

    int available = 10, deleted = 0, refused = 0;  // The first in megabytes.

private:
    SmBankDiskSpace GetDisk() { return {&*mBanks[0], L"/", available * Megabyte}; }

    NmTesting::CmManualClock mClock;
    // This hides the archiver of the base class, so Live() uses this one. It has no limit for
    // moving and only deletes below 10 MB.
    CmDatabaseArchiver mArchiver{GetServices(), {Minute * 30, 10 * Megabyte, 0}};
    std::deque<CmDeadline> mLate;
};

TEST_P(CmFullDisk, LosesWhatItNeedsAndLittleInVain) {
    const SmDiskCase& c = GetParam();
    Live(Minute * 30, c.delay, c.others);
    // Deletions and refusals add up over both halves, so the bounds are for the whole hour.
    Live(Minute * 30, c.delay, 0);
    EXPECT_LE(deleted, c.deleted);
    EXPECT_LE(refused, c.refused);
    EXPECT_EQ(IsNamed(), c.isNamed);
    // The snapshot is removed.
    available += 100;
    refused = 0;
    // The 100 MB alone would last the cameras for about 17 minutes. So within that time the
    // archiver has to find out that deleting works, and also withdraw the problem that it has
    // reported.
    Live(Hour, CmTimeSpan(), 0);
    EXPECT_EQ(refused, 0);
    EXPECT_FALSE(IsNamed());
}
// Cameras need 6 MB a minute, which makes 360 archives in an hour. Where the disk is shared, 30 MB
// a minute for half an hour add 900. An hour also has 360 steps, so the last case allows a refusal
// in each of them and only bounds what is deleted in vain.
INSTANTIATE_TEST_SUITE_P(, CmFullDisk,
                         testing::Values(SmDiskCase{"FreesAtOnce", CmTimeSpan(), 0, 360, 0, false},
                                         SmDiskCase{"FreesAfterHalfAMinute", Second * 30, 0, 380, 0, false},
                                         SmDiskCase{"FreesAfterAMinute", Minute, 0, 380, 0, false},
                                         SmDiskCase{"IsShared", CmTimeSpan(), 30, 360 + 900, 0, false},
                                         SmDiskCase{"IsSharedAndFreesLate", Second * 30, 6, 600, 25, false},
                                         SmDiskCase{"KeepsWhatIsDeleted", Never, 0, 40, 360, true}),
                         [](const auto& info) { return std::string(info.param.name); });

// Has no parameters, so its tests must not call GetParam() and pass their own times to Live().
class CmLateDisk : public CmFullDisk {};
TEST_F(CmLateDisk, RecordsAgainSoonAfterAnotherProgramHasFilledIt) {
    // The other program takes 16 MB in each step, much more than the cameras, and what is deleted
    // comes too late to keep up.
    Live(Minute * 10, Second * 30, 100);
    refused = 0;
    Live(Hour * 2, Second * 30, 0);
    // These are 60 of 720 steps, so cameras may miss ten minutes of the two hours.
    EXPECT_LE(refused, 60);
}

TEST_F(CmLateDisk, LosesLittleToASnapshotWhileTemporaryFilesComeAndGo) {
    for (int minute = 0; minute < 120; ++minute) {
        // A file of 5 MB goes in each even minute and comes back in the next one. Its going looks
        // as if a deletion had worked, although this disk frees nothing.
        available = minute % 2 == 0 ? available + 5 : std::max(0, available - 5);
        Live(Minute, Never, 0);
    }
    // That is one archive a minute on average, while the cameras would need six.
    EXPECT_LE(deleted, 120);
}

TEST_F(CmRetention, MakesRoomForEachCopyWhereSpaceComesLate) {
    NmTesting::CmManualClock clock;
    for (int i = 1000; i > 0; --i) Add({{"a" + std::to_string(i), i + 1, i}});
    std::deque<CmDeadline> late;
    int available = 10;
    const auto getDisk = [&] { return SmBankDiskSpace{&*mBanks[0], L"/", available * Megabyte}; };
    for (int copy = 0; copy < 50; ++copy) {
        // With 10 MB free, a copy of 1 MB would leave 9, so the reservation fails until a deleted
        // archive has freed its space a minute later. Meanwhile MakeRoom() is asked again each
        // second and has to go on agreeing.
        while (!mArchiver.ReserveRoom(L"/", getDisk().availableSpace, Megabyte, 10 * Megabyte)) {
            // This has to end the test, because the loop might not end if no room is made.
            ASSERT_TRUE(mArchiver.MakeRoom({getDisk()}, Megabyte)) << copy;
            for (std::size_t i = mFakes.Delete(); i > 0; --i) {
                late.push_back(CmDeadline::ExactlyAfter(Minute));
                mArchiver.NoteDeletion(getDisk(), 10 * Megabyte, /*hasFreedSpace=*/false);
            }
            clock.Advance(Second);
            // Here all have the same delay, so the deadlines are in order and the front is enough.
            for (; !late.empty() && late.front().IsOver(); late.pop_front()) ++available;
        }
        --available;
        // The megabyte now shows in `available`. If the reservation stayed, it would be counted
        // twice for the next copy.
        mArchiver.ReturnRoom(L"/", Megabyte);
    }
}

TEST_F(CmRetention, LeavesTimeToCorrectAClockThatIsAhead) {
    NmTesting::CmManualClock clock;
    const CmTimeSpan year = CmTimeSpan::FromDays(365), minute = CmTimeSpan::FromMinutes(1);
    Configure(60, 0, "");
    Add({{"a", 30, 20}});
    // The newest archive is fixed at the true time, so it does not follow the clock when that
    // jumps ahead.
    mFakes.newest = GoBack(minute);
    for (const char* const jump : {"before the start", "later"}) {
        SCOPED_TRACE(jump);
        const CmTimeStamp right(NmTimeStamp::SmStampKind::Now);
        // A year ahead, 'a' seems far too old. The first round meets an archiver that has not seen
        // the right time yet, and the second one comes after normal ticks. In both, the clock is
        // corrected after a minute, and nothing may be lost by then.
        clock.SetWallTime(right + year);
        Tick(30);
        clock.Advance(minute);
        Tick(30);
        clock.SetWallTime(right + minute);
        Tick(30);
        // A round takes 11 minutes, so 'a' is 52 minutes old after both. That is below its maximum
        // of 60, and only the wrong clock could make it go.
        clock.Advance(minute * 10);
        Tick(30);
        EXPECT_EQ(mFakes.queued, Strings());
    }
    clock.SetWallTime(CmTimeStamp(NmTimeStamp::SmStampKind::Now) + year);
    Tick(30);
    // Now nobody corrects the clock. After ten minutes the archiver accepts it, and the age limit
    // applies.
    clock.Advance(minute * 10);
    Tick(30);
    EXPECT_EQ(mFakes.queued, Strings{"a 4210"});
}

// The last check seems to be a month ago then, and the newest camera's clock is ahead.
TEST_F(CmRetention, DeletesTheOldestFirstWhenAClockThatWasBehindIsCorrected) {
    NmTesting::CmManualClock clock;
    const CmTimeStamp right(NmTimeStamp::SmStampKind::Now);
    clock.SetWallTime(right - CmTimeSpan::FromDays(30));
    Tick(60);
    clock.SetWallTime(right);
    Configure(0, 1, "");
    // One byte is exceeded by less than one archive, so just one goes. It has to be 'a', although
    // 'b' ends five minutes in the future.
    Add({{"a", 300, 240}, {"b", 5, -5}});
    Tick(60);
    EXPECT_EQ(mFakes.queued, Strings{"a 4201"});
}

TEST_F(CmRetention, LeavesAReadOnlyBankAloneAndStopsOnRequest) {
    mBanks[0].Reopen(SmBankAccess::ReadOnly);
    Add({{"a", 9, 8}});
    // The disk is completely full, but the only archive is in the bank that must not be changed.
    // The result is false, because nobody has asked to stop.
    EXPECT_FALSE(Tick(0));
    Add({{"x", 9, 8, 1}});
    // 'x' is in the writable bank and would be due, so only the request can be what keeps it.
    mRepairInfo.RequestStop();
    EXPECT_TRUE(Tick(0));
    EXPECT_EQ(mFakes.queued, Strings());
}

TEST_F(CmRetention, ReportsOnceWhatItCannotDoAndOnceThatItIsOver) {
    // Taking the events empties the record, so each expectation below sees only what is new since
    // the one before.
    const auto takeIds = [this] {
        std::vector<std::pair<SmEventId, SmSeverity>> events;
        for (const CmDatabaseEvent& each : mEvents.Take()) events.emplace_back(each.GetId(), each.GetSeverity());
        return events;
    };
    using testing::Pair, testing::UnorderedElementsAre, testing::IsEmpty;
    Configure(0, 0, "/gone");
    // Five megabytes are below both limits. So the archiver wants to move to a destination that is
    // gone, and to delete where there is nothing.
    Tick(5);
    EXPECT_THAT(takeIds(), UnorderedElementsAre(Pair(SmEventId::NothingToDelete, SmSeverity::Error),
                                                Pair(SmEventId::ArchiveDestinationUnavailable, SmSeverity::Error)))
        << "The bank has no archives yet.";
    // A locked archive cannot be deleted either, so both problems go on and are not reported
    // again.
    Add({{"l", 9, 8}});
    Tick(5);
    EXPECT_THAT(takeIds(), IsEmpty());
    mEvents.GetProblems().ForgetBank(mBanks[0]->GetDirectory());
    Tick(5);
    EXPECT_THAT(takeIds(), UnorderedElementsAre(Pair(SmEventId::ArchiveDestinationUnavailable, SmSeverity::Error)))
        << "The bank was out of use, and its problem is still there.";
    Configure(0, 0, "/there");
    // There is enough space now and the destination can be reached. The end of a problem has the
    // same id, but the severity Info.
    Tick(30);
    EXPECT_THAT(takeIds(), UnorderedElementsAre(Pair(SmEventId::NothingToDelete, SmSeverity::Info),
                                                Pair(SmEventId::ArchiveDestinationUnavailable, SmSeverity::Info)));
    EXPECT_EQ(mFakes.queued, Strings());
}

TEST_F(CmRetention, AScheduledRunSaysWhetherAnEarlierOneIsStillBusy) {
    Configure(0, 0, "/there");
    // The two orphans are only counted in one event. 'l' is requested although it is locked, 'q'
    // is queued already, and 'a' began only 50 minutes ago.
    Add({{"o1", 99, 90}, {"o2", 99, 90}, {"l", 90, 80}, {"q", 70, 60}, {"a", 50, 40}});
    EXPECT_FALSE(mArchiver.ArchiveBank(*mBanks[0], CmTimeSpan::FromMinutes(60)));
    EXPECT_EQ(mFakes.queued, Strings{"l 4001"});
    EXPECT_EQ(mEvents.Take().at(0).GetMessage(),
              "Scheduling of 2 local archive operations have been skipped due to missing live table.");
    // Now 'q', which began 70 minutes ago, is too young to matter. For 60 minutes it was due and
    // still queued, which made the result false.
    EXPECT_TRUE(mArchiver.ArchiveBank(*mBanks[0], CmTimeSpan::FromMinutes(80)));
}

TEST(RetentionEvents, NameTheTableTheBankAndTheLimits) {
    // The percent signs in the path and the name must come out unchanged, and 1024 must stay
    // without a separator.
    const SmArchiveTableWork work{
        {CmDirectory("/100%"), "id", "a%1%", "live", CmTimeSpan::FromMinutes(5), 1024 * Megabyte, "delete"},
        SmEventId::DeletingForDiskSpaceBeforeTimeLimit};
    EXPECT_EQ(DescribeBegin(work).GetMessage(),
              "Deleting table 'a%1%' in bank '/100%' begun. Minimum disk space requirement (delete limit: 1024 MB) "
              "reached before bank time limit (5 minutes)!");
    const NmError::CmError error("", "The disk is gone.");
    const CmDatabaseEvent failure = DescribeFailure(work, error);
    EXPECT_EQ(failure.GetMessage(), "Deleting table 'a%1%' failed!\n\n" + error.GetDescription());
    EXPECT_EQ(failure.GetId(), SmEventId::DeletingTableFailed);
    EXPECT_EQ(failure.GetTableText(), "live");
}

}  // namespace
