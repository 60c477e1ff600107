/*
 * Drives a server in the test's own process, without its socket protocol, and checks what it
 * leaves behind. The tests build an XML document as text, start CmServer with it, call it through
 * direct connections, and then read the log or the counter file from a temporary folder. The
 * configuration reader and the event logger are also tested on their own. Tests with waiting calls
 * replace time by a manual clock, and they await a known number of waiters before they move it.
 * Log text is read after Stop or Close where the test counts entries, because summaries of
 * repeated errors may come late.
 */
#include "Database/Server/Server.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <future>

#include "Database/Operations/ClientErrors.h"
#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Operations/RequestError.h"
#include "Database/Server/EventLogger.h"
#include "Database/Server/ServerConfiguration.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/Text.h"

namespace NmDatabase {
namespace {

using namespace NmTesting;
using testing::HasSubstr;

std::string Document(const std::string& sections) { return "<database_server>" + sections + "</database_server>"; }

// Repeated sections do not all behave alike. The two 'banks' sections add up to /a and /b in
// document order, while the empty second 'table_split' counts as well and leaves a size of 0,
// although the first one asks for 1.
TEST(ServerConfiguration, ReadsTheRootsOwnSectionsAndAddsUpRepeatedOnes) {
    const auto configuration = CmServerConfiguration::ReadConfiguration(
        Document("<banks><bank><path>/a</path></bank></banks><!-- note --><banks><bank><path>/b</path></bank></banks>"
                 "<eye_candy><use_descriptive_folder_names>FALSE</use_descriptive_folder_names></eye_candy>"
                 "<table_split><max_size_in_mb>1</max_size_in_mb></table_split><table_split/>"
                 "<socket_communication><port_number>0</port_number></socket_communication>"));
    EXPECT_THAT(configuration.bankPaths, testing::ElementsAre("/a", "/b"));
    EXPECT_FALSE(configuration.useDescriptiveFolderNames);
    EXPECT_EQ(configuration.tableSplit.maxSize, 0U);
    EXPECT_EQ(configuration.socket.port, 0);
}

// Pairs a document with a part of the description that its refusal must contain. Whatever is
// wrong, the error code is Configuration, so only the text tells the cases apart.
TEST(ServerConfiguration, RefusesABadDocument) {
    const std::pair<std::string, const char*> cases[] = {
        {"", "Configuration Error detected"},
        {"<database_server>", "Configuration Error detected"},
        {"<database/>", "must be 'database_server'!"},
        {Document("<other/>"), "Node 'other' is not allowed"},
        {Document("<socket_communication/>"), "Invalid content of the 'socket_communication' element!"},
        {Document("<logging><path>/a</path></logging>"), "The 'prefix' must be specified"},
        {Document("<logging><prefix>a</prefix></logging>"), "The 'path' must be specified"},
        {Document("<banks><other/></banks>"), "Only allowed node is: 'bank'!"},
        {Document("<eye_candy><use_descriptive_folder_names> true</use_descriptive_folder_names></eye_candy>"),
         "Error reading boolean"},
        {Document("<certificate/>"), "ertificate"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.first);
        try {
            CmServerConfiguration::ReadConfiguration(each.first);
            // Reached only if the document was accepted. An exception of another type is not
            // caught here and fails the test as well.
            ADD_FAILURE();
        } catch (const CmServerError& error) {
            EXPECT_EQ(error.GetErrorCode(), CmServerError::Configuration);
            EXPECT_THAT(error.GetDescription(), HasSubstr(each.second));
        }
    }
}

// Runs a server whose log and bank lie in a temporary folder. A test that starts the server
// several times finds the log and the tables of its earlier runs there.
class CmServerTest : public testing::Test {
protected:
    // The extra sections follow the logging and banks sections inside the root element. A document
    // that is refused for its extra sections therefore still names a log folder, which
    // StartsAfterAFailedStart relies on.
    void Start(const std::string& sections = {}, SmMaintenance maintenance = SmMaintenance::With) {
        server.Start(Document("<logging><path>" + folder / "log" +
                              "</path><prefix>Db</prefix></logging>"
                              "<banks><bank><path>" +
                              folder / "bank" + "</path></bank></banks>" + sections),
                     maintenance);
    }
    std::string ReadLog() const {
        // A directory iterator gives its entries in no defined order. The set sorts them by path,
        // so that ExpectLogInOrder sees the same text in each run.
        std::set<std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator(folder / "log")) files.insert(entry.path());
        std::string text;
        for (const std::string& file : files) text += ReadText(file);
        return text;
    }
    // Looks for the texts one after another and ignores whatever stands between them. A failed
    // assertion ends only this helper, not the test that called it.
    void ExpectLogInOrder(std::initializer_list<const char*> lines) const {
        const std::string log = ReadLog();
        std::size_t position = 0;
        for (const char* const line : lines) {
            position = log.find(line, position);
            // The increment puts the next search one character behind the start of this match. The
            // same text listed twice must therefore occur twice, as with the two "still open"
            // lines of the grace period test.
            ASSERT_NE(position++, std::string::npos) << line << " is missing in\n" << log;
        }
    }
    SmCreateTable Table(const std::string& name) const {
        return {.name = name, .bankDirectory = folder / "bank", .columns = SmColumnSet::Standard};
    }

