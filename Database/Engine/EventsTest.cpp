// Records that wait for an event, and the state of motion.
#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <optional>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Database/Signing/Signature.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

// The event comes when half of the buffer already lies in an archive: the split took records 0 to
// 2, and 3 to 5 followed in the live table. One commit from time 0 must reach both. The second
// half turns the buffer off while records still wait, which must delete the archive that holds
// nothing else.
TEST_P(Engine, BufferedRecordsThatASplitTookAreCommittedOrClearedInTheArchive) {
    CmManualClock clock;
    // The clock stands at second 6 and the buffer keeps 60,000 ms, so even record 0 is only 6
    // seconds old and none expires here.
    clock.SetWallTime(TimeOfRecord(6));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(0, 3);
    db.Split("Gate");
    recorder.Write(3, 6);
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));

    // Moves the committed records 3 to 5 out of the live table. Without this split the next
    // archive would hold them beside 6 and 7, and would have to stay.
    db.Split("Gate");
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(6, 8);
    const std::string onlyBuffered = db.Split("Gate");
    ASSERT_TRUE(Exists(onlyBuffered));
    db.ConfigureTable("Gate", "<prebuffer_mode>disabled</prebuffer_mode>");
    EXPECT_FALSE(Exists(onlyBuffered));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
}

TEST_P(Engine, TheMapKnowsTheSignatureOfRecordsThatWereCommittedInTheArchive) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    db->Public_SignTable("Gate", SmSignTable::Yes);
    recorder.Write(0, 2);
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(2, 4);
    db.Split("Gate");
    recorder.Write(4, 6);
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    // Records 0 and 1 were committed at once, 2 and 3 only after the split had taken them. The
    // range in the map must therefore grow to time 4 when the commit reaches the archive. Records
    // 4 and 5 are in the live table and don't count.
    CmArchiveMap::CmSlices ranges;
    db.archiveMap.GetArchiveTimeRangesOfColumn("Gate", SignatureColumnName, ranges);
    EXPECT_THAT(ranges, ElementsAre(NmTimeStamp::CmTimeSlice(TimeOfRecord(0), TimeOfRecord(4))));

    const CmTablePtr archive = db->Public_OpenTable(db.archiveMap.GetArchivesOfTable("Gate").front());
    // Each signature starts from the hash with which its predecessor ended, and the first one from
    // this text. In the loop, std::exchange hands out the old link and stores the new one in one
    // step, so a gap in the chain breaks the comparison.
    std::string link = "InitialHash";
    {
        // The block destroys the cursor and then the column before the table is closed below.
        const CmScopedColumn column(*archive, archive->OpenTableColumn(SignatureColumnName));
        const CmScopedReadCursor cursor(*column, SmVisibility::Committed);
        for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) {
            CmRecord record;
            cursor->GetRecord(record);
            CmSignature signature;
            signature.DeserializeFromRecord(&record);
            EXPECT_EQ(signature.GetInitialHash(), std::exchange(link, signature.GetHashOfHashes()));
        }
    }
    db->Public_CloseTable(archive);
}

TEST_P(Engine, AnArchiveOfBufferedRecordsGoesWhenTheyAreTooOldToCommit) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(0, 2);
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(2, 4);
    // The first archive gets the committed 0 and 1 with the waiting 2 and 3, the second one only
    // the waiting 4 and 5. This difference decides which of them is deleted.
    const std::string partlyBuffered = db.Split("Gate");
    recorder.Write(4, 6);
    const std::string onlyBuffered = db.Split("Gate");
    recorder.Write(6, 11);
    EXPECT_THAT(db.archiveMap.GetBufferedArchives("Gate"), SizeIs(2));

    // At second 100 the 60 seconds that are kept begin at 40, so the waiting records 2 to 10 are
    // all too old.
    clock.SetWallTime(TimeOfRecord(100));
    recorder.Write(99, 100);
    recorder.Close();
    EXPECT_THAT(db.archiveMap.GetBufferedArchives("Gate"), IsEmpty());
    EXPECT_THAT(Archives(), ElementsAre(partlyBuffered));
    EXPECT_FALSE(Exists(onlyBuffered));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
    // The restart must not bring back 2 and 3, although the archive that held them was kept for 0
    // and 1.
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
}

