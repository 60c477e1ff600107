/*
 * Exercises the SQLite catalogue and its wrapper on real files in a temporary folder. The fixture
 * creates and registers two storages; the tests change them through the catalogue and read them
 * back through List, Verify or the sqlite3 tool, so the stored format is checked as well as the
 * round trip. The crash tests fork a child that dies at a chosen file change, while the parent
 * inspects what is left on disk. A storage file must exist and be registered before its rows can
 * be used, whereas Verify also works without a registration.
 */
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "Database/Catalogue/TableDatabase.h"
#include "Database/Catalogue/TableDatabaseWrapper.h"
#include "Database/Events/Logger.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace NmTesting;
using testing::EndsWith;
using testing::HasSubstr;
using testing::ThrowsMessage;
using Action = ITableDatabase::RecoveryAction;
using Result = ITableDatabase::VerifyResult;
using Row = ITableDatabase::TableData;
using Rows = std::vector<Row>;

// The base set that Verify accepts. Tests alter one entry of it, so that a different result can be
// put down to that entry.
const PragmaMap Pragmas = {{"journal_mode", "truncate"}, {"synchronous", "full"}};

// Works on a copy. The assignment replaces a key that is present, such as journal_mode, and adds
// one that is not, such as page_size.
PragmaMap PragmasWith(const char* name, const char* value) {
    PragmaMap pragmas = Pragmas;
    pragmas[name] = value;
    return pragmas;
}

// Counting from 10000 keeps the names at five digits, so their text order is their numeric order.
// List sorts by name, so its result can be compared directly with this vector.
Rows ManyRows(int count, std::size_t dataSize) {
    Rows rows;
    for (int i = 0; i < count; ++i)
        rows.push_back({std::to_string(10000 + i), Action::None, std::string(dataSize, 'x')});
    return rows;
}

// The generator refers to the local iterator and to the caller's rows, so it is valid just during
// this AddBulk call. An empty optional ends the input.
void AddAll(ITableDatabase& catalogue, const char* id, const Rows& rows) {
    auto next = rows.begin();
    catalogue.AddBulk(id, [&] { return next == rows.end() ? std::optional<Row>() : *next++; });
}

Rows ListAll(ITableDatabase& catalogue, const char* id) {
    Rows rows;
    catalogue.List(id, [&](const Row& row) { return rows.push_back(row), true; });
    return rows;
}

// Runs `work` in a child process that is killed just before SQLite's n-th write, truncation or deletion. Returns false
// if the work finished first.
bool IsKilledAt(int change, const std::function<void()>& work) {
    // Static, because the replacement functions are plain function pointers and cannot capture.
    // The child counts down in its own copy of the process, so the parent's value is untouched.
    static int remaining;
    static const auto count = [] {
        // The count falls before the real call is made: with change = 3, two calls take effect and
        // the third never happens. SIGKILL cannot be caught, so no destructor or rollback runs, as
        // in a real crash.
        if (--remaining == 0) raise(SIGKILL);
    };
    const pid_t child = fork();
    if (child == 0) {
        remaining = change;
        const auto replace = [](const char* name, auto function) {
            sqlite3_vfs* const vfs = sqlite3_vfs_find(nullptr);
            vfs->xSetSystemCall(vfs, name, reinterpret_cast<sqlite3_syscall_ptr>(function));
        };
        // Which of the three calls writes depends on how SQLite was built.
        const auto writeAt =
            +[](int file, const void* data, size_t size, off_t at) { return count(), pwrite(file, data, size, at); };
        // The unary plus turns a lambda without captures into the function pointer that the cast
        // in replace needs. The lambdas can still use count because it is static.
        replace("pwrite", writeAt);
        replace("pwrite64", writeAt);
        replace(
            "write", +[](int file, const void* data, size_t size) { return count(), write(file, data, size); });
        // With journal_mode truncate, SQLite commits by cutting the journal to zero length, so a
        // truncation can be the decisive step.
        replace(
            "ftruncate", +[](int file, off_t length) { return count(), ftruncate(file, length); });
        replace(
            "unlink", +[](const char* path) { return count(), unlink(path); });
        // An exception that left work would unwind into the child's copy of the test. Because of
        // noexcept it terminates the child instead, and the parent sees an abnormal status.
        [&]() noexcept { work(); }();
        // Skips exit handlers and destructors, because the child shares the test's files with the
        // parent, which still needs them.
        _exit(0);
    }
    int status = 0;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    const bool killed = WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL;
    // Two endings are accepted: death by SIGKILL, or exit code 0. Any other signal or code fails
    // the test and prints the raw status.
    EXPECT_TRUE(killed || status == 0) << status;
    return killed;
}

