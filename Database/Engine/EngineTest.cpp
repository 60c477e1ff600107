// The engine's operations on real banks and tables, with the catalogue and without.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <future>
#include <mutex>
#include <thread>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/DatabaseForTests.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Signing/Signature.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Program.h"
#include "Testing/Resources.h"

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

// With Table and ArchivesInSameBank alone, the engine refuses to delete a table that has archives
// in another bank, because they would be orphaned. Tests that want a camera gone together with its
// recordings therefore pass all three flags.
constexpr std::uint16_t Everything =
    SmSelectTables::Table | SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks;

// Turns the outcome of a call into a text, so that one matcher can check it. "no error" stands for
// success, and tests compare with it directly. An exception that is not a CmError passes through
// and fails the test.
template <class Work>
std::string FailureOf(Work&& work) {
    try {
        work();
    } catch (const CmError& error) {
        return error.GetDescription();
    }
    return "no error";
}

// Each test runs once for each kind of catalogue, and begins with the writable banks "a" and "b"
// and with stickers initialized. The tests then change the disk, the clock or the set of banks,
// start again by one of the helpers below, and compare what can be read with the numbers of the
// records that were written.
class Engine : public testing::TestWithParam<SmCatalogue> {
protected:
    void SetUp() override { Restart(); }
    // The call with an empty list is needed because deletions are refused with "has not been
    // initialized" until a client has sent its stickers after a start. The empty list does not
    // remove stickers that were restored from the banks, so a restart within a test keeps their
    // locks.
    void Restart() {
        db.Start({"a", "b"});
        db->Public_SetStickers({});
    }
    // Without the cache files, the banks are loaded as after a crash.
    void RestartWithoutCache() {
        // The order matters. An orderly stop leaves a cache file behind, so a file that is removed
        // earlier would be there again at the next start.
        db.Stop();
        for (const char* const bank : {"a", "b"}) fs::remove(db.GetPath(bank) + "/" + CacheFileName);
        Restart();
    }
    // Adds the banks as a start of the server does.
    void StartFromDocument(std::initializer_list<const char*> banks, bool lastIsReadOnly = false) {
        // The banks join a running engine one at a time, in the order of the list. That order
        // decides which of two live tables with one name is met first, so the tests about cameras
        // in two banks pass both orders.
        db.Start({});
        for (const char* const name : banks) {
            SmBankInfo bank = db.Describe(name);
            bank.fromDocument = true;
            // This compares pointers, not text. The loop variable is a copy of a list element, so
            // with {"b", "a"} just "a" equals the last element and becomes read-only.
            bank.readOnly = lastIsReadOnly && name == *(banks.end() - 1);
            db->Public_AddBank(bank);
        }
        // Tables that were left open by a kill get their repair here, before the test looks at
        // them. Tests that need the state before the repair call Public_AddBank themselves.
        db.RunRepairs();
        db->Public_SetStickers({});
    }
    // The map lists the archives of a table from the oldest to the newest, so tests take front()
    // for the first recording and back() for the latest one. The live table is not among them.
    std::list<std::string> Archives(const std::string& name = "Gate") { return db.archiveMap.GetArchivesOfTable(name); }
    bool Exists(const std::string& name) { return db->Public_TableExists(name, SmArchives::Include); }
    // The copy of the settings does not count as used space.
    std::uint64_t MeasureTable(const std::string& bank, const std::string& name) const {
        const NmFile::CmDirectory table(db.GetPath(bank), name);
        return table.GetSize() - GetSizeIfPresent(NmFile::CmFile(table.GetPath(), ConfigCopyFileName));
    }
    // Adds up the settings file of the bank and the measured size of each table and archive, and
    // compares the sum with the engine's own count. A bank that has just been created also counts
    // its sync key, so a caller has to restart before it records.
    void ExpectCountedAsOnTheDisk(const std::string& bank) {
        std::uint64_t size = fs::file_size(db.GetPath(bank) + "/" + ConfigFileName);
        for (const std::string& name : db->Public_ListTableNames(db.GetPath(bank), SmArchives::Include))
            size += MeasureTable(bank, name);
        EXPECT_EQ(db->Public_GetBankDiskUsage(db.GetPath(bank)).used, size);
    }
    // The archives are in the order of their recording, and larger than the limit together.
    void ExpectASizeLimitDeletesTheFirst(const std::vector<std::string>& archives, const std::string& bank) {
        // The callers write 300'000 bytes into each archive. Five of them are 1.5 MB, so a limit
        // of 1 MB has to delete some and can keep others. CheckDiskUsage only queues the
        // deletions, and RunTasks carries them out.
        db.Configure(bank, "<max_size_in_mb>1</max_size_in_mb>");
        db->CheckDiskUsage();
        db.RunTasks();
        std::vector<bool> isKept;
        for (const std::string& each : archives) isKept.push_back(Exists(each));
        // Both values must occur. Otherwise a limit that deleted nothing, or one that deleted
        // everything, would also give a sorted list and pass the next check.
        EXPECT_THAT(isKept, testing::AllOf(Contains(false), Contains(true)));
        // false sorts before true, so a sorted list means that the deleted archives are the first
        // ones recorded. {false, false, true} passes, and {false, true, false} shows that a newer
        // archive went before an older one.
        EXPECT_TRUE(std::is_sorted(isKept.begin(), isKept.end())) << testing::PrintToString(isKept);
    }
    // Streams a table chunk by chunk into a new table of bank "b". The target has to exist before
    // its dump writer is opened, and it is closed first because an open table is refused to a dump
    // writer. The reader is closed here, but the writer is returned open: the caller decides with
    // Public_CloseTableDumpWriter whether the import is committed.
    std::shared_ptr<CmDumpWriter> Copy(const std::string& from, const std::string& to) {
        db->Public_CloseTable(db->Public_CreateTable({to, db.GetPath("b")}));
        const auto reader = db->Public_OpenTableDumpReader(from);
        const auto writer = db->Public_OpenTableDumpWriter(to);
        for (CmChunk chunk; db->Public_GetNextChunkOfTableDump(*reader, chunk);)
            db->Public_PutNextChunkOfTableDump(*writer, chunk);
        db->Public_CloseTableDumpReader(from, reader.get());
        return writer;
    }

    // Declared before the database, so it is constructed first and destroyed last. It is therefore
    // in force during the start and also during the stop in the destructor of the database.
    const CmSkippedSyncs mSkippedSyncs{};
    CmTestDatabase db{GetParam()};
};

// The lambda gives the two instances readable names, so a failure shows at once whether it needs
// the catalogue.
INSTANTIATE_TEST_SUITE_P(, Engine, testing::Values(SmCatalogue::None, SmCatalogue::SQLite), [](const auto& info) {
    return info.param == SmCatalogue::SQLite ? "WithCatalogue" : "WithoutCatalogue";
});

// --- Writing and splitting ---

TEST_P(Engine, SplitsAGrowingTableAndReadsItBackAfterEveryKindOfStart) {
    // The limit has to be set before Restart, so that the engine starts with it. Records are one
    // second long, so 70 records exceed a limit of 20 seconds three times and leave three archives
    // and the live table.
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(20);
    Restart();
    db.Record("Gate", "a", 0, 70);
    EXPECT_THAT(Archives(), SizeIs(3));
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ArchiveTableChanged));
    // Reads under the name "gate", although the table was recorded as "Gate", so this also checks
    // that names ignore case. The earliest time has to come from the first archive, as the live
    // table begins much later.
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
    // A lost cache file alone must not make tables look damaged: their own files show that they
    // were closed in order.
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::RepairingTableBegun)));
}

// Repeats one recording and cuts the power at the first change of the disk, then at the second,
// and so on, until a round ends before the cut. After each cut, a new start must find an unbroken
// series from 0 that has at least the records of the last completed split or close.
TEST(EngineAfterAPowerCut, HasWhatWasThereAtTheLastSplitOrClose) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    bool struck = true;
    for (int change = 1; struck && !testing::Test::HasFailure(); ++change) {
        SCOPED_TRACE(change);
        CmTestDatabase database(SmCatalogue::None);
        int safe = 0;
        {
            // The remainder by 3 rotates through the kinds of loss: change 1 uses kind 1, change 2
            // kind 2, change 3 kind 0. Neighbouring moments are thus tried with different losses
            // without a threefold run time.
            CmPowerCut cut(database.folder.GetPath(), CmPowerCut::Never, static_cast<CmPowerCut::SmLoss>(change % 3));
            database.Start({"a"});
            Attempt([&] {
                // Notes how many records must survive from now on. After the cut nothing more can
                // be promised, so a step that ends later does not raise the number.
                const auto note = [&](int records) {
                    if (!cut.HasStruck()) safe = records;
                };
                CmTestRecorder recorder(*database, "Gate", database.GetPath("a"));
                // The cut is armed only after the recorder has opened its table, so the count
                // begins with the first write.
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
            // The power goes off here at the latest, also in the round that the armed cut did not
            // reach. It comes before Stop, so that an orderly stop does not belong to what the
            // disk has kept.
            cut.Cut();
            database.Stop();
        }
        database.Start({"a"});
        const std::vector<int> records = database.Read("Gate");
        // More records than promised are welcome, but they must be a beginning of the series.
        // After a cut behind the second split, 0 to 4 or 0 to 5 pass, while 0, 1, 2, 4 would fail
        // the next line.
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
    // Recreates the disk after such a cut: a split first moves the folder to the name with _TEMP
    // and then gives it the archive's name. The cache file has to go as well, because it lists the
    // archive under its final name.
    fs::rename(db.GetPath("a") + "/" + archive, db.GetPath("a") + "/Gate_TEMP");
    Restart();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    // The folder must come back as an archive of "Gate". If it were taken for a camera of its own,
    // "Gate_TEMP" would be listed here.
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Exclude), ElementsAre("Gate"));
}

TEST_P(Engine, PostponesASplitWhileTheMainLockIsBusy) {
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(10);
    Restart();
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    {
        // This thread holds the main lock while another one records. The lock has to belong to a
        // different thread than the recorder's for the split to find it busy. If the split waited
        // for it, join would not return.
        const NmThread::CmScopedCriticalSectionLock lock(db->GetMainLock());
        std::thread([&] { recorder.Write(0, 13); }).join();
    }
    EXPECT_THAT(Archives(), IsEmpty());
    // 13 seconds were already over the limit of 10 when the lock was busy. The split is not lost
    // but made up for at the next write, which needs just one more record.
    recorder.Write(13, 14);
    EXPECT_THAT(Archives(), SizeIs(1));
}

// Counts how often somebody waits for the disk with the main lock, and without it. Every look-up of a table takes that
// lock, so a change of one table on a slow disk would stall all other cameras.
struct SmWatchedDisk : CmForwardingFiles {
    explicit SmWatchedDisk(NmThread::CmCriticalSection& lock) : mainLock(lock) {}
    // The comma operator first looks at the lock and then returns the result of the real call, so
    // the engine sees the disk unchanged.
    int Sync(int file) override { return Look(), mNext.Sync(file); }
    int Remove(int folder, const char* name, int flags) override { return Look(), mNext.Remove(folder, name, flags); }
    void Look() {
        const std::lock_guard onlyOne(looking);  // Syncs may come at the same time.
        // The attempt runs on a thread of its own. The calling thread may be the one that owns the
        // main lock, and an owner could enter it a second time, which would count a blocked lock
        // as free.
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

// The operations form one story and depend on their order: the table is created, split, encrypted,
// signed, described, archived, moved, given an archive and deleted. Each leaves the table in the
// state that the next one needs, so a new operation has to fit into the sequence.
TEST_P(Engine, WaitsForTheDiskWithoutTheMainLock) {
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(10);
    Restart();
    // The link makes bank "b" archive into bank "a" or the reverse only through
    // Public_TriggerArchivingOfBank, which the "Archive" step calls. It has to be configured
    // before the table is filled.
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
        // A new disk for each operation sets both counters to 0, so a failure can be blamed on the
        // operation named in the message.
        SmWatchedDisk disk(db->GetMainLock());
        operation.run();
        // Without this, an operation that no longer touched the disk would pass although nothing
        // had been watched.
        EXPECT_GT(disk.free, 0) << operation.name;
        EXPECT_EQ(disk.blocked, 0) << operation.name;
    }
}

TEST_P(Engine, ABankArrivesWithoutTheMainLock) {
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "a", 0, 3);
    db.Stop();
    // The repair file marks "Door" as a table that needs repair. Together with the missing cache
    // file and catalogue, it makes the arrival of the bank do its slowest work: examining folders,
    // repairing a table and storing settings.
    WriteText(db.GetPath("a") + "/Door/" + RepairFileName, "Door");
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    fs::remove_all(db.folder / "catalogue");
    db.Start({"b"});
    // "Gate" is configured while its bank is absent, so the description has to be written into the
    // bank when it arrives. That write is one of those that must not happen under the main lock.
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

// Starts the move of the bank in the middle of a split, at the first rename of the split. The move
// has to wait until the split is complete, and then it must neither fail nor miss the table.
TEST_P(Engine, MovingABankWaitsForASplit) {
    db.Record("Gate", "a", 0, 3);
    struct SmDisk : CmForwardingFiles {
        explicit SmDisk(std::function<void()> work) : move(std::move(work)) {}
        int Rename(const char* source, const char* target, unsigned flags) override {
            // Only the first rename starts the move. The renames of the move itself, and the later
            // ones of the split, find the flag set and go straight to the disk.
            if (!begun.exchange(true)) {
                moved = std::async(std::launch::async, move);
                // Continues the split only when the move is asleep on the manual clock. This makes
                // sure that the move has met the unfinished split, instead of leaving that to
                // chance.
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
        // get rethrows what the move has thrown on its own thread, so an error there fails the
        // test.
        EXPECT_NO_THROW(disk.moved.get());
    }
    EXPECT_THAT(db->Public_ListTableNames(db.GetPath("b"), SmArchives::Include), ElementsAre("Gate"));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, RefusesOneWriteInEachPeriodOnANearlyFullDisk) {
    // Free space of 999 is one below the minimum and 1000 is just enough. The refused write costs
    // record 0. The following write is let through although the space is still short, and record
    // 10 is written at the limit itself, so 1 to 10 can be read.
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

// The camera "Gate_TEMP" has the name that a split of "Gate" gives to the moved folder for a
// moment. The split has to choose a way that leaves this camera and its records alone.
TEST_P(Engine, ASplitSparesATableWithItsTemporaryName) {
    db.Record("Gate_TEMP", "a", 100, 102);
    db.Record("Gate", "a", 0, 2);
    // A name that is asked for the archive is compared without regard to case, so "gate_temp"
    // collides with the existing table and the split is refused.
    EXPECT_EQ(CodeOf<CmTableError>([&] { db.Split("Gate", "gate_temp"); }), CmTableError::CreateLocalArchive);
    const std::string archive = db.Split("Gate");
    // The split has just emptied the live table. A second one has nothing to put into an archive,
    // so it makes none and returns an empty name.
    EXPECT_EQ(db.Split("Gate"), "");
    EXPECT_THAT(FailureOf([&] { db.Split(archive); }), HasSubstr("already an archive"));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate_TEMP"), Numbers(100, 102));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
}

TEST_P(Engine, BufferedRecordsThatASplitTookAreCommittedOrClearedInTheArchive) {
    // The clock stands at record 6 and the buffer keeps 60 seconds, so no record of this test
    // grows too old to be committed.
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(0, 3);
    db.Split("Gate");
    recorder.Write(3, 6);
    // None of the records is committed yet, neither those in the archive nor those in the live
    // table, so a reader must not see them.
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
    // The commit reaches back to record 0, which a split has already put into the archive. It must
    // therefore commit in the buffered archives as well as in the live table.
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));

    db.Split("Gate");
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(6, 8);
    // Records 6 and 7 were written after buffering had begun again, so this archive holds nothing
    // that is committed.
    const std::string onlyBuffered = db.Split("Gate");
    ASSERT_TRUE(Exists(onlyBuffered));
    db.ConfigureTable("Gate", "<prebuffer_mode>disabled</prebuffer_mode>");
    // Switching the buffer off clears what waits for an event. That leaves the archive empty, so
    // it has to disappear rather than stay as a table without records.
    EXPECT_FALSE(Exists(onlyBuffered));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
}

TEST_P(Engine, TheMapKnowsTheSignatureOfRecordsThatWereCommittedInTheArchive) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    // The signing starts before the buffering, so the archive has both kinds of records: 0 and 1
    // are committed when they arrive, and 2 and 3 only after the split.
    db->Public_SignTable("Gate", SmSignTable::Yes);
    recorder.Write(0, 2);
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(2, 4);
    db.Split("Gate");
    recorder.Write(4, 6);
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    CmArchiveMap::CmSlices ranges;
    db.archiveMap.GetArchiveTimeRangesOfColumn("Gate", SignatureColumnName, ranges);
    // The map has to learn of the signature that the later commit has added. With the state of the
    // split alone, its range would end before record 4 begins.
    EXPECT_THAT(ranges, ElementsAre(NmTimeStamp::CmTimeSlice(TimeOfRecord(0), TimeOfRecord(4))));

    const CmTablePtr archive = db->Public_OpenTable(db.archiveMap.GetArchivesOfTable("Gate").front());
    // Signatures form a chain: each one starts from the hash in which the one before has ended,
    // and the first starts from this text. A signature that was lost or written twice breaks the
    // chain.
    std::string link = "InitialHash";
    {
        const CmScopedColumn column(*archive, archive->OpenTableColumn(SignatureColumnName));
        const CmScopedReadCursor cursor(*column, SmVisibility::Committed);
        for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) {
            CmRecord record;
            cursor->GetRecord(record);
            CmSignature signature;
            signature.DeserializeFromRecord(&record);
            // exchange returns the old link for this comparison and stores the hash of the current
            // signature for the next round.
            EXPECT_EQ(signature.GetInitialHash(), std::exchange(link, signature.GetHashOfHashes()));
        }
    }
    db->Public_CloseTable(archive);
}