TEST_P(Engine, AnEventReachesBackBeyondASplitAlsoIfTheCameraIsBehind) {
    CmManualClock clock;
    // The clock is far ahead of the pictures. Measured by it, the buffer would begin at second 40
    // and records 0 to 5 would be too old on arrival. The commit must still find them, so their
    // age cannot depend on the wall clock alone.
    clock.SetWallTime(TimeOfRecord(100));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(0, 4);
    db.Split("Gate");
    recorder.Write(4, 6);
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
}

TEST_P(Engine, CommitsBufferedRecordsThatWereHandedToAnotherTable) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    for (const char* const name : {"Old", "Gate"})
        db.ConfigureTable(name,
                          "<prebuffer_mode>disk</prebuffer_mode>"
                          "<buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    {
        // This recorder is gone before the table changes hands. Its records 0 to 2 stay behind in
        // an archive of Old and still wait for an event.
        CmTestRecorder recorder(*db, "Old", db.GetPath("a"));
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(0, 3);
        db.Split("Old");
    }
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    // This recorder was not told to buffer, so 3 and 4 are committed at once.
    recorder.Write(3, 5);
    db->Public_MakeTableArchiveOfOtherTable("Old", "Gate");
    EXPECT_THAT(db.archiveMap.GetBufferedArchives("Old"), IsEmpty());
    // Handing the archive over doesn't commit it: Gate shows only its own records until the commit
    // below, which starts at 0 and so reaches those that came from Old.
    EXPECT_EQ(db.Read("Gate"), Numbers(3, 5));
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

// The pictures continue in the live table, and the motion with them.
TEST_P(Engine, TakesTheFirstMotionAfterAClockWasCorrected) {
    static const std::string columns[] = {MediaColumnName, MotionColumnName};
    // Writes a picture of one second and, in the same batch, a motion record without length or
    // payload. Columns and records belong together by their position in the two arrays.
    const auto record = [&](CmTestRecorder& recorder, int second) {
        const std::string payload = PayloadOfRecord(second);
        CmRecord picture(
            SmRecordData{TimeOfRecord(second), TimeOfRecord(second + 1), 0, payload.size(), payload.data()});
        CmRecord motion(SmRecordData{TimeOfRecord(second), TimeOfRecord(second), 0, 0, nullptr});
        const SmRecordToWrite batch[] = {{&picture}, {&motion, true}};
        recorder.Write(columns, batch);
    };
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        record(recorder, 10);
        db.Split("Gate");
    }
    // The new recorder begins at 7 although the archive already has a picture and motion at 10.
    // The motion at 7 must be taken all the same, as the first in the live table.
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    record(recorder, 7);
    EXPECT_EQ(recorder.GetTable().FindOuterRecords(MotionColumnName).firstRecord.GetBegin(), TimeOfRecord(7));
}