    CmSkippedSyncs syncs;
    const CmTemporaryFolder folder;
    // Declared last, so it is destroyed first. A server that a test leaves running can still write
    // to its log and bank while it stops, because the folder goes after it.
    CmServer server;
};

TEST_F(CmServerTest, LogsItsStepsAndStartsAgain) {
    EXPECT_EQ(CodeOf<CmServerError>([&] { server.Connect(); }), CmServerError::WrongState);
    // No system grants 2147483647 file handles. The server has to log what it got instead and
    // start all the same.
    Start(
        "<disk_utilization><reserve_file_handles_for_process>2147483647</reserve_file_handles_for_process></disk_utilization>");
    EXPECT_EQ(CodeOf<CmServerError>([&] { Start(); }), CmServerError::WrongState);
    const CmDirectConnection session = server.Connect();
    session->OpenTable(SmCreateMode::Create, Table("Gate"));
    // This connection is closed again before Stop, so the log must speak of one direct connection,
    // the one held in 'session'.
    server.Disconnect(server.Connect());
    server.Stop();
    // The second Stop finds nothing to stop and must return without an error.
    server.Stop();
    ExpectLogInOrder({"Starting version: ", "The system allows only", "Started server", "Remove event listeners",
                      "Disconnect direct connections: 1 connections", "Bank availability monitor",
                      "Archive schedule monitor", "Disk space usage monitor", "High priority", "Low priority",
                      "Delete table", "Repair thread", "Close database", "Server stopped!"});

    Start({}, SmMaintenance::Without);
    EXPECT_TRUE(server.Connect()->TableExists("Gate", SmArchives::Exclude));
    EXPECT_THROW(session->ListBanks(), CmRequestError);  // It belongs to the earlier run.
    // Giving back a connection of an earlier run must do no harm to the present one.
    server.Disconnect(session);
    EXPECT_FALSE(std::filesystem::exists(folder / "log/Db.prom"));
}

TEST_F(CmServerTest, StartsAfterAFailedStart) {
    const std::pair<const char*, CmServerError::SmCode> cases[] = {
        {"<thread_pools><high_priority_archive_thread_pool_size>-1</high_priority_archive_thread_pool_size></thread_pools>",
         CmServerError::Start},
        {"<table_database><path>catalogue</path></table_database>", CmServerError::Start},
        {"<table_database><path>catalogue</path><pragmas><pragma name='journal_mod' value='truncate'/></pragmas>"
         "</table_database>",
         CmServerError::Start},
        {"<retention/>", CmServerError::Configuration}};
    for (const auto& [document, code] : cases) {
        const std::string bad = document;
        EXPECT_EQ(CodeOf<CmServerError>([&] { Start(bad); }), code) << bad;
        EXPECT_THROW(server.Connect(), CmServerError);
    }
    Start();
    EXPECT_EQ(server.Connect()->ListBanks().size(), 1U);
    // The four causes stand in the order of the cases, each behind its own "Error starting
    // server". The unreadable document is in the log too, although no run was ever set up for it.
    ExpectLogInOrder({"Error starting server", "Thread pool size must be greater than zero", "Error starting server",
                      "the catalogue needs 'journal_mode'", "Error starting server",
                      "SQLite does not know 'journal_mod'", "Error starting server", "Node 'retention' is not allowed",
                      "Started server"});
}

// Both cameras fail alternately, 20 times each. The repetitions are counted per camera although
// another camera's error lies between any two of them.
TEST_F(CmServerTest, LogsAnErrorThatRepeatsItselfOnceForEachCamera) {
    Start({}, SmMaintenance::Without);
    const CmDirectConnection session = server.Connect();
    const std::string cameras[] = {"Gate 1", "Gate 2"};
    for (int i = 0; i < 20; ++i)
        for (const std::string& camera : cameras)
            EXPECT_THROW(session->OpenTable(SmCreateMode::Open, Table(camera)), CmClientTableError);
    server.Disconnect(session);
    server.Stop();
    const std::string log = ReadLog();
    for (const std::string& camera : cameras) {
        const std::string message = "Opening / creating table '" + camera + "' failed!";
        // Removing a message shortens the log by its length times its occurrences. Two are
        // expected for each camera: the first failure, and the summary that stands for the other
        // 19.
        EXPECT_EQ(ReplaceAll(log, message, {}).size(), log.size() - 2 * message.size());
        EXPECT_THAT(log, testing::ContainsRegex("It happened 19 more times until .*: " + message));
    }
}

// Feeds events straight into a logger, without a server. The clock is declared first, so it
// governs time before the logger exists, and 'problems' outlives the logger that was given it.
class CmEventLoggerTest : public testing::Test {
protected:
    CmEventLoggerTest() {
        clock.SetWallTime(NmTimeStamp::CmTimeStamp(2024, 3, 5, 12, 0, 0, 0, /*utc=*/false));
        logger.SetProblems(problems);
        SmLoggingSettings settings;
        settings.path = folder.GetPath();
        settings.prefix = "db";
        settings.daysToKeep = 2;
        logger.Open(settings);
    }

