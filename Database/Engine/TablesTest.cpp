// Creating, changing and deleting tables.
#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>
#include <thread>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/EngineForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Program.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmError::CmError;
using NmTimeStamp::CmTimeSpan;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
namespace fs = std::filesystem;

namespace {

// The suffix becomes part of each test's name. GoogleTest requires it to be unique for each value
// and to consist of letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(, Engine, testing::Values(SmCatalogue::None, SmCatalogue::SQLite), [](const auto& info) {
    return info.param == SmCatalogue::SQLite ? "WithCatalogue" : "WithoutCatalogue";
});

// Bank "a" is the last one in the document and therefore read only, so the description cannot be
// written when it is set.
TEST_P(Engine, SettingsThatCannotBeStoredNowAreStoredLater) {
    db.Record("Gate", "a", 0, 2);
    db.Stop();
    StartFromDocument({"a"}, /*lastIsReadOnly=*/true);
    db.ConfigureTable("Gate", "<description>Main gate</description>");
    // The files stay, so the bank comes back with the same table. The description must then still
    // be known, although it could not be stored before.
    db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Keep);
    db->Public_AddBank(db.Describe("a"));
    EXPECT_EQ(db->Public_GetConfigurationOfTable("Gate").description, "Main gate");
}

TEST_P(Engine, RefusesANewTableBeforeItWritesAnything) {
    db.Record("Gate", "a", 0, 2);
    // The copy is made behind the engine's back. So the bank has a complete table folder that the
    // engine did not create.
    fs::copy(db.GetPath("a") + "/Gate", db.GetPath("a") + "/Foreign", fs::copy_options::recursive);
    const struct {
        const char* why;
        SmCreateTable request;
        CmTableError::SmCode code;
    } cases[] = {{"EmptyName", {"", db.GetPath("a")}, CmTableError::Open},
                 {"EmptyDirectory", {"Door", {}}, CmTableError::EmptyDirectoryName},
                 {"UnknownBank", {"Door", db.GetPath("c")}, CmTableError::Open},
                 {"LeadsOutOfTheBank", {"..", db.GetPath("a")}, CmTableError::Open},
                 {"FolderExists", {"Foreign", db.GetPath("a")}, CmTableError::Open},
                 {"ExistsInAnotherBank", {"GATE", db.GetPath("b")}, CmTableError::AlreadyExists}};
    // Names are compared without regard to case and across banks: "GATE" in bank "b" collides with
    // "Gate" in bank "a".
    for (const auto& c : cases)
        EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_CreateTable(c.request); }), c.code) << c.why;
    // The plain call opens a table that exists, as the next test shows. Only the exclusive one
    // refuses it.
    EXPECT_EQ(CodeOf<CmTableError>([&] {
                  db->Public_CreateTableExclusively({"Gate", db.GetPath("a")});
              }),
              CmTableError::AlreadyExists);
    // The refused request for "Foreign" must have left the folder as it was, so both copied
    // records are found after the restart.
    Restart();
    EXPECT_EQ(db.Read("Foreign"), Numbers(0, 2)) << "A folder that the cache file lacks is examined.";
}

TEST_P(Engine, OpeningAnExistingTableUpdatesItsDescriptionAndColumns) {
    db->Public_CloseTable(db->Public_CreateTable({"Gate", db.GetPath("a"), "old"}));
    // The other spelling opens the same table. The description changes, but the name keeps the
    // spelling of its creation, which is checked after the restart.
    db->Public_CloseTable(db->Public_CreateTable({"gate", db.GetPath("a"), "new", "", SmColumnSet::Standard}));
    CmTablePtr table = db->Public_OpenTable("Gate");
    db->Public_CreateTableColumn(*table, SignatureColumnName, SmCreateColumn::Exclusively);
    db->Public_SetMetaDataOfTable(*table, "site", "north");
    EXPECT_THROW(db->Public_SetMetaDataOfTable(*table, "", "lost"), CmError);
    // The exchange clears the variable before the restart, so the test holds no pointer to a table
    // of the engine that is going away.
    db->Public_CloseTable(std::exchange(table, nullptr));
    RestartWithoutCache();
    table = db->Public_OpenTable("Gate");
    EXPECT_EQ(db->Public_GetNameOfTable(*table), "Gate");
    EXPECT_EQ(db->Public_GetDescriptionOfTable(*table), "new");
    EXPECT_EQ(db->Public_GetMetaDataOfTable(*table, "site"), "north");
    EXPECT_THAT(db->Public_ListColumnNames(*table), SizeIs(5));
    db->Public_CloseTable(table);
}