TEST_P(Engine, SignsWhatIsLeftOfARecordingThatPauses) {
    CmManualClock clock;
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    db->Public_SignTable("Gate", SmSignTable::Yes);
    recorder.Write(0, 2);
    // The first check finds two records that are not covered by a signature yet, and leaves them
    // because more may follow soon. After a pause of 30 seconds the next check signs them, so the
    // end of a recording does not stay unsigned.
    db->CheckDiskUsage();
    EXPECT_THAT(recorder.GetTable().GetPendingHashLists(), SizeIs(2));
    clock.Advance(CmTimeSpan::FromSeconds(30));
    db->CheckDiskUsage();
    EXPECT_THAT(recorder.GetTable().GetPendingHashLists(), IsEmpty());
}

// One archive has committed and buffered records, the other has buffered ones only. When both are
// too old for a commit, the first must keep records 0 and 1, and the second must be deleted as a
// whole.
TEST_P(Engine, AnArchiveOfBufferedRecordsGoesWhenTheyAreTooOldToCommit) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    db.ConfigureTable(
        "Gate", "<prebuffer_mode>disk</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(0, 2);
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(2, 4);
    const std::string partlyBuffered = db.Split("Gate");
    recorder.Write(4, 6);
    const std::string onlyBuffered = db.Split("Gate");
    recorder.Write(6, 11);
    EXPECT_THAT(db.archiveMap.GetBufferedArchives("Gate"), SizeIs(2));

    // At 100 seconds, a buffer of 60 seconds reaches back to 40. Records 2 to 10 lie before that,
    // so the next write may give them up.
    clock.SetWallTime(TimeOfRecord(100));
    recorder.Write(99, 100);
    recorder.Close();
    EXPECT_THAT(db.archiveMap.GetBufferedArchives("Gate"), IsEmpty());
    EXPECT_THAT(Archives(), ElementsAre(partlyBuffered));
    EXPECT_FALSE(Exists(onlyBuffered));
    // Record 99 is not seen, because it was still waiting for an event when the recorder closed.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
}

TEST_P(Engine, AnEventReachesBackBeyondASplitAlsoIfTheCameraIsBehind) {
    CmManualClock clock;
    // The camera is 100 seconds behind the server. Judged by the server's clock, record 0 would be
    // older than the 60 seconds to keep, and the archive would be gone before the event. The age
    // has to be judged by what has arrived.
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

TEST_P(Engine, SettingsThatCannotBeStoredNowAreStoredLater) {
    db.Record("Gate", "a", 0, 2);
    db.Stop();
    // Configuring a table in a read-only bank succeeds, although the bank's files stay as they
    // are. The engine keeps the description in memory.
    StartFromDocument({"a"}, /*lastIsReadOnly=*/true);
    db.ConfigureTable("Gate", "<description>Main gate</description>");
    db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Keep);
    // The bank returns writable, because Describe does not ask for read-only. The description must
    // now be taken from what the engine remembers, not from the older settings in the bank.
    db->Public_AddBank(db.Describe("a"));
    EXPECT_EQ(db->Public_GetConfigurationOfTable("Gate").description, "Main gate");
}

TEST_P(Engine, SplitsAMonitoredTableThatHasStoppedRecording) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(3));
    // Limit and interval are both 60 seconds, so the three moments below can tell apart a table
    // that is not old enough from a check that is not due.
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
        // Moves the clock to the wanted second: by 60 from 3 to 63, then by 59, then by 1. The
        // check at 63 sees records that end at 3 and are exactly 60 old. The next one is due at 63
        // + 60 = 123.
        clock.Advance(TimeOfRecord(now) - CmTimeStamp(NmTimeStamp::SmStampKind::Now));
        db->CheckDiskUsage();
        EXPECT_THAT(Archives(), SizeIs(now == 123 ? 1 : 0)) << now;
    }
    // "Door" is just as old but is not configured to be monitored, so it keeps its records in the
    // live table.
    EXPECT_THAT(Archives("Door"), IsEmpty());
}

// Interrupts the deletion of a bank at more and more late operations of the disk, until one
// deletion runs through. After each interruption, a normal start and a second deletion must remove
// the folder.
TEST_P(Engine, ABankCanBeDeletedAgainWhereverAKillHasInterruptedIt) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int killAt = 1, done = 0; !done; killAt += 2) {
        SCOPED_TRACE(killAt);
        Restart();
        db->Public_SetStickers({});
        for (const char* const name : {"Gate", "Door"}) db.Record(name, "a", 0, 3);
        {
            // From the chosen operation on, everything fails, as if the process had died there.
            // The stop is within the same scope, so it cannot tidy up what the deletion has left
            // behind.
            CmFaultyFiles files(killAt, CmFaultyFiles::SmFault::AllAfter);
            Attempt([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); });
            db.Stop();
            done = !files.HasStruck();
        }
        db.Start({"a"});
        db->Public_SetStickers({});
        db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete);
        EXPECT_FALSE(fs::exists(db.GetPath("a")));
    }
}

TEST_P(Engine, RangesAndDataFilesIncludeTheArchives) {
    using CmSlice = NmTimeStamp::CmTimeSlice;
    const auto slice = [](int begin, int end) { return CmSlice(TimeOfRecord(begin), TimeOfRecord(end)); };
    // Each call opens a new recorder, and the recordings are seconds apart. The result is three
    // archives and a live table, with the ranges 0 to 3, 10 to 13, 20 to 23 and 30 to 33.
    for (const int begin : {0, 10, 20, 30}) db.Record("Gate", "a", begin, begin + 3);
    const CmTablePtr table = db->Public_OpenTable("Gate");
    std::vector<CmSlice> ranges, inner;
    // An empty column name and the media column have to give the same ranges here, because
    // pictures are what was recorded.
    for (const char* const column : {"", static_cast<const char*>(MediaColumnName)}) {
        EXPECT_TRUE(db->Public_GetTimeRangesOfColumn(*table, column, SmRangeSource::Columns, ranges));
        EXPECT_THAT(ranges, ElementsAre(slice(0, 3), slice(10, 13), slice(20, 23), slice(30, 33)));
        // The range begins within the second recording and ends at 15, in a gap. The recording on
        // the other side of the gap belongs to the answer, so 20 to 23 is returned too. The result
        // is false because the live table's range is not among them.
        EXPECT_FALSE(
            db->Public_GetTimeRangesOfColumnInTimeRange(*table, column, SmRangeSource::Columns, slice(11, 15), ranges));
        EXPECT_THAT(ranges, ElementsAre(slice(10, 13), slice(20, 23)));
    }
    EXPECT_TRUE(db->Public_GetTimeRangesOfColumnExt(*table, MediaColumnName, ranges, inner));
    // The inner range goes from the end of the first record to the beginning of the last one. A
    // recording from 0 to 3 has records at 0, 1 and 2, so its inner range is 1 to 2.
    EXPECT_THAT(inner, ElementsAre(slice(1, 2), slice(11, 12), slice(21, 22), slice(31, 32)));

    std::set<std::string> tables;
    // The range from 21 to 31 touches the third archive and the live table. The first part of a
    // folder's path below the bank is the name of its table, so the set shows whose files were
    // listed.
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
    // The third recording in time of arrival is 30 to 35, and the one from 20 to 50 comes after it
    // and covers it. The expected ranges are nevertheless listed by their begin.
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
            // The function returns true exactly if the answer includes the last range, that of the
            // live table. Callers can tell from false that more recordings follow.
            EXPECT_EQ(found, expected.back() == recorded.back());
        }
    std::vector<CmSlice> ranges;
    // A column without records gives no ranges at all. It does not fall back on the ranges of the
    // pictures.
    EXPECT_FALSE(db->Public_GetTimeRangesOfColumnInTimeRange(*table, MotionLevelGridColumnName, SmRangeSource::Columns,
                                                             slice(0, 70), ranges));
    EXPECT_THAT(ranges, IsEmpty());
    db->Public_CloseTable(table);
}

// --- Creating, changing and deleting tables ---

TEST_P(Engine, RefusesANewTableBeforeItWritesAnything) {
    db.Record("Gate", "a", 0, 2);
    // Puts a folder into the bank behind the engine's back. The engine does not know "Foreign",
    // but it must not create a table over the files in it.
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
    for (const auto& c : cases)
        EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_CreateTable(c.request); }), c.code) << c.why;
    // The plain creation opens an existing table, as the next test shows. The exclusive one has to
    // refuse it, even in the same bank.
    EXPECT_EQ(CodeOf<CmTableError>([&] {
                  db->Public_CreateTableExclusively({"Gate", db.GetPath("a")});
              }),
              CmTableError::AlreadyExists);
    Restart();
    EXPECT_EQ(db.Read("Foreign"), Numbers(0, 2)) << "A folder that the cache file lacks is examined.";
}

TEST_P(Engine, OpeningAnExistingTableUpdatesItsDescriptionAndColumns) {
    db->Public_CloseTable(db->Public_CreateTable({"Gate", db.GetPath("a"), "old"}));
    // The second creation finds the existing table without regard to case. It takes over the new
    // description and adds the standard columns, but the name keeps its first spelling.
    db->Public_CloseTable(db->Public_CreateTable({"gate", db.GetPath("a"), "new", "", SmColumnSet::Standard}));
    CmTablePtr table = db->Public_OpenTable("Gate");
    db->Public_CreateTableColumn(*table, SignatureColumnName, SmCreateColumn::Exclusively);
    db->Public_SetMetaDataOfTable(*table, "site", "north");
    // An entry without a key could not be found again, so it is refused instead of being stored.
    EXPECT_THROW(db->Public_SetMetaDataOfTable(*table, "", "lost"), CmError);
    db->Public_CloseTable(std::exchange(table, nullptr));
    // Without the cache file, description, metadata and columns have to come from the table's own
    // files. This shows that the changes were stored and not just kept in memory.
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
    // An empty password stays empty, which leaves the table without a key.
    EXPECT_EQ(AdjustPasswordToKeyLength("", Aes), "");
    // Too short a password is filled up with its own first character: "xyz" gets five more x to
    // reach the 8 bytes of a DES key.
    EXPECT_EQ(AdjustPasswordToKeyLength("xyz", Des), "xyzxxxxx");
    // Characters beyond the eighth are combined with those at the start by exclusive or. 'a' with
    // 'A' gives 0x20, a space. 'b' with 'b' gives 0, which is replaced by 1, so that no zero byte
    // ends the key early.
    EXPECT_EQ(AdjustPasswordToKeyLength("abcdefghAb", Des), " \1cdefgh");
    EXPECT_EQ(AdjustPasswordToKeyLength("0123456789abcdef", Aes), "0123456789abcdef");
    // 16 bytes are a complete AES key and stay as they are. With 17, the next length used is 32,
    // so 15 copies of the first character '0' are added.
    EXPECT_EQ(AdjustPasswordToKeyLength("0123456789abcdefg", Aes), "0123456789abcdefg" + std::string(15, '0'));
}

TEST_P(Engine, ChangesTheKeyWhileACursorWrites) {
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 2);
        // A new key cannot apply to records that are already stored. The table is split, and the
        // result is the name of the archive that keeps the old state.
        EXPECT_NE(db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0}), "");
        recorder.Write(2, 4);
        // The same key again changes nothing, so there is no split and the name is empty.
        EXPECT_EQ(db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0}), "");
        // An empty request switches the encryption off. The archive that this split returns holds
        // records 2 and 3, the only ones written with the key.
        const std::string encrypted = db->Public_EncryptTable("Gate", {});
        recorder.Write(4, 6);
        const std::string block = ReadText(db.GetPath("a") + "/" + encrypted + "/" + MediaColumnName + "/block0.blk");
        // The payloads of the test records have the word "record" in them. The block file must not
        // be empty, or the absence of the word would prove nothing.
        EXPECT_THAT(block, testing::AllOf(Not(IsEmpty()), Not(HasSubstr("record"))));
        if (GetParam() == SmCatalogue::SQLite) {
            CmProgram sqlite({"sqlite3", "-readonly", db.configuration.tableDatabase.path + "/a.sqlite3",
                              "SELECT Name, State FROM Tables"});
            // Looks into the catalogue with another program, because the engine's own answers
            // could come from its memory. The live table is listed with a different state than its
            // two archives.
            EXPECT_EQ(sqlite.ReadAll(), "Gate|2\n" + Archives().front() + "|0\n" + encrypted + "|0\n");
        }
    }
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
}

TEST_P(Engine, MovesALiveTableAndLeavesItsRecordsBehind) {
    Restart();  // A new bank also counts its sync key.
    db.Record("Gate", "a", 0, 3);
    // The move creates an empty live table in "b" and turns the one in "a" into an archive.
    // Recording goes on in "b" under the same name, and readers see one series across both banks.
    db->Public_MoveTableToOtherBank("Gate", db.GetPath("b"), {"short", encryption_algorithm_t::Aes, 0},
                                    SmSignTable::Yes);
    db.Record("Gate", "b", 3, 5);
    // An archive belongs to its live table and cannot be moved as a camera.
    EXPECT_EQ(CodeOf<CmTableError>(
                  [&] { db->Public_MoveTableToOtherBank(Archives().front(), db.GetPath("b"), {}, SmSignTable::No); }),
              CmTableError::Move);
    ExpectCountedAsOnTheDisk("a");
    ExpectCountedAsOnTheDisk("b");
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    const std::list<SmTableDiskUsage> usage = db->Public_GetDiskUsageOfTable("Gate");
    ASSERT_THAT(usage, SizeIs(2));
    // The bank of the live table comes first, although the older records are in the other one.
    EXPECT_EQ(usage.front().bankPath, db.GetPath("b"));

    // The archive in "a" is not selected by these flags. Deleting the live table would leave it
    // without a camera, so the whole deletion is refused.
    EXPECT_THAT(
        FailureOf([&] { db->Public_DeleteTable("Gate", SmSelectTables::Table | SmSelectTables::ArchivesInSameBank); }),
        HasSubstr("would orphan the live table Gate"));
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
    // After the deletion, the count has to return to what is left on the disk, without remains of
    // the archive.
    ExpectCountedAsOnTheDisk("a");
}

TEST_P(Engine, HandsATableAndItsArchivesToAnother) {
    db.Record("Old", "a", 0, 2);
    db.Record("Old", "a", 2, 4);
    db.Record("Gate", "b", 4, 5);
    db.Record("Gate", "b", 5, 6);
    // The target must be a live table other than the source. An empty name, the same name in other
    // case, an archive of the source and an archive of the target are all refused.
    for (const std::string& other :
         {std::string(), std::string("OLD"), Archives("Old").front(), Archives("Gate").front()})
        EXPECT_THROW(db->Public_MakeTableArchiveOfOtherTable("Old", other), CmDatabaseError);
    db->Public_MakeTableArchiveOfOtherTable("Old", "Gate");
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    // The new "Old" has nothing to do with the tables that were handed over. After a start without
    // the cache file, the archives must still be assigned by their settings and not by the
    // beginning of their folder names.
    db.Record("Old", "b", 6, 7);  // Another camera has got its name.
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
    EXPECT_THAT(db.Read("Old"), ElementsAre(6));
}

// Two threads compete: one hands the table over, the other keeps recording into it. The recorder
// must get an error instead of writing into an archive, and the records that were accepted must
// all be found under the new camera.
TEST_P(Engine, ARecorderLearnsThatItsTableWasHandedOver) {
    CmTestRecorder recorder(*db, "Old", db.GetPath("a"));
    recorder.Write(0, 2);
    int next = 2;
    std::atomic<bool> isDone = false;
    const auto handOver = std::async(std::launch::async, [&] {
        // It is refused while the recorder splits its table.
        while (!Attempt([&] { db->Public_MakeTableArchiveOfOtherTable("Old", "Gate"); })) std::this_thread::yield();
        isDone = true;
    });
    const auto recordUntilDone = [&] {
        for (bool isLast = false; !isLast; ++next) {
            // The flag is read before the write. If it is set, this write certainly comes after
            // the hand-over, so it has to throw. Reading it afterwards could end the loop without
            // such a write.
            isLast = isDone;
            recorder.Write(next, next + 1);
            std::this_thread::yield();
        }
    };
    EXPECT_THROW(recordUntilDone(), CmError);
    handOver.wait();
    // A write that throws leaves the loop before next is raised, so next is the number of the
    // refused record. Recording it in "Gate" has to close the series without a gap or a duplicate.
    db.Record("Gate", "a", next, next + 1);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, next + 1));
    db.Record("Old", "a", next, next + 1);
    EXPECT_THAT(db.Read("Old"), ElementsAre(next));
}

// The settings belong to the camera and not to the table that holds them at the moment. They have
// to survive the loss of its bank and a hand-over of its table, and they end with the deletion of
// the camera.
TEST_P(Engine, ACameraKeepsItsSettingsUntilItIsDeleted) {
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
    db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Keep);
    const std::tuple wanted(encryption_algorithm_t::Aes, signing_algorithm_t::Sha2, pre_buffer_mode_t::Memory,
                            CmTimeSpan::FromSeconds(5));
    EXPECT_EQ(getSettings(), wanted);
    {
        // The recorder gives "Gate" a live table that can be handed to "Door". The settings must
        // stay with the name "Gate" and not leave with the table.
        const CmTestRecorder recorder(*db, "Gate", db.GetPath("b"));
        db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    }
    EXPECT_EQ(getSettings(), wanted);
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_EQ(getSettings(), standard);
}

TEST_P(Engine, ATableThatIsHandedOverStaysBesideOneOfTheSameMoment) {
    // The manual clock stands still, so both tables get the same time. The archives that are made
    // from them would get the same name without a measure against it.
    CmManualClock clock;
    for (const char* const name : {"Gate", "Gate small"}) db.Record(name, "a", 0, 2);
    db->Public_MakeTableArchiveOfOtherTable("Gate small", "Gate");
    db.Split("Gate");
    // Both tables have records 0 and 1. Reading them twice shows that neither archive has replaced
    // the other.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 0, 1));
}