    CmManualClock clock;
    const CmTemporaryFolder folder;
    CmLastingProblems problems;
    CmEventLogger logger;
};

// The log deletes old files, so what is written only once disappears.
TEST_F(CmEventLoggerTest, WritesWhatLastsEachDay) {
    const CmDatabaseEvent missing(SmEventId::BankUnavailable, SmSeverity::Error, "The disk is missing", {}, "/bank");
    // The missing disk is posted once and noted among the lasting problems. The full disk below is
    // not noted there but is posted each minute. Both must reach each day's file.
    problems.Note(missing);
    logger.OnEvent(missing);
    // 5 * 1440 + 60 = 7260 minutes lead from noon on 5 March to 13:00 on 10 March. With two days
    // to keep, the file that received the first entries is no longer there at the end.
    for (int minute = 0; minute < 5 * 24 * 60 + 60; ++minute) {
        logger.OnEvent({SmEventId::CreateLocalArchiveFailed, SmSeverity::Error, "The disk is full", {}, {}, "Gate"});
        clock.Advance(NmTimeStamp::CmTimeSpan::FromMinutes(1));
    }
    logger.Close();
    int files = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder.GetPath())) {
        const std::string text = ReadText(file.path());
        EXPECT_THAT(text, testing::AllOf(HasSubstr("The disk is missing"), HasSubstr("The disk is full")));
        ++files;
    }
    // Without this check an empty folder would pass, because the loop would have looked at
    // nothing.
    EXPECT_GT(files, 0);
}