// The storages "A" and "B" exist, are registered and have the sync key "KEY".
class Catalogue : public testing::Test {
protected:
    // The apostrophe in the path would break a statement that pasted the value into its SQL text
    // without quoting.
    Catalogue() {
        for (const char* id : {"A", "B"}) {
            mCatalogue->Create(id, "/banks/it's");
            mCatalogue->Register(id);
            mCatalogue->SetSyncKey(id, "KEY");
        }
    }
    std::string RunTool(const std::string& file, const std::string& sql) {
        // The empty init file keeps a user's own sqlite3 settings from changing the output that
        // the tests compare.
        CmProgram tool({"sqlite3", "-init", "/dev/null", "-batch", mFolder / file, sql});
        const std::string output = tool.ReadAll();
        EXPECT_EQ(tool.Wait(), 0) << output;
        return output;
    }
    // Overwrites the last 4096 bytes, one page of SQLite's default size, and keeps the file's
    // length. 0xFF is no valid page type, so reading that page fails while the pages before it
    // stay intact. The file must hold at least 4096 bytes, or replace throws.
    void DamageLastPage() {
        std::string bytes = ReadText(mFolder / "A.sqlite3");
        WriteText(mFolder / "A.sqlite3", bytes.replace(bytes.size() - 4096, 4096, 4096, '\xFF'));
    }

    // In memory, because these tests commit hundreds of times and none of them depends on a sync.
    CmTemporaryFolder mFolder{"/dev/shm"};
    // Declared after mFolder because it needs the folder's path. Members are destroyed in reverse
    // order, so this reference to the catalogue goes before the folder does.
    const std::shared_ptr<TableDatabase> mCatalogue = std::make_shared<TableDatabase>(mFolder.GetPath(), Pragmas);
};

// Pins the stored format, which existing files depend on. Recreate appears as its number 4, the
// second sync key replaces the first, and the quotes in path and data arrive unchanged.
TEST_F(Catalogue, TheSqliteToolShowsOurSchemaAndRows) {
    TableDatabase catalogue(mFolder.GetPath(), PragmasWith("page_size", "8192"));
    catalogue.Create("C", "/banks/it's");
    catalogue.Register("C");
    catalogue.SetSyncKey("C", "old");
    catalogue.SetSyncKey("C", "new");
    catalogue.Add("C", "Gate", Action::Recreate, "<'text'/>");
    EXPECT_EQ(
        RunTool("C.sqlite3",
                "SELECT sql FROM sqlite_master; SELECT * FROM Tables; SELECT * FROM Properties; PRAGMA page_size"),
        "CREATE TABLE Tables (Name TEXT NOT NULL UNIQUE COLLATE NOCASE,State INTEGER NOT NULL,"
        "Data TEXT NOT NULL,  PRIMARY KEY(Name)) WITHOUT ROWID\n"
        "CREATE TABLE Properties (Name TEXT NOT NULL UNIQUE COLLATE NOCASE,Value TEXT NOT NULL,  "
        "PRIMARY KEY(Name)) WITHOUT ROWID\n"
        "Gate|4|<'text'/>\nschemaversion|1\nstoragepath|/banks/it's\nsynckey|new\n8192\n");
}

