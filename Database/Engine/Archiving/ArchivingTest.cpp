/*
 * Takes a whole database through archiving, thinning, moving and deleting, and compares the
 * records that can be read afterwards. A test records in a bank, splits the live table into an
 * archive, and queues work by a tick, a schedule or a request. Queued work waits for RunTasks, so
 * a test can change settings, stickers or the disk in between, and the progress callback lets it
 * step in during a copy. Time comes from a manual clock, and faulty file layers stand in for bad
 * disks. Each test runs once without a catalogue and once with SQLite.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <latch>
#include <semaphore>
#include <thread>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/DatabaseForTests.h"
#include "Database/Signing/Signature.h"
#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int Hour = 3600, Day = 24 * Hour;  // in record numbers
const std::string EveryThirdSecond = "<minimum_millisecs_between_records>3000</minimum_millisecs_between_records>";
// The run is due once a day, 3600 seconds after midnight.
const std::string Daily =
    "<archive><schedule creationtime='2021-09-17T10:36:59Z'><frequency type='daily'><daily every='1'/></frequency>"
    "<subday type='once'><once timeofday='3600'/></subday></schedule></archive>";

// Buffered records can still be committed for 60 seconds.
std::string Prebuffer(const std::string& mode) {
    return "<prebuffer_mode>" + mode +
           "</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>";
}

// The fixture joins the manual clock, the test database and helpers that record, queue and verify.
// Start can be called again within a test and then acts as a restart.
class Archiving : public testing::TestWithParam<SmCatalogue> {
protected:
    // Sends the stickers even if there are none, because retention waits for them. Tests of that
    // waiting call the database's own Start instead.
    void Start(const CmStickerList& stickers = {}) {
        mDatabase.Start({"a", "b", "c"});
        mDatabase->Public_SetStickers(stickers);
    }
    void SetTime(int number) {
        const CmTimeStamp now(NmTimeStamp::SmStampKind::Now), time = TimeOfRecord(number);
        // Going forward advances the clock, so deadlines and waits elapse as well. Going back can
        // only change the wall time.
        now < time ? mClock.Advance(time - now) : mClock.SetWallTime(time);
    }
    // The clock is put at the end of the recording first, so no record lies in the future. The end
    // is exclusive: 0 and 3 give the records 0, 1 and 2.
    void RecordArchive(const std::string& table, int begin, int end) {
        SetTime(end);
        mDatabase.Record(table, "a", begin, end);
        mDatabase.Split(table);
    }
    // The camera records all the time, but only the records from `begin` up to `end` are committed.
    void RecordIncident(const std::string& table, int begin, int end) {
        // For 0 and 7 this writes -300 to -298, which are older than the 60 seconds of the buffer
        // and drop out. Records 0 to 2 are buffered and then committed, 3 to 6 are written after
        // the commit, and 7 and 8 stay uncommitted. What can be read is 0 to 6, as with an
        // ordinary recording.
        CmTestRecorder recorder(*mDatabase, table, mDatabase.GetPath("a"));
        mDatabase->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(begin - 300, begin - 297);
        recorder.Write(begin, begin + 3);
        mDatabase->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(begin));
        recorder.Write(begin + 3, end);
        mDatabase->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(end, end + 2);
        mDatabase.Split(table);
    }
    // The check queues what the limits demand, and RunTasks then carries it out.
    void Tick() {
        EXPECT_TRUE(mDatabase->CheckDiskUsage());
        mDatabase.RunTasks();
    }
    std::list<std::string> ListTables(const std::string& bank) {
        return mDatabase->Public_ListTableNames(mDatabase.GetPath(bank), SmArchives::Include);
    }
    std::vector<CmRecord> ReadColumn(const std::string& name, const std::string& columnName) {
        std::vector<CmRecord> records;
        const CmTablePtr table = mDatabase->Public_OpenTable(name);
        {
            const CmScopedColumn column(*table, table->OpenTableColumn(columnName));
            CmReadCursor* const cursor = column->OpenReadCursor(SmVisibility::Committed);
            for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext())
                cursor->GetRecord(records.emplace_back());
            column->CloseReadCursor(cursor);
        }
        mDatabase->Public_CloseTable(table);
        return records;
    }
    // Every record is covered by an intact chain of signatures, which covers nothing else.
    void ExpectSigned(const std::string& name) {
        const std::vector<CmRecord> records = ReadColumn(name, MediaColumnName);
        std::size_t verified = 0, hashes = 0;
        // The first signature of an archive has to start from this text, and each later one from
        // the hash of its predecessor.
        std::string chain = "InitialHash";
        bool isEnded = false;
        for (const CmRecord& stored : ReadColumn(name, SignatureColumnName)) {
            CmSignature signature;
            signature.DeserializeFromRecord(&stored);
            EXPECT_TRUE(signature.VerifySignature());
            // The exchange compares with the previous link and stores the new one in the same
            // step.
            EXPECT_EQ(signature.GetInitialHash(), std::exchange(chain, signature.GetHashOfHashes()));
            ASSERT_NE(signature.GetSourceSignature(), nullptr);
            EXPECT_FALSE(signature.GetHashes().empty()) << "Who verifies the records would miss this link.";
            // Each pass overwrites the value, so only the last signature decides whether the chain
            // has a proper end.
            isEnded = signature.IsUnchained();
            hashes += signature.GetHashes().size();
            // Every record is tried against every signature. The total equals the number of
            // records if each is covered once.
            for (const CmRecord& record : records) verified += signature.VerifyRecord(&record);
        }
        EXPECT_TRUE(isEnded);
        EXPECT_EQ(verified, records.size());
        // A surplus here would be the hash of a record that the archive does not contain.
        EXPECT_EQ(hashes, records.size());
    }

    // The clock is declared before the database, which therefore starts and stops under it.
    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    CmTestDatabase mDatabase{GetParam()};
};

TEST_P(Archiving, AWeekPassesThroughThreeBanks) {
    SetTime(0);
    Start();
    // An archive stays in a for a day, in b until it is older than 72 hours, and in c until it is
    // older than 120 hours. On the way to c it is thinned to one record in three seconds.
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    mDatabase.Configure("a", "<archive><skip_hours>24</skip_hours></archive>");
    mDatabase.Configure("b", "<max_minutes>4320</max_minutes>" + mDatabase.LinkTo("c", EveryThirdSecond));
    mDatabase.Configure("b", Daily);
    mDatabase.Configure("c", "<max_minutes>7200</max_minutes>");
    // Recording an empty range creates the tables, so that they can be encrypted, signed and
    // configured before the first record.
    for (const char* name : {"Plain", "Secret", "disk", "memory"}) mDatabase.Record(name, "a", 0, 0);
    mDatabase->Public_EncryptTable("Secret", {"secret", encryption_algorithm_t::Aes, 0});
    for (const char* name : {"Secret", "disk", "memory"}) mDatabase->Public_SignTable(name, SmSignTable::Yes);
    for (const char* mode : {"disk", "memory"}) mDatabase.ConfigureTable(mode, Prebuffer(mode));

    for (int day = 0; day < 7; ++day) {
        for (const char* name : {"Plain", "Secret"}) RecordArchive(name, day * Day, day * Day + 7);
        for (const char* name : {"disk", "memory"}) RecordIncident(name, day * Day, day * Day + 7);
        // An hour after the recording, yesterday's archive is 25 hours old and no longer skipped,
        // while today's is.
        SetTime(day * Day + Hour);
        mDatabase->RunScheduledArchiving();
        Tick();
    }
    for (const CmDatabaseEvent& event : mDatabase.events.Take())
        EXPECT_NE(event.GetSeverity(), SmSeverity::Error) << event.GetMessage();

    // Two days are deleted, two are thinned, two are copied whole, and the last has not moved.
    std::vector<int> kept;
    // At the end it is one hour into day 6. Days 0 and 1 are at least 121 hours old and deleted,
    // days 2 and 3 are in c with seconds 0, 3 and 6, days 4 and 5 are whole in b, and day 6 is
    // still in a.
    for (int day = 2; day < 7; ++day)
        for (int second = 0; second < 7; second += day < 4 ? 3 : 1) kept.push_back(day * Day + second);
    // The step of the loop restarts the database, so the second pass checks the same things from
    // what was stored.
    for (int start = 0; start < 2; ++start, Start()) {
        for (const char* name : {"Plain", "Secret", "disk", "memory"}) EXPECT_EQ(mDatabase.Read(name), kept) << name;
        // Four cameras with two days each make eight archives in either bank.
        EXPECT_EQ(ListTables("b").size(), 8u);
        EXPECT_EQ(ListTables("c").size(), 8u);
    }
    const std::string thinned = ListTables("c").back();
    EXPECT_TRUE(thinned.starts_with("Secret_ARCHIVE_")) << thinned;
    // Thinning writes a new table, which must not lose the encryption of its source.
    EXPECT_EQ(mDatabase->Public_GetConfigurationOfTable(thinned).encryptionAlgorithm, encryption_algorithm_t::Aes);
    // Plain was not signed and has no chain to check.
    for (const std::string& name : ListTables("c"))
        if (!name.starts_with("Plain")) ExpectSigned(name);
}

TEST_P(Archiving, BufferedRecordsKeepAnArchiveInPlaceWhileTheyCanBeCommitted) {
    Start();
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    mDatabase.ConfigureTable("Gate", Prebuffer("disk"));
    CmTestRecorder recorder(*mDatabase, "Gate", mDatabase.GetPath("a"));
    // Leaves two committed records and two buffered ones in a new archive. After 0 these are 0 and
    // 1, and 2 and 3.
    const auto recordArchive = [&](int begin) {
        SetTime(begin + 4);
        mDatabase->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(begin));
        recorder.Write(begin, begin + 2);
        mDatabase->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(begin + 2, begin + 4);
        mDatabase.Split("Gate");
    };
    const auto archive = [&] {
        mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
        // Emptying the events here means that the last one seen afterwards comes from the task.
        mDatabase.events.Take();
        mDatabase.RunTasks();
    };
    recordArchive(0);
    archive();
    EXPECT_THAT(mDatabase.events.Take().back().GetMessage(), testing::HasSubstr("within the commit window"));
    // The last buffered record is older than 60 seconds by now, so nothing in the archive can be
    // committed any more.
    SetTime(100);
    archive();
    EXPECT_EQ(ListTables("b").size(), 1u);

    recordArchive(200);  // A move does not wait.
    mDatabase->Public_MoveAllTablesToOtherBank(mDatabase.GetPath("a"), mDatabase.GetPath("b"));
    mDatabase.RunTasks();
    EXPECT_THAT(ListTables("a"), IsEmpty());
    // The buffered records 2, 3, 202 and 203 were not committed and do not appear, wherever their
    // archives are.
    EXPECT_THAT(mDatabase.Read("Gate"), ElementsAre(0, 1, 200, 201));
}

TEST_P(Archiving, DroppedRecordsDoNotReturnToTheTimeRangeAfterAKill) {
    SetTime(10);
    Start();
    mDatabase.ConfigureTable("Gate", Prebuffer("disk"));
    {
        CmTestRecorder recorder(*mDatabase, "Gate", mDatabase.GetPath("a"));
        // Records 0 to 2 are committed and 3 to 7 only buffered when the table is split.
        recorder.Write(0, 3);
        mDatabase->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(3, 8);
        mDatabase.Split("Gate");
    }
    const std::string archive = ListTables("a").back();
    mDatabase.Stop();
    Start();
    mDatabase.Record("Gate", "a", 20, 22);
    {
        // All file operations fail while the database stops, so nothing can be saved, as after a
        // kill.
        CmFaultyFiles files(CmFaultyFiles::Never, CmFaultyFiles::SmFault::AllAfter, EIO);
        files.FailAt(1);
        mDatabase.Stop();
    }
    Start();
    const CmTablePtr table = mDatabase->Public_OpenTable(archive);
    // The time range has to end with record 2. Counting the dropped records would stretch it to
    // record 7.
    EXPECT_EQ(table->GetColumnSummaries().at(MediaColumnName).lastRecord,
              NmTimeStamp::CmTimeSlice(TimeOfRecord(2), TimeOfRecord(3)));
    mDatabase->Public_CloseTable(table);
}

TEST_P(Archiving, ALockedArchiveIsNotHandedToABankThatIsBeingDeleted) {
    // The sticker locks the only archive, so losing it with the deleted bank would lose evidence.
    Start({{"Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(1)}}});
    RecordArchive("Gate", 0, 3);
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));

    // The removal stops the tables in the order of their names, so this table's lock keeps it from reaching the copy.
    const CmTablePtr door = mDatabase->Public_CreateTable({"Door", mDatabase.GetPath("b")});
    // The latch makes sure that the lock is held before the removal begins, and the semaphore
    // keeps it held until the copy has ended.
    std::latch doorLocked(1);
    std::binary_semaphore archived(0);
    // The lock needs a thread of its own, because this one runs the task.
    const std::jthread lockHolder([&] {
        const NmThread::CmScopedCriticalSectionLock lock(door->GetLock());
        doorLocked.count_down();
        // The time limit lets a broken test fail instead of hanging.
        EXPECT_TRUE(archived.try_acquire_for(std::chrono::minutes(1)));
    });
    doorLocked.wait();

    std::future<void> removal;
    // The first progress report starts the removal and waits until b has left the list of three
    // banks. The copy then continues towards a bank that is known to be going but whose files
    // still exist.
    mDatabase.RunTasks(CmTestProgress([&] {
        if (removal.valid()) return true;
        removal = std::async(std::launch::async,
                             [&] { mDatabase->Public_RemoveBank(mDatabase.GetPath("b"), SmBankFiles::Delete); });
        while (mDatabase->Public_ListBanks().size() == 3) std::this_thread::yield();
        return true;
    }));
    // Only now can the removal get past Door and delete the files of the bank.
    archived.release();
    removal.get();
    mDatabase->Public_CloseTable(door);
    // The source must have been kept, because the finished copy was about to be deleted.
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 3));
}

TEST_P(Archiving, KeepsOnlyTheFirstPictureOfEachGroup) {
    Start();
    mDatabase.Configure("a", mDatabase.LinkTo("b", "<only_first_subrecord>true</only_first_subrecord>"));
    // The empty recording creates the table, so that it is signed before the first group arrives.
    mDatabase.Record("Gate", "a", 0, 0);
    mDatabase->Public_SignTable("Gate", SmSignTable::Yes);
    const CmTablePtr table = mDatabase->Public_OpenTable("Gate");
    CmTableWriteCursor* const cursor = mDatabase->Public_OpenTableWriteCursor(*table);
    const std::string column = MediaColumnName;
    SmWriteCheckState state;
    // The groups are written through a cursor, because the test needs records that hold two
    // pictures each. The first has seconds 0 and 1, the second 2 and 3.
    for (const int key : {0, 2}) {
        const SmRecordData pictures[] = {{TimeOfRecord(key), TimeOfRecord(key), 0, 3, "key"},
                                         {TimeOfRecord(key + 1), TimeOfRecord(key + 1), 0, 5, "delta"}};
        CmRecord group(pictures);
        const SmRecordToWrite toWrite{&group};
        mDatabase->Public_AddRecords(state, *table, cursor, {&column, 1}, {&toWrite, 1});
    }
    mDatabase->Public_CloseTableWriteCursor(*table, cursor);
    mDatabase->Public_CloseTable(table);
    mDatabase.Split("Gate");
    mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
    mDatabase.RunTasks();

    ASSERT_EQ(ListTables("b").size(), 1u);
    const std::vector<CmRecord> groups = ReadColumn(ListTables("b").front(), MediaColumnName);
    ASSERT_EQ(groups.size(), 2u);
    ASSERT_EQ(groups[1].GetNumberOfSubRecords(), 1);
    // The record keeps the time and payload of its key picture, and the delta at second 3 is gone.
    EXPECT_EQ(groups[1].GetSubRecords()[0].GetBeginTime(), TimeOfRecord(2));
    EXPECT_THAT(groups[1].GetSubRecords()[0].GetPayload(), ElementsAre('k', 'e', 'y'));
    // The shortened records differ from the signed ones, so the copy needs signatures that match
    // what it holds.
    ExpectSigned(ListTables("b").front());
}

TEST_P(Archiving, AThinnedArchiveHasAWholeChain) {
    Start();
    mDatabase.Record("Gate", "a", 0, 0);
    mDatabase->Public_SignTable("Gate", SmSignTable::Yes);
    // Of the 200 records, four remain at a distance of 60 seconds, and the chain may not mention
    // the other 196.
    RecordArchive("Gate", 0, 200);
    const std::string everyMinute = "<minimum_millisecs_between_records>60000</minimum_millisecs_between_records>";
    mDatabase.Configure("a", mDatabase.LinkTo("b", everyMinute));
    mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
    mDatabase.RunTasks();
    EXPECT_THAT(mDatabase.Read("Gate"), ElementsAre(0, 60, 120, 180));
    ExpectSigned(ListTables("b").front());
}

// Exports check that nothing is missing between the two.
TEST_P(Archiving, TheRecordingAfterAKillIsLinkedToTheOneBeforeHoweverThatIsThinned) {
    // SIGKILL runs no destructors, so the recording ends without closing its table or its chain of
    // signatures.
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        Start();
        mDatabase.Record("Gate", "a", 0, 0);
        mDatabase->Public_SignTable("Gate", SmSignTable::Yes);
        CmTestRecorder recorder(*mDatabase, "Gate", mDatabase.GetPath("a"));
        recorder.Write(0, 130);
        ::raise(SIGKILL);
    }));
    Start();
    mDatabase.Record("Gate", "a", 130, 131);
    const auto readSignatures = [&](const std::string& table) {
        std::vector<CmSignature> signatures;
        for (const CmRecord& stored : ReadColumn(table, SignatureColumnName))
            signatures.emplace_back().DeserializeFromRecord(&stored);
        return signatures;
    };
    // The first signature after the restart starts from a hash of the recording before the kill.
    // This value has to be found again in the thinned copies.
    const std::string link = readSignatures("Gate").front().GetInitialHash();
    // Thins the archive on its way to the next bank and looks for the link there. Each pass works
    // on the result of the one before.
    const auto thin = [&](const char* source, const char* target, int seconds) {
        const std::string step = std::to_string(seconds * 1000);
        mDatabase.Configure(source, mDatabase.LinkTo(target, "<minimum_millisecs_between_records>" + step +
                                                                 "</minimum_millisecs_between_records>"));
        mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath(target));
        mDatabase.RunTasks();
        ASSERT_EQ(ListTables(target).size(), 1u);
        ExpectSigned(ListTables(target).front());
        const std::vector<CmSignature> signatures = readSignatures(ListTables(target).front());
        // A copy's signature carries the one it was made from. Walking these sources from the last
        // signature collects the hashes of all earlier generations.
        std::vector<std::string> links;
        for (const CmSignature* each = &signatures.back(); each != nullptr; each = each->GetSourceSignature())
            links.push_back(each->GetHashOfHashes());
        EXPECT_THAT(links, Contains(link)) << target;
    };
    // Records 0 and 70 remain from the archive, and 130 belongs to the recording after the
    // restart.
    thin("a", "b", 70);
    EXPECT_THAT(mDatabase.Read("Gate"), ElementsAre(0, 70, 130));
    // A step of 1000 seconds is longer than the archive, so its first record alone remains.
    thin("b", "c", 1000);
    EXPECT_THAT(mDatabase.Read("Gate"), ElementsAre(0, 130));
}

TEST_P(Archiving, WhatIsQueuedForALinkIsNotThinnedAfterTheLinkWasCorrected) {
    Start();
    RecordArchive("Gate", 0, 6);
    SetTime(Hour);
    // The archive is almost an hour old, so the limit of one minute queues it for b.
    mDatabase.Configure("a", "<max_minutes>1</max_minutes>" + mDatabase.LinkTo("b", EveryThirdSecond));
    EXPECT_TRUE(mDatabase->CheckDiskUsage());
    mDatabase.Configure("a", "<max_minutes>9999</max_minutes>");
    // The task still runs, but the limit no longer asks for the move, so it leaves the archive in
    // place.
    EXPECT_EQ(mDatabase.RunTasks(), 1u);
    EXPECT_THAT(ListTables("b"), IsEmpty());
    mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
    // The link is replaced between the request and the work. The task must use the new link, which
    // does not thin.
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    mDatabase.RunTasks();
    EXPECT_EQ(ListTables("b").size(), 1u);
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
}

// Each group of pictures lasts four seconds, and is stored as two records with sound between them.
TEST_P(Archiving, ThinningKeepsOnlyVideoThatCanBeDecoded) {
    Start();
    mDatabase.Record("Gate", "a", 0, 0);
    mDatabase->Public_SignTable("Gate", SmSignTable::Yes);
    // Key pictures are at 0, 4, 8 and 12, and the pictures at 2, 6, 10 and 14 depend on them, so
    // those go in both cases. With three seconds, sound stays at 1, 3, 7, 9, 13 and 15: in spans
    // of three seconds counted from 0, 5 and 11 share a span with 3 and 9. The second link leaves
    // all sound in place.
    const std::pair<std::string, std::vector<int>> links[] = {
        {EveryThirdSecond, {0, 1, 3, 4, 7, 8, 9, 12, 13, 15}},
        {"<only_first_subrecord>true</only_first_subrecord>", {0, 1, 3, 4, 5, 7, 8, 9, 11, 12, 13, 15}}};
    for (const auto& [link, kept] : links) {
        SCOPED_TRACE(link);
        mDatabase.Configure("a", mDatabase.LinkTo("b", link));
        {
            CmTestRecorder recorder(*mDatabase, "Gate", mDatabase.GetPath("a"));
            for (int second = 0; second < 16; ++second) {
                const bool isKeyFrame = second % 4 == 0;
                // Even seconds hold video and odd ones sound, so each key picture is followed by
                // sound, a dependent picture and sound again.
                const NmMediaProcessing::Bytes packet = second % 2 == 0
                                                            ? NmMediaProcessing::VideoPacket(10, 0, isKeyFrame)
                                                            : NmMediaProcessing::AudioPacket(1, 8000);
                recorder.Write(second, {packet.begin(), packet.end()});
            }
        }
        mDatabase.Split("Gate");
        mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
        mDatabase.RunTasks();
        ASSERT_EQ(ListTables("b").size(), 1u);
        const std::string archive = ListTables("b").front();
        std::vector<int> seconds;
        for (const CmRecord& record : ReadColumn(archive, MediaColumnName))
            seconds.push_back(static_cast<int>((record.GetBeginTime() - TimeOfRecord(0)).GetSeconds()));
        EXPECT_EQ(seconds, kept);
        ExpectSigned(archive);
        // The next link has to find its destination empty, as the test expects one archive there.
        mDatabase->Public_DeleteTable(archive, SmSelectTables::Table);
    }
}

// Copying a range fails as well, so a copy cannot get around the sectors that fail when they are
// read.
struct CmBadDisk : CmBadSectors {
    ssize_t CopyRange(int, int, std::size_t) override {
        errno = EIO;
        return -1;
    }
};

TEST_P(Archiving, AnArchiveOfWhichNoMediaCanBeReadStaysWhereItIs) {
    // The empty link copies an archive whole, and the other one rewrites it record by record. Both
    // ways have to cope with the damage.
    for (const std::string& link : {std::string(), EveryThirdSecond}) {
        SCOPED_TRACE(link);
        Start();
        RecordArchive("Gate", 0, 6);
        mDatabase.Configure("a", mDatabase.LinkTo("b", link));
        {
            CmBadDisk disk;
            const std::string archive = mDatabase.GetPath("a") + "/" + ListTables("a").back();
            // One mebibyte is far more than six short records need, so the whole media file is
            // unreadable.
            disk.Damage(archive + "/" + MediaColumnName + "/block0.blk", 0, 1 << 20);
            mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
            mDatabase.RunTasks();
        }
        EXPECT_THAT(ListTables("b"), IsEmpty());
        // The bad disk is gone with its scope, so this reads the source and shows that it was not
        // deleted.
        EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
        mDatabase->Public_DeleteTable(ListTables("a").back(), SmSelectTables::Table);
    }
}

TEST_P(Archiving, ADamagedRecordDoesNotKeepTheOthersFromTheirDestination) {
    for (const std::string& link : {std::string(), EveryThirdSecond}) {
        SCOPED_TRACE(link);
        Start();
        RecordArchive("Gate", 0, 6);
        CmBadDisk disk;
        const std::string file = mDatabase.GetPath("a") + "/" + ListTables("a").back() + "/" + MediaColumnName;
        // The six records have the same size, so the fourth one begins at three times a sixth of
        // the file. A single bad byte there damages record 3.
        const std::uint64_t size = std::filesystem::file_size(file + "/block0.blk") / 6;
        disk.Damage(file + "/block0.blk", 3 * size, 1);
        mDatabase.Configure("a", mDatabase.LinkTo("b", link));
        mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
        mDatabase.RunTasks();
        ASSERT_EQ(ListTables("b").size(), 1u);
        EXPECT_THAT(mDatabase.events.TakeIds(), Contains(SmEventId::DamagedRecords));
        // A whole copy lacks just record 3. When thinning, 3 would have followed 0, so 4 takes its
        // place, and 5 is then too close.
        EXPECT_EQ(mDatabase.Read("Gate"), link.empty() ? (std::vector<int>{0, 1, 2, 4, 5}) : (std::vector<int>{0, 4}));
        mDatabase->Public_DeleteTable("Gate", SmSelectTables::Table | SmSelectTables::ArchivesInOtherBanks);
    }
}

TEST_P(Archiving, AColumnThatCannotBeReadIsTriedAgainAndNamedBeforeItIsLeftBehind) {
    // In the first pass the sector can be read again before archiving starts, in the second it
    // stays bad.
    for (const bool returns : {true, false}) {
        SCOPED_TRACE(returns);
        Start();
        mDatabase.Record("Gate", "a", 0, 0);
        mDatabase->Public_SignTable("Gate", SmSignTable::Yes);
        RecordArchive("Gate", 0, 6);
        const std::string archive = ListTables("a").back();
        const std::string folder = mDatabase.GetPath("a") + "/" + archive + "/" + SignatureColumnName;
        // Without its indexes the column depends on the block file, whose beginning is damaged
        // next.
        for (const char* const index : {"/pindex.idx", "/sindex0.idx"}) std::filesystem::remove(folder + index);
        CmBadSectors disk;
        disk.Damage(folder + "/block0.blk", 0, 4096);
        // The archive is opened while the sector is bad and stays open. After the disk has healed,
        // archiving must try the column again instead of relying on that first failure.
        const CmTablePtr player = mDatabase->Public_OpenTable(archive);
        if (returns) disk.Heal();

        mDatabase.events.Take();
        mDatabase.Configure("a", mDatabase.LinkTo("b", EveryThirdSecond));
        mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
        mDatabase.RunTasks();
        mDatabase->Public_CloseTable(player);
        ASSERT_EQ(ListTables("b").size(), 1u);
        const std::string copy = mDatabase.GetPath("b") + "/" + ListTables("b").front();
        // The signatures come along if they can be read again. Otherwise the media moves without
        // them.
        EXPECT_EQ(std::filesystem::exists(copy + "/" + SignatureColumnName), returns);
        const auto ids = mDatabase.events.TakeIds();
        // One event names what was left behind, and none may appear if nothing was lost.
        EXPECT_EQ(std::count(ids.begin(), ids.end(), SmEventId::DamagedRecords), returns ? 0 : 1);
        mDatabase->Public_DeleteTable("Gate", SmSelectTables::Table | SmSelectTables::ArchivesInOtherBanks);
    }
}

// It stays whole where an expert may still save it.
TEST_P(Archiving, EvidenceOnABadSectorIsTriedLessAndLessOften) {
    // Here only the copying of ranges fails. Ordinary reads are passed on and succeed.
    struct CmBadDisk : CmForwardingFiles {
        ssize_t CopyRange(int, int, std::size_t) override {
            errno = EIO;
            return -1;
        }
    };
    // The sticker locks the first archive, with records 0 to 5. The second one, with 6 to 11, is
    // free.
    Start({{"Gate", {"evidence", TimeOfRecord(1), TimeOfRecord(2)}}});
    RecordArchive("Gate", 0, 6);
    RecordArchive("Gate", 6, 12);
    mDatabase.Configure("a", "<max_minutes>1</max_minutes>" + mDatabase.LinkTo("b"));
    SetTime(Hour);
    {
        const CmBadDisk disk;
        mDatabase.events.Take();
        for (int second = 0; second < 300; ++second) {
            Tick();
            mClock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(1));
        }
        const auto ids = mDatabase.events.TakeIds();
        // Nine failures in 300 ticks fit a wait that doubles from one second, with tries at 0, 1,
        // 3, 7, 15, 31, 63, 127 and 255 seconds. The next would come at 511.
        EXPECT_EQ(std::count(ids.begin(), ids.end(), SmEventId::ArchivingTableFailed), 9);
        // The archive without a sticker gets to b in spite of the failing copies.
        EXPECT_EQ(ListTables("b").size(), 1u);
    }
    // An hour is longer than the wait that has built up, and the disk works again, so the next
    // tick moves the evidence whole.
    mClock.Advance(NmTimeStamp::CmTimeSpan::FromMinutes(60));
    Tick();
    EXPECT_EQ(ListTables("b").size(), 2u);
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 12));
}

// The disk is pulled out during the copy. Nothing but its cached pages can be read, and nothing can be written.
TEST_P(Archiving, ADiskThatGoesDuringTheCopyIsNoDamage) {
    Start();
    RecordArchive("Gate", 0, 6);
    const std::string folder = mDatabase.GetPath("a") + "/" + ListTables("a").back();
    mDatabase.Configure("a", mDatabase.LinkTo("b", EveryThirdSecond));
    mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
    {
        struct CmGoneDisk : CmBadSectors {
            int Open(int at, const char* path, int flags, mode_t mode) override {
                // Only creating files in the archive's folder fails. Other opens are passed on, so
                // files that exist can still be opened, as from cached pages.
                if ((flags & O_CREAT) == 0 || !std::string_view(path).starts_with(folder))
                    return mNext.Open(at, path, flags, mode);
                errno = EIO;
                return -1;
            }
            std::string folder;
        } disk;
        // A local class cannot use the variables of the function around it, so the path is handed
        // over in a member.
        disk.folder = folder;
        disk.Damage(folder + "/" + MediaColumnName + "/block0.blk", 0, 1 << 20);
        mDatabase.RunTasks();
    }
    // An unreadable file on a disk that cannot be written either must not count as damage.
    // Otherwise the archive would move without its media.
    EXPECT_THAT(ListTables("b"), IsEmpty());
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
}

TEST_P(Archiving, ADiskThatFailsForAMomentLosesNothing) {
    struct CmMomentaryFailure : CmBadSectors {
        explicit CmMomentaryFailure(int seconds) : length(CmTimeSpan::FromSeconds(seconds)) {}
        ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
            const ssize_t result = CmBadSectors::ReadAt(file, buffer, count, offset);
            // The time runs from the first read that fails, not from the start of the test.
            if (result < 0 && !end) end = NmThread::CmDeadline::ExactlyAfter(length);
            // Healing comes after the read, so the first read fails even with a length of zero.
            if (end && end->IsOver()) Heal();
            return result;
        }
        const CmTimeSpan length;
        std::optional<NmThread::CmDeadline> end;
    };
    for (const int seconds : {0, 5}) {
        SCOPED_TRACE(seconds);
        Start();
        RecordArchive("Gate", 0, 6);
        const std::string file = mDatabase.GetPath("a") + "/" + ListTables("a").back() + "/" + MediaColumnName;
        CmMomentaryFailure disk(seconds);
        // The bad byte lies in the middle of the media file, so some records can be read before
        // the failure.
        disk.Damage(file + "/block0.blk", std::filesystem::file_size(file + "/block0.blk") / 2, 1);
        mDatabase.Configure("a", mDatabase.LinkTo("b", EveryThirdSecond));
        // The first request must give up and leave all six records in place, since the disk may
        // recover. The second finds it healed and thins them to 0 and 3.
        for (const std::vector<int>& kept : {Numbers(0, 6), std::vector<int>{0, 3}}) {
            mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
            mDatabase.RunTasks();
            EXPECT_EQ(mDatabase.Read("Gate"), kept);
        }
        mDatabase->Public_DeleteTable("Gate", SmSelectTables::Table | SmSelectTables::ArchivesInOtherBanks);
    }
}

TEST_P(Archiving, AStickerWinsAgainstWorkThatIsQueuedOrRunning) {
    Start();
    mDatabase.Configure("a", "<max_minutes>1</max_minutes>");
    RecordArchive("Gate", 0, 6);
    SetTime(Hour);
    const SmSticker sticker{"evidence", TimeOfRecord(1), TimeOfRecord(2)};
    // Without a link the limit queues a deletion, and the sticker arrives before that task runs.
    mDatabase->CheckDiskUsage();
    mDatabase->Public_CreateSticker("Gate", sticker);
    EXPECT_EQ(mDatabase.RunTasks(), 1u);
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));

    mDatabase->Public_DeleteSticker("Gate", sticker.id);
    mDatabase.Configure("a", mDatabase.LinkTo("b", EveryThirdSecond));
    mDatabase->CheckDiskUsage();
    bool locked = false;
    mDatabase.RunTasks(CmTestProgress([&] {
        // The first progress report comes while the thinned copy is being written. From then on
        // the archive is locked, and a thinned copy may not replace it.
        if (!std::exchange(locked, true)) mDatabase->Public_CreateSticker("Gate", sticker);
        return true;
    }));
    EXPECT_THAT(mDatabase.events.TakeIds(), Contains(SmEventId::ArchivingTableFailed));
    EXPECT_THAT(ListTables("b"), IsEmpty());

    // Two seconds are enough for the wait after the first failure.
    mClock.Advance(CmTimeSpan::FromSeconds(2));
    Tick();  // A locked archive moves whole.
    EXPECT_EQ(ListTables("b").size(), 1u);
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));

    mDatabase.Configure("b", "<max_minutes>1</max_minutes>");
    // This restart sends no stickers, so the first tick deletes nothing although b's limit has
    // passed.
    mDatabase.Start({"a", "b"});
    Tick();
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
    // An empty list from a client does not release the stored sticker. The records go only after
    // it has been deleted by its id.
    mDatabase->Public_SetStickers({});
    Tick();
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
    mDatabase->Public_DeleteSticker("Gate", sticker.id);
    Tick();
    EXPECT_THAT(mDatabase.Read("Gate"), IsEmpty());
}

// A server whose clients are gone must not fill its disks, and must not delete what it does not know either.
TEST_P(Archiving, BeginsWithoutClientsOnceStickersHaveBeenStored) {
    // Shows that nothing is deleted at first, and then passes the ten minutes for which the
    // database waits for a client.
    const auto waitForClients = [&] {
        Tick();
        EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 4));
        mClock.Advance(CmTimeSpan::FromMinutes(11));
        Tick();
    };
    mDatabase.Start({"a"});
    mDatabase.Configure("a", "<max_minutes>1</max_minutes>");
    RecordArchive("Gate", 0, 2);
    RecordArchive("Gate", 2, 4);
    SetTime(Hour);
    waitForClients();
    // No sticker has ever been stored here, so even the end of the wait does not allow a deletion.
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 4));
    // Two ticks found the stickers missing, but the warning comes once.
    EXPECT_THAT(mDatabase.events.TakeIds(), Contains(SmEventId::WaitingForStickers).Times(1));
    mDatabase->Public_SetStickers({{"Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(1)}}});

    mDatabase.Start({"a"});
    waitForClients();
    // The stored sticker covers the archive with 0 and 1. The other one, with 2 and 3, is deleted
    // after the wait.
    EXPECT_THAT(mDatabase.Read("Gate"), ElementsAre(0, 1));

    // The only disk comes late.
    const auto isWaiting = [&] { return mDatabase.events.GetProblems().Has(SmEventId::WaitingForStickers); };
    // Without a bank there are no stored stickers to fall back on, so the warning stands until a
    // brings its own.
    mDatabase.Start({});
    mClock.Advance(CmTimeSpan::FromMinutes(11));
    Tick();
    EXPECT_TRUE(isWaiting());
    mDatabase->Public_AddBank(mDatabase.Describe("a"));
    Tick();
    EXPECT_FALSE(isWaiting());
}

TEST_P(Archiving, BeginsWithoutClientsIfTheLastOneHadNoStickers) {
    // The empty list is a client's answer too. It is stored, which sets this case apart from a
    // database that was never told.
    Start({});
    mDatabase.Configure("a", "<max_minutes>1</max_minutes>");
    RecordArchive("Gate", 0, 2);
    mDatabase.Start({"a"});
    SetTime(Hour);
    // The first tick falls within the wait and deletes nothing, the second comes after eleven
    // minutes.
    for (int check = 0; check != 2; ++check) {
        Tick();
        mClock.Advance(CmTimeSpan::FromMinutes(11));
    }
    EXPECT_THAT(mDatabase.Read("Gate"), IsEmpty());
}

TEST_P(Archiving, ACancelledCopyLeavesNothingBehind) {
    Start();
    RecordArchive("Gate", 0, 6);
    for (const std::string& options : {std::string(), EveryThirdSecond}) {
        mDatabase.Configure("a", mDatabase.LinkTo("b", options));
        mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("b"));
        mDatabase.events.Take();
        int steps = 0;
        // The second progress report cancels the task, when the copy has already begun.
        mDatabase.RunTasks(CmTestProgress([&] { return ++steps < 2; }));
        EXPECT_THAT(mDatabase.events.Take().back().GetMessage(), testing::HasSubstr("cancelled"));
        // Not even an empty folder of the unfinished table may stay in the destination.
        EXPECT_FALSE(CmDatabaseStorage::HasSubdirectories(mDatabase.GetPath("b")));
        EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
    }
}

TEST_P(Archiving, AFullDiskLosesItsOldestUnlockedArchive) {
    mDatabase.configuration.forceDeleteLimit = 100;
    Start({{"Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(1)}}});
    for (const int begin : {0, 10, 20}) RecordArchive("Gate", begin, begin + 2);
    CmFakeFreeSpace space;
    // An empty SmSpace makes the disk look full.
    space.Set(mDatabase.folder.GetPath(), NmFile::SmSpace{});
    Tick();
    // The oldest archive, with 0 and 1, is locked, so the next one goes. The tick stops after that
    // one, although the reported space has not changed.
    EXPECT_THAT(mDatabase.Read("Gate"), ElementsAre(0, 1, 20, 21));
    EXPECT_THAT(mDatabase.events.TakeIds(), Contains(SmEventId::DeletingForDiskSpace));
}

TEST_P(Archiving, ADestinationsScheduleFetchesFromItsSource) {
    SetTime(0);
    mDatabase.Start({"a", "b"});
    // No stickers have been sent yet, so the call does nothing and asks to be repeated after a
    // minute.
    EXPECT_EQ(mDatabase->RunScheduledArchiving(), CmTimeSpan::FromMinutes(1));
    mDatabase->Public_SetStickers({});
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    mDatabase.Configure("b", Daily);
    for (const int day : {0, 2}) {
        RecordArchive("Gate", day * Day, day * Day + 3);
        // While the clock is ahead for a moment, nothing is fetched, and the next run is not put off.
        mClock.SetWallTime(TimeOfRecord(40 * Day));
        mDatabase->RunScheduledArchiving();
        EXPECT_EQ(mDatabase.RunTasks(), 0u);
        SetTime(day * Day + 3);
        std::size_t runs = 0;
        // Follows the returned waits for a whole day, as the server's own loop would, and counts
        // the tasks that were run.
        for (CmTimeSpan passed; passed < CmTimeSpan::FromDays(1); runs += mDatabase.RunTasks()) {
            const CmTimeSpan wait = mDatabase->RunScheduledArchiving();
            ASSERT_LE(wait, CmTimeSpan::FromMinutes(10));
            mClock.Advance(wait);
            passed = passed + wait;
        }
        // The day contains one scheduled time, so the archive is fetched once, and the jump of the
        // clock has not postponed it.
        EXPECT_EQ(runs, 1u);
    }
    EXPECT_EQ(ListTables("b").size(), 2u);
    // This test has no bank c, so the request fails, and the failure is also reported as an event.
    EXPECT_THROW(mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath("c")), CmDatabaseError);
    EXPECT_THAT(mDatabase.events.TakeIds(), Contains(SmEventId::TriggerArchivingFailed));
}

TEST_P(Archiving, AScheduleKeepsItsIntervalOfDays) {
    Start();
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    // The schedule is due every third day, hourly from 10:00 to 12:00.
    mDatabase.Configure("b",
                        "<archive><schedule creationtime='2023-11-14T00:00:00Z'><frequency type='daily'>"
                        "<daily every='3'/></frequency><subday type='recurring'>"
                        "<recurring frequency='3600' starttimeofday='36000' endtimeofday='43200'/></subday>"
                        "</schedule></archive>");
    int runs = 0;
    for (int hour = 0; hour < 9 * 24; ++hour) {
        // A new archive each day means that a run on a wrong day would find work and be counted.
        if (hour % 24 == 0) RecordArchive("Gate", hour * Hour, hour * Hour + 1);
        SetTime(hour * Hour + 1);
        mDatabase->RunScheduledArchiving();
        // On a due day the first run fetches everything and the later ones find nothing, so nine
        // days give three runs with work.
        if (mDatabase.RunTasks() != 0) ++runs;
    }
    EXPECT_EQ(runs, 3);
}

TEST_P(Archiving, ABankIsEmptiedIntoAnother) {
    Start();
    RecordArchive("Gate", 0, 3);
    mDatabase.Record("Gate", "a", 3, 6);
    mDatabase.Stop();
    // Without cache and catalogue the database has to learn about the tables from their folders,
    // and the repair file marks the live table as unfinished.
    std::filesystem::remove(mDatabase.GetPath("a") + "/" + CacheFileName);
    std::filesystem::remove_all(mDatabase.folder / "catalogue");
    WriteText(mDatabase.GetPath("a") + "/Gate/" + RepairFileName, "Gate");
    mDatabase.Start({});
    for (const char* const bank : {"a", "b"}) mDatabase->Public_AddBank(mDatabase.Describe(bank));
    const auto move = [&] {
        mDatabase->Public_MoveAllTablesToOtherBank(mDatabase.GetPath("a"), mDatabase.GetPath("b"));
    };
    // The error comes at the end of the request, after the archive has been queued.
    EXPECT_THROW(move(), CmDatabaseError) << "The last records wait for their repair.";
    mDatabase.RunRepairs();
    // The repaired table can be moved now, and repeating the request for the archive does no harm.
    move();
    mDatabase.RunTasks();
    EXPECT_THAT(ListTables("a"), IsEmpty());
    EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, 6));
}

TEST_P(Archiving, AReaderSeesEveryRecordOnceWhileArchivesMove) {
    constexpr int Archives = 8, Length = 3;
    Start();
    // Eight archives of three records each give the numbers 0 to 23.
    for (int i = 0; i < Archives; ++i) RecordArchive("Gate", i * Length, (i + 1) * Length);
    SetTime(Day);
    mDatabase.Configure("a", mDatabase.LinkTo("b"));
    mDatabase.Configure("b", mDatabase.LinkTo("c"));
    // The archives go from a to b and on to c in another thread, while this one keeps reading.
    auto mover = std::async(std::launch::async, [&] {
        for (const char* bank : {"b", "c"}) {
            mDatabase->Public_TriggerArchivingOfBank(mDatabase.GetPath(bank));
            mDatabase.RunTasks();
        }
    });
    // The loop reads at least once even if the mover is quick, and ends at the first failure. A
    // record seen twice or missed during a move would change the list.
    do EXPECT_EQ(mDatabase.Read("Gate"), Numbers(0, Archives * Length));
    while (!HasFailure() && mover.wait_for(std::chrono::seconds(0)) != std::future_status::ready);
    mover.get();
    EXPECT_EQ(ListTables("c").size(), std::size_t{Archives});
}

// The empty prefix leaves the names of the tests short, and the function gives the two runs
// readable names.
INSTANTIATE_TEST_SUITE_P(, Archiving, testing::Values(SmCatalogue::None, SmCatalogue::SQLite), [](const auto& info) {
    return info.param == SmCatalogue::None ? "WithoutCatalogue" : "SQLite";
});

}  // namespace
