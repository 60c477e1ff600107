/*
 * Tests the pools, the archive task manager and the monitors against a fake database that notes
 * calls and logged errors in one list. Work is noted first and then blocks until a permit comes,
 * so a test can hold a task midway, look at the queues and let it go on. Take empties the list, so
 * an expectation covers what came since the last one. The monitor tests move a manual clock
 * instead of waiting for real time.
 */
#include <gmock/gmock.h>

#include <condition_variable>
#include <cstring>
#include <mutex>

#include "Database/Workers/ArchiveTaskManager.h"
#include "Database/Workers/Monitors.h"
#include "Primitives/Common/TextEncoding.h"
#include "Testing/ManualClock.h"

namespace {

using namespace NmDatabase;
using NmFile::CmDirectory;
using NmTimeStamp::CmTimeSpan;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Notes every call. Work on a table waits for a permit, and throws if the table's name begins with "bad".
class CmFakeDatabase : public VoidLogger, public ImDatabase {
public:
    // Waits for that many calls, and returns all that have been made since the last time.
    std::vector<std::string> Take(std::size_t count = 0) {
        std::unique_lock lock(mMutex);
        // A call that never comes fails the test after a minute instead of hanging it. With a
        // count of 0 this returns at once.
        EXPECT_TRUE(mChanged.wait_for(lock, std::chrono::minutes(1), [&] { return mCalls.size() >= count; }));
        return std::exchange(mCalls, {});
    }

    // Permits add up and belong to no name, so they may be given before the work that uses them
    // arrives.
    void Permit(int count = 1) {
        const std::lock_guard lock(mMutex);
        mPermits += count;
        mChanged.notify_all();
    }

    void LogError(const std::string& text) override { Note(text); }
    void DeleteArchiveTable(const SmArchiveTableDeletion& request) override { Work(request.name); }
    void ArchiveTable(ImArchiveProgressCallback& progress, const SmArchiveRequest& request) override {
        progress.OnBegin();
        // Reported before the work blocks, so a held task already stands at 50 percent.
        progress.OnProgress(50);
        Work(request.name + (request.dropBuffered == SmDropBuffered::All ? " forced" : ""));
        while (request.name == "endless" && progress.OnProgress(50)) std::this_thread::yield();
        progress.OnEnd();
    }
    void OnArchivingBegun(const CmDirectory&, const CmDirectory&) override { Note("begun"); }
    void OnArchivingCompleted(const CmDirectory&, const CmDirectory&) override { Note("completed"); }
    bool CheckDiskUsage(SmLateBanks) override {
        Note("check");
        // The first check throws, the second asks for another, and the third ends the monitor's
        // thread.
        if (++mChecks == 1) throw std::runtime_error("broken");
        return mChecks < 3;
    }
    void OpenMonitoredBanks(SmRepairInfo&, SmLateBanks) override { Work("open"); }
    CmTimeSpan RunScheduledArchiving() override { return Note("run"), CmTimeSpan::FromDays(100); }

private:
    void Note(const std::string& call) {
        const std::lock_guard lock(mMutex);
        mCalls.push_back(call);
        mChanged.notify_all();
    }
    void Work(const std::string& name) {
        // Note locks mMutex itself, so it must come before the lock below. It also lets a test see
        // the work while it is blocked.
        Note(name);
        std::unique_lock lock(mMutex);
        mChanged.wait(lock, [&] { return mPermits > 0; });
        // Used up before the throw, so a failing table costs a permit like any other.
        --mPermits;
        if (name.starts_with("bad")) throw std::runtime_error("broken");
    }

