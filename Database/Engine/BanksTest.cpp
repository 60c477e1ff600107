// Banks that come and go, and disks that fail.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <optional>
#include <set>
#include <vector>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Resources.h"

using namespace NmDatabase;
using namespace NmTesting;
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

// Moves the point of failure two file operations further in each round, until a round ends before
// the failure is due. Every round builds both tables anew, breaks off the deletion, then starts
// again and repeats it with working files. The second removal must not throw, and no trace of the
// directory may remain.
TEST_P(Engine, ABankCanBeDeletedAgainWhereverAKillHasInterruptedIt) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int killAt = 1, done = 0; !done; killAt += 2) {
        SCOPED_TRACE(killAt);
        Restart();
        // A removal that deletes files is refused while the stickers have not been set, so they
        // are set again after each start.
        db->Public_SetStickers({});
        for (const char* const name : {"Gate", "Door"}) db.Record(name, "a", 0, 3);
        {
            CmFaultyFiles files(killAt, CmFaultyFiles::SmFault::AllAfter);
            Attempt([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); });
            // The database stops while the files still fail, so that shutting down cannot finish
            // or tidy up what the deletion left half done.
            db.Stop();
            // Has to be asked before `files` leaves the scope. If the fault was never reached, the
            // deletion ran to its end, and this round is the last.
            done = !files.HasStruck();
        }
        db.Start({"a"});
        db->Public_SetStickers({});
        db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete);
        EXPECT_FALSE(fs::exists(db.GetPath("a")));
    }
}

// Follows an encrypted table through a bank that is first added without its master password. The
// bank waits with an error, and the monitor opens it after it has been removed and added again
// with the password.
TEST_P(Engine, OpensABankInTheBackgroundOnceItHasItsMasterPassword) {
    SmBankInfo bank = db.Describe("a");
    // Recording the empty range from 0 to 0 makes the table without records, so there is a table
    // to encrypt but nothing yet to archive with the old settings.
    db.Record("Gate", "a", 0, 0);
    db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
    db.Record("Gate", "a", 0, 3);
    db->Public_SetMasterPasswordOfBank(bank.path, "master");
    EXPECT_TRUE(db->Public_IsBankMasterPasswordValid(bank.path, "master"));
    EXPECT_FALSE(db->Public_IsBankMasterPasswordValid(bank.path, ""));

    db.Start({});
    db.events.Take();
    bank.openInBackground = true;
    // The second addition of a waiting bank neither throws nor reports again: the list of events
    // below has exactly one entry.
    for (int i = 0; i < 2; ++i) db->Public_AddBank(bank);
    EXPECT_THAT(db.events.TakeIds(), ElementsAre(SmEventId::BankOpenedInBackground));
    // Without the password this attempt fails, which shows as an error in the bank's status and
    // not as an exception.
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_TRUE(db->Public_ListBankStatus().at(0).hasError);

    // The waiting bank still has the description without the password. It is taken out, with its
    // files kept, so that the new description can be added.
    db->Public_RemoveBank(bank.path, SmBankFiles::Keep);
    bank.password = "master";
    db->Public_AddBank(bank);
    // `openInBackground` is still set, so adding the bank has left the loading to this call.
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankAvailableAgain));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, MakesAndOffersDirectoriesOnlyOutsideTheBanks) {
    const std::string inside = db.GetPath("a/inner"), outside = db.GetPath("new/inner");
    EXPECT_THAT(FailureOf([&] { db->Public_MakeDirectory(inside); }), HasSubstr("within an existing bank"));
    EXPECT_FALSE(db->Public_VerifyDirectoryAsNewBank(inside));
    EXPECT_FALSE(db->Public_VerifyDirectoryExistence(inside));

    db->Public_MakeDirectory(outside);
    EXPECT_THAT(db->Public_ListDirectories(db.GetPath("new")), SizeIs(1));
    EXPECT_TRUE(db->Public_VerifyDirectoryAsNewBank(outside));
    EXPECT_TRUE(db->Public_VerifyDirectoryAsBank(db.GetPath("a"), SmProbe::Yes));
}

