// Interrupts each operation at every change of the disk, and checks that the next start finds every record.
//
// A kill strikes only at our own file calls. SQLite's commits lie between those, so each state of the catalogue is met
// together with the state of the files before the next change.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>

#include "Database/Engine/DatabaseForTests.h"
#include "Database/Recovery/RepairNames.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
namespace fs = std::filesystem;

namespace {

// RecordGate encrypts "Gate" with this, and the Move operation hands over the same request again
// for the target bank.
const SmEncryptionRequest Secret{"secret", encryption_algorithm_t::Aes, 0};
// The live table is left out, so a deletion with these flags touches nothing but archives.
constexpr std::uint16_t AllArchives = SmSelectTables::ArchivesInSameBank | SmSelectTables::ArchivesInOtherBanks;
constexpr std::uint16_t Everything = SmSelectTables::Table | AllArchives;

// "Gate" is encrypted and signed, with the records 0 to 2 in an archive and 3 to 5 in the live table.
void RecordGate(CmTestDatabase& database) {
    database.Start({"a", "b"});
    // Each further column would only repeat the same steps and make the sweeps longer.
    database.columns = SmColumnSet::None;
    // The table is created, encrypted and signed before anything is recorded, so both settings
    // apply to all six records. Changing them later would be an operation of its own, which is
    // what Encrypt tests.
    const CmTablePtr table = database->Public_CreateTable({"Gate", database.GetPath("a")});
    database->Public_CreateTableColumn(*table, MediaColumnName, SmCreateColumn::Exclusively);
    database->Public_CloseTable(table);
    database->Public_EncryptTable("Gate", Secret);
    database->Public_SignTable("Gate", SmSignTable::Yes);
    database.Record("Gate", "a", 0, 3);
    // Records 0 to 2 go to the archive "Old", which Import, the two archiving operations and
    // Delete address by this name.
    database.Split("Gate", "Old");
    database.Record("Gate", "a", 3, 6);
    database.Stop();
}

// Leaves the files as a process does that is killed while it records 6 and 7.
void CrashWhileRecording(CmTestDatabase& database) {
    // The signal must not end the test itself, so the body runs in another process and its changes
    // to objects in memory are lost here. What remains is the state of the files. Never means that
    // no file call fails, because the kill comes from raise().
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        database.Start({"a", "b"});
        // The recorder is still open when the signal arrives. SIGKILL runs no destructors, so
        // neither the recorder nor the database gets to close its files.
        CmTestRecorder recorder(*database, "Gate", database.GetPath("a"), database.columns);
        recorder.Write(6, 8);
        ::raise(SIGKILL);
    }));
}

// Copies the archive "Old" chunk by chunk into a new table "Copy" in the other bank. Both ends are
// closed on success and on failure, so that the operation can be repeated in the same process.
void ImportOld(CmTestDatabase& database) {
    database->Public_CloseTable(database->Public_CreateTable({"Copy", database.GetPath("b")}));
    const auto reader = database->Public_OpenTableDumpReader("Old");
    std::shared_ptr<CmDumpWriter> writer;
    // The writer is opened inside the block so that the reader is also closed if that fails. In
    // this case `writer` is still null when the handler runs.
    try {
        writer = database->Public_OpenTableDumpWriter("Copy");
        for (CmChunk chunk; database->Public_GetNextChunkOfTableDump(*reader, chunk);)
            database->Public_PutNextChunkOfTableDump(*writer, chunk);
        // The commit comes only after the last chunk. "Elsewhere" is the source that
        // ExpectNothingLost looks for in the configuration of a finished import.
        database->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, "Elsewhere");
    } catch (const NmError::CmError&) {
        // This closes the writer without a commit, so the chunks put so far do not count as an
        // import.
        database->Public_CloseTableDumpWriterOnly("Copy", writer.get());
        database->Public_CloseTableDumpReader("Old", reader.get());
        // The failure has to reach the caller, because ByAFailedWriteCanBeRepeated runs the
        // operation again only if it has thrown.
        throw;
    }
    database->Public_CloseTableDumpReader("Old", reader.get());
}

// Thinning by one millisecond keeps every record, but copies them one by one. A failure is only an event, so this
// throws if the archive has stayed.
void ArchiveOld(CmTestDatabase& database, const std::string& linkOptions) {
    // Bank "a" gets a link to "b", and the next call names the destination of that link. With
    // empty options the archive is taken over without thinning.
    database.Configure("a", database.LinkTo("b", linkOptions));
    database->Public_TriggerArchivingOfBank(database.GetPath("b"));
    database.RunTasks();
    if (database->Public_TableExists("Old", SmArchives::Include)) NM_THROW(NmError::CmError, "Not archived");
}