TEST(AdjustPasswordToKeyLength, PadsAndFolds) {
    using enum encryption_algorithm_t;
    EXPECT_EQ(AdjustPasswordToKeyLength("", Aes), "");
    // A DES key has 8 bytes, so three letters get five times "x" as filler.
    EXPECT_EQ(AdjustPasswordToKeyLength("xyz", Des), "xyzxxxxx");
    // Letters beyond the eighth are folded onto the start with XOR: "a" and "A" give 0x61 ^ 0x41 =
    // 0x20, a space. "b" and "b" would give zero, and the expected byte is 1 instead.
    EXPECT_EQ(AdjustPasswordToKeyLength("abcdefghAb", Des), " \1cdefgh");
    EXPECT_EQ(AdjustPasswordToKeyLength("0123456789abcdef", Aes), "0123456789abcdef");
    // A password of 17 bytes no longer fits the 16 bytes of the shorter AES key, so it is filled
    // with 15 zeros (the digit) up to 32.
    EXPECT_EQ(AdjustPasswordToKeyLength("0123456789abcdefg", Aes), "0123456789abcdefg" + std::string(15, '0'));
}

TEST_P(Engine, ChangesTheKeyWhileACursorWrites) {
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 2);
        // A new key splits the table, because a table's records share one key. The result is the
        // archive's name; the same key again splits nothing and gives an empty name.
        EXPECT_NE(db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0}), "");
        recorder.Write(2, 4);
        EXPECT_EQ(db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0}), "");
        // Taking the key away splits once more. This archive holds records 2 and 3, the ones
        // written with the key.
        const std::string encrypted = db->Public_EncryptTable("Gate", {});
        recorder.Write(4, 6);
        // The block is read past the engine, straight from the disk. Checking that it is not empty
        // matters, because an empty text would not contain "record" either.
        const std::string block = ReadText(db.GetPath("a") + "/" + encrypted + "/" + MediaColumnName + "/block0.blk");
        EXPECT_THAT(block, testing::AllOf(Not(IsEmpty()), Not(HasSubstr("record"))));
        if (GetParam() == SmCatalogue::SQLite) {
            CmProgram sqlite({"sqlite3", "-readonly", db.configuration.tableDatabase.path + "/a.sqlite3",
                              "SELECT Name, State FROM Tables"});
            EXPECT_EQ(sqlite.ReadAll(), "Gate|2\n" + Archives().front() + "|0\n" + encrypted + "|0\n");
        }
    }
    RestartWithoutCache();
    // The records come from three tables, of which only the middle one is encrypted, and must
    // still read as one sequence without gaps.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
}