// Renaming the directory and leaving an empty one in its place imitates a disk that is unplugged
// from its mount point. The database must not take the empty directory for a new bank, and must
// find the old records when the real one returns.
TEST_P(Engine, AVanishedBankIsNotMadeAnewAndReturnsWithItsRecords) {
    const std::string path = db.GetPath("a");
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "b", 0, 0);
    {
        CmTestRecorder recorder(*db, "Gate", path);
        recorder.Write(3, 5);
        fs::rename(path, db.GetPath("unplugged"));
        fs::create_directory(path);
        const CmManualClock clock(SmSleeps::AdvanceTheClock);
        // Creating a table in the empty directory fails. If it succeeded, a second bank would
        // begin to grow below the mount point.
        EXPECT_THROW(db.Record("Yard", "a", 0, 1), CmTableError);
        // Drops what the failed recording has reported, so that the event expected below comes
        // from the availability check.
        db.events.Take();
        db->Public_CheckBankAvailability();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankUnavailable));
        // The recorder still has its cursor, but the table went out of use with its bank. Writing
        // therefore fails with a definite code.
        EXPECT_EQ(CodeOf<CmTableError>([&] { recorder.Write(5, 6); }), CmTableError::NotActive);
    }
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_TRUE(fs::is_empty(path));
    // Door is empty in bank b, but the missing bank could hold records of it. Neither true nor
    // false would be certain, so the question fails.
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_TableHasData("Door"); }), CmTableError::BanksUnavailable);
    db.Record("Door", "b", 0, 2);

    // On POSIX, a directory can be renamed onto an existing one only if that is empty. This step
    // would thus fail too if something had been written there.
    fs::rename(db.GetPath("unplugged"), path);
    db->OpenMonitoredBanks(db.repairInfo);
    // Gate was being recorded when its directory went away, so the repairs run before its records
    // are compared. Records 3 and 4, written just before, must be among them.
    db.RunRepairs();
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankAvailableAgain));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

// EMFILE says that the process has run out of descriptors, not that the disk is broken. The
// recorder that needs a new file fails, while its bank stays in use and the other recorder goes
// on.
TEST_P(Engine, ACameraWithoutADescriptorFailsAloneAndGoesOnLater) {
    struct SmNoDescriptors : CmForwardingFiles {
        int Open(int, const char*, int, mode_t) override {
            errno = EMFILE;
            return -1;
        }
    };
    // Small block files make a recorder need a new file after a few records. The restart applies
    // the setting.
    db.configuration.diskUtilization.maxRecordsInBlockFile = 5;
    Restart();
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    std::optional<CmTestRecorder> gate(std::in_place, *db, "Gate", db.GetPath("a"));
    CmTestRecorder door(*db, "Door", db.GetPath("a"));
    gate->Write(0, 3);
    door.Write(0, 1);
    int next = 3;
    {
        const SmNoDescriptors disk;
        while (next < 20 && Attempt([&] { gate->Write(next, next + 1); })) ++next;
        // Reaching 20 would mean that no write had to open a file, and the test would have shown
        // nothing.
        ASSERT_LT(next, 20) << "The next block file needs a descriptor.";
        db->Public_CheckBankAvailability();
        // Door has one record in a block file for five, so its second record fits into the file
        // that is already open.
        EXPECT_EQ(FailureOf([&] { door.Write(1, 2); }), "no error");
    }
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::BankUnavailable)));
    // As after any other failure, the recorder opens its cursor again.
    gate.reset();
    gate.emplace(*db, "Gate", db.GetPath("a"));
    // Goes on with the number whose write failed. The final comparison then finds both a gap and a
    // record that was stored twice.
    EXPECT_EQ(FailureOf([&] { gate->Write(next, 20); }), "no error");
    gate.reset();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 20));
}

TEST_P(Engine, WarnsBeforeTheDescriptorsRunOut) {
    rlimit before{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    rlimit scarce = before;
    // Leaves about nine tenths of the descriptors in use: with 90 open, the limit becomes 90 * 10
    // / 9 = 100. Only the soft limit changes, so the process may raise it again afterwards.
    scarce.rlim_cur = static_cast<rlim_t>(CountDescriptors()) * 10 / 9;
    db->CheckDiskUsage();
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::FileHandlesRunningOut)));
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &scarce), 0);
    // Checks twice during the same shortage, which must give one warning and not two.
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage();
    // Restores the limit before the expectation, so that a failure there does not leave the
    // process short of descriptors.
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &before), 0);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::FileHandlesRunningOut).Times(1));
}

