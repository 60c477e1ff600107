/*
 * Tests the source through its public calls against servers that record each request and whose
 * answers a test can replace. Records are recognised by their times, 1000 to 4000, and errors by a
 * text that starts with their kind and code. A replaced answer stays in force until it is replaced
 * again or reset with nullptr, so the order of the steps in a test matters. The fixture
 * MobileSource connects before each test; the tests of closing, joining, redirection and TLS set
 * up their own sources, some with a clock that moves only on command.
 */
#include <Ostrakit/PropertyKeys.h>
#include <fcntl.h>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Testing/ManualClock.h"
#include "Testing/Namespace.h"
#include "Testing/Text.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Data/LiveStatusData.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/MobileServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using testing::StartsWith;
using Player = ImPlaybackSourceToolkit;

// `more` lands inside the element, next to the id. The key is the one that the servers accept
// unless a test gives them another.
std::string Joining(const std::string& id, const std::string& more = {}) {
    return "<use_existing><id>" + id + "</id><shared_key>the-shared-key</shared_key>" + more + "</use_existing>";
}

constexpr std::uint32_t UnsupportedBlock = 2;  // MPEG-1, which cannot be split into pictures.

// A whole media response with one picture. `keyFrame` is the time of the key frame on which the
// picture depends, so equal arguments make a key frame.
std::string Picture(std::int64_t time, std::int64_t keyFrame) {
    const ServedPacket packet = MakeFakeVideoPacket(time, keyFrame);
    return WriteMediaResponse({time, {packet.begin(), packet.end()}});
}

// Reads the descriptions from the documentation page itself: the first creates a session, the
// second joins one. Editing the page can therefore fail this test.
TEST(Configuration, ExamplesOfThePageAreValid) {
    const SmConfiguration create = CmConfigurationParser::Parse(ReadDescriptionFromPage("mobile-server.md"));
    EXPECT_EQ(std::tuple(create.useExisting, create.userName, create.maxQueueSize), std::tuple(false, "operator", 25u));
    const SmConfiguration join = CmConfigurationParser::Parse(ReadDescriptionFromPage("mobile-server.md", 1));
    EXPECT_EQ(std::tuple(join.keepAlive, join.keepAliveTimeout.GetSeconds(), join.maxQueueSize),
              std::tuple(true, 30, 100u));
}

TEST(Configuration, ErrorsNameTheSetting) {
    const CmStandInMobileServer server;
    // The odd case of "yEs" is deliberate: the timeout is only missed below if the value was
    // understood as yes.
    const std::string good = server.GetDescription(), alive = "<keep_alive>yEs</keep_alive>";
    // Each case has a description, the expected error code and the setting to be named. Code 2
    // goes with settings that are absent or empty, code 1 with invalid values, and code 0 names
    // only the document as a whole.
    const std::tuple<std::string, std::uint32_t, const char*> cases[] = {
        {"<toolkit>", 0, "/toolkit"},
        {"<toolkit/>", 2, "/toolkit/config/server_uri"},
        {Replace(good, server.GetUri(), "server:8081"), 1, "/toolkit/config/server_uri"},
        {Replace(good, "http://", "htps://"), 1, "/toolkit/config/server_uri"},
        {Replace(good, server.GetUri(), "guard:the-password@server"), 1, "/toolkit/config/server_uri"},
        {Replace(good, "camera-1", ""), 2, "/toolkit/config/device_id"},
        {Replace(good, "the-password", ""), 2, "/toolkit/config/connection/create/authorization/password"},
        {server.GetDescription("<create/>"), 2, "/toolkit/config/connection/create/authorization"},
        {server.GetDescription("<other/>"), 2, "/toolkit/config/connection"},
        {server.GetDescription("<create/><use_existing/>"), 2, "/toolkit/config/connection/use_existing/id"},
        {server.GetDescription(Joining("a", alive)), 2, "/toolkit/config/connection/use_existing/timeout"},
        {server.GetDescription(Joining("a", alive), "<timeout>-5</timeout>"), 1,
         "/toolkit/config/connection/use_existing/timeout"},
        {server.GetDescription({}, "<request_uris><media/></request_uris>"), 2, "/toolkit/config/request_uris/media"},
        {server.GetDescription({}, "<max_queue_size>-1</max_queue_size>"), 0, "/toolkit"},
    };
    for (const auto& [description, code, argument] : cases) {
        try {
            // The constructor does not parse anything, so the error has to come from this call.
            Source(description).ConnectSimple(Patience);
            ADD_FAILURE() << description;
        } catch (const ImInvalidArgumentError& error) {
            EXPECT_EQ(std::pair(error.GetErrorCode(), error.GetArguments()[0]), std::pair(code, std::string(argument)))
                << description;
            // One case has the password inside the URI, where the error would quote it if it were
            // not removed.
            EXPECT_EQ(error.GetDescription().find("the-password"), std::string::npos) << description;
        }
    }
}

