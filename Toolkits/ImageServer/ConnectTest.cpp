#include <iostream>
#include <sstream>

#include "Testing/Namespace.h"
#include "Testing/Network.h"
#include "Testing/Program.h"
#include "Testing/TestAuthority.h"
#include "Testing/Text.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/ImageServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Connecting = CmSourceTest;

// ErrorOf gives the kind of error, a number and the details. A rejected token, a bad certificate
// and a Disconnect during a connect all begin with this text, so a test that needs the cause has
// to read the inner error.
constexpr char Refused[] = "NotConnected 0: Connection to image server could not be established.";
// It is a char array, so one side of each concatenation must already be a std::string. Nothing
// connects to this address, because the settings test only parses it.
constexpr char Server[] = "<server_uri>127.0.0.1:1</server_uri>";

// The text goes in unescaped, so callers pass complete XML elements.
std::string Describe(const std::string& config) { return "<toolkit><config>" + config + "</config></toolkit>"; }

// The reader returns its error in the settings instead of throwing it. If several settings are
// bad, the first one counts: with nothing but a server uri, both the device id and the
// authorization are missing, and the error names the device id.
TEST(Settings, TheFirstBadSettingIsKeptAsTheError) {
    const std::string rest = "<device_id>d</device_id><authorization method='anonymous'/>";
    const std::string good = Server + rest;
    const auto attributes = [&](const std::string& xml) {
        return good + "<video_stream_attributes>" + xml + "</video_stream_attributes>";
    };
    // The argument is compared with the end of the reported path and the details with any part of
    // the message. An argument that ends in a slash stands for a conflict between children of that
    // node, as with two kinds of frame rate.
    const struct {
        std::string config;
        const char *argument, *details;
    } cases[] = {
        {"<", "/toolkit", "Could not parse toolkit configuration!"},
        {rest, "server_uri", "Server uri node must be present in configuration!"},
        {"<server_uri>ftp://h</server_uri>", "server_uri", "specified scheme was: ftp"},
        {good + "<compression_rate>5</compression_rate>", "compression_rate/update_key", "Could not parse update_key"},
        {good + "<compression_rate update_key='k'>x</compression_rate>", "compression_rate", "must have a integer"},
        {good + "<maximum_queue_size>x</maximum_queue_size>", "maximum_queue_size", "must have a integer value!"},
        {good + "<media_type/>", "media_type", "Media type node when present must have a value!"},
        {good + "<timerestriction><starttime>x</starttime></timerestriction>", "endtime", "End time node must be"},
        {good + "<timerestriction><starttime>x</starttime><endtime>y</endtime></timerestriction>", "timerestriction",
         "not given as a valid RFC 3339 string!"},
        {Server, "device_id", "Device id node must always be present in configuration!"},
        {Server + std::string("<device_id>d</device_id>"), "authorization", "must be present"},
        {good + "<sendinitialimage>YES</sendinitialimage>", "sendinitialimage", R"(must have value "yes" or "no"!)"},
        {attributes("<motiononly>YES</motiononly>"), "motiononly", R"(must have value "yes" or "no"!)"},
        {attributes("<framerateabsolute>1.5</framerateabsolute>"), "framerateabsolute", "must have an integer value!"},
        {attributes("<framerate>LOW</framerate>"), "framerate", R"("full" or "medium" or "low"!)"},
        {attributes("<framerate>low</framerate><frameraterelative>5</frameraterelative>"), "attributes/",
         "only configure one"},
        {"<server_uri multicast='True'>h</server_uri>" + rest, "server_uri multicast", R"("true" or "false"!)"},
        {"<server_uri multicast='true' ssrc='x'>h</server_uri>" + rest, "/toolkit", "/toolkit/config/server_uri/@ssrc"},
    };
    // The common base must parse without an error. Otherwise the cases built on it could fail for
    // a reason other than the setting they add.
    EXPECT_EQ(ReadImageServerSettings(Describe(good)).error, nullptr);
    for (const auto& c : cases) {
        const auto error = ReadImageServerSettings(Describe(c.config)).error;
        // The assertion ends the test on a null or different error, since the next lines
        // dereference it.
        ASSERT_NE(dynamic_cast<const ImInvalidArgumentError*>(error.get()), nullptr) << c.config;
        EXPECT_THAT(error->GetArguments().front(), testing::EndsWith(c.argument)) << c.config;
        EXPECT_THAT(error->GetDetails(), HasSubstr(c.details)) << c.config;
    }
}

