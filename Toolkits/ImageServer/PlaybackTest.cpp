#include <limits>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Testing/Clips.h"
#include "Testing/Network.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/ImageServer/SourceForTests.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using testing::StartsWith;
using Playback = CmSourceTest;

// GetCaseName uses these values as indexes, so its list of routes must keep the same order.
enum class SmRoute { Direct, SingleBytes, Cached };

// Connects a player to a device with one kind of media over one route, so the tests need not know
// which route they use. The expected times show records at 1000, 2000, 3000 and 4000, with
// sequences that begin at 1000, 3000 and 4000.
class Moves : public testing::TestWithParam<std::tuple<SmServedMedia, SmRoute>> {
protected:
    Moves() {
        const std::string device = server.AddDevice(MakeDevice(std::get<SmServedMedia>(GetParam())));
        // With pieces of one byte, no header or body arrives whole, so the source has to put each
        // message together itself.
        if (std::get<SmRoute>(GetParam()) == SmRoute::SingleBytes)
            relay.emplace(server.GetPort(), SmRelayRules{.pieceSize = 1}, SmRelayRules{.pieceSize = 1});
        source.emplace(server.GetDescription(device, {}, relay ? relay->GetPort() : server.GetPort()));
        if (std::get<SmRoute>(GetParam()) == SmRoute::Cached) cache.emplace(&*source);
        Player().ConnectSimple(Patience);
    }
    // The cache wraps the source, so moves must go through it where it exists. Otherwise the route
    // would not be tested.
    ImPlaybackSourceToolkit& Player() { return cache ? static_cast<ImPlaybackSourceToolkit&>(*cache) : *source; }
    // Yields the begin time of the record reached, or -1 if the move found none.
    std::int64_t Go(std::uint32_t (ImPlaybackSourceToolkit::*move)()) {
        return TimeAfter((Player().*move)(), Player());
    }

    // The order matters: members are destroyed from last to first, so the cache goes before the
    // source it points to, and the source before its relay and server.
    CmStandInImageServer server;
    std::optional<CmRelay> relay;
    std::optional<Source> source;
    std::optional<CmPlaybackCache> cache;
};

TEST_P(Moves, StepThroughTheRecordsInBothDirections) {
    using P = ImPlaybackSourceToolkit;
    if (cache) cache->SetPlaybackRate(1);
    EXPECT_EQ(Go(&P::MoveFirst), 1000);
    // The fourth step finds nothing after 4000. The next line checks that the cursor is still on
    // that record.
    for (const std::int64_t time : {2000, 3000, 4000, -1}) EXPECT_EQ(Go(&P::MoveNext), time);
    EXPECT_EQ(TimeOf(TakeRecord(Player())), 4000);
    if (cache) cache->SetPlaybackRate(-1);
    for (const std::int64_t time : {3000, 2000, 1000, -1}) EXPECT_EQ(Go(&P::MovePrevious), time);
    // The failed step back left the cursor at 1000. The next sequence begins at 3000, as 2000
    // belongs to the first one.
    for (const std::int64_t time : {3000, 4000, -1}) EXPECT_EQ(Go(&P::MoveNextSequence), time);
    EXPECT_EQ(Go(&P::MoveLast), 4000);
    for (const std::int64_t time : {3000, 1000, -1}) EXPECT_EQ(Go(&P::MovePreviousSequence), time);
}