class MobileSource : public testing::Test {
protected:
    void SetUp() override { source.ConnectSimple(0); }
    // Makes the server answer the request for media with just these responses and then goes live.
    // The list is captured by value, because the server can use it after Push has returned.
    void Push(const std::vector<std::string>& responses) {
        server.On("GET", [=](auto&, auto&, ImMobilePeer& peer) {
            peer.Send(WritePushAnswer(responses, {.isChunked = true}));
        });
        source.StartLiveStream(nullptr);
    }

    // Declared before the source and so destroyed after it: the source's destructor still closes
    // its stream and session.
    CmStandInMobileServer server{WithRecords()};
    Source source{server.GetDescription()};
};

TEST_F(MobileSource, RefusesCallsInTheWrongState) {
    // Code 2 is the refusal of a live call outside live mode, and code 1 below that of a playback
    // call in live mode.
    EXPECT_EQ(ErrorOf([&] { TakeLiveData(source); }), "InvalidOperation 2: ");
    // Before the first move there is no record, which is not an error.
    EXPECT_EQ(TakeRecord(source), nullptr);
    source.StartLiveStream(nullptr);
    EXPECT_EQ(ErrorOf([&] { source.MoveNext(); }), "InvalidOperation 1: ");
    EXPECT_EQ(ErrorOf([&] { TakeRecord(source); }), "InvalidOperation 1: ");
    source.Disconnect();
    EXPECT_EQ(ErrorOf([&] { source.MoveNext(); }), "NotConnected 1: ");
    EXPECT_EQ(ErrorOf([&] { source.StartLiveStream(nullptr); }), "NotConnected 1: ");
    // The farewells may arrive after Disconnect has returned, so the test waits for them instead
    // of looking once.
    server.AwaitRequest("CloseStream");
    server.AwaitRequest("Disconnect");
}

// Makes the same moves on a plain source and on a cache around a second one, which must not
// differ. The time -1 means that a move found nothing.
TEST_F(MobileSource, MovesTheSameBehindTheCache) {
    Source inner(server.GetDescription());
    CmPlaybackCache cache(&inner);
    cache.ConnectSimple(Patience);
    for (Player* player : std::initializer_list<Player*>{&source, &cache}) {
        const auto go = [&](auto move) { return TimeAfter((player->*move)(), *player); };
        cache.SetPlaybackRate(1);
        EXPECT_EQ(go(&Player::MoveFirst), 1000);
        for (const std::int64_t time : {2000, 3000, 4000, -1}) EXPECT_EQ(go(&Player::MoveNext), time);
        // The move beyond the end has not touched the current record.
        EXPECT_EQ(TimeOf(TakeRecord(*player)), 4000);
        cache.SetPlaybackRate(-1);
        for (const std::int64_t time : {3000, 2000, 1000, -1}) EXPECT_EQ(go(&Player::MovePrevious), time);
        // The sequences are 1, 1, 2 and 3. From 1000 the next sequence begins at 3000, and the one
        // after it at 4000.
        for (const std::int64_t time : {3000, 4000, -1}) EXPECT_EQ(go(&Player::MoveNextSequence), time);
        EXPECT_EQ(go(&Player::MoveLast), 4000);
        // Going back from sequence 2 leads to 1000, where sequence 1 begins, and not to its last
        // record at 2000.
        for (const std::int64_t time : {3000, 1000, -1}) EXPECT_EQ(go(&Player::MovePreviousSequence), time);
        std::uint32_t mode = 0;
        // Tries the modes 0 to 4 on the time 2000. Mode 1 finds the record before it and mode 3
        // the one after it, while the others find the record at 2000 itself.
        for (const std::int64_t time : {2000, 1000, 2000, 3000, 2000})
            EXPECT_EQ(TimeAfter(player->MoveTo(2000, MoveToMode{mode++}), *player), time) << mode;
    }
}

TEST_F(MobileSource, UnknownModeSendsNoMove) {
    source.MoveLast();
    EXPECT_EQ(TimeAfter(source.MoveTo(0, MoveToMode{7}), source), 4000);
    // The single request is that of MoveLast, so mode 7 has sent none.
    EXPECT_EQ(server.GetRequests("ChangeStream").size(), 1u);
}