TEST_P(Engine, SignsACameraThatSomebodyPlays) {
    db.columns = SmColumnSet::Standard;
    db.Record("Gate", "a", 0, 2);
    const CmTablePtr played = db->Public_OpenTable("Gate");
    // The cursor and the open table keep the table in use while the signing is switched on, so the
    // signing has to start without waiting for the reader.
    const auto cursor = db->Public_OpenArchiveTableReadCursor(*played);
    db->Public_SignTable("Gate", SmSignTable::Yes);
    db.Record("Gate", "a", 2, 4);
    db->Public_CloseTableReadCursor(*played, cursor);
    db->Public_CloseTable(played);  // That signs the last records.
    const CmScopedTableOpen open(*played);
    EXPECT_TRUE(played->FindRange(SignatureColumnName, SmRangeSource::Columns));
}

// "Empty" has an empty live table and an archive, and "Old" has records in its live table. Each
// change has to be refused before it takes effect, since it could not be stored and would be gone
// after the next start.
TEST_P(Engine, RefusesChangesThatAReadOnlyBankCannotKeep) {
    for (const char* const name : {"Empty", "Old"}) db.Record(name, "a", 0, 2);
    db.Split("Empty");
    db.Record("Gate", "b", 2, 4);
    // "b" stays writable, so "Gate" is a valid target for the hand-over. The refusal is due to the
    // bank of "Old".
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

TEST_P(Engine, CommitsBufferedRecordsThatWereHandedToAnotherTable) {
    CmManualClock clock;
    clock.SetWallTime(TimeOfRecord(6));
    for (const char* const name : {"Old", "Gate"})
        db.ConfigureTable(name,
                          "<prebuffer_mode>disk</prebuffer_mode>"
                          "<buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
    {
        CmTestRecorder recorder(*db, "Old", db.GetPath("a"));
        // Records 0 to 2 wait for an event and are put into an archive by the split. They are
        // therefore neither visible nor in the live table when "Old" is handed over.
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        recorder.Write(0, 3);
        db.Split("Old");
    }
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(3, 5);
    db->Public_MakeTableArchiveOfOtherTable("Old", "Gate");
    // The buffered archive now belongs to "Gate". A commit looks it up under the name of the
    // recorder's table, so it must not stay listed under "Old".
    EXPECT_THAT(db.archiveMap.GetBufferedArchives("Old"), IsEmpty());
    EXPECT_EQ(db.Read("Gate"), Numbers(3, 5));
    db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

// Three cameras disagree about the time: "Slow" counts one second in ten minutes, "Right" is
// correct, and "Fast" is days ahead. Both the splits and the order of deletion have to follow the
// time of arrival at the server.
TEST_P(Engine, ACamerasClockDecidesNeitherWhenItsTableIsSplitNorWhoseRecordsGoFirst) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    Restart();
    {
        CmTestRecorder slow(*db, "Slow", db.GetPath("a")), right(*db, "Right", db.GetPath("a"));
        for (int minutes = 0; minutes < 200; minutes += 10) {
            slow.Write(minutes / 10, minutes / 10 + 1);  // A second for each ten minutes.
            // One second between the two cameras gives their tables different times of arrival.
            // Without it, the expected order of "Slow" and "Right" would not be defined.
            clock.Advance(CmTimeSpan::FromSeconds(1));
            right.Write(minutes * 60, minutes * 60 + 1);
            clock.Advance(CmTimeSpan::FromMinutes(10));
        }
    }
    db.Record("Fast", "a", 1'000'000, 1'000'001);
    db.Split("Fast");

    // Asks for far more space than is used, so the answer lists the archives of the bank in the
    // order in which they would be deleted. The bank is looked up anew in each call, because a
    // restart replaces it.
    const auto getOrder = [&] {
        const CmTablePtr table = db->Public_OpenTable("Slow");
        const ImStorageBank* const bank = table->GetStorageBank();
        db->Public_CloseTable(table);
        std::vector<std::string> order;
        for (const SmArchiveTableInfo& each : db.archiveMap.GetArchivesToFreeSpace(bank, 1 << 30, {}, nullptr)) {
            order.push_back(each.archiveSource);
        }
        return order;
    };
    // The recording runs for 200 minutes with a limit of 60, which gives each of the two cameras
    // three tables. By its own clock, "Slow" would cover just 20 seconds and would not be split at
    // all.
    const auto inTheOrderOfTheirArrival = ElementsAre("Slow", "Right", "Slow", "Right", "Slow", "Right", "Fast");
    EXPECT_THAT(getOrder(), inTheOrderOfTheirArrival);
    Restart();
    EXPECT_THAT(getOrder(), inTheOrderOfTheirArrival);
    RestartWithoutCache();
    EXPECT_THAT(getOrder(), inTheOrderOfTheirArrival);
}

TEST_P(Engine, NoTableCoversMuchMoreTimeThanTheLimit) {
    constexpr int day = 86'400;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    // The mode of the buffer also serves as the name of the table, so the three rounds do not
    // disturb each other.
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
        // The archives are the groups at -9999, 9, 8, 10 and 12 days, which makes five.
        EXPECT_EQ(Archives(mode).size(), 5u);
        // 18 records are sent: four times 3, then 3 while the recorder waits for an event, and 3
        // after it. Without a buffer, those that arrive during the wait are not kept, so 15 are
        // left.
        EXPECT_EQ(db.Read(mode).size(), mode == std::string("disabled") ? 15u : 18u);
    }
}

TEST_P(Engine, WhateverTimesARecorderSendsItsRecordsAreDeletedForTheirAge) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(60);
    Restart();
    // The limit is 60 minutes, and the times in the records are far away from the server's clock
    // on either side. If they decided, "Early" would be deleted at once and "Late" not for ages.
    db.Configure("a", "<max_minutes>60</max_minutes>");
    for (const std::int64_t time : {std::int64_t{-1}, 1833029933770955}) {  // Before 1970, and the last possible one.
        static const std::string column = MediaColumnName;
        CmTestRecorder recorder(*db, time < 0 ? "Early" : "Late", db.GetPath("a"));
        CmRecord record(SmRecordData{CmTimeStamp(time), CmTimeStamp(time), 0, 1, "x"});
        const SmRecordToWrite toWrite{&record};
        recorder.Write({&column, 1}, {&toWrite, 1});
        // The recording time comes from the server's clock, which stands shortly after 0. It must
        // be near that for both cameras, whatever the records say.
        EXPECT_LT(recorder.GetTable().GetRecordingTime() - TimeOfRecord(0), CmTimeSpan::FromMinutes(1));
        EXPECT_GE(recorder.GetTable().GetRecordingTime(), TimeOfRecord(0));
        recorder.Write(0, 3);
        db.Split(recorder.GetTable().GetName());
    }
    for (int hour = 0; hour < 4; ++hour) {
        db->CheckDiskUsage();
        db.RunTasks();
        clock.Advance(CmTimeSpan::FromMinutes(60));
    }
    // After the checks at 0, 1, 2 and 3 hours, both archives have passed the limit. The empty live
    // tables stay, as they belong to cameras that still exist.
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Early", "Late"));
}

// The pictures continue in the live table, and the motion with them.
TEST_P(Engine, TakesTheFirstMotionAfterAClockWasCorrected) {
    static const std::string columns[] = {MediaColumnName, MotionColumnName};
    // Writes a picture and the beginning of motion in one batch, as a camera does. The motion has
    // no length and no payload, just its state.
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
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    record(recorder, 7);
    // The clock went back from 10 to 7 between the two tables. The new table must accept motion at
    // 7, although the one before it has motion at 10.
    EXPECT_EQ(recorder.GetTable().FindOuterRecords(MotionColumnName).firstRecord.GetBegin(), TimeOfRecord(7));
}

// A recorder waits 30 hours for an event and keeps replacing its buffer. The table is then much
// older than the limit of 60 minutes, but the event has just happened and must be kept for its own
// 60 minutes.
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
            for (int second = 0; second <= 30 * hour; second += 40) {
                // Sets the clock to the begin of the record and then moves it on by one second, to
                // its end. The record is thus complete when it arrives.
                clock.SetWallTime(TimeOfRecord(second));
                clock.Advance(CmTimeSpan::FromSeconds(1));
                recorder.Write(second, second + 1);
            }
            // Records come every 40 seconds and the last one is at 30 hours. The commit reaches
            // back 40 seconds, so it takes exactly the last two.
            db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(30 * hour - 40));
        }
        db.Split(mode);
        const auto readAfterTheCheck = [&](int second) {
            clock.SetWallTime(TimeOfRecord(second));
            db->CheckDiskUsage();
            db.RunTasks();
            return db.Read(mode);
        };
        // 50 minutes after the event it is within the limit. At 32 hours and one minute it has
        // passed it, also if the table was completed some time after the event.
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
        // The player keeps the table open while the recorders come and go. The waiting for an
        // event must end with its recorder, although the table itself is not closed.
        const CmTablePtr played = db->Public_OpenTableToPlay(mode);
        {
            CmTestRecorder recorder(*db, mode, db.GetPath("a"));
            db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
            recorder.Write(2, 4);
        }
        db.Record(mode, "a", 4, 6);
        // Records 2 and 3 waited for an event that did not come, so they stay out. Records 4 and 5
        // come from a recorder that has not asked for buffering and are visible at once.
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
        recorder.Close();
        CmTestRecorder again(*db, mode, db.GetPath("a"));
        again.Write(4, 6);
        // The commit reaches back to 0, but what the first recorder has buffered ended with it. If
        // 2 and 3 were found here, they would be mixed into an event to which they do not belong.
        db->Public_CommitRecordsOfTable(again.GetTable(), TimeOfRecord(0));
        EXPECT_THAT(db.Read(mode), ElementsAre(4, 5));
    }
}

// Writes the state of motion alone, and returns the periods that are played. Times are in seconds.
class CmMotion {
public:
    using CmPeriods = std::vector<std::pair<int, int>>;

    // Motion is stored as a change of state, so the record begins and ends at the same moment and
    // has no payload. The engine joins a beginning and an end to one period, which Read returns.
    static void Set(CmTestRecorder& recorder, int time, bool on) {
        const std::string column = MotionColumnName;
        CmRecord record(SmRecordData{TimeOfRecord(time), TimeOfRecord(time), 0, 0, nullptr});
        const SmRecordToWrite toWrite{&record, on};
        recorder.Write({&column, 1}, {&toWrite, 1});
    }
    // The cursor goes through the archives as well as the live table, so one list shows periods
    // from before and after a split. Another column with periods can be read by its name.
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
        database.Public_CloseTableReadCursor(*table, cursor);
        database.Public_CloseTable(table);
        return periods;
    }
};

// The first attempt can fail after it has committed the pictures. The second one finds nothing to commit then.
TEST_P(Engine, AnEventIsInItsSequenceWhicheverWriteFails) {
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
        CmFaultyFiles files(failAt);
        const std::string failure =
            FailureOf([&] { db->Public_CommitRecordsOfTable(recorder.GetTable(), TimeOfRecord(0)); });
        done = !files.HasStruck();
        files.FailAt(CmFaultyFiles::Never);
        if (failure.empty()) {
            EXPECT_THAT(CmMotion::Read(*db, name, CommitSequenceColumnName), ElementsAre(std::pair(0, 3)));
        }
    }
}

// A recorder only tells when motion begins and ends. What it can still write belongs to the motion.
TEST_P(Engine, MotionGoesOnAfterASplitWhicheverWriteFails) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    // Lets the first operation of the split fail, then the second, and so on, until a split runs
    // through without a failure. The name changes with each round, so no round inherits a
    // half-done split.
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const std::string name = "Gate" + std::to_string(failAt);
        CmTestRecorder recorder(*db, name, db.GetPath("a"));
        CmMotion::Set(recorder, 0, true);
        recorder.Write(0, 3);
        CmFaultyFiles files(failAt);
        (void)NmError::Attempt([&] { db.Split(name); });
        done = !files.HasStruck();
        // The disk works again from here on. What follows tests the state that the failure has
        // left, not the failure itself.
        files.FailAt(CmFaultyFiles::Never);
        (void)CmMotion::Read(*db, name);  // It repairs the columns.
        if (NmError::Attempt([&] { recorder.Write(3, 4); })) {
            // The recorder does not repeat that motion is on. If its next record is accepted, the
            // last period has to reach the end of that record at 4, whether the split has
            // succeeded or not.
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
        std::optional<CmTestRecorder> recorder(std::in_place, *db, name, db.GetPath("a"));
        CmMotion::Set(*recorder, 0, true);
        recorder->Write(0, 4);
        CmFaultyFiles files(failAt);
        const bool isEnded = NmError::Attempt([&] { CmMotion::Set(*recorder, 3, false); });
        done = !files.HasStruck();
        files.FailAt(CmFaultyFiles::Never);
        // A round in which the end of the motion was stored has nothing to show. The interesting
        // ones are those where the recorder was told of an error.
        if (isEnded) continue;
        recorder.emplace(*db, name, db.GetPath("a"));
        CmMotion::Set(*recorder, 3, true);
        recorder->Write(3, 5);
        // The first motion may have any end, but the one that is sent again at 3 has to be a
        // period of its own. It reaches to 5, the end of the last record.
        EXPECT_EQ(CmMotion::Read(*db, name).back(), std::pair(3, 5));
    }
}

TEST_P(Engine, KeepsWhatIsRecordedWithoutMedia) {
    constexpr int day = 86'400;
    CmMotion::CmPeriods expected;
    const auto record = [&](int begin) {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        // Two periods are close together, and the third is two days later, which is far more than
        // one table may cover. Tables have to be split and kept although not a single picture is
        // in them.
        for (const int time : {begin, begin + 100, begin + 2 * day}) {
            CmMotion::Set(recorder, time, true);
            CmMotion::Set(recorder, time + 10, false);
        }
    };
    const auto expect = [&](int begin) {
        // The expected list grows with each call, so the later checks also prove that the earlier
        // recordings have not been lost.
        for (const int time : {begin, begin + 100, begin + 2 * day}) expected.emplace_back(time, time + 10);
        EXPECT_EQ(CmMotion::Read(*db, "Gate"), expected);
    };
    for (const int begin : {0, 3 * day}) {
        record(begin);
        expect(begin);
    }
    db.Stop();
    // SIGKILL cannot be handled, so the work runs in a process of its own and ends without any
    // tidying up. The database here is stopped first and starts afterwards on what the other
    // process has left.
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
        // The motion began in the archive and ends in the live table at 2, the moment of the
        // split. It has to be one period from 0 to 2.
        CmMotion::Set(recorder, 2, false);  // At the moment of the split.
        recorder.Write(2, 4);
        CmMotion::Set(recorder, 3, true);
        // Pictures end at 4 and go on nine days later while motion is on. The period must not
        // cover the nine days: it ends at 4, and a new one begins at 9 days and lasts until the
        // recorder ends it one second later.
        recorder.Write(9 * day, 9 * day + 2);  // The clock was corrected.
        CmMotion::Set(recorder, 9 * day + 1, false);
        recorder.Write(9 * day + 2, 9 * day + 4);
        CmMotion::Set(recorder, 9 * day + 3, true);
        db.Split("Gate");
        CmMotion::Set(recorder, 9 * day + 4, false);
    }
    // The rest of the last motion must not keep out that of an earlier time.
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    recorder.Write(9 * day + 1, 9 * day + 3);
    CmMotion::Set(recorder, 9 * day + 1, true);
    CmMotion::Set(recorder, 9 * day + 2, false);
    // The last period is earlier than the one before it, because the second recorder began again
    // at 9 days and 1 second. The list follows the order of recording and not that of the times.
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
    record("b", 0);
    StartFromDocument({"a"});
    db.Record("Gate", "a", 100, 102);
    // Both banks now bring a live table "Gate". The one in "b" has motion but no pictures, and it
    // has to become an archive instead of being dropped as an empty duplicate.
    StartFromDocument({"a", "b"});
    EXPECT_EQ(CmMotion::Read(*db, "Gate"), (CmMotion::CmPeriods{{0, 10}}));
    ASSERT_THAT(Archives(), SizeIs(1));

    db.Configure("b", db.LinkTo("a"));
    db->Public_TriggerArchivingOfBank(db.GetPath("a"));
    db.RunTasks();
    ASSERT_THAT(Archives(), SizeIs(1));
    // The clock is not set in this test, so a fixed day in the name can come only from the
    // recorded times. They have to be found in the motion, as there are no pictures.
    EXPECT_THAT(Archives().front(), HasSubstr("Gate_ARCHIVE_2023-11-14"));
    EXPECT_EQ(CmMotion::Read(*db, "Gate"), (CmMotion::CmPeriods{{0, 10}}));
}

TEST_P(Engine, MotionThatHasJustBegunSurvivesAKill) {
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        // The motion has a beginning but no end and no picture after it when the process dies. The
        // beginning must already be on its way to the disk, or the event would leave no trace.
        CmMotion::Set(recorder, 0, true);
        ::raise(SIGKILL);
    }));
    db.Start({"a"});
    EXPECT_THAT(CmMotion::Read(*db, "Gate"), SizeIs(1));
}