TEST_P(Engine, MovesALiveTableAndLeavesItsRecordsBehind) {
    Restart();  // A new bank also counts its sync key.
    db.Record("Gate", "a", 0, 3);
    db->Public_MoveTableToOtherBank("Gate", db.GetPath("b"), {"short", encryption_algorithm_t::Aes, 0},
                                    SmSignTable::Yes);
    db.Record("Gate", "b", 3, 5);
    // An archive cannot be moved by its own name with this call; only the live table can.
    EXPECT_EQ(CodeOf<CmTableError>(
                  [&] { db->Public_MoveTableToOtherBank(Archives().front(), db.GetPath("b"), {}, SmSignTable::No); }),
              CmTableError::Move);
    ExpectCountedAsOnTheDisk("a");
    ExpectCountedAsOnTheDisk("b");
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    const std::list<SmTableDiskUsage> usage = db->Public_GetDiskUsageOfTable("Gate");
    // One entry for each bank: the live table is in "b" now, and its older records stayed in "a".
    // The live table's bank comes first.
    ASSERT_THAT(usage, SizeIs(2));
    EXPECT_EQ(usage.front().bankPath, db.GetPath("b"));

    // This selection spares the archive in "a" but takes the live table in "b", which the archive
    // belongs to. Such a request must be refused as a whole.
    EXPECT_THAT(
        FailureOf([&] { db->Public_DeleteTable("Gate", SmSelectTables::Table | SmSelectTables::ArchivesInSameBank); }),
        HasSubstr("would orphan the live table Gate"));
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
    ExpectCountedAsOnTheDisk("a");
}

TEST_P(Engine, HandsATableAndItsArchivesToAnother) {
    // Each camera is recorded twice, because the second recording leaves an archive behind. The
    // loop below takes the first archive of both.
    db.Record("Old", "a", 0, 2);
    db.Record("Old", "a", 2, 4);
    db.Record("Gate", "b", 4, 5);
    db.Record("Gate", "b", 5, 6);
    // Refused are no name, the table itself in another spelling, an archive of either table, a
    // name with a slash, and one of 221 bytes, which is one more than a name may have.
    for (const std::string& other : {std::string(), std::string("OLD"), Archives("Old").front(),
                                     Archives("Gate").front(), std::string("Entrance/Exit"), std::string(221, 'x')})
        EXPECT_THROW(db->Public_MakeTableArchiveOfOtherTable("Old", other), CmDatabaseError) << other;
    db->Public_MakeTableArchiveOfOtherTable("Old", "Gate");
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    db.Record("Old", "b", 6, 7);  // Another camera has got its name.
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    EXPECT_THAT(db.Read("Old"), ElementsAre(6));
}

TEST_P(Engine, ARecorderLearnsThatItsTableWasHandedOver) {
    CmTestRecorder recorder(*db, "Old", db.GetPath("a"));
    recorder.Write(0, 2);
    int next = 2;
    std::atomic<bool> isDone = false;
    // The hand-over runs on its own thread and is repeated until it succeeds, while this thread
    // goes on recording.
    const auto handOver = std::async(std::launch::async, [&] {
        // It is refused while the recorder splits its table.
        while (!Attempt([&] { db->Public_MakeTableArchiveOfOtherTable("Old", "Gate"); })) std::this_thread::yield();
        isDone = true;
    });
    const auto recordUntilDone = [&] {
        for (bool isLast = false; !isLast; ++next) {
            // The flag is read before the write. So at least one write begins after the hand-over
            // has finished, and that one must fail if no earlier one did. Reading it afterwards
            // could end the loop without an error.
            isLast = isDone;
            recorder.Write(next, next + 1);
            std::this_thread::yield();
        }
    };
    EXPECT_THROW(recordUntilDone(), CmError);
    handOver.wait();
    // A write that throws skips the increment, so `next` is still the number of the record that
    // was not stored. Writing it to "Gate" closes the sequence without a gap.
    db.Record("Gate", "a", next, next + 1);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, next + 1));
    db.Record("Old", "a", next, next + 1);
    EXPECT_THAT(db.Read("Old"), ElementsAre(next));
}

