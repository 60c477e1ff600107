#include <atomic>
#include <random>
#include <thread>

#include "Testing/Namespace.h"
#include "Testing/Network.h"
#include "Testing/Resources.h"
#include "Testing/TestAuthority.h"
#include "Testing/Threads.h"
#include "Toolkits/ImageServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using testing::StartsWith;
using HostileServer = CmSourceTest;

// The text does not depend on the configured limit, so it also fits the tests that wait for only
// 20 milliseconds.
constexpr char MoveTimedOut[] = "Stream 0: Timeout of 30 seconds occurred while waiting for move operation response!";
constexpr char MoveLost[] = "Stream 0: Operation was cancelled while waiting for move operation response";

// The numeric values matter. They give the first cut position of each fault and the index of its
// name in GetCaseName.
enum class SmFault { Close, Reset, Silence };

// The server sends only the first bytes of one answer. The three faults take turns, so every byte gets a cut.
class CutAnswer : public testing::TestWithParam<std::tuple<std::string, SmFault>> {};

// Repeats one call with an answer that is cut a little later each time, until the whole answer has
// been covered. One source serves all rounds, so anything that a failed round leaves behind would
// disturb the next.
TEST_P(CutAnswer, EndsTheCallAndLeavesTheSourceUsable) {
    const std::string method = std::get<std::string>(GetParam());
    const SmFault fault = std::get<SmFault>(GetParam());
    const CmLeakCheck leaks;
    // Cuts advance by 3 from the fault's own value: Close takes 0, 3, 6, Reset 1, 4, 7 and Silence
    // 2, 5, 8. The length starts at cut + 1 so that the loop runs once before the script knows the
    // real length. Both are atomic because the script and the test share them.
    std::atomic<std::size_t> cut = static_cast<std::size_t>(fault), length = cut + 1;
    NmThread::CmCondition wasCut(false, true);
    CmStandInImageServer server;
    SmServedDevice device{.records = {MakeDevice().records.front()}, .liveStart = SmLiveStart::NextAddedRecord};
    device.records.front().packets.pop_back();
    server.SetScript([&](const SmServerRequest& request, std::string answer, ImServerConnection& peer) {
        // Other methods get their full answer, so that the call reaches the one under test.
        if (request.method != method) return void(peer.Send(answer));
        // The picture replaces the normal answer, so the cuts fall within its header and data.
        if (method == "live") answer = WriteImageResponse({request.id, 0, 5, 0, {}, {MakeFakeVideoPacket(5, 5)}});
        length = answer.size();
        peer.Send(answer.substr(0, cut));
        if (fault == SmFault::Close) peer.Close();
        if (fault == SmFault::Reset) peer.Reset();
        wasCut.Set();
    });
    Source source(server.GetDescription(server.AddDevice(device)));
    // Makes just the requests needed to reach the method under test. The begin case needs no live
    // stream, and the stop case reads no picture.
    const auto call = [&] {
        source.ConnectSimple(Patience);
        if (method == "begin") return void(source.MoveFirst());
        source.StartLiveStream(nullptr);
        if (method == "stop") return source.StopLiveStream();
        TakeLiveData(source);
    };
    for (; cut < length; cut += 3) {
        SCOPED_TRACE(cut.load());
        auto error = ErrorInBackground(call);
        // The loop condition needs the length that the script has stored by now. It also makes
        // sure that the break below meets a call that already has its partial answer.
        wasCut.Wait();
        // Starting and stopping a stream forget a break, so it is repeated as wrapping toolkits do.
        while (fault == SmFault::Silence && error.wait_for(std::chrono::milliseconds(0)) != std::future_status::ready) {
            source.Break();
            std::this_thread::yield();
        }
        // Stopping a stream never reports a lost answer, whatever the fault. For the other methods
        // silence ends only by the break, while a closed or reset connection gives the method's
        // own error.
        ASSERT_THAT(error.get(), StartsWith(method == "stop"            ? "no error"
                                            : fault == SmFault::Silence ? "Break 0"
                                            : method == "begin"         ? MoveLost
                                            : method == "connect"       ? "NotConnected 0"
                                                                        : "NotConnected"));
        // The next round needs a new connection, because a connected source would send no connect
        // request.
        source.Disconnect();
    }
    server.SetScript(nullptr);
    source.ConnectSimple(Patience);
    EXPECT_EQ(TimeAfter(source.MoveFirst(), source), 1000);
}