// The tool's schema differs from ours in letter case, constraints and rowid use, and must load all
// the same.
TEST_F(Catalogue, LoadsAFileThatTheSqliteToolMade) {
    RunTool("main.sqlite3",
            "CREATE TABLE tables (name TEXT PRIMARY KEY COLLATE NOCASE, state INTEGER, data TEXT);"
            "CREATE TABLE properties (name TEXT PRIMARY KEY COLLATE NOCASE, value TEXT);"
            "INSERT INTO properties VALUES ('schemaversion', '1'), ('synckey', 'abc');"
            "INSERT INTO tables VALUES ('a', 6, 'text'), ('b', 99, NULL)");
    // The stored key is abc, so the key comparison ignores case. The storage is not registered
    // yet, which Verify does not require.
    EXPECT_EQ(mCatalogue->Verify(true, "main", "ABC"), Result::Valid);
    mCatalogue->Register("main");
    // State 99 has no named action and is passed on as it is, and the NULL in the data column does
    // not stop the listing.
    EXPECT_EQ(ListAll(*mCatalogue, "main"), (Rows{{"a", Action::RestoreConfiguration, "text"}, {"b", Action{99}, ""}}));
    RunTool("main.sqlite3", "UPDATE properties SET value = '2' WHERE name = 'schemaversion'");
    EXPECT_EQ(mCatalogue->Verify(true, "main", "ABC"), Result::OutOfDate);
}

TEST_F(Catalogue, ChangesRowsByNameInAnyLetterCase) {
    AddAll(*mCatalogue, "A", {{"d", Action::None, "4"}, {"B", Action::None, "2"}, {"c", Action::Repair, "3"}});
    mCatalogue->Add("a", "a", Action::Delete, "");
    mCatalogue->Update("A", "A", Action::None, "one");
    mCatalogue->UpdateState("A", "b", Action::Recreate);
    mCatalogue->UpdateData("A", "C", "three");
    mCatalogue->Delete("A", "D");
    // Rows keep the spelling they were added with: the update through "b" leaves the name "B". The
    // order ignores case too; by bytes, "B" would come before "a".
    const Rows expected{{"a", Action::None, "one"}, {"B", Action::Recreate, "2"}, {"c", Action::Repair, "three"}};
    EXPECT_EQ(ListAll(*mCatalogue, "A"), expected);

    EXPECT_THROW(mCatalogue->Add("A", "b", Action::None, ""), TableDatabaseException);
    EXPECT_THAT([&] { mCatalogue->Delete("A", "d"); },
                ThrowsMessage<CmDatabaseError>(
                    EndsWith("::Delete execution failed, too many rows or no rows were affected in storageID:A")));
    EXPECT_THAT(
        [&] {
            // The two names differ in case alone, so the second insert fails after the first has
            // succeeded. The listing below shows that the first was rolled back.
            AddAll(*mCatalogue, "A", {{"new", Action::None, ""}, {"NEW", Action::None, ""}});
        },
        ThrowsMessage<CmDatabaseError>(HasSubstr("AddBulk failed, the transaction has been rolled back.")));
    // The row "missing" does not exist in B, so the change fails as a whole, and the row "a" in A
    // must not keep the state Delete.
    EXPECT_THROW(mCatalogue->ChangeDataOwnership("A", "a", Action::Delete, "B", "missing", Action::None, ""),
                 CmDatabaseError);
    EXPECT_EQ(ListAll(*mCatalogue, "A"), expected);

    int seen = 0;
    // The callback returns true for the first row (1 < 2) and false for the second (2 < 2), so the
    // third row is never visited.
    mCatalogue->List("A", [&](const Row&) { return ++seen < 2; });
    EXPECT_EQ(seen, 2);
}