TEST_P(Engine, ACameraKeepsItsSettingsUntilItIsDeleted) {
    // Recording comes first, because the table may have gone with its bank or its deletion. It is
    // then created anew in "b", and the settings are those that the new table gets.
    const auto getSettings = [&] {
        db.Record("Gate", "b", 0, 2);
        const SmTableConfiguration settings = db->Public_GetConfigurationOfTable("Gate");
        return std::tuple(settings.encryptionAlgorithm, settings.signingAlgorithm, settings.preBufferMode,
                          settings.bufferedTimeToKeep);
    };
    const auto standard = getSettings();
    db->Public_MoveTableToOtherBank("Gate", db.GetPath("a"), {"secret", encryption_algorithm_t::Aes, 0},
                                    SmSignTable::Yes);
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>memory</prebuffer_mode><buffered_millisecs_to_keep>5000</buffered_millisecs_to_keep>");
    // The live table leaves with its bank, but the camera's settings must outlive it: 5000
    // milliseconds have to come back as 5 seconds.
    db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Keep);
    const std::tuple wanted(encryption_algorithm_t::Aes, signing_algorithm_t::Sha2, pre_buffer_mode_t::Memory,
                            CmTimeSpan::FromSeconds(5));
    EXPECT_EQ(getSettings(), wanted);
    {
        // The hand-over happens while a recorder still has the table open. The next "Gate" is a
        // new table and must get the same settings.
        const CmTestRecorder recorder(*db, "Gate", db.GetPath("b"));
        db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    }
    EXPECT_EQ(getSettings(), wanted);
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_EQ(getSettings(), standard);
}

TEST_P(Engine, ATableThatIsHandedOverStaysBesideOneOfTheSameMoment) {
    CmManualClock clock;
    for (const char* const name : {"Gate", "Gate small"}) db.Record(name, "a", 0, 2);
    db->Public_MakeTableArchiveOfOtherTable("Gate small", "Gate");
    db.Split("Gate");
    // The two tables cover the same time, so order by time alone could mix them as 0, 0, 1, 1.
    // Each table's records have to stay together.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 0, 1));
}

TEST_P(Engine, SignsACameraThatSomebodyPlays) {
    db.columns = SmColumnSet::Standard;
    db.Record("Gate", "a", 0, 2);
    // The table and its cursor stay open while signing is switched on and while more is recorded,
    // so the engine cannot wait for the reader to leave.
    const CmTablePtr played = db->Public_OpenTable("Gate");
    const auto cursor = db->Public_OpenArchiveTableReadCursor(*played);
    db->Public_SignTable("Gate", SmSignTable::Yes);
    db.Record("Gate", "a", 2, 4);
    db->Public_CloseTableReadCursor(*played, cursor);
    db->Public_CloseTable(played);  // That signs the last records.
    const CmScopedTableOpen open(*played);
    EXPECT_TRUE(played->FindRange(SignatureColumnName, SmRangeSource::Columns));
}

TEST_P(Engine, RefusesChangesThatAReadOnlyBankCannotKeep) {
    for (const char* const name : {"Empty", "Old"}) db.Record(name, "a", 0, 2);
    // The split leaves the live table "Empty" without records. Even a table with nothing to split
    // off must refuse a new key here.
    db.Split("Empty");
    // "Gate" is in the bank that can be written, so only the bank of "Old" can be the reason why
    // the hand-over is refused.
    db.Record("Gate", "b", 2, 4);
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    const CmTablePtr table = db->Public_OpenTable("Empty");
    const std::function<void()> changes[] = {
        [&] {
            db->Public_EncryptTable("Empty", {"secret", encryption_algorithm_t::Aes, 0});
        },
        [&] { db->Public_SetMetaDataOfTable(*table, "key", "value"); },
        [&] { db->Public_MakeTableArchiveOfOtherTable("Old", "Gate"); },
        [&] { db->Public_SetMasterPasswordOfBank(db.GetPath("a"), "secret"); },
    };
    for (const auto& change : changes) EXPECT_THAT(FailureOf(change), HasSubstr("read only"));
    db->Public_CloseTable(table);
    EXPECT_EQ(db.Read("Old"), Numbers(0, 2));
}

