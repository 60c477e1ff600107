// A real server, through its TCP port.
#include <gmock/gmock.h>
#include <poll.h>
#include <pthread.h>
#include <sys/socket.h>

#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>
#include <list>
#include <sstream>

#include "Database/Documents/ServerSections.h"
#include "Database/Encryption/Hashing.h"
#include "Database/Events/EventHandler.h"
#include "Database/Server/Server.h"
#include "Database/Server/SocketClientForTests.h"
#include "Database/SocketServer/SocketServer.h"
#include "Primitives/Process/Process.h"
#include "Primitives/Socket/ServerPeersForTests.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Namespace.h"
#include "Testing/Program.h"
#include "Testing/Resources.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/Text.h"

namespace NmDatabase {
namespace {

namespace fs = std::filesystem;
using namespace NmTesting;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Client = CmTestSocketClient;
using Id = SmRequestId;
using NmProcess::CmProcess;
using NmTimeStamp::CmTimeSpan;

constexpr auto NoLogin = Client::SmLogin::None;
// Sent as text. It lies below 4294967295, so it fits into 32 bits without a sign, and no test
// lasts that long.
constexpr char Forever[] = "4000000000";
// A group of three large pictures has 900000 bytes of content. StopReading needs such a size to
// fill the buffers of a connection.
constexpr std::size_t SmallPicture = 100, LargePicture = 300000;

// Writes a version request, which has no body, under any number. What remains is a bare header,
// also for numbers that no request has.
std::string Header(int id) { return Encode(static_cast<Id>(id), SmVersionRequest{}); }
std::string BytesOf(const CmRecord& record) { return {record.GetSerialized().begin(), record.GetSerialized().end()}; }

// Returns 0 if the response is not a failure.
int FailureCode(const CmResponse& response) {
    const auto* const failure = std::get_if<SmFailureResponse>(&response);
    return failure != nullptr ? failure->code : 0;
}

// Returns whether the condition came true within a minute.
bool Eventually(const std::function<bool()>& condition) {
    // 6000 pauses of 10 ms make the minute. The condition is evaluated once more for the result,
    // so it runs at least twice and must still hold the second time.
    for (int i = 0; i < 6000 && !condition(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return condition();
}

// A second port of a running server.
struct CmImpatientPort : ImSessionFactory, ImEventSink {
    // Hands itself to the socket server as session factory and as event sink. The port's events
    // therefore go to its own queue and not to that of the server, and only this port has the
    // given time limits.
    CmImpatientPort(CmServer& server, const SmClientTimeouts& timeouts)
        : session(server.Connect()), socket(*this, *this, timeouts) {
        SmSocketCommunicationSettings settings;
        settings.port = 0;
        socket.Start(settings);
    }
    // A client of this port works on a copy of the one direct session, and so on the tables of the
    // server behind it.
    std::unique_ptr<ImDirectRequestHandler> CreateSession() override { return session->Clone(); }
    bool IsStopping() const override { return false; }
    void PostEvent(const CmDatabaseEvent& event) override { events.PostEvent(event); }
    CmLastingProblems& GetProblems() override { return events.GetProblems(); }
    void LogInfo(const std::string&) override {}
    void LogError(const std::string&) override {}
    void LogFatal(const std::string&) override {}

    VoidLogger logger;
    CmEventQueue events{logger, 0};
    const CmDirectConnection session;
    // Declared last because it uses the session and the queue. It ends first, while both still
    // exist.
    CmSocketServer socket;
};

class CmSocketTest : public testing::Test {
protected:
    // The settings go inside the socket section. Port 0 lets the system choose a free one, which
    // the test then learns from Port.
    void Start(const std::string& socketSettings = {}, std::uint16_t port = 0) {
        server.Start("<database_server><logging><path>" + folder / "log" +
                         "</path><prefix>Db</prefix></logging><banks><bank><path>" + bank +
                         "</path></bank></banks><socket_communication><port_number>" + std::to_string(port) +
                         "</port_number>" + socketSettings + "</socket_communication></database_server>",
                     SmMaintenance::With);
    }
    std::uint16_t Port() const { return server.GetPort(); }
    std::string ReadLog() const {
        std::string text;
        // The files come in no defined order, so a test should look for a text and not rely on the
        // order of texts in different files.
        for (const auto& entry : fs::directory_iterator(folder / "log")) text += ReadText(entry.path());
        return text;
    }
    CmDirectConnection Listen(const std::set<std::int32_t>& ids) {
        CmDirectConnection session = server.Connect();
        session->StartListeningForEvents(1000, ids);
        return session;
    }

    // Creates the table if necessary and writes groups of three pictures for the seconds 0, 1, 2
    // and so on. With 0 groups it only makes the table exist. A refused request throws and so ends
    // the test.
    void Record(Client& client, const std::string& table, int groups, std::size_t pictureSize = SmallPicture) {
        const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, table, bank);
        for (int i = 0; i < groups; ++i) client.Ask(Id::AddRecords, AddRequest(writer, MakeGroup(i, 3, pictureSize)));
        client.Ask(Id::CloseTable, SmCloseTableRequest{writer.table});
    }
    // Returns the number of leading groups that are as Record made them.
    static int CountGroups(Client& client, const std::string& table, std::size_t pictureSize = SmallPicture) {
        const SmOpenColumn reader = client.OpenMedia(SmCursorKind::ArchiveRead, table);
        int count = 0;
        // The first step is MoveFirst and the later ones are MoveNext, which take the same fields
        // here. The loop ends when no record is left or at the first one that differs from
        // MakeGroup's.
        while (client.Ask(count == 0 ? Id::MoveFirst : Id::MoveNext, SmMoveNextRequest{{reader.cursor, reader.column}})
                   .value) {
            const auto got =
                client.Ask<SmRecordsResponse>(Id::GetRecords, SmGetRecordsRequest{reader.cursor, {reader.column}});
            if (BytesOf(*got.records.at(0).record) != BytesOf(MakeGroup(count, 3, pictureSize))) break;
            ++count;
        }
        client.Ask(Id::CloseTable, SmCloseTableRequest{reader.table});
        return count;
    }
    std::int32_t BeginImport(Client& client, const std::string& table) {
        // Creates an empty table and closes it again, since an import takes only a table that
        // nobody has open. Access 1 then opens the dump for writing, where 0 would read.
        Record(client, table, 0);
        return client.Ask<SmDumpResponse>(Id::OpenTableDump, SmOpenTableDumpRequest{1, table}).dump;
    }
    // Asks for far more than the sockets can buffer, and returns when the server has begun to write.
    static void StopReading(Client& client, const std::string& table) {
        const SmOpenColumn reader = client.OpenMedia(SmCursorKind::ArchiveRead, table);
        client.Ask(Id::MoveFirst, SmMoveFirstRequest{{reader.cursor, reader.column}});
        // Names the same column as often as a request may, so the same record is asked for many
        // times over.
        client.Send(
            Encode(Id::GetRecords, SmGetRecordsRequest{reader.cursor, std::vector(MaxRecordCount, reader.column)}));
        // The byte read here shows that the answer has begun. Nothing reads the rest, so the
        // server stays stuck in its write.
        EXPECT_FALSE(client.IsClosedUnanswered());
    }

    CmSkippedSyncs syncs;
    const CmTemporaryFolder folder;
    // A test may change this before it starts the server, for example to a relative path.
    std::string bank = folder / "bank";
    CmServer server;
};

// Replays the example from the protocol's documentation byte for byte. Lines with '>' are sent,
// and lines with '<' are what the server must answer, so the page and the code cannot drift apart.
TEST_F(CmSocketTest, AnswersTheWorkedRecordingOfThePage) {
    Start();
    Client client(Port(), NoLogin);
    std::istringstream page(ReadText(PROTOCOL_PAGE));
    int answerLines = 0;
    for (std::string line; std::getline(page, line);) {
        if (!line.starts_with("    > ") && !line.starts_with("    < ")) continue;
        // Skips the four blanks, the arrow and the blank behind it.
        std::string bytes = FromHex(line.substr(6));
        // The page names a bank that does not exist here. The test's own path replaces everything
        // from there to the end of the bytes, so the path has to be the last field. The 16-bit
        // length, 4 bytes behind the header, is set to match.
        if (const std::size_t path = bytes.find("/srv/live"); path != std::string::npos) {
            bytes.replace(path, std::string::npos, bank);
            NmBitStream::Store<std::endian::big>(&bytes[PacketHeaderSize + 4], static_cast<std::uint16_t>(bank.size()));
        }
        if (line[4] == '>') {
            client.Send(bytes);
            continue;
        }
        // The question marks stay where no answer arrives, so a connection that closes too early
        // shows up as a difference.
        std::string answer(bytes.size(), '?');
        client.Read(answer.data(), answer.size());
        ASSERT_EQ(answer, bytes) << line;
        ++answerLines;
    }
    // Keeps the test from passing if the page no longer has lines of this form.
    EXPECT_GT(answerLines, 10);
}

// The server is stopped between writing and reading, so the groups must have reached the disk
// whatever the caches held. The size is part of the table's name, which gives each pass a table of
// its own in the same bank.
TEST_F(CmSocketTest, RecordingsSurviveARestartWithAnyCacheSize) {
    for (const std::string size : {"0", "7", "1048576"}) {
        const std::string caches =
            "<read_cache_size>" + size + "</read_cache_size><write_cache_size>" + size + "</write_cache_size>";
        Start(caches);
        Client recorder(Port());
        Record(recorder, "Gate" + size, 3, LargePicture);
        server.Stop();
        Start(caches);
        Client reader(Port());
        EXPECT_EQ(CountGroups(reader, "Gate" + size, LargePicture), 3);
        server.Stop();
    }
}

TEST_F(CmSocketTest, CopiesASignedEncryptedTableWithoutShowingPasswords) {
    Start();
    Client client(Port());
    const std::string password = "Sesame-1234";
    client.Ask(Id::SetMasterPasswordOfBank, SmSetMasterPasswordOfBankRequest{bank, password});
    const auto isValid = [&](const std::string& text) {
        return client.Ask<SmIntegerResponse>(Id::IsBankMasterPasswordValid, SmInfoRequest{0, text}).first;
    };
    EXPECT_EQ(isValid(bank + "\n" + password), 1u);
    EXPECT_EQ(isValid(bank + "\n" + password + "5"), 0u);
    // Signing and encryption need a table that exists, so an empty one is made first. The records
    // that follow are then written signed and encrypted.
    Record(client, "Gate", 0);
    client.Ask(Id::SignTable, SmSignTableRequest{"Gate", true});
    client.Ask(Id::EncryptTable, SmEncryptTableRequest{"Gate", password, "AES"});
    Record(client, "Gate", 3);

    const std::int32_t writer = BeginImport(client, "Copy");
    const std::int32_t reader = client.Ask<SmDumpResponse>(Id::OpenTableDump, SmOpenTableDumpRequest{0, "Gate"}).dump;
    // A request without a chunk fails with 16, but the import goes on and is completed below.
    EXPECT_EQ(FailureCode(client.Call(Id::PutNextChunkOfTableDump, SmTableDumpInfoRequest{writer})), 16);
    for (auto n = client.Ask<SmIntegerResponse>(Id::GetNumberOfChunksInTableDump, SmTableDumpInfoRequest{reader}).first;
         n > 0; --n) {
        auto got = client.Ask<SmChunkResponse>(Id::GetNextChunkOfTableDump, SmTableDumpInfoRequest{reader});
        client.Ask(Id::PutNextChunkOfTableDump, SmTableDumpInfoRequest{writer, std::move(got.chunk)});
    }
    // Asking once more after the last chunk must not fail.
    client.Ask(Id::GetNextChunkOfTableDump, SmTableDumpInfoRequest{reader});
    // Closing the writer completes the import. Only then can the copy be opened for reading.
    client.Ask(Id::CloseTableDump, SmCloseTableDumpRequest{writer});
    EXPECT_EQ(CountGroups(client, "Copy"), 3);

    // Five requests that carry the password and fail for different reasons. If one of them
    // succeeded, std::get below would throw. Neither the descriptions nor the log may repeat the
    // password.
    const CmResponse failures[] = {
        client.Call(Id::AddBank, SmAddBankRequest{bank, "bad id", password}),
        client.Call(Id::SetMasterPasswordOfBank, SmSetMasterPasswordOfBankRequest{folder / "none", password}),
        client.Call(Id::EncryptTable, SmEncryptTableRequest{"Gate", password, "aes"}),
        client.Call(Id::MoveTableToOtherBank, SmMoveTableToOtherBankRequest{"Gate", folder / "none", password, "AES"}),
        client.Call(Id::Authenticate, SmInfoRequest{4, password})};
    for (const CmResponse& each : failures)
        EXPECT_THAT(std::get<SmFailureResponse>(each).description, Not(HasSubstr(password)));
    server.Stop();
    EXPECT_THAT(ReadLog(), Not(HasSubstr(password)));
}

// --- What a site's disks and administrators do to a bank ---

// Somebody starts the host twice.
TEST_F(CmSocketTest, RefusesABankThatAnotherServerOwns) {
    Start();
    Client client(Port());
    const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, "Gate", bank);
    client.Ask(Id::AddRecords, AddRequest(writer, MakeGroup(0, 3, SmallPicture)));
    const std::string banks = "<banks><bank><path>" + bank + "</path></bank></banks>";
    // Each attempt runs against the first server, which is still recording. The lock, the table in
    // use and the occupied port are three separate obstacles.
    const struct {
        std::string sections, message;
        bool isLocked;
    } attempts[] = {
        {banks, "is in use by process " + std::to_string(::getpid()), true},
        // Earlier versions, and servers on some network disks, take no lock.
        {banks, "another process records into its table 'Gate'", false},
        {"<socket_communication><port_number>" + std::to_string(Port()) + "</port_number></socket_communication>" +
             banks,
         "Error binding listener socket to port!", false},
    };
    for (const auto& attempt : attempts) {
        SCOPED_TRACE(attempt.message);
        // Without the owner file the second server sees no lock, and must notice the other one by
        // its recording.
        if (!attempt.isLocked) fs::remove(bank + "/bank_owner.txt");
        CmServer second;
        // The conflict may show in two ways. With a disputed bank the server starts and reports
        // the problem in the bank's status, whereas a taken port makes the start fail.
        try {
            second.Start("<database_server>" + attempt.sections + "</database_server>", SmMaintenance::With);
            EXPECT_THAT(second.Connect()->ListBankStatus().at(0).problems, ElementsAre(HasSubstr(attempt.message)));
            second.Stop();
        } catch (const CmServerError& error) {
            EXPECT_THAT(error.GetDescription(), HasSubstr(attempt.message));
        }
        second.StartWithDefaults(SmMaintenance::Without);
        const CmDirectConnection reader = second.Connect();
        // Reading beside the owner is permitted, so the same bank can be added read-only.
        reader->AddBank({.path = bank, .alternateId = {}, .password = {}, .readOnly = true});
        EXPECT_THAT(reader->ListBanks(), ElementsAre(bank));
    }
    // The cursor opened before the attempts must still work. Together with the first group this
    // makes the 2 counted after the restart.
    client.Ask(Id::AddRecords, AddRequest(writer, MakeGroup(1, 3, SmallPicture)));
    client.Ask(Id::CloseTable, SmCloseTableRequest{writer.table});
    server.Stop();
    Start();
    Client reader(Port());
    EXPECT_EQ(CountGroups(reader, "Gate"), 2);
}

TEST_F(CmSocketTest, OpensABankWhoseConfigurationIsLostOrOld) {
    const std::string file = bank + "/config.xml", copy = bank + "/config_copy.xml";
    const auto recordEncrypted = [&](const std::string& table) {
        Client client(Port());
        Record(client, table, 0);
        client.Ask(Id::EncryptTable, SmEncryptTableRequest{table, "secret of " + table, "AES"});
        Record(client, table, 2);
    };
    // Returns -1 if the server does not know the table, which is not the same as a table with 0
    // groups.
    const auto countGroups = [&](const std::string& table) {
        Client client(Port());
        return client.Ask<SmIntegerResponse>(Id::TableExists, SmInfoRequest{1, table}).first == 0
                   ? -1
                   : CountGroups(client, table);
    };
    for (const char* const masterPassword : {"", "master"}) {
        SCOPED_TRACE(masterPassword);
        fs::remove_all(bank);
        Start();
        Client(Port()).Ask(Id::SetMasterPasswordOfBank, SmSetMasterPasswordOfBankRequest{bank, masterPassword});
        recordEncrypted("First");
        // Taken when only 'First' has a password. The later text in 'current' knows 'Second' too.
        const std::string old = ReadText(file);
        recordEncrypted("Second");
        server.Stop();
        const std::string current = ReadText(file);

        // Damages the configuration in two ways, by removing it and by putting the outdated one in
        // its place. The copy must make up for both.
        for (const bool isLost : {true, false}) {
            SCOPED_TRACE(isLost);
            // Both branches of the conditional must be void, and fs::remove returns a value.
            isLost ? static_cast<void>(fs::remove(file)) : WriteText(file, old);
            Start();
            EXPECT_EQ(countGroups("First"), 2);
            EXPECT_EQ(countGroups("Second"), 2);
            server.Stop();
            EXPECT_THAT(ReadLog(), HasSubstr("with the help of 'config_copy.xml'"));
            // Otherwise the next pass would find this pass's message and prove nothing.
            fs::remove_all(folder / "log");
        }

        // If the copy is gone too, the table waits for its password.
        WriteText(file, old);
        fs::remove(copy);
        Start();
        EXPECT_EQ(countGroups("First"), 2);
        EXPECT_EQ(countGroups("Second"), -1);
        // Recorded while 'current' is already written down, so that text knows nothing of 'Third'.
        recordEncrypted("Third");
        server.Stop();
        EXPECT_THAT(ReadLog(), HasSubstr("The password of the table 'Second' is missing"));
        // Restores the text that has 'Second', and removes the copy, which would supply the
        // password of 'Third'. The two tables therefore change roles: 'Second' opens again, and
        // 'Third' must wait.
        WriteText(file, current);
        fs::remove(copy);
        Start();
        EXPECT_EQ(countGroups("Second"), 2);
        EXPECT_EQ(countGroups("Third"), -1);
        server.Stop();
        fs::remove_all(folder / "log");
    }
}

// In each round a client changes the bank's master password, removes the bank and adds it again.
// The next start uses the same unchanged document and must still open the bank, with or without a
// catalogue.
TEST_F(CmSocketTest, KeepsTheIdAndTheMasterPasswordOfTheDocumentsBanks) {
    for (const bool hasCatalogue : {true, false}) {
        SCOPED_TRACE(hasCatalogue);
        fs::remove_all(bank);
        const std::string document =
            "<database_server><logging><path>" + folder / "log" + "</path><prefix>Db</prefix></logging>" +
            (hasCatalogue ? "<table_database><path>" + folder / "catalogue" +
                                "</path><pragmas><pragma name='journal_mode' value='truncate'/>"
                                "<pragma name='synchronous' value='FULL'/></pragmas></table_database>"
                          : "") +
            "<banks><bank><path>" + bank +
            "</path></bank></banks><socket_communication><port_number>0</port_number></socket_communication>"
            "</database_server>";
        int groups = 0;
        for (const char* const password : {"first", "second", ""}) {
            server.Start(document, SmMaintenance::With);
            Client client(Port());
            Record(client, "Gate" + std::to_string(groups++), 1);
            client.Ask(Id::SetMasterPasswordOfBank, SmSetMasterPasswordOfBankRequest{bank, password});
            client.Ask(Id::RemoveBank, SmRemoveBankRequest{bank});
            client.Ask(Id::AddBank,
                       SmAddBankRequest{bank, hasCatalogue ? "" : "new-id-" + std::string(password), password});
            server.Stop();
            // Without this file the next start has to read the bank itself.
            fs::remove(bank + "/cache.xml");
        }
        server.Start(document, SmMaintenance::With);
        Client client(Port());
        // The three rounds left Gate0 to Gate2 with one group each, and the last start must be
        // able to read them all.
        for (int i = 0; i < groups; ++i) EXPECT_EQ(CountGroups(client, "Gate" + std::to_string(i)), 1);
        server.Stop();
        EXPECT_EQ(ReadLog().find("Reading existing table database") != std::string::npos, hasCatalogue);
        fs::remove_all(folder / "log");
        if (!hasCatalogue) continue;
        // Files of SQLite begin with this text, which tells a database from other files in the
        // folder. Exactly one is expected after four starts.
        const auto isDatabase = [](const fs::directory_entry& entry) {
            return ReadText(entry.path()).starts_with("SQLite format 3");
        };
        const fs::directory_iterator files(folder / "catalogue");
        EXPECT_EQ(std::count_if(begin(files), end(files), isDatabase), 1);
    }
}

TEST_F(CmSocketTest, FindsARelativeBankAfterTheHostHasChangedItsFolder) {
    // The current folder belongs to the whole process, so it must be put back even if the test
    // ends early. The old path is read when 'restored' is created, before the change below.
    struct SmWorkingFolder {
        ~SmWorkingFolder() { fs::current_path(before); }
        const fs::path before = fs::current_path();
    } const restored;
    fs::current_path(folder.GetPath());
    bank = "bank";
    Start();
    Client client(Port());
    Record(client, "Gate", 2);
    // From here on 'bank' would mean /bank if it were resolved anew. An existing table and a new
    // one must both still end up in the folder valid at the start.
    fs::current_path("/");
    Record(client, "Gate", 2);
    Record(client, "Door", 1);
    EXPECT_EQ(CountGroups(client, "Door"), 1);
    EXPECT_TRUE(fs::exists(folder / "bank/Door"));
}

TEST_F(CmSocketTest, ParsesTheTextsOfEventRequests) {
    Start();
    Client client(Port());
    const auto next = [&](const char* timeout) {
        return client.Ask<SmEventResponse>(Id::GetEvent, SmInfoRequest{0, timeout}).eventId;
    };
    // 4294972307 has 5011 in its low 32 bits, and the longest number does not fit.
    client.Ask<SmIntegerResponse>(Id::StartListeningForEvents,
                                  SmInfoRequest{10, "x4294972307;;18446744073709556618 5009"});
    // Provokes three failures, of which only the first and the last concern events that were asked
    // for.
    EXPECT_EQ(FailureCode(client.Call(Id::OpenTable, SmOpenTableRequest{.name = "None"})), 17);
    EXPECT_EQ(FailureCode(client.Call(Id::AddBank, SmAddBankRequest{bank, "bad id"})), 4);
    EXPECT_EQ(FailureCode(client.Call(Id::DeleteTable, SmDeleteTableRequest{"None", 1})), 18);
    // The answers come in the order of the failures, with nothing between them. The number too
    // long for 64 bits is 2^64 + 5002, so a parser that wrapped around would have listened for
    // 5002 as well.
    EXPECT_EQ(next(""), 5009u);
    EXPECT_EQ(next(""), 5011u);
    // Letters behind the number give another answer than blanks around it, which are accepted.
    EXPECT_EQ(next("5x"), 102u);
    EXPECT_EQ(next(" 5 "), 101u);
}

// --- The gate ---

TEST_F(CmSocketTest, RefusesEveryOtherRequestBeforeItsBodyUnlessAuthenticated) {
    Start();
    CmImpatientPort port(server, {.refusals = CmTimeSpan()});  // A series of one refusal each.
    CmEventHandler events(port.events);
    events.StartListening(1000, {1010});
    const std::string page = ReadText(PROTOCOL_PAGE);
    // Only the part before the request bodies is searched, where a table row with the number marks
    // a documented request.
    const std::string requests = page.substr(0, page.find("\n## Request bodies"));
    int refused = 0;
    for (int id = 1; id <= 119; ++id) {
        // A client may use these two before it has logged in.
        if (id == 103 || id == 117) continue;
        SCOPED_TRACE(id);
        Client client(port.socket.GetPort(), NoLogin);
        // Sends no body. The server has to close the connection on the strength of the header
        // alone, since it would otherwise wait for the rest and the test would hang.
        client.Send(Header(id));
        EXPECT_TRUE(client.IsClosedUnanswered());
        CmDatabaseEvent event;
        events.WaitForEvent(event, 0);
        const bool documented = requests.find("\n| " + std::to_string(id) + " | ") != std::string::npos;
        // The connection closes in either case, but only a documented request is reported as an
        // unauthorized one. With a wait of 0 the event must be there by the time the client sees
        // the close.
        ASSERT_EQ(event.GetId() == SmEventId::UnauthorizedRequest, documented);
        if (!documented) continue;
        EXPECT_THAT(event.GetMessage(),
                    testing::MatchesRegex("Unauthorized access attempt .CLIENT : .+ ; .*127.0.0.1:[0-9]+."));
        ++refused;
    }
    EXPECT_EQ(refused, 77);
    events.StopListening();
}

TEST_F(CmSocketTest, WithoutTokensOnlyTheAnonymousMethodSucceeds) {
    const std::string unsupported = "Unsupported authentication method.", failed = "Authentication failed";
    // The enabled methods are bits, 1 for the anonymous one and 4 for tokens, so both together
    // give 5. The map names for each refused method the reason that the client must be told.
    const struct {
        const char* settings;
        std::uint64_t enabled;
        std::map<int, std::string> refusals;
    } cases[] = {
        {"<token><enable>false</enable></token>", 1, {{0, failed}, {4, unsupported}}},
        {"<token><enable>true</enable></token>", 5, {{2, unsupported}, {4, failed}, {5, failed}}},
        {"<anonymous><enable>false</enable></anonymous>", 0, {{0, failed}, {1, unsupported}}},
    };
    for (const auto& each : cases) {
        Start(std::string("<authentication>") + each.settings + "</authentication>");
        const CmDirectConnection events = Listen({1007});
        for (const auto& refusal : each.refusals) {
            SCOPED_TRACE(each.settings + std::to_string(refusal.first));
            // Logs in where a method is enabled, so that the failed attempt below has an earlier
            // login to end.
            Client client(Port(), each.enabled != 0 ? Client::SmLogin::Anonymous : NoLogin);
            const auto failure = client.Ask<SmFailureResponse>(
                Id::Authenticate, SmInfoRequest{static_cast<std::uint64_t>(refusal.first), "token"});
            EXPECT_EQ(failure.code, 85);
            EXPECT_EQ(failure.description, refusal.second);
            EXPECT_EQ(events->GetEvent(0).GetId(), SmEventId::AuthenticationFailed);
            // Varies the method after an unsupported one, for example 4 | 3 = 7. Even then the
            // second refusal belongs to the same series and causes no second event.
            const std::uint64_t again = refusal.second == unsupported ? refusal.first | 3 : refusal.first;
            EXPECT_EQ(FailureCode(client.Call(Id::Authenticate, SmInfoRequest{again, "token"})), 85);
            EXPECT_EQ(events->GetEvent(0).GetId(), SmEventId::NoEventPending) << "a series is reported once";
            EXPECT_EQ(client.Ask<SmIntegerResponse>(Id::GetAuthenticationMethods, SmInfoRequest{}).first, each.enabled);
            EXPECT_EQ(client.Ask<SmVersionResponse>(Id::Version, SmVersionRequest{}).second, 126u);
            // The two questions before this are answered without a login. This one needs a login,
            // and the failed attempt has ended the one from the start.
            client.Send(Encode(Id::ListBanks, SmInfoRequest{}));
            EXPECT_TRUE(client.IsClosedUnanswered());
        }
        server.Stop();
    }
}

constexpr char RightToken[] = "token-of-the-recorder", OtherToken[] = "token-of-the-evidence-client";
// Stands in the token file for RightToken. Being a fixed text, it checks the server's hashing
// independently of CalculateHash, which supplies the digest for OtherToken.
constexpr char RightDigest[] = "e8f90863e8e9e24ceea162ae3a47c47d781876db599d85c1578cdef4849c5815";
constexpr char OnlyTokens[] =
    "<authentication><anonymous><enable>false</enable></anonymous><token><enable>true</enable></token></authentication>";

TEST_F(CmSocketTest, ATokenOfTheFileOpensThePort) {
    // The file lists even the digest of nothing, and a login with an empty token must fail all the
    // same.
    const std::string file = folder / "tokens", digestOfNothing = CalculateHash("", 0, signing_algorithm_t::Sha2);
    const std::string others =
        CalculateHash(OtherToken, std::strlen(OtherToken), signing_algorithm_t::Sha2) + "\n" + digestOfNothing + "\n";
    WriteText(file, std::string(RightDigest) + "  recorder\n" + others);
    constexpr auto forOwnerAndGroup = fs::perms(0640);
    fs::permissions(file, forOwnerAndGroup);
    ::setenv("OSTRAKIT_DATABASE_TOKENS", file.c_str(), 1);
    Start(OnlyTokens);
    const CmDirectConnection events = Listen({1007});

    const auto logIn = [](std::uint64_t method, const std::string& token) {
        return Encode(Id::Authenticate, SmInfoRequest{method, token});
    };
    // Reads the answer to a login that was already sent, and then checks with ListBanks whether
    // the connection is really open. That check consumes part of the answer, so the client is of
    // no further use.
    const auto isAccepted = [](Client& client) {
        const CmResponse response = ReadResponse(client);
        if (const auto* const failure = std::get_if<SmFailureResponse>(&response)) {
            EXPECT_EQ(failure->code, 85);
            EXPECT_THAT(failure->description, Not(HasSubstr("token")));
        }
        client.Send(Encode(Id::ListBanks, SmInfoRequest{}));
        const bool isOpen = !client.IsClosedUnanswered();
        EXPECT_EQ(isOpen, FailureCode(response) == 0);
        return isOpen;
    };
    const auto opens = [&](const std::string& token) {
        Client client(Port(), NoLogin);
        client.Send(logIn(4, token));
        return isAccepted(client);
    };
    // A login must name exactly one method, so 5 fails even with the right token, and so does 0.
    // The digest is no substitute for its token, so reading the file does not let anybody in.
    const struct {
        const char* name;
        std::string requests;
        bool accepted;
    } cases[] = {
        {"right", logIn(4, RightToken), true},         {"digest in upper case", logIn(4, OtherToken), true},
        {"wrong", logIn(4, "token-of-nobody"), false}, {"empty", logIn(4, {}), false},
        {"digest", logIn(4, RightDigest), false},      {"several bits", logIn(5, RightToken), false},
        {"no bit", logIn(0, RightToken), false},       {"anonymous", logIn(1, RightToken), false},
    };
    // The answer to a wrong token takes a second, so all of them ask before the first one listens.
    std::list<Client> clients;
    for (const auto& each : cases) clients.emplace_back(Port(), NoLogin).Send(each.requests);
    // The clients stand in the order of the cases, so both are walked in step.
    auto client = clients.begin();
    for (const auto& each : cases) EXPECT_EQ(isAccepted(*client++), each.accepted) << each.name;

    // 'early' logs in with the token that is later withdrawn. It is asked again at the end,
    // because a change of the file affects new logins and not one that was already accepted.
    Client early(Port(), NoLogin), careless(Port(), NoLogin);
    for (Client* const each : {&early, &careless}) each->Ask(Id::Authenticate, SmInfoRequest{4, RightToken});
    careless.Send(logIn(4, "token-of-nobody"));
    EXPECT_FALSE(isAccepted(careless)) << "A failed login ends an earlier one.";
    // The file's permissions and content are changed while the server runs, and each must count at
    // the next login without a restart.
    fs::permissions(file, fs::perms(0644));
    EXPECT_FALSE(opens(RightToken)) << "Everybody can read the file.";
    fs::permissions(file, fs::perms(0642));
    EXPECT_FALSE(opens(RightToken)) << "Everybody can add a token.";
    fs::permissions(file, forOwnerAndGroup);
    EXPECT_TRUE(opens(RightToken));
    WriteText(file, others);
    EXPECT_FALSE(opens(RightToken)) << "The token was withdrawn.";
    EXPECT_TRUE(opens(OtherToken));
    early.Ask<SmStringListResponse>(Id::ListBanks, SmInfoRequest{});

    // Empties the queue, since a token in the message of any refusal would be a leak.
    for (CmDatabaseEvent event = events->GetEvent(0); event.GetId() != SmEventId::NoEventPending;
         event = events->GetEvent(0))
        EXPECT_THAT(event.GetMessage(), Not(HasSubstr("token-of")));
    server.Stop();
    EXPECT_THAT(ReadLog(), HasSubstr("(request : 117) : The file with tokens '" + file + "' is ignored"));
    // Now the file is open to others before the server starts, so the warning must come from the
    // start itself, without any login.
    fs::permissions(file, fs::perms(0644));
    Start(OnlyTokens);
    server.Stop();
    ::unsetenv("OSTRAKIT_DATABASE_TOKENS");
    const std::string log = ReadLog();
    EXPECT_THAT(log, Not(HasSubstr("token-of")));
    EXPECT_THAT(log, HasSubstr("send their tokens in the clear"));
    EXPECT_THAT(log, HasSubstr("is ignored, because others than its owner"));
}

TEST_F(CmSocketTest, EndsAConnectionWithoutALogin) {
    Start();
    CmImpatientPort port(server, {.login = CmTimeSpan::FromSeconds(3)});
    // The recorder has logged in and must outlast the limit of 3 seconds. The others show three
    // ways of not logging in: silence, an incomplete header, and a stream of permitted requests.
    Client recorder(port.socket.GetPort()), silent(port.socket.GetPort(), NoLogin),
        half(port.socket.GetPort(), NoLogin), busy(port.socket.GetPort(), NoLogin);
    // Without its first byte the header never becomes complete, so the server goes on waiting for
    // the rest.
    half.Send(Header(117).substr(1));
    EXPECT_TRUE(silent.IsClosedUnanswered());
    EXPECT_TRUE(half.IsClosedUnanswered());
    // Each round sends another question and reads a byte of the answers. The limit must run from
    // the beginning of the connection, because activity would otherwise extend it for ever.
    EXPECT_TRUE(Eventually([&] {
        busy.Send(Encode(Id::Version, SmVersionRequest{}));
        return busy.IsClosedUnanswered();
    }));
    Record(recorder, "Gate", 1);
}

TEST_F(CmSocketTest, AClientThatSendsNothingMoreWaitsForItsFailedLoginToo) {
    Start();
    constexpr std::int64_t delay = 400;
    CmImpatientPort port(server, {.failedLogin = CmTimeSpan::FromMilliseconds(delay)});
    Client guessing(port.socket.GetPort(), NoLogin);
    const auto begin = std::chrono::steady_clock::now();
    guessing.Send(Encode(Id::Authenticate, SmInfoRequest{0, "guess"}));
    // Ends the sending direction only. The server sees the end of the stream during its delay and
    // must neither answer sooner nor drop the answer.
    shutdown(guessing.GetDescriptor(), SHUT_WR);
    EXPECT_EQ(FailureCode(ReadResponse(guessing)), 85);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(delay));
}

// Sends requests until the server cannot send their answers.
void FillWithAnswers(const Client& client) {
    std::string requests;
    for (int i = 0; i < 10000; ++i) requests += Encode(Id::Version, SmVersionRequest{});
    pollfd writable{client.GetDescriptor(), POLLOUT, 0};
    constexpr int blocked = 500;
    std::size_t position = 0;
    // If the socket takes nothing for half a second, both directions are full: the server is stuck
    // with its answers and no longer reads.
    while (poll(&writable, 1, blocked) > 0) {
        const ssize_t sent =
            send(writable.fd, requests.data() + position, requests.size() - position, MSG_DONTWAIT | MSG_NOSIGNAL);
        // The system may take only part of the text. The next piece continues exactly there and
        // starts over at the end, so the server sees an unbroken row of valid requests.
        if (sent > 0) position = (position + static_cast<std::size_t>(sent)) % requests.size();
    }
}

TEST_F(CmSocketTest, StrangersCannotKeepARecorderOut) {
    NmSocket::AllowManyDescriptors();
    Start("<read_cache_size>1000</read_cache_size><write_cache_size>1000</write_cache_size>");
    Client first(Port());
    // With an hour to log in, no stranger is ended by the time limit. If one goes, it has to be
    // for lack of room.
    CmImpatientPort port(server, {.login = CmTimeSpan::FromMinutes(60)});
    const std::uint16_t number = port.socket.GetPort();
    Client deaf(number, NoLogin);
    FillWithAnswers(deaf);
    const int limit = CmProcess::GetUpperFileHandlesLimit();
    // The strangers in this process use up descriptors too.
    CmProcess::SetUpperFileHandlesLimit(1200);
    std::list<Client> strangers;
    // A connection costs two descriptors here, one at each end. 600 of them need 1200, which is
    // the whole limit, so the server must end some to accept others.
    for (int i = 0; i < 600; ++i) strangers.emplace_back(number, NoLogin);
    EXPECT_TRUE(strangers.front().IsClosedUnanswered());
    // The deaf client has a backlog of unread answers, so a read would not show the close.
    // POLLRDHUP reports it without reading.
    pollfd ended{deaf.GetDescriptor(), POLLRDHUP, 0};
    EXPECT_TRUE(Eventually([&] { return poll(&ended, 1, 0) > 0; }));
    Client recorder(number);
    Record(recorder, "Gate", 3);
    EXPECT_EQ(CountGroups(first, "Gate"), 3);
    // The strangers give back their descriptors before the old limit returns.
    strangers.clear();
    CmProcess::SetUpperFileHandlesLimit(limit);
}

// As long as it exists, no thread can be started.
class CmNoThreads {
public:
    CmNoThreads() {
        pthread_attr_init(&mAttributes);
        pthread_getattr_default_np(&mAttributes);
        pthread_attr_t impossible;
        pthread_attr_init(&impossible);
        // A stack of 2^50 bytes cannot be mapped, so starting a thread with default attributes
        // fails. Threads that already run are not affected.
        pthread_attr_setstacksize(&impossible, std::size_t{1} << 50);
        pthread_setattr_default_np(&impossible);
        pthread_attr_destroy(&impossible);
    }
    ~CmNoThreads() {
        // The default holds for the whole process and must be put back, or later tests could start
        // no threads.
        pthread_setattr_default_np(&mAttributes);
        pthread_attr_destroy(&mAttributes);
    }

private:
    pthread_attr_t mAttributes;
};

TEST_F(CmSocketTest, RecordersLogInBesideEachOtherAfterAShortageOfThreads) {
    Start();
    CmImpatientPort port(server, {.login = CmTimeSpan::FromMinutes(60)});
    const std::uint16_t number = port.socket.GetPort();
    Client waiting(number, NoLogin);
    // The answer proves that the server is already serving this client when the shortage begins.
    waiting.Ask<SmVersionResponse>(Id::Version, SmVersionRequest{});
    {
        const CmNoThreads shortage;
        EXPECT_TRUE(Client(number, NoLogin).IsClosedUnanswered());
        EXPECT_TRUE(waiting.IsClosedUnanswered()) << "It made room.";
    }
    std::list<Client> recorders;
    for (int i = 0; i < 20; ++i) recorders.emplace_back(number, NoLogin);
    // All 20 are answered before the first one logs in. The server must therefore have returned to
    // serving several clients without a login at the same time.
    for (Client& each : recorders) each.Ask<SmVersionResponse>(Id::Version, SmVersionRequest{});
    for (Client& each : recorders) each.Ask(Id::Authenticate, SmInfoRequest{1});
}

TEST_F(CmSocketTest, SpeaksOnlyTlsWithACertificate) {
    const std::string certificate = TrustedAuthority().Issue({.names = {"localhost"}});
    NmSocket::StoreCertificate("database.pem", certificate);
    const auto settings = [](const std::string& hash) {
        return "<serverCertificateHash>" + hash + "</serverCertificateHash>";
    };
    // Has the length of a thumbprint, but no stored certificate matches it. The start must fail
    // rather than fall back to connections without TLS.
    EXPECT_EQ(CodeOf<CmServerError>([&] { Start(settings(std::string(40, 'A'))); }), CmServerError::Start);
    Start(settings(NmSocket::ThumbprintOf(certificate)));

    Client plain(Port(), NoLogin);
    EXPECT_THROW(plain.Call(Id::Authenticate, SmInfoRequest{1}), CmResponseError);
    // With these options the program gives up if the certificate does not verify or does not name
    // localhost, so an answer also proves that the right certificate was presented.
    CmProgram secure({"openssl", "s_client", "-quiet", "-verify_return_error", "-verify_hostname", "localhost",
                      "-connect", "127.0.0.1:" + std::to_string(Port())});
    secure.Write(Encode(Id::Authenticate, SmInfoRequest{1}) + Encode(Id::ListBanks, SmInfoRequest{}));
    EXPECT_THAT(secure.ReadUntil(bank + "\n"), testing::EndsWith(bank + "\n"));
    server.Stop();  // The TLS client is still connected.

    WriteText(folder / "tokens", RightDigest);
    fs::permissions(folder / "tokens", fs::perms::owner_read);
    ::setenv("OSTRAKIT_DATABASE_TOKENS", (folder / "tokens").c_str(), 1);
    // The environment variable is removed right after this start, yet the login below works. The
    // server must have remembered the file's name.
    Start(settings(NmSocket::ThumbprintOf(certificate)) + OnlyTokens);
    ::unsetenv("OSTRAKIT_DATABASE_TOKENS");
    CmProgram client({"openssl", "s_client", "-quiet", "-connect", "127.0.0.1:" + std::to_string(Port())});
    // A wrong token does not end the connection. The right one that follows on the same connection
    // is accepted, and the list of banks comes after the refusal.
    client.Write(Encode(Id::Authenticate, SmInfoRequest{4, OtherToken}) +
                 Encode(Id::Authenticate, SmInfoRequest{4, RightToken}) + Encode(Id::ListBanks, SmInfoRequest{}));
    EXPECT_THAT(client.ReadUntil(bank + "\n"), HasSubstr("Authentication failed"));
}

// --- Hostile peers ---

TEST_F(CmSocketTest, HostilePeersCostARecorderNothingAndLeaveNothingBehind) {
    Start();
    Client recorder(Port());
    recorder.Ask(Id::SetStickers, SmSetStickersRequest{});
    Record(recorder, "Large", 1, LargePicture);
    // Taken while only the recorder is connected. The counts must come back to this level once the
    // hostile peers are gone.
    const auto descriptors = CountDescriptors(), threads = CountThreads();
    // Uses 'recorder' on another thread, so this thread must leave it alone until recording.get().
    auto recording = std::async(std::launch::async, [&] { Record(recorder, "Gate", 300); });

    const std::string oneRecord = Header(48) + FromHex("00000000 00000001 0000000000000000 00000000");
    std::string nested = oneRecord;
    // Puts a thousand headers inside each other. A reader that descends without a limit would
    // exhaust its stack.
    for (int i = 0; i < 1000; ++i) nested += Header(47) + std::string(28, '\0') + FromHex("00100000 00000001 00000000");
    // Some of these announce up to 4294967295 elements and send none. The server must close the
    // connection because of the claim, since waiting for the data would hang the test.
    for (const std::string& bytes :
         {Header(47), Header(65535), nested, Header(10) + FromHex("FFFFFFFF 00000000"),
          Header(115) + FromHex("FFFFFFFF 00000000 FFFFFFFF FFFFFFFF"), oneRecord + Header(48)}) {
        Client client(Port());
        client.Send(bytes);
        EXPECT_TRUE(client.IsClosedUnanswered());
    }
    {
        Client half(Port()), deaf(Port()), waiting(Port()), importer(Port());
        half.OpenMedia(SmCursorKind::RecordingWrite, "Half", bank);
        half.Send(oneRecord);
        StopReading(deaf, "Large");
        waiting.Send(Encode(Id::GetEvent, SmInfoRequest{0, Forever}));

        // From the bank's folder this name leads to 'x' beside the bank. The entry in the chunk
        // below leads to the same place from inside the table's folder, two steps up. The check
        // for 'x' further down covers both.
        EXPECT_EQ(FailureCode(importer.Call(Id::OpenTable, SmOpenTableRequest{2, "../x", bank})), 17);
        auto chunk = std::make_unique<CmChunk>(100);
        const std::string escape = FromHex("00000001 00000007 '../../x' 'content'");
        chunk->Write(escape.data(), escape.size());
        const std::int32_t dump = BeginImport(importer, "Escape");
        EXPECT_EQ(
            FailureCode(importer.Call(Id::PutNextChunkOfTableDump, SmTableDumpInfoRequest{dump, std::move(chunk)})),
            16);
        // An import that has refused a chunk cannot be completed either.
        EXPECT_EQ(FailureCode(importer.Call(Id::CloseTableDump, SmCloseTableDumpRequest{dump})), 16);
        BeginImport(importer, "Import");
        // The recording has to finish while the other clients are still connected and stuck. Only
        // then does the importer end, with a reset in the middle of its second import.
        recording.get();
        importer.Reset();
    }

    EXPECT_TRUE(Eventually([&] { return CountDescriptors() <= descriptors; }));
    EXPECT_TRUE(Eventually([&] { return CountThreads() <= threads; }));
    EXPECT_FALSE(fs::exists(folder / "x"));
    EXPECT_EQ(CountGroups(recorder, "Gate"), 300);
    // 'Escape' and 'Import' are absent because an import that was not completed takes its table
    // with it.
    EXPECT_THAT(recorder.Ask<SmStringListResponse>(Id::ListTableNames, SmListTableNamesRequest{}).GetStrings(),
                ElementsAre("Gate", "Half", "Large"));
    // An import needs a table that nobody has open or reserved.
    for (const char* table : {"Half", "Large", "Import"}) BeginImport(recorder, table);
}

TEST_F(CmSocketTest, AnErrorOfAnotherFamilyEndsOnlyItsConnection) {
    struct SmNoMemory : CmForwardingFiles {
        int MakeFolder(int parent, const char* name) override {
            // This error is no failure of a request, so the client gets no description. Its
            // connection ends, and the reason stands in the log.
            if (std::string_view(name).ends_with("greedy")) throw std::bad_alloc();
            return mNext.MakeFolder(parent, name);
        }
    } files;
    Start();
    Client victim(Port()), other(Port());
    victim.Send(Encode(Id::MakeDirectory, SmInfoRequest{0, folder / "greedy"}));
    EXPECT_TRUE(victim.IsClosedUnanswered());
    // The server and its other connections must go on as before.
    other.Ask(Id::MakeDirectory, SmInfoRequest{0, folder / "modest"});
    server.Stop();
    EXPECT_THAT(ReadLog(), HasSubstr("ended with an unexpected error: std::bad_alloc"));
}

TEST_F(CmSocketTest, TellsTheClientsForWhomThereAreNoDescriptors) {
    Start();
    Client recorder(Port());
    const SmOpenColumn writer = recorder.OpenMedia(SmCursorKind::RecordingWrite, "Gate", bank);
    const int limit = CmProcess::GetUpperFileHandlesLimit();
    // Leaves about a hundred descriptors, shared by the clients and the server because both are in
    // this process.
    CmProcess::SetUpperFileHandlesLimit(recorder.GetDescriptor() + 100);
    std::list<Client> clients;
    // Returns an empty text for a successful login and the reason otherwise. The login in the
    // constructor is what brings the server's refusal to light.
    const auto connect = [&] {
        try {
            clients.emplace_back(Port());
            return std::string();
        } catch (const std::runtime_error& error) {
            return std::string(error.what());
        }
    };
    std::string reason;
    while (reason.empty()) reason = connect();
    EXPECT_THAT(reason, HasSubstr("no room for another client"));
    EXPECT_THAT(connect(), HasSubstr("no room for another client"));
    // A recorder that is already connected must not suffer from the shortage.
    recorder.Ask(Id::AddRecords, AddRequest(writer, MakeGroup(0, 3, SmallPicture)));
    clients.clear();
    // The server needs a moment to notice the closed connections, so the attempt is repeated.
    EXPECT_TRUE(Eventually([&] { return connect().empty(); }));
    CmProcess::SetUpperFileHandlesLimit(limit);
    server.Stop();
    const std::string log = ReadLog(), refused = "was refused";
    EXPECT_NE(log.find(refused), std::string::npos);
    EXPECT_EQ(log.find(refused), log.rfind(refused)) << "One event is enough.";
}

// --- Failures ---

TEST_F(CmSocketTest, AFailureHasItsCodeAndLeavesTheConnectionUsable) {
    Start();
    Client client(Port());
    constexpr std::int32_t unknown = 9;
    const std::int32_t table = client.OpenMedia(SmCursorKind::TableRead, "Gate", bank).table;
    // A code of 0 stands for success, which is what closing something unknown gives. The longest
    // name has 65535 characters, the most that a 16-bit length can express.
    const struct {
        std::string request;
        int code;
        const char* cause;
    } cases[] = {
        {Encode(Id::GetTypeOfColumn, SmGetColumnTypeRequest{unknown}), 27, "unknown table specified!"},
        {Encode(Id::MoveNext, SmMoveNextRequest{{unknown}}), 40, "unknown cursor specified!"},
        {Encode(Id::CommitRecordsOfTable, SmTableInfoRequest{unknown}), 48, "Error committing records"},
        {Encode(Id::BreakSequenceOfTable, SmTableInfoRequest{table, INT64_MAX}), 87, "CmTimeStamp"},
        {Encode(Id::AddRecords, SmAddRecordsRequest{}), 53, "did not get a table write cursor"},
        {Encode(Id::OpenSticker, SmOpenStickerRequest{2}), 76, "Request error: create mode invalid!"},
        {Encode(Id::OpenTable, SmOpenTableRequest{0, std::string(65535, 'n')}), 17, "Error opening table 'nnn"},
        {Encode(Id::CloseTable, SmCloseTableRequest{unknown}), 0, ""},
        {Encode(Id::CloseCursor, SmCloseCursorRequest{unknown}), 0, ""},
        {Encode(Id::CloseTableDump, SmCloseTableDumpRequest{unknown}), 0, ""},
    };
    // The cases share one connection, so each answer also shows that the failure before it left
    // the connection in order.
    for (const auto& each : cases) {
        client.Send(each.request);
        const CmResponse response = ReadResponse(client);
        ASSERT_EQ(FailureCode(response), each.code);
        if (each.code == 0) continue;
        EXPECT_THAT(std::get<SmFailureResponse>(response).description, HasSubstr(each.cause));
    }
}

TEST_F(CmSocketTest, ARecordingThatWasConfirmedIsWholeWhicheverWriteFails) {
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    constexpr int groups = 3;
    // Generating a certificate for each start would take most of the time.
    const std::string configuration =
        "<database_server>" + ReadText(SAMPLE_CERTIFICATE) + "<banks><bank><path>" + bank +
        "</path></bank></banks><socket_communication><port_number>0</port_number></socket_communication></database_server>";
    int refusals = 0;
    for (const bool closeCursor : {true, false}) {
        for (const auto fault : {CmFaultyFiles::SmFault::Once, CmFaultyFiles::SmFault::AllAfter}) {
            CmFaultyFiles files(CmFaultyFiles::Never, fault);
            // Lets the first operation fail, then the second, and so on, each time with an empty
            // bank and a new server. It ends with the first pass in which the whole recording
            // needs fewer operations than 'failAt'.
            for (int failAt = 1, done = 0; !done; ++failAt) {
                SCOPED_TRACE(failAt);
                fs::remove_all(bank);
                CmServer own;
                own.Start(configuration, SmMaintenance::Without);
                Client client(own.GetPort());
                const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, "Gate", bank);
                bool confirmed = true;
                // Any refusal means that the client knows of the loss. Only code 53 is allowed for
                // it, whichever operation failed.
                const auto note = [&](const CmResponse& response) {
                    EXPECT_THAT(FailureCode(response), testing::AnyOf(0, 53));
                    if (FailureCode(response) != 0) confirmed = false;
                };
                // Armed only after the table is open, so the count covers the recording and its
                // closing.
                files.FailAt(failAt);
                for (int i = 0; i < groups; ++i)
                    note(client.Call(Id::AddRecords, AddRequest(writer, MakeGroup(i, 3, SmallPicture))));
                if (closeCursor) note(client.Call(Id::CloseCursor, SmCloseCursorRequest{writer.cursor}));
                note(client.Call(Id::CloseTable, SmCloseTableRequest{writer.table}));
                done = !files.HasStruck();
                // The disk stays broken while the server stops, so that stopping cannot complete the recording.
                (void)CodeOf<CmServerError>([&] { own.Stop(); });
                files.FailAt(CmFaultyFiles::Never);
                // If no fault struck, nothing may have been refused.
                EXPECT_TRUE(confirmed || !done);
                refusals += !confirmed;
                // A refused recording may be incomplete. The promise concerns the confirmed ones,
                // which must have all 3 groups after a restart.
                if (!confirmed) continue;

                own.Start(configuration, SmMaintenance::With);
                Client reader(own.GetPort());
                // The table may not be available right after the start, so the test waits until a
                // question about it succeeds.
                ASSERT_TRUE(Eventually([&] {
                    return FailureCode(reader.Call(Id::GetEarliestMediaTime, SmInfoRequest{0, "Gate"})) == 0;
                }));
                EXPECT_EQ(CountGroups(reader, "Gate"), groups);
            }
        }
    }
    // Shows that the faults really reached the recordings. Otherwise the test would have checked
    // nothing but undisturbed ones.
    EXPECT_GT(refusals, groups);
}