// A bad setting does not stop the connect. It is kept and becomes the inner error once the connect
// has failed for lack of the settings behind it.
TEST_F(Connecting, ABadSettingSkipsTheLaterOnesAndExplainsTheFailure) {
    try {
        Connect("<compression_rate>5</compression_rate>");
        FAIL();
    } catch (const ImNotConnectedError& error) {
        ASSERT_NE(error.GetInnerError(), nullptr);
        EXPECT_THAT(error.GetInnerError()->GetDetails(), HasSubstr("update_key"));
    }
    // The request was still sent, but with an empty camera id, because the device id comes after
    // the bad compression rate and was skipped.
    EXPECT_EQ(server.WaitForRequest("connect").Find("cameraid"), "");
}

// Keeps the documented example usable: apart from the address, the description is taken from the
// page as it stands.
TEST_F(Connecting, UsesTheDescriptionOnThePage) {
    const std::string page = ReadDescriptionFromPage("image-server.md");
    // The scheme is replaced along with the host, which leaves a bare host and port.
    source.emplace(Replace(page, "https://recorder.example.com:7563", "127.0.0.1:" + std::to_string(server.GetPort())));
    server.SetToken("TOKEN");
    std::set<std::string> provided;
    // The second argument returns which of the wanted properties will be delivered. Three are
    // asked for and one comes back, and the request must agree: motion flags yes, privacy mask no.
    source->Connect({PropertyKeys::HasMotion, PropertyKeys::ExportDisallowed, "privacy_mask"}, provided, Patience);
    EXPECT_THAT(provided, testing::ElementsAre(PropertyKeys::HasMotion));
    const Request connect = server.WaitForRequest("connect");
    EXPECT_EQ(connect.Find("connectparam"), "id=" + device + "&streamid=main&connectiontoken=TOKEN");
    EXPECT_EQ(connect.Find("includehasmotionflags"), "yes");
    EXPECT_EQ(connect.Find("clientcapabilities/privacymask"), "no");
    source->StartLiveStream(nullptr);
    EXPECT_EQ(server.WaitForRequest("live").Find("attributes/@framerate"), "full");

    // Index 1 selects another description on the page. It is only parsed, so no multicast network
    // is needed.
    const auto multicast = ReadImageServerSettings(ReadDescriptionFromPage("image-server.md", 1));
    EXPECT_TRUE(multicast.multicast.multicast && !multicast.error);
}

// The first four cases must fail before anything is sent. The last two, a token that the server
// does not know and basic authorization over HTTP, expect the general refusal.
TEST_F(Connecting, RefusesAuthorizationThatItCannotUse) {
    const std::string user = "<user_name>guard</user_name><password>hunter2</password>";
    const std::string token = "<authorization method='token'><token update_key='k'>t</token></authorization>";
    const struct {
        std::string device, authorization, error;
    } cases[] = {
        {device, "<authorization method='anonymous'/>", "Authorization 0: "},
        {device, "<authorization method='windows'>" + user + "</authorization>", "NotSupported 1: "},
        {"cam", "<authorization method='basic'>" + user + "</authorization>", "InvalidArgument 1: "},
        {"cam", token, "InvalidArgument 1: Device id must be a valid GUID!"},
        {device, token, Refused},
        {device, "<authorization method='basic'>" + user + "<protocol>HTTP</protocol></authorization>", Refused},
    };
    for (const auto& c : cases) {
        // A new source for each case keeps settings and connection state from carrying over.
        source.emplace(Describe("<server_uri>127.0.0.1:" + std::to_string(server.GetPort()) +
                                "</server_uri><device_id>" + c.device + "</device_id>" + c.authorization));
        EXPECT_THAT(ErrorOf([&] { source->ConnectSimple(Patience); }), StartsWith(c.error)) << c.authorization;
    }
    // Six cases may lead to only two requests. A third would mean that unusable authorization or a
    // malformed device id had reached the server.
    ASSERT_EQ(server.GetRequests().size(), 2u);
    // This looks at the last request, so the basic case must stay at the end of the table. Neither
    // its user name nor its password may appear in the text.
    EXPECT_THAT(server.GetRequests().back().text, Not(testing::ContainsRegex("guard|hunter2")));
}

// Returns the details of the inner error.
std::string ReasonOfFailedConnect(Source& source) {
    // The result "none" means that the connect succeeded or that its error had no inner error.
    // Errors of other types pass through to the calling test.
    try {
        source.ConnectSimple(Patience);
    } catch (const ImNotConnectedError& error) {
        EXPECT_THAT(error.GetDetails(), StartsWith("Connection to image server could not be established."));
        if (error.GetInnerError() != nullptr) return error.GetInnerError()->GetDetails();
    }
    return "none";
}

