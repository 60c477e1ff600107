#include <list>

#include "Testing/Threads.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"
#include "Toolkits/ImageServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using testing::StartsWith;

class Live : public CmSourceTest {
protected:
    using CmSourceTest::CmSourceTest;
    // Stops after the record at 4200. A read without data fails the assertion instead of looping
    // on, but a failed ASSERT leaves only this helper, not the test that called it.
    void ReadToTheEnd() {
        for (std::int64_t time = 0; time != 4200;) ASSERT_NE(time = TimeOf(TakeLiveData(*source)), NoData);
    }
    std::string ReadError() {
        return ErrorOf([&] { TakeLiveData(*source); });
    }
};

// Walks one source through unconnected, playback and live, and checks which error each wrong call
// gives. The source is created without connecting, so the first calls meet the idle state.
TEST_F(Live, ChecksTheState) {
    source.emplace(server.GetDescription(device));
    EXPECT_EQ(ErrorOf([&] { source->StartLiveStream(nullptr); }), "NotConnected 1: ");
    EXPECT_EQ(ErrorOf([&] { source->MoveFirst(); }), "NotConnected 1: ");
    // The Break is reported once, ahead of the missing connection, and the second read shows that
    // it was used up.
    source->Break();
    EXPECT_EQ(ReadError(), "Break 0: ");
    EXPECT_EQ(ReadError(), "NotConnected 1: ");
    source->ConnectSimple(Patience);
    EXPECT_EQ(ReadError(), "InvalidOperation 2: ");
    // This move finds a record on purpose: starting live must discard it, which the last check
    // sees as no data to return.
    source->MoveFirst();
    source->StartLiveStream(nullptr);
    EXPECT_EQ(ErrorOf([&] { source->MoveTo(0, MoveToMode::Time); }), "InvalidOperation 1: ");
    source->StopLiveStream();
    EXPECT_EQ(ErrorOf([&] { TakeRecord(*source); }), "Stream 0: GetData failed: there is no data to return!");
}

TEST_F(Live, BreakEndsOneWaitAndLosesNothing) {
    Connect();
    source->StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1000);
    // Two breaks before a read count as one. The read after the error returns 1100, so the
    // interrupted call took nothing from the queue.
    source->Break();
    source->Break();
    EXPECT_EQ(ReadError(), "Break 0: ");
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1100);
    ReadToTheEnd();
    // With a timeout of 0 an empty queue gives no data at once, not an error.
    EXPECT_EQ(TakeLiveData(*source, 0), nullptr);

    CmWaitingThread reader([&] { EXPECT_EQ(ErrorOf([&] { TakeLiveData(*source, -1); }), "Break 0: "); });
    // The reader must be asleep in its unlimited wait before the next calls. They show that the
    // selection can be changed from another thread meanwhile, since the wait does not hold the
    // lock.
    reader.AwaitSleep();
    source->UpdateLiveStreamSelection(std::make_shared<CmMaxResolution>());
    source->Break();
    reader.Join();
    server.AddRecord(device, {.time = 5000, .packets = {MakeFakeVideoPacket(5000, 5000)}});
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 5000);
}

// Repeats the cycle so that late stop answers and surplus move answers overlap with the requests
// that follow. None of them may be taken for the answer to a later request.
TEST_F(Live, GoesRoundLiveBreakStopAndMove) {
    // Every other stop is answered only when the next request has been queued. Every move is answered twice.
    server.SetScript([stops = std::make_shared<int>()](const Request& request, const std::string& answer, Peer& peer) {
        if (request.method == "stop" && ++*stops % 2 == 0) peer.Stall();
        peer.Send(request.method == "goto" ? answer + answer : answer);
    });
    Connect();
    for (int round = 1; round <= 60; ++round) {
        source->StartLiveStream(nullptr);
        // Round 2 leaves its stop answer held back, and round 3 releases it once its own live
        // request is queued; the later pairs of rounds do the same.
        if (round % 2 == 1 && round > 1) server.Resume();
        ASSERT_EQ(TimeOf(TakeLiveData(*source)), 1000) << round;
        if (round % 2 == 0 || round % 3 == 0) source->Break();
        source->StopLiveStream();  // It would wait for a minute if it waited for a stalled answer.
        // After an even round the stop answer is still held back, so a move would have to wait
        // behind it.
        if (round % 2 == 0) continue;
        for (const std::int64_t time : {3000, 2000})
            ASSERT_EQ(TimeAfter(source->MoveTo(time, MoveToMode::TimeOrBefore), *source), time) << round;
    }
    // Round 60 has left a stalled stop. The move waits behind it on another thread, while this one
    // lets the server go on.
    auto move = std::async(std::launch::async, [&] { return TimeAfter(source->MoveLast(), *source); });
    server.Resume();
    EXPECT_EQ(move.get(), 4000);
}