// The player keeps the table open throughout, so the table cannot recover by being closed and
// loaded afresh. A new recorder has to get it going again.
TEST_P(Engine, RecordsAgainAfterAFullDiskWhileSomebodyPlays) {
    std::optional<CmTestRecorder> recorder(std::in_place, *db, "Gate", db.GetPath("a"));
    recorder->Write(0, 3);
    const CmTablePtr played = db->Public_OpenTableToPlay("Gate");
    {
        // Every file operation from the first one on fails with ENOSPC, including those that close
        // the recorder.
        const CmFaultyFiles full(1, CmFaultyFiles::SmFault::AllAfter, ENOSPC);
        EXPECT_NE(FailureOf([&] { recorder->Write(3, 4); }), "no error");
        recorder.reset();
        // If the constructor throws, `emplace` leaves the optional empty, so no half-open recorder
        // holds the table afterwards.
        EXPECT_NE(FailureOf([&] { recorder.emplace(*db, "Gate", db.GetPath("a")); }), "no error");
    }
    // Starts at 3, the record that failed. Had the failed write left it behind, it would be read
    // twice below.
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "a", 3, 5); }), "no error");
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    db->Public_CloseTable(played);
}

// Copies one archive into the other bank under another name, as an interrupted move would leave
// it. Each record must still be read once, also after one of the copies is damaged and after the
// table changes hands.
TEST_P(Engine, PlaysAnArchiveOnceIfAKilledMoveHasLeftItInBothBanks) {
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        // Makes three archives of 100 records each. The last ten records, written after the loop,
        // stay in the live table.
        for (int begin = 0; begin < 300; begin += 100) {
            recorder.Write(begin, begin + 100);
            db.Split("Gate");
        }
        recorder.Write(300, 310);
    }
    const std::string first = Archives().front();
    db.Stop();
    fs::copy(db.GetPath("a") + "/" + first, db.GetPath("b") + "/Gate_ARCHIVE", fs::copy_options::recursive);
    RestartWithoutCache();
    // Three archives and the copy. Both copies are thus known to the database, and it is the
    // reading that has to pass over one of them.
    ASSERT_EQ(Archives().size(), 4u);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 310));

    db.Stop();
    // Now the original lacks an index file while the copy is complete. Whatever the repairs do,
    // the records may neither vanish nor appear twice.
    fs::remove(db.GetPath("a") + "/" + first + "/" + MediaColumnName + "/pindex.idx");
    RestartWithoutCache();
    db.RunRepairs();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 310));

    // Gate and its archives, the doubled one among them, become archives of Door. Reading Door
    // must then give 0 to 309 once, followed by its own 310 and 311.
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    db.Record("Door", "a", 310, 312);
    EXPECT_EQ(db.Read("Door"), Numbers(0, 312));
}

// Two tables have a duplicate, each empty on a different side: Gate is empty in the returning bank
// b, Door in bank a.
TEST_P(Engine, AddsABankWithADuplicateOnlyIfThatIsEmpty) {
    db.Record("Gate", "b", 0, 0);
    db.Record("Door", "b", 0, 2);
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    db.Record("Gate", "a", 0, 2);
    db.Record("Door", "a", 0, 0);
    // Door is empty in bank a, but that does not help: what counts is whether the duplicate in the
    // added bank has records, and there it has two.
    EXPECT_THAT(FailureOf([&] { db->Public_AddBank(db.Describe("b")); }), HasSubstr("The table 'Door' already exist!"));
    db->Public_DeleteTable("Door", Everything);
    // Only Gate is now in both banks. Its table in b is empty, so it is deleted and the addition
    // succeeds.
    db->Public_AddBank(db.Describe("b"));
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DuplicateLiveTableDeleted));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
    EXPECT_EQ(db.Read("Door"), Numbers(0, 2));

    EXPECT_THAT(FailureOf([&] { db->Public_AddBank(db.Describe("b")); }), HasSubstr("has already been added!"));
    EXPECT_THAT(FailureOf([&] { db->Public_AddBank(db.Describe("c_1")); }), HasSubstr("Invalid alternate id 'c_1'."));
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Delete);
    EXPECT_FALSE(fs::exists(db.GetPath("b")));
}

