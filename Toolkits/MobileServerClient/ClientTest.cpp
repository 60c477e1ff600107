#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <functional>
#include <future>
#include <string_view>

#include "Testing/Errors.h"
#include "Testing/ManualClock.h"
#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/Namespace.h"
#include "Toolkits/MobileServerClient/Channels.h"
#include "Toolkits/MobileServerClient/FarewellsForTests.h"
#include "Toolkits/MobileServerClient/MobileServerClientConnection.h"
#include "Toolkits/MobileServerClient/Redirection.h"

static std::function<void()> lookUpSilentHost;

// This replaces the system's function.
extern "C" int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result) {
    static const auto next = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (node == nullptr || std::string_view(node) != "silent" || (hints->ai_flags & AI_NUMERICHOST) != 0)
        return next(node, service, hints, result);
    lookUpSilentHost();
    return EAI_AGAIN;
}

namespace NmMobileServerCommunication {
namespace {

using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using Connection = CmMobileServerClientConnection;
using ConnectionError = CmMobileServerConnectionError;
using StreamError = CmMobileServerStreamError;

CmTimeSpan Seconds(int count) { return CmTimeSpan::FromSeconds(count); }
SmServerAddress AddressOf(const CmStandInMobileServer& server) { return {"127.0.0.1", server.GetPort()}; }

TEST(Login, WorksForAnyCredentialsAndNumbers) {
    const SmMobileOptions cases[] = {
        {.userName = "sixteen-letters!", .password = ""},
        {.userName = "Jörg <&> 山田", .password = std::string(100'000, 'p')},
        {.leadingZero = SmLeadingZero::InPublicValue},
        {.leadingZero = SmLeadingZero::InSecret},
    };
    for (const SmMobileOptions& options : cases) {
        CmStandInMobileServer server(options);
        Connection connection(AddressOf(server));
        const SmConnectionInfo info = connection.Connect();
        EXPECT_TRUE(
            connection.Login(options.userName, options.password, SmPasswordKind::Permanent).NativeStreamingAvailable);
        EXPECT_EQ(server.AwaitRequest("Connect").connectionId, "");
        EXPECT_EQ(server.AwaitRequest("LogIn").connectionId, info.ConnectionId);
        EXPECT_EQ(server.AwaitRequest("LogIn").sequenceId, "2");
    }
}

TEST(Login, IsNotSentAfterABadServerValue) {
    CmStandInMobileServer server;
    for (const std::string& value : std::vector<std::string>{"", "*!", "AA==", "AQ==", EncodePrimeMinus(0),
                                                             EncodePrimeMinus(1), EncodePrimeMinus(2)}) {
        server.On("Connect", [=](auto&, auto&, ImMobilePeer& peer) {
            peer.Send(
                WriteHTTPAnswer({WriteCommandAnswer({"Connect", {{value.empty() ? "Other" : "PublicKey", value}}})}));
        });
        Connection connection(AddressOf(server));
        EXPECT_EQ(CodeOf<ConnectionError>([&] { connection.Connect(); }), ConnectionError::Connect) << value;
        EXPECT_EQ(CodeOf<ConnectionError>([&] { connection.Login("a", "b", SmPasswordKind::Permanent); }),
                  ConnectionError::Login);
    }
    server.AwaitNoConnections();
    EXPECT_TRUE(server.GetRequests("LogIn").empty());
}

TEST(Connection, RefusesCallsOutOfOrderAndSendsTheStreamOptions) {
    CmStandInMobileServer server;
    Connection connection(AddressOf(server));
    connection.Connect();
    EXPECT_EQ(CodeOf<ConnectionError>([&] { connection.Connect(); }), ConnectionError::Connect);
    EXPECT_EQ(CodeOf<ConnectionError>([&] { connection.OpenClientNativeStream("camera-1"); }),
              ConnectionError::OpenStream);
    connection.Login("the-user", "the-password", SmPasswordKind::Permanent);
    EXPECT_EQ(CodeOf<ConnectionError>([&] { connection.Login("the-user", "the-password", SmPasswordKind::Permanent); }),
              ConnectionError::Login);
    EXPECT_EQ(CodeOf<ConnectionError>([&] { connection.OpenClientTranscodedStream("camera-1"); }),
              ConnectionError::OpenStream);

    ImClientNativeStream& stream = *connection.OpenClientNativeStream("camera-1");
    EXPECT_EQ(CodeOf<StreamError>([&] { stream.GetData(); }), StreamError::GetData);
    stream.SetRequestSignatures(false);
    stream.SetTimeRestriction({CmTimeStamp(1000), CmTimeStamp(2000)});
    SmStreamRequestResult result;
    stream.StartPlayback(result);
    EXPECT_EQ(server.AwaitRequest("RequestStream").params, (MobileParams{{"CameraId", "camera-1"},
                                                                         {"StreamType", "Native"},
                                                                         {"MethodType", "Pull"},
                                                                         {"SignalType", "Playback"},
                                                                         {"TimeRestrictionStart", "1000"},
                                                                         {"TimeRestrictionEnd", "2000"},
                                                                         {"RequestSignatures", "No"},
                                                                         {"Blocking", "Yes"}}));
    EXPECT_EQ(CodeOf<StreamError>([&] { stream.StartPlayback(result); }), StreamError::StartPlayback);
    EXPECT_EQ(CodeOf<StreamError>([&] { stream.MoveNext(SmBlocking::No); }), StreamError::MoveNext);
    stream.MoveTo(CmTimeStamp(7), SmSeekKind{7}, SmBlocking::Yes);
    EXPECT_THAT(server.AwaitRequest("ChangeStream").params,
                testing::ElementsAre(testing::Key("VideoId"), testing::Pair("Time", "7")));
    EXPECT_EQ(server.AwaitRequest("ChangeStream").sequenceId, "3");
    connection.Disconnect();
    server.AwaitRequest("CloseStream");
    server.AwaitRequest("Disconnect");
}

// The keep-alive waits without a deadline here, so the timer is the only one that waits for the clock.
TEST(KeepAlive, HoldsTheSessionAndFollowsItsTimeout) {
    CmManualClock clock;
    CmStandInMobileServer server({.sessionTimeout = 30, .clock = NmThread::CmClock::GetMonotonicTime});
    Connection connection(AddressOf(server), {.timeouts = {.keepAlive = NoTimeout, .idle = NoTimeout}});
    connection.Connect();
    std::size_t count = 0;
    const auto expectKeepAliveAfter = [&](int seconds) {
        EXPECT_EQ(clock.AdvanceToNextDeadline(), Seconds(seconds));
        EXPECT_FALSE(server.AwaitRequest("LiveMessage", ++count).wasRefused) << count;
        clock.AwaitWaiters(1);
    };
    for (int i = 0; i < 6; ++i) {
        expectKeepAliveAfter(20);
        if (i % 2 == 0) continue;
        server.CloseConnections();
        server.AwaitNoConnections();
    }
    server.On("LiveMessage", [](auto&, auto&, ImMobilePeer& peer) { peer.Reset(); });
    expectKeepAliveAfter(20);
    server.On("LiveMessage", nullptr);
    server.SetSessionTimeout(60);
    expectKeepAliveAfter(20);
    server.On("LiveMessage", [](auto&, auto&, ImMobilePeer& peer) {
        peer.Send(WriteHTTPAnswer({WriteCommandAnswer({"LiveMessage"})}));
    });
    expectKeepAliveAfter(40);
    expectKeepAliveAfter(1);
    connection.Login("the-user", "the-password", SmPasswordKind::Permanent);
}

TEST(KeepAlive, ASilentServerBlocksNeitherTheNextOneNorDisconnect) {
    CmManualClock clock;
    CmStandInMobileServer server({.sessionTimeout = 300});
    server.On("LiveMessage", [](auto&, auto&, ImMobilePeer& peer) { peer.Stall(); });
    Connection connection(AddressOf(server));
    connection.UseExistingConnection(server.AddSession(), SmKeepAlive::Yes, Seconds(300));
    EXPECT_EQ(clock.AdvanceToNextDeadline(), Seconds(200));
    server.AwaitRequest("LiveMessage");
    EXPECT_EQ(clock.AdvanceToNextDeadline(), Seconds(30));
    EXPECT_EQ(clock.AdvanceToNextDeadline(), Seconds(200));
    server.AwaitRequest("LiveMessage", 2);
    connection.Disconnect();  // The clock stands still, so no timeout helps.
    EXPECT_FALSE(server.AwaitRequest("Disconnect").wasRefused);
}

// The farewells to such a server are dropped, or they would take a second for each camera.
TEST(Channel, NoticesThatTheServerDoesNotAnswerTheHandshake) {
    CmStandInMobileServer server;
    server.IgnoreNewConnections();
    const auto channel = CmChannelFactory::CreateSocketChannel("127.0.0.1", server.GetPort(), Seconds(30));
    EXPECT_THROW(channel->OpenSecure(nullptr, NmThread::CmDeadline::After(CmTimeSpan::FromMilliseconds(50))),
                 NmError::CmError);
    EXPECT_TRUE(channel->HasTimedOut());
}

TEST(LivePush, EndsWhenTheServerHasVanished) {
    if (!IsInNamespace("-rn", "ip link set lo up")) return;
    struct SmHandler : ImResponseHandler {
        void HandleResponse(std::unique_ptr<CmMediaResponse>) override {}
        void HandleChannelClosed(std::exception_ptr) override { closed.set_value(); }
        std::promise<void> closed;
    } handler;
    CmStandInMobileServer server;
    server.On("GET", [](auto&, auto&, ImMobilePeer& peer) {
        peer.Send(WritePushAnswer({}, {.isChunked = true}));
        peer.Vanish();
    });
    Connection connection(AddressOf(server), {.timeouts = {.peer = Seconds(2)}});
    connection.UseExistingConnection(server.AddSession(), SmKeepAlive::No, Seconds(300));
    SmStreamRequestResult result;
    connection.OpenClientNativeStream("camera-1")->StartLivePush(result, handler);
    EXPECT_EQ(handler.closed.get_future().wait_for(std::chrono::minutes(1)), std::future_status::ready);
    connection.Disconnect();
}

NmNetworkAdapter::SmAdapterAddress MakeLocal(const char* text, int family, unsigned prefix) {
    sockaddr_storage address{};
    EXPECT_TRUE(NmNetworkAdapter::ConvertStringToAddress(text, family, address));
    NmNetworkAdapter::SmAdapterAddress local(address);
    NmNetworkAdapter::SetNetmaskFromPrefix(local, prefix);
    return local;
}

TEST(Redirection, ChoosesADestination) {
    const SmClientOptions options{.localAddresses = std::vector{MakeLocal("198.51.100.9", AF_INET, 24),
                                                                MakeLocal("127.0.0.2", AF_INET, 8),
                                                                MakeLocal("2001:db8::1", AF_INET6, 64)}};
    const struct {
        const char* name;
        SmRedirectionOffer offer;
        const char* expected;
        bool isSecure = false;
    } cases[] = {
        {"NearBeatsFirst",
         {{"http://198.51.101.7:1", "junk", "server:8081", "http://198.51.100.7:2"}},
         "2 198.51.100.7:2"},
        {"FarIsIgnored", {{"http://198.51.101.7:1"}}, "0 old:9"},
        {"FarIfRequired", {{"http://198.51.101.7", "http://192.0.2.1:5"}, true}, "2 198.51.101.7:80"},
        {"NearIPv6", {{"http://[2001:db8:0:1::5]:1", "http://[2001:db8::5]:2"}}, "2 [2001:db8::5]:2"},
        {"NameBecomesAddress", {{"https://localhost:3"}}, "2 127.0.0.1:3"},
        {"SecureKeepsTheName", {{"http://localhost:3"}}, "2 localhost:3", true},
        {"PortOfPrivateServer", {{":-1", ":65536", ":8x", ":", ":8082"}, false, "172.16.0.1"}, "1 old:8082"},
        {"PortOfPublicServer", {{":8082"}, false, "172.17.0.1"}, "0 old:9"},
        {"PortIfRequired", {{":8082"}, true, "192.0.2.1"}, "1 old:8082"},
        {"NothingUsable", {{"junk", ":8082"}, true, "192.0.2.1"}, "0 old:9"},
    };
    for (const auto& c : cases) {
        SmServerAddress server{"old", 9, c.isSecure};
        const SmStreamStatus status = SelectRedirection(c.offer, options, NmThread::CmDeadline::Never(), server);
        EXPECT_EQ(std::to_string(static_cast<int>(status)) + " " + server.host + ":" + std::to_string(server.port),
                  c.expected)
            << c.name;
        EXPECT_EQ(server.isSecure, c.isSecure) << c.name;
    }
}

TEST(Redirection, CanBeCancelledWhileNameServersAreSilent) {
    const SmClientOptions options;
    static std::atomic<bool> isSilent{true};
    lookUpSilentHost = [canceller = options.canceller] {
        canceller->Cancel();
        isSilent.wait(true);
    };
    SmServerAddress server;
    EXPECT_EQ(CodeOf<CmMobileServerChannelError>(
                  [&] { SelectRedirection({{"http://silent:1"}}, options, NmThread::CmDeadline::Never(), server); }),
              CmMobileServerChannelError::InputOutput);
    isSilent = false;
    isSilent.notify_all();
}

}  // namespace
}  // namespace NmMobileServerCommunication