// One row of the table of operations that the tests below interrupt. The two numbers describe
// which records must be readable afterwards, whatever the moment of the interruption.
struct SmOperation {
    const char* name;
    // Null stands for the start after a crash, with its recovery and its repairs.
    void (*run)(CmTestDatabase&);
    // The records from `firstKept` up to `end` must survive. Earlier ones are being deleted.
    int firstKept = 0;
    // Exclusive, so the default of 6 covers the records 0 to 5 of RecordGate. RecoverAndRepair
    // sets 8, because the records 6 and 7 written before the crash must survive as well.
    int end = 6;
};
// GoogleTest finds this overload by the type of the argument. Without it, a failure would print
// the bytes of the structure instead of the operation's name.
void PrintTo(const SmOperation& operation, std::ostream* out) { *out << operation.name; }

// The lambdas capture nothing, because only such lambdas convert to the plain function pointer in
// SmOperation. An operation that is repeated after a failure must cope with what its first try has
// left.
const SmOperation Operations[] = {
    {"Create",
     [](CmTestDatabase& database) {
         const CmTablePtr table = database->Public_CreateTable({"Door", database.GetPath("b")});
         // The failure is held back until the table is closed and is then reported by a new
         // exception. OrOpen accepts a column that an earlier try has already created.
         const bool done =
             Attempt([&] { database->Public_CreateTableColumn(*table, MediaColumnName, SmCreateColumn::OrOpen); });
         database->Public_CloseTable(table);
         if (!done) NM_THROW(NmError::CmError, "No column");
     }},
    {"Split", [](CmTestDatabase& database) { database.Split("Gate"); }},
    {"SplitWhileRecording",
     [](CmTestDatabase& database) {
         // This recorder stays open across the split and writes again after it. Its records 6 to 8
         // lie beyond `end`, so they may be missing after an interruption, but the records 0 to 5
         // may not.
         CmTestRecorder recorder(*database, "Gate", database.GetPath("a"), database.columns);
         recorder.Write(6, 8);
         // A second cursor splits the table too.
         CmTestRecorder(*database, "Gate", database.GetPath("a"), database.columns).Close();
         recorder.Write(8, 9);
         recorder.Close();
     }},
    {"Encrypt",
     [](CmTestDatabase& database) {
         // The password and the algorithm both differ from those of RecordGate, so an interruption
         // can leave either the old or the new setting in force.
         database->Public_EncryptTable("Gate", {"other", encryption_algorithm_t::Des, 16});
     }},
    {"Move",
     [](CmTestDatabase& database) {
         // After this the live table may be in either bank, depending on the moment of the
         // interruption. ExpectRecovered finds out which.
         database->Public_MoveTableToOtherBank("Gate", database.GetPath("b"), Secret, SmSignTable::Yes);
     }},
    {"Import", ImportOld},
    {"ArchiveWhole", [](CmTestDatabase& database) { ArchiveOld(database, ""); }},
    {"ArchiveByRecord",
     [](CmTestDatabase& database) {
         ArchiveOld(database, "<minimum_millisecs_between_records>1</minimum_millisecs_between_records>");
     }},
    {"Delete",
     [](CmTestDatabase& database) {
         // A repeated run may find the archive gone already, and then there is nothing left to do.
         // The 3 below allows for the loss of the records 0 to 2, which are the content of "Old".
         if (database->Public_TableExists("Old", SmArchives::Include)) database->Public_DeleteTable("Old", Everything);
     },
     3},
    {"RecoverAndRepair", nullptr, 0, 8},
};