TEST_P(Engine, ANewKeyKeepsRecordsReadableThatHaveNoPictures) {
    static const std::string column = MotionLevelGridColumnName;
    const std::string payload = PayloadOfRecord(0);
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        db->Public_CreateTableColumn(recorder.GetTable(), column, SmCreateColumn::OrOpen);
        // The only record is in a column other than that of the pictures. A check for records that
        // looks at the pictures alone would take the table for empty and change its key in place,
        // which would make this payload unreadable.
        CmRecord grid(SmRecordData{TimeOfRecord(0), TimeOfRecord(1), 0, payload.size(), payload.data()});
        const SmRecordToWrite toWrite{&grid};
        recorder.Write({&column, 1}, {&toWrite, 1});
    }
    db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
    const CmTablePtr table = db->Public_OpenTable("Gate");
    const auto cursor = db->Public_OpenArchiveTableReadCursor(*table);
    const CmColumnId id = cursor->GetColumnId(column);
    SmRecordRequest request;
    EXPECT_TRUE(cursor->MoveFirst(id));
    // A wrong key shows itself as an error when the record is fetched, not when the cursor moves
    // to it.
    EXPECT_EQ(FailureOf([&] { cursor->GetRecords({&id, 1}, {&request, 1}); }), "no error");
    if (request.record) {
        const auto read = request.record->GetPayload();
        EXPECT_EQ(std::string(read.begin(), read.end()), payload);
    }
    db->Public_CloseTableReadCursor(*table, cursor);
    db->Public_CloseTable(table);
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
        // Record 0 is committed on the first day and is put into an archive. The live table then
        // waits for an event, and its next records arrive three days later.
        recorder.Write(0, 1);
        db.Split("Gate");
        db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
        clock.SetWallTime(TimeOfRecord(3 * day));
        recorder.Write(3 * day, 3 * day + 2);
        ::raise(SIGKILL);
    }));
    db.Start({"a"});
    clock.SetWallTime(TimeOfRecord(3 * day + 600));
    // The limit is one day. Record 0 is three days old and has to go. The two last records are ten
    // minutes old and have to stay, although their table was begun shortly after record 0.
    db.Configure("a", "<max_minutes>1440</max_minutes>");
    db.RunRepairs();
    // The checks are 11 minutes apart, so the clock moves on between them and a deletion that is
    // put off at first has time to happen.
    for (int check = 0; check < 3; ++check) {
        db->CheckDiskUsage();
        db.RunTasks();
        clock.Advance(CmTimeSpan::FromMinutes(11));
    }
    EXPECT_THAT(db.Read("Gate"), ElementsAre(3 * day, 3 * day + 1));
}

// --- Stickers ---

TEST_P(Engine, NothingDeletesWhatAStickerLocks) {
    db.Record("Gate", "a", 0, 3);
    db.Record("Gate", "a", 10, 13);
    // The sticker begins at 13, the moment at which the live table's last record ends. Touching is
    // enough, so the live table is split and its records are locked in an archive.
    db->Public_CreateSticker("Gate", {"incident", TimeOfRecord(13), TimeOfRecord(20)});
    ASSERT_THAT(Archives(), SizeIs(2)) << "The sticker touches the live table's end.";
    const std::string locked = Archives().back();
    const std::uint64_t size = MeasureTable("a", locked);
    EXPECT_EQ(db->Public_GetStickerSize("Gate", "incident"), size);
    EXPECT_EQ(db->Public_GetBankDiskUsage(db.GetPath("a")).locked, size);
    const CmTablePtr open = db->Public_OpenTable(locked);
    EXPECT_THAT(db.archiveMap.GetLockedArchivesOfBank(open->GetStorageBank()), ElementsAre(locked));
    db->Public_CloseTable(open);

    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable("Gate", Everything); }), HasSubstr("would orphan"));
    // Naming the archive itself is no way round the sticker, and neither are the deletion of its
    // bank and an import over it, which are tried next.
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable(locked, Everything); }), HasSubstr(locked));
    const auto deleteBank = [&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); };
    EXPECT_THAT(FailureOf(deleteBank), HasSubstr("table '" + locked));
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_OpenTableDumpWriter(locked); }), CmTableError::OpenDumpWriter);
    // Deletes what is not locked. The first archive with records 0 to 2 goes, and the locked one
    // with 10 to 12 stays without an error.
    db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
    EXPECT_EQ(db.Read("Gate"), Numbers(10, 13));

    db.Start({"a"});
    // After this start no client has sent its stickers yet. The engine cannot know what is locked,
    // so it refuses deletions altogether.
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable(locked, Everything); }), HasSubstr("has not been initialized"));
    EXPECT_THAT(FailureOf(deleteBank), HasSubstr("has not been initialized"));
    EXPECT_THROW(db->Public_DeleteSticker("Gate", "incident"), CmDatabaseError);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DeleteStickerFailed));
    // "one" is a single moment within records 10 to 12, so it locks their archive. "two" has no
    // times yet.
    db->Public_SetStickers({{"Gate", {"one", TimeOfRecord(11), TimeOfRecord(11)}}, {"gate", {"two", {}, {}}}});
    // With these stickers in force, an empty list is refused instead of being taken as the wish to
    // unlock everything. The next line shows that the lock is still there.
    EXPECT_THROW(db->Public_SetStickers({}), CmDatabaseError);
    EXPECT_THROW(db->Public_DeleteTable(locked, Everything), CmDatabaseError);
    // The sticker moves to 14, behind the end of the records at 13. Nothing is locked then, and
    // the count of locked space has to fall back to 0.
    db->Public_UpdateSticker("Gate", {"one", TimeOfRecord(14), TimeOfRecord(15)});
    EXPECT_EQ(db->Public_GetBankDiskUsage(db.GetPath("a")).locked, 0u);
    db->Public_UpdateSticker("Gate", {"two", TimeOfRecord(0), TimeOfRecord(15)});
    // The flag overrides the sticker "two", which has just locked both the archive and its time
    // again.
    db->Public_DeleteTable("Gate", Everything | SmSelectTables::IgnoreStickers);
    EXPECT_FALSE(Exists(locked));
}

// The records arrive after the sticker, so no split has put them into an archive.
TEST_P(Engine, NothingDeletesALiveTableWithRecordsThatAStickerLocks) {
    db->Public_CreateSticker("Gate", {"incident", TimeOfRecord(11), TimeOfRecord(20)});
    db.Record("Gate", "a", 0, 3);
    db.Split("Gate");
    // The sticker from 11 to 20 was created before the table existed, so its creation had nothing
    // to split. Records 11 and 12 lie in the live table, outside the archive with 0 to 2.
    db.Record("Gate", "a", 10, 13);
    ASSERT_THAT(Archives(), SizeIs(1));
    const auto deletions = {
        std::function([&] { db->Public_DeleteTable("Gate", Everything); }),
        std::function([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); }),
        std::function([&] { db->Public_OpenTableDumpWriter("Gate"); }),
    };
    for (const auto& deletion : deletions) {
        // The leading letter is left out because the messages write the word both with a capital
        // and with a small one.
        EXPECT_THAT(FailureOf(deletion), HasSubstr("ticker"));
        EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 2, 10, 11, 12));
    }
    db->Public_DeleteSticker("Gate", "incident");
    db->Public_DeleteTable("Gate", Everything);
    EXPECT_FALSE(Exists("Gate"));
}

TEST_P(Engine, StickersAreInForceAgainAfterAStart) {
    const std::string odd = "100%25 \"<\xFF>\"\n";  // Clients choose the ids.
    // Deletes each archive that is not locked and returns what is left. The live table is not
    // selected, so its records always remain in the answer.
    const auto readUnlocked = [&] {
        db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
        return db.Read("Gate");
    };
    for (const int begin : {0, 10, 20, 30}) db.Record("Gate", "a", begin, begin + 2);
    // The id has characters with a meaning in XML, a percent sign, a byte that is not valid UTF-8
    // and a line break. It has to come back unchanged, or the deletion by this id further down
    // would not find its sticker.
    db->Public_CreateSticker("Gate", {odd, TimeOfRecord(0), TimeOfRecord(1)});
    db->Public_CreateSticker("Gate", {"later", TimeOfRecord(20), TimeOfRecord(21)});

    // A recorder has no stickers, and says so first.
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    // Of the four recordings, the archives at 0 and 20 are locked and 30 is live. Just the archive
    // at 10 is deleted.
    EXPECT_THAT(readUnlocked(), ElementsAre(0, 1, 20, 21, 30, 31));

    // While the bank b is away, one sticker is deleted. The old copy in b does not bring it back.
    db.Start({"a"});
    db->Public_SetStickers({});
    db->Public_DeleteSticker("Gate", odd);
    db.Start({"b", "a"});
    db->Public_SetStickers({});
    db.Record("Gate", "a", 40, 41);
    // The sticker on 0 is gone, so that archive is deleted now. Recording 40 has made an archive
    // of 30, which no sticker locks, so it goes too.
    EXPECT_THAT(readUnlocked(), ElementsAre(20, 21, 40));

    // The client that keeps the stickers has changed them while the server was down.
    db.Start({"a", "b"});
    db->Public_SetStickers({});
    db->Public_SetStickers({{"Gate", {"now", TimeOfRecord(40), TimeOfRecord(40)}}});
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::StickersReplaced));
    // The new list replaces the restored one, so "later" no longer protects 20 and 21. What is
    // left is record 40 in the live table.
    EXPECT_THAT(readUnlocked(), ElementsAre(40));
}

TEST_P(Engine, MediaThatNobodyCanPlayAreReportedOnceForEachCursor) {
    using namespace std::string_literals;
    const std::string plainJpeg = "\xFF\xD8\xFF\xD9 and more", video = "\0\x10\0\0\0\x23"s + std::string(29, 'x');
    const std::pair<std::string, std::size_t> cases[] = {
        {plainJpeg, 0}, {video, 0}, {video.substr(0, 34), 1}, {"", 1}, {"text of a client's own", 1}};
    db.Start({"a"});
    for (const auto& [payload, warnings] : cases) {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        db.events.TakeIds();
        // Two records with the same payload go through one cursor. A payload that cannot be played
        // is reported at the first one and not again at the second.
        for (const int number : {0, 100}) recorder.Write(number, payload);
        const auto ids = db.events.TakeIds();
        // The video payload has 35 bytes. Cut down to 34 it is no longer complete and is reported,
        // just like an empty payload and plain text.
        EXPECT_EQ(std::count(ids.begin(), ids.end(), SmEventId::MediaWithoutPackets), warnings) << payload;
    }
}

TEST_P(Engine, StickersOfABankFromAnotherServerAreAdded) {
    CmTestDatabase other(GetParam());
    other.Start({"c"});
    // The other server locks "Door" before the table exists. The sticker has to travel with the
    // bank and protect the table in the engine that adds it.
    other->Public_SetStickers({{"Door", {"theirs", TimeOfRecord(0), TimeOfRecord(1)}}});
    other.Record("Door", "c", 0, 2);
    other.Stop();

    db.Record("Gate", "a", 0, 2);
    db->Public_CreateSticker("Gate", {"ours", TimeOfRecord(0), TimeOfRecord(1)});
    db->Public_AddBank(other.Describe("c"));
    for (const char* const name : {"Door", "Gate"})
        EXPECT_THROW(db->Public_DeleteTable(name, Everything), CmDatabaseError) << name;
}

// Each server uses one of the two disks while they are apart, and changes stickers there.
TEST_P(Engine, StickersOfTwoServersAreMergedOneByOne) {
    enum class SmReturn { Last, First, Late };
    // The disk returns as the last bank, as the first one, or while the server is running, and
    // each time after orderly stops and after kills. The result has to be the same in all six
    // rounds.
    for (const SmReturn diskReturns : {SmReturn::Last, SmReturn::First, SmReturn::Late})
        for (const bool areKilled : {false, true}) {
            SCOPED_TRACE(std::to_string(static_cast<int>(diskReturns)) + (areKilled ? " killed" : ""));
            CmTestDatabase one(GetParam()), two(GetParam());
            const auto run = [&](CmTestDatabase& server, std::initializer_list<const char*> banks, const auto& work) {
                const auto session = [&] {
                    server.Start(banks);
                    server->Public_SetStickers({});
                    work();
                };
                if (!areKilled) {
                    session();
                    return server.Stop();
                }
                // A killed server has not stored anything at its stop, so the changes of the
                // stickers must have reached the disk when they were made.
                ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
                    session();
                    ::raise(SIGKILL);
                }));
            };
            const auto lock = [](CmTestDatabase& server, const char* id, int number) {
                server->Public_CreateSticker("Gate", {id, TimeOfRecord(number), TimeOfRecord(number)});
            };
            run(one, {"a", "b"}, [&] {
                // Each recording is split off, so every number has an archive of its own. Whatever
                // is left after the deletion tells directly which stickers are in force.
                for (const int begin : {0, 10, 20, 30, 40, 50, 60}) {
                    one.Record("Gate", "a", begin, begin + 1);
                    one.Split("Gate");
                }
                lock(one, "kept", 0);
                lock(one, "moved", 10);
            });
            fs::rename(one.GetPath("b"), two.GetPath("b"));
            run(two, {"b"}, [&] {
                two->Public_DeleteSticker("Gate", "kept");
                two->Public_UpdateSticker("Gate", {"moved", TimeOfRecord(20), TimeOfRecord(20)});
                lock(two, "theirs", 30);
            });
            run(one, {"a"}, [&] {
                lock(one, "ours", 40);
                lock(one, "released", 50);
                // "released" is created and deleted while the other disk is away. Record 50 must
                // not be locked by a trace of it.
                one->Public_DeleteSticker("Gate", "released");
            });
            fs::rename(two.GetPath("b"), one.GetPath("b"));
            if (diskReturns == SmReturn::Last) one.Start({"a", "b"});
            if (diskReturns == SmReturn::First) one.Start({"b", "a"});
            if (diskReturns == SmReturn::Late) one.Start({"a"});
            one->Public_SetStickers({});
            if (diskReturns == SmReturn::Late) one->Public_AddBank(one.Describe("b"));
            for (int start = 0; start < 2; ++start) {
                one->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
                // 0 stays, because a deletion on the other server does not release what this one
                // has locked. The move from 10 to 20 is taken over, and 30 and 40 come from one
                // server each. 10, 50 and 60 have no sticker any more.
                EXPECT_THAT(one.Read("Gate"), ElementsAre(0, 20, 30, 40));
                // Starting with "b" alone and then with "a" alone checks that the merged list was
                // stored and does not depend on both disks being there.
                one.Start({"b"});
                one.Start({"a"});
                one->Public_SetStickers({});
            }
        }
}

TEST_P(Engine, StickersHoldWhileTheDiskIsWithAnotherServer) {
    CmTestDatabase other(GetParam());
    other.Start({});
    other->Public_SetStickers({});
    db.Record("Gate", "a", 0, 1);
    // The second time, the other server is known from the list that the disk has brought back.
    for (const char* const id : {"first", "second", "before a restart"}) {
        SCOPED_TRACE(id);
        db->Public_CreateSticker("Gate", {id, TimeOfRecord(0), TimeOfRecord(0)});
        db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
        fs::rename(db.GetPath("b"), other.GetPath("b"));
        other->Public_AddBank(other.Describe("b"));
        other->Public_DeleteSticker("Gate", id);
        other->Public_RemoveBank(other.GetPath("b"), SmBankFiles::Keep);
        fs::rename(other.GetPath("b"), db.GetPath("b"));
        if (std::string_view(id) == "before a restart")
            Restart();
        else
            db->Public_AddBank(db.Describe("b"));
        db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
        // The deletion selects archives in the bank of the live table. The record can be read
        // afterwards only if its sticker is still in force.
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 1));
        db->Public_DeleteSticker("Gate", id);
    }
}

TEST_P(Engine, AwaitsTheClientIfAnotherProgramHasUsedTheBank) {
    for (const bool isUsed : {false, true}) {
        db.Start({"a"});
        db->Public_SetStickers({});
        db->Public_CreateSticker("Gate", {isUsed ? "two" : "one", TimeOfRecord(0), TimeOfRecord(0)});
        db.Stop();
        // A program that knows no list of stickers leaves only its key.
        if (isUsed) WriteText(db.GetPath("a") + "/" + SyncKeyFileName, "another key");
        db.Start({"a"});
        EXPECT_EQ(db.archiveMap.UseRestoredStickers(), !isUsed);
    }
}

TEST_P(Engine, StickersOfAReadOnlyBankAreInForceOrRefused) {
    db.Record("Gate", "a", 0, 2);
    db.Record("Door", "b", 0, 2);
    const SmSticker sticker{"case", TimeOfRecord(0), TimeOfRecord(0)};
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    // The sticker can be stored because bank "b" is writable, although its table is in the
    // read-only bank.
    db->Public_CreateSticker("Gate", sticker);
    EXPECT_TRUE(Archives().empty()) << "nothing deletes from the bank, so its table need not be split";
    StartFromDocument({"a"}, /*lastIsReadOnly=*/true);
    // Now the only bank is read-only. A sticker that would be forgotten at the next start is
    // refused, and the line below checks that it was not put in force in the meantime.
    EXPECT_THROW(db->Public_CreateSticker("Gate", {"lost", {}, {}}), CmDatabaseError);
    EXPECT_THROW(db->Public_GetStickerSize("Gate", "lost"), CmDatabaseError);
    // A client's complete list is accepted nevertheless, as it sends it again at each start. An
    // event reports that it could not be stored.
    db->Public_SetStickers({{"Gate", sticker}});
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::StoringStickersFailed));
}