TEST_F(Catalogue, VerifyFollowsTheLifeOfAFile) {
    EXPECT_EQ(mCatalogue->Verify(true, "A", "key"), Result::Valid);
    EXPECT_EQ(mCatalogue->Verify(true, "A", "other"), Result::OutOfDate);
    mCatalogue->Add("A", "a", Action::None, "");
    mCatalogue->Truncate("A");
    EXPECT_EQ(mCatalogue->Verify(true, "A", "KEY"), Result::Valid);
    EXPECT_EQ(ListAll(*mCatalogue, "A"), Rows());

    // SQLite takes a file without bytes for a database without tables, while 5000 letters are no
    // database at all. Verify reports both in the same way.
    for (const std::string& content : {std::string(), std::string(5000, 'x')}) {
        WriteText(mFolder / "A.sqlite3", content);
        EXPECT_EQ(mCatalogue->Verify(true, "A", "KEY"), Result::TablesMissing);
        mCatalogue->Recreate("A", "/bank");
        // Recreate stores no sync key, so the new file counts as outdated until SetSyncKey is
        // called.
        EXPECT_EQ(mCatalogue->Verify(true, "A", ""), Result::OutOfDate);
    }

    // The id is given in the other letter case and must still lead to A.sqlite3. Remove also ends
    // the registration, which is why the listing below throws.
    mCatalogue->Remove("a");
    EXPECT_EQ(mCatalogue->Verify(true, "A", "KEY"), Result::FileMissing);
    EXPECT_FALSE(std::filesystem::exists(mFolder / "A.sqlite3-journal"));
    EXPECT_THROW(ListAll(*mCatalogue, "A"), CmDatabaseError);
}

TEST_F(Catalogue, VerifyRefusesUnsafeOrUnknownPragmas) {
    for (const PragmaMap& pragmas : {PragmaMap{{"journal_mode", "delete"}}, PragmasWith("journal_mode", "WAL"),
                                     PragmasWith("synchronous", "NORMAL"), PragmasWith("cache_size=1;--", "1"),
                                     PragmasWith("colour", "red"), PragmasWith("select", "1")})
        EXPECT_EQ(TableDatabase(mFolder.GetPath(), pragmas).Verify(true, "A", "KEY"), Result::InvalidPragmas);
    EXPECT_THROW(TableDatabase(mFolder.GetPath(), PragmasWith("colour", "red")).Create("C", ""), CmDatabaseError);
}

TEST_F(Catalogue, VerifyReportsMissingRights) {
    std::filesystem::permissions(mFolder / "A.sqlite3", std::filesystem::perms::owner_read);
    std::filesystem::permissions(mFolder / "B.sqlite3", std::filesystem::perms::none);
    // Permission bits do not stop root, so the checks have to run as an ordinary user.
    const CmOrdinaryUser user({mFolder.GetPath(), mFolder / "A.sqlite3", mFolder / "A.sqlite3-journal"});
    EXPECT_EQ(mCatalogue->Verify(false, "A", "KEY"), Result::Valid);
    EXPECT_EQ(mCatalogue->Verify(true, "A", "KEY"), Result::NoAccess);
    EXPECT_EQ(mCatalogue->Verify(false, "B", "KEY"), Result::NoAccess);
    EXPECT_THROW(mCatalogue->Add("A", "a", Action::None, ""), TableDatabaseReadOnlyException);
}

TEST_F(Catalogue, ADamagedPageIsNotTheEndOfTheRows) {
    // 200 rows of 200 bytes are about 40000 bytes, roughly ten pages, so the damaged page comes
    // after readable rows.
    AddAll(*mCatalogue, "A", ManyRows(200, 200));
    DamageLastPage();
    EXPECT_THROW(ListAll(*mCatalogue, "A"), TableDatabaseException);
    // Truncating would fail too, so an outdated catalogue has to be recreated.
    EXPECT_EQ(mCatalogue->Verify(true, "A", "other"), Result::TablesMissing);
}