// Each test sweeps over the changes of the disk. SetUp builds the starting state once and saves
// it. A round then restores it, runs the operation with a fault at one particular change, and lets
// ExpectRecovered start the database again and examine it. The sweep ends with the first round
// whose fault was never reached, or with the first failure.
class Interrupted : public testing::TestWithParam<std::tuple<SmOperation, SmCatalogue>> {
protected:
    void SetUp() override {
        RecordGate(mDatabase);
        // Without a function the crash itself is part of the starting state, and the operation is
        // the start that follows it.
        if (mOperation.run == nullptr) CrashWhileRecording(mDatabase);
        fs::copy(mDatabase.folder.GetPath(), mSaved.GetPath(), fs::copy_options::recursive);
    }
    // The database is stopped first so that it does not work on files that are being replaced. The
    // events of earlier rounds are dropped last, since stopping may add some, and ExpectRecovered
    // must judge its own round only.
    void Restore() {
        mDatabase.Stop();
        for (const auto& entry : fs::directory_iterator(mDatabase.folder.GetPath())) fs::remove_all(entry);
        fs::copy(mSaved.GetPath(), mDatabase.folder.GetPath(), fs::copy_options::recursive);
        mDatabase.events.Take();
    }
    void Start() {
        mDatabase.Start({"a", "b"});
        mDatabase->Public_SetStickers({});
    }
    // `arm` is called where the faults are to begin.
    void Run(const std::function<void()>& arm) {
        // Recovery takes place within Start, so its faults must be armed before. For all other
        // operations the start is left undisturbed, and change 1 is the first change made by the
        // operation itself.
        if (mOperation.run == nullptr) arm();
        Start();
        if (mOperation.run == nullptr) return;
        arm();
        mOperation.run(mDatabase);
    }

    void ExpectNothingLost() {
        // SplitWhileRecording may yield 0 to 8, for example, of which 6 to 8 are cut off here
        // before the comparison with 0 to 5.
        std::vector<int> records = mDatabase.Read("Gate");
        // The operation itself may have recorded.
        while (!records.empty() && records.back() >= mOperation.end) records.pop_back();
        // Only Delete can pass through this branch, as its `firstKept` is 3: it may leave 0 to 5
        // or 3 to 5, but not 1 to 5. For the others `firstKept` is 0, so the first expectation
        // repeats the failed comparison and reports it.
        if (records != Numbers(0, mOperation.end)) {
            EXPECT_EQ(records, Numbers(mOperation.firstKept, mOperation.end));
            EXPECT_FALSE(mDatabase->Public_TableExists("Old", SmArchives::Include)) << "It is partly deleted.";
        }
        // An interrupted import may leave an empty table "Copy". As soon as it has data, it must
        // have all three records of "Old" and the source given at the commit.
        if (mDatabase->Public_TableExists("Copy", SmArchives::Include) && mDatabase->Public_TableHasData("Copy")) {
            EXPECT_EQ(mDatabase.Read("Copy"), Numbers(0, 3)) << "An import is whole or absent.";
            EXPECT_EQ(mDatabase->Public_GetConfigurationOfTable("Copy").archiveSource, "Elsewhere");
        }
        const SmTableConfiguration gate = mDatabase->Public_GetConfigurationOfTable("Gate");
        // The live table must not have taken over the source that marks an imported archive.
        EXPECT_EQ(gate.archiveSource, "");
        // Encrypt changes the algorithm, and both the old and the new one are acceptable. Losing
        // the encryption altogether is not.
        EXPECT_NE(gate.encryptionAlgorithm, encryption_algorithm_t::Disabled);
        EXPECT_EQ(gate.signingAlgorithm, signing_algorithm_t::Sha2);
        // "Door" comes from Create and "Copy" from Import. Any other live table would be a remnant
        // of an interrupted step.
        for (const std::string& name : mDatabase->Public_ListTableNames({}, SmArchives::Exclude))
            EXPECT_TRUE(name == "Gate" || name == "Door" || name == "Copy") << name;
    }
    // Also checks that recording continues, and that the key in use is the stored one.
    void ExpectRecovered() {
        Start();
        ExpectNothingLost();
        // For RecoverAndRepair the faults may strike the repair itself, so its failure can be
        // among the events since Restore. In the other operations the faults begin only after the
        // start, and no repair may fail.
        for (const CmDatabaseEvent& event : mDatabase.events.Take())
            EXPECT_FALSE(event.GetId() == SmEventId::RepairingTableFailed && mOperation.run != nullptr)
                << event.GetMessage();
        // A table in "b" shows a completed move only for the operation Move, because Create and
        // Import put their own tables there.
        const bool moved = !mDatabase->Public_ListTableNames(mDatabase.GetPath("b"), SmArchives::Exclude).empty() &&
                           mOperation.name == std::string("Move");
        // The number 20 is higher than that of any record written before, so it must be the last
        // one read.
        mDatabase.Record("Gate", moved ? "b" : "a", 20, 21);
        EXPECT_EQ(mDatabase.Read("Gate").back(), 20);
        // Of two tables with the same place, one counts as a copy.
        const CmTablePtr table = mDatabase->Public_OpenTable("Gate");
        const std::vector<SmRecordedTable> tables = mDatabase->Public_GetRecordedTables(*table).value();
        // emplace() keeps the first slice stored for a place and returns that entry. A second
        // table with the same place must therefore have the same slice, or one of two different
        // recordings would be taken for a copy and be passed over.
        std::map<NmTimeStamp::CmTimeStamp, NmTimeStamp::CmTimeSlice> places;
        for (const SmRecordedTable& each : tables)
            EXPECT_EQ(places.emplace(each.recordingPlace, each.slice).first->second, each.slice);
        mDatabase->Public_CloseTable(table);
        mDatabase.Stop();
        // A folder with this suffix beside a bank would show that a repair had given something up.
        for (const char* const bank : {"a", "b"})
            EXPECT_FALSE(fs::exists(mDatabase.GetPath(bank) + UnrepairableFolderSuffix)) << bank;
    }