TEST_F(MobileSource, RecordThatCannotBeBuiltFails) {
    source.MoveFirst();
    server.On("GET", [](auto&, auto&, ImMobilePeer& peer) {
        const auto block = NmMediaProcessing::Block(UnsupportedBlock, 0, 1, 3, 2);
        peer.Send(WriteHTTPAnswer({WriteMediaResponse({1, {block.begin(), block.end()}})}));
    });
    // A move looks only at the headers, so it succeeds. The payload is first examined in GetData.
    ASSERT_EQ(source.MoveNext(), StatusSuccess);
    // The second turn finds the response used up and must still fail rather than report that there
    // is no record.
    for (int i = 0; i < 2; ++i)
        EXPECT_THAT(ErrorOf([&] { TakeRecord(source); }), StartsWith("Stream 0: GetData failed: "));
}

TEST_F(MobileSource, PlaybackWorksAfterAFailedLiveStart) {
    source.MoveFirst();
    // The code 30 redirects only together with an address, as in Redirect below. Without one the
    // start just fails.
    server.SetStreamOffer({}, 30);
    EXPECT_EQ(ErrorOf([&] { source.StartLiveStream(nullptr); }),
              "Stream 2: Failed to start live stream: Unable to start live push mode for stream!");
    server.SetStreamOffer({});
    // The failed start had already stopped playback, so this move has to start it again.
    EXPECT_EQ(TimeAfter(source.MoveLast(), source), 4000);
}

TEST_F(MobileSource, LateAnswerIsNotTakenForTheNextMove) {
    source.MoveFirst();
    // Says that the move is being processed, and then nothing more comes.
    server.On("ChangeStream", [](auto&, auto&, ImMobilePeer& peer) {
        peer.Send(WriteHTTPAnswer({WriteCommandAnswer({.name = "ChangeStream", .type = "Processing"})}));
        peer.Stall();
    });
    EXPECT_EQ(ErrorOf([&] { source.MoveNext(); }), "Stream 1: Failed to move next: Unable to move next!");
    // The next move gets error 9 as its own answer. If something left over from the move before
    // were taken for it, the text would differ.
    server.On("ChangeStream", [](auto&, auto&, ImMobilePeer& peer) {
        peer.Send(WriteHTTPAnswer({WriteCommandAnswer({"ChangeStream", {}, 9})}));
    });
    EXPECT_EQ(ErrorOf([&] { source.MoveFirst(); }),
              "Stream 1: Failed to move first: Move first request failed with error code: 9");
    // Gives the command back to the server's normal handling.
    server.On("ChangeStream", nullptr);
    EXPECT_EQ(TimeAfter(source.MoveLast(), source), 4000);
}

// Scrubbing a time line does this: the server carries out the broken move while the next one is under way.
TEST_F(MobileSource, BrokenMoveDoesNotReachTheNextOne) {
    source.MoveFirst();
    server.DelayNextMove();
    // Runs in the background, because this thread has to call Break meanwhile.
    auto error = ErrorInBackground([&] { source.MoveLast(); });
    // The first ChangeStream came from MoveFirst, so the second shows that MoveLast is under way
    // when the break comes.
    server.AwaitRequest("ChangeStream", 2);
    source.Break();
    EXPECT_EQ(error.get(), "Break 0: ");
    // The broken move leaves its stream in doubt and this one uses a new stream, so the late move
    // to 4000 cannot affect it.
    EXPECT_EQ(TimeAfter(source.MoveTo(2000, MoveToMode::Time), source), 2000);
}

// Returns the details of the inner error.
std::string ReasonOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const ImToolkitError& error) {
        return error.GetInnerError() != nullptr ? error.GetInnerError()->GetDetails() : "no reason";
    }
    return "no error";
}