// Joins method and fault into a name such as "connectClosed". Test names must be unique and may
// hold only letters, digits and underscores.
std::string GetCaseName(const testing::TestParamInfo<CutAnswer::ParamType>& info) {
    const char* faults[] = {"Closed", "Reset", "Silent"};
    return std::get<0>(info.param) + faults[static_cast<int>(std::get<1>(info.param))];
}
INSTANTIATE_TEST_SUITE_P(, CutAnswer,
                         testing::Combine(testing::Values("connect", "live", "stop", "begin"),
                                          testing::Values(SmFault::Close, SmFault::Reset, SmFault::Silence)),
                         GetCaseName);

// The first move is sent and never answered. The next ten wait behind it and time out in turn. One
// more finds no room and fails with a different error, and none of the later moves reaches the
// server.
TEST_F(HostileServer, AnUnansweredMoveHoldsBackTheLaterOnes) {
    On("begin", [](auto&...) {});
    Connect({}, {.response = CmTimeSpan::FromMilliseconds(20)});
    EXPECT_EQ(ErrorOf([&] { source->MoveFirst(); }), MoveTimedOut);
    server.WaitForRequest("begin");
    for (int i = 0; i < 10; ++i) EXPECT_EQ(ErrorOf([&] { source->MoveLast(); }), MoveTimedOut);
    EXPECT_EQ(ErrorOf([&] { source->MoveLast(); }), "Stream 1: Could not move last: end request could not be sent!");
    EXPECT_TRUE(server.GetRequests("end").empty());
}

TEST_F(HostileServer, AnUnansweredStopEndsAfterItsTimeOut) {
    On("stop", [](auto&...) {});
    Connect({}, {.response = CmTimeSpan::FromMilliseconds(20)});
    source->StartLiveStream(nullptr);
    source->StopLiveStream();
    // Stopping reports nothing, so the missing answer shows up here. The move is cancelled rather
    // than timed out, which means that the connection has ended and a new connect is needed.
    EXPECT_THAT(ErrorOf([&] { source->MoveFirst(); }), StartsWith(MoveLost));
    source->Disconnect();
    source->ConnectSimple(Patience);
    source->StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1000);
}

// One byte per millisecond keeps data coming, and 200,000,000 bytes are promised. The patient
// response limit does not apply, so only the 50 millisecond limit for the body can end the move.
// The script's loop stops when sending fails.
TEST_F(HostileServer, ATricklingBodyFailsAfterItsTimeOut) {
    On("begin", [](const Request& request, const std::string&, Peer& peer) {
        peer.Send("ImageResponse\r\nRequestId: " + request.id +
                  "\r\nContent-type: image/jpeg\r\nContent-length: 200000000\r\n\r\n");
        while (peer.Send("x")) peer.Delay(std::chrono::milliseconds(1));
    });
    Connect({}, {.response = Patient().response, .body = CmTimeSpan::FromMilliseconds(50)});
    EXPECT_EQ(ErrorOf([&] { source->MoveFirst(); }), "Stream 0: Move operation returned empty response!");
}