    // Members are constructed in this order and destroyed in reverse. The skipped syncs and the
    // manual clock are thus in effect before the database exists and until it is gone.
    const CmSkippedSyncs mSkippedSyncs{};
    CmManualClock mClock{SmSleeps::AdvanceTheClock};
    const SmOperation mOperation = std::get<0>(GetParam());
    // On Linux this folder is in memory, which matters because the copy is read again in each
    // round.
    const CmTemporaryFolder mSaved{"/dev/shm"};
    CmTestDatabase mDatabase{std::get<1>(GetParam())};
};

// Closing a file changes nothing that a kill would not, and neither does a sync, so the sweep does not stop at them.
class CmKilledFiles : public CmFaultyFiles {
public:
    CmKilledFiles() : CmFaultyFiles(Never, SmFault::Kill) {}
    // The call goes straight to the next layer, past the counting in CmFaultyFiles, so a close
    // does not use up a round.
    int Close(int file) override { return mNext.Close(file); }
    int Sync(int) override { return 0; }
};

TEST_P(Interrupted, ByAKillLosesNothing) {
    // Round n kills the process at its n-th change. The round that survives ends the loop, but is
    // checked like the others, so the undisturbed operation is tested too.
    bool killed = true;
    for (int change = 1; killed && !HasFailure(); ++change) {
        SCOPED_TRACE(change);
        Restore();
        // The kill is armed inside the other process, because only Run knows when the start is
        // over and the counting may begin. Everything after this call works with the files alone.
        killed = IsKilledAt(CmFaultyFiles::Never, [&] {
            CmKilledFiles files;
            Run([&] { files.FailAt(change); });
        });
        ExpectRecovered();
    }
}

TEST_P(Interrupted, ByAFailedWriteCanBeRepeated) {
    bool struck = true;
    for (int change = 1; struck && !HasFailure(); ++change) {
        SCOPED_TRACE(change);
        Restore();
        bool done = false;
        {
            // The block ends the faults before the operation is repeated. HasStruck must be asked
            // before that, while the object still exists.
            CmFaultyFiles files;
            done = Attempt([&] { Run([&] { files.FailAt(change); }); });
            struck = files.HasStruck();
        }
        // The database keeps running, so the repetition also shows that its state in memory has
        // survived the failure. An operation that succeeded in spite of the fault is not run
        // twice. For RecoverAndRepair the start itself may have failed, which leaves no running
        // database to examine.
        if (mOperation.run != nullptr) {
            if (!done) mOperation.run(mDatabase);
            ExpectNothingLost();
        }
        ExpectRecovered();
    }
}

// After the first change that fails, all others fail too, and so do reads if the disk is gone altogether.
class CmDeadDisk : public CmFaultyFiles {
public:
    // A disk that is not gone refuses changes but can still be read, so the code can see what it
    // had finished. One that is gone also refuses to open and read files.
    explicit CmDeadDisk(bool isGone) : CmFaultyFiles(Never, SmFault::AllAfter, EIO), mIsGone(isGone) {}
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        return IsGone() ? -1 : CmFaultyFiles::Open(folder, path, flags, mode);
    }
    ssize_t Read(int file, void* buffer, std::size_t count) override {
        return IsGone() ? -1 : CmFaultyFiles::Read(file, buffer, count);
    }
    ssize_t ReadAt(int file, void* buffer, std::size_t count, std::uint64_t offset) override {
        return IsGone() ? -1 : CmFaultyFiles::ReadAt(file, buffer, count, offset);
    }