TEST_F(CmEventLoggerTest, AFailingArchiveDiskCostsOneEntryForEachCameraButEachLossIsNamed) {
    for (int archive = 0; archive < 100; ++archive)
        for (const std::string camera : {"Gate 1", "Gate 2"}) {
            // The number makes each archive's name, and so each message, different. The logger
            // cannot recognise a repetition by comparing texts. It has the camera, passed as the
            // last field, to go by.
            const std::string name = camera + "_LOCAL_2024-03-05_12-00-00_" + std::to_string(archive);
            const auto post = [&](SmEventId id, const std::string& text) {
                logger.OnEvent({id, SmSeverity::Error, text, {}, {}, name, camera});
            };
            post(SmEventId::ArchivingTableFailed, "Archiving table '" + name + "' failed!");
            post(SmEventId::DamagedRecords, "The archive '" + name + "' is moved without 3 damaged records.");
        }
    logger.Close();
    const std::string log = ReadText(folder / "db_2024_03_05-1.log");
    // Counts the entries marked ERROR. The 200 failed archivings shrink to one for each of the 2
    // cameras, while the 200 reports of damaged records all stay, which makes 202.
    EXPECT_EQ(ReplaceAll(log, "ERROR", {}).size(), log.size() - (2 + 200) * std::string("ERROR").size()) << log;
}

// A recorder tries again each second, and the archive that it cannot make gets another name each time.
TEST_F(CmEventLoggerTest, ARecorderThatCannotOpenItsTableCostsOneEntry) {
    // Seconds 10 to 59 give 50 messages that differ in the archive's name but concern the same
    // table. One entry marked ERROR may remain of them.
    for (int second = 10; second < 60; ++second)
        logger.OnEvent({SmEventId::OpenTableWriteCursorFailed,
                        SmSeverity::Error,
                        "Error creating local archive of 'Gate' named 'Gate_LOCAL_2024-03-05_12-00-" +
                            std::to_string(second) + "'!",
                        {},
                        {},
                        "Gate"});
    logger.Close();
    const std::string log = ReadText(folder / "db_2024_03_05-1.log");
    EXPECT_EQ(ReplaceAll(log, "ERROR", {}).size(), log.size() - std::string("ERROR").size()) << log;
}

TEST_F(CmServerTest, StopEndsCallsThatWait) {
    CmManualClock clock;
    Start({}, SmMaintenance::Without);
    const CmDirectConnection waiter = server.Connect();
    const CmDirectConnection listener = server.Connect();
    const CmDirectConnection importer = server.Connect();
    importer->CloseTable(importer->OpenTable(SmCreateMode::Create, Table("Gate")));
    // The open import reserves 'Gate', so the waiter's attempt to open the table below has to
    // wait. The table was closed beforehand because an import needs one that nobody has open.
    importer->OpenTableDump(SmDumpAccess::Write, "Gate");

    auto opening =
        std::async(std::launch::async, [&] { waiter->OpenTable(SmCreateMode::OpenOrCreate, Table("Gate")); });
    auto event = std::async(std::launch::async, [&] { return listener->GetEvent(UINT32_MAX); });
    clock.AwaitWaiters(3);  // The two calls and the availability monitor.
    auto stopping = std::async(std::launch::async, [&] { server.Stop(); });
    // Stop and the calls it ends wait on the manual clock. It moves by 50 ms for each real
    // millisecond until Stop is through, since the number of waits is not known here.
    while (stopping.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
        clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(50));
    stopping.get();
    EXPECT_THROW(opening.get(), CmClientTableError);
    EXPECT_EQ(event.get().GetId(), SmEventId::TerminateEventQueue);

    Start({}, SmMaintenance::Without);
    // The import was cut off by Stop, so its table must be gone after the restart.
    EXPECT_FALSE(server.Connect()->TableExists("Gate", SmArchives::Include));
}