TEST_P(Engine, AChangedBitInTheStickersUnlocksNothing) {
    db.Start({"a"});
    db->Public_SetStickers({});
    db.Record("Gate", "a", 0, 2);
    db->Public_CreateSticker("Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(0)});
    const std::string file = db.GetPath("a") + "/" + StickerFileName;
    const std::string intact = ReadText(file);
    // Damages every seventh byte in turn, which covers the whole file in a fraction of the time.
    // Each round starts from the intact text, so there is one changed bit at a time.
    for (std::size_t i = 0; i < intact.size(); i += 7) {
        SCOPED_TRACE(i);
        db.Stop();
        std::string text = intact;
        text[i] ^= 1;
        WriteText(file, text);
        // The second start shows that the first has not replaced the damaged list by an empty one
        // that looks intact.
        for (int start = 0; start < 2; ++start) {
            db.Start({"a"});
            db->Public_SetStickers({});
            ASSERT_THROW(db->Public_DeleteTable("Gate", Everything), CmDatabaseError);
        }
    }
}

TEST_P(Engine, DamagedStickersKeepEverythingUntilAClientHasSentThem) {
    db->Public_CreateSticker("Gate", {"lost", TimeOfRecord(0), TimeOfRecord(1)});
    db.Stop();
    // The list and its copy are damaged alike, so neither can stand in for the other. The bank did
    // have a sticker, and nobody knows any more which records it locked.
    for (const char* const name : {StickerFileName, StickerCopyFileName})
        WriteText(db.GetPath("a") + "/" + name, "<stickers");
    db.Start({"a"});
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ReadingStickersFailed));
    // An empty list does not prove that the client knows about the loss, so the stickers stay
    // uninitialized and deletions stay blocked. A list with a sticker ends this state.
    EXPECT_THROW(db->Public_SetStickers({}), CmDatabaseError);
    EXPECT_FALSE(db.archiveMap.AreStickersInitialized());
    db->Public_SetStickers({{"Gate", {"ours", TimeOfRecord(0), TimeOfRecord(1)}}});
    db.Start({"a"});
    // The client's list has replaced the damaged files, so the next start reads them without a
    // complaint.
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::ReadingStickersFailed)));
    db->Public_SetStickers({});

    // This bank has never had a sticker, so its lost list stops nothing.
    db.Start({"c"});
    db->Public_SetStickers({});
    db.Stop();
    for (const char* const name : {StickerFileName, StickerCopyFileName}) WriteText(db.GetPath("c") + "/" + name, "");
    db.Start({"c"});
    db->Public_SetStickers({});
    EXPECT_TRUE(db.archiveMap.AreStickersInitialized());
}

// Earlier versions wrote such a list into each export.
TEST_P(Engine, AListOfStickersWithoutAServerIsAnEmptyOne) {
    db.Stop();
    CmTestDatabase viewer(GetParam());
    // The copy stands for an export that is opened in a viewer. Its list names no server, so it
    // must not count as the lost list of another one and block the viewer.
    fs::copy(db.GetPath("a"), viewer.GetPath("a"), fs::copy_options::recursive);
    WriteText(viewer.GetPath("a") + "/" + StickerFileName, "<stickers server=\"\" version=\"1\"/>");
    viewer.Start({"a"});
    viewer->Public_SetStickers({});
    EXPECT_TRUE(viewer.archiveMap.AreStickersInitialized());
}

TEST_P(Engine, AStickerGoesOnLockingWhatIsHandedToAnotherTable) {
    for (const int begin : {0, 10}) db.Record("Old", "a", begin, begin + 2);
    db.Record("Gate", "b", 20, 22);
    const SmSticker sticker{"incident", TimeOfRecord(0), TimeOfRecord(1)};
    db->Public_CreateSticker("Old", sticker);
    db->Public_MakeTableArchiveOfOtherTable("Old", "Gate");
    const auto deleteUnlocked = [&] { db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInOtherBanks); };
    // "Old" lies in bank "a", seen from "Gate" in "b" it is in another bank. Its archive with 0
    // and 1 is locked and stays, while 10 and 11 are deleted.
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 20, 21));
    Restart();
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 20, 21));
    // The sticker can still be found under the name with which the client has created it.
    EXPECT_GT(db->Public_GetStickerSize("Old", "incident"), 0);

    // The client may create the sticker again for the other table, and then manages it there.
    db->Public_CreateSticker("Gate", sticker);
    // Two stickers now lock the same records, one under each name. Deleting one must not release
    // what the other still locks.
    db->Public_DeleteSticker("Old", "incident");
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 20, 21));
    db->Public_DeleteSticker("Gate", "incident");
    deleteUnlocked();
    EXPECT_THAT(db.Read("Gate"), ElementsAre(20, 21));
}

// --- Dumps ---

TEST_P(Engine, ImportsAnEncryptedTableIntoAnotherBank) {
    // Records nothing, which just creates the table. Keys can then be changed without leaving an
    // archive with records.
    db.Record("Gate", "a", 0, 0);
    db->Public_EncryptTable("Gate", {"first", encryption_algorithm_t::Des, 0});
    // The table is given a second key before its records arrive, so the key in use is not the
    // first that the bank has known. The target bank has to find the right one for the imported
    // table.
    db->Public_EncryptTable("Gate", {"second", encryption_algorithm_t::Aes, 0});
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "b", 3, 5);
    const auto writer = Copy("Gate", "Copy");
    // The target stays closed to readers until the import is committed, as its contents are not
    // complete.
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_OpenTable("Copy"); }), CmTableError::BeingDumped);
    // The commit also hands the imported table to "Door" as an archive. Its records 0 to 2 are
    // then played before 3 and 4, which were recorded in the other bank.
    db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, "Door");
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5));
}

TEST_P(Engine, NeverKeepsHalfAnImport) {
    db.Record("Gate", "a", 0, 3);
    const CmTablePtr open = db->Public_OpenTable("Gate");
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_OpenTableDumpWriter("Gate"); }), CmTableError::OpenDumpWriter);
    db->Public_CloseTable(open);

    for (const int failAt : {CmFaultyFiles::Never, 1}) {
        const auto writer = Copy("Gate", "Copy");
        {
            // The disk may also refuse to remove what has been stored so far.
            const CmFaultyFiles disk(failAt, CmFaultyFiles::SmFault::AllAfter);
            // A chunk without contents is not a valid one and spoils the import. A later commit
            // has to fail too, instead of accepting what had arrived before.
            EXPECT_THROW(db->Public_PutNextChunkOfTableDump(*writer, CmChunk()), CmError);
        }
        EXPECT_THROW(db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, {}), CmError);
        EXPECT_FALSE(Exists("Copy"));
    }

    auto writer = Copy("Gate", "Copy");
    // The bank leaves while the import is open. The commit fails, and when the bank returns it
    // must not bring the unfinished table with it.
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    EXPECT_THROW(db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, {}), CmError);
    db->Public_AddBank(db.Describe("b"));
    EXPECT_FALSE(Exists("Copy"));

    // This import is neither committed nor given up before the engine is restarted. The start has
    // to recognize the unfinished table and remove its folder.
    writer = Copy("Gate", "Copy");
    db.repairInfo.RequestStop();
    EXPECT_THAT(FailureOf([&] { db->Public_GetConfigurationOfTable("Copy"); }),
                HasSubstr("Error getting configuration"));
    db.repairInfo.ClearStopRequest();
    Restart();
    EXPECT_FALSE(fs::exists(db.GetPath("b") + "/Copy"));
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, ASplitEndsTheExportOfALiveTable) {
    db.Record("Gate", "a", 0, 3);
    const auto reader = db->Public_OpenTableDumpReader("Gate");
    CmChunk chunk;
    // The first chunk comes from the files before the split. The reader notices the change at the
    // next one, because the export would otherwise mix two tables under one name.
    ASSERT_TRUE(db->Public_GetNextChunkOfTableDump(*reader, chunk));
    db.Record("Gate", "a", 3, 6);  // The folder now has other files with the same names.
    EXPECT_THROW(db->Public_GetNextChunkOfTableDump(*reader, chunk), CmDumpReaderError);
    db->Public_CloseTableDumpReader("Gate", reader.get());
}

// --- Banks ---

TEST_P(Engine, OpensABankInTheBackgroundOnceItHasItsMasterPassword) {
    // Described before the master password is set, so this information has no password and cannot
    // open the bank later.
    SmBankInfo bank = db.Describe("a");
    db.Record("Gate", "a", 0, 0);
    db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
    db.Record("Gate", "a", 0, 3);
    db->Public_SetMasterPasswordOfBank(bank.path, "master");
    // The right password is accepted and an empty one is not, so a client can check its input
    // without opening the bank.
    EXPECT_TRUE(db->Public_IsBankMasterPasswordValid(bank.path, "master"));
    EXPECT_FALSE(db->Public_IsBankMasterPasswordValid(bank.path, ""));

    db.Start({});
    db.events.Take();
    bank.openInBackground = true;
    // Adding the bank twice gives one event, because the second call finds it already waiting to
    // be opened.
    for (int i = 0; i < 2; ++i) db->Public_AddBank(bank);
    EXPECT_THAT(db.events.TakeIds(), ElementsAre(SmEventId::BankOpenedInBackground));
    db->OpenMonitoredBanks(db.repairInfo);
    // The bank is locked by its master password and none was given. The attempt fails, and the
    // bank stays in the list with an error instead of disappearing.
    EXPECT_TRUE(db->Public_ListBankStatus().at(0).hasError);

    db->Public_RemoveBank(bank.path, SmBankFiles::Keep);
    bank.password = "master";
    db->Public_AddBank(bank);
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankAvailableAgain));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, MakesAndOffersDirectoriesOnlyOutsideTheBanks) {
    const std::string inside = db.GetPath("a/inner"), outside = db.GetPath("new/inner");
    // A folder within a bank would be taken for a table or would get in the way of one. It is
    // neither made nor offered as the place of a new bank.
    EXPECT_THAT(FailureOf([&] { db->Public_MakeDirectory(inside); }), HasSubstr("within an existing bank"));
    EXPECT_FALSE(db->Public_VerifyDirectoryAsNewBank(inside));
    EXPECT_FALSE(db->Public_VerifyDirectoryExistence(inside));

    db->Public_MakeDirectory(outside);
    EXPECT_THAT(db->Public_ListDirectories(db.GetPath("new")), SizeIs(1));
    EXPECT_TRUE(db->Public_VerifyDirectoryAsNewBank(outside));
    EXPECT_TRUE(db->Public_VerifyDirectoryAsBank(db.GetPath("a"), SmProbe::Yes));
}

TEST_P(Engine, AVanishedBankIsNotMadeAnewAndReturnsWithItsRecords) {
    const std::string path = db.GetPath("a");
    db.Record("Gate", "a", 0, 3);
    db.Record("Door", "b", 0, 0);
    {
        CmTestRecorder recorder(*db, "Gate", path);
        recorder.Write(3, 5);
        fs::rename(path, db.GetPath("unplugged"));
        // An empty folder takes the place of the bank, like the mount point of a disk that was
        // pulled out. The path still exists, so the engine has to notice that the contents are not
        // its own.
        fs::create_directory(path);
        const CmManualClock clock(SmSleeps::AdvanceTheClock);
        EXPECT_THROW(db.Record("Yard", "a", 0, 1), CmTableError);
        db.events.Take();
        db->Public_CheckBankAvailability();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankUnavailable));
        // The recorder still holds files of the folder that was moved away. After the bank is
        // declared unavailable, its next write must fail instead of going to a place where nobody
        // finds it.
        EXPECT_EQ(CodeOf<CmTableError>([&] { recorder.Write(5, 6); }), CmTableError::NotActive);
    }
    db->OpenMonitoredBanks(db.repairInfo);
    // Trying to open the bank must not create anything in the empty folder, or the files would
    // hide under the mount point when the disk returns.
    EXPECT_TRUE(fs::is_empty(path));
    // "Door" has no records in "b", but the bank that is away might have some. "No data" would be
    // a false answer, so the call fails.
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_TableHasData("Door"); }), CmTableError::BanksUnavailable);
    db.Record("Door", "b", 0, 2);

    fs::rename(db.GetPath("unplugged"), path);
    db->OpenMonitoredBanks(db.repairInfo);
    db.RunRepairs();
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::BankAvailableAgain));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

TEST_P(Engine, ACameraWithoutADescriptorFailsAloneAndGoesOnLater) {
    struct SmNoDescriptors : CmForwardingFiles {
        int Open(int, const char*, int, mode_t) override {
            errno = EMFILE;
            return -1;
        }
    };
    // With five records in a block file, a few writes are enough to need a new file. That is the
    // moment at which the missing descriptor is felt.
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
        ASSERT_LT(next, 20) << "The next block file needs a descriptor.";
        db->Public_CheckBankAvailability();
        // "Door" writes into files that are already open, so it goes on. The check before it must
        // not take the lack of descriptors for a dead disk and shut out the whole bank.
        EXPECT_EQ(FailureOf([&] { door.Write(1, 2); }), "no error");
    }
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::BankUnavailable)));
    // As after any other failure, the recorder opens its cursor again.
    gate.reset();
    gate.emplace(*db, "Gate", db.GetPath("a"));
    // Continues with the number that was refused. Reading 0 to 19 at the end shows that nothing
    // was lost and nothing stored twice.
    EXPECT_EQ(FailureOf([&] { gate->Write(next, 20); }), "no error");
    gate.reset();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 20));
}

TEST_P(Engine, WarnsBeforeTheDescriptorsRunOut) {
    rlimit before{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
    rlimit scarce = before;
    // Sets the limit so that about 90 percent of it is in use: with 90 open descriptors it becomes
    // 100. The first check, with the usual limit, shows that the warning comes from this.
    scarce.rlim_cur = static_cast<rlim_t>(CountDescriptors()) * 10 / 9;
    db->CheckDiskUsage();
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::FileHandlesRunningOut)));
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &scarce), 0);
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage();
    // The old limit is restored before the result is judged, so that a failure does not leave the
    // following tests without descriptors.
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &before), 0);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::FileHandlesRunningOut).Times(1));
}

TEST_P(Engine, RepeatsARepairForWhichTheDiskHadNoRoom) {
    struct SmFullDisk : CmForwardingFiles {
        int Open(int folder, const char* path, int flags, mode_t mode) override {
            // Just the creation of files whose path contains "_REPAIR_" is refused. The rest of
            // the disk works, so the bank starts, and only the repair meets a full disk.
            if ((flags & O_CREAT) == 0 || std::string_view(path).find("_REPAIR_") == std::string_view::npos)
                return mNext.Open(folder, path, flags, mode);
            errno = ENOSPC;
            return -1;
        }
    };
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    db.Record("Gate", "a", 0, 3);
    db.Stop();
    WriteText(db.GetPath("a") + "/Gate/" + RepairFileName, "Gate");
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    fs::remove_all(db.folder / "catalogue");
    {
        const SmFullDisk disk;
        Restart();
        db->CheckDiskUsage();
        db.RunRepairs();
    }
    // The repair has failed and must not be given up. A check queues it again and RunRepairs
    // carries it out, and the second round allows for a repetition that is put off once.
    for (int i = 0; i < 2; ++i) {
        db->CheckDiskUsage();
        db.RunRepairs();
    }
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "a", 3, 5); }), "no error");
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
}

TEST_P(Engine, RecordsAgainAfterAFullDiskWhileSomebodyPlays) {
    std::optional<CmTestRecorder> recorder(std::in_place, *db, "Gate", db.GetPath("a"));
    recorder->Write(0, 3);
    // The player keeps the table open, so the state after the failed write is not reset by closing
    // and opening it.
    const CmTablePtr played = db->Public_OpenTableToPlay("Gate");
    {
        // Every operation fails with "no space left" from the first one on. Both the write and the
        // attempt to open a new cursor have to report it.
        const CmFaultyFiles full(1, CmFaultyFiles::SmFault::AllAfter, ENOSPC);
        EXPECT_NE(FailureOf([&] { recorder->Write(3, 4); }), "no error");
        recorder.reset();
        EXPECT_NE(FailureOf([&] { recorder.emplace(*db, "Gate", db.GetPath("a")); }), "no error");
    }
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "a", 3, 5); }), "no error");
    // Record 3 was refused and is sent again, and it must be there exactly once.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    db->Public_CloseTable(played);
}

TEST_P(Engine, RefusesANameThatLeavesNoRoomForItsArchives) {
    // A file name on Linux can have 255 bytes. 220 for the camera leaves 35 for what a split adds
    // to the name, and the three recordings below need such archives.
    const std::string longest(220, 'n');
    EXPECT_THAT(FailureOf([&] { db.Record(longest + "n", "a", 0, 1); }), HasSubstr("up to 220 bytes"));
    for (int i = 0; i < 3; ++i) db.Record(longest, "a", i, i + 1);
    EXPECT_EQ(db.Read(longest), Numbers(0, 3));
}

TEST_P(Engine, PlaysAnArchiveOnceIfAKilledMoveHasLeftItInBothBanks) {
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        for (int begin = 0; begin < 300; begin += 100) {
            recorder.Write(begin, begin + 100);
            db.Split("Gate");
        }
        recorder.Write(300, 310);
    }
    const std::string first = Archives().front();
    db.Stop();
    // Leaves the first archive in both banks, as a move does that is killed between copying and
    // deleting. The copy has another folder name, so it can be recognized only by its contents.
    fs::copy(db.GetPath("a") + "/" + first, db.GetPath("b") + "/Gate_ARCHIVE", fs::copy_options::recursive);
    RestartWithoutCache();
    // The map knows the three archives and the copy. The reader has to skip one of the two, or
    // records 0 to 99 would come twice.
    ASSERT_EQ(Archives().size(), 4u);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 310));

    db.Stop();
    // Now one of the twins has lost an index. It has to be repaired or passed over without records
    // 0 to 99 being lost or doubled.
    fs::remove(db.GetPath("a") + "/" + first + "/" + MediaColumnName + "/pindex.idx");
    RestartWithoutCache();
    db.RunRepairs();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 310));
}