private:
    // The error code is set here because the callers return -1 at once when the answer is true.
    // Until the first failure HasStruck is false, so reads work normally up to that moment.
    bool IsGone() const {
        errno = EIO;
        return mIsGone && HasStruck();
    }
    const bool mIsGone;
};

TEST_P(Interrupted, ByADeadDiskLosesNothing) {
    bool struck = true;
    for (int change = 1; struck && !HasFailure(); ++change) {
        SCOPED_TRACE(change);
        Restore();
        if (std::get<1>(GetParam()) == SmCatalogue::None) {
            // Every kind of loss takes its turn.
            const auto loss = static_cast<CmPowerCut::SmLoss>(change % 3);
            // The rounds 1, 4 and 7 use the same kind of loss, so each change is met by one kind
            // and not by all three.
            CmPowerCut cut(mDatabase.folder.GetPath(), CmPowerCut::Never, loss);
            Attempt([&] { Run([&] { cut.CutAt(change); }); });
            struck = cut.HasStruck();
            // HasStruck is read before this explicit cut, since it has to tell whether the
            // operation got as far as the chosen change. Otherwise the sweep might not end.
            cut.Cut();
            mDatabase.Stop();
        } else {
            // The power cut cannot follow SQLite's writes, so here the banks' disk fails while the catalogue's disk
            // keeps working.
            CmDeadDisk files(/*isGone=*/change % 2 == 0);
            // Odd rounds have a disk that refuses changes only, and even rounds have one that is
            // gone.
            Attempt([&] { Run([&] { files.FailAt(change); }); });
            struck = files.HasStruck();
            // The database is stopped while the faults are still in effect, so that closing it
            // cannot write anything that the dead disk would have refused.
            mDatabase.Stop();
        }
        ExpectRecovered();
    }
}

// Keeps the different states that the catalogue has before changes of the banks' folders.
class CmCatalogueStates : public CmForwardingFiles {
public:
    using CmFiles = std::map<fs::path, std::string>;

    // The first state is the one from before the operation, kept even if no change follows.
    explicit CmCatalogueStates(fs::path folder) : mFolder(std::move(folder)) { Keep(); }
    // The comma operator makes Keep run before the change is forwarded. A commit to the catalogue
    // that precedes the renaming of a folder is thus seen together with the old name.
    int Rename(const char* source, const char* target, unsigned flags) override {
        return Keep(), CmForwardingFiles::Rename(source, target, flags);
    }
    int Remove(int folder, const char* name, int flags) override {
        return Keep(), CmForwardingFiles::Remove(folder, name, flags);
    }
    int MakeFolder(int folder, const char* name) override {
        return Keep(), CmForwardingFiles::MakeFolder(folder, name);
    }
    // Reads all files of the catalogue's folder into memory. A state is compared with the last one
    // only, so several changes without a commit between them add nothing, while a state that
    // returns later is kept again.
    void Keep() {
        CmFiles files;
        for (const auto& entry : fs::directory_iterator(mFolder)) {
            std::ifstream file(entry.path(), std::ios::binary);
            files[entry.path()].assign(std::istreambuf_iterator<char>(file), {});
        }
        if (states.empty() || states.back() != files) states.push_back(std::move(files));
    }

    std::vector<CmFiles> states;

private:
    const fs::path mFolder;
};

// The power is cut after the operation, and the catalogue's disk loses writes that it had acknowledged.
TEST_P(Interrupted, ByAKillWithAnOlderCatalogueLosesNothing) {
    if (std::get<1>(GetParam()) == SmCatalogue::None) return;
    std::vector<CmCatalogueStates::CmFiles> states;
    {
        // The object can be created only when Run calls `arm`, which is why it is optional. It is
        // destroyed with this block, so that the restoring below does not add states.
        std::optional<CmCatalogueStates> catalogue;
        Run([&] { catalogue.emplace(mDatabase.folder / "catalogue"); });
        states = std::move(catalogue->states);
    }
    // The saved state is replaced by the one after the operation, so that Restore now brings back
    // the finished banks. The database is still running during the copy, as it would be when the
    // power fails.
    for (const auto& entry : fs::directory_iterator(mSaved.GetPath())) fs::remove_all(entry);
    fs::copy(mDatabase.folder.GetPath(), mSaved.GetPath(), fs::copy_options::recursive);
    // With a single state the catalogue would not have changed, and the test would prove nothing.
    EXPECT_GT(states.size(), 1u);
    for (std::size_t i = 0; i < states.size() && !HasFailure(); ++i) {
        SCOPED_TRACE(i);
        Restore();
        // Files that the older state did not have must go as well, so the folder is emptied before
        // the content is written back.
        for (const auto& entry : fs::directory_iterator(mDatabase.folder / "catalogue")) fs::remove_all(entry);
        for (const auto& [path, content] : states[i]) std::ofstream(path, std::ios::binary) << content;
        ExpectRecovered();
    }
}