TEST_F(CmServerTest, GracePeriodEndsWithTheLastClientOrItsTime) {
    const auto grace = [](const std::string& sleep) {
        return "<server><client_shutdown_grace_period_milliseconds>1500</client_shutdown_grace_period_milliseconds>"
               "<client_shutdown_grace_sleep_milliseconds>" +
               sleep + "</client_shutdown_grace_sleep_milliseconds></server>";
    };
    {
        // Here a sleep moves the clock itself, so the 1500 ms pass without real waiting. The
        // connection is never given back, and Stop must report it at least twice before it gives
        // up, even with a pause of 0.
        const CmManualClock clock(SmSleeps::AdvanceTheClock);
        Start(grace("0"), SmMaintenance::Without);
        server.Connect();
        server.Stop();
    }
    ExpectLogInOrder({"close: 1 still open", "close: 1 still open", "connections: 1 connections"});

    CmManualClock clock;
    Start(grace("500"), SmMaintenance::Without);
    const CmDirectConnection session = server.Connect();
    auto stopping = std::async(std::launch::async, [&] { server.Stop(); });
    clock.AwaitWaiters(2);  // Stop and the availability monitor.
    EXPECT_THROW(server.Connect(), CmServerError);
    EXPECT_THROW(session->ListBanks(), CmRequestError);
    // A stopping server refuses new connections and calls, but it still accepts a disconnect.
    // Otherwise no client could shorten the grace period.
    server.Disconnect(session);
    // One deadline is enough. Stop looks again, finds no connection and ends, although most of the
    // 1500 ms are left and nobody moves the clock any further.
    clock.AdvanceToNextDeadline();
    stopping.get();
    EXPECT_THAT(ReadLog(), HasSubstr("connections: 0 connections"));
}

TEST_F(CmServerTest, CountsCallsInAFileThatPrometheusReads) {
    const std::string file = folder / "log/Db.prom";
    CmManualClock clock;
    Start(
        "<performance_counters><performance_counter_method>windows</performance_counter_method></performance_counters>",
        SmMaintenance::Without);
    const CmDirectConnection session = server.Connect();
    session->ListBanks();
    clock.AdvanceToNextDeadline(2);  // The counters' timer and the availability monitor wait.
    // Once both wait again, the counters' timer has finished its round and the file can be read.
    clock.AwaitWaiters(2);
    EXPECT_THAT(ReadText(file),
                HasSubstr("ostrakit_database_calls_total{operation=\"NmDatabase::CmServerClient::ListBanks\"} 1\n"));

    // Another server neither counts here nor ends the counting.
    {
        CmServer other;
        other.StartWithDefaults(SmMaintenance::Without);
        other.Connect()->ListBanks();
    }
    session->ListBanks();
    // A call that fails is counted too, as the "CloseTable 1" below shows.
    EXPECT_THROW(session->CloseTable(0), NmError::CmError);
    auto event = std::async(std::launch::async, [&] { session->GetEvent(150); });
    // Waits until the timer, the monitor and GetEvent all wait, and then moves to the nearest
    // deadline. That is the end of the 150 ms, which the gauge of GetEvent must show exactly.
    clock.AdvanceToNextDeadline(3);
    event.get();
    server.Stop();

    // Lets the parser of Prometheus itself judge the file, which is read only after Stop and so
    // must contain the last calls. ListBanks stands at 2, so the call to the other server was not
    // counted.
    CmProgram parser({"/usr/bin/python3", "-c",
                      "import sys\n"
                      "from prometheus_client.parser import text_string_to_metric_families as parse\n"
                      "for family in parse(open(sys.argv[1]).read()):\n"
                      "    for sample in family.samples:\n"
                      "        print(family.type, sample.labels['operation'].split(':')[-1], int(sample.value))\n",
                      file});
    EXPECT_EQ(parser.ReadAll(),
              "counter GetEvent 1\ncounter ListBanks 2\ncounter CloseTable 1\n"
              "gauge GetEvent 150\ngauge ListBanks 0\ngauge CloseTable 0\n");
}

}  // namespace
}  // namespace NmDatabase
