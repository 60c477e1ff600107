/*
 * Tests the search server from the outside, at first through service requests alone and then over
 * real sockets. The tests based on CmListeningServer talk to a server on a free port, send it raw
 * HTTP text and compare the replies up to an expected ending or the close. Because the server
 * works on threads of its own, CmEngineWatch is used to wait for calls of the engine and for the
 * release of objects.
 */
#include <cstdlib>
#include <optional>
#include <sstream>

#include "Testing/Text.h"
#include "Toolkits/MetadataSearch/Server/ServerServiceToolkit.h"
#include "Toolkits/MetadataSearch/Testing/Conversations.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"

using namespace NmToolkit;
using namespace NmTesting;

namespace {

// Joins the error and the response, so that one comparison covers both. A success starts with
// "none", as in Done. The operator takes response by reference, so the text is read after the
// request has filled it.
std::string Request(ImServiceToolkit& server, const std::string& request) {
    std::string response;
    return ErrorOf([&] { server.ProcessRequest(request, response); }) + response;
}
const std::string Done = "none"s + Prolog + "<success/>";

std::string Server(const std::string& attributes, const std::string& content = "") {
    return Describe("<server " + attributes + '>' + content + "</server>");
}

TEST(SearchServer, RefusesFaultySettingsAndLeavesNothingBehind) {
    const CmEngineWatch watch;
    CmSearchEngineServerCollections registry;
    // Holds a port for the whole test. The case that uses its number fails when the server starts
    // to listen, which is after registration, so the collection has to be removed again.
    const CmListener taken;
    const auto workers = [](const char* text) { return Tag("max_concurrent_queries", text); };
    // In the expected texts, 1 goes with CmInvalidValue and 2 with CmMissingValue. Port 65616 is
    // refused by ReadPort and keeps its error type, while port 'x' fails earlier with a CmError,
    // which StartServer turns into CmCannotStart.
    const std::pair<std::string, const char*> cases[] = {
        {Describe("<server id='s'/><server id='s'/>"), "ImInvalidArgumentError 2"},
        {Server(""), "ImInvalidArgumentError 2"},
        {Server("id='s' port='65616'"), "ImInvalidArgumentError 1"},
        {Server("id='s' port='x'"), "ImNotConnectedError 0"},
        {Server("id='s' port='" + std::to_string(taken.GetPort()) + "'", Engine()), "ImNotConnectedError 0"},
        {Server("id='s'", workers("0")), "ImInvalidArgumentError 1"},
        {Server("id='s'", workers("201")), "ImInvalidArgumentError 1"},
        {Server("id='s'", workers("1") + workers("1")), "ImInvalidArgumentError 2"},
        {Server("id='s'", Engine() + "<device_configuration/>"), "ImConfigurationError 0"}};
    for (const auto& [description, error] : cases) {
        CmServerServiceToolkit server(description, registry);
        EXPECT_THAT(Request(server, "<start_server/>"), IsError(error)) << description;
        // The cases share one registry and one id, so an entry left behind would also disturb the
        // cases that follow.
        EXPECT_THAT(ErrorOf([&] { registry.GetCollection("s"); }), IsError("ImConfigurationError 0"));
    }
}

// Both servers have the same id in one registry, so just one of them can be registered at a time.
TEST(SearchServer, RemovesExactlyItsOwnEntry) {
    CmSearchEngineServerCollections registry;
    const auto isRegistered = [&] { return ErrorOf([&] { registry.GetCollection(""); }) == "none"; };
    std::optional<CmServerServiceToolkit> first(std::in_place, Server("id=''"), registry);
    CmServerServiceToolkit second(Server("id=''"), registry);
    EXPECT_EQ(Request(*first, "<start_server/>"), Done);
    EXPECT_THAT(Request(*first, "<start_server/>"), IsError("ImNotConnectedError 0", "already been started"));
    EXPECT_THAT(Request(second, "<start_server/>"), IsError("ImConfigurationError 0", "does already exist"));
    // The second server has registered nothing. Its stop request succeeds without effect, and the
    // entry of the first server must survive it.
    EXPECT_EQ(Request(second, "<stop_server/>"), Done);
    EXPECT_TRUE(isRegistered());
    // The destructor stops the first server, which frees the id for the second one.
    first.reset();
    EXPECT_FALSE(isRegistered());
    EXPECT_EQ(Request(second, "<start_server/>"), Done);
    EXPECT_THAT(Request(second, "<restart/>"), IsError("ImInvalidOperationError 0"));
    EXPECT_THAT(Request(second, "no XML"), IsError("ImInvalidArgumentError 1", "Configuration XML"));
    EXPECT_EQ(Request(second, "<stop_server/>"), Done);
    EXPECT_FALSE(isRegistered());
}

TEST(SearchServer, QuotesNoPasswordForAFaultyRequest) {
    CmSearchEngineServerCollections registry;
    const std::string secret = Tag("password", "hunter2");
    CmServerServiceToolkit server(Server("id='s'", secret), registry);
    // The requests fail in different places: the first is no XML, the second is well-formed but
    // has an unsupported root, and the third lacks its end tag, so the parser itself fails on text
    // that contains the password.
    for (const std::string& request : {std::string("no XML"), secret, "<config>" + secret})
        EXPECT_THAT(Request(server, request), testing::Not(testing::HasSubstr("hunter2"))) << request;
}

// Provides a running server with one engine and one device, whose base declaration covers the
// property "Class".
class CmListeningServer : public testing::Test {
protected:
    void SetUp() override {
        const std::string device =
            Tag("device_id", "door") + Tag("objects_tracked", "true") +
            Tag("base_declaration", Tag("property_name", "Class") + Engine("<hits>10 20 3 7</hits>"));
        // Another process can take the port between FindFreePort and the start. A failed start is
        // therefore repeated with a newly chosen port.
        for (int attempt = 0; attempt < 20; ++attempt) {
            port = FindFreePort();
            server.emplace(
                Server("id='s' port='" + std::to_string(port) + "'", Tag("device_configuration", device) + Engine()),
                registry);
            if (Request(*server, "<start_server/>") == Done) return;
        }
        FAIL() << "No port was free.";
    }