// The power is cut in the middle of the operation, and the catalogue describes what was there before.
TEST_P(Interrupted, ByAKillWithTheCatalogueFromBeforeLosesNothing) {
    if (std::get<1>(GetParam()) == SmCatalogue::None) return;
    const CmTemporaryFolder older("/dev/shm");
    const std::string catalogue = mDatabase.folder / "catalogue";
    constexpr auto replace = fs::copy_options::recursive | fs::copy_options::overwrite_existing;
    bool killed = true;
    for (int change = 1; killed && !HasFailure(); ++change) {
        SCOPED_TRACE(change);
        Restore();
        killed = IsKilledAt(CmFaultyFiles::Never, [&] {
            CmKilledFiles files;
            // The catalogue is copied first, then the description changes, and only then is the
            // kill armed. The copy therefore never knows the new description, whereas the bank
            // does. RecoverAndRepair skips this, because its faults are armed before the database
            // has been started.
            Run([&] {
                fs::copy(catalogue, older.GetPath(), replace);
                if (mOperation.run != nullptr) mDatabase.ConfigureTable("Gate", "<description>new</description>");
                files.FailAt(change);
            });
        });
        // The copy was made by the process that may have been killed, and it reaches this one
        // through the folder on disk.
        fs::copy(older.GetPath(), catalogue, replace);
        Start();
        const std::string description = mDatabase->Public_GetConfigurationOfTable("Gate").description;
        // The older catalogue must not undo the change that the bank has stored.
        EXPECT_EQ(description, mOperation.run != nullptr ? "new" : "");
        ExpectRecovered();
    }
}

// Each operation runs once without and once with a catalogue, as in "Split" and
// "SplitWithCatalogue". GoogleTest needs distinct names without spaces or punctuation.
INSTANTIATE_TEST_SUITE_P(, Interrupted,
                         testing::Combine(testing::ValuesIn(Operations),
                                          testing::Values(SmCatalogue::None, SmCatalogue::SQLite)),
                         [](const auto& info) {
                             return std::get<0>(info.param).name +
                                    std::string(std::get<1>(info.param) == SmCatalogue::SQLite ? "WithCatalogue" : "");
                         });

// Exports tell the recordings of a camera apart by their places in the order of recording.
TEST(AgeAfterAKill, IsLaterThanBeforeAlsoIfTheClockWasSetBack) {
    CmTestDatabase database(SmCatalogue::None);
    RecordGate(database);
    CrashWhileRecording(database);
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    // The clock now stands at the first record, earlier than everything that was recorded before
    // the kill.
    clock.SetWallTime(TimeOfRecord(0));
    database.Start({"a", "b"});
    const CmTablePtr table = database->Public_OpenTable("Gate");
    EXPECT_GT(table->GetRecordingPlace(), database->Public_GetRecordedTables(*table)->back().recordingPlace);
    database.Record("Gate", "a", 8, 10);
    const std::vector<SmRecordedTable> tables = database->Public_GetRecordedTables(*table).value();
    database->Public_CloseTable(table);
    // The tables hold the records 0 to 2, 3 to 5, 6 and 7, and 8 and 9, because each new recorder
    // splits the table.
    EXPECT_EQ(tables.size(), 4u);
    // The predicate finds the first pair that does not rise, so equal places fail as well as
    // falling ones.
    EXPECT_EQ(std::adjacent_find(tables.begin(), tables.end(),
                                 [](const auto& a, const auto& b) { return a.recordingPlace >= b.recordingPlace; }),
              tables.end());
}