    std::mutex mMutex;
    std::condition_variable mChanged;
    std::vector<std::string> mCalls;
    int mPermits = 0, mChecks = 0;
};

SmArchiveRequest Request(const std::string& name, const std::string& source = "live") {
    SmArchiveRequest request;
    request.name = name;
    request.archiveSource = source;
    // Only the link's banks are set. The bank of the request stays at its default, so deletions
    // made from such requests share one pool.
    request.link = {CmDirectory("/a"), CmDirectory("/b"), false, {}};
    return request;
}

// The request before the start is dropped, and so is "BAD", because "bad" still waits for its
// permit. The single permit lets "bad" fail; the one thread then reaches "next", which shows that
// the name is free again and "Bad" can be queued.
TEST(DeleteThreadPool, QueuesANameOnceAndFreesItEvenAfterAFailure) {
    CmFakeDatabase database;
    CmDeleteThreadPool pool(database);
    pool.AddDeleteTask(Request("before the start"));
    pool.Start(database, 1);
    for (const char* name : {"bad", "BAD", "next"}) pool.AddDeleteTask(Request(name));
    database.Permit();
    EXPECT_THAT(database.Take(3), ElementsAre("bad", "Delete task failed: broken", "next"));
    pool.AddDeleteTask(Request("Bad"));
    database.Permit(2);
    EXPECT_THAT(database.Take(1), ElementsAre("Bad"));
    pool.Stop();
}

TEST(DeleteThreadPool, ADiskThatDoesNotAnswerHoldsUpNoOther) {
    CmFakeDatabase database;
    CmDeleteThreadPool pool(database);
    pool.Start(database, 1);
    for (const char* const name : {"/a/stuck", "/a/next", "/b/other"}) {
        SmArchiveTableDeletion request;
        request.name = name;
        // The first two characters are the bank, "/a" or "/b". The only thread of "/a" is held by
        // "/a/stuck", so "/a/next" is not among the first two calls.
        request.bank = CmDirectory(std::string(name, 2));
        pool.AddDeleteTask(request);
    }
    EXPECT_THAT(database.Take(2), UnorderedElementsAre("/a/stuck", "/b/other"));
    // Enough for all three, whether or not "/a/next" begins before Stop discards it. Without
    // permits, Stop would wait forever for the running work.
    database.Permit(3);
    pool.Stop();
}

TEST(ArchiveThreadPool, ADiskThatDoesNotAnswerHoldsUpNoOtherPairOfBanks) {
    CmFakeDatabase database;
    CmArchiveThreadPool pool(database);
    pool.Start(database, 1);
    for (const char* const name : {"stuck", "next", "other"}) {
        SmArchiveRequest request = Request(name, name);
        // Same source bank but another destination, so this request gets a thread of its own while
        // "next" waits behind "stuck".
        if (std::string_view(name) == "other") request.link.destination = CmDirectory("/c");
        EXPECT_TRUE(pool.AddTask(request));
    }
    EXPECT_THAT(database.Take(4), UnorderedElementsAre("begun", "stuck", "begun", "other"));
    database.Permit(3);
    pool.Stop();
}

TEST(ArchiveTaskManager, ReportsEachPairOfBanksOncePerPoolWithItsProgress) {
    CmFakeDatabase database;
    CmArchiveThreadPool low(database), high(database);
    CmDeleteThreadPool deletions(database);
    CmArchiveTaskManager manager(low, high, deletions);
    low.Start(database, 1);
    high.Start(database, 1);
    for (const char* name : {"bad", "endless", "c", "d"}) EXPECT_TRUE(manager.AddLowPriorityArchiveTask(Request(name)));
    // The source "C" differs from the queued name "c" only in letter case, and the low pool must
    // refuse it. The high pool accepts the same source below, as it has a queue of its own.
    EXPECT_FALSE(manager.AddLowPriorityArchiveTask(Request("e", "C")));
    // One permit for "bad" and one for "endless", which then loops until its pool is stopped and
    // so keeps "c" and "d" waiting.
    database.Permit(2);
    EXPECT_THAT(database.Take(4), ElementsAre("begun", "bad", "Archive task failed: broken", "endless"));
    EXPECT_FALSE(manager.IsArchiveTaskQueued("bad"));
    EXPECT_TRUE(manager.AddHighPriorityArchiveTask(Request("endless", "C")));
    database.Permit();
    EXPECT_THAT(database.Take(2), ElementsAre("begun", "endless"));

    const std::string info =
        manager.GetArchiveInfo([](const CmDirectory& bank) { return bank.GetName() == "b" ? "B" : ""; });
    // The text arrives as UTF-16 bytes in a std::string, two per unit, and is copied into real
    // char16_t units before it is converted.
    std::u16string units(info.size() / 2, u'\0');
    std::memcpy(units.data(), info.data(), info.size());
    std::string xml = NmCommon::Utf16ToUtf8(units);
    // Without blanks and line breaks, the pattern does not depend on the layout.
    std::erase_if(xml, [](char c) { return c == ' ' || c == '\n'; });
    // The low pool has finished one of four tasks and half of the second: 1.5 / 4 is 37.5 percent,
    // shown as 37. The high pool's only task stands at 50. The source bank has no alternate_id,
    // because the function returned an empty text for it.
    EXPECT_THAT(xml, testing::ContainsRegex(
                         "<archive_info><bank_pair_progress><source_bank><path>/a</path></source_bank>"
                         "<destination_bank><path>/b</path><alternate_id>B</alternate_id></destination_bank>"
                         "<high_priority><progress>50</progress><begin_time>[^<.]+</begin_time></high_priority>"
                         "<low_priority><progress>37</progress>"));

    // Stopping cancels the running task, and the discarded ones leave nothing behind.
    high.Stop();
    low.Stop();
    // One for each pool, although each was stopped in the middle of a task.
    EXPECT_THAT(database.Take(), testing::Contains("completed").Times(2));
    EXPECT_FALSE(manager.IsArchiveTaskQueued("d"));
    // Refused while the low pool is stopped and accepted after its restart. The high pool stays
    // stopped, so table moves go to the low one.
    EXPECT_FALSE(manager.AddTableMoveTask(Request("d")));
    low.Start(database, 1);
    database.Permit();
    EXPECT_TRUE(manager.AddTableMoveTask(Request("d")));
    EXPECT_THAT(database.Take(3), ElementsAre("begun", "d forced", "completed"));
}

TEST(Monitors, TheDiskMonitorSurvivesAFailureAndEndsWhenTheCheckSaysSo) {
    NmTesting::CmManualClock clock;
    CmFakeDatabase database;
    CmDiskSpaceUsageMonitor monitor(database);
    monitor.Start(database, CmTimeSpan::FromSeconds(10));
    // The wait after the failed first check is the interval too, so all three deadlines are 10 s
    // apart.
    for (int tick = 0; tick < 3; ++tick) EXPECT_EQ(clock.AdvanceToNextDeadline(), CmTimeSpan::FromSeconds(10));
    EXPECT_THAT(database.Take(4), ElementsAre("check", "DiskSpaceUsageMonitor failed: broken", "check", "check"));
    // If the thread had not ended after the third check, a whole day would bring further ones.
    clock.Advance(CmTimeSpan::FromDays(1));
    monitor.Stop();
    EXPECT_THAT(database.Take(), ElementsAre());
}

TEST(Monitors, TriggersDuringAPassCauseOneMorePass) {
    NmTesting::CmManualClock clock;
    CmFakeDatabase database;
    SmRepairInfo repairInfo;
    CmBankAvailabilityMonitor monitor(repairInfo, CmTimeSpan::FromMinutes(1), database);
    // This trigger comes before the first Start and must survive it: the first pass runs although
    // the clock has not moved.
    monitor.TriggerCheck();
    monitor.Start(database);
    EXPECT_THAT(database.Take(1), ElementsAre("open"));
    monitor.TriggerCheck();
    monitor.TriggerCheck();
    // More than the two expected passes need, so that a wrong third pass would not stay hidden
    // behind a missing permit.
    database.Permit(3);
    clock.AwaitWaiters(1);
    EXPECT_THAT(database.Take(), ElementsAre("open"));
    // The next attempts follow soon, since most disks answer again within seconds.
    database.Permit(8);
    std::vector<std::int64_t> waits;
    while (waits.size() < 8) waits.push_back(clock.AdvanceToNextDeadline().GetSeconds());
    // The second pass was triggered and sets the wait to 1 s. It doubles from there until 64 is
    // capped at the period of 60. One permit was left over, so nine cover these eight passes and
    // none is blocked when the monitor is destroyed.
    EXPECT_THAT(waits, ElementsAre(1, 2, 4, 8, 16, 32, 60, 60));
}

TEST(Monitors, TheScheduleMonitorWaitsAsLongAsTheDatabaseSays) {
    NmTesting::CmManualClock clock;
    CmFakeDatabase database;
    CmArchiveScheduleMonitor monitor(database);
    monitor.Start(database);
    // The first wait is the monitor's own second; the next is the 100 days that the fake returned
    // from its first run.
    EXPECT_EQ(clock.AdvanceToNextDeadline(), CmTimeSpan::FromSeconds(1));
    EXPECT_EQ(clock.AdvanceToNextDeadline(), CmTimeSpan::FromDays(100));
    EXPECT_THAT(database.Take(2), ElementsAre("run", "run"));
}

}  // namespace
