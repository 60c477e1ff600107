// What holds for every stage, whatever its source does.
#include <gtest/gtest.h>

#include <future>

#include "Testing/HeapUse.h"
#include "Testing/ManualClock.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;
using NmTimeStamp::CmTimeSpan;

// "synthetic_live" is tested by itself, because it does not use its source's live stream.
const char* const StageNames[] = {"image_resize",
                                  "image_boxed_resize",
                                  "image_filled_resize",
                                  "text_overlay",
                                  "time_stamp_overlay",
                                  "image_color_format_convert",
                                  "image_crop",
                                  "jpeg_encoder",
                                  "apply_privacy_mask",
                                  "audio_decoder",
                                  "set_property",
                                  "set_onvif_properties",
                                  "ptz_immer_vision",
                                  "median_filter",
                                  "wiener_filter",
                                  "video_decoder",
                                  "key_frames_only_video_decoder",
                                  "conditional_video_decoder",
                                  "conditional_audio_decoder",
                                  "stream_motion_detection",
                                  "stream_motion_overlay",
                                  "video_subsampler",
                                  "skip_to_catch_up"};

// Runs each test below once for each name in StageNames, with that stage alone over the source and
// with its default settings. A stage added to that list gets all of these tests.
class CmEveryStage : public testing::TestWithParam<const char*> {
protected:
    const std::string stages = Nest({GetParam()});
};

TEST_P(CmEveryStage, EndsAWaitOnBreakAndGoesOnAfterwards) {
    CmSourceScript camera;
    CmTestChain chain(camera, stages);
    chain.Start();
    auto waiting = std::async(std::launch::async, [&] { return chain.Pull(-5); });
    // Break must come when the pull has already reached the source, or the test would not
    // interrupt a wait.
    camera.AwaitCalls(SmCall::GetLiveData, 1);
    chain->Break();
    EXPECT_THROW(waiting.get(), ImBreakError);
    // The break ends one wait only, so the next pull has to deliver again.
    camera.PushLive(MakeEvent());
    EXPECT_NE(chain.Pull(-1), nullptr);
}

TEST_P(CmEveryStage, KeepsItsTimeoutOverASourceThatIsSlowOrSilent) {
    CmManualClock clock;
    CmSourceScript camera;
    // Each call takes 30 ms. The packets depend on a key frame that never comes, so the decoders drop them.
    camera.OnCall([&](SmCall call) {
        if (call == SmCall::GetLiveData) clock.Advance(CmTimeSpan::FromMilliseconds(30));
    });
    const std::uint8_t payload[] = {0, 0, 1, 0x41, 0x9A};
    for (int i = 1; i < 20; ++i)
        camera.PushLive(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, payload, TimeOf(i), TimeOf(0)));
    CmTestChain chain(camera, stages);
    try {
        chain.Start().Pull(100);
    } catch (const ImInvalidOperationError&) {  // The picture stages refuse coded video.
    }
    // After three calls 90 ms have passed and a fourth may still begin. It ends at 120 ms, past
    // the timeout of 100. A stage that started the timeout afresh for each dropped packet would go
    // through all 19.
    EXPECT_LE(camera.CountCalls(SmCall::GetLiveData), 4);

    CmSourceScript silent;
    CmTestChain waiter(silent, stages);
    waiter.Start();
    auto waiting = std::async(std::launch::async, [&] { return waiter.Pull(100); });
    // The nearest deadline has to be the caller's whole timeout, and moving the clock there is
    // what ends the wait.
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 100);
    EXPECT_EQ(waiting.get(), nullptr);
}

TEST_P(CmEveryStage, PassesOnTheErrorsOfItsSource) {
    CmSourceScript camera;
    camera.Fail(SmCall::Move);
    camera.Fail(SmCall::GetLiveData);
    CmTestChain chain(camera, stages);
    EXPECT_THROW(chain.Connect()->MoveFirst(), ImStreamError);
    EXPECT_THROW(chain.Start().Pull(-1), ImStreamError);
}

TEST_P(CmEveryStage, WorksOverASourceWithOnlyOneInterface) {
    CmSourceScript live(SmSourceKind::Live), recorded(SmSourceKind::Playback);
    CmTestChain overLive(live, stages), overRecorded(recorded, stages);
    // Playback calls over a source that is only live report that there is nothing, and do not
    // throw.
    EXPECT_EQ(overLive.Connect()->MoveNextSequence(), StatusNone);
    EXPECT_EQ(overLive->MoveTo(1, MoveToMode::Time), StatusNone);
    EXPECT_EQ(overLive.Get(), nullptr);
    // The three video decoders refuse to start without a live source. The other stages start, and
    // then even a pull with a negative timeout returns at once without an item.
    if (std::string_view(GetParam()).ends_with("video_decoder"))
        EXPECT_THROW(overRecorded.Start(), ImInvalidOperationError);
    else
        EXPECT_EQ(overRecorded.Start().Pull(-1), nullptr);
}
// The stage's name becomes part of the test's name, where GoogleTest allows only letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(, CmEveryStage, testing::ValuesIn(StageNames), [](const auto& info) { return info.param; });