// The table waits for 30 hours, while the maximum age is 60 minutes. If the age counted from the
// start of the wait, the first check would already delete the event.
TEST_P(Engine, AnEventIsAsOldAsItsCommitHoweverLongTheCameraHasWaited) {
    constexpr int hour = 3600;
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (const char* const mode : {"disk", "memory"}) {
        SCOPED_TRACE(mode);
        clock.SetWallTime(TimeOfRecord(0));
        Restart();
        db.Configure("a", "<max_minutes>60</max_minutes>");
        db.ConfigureTable(mode, "<prebuffer_mode>" + std::string(mode) +
                                    "</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        {
            CmTestRecorder recorder(*db, mode, db.GetPath("a"));
            db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
            // One record of a second is written every 40 seconds, so a buffer of 60 seconds holds
            // two of them at the end, those of 107,960 and 108,000. The commit below starts at the
            // older one.
            for (int second = 0; second <= 30 * hour; second += 40) {
                clock.SetWallTime(TimeOfRecord(second));
                clock.Advance(CmTimeSpan::FromSeconds(1));
                recorder.Write(second, second + 1);
            }
            db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(30 * hour - 40));
        }
        db.Split(mode);
        // The tasks run before the read, so that a deletion which the check leaves to them shows
        // in the result.
        const auto readAfterTheCheck = [&](int second) {
            clock.SetWallTime(TimeOfRecord(second));
            db->CheckDiskUsage();
            db.RunTasks();
            return db.Read(mode);
        };
        // Fifty minutes after the last record the event is within the 60 minutes and must stay.
        // Two hours and a minute after it, the same check must delete it.
        EXPECT_THAT(readAfterTheCheck(30 * hour + 50 * 60), ElementsAre(30 * hour - 40, 30 * hour));
        EXPECT_THAT(readAfterTheCheck(32 * hour + 60), IsEmpty());
    }
}

// A recorder that was waiting for an event has gone. The next one records whatever it sends.
TEST_P(Engine, AStartedRecorderDoesNotWaitForAnEventBecauseSomebodyPlays) {
    for (const std::string mode : {"disabled", "disk", "memory"}) {
        SCOPED_TRACE(mode);
        db.ConfigureTable(mode, "<prebuffer_mode>" + mode +
                                    "</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        db.Record(mode, "a", 0, 2);
        // The player keeps the table open while the recorders come and go. A state of waiting that
        // was kept with the open table would therefore reach the last recorder.
        const CmTablePtr played = db->Public_OpenTableToPlay(mode);
        {
            CmTestRecorder recorder(*db, mode, db.GetPath("a"));
            db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
            recorder.Write(2, 4);
        }
        db.Record(mode, "a", 4, 6);
        // Records 2 and 3 waited and no commit came, so they stay out, also with the mode
        // disabled. Records 4 and 5 must show without a commit.
        EXPECT_THAT(db.Read(mode), ElementsAre(0, 1, 4, 5));
        db->Public_CloseTable(played);
    }
}

TEST_P(Engine, ARecorderThatWritesAgainFindsNothingThatWaitedForAnEvent) {
    for (const std::string mode : {"disk", "memory"}) {
        SCOPED_TRACE(mode);
        db.ConfigureTable(mode, "<prebuffer_mode>" + mode +
                                    "</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        CmTestRecorder recorder(*db, mode, db.GetPath("a"));
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(2, 4);
        // Closing ends the wait of 2 and 3 without an event. The second recorder is not told to
        // buffer, so 4 and 5 need no commit.
        recorder.Close();
        CmTestRecorder again(*db, mode, db.GetPath("a"));
        again.Write(4, 6);
        // Time 0 lies before everything that was buffered, so leftovers of the first recorder
        // would show up as 2 and 3.
        db->Public_CommitRecordsOfTable(again.GetTable(), TimeOfRecord(0));
        EXPECT_THAT(db.Read(mode), ElementsAre(4, 5));
    }
}

// Writes the state of motion alone, and returns the periods that are played. Times are in seconds.
class CmMotion {
public:
    using CmPeriods = std::vector<std::pair<int, int>>;

    // Begin and end are the same time and there is no payload: the record only marks a change, and
    // the flag tells which. On at 0 and off at 10 are read back as one period from 0 to 10.
    static void Set(CmTestRecorder& recorder, int time, bool on) {
        const std::string column = MotionColumnName;
        CmRecord record(SmRecordData{TimeOfRecord(time), TimeOfRecord(time), 0, 0, nullptr});
        const SmRecordToWrite toWrite{&record, on};
        // Both spans cover one element and point to the locals above, which live until the call
        // returns.
        recorder.Write({&column, 1}, {&toWrite, 1});
    }
    // Walks one column through the archives and the live table and returns one period per record,
    // in the order of the cursor, which need not be that of time. Another column can be named, as
    // the test of the commit sequence does.
    static CmPeriods Read(CmDatabase& database, const std::string& name, const char* columnName = MotionColumnName) {
        const CmTablePtr table = database.Public_OpenTable(name);
        const auto cursor = database.Public_OpenArchiveTableReadCursor(*table);
        const CmColumnId column = cursor->GetColumnId(columnName);
        const auto toSeconds = [](CmTimeStamp time) { return static_cast<int>((time - TimeOfRecord(0)).GetSeconds()); };
        CmPeriods periods;
        for (bool more = cursor->MoveFirst(column); more; more = cursor->MoveNext(column)) {
            const auto slice = cursor->GetTimeSlice(column);
            periods.emplace_back(toSeconds(slice.GetBegin()), toSeconds(slice.GetEnd()));
        }
        // The cursor reads from the opened table, so it is closed first.
        database.Public_CloseTableReadCursor(*table, cursor);
        database.Public_CloseTable(table);
        return periods;
    }
};

// The first attempt can fail after it has committed the pictures. The second one finds nothing to commit then.
TEST_P(Engine, AnEventIsInItsSequenceWhicheverWriteFails) {
    // Lets the fault strike at the first operation it counts, then at the second and so on, until
    // a round ends without it having struck. Each round has a table of its own, so what a failure
    // leaves behind doesn't disturb the next one.
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const std::string name = "Gate" + std::to_string(failAt);
        db.ConfigureTable(name,
                          "<prebuffer_mode>disk</prebuffer_mode>"
                          "<buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        CmTestRecorder recorder(*db, name, db.GetPath("a"));
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(0, 3);
        db.Split(name);
        // Created only now, so that the preparations above are not counted.
        CmFaultyFiles files(failAt);
        const std::string failure =
            FailureOf([&] { db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0)); });
        done = !files.HasStruck();
        files.FailAt(CmFaultyFiles::Never);
        // A commit can succeed although the fault struck. Whenever it reports no failure, there
        // must be exactly one entry, from 0 to 3, for the three records in the archive.
        if (failure.empty()) {
            EXPECT_THAT(CmMotion::Read(*db, name, CommitSequenceColumnName), ElementsAre(std::pair(0, 3)));
        }
    }
}