TEST_P(Engine, AddsABankWithADuplicateOnlyIfThatIsEmpty) {
    db.Record("Gate", "b", 0, 0);
    db.Record("Door", "b", 0, 2);
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    db.Record("Gate", "a", 0, 2);
    db.Record("Door", "a", 0, 0);
    // Each bank has an empty table and one with records, crosswise. "Door" arrives with records
    // and meets a table of the same name, so the bank is refused, even though the one that is
    // already there is empty.
    EXPECT_THAT(FailureOf([&] { db->Public_AddBank(db.Describe("b")); }), HasSubstr("The table 'Door' already exist!"));
    db->Public_DeleteTable("Door", Everything);
    // With "Door" out of the way, the empty "Gate" of the arriving bank is the only duplicate
    // left. It is deleted with an event, and the bank is added.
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
        std::vector<SmSeverity> reports;
        for (const CmDatabaseEvent& event : db.events.Take())
            if (event.GetMessage().find("The table 'Gate' has recordings in the banks") == 0)
                reports.push_back(event.GetSeverity());
        return reports;
    };
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Gate", "a", 2, 4);
    StartFromDocument({"b"});
    db.Record("Gate", "b", 4, 6);
    db.Record("Yard", "b", 0, 2);

    // The files of a read-only bank stay as they are. The live table is played last.
    StartFromDocument({"a", "b"}, /*lastIsReadOnly=*/true);
    // With a read-only bank, the second live table cannot be stored as an archive. This is
    // reported as an error, while the writable banks below give just a warning.
    EXPECT_THAT(takeReports(), ElementsAre(SmSeverity::Error));
    EXPECT_THAT(db.Read("Gate"), ElementsAre(4, 5, 0, 1, 2, 3));
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 2));

    StartFromDocument({"a", "b"});
    EXPECT_THAT(takeReports(), ElementsAre(SmSeverity::Warning));
    // Both banks are writable now, so the table of "b" could become the live one and that of "a"
    // an archive. The series is then in its proper order.
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 6));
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

    EXPECT_THAT(takeReports(), ElementsAre(SmSeverity::Warning));
    StartFromDocument({"b", "a"});
    // The recordings were turned into archives on the disk. The next start finds one live table,
    // so there is nothing to report again.
    EXPECT_THAT(takeReports(), IsEmpty());
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 12));
}

// Its recorder is set to the bank that it used last, and can record to no other live table.
TEST_P(Engine, ACameraWhoseDiskCannotBeWrittenIsRecordedElsewhere) {
    db.Record("Gate", "a", 0, 2);
    db.Split("Gate");
    db.Record("Gate", "a", 2, 4);
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    // The player holds the read-only table open while the camera is recorded in "b". The recording
    // must begin at once and not wait for the player to finish.
    const CmTablePtr played = db->Public_OpenTableToPlay("Gate");
    EXPECT_EQ(FailureOf([&] { db.Record("Gate", "b", 4, 6); }), "no error");
    db->Public_CloseTable(played);
    const auto getHidden = [&] { return db->Public_ListBankStatus().at(1).hiddenTables; };
    // Records 2 and 3 are in the live table of the read-only bank, whose place "Gate" in "b" has
    // taken. They cannot be played for the moment, and the status of the bank says so.
    EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 4, 5));
    EXPECT_THAT(getHidden(), ElementsAre("Gate"));
    // Nobody plays the old table any more, so the check can bring it back as an archive. The
    // series is complete then, and the table is no longer listed as hidden.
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
    const std::string backup = ReadText(files[0]);
    db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
    db.Record("Gate", "a", 2, 4);
    db->Public_EncryptTable("Gate", {});
    db.Record("Gate", "a", 4, 6);
    db.Stop();
    // Puts back the settings from before the encryption, in the file and its copy. The bank opens
    // as usual, but the key of the archive with records 2 and 3 is no longer known.
    for (const std::string& file : files) WriteText(file, backup);
    RestartWithoutCache();
    for (const bool isReadOnly : {false, true}) {
        // The other tables are played around the gap. The status names the camera, so the loss
        // does not go unnoticed.
        EXPECT_THAT(db.Read("Gate"), ElementsAre(0, 1, 4, 5));
        EXPECT_THAT(db->Public_ListBankStatus().at(0).hiddenTables, ElementsAre("Gate"));
        // The second round has the same bank read-only, where the engine cannot store anything
        // about the unreadable archive.
        if (!isReadOnly) StartFromDocument({"a"}, /*lastIsReadOnly=*/true);
    }
}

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
                if (each.isKilled) ::raise(SIGKILL);
            };
            // The engine must not be running when the other process starts, or two engines would
            // use the same banks.
            db.Stop();
            if (each.isKilled) {
                ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, work));
                return;
            }
            work();
            if (each.isSplit && bank == std::string("b")) db.Split(each.name);
        };
        const CmTimeStamp now(NmTimeStamp::SmStampKind::Now);
        // In these cases the table in "a" has a recording time an hour ahead of the later one in
        // "b". A plain comparison of the two would choose the wrong bank.
        if (each.wasClockAhead) clock.SetWallTime(now + CmTimeSpan::FromMinutes(60));
        record("a", 0, 3);
        clock.SetWallTime(now + CmTimeSpan::FromSeconds(1));
        record("b", 3, 6);
        clock.SetWallTime(now + CmTimeSpan::FromSeconds(2));
        StartFromDocument(each.order);
        EXPECT_EQ(db.Read(each.name), Numbers(0, 6));
        // The camera's recorder is set to "b", where it has recorded last. If "a" had become the
        // live one, this recording would be refused.
        EXPECT_EQ(FailureOf([&] { db.Record(each.name, "b", 6, 8); }), "no error");
        RestartWithoutCache();
        EXPECT_EQ(db.Read(each.name), Numbers(0, 8));
    }
}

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
            // Closing the recorder and the engine first makes the copy one of an orderly bank. In
            // the other case the copy is taken while the table is open, and the original goes on
            // recording.
            if (!isRecording) recorder.reset(), db.Stop();
            fs::remove_all(db.GetPath("b"));
            fs::copy(db.GetPath("a"), db.GetPath("b"), fs::copy_options::recursive);
            // Records 3 and 4 are only in the original. This is how the engine can tell that the
            // copy is the one that was left behind.
            if (isRecording) recorder->Write(3, 5), recorder.reset();
            StartFromDocument(order);
            EXPECT_EQ(FailureOf([&] { db.Record("Gate", "a", 5, 7); }), "no error");
            // Without records 3 and 4 there is a gap in the series. In both cases, each record
            // comes once, although both banks have 0 to 2.
            EXPECT_EQ(db.Read("Gate"), isRecording ? Numbers(0, 7) : std::vector({0, 1, 2, 5, 6}));
        }
}

TEST_P(Engine, MovesADamagedTableAwayUnlessTheBankIsReadOnly) {
    db.Record("Gate", "a", 0, 2);
    db.Record("Gone", "a", 0, 2);
    // The engine lets go of the bank, so its folders can be changed. The cache file still lists
    // "Gone", whose folder is deleted now.
    db.Start({});
    const std::string path = db.GetPath("a");
    fs::remove_all(path + "/Gone");
    for (const char* const name : {"/Damaged", "/HalfDeleted"}) fs::create_directory(path + name);
    WriteText(path + "/Damaged/config.xml", "<tab");
    WriteText(path + "/HalfDeleted/temporary.txt", "");

    SmBankInfo readOnly = db.Describe("a");
    readOnly.readOnly = true;
    {
        const CmFaultyFiles files;
        db->Public_AddBank(readOnly);
        db->Public_SetStickers({});
        // Even an explicit deletion is refused in a read-only bank, and the table can still be
        // read afterwards.
        EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_DeleteTable("Gate", Everything); }), CmTableError::Delete);
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 2));
    }
    EXPECT_TRUE(fs::exists(path + "/Damaged") && fs::exists(path + "/HalfDeleted"));

    Restart();
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Gate"));
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::UnrepairableTableMoved));
    EXPECT_FALSE(fs::exists(path + "/HalfDeleted"));
    // The damaged table is not deleted but moved to a folder beside the bank, where someone may
    // still recover it. The one with temporary.txt was being deleted when the engine stopped, so
    // its removal is completed.
    EXPECT_TRUE(fs::exists(fs::directory_iterator(path + "_unrepairable_tables")->path() / "Damaged/config.xml"));
    // The name of the lost table can be used again. An entry that is left from the cache file
    // would refuse it.
    db.Record("Gone", "a", 0, 1);
}

// Damages each file of a bank with a live table and an archive in turn. Three records fill a block file.
TEST_P(Engine, ADamageCostsOnlyTheRecordsThatItHits) {
    // Three records in a block file set the scale of the loss: a file that is cut in the middle
    // may cost the whole block, a flipped bit just one record.
    db.configuration.diskUtilization.maxRecordsInBlockFile = 3;
    const struct {
        const char* name;
        std::size_t lostRecords;  // At most.
        std::function<void(const std::string& path, std::size_t offset, CmBadSectors& disk)> apply;
    } damages[] = {
        {"FlippedBit", 1,
         [](const std::string& path, std::size_t offset, CmBadSectors&) {
             std::string bytes = ReadText(path);
             bytes[offset] = static_cast<char>(bytes[offset] ^ 4);
             WriteText(path, bytes);
         }},
        {"Zeros", 2,
         [](const std::string& path, std::size_t offset, CmBadSectors&) {
             std::string bytes = ReadText(path);
             std::fill_n(bytes.begin() + std::ptrdiff_t(offset), std::min<std::size_t>(50, bytes.size() - offset), 0);
             WriteText(path, bytes);
         }},
        {"ReadError", 2,
         [](const std::string& path, std::size_t offset, CmBadSectors& disk) { disk.Damage(path, offset, 50); }},
        {"Cut", 3, [](const std::string& path, std::size_t offset, CmBadSectors&) { fs::resize_file(path, offset); }}};

    for (const char* const protection : {"plain", "encrypted", "signed"}) {
        Restart();
        if (db->Public_TableExists("Gate", SmArchives::Include)) db->Public_DeleteTable("Gate", Everything);
        // Creates the table without records, so that the key or the signing applies from the first
        // record on.
        db.Record("Gate", "a", 0, 0);
        if (protection[0] == 'e') db->Public_EncryptTable("Gate", {"secret", encryption_algorithm_t::Aes, 0});
        if (protection[0] == 's') db->Public_SignTable("Gate", SmSignTable::Yes);
        db.Record("Gate", "a", 0, 3);
        db.Split("Gate");
        db.Record("Gate", "a", 3, 9);
        db.Stop();
        const fs::path copy = db.GetPath("copy of " + std::string(protection));
        // The damage is done to a fresh copy each time. The bank itself is overwritten in each
        // round, so the damages do not add up.
        fs::copy(db.GetPath("a"), copy, fs::copy_options::recursive);
        for (const auto& entry : fs::recursive_directory_iterator(copy)) {
            const fs::path file = fs::relative(entry.path(), copy);
            if (!entry.is_regular_file()) continue;
            // A file of a column has the path table, column, file, which are three parts. Files of
            // a table have two and those of the bank one.
            const bool isInColumn = std::distance(file.begin(), file.end()) == 3;
            for (const auto& damage : damages) {
                // A damaged password cannot be told from another one, and then the bank is not opened.
                if (file == ConfigFileName && &damage == damages) continue;
                SCOPED_TRACE(testing::Message()
                             << damage.name << " in " << file << " of a table that is " << protection);
                fs::remove_all(db.GetPath("a"));
                fs::copy(copy, db.GetPath("a"), fs::copy_options::recursive);
                // The settings are only read if there is no cache file.
                if (!isInColumn && file != CacheFileName) fs::remove(db.GetPath("a") + "/" + CacheFileName);
                CmBadSectors disk;
                damage.apply(fs::path(db.GetPath("a")) / file, entry.file_size() / 2, disk);

                const bool isMedia = file.parent_path().filename() == MediaColumnName;
                // A loss is allowed only if a block file of the pictures was hit. Indexes,
                // settings and the other columns can be damaged without costing a picture.
                const std::size_t lost = isMedia && file.extension() == ".blk" ? damage.lostRecords : 0;
                std::size_t written = 9;
                const auto check = [&] {
                    // Found and allowed losses together must reach what was written: with nine
                    // records and a cut block file, six are enough, and eight after a flipped bit.
                    const std::vector<int> found = ReadNumbers(*db, "Gate", SmUnreadableRecords::Skip);
                    ASSERT_GE(found.size() + lost, written) << testing::PrintToString(found);
                };
                Restart();
                check();
                // A damaged table must also accept new records, and they must survive another
                // start. After that, twelve records are the measure.
                db.Record("Gate", "a", 100, 103);
                written += 3;
                check();
                Restart();
                check();
            }
        }
    }
}

TEST_P(Engine, AChangedBitInTheCacheFileHidesNoRecording) {
    db.Record("Gate", "a", 0, 3);
    db.Split("Gate");
    db.Record("Gate", "a", 3, 5);
    const std::string cache = db.GetPath("a") + "/" + CacheFileName;
    for (const std::string before : {"<name>", "<archive_source>", "<begin_time>", "<size>", "<column>"}) {
        SCOPED_TRACE(before);
        db.Stop();
        std::string text = ReadText(cache);
        const std::size_t at = text.find(before);
        ASSERT_NE(at, std::string::npos);
        // Changes the first character behind the tag by one bit. The file is still well-formed, so
        // a parser alone would not notice, and a wrong name or size would be believed.
        text[at + before.size()] ^= 1;
        WriteText(cache, text);
        db.events.Take();
        Restart();
        EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::ReadingCacheFileProblem));
        EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    }
}

TEST_P(Engine, PlaysATableThatNeedsRepairInAReadOnlyBank) {
    db.Record("Door", "a", 0, 4);
    db.Stop();
    // Shortens an index of "Door" to four bytes. "Gate" gets its damage from a kill, so both an
    // index that is broken and a table that was left open are covered.
    WriteText(db.GetPath("a") + "/Door/" + MotionColumnName + "/pindex.idx", "CLOS");
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);
        ::raise(SIGKILL);
    }));
    db.Start({});
    SmBankInfo readOnly = db.Describe("a");
    readOnly.readOnly = true;
    // The size is measured before the bank is added and compared at the end. Playing the two
    // tables must not write their repair into the read-only bank.
    const std::uint64_t size = NmFile::CmDirectory(db.GetPath("a")).GetSize();
    db->Public_AddBank(readOnly);
    for (const char* const table : {"Gate", "Door"}) EXPECT_EQ(db.Read(table), Numbers(0, 4)) << table;
    // A skipped repair would be reported, but these tables can be played without one.
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::RepairingTableSkipped)));
    EXPECT_EQ(NmFile::CmDirectory(db.GetPath("a")).GetSize(), size);
}

TEST_P(Engine, ARepairedTableKeepsTheTimeOfItsLastRecord) {
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);  // The camera's clock is years behind.
        ::raise(SIGKILL);
    }));
    // Taken after the kill and before the repair, so it is an upper limit: the table must not get
    // the time of its repair.
    const CmTimeStamp killed(NmTimeStamp::SmStampKind::Now);
    db.Start({"a"});
    db.RunRepairs();
    const CmTablePtr archive = db->Public_OpenTable(Archives().front());
    EXPECT_LE(archive->GetRecordingTime(), killed);
    // The lower limit excludes the time of the camera. If the table were as old as its records
    // say, a limit of age would delete a recording that has just been made.
    EXPECT_GT(archive->GetRecordingTime(), killed - CmTimeSpan::FromMinutes(10));
    db->Public_CloseTable(archive);
}

TEST_P(Engine, ARepairThatDidNotRunIsFoundAgainAfterAnOrderlyStop) {
    db.Stop();
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        recorder.Write(0, 4);
        ::raise(SIGKILL);
    }));
    db.Start({});
    db->Public_AddBank(db.Describe("a"));
    // The live table has been replaced by an empty one, and the four records wait for their
    // repair. They have not been lost, but they cannot be read yet.
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
    // The request makes RunRepairs return without doing its work, as at a stop of the server. An
    // interrupted repair is not a failed one, so no failure may be reported.
    db.repairInfo.RequestStop();
    db.RunRepairs();
    db.repairInfo.ClearStopRequest();
    EXPECT_THAT(db.events.TakeIds(), Not(Contains(SmEventId::RepairingTableFailed)));

    Restart();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 4));
    // The orderly stop must not have stored the table as intact. The next start finds the repair
    // again and begins it exactly once.
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::RepairingTableBegun).Times(1));
    std::string info = db->Public_GetRepairInfo();
    // Takes the zero bytes out of the text, so that it can be searched for plain characters.
    std::erase(info, '\0');
    EXPECT_THAT(info, HasSubstr("<repair_info><is_repairing>0</is_repairing></repair_info>"));
}

// Its records are in a folder that nobody can play yet.
TEST_P(Engine, ADeletionDuringARepairIsFinalUnlessStickersMayLockTheRecords) {
    // Kills a recording and adds the bank without running the repairs. The test then acts in the
    // interval in which the records exist only in the folder that waits for its repair.
    const auto kill = [&] {
        db.Stop();
        ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
            db.Start({"a"});
            CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
            recorder.Write(0, 4);
            ::raise(SIGKILL);
        }));
        db.Start({});
        db->Public_AddBank(db.Describe("a"));
    };
    kill();
    // The records cannot be played yet, but they exist. A client that asks before a deletion has
    // to be told so.
    EXPECT_TRUE(db->Public_TableHasData("Gate"));
    EXPECT_TRUE(db->Public_BankHasData(db.GetPath("a")));
    db->Public_SetStickers({{"Gate", {"case", TimeOfRecord(1), TimeOfRecord(2)}}});
    EXPECT_THAT(FailureOf([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); }),
                HasSubstr("Gate_REPAIR"));
    // The range of the waiting records is not known before the repair. As a sticker might lock
    // them, the deletion is refused and can be repeated later.
    EXPECT_THAT(FailureOf([&] { db->Public_DeleteTable("Gate", Everything); }), HasSubstr("A sticker locks records"));
    db.RunRepairs();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 4));

    db->Public_DeleteSticker("Gate", "case");
    db->Public_DeleteTable("Gate", Everything);
    kill();
    db->Public_SetStickers({});
    db->Public_CreateSticker("Gate", {"inherited", TimeOfRecord(1), TimeOfRecord(2)});
    // The table is handed over while its records wait. The sticker "inherited" must still protect
    // them, so the deletion of the bank is refused again.
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Door");
    EXPECT_THAT(FailureOf([&] { db->Public_RemoveBank(db.GetPath("a"), SmBankFiles::Delete); }),
                HasSubstr("Gate_REPAIR"));
    db->Public_DeleteSticker("Gate", "inherited");
    db.RunRepairs();
    db.Record("Door", "a", 4, 5);
    EXPECT_EQ(db.Read("Door"), Numbers(0, 5)) << "The recording follows its camera.";
    db->Public_DeleteTable("Door", Everything);

    kill();
    db->Public_SetStickers({});
    // No sticker exists this time, so the deletion is allowed and must also take the waiting
    // records. The repair that follows must not bring the camera back.
    db->Public_DeleteTable("Gate", Everything);
    db.RunRepairs();
    RestartWithoutCache();
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, ARefusedDeletionDeletesNothing) {
    for (const char* const bank : {"a", "b"}) {
        // Records 0 to 4 go to "a" and 5 to 9 to "b", and a move follows each time. The live table
        // ends up in "a", with an archive in each bank.
        db.Record("Gate", bank, *bank == 'a' ? 0 : 5, *bank == 'a' ? 5 : 10);
        db->Public_MoveTableToOtherBank("Gate", db.GetPath(*bank == 'a' ? "b" : "a"), {}, SmSignTable::No);
    }
    StartFromDocument({"a", "b"}, /*lastIsReadOnly=*/true);
    // The archive in "b" cannot be deleted. That has to be found out before the first deletion in
    // "a", or half of the recordings would be gone in spite of the error.
    EXPECT_EQ(CodeOf<CmTableError>([&] { db->Public_DeleteTable("Gate", Everything); }), CmTableError::Delete);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 10));
}