TEST(SyntheticLive, KeepsItsTimeoutAndEndsAPacedWaitOnBreak) {
    CmManualClock clock;
    CmSourceScript camera, live(SmSourceKind::Live);
    camera.AddRecords({MakeMetadataPacket("<a/>", TimeOf(0)), MakeMetadataPacket("<b/>", TimeOf(1))});
    CmTestChain chain(camera, Nest({"synthetic_live real_time='false'"}));
    chain.Start();
    const auto pull = [&](std::int64_t timeout) {
        return std::async(std::launch::async, [&chain, timeout] { return chain.Pull(timeout); });
    };
    auto waiting = pull(100);
    // The first item is not due yet, so the timeout is the nearest deadline and the pull ends
    // without an item.
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 100);
    EXPECT_EQ(waiting.get(), nullptr);

    waiting = pull(-1);
    // The pull has to be waiting on the clock before Break is called, so that a paced wait is what
    // gets interrupted.
    clock.AwaitWaiters(1);
    chain->Break();
    EXPECT_THROW(waiting.get(), ImBreakError);
    // One second is enough for both records to fall due. Index 0 still comes first, so the broken
    // wait lost nothing.
    clock.Advance(CmTimeSpan::FromSeconds(1));
    EXPECT_EQ(IndicesOf(chain.PullAll(2)), Range(0, 2));
    EXPECT_EQ(CmTestChain(live, Nest({"synthetic_live"})).Start().Pull(-1), nullptr);
}

struct SmLongRun {
    const char* name;
    // Holds one "@" for the source, which the test replaces to get the live variant.
    std::string stages;
};
class CmLongRun : public testing::TestWithParam<SmLongRun> {};

TEST_P(CmLongRun, KeepsTheHeapLevel) {
    // Static, so that the cases share one clip and its memory is taken before any measurement.
    static const CmClip clip = StampInCodingOrder(
        MakeVideoClip({.width = 64, .height = 48, .pictures = 30, .groupLength = 10, .bPictures = 2}));
    CmManualClock clock;
    CmSourceScript camera;
    camera.AddRecords(clip);
    camera.SetMask(TimeOf(10), 1, PrivacyMaskFromString("2x1;10"));
    camera.SetMask(TimeOf(15), 2, PrivacyMaskFromString("2x1;01"));
    std::string stages = GetParam().stages;
    CmTestChain recorded(camera, stages);
    // The replacement changes the string in place, so the playback chain has to be built from it
    // first. The live chain gets its stream from the same records through "synthetic_live".
    CmTestChain live(camera, stages.replace(stages.find('@'), 1, Nest({"synthetic_live"})));
    recorded.Connect({PropertyKeys::NextBeginTime, PropertyKeys::Transcoded});
    live.Connect({PropertyKeys::HasMotion, PropertyKeys::Transcoded}).Start();
    const auto run = [&](int rounds) {
        int items = 0;
        for (int round = 0; round < rounds; ++round) {
            EXPECT_FALSE(recorded.Walk().empty());
            for (int i = 0; i < 30; ++i, clock.Advance(CmTimeSpan::FromMilliseconds(40)))
                items += live.Pull() != nullptr;
        }
        // Some stages deliver only key frames, here one picture in ten, so one live item for each
        // round on average is enough to show that the chain was working.
        EXPECT_GE(items, rounds);
        return GetHeapUse();
    };
    // The first 20 rounds let buffers and caches reach their lasting size. The 100 rounds after
    // them make 3000 live pulls, so the limit of 48,000 bytes leaves 16 bytes for each, less than
    // a leaked block would take.
    const std::int64_t warm = run(20);
    EXPECT_LT(run(100) - warm, 48'000);  // The smallest allocation for each live picture would be twice as much.
}
INSTANTIATE_TEST_SUITE_P(
    , CmLongRun,
    testing::Values(
        SmLongRun{"Pictures", Nest({"jpeg_encoder", "image_resize width='32' height='24'", "time_stamp_overlay",
                                    "video_decoder", "set_property name='Note'"})},
        SmLongRun{"KeyFrames", Nest({"key_frames_only_video_decoder"})},
        SmLongRun{"Conditional", Nest({"conditional_video_decoder"})},
        SmLongRun{"Detection", Nest({"stream_motion_detection span_minimum_interval='0' motion_level_grid='2x2'"})},
        SmLongRun{"Overlay", Nest({"stream_motion_overlay span_minimum_interval='100' motion_level_grid='2x2'"})}),
    NameOfRow);

TEST(Page, HasAnExampleThatWorks) {
    std::string stages = ReadDescriptionFromPage("processing-chain.md");
    // The last opening tag and the first closing tag enclose the innermost toolkit, which is the
    // example's source. The 10 is the length of "</toolkit>", so that the tag is replaced too and
    // "@" stands for the whole element.
    const std::size_t source = stages.rfind("<toolkit"), sourceEnd = stages.find("</toolkit>") + 10;
    stages.replace(source, sourceEnd - source, "@");
    CmSourceScript camera;
    camera.PushLive(MakeVideoClip({.pictures = 2}));
    EXPECT_EQ(IndicesOf(CmTestChain(camera, stages).Start().PullAll()), Range(0, 2));
}

}  // namespace