// Goes through the causes one after another: a refused port, a rejected token, a closed
// connection, an unreadable answer and two certificate faults. The outer message is the same for
// each, so only the inner error tells them apart.
TEST_F(Connecting, AFailureSaysWhy) {
    // The reservation lasts for the whole test, so the number stays known while nothing listens on
    // it.
    const CmReservedPort unused;
    const std::string port = std::to_string(unused.Get());
    source.emplace(server.GetDescription(device, {}, unused.Get()));
    EXPECT_EQ(ReasonOfFailedConnect(*source),
              "Error connecting to port " + port + " on server 127.0.0.1! Connection refused");
    source.emplace(server.GetDescription(device));
    server.SetToken("other");
    EXPECT_EQ(ReasonOfFailedConnect(*source), "Token unknown");
    // This answer repeats the source's own token, "first-token", in its reason. The details must
    // show asterisks in its place, so that a server cannot bring the token into an error text.
    On("connect", [](const Request&, const std::string& answer, Peer& peer) {
        peer.Send(Replace(answer, "Token unknown", "first-token unknown"));
    });
    EXPECT_EQ(ReasonOfFailedConnect(*source), "*** unknown");
    On("connect", [](const Request&, const std::string&, Peer& peer) { peer.Close(); });
    EXPECT_THAT(ReasonOfFailedConnect(*source), StartsWith("Error reading data from stream socket!"));
    // The answer has the right id and method but nothing to say whether the connect succeeded.
    On("connect", [](const Request& request, const std::string&, Peer& peer) {
        peer.Send(WriteMethodResponse(request.id, "connect"));
    });
    EXPECT_EQ(ReasonOfFailedConnect(*source), "The method response cannot be read.");
    server.SetScript(nullptr);

    // The authority is trusted and only the name is wrong: the certificate is for "localhost"
    // while the source connects to 127.0.0.1.
    CmStandInImageServer secure({.certificate = TrustedAuthority().Issue({.names = {"localhost"}})});
    source.emplace(Replace(secure.GetDescription(secure.AddDevice({})), "localhost", "127.0.0.1"));
    EXPECT_THAT(ReasonOfFailedConnect(*source), HasSubstr("hostname mismatch"));

    // "localhost" has a second address, which refuses the connection.
    CmStandInImageServer unknown({.certificate = CmTestAuthority().Issue({.names = {"localhost"}})});
    // Here the name fits and the authority is unknown. The reason must be the certificate and not
    // the refused connection to the other address, which would hide the real cause.
    source.emplace(unknown.GetDescription(unknown.AddDevice({})));
    EXPECT_THAT(ReasonOfFailedConnect(*source), HasSubstr("certificate"));
}

TEST_F(Connecting, ADeadFirstAddressDelaysNothing) {
    // Without the special network the test ends here and checks nothing.
    if (!IsInNetworkWithDeadAddress()) return;
    CmStandInImageServer distant({.host = "two-addresses"});
    source.emplace(distant.GetDescription(distant.AddDevice({})));
    source->ConnectSimple(Patience);

    CmStandInImageServer unknown(
        {.certificate = CmTestAuthority().Issue({.names = {"two-addresses"}}), .host = "two-addresses"});
    source.emplace(unknown.GetDescription(unknown.AddDevice({})));
    try {
        // The certificate must be reported within this limit. If the source waited for the dead
        // address, the error would be a time-out instead.
        source->ConnectSimple(5000);
        FAIL();
    } catch (const ImNotConnectedError& error) {
        ASSERT_NE(error.GetInnerError(), nullptr);
        EXPECT_THAT(error.GetInnerError()->GetDetails(), HasSubstr("certificate"));
    }
}