TEST_P(Engine, ASplitDuringADeletionDoesNotEndIt) {
    struct SmBusyDisk : CmForwardingFiles {
        int Remove(int folder, const char* name, int flags) override {
            // exchange takes the function out before it is called, so the split runs once, and
            // removals that it causes itself do not call it again.
            if (const auto work = std::exchange(split, {})) work();
            return mNext.Remove(folder, name, flags);
        }
        std::function<void()> split;
    };
    for (const int begin : {0, 2, 4}) {
        db.Record("Gate", "a", begin, begin + 2);
        // The last recording stays in the live table, so the split during the deletion has
        // something to put into an archive that the deletion did not know at its beginning.
        if (begin != 4) db.Split("Gate");
    }
    {
        SmBusyDisk disk;
        disk.split = [&] { db.Split("Gate"); };
        db->Public_DeleteTable("Gate", Everything);
        // Shows that the split has really run. Otherwise the test would pass without having tested
        // anything.
        EXPECT_FALSE(disk.split);
    }
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, ADiskThatRefusesADeletionIsAskedAgain) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        db.Record("Gate", "a", 0, 2);
        const std::string archive = db.Split("Gate");
        {
            // From the chosen operation on the disk refuses everything, so the archive may be left
            // whole, half deleted or gone.
            const CmFaultyFiles disk(failAt, CmFaultyFiles::SmFault::AllAfter);
            Attempt([&] { db->Public_DeleteTable(archive, SmSelectTables::Table); });
            done = !disk.HasStruck();
        }
        db->CheckDiskUsage();
        // The check has repeated what was open. From then on the engine and the disk must agree: a
        // folder that nobody lists would use space for good, and a listed one without a folder
        // could not be played.
        EXPECT_EQ(fs::exists(db.GetPath("a") + "/" + archive), Exists(archive));
        if (Exists(archive)) db->Public_DeleteTable(archive, SmSelectTables::Table);
    }
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
}

TEST_P(Engine, ABankIsInUseIfAndOnlyIfItsAdditionSucceeds) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        db.Record("Gate", "b", 0, 2);
        db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
        // The returning bank also has a live "Gate", so its addition has more to do than to load
        // tables: one of the two has to become an archive.
        db.Record("Gate", "a", 2, 4);  // Now two tables have this name.
        SmBankInfo returning = db.Describe("b");
        returning.fromDocument = true;
        bool isAdded = false;
        {
            struct CmDyingDisk : CmForwardingFiles {
                explicit CmDyingDisk(int at) : left(at) {}
                int Open(int folder, const char* path, int flags, mode_t mode) override {
                    // The disk fails from the chosen opening on and does not recover. The counter
                    // is atomic because files may be opened on several threads.
                    if (--left > 0) return CmForwardingFiles::Open(folder, path, flags, mode);
                    errno = EIO;
                    return -1;
                }
                bool HasStruck() const { return left <= 0; }
                std::atomic<int> left;
            } disk(failAt);
            isAdded = Attempt([&] { db->Public_AddBank(returning); });
            done = !disk.HasStruck();
        }
        // Success and the list of banks must tell the same. A bank that stays in use after an
        // error could not be added again, and one that is dropped after a success would lose
        // recordings.
        EXPECT_EQ(db->Public_ListBanks().size(), isAdded ? 2U : 1U);
        db.Stop();
        // Both banks are deleted, so the next round begins with the same number of openings.
        for (const char* const bank : {"a", "b"}) fs::remove_all(db.GetPath(bank));
        Restart();
    }
}

TEST_P(Engine, ADeletedCameraDoesNotReturnWithADiskThatWasAway) {
    for (const char* const name : {"Gate", "Door"}) {
        db.Record(name, "b", 0, 3);
        db.Split(name);
        db.Record(name, "b", 3, 5);
    }
    // The sticker locks records 1 and 2 of "Door", which are on the disk that is about to leave.
    db->Public_SetStickers({{"Door", {"case", TimeOfRecord(1), TimeOfRecord(2)}}});
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    for (const char* const name : {"Gate", "Door"}) {
        db.Record(name, "a", 5, 6);
        // Only the records in "a" can be deleted now. For those in "b", the deletion has to be
        // remembered until the disk returns.
        db->Public_DeleteTable(name, Everything);
    }
    db.Record("Gate", "a", 6, 8);
    // Keeps the disk as it was when it left, for a second return further down. The first one
    // deletes from the original.
    fs::copy(db.GetPath("unplugged"), db.GetPath("copy"), fs::copy_options::recursive);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    const auto expectDeleted = [&] {
        EXPECT_EQ(db.Read("Gate"), Numbers(6, 8));
        EXPECT_THAT(db.Read("Door"), Contains(1)) << "A sticker locks this.";
    };
    // The deletions that are still open are kept together with the stickers. This text is written
    // back later, so that the second return finds them open again.
    const std::string listOfStickers = ReadText(db.GetPath("a") + "/" + StickerFileName);
    db->OpenMonitoredBanks(db.repairInfo);
    expectDeleted();

    // The disk returns after a restart.
    db.Stop();
    fs::remove_all(db.GetPath("b"));
    fs::rename(db.GetPath("copy"), db.GetPath("b"));
    WriteText(db.GetPath("a") + "/" + StickerFileName, listOfStickers);
    // "b" comes first, so its old tables are loaded before the bank that knows of the deletion.
    StartFromDocument({"b", "a"});
    db->CheckDiskUsage();
    expectDeleted();

    // If the bank is removed, another disk may take its place.
    db.Record("Yard", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Yard", "a", 3, 4);
    db->Public_DeleteTable("Yard", Everything);
    // Removing the bank ends the memory of what was to be deleted from it. Whatever is added at
    // this path afterwards is taken as it is.
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->Public_AddBank(db.Describe("b"));
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 3));

    // The same after a restart, before any client has sent its stickers.
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Yard", "a", 3, 4);
    db->Public_DeleteTable("Yard", Everything);
    db.Start({"a"});
    SmBankInfo away = db.Describe("b");
    away.openInBackground = true;
    db->Public_AddBank(away);
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->Public_AddBank(db.Describe("b"));
    db->Public_SetStickers({});
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Yard"), Numbers(0, 3));

    // A recorder is faster than the disk check after a restart.
    db.Record("Roof", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Roof", "a", 3, 4);
    db->Public_DeleteTable("Roof", Everything);
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    StartFromDocument({"b", "a"});
    // The recorder opens the old table before the deletion has been made up for. The check then
    // has to delete the old records without taking the table away from the recorder.
    CmTestRecorder recorder(*db, "Roof", db.GetPath("b"));
    db->CheckDiskUsage();
    recorder.Write(5, 6);
    recorder.Close();
    EXPECT_EQ(db.Read("Roof"), Numbers(5, 6));
}

// Another disk that was away has an old list, which still says that the camera is to be deleted from this one.
TEST_P(Engine, ADeletedCameraIsDeletedOnlyOnceFromADiskThatWasAway) {
    const auto unplug = [&](const std::string& bank) {
        fs::rename(db.GetPath(bank), db.GetPath("unplugged " + bank));
        db->Public_CheckBankAvailability();
    };
    const auto plug = [&](const std::string& bank) {
        fs::rename(db.GetPath("unplugged " + bank), db.GetPath(bank));
        db->OpenMonitoredBanks(db.repairInfo);
        db->CheckDiskUsage();
    };
    // Three banks are needed: "c" has the old records, "a" takes part in everything, and "b" is
    // absent while the deletion is carried out, so its list is out of date.
    db.Start({"a", "b", "c"});
    db->Public_SetStickers({});
    db.Record("Gate", "c", 0, 3);
    db.Record("Door", "c", 3, 5);
    unplug("c");
    db.Record("Gate", "a", 5, 6);
    db->Public_DeleteTable("Gate", Everything);
    unplug("b");
    plug("c");
    db.Record("Gate", "a", 5, 6);
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 6));
    // "Gate" now owns records on "c" again, which it has got from "Door". They came after the
    // deletion and have nothing to do with it.
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    plug("b");
    // "b" returns with the list that still names "Gate" for deletion from "c". It must be seen as
    // settled, or records 3 and 4 would be lost.
    EXPECT_EQ(db.Read("Gate"), Numbers(3, 6));
    // The same has to hold if the outdated list is the first to be read after a start.
    db.Start({"b", "a", "c"});
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(3, 6));
}

TEST_P(Engine, RecordingsOnADiskThatWasAwayFollowEachHandOverOfTheirCamera) {
    db.Record("Gate", "b", 0, 3);
    db.Record("Door", "b", 3, 5);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 5, 6);
    db.Record("Door", "a", 6, 7);
    db.Record("Yard", "a", 7, 8);
    db->Public_MakeTableArchiveOfOtherTable("Gate", "Yard");
    db.Record("Gate", "a", 8, 9);
    // "Door" goes to "Gate" after the old "Gate" has gone to "Yard". The order has to be
    // remembered: applied the other way round, the records of "Door" would end up in "Yard" as
    // well.
    db->Public_MakeTableArchiveOfOtherTable("Door", "Gate");
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    // "Yard" has 0 to 2 and 5 from the first "Gate" and its own 7. "Gate" has 3, 4 and 6 from
    // "Door" and its own 8.
    EXPECT_EQ(db.Read("Yard"), (std::vector{0, 1, 2, 5, 7}));
    EXPECT_EQ(db.Read("Gate"), (std::vector{3, 4, 6, 8}));
}

TEST_P(Engine, ADeletionInTwoStepsReachesADiskThatIsAway) {
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 3, 5);
    db.Split("Gate");
    // The first step takes the archives and the second the live table. Together they delete the
    // camera, so the disk that is away must be treated as after one deletion with all flags.
    db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks);
    db->Public_DeleteTable("Gate", SmSelectTables::Table);
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, ADeletedCameraKeepsWhatIsRecordedLaterAlsoAfterAKill) {
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Gate", "a", 3, 5);
    db->Public_DeleteTable("Gate", Everything);
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        db.Start({"a", "b"});
        CmTestRecorder recorder(*db, "Gate", db.GetPath("b"));
        // Records 5 to 8 are written into the bank from which the old camera still has to be
        // deleted, and the process dies before it can finish.
        recorder.Write(5, 9);
        ::raise(SIGKILL);
    }));
    db.Start({});
    for (const char* const bank : {"a", "b"}) db->Public_AddBank(db.Describe(bank));
    db->Public_SetStickers({});
    // One check comes before the repair and one after it. Neither may take the repaired recording
    // for the old one that was to be deleted.
    db->CheckDiskUsage();
    db.RunRepairs();
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 9));
}

TEST_P(Engine, ADeletionFindsAnArchiveThatIsMovedMeanwhile) {
    db.Record("Gate", "a", 0, 3);
    db.Split("Gate");
    db.Configure("a", db.LinkTo("b"));
    db->Public_TriggerArchivingOfBank(db.GetPath("b"));
    std::optional<CmManualClock> clock(std::in_place);
    std::future<void> deletion;
    db.RunTasks(CmTestProgress([&] {
        // The progress is called repeatedly during the move. Only the first call starts the
        // deletion, and the others let the move go on by returning true.
        if (deletion.valid()) return true;
        deletion = std::async(std::launch::async, [&] {
            db->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks);
        });
        // Goes on when the deletion is asleep, so it has certainly met the archive while it was
        // being moved.
        clock->AwaitWaiters(1);
        return true;
    }));
    clock.reset();  // The deletion wakes up.
    deletion.get();
    // The archive has changed its bank in the meantime. The deletion has to look for it again
    // after waiting, and only the live table is left.
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Gate"));
}

TEST_P(Engine, ASplitThatCannotBeTakenBackLosesNothing) {
    // The live table's folder moves away. After that, the disk refuses every move.
    struct SmStubbornDisk : CmForwardingFiles {
        int Rename(const char* source, const char* target, unsigned flags) override {
            // exchange returns the state before this call. The move to the name with _TEMP itself
            // passes, and each later move of a folder fails, including the one that would take the
            // split back. Files can still be renamed.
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
    // The check notices the table that was given up, and the repair brings its folder back into
    // use. Recording can go on without a restart of the server.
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
            // Lets everything pass up to and including the move to the name with _TEMP, and all
            // renames of files afterwards. Only later moves of folders get to the removal and the
            // error.
            if (!std::exchange(moved, moved || std::string_view(target).ends_with("_TEMP")) ||
                !fs::is_directory(source))
                return mNext.Rename(source, target, flags);
            // The removal of the bank starts once. It runs on another thread, because it waits for
            // the split that is stuck in this very call.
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
    // The split of the lost bank must not leave the name "Gate" reserved, or the camera could not
    // be recorded in the other bank either.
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
    // The shortest possible interval makes each check look at the age of the tables, so the second
    // check is due at once.
    db.configuration.tableSplit.checkInterval = CmTimeSpan::FromTicks(1);
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromMinutes(1);
    Restart();
    db.ConfigureTable("Gate", "<monitor_live_table_for_old_data>true</monitor_live_table_for_old_data>");
    db.Record("Gate", "a", 0, 3);
    clock.Advance(CmTimeSpan::FromMinutes(2));
    db.events.Take();
    {
        const SmUnmovableFolders disk;
        // The error must not leave CheckDiskUsage as an exception, because one camera would then
        // end the check for all others. It is reported as an event.
        db->CheckDiskUsage();
    }
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DiskUsageMonitorFailed));
    // With a working disk, the next check makes up for the split, and the failed attempt has cost
    // no record.
    db->CheckDiskUsage();
    EXPECT_THAT(Archives(), SizeIs(1));
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 3));
}

TEST_P(Engine, ADiskThatDoesNotAnswerIsReportedOnceAndHidesOnlyItsBank) {
    struct SmSilentDisk : CmForwardingFiles {
        int GetSpace(const char* path, NmFile::SmSpace& space) override {
            // Blocks until the flag is set, and then returns at once for each further call. Only
            // the path of bank "a" is affected, so the check of "b" goes on.
            if (std::string_view(path).ends_with("/a")) answers.wait(false);
            return mNext.GetSpace(path, space);
        }
        std::atomic<bool> answers = false;
    } disk;
    db.events.Take();
    // Leave tells the check not to wait for the silent bank. Two checks meet the same question
    // without an answer, and one event is enough for it.
    for (int i = 0; i < 2; ++i) db->CheckDiskUsage(SmLateBanks::Leave);
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DiskNotAnswering).Times(1));
    EXPECT_THAT(db->Public_ListBanks(), SizeIs(2)) << "Its recordings may still be written.";
    disk.answers = true;
    disk.answers.notify_all();
    db->CheckDiskUsage();
    // The earlier events were taken out above, so this is a new one. It belongs to the answer of
    // the disk and also comes once.
    EXPECT_THAT(db.events.TakeIds(), Contains(SmEventId::DiskNotAnswering).Times(1));
}

// --- Threads ---

// The bank is registered in portions, so it can be removed before it is complete.
TEST(EngineWithManyArchives, AddsRemovesAndJudgesThemWhileOthersWork) {
    // The number is large enough for the bank to be registered in more than one portion, which
    // leaves time to remove it in between.
    constexpr int archives = 1100;
    CmTestDatabase db(SmCatalogue::None);
    db.Start({"live", "archives"});
    db.Record("Gate", "live", 0, 10);
    db->Public_SetStickers({});
    const NmFile::CmDirectory bank(db.GetPath("archives"));
    // 1100 archives with 1000 bytes each are 1.1 million bytes, more than 1 MB. The checks of the
    // other thread therefore judge these archives while they come and go.
    db.Configure("archives", "<max_size_in_mb>1</max_size_in_mb>");
    // The bank is removed before its cache file is written, so that the engine does not replace
    // the file with its own.
    db->Public_RemoveBank(bank, SmBankFiles::Keep);
    int number = 0;
    // Writes the list of archives directly, because recording 1100 of them would take too long.
    // Each has its own range of time and an empty folder, and the function ends the list by
    // returning false.
    CmXmlCacheConfigHandler::WriteStorageBankCacheFile(bank.GetPath() + "/" + CacheFileName, [&](auto& table) {
        if (number == archives) return false;
        const std::uint64_t begin = static_cast<std::uint64_t>(number) * 1000;
        table = {.name = "Gate_LOCAL_" + std::to_string(number++), .size = 1000, .columns = {}, .configuration = {}};
        table.configuration.archiveSource = "Gate";
        table.columns.push_back({MediaColumnName, true, 1000, 0, 0, begin, begin + 1000, begin, begin + 1000});
        fs::create_directory(bank.GetPath() + "/" + table.name);
        return true;
    });

    const auto add = [&] { db->Public_AddBank(db.Describe("archives")); };
    std::atomic<bool> done = false;
    const auto others = std::async(std::launch::async, [&] {
        while (!done) {
            db->Public_CloseTable(db->Public_OpenTable("Gate"));
            db->CheckDiskUsage();
        }
    });
    for (int round = 0; round < 5; ++round) {
        const auto remover = std::async(std::launch::async, [&] {
            while (db->Public_ListBanks().size() < 2) std::this_thread::yield();
            db->Public_RemoveBank(bank, SmBankFiles::Keep);
        });
        add();
        remover.wait();
        EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), ElementsAre("Gate"));
        // The archives belong to "Gate" in the other bank. None of them may stay in the map when
        // their bank has gone, whatever portion was reached.
        EXPECT_THAT(db.archiveMap.GetArchivesOfTable("Gate"), IsEmpty());
    }
    done = true;
    others.wait();
    add();
    EXPECT_THAT(db.archiveMap.GetArchivesOfTable("Gate"), SizeIs(archives));
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), SizeIs(archives + 1));
}