TEST_F(MobileSource, PassesOnTheServersReason) {
    // Each case names the command to refuse, the server's reason and the call that sends the
    // command. The order matters, since each case starts from the state that the one before it
    // left.
    const std::tuple<const char*, const char*, std::function<void()>> cases[] = {
        {"Connect", "Too many clients", [&] { source.ConnectSimple(Patience); }},
        {"LogIn", "The account is locked", [&] { source.ConnectSimple(Patience); }},
        {"RequestStream", "Camera is offline", [&] { source.StartLiveStream(nullptr); }},
        {"ChangeStream", "The archive is locked", [&] { source.MoveFirst(); }},
    };
    for (const auto& [command, reason, call] : cases) {
        // Connect and LogIn are sent only by a disconnected source, RequestStream only by a
        // connected one. Its refusal leaves the connection open, so ChangeStream needs no
        // preparation.
        if (command == std::string("RequestStream"))
            source.ConnectSimple(Patience);
        else if (command != std::string("ChangeStream"))
            source.Disconnect();
        server.Refuse(command, reason);
        EXPECT_EQ(ReasonOf(call), reason);
        // The server repeats the secrets, one in another case, and both have to be cut out.
        server.Refuse(command, "the-PASSWORD is not for the-user");
        EXPECT_EQ(ReasonOf(call), "*** is not for ***");
        // Ends the refusal, so that the next case gets past this command.
        server.Refuse(command, "");
    }
    // There is no refusal text in this answer, so the status line has to serve as the reason.
    server.On("GET", [](auto&, auto&, ImMobilePeer& peer) { peer.Send("HTTP/1.1 503 Busy\r\n\r\n"); });
    EXPECT_EQ(ReasonOf([&] { source.MoveFirst(); }), "HTTP status 503 Busy");
}

TEST_F(MobileSource, SaysWhatIsWrongWithAnAnswer) {
    source.ConnectSimple(Patience);
    server.On("ChangeStream", [](auto&, auto&, ImMobilePeer& peer) {
        // The command has no type. The innermost cause says so, while the outer message only tells
        // which move failed.
        peer.Send(WriteHTTPAnswer({"<Communication><Command SequenceId='1'/></Communication>"}));
    });
    EXPECT_EQ(ReasonOf([&] { source.MoveFirst(); }), "No type value in command response!");
    // An empty answer that ends at once, which closes the live channel.
    server.On("GET", [](auto&, auto&, ImMobilePeer& peer) { peer.Send(WriteHTTPAnswer({""}, {.isChunked = true})); });
    source.StartLiveStream(nullptr);
    // The timeout of -1 sets no limit, so only the closed channel can end the wait. The second
    // turn shows that the loss is reported again.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(ReasonOf([&] { TakeLiveData(source, -1); }), "The server has ended the stream!");
}

// The clock stands still, so whatever waits for a timeout never ends.
TEST(Closing, WaitsForNoServer) {
    CmManualClock clock;
    CmStandInMobileServer server(WithRecords({.certificate = CertificateIf(true)}));
    Source source(server.GetDescription());
    source.ConnectSimple(0);
    source.StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 1000);
    // From here on a farewell that needs a new connection gets no reply, and Disconnect has to
    // return all the same.
    server.IgnoreNewConnections();
    source.Disconnect();
}

TEST(Closing, SaysNoFarewellToASilentServer) {
    CmManualClock clock;
    CmStandInMobileServer server(WithRecords());
    Source source(server.GetDescription());
    source.ConnectSimple(0);
    server.On("ChangeStream", Stall);
    auto error = ErrorInBackground([&] { source.MoveFirst(); });
    server.AwaitRequest("ChangeStream");
    // The test does not assume how many timeouts the move goes through. It advances the clock by
    // 30 s at a time, and the short real waits let the other thread get to its next one.
    while (error.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready)
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(30));
    source.Disconnect();
    server.AwaitRequest("Disconnect");  // The session has a connection of its own, and its farewell comes last.
    // The last farewell has arrived, so a CloseStream would have been recorded by now.
    EXPECT_TRUE(server.GetRequests("CloseStream").empty());
}

TEST(Connecting, ADeadFirstAddressDelaysNothing) {
    // Elsewhere the test passes without having checked anything.
    if (!IsInNetworkWithDeadAddress()) return;
    CmStandInMobileServer server(WithRecords({.host = "two-addresses"}));
    Source source(server.GetDescription());
    source.ConnectSimple(Patience);
    EXPECT_EQ(TimeAfter(source.MoveFirst(), source), 1000);
}