// --- Starting and stopping ---

TEST_F(CmSocketTest, AClientThatVanishesReleasesItsTables) {
    // The test switches off the loopback interface, which it may do only in a network namespace of
    // its own. Without one it returns and checks nothing.
    if (!IsInNamespace("-rn", "ip link set lo up")) return;
    Start();
    CmImpatientPort port(server, {.vanished = CmTimeSpan::FromSeconds(2)});
    // Covers both states in which a client can vanish: with nothing under way, and with an answer
    // that is still being written.
    Client silent(port.socket.GetPort()), reading(port.socket.GetPort());
    Record(reading, "Gate", 1, LargePicture);
    BeginImport(silent, "First");
    BeginImport(reading, "Second");
    StopReading(reading, "Gate");
    // The packets now disappear without a close or a reset reaching the server, so only its own
    // time limit can end the connections.
    ASSERT_EQ(std::system("ip link set lo down"), 0);
    // A discarded import deletes its table.
    for (const char* table : {"First", "Second"})
        EXPECT_TRUE(Eventually([&] { return !port.session->TableExists(table, SmArchives::Exclude); })) << table;
}

TEST_F(CmSocketTest, StopEndsWhateverThePeersDo) {
    Start();
    // Each client holds the server up in its own way: idle, in the middle of a request, not
    // reading, waiting for an event, importing, and waiting for the table that the import
    // reserves.
    Client idle(Port()), half(Port()), deaf(Port()), listener(Port()), importer(Port()), blocked(Port());
    Record(idle, "Large", 1, LargePicture);
    half.Send(Header(48) + "half");
    StopReading(deaf, "Large");
    listener.Send(Encode(Id::GetEvent, SmInfoRequest{0, Forever}));
    BeginImport(importer, "Import");
    blocked.Send(Encode(Id::SignTable, SmSignTableRequest{"Import", true}));
    // A full round trip on another connection gives the server time to begin the requests sent
    // before. It does not guarantee that, hence the catch below.
    idle.Ask<SmStringListResponse>(Id::ListBanks, SmInfoRequest{});
    server.Stop();

    EXPECT_EQ(Port(), 0);
    for (Client* const each : {&idle, &half, &importer}) EXPECT_TRUE(each->IsClosedUnanswered());
    try {
        // The waiting call ends with a proper answer, event 100, and not with a broken connection.
        EXPECT_EQ(std::get<SmEventResponse>(ReadResponse(listener)).eventId, 100u);
    } catch (const CmResponseError&) {
        // The server stopped before it had begun that request.
    }
    EXPECT_THAT(ReadLog(), testing::ContainsRegex("Starting socket server.*Certificate    : .none.*Port           : 0.*"
                                                  "Authentication : 1.*Socket master thread.*Close database"));
    Start();
    Client client(Port());
    // The interrupted import must have taken its table with it, so only 'Large' is left.
    EXPECT_THAT(client.Ask<SmStringListResponse>(Id::ListTableNames, SmListTableNamesRequest{}).GetStrings(),
                ElementsAre("Large"));
}

TEST_F(CmSocketTest, ATakenPortFailsTheStartAndDisturbsNobody) {
    CmServer other;
    other.Start(
        "<database_server><socket_communication><port_number>0</port_number></socket_communication></database_server>",
        SmMaintenance::Without);
    Client otherClient(other.GetPort());
    // The port belongs to the other server, so this start fails. The same object must then start
    // on a port of its own.
    EXPECT_EQ(CodeOf<CmServerError>([&] { Start({}, other.GetPort()); }), CmServerError::Start);
    Start();
    const auto banksOf = [](Client&& client) {
        return client.Ask<SmStringListResponse>(Id::ListBanks, SmInfoRequest{}).GetStrings();
    };
    EXPECT_THAT(banksOf(Client(Port())), ElementsAre(bank));
    server.Stop();
    // This client was connected before the conflict and must still be served. Its server has no
    // banks, so the empty list also shows that it is not the wrong server that answers.
    EXPECT_THAT(banksOf(std::move(otherClient)), testing::IsEmpty());
}

}  // namespace
}  // namespace NmDatabase