// A camera whose bank is away is recorded into another one. Its recordings are then in both.
TEST_P(Engine, ABankThatReturnsBringsItsRecordingsBackAsArchives) {
    // Returns the severities of the events about recordings in two banks.
    const auto takeReports = [&] {
        // Taking the events empties the queue, so each call covers the time since the one before.
        std::vector<SmSeverity> reports;
        for (const CmDatabaseEvent& event : db.events.Take())
            if (event.GetMessage().find("The table 'Gate' has recordings in the banks") == 0)
                reports.push_back(event.GetSeverity());
        return reports;
    };
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Gate", "a", 2, 4);
    // Bank a is left out, so the recording below makes a second live table of the same name in b.
    StartFromDocument({"b"});
    db.Record("Gate", "b", 4, 6);
    db.Record("Yard", "b", 0, 2);

    // The files of a read-only bank stay as they are. The live table is played last.
    StartFromDocument({"a", "b"}, /*lastIsReadOnly=*/true);
    EXPECT_THAT(takeReports(), ElementsAre(SmSeverity::Error));
    // The live table is the one in a, with 2 and 3. The recordings from b come before it, although
    // they are newer.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(4, 5, 0, 1, 2, 3));
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 2));

    StartFromDocument({"a", "b"});
    EXPECT_THAT(takeReports(), ElementsAre(SmSeverity::Warning));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    // Goes on in b, which shows that the table there has become the live one and that those in a
    // are its archives.
    db.Record("Gate", "b", 6, 8);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 8));

    // Now the disk leaves and returns while the server runs.
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 8, 10);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    db.RunRepairs();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 10));
    db.Record("Gate", "a", 10, 12);

    // One warning since the last call, for the disk that returned while the server ran.
    EXPECT_THAT(takeReports(), ElementsAre(SmSeverity::Warning));
    // The conflict has been settled in the files themselves, so a start with the banks in the
    // other order finds nothing to report.
    StartFromDocument({"b", "a"});
    EXPECT_THAT(takeReports(), IsEmpty());
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 12));
}

// If they had, a recording of the other disk would be missing beside another camera. See MergedRuns.h.
TEST_P(Engine, TablesOfACameraHaveDifferentPlacesEvenIfADiskWasAwayWhileTheClockWasBehind) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    // Sets the clock far ahead of the times 1 to 6 used below, so that bank b already holds a
    // recording from the future when the camera moves there.
    clock.SetWallTime(TimeOfRecord(100'000));
    db.Record("Yard", "b", 0, 1);
    db.Split("Yard");
    const auto record = [&](const char* bank, int number) {
        clock.SetWallTime(TimeOfRecord(number));
        db.Record("Gate", bank, number, number + 1);
    };
    // Opening a recorder splits the table first, so each of the six calls leaves a table of its
    // own: three in a, three in b.
    for (const int number : {1, 2, 3}) record("a", number);
    fs::rename(db.GetPath("a"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    for (const int number : {4, 5, 6}) record("b", number);
    fs::rename(db.GetPath("unplugged"), db.GetPath("a"));
    db->OpenMonitoredBanks(db.repairInfo);

    const CmTablePtr table = db->Public_OpenTable("Gate");
    const std::vector<SmRecordedTable> tables = db->Public_GetRecordedTables(*table).value();
    db->Public_CloseTable(table);
    std::set<CmTimeStamp> places;
    for (const SmRecordedTable& each : tables) places.insert(each.recordingPlace);
    // Equal places would merge in the set. Six tables with fewer than six entries would mean that
    // two of them share a place.
    EXPECT_THAT(places, SizeIs(6));
}

// Its recorder is set to the bank that it used last, and can record to no other live table.
TEST_P(Engine, ACameraWhoseDiskCannotBeWrittenIsRecordedElsewhere) {
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Gate", "a", 2, 4);
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    const CmTablePtr played = db->Public_OpenTableToPlay("Gate");
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "b", 4, 6); }), "no error");
    db->Public_CloseTable(played);
    // Index 1 is bank a, the second one in the order of the start.
    const auto getHidden = [&] { return db->Public_ListBankStatus().at(1).hiddenTables; };
    // Records 2 and 3 are in the live table of the read-only bank, which had to give way to the
    // new one in b. They are missing for now, but the bank's status says so.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 4, 5));
    EXPECT_THAT(getHidden(), ElementsAre("Gate"));
    // The periodic check brings the hidden table back, now that nobody plays it any longer.
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    EXPECT_THAT(getHidden(), IsEmpty());
    StartFromDocument({"b", "a"});
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "b", 6, 8); }), "no error");
}

