// Where a manual clock stands still, no timeout can end a call, so a call that returns has not waited for one.
#include <random>

#include "Testing/ManualClock.h"
#include "Testing/Network.h"
#include "Testing/Resources.h"
#include "Toolkits/MobileServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;

// StartPlayback and Move both call MoveLast. They differ in the preparation: for Move, the test
// has already moved to the first record, so playback is running when the fault strikes.
enum class SmCall { Connect, StartLive, StartPlayback, Move };
// The order matters, because the test casts round % 4 to this type.
enum class SmFault { Close, Reset, Silence, Break };

// One request whose answer is cut short. The error is what the call must report for each fault
// except Break, which has its own text.
struct SmExchange {
    const char* name;
    const char* request;
    SmCall call;
    int seconds;  // The call's timeout.
    const char* error;
};
void PrintTo(const SmExchange& exchange, std::ostream* out) { *out << exchange.name; }

class Faults : public testing::TestWithParam<std::tuple<SmExchange, bool>> {
protected:
    void Call() {
        // Only the exchange with 5 seconds passes a limit of its own. LogIn passes none, so its 60
        // seconds must come from a limit inside the client.
        if (exchange.call == SmCall::Connect)
            source.ConnectSimple(exchange.seconds == 5 ? 5000 : 0);  // 0 means no limit.
        else if (exchange.call == SmCall::StartLive)
            source.StartLiveStream(nullptr);
        else
            source.MoveLast();
    }

    // Lets the fault strike after `cut` bytes of the answer, or before its last byte. Returns false in the second case.
    bool Strike(SmFault fault, std::size_t cut) {
        // A promise cannot be copied, but the handler captures by copy, so they share it through a
        // pointer.
        const auto struck = std::make_shared<std::promise<bool>>();
        server.On(exchange.request, [=, isPush = exchange.call == SmCall::StartLive](
                                        const SmMobileRequest& request, const std::string& answer, ImMobilePeer& peer) {
            // A push counts only up to the blank line that ends its headers, since StartLiveStream
            // is expected to fail only for cuts in that part.
            const std::size_t size = isPush && request.name == "GET" ? answer.find("\r\n\r\n") + 4 : answer.size();
            // At least one byte is held back, so the answer is never whole. With a size of 100, a
            // cut of 40 sends 40 bytes and returns true, while a cut of 100 sends 99 and returns
            // false.
            peer.Send(answer.substr(0, std::min(cut, size - 1)));
            struck->set_value(cut < size);
            if (fault == SmFault::Reset) peer.Reset();
            // With these two faults the server does nothing to end the call. That is left to the
            // clock or to Source::Break below.
            if (fault == SmFault::Silence || fault == SmFault::Break) peer.Stall();
            peer.Close();
        });
        // The call blocks until the fault strikes, so it runs in the background while this thread
        // waits for the cut and then acts.
        auto error = ErrorInBackground([&] { Call(); });
        const bool hasMore = struck->get_future().get();
        if (fault == SmFault::Break) source.Break();
        // The clock moves by exactly the timeout in the table. If the client waited longer,
        // error.get() would not return.
        if (fault == SmFault::Silence) clock.Advance(CmTimeSpan::FromSeconds(exchange.seconds));
        EXPECT_EQ(error.get(), fault == SmFault::Break ? "Break 0: " : exchange.error) << "after " << cut << " bytes";
        // Takes the handler out again, so that the rest of the round gets whole answers.
        server.On(exchange.request, nullptr);
        return hasMore;
    }

    // The order of the members matters: the server needs isSecure, and the source needs the
    // server's description. Destruction runs backwards, so the source goes first.
    const SmExchange exchange = std::get<SmExchange>(GetParam());
    const bool isSecure = std::get<bool>(GetParam());
    CmManualClock clock;
    CmStandInMobileServer server{WithRecords({.certificate = CertificateIf(isSecure),
                                              .sessionTimeout = 1'000'000,
                                              .framing = {.isChunked = true, .hasInterim = isSecure}})};
    Source source{server.GetDescription()};
};

