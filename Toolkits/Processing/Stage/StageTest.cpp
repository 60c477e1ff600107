/*
 * Drives whole stage chains and the record cache against a scripted camera, then compares results,
 * errors and the number of calls that reach the camera. CmTestChain builds a chain from a short
 * XML text in which each "@" puts in one source of that camera. The chain tests connect, start
 * live mode and pull, so they pass through the same states as a host does. The cache tests share a
 * fixture of ten records and count GetData calls, which tells a kept record from one that is read
 * again.
 */
#include <gtest/gtest.h>

#include <random>
#include <utility>

#include "Testing/Errors.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Processing/Stage/Cache.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;
using CmNames = std::set<std::string>;

struct SmBrokenChain {
    const char* name;
    const char* stages;
};
class CmBrokenChain : public testing::TestWithParam<SmBrokenChain> {};

// A broken description must not make the constructor throw, and Break and UpdateConfiguration must
// be accepted before a Connect. The inner block destroys the chain first, so the count at the end
// shows whether toolkits that were built before the failure have been released.
TEST_P(CmBrokenChain, IsCreatedAndFailsAtConnect) {
    CmSourceScript camera;
    {
        CmTestChain chain(camera, GetParam().stages);
        chain->Break();
        chain->UpdateConfiguration("key", "value");
        EXPECT_EQ(CodeOf<ImConfigurationError>([&] { chain.Connect(); }), ImConfigurationError::Invalid);
        EXPECT_EQ(CodeOf<ImNotConnectedError>([&] { chain.Get(); }), ImNotConnectedError::NotConnected);
    }
    EXPECT_EQ(camera.CountToolkits(), 0);
}
// UnknownSecondChild has a usable first source, so it shows that one bad child makes the whole
// chain unusable.
INSTANTIATE_TEST_SUITE_P(
    , CmBrokenChain,
    testing::Values(SmBrokenChain{"Empty", ""}, SmBrokenChain{"NotXml", "<"}, SmBrokenChain{"TwoElements", "@@"},
                    SmBrokenChain{"NamesAreCaseSensitive", "<Video_Decoder>@</Video_Decoder>"},
                    SmBrokenChain{"NoSource", "<image_resize><video_decoder/></image_resize>"},
                    SmBrokenChain{"UnknownSecondChild", "<video_decoder>@<unknown/></video_decoder>"},
                    SmBrokenChain{"UnknownToolkit", "<toolkit type='source'><provider>none</provider></toolkit>"}),
    NameOfRow);

TEST(Stage, TellsWhatIsWrongWithTheChain) {
    CmSourceScript camera;
    const std::pair<const char*, const char*> cases[] = {
        {"<image_resize><video_decodr>@</video_decodr></image_resize>", "'video_decodr'"},
        {"<image_resize><video_decoder/></image_resize>", "'video_decoder' has no source"},
        {"@@", "exactly one element"}};
    for (const auto& [stages, reason] : cases) {
        CmTestChain chain(camera, stages);
        try {
            chain.Connect();
            // Unlike FAIL, this lets the remaining rows run.
            ADD_FAILURE() << stages;
        } catch (const ImConfigurationError& error) {
            EXPECT_NE(error.GetDescription().find(reason), std::string::npos) << error.GetDescription();
        }
    }
}

TEST(Stage, PromisesTheKnownNamesUnlessItOnlyWrapsAToolkit) {
    const CmNames requested{PropertyKeys::NextBeginTime, PropertyKeys::PrivacyMask, "Other"};
    CmSourceScript camera;
    // Without a stage, the promise is the one that the source makes, here without PrivacyMask.
    EXPECT_EQ(CmTestChain(camera, "@").Connect(requested).provided, CmNames{PropertyKeys::NextBeginTime});
    CmTestChain chain(camera, "<video_decoder>@@</video_decoder>");
    // With a stage, the promise is made of the requested names that a stage knows, so "Other"
    // drops out.
    EXPECT_EQ(chain.Connect(requested).provided, (CmNames{PropertyKeys::NextBeginTime, PropertyKeys::PrivacyMask}));
    EXPECT_TRUE(camera.GetRequestedProperties().contains(PropertyKeys::LivePreamble));
    EXPECT_EQ(camera.CountToolkits(), 2);

    chain.provided.clear();
    EXPECT_TRUE(chain.Connect(requested).provided.empty());
    // A second Connect leaves the list as it was, so it stays empty after the clear. The three
    // calls are one for the bare source and two for the decoder's first source, which leaves none
    // for its second.
    EXPECT_EQ(camera.CountCalls(SmCall::Connect), 3);
}