    static void Send(const CmDescriptor& socket, const std::string& bytes) {
        // MSG_NOSIGNAL prevents the SIGPIPE that would otherwise end the test program. The result
        // is not needed, because the tests judge by what they receive.
        send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);  // The server may have closed the connection.
    }
    // Reads until the text has arrived, or else until the connection is closed.
    static std::string Receive(const CmDescriptor& socket, const std::string& ending = "never") {
        // Reads single bytes so that it stops right behind the ending. Whatever follows stays in
        // the socket for the next call.
        std::string all;
        for (char next; !all.ends_with(ending) && recv(socket.Get(), &next, 1, 0) == 1;) all += next;
        return all;
    }

    // Members are destroyed in reverse order, so the server goes before the registry that it
    // refers to, and the watch goes last.
    CmEngineWatch watch;
    CmSearchEngineServerCollections registry;
    std::uint16_t port = 0;
    std::optional<CmServerServiceToolkit> server;
};

// Repeats the same conversations with different divisions of the bytes: request by request,
// through a relay that passes on single bytes, and with all requests sent ahead. The last manner
// needs the gateway to look at buffered input before it polls the socket.
TEST_F(CmListeningServer, ConversesWithAnIndependentClient) {
    // The second data request has no end of body. Its record must be indexed nevertheless, because
    // chunks are processed as they arrive.
    const CmConversation index{
        IndexConfiguration, {IndexDataHead + ItemChunk + EndOfBody, ""}, {IndexDataHead + ItemChunk, ""}};
    std::size_t rounds = 0;
    for (const std::string manner : {"in turns", "single bytes", "one write"}) {
        ++rounds;
        for (const CmConversation* conversation : {&index, &QueryConversation, &AssistantConversation}) {
            SCOPED_TRACE(manner + ": " + conversation->front().request);
            std::optional<CmRelay> relay;
            if (manner == "single bytes")
                relay.emplace(port, SmRelayRules{},
                              SmRelayRules{.pieceSize = 1, .pause = std::chrono::microseconds(100)});
            CmProgram peer({"ncat", "127.0.0.1", std::to_string(relay ? relay->GetPort() : port)});
            if (manner == "one write") {
                std::string all;
                for (const SmExchange& exchange : *conversation) all += exchange.request;
                peer.Write(all);
            }
            for (const SmExchange& exchange : *conversation) {
                if (manner != "one write") peer.Write(exchange.request);
                EXPECT_EQ(peer.ReadUntil(exchange.reply), exchange.reply);
            }
            // Data requests get no reply, so the test has to wait for their effect. A round
            // indexes two records, which makes 2, 4 and then 6 calls. The peer still exists here,
            // so its closing cannot cut off a record.
            watch.AwaitCalls("Index Class", 2 * rounds);
        }
    }
    // One call for each of the three rounds; a larger number would mean that a request was handled
    // twice.
    EXPECT_EQ(watch.GetCalls("UpdateConfiguration"), CmStrings(3, "UpdateConfiguration Class Class.value=Car"));
    EXPECT_EQ(watch.GetCalls("Start"), CmStrings(3, "Start Class 0 99"));
    EXPECT_EQ(watch.GetCalls("Erase"), CmStrings(3, "Erase Class 1000 2000"));
    watch.AwaitObjects(1);  // Closed connections release their objects.
}