TEST_P(Faults, EndTheCallAnywhereInTheAnswerAndTheNextMoveWorks) {
    // A log-in needs a key agreement, and each handshake too, so these have fewer cuts. The strides are odd, so that
    // the four faults still take turns everywhere.
    const std::size_t stride = isSecure ? 61 : exchange.call == SmCall::Connect ? 5 : 1;
    bool hasMore = true;
    // Each round cuts later, until a cut reaches the end of the answer, but at least four rounds
    // run so that each fault has its turn. With a stride of 5 and an answer of 12 bytes, the cuts
    // are 0, 5, 10 and 15, and the last one sends 11 bytes.
    for (std::size_t round = 0; hasMore || round < 4; ++round) {
        if (exchange.call != SmCall::Move) source.Disconnect();
        if (exchange.call != SmCall::Connect) source.ConnectSimple(Patience);
        if (exchange.call == SmCall::Move) source.MoveFirst();
        hasMore = Strike(static_cast<SmFault>(round % 4), round * stride);
        // The failed MoveLast must not cost the record that MoveFirst had fetched before.
        if (exchange.call == SmCall::Move) {
            EXPECT_EQ(TimeOf(TakeRecord(source)), 1000);
        }
        source.ConnectSimple(Patience);
        ASSERT_EQ(TimeAfter(source.MoveTo(2000, MoveToMode::Time), source), 2000);
    }
    source.Disconnect();
    server.AwaitNoConnections();
}

constexpr char LiveError[] = "Stream 2: Failed to start live stream: Unable to start live push mode for stream!";
// Seven exchanges, each plain and with TLS, make 14 cases, with names such as Push and PushTls.
INSTANTIATE_TEST_SUITE_P(
    , Faults,
    testing::Combine(testing::Values(SmExchange{"Connect", "Connect", SmCall::Connect, 5,
                                                "NotConnected 0: Failed to connect: Could not connect to server!"},
                                     SmExchange{"LogIn", "LogIn", SmCall::Connect, 60, "NotConnected 0: "},
                                     SmExchange{"RequestLive", "RequestStream", SmCall::StartLive, 60, LiveError},
                                     SmExchange{"Push", "GET", SmCall::StartLive, 60, LiveError},
                                     SmExchange{"RequestPlayback", "RequestStream", SmCall::StartPlayback, 60,
                                                "Stream 1: Failed to move last: Unable to start playback on stream!"},
                                     SmExchange{"Seek", "ChangeStream", SmCall::Move, 30,
                                                "Stream 1: Failed to move last: Unable to move last!"},
                                     SmExchange{"Pull", "GET", SmCall::Move, 30,
                                                "Stream 1: Failed to move last: Unable to get data!"}),
                     testing::Bool()),
    [](const auto& info) { return std::get<0>(info.param).name + std::string(std::get<1>(info.param) ? "Tls" : ""); });

TEST(HostileServer, InterimAnswersDoNotExtendTheTimeout) {
    CmManualClock clock;
    CmStandInMobileServer server;
    // Kept outside the handler, so that a further Connect finds 5 and goes straight to the stall.
    std::atomic<int> seconds{0};
    server.On("Connect", [&](auto&, auto&, ImMobilePeer& peer) {
        peer.Send(WritePushAnswer({}, {.isChunked = true}));
        // Five interim answers use up the 5000 ms. If each of them restarted the timeout, the call
        // would hang at the stall, where the clock no longer moves.
        for (; seconds < 5; ++seconds) {
            peer.Send(WriteChunk(WriteCommandAnswer({.name = "Connect", .type = "Processing"})));
            clock.Advance(CmTimeSpan::FromSeconds(1));
        }
        peer.Stall();
    });
    EXPECT_THAT(ErrorOf([&] { Source(server.GetDescription()).ConnectSimple(5000); }),
                testing::StartsWith("NotConnected 0"));
    server.AwaitNoConnections();
}

TEST(HostileServer, ARecordThatNeverEndsFailsTheMove) {
    CmManualClock clock;
    CmStandInMobileServer server(WithRecords({.framing = {.isChunked = true}}));
    Source source(server.GetDescription());
    source.ConnectSimple(Patience);
    server.On("GET", [&](const SmMobileRequest&, const std::string& answer, ImMobilePeer& peer) {
        // Between these two positions lie the chunks of the body, without the headers and without
        // the last chunk. Sending them repeatedly gives a body that keeps growing and never ends.
        const std::size_t body = answer.find("\r\n\r\n") + 4, end = answer.rfind("0\r\n\r\n");
        peer.Send(answer.substr(0, body));
        for (int second = 0; second < 30; ++second) {
            peer.Send(answer.substr(body, end - body));
            clock.Advance(CmTimeSpan::FromSeconds(1));
        }
        peer.Stall();
    });
    EXPECT_EQ(ErrorOf([&] { source.MoveLast(); }), "Stream 1: Failed to move last: Unable to get data!");
}