TEST(Stage, ChecksTheMode) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({"set_property"}));
    EXPECT_EQ(CodeOf<ImNotConnectedError>([&] { chain.live->StartLiveStream({}); }), ImNotConnectedError::NotConnected);
    chain.Connect();
    EXPECT_EQ(CodeOf<ImInvalidOperationError>([&] { chain.Pull(); }), ImInvalidOperationError::InPlaybackMode);
    chain->Break();
    // A waiting break is reported before the wrong mode, and reporting it uses it up.
    EXPECT_THROW(chain.Pull(), ImBreakError);
    chain.Start();
    EXPECT_EQ(CodeOf<ImInvalidOperationError>([&] { chain->MoveLast(); }), ImInvalidOperationError::InLiveMode);
    EXPECT_EQ(CodeOf<ImInvalidOperationError>([&] { chain.Get(); }), ImInvalidOperationError::InLiveMode);
    chain->Disconnect();
    EXPECT_EQ(CodeOf<ImNotConnectedError>([&] { chain.Pull(); }), ImNotConnectedError::NotConnected);
    // Disconnect has also ended live mode, otherwise this would throw InLiveMode.
    EXPECT_EQ(chain.Connect()->MoveFirst(), StatusNone);
}

TEST(Stage, RetriesABreakThatWasNotAskedOfIt) {
    CmSourceScript camera;
    camera.PushLive(MakeEvent());
    // The source reports one break although nobody has called Break on the chain, so the stage
    // must ask again and deliver the event.
    camera.Fail(SmCall::GetLiveData, {.times = 1}, std::make_exception_ptr(CmBreakError<ImBreakError::Requested>()));
    CmTestChain chain(camera, Nest({"image_resize"}));
    EXPECT_NE(chain.Start().Pull(), nullptr);
    chain->Break();
    EXPECT_THROW(chain.Pull(-1), ImBreakError);
    // The exception has used up the break, so this call finds no item instead of throwing again.
    EXPECT_EQ(chain.Pull(), nullptr);
}

TEST(Stage, TellsWhyItRefusesAnItem) {
    CmSourceScript camera;
    camera.PushLive(MakeMetadataPacket("a", 1000));
    CmTestChain chain(camera, Nest({"image_resize"}));
    chain.Start();
    try {
        chain.Pull();
        FAIL();
    } catch (const ImInvalidOperationError& error) {
        EXPECT_NE(error.GetDetails().find("video decoder"), std::string::npos) << error.GetDetails();
    }
}

TEST(Stage, TakesUpdatesAndKeepsItsOperationIfOneIsRefused) {
    CmSourceScript camera;
    // The fraction is dropped, so 20.9 gives 20. The height "10px" is unreadable and gives the
    // default, 480.
    CmTestChain chain(camera, Nest({"image_resize width='20.9' width_update_key='w' height='10px'"}));
    const auto size = [&] {
        camera.PushLive(MakeWhiteImageItem(8, 8));
        const CmItem item = chain.Pull();
        return std::to_string(AsImage(*item).GetWidth()) + "x" + std::to_string(AsImage(*item).GetHeight());
    };
    chain.Start();
    EXPECT_EQ(size(), "20x480");
    chain->UpdateConfigurationList({{"other", "1"}, {"w", "30"}});
    EXPECT_EQ(size(), "30x480");
    // ToCount turns the first three into its largest value, which is out of range for a width.
    // Zero is refused as it is.
    for (const char* hostile : {"-1", "nan", "1e300", "0"}) {
        EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { chain->UpdateConfiguration("w", hostile); }),
                  ImInvalidArgumentError::InvalidValue);
        EXPECT_EQ(size(), "30x480");
    }
    EXPECT_EQ(camera.GetConfigurationUpdates().size(), 2u) << "the source gets no update that a stage refuses";
    chain->Disconnect();
    chain.Connect();
    chain.Start();
    EXPECT_EQ(size(), "30x480") << "after a reconnection";
}

TEST(Stage, NamesTheSettingThatItRefuses) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({"text_overlay overlay_update_key='text'",
                                    "image_resize width_update_key='w' height_update_key='h'"}));
    chain.Connect();
    try {
        // Only the third value is bad, so the error must pick it out of the list and name its key,
        // its value, the stage and the attribute that is bound to the key.
        chain->UpdateConfigurationList({{"text", "a"}, {"w", "30"}, {"h", "0"}});
        FAIL();
    } catch (const ImInvalidArgumentError& error) {
        EXPECT_EQ(error.GetArguments(), (std::vector<std::string>{"h", "0"}));
        EXPECT_NE(error.GetDetails().find("'image_resize'"), std::string::npos) << error.GetDetails();
        EXPECT_NE(error.GetDetails().find("'height'"), std::string::npos) << error.GetDetails();
    }
}

// The width is found to be bad when the settings are read, after the source has been connected.
// The stage must then disconnect the source itself.
TEST(Stage, LeavesNoConnectionBehindIfItsSettingsAreRefused) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({"image_resize width='0'"}));
    EXPECT_THROW(chain.Connect(), std::exception);
    EXPECT_EQ(camera.CountCalls(SmCall::Disconnect), 1);
}

