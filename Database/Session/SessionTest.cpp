#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "Database/Engine/DatabaseForTests.h"
#include "Database/Operations/RequestError.h"
#include "Database/Session/OperationTable.h"
#include "Database/Session/ServerClient.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

namespace NmDatabase {
namespace {

using namespace NmTesting;
using NmError::CmError;
using NmError::CmIntegrityError;
using testing::HasSubstr;
using testing::StartsWith;

constexpr std::int32_t Unknown = 77;

struct SmServer final : ImServer, ImPerformanceCounterManager {
    bool IsStopping() const override { return stopping; }
    void RemoveEventListeners() override { events.RemoveOwnedListeners(); }
    void UpdateCallCounters(std::size_t operation, std::uint64_t) override { ++calls[operation]; }

    VoidLogger logger;
    CmEventQueue events{logger, 0};
    std::atomic<bool> stopping{false};
    std::atomic<int> calls[std::size(SessionOperations)]{};
};

// A session over a bank with the table "Gate", which holds the records 0 to 4.
class CmSessionTest : public testing::Test {
public:
    CmSessionTest() {
        database.Start({"a"});
        database.Record("Gate", "a", 0, 5);
        session.emplace(SmSessionServices{server.events, *database, server, &server});
    }

    CmTableId Open(const std::string& name, SmCreateMode mode = SmCreateMode::OpenOrCreate) {
        return session->OpenTable(
            mode, {.name = name, .bankDirectory = database.GetPath("a"), .columns = SmColumnSet::Standard});
    }
    CmCursorId OpenCursor(SmCursorKind kind) { return session->OpenCursor(kind, Open("Gate")); }
    void Write(CmCursorId cursor, int number) {
        const CmColumnId column = session->GetColumnIdOfTableWriteCursor(cursor, MediaColumnName);
        const std::string payload = PayloadOfRecord(number);
        CmRecord record(
            SmRecordData{TimeOfRecord(number), TimeOfRecord(number + 1), 0, payload.size(), payload.data()});
        const SmRecordToWrite toWrite{&record};
        session->AddRecords(cursor, {&toWrite, 1}, {&column, 1});
    }
    // Copies "Gate" into a new table, and returns the writer, which is still open.
    CmDumpId Import(const std::string& name) {
        session->CloseTable(Open(name));
        const CmDumpId reader = session->OpenTableDump(SmDumpAccess::Read, "Gate");
        const CmDumpId writer = session->OpenTableDump(SmDumpAccess::Write, name);
        std::uint64_t chunks = session->GetNumberOfChunksInTableDump(reader);
        for (; const auto chunk = session->GetNextChunkOfTableDump(reader); --chunks)
            session->PutNextChunkOfTableDump(writer, *chunk);
        EXPECT_EQ(chunks, 0U);
        session->CloseTableDump(reader, "");
        return writer;
    }