// A recorder only tells when motion begins and ends. What it can still write belongs to the motion.
TEST_P(Engine, MotionGoesOnAfterASplitWhicheverWriteFails) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const std::string name = "Gate" + std::to_string(failAt);
        CmTestRecorder recorder(*db, name, db.GetPath("a"));
        // Motion begins at 0 and no end is ever sent, so it has to grow with the pictures, beyond
        // the split too.
        CmMotion::Set(recorder, 0, true);
        recorder.Write(0, 3);
        CmFaultyFiles files(failAt);
        (void)NmError::Attempt([&] { db.Split(name); });
        done = !files.HasStruck();
        files.FailAt(CmFaultyFiles::Never);
        (void)CmMotion::Read(*db, name);  // It repairs the columns.
        // After a failed split this write may be refused, and then there is nothing to check. If
        // it succeeds, the picture from 3 to 4 must have carried the end of the last motion to 4.
        if (NmError::Attempt([&] { recorder.Write(3, 4); })) {
            EXPECT_EQ(CmMotion::Read(*db, name).back().second, 4);
        }
    }
}

// The recorder sends again what was refused, and the motion with it.
TEST_P(Engine, MotionBeginsAnewAfterItsEndWasRefused) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const std::string name = "Gate" + std::to_string(failAt);
        // The optional lets a recorder be replaced within a round: emplace destroys the old one
        // before it constructs the new one for the same table.
        std::optional<CmTestRecorder> recorder(std::in_place, *db, name, db.GetPath("a"));
        CmMotion::Set(*recorder, 0, true);
        recorder->Write(0, 4);
        CmFaultyFiles files(failAt);
        const bool isEnded = NmError::Attempt([&] { CmMotion::Set(*recorder, 3, false); });
        done = !files.HasStruck();
        files.FailAt(CmFaultyFiles::Never);
        // An accepted end leaves nothing to send again. The loop can still finish from here,
        // because done is already set.
        if (isEnded) continue;
        recorder.emplace(*db, name, db.GetPath("a"));
        // The motion begins again at 3, although the earlier pictures reach 4. The last period
        // must run from 3 to 5 and not be a continuation of the one from 0.
        CmMotion::Set(*recorder, 3, true);
        recorder->Write(3, 5);
        EXPECT_EQ(CmMotion::Read(*db, name).back(), std::pair(3, 5));
    }
}