TEST_P(Engine, AnArchiveWhosePasswordIsLostIsReportedAsHidden) {
    const std::array<std::string, 2> files{db.GetPath("a") + "/" + ConfigFileName,
                                           db.GetPath("a") + "/" + ConfigCopyFileName};
    db.Record("Gate", "a", 0, 2);
    // Taken before the table is encrypted, so this configuration does not contain the password.
    const std::string backup = ReadText(files[0]);
    db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
    db.Record("Gate", "a", 2, 4);
    // Each change of the encryption archives the records so far with their old settings: 0 and 1
    // are plain, 2 and 3 encrypted, and 4 and 5 plain again.
    db->Public_EncryptTable("Gate", {});
    db.Record("Gate", "a", 4, 6);
    db.Stop();
    // Replaces the copy as well, so that the password cannot be recovered from it.
    for (const std::string& file : files) WriteText(file, backup);
    RestartWithoutCache();
    for (const bool isReadOnly : {false, true}) {
        EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 4, 5));
        EXPECT_THAT(db->Public_ListBankStatus().at(0).hiddenTables, ElementsAre("Gate"));
        // The second round repeats the checks with the same bank opened read-only.
        if (!isReadOnly) StartFromDocument({"a"}, /*lastIsReadOnly=*/true);
    }
}

// Records 0 to 2 in bank a, then 3 to 5 in bank b, each with only that bank present. With both
// banks back, the table in b must be the live one, whatever the order of the banks, the clock or a
// kill suggests.
TEST_P(Engine, ACameraInTwoBanksStaysLiveWhereItWasRecordedLast) {
    struct SmCase {
        const char* name;
        std::initializer_list<const char*> order;
        bool isKilled;               // Then both live tables wait for their repair, and empty ones take their places.
        bool isSplit;                // Then the last records are in an archive.
        bool wasClockAhead = false;  // Until the camera was recorded in the second bank.
    };
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (const SmCase& each :
         {SmCase{"OldBankFirst", {"a", "b"}, false, false}, SmCase{"NewBankFirst", {"b", "a"}, false, false},
          SmCase{"OldBankFirstAfterASplit", {"a", "b"}, false, true},
          SmCase{"OldBankFirstAfterACorrectedClock", {"a", "b"}, false, false, true},
          SmCase{"NewBankFirstAfterACorrectedClock", {"b", "a"}, false, false, true},
          SmCase{"OldBankFirstAfterKills", {"a", "b"}, true, false},
          SmCase{"NewBankFirstAfterKills", {"b", "a"}, true, false}}) {
        SCOPED_TRACE(each.name);
        const auto record = [&](const char* bank, int begin, int end) {
            const auto work = [&] {
                StartFromDocument({bank});
                CmTestRecorder recorder(*db, each.name, db.GetPath(bank));
                recorder.Write(begin, end);
                // SIGKILL cannot be caught, so the recorder's destructor does not run and the
                // table stays as it was in the middle of recording.
                if (each.isKilled) ::raise(SIGKILL);
            };
            db.Stop();
            if (each.isKilled) {
                // The work runs in a process of its own, as the test outlives the signal. A failed
                // assertion leaves just this lambda, not the test.
                ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, work));
                return;
            }
            work();
            // Compares the text through std::string, as comparing two `const char*` would compare
            // addresses.
            if (each.isSplit && bank == std::string("b")) db.Split(each.name);
        };
        const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
        // The recording in a is then stamped almost an hour later than the one in b, although it
        // was made first. Times alone would choose the wrong bank.
        if (each.wasClockAhead) clock.SetWallTime(now + CmTimeSpan::FromMinutes(60));
        record("a", 0, 3);
        clock.SetWallTime(now + CmTimeSpan::FromSeconds(1));
        record("b", 3, 6);
        clock.SetWallTime(now + CmTimeSpan::FromSeconds(2));
        StartFromDocument(each.order);
        EXPECT_EQ(db.Read(each.name), Numbers(0, 6));
        EXPECT_EQ(FailureOf([&] { db.Record(each.name, "b", 6, 8); }), "no error");
        RestartWithoutCache();
        EXPECT_EQ(db.Read(each.name), Numbers(0, 8));
    }
}