    CmSkippedSyncs syncs;
    CmTestDatabase database{SmCatalogue::None};
    SmServer server;
    std::optional<CmServerClient> session;
};

TEST_F(CmSessionTest, ReusesTheSmallestFreeIdentifierOfEachKind) {
    for (const CmTableId expected : {0, 1, 2}) EXPECT_EQ(Open("Gate"), expected);
    EXPECT_EQ(session->OpenCursor(SmCursorKind::TableRead, 1), 0);
    EXPECT_EQ(session->OpenCursor(SmCursorKind::TableRead, 2), 1);
    session->CloseTable(1);
    EXPECT_THROW(session->MoveFirst(0, 0), CmClientTableReadCursorError);  // It was closed with its table.
    EXPECT_TRUE(session->MoveFirst(1, session->GetColumnIdOfTableReadCursor(1, MediaColumnName)));
    EXPECT_EQ(Open("Gate"), 1);
    EXPECT_EQ(Open("Gate"), 3);
    EXPECT_THROW(session->Clone()->CloseTable(0), CmIntegrityError);
}

struct SmFailureCase {
    const char* name;
    void (*call)(CmSessionTest&);
    int kind;  // 0 if the cause is rethrown.
    const char* message;
    int event;  // 0 for none.
    const char* prefix;
    const char* eventTable;
};
void PrintTo(const SmFailureCase& c, std::ostream* out) { *out << c.name; }
class CmSessionFailure : public CmSessionTest, public testing::WithParamInterface<SmFailureCase> {};

TEST_P(CmSessionFailure, PostsItsEventAndThrowsItsError) {
    const SmFailureCase& c = GetParam();
    session->StartListeningForEvents(10, {});
    try {
        c.call(*this);
        FAIL();
    } catch (const CmError& error) {
        const auto* const clientError = dynamic_cast<const CmClientError*>(&error);
        EXPECT_EQ(clientError ? static_cast<int>(clientError->GetErrorKind()) : 0, c.kind);
        EXPECT_THAT(error.GetMessage(), StartsWith(c.message));
        EXPECT_THAT(error.GetDescription(), testing::Not(HasSubstr("secret")));
        const CmDatabaseEvent event = session->GetEvent(0);
        ASSERT_EQ(event.GetId(), c.event != 0 ? static_cast<SmEventId>(c.event) : SmEventId::NoEventPending);
        if (c.event == 0) return;
        EXPECT_EQ(event.GetMessage(), c.prefix + (clientError ? *error.GetNestedError() : error).GetDescription());
        EXPECT_EQ(event.GetSeverity(), SmSeverity::Error);
        EXPECT_EQ(event.GetTableName(), c.eventTable);
    }
}

const SmFailureCase FailureCases[] = {
    {"BankInTheText",
     [](CmSessionTest& t) {
         t.session->AddBank({"/proc/none", "x", "secret"});
     },
     6, "Error adding bank '/proc/none' to database!", 5002, "Adding bank '/proc/none' to database failed!\n\n", ""},
    {"PlaceholderInANameIsNotExpanded", [](CmSessionTest& t) { t.Open("{other}", SmCreateMode{3}); }, 3,
     "Error opening table '{other}'!", 5009, "Opening / creating table '{other}' failed!\n\n", ""},
    {"UnknownTableIsRethrown", [](CmSessionTest& t) { t.session->CloseTable(Unknown); }, 0,
     "Request error: unknown table specified!", 5010, "Closing table failed!\n\n", ""},
    {"UnknownTableIsCalledUnknown",
     [](CmSessionTest& t) { t.session->ClearBufferOfTable(Unknown, SmClearBuffer::Everything); }, 3,
     "Error clearing buffer of table!", 5102, "Clearing buffer of table 'Unknown' failed!\n\n", "Unknown"},
    {"EventOfTheTable",
     [](CmSessionTest& t) { t.session->CreateTableColumn(t.Open("Gate"), SmCreateColumn::Exclusively, "x"); }, 3,
     "Error opening column 'x'!", 5019, "Opening / creating column 'x' of table 'Gate' failed!\n\n", "Gate"},
    {"MisspeltAlgorithm", [](CmSessionTest& t) { t.session->EncryptTable("Gate", "secret", "aes", 0); }, 3,
     "Error encrypting table 'Gate'!", 5086, "Encrypting table 'Gate' failed!\n\n", ""},
    {"StickersPostNothing", [](CmSessionTest& t) { t.session->DeleteSticker("None", "s"); }, 6,
     "Error deleting sticker 's'!", 0, "", ""},
    {"CursorEventDependsOnTheKind", [](CmSessionTest& t) { t.session->OpenCursor(SmCursorKind::ArchiveRead, Unknown); },
     0, "Request error: unknown table", 5034, "Opening archive table read cursor (0) failed!\n\n", ""},
    {"InvalidCursorKind", [](CmSessionTest& t) { t.OpenCursor(SmCursorKind{6}); }, 0,
     "Request error: access mode invalid!", 0, "", ""},
    {"MovingAWriteCursor", [](CmSessionTest& t) { t.session->MoveFirst(t.OpenCursor(SmCursorKind::DirectWrite), 0); },
     1, "Error moving to first record of column!", 5042, "Moving cursor (0) to first record failed!\n\n", ""},
    {"QueryingAWriteCursor",
     [](CmSessionTest& t) { t.session->GetColumnIdOfTableReadCursor(t.OpenCursor(SmCursorKind::DirectWrite), "x"); }, 0,
     "Request error: cursor is neither", 5040, "Getting column id of table read cursor (0) for column 'x' failed!\n\n",
     "Gate"},
    {"MovingAnUnknownColumn",
     [](CmSessionTest& t) { t.session->MoveNext(t.OpenCursor(SmCursorKind::TableRead), Unknown); }, 1,
     "Error moving to next record of column!", 5053,
     "Moving table read cursor (0) to next record of table 'Gate' failed!\n\n", "Gate"},
    {"WritingAnUnknownColumn",
     [](CmSessionTest& t) {
         const CmColumnId column = 0;
         t.session->AddRecords(t.OpenCursor(SmCursorKind::DirectWrite), {}, {&column, 1});
     },
     2, "Error adding records to table write cursor!", 5067,
     "Adding record to table write cursor (0) of table 'Gate' failed!\n\n", "Gate"},
    {"WritingToADumpReader",
     [](CmSessionTest& t) {
         t.session->PutNextChunkOfTableDump(t.session->OpenTableDump(SmDumpAccess::Read, "Gate"), CmChunk());
     },
     5, "Error putting next chunk of table dump!", 5079, "Putting next chunk of table dump failed!\n\n", ""},
};
INSTANTIATE_TEST_SUITE_P(, CmSessionFailure, testing::ValuesIn(FailureCases),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(CmSessionTest, EndingClosesEverythingAndDiscardsImports) {
    Import("Half");
    Write(OpenCursor(SmCursorKind::RecordingWrite), 5);
    OpenCursor(SmCursorKind::ArchiveRead);
    session->Close();
    EXPECT_EQ(CodeOf<CmRequestError>([&] { session->ListBanks(); }), CmRequestError::ServerStopping);
    EXPECT_EQ(database.Read("Gate"), Numbers(0, 6));
    EXPECT_FALSE(database->Public_TableExists("Half", SmArchives::Include));
    const CmTablePtr table = database->Public_OpenTable("Gate");
    database->Public_CloseTable(table);
    EXPECT_FALSE(table->IsOpen());
}

TEST_F(CmSessionTest, CommitsOrDiscardsAnImportAndReportsAFailedOne) {
    session->CloseTableDump(Import("Copy"), "");
    EXPECT_EQ(database.Read("Copy"), Numbers(0, 5));
    session->CloseTableDump(Import("Discarded"), ":DELETE");
    EXPECT_FALSE(session->TableExists("Discarded", SmArchives::Include));

    const CmDumpId damaged = Import("Damaged");
    EXPECT_THROW(session->PutNextChunkOfTableDump(damaged, CmChunk()), CmClientTableDumpWriterError);
    EXPECT_EQ(CodeOf<CmClientTableDumpWriterError>([&] { session->CloseTableDump(damaged, ""); }),
              CmClientTableDumpWriterError::Commit);
    EXPECT_THROW(session->CloseTableDump(damaged, ""), CmIntegrityError);
}

TEST_F(CmSessionTest, DoesNotWaitForItsOwnImport) {
    const CmDumpId writer = Import("Copy");
    EXPECT_THROW(Open("COPY"), CmClientTableError);
    EXPECT_THROW(session->SignTable("Copy", SmSignTable::Yes), CmClientTableError);
    EXPECT_THROW(session->GetConfigurationOfTable("Copy"), CmClientConnectionError);
    EXPECT_THROW(session->ApplyConfiguration("<database><table><name>Copy</name><group>g</group></table></database>"),
                 CmClientConnectionError);

    // Another session does wait.
    CmManualClock clock;
    auto other = std::async(std::launch::async, [clone = session->Clone()] { clone->GetConfigurationOfTable("Copy"); });
    clock.AwaitWaiters(1);
    session->CloseTableDump(writer, "");
    clock.AdvanceToNextDeadline();
    EXPECT_NO_THROW(other.get());
}

TEST_F(CmSessionTest, TwoImportersDoNotWaitForEachOther) {
    const CmDumpId writer = Import("Mine");
    session->CloseTable(Open("Theirs"));
    const std::unique_ptr<ImDirectRequestHandler> other = session->Clone();
    other->OpenTableDump(SmDumpAccess::Write, "Theirs");

    // The first to ask waits, because the owner of the table can still finish. The second would close the circle.
    CmManualClock clock;
    auto waiting = std::async(std::launch::async, [&] { other->GetConfigurationOfTable("Mine"); });
    clock.AwaitWaiters(1);
    EXPECT_THROW(session->GetConfigurationOfTable("Theirs"), CmClientConnectionError);
    session->CloseTableDump(writer, "");
    clock.AdvanceToNextDeadline();
    EXPECT_NO_THROW(waiting.get());
}

TEST_F(CmSessionTest, ARecordingWithoutAReportedFailureIsWhole) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    int failedCloses = 0;
    for (int failAt = 1, done = 0; !done; ++failAt) {
        SCOPED_TRACE(failAt);
        const std::string name = "Table" + std::to_string(failAt);
        const CmTableId table = Open(name);
        const CmCursorId cursor = session->OpenCursor(SmCursorKind::RecordingWrite, table);
        for (int number = 0; number < 3; ++number) Write(cursor, number);
        bool failed = false;
        {
            CmFaultyFiles files(failAt);
            failed = CodeOf<CmClientTableWriteCursorError>([&] { session->CloseTable(table); }).has_value();
            done = !files.HasStruck();
        }
        EXPECT_THROW(session->CloseCursor(cursor), CmIntegrityError);
        EXPECT_THROW(session->CloseTable(table), CmIntegrityError);
        failedCloses += failed;
        if (!failed) {
            EXPECT_EQ(database.Read(name), Numbers(0, 3));
        }
    }
    EXPECT_GT(failedCloses, 0);
}

TEST_F(CmSessionTest, ATableWaitsForAnEventUntilAnotherRecorderStoresPictures) {
    for (const std::string mode : {"disabled", "disk", "memory"}) {
        SCOPED_TRACE(mode);
        database.ConfigureTable(mode,
                                "<prebuffer_mode>" + mode +
                                    "</prebuffer_mode><buffered_millisecs_to_keep>60000</buffered_millisecs_to_keep>");
        const CmTableId table = Open(mode);
        session->BeginBufferingRecordsOfTable(table);
        database.Record(mode, "a", 0, 2);
        EXPECT_THAT(database.Read(mode), testing::IsEmpty()) << "A client can make the only recorder wait.";

        session->BeginBufferingRecordsOfTable(table);
        for (const int number : {0, 1}) {
            session->CloseTable(Open(mode));  // Somebody has played it.
            const CmCursorId cursor = session->OpenCursor(SmCursorKind::RecordingWrite, table);
            // An analytics program stores motion.
            const std::string column = MotionColumnName;
            CmRecord motion(SmRecordData{TimeOfRecord(number), TimeOfRecord(number), 0, 0, nullptr});
            const SmRecordToWrite toWrite{&motion, true};
            CmTestRecorder(*database, mode, database.GetPath("a")).Write({&column, 1}, {&toWrite, 1});
            Write(cursor, number);
            EXPECT_THAT(database.Read(mode), testing::IsEmpty());
            if (number == 0) session->CloseCursor(cursor);
        }
        // The recorder has lost its power, and another one records all the time.
        database.Record(mode, "a", 2, 4);
        EXPECT_EQ(database.Read(mode), Numbers(2, 4));
    }
}

TEST_F(CmSessionTest, ANewCursorRecordsOnceTheDiskHasReturned) {
    const CmTableId table = Open("Gate");
    const CmCursorId cursor = session->OpenCursor(SmCursorKind::RecordingWrite, table);
    Write(cursor, 5);
    session->RemoveBank(database.GetPath("a"), SmBankFiles::Keep);
    EXPECT_THROW(Write(cursor, 6), CmClientError);
    EXPECT_THROW(session->CloseCursor(cursor), CmClientError);
    EXPECT_THROW(session->OpenCursor(SmCursorKind::RecordingWrite, table), CmError);
    session->AddBank({database.GetPath("a"), "", ""});
    for (const int number : {6, 7}) {
        const CmCursorId next = session->OpenCursor(SmCursorKind::RecordingWrite, table);
        Write(next, number);
        session->CloseCursor(next);
    }
    session->CloseTable(table);
    EXPECT_EQ(database.Read("Gate"), Numbers(0, 8));
}

TEST_F(CmSessionTest, ListensOnceAndStaysEnded) {
    EXPECT_EQ(session->GetEvent(1).GetId(), SmEventId::WaitTimedOut);
    session->StartListeningForEvents(1, {});
    EXPECT_EQ(CodeOf<CmClientConnectionError>([&] { session->StartListeningForEvents(1, {}); }), 33U);
    session->Clone()->ServerStopping();
    session->StartListeningForEvents(1, {});
    EXPECT_EQ(session->GetEvent(UINT32_MAX).GetId(), SmEventId::TerminateEventQueue);
}

TEST_F(CmSessionTest, WaitForAnEventEndsWithThePeerOrTheServer) {
    EXPECT_EQ(session->Clone()->GetEvent(UINT32_MAX, [] { return true; }).GetId(), SmEventId::TerminateEventQueue);
    const auto stopServer = [&] {
        server.stopping = true;
        return false;
    };
    EXPECT_EQ(session->GetEvent(UINT32_MAX, stopServer).GetId(), SmEventId::TerminateEventQueue);
    EXPECT_THROW(session->GetEvent(0), CmRequestError);
    EXPECT_EQ(server.calls[FindSessionOperation("GetEvent")], 3);
}

}  // namespace
}  // namespace NmDatabase