TEST_P(Engine, KeepsWhatIsRecordedWithoutMedia) {
    constexpr int day = 86'400;
    CmMotion::CmPeriods expected;
    // Writes three motions of ten seconds without a single picture. For a begin of 0 they start at
    // 0, 100 and 172,800 seconds.
    const auto record = [&](int begin) {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        for (const int time : {begin, begin + 100, begin + 2 * day}) {
            CmMotion::Set(recorder, time, true);
            CmMotion::Set(recorder, time + 10, false);
        }
    };
    // The expected list grows with each call to 3, 6 and finally 9 periods, so a later check also
    // notices the loss of an earlier round.
    const auto expect = [&](int begin) {
        for (const int time : {begin, begin + 100, begin + 2 * day}) expected.emplace_back(time, time + 10);
        EXPECT_EQ(CmMotion::Read(*db, "Gate"), expected);
    };
    for (const int begin : {0, 3 * day}) {
        record(begin);
        expect(begin);
    }
    // Stopped first, because the process that gets killed starts the database on the same bank.
    // SIGKILL cannot be caught, so no regular stop follows it, and the next start has to work with
    // what is on the disk.
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        record(6 * day);
        ::raise(SIGKILL);
    }));
    db.Start({"a"});
    expect(6 * day);
}

TEST_P(Engine, MotionOutlastsSplitsAndJumpsOfTheClock) {
    constexpr int day = 86'400;
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        CmMotion::Set(recorder, 0, true);
        recorder.Write(0, 2);
        db.Split("Gate");
        CmMotion::Set(recorder, 2, false);  // At the moment of the split.
        recorder.Write(2, 4);
        // This motion is still on when the pictures jump by nine days. It must not span the gap:
        // it ends with the last picture at 4 and goes on with the first one after the jump, until
        // it is switched off a second later.
        CmMotion::Set(recorder, 3, true);
        recorder.Write(9 * day, 9 * day + 2);  // The clock was corrected.
        CmMotion::Set(recorder, 9 * day + 1, false);
        recorder.Write(9 * day + 2, 9 * day + 4);
        CmMotion::Set(recorder, 9 * day + 3, true);
        // The end of this motion arrives only after the split. The period must still come back
        // whole, neither cut off nor doubled.
        db.Split("Gate");
        CmMotion::Set(recorder, 9 * day + 4, false);
    }
    // The rest of the last motion must not keep out that of an earlier time.
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(9 * day + 1, 9 * day + 3);
    CmMotion::Set(recorder, 9 * day + 1, true);
    CmMotion::Set(recorder, 9 * day + 2, false);
    // The periods come as they were written, not sorted by time: the last one lies before its
    // predecessor, because the second recorder started at an earlier time.
    EXPECT_EQ(CmMotion::Read(*db, "Gate"),
              (CmMotion::CmPeriods{
                  {0, 2}, {3, 4}, {9 * day, 9 * day + 1}, {9 * day + 3, 9 * day + 4}, {9 * day + 1, 9 * day + 2}}));
}