// Only the first record is unmasked, and the stand-in sends the mask once for each stream.
TEST(PrivacyMask, IsNotLostWithTheAnswerOfAFailedMove) {
    SmMobileOptions options = WithRecords();
    for (std::size_t i = 1; i < options.records.size(); ++i) options.records[i].mask = MakeMaskText(4, 1);
    CmStandInMobileServer server(options);
    Source source(server.GetDescription());
    std::set<std::string> provided;
    source.Connect({PropertyKeys::PrivacyMask}, provided, Patience);
    // The server carries out the move but closes the connection instead of sending the record.
    // That loses the answer and leaves the stream in doubt.
    const auto loseNext = [&] {
        server.On("GET", [](auto&, auto&, ImMobilePeer& peer) { peer.Close(); });
        EXPECT_THAT(ErrorOf([&] { source.MoveNext(); }), StartsWith("Stream 1"));
        server.On("GET", nullptr);
    };
    const auto current = [&] {
        const auto record = TakeRecord(source);
        return std::pair(TimeOf(record), record && record->GetProperty(PropertyKeys::PrivacyMask));
    };

    source.MoveFirst();
    loseNext();
    source.MoveLast();
    // On the old stream the mask would count as sent, and the record would seem to have none. A
    // new stream sends it again.
    EXPECT_EQ(current(), std::pair(4000L, true));

    // A move from the cursor continues at the current record, even if the first attempts to get back there fail.
    source.MoveFirst();
    loseNext();
    // Fails already on the way back to 1000, so the position is still lost afterwards.
    loseNext();
    // Nothing lies after 9000. The move finds no record, so that of 1000 stays current and the
    // source still has to return to it.
    EXPECT_EQ(source.MoveTo(9000, MoveToMode::TimeAfter), StatusNone);
    EXPECT_EQ(current(), std::pair(1000L, false));
    // Goes back to 1000 on the new stream and from there to 2000, whose mask now arrives.
    source.MoveNext();
    EXPECT_EQ(current(), std::pair(2000L, true));

    // The record outlives its stream, but not the connection.
    loseNext();
    // Makes the start of a new stream fail, which the move needs because the last one is in doubt.
    server.SetStreamOffer({}, 7);
    EXPECT_THAT(ErrorOf([&] { source.MoveNext(); }), StartsWith("Stream 1"));
    EXPECT_EQ(current(), std::pair(2000L, true));
    source.Disconnect();
    // Connecting starts no stream, so the refused offer does not matter here. The record is gone
    // because Disconnect has dropped it.
    source.ConnectSimple(Patience);
    EXPECT_EQ(TakeRecord(source), nullptr);
}

TEST_F(MobileSource, StatusPackageReportsTheEvents) {
    // The first response has neither picture nor events and must be passed over without ending the
    // call.
    Push({WriteMediaResponse({}), WriteMediaResponse({.time = 77, .events = 0x185})});
    const auto data = TakeLiveData(source);
    ASSERT_NE(dynamic_cast<ImOutOfBandData*>(data.get()), nullptr);
    const CmLiveStatusData status({reinterpret_cast<const char*>(data->GetDataPointer()), data->GetDataSize()});
    EXPECT_EQ(std::pair(status.GetStatusTime(), TimeOf(data)), std::pair(77L, 77L));
    std::string items;
    using S = ImLiveStatusData;
    // In 0x185 the bits 0, 2, 7 and 8 are set, and the items expected to be on are 1, 3 and 100. A
    // '-' would mean that the package does not hold the item.
    for (const auto get : {&S::GetStatusItem1, &S::GetStatusItem2, &S::GetStatusItem3, &S::GetStatusItem4,
                           &S::GetStatusItem5, &S::GetStatusItem6, &S::GetStatusItem7, &S::GetStatusItem100}) {
        bool on = false;
        items += (status.*get)(on) ? (on ? '1' : '0') : '-';
    }
    EXPECT_EQ(items, "10100001");
    // The response had no picture, so none is waiting behind the status package.
    EXPECT_EQ(TakeLiveData(source, 0), nullptr);
}

TEST_F(MobileSource, UnusablePictureDoesNotEndTheStream) {
    const auto block = NmMediaProcessing::Block(UnsupportedBlock, 0, 1, 2, 2);
    // The first payload is no packet, so the builder returns null. The second is a packet whose
    // codec makes it throw. The third is good and shows that the stream has survived both.
    Push({WriteMediaResponse({1, "junk"}), WriteMediaResponse({2, {block.begin(), block.end()}}), Picture(3, 3)});
    for (const char* const cause : {"Unable to create media data", "Codec type not supported"})
        EXPECT_THAT(ErrorOf([&] { TakeLiveData(source); }),
                    testing::AllOf(StartsWith("Stream 0: "), testing::HasSubstr(cause)));
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 3);
}