// Covers three ways for a connect to end without an answer: a time-out, a break and a disconnect.
// The server must see the connection close after a break or a disconnect.
TEST_F(Connecting, AFailedConnectClosesItsConnection) {
    On("connect", [](auto&...) {});
    constexpr auto limit = NmTimeStamp::CmTimeSpan::FromMilliseconds(20);
    // The limit can come from the argument or from the configured time-outs. The first round
    // passes 20 with the default time-outs. The second passes the largest possible value, so only
    // the configured 20 milliseconds can end it. Both must give the same error.
    for (const std::uint64_t timeout : {std::uint64_t{20}, ~std::uint64_t{0}}) {
        source.emplace(server.GetDescription(device),
                       timeout == 20 ? NmImageServer::SmTimeouts() : NmImageServer::SmTimeouts{.connect = limit});
        EXPECT_EQ(ErrorOf([&] { source->ConnectSimple(timeout); }),
                  "NotConnected 0: Connect timeout before a response was received from image server!");
    }

    CmStandInImageServer silent;
    silent.SetScript([](auto&...) {});
    source.emplace(silent.GetDescription(silent.AddDevice({})));
    // Requests are counted from the start, so the second round has to wait for the second connect.
    // Waiting for the first would return at once, before the new call is under way.
    std::size_t attempts = 0;
    for (const bool breaks : {true, false}) {
        auto error = ErrorInBackground([&] { source->ConnectSimple(~std::uint64_t{0}); });
        // The connect must have begun before it is broken, because a connect forgets an earlier
        // break.
        silent.WaitForRequest("connect", ++attempts);
        breaks ? source->Break() : source->Disconnect();
        EXPECT_THAT(error.get(), StartsWith(breaks ? "Break 0: Break was requesting" : Refused));
        silent.WaitForOpenConnections(0);
    }
    silent.SetScript(nullptr);
    source->Break();  // A connect forgets it.
    source->ConnectSimple(Patience);
    source->ConnectSimple(Patience);
    // The two abandoned connects and one successful one make three. The last call found the source
    // connected and sent nothing.
    EXPECT_EQ(silent.GetRequests("connect").size(), 3u);
}

// Each certificate has a single defect. The connect request carries the token, so not even its
// first byte may leave before the certificate has been accepted.
TEST(Tls, ABadCertificateGetsNoByteOfTheRequest) {
    const CmTestAuthority& trusted = TrustedAuthority();
    const std::pair<const char*, std::string> cases[] = {
        {"Expired", trusted.Issue({.names = {"localhost"}, .daysLeft = -1})},
        {"UnknownAuthority", CmTestAuthority().Issue({.names = {"localhost"}})},
        {"OtherName", trusted.Issue({.names = {"recorder.example.com"}})},
    };
    for (const auto& [name, certificate] : cases) {
        CmStandInImageServer server({.certificate = certificate});
        Source source(server.GetDescription(server.AddDevice({})));
        EXPECT_THAT(ErrorOf([&] { source.ConnectSimple(Patience); }), StartsWith(Refused)) << name;
        // Once the connection is closed no more bytes can arrive, so the count below is final.
        server.WaitForOpenConnections(0);
        EXPECT_EQ(server.GetReceivedByteCount(), 0u) << name;
    }
}

// Prints every error that a session with the secret "hunter2" can meet. The next test reads this output.
TEST(Tls, ServesLiveDataAndRecordings) {
    // A call that does not throw fails the test, because its error would then be missing from the
    // output that is searched.
    const auto report = [](const std::function<void()>& call) {
        try {
            call();
            ADD_FAILURE();
        } catch (const ImToolkitError& error) {
            std::cout << "Reported: " << error.GetDescription() << "\n";
        }
    };
    CmStandInImageServer server(
        {.token = "hunter2", .certificate = TrustedAuthority().Issue({.names = {"localhost"}})});
    const std::string description = server.GetDescription(server.AddDevice(MakeDevice()));
    Source source(description);
    source.ConnectSimple(Patience);
    EXPECT_EQ(TimeAfter(source.MoveLast(), source), 4000);
    source.StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 1000);

    // The call itself succeeds. The rejected token shows up later, as an error from reading live
    // data, so the loop below reads until it throws.
    source.UpdateConfiguration("token", "wrong-hunter2");
    report([&] {
        while (TakeLiveData(source)) continue;
    });
    report([&] { source.UpdateConfiguration("token", "another-hunter2"); });
    source.Disconnect();
    report([&] { source.ConnectSimple(Patience); });
    // Here the secret is part of the address. All its variants contain "hunter2", so one search of
    // the output finds each of them.
    report([&] { Source(Replace(description, "https://", "ftp://guard:hunter2@")).ConnectSimple(Patience); });
    report([&] { Source(Replace(description, " update_key=\"token\"", "")).ConnectSimple(Patience); });
}

// Runs this same executable again with debug output switched on and only the previous test
// selected. The link is resolved here because in the child it would point to env.
TEST(Tls, SecretsAppearInNoOutput) {
    CmProgram child({"env", "OSTRAKIT_DEBUG=/dev/stderr", "OSTRAKIT_DEBUG_DETAILS=1",
                     std::filesystem::read_symlink("/proc/self/exe"),
                     "--gtest_filter=Tls.ServesLiveDataAndRecordings"});
    const std::string output = child.ReadAll();
    EXPECT_EQ(child.Wait(), 0);
    // These texts show that errors were printed and that debug output was on. Without them the
    // missing secret would prove nothing.
    EXPECT_THAT(output, testing::AllOf(HasSubstr("Reported"), HasSubstr("connecting to")));
    EXPECT_THAT(output, Not(HasSubstr("hunter2")));
}