TEST_P(Engine, ANewKeyKeepsRecordsReadableThatHaveNoPictures) {
    static const std::string column = MotionLevelGridColumnName;
    const std::string payload = PayloadOfRecord(0);
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        db->Public_CreateTableColumn(recorder.GetTable(), column, SmCreateColumn::OrOpen);
        CmRecord grid(SmRecordData{TimeOfRecord(0), TimeOfRecord(1), 0, payload.size(), payload.data()});
        const SmRecordToWrite toWrite{&grid};
        // The table gets a record in the motion column alone, so there is no picture that could
        // carry the information about the key.
        recorder.Write({&column, 1}, {&toWrite, 1});
    }
    db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
    const CmTablePtr table = db->Public_OpenTable("Gate");
    const auto cursor = db->Public_OpenArchiveTableReadCursor(*table);
    const CmColumnId id = cursor->GetColumnId(column);
    SmRecordRequest request;
    EXPECT_TRUE(cursor->MoveFirst(id));
    EXPECT_EQ(FailureOf([&] { cursor->GetRecords({&id, 1}, {&request, 1}); }), "no error");
    // The expectation above does not end the test when it fails, so the record may be missing
    // here.
    if (request.record) {
        const auto read = request.record->GetPayload();
        EXPECT_EQ(std::string(read.begin(), read.end()), payload);
    }
    db->Public_CloseTableReadCursor(*table, cursor);
    db->Public_CloseTable(table);
}

TEST_P(Engine, MediaThatNobodyCanPlayAreReportedOnceForEachCursor) {
    using namespace std::string_literals;
    // The video's header has 6 bytes, and 29 more follow. Its last byte, 0x23, is 35, the whole
    // length, so cutting it to 34 bytes makes it incomplete. The suffix `s` keeps the zero bytes,
    // at which a plain literal would end.
    const std::string plainJpeg = "\xFF\xD8\xFF\xD9 and more", video = "\0\x10\0\0\0\x23"s + std::string(29, 'x');
    const std::pair<std::string, std::size_t> cases[] = {
        {plainJpeg, 0}, {video, 0}, {video.substr(0, 34), 1}, {"", 1}, {"text of a client's own", 1}};
    db.Start({"a"});
    for (const auto& [payload, warnings] : cases) {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        db.events.TakeIds();
        // Two records with the same payload go through one cursor, but at most one event is
        // expected. Each case has a recorder of its own, so it is reported anew.
        for (const int number : {0, 100}) recorder.Write(number, payload);
        const auto ids = db.events.TakeIds();
        EXPECT_EQ(std::count(ids.begin(), ids.end(), SmEventId::MediaWithoutPackets), warnings) << payload;
    }
}

TEST_P(Engine, RefusesANameThatLeavesNoRoomForItsArchives) {
    const std::string longest(220, 'n');
    EXPECT_THAT(FailureOf([&] { db.Record(longest + "n", "a", 0, 1); }), HasSubstr("up to 220 bytes"));
    // Recording three times makes archives, whose names are longer than that of the table. They
    // must still fit when the table's name has the full 220 bytes.
    for (int i = 0; i < 3; ++i) db.Record(longest, "a", i, i + 1);
    EXPECT_EQ(db.Read(longest), Numbers(0, 3));
}

TEST_P(Engine, ARefusedDeletionDeletesNothing) {
    for (const char* const bank : {"a", "b"}) {
        // The camera is recorded in "a" and moved to "b", then recorded in "b" and moved back. So
        // the live table ends in "a", with archives in both banks.
        db.Record("Gate", bank, *bank == 'a' ? 0 : 5, *bank == 'a' ? 5 : 10);
        db->Public_MoveTableToOtherBank("Gate", db.GetPath(*bank == 'a' ? "b" : "a"), {}, SmSignTable::No);
    }
    StartFromDocument({"a", "b"}, /*lastIsReadOnly=*/true);
    // Bank "b" is read only now. The tables in "a" could be deleted, but they must survive too, or
    // part of the ten records would be missing.
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_DeleteTable("Gate", Everything); }), CmTableError::Delete);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 10));
}