TEST(HostileServer, BreakEndsAHandshake) {
    const CmListener listener;
    Source source(
        "<toolkit><config><server_uri>https://127.0.0.1:" + std::to_string(listener.GetPort()) +
        "</server_uri><device_id>a</device_id><connection><use_existing><id>a</id><keep_alive>Yes</keep_alive>"
        "<timeout>9</timeout></use_existing></connection></config></toolkit>");
    // The largest possible timeout, so that only the break can end the call.
    auto error = ErrorInBackground([&] { source.ConnectSimple(~std::uint64_t{0}); });
    // Accept returns once the client has connected. Nothing answers its handshake, and the
    // descriptor is held so that the connection stays open.
    const CmDescriptor peer = listener.Accept();
    source.Break();
    EXPECT_EQ(error.get(), "Break 0: ");
}

TEST(HostileServer, LiveMayPauseBetweenResponsesButNotInsideOne) {
    CmManualClock clock;
    CmStandInMobileServer server({.sessionTimeout = 1'000'000});
    std::promise<void> resume;
    server.On("GET", [resumed = resume.get_future().share()](auto&, auto&, ImMobilePeer& peer) {
        const std::string status = WriteMediaResponse({.time = 1, .events = 1});
        peer.Send(WritePushAnswer({status}, {.isChunked = true}));
        resumed.wait();
        // A whole response and the first 10 bytes of another, so the client is now waiting inside
        // a response.
        peer.Send(WriteChunk(status + status.substr(0, 10)));
        peer.Stall();
    });
    Source source(server.GetDescription());
    source.ConnectSimple(0);
    source.StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 1);
    clock.Advance(CmTimeSpan::FromMinutes(10));
    resume.set_value();
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 1);
    // The ten minutes between responses did no harm, but inside one the next deadline is 30
    // seconds away.
    EXPECT_EQ(clock.AdvanceToNextDeadline(2).GetSeconds(), 30);
    EXPECT_EQ(ErrorOf([&] { TakeLiveData(source, -1); }), "NotConnected 1: ");
}

TEST(HostileServer, StoppingWaitsForNeitherAHalfPictureNorAFlood) {
    CmManualClock clock;
    for (const bool floods : {false, true}) {
        CmStandInMobileServer server;
        server.On("GET", [=](auto&, auto&, ImMobilePeer& peer) {
            const std::string status = WriteMediaResponse({.events = 1});
            // Without the flood, the second response breaks off after 10 bytes. With it, sending
            // goes on until Send fails.
            peer.Send(WritePushAnswer({status, floods ? "" : status.substr(0, 10)}));
            while (floods && peer.Send(status)) continue;
        });
        server.On("CloseStream", Stall);
        server.On("Disconnect", Stall);
        Source source(server.GetDescription());
        source.ConnectSimple(0);
        // The first stream is ended by StopLiveStream, the second by the destructor of the source.
        // Neither gets an answer to its requests, and the clock stands still, so waiting for one
        // would hang.
        for (int i = 0; i < 2; ++i) {
            source.StartLiveStream(nullptr);
            EXPECT_NE(TakeLiveData(source), nullptr);
            if (i == 0) source.StopLiveStream();
        }
    }
}

TEST(HostileServer, RandomBreaksCauseOnlyBreakErrorsAndLeaveNothingBehind) {
    const auto run = [](bool isSecure, int rounds) {
        CmStandInMobileServer server(WithRecords({.certificate = CertificateIf(isSecure)}));
        Source source(server.GetDescription());
        const std::jthread breaker([&](std::stop_token stop) {
            // The upper bound of the pause is itself random, from 256 to 32768 microseconds, so
            // short pauses are more frequent and breaks hit different steps. The generator has its
            // default seed and gives the same numbers in each run.
            for (std::minstd_rand random; !stop.stop_requested(); source.Break())
                std::this_thread::sleep_for(std::chrono::microseconds(random() % (1u << (8 + random() % 8))));
        });
        for (int round = 0; round < rounds; ++round) {
            const std::string error = ErrorOf([&] {
                source.ConnectSimple(Patience);
                EXPECT_EQ(TimeAfter(source.MoveLast(), source), 4000);
                EXPECT_EQ(TimeAfter(source.MovePrevious(), source), 3000);
                source.StartLiveStream(nullptr);
                EXPECT_EQ(TimeOf(TakeLiveData(source)), 1000);
            });
            EXPECT_THAT(error, testing::AnyOf("no error", "Break 0: "));
            // Two rounds of three keep the connection, so the next ConnectSimple also meets an
            // existing one. This stands outside ErrorOf, so a break must not make either call
            // throw.
            round % 3 == 0 ? source.Disconnect() : source.StopLiveStream();
        }
    };
    // Whatever this first run creates once and keeps is there before the leak check starts, and so
    // does not count as a leak.
    run(true, 30);
    NmMobileServerCommunication::AwaitFarewells();
    const CmLeakCheck leaks;
    run(false, 300);
    run(true, 30);
    NmMobileServerCommunication::AwaitFarewells();
}

}  // namespace
}  // namespace NmToolkit