// Its archives change one after the other, so some may have the new name already.
TEST(RenamedCameraAfterAKill, KeepsWhatAStickerLocks) {
    const CmTemporaryFolder saved("/dev/shm");
    CmTestDatabase database(SmCatalogue::None);
    RecordGate(database);
    database.Start({"a", "b"});
    // The sticker covers the records 0 to 5, which are all that "Gate" has. Record 6 of "Door"
    // lies outside.
    database->Public_SetStickers({{"Gate", {"evidence", TimeOfRecord(0), TimeOfRecord(5)}}});
    database.columns = SmColumnSet::Standard;
    database.Record("Door", "b", 6, 7);
    database.Stop();
    fs::copy(database.folder.GetPath(), saved.GetPath(), fs::copy_options::recursive);
    const auto start = [&] {
        database.Start({"a", "b"});
        database->Public_SetStickers({});
    };
    const auto rename = [&] { database->Public_MakeTableArchiveOfOtherTable("Gate", "Door"); };
    int change = 1;
    for (bool killed = true; killed && !testing::Test::HasFailure(); ++change) {
        SCOPED_TRACE(change);
        database.Stop();
        for (const auto& entry : fs::directory_iterator(database.folder.GetPath())) fs::remove_all(entry);
        fs::copy(saved.GetPath(), database.folder.GetPath(), fs::copy_options::recursive);
        killed = IsKilledAt(CmFaultyFiles::Never, [&] {
            CmKilledFiles files;
            start();
            files.FailAt(change);
            rename();
        });
        start();
        // The kill may have left archives under either name, so deletion is tried for both. What
        // the sticker locks must remain, and a refusal is no error here. The live table of "Door"
        // with record 6 is not among the flags.
        for (const char* const name : {"Gate", "Door"})
            Attempt([&] { database->Public_DeleteTable(name, AllArchives); });
        // The rename may have got far enough that a second one fails, so only the records read
        // below decide.
        if (killed) Attempt(rename);
        EXPECT_EQ(database.Read("Door"), Numbers(0, 7));
    }
    // A sweep that ended after a few changes would mean that the rename had hardly begun its work.
    // The counter is declared outside the loop for this check.
    EXPECT_GT(change, 10);
}

// An archive may have stored its new name although the disk has reported a failure.
TEST(RenamingOnADeadDisk, CanBeRepeatedWithoutARestart) {
    const CmSkippedSyncs skippedSyncs;
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    const CmTemporaryFolder saved("/dev/shm");
    CmTestDatabase database(SmCatalogue::None);
    RecordGate(database);
    database.columns = SmColumnSet::Standard;
    fs::copy(database.folder.GetPath(), saved.GetPath(), fs::copy_options::recursive);
    const auto rename = [&] { database->Public_MakeTableArchiveOfOtherTable("Gate", "Door"); };
    bool struck = true;
    for (int change = 1; struck && !testing::Test::HasFailure(); ++change) {
        SCOPED_TRACE(change);
        database.Stop();
        for (const auto& entry : fs::directory_iterator(database.folder.GetPath())) fs::remove_all(entry);
        fs::copy(saved.GetPath(), database.folder.GetPath(), fs::copy_options::recursive);
        database.Start({"a", "b"});
        database->Public_SetStickers({});
        {
            CmDeadDisk files(/*isGone=*/false);
            files.FailAt(change);
            Attempt(rename);
            struck = files.HasStruck();
        }
        database->CheckDiskUsage();
        database.RunRepairs();
        // Nothing is left to rename if the first try finished in spite of the failure. A second
        // try must succeed now, and an exception from it fails the test.
        if (database->Public_TableExists("Gate", SmArchives::Include)) rename();
        database.Record("Door", "b", 6, 7);
        EXPECT_EQ(database.Read("Door"), Numbers(0, 7));
    }
}