TEST_F(MobileSource, OneBreakGivesOneErrorAndStartingForgetsIt) {
    source.Disconnect();
    // A break while disconnected is forgotten by the connect, and the one after it by the move.
    source.Break();
    source.ConnectSimple(Patience);
    source.Break();
    EXPECT_EQ(TimeAfter(source.MoveFirst(), source), 1000);
    source.Break();
    source.StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 1000);
    source.Break();
    // Here the break came between two calls of a running stream. It fails one call, and the next
    // one delivers a picture again.
    EXPECT_EQ(ErrorOf([&] { TakeLiveData(source); }), "Break 0: ");
    EXPECT_NE(dynamic_cast<ImMediaData*>(TakeLiveData(source).get()), nullptr);
    // This break belongs to the handler of the old stream, which Push replaces.
    source.Break();
    Push({});
    auto error = ErrorInBackground([&] { TakeLiveData(source, -1); });
    // May come before or during the wait. The handler keeps it until it is taken, so the result is
    // the same.
    source.Break();
    EXPECT_EQ(error.get(), "Break 0: ");
    EXPECT_EQ(TakeLiveData(source, 0), nullptr);
}

TEST(LiveHandler, DropsOldPicturesAtAKeyFrameAndEndsWhenClosed) {
    using Handler = CmLiveMediaResponseHandler;
    // Holds three responses at most, but gets six without being emptied. The key frames are 10 and
    // 20, and the first picture to come out is 20, so 10 to 13 have been dropped.
    Handler handler(3);
    for (const std::int64_t time : {10, 11, 12, 13, 20, 21}) {
        // The integer division gives the key frame: 13 / 10 * 10 is 10, and 21 belongs to 20.
        const ServedPacket packet = MakeFakeVideoPacket(time, time / 10 * 10);
        auto response = std::make_unique<NmMobileServerCommunication::CmMediaResponse>();
        response->SetMediaData(CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(packet.data(), packet.size()));
        // The time doubles as sequence number, by which the test recognises the response
        // afterwards.
        response->SetHeader(NmMobileServerCommunication::SmNativePlayback{static_cast<std::uint64_t>(time)});
        handler.HandleResponse(std::move(response));
    }
    Handler::Response response;
    ASSERT_EQ(handler.WaitForResponse(response, NmThread::CmDeadline::Never()), Handler::SmWait::Received);
    EXPECT_EQ(response->GetNativePlayback()->SequenceNumber, 20u);
    handler.HandleChannelClosed(nullptr);
    // Picture 21 was handed in and never taken, yet the closed channel is reported at once, and
    // again on the next wait.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(handler.WaitForResponse(response, NmThread::CmDeadline::Never()), Handler::SmWait::Closed);
}

TEST(Joining, EndsTheSessionOnlyIfItKeepsItAlive) {
    for (const bool keepsAlive : {false, true}) {
        CmManualClock clock;
        CmStandInMobileServer server(WithRecords());
        Source source(server.GetDescription(
            Joining(server.AddSession(), keepsAlive ? "<keep_alive>Yes</keep_alive><timeout>30</timeout>" : "")));
        source.ConnectSimple(Patience);
        if (keepsAlive) {
            // The timeout is 30 s and the message is due after 20 s, which leaves 10 s to spare.
            EXPECT_EQ(clock.AdvanceToNextDeadline().GetSeconds(), 20);
            EXPECT_FALSE(server.AwaitRequest("LiveMessage").wasRefused);
        }
        EXPECT_EQ(TimeAfter(source.MoveFirst(), source), 1000);
        source.Disconnect();
        if (keepsAlive) server.AwaitRequest("Disconnect");
        // Once no connection is left, no late Disconnect can come, so the counts below are final.
        server.AwaitNoConnections();
        // The flag counts as 1 or 0: a session that someone else keeps alive must not be ended by
        // this source.
        EXPECT_EQ(server.GetRequests("Disconnect").size(), keepsAlive);
        EXPECT_TRUE(server.GetRequests("Connect").empty());
    }
}

// A secure stand-in speaks only TLS, so every request that it records came over TLS.
class Redirection : public testing::TestWithParam<bool> {
protected:
    SmMobileOptions Options() const {
        return WithRecords({.certificate = CertificateIf(GetParam()), .framing = {.closes = true}});
    }
    static void Redirect(CmStandInMobileServer& from, const CmStandInMobileServer& to, const std::string& name = {}) {
        // An address together with the code 30 sends the client to another server. `name` is the
        // host name that the client then has to give there as its origin.
        from.SetStreamOffer({{"VideoChannel0", to.GetUri()}, {"Hostname", name}}, 30);
    }
    CmStandInMobileServer a{Options()}, b{Options()}, c{Options()};
};