// Frames the bytes as an HTTP chunk, whose length is written in hexadecimal: 26 bytes get the
// length "1a".
std::string Chunk(const std::string& bytes) {
    return (std::ostringstream() << std::hex << bytes.size()).str() + "\r\n" + bytes + "\r\n";
}
std::string QueryHead(const std::string& headers = DeviceHeaders + "RequestedProperties: .\r\n") {
    return "POST /query_config HTTP/1.1\r\n" + headers + ChunkedHeaders;
}
// A declaration is a pair of chunks, the property name and then the configuration of its engine.
// The empty chunk in EndOfBody ends the list.
std::string Query(const std::string& settings) {
    return QueryHead() + Chunk("p") + Chunk(Engine(settings)) + EndOfBody;
}

// The reply shows how far the server got before it closed the connection. It is empty if the first
// request was refused, Success if a later one was, and includes the stream head if a search was
// already running.
TEST_F(CmListeningServer, ClosesAConnectionThatBreaksTheProtocol) {
    const std::string index = IndexConfiguration.request, assistant = AssistantConversation[0].request;
    // The engine of this query waits, so its search is still streaming when the next request is
    // read.
    const std::string process = "POST /assistant_process HTTP/1.1\r\nContent-Length: ",
                      waiting = Query("<then>wait</then>");
    const std::string status = "<livepackage><status/></livepackage>";
    // Spaces pad the XML to 1048577 bytes, one more than 2 to the power of 20, and leave it
    // well-formed. The s suffix keeps the zero bytes, which would otherwise end the literal.
    const std::string liveStatus =
        "\x04\0\0\0\0\0\0\0\x10\0\x01"s + status + std::string((1 << 20) + 1 - status.size(), ' ');
    // The huge lengths are one above a power of two: 1048577 follows 2 to the power of 20, while
    // 16777217 and the hexadecimal 1000001 both follow 2 to the power of 24. In HugeChunk,
    // HugeRequest and HugeUpdate no body is sent, so the server must refuse the length itself; if
    // it waited for the body, the test would hang.
    const struct {
        std::string name, sent, received;
    } cases[] = {{"Method", Replace(index, "POST", "GET"), ""},
                 {"Version", Replace(index, "HTTP/1.1", "HTTP/1.0"), ""},
                 {"DataFirst", IndexDataHead, ""},
                 {"NoDevice", Replace(index, "door", ""), ""},
                 {"SecondConfiguration", index + index, Success},
                 {"DataNotChunked", index + "POST /index_data HTTP/1.1\r\n\r\n", Success},
                 {"HugeChunk", index + IndexDataHead + "1000001\r\n", Success},
                 {"TruncatedRecord", index + IndexDataHead + Chunk("\x03"), Success},
                 {"DamagedPacket", index + IndexDataHead + Chunk("\x03\0\0\0\0\0\0\0\0\0\x01x"s), Success},
                 {"HugeLiveStatus", index + IndexDataHead + Chunk(liveStatus), Success},
                 {"IndexThrows",
                  Replace(index, Declarations, Chunk("p") + Chunk(Engine("<throw>Index</throw>")) + EndOfBody) +
                      IndexDataHead + ItemChunk,
                  Success},
                 {"TrackedInCapitals", Replace(assistant, "true", "TRUE"), ""},
                 {"NegativeLength", assistant + process + "-5\r\n\r\n", Success},
                 {"EmptyRequest", assistant + process + "0\r\n\r\n", Success},
                 {"HugeRequest", assistant + process + "1048577\r\n\r\n", Success},
                 {"HugeUpdate", waiting + "POST /query_update HTTP/1.1\r\nContent-Length: 16777217\r\n\r\n", Success},
                 {"TimeIsNoNumber", waiting + Replace(StartRequest, "99", "9x"), Success},
                 {"StartRefused", Query("<refuse>Start</refuse>") + StartRequest, Success},
                 {"StartDuringStream", waiting + StartRequest + StartRequest, Success + StreamHead},
                 {"UpdateDuringStream", waiting + StartRequest + QueryConversation[1].request, Success + StreamHead}};
    for (const auto& c : cases) {
        // A new connection for each case also shows that the server goes on accepting clients
        // after the failures before.
        const CmDescriptor socket = ConnectTo(port);
        Send(socket, c.sent);
        EXPECT_EQ(Receive(socket), c.received) << c.name;
    }
    watch.AwaitObjects(1);
}