TEST_F(Catalogue, AKilledAddBulkLeavesAllOrNothing) {
    const Rows rows = ManyRows(50, 500);
    int change = 1;
    // Each round kills the child one change later, until the work finishes before its turn comes.
    for (; IsKilledAt(change, [&] { AddAll(*mCatalogue, "A", rows); }); ++change) {
        const Rows found = ListAll(*mCatalogue, "A");
        ASSERT_TRUE(found.empty() || found == rows) << change;
        // Clears a commit that got through before the kill. Otherwise the next AddBulk would fail
        // on names that exist already.
        mCatalogue->Truncate("A");
    }
    // Guards against a loop that ends early because the replaced calls were never reached. The run
    // that finished skips Truncate, so its rows are still there.
    EXPECT_GT(change, 10);
    EXPECT_EQ(ListAll(*mCatalogue, "A"), rows);
}

TEST_F(Catalogue, AKilledChangeOfOwnershipChangesBothFilesOrNeither) {
    mCatalogue->Add("A", "to", Action::Delete, "");
    mCatalogue->Add("B", "from", Action::None, "old");
    int unchanged = 0, changed = 0;
    // Starting with killed = 1 makes the loop run at least once, and the last round, which nobody
    // kills, is checked like the others.
    for (int change = 1, killed = 1; killed; ++change) {
        SCOPED_TRACE(change);
        killed = IsKilledAt(change, [&] {
            mCatalogue->ChangeDataOwnership("B", "from", Action::Delete, "A", "to", Action::None, "new");
        });
        // The row in A tells whether the commit happened, and the row in B must then agree with
        // it.
        const bool moved = ListAll(*mCatalogue, "A") == Rows{{"to", Action::None, "new"}};
        ASSERT_EQ(ListAll(*mCatalogue, "B"), (Rows{{"from", moved ? Action::Delete : Action::None, "old"}}));
        ++(moved ? changed : unchanged);
        mCatalogue->Update("A", "to", Action::Delete, "");
        mCatalogue->UpdateState("B", "from", Action::None);
    }
    // Kills struck on both sides of the moment of the commit.
    EXPECT_GT(unchanged, 1);
    // The round that finished counts as one change, so more than one means that a kill also struck
    // after the commit.
    EXPECT_GT(changed, 1);
}

TEST_F(Catalogue, ThreadsMoveTablesInBothDirectionsAtOnce) {
    // Opposite directions would deadlock if the two storages were locked in the order of the
    // arguments. The pair A, A covers a move within one file.
    const std::pair<const char*, const char*> directions[] = {{"A", "B"}, {"B", "A"}, {"A", "A"}, {"B", "A"}};
    constexpr int Moves = 15;
    std::vector<std::jthread> threads;
    for (const auto& direction : directions)
        threads.emplace_back([&, prefix = std::to_string(threads.size())] {
            for (int i = 0; i < Moves; ++i) {
                const std::string name = prefix + "-" + std::to_string(i);
                mCatalogue->Add(direction.first, name, Action::None, "");
                mCatalogue->Add(direction.second, name + "'", Action::Delete, "");
                mCatalogue->ChangeDataOwnership(direction.first, name, Action::Delete, direction.second, name + "'",
                                                Action::None, name);
                mCatalogue->Delete(direction.first, name);
                ListAll(*mCatalogue, direction.second);
            }
        });
    // Destroying a jthread joins it, so the moves are complete before the rows are counted.
    threads.clear();

    // Three of the four directions end in A and one in B: 45 and 15 rows. Each source row was
    // deleted after its move.
    EXPECT_EQ(ListAll(*mCatalogue, "A").size(), 3u * Moves);
    EXPECT_EQ(ListAll(*mCatalogue, "B").size(), 1u * Moves);
    for (const Row& row : ListAll(*mCatalogue, "A")) EXPECT_EQ(row, (Row{row.data + "'", Action::None, row.data}));
}

// A minimal table for the wrapper. The length of the description controls the size of the stored
// data.
struct SmTable : ImCatalogueTable {
    SmTable(const char* storageId, const char* tableName) : storage(storageId), name(tableName) {}
    std::string GetName() const override { return name; }
    NmCommon::cistring_t GetStorageId() const override { return storage; }
    void GetCacheInformation(SmTableBankCacheInformation& information) const override {
        information.name = name;
        information.configuration.description = description;
    }

    std::string storage, name, description;
};