TEST_P(Engine, ASplitDuringADeletionDoesNotEndIt) {
    struct SmBusyDisk : CmForwardingFiles {
        int Remove(int folder, const char* name, int flags) override {
            // The function is taken out before it runs, so files that the split itself removes do
            // not start another split.
            if (const auto work = std::exchange(split, {})) work();
            return mNext.Remove(folder, name, flags);
        }
        std::function<void()> split;
    };
    for (const int begin : {0, 2, 4}) {
        db.Record("Gate", "a", begin, begin + 2);
        if (begin != 4) db.Split("Gate");
    }
    {
        SmBusyDisk disk;
        disk.split = [&] { db.Split("Gate"); };
        db->Public_DeleteTable("Gate", Everything);
        // If this is empty, the split did run during the deletion. Otherwise the test would prove
        // nothing.
        EXPECT_FALSE(disk.split);
    }
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, ADiskThatRefusesADeletionIsAskedAgain) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    // Each round lets the disk fail one call later. The loop ends with the first round in which
    // the deletion needs fewer calls than that, so each point of failure has been tried.
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        db.Record("Gate", "a", 0, 2);
        const std::string archive = db.Split("Gate");
        {
            const CmFaultyFiles disk(failAt, CmFaultyFiles::SmFault::AllAfter);
            Attempt([&] { db->Public_DeleteTable(archive, SmSelectTables::Table); });
            done = !disk.HasStruck();
        }
        // The disk works again, and this call finishes what was left over. Afterwards the folder
        // and the engine's list must agree: the archive is there in both or in neither.
        db->CheckDiskUsage();
        EXPECT_EQ(fs::exists(db.GetPath("a") + "/" + archive), Exists(archive));
        EXPECT_FALSE(fs::exists(db.GetPath("a") + "/" + archive + std::string(DeletionSuffix)));
        if (Exists(archive)) db->Public_DeleteTable(archive, SmSelectTables::Table);
    }
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
}

TEST_P(Engine, ACameraCanBeCreatedAgainWhenItsDeletionHasSucceededAtLast) {
    struct SmBusyFiles : CmForwardingFiles {
        int Remove(int folder, const char* name, int flags) override {
            // Only block files refuse to go, as if another program used them. Everything else is
            // removed, so the deletion gets stuck halfway.
            if (!std::string_view(name).ends_with(".blk")) return mNext.Remove(folder, name, flags);
            errno = EBUSY;
            return -1;
        }
    };
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Record("Gate", "a", 0, 2);
    {
        const SmBusyFiles disk;
        EXPECT_THROW(db->Public_DeleteTable("Gate", SmSelectTables::Table), CmTableError);
        // Trying again while the disk still refuses must not lose track of the table; its folder
        // keeps its name.
        db->CheckDiskUsage();
        EXPECT_TRUE(fs::exists(db.GetPath("a") + "/Gate"));
    }
    db->CheckDiskUsage();
    EXPECT_FALSE(Exists("Gate"));
    db.Record("Gate", "a", 2, 4);
    EXPECT_EQ(db.Read("Gate"), Numbers(2, 4));
}

TEST_P(Engine, ADeletionFindsAnArchiveThatIsMovedMeanwhile) {
    db.Record("Gate", "a", 0, 3);
    db.Split("Gate");
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    // The clock is optional so that the test can end it while the deletion still waits on it.
    std::optional<CmManualClock> clock(std::in_place);
    std::future<void> deletion;
    db.RunTasks(CmTestProgress([&] {
        // The progress function can be called several times during the move, but the deletion must
        // start only once.
        if (deletion.valid()) return true;
        deletion = std::async(std::launch::async, [&] {
            db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks);
        });
        // The move goes on only when the deletion is waiting on the clock. So the deletion has
        // begun before the archive changes its bank.
        clock->AwaitWaiters(1);
        return true;
    }));
    clock.reset();  // The deletion wakes up.
    // This also passes on an exception from the other thread, so a failed deletion fails the test.
    deletion.get();
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Gate"));
}

}  // namespace