// Such a table must not count as empty, because it would be deleted.
TEST_P(Engine, MotionWithoutMediaSurvivesAnArchivingAndTheReturnOfItsBank) {
    const auto record = [&](const std::string& bank, int begin) {
        CmTestRecorder recorder(*db, "Gate", db.GetPath(bank));
        CmMotion::Set(recorder, begin, true);
        CmMotion::Set(recorder, begin + 10, false);
    };
    // Bank b gets motion only, and is then absent while Gate is recorded in bank a. When b
    // returns, its table must be listed as an archive.
    record("b", 0);
    StartFromDocument({"a"});
    db.Record("Gate", "a", 100, 102);
    StartFromDocument({"a", "b"});
    EXPECT_EQ(CmMotion::Read(*db, "Gate"), (CmMotion::CmPeriods{{0, 10}}));
    ASSERT_THAT(Archives(), SizeIs(1));

    db.Configure("b", db.LinkTo("a"));
    db->Public_TriggerArchivingOfBank(db.GetPath("a"));
    db.RunTasks();
    ASSERT_THAT(Archives(), SizeIs(1));
    EXPECT_THAT(Archives().front(), HasSubstr("Gate_ARCHIVE_2023-11-14"));
    EXPECT_EQ(CmMotion::Read(*db, "Gate"), (CmMotion::CmPeriods{{0, 10}}));
}

TEST_P(Engine, MotionThatHasJustBegunSurvivesAKill) {
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        // The recorder is still open and no end was sent when the process dies. Only the number of
        // periods is checked, not where the motion ends.
        CmMotion::Set(recorder, 0, true);
        ::raise(SIGKILL);
    }));
    db.Start({"a"});
    EXPECT_THAT(CmMotion::Read(*db, "Gate"), SizeIs(1));
}

// A burglar may cut the power while an event is being recorded, after quiet days.
TEST_P(Engine, WhatAKillLeavesOfAPreBufferIsNotAsOldAsTheLastEvent) {
    constexpr int day = 86'400;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(1));
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        db.ConfigureTable("Gate",
                          "<prebuffer_mode>disk</prebuffer_mode>"
                          "<buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        // Record 0 is committed and goes into an archive. The two records written three days later
        // are only buffered, and the process dies before a commit.
        recorder.Write(0, 1);
        db.Split("Gate");
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        clock.SetWallTime(TimeOfRecord(3 * day));
        recorder.Write(3 * day, 3 * day + 2);
        ::raise(SIGKILL);
    }));
    db.Start({"a"});
    clock.SetWallTime(TimeOfRecord(3 * day + 600));
    // The limit is one day. Record 0 is three days old and must go, while the buffered records are
    // ten minutes old and must stay, readable without a commit.
    db.Configure("a", "<max_minutes>1440</max_minutes>");
    db.RunRepairs();
    for (int check = 0; check < 3; ++check) {
        db->CheckDiskUsage();
        db.RunTasks();
        clock.Advance(CmTimeSpan::FromMinutes(11));
    }
    EXPECT_THAT(db.Read("Gate"), ElementsAre(3 * day, 3 * day + 1));
}

TEST_P(Engine, WhatWasBufferedWhenABankWasLostIsNotListedWhenItReturns) {
    db.ConfigureTable("Gate", "<prebuffer_mode>disk</prebuffer_mode>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("b"));
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(0, 3);
    db.Split("Gate");
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    fs::remove(db.GetPath("b") + "/" + CacheFileName);  // A bank that fails doesn't store it.
    // The cache is gone, so it can't tell what the bank holds. The archive with 0 to 2 is still in
    // the folder, but its records were never committed, so it must not be listed.
    db->Public_AddBank(db.Describe("b"));
    EXPECT_THAT(Archives(), IsEmpty());
}

}  // namespace
