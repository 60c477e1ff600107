// The clients against servers that the test plays itself. ../MetadataSearchTest.cpp has them against the real one.
#include <future>
#include <sstream>

#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Testing/Text.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/MetadataSearch/Clients/AssistantServiceToolkit.h"
#include "Toolkits/MetadataSearch/Clients/IndexSourceToolkit.h"
#include "Toolkits/MetadataSearch/Clients/SearchSourceToolkit.h"
#include "Toolkits/MetadataSearch/Testing/Conversations.h"
#include "Toolkits/MetadataSearch/Testing/Helpers.h"

using namespace NmToolkit;
using namespace NmTesting;
using testing::ElementsAre;
using testing::HasSubstr;

// This function and the next stand outside the unnamed namespace, so they have external linkage
// and can be reached from outside this file. The scripted source takes the place of a real inner
// toolkit for the index client.
ImToolkit* CreateInstance(const char* description) { return CreateScriptedSource(description); }
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace {

// Shared by the clients of these tests. It holds no server named 's', which the settings test
// relies on.
CmSearchEngineServerCollections registry;

const std::string Door = Tag("device_id", "door") + Tag("objects_tracked", "true"),
                  Class = Tag("property_name", "Class");

std::string Uri(std::uint16_t port) { return Tag("server_uri", "http://127.0.0.1:" + std::to_string(port)); }
std::string DoorSearch(std::uint16_t port) {
    return Describe(Tag("search", Uri(port) + Door + Tag("search_declaration", Class)));
}
// The inner toolkit is appended after the index element, because the settings reader looks for it
// at the root.
std::string DoorIndex(std::uint16_t port, const std::string& inner) {
    return Describe(Tag("index", Uri(port) + Door + Tag("index_declaration", Class)) + inner);
}

// Requests TriggerTime, which therefore shows up beside the declared property when a test checks
// what the source was asked for.
void Connect(ImSourceToolkit& client, std::uint64_t timeout = UINT64_MAX) {
    std::set<std::string> provided;
    client.Connect({"TriggerTime"}, provided, timeout);
}

std::int64_t GetLiveTime(ImLiveSourceToolkit& source) {
    ImData* data = nullptr;
    source.GetLiveData(data, -1);
    // The caller owns the returned data. The temporary pointer frees it at the end of the
    // statement, after the time has been read.
    return std::unique_ptr<ImData>(data)->GetBeginTimeStamp();
}

// Constructing a client with bad settings does not fail; the error comes from Connect.
TEST(SearchClientSettings, AreCheckedAtConnect) {
    const std::string uri = Tag("server_uri", "direct://s"), declaration = Tag("search_declaration", Class);
    const auto withUri = [&](const std::string& text) { return Tag("server_uri", text) + Door + declaration; };
    const auto withSize = [&](const std::string& size) {
        return "<server_uri max_queue_size='" + size + "'>direct://s</server_uri>" + Door + declaration;
    };
    // Cases that expect "server 's' does not exist" have valid settings: they passed the checks
    // and failed only when the server was looked up. This shows that 'Direct' in mixed case and a
    // queue size of 16 are accepted. The last case puts two property names into one declaration
    // and is recognized by the path in the error.
    const std::pair<std::string, const char*> cases[] = {
        {Door + declaration, "Exactly one 'server_uri' node is expected!"},
        {withUri(""), "Node <server_uri> must have a value!"},
        {withUri("a b"), "The specified uri is not valid!"},
        {withUri("direct://s:1"), "a port number should not be specified!"},
        {withUri("http://s"), "When connecting using 'http' a port number must be specified!"},
        {withUri("HttpS://s:1"), "does not support 'https'"},
        {withUri("Direct://s"), "server 's' does not exist"},
        {withSize("0"), "between 1 and 16"},
        {withSize("17"), "between 1 and 16"},
        {withSize("16"), "server 's' does not exist"},
        {uri + Door + Tag("objects_tracked", "true"), "No more than one 'objects_tracked'"},
        {uri + Door, "At least one 'search_declarations' node must be specified!"},
        {uri + Door + declaration + declaration, "cannot be the same"},
        {uri + Door + Tag("search_declaration", Class + Class), "search/search_declaration/property_name"}};
    for (const auto& c : cases) {
        CmSearchSourceToolkit search(Describe(Tag("search", c.first)), registry);
        EXPECT_THAT(ErrorOf([&] { Connect(search); }), IsError("ImNotConnectedError 0", c.second));
    }

    // The URI is read before the other settings, so its error appears although the device and the
    // declarations are missing too.
    CmIndexSourceToolkit index(Describe(Tag("index", Tag("server_uri", "http://s"))), registry);
    EXPECT_THAT(ErrorOf([&] { Connect(index); }), IsError("ImNotConnectedError 0", "No connecting using 'http'"));
    // The assistant has no separate call to Connect here. It connects while processing a request,
    // so that is where bad settings show.
    CmAssistantServiceToolkit assistant(
        Describe(Tag("assistant", "<server_uri connection_timeout='0'>direct://s</server_uri>")), registry);
    std::string response;
    EXPECT_THAT(ErrorOf([&] { assistant.ProcessRequest("<a/>", response); }),
                IsError("ImNotConnectedError 0", "larger larger than zero"));
}

// Runs the client while ncat plays the server's side of the conversation.
template <class Work>
void AgainstNcat(const CmConversation& conversation, Work client,
                 const std::function<void(const SmExchange&)>& afterExchange = {}) {
    // Another process may take the port between FindFreePort and ncat's start, so a failed start
    // is tried again with a new port. Waiting for "Listening on" also keeps the client from
    // connecting too early.
    for (int attempt = 0; attempt < 20; ++attempt) {
        const std::uint16_t port = FindFreePort();
        CmProgram server({"ncat", "-v", "-l", "127.0.0.1", std::to_string(port)});
        if (!server.ReadUntil("Listening on").ends_with("Listening on")) continue;
        // The client needs a thread of its own, since this one plays the server and must answer
        // while the client waits.
        auto done = std::async(std::launch::async, [&] { return ErrorOf([&] { client(port); }); });
        for (const SmExchange& exchange : conversation) {
            // Only the end is compared, because the text read before it can include ncat's own
            // messages.
            EXPECT_THAT(server.ReadUntil(exchange.request), testing::EndsWith(exchange.request));
            if (!exchange.reply.empty()) server.Write(exchange.reply);
            if (afterExchange) afterExchange(exchange);
        }
        // Waits for the client to finish, and expects that it threw nothing.
        EXPECT_EQ(done.get(), "none");
        return;
    }
    FAIL() << "No port was free.";
}

TEST(SearchClients, ConverseWithAnIndependentServer) {
    AgainstNcat(QueryConversation, [](std::uint16_t port) {
        CmSearchSourceToolkit search(DoorSearch(port), registry);
        search.UpdateConfiguration("Class.value", "Car");
        Connect(search);
        search.StartSearch(0, 99, 5);
        EXPECT_THAT(ReadResults(search), ElementsAre("10-20 7"));
    });
    AgainstNcat(AssistantConversation, [](std::uint16_t port) {
        CmAssistantServiceToolkit assistant(Describe(Tag("assistant", Uri(port) + Door + Class)), registry);
        // Starts with old text to show that an empty reply replaces it instead of leaving it as it
        // was.
        std::string response = "old";
        assistant.ProcessRequest("<erase from='1970-01-01T00:00:01Z' to='1970-01-01T00:00:02Z'/>", response);
        EXPECT_EQ(response, "");
        assistant.ProcessRequest("<ping/>", response);
        EXPECT_EQ(response, "<ping/>");
    });

    // The record of ItemChunk, but with a packet. Only the declared property goes with it.
    const SmClipPacket packet = MakeMetadataPacket("<a/>", 5);
    // The packet's size goes into a single byte, so the packet must stay small.
    const std::string record = ItemChunk.substr(4, 25) + static_cast<char>(packet.bytes.size()) +
                               std::string(packet.bytes.begin(), packet.bytes.end());
    // A chunk starts with its size in hexadecimal, which counts the record but not the line break
    // on either side. A record of 31 bytes would give '1f'.
    const std::string chunk = (std::ostringstream() << std::hex << record.size()).str() + "\r\n" + record + "\r\n";
    CmSourceScript camera;
    camera.SetProperty(0, "Class", CmStringProperty("Car"));
    // This property is not declared for the index client, so it must appear neither in the chunk
    // nor among the properties requested from the source.
    camera.SetProperty(0, "Other", CmStringProperty("secret"));
    camera.PushLive(packet);
    std::promise<void> received;
    AgainstNcat(
        {IndexConfiguration, {IndexDataHead + chunk, ""}, {EndOfBody, ""}},
        [&](std::uint16_t port) {
            CmIndexSourceToolkit index(DoorIndex(port, camera.GetDescription()), registry);
            Connect(index);
            index.StartLiveStream({});
            EXPECT_EQ(GetLiveTime(index), 5);
            // Keeps the client alive until the server has read the chunk. Otherwise the client
            // could be destroyed, and the stream ended, before the item was sent.
            received.get_future().wait();
        },
        [&](const SmExchange& exchange) {
            // Must hold for just one exchange, because setting a promise twice throws. Of the
            // three, only the second ends with the chunk.
            if (exchange.request.ends_with(chunk)) received.set_value();
        });
    EXPECT_THAT(camera.GetRequestedProperties(), ElementsAre("Class", "TriggerTime"));
}

// A server that sends what the test tells it to, and reads only when asked.
class CmPlayedServer : public testing::Test {
protected:
    // Blocks until a client connects. With no bytes given, the server accepts and stays silent.
    void Accept(const std::string& bytes = "") {
        socket = listener.Accept();
        Send(bytes);
    }
    // The client may have closed the connection already. Without MSG_NOSIGNAL, sending would then
    // raise SIGPIPE and end the test program.
    void Send(const std::string& bytes) { send(socket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    // Reads until the text has arrived, or else until the connection is closed.
    std::string Receive(const std::string& ending = "never") {
        // Reads one byte at a time, so nothing after the ending is taken from the socket and the
        // next call continues right there. With the default ending, it returns once the client has
        // closed the connection, so a test that calls it while the connection stays open would
        // hang.
        std::string all;
        for (char next; !all.ends_with(ending) && recv(socket.Get(), &next, 1, 0) == 1;) all += next;
        return all;
    }
    void ConnectSearch(const std::string& laterBytes) {
        // Connect waits for the reply, so accepting needs a second thread. The jthread joins on
        // return, which guarantees that the socket is set and the bytes are sent. The later bytes
        // wait in the connection until the client reads them as answers to its next calls.
        std::jthread server([&] { Accept(Success + laterBytes); });
        Connect(search);
    }
    // Returns the error of a call that can only end through Break.
    template <class Work>
    std::string Interrupt(ImToolkit& client, Work work) {
        // Break is repeated every 20 milliseconds until the call ends, because a single one might
        // come before the call has started to wait.
        auto outcome = std::async(std::launch::async, [&] { return ErrorOf(work); });
        while (outcome.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready) client.Break();
        return outcome.get();
    }

    // Must be declared before the search client, whose initializer asks it for the port: members
    // are initialized in the order of their declaration.
    const CmListener listener;
    CmDescriptor socket;
    CmSourceScript camera;
    CmSearchSourceToolkit search{DoorSearch(listener.GetPort()), registry};
};

TEST_F(CmPlayedServer, AnErrorRecordLeavesTheConnectionReadyForTheNextSearch) {
    // The record in the middle has 9 bytes: four zeros, the length 4, and the text 'oops'. The s
    // suffix is needed because a plain literal would end at the first zero. A further result
    // follows the error and must be skipped, so that the next search starts at its own reply.
    ConnectSearch(StreamHead + ResultChunk + "9\r\n\0\0\0\0\x04oops\r\n"s + ResultChunk + EndOfBody + Success +
                  StreamHead + ResultChunk + EndOfBody);
    search.StartSearch(0, 99, 5);
    EXPECT_THAT(ErrorOf([&] { ReadResults(search); }), IsError("ImStreamError 0", "oops"));
    search.StartSearch(0, 99, 5);
    EXPECT_THAT(ReadResults(search), ElementsAre("10-20 7"));
    search.Disconnect();
    // The failed search was stopped by a request, while the second one ended by itself and needed
    // none. Disconnect has to come first, as Receive returns only when the connection is closed.
    EXPECT_THAT(Receive(), testing::EndsWith(StartRequest + StopRequest + StartRequest));
}

TEST_F(CmPlayedServer, AnyOtherFailureClosesTheConnection) {
    // The sizes fit the malformed records, so it is the content that fails: 'c' is 12, for one
    // type byte, nine zeros, a length and a letter. The size 1000001 is hexadecimal too, one byte
    // more than 16 MiB. The last case stops before the end of the body.
    const std::pair<std::string, const char*> cases[] = {
        {Success, "Received respone is not using chunked transfer encoding!"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n", "unexpectedly has a message body"},
        {StreamHead + "1\r\n\x02\r\n" + EndOfBody, "Error deserializing data!"},
        {StreamHead + "c\r\n\x03\0\0\0\0\0\0\0\0\0\x01x\r\n"s + EndOfBody, "Error deserializing data!"},
        {StreamHead + "1000001\r\n", "too long"},
        {StreamHead + ResultChunk, "Error receiving chunk!"}};
    for (const auto& [bytes, text] : cases) {
        ConnectSearch(bytes);
        // Tells the client that no more bytes will come. Without it, the case that is cut short
        // would wait for the next chunk instead of failing.
        shutdown(socket.Get(), SHUT_WR);
        search.StartSearch(0, 99, 5);
        EXPECT_THAT(ErrorOf([&] { ReadResults(search); }), IsError("ImStreamError 0", text));
        // The failed search has closed the connection, so a new one cannot start. After Disconnect
        // the same client connects again for the next case.
        EXPECT_THAT(ErrorOf([&] { search.StartSearch(0, 99, 5); }), IsError("ImStreamError 0"));
        search.Disconnect();
    }
}

TEST_F(CmPlayedServer, ASilentServerHoldsTheSearchClientOnlyAsLongAsItWants) {
    // Nobody accepts yet, but the system completes the TCP connection for a listening socket. What
    // runs out after 50 milliseconds is the wait for the server's reply.
    EXPECT_THAT(ErrorOf([&] { Connect(search, 50); }), IsError("ImNotConnectedError 0", "timed out"));
    // Takes the abandoned connection out of the queue, so that the next Accept gets the new one.
    listener.Accept();
    // Announces a chunk of 0x36 bytes but sends none of it, so no result can be complete.
    ConnectSearch(StreamHead + "36\r\n");
    search.StartSearch(0, 99, 5);
    ImData* result = nullptr;
    // When the wait runs out, the call returns true without a result: the search goes on and may
    // still deliver one.
    EXPECT_TRUE(search.GetSearchResult(result, 10) && !result);
    search.Disconnect();

    ConnectSearch("");
    search.StartSearch(0, 99, 5);
    EXPECT_THAT(Interrupt(search, [&] { search.StopSearch(); }), IsError("ImBreakError 0"));
    Receive();  // Break closes the connection, so that the server stops the queries.

    CmSearchSourceToolkit other(DoorSearch(listener.GetPort()), registry);
    // During Connect, a break is reported as a connection failure, unlike the plain ImBreakError
    // from StopSearch above.
    EXPECT_THAT(Interrupt(other, [&] { Connect(other); }), IsError("ImNotConnectedError 0", "break request"));
}

TEST_F(CmPlayedServer, AFrozenServerHoldsNoCallForLongerThanTheTimeoutOfConnect) {
    // A timeout of 3000 milliseconds also limits StopSearch to 3 seconds. A timeout of 0 leaves it
    // 10 seconds.
    for (const auto& [timeout, seconds] : {std::pair(3000, 3), std::pair(0, 10)}) {
        // The waits run on this clock, so the test checks their length without spending the time.
        CmManualClock clock;
        {
            std::jthread server([&] { Accept(Success + StreamHead + ResultChunk); });
            Connect(search, timeout);
        }
        search.StartSearch(0, 99, 5);
        // StopSearch blocks until its deadline, so it runs on another thread while this one moves
        // the clock.
        auto outcome = std::async(std::launch::async, [&] { return ErrorOf([&] { search.StopSearch(); }); });
        EXPECT_EQ(clock.AdvanceToNextDeadline().GetSeconds(), seconds);
        EXPECT_THAT(outcome.get(), IsError("ImStreamError 0", "did not end the search in time"));
        search.Disconnect();
    }
    CmManualClock clock;
    ConnectSearch("");
    auto outcome =
        std::async(std::launch::async, [&] { return ErrorOf([&] { search.UpdateConfiguration("a", ""); }); });
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetSeconds(), 10);
    EXPECT_NE(outcome.get(), "none");

    CmIndexSourceToolkit index(DoorIndex(listener.GetPort(), camera.GetDescription()), registry);
    // Connect returns although nobody has accepted or answered. The index client first waits for
    // the server in StartLiveStream, where the 3 seconds apply.
    Connect(index, 3000);
    Accept();
    outcome = std::async(std::launch::async, [&] { return ErrorOf([&] { index.StartLiveStream({}); }); });
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetSeconds(), 3);
    EXPECT_THAT(outcome.get(), IsError("ImStreamError 2", "timed out"));
}

TEST_F(CmPlayedServer, AKeyCannotInjectHeaders) {
    ConnectSearch("");
    // If the key were sent as it is, its line break would end the header and 'b: c' would become a
    // header of its own.
    EXPECT_NE(ErrorOf([&] { search.UpdateConfiguration("a\r\nb: c", ""); }), "none");
    search.Disconnect();
    // The server saw the request from connecting and nothing of the refused update.
    EXPECT_EQ(Receive(), QueryConversation[0].request);
}

TEST_F(CmPlayedServer, ADeviceThatHTTPWouldChangeIsRefused) {
    // HTTP does not count white space around a header's value as part of it, so such an id could
    // reach the server changed. No server answers in this test, so the refusal must come before
    // the client waits for a reply.
    for (const std::string id : {"front  door", "front\tdoor", " door", "door "}) {
        CmSearchSourceToolkit other(Replace(DoorSearch(listener.GetPort()), ">door<", ">" + id + "<"), registry);
        EXPECT_THAT(ErrorOf([&] { Connect(other); }), IsError("ImNotConnectedError 0", "white space")) << id;
    }
}

TEST_F(CmPlayedServer, AServerThatStopsReadingDoesNotHoldTheIndexClient) {
    CmIndexSourceToolkit index(DoorIndex(listener.GetPort(), camera.GetDescription()), registry);
    Connect(index);
    Accept();
    EXPECT_THAT(Interrupt(index, [&] { index.StartLiveStream({}); }), IsError("ImBreakError 0"));
    {
        std::jthread server([&] { Accept(Success); });  // Each further start uses a new connection.
        index.StartLiveStream({});
    }
    // Far more than the queue, a batch and the socket's buffers hold.
    for (int time = 1; time <= 20; ++time) camera.PushLive(MakeMetadataPacket(std::string(2 << 20, 'x'), time));
    // The packets add up to 40 MiB. Taking the first one lets the client start sending, and the
    // Receive below confirms that its content arrives. After that, the server stops reading.
    GetLiveTime(index);
    Receive("xxxx");
    EXPECT_THAT(Interrupt(index,
                          [&] {
                              // Ends only by an exception. Once the queue is full, the call blocks
                              // until Break interrupts it.
                              for (;;) GetLiveTime(index);
                          }),
                IsError("ImBreakError 0"));
    index.StopLiveStream();  // It gives up after two seconds.
    // Reads what was still on its way. The end of the body must be missing, because the client
    // gave up in the middle of it.
    EXPECT_THAT(Receive(), testing::Not(testing::EndsWith(EndOfBody)));
}

TEST_F(CmPlayedServer, ALoginTokenNeverReachesTheNetwork) {
    std::string inner = camera.GetDescription();
    // The token is nested more deeply than usual to show that update keys are found at any depth.
    inner.insert(inner.rfind("</toolkit>"),
                 "<nested><authorization><token update_key='Login'>a</token></authorization></nested>");
    CmIndexSourceToolkit index(DoorIndex(listener.GetPort(), inner), registry);
    // The keys here and below differ from 'Login' in case, so they must be matched without regard
    // to it. One update comes before Connect and one during the stream, to cover both ways to the
    // server.
    index.UpdateConfiguration("LOGIN", "early secret");
    Connect(index);
    // The reply is sent in advance, so StartLiveStream finds it there and can run on this same
    // thread.
    Accept(Success);
    index.StartLiveStream({});
    // Receive stops at 'public', so the login stands before it in the list.
    index.UpdateConfigurationList({{"login", "later secret"}, {"rate", "public"}});
    EXPECT_THAT(Receive("public"), testing::AllOf(HasSubstr("public"), testing::Not(HasSubstr("secret"))));
    // The inner source still gets the three updates, including both logins; they are kept back
    // from the server alone.
    EXPECT_EQ(camera.GetConfigurationUpdates().size(), 3u);
}

TEST_F(CmPlayedServer, ASourceThatConnectsAgainKeepsItsUpdates) {
    CmIndexSourceToolkit index(DoorIndex(listener.GetPort(), camera.GetDescription()), registry);
    Connect(index);
    index.UpdateConfiguration("token", "renewed");
    index.Disconnect();
    Connect(index);
    // A value that the source refuses must not be remembered, or the next Connect would repeat it.
    EXPECT_THROW(index.UpdateConfiguration("token", camera.RefusedValue), std::exception);
    index.Disconnect();
    Connect(index);
    // One entry comes from the update itself and one from each of the two later connections.
    EXPECT_EQ(camera.GetConfigurationUpdates(), ConfigurationList(3, {"token", "renewed"}));
}

}  // namespace