class CmCacheTest : public testing::Test {
protected:
    CmCacheTest() {
        // The records begin at 1000, 1100 and so on up to 1900, and the second packet of each
        // begins 41 later.
        for (std::int64_t begin = 1000; begin < 2000; begin += 100)
            camera.AddRecord({MakeMetadataPacket("a", begin), MakeMetadataPacket("b", begin + 41)});
        cache.ConnectSimple(0);
    }
    // The result -1 means no data. It cannot be mistaken for a record, since those begin at 1000.
    static std::int64_t TimeAt(ImPlaybackSourceToolkit& playback) {
        ImData* data = nullptr;
        return playback.GetData(data) == StatusSuccess ? CmItem(data)->GetBeginTimeStamp() : -1;
    }

    // The order of these members matters. The cache refers to the source, so it must be built
    // after it and destroyed before it.
    CmSourceScript camera;
    const std::unique_ptr<ImSourceToolkit> source = camera.CreateSource();
    CmCache cache{dynamic_cast<ImPlaybackSourceToolkit&>(*source)};
};

// Makes the same random moves on the cache and on a second source of the same camera. The fixed
// seed makes a failure come back at the same step.
TEST_F(CmCacheTest, AnswersRandomMovesLikeItsSource) {
    const auto plainSource = camera.CreateSource();
    auto& plain = dynamic_cast<ImPlaybackSourceToolkit&>(*plainSource);
    plain.ConnectSimple(0);
    camera.SetSequenceGap(100);
    camera.RemoveRecord(1400);
    std::mt19937 random(1);
    std::int64_t time = 1000;
    for (int step = 0; step < 5000; ++step) {
        // The offsets aim at the edges of packets and at the middle between them. From a record at
        // 1200, 70 leads to 1270, which is nearer to the packet at 1241 than to the record at
        // 1300, and 71 leads to 1271, which is nearer to 1300.
        const std::int64_t offsets[] = {-101, -100, -59, -1, 0, 1, 20, 41, 42, 70, 71, 100};
        SmMove move{SmMove::SmKind::To, time + offsets[random() % 12], static_cast<MoveToMode>(random() % 5)};
        if (random() % 3 == 0) move.kind = static_cast<SmMove::SmKind>(random() % 6);
        ASSERT_EQ(move.ApplyTo(cache), move.ApplyTo(plain)) << step;
        // A Read at another time must not shift the position, which the comparison below checks.
        if (random() % 4 == 0) cache.Read(time + offsets[random() % 12], static_cast<MoveToMode>(random() % 5));
        if (random() % 20 == 0) cache.UpdateConfiguration("key", "value");
        ASSERT_EQ(TimeAt(cache), TimeAt(plain)) << step;
        // Without data TimeAt gives -1, and the limit brings the next targets back to the records.
        time = std::max<std::int64_t>(TimeAt(plain), 1000);
    }
}

TEST_F(CmCacheTest, KeepsThreeRecordsUntilAnUpdate) {
    cache.MoveTo(1200, MoveToMode::TimeOrBefore);
    for (int i = 0; i < 3; ++i) cache.MoveNext();
    for (int i = 0; i < 2; ++i) cache.MovePrevious();
    EXPECT_EQ(TimeAt(cache), 1300);
    // The four reads are 1200, 1300, 1400 and 1500. Both steps back were answered from kept
    // records.
    EXPECT_EQ(camera.CountCalls(SmCall::GetData), 4);
    cache.MovePrevious();
    // The kept records were 1300, 1400 and 1500, so 1200 has to be read again.
    EXPECT_EQ(camera.CountCalls(SmCall::GetData), 5);
    cache.UpdateConfiguration("key", "value");
    EXPECT_EQ(TimeAt(cache), 1200);
    // The update discards the kept records but not the position, so the same record costs a sixth
    // read.
    EXPECT_EQ(camera.CountCalls(SmCall::GetData), 6);

    camera.Fail(SmCall::GetData);
    EXPECT_THROW(cache.MoveLast(), ImStreamError);
    // A move that fails leaves the position where it was.
    EXPECT_EQ(TimeAt(cache), 1200);
}

TEST_F(CmCacheTest, KeepsThreeRecordsOnTheWayBack) {
    cache.MoveTo(1500, MoveToMode::TimeOrBefore);
    for (int i = 0; i < 4; ++i) cache.MovePrevious();
    // The position is 1100 now, and the kept records are 1100, 1200 and 1300.
    const auto reads = camera.CountCalls(SmCall::GetData);
    for (int i = 0; i < 2; ++i) cache.MoveNext();
    EXPECT_EQ(TimeAt(cache), 1300);
    EXPECT_EQ(camera.CountCalls(SmCall::GetData), reads);
    cache.MoveNext();
    // The record at 1400 was dropped on the way back.
    EXPECT_EQ(camera.CountCalls(SmCall::GetData), reads + 1);
}

}  // namespace