TEST_F(Live, UpdatesReachTheRunningStream) {
    On("changeliveadaptivestreaming", [](const Request& request, const std::string&, Peer& peer) {
        peer.Send(WriteMethodResponse(request.id, request.method));
    });
    Connect(
        "<compression_rate update_key='rate'>80</compression_rate><video_stream_attributes><motiononly "
        "update_key='motion'>no</motiononly><frameraterelative update_key='fps'> 50 </frameraterelative>"
        "</video_stream_attributes>");
    source->StartLiveStream(std::make_shared<CmDefaultStream>());
    const Request first = server.WaitForRequest("live");
    EXPECT_EQ(first.Find("compressionrate"), "80");
    EXPECT_EQ(first.Find("sendinitialimage"), "yes");
    EXPECT_EQ(first.Find("attributes/@frameraterelative"), "50");
    EXPECT_TRUE(first.Find("adaptivestreaming/disabled"));
    // Emptying the stream first makes the later 1000 proof of a new live request.
    ReadToTheEnd();

    // The server must know the new token before the source sends it, or it would refuse the
    // update.
    server.SetToken("second token");
    source->UpdateLiveStreamSelection(std::make_shared<CmMaxResolution>());
    // Names match without regard to case, and the token given twice is expected to cause one
    // connect update.
    source->UpdateConfigurationList({{"TOKEN", "second token"},
                                     {"token", "second token"},
                                     {"RATE", "30"},
                                     {"motion", "yes"},
                                     {"FPS", "1"},
                                     {"fps", "50"}});
    EXPECT_THAT(ErrorOf([&] { source->UpdateConfiguration("rate", "3x"); }), StartsWith("InvalidArgument 1"));
    // The rate of 40 is valid, but the second value is refused, so the whole list is dropped. The
    // last request below still carries 30.
    EXPECT_THAT(ErrorOf([&] {
                    source->UpdateConfigurationList({{"rate", "40"}, {"fps", "\"/>"}});
                }),
                StartsWith("InvalidArgument 1"));
    source->Break();
    source->UpdateConfiguration("fps", "10");
    EXPECT_EQ(ReadError(), "Break 0: ") << "The restart must keep a pending break.";
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1000);

    // Entries 0 and 1 are the connect and the first live request. The refused updates add none,
    // because they throw before sending.
    const auto requests = server.GetRequests();
    ASSERT_EQ(requests.size(), 6u);
    EXPECT_TRUE(requests[2].Find("adaptivestreaming/maxresolution"));
    EXPECT_EQ(requests[3].Find("connectparam"), "id=" + device + "&connectiontoken=second+token");
    EXPECT_EQ(requests[4].method, "changelivecompressionrate");
    EXPECT_EQ(requests[4].Find("compressionrate"), "30");
    EXPECT_EQ(requests[5].Find("compressionrate"), "30") << "The rest of a refused update must not apply.";
    // Motion-only was switched on without a request of its own; it shows up in this restart, where
    // it also turns off the initial image.
    EXPECT_EQ(requests[5].Find("sendinitialimage"), "no");
    EXPECT_EQ(requests[5].Find("attributes/@motiononly"), "yes");
    EXPECT_EQ(requests[5].Find("attributes/@frameraterelative"), "10");
    EXPECT_TRUE(requests[5].Find("adaptivestreaming/maxresolution"));
}

// The server now expects another token than the one the source sends, so it refuses the update and
// the connection is lost. Items that arrived before can still be read, hence the loop, which only
// an exception should end.
TEST_F(Live, ALostConnectionSaysWhy) {
    Connect();
    source->StartLiveStream(nullptr);
    server.SetToken("other");
    source->UpdateConfiguration("token", "second");
    try {
        while (TakeLiveData(*source)) continue;
        FAIL();
    } catch (const ImNotConnectedError& error) {
        ASSERT_NE(error.GetInnerError(), nullptr);
        EXPECT_EQ(error.GetInnerError()->GetDetails(), "Token unknown");
    }
}

class LiveOnAnOldServer : public Live {
protected:
    // Without these two abilities, the source has to keep token and selection changes to itself.
    LiveOnAnOldServer() : Live({.supportsConnectUpdate = false, .adaptiveStreamingVersion = 0}) {}
};

TEST_F(LiveOnAnOldServer, SendsNothingThatItDoesNotKnow) {
    Connect();
    source->StartLiveStream(std::make_shared<CmMaxResolution>());
    source->UpdateLiveStreamSelection(std::make_shared<CmDefaultStream>());
    source->UpdateConfiguration("token", "second");
    source->StopLiveStream();
    // The three are connect, live and stop: neither the selection change nor the token update was
    // sent.
    ASSERT_EQ(server.GetRequests().size(), 3u);
    EXPECT_FALSE(server.WaitForRequest("live").Find("adaptivestreaming"));
    // The unsent token was still stored. The server now accepts only that one, so the reconnect
    // succeeds only if it is used.
    server.SetToken("second");
    source->Disconnect();
    source->ConnectSimple(Patience);
}