// Searches for ten times in five modes. Each search names its time, so its result does not depend
// on the record that the search before it reached.
TEST_P(Moves, MoveToFindsTheRecordOfEachMode) {
    constexpr std::int64_t None = NoData;
    // In "AtAnEnd" the record at 2000 still covers 2200, so ends are inclusive. "HalfwayBetween"
    // is 400 from that end and from 3000, and the tie stays with 2000. In "AfterFirst", the mode
    // "before" finds nothing, because the first record has no earlier neighbor.
    const struct {
        const char* name;
        std::int64_t time;
        std::int64_t expected[5];  // nearest, before, at or before, after, at or after
    } cases[] = {
        {"BeforeAll", 500, {1000, None, None, 1000, 1000}},
        {"InsideFirst", 1100, {1000, None, 1000, 2000, 1000}},
        {"AfterFirst", 1300, {1000, None, 1000, 2000, 2000}},
        {"AtABegin", 2000, {2000, 1000, 2000, 3000, 2000}},
        {"AtAnEnd", 2200, {2000, 1000, 2000, 3000, 2000}},
        {"HalfwayBetween", 2600, {2000, 2000, 2000, 3000, 3000}},
        {"NearerToTheNext", 2601, {3000, 2000, 2000, 3000, 3000}},
        {"InsideLast", 4100, {4000, 3000, 4000, None, 4000}},
        {"InsideTheLastPacket", 4180, {4000, 3000, 4000, None, 4000}},
        {"AfterAll", 9000, {4000, 4000, 4000, None, None}},
    };
    const bool isAudio = std::get<SmServedMedia>(GetParam()) == SmServedMedia::Audio;
    // The rate matters to the cache alone. On the other routes the second round repeats the
    // searches from another starting record.
    for (const double rate : {1, -1}) {
        if (cache) cache->SetPlaybackRate(rate);
        for (const auto& c : cases) {
            // The cache takes the start of the last packet for the end of an audio record, so its boundaries differ.
            if (cache && isAudio && (c.time == 2200 || c.time == 2600 || c.time == 2601 || c.time == 4180)) continue;
            // The numbers are cast to MoveToMode, so the columns of `expected` must follow the
            // order of its values.
            for (std::uint32_t mode = 0; mode < 5; ++mode) {
                // Unlike the source, the cache finds the first record here once it holds that record.
                if (cache && c.time == 1300 && MoveToMode{mode} == MoveToMode::TimeBefore) continue;
                EXPECT_EQ(TimeAfter(Player().MoveTo(c.time, MoveToMode{mode}), Player()), c.expected[mode])
                    << c.name << " in mode " << mode;
            }
        }
    }
}

// Builds names such as "AudioInSingleBytes". The media list is indexed by the enumeration's value,
// and GoogleTest requires the names to be unique.
std::string GetCaseName(const testing::TestParamInfo<Moves::ParamType>& info) {
    const char* media[] = {"Video", "Audio", "Metadata"};
    const char* routes[] = {"", "InSingleBytes", "BehindTheCache"};
    return std::string(media[static_cast<int>(std::get<0>(info.param))]) +
           routes[static_cast<int>(std::get<1>(info.param))];
}
INSTANTIATE_TEST_SUITE_P(, Moves,
                         testing::Combine(testing::Values(SmServedMedia::Video, SmServedMedia::Audio,
                                                          SmServedMedia::Metadata),
                                          testing::Values(SmRoute::Direct, SmRoute::SingleBytes, SmRoute::Cached)),
                         GetCaseName);

// A device without records gives StatusNone for moves to either end and for a search. Once 1000 is
// added, MoveNext finds it without a cursor. The second MoveNext gets 1000 back, equal to the
// cursor, and reports nothing until 2000 is added.
TEST_F(Playback, FindsNothingUntilSomethingIsRecorded) {
    const std::string empty = server.AddDevice({.id = "ffffffff-4455-6677-8899-aabbccddeeff"});
    source.emplace(server.GetDescription(empty));
    source->ConnectSimple(Patience);
    EXPECT_EQ(source->MoveFirst(), StatusNone);
    EXPECT_EQ(source->MoveLast(), StatusNone);
    EXPECT_EQ(source->MoveTo(5, MoveToMode::Time), StatusNone);
    for (const std::int64_t time : {1000, 2000}) {
        server.AddRecord(empty, {.time = time, .packets = {MakeFakeVideoPacket(time, time)}});
        EXPECT_EQ(TimeAfter(source->MoveNext(), *source), time);
        EXPECT_EQ(source->MoveNext(), StatusNone);
    }
}