TEST_P(Engine, TimeRangesCoverWhatIsBeingSplit) {
    CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
    std::atomic<int> written = 0;
    const auto writer = std::async(std::launch::async, [&] {
        while (written < 50) {
            recorder.Write(written, written + 1);
            ++written;
            // A split after every record keeps the table in the state between two folders for a
            // large part of the time.
            db.Split("Gate");
        }
    });
    while (written < 50 && !HasFailure()) {
        // The end is read before the ranges are asked for. Records up to here were complete at
        // that time, so each of the three answers has to reach at least this far, also in the
        // middle of a split.
        const CmTimeStamp end = TimeOfRecord(written);
        CmDatabase::CmTimeSlices ranges[3], inner;
        const NmTimeStamp::CmTimeSlice all{TimeOfRecord(0), TimeOfRecord(100)};
        CmTable& table = recorder.GetTable();
        db->Public_GetTimeRangesOfColumn(table, MediaColumnName, SmRangeSource::Columns, ranges[0]);
        db->Public_GetTimeRangesOfColumnInTimeRange(table, MediaColumnName, SmRangeSource::Columns, all, ranges[1]);
        db->Public_GetTimeRangesOfColumnExt(table, MediaColumnName, ranges[2], inner);
        for (const auto& each : ranges) EXPECT_GE(each.empty() ? TimeOfRecord(0) : each.back().GetEnd(), end);
    }
    writer.wait();
}

TEST_P(Engine, AReaderSeesEachRecordOnceWhileEverythingElseGoesOn) {
    constexpr int count = 300;
    db.configuration.tableSplit.maxTime = CmTimeSpan::FromSeconds(20);
    Restart();
    db.Record("Gate", "a", 0, 0);
    std::atomic<int> written = 0;
    std::atomic<bool> writing = true;
    const auto repeat = [&](auto step) {
        return std::async(std::launch::async, [&writing, step] {
            // Each step runs at least 8 times, and up to 40 times while the recorder is at work.
            // The tasks thus overlap with it, but cannot run on without end.
            for (int round = 0; round < 8 || (writing && round < 40); ++round) step(round);
        });
    };
    std::future<void> others[] = {
        repeat([&](int) {
            // Taken before the reading, so these records have to be found. More may have arrived
            // meanwhile, and the comparison allows for them, but a gap or a duplicate fails in any
            // case.
            const int atLeast = written;
            const std::vector<int> records = db.Read("Gate");
            EXPECT_EQ(records, Numbers(0, std::max(atLeast, static_cast<int>(records.size()))));
        }),
        repeat([&](int round) {
            // Each round has another key and switches the signing, so the table is split again and
            // again for other reasons than its age.
            db->Public_EncryptTable("Gate", {std::to_string(round), encryption_algorithm_t::Aes, 0});
            db->Public_SignTable("Gate", round % 2 == 0 ? SmSignTable::Yes : SmSignTable::No);
        }),
        repeat([&](int) {
            db->Public_CreateSticker("Gate", {"s", TimeOfRecord(0), TimeOfRecord(written)});
            db->Public_GetDiskUsageOfTable("Gate");
            db->Public_DeleteSticker("Gate", "s");
        }),
        repeat([&](int round) { Attempt([&] { db.Record("Door", "b", round * 3, round * 3 + 3); }); }),
        repeat([&](int) {
            Attempt([&] { db->Public_DeleteTable("Door", SmSelectTables::ArchivesInSameBank); });
            db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
            db->Public_AddBank(db.Describe("b"));
        })};
    {
        CmTestRecorder recorder(*db, "Gate", db.GetPath("a"));
        for (; written < count; ++written) recorder.Write(written, written + 1);
    }
    writing = false;
    // get also passes on an exception of the task, so an error on any of the threads fails the
    // test.
    for (std::future<void>& each : others) each.get();
    RestartWithoutCache();
    EXPECT_EQ(db.Read("Gate"), Numbers(0, count));
}

// --- The server's clock was ahead, so the ages of "Gate" run ahead of it. Its own clock is a day behind. ---

TEST_P(Engine, AfterAClockWasAheadASizeLimitDeletesTheOldestFirst) {
    constexpr int day = 24 * 3600;
    for (const char* const bank : {"a", "b"}) {
        CmManualClock clock(SmSleeps::AdvanceTheClock);
        std::vector<std::string> archives;
        // Writes one record of 300'000 bytes, closes the recorder and splits, so each call makes
        // an archive of its own. The list keeps the order of the calls, which is the order in
        // which they must be deleted.
        const auto record = [&](const std::string& camera, int number) {
            CmTestRecorder(*db, camera + bank, db.GetPath(bank)).Write(number, std::string(300'000, '.'));
            archives.push_back(db.Split(camera + bank));
        };
        // The first two archives are recorded while the clock is a day ahead. They look newer than
        // the six that follow, but they are the oldest and have to go first.
        clock.SetWallTime(TimeOfRecord(day));
        record("Gate", 10);
        record("Gate", 20);
        for (int second = 30; second < 90; second += 20) {
            clock.SetWallTime(TimeOfRecord(second));
            record("Door", second - 1);
            clock.SetWallTime(TimeOfRecord(second + 10));
            record("Gate", second - day);
        }
        // For the second bank the order must not depend on the memory of the engine, so a restart
        // reads it from the disk.
        if (bank == std::string("b")) Restart();
        ExpectASizeLimitDeletesTheFirst(archives, bank);
    }
}

TEST_P(Engine, WhatWasBufferedWhenABankWasLostIsNotListedWhenItReturns) {
    db.ConfigureTable("Gate", "<prebuffer_mode>disk</prebuffer_mode>");
    CmTestRecorder recorder(*db, "Gate", db.GetPath("b"));
    db->Public_BeginBufferingRecordsOfTable(recorder.GetTable());
    recorder.Write(0, 3);
    db.Split("Gate");
    db->Public_RemoveBank(db.GetPath("b"), SmBankFiles::Keep);
    // Without the cache file, the returning bank has to find out from the archive itself that its
    // records were never committed.
    fs::remove(db.GetPath("b") + "/" + CacheFileName);  // A bank that fails doesn't store it.
    db->Public_AddBank(db.Describe("b"));
    EXPECT_THAT(Archives(), IsEmpty());
}

TEST_P(Engine, AfterAClockWasAheadADeletedCameraDoesNotReturnWithItsDisk) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(3600));
    db.Record("Gate", "b", 0, 3);
    // The clock is set back by almost an hour. The disk then has records that seem to have arrived
    // at 3600, after the deletion at 20.
    clock.SetWallTime(TimeOfRecord(10));
    db.Record("Gate", "b", 3, 5);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    clock.SetWallTime(TimeOfRecord(20));
    db.Record("Gate", "a", 5, 6);
    db->Public_DeleteTable("Gate", Everything);
    clock.SetWallTime(TimeOfRecord(30));
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    db->OpenMonitoredBanks(db.repairInfo);
    // The old records have to go in spite of their late time, because the disk was already away
    // when the camera was deleted.
    EXPECT_THAT(db->Public_ListTableNames({}, SmArchives::Include), IsEmpty());
}

TEST_P(Engine, WhatIsRecordedAfterADeletionStaysIfTheClockWasAheadThen) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(TimeOfRecord(0));
    db.Record("Gate", "b", 0, 3);
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    // This time the clock is ahead when the camera is deleted, so the deletion has the time 3600.
    clock.SetWallTime(TimeOfRecord(3600));
    db.Record("Gate", "a", 3, 4);
    db->Public_DeleteTable("Gate", Everything);
    db.Stop();
    clock.SetWallTime(TimeOfRecord(20));
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    StartFromDocument({"b", "a"});
    clock.SetWallTime(TimeOfRecord(30));
    // By the clock this recording is older than the deletion, but it was made later. It must stay,
    // while records 0 to 2 of the old camera are deleted.
    db.Record("Gate", "b", 5, 6);
    db->CheckDiskUsage();
    EXPECT_EQ(db.Read("Gate"), Numbers(5, 6));
}

TEST_P(Engine, RecordingsOnADiskThatIsAwayFollowTheirCameraToItsSuccessor) {
    for (const char* const name : {"Old", "Empty"}) {
        db.Record(name, "b", 0, 3);
        db.Split(name);
        db.Record(name, "b", 3, 5);
    }
    fs::rename(db.GetPath("b"), db.GetPath("unplugged"));
    db->Public_CheckBankAvailability();
    db.Record("Old", "a", 5, 6);
    db.Record("Empty", "a", 5, 6);
    // "Empty" hands over a live table without records and an archive. The disk that is away has to
    // follow this hand-over as well as that of "Old", whose live table has records.
    db.Split("Empty");
    for (const char* const name : {"Old", "Empty"})
        db->Public_MakeTableArchiveOfOtherTable(name, std::string(name) + " 2");
    db.Stop();
    fs::rename(db.GetPath("unplugged"), db.GetPath("b"));
    StartFromDocument({"a", "b"});
    db->CheckDiskUsage();
    for (const std::string name : {"Old", "Empty"}) {
        db.Record(name + " 2", "a", 6, 7);
        db.Record(name, "b", 7, 8);
        // The successor has 0 to 4 from the disk that was away, 5 from the hand-over and its own
        // 6. The new camera with the old name starts with 7 alone.
        EXPECT_EQ(db.Read(name + " 2"), Numbers(0, 7)) << name;
        EXPECT_THAT(db.Read(name), ElementsAre(7));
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
    // The live table is new after the split at 3600, and its settings must have this time and not
    // the one from the day ahead.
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
        // The camera sends until 10 minutes have passed and is quiet afterwards, so the second
        // split has to come from the check and not from a write.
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
        // Empties the recording time, so that the archive tells nothing about its arrival and the
        // engine has to judge it by other means.
        if (camera == "of an earlier version") db->Public_SetMetaDataOfTable(*archive, RecordingTimeKey, "");
        db->Public_CloseTable(archive);
        clock.SetWallTime(TimeOfRecord(-years));
        if (camera != "running") Restart();
        db.Record(camera, "a", 5, 7);
        db.Record(camera, "a", 7, 10);  // Its table is split after the clock has been corrected.
        // The archive from second 0 now lies almost two years in the future. It must be kept, as
        // the time of a clock that is behind says nothing about its age.
        EXPECT_EQ(readAfterTheCheck(-years), Numbers(0, 10));
        EXPECT_EQ(readAfterTheCheck(10), Numbers(0, 10));
        db.Split(camera);
        EXPECT_EQ(readAfterTheCheck(20 * minute), Numbers(0, 10));
        if (camera != "running") Restart();
        // At 50 minutes no record is older than the limit of 60, although some have arrived at a
        // time that looks 700 days old.
        EXPECT_EQ(readAfterTheCheck(50 * minute), Numbers(0, 10));
        // The result is not compared here, because at 100 minutes some of the archives may be gone
        // and others not. At 150 minutes none may be left.
        readAfterTheCheck(100 * minute);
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
    db->CheckDiskUsage();
    db.Configure("a", "<max_minutes>1000</max_minutes>");
    // The deletion was queued under the wrong limit and is still in the queue, so one task runs.
    // It has to look at the limit again and leave the archive alone.
    EXPECT_EQ(db.RunTasks(), 1u);
    EXPECT_EQ(db.Read("Gate"), Numbers(0, 5));
    db.Configure("a", "<max_minutes>1</max_minutes>");
    db->CheckDiskUsage();
    // Sending the same limit again must not cancel the queued deletion, or a client that does so
    // regularly would keep archives from being deleted.
    db.Configure("a", "<max_minutes>1</max_minutes>");  // Some clients repeat their settings.
    db.RunTasks();
    EXPECT_THAT(db.Read("Gate"), IsEmpty());
}

TEST_P(Engine, WhatAnEarlierVersionHasRecordedIsAsOldAsItsRecords) {
    constexpr int day = 24 * 3600;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    std::string age;
    for (const int days : {0, 7, 8, 9}) {
        clock.SetWallTime(TimeOfRecord(days * day));
        db.Record("Gate", "a", days * day, days * day + 1);
        const CmTablePtr archive = db->Public_OpenTable(db.Split("Gate"));
        // It knows no ages, and copies that of the live table.
        if (days == 0) age = archive->GetMetaDataValue(RecordingTimeKey);
        db->Public_SetMetaDataOfTable(*archive, RecordingTimeKey, age);
        db->Public_CloseTable(archive);
    }
    // 7200 minutes are five days. At day 9 the record of day 0 is past the limit, and those of
    // days 7, 8 and 9 are at most two days old.
    db.Configure("a", "<max_minutes>7200</max_minutes>");
    // Three starts show that the judgement stays the same when it is made again from stored data.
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
    // The clock falls back by ten days and is right again at the next check. If the step forward
    // counted as time that has passed, the archive would seem ten days old and be deleted.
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
        // After each start the clock is first ten days ahead and then corrected. Each check sees
        // the wrong time, and the archives from before must not be deleted for it.
        clock.SetWallTime(TimeOfRecord(second == 0 ? 0 : 10 * 24 * 3600 + second));
        if (second != 0) Restart();
        db.Record("Gate", "a", second, second + 5);
        db.Split("Gate");
        db->CheckDiskUsage();
        db.RunTasks();
        clock.SetWallTime(TimeOfRecord(second + 5));
    }
    EXPECT_EQ(db.Read("Gate").size(), 15u);
}

TEST_P(Engine, WhileAClockIsBehindASizeLimitDeletesTheOldestFirst) {
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    std::vector<std::string> archives;
    const auto record = [&](const std::string& camera, int number) {
        CmTestRecorder(*db, camera, db.GetPath("a")).Write(number, std::string(300'000, '.'));
        archives.push_back(db.Split(camera));
    };
    for (const int number : {0, 10, 20}) {
        clock.SetWallTime(TimeOfRecord(number));
        record(number == 10 ? "Door" : "Gate", number);
    }
    // The clock falls back by 700 days before the last two recordings. By their times they would
    // be the oldest, but they arrived last and have to be kept longest.
    clock.SetWallTime(TimeOfRecord(-700 * 24 * 3600));
    Restart();
    record("Gate", 30);
    record("Door", 40);
    ExpectASizeLimitDeletesTheFirst(archives, "a");
}

TEST_P(Engine, WhatAnEarlierVersionHasRecordedGoesFirstAlsoIfItsClockWasAhead) {
    constexpr int year = 365 * 24 * 3600;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    std::vector<std::string> archives;
    for (const int number : {year, year + 10, 20, 30}) {
        // The remainder gives the server's clock: 0, 10, 20 and 30. The records of "Door"
        // themselves are a year ahead.
        clock.SetWallTime(TimeOfRecord(number % year));
        const std::string camera = number < year ? "Gate" : "Door";
        CmTestRecorder(*db, camera, db.GetPath("a")).Write(number, std::string(300'000, '.'));
        const CmTablePtr archive = db->Public_OpenTable(archives.emplace_back(db.Split(camera)));
        // Without a recording time, the engine has just the records of "Door" to go by, and they
        // lie a year in the future. These archives still have to be deleted before those of
        // "Gate".
        if (number >= year) db->Public_SetMetaDataOfTable(*archive, RecordingTimeKey, "");
        db->Public_CloseTable(archive);
    }
    clock.SetWallTime(TimeOfRecord(40));
    Restart();
    ExpectASizeLimitDeletesTheFirst(archives, "a");
}

// If an attempt fails, the archive waits longer than newer ones, which would go first when the disk is mended.
TEST_P(Engine, ArchivesWaitUntilTheirDestinationCanBeWritten) {
    db.Configure("b", "<max_size_in_mb>1</max_size_in_mb><archive><link><destination_bank>" + db.GetPath("a") +
                          "</destination_bank></link></archive>");
    // Three archives of 600'000 bytes are 1.8 MB, over the limit of 1 MB. The bank has a link to
    // "a", so the oldest would have to be moved there.
    for (const int number : {0, 10, 20}) {
        CmTestRecorder(*db, "Gate", db.GetPath("b")).Write(number, std::string(600'000, '.'));
        db.Split("Gate");
    }
    // The destination becomes read-only, so no archive can be moved. The engine must see this
    // beforehand and not try each move until it fails.
    StartFromDocument({"b", "a"}, /*lastIsReadOnly=*/true);
    db.events.Take();
    for (int i = 0; i < 2; ++i) {
        db->CheckDiskUsage();
        db.RunTasks();
    }
    const auto events = db.events.TakeIds();
    // Two checks meet the same obstacle, but one event is enough. No move may have been started,
    // so the next line excludes a failed one.
    EXPECT_THAT(events, Contains(SmEventId::ArchiveDestinationUnavailable).Times(1));
    EXPECT_THAT(events, Not(Contains(SmEventId::ArchivingTableFailed)));
}

}  // namespace