// A plain copy of a bank's files has the same camera in it. The original must stay the place to
// record, in either order of the banks, and records that are in both must be read once.
TEST_P(Engine, ACopyOfABankTakesOverNoCamera) {
    const std::initializer_list<const char*> orders[] = {{"a", "b"}, {"b", "a"}};
    for (const bool isRecording : {false, true})
        for (const auto& order : orders) {
            SCOPED_TRACE(std::string(isRecording ? "Recording, " : "Stopped, ") + *order.begin() + " first");
            db.Stop();
            fs::remove_all(db.GetPath("a"));
            StartFromDocument({"a"});
            std::optional<CmTestRecorder> recorder(std::in_place, *db, "Gate", db.GetPath("a"));
            recorder->Write(0, 3);
            // When stopped, the database has closed its files before they are copied. Otherwise
            // the copy shows a table in the middle of recording.
            if (!isRecording) recorder.reset(), db.Stop();
            fs::remove_all(db.GetPath("b"));
            fs::copy(db.GetPath("a"), db.GetPath("b"), fs::copy_options::recursive);
            // These two records reach the original only, so the copy is then behind it.
            if (isRecording) recorder->Write(3, 5), recorder.reset();
            StartFromDocument(order);
            EXPECT_EQ(FailureOf([&] { db.Record("Gate", "a", 5, 7); }), "no error");
            // In the stopped case 3 and 4 were never written, which leaves the gap between 2 and
            // 5.
            EXPECT_EQ(db.Read("Gate"), isRecording ? Numbers(0, 7) : std::vector({0, 1, 2, 5, 6}));
        }
}

// Lets the disk die at the first opened file, then at the second, and so on, until the addition
// needs fewer files than that. An addition that throws must leave the bank out of the list, and
// one that returns must leave it in.
TEST_P(Engine, ABankIsInUseIfAndOnlyIfItsAdditionSucceeds) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        db.Record("Gate", "b", 0, 2);
        db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
        db.Record("Gate", "a", 2, 4);  // Now two tables have this name.
        SmBankInfo returning = db.Describe("b");
        returning.fromDocument = true;
        bool isAdded = false;
        {
            struct CmDyingDisk : CmForwardingFiles {
                explicit CmDyingDisk(int at) : left(at) {}
                int Open(int folder, const char* path, int flags, mode_t mode) override {
                    // With `at` = 3, two calls pass and the third fails. The counter goes on
                    // falling, so later calls fail too.
                    if (--left > 0) return CmForwardingFiles::Open(folder, path, flags, mode);
                    errno = EIO;
                    return -1;
                }
                bool HasStruck() const { return left <= 0; }
                // Atomic, since files may be opened by several threads at once.
                std::atomic<int> left;
            } disk(failAt);
            isAdded = Attempt([&] { db->Public_AddBank(returning); });
            done = !disk.HasStruck();
        }
        EXPECT_EQ(db->Public_ListBanks().size(), isAdded ? 2U : 1U);
        // A failed addition may leave the files in any state, so the next round begins with empty
        // directories.
        db.Stop();
        for (const char* const bank : {"a", "b"}) fs::remove_all(db.GetPath(bank));
        Restart();
    }
}

TEST_P(Engine, ADiskThatDoesNotAnswerIsReportedOnceAndHidesOnlyItsBank) {
    struct SmSilentDisk : CmForwardingFiles {
        int GetSpace(const char* path, NmFile::SmSpace& space) override {
            // Blocks the caller as a hanging disk would, without an error. Bank b is not affected,
            // as its path ends differently.
            if (std::string_view(path).ends_with("/a")) answers.wait(false);
            return mNext.GetSpace(path, space);
        }
        std::atomic<bool> answers = false;
    } disk;
    db.events.Take();
    // `Leave` lets the check return although bank a has not answered. The second check finds it
    // still silent and must not report it again.
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage(SmLateBanks::Leave);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DiskNotAnswering).Times(1));
    EXPECT_THAT(db->Public_ListBanks(), SizeIs(2)) << "Its recordings may still be written.";
    disk.answers = true;
    // The blocked call wakes only if the value has changed and it is notified. It uses a member of
    // `disk`, so it has to return before that leaves the scope.
    disk.answers.notify_all();
    db->CheckDiskUsage();
    // The queue was emptied above, so this is a new event with the same id, reported now that the
    // disk answers again.
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DiskNotAnswering).Times(1));
}

}  // namespace