TEST_F(Live, AFailedRestartLeavesTheStreamRunning) {
    // The rate change never gets an answer. With it outstanding and ten more updates made, the
    // next live request is expected to fail to go out.
    On("changelivecompressionrate", [](auto&...) {});
    Connect("<compression_rate update_key='rate'>80</compression_rate>");
    source->StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1000);
    source->UpdateConfiguration("rate", "0");
    server.WaitForRequest("changelivecompressionrate");
    for (int rate = 1; rate <= 10; ++rate) source->UpdateConfiguration("rate", std::to_string(rate));
    EXPECT_EQ(ErrorOf([&] { source->StartLiveStream(nullptr); }),
              "Stream 2: Failed to start live stream: start live request could not be sent!");
    // The failed start did not touch the state, so the old stream continues with 1100, the record
    // after the last one read.
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1100);
    ReadToTheEnd();
    server.AddRecord(device, {.time = 5000, .packets = {MakeFakeVideoPacket(5000, 5000)}});
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 5000);
}

// Sends two unusable status packages, a response without packets, one with a packet of three
// bytes, one for a foreign request id and one with two packets. The first four give an error each,
// the foreign one is skipped, and of the last only the packet at 8 is delivered before the normal
// stream begins.
TEST_F(Live, GoesOnAfterBadItems) {
    On("live", [](const Request& request, const std::string&, Peer& peer) {
        peer.Send(WriteMethodResponse(request.id, "live") + "<livepackage>\r\n\r\n<livepackage></livepackage>\r\n\r\n" +
                  WriteImageResponse({.requestId = request.id}) +
                  WriteImageResponse({.requestId = request.id, .packets = {{0, 0, 0}}}) +
                  WriteImageResponse({.requestId = "77", .packets = {MakeFakeVideoPacket(7, 7)}}) +
                  WriteImageResponse(
                      {.requestId = request.id, .packets = {MakeFakeVideoPacket(8, 8), MakeFakeVideoPacket(9, 8)}}));
    });
    Connect();
    source->StartLiveStream(nullptr);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(ReadError(), "Stream 0: Failed to parse out of band data.");
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(ReadError(), "Stream 0: GetLiveData failed: Data received from image server was corrupted!");
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 8);
    EXPECT_EQ(TimeOf(TakeLiveData(*source)), 1000);

    // The restart brings the same bad items again, and AwaitLiveData has to step over their errors
    // to reach 8.
    source->StartLiveStream(nullptr);
    ImData* data = nullptr;
    EXPECT_EQ(AwaitLiveData(*source, data, Patience), StatusSuccess);  // This is how forks and recorders read.
    EXPECT_EQ(TimeOf(std::unique_ptr<ImData>(data)), 8);
}

// Puts 23 items into a queue of four before the first read. Integer division puts the items into
// groups that begin at 0, 10 and 20; item 17, for example, belongs to 10. The read must start at
// 20, the beginning of the newest group, and not at an item in the middle of one.
TEST(LiveQueue, AHostThatFallsBehindContinuesAtAKeyFrame) {
    CmImageServerStateSignalling signalling(4);
    signalling.StartConnect();
    signalling.OnConnected();
    // The request id 1 matches the id of the responses made below, which marks them as answers to
    // this live request.
    signalling.OnPlaybackRequest(NmImageServer::SmPlaybackRequest::Live, 1);
    for (std::int64_t time = 0; time < 23; ++time) {
        const ServedPacket packet = MakeFakeVideoPacket(time, time / 10 * 10);
        auto response = std::make_unique<NmImageServer::CmMediaResponse>(1);
        response->currentTime = time;
        response->packets = {CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(packet.data(), packet.size())};
        signalling.OnMediaResponse(std::move(response));
    }
    std::unique_ptr<NmImageServer::CmResponseBase> first;
    ASSERT_EQ(signalling.WaitForLiveData(NmThread::CmDeadline::Never(), first),
              CmImageServerStateSignalling::SmWait::Done);
    EXPECT_EQ(first->As<NmImageServer::CmMediaResponse>()->currentTime, 20);
}

TEST(LiveStreams, HundredsRunSideBySide) {
    CmStandInImageServer server;
    SmServedDevice device = MakeDevice();
    // In real time the records arrive 100 ms apart, so reading 1000, 1100 and 1200 must take at
    // least 200 ms. One source checks this alone and is destroyed before the other 199 start.
    device.pace = SmLivePace::RealTime;
    const std::string description = server.GetDescription(server.AddDevice(device));
    std::list<Source> sources;
    for (int i = 0; i < 200; ++i) sources.emplace_back(description).ConnectSimple(Patience);
    const auto start = std::chrono::steady_clock::now();
    sources.front().StartLiveStream(nullptr);
    for (const std::int64_t time : {1000, 1100, 1200}) ASSERT_EQ(TimeOf(TakeLiveData(sources.front())), time);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));
    sources.pop_front();
    for (Source& source : sources) source.StartLiveStream(nullptr);
    // Time is the outer loop, so each source must deliver 1000 before one of them is asked for
    // 1100. A stream that held up the others would fail here.
    for (const std::int64_t time : {1000, 1100})
        for (Source& source : sources) ASSERT_EQ(TimeOf(TakeLiveData(source)), time);
}

}  // namespace
}  // namespace NmToolkit