// The restriction leaves only the records at 2000 and 3000.
TEST_F(Playback, AMoveToThatFindsNothingRestoresTheServersCursor) {
    Connect(
        "<timerestriction><starttime>1970-01-01T00:00:02Z</starttime><endtime>1970-01-01T00:00:03Z</endtime></timerestriction>");
    EXPECT_EQ(TimeAfter(source->MoveFirst(), *source), 2000);
    // The "goto" at 4000 is answered with 3000, whose data ends before that time, so the move
    // gives up. The last request must then be the one that puts the server back to 2000.
    EXPECT_EQ(source->MoveTo(4000, MoveToMode::TimeOrAfter), StatusNone);
    EXPECT_EQ(server.GetRequests().back().Find("time"), "2000");
    EXPECT_EQ(TimeOf(TakeRecord(*source)), 2000);
    // No mode has the value 7, so ChooseRecord keeps what the "goto" found.
    EXPECT_EQ(TimeAfter(source->MoveTo(4000, MoveToMode{7}), *source), 3000);
}

// Two kinds of answer are told apart: one that is understood but has no packets, and one that
// cannot be read and leaves no response at all.
TEST_F(Playback, AnOddAnswerFailsOnlyItsOwnMove) {
    // Writes the headers by hand, so that they can be malformed.
    const auto image = [](const std::string& id, const std::string& headers) {
        return "ImageResponse\r\nRequestId: " + id + "\r\n" + headers + "\r\n\r\n";
    };
    const std::string empty = "Stream 1: Could not move next: Move response contained an empty media data packet!";
    const std::string ignored = "Stream 0: Move operation returned empty response!";
    const struct {
        const char* name;
        std::function<std::string(const std::string& id)> answer;
        std::string error;
    } cases[] = {
        {"MethodResponse", [](auto& id) { return WriteMethodResponse(id, "next"); }, empty},
        {"EmptyBody", [](auto& id) { return WriteImageResponse({.requestId = id, .current = 5}); }, empty},
        {"BadHeader", [&](auto& id) { return image(id, "Content-type: a/b"); }, ignored},
        {"BadBody",
         [&](auto& id) { return image(id, "Content-type: image/jpeg\r\nContent-length: 1") + "12345\r\n\r\n"; },
         ignored},
    };
    Connect();
    // Puts the cursor on 1000, the record that each failed step below must leave in place.
    source->MoveFirst();
    for (const auto& c : cases) {
        On("next", [write = c.answer](const Request& request, const std::string&, Peer& peer) {
            peer.Send(write(request.id));
        });
        EXPECT_EQ(ErrorOf([&] { source->MoveNext(); }), c.error) << c.name;
        EXPECT_EQ(TimeOf(TakeRecord(*source)), 1000) << c.name;
    }
    // Sends a method response ahead of the real answer to the same request. The move must not end
    // with it but return the record that follows.
    On("goto", [](const Request& request, const std::string& answer, Peer& peer) {
        peer.Send(WriteMethodResponse(request.id, "goto", "<goto>ok</goto>") + answer);
    });
    EXPECT_EQ(TimeAfter(source->MoveTo(3000, MoveToMode::Time), *source), 3000);
}

// The moves themselves succeed, since a record's packets are examined only when its data is built.
TEST_F(Playback, ARecordThatCannotBeBuiltFails) {
    constexpr std::uint32_t unsupportedBlock = 2;  // MPEG-1, which cannot be split into pictures.
    server.AddRecord(device, {.time = 5000, .packets = {NmMediaProcessing::Block(unsupportedBlock, 0, 5000, 5080, 2)}});
    Connect();
    ASSERT_EQ(source->MoveLast(), StatusSuccess);
    // The first round fails while building and the second because the earlier attempt left no
    // data. Both must report GetData's failure.
    for (int i = 0; i < 2; ++i)
        EXPECT_THAT(ErrorOf([&] { TakeRecord(*source); }), StartsWith("Stream 0: GetData failed: "));
    // The time 6000 is past the last record's begin, so MoveTo has to build the data to learn
    // where it ends, and fails there.
    EXPECT_THAT(ErrorOf([&] { source->MoveTo(6000, MoveToMode::Time); }), StartsWith("Stream 0: MoveTo failed: "));
}