TEST_P(Redirection, MovesToAnotherPortWithDefaultPaths) {
    const std::uint16_t port = a.AddPort();
    // Only a port and no code 30: the source stays with its server and session, and the stream
    // moves to the other port.
    a.SetStreamOffer({{"VideoChannel0", ":" + std::to_string(port)}});
    const std::string description =
        a.GetDescription({}, "<request_uris><communication>/c</communication><media>/m</media></request_uris>");
    // In the secure run the scheme is in capitals, which must not matter.
    Source source(GetParam() ? Replace(description, "https", "HTTPS") : description);
    source.ConnectSimple(Patience);
    source.StartLiveStream(nullptr);
    EXPECT_EQ(TimeOf(TakeLiveData(source)), 1000);
    source.StopLiveStream();
    // Only the request before the move uses the configured path. The media request and CloseStream
    // come after it and use the default ones.
    EXPECT_EQ(a.AwaitRequest("RequestStream").path, "/c");
    EXPECT_EQ(a.GetRequests("RequestStream").size(), 1u);
    EXPECT_THAT(a.AwaitRequest("GET").path, StartsWith("/KelvarkMobile/Video/video-"));
    EXPECT_EQ(a.AwaitRequest("GET").port, port);
    EXPECT_EQ(a.AwaitRequest("CloseStream").path, "/KelvarkMobile/Communication");
}

TEST_P(Redirection, FollowsTwoWithATokenAndKeepsTheProperties) {
    Redirect(a, b, "first");
    Redirect(b, c);
    const std::string id = a.AddSession();
    Source source(a.GetDescription(Joining(id), "<request_uris><media>/m</media></request_uris>"));
    std::set<std::string> provided;
    source.Connect({PropertyKeys::HasMotion, "Colour"}, provided, Patience);
    // "Colour" is no known property, so it is not promised to the caller.
    EXPECT_THAT(provided, testing::ElementsAre(PropertyKeys::HasMotion));
    source.MoveLast();
    const auto record = TakeRecord(source);
    EXPECT_NE(record->GetProperty(PropertyKeys::HasMotion), nullptr);
    // Not requested, so it must be missing from the record.
    EXPECT_EQ(record->GetProperty(PropertyKeys::SequenceNumber), nullptr);
    // The first redirection gave a host name, which the source passes on. The second gave none, so
    // the host under which b was reached takes its place below.
    EXPECT_EQ(b.AwaitRequest("LogIn").userName, "first," + id);
    EXPECT_EQ(c.AwaitRequest("LogIn").userName, (GetParam() ? "localhost," : "127.0.0.1,") + id);
    // Unlike a move to another port, a new connection keeps the configured path, because
    // OpenConnection sets it again.
    EXPECT_THAT(c.AwaitRequest("GET").path, StartsWith("/m/"));
    // The log-in at b opened a session there, which has to be ended when the source goes on to c.
    b.AwaitRequest("Disconnect");
}

TEST_P(Redirection, RefusesAThirdAndStaysWithTheLastServer) {
    CmStandInMobileServer d(Options());
    Redirect(a, b);
    Redirect(b, c);
    Redirect(c, d);
    Source source(a.GetDescription(Joining(a.AddSession())));
    source.ConnectSimple(Patience);
    // Two redirections lead to c, and the one to d is the third.
    EXPECT_EQ(ErrorOf([&] { source.StartLiveStream(nullptr); }), "NotConnected 0: ");
    c.SetStreamOffer({});
    // The source is still logged in at c and has got a fresh stream there, so it works without a
    // new connect as soon as c accepts.
    EXPECT_EQ(TimeAfter(source.MoveFirst(), source), 1000);
    EXPECT_TRUE(d.GetRequests().empty());
}

TEST_P(Redirection, NeverSendsThePasswordAndFailsLikeAConnect) {
    Redirect(a, b);
    Source source(a.GetDescription());
    source.ConnectSimple(Patience);
    // This source has created its session with a password, and b does not accept the token that it
    // offers instead.
    EXPECT_EQ(ErrorOf([&] { source.MoveFirst(); }), "Authorization 1: ");
    EXPECT_TRUE(IsValidLoginToken(b.AwaitRequest("LogIn").password, ""));
    // A failed redirection leaves the source disconnected, just like a failed connect.
    EXPECT_EQ(ErrorOf([&] { source.MoveFirst(); }), "NotConnected 1: ");

    b.On("LogIn", Stall);
    // Reads the description again, so this goes to a and not to b, where the redirection had led.
    source.ConnectSimple(Patience);
    auto error = ErrorInBackground([&] { source.StartLiveStream(nullptr); });
    // The first LogIn at b was that of the refused move above.
    b.AwaitRequest("LogIn", 2);
    source.Break();
    EXPECT_EQ(error.get(), "Break 0: ");
    EXPECT_EQ(ErrorOf([&] { source.MoveFirst(); }), "NotConnected 1: ");
}
INSTANTIATE_TEST_SUITE_P(, Redirection, testing::Bool(), [](const auto& info) { return info.param ? "Tls" : "Plain"; });