// Returns the turns of the page's conversation as bytes. The client has the even ones.
std::vector<std::string> ReadConversation() {
    // A line that does not begin with a space starts a new turn, and an indented line continues
    // the last one. The first three columns are a margin and are dropped. Line ends on the page
    // add nothing; only written escapes do. The first line with text must start a turn, because
    // back() needs one.
    std::vector<std::string> turns;
    std::istringstream page(ReadDescriptionFromPage("../image-server-protocol.md"));
    for (std::string line; std::getline(page, line);) {
        if (line.empty()) continue;
        if (line[0] != ' ') turns.emplace_back();
        for (std::size_t i = 3; i < line.size(); ++i) {
            if (line[i] != '\\') {
                turns.back() += line[i];
            } else if (line[++i] == 'x') {
                // Two hex digits follow the x, so \x41 gives the letter A. Adding 2 puts i on the
                // second digit, and the loop then steps past it.
                turns.back() += static_cast<char>(std::stoi(line.substr(i + 1, 2), nullptr, 16));
                i += 2;
            } else {
                turns.back() += line[i] == 'r' ? '\r' : '\n';
            }
        }
    }
    return turns;
}

TEST(Conversation, GoesAsThePageShowsIt) {
    const std::vector<std::string> turns = ReadConversation();
    // Eight turns are four requests with their answers: connect, start live, stop live and move.
    ASSERT_EQ(turns.size(), 8u);
    const CmListener listener;
    // The source is declared after this future and is therefore destroyed first. That closes the
    // connection and ends the last recv, so the future's destructor does not wait forever.
    const auto server = std::async(std::launch::async, [&] {
        const CmDescriptor client = listener.Accept();
        for (std::size_t turn = 0; turn < turns.size(); turn += 2) {
            std::string request;
            // Reading one byte at a time up to the blank line leaves any bytes of a following
            // request in the socket.
            for (char byte; !request.ends_with("\r\n\r\n") && recv(client.Get(), &byte, 1, 0) == 1;) request += byte;
            EXPECT_EQ(request, turns[turn]);
            // A wrong request is still answered, so the client is not left waiting. With
            // MSG_NOSIGNAL a closed connection gives an error instead of a signal that ends the
            // process.
            send(client.Get(), turns[turn + 1].data(), turns[turn + 1].size(), MSG_NOSIGNAL);
        }
        char end;
        // Holds the connection open until the client closes it. Closing right after the last
        // answer could disturb a client that is still reading.
        recv(client.Get(), &end, 1, 0);
    });
    Source source(Describe("<server_uri>127.0.0.1:" + std::to_string(listener.GetPort()) +
                           "</server_uri><device_id>00112233-4455-6677-8899-aabbccddeeff</device_id><authorization "
                           "method='token'><token update_key='k'>TOKEN</token></authorization>"));
    std::set<std::string> provided;
    source.Connect({PropertyKeys::PrivacyMask, PropertyKeys::RecordedSignatures}, provided, Patience);
    source.StartLiveStream(nullptr);
    const auto picture = TakeLiveData(source);
    EXPECT_EQ(TimeOf(picture), 1'600'000'000'000);
    EXPECT_EQ(picture->GetDataSize(), 35u);
    EXPECT_NE(picture->GetProperty(PropertyKeys::PrivacyMask), nullptr);
    EXPECT_NE(dynamic_cast<ImLiveStatusData*>(TakeLiveData(source).get()), nullptr);
    source.StopLiveStream();

    ASSERT_EQ(source.MoveTo(1'600'000'000'020, MoveToMode::TimeOrBefore), StatusSuccess);
    const auto record = TakeRecord(source);
    EXPECT_EQ(record->GetEndTimeStamp(), 1'600'000'000'040);
    // Properties belong to the single picture. The live one had a privacy mask and this record has
    // none, so nothing may be carried over.
    EXPECT_EQ(record->GetProperty(PropertyKeys::PrivacyMask), nullptr);
    EXPECT_EQ(record->GetProperty(PropertyKeys::RecordedSignatures)->GetSize(), 4u);
}

}  // namespace
}  // namespace NmToolkit