TEST_F(Playback, MissingAndExtremeNeighborTimesAreHarmless) {
    using Limits = std::numeric_limits<std::int64_t>;
    // Replaces the answer to "goto" by an audio record at 1000 with the given neighbor times,
    // whatever time was asked for.
    const auto answerWith = [&](std::int64_t previous, std::int64_t next) {
        On("goto", [=](const Request& request, const std::string&, Peer& peer) {
            peer.Send(WriteImageResponse({request.id, previous, 1000, next, {}, {MakeFakeAudioPacket(1000, 50)}}));
        });
    };
    source.emplace(server.GetDescription(
        server.AddDevice({.id = "ffffffff-4455-6677-8899-aabbccddeeff", .media = SmServedMedia::Audio})));
    std::set<std::string> provided;
    source->Connect({PropertyKeys::NextBeginTime, PropertyKeys::PreviousBeginTime}, provided, Patience);
    // Neither 0 nor -1 names a neighbor, so the two properties checked below must be absent.
    answerWith(0, -1);
    ASSERT_EQ(source->MoveFirst(), StatusSuccess);
    EXPECT_EQ(server.GetRequests().back().Find("time"), "-11644473600000");
    EXPECT_EQ(TakeRecord(*source)->GetProperty(PropertyKeys::NextBeginTime), nullptr);
    EXPECT_EQ(TakeRecord(*source)->GetProperty(PropertyKeys::PreviousBeginTime), nullptr);
    // With no next record, the audio "goto" asks for the cursor's own time, 1000, and gets the
    // same record back.
    EXPECT_EQ(source->MoveNext(), StatusNone);
    EXPECT_EQ(server.GetRequests().back().Find("time"), "1000");

    // These two times are 2^64 - 1 apart, more than a signed 64-bit difference can hold.
    answerWith(Limits::min(), Limits::max());
    ASSERT_EQ(source->MoveTo(Limits::min(), MoveToMode::Time), StatusSuccess);
    EXPECT_EQ(server.GetRequests().back().Find("time"), std::to_string(Limits::min())) << "It must not go to the next.";

    answerWith(5000, 2000);  // The camera's clock was set back before this record.
    // The earlier of 5000 and 1000 counts as the lower bound, so 1020 is not taken for a time
    // before the first record.
    EXPECT_EQ(source->MoveTo(1020, MoveToMode::TimeOrBefore), StatusSuccess);
    On("previous", [](const Request& request, const std::string&, Peer& peer) {
        peer.Send(WriteImageResponse({request.id, 0, 5000, 1000, {}, {MakeFakeAudioPacket(5000, 50)}}));
    });
    // The previous time, 5000, is later than the cursor's 1000, so the audio device must get
    // "previous" and not a "goto".
    EXPECT_EQ(TimeAfter(source->MovePrevious(), *source), 5000) << "A search would find another record there.";
    On("next", [](const Request& request, const std::string&, Peer& peer) {
        peer.Send(WriteImageResponse({request.id, 5000, 1000, 2000, {}, {MakeFakeAudioPacket(1000, 50)}}));
    });
    // The same in the other direction: the next record begins at 1000, earlier than the cursor's
    // 5000, so "next" is sent.
    EXPECT_EQ(TimeAfter(source->MoveNext(), *source), 1000);
}