TEST(Tls, BadCertificateFailsBeforeAnyRequest) {
    const std::string good = CertificateIf(true);
    // In turn: an expired certificate, one of an unknown authority, one for another name, and a
    // good one for a server that is addressed by a name it does not cover.
    const std::pair<std::string, const char*> cases[] = {
        {TrustedAuthority().Issue({.names = {"localhost"}, .daysLeft = -1}), "localhost"},
        {CmTestAuthority().Issue({.names = {"localhost"}}), "localhost"},
        {TrustedAuthority().Issue({.names = {"other"}}), "localhost"},
        {good, "127.0.0.1"}};
    for (const auto& [certificate, host] : cases) {
        const CmStandInMobileServer server({.certificate = certificate});
        Source source(Replace(server.GetDescription(), "localhost", host));
        EXPECT_EQ(ErrorOf([&] { source.ConnectSimple(Patience); }),
                  "NotConnected 0: Failed to connect: Could not connect to server!");
        // After this no request can be on its way, so the empty list below is conclusive.
        server.AwaitNoConnections();
        EXPECT_TRUE(server.GetRequests().empty());
    }
}

// The debug file is chosen once in a process, so the calls run in a new one. The stand-in echoes secrets in its errors.
TEST(SecretsDeathTest, AppearInNoErrorAndNoOutput) {
    // In this style the child process runs the test program anew instead of continuing from a
    // fork, so it starts without the threads and settings of this one.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        // Must be set before anything writes debug output, because the choice of the file is
        // final.
        setenv("OSTRAKIT_DEBUG", "/dev/stderr", 1);
        setenv("OSTRAKIT_DEBUG_DETAILS", "1", 1);
        fcntl(STDERR_FILENO, F_SETFL, O_APPEND);  // Two descriptors write to the file that captures the output.
        // Standard output goes to the same place, so that secrets printed there are found too.
        dup2(STDERR_FILENO, STDOUT_FILENO);
        const auto report = [](const std::function<void()>& call) {
            try {
                call();
            } catch (const ImToolkitError& error) {
                std::fprintf(stderr, "reported: %s\n", error.GetDescription().c_str());
            }
        };
        // The key of b differs, so the token sent after the redirection is refused and b answers
        // with an error.
        CmStandInMobileServer a, b({.sharedKey = "another"});
        report([&] { Source(Replace(a.GetDescription(), "the-password", "the-password2")).ConnectSimple(Patience); });
        // The password becomes an undefined XML entity, so parsing fails at the very text that
        // must not be quoted.
        report([&] { Source(Replace(a.GetDescription(), "the-password", "&the-password;")).ConnectSimple(Patience); });
        Source source(a.GetDescription(Joining(a.AddSession())));
        source.ConnectSimple(Patience);
        a.SetStreamOffer({}, 7);
        report([&] { source.MoveFirst(); });
        a.SetStreamOffer({{"VideoChannel0", b.GetUri()}}, 30);
        report([&] { source.StartLiveStream(nullptr); });
        // _exit does not flush the buffers of stdio, so it has to happen here.
        std::fflush(nullptr);
    };
    const auto hasNo = [](const char* pattern) { return testing::Not(testing::ContainsRegex(pattern)); };
    // The farewells are awaited so that their output is checked as well. Finding "connecting to"
    // and four reports proves that output was captured at all; otherwise the absence of secrets
    // would mean nothing. The last pattern matches ids in the form of a GUID.
    EXPECT_EXIT((run(), NmMobileServerCommunication::AwaitFarewells(), _exit(0)), testing::ExitedWithCode(0),
                testing::AllOf(testing::HasSubstr("connecting to"), testing::ContainsRegex("(reported: .*){4}"),
                               hasNo("the-(user|password|shared-key)"), hasNo("[0-9a-fA-F]{8}-[0-9a-fA-F]{4}")));
}

}  // namespace
}  // namespace NmToolkit