// The repair is tried again if the disk refuses some of its changes.
TEST(RepairAfterAKill, IsWholeWhicheverChangesTheDiskRefuses) {
    const CmSkippedSyncs skippedSyncs;
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    const CmTemporaryFolder saved("/dev/shm");
    CmTestDatabase database(SmCatalogue::None);
    ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
        database.Start({"a"});
        // This recorder is a temporary and closes at the end of the statement with the records 0
        // to 4. The next one is killed with 5 to 9, so there is one complete recording and one
        // that needs repair.
        CmTestRecorder(*database, "Gate", database.GetPath("a")).Write(0, 5);
        CmTestRecorder recorder(*database, "Gate", database.GetPath("a"));
        recorder.Write(5, 10);
        ::raise(SIGKILL);
    }));
    fs::copy(database.GetPath("a"), saved / "a", fs::copy_options::recursive);
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        // The database starts without banks, so that the folder can be exchanged before the bank
        // is added.
        database.Start({});
        fs::remove_all(database.GetPath("a"));
        fs::copy(saved / "a", database.GetPath("a"), fs::copy_options::recursive);
        database->Public_AddBank(database.Describe("a"));
        {
            // A single failure is often mended at once.
            const CmFaultyFiles first(failAt, CmFaultyFiles::SmFault::Once, EIO);
            const CmFaultyFiles second(failAt, CmFaultyFiles::SmFault::Once, EIO);
            database.RunRepairs();
            done = !second.HasStruck();
        }
        // With the faults gone, this run has to complete whatever the first one left undone.
        database.RunRepairs();
        database.Record("Gate", "a", 10, 12);
        EXPECT_EQ(database.Read("Gate"), Numbers(0, 12));
        const CmTablePtr table = database->Public_OpenTable("Gate");
        auto* const cursor = database->Public_OpenArchiveTableReadCursor(*table);
        const CmColumnId sequences = cursor->GetColumnId(CommitSequenceColumnName);
        // Record 8 belongs to the recording that was killed. Nearest may also land on a neighbour,
        // so the slice found must contain the exact time. This shows that the repaired table can
        // be searched by its commit sequences too.
        EXPECT_TRUE(cursor->MoveTo(sequences, TimeOfRecord(8), SmMoveMode::Nearest) &&
                    cursor->GetTimeSlice(sequences).Contains(TimeOfRecord(8)));
        database->Public_CloseTableReadCursor(*table, cursor);
        database->Public_CloseTable(table);
    }
}

// Both banks have a live table of the camera, and the one that was recorded last replaces the other.
TEST(TwoBanksAfterAKill, KeepTheirCameraWhicheverChangeTheDiskRefuses) {
    const CmSkippedSyncs skippedSyncs;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    const CmTemporaryFolder saved("/dev/shm");
    CmTestDatabase database(SmCatalogue::None);
    int recorded = 0;
    for (const char* const bank : {"a", "b"}) {
        // Bank "a" gets the records 0 to 4 and "b" gets 5 to 9, each with the last two in a table
        // that was never closed. The counter is raised outside this call, because the killed
        // process takes its memory with it.
        ASSERT_TRUE(IsKilledAt(CmFaultyFiles::Never, [&] {
            database.Start({bank});
            CmTestRecorder(*database, "Gate", database.GetPath(bank)).Write(recorded, recorded + 3);
            CmTestRecorder recorder(*database, "Gate", database.GetPath(bank));
            recorder.Write(recorded + 3, recorded + 5);
            ::raise(SIGKILL);
        }));
        recorded += 5;
        // This makes the recording in "b" clearly the later one, which decides that its table is
        // to stay live.
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(1));
    }
    fs::copy(database.folder.GetPath(), saved.GetPath(), fs::copy_options::recursive);
    SmBankInfo last = database.Describe("b");
    last.fromDocument = true;
    for (int failAt = 1, done = 0; !done && !testing::Test::HasFailure(); ++failAt) {
        SCOPED_TRACE(failAt);
        database.Stop();
        for (const auto& entry : fs::directory_iterator(database.folder.GetPath())) fs::remove_all(entry);
        fs::copy(saved.GetPath(), database.folder.GetPath(), fs::copy_options::recursive);
        // Only "a" is opened here, so the faults strike while "b" is being added and the two
        // tables of the camera meet.
        database.Start({"a"});
        {
            const CmFaultyFiles files(failAt, CmFaultyFiles::SmFault::Once, EIO);
            Attempt([&] { database->Public_AddBank(last); });
            database->CheckDiskUsage();  // This also waits for the threads of the banks.
            done = !files.HasStruck();
        }
        database->OpenMonitoredBanks(database.repairInfo);
        // If "b" is still missing after the retry, it is added again, this time without tolerating
        // a failure.
        if (database->Public_ListBanks().size() == 1) database->Public_AddBank(last);
        database->CheckDiskUsage();
        database.RunRepairs();
        EXPECT_EQ(database.Read("Gate"), Numbers(0, recorded));
        EXPECT_TRUE(Attempt([&] { database.Record("Gate", "b", recorded, recorded + 2); }));
        EXPECT_EQ(database.Read("Gate"), Numbers(0, recorded + 2));
        const CmTablePtr table = database->Public_OpenTable("Gate");
        // The live table must be the one in "b", since that bank was recorded last.
        EXPECT_EQ(table->GetParentPath(), database.GetPath("b"));
        database->Public_CloseTable(table);
    }
}

}  // namespace