// Covers a signed block of three pictures and a JPEG without any packet header, both of which the
// factory has to turn into media data.
TEST_F(Playback, SplitsVideoBlocksAndWrapsBareJpegs) {
    const CmClip group = MakeVideoClip({.pictures = 3, .beginTime = 5000});
    std::vector<CmMediaDataFactory::ByteRange> pictures;
    for (const SmClipPacket& packet : group) pictures.emplace_back(packet.bytes.data(), packet.bytes.size());
    const auto joined = JoinVideoPackets(pictures, NmTimeStamp::CmTimeStamp(5000));
    ASSERT_NE(joined, nullptr);
    const ServedPacket block(joined->GetData(), joined->GetData() + joined->GetLength());
    // Joins only the payload, which leaves the JPEG without the header that would carry its time.
    const std::string jpeg =
        JoinPayloads(MakeVideoClip({.codec = NmMediaProcessing::SmVideoCodec::JPEG, .pictures = 1}));
    server.AddRecord(device, {.time = 5000, .packets = {block}, .signatures = "SIG"});
    server.AddRecord(device, {.time = 6000, .packets = {ServedPacket(jpeg.begin(), jpeg.end())}});
    source.emplace(server.GetDescription(device));
    std::set<std::string> provided;
    // Without this wanted property, the original block would not be kept beside the split
    // pictures, even though the record has a signature.
    source->Connect({PropertyKeys::RecordedSignatures}, provided, Patience);

    ASSERT_EQ(source->MoveTo(5080, MoveToMode::TimeOrAfter), StatusSuccess);
    const auto record = TakeRecord(*source);
    EXPECT_EQ(TimeOf(record), 5000) << "The block covers the time of its last picture.";
    EXPECT_EQ(dynamic_cast<ImMediaDataVector&>(*record).GetMediaDataVector().size(), 3u);
    const ImProperty* original = record->GetProperty(PropertyKeys::OriginalDataForSigning);
    ASSERT_NE(original, nullptr);
    EXPECT_EQ(ServedPacket(original->GetData(), original->GetData() + original->GetSize()), block);

    const auto getBody = [](const ImMediaData& data) {
        return std::string(data.GetMediaBodyPointer(), data.GetMediaBodyPointer() + data.GetMediaBodySize());
    };
    // The block's last picture is at 5080, so 5081 is just past its end and the search goes on to
    // 6000.
    EXPECT_EQ(TimeAfter(source->MoveTo(5081, MoveToMode::TimeOrAfter), *source), 6000);
    EXPECT_EQ(getBody(*dynamic_cast<ImMediaDataVector&>(*TakeRecord(*source)).GetMediaDataVector().at(0)), jpeg);
    source->StartLiveStream(nullptr);
    std::unique_ptr<ImData> live;
    // Takes live data until the JPEG's time turns up. A null result ends the test instead of
    // looping on.
    do ASSERT_NE(live = TakeLiveData(*source), nullptr);
    while (TimeOf(live) != 6000);
    EXPECT_EQ(getBody(dynamic_cast<ImMediaData&>(*live)), jpeg);
}

TEST_F(Playback, BreakEndsAMoveUnderWay) {
    Connect();
    source->Break();
    EXPECT_EQ(TimeAfter(source->MoveFirst(), *source), 1000) << "An earlier break is ignored.";
    // Holds back the answer to "end" until the server is resumed, so the move is sure to be
    // waiting when the break comes.
    On("end", AnswerAfterResume);
    auto error = ErrorInBackground([&] { source->MoveLast(); });
    // A break before the request was sent could be cleared at the start of the move and would then
    // have no effect.
    server.WaitForRequest("end");
    source->Break();
    EXPECT_EQ(error.get(), "Break 0: ");
    EXPECT_EQ(TimeOf(TakeRecord(*source)), 1000);
    // The late answer to "end" arrives now. The next move must not take it for its own, or it
    // would land on the last record instead of 2000.
    server.Resume();
    EXPECT_EQ(TimeAfter(source->MoveNext(), *source), 2000);
}

}  // namespace
}  // namespace NmToolkit