TEST_F(HostileServer, DisconnectEndsWaitsWhileTheServerFloods) {
    server.SetScript([](const Request& request, const std::string& answer, Peer& peer) {
        if (request.method == "connect") return void(peer.Send(answer));
        // Sends without pause until the source closes the connection, so a Disconnect has to get
        // through while data keeps arriving.
        for (const std::string junk(100'000, 'x'); peer.Send(junk);) continue;
    });
    Connect();
    auto move = ErrorInBackground([&] { source->MoveFirst(); });
    server.WaitForRequest("begin");
    source->Disconnect();
    EXPECT_THAT(move.get(), StartsWith("NotConnected 2: Toolkit was disconnected"));

    source->ConnectSimple(Patience);
    source->StartLiveStream(nullptr);
    // Junk is no picture, so the wait runs out and returns null instead of throwing.
    EXPECT_EQ(TakeLiveData(*source, 10), nullptr);
    // The reader may go to sleep just before it starts to wait for data.
    CmWaitingThread reader([&] { EXPECT_THAT(ErrorOf([&] { TakeLiveData(*source); }), StartsWith("NotConnected")); });
    reader.AwaitSleep();
    source->Disconnect();
}

TEST(DamagedPackets, ThrowOnlyToolkitErrors) {
    for (const SmServedMedia media : {SmServedMedia::Video, SmServedMedia::Audio, SmServedMedia::Metadata}) {
        // Each record is a sound packet with one byte changed, which gives extreme times, lengths and sample counts.
        const ServedPacket sound = MakeDevice(media).records.front().packets.front();
        SmServedDevice damaged{.media = media, .liveStart = SmLiveStart::NextAddedRecord};
        // At most 48 offsets with four values each make up to 192 records. Their times are 1000,
        // 1010, 1020 and so on, up to 2910, so each can be reached by its own time.
        for (std::size_t offset = 0; offset < std::min<std::size_t>(sound.size(), 48); ++offset) {
            for (const std::uint8_t value : {0x00, 0x7F, 0x80, 0xFF}) {
                damaged.records.push_back({.time = 1000 + 10 * std::ssize(damaged.records), .packets = {sound}});
                // If the byte already had this value the record stays sound, which is one reason
                // why "no error" is accepted below.
                damaged.records.back().packets.front()[offset] = value;
            }
        }
        CmStandInImageServer server;
        // The stand-in's own live stream would copy the damaged times into the headers, which are then rejected.
        server.SetScript([&](const SmServerRequest& request, const std::string& answer, ImServerConnection& peer) {
            if (request.method != "live") return void(peer.Send(answer));
            for (const SmServedRecord& record : damaged.records)
                peer.Send(WriteImageResponse({request.id, 0, record.time, 0, {}, record.packets}));
        });
        // The script sends all the pictures at once, and a queue of 1000 has room for the 192.
        Source source(
            server.GetDescription(server.AddDevice(damaged), "<maximum_queue_size>1000</maximum_queue_size>"));
        source.ConnectSimple(Patience);
        for (const SmServedRecord& record : damaged.records) {
            // ErrorOf turns a toolkit error into text, so only an exception of another kind gets
            // out and fails the check.
            EXPECT_NO_THROW(ErrorOf([&] { TimeAfter(source.MoveTo(record.time, MoveToMode::Time), source); }))
                << record.time;
        }
        source.StartLiveStream(nullptr);
        // Takes one result for each picture sent. A damaged picture may cost its own read, but the
        // stream has to go on with the next.
        for (const SmServedRecord& record : damaged.records)
            ASSERT_THAT(ErrorOf([&] { TakeLiveData(source); }), testing::AnyOf("no error", StartsWith("Stream 0")))
                << record.time;
    }
}

TEST(SilentPort, ATlsHandshakeCanBeAbandoned) {
    TrustedAuthority();
    const CmListener listener;
    // Leaving out the device id does not matter, since a bad setting is reported only after the
    // connect has failed and this one never gets past the handshake.
    Source source("<toolkit><config><server_uri>https://localhost:" + std::to_string(listener.GetPort()) +
                  "</server_uri></config></toolkit>");
    auto error = ErrorInBackground([&] { source.ConnectSimple(Patience); });
    // The connection is accepted but nothing is sent, so the handshake is waiting when the break
    // comes. The descriptor stays open, because closing it would end the wait in another way.
    const CmDescriptor client = listener.Accept();
    source.Break();
    EXPECT_THAT(error.get(), StartsWith("Break 0"));
}

TEST(UnpluggedNetwork, EndsTheConnectionSoThatTheHostCanConnectAgain) {
    // Taking down the loopback would cut off everything else that uses it, so the test goes on
    // only in a network namespace of its own.
    if (!IsInNamespace("-rn", "ip link set lo up")) return;
    CmStandInImageServer server;
    // A link that goes down closes no connection. The source has to notice the silence, and here
    // it is given 2 seconds for that.
    Source source(server.GetDescription(server.AddDevice(MakeDevice())), {.peer = CmTimeSpan::FromSeconds(2)});
    const auto readLive = [&] {
        while (TakeLiveData(source)) continue;
    };
    const auto move = [&] { source.MoveFirst(); };  // Here a request is under way.
    for (const bool isLive : {true, false}) {
        source.ConnectSimple(Patience);
        if (isLive) {
            source.StartLiveStream(nullptr);
            EXPECT_EQ(TimeOf(TakeLiveData(source)), 1000);
        }
        ASSERT_EQ(std::system("ip link set lo down"), 0);
        EXPECT_THAT(isLive ? ErrorOf(readLive) : ErrorOf(move), StartsWith(isLive ? "NotConnected" : MoveLost));
        ASSERT_EQ(std::system("ip link set lo up"), 0);
        source.Disconnect();
    }
    source.ConnectSimple(Patience);
    EXPECT_EQ(TimeAfter(source.MoveFirst(), source), 1000);
}

TEST(RandomBreaks, NeverMixUpAnswers) {
    const std::string certificate = TrustedAuthority().Issue({.names = {"localhost"}});
    // The empty string stands for a plain connection, so both kinds of transport go through the
    // same rounds.
    for (const std::string& tls : {std::string(), certificate}) {
        const CmLeakCheck leaks;
        CmStandInImageServer server({.certificate = tls});
        Source source(server.GetDescription(server.AddDevice(MakeDevice())));
        // The breaks come in short bursts, so that the other thread makes progress however slow it is.
        std::atomic<int> breaksLeft = 0;
        // Declared after the source, so the thread is stopped and joined before the source is
        // destroyed.
        const std::jthread breaker([&](const std::stop_token& stop) {
            for (std::minstd_rand random; !stop.stop_requested();) {
                std::this_thread::sleep_for(std::chrono::microseconds(random() % 400));
                // fetch_sub returns the value before the subtraction, so a budget of 2 gives two
                // breaks. After that the counter runs below zero without effect until the next
                // retry sets it again.
                if (breaksLeft.fetch_sub(1) > 0) source.Break();
            }
        });
        // Repeats a call for as long as it ends in a break. Any other error ends the loop and
        // fails the check.
        const auto retry = [&](const std::function<void()>& call) {
            breaksLeft = 2;
            std::string error;
            do error = ErrorOf(call);
            while (error.starts_with("Break 0"));
            EXPECT_EQ(error, "no error");
        };
        for (int round = 0; round < 100 && !testing::Test::HasFailure(); ++round) {
            retry([&] { source.ConnectSimple(Patience); });
            source.StartLiveStream(nullptr);
            // A take that was broken must not use up a picture, so the times still come in order
            // and without gaps.
            for (const std::int64_t time : {1000, 1100, 1200})
                retry([&] { EXPECT_EQ(TimeOf(TakeLiveData(source)), time); });
            source.StopLiveStream();
            // The record after 2900 is at 3000, and the one before that is at 2000. A late answer
            // to a broken move, if taken for the current one, would show as a wrong time.
            retry([&] { EXPECT_EQ(TimeAfter(source.MoveTo(2900, MoveToMode::Time), source), 3000); });
            retry([&] { EXPECT_EQ(TimeAfter(source.MovePrevious(), source), 2000); });
            // Rounds 0, 4, 8 and so on end with a disconnect. The others keep the connection, so a
            // leftover answer would reach the next round.
            if (round % 4 == 0) source.Disconnect();
        }
    }
}

}  // namespace
}  // namespace NmToolkit
