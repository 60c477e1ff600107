#include <gmock/gmock.h>

#include <filesystem>

#include "Database/SQLite/ConnectionManager.h"
#include "Testing/ManualClock.h"
#include "Testing/OrdinaryUser.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {
namespace {

using namespace SQLite3;
using testing::HasSubstr;
using testing::StrEq;
using testing::ThrowsMessage;

constexpr auto Writable = SmAccessCheck::RequireWritable;

class SQLite : public testing::Test {
protected:
    // "no row" keeps a missing result apart from an empty one. The text is copied into a string
    // while the query that owns it is still alive.
    static std::string QueryText(Connection& connection, const std::string& sql) {
        Query query(connection, sql);
        return query.Next() ? std::string(query.GetText(0)) : "no row";
    }
    // Waiting for zero seconds only polls, so a future that is not ready fails an expectation
    // instead of blocking the test.
    static bool IsReady(const std::future<void>& future) {
        return future.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }

    // Declared before the manager, which needs the path, and so destroyed after it, when its files
    // are closed.
    NmTesting::CmTemporaryFolder mFolder;
    ConnectionManager mManager{mFolder.GetPath(), {{"Journal_Mode", "truncate"}, {"synchronous", "EXTRA"}}};
};

TEST_F(SQLite, PragmasHoldForBothFilesWhateverTheirNamesAre) {
    // Pasted unescaped into SQL, the apostrophe would end a string literal and the semicolon a
    // statement.
    const std::string directory = mFolder / "it's; here";
    std::filesystem::create_directory(directory);
    ConnectionManager manager(directory,
                              {{"journal_mode", "truncate"}, {"synchronous", "EXTRA"}, {"cache_size", "-123"}});
    // SQLite uses "temp" and "main" as schema names itself. As storage ids they may only decide
    // the file names.
    manager.RegisterStorage("temp");
    manager.RegisterStorage("main");

    // Asks in capitals for what was registered as "temp", so the lookup has to ignore case.
    const auto connection = manager.GetConnectionWithAttached("TEMP", "main", Writable);
    for (const std::string schema : {MainSchema, AttachedSchema}) {
        EXPECT_EQ(QueryText(*connection, "PRAGMA " + schema + ".journal_mode"), "truncate");
        // SQLite reports EXTRA as the number 3.
        EXPECT_EQ(QueryText(*connection, "PRAGMA " + schema + ".synchronous"), "3");
        EXPECT_EQ(QueryText(*connection, "PRAGMA " + schema + ".cache_size"), "-123");
    }
    EXPECT_TRUE(std::filesystem::exists(directory + "/temp.sqlite3"));
    EXPECT_TRUE(std::filesystem::exists(directory + "/main.sqlite3"));
}

TEST_F(SQLite, PragmasCannotInjectStatements) {
    const auto connection = mManager.CreateConnection("a", Writable);
    // Hostile values must be harmless but need not throw, whereas a hostile name in the next line
    // must.
    connection->ApplyPragmas({{"cache_size", "1; CREATE TABLE x(y)"}, {"cache_spill", "1'; CREATE TABLE x(y); --"}});
    EXPECT_THROW(connection->ApplyPragmas({{"cache_size\" = 1; CREATE TABLE x(y); --", "1"}}), TableDatabaseException);
    // The fallback of -1 differs from the expected 0, so a query without a row cannot pass for an
    // empty schema.
    EXPECT_EQ(connection->QueryInt("SELECT COUNT(*) FROM sqlite_master", -1), 0);
}

TEST_F(SQLite, StatementsReportMisuseAndStayUsable) {
    const auto connection = mManager.CreateConnection("a", Writable);
    connection->Execute("CREATE TABLE t(n UNIQUE)");
    // The table is empty, so the second argument comes back as the default.
    EXPECT_EQ(connection->QueryInt("SELECT n FROM t", 7), 7);

    Statement insert(*connection, "INSERT INTO t VALUES(?)");
    EXPECT_THAT([&] { insert.Bind(2, 0); },
                ThrowsMessage<TableDatabaseException>(
                    StrEq("When binding column ordinal is : 2 and it should be smaller or equal with: 1")));
    insert.Bind(1, 1);
    insert.Execute();
    // The value 1 is still bound, so this inserts it again and violates UNIQUE, which is SQLite's
    // error 19. The next lines show that the statement can still be bound and run: 1 + 2 = 3.
    EXPECT_THAT([&] { insert.Execute(); }, ThrowsMessage<Error>(StrEq("SQL execution failed with error code: 19")));
    insert.Bind(1, 2);
    insert.Execute();
    EXPECT_EQ(connection->QueryInt("SELECT SUM(n) FROM t", 0), 3);

    // 100 is SQLITE_ROW. Execute is for statements without results, so a row counts as a failure.
    EXPECT_THAT([&] { Statement(*connection, "SELECT 1").Execute(); }, ThrowsMessage<Error>(HasSubstr("code: 100")));
    // An error in the middle of the rows must not look like their end.
    Query overflow(*connection, "SELECT abs(-9223372036854775806 - n) FROM t ORDER BY n");
    // For n = 1 the argument is -9223372036854775807, whose absolute value just fits into 64 bits.
    // For n = 2 it is one less, the smallest integer, and abs reports an overflow.
    EXPECT_TRUE(overflow.Next());
    EXPECT_THROW((void)overflow.Next(), Error);
}

TEST_F(SQLite, RefusesBadIdsAndBadRegistrations) {
    // The explicit length keeps the null character in the last id. Built from a plain literal, it
    // would be the valid id "a".
    for (const std::string& id :
         {std::string("it's"), std::string("../a"), std::string("a\\b"), std::string("a\0", 2)}) {
        EXPECT_THROW(mManager.RegisterStorage(id), CmDatabaseError) << id;
        // This call works without registration, as other tests show, so it has to check the id
        // itself.
        EXPECT_THROW(mManager.CreateConnection(id, Writable), CmDatabaseError) << id;
    }
    mManager.RegisterStorage("bank");
    EXPECT_THAT([&] { mManager.RegisterStorage("BANK"); },
                ThrowsMessage<CmDatabaseError>(StrEq("Storage id already registered: BANK")));
    EXPECT_THAT([&] { mManager.GetConnection("other", Writable); },
                ThrowsMessage<CmDatabaseError>(StrEq("Storage id not registered other")));
    EXPECT_THAT([&] { mManager.UnregisterStorage("other"); },
                ThrowsMessage<CmDatabaseError>(StrEq("Can't remove missing storage: other")));
}

TEST_F(SQLite, UnregisteringWaitsForTheConnectionsOfBothStorages) {
    mManager.RegisterStorage("a");
    mManager.RegisterStorage("b");
    // Comes from CreateConnection, so it does not count. It stays open to the end, and the future
    // of "a" becomes ready all the same.
    const auto uncounted = mManager.CreateConnection("a", Writable);
    auto single = mManager.GetConnection("a", Writable);
    auto both = mManager.GetConnectionWithAttached("a", "b", Writable);

    // Both ids are unregistered at once, while the futures wait. Two connections hold "a" and one
    // holds "b", so resetting "both" frees only "b".
    const auto a = mManager.TakeStorage("a"), b = mManager.TakeStorage("b");
    EXPECT_FALSE(mManager.IsRegistered("a"));
    EXPECT_FALSE(IsReady(b));
    both.reset();
    EXPECT_TRUE(IsReady(b));
    EXPECT_FALSE(IsReady(a));
    single.reset();
    EXPECT_TRUE(IsReady(a));
}

TEST_F(SQLite, TriesAReadOnlyFileForNineSeconds) {
    for (const char* id : {"a", "b"}) {
        mManager.RegisterStorage(id);
        mManager.GetConnection(id, Writable)->Execute("CREATE TABLE t(n)");
    }
    // The files must exist before this, because a connection that requires writing could not
    // create them afterwards.
    std::filesystem::permissions(mFolder / "b.sqlite3", std::filesystem::perms::owner_read);
    const NmTesting::CmOrdinaryUser user({mFolder.GetPath(), mFolder / "a.sqlite3", mFolder / "a.sqlite3-journal",
                                          mFolder / "b.sqlite3", mFolder / "b.sqlite3-journal"});
    // Sleeping moves this clock instead of taking time, so the nine seconds pass at once and can
    // be compared exactly.
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTimeStamp::CmTimeStamp start(NmTimeStamp::SmStampKind::Now);

    // Only the attached file is read-only, so the message has to name "b" and not the main file.
    EXPECT_THAT([&] { mManager.GetConnectionWithAttached("a", "b", Writable); },
                ThrowsMessage<TableDatabaseReadOnlyException>(HasSubstr("The database 'b' is read-only.")));
    EXPECT_EQ((NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now) - start).GetMilliseconds(), 9000);
    EXPECT_TRUE(mManager.GetConnection("b", SmAccessCheck::None)->IsReadOnly(MainSchema));
}

}  // namespace
}  // namespace NmDatabase