struct SmErrorLog : VoidLogger {
    void LogError(const std::string& text) override { errors.push_back(text); }
    std::vector<std::string> errors;
};

TEST_F(Catalogue, TheWrapperStoresTablesAndFoldersThatWaitForRepair) {
    SmErrorLog log;
    TableDatabaseWrapper wrapper(log, mCatalogue);
    const SmTable live("A", "Gate"), archived("B", "Gate_1");
    const std::string liveData = wrapper.GetTableData(live);
    EXPECT_THAT(liveData, HasSubstr("<t t1=\"Gate\" "));

    // A folder that waits for repair gets a row under its directory name, here Yard_repair, next
    // to the rows of the live tables.
    wrapper.PopulateTableDatabase("A", {{"Gate", &live}}, {NmFile::CmDirectory("/bank/Yard_repair")});
    wrapper.Add("B", "Gate_1", Action::Delete);
    EXPECT_EQ(ListAll(*mCatalogue, "A"),
              (Rows{{"Gate", Action::None, liveData}, {"Yard_repair", Action::RepairInBackground, ""}}));

    // The row Gate_1 had to be added first, because a change of ownership updates two existing
    // rows. The old row keeps its data and just changes its state.
    wrapper.UpdateTableDatabaseChangeDataOwnership("A", "Gate", archived);
    wrapper.RemoveFromTableDatabase("A", "Yard_repair");
    EXPECT_EQ(ListAll(*mCatalogue, "A"), (Rows{{"Gate", Action::Delete, liveData}}));
    EXPECT_EQ(ListAll(*mCatalogue, "B"), (Rows{{"Gate_1", Action::None, wrapper.GetTableData(archived)}}));
    EXPECT_TRUE(log.errors.empty());
}

TEST_F(Catalogue, AFullCatalogueIsLoggedAndWorksAgainWhenThereIsRoom) {
    SmErrorLog log;
    // At the default page size, 20 pages hold 81920 bytes: enough for one description of 50000
    // characters, but not for two. SQLite applies this limit per connection, so the test needs its
    // own catalogue object.
    const auto catalogue = std::make_shared<TableDatabase>(mFolder.GetPath(), PragmasWith("max_page_count", "20"));
    TableDatabaseWrapper wrapper(log, catalogue);
    // Registrations belong to the catalogue object, so the fixture's registration of A does not
    // count here.
    wrapper.Register("A");
    SmTable first("A", "first"), second("A", "second");
    first.description = second.description = std::string(50000, 'x');

    EXPECT_THROW(wrapper.PopulateTableDatabase("A", {{"first", &first}, {"second", &second}}, {}), CmDatabaseError);
    EXPECT_EQ(ListAll(*catalogue, "A"), Rows());
    wrapper.PopulateTableDatabase("A", {{"first", &first}}, {});
    wrapper.Add("A", "second", Action::Delete);
    try {
        wrapper.UpdateTableDatabase(second, Action::None);
        ADD_FAILURE() << "The catalogue is not full";
    } catch (const CmDatabaseError& error) {
        // One error comes from the failed PopulateTableDatabase and one from this update.
        ASSERT_EQ(log.errors.size(), 2u);
        EXPECT_EQ(error.GetMessage(), log.errors[1]);
        EXPECT_THAT(log.errors[1], EndsWith(" in TableDatabase::UpdateTableDatabase"));
        const auto* cause = NmError::FindCause<SQLite3::Error>(error);
        ASSERT_NE(cause, nullptr);
        EXPECT_EQ(cause->GetResultCode(), SQLITE_FULL);
    }

    // SQLite reuses the pages of deleted rows, so the second table now fits within the same limit.
    wrapper.RemoveFromTableDatabase("A", "first");
    wrapper.UpdateTableDatabase(second, Action::None);
    EXPECT_EQ(ListAll(*catalogue, "A"), (Rows{{"second", Action::None, wrapper.GetTableData(second)}}));
}

}  // namespace
}  // namespace NmDatabase