TEST_F(CmListeningServer, ExplainsAFaultyConfigurationBeforeItCloses) {
    std::string tooMany;
    // Makes 257 pairs, one more than 256. Their names differ, so the check for duplicates cannot
    // refuse them first.
    for (int i = 0; i <= 256; ++i) tooMany += Chunk(std::to_string(i)) + Chunk("<a/>");
    const std::string pair = Chunk("p") + Chunk("<a/>");
    // The hexadecimal ffffb is 1048571. Together with the 6 bytes of "p", "<a/>" and "q" before
    // it, the declarations reach 1048577 bytes, one more than 2 to the power of 20. "Chunked" is
    // refused because the encoding is compared with its exact case.
    const std::pair<std::string, const char*> cases[] = {
        {QueryHead("Content-Length: 1\r\n"), "unexpectedly having a message body"},
        {QueryHead("Content-Length: -5\r\n"), "Content-Length"},
        {Replace(QueryHead(), "chunked", "Chunked"), "not using chunked"},
        {QueryHead(DeviceHeaders), "invalid requested properties"},
        {QueryHead() + EndOfBody, "Did not receive any search declarations!"},
        {QueryHead() + Chunk("p") + EndOfBody, "missing search engine configuration"},
        {QueryHead() + pair + pair, "duplicate search declarations"},
        {QueryHead() + tooMany, "too many"},
        {QueryHead() + pair + Chunk("q") + "ffffb\r\n", "too long"},
        {Query("<throw>CreateQuery</throw>"), "'CreateQuery'"},
        {Replace(AssistantConversation[0].request, "Class", "Other"), "must have an 'id' attribute"}};
    for (const auto& [sent, text] : cases) {
        const CmDescriptor socket = ConnectTo(port);
        Send(socket, sent);
        EXPECT_THAT(Receive(socket), IsError("HTTP/1.1 501", text));
    }
}

class CmDebuggedServerDeathTest : public CmListeningServer {
protected:
    void SetUp() override {}  // The test's own process starts the server.
};

TEST_F(CmDebuggedServerDeathTest, SaysWhyItClosedAConnection) {
    // This style runs the test program anew for the child instead of only forking it, which suits
    // a test that starts threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto breakProtocol = [this] {
        // Set before the server exists, so that its first debug line is already written.
        // EXPECT_EXIT compares the pattern with what the child writes to stderr.
        setenv("OSTRAKIT_DEBUG", "/dev/stderr", 1);
        CmListeningServer::SetUp();
        const CmDescriptor socket = ConnectTo(port);
        Send(socket, "GET / HTTP/1.1\r\n\r\n");
        // Returns when the server has closed the connection. Serve writes the reason before it
        // passes the error on, so the line is out before the child exits.
        Receive(socket);
        std::_Exit(0);
    };
    EXPECT_EXIT(breakProtocol(), testing::ExitedWithCode(0), "Search server: .*non 'POST' request");
}

TEST_F(CmListeningServer, AnswersAStopBehindTheLastChunk) {
    const CmDescriptor socket = ConnectTo(port);
    Send(socket, Query("<then>wait</then>") + StartRequest);
    // Makes sure that the search is running, so that the first stop request meets an open stream.
    watch.AwaitCalls("Waiting");
    Send(socket, StopRequest + StopRequest + StartRequest);
    // After the configuration reply and the stream head, the first stop ends the stream and is
    // answered behind the last chunk. The second stop finds no stream and is answered at once, and
    // the start then opens a new stream.
    const std::string expected = Success + StreamHead + EndOfBody + Success + Success + StreamHead;
    EXPECT_EQ(Receive(socket, expected), expected);
    // The second search has to be running before the server stops, so that the stop interrupts an
    // open stream.
    watch.AwaitCalls("Waiting", 2);
    EXPECT_EQ(Request(*server, "<stop_server/>"), Done);
    EXPECT_EQ(Receive(socket), "");  // Without a last chunk, the stream does not look complete.
}

TEST_F(CmListeningServer, UsesTheLow32BitsOfTheLimit) {
    const CmDescriptor socket = ConnectTo(port);
    // 4294967296 is 2 to the power of 32, so its low 32 bits are 0. The expected stream ends
    // without a record, although the engine on its own would not stop.
    Send(socket, Query("<then>endless</then>") + Replace(StartRequest, "MaxResults: 5", "MaxResults: 4294967296"));
    EXPECT_EQ(Receive(socket, EndOfBody), Success + StreamHead + EndOfBody);
}

}  // namespace
