/*
 * Runs synthetic clips through stream_motion_detection and stream_motion_overlay and checks which
 * pictures have motion, which are examined when the stage falls behind, and what the overlay draws
 * where a privacy mask applies. Both stages compare a picture with an earlier one, so the first
 * picture of a clip shows no motion or gives no overlay. Feed sends a range of the clip from
 * GetJumpingSquare and writes the answers as a string, so a test can check a whole course at once.
 * The tests about lag advance a CmManualClock by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"
#include "Testing/Errors.h"
#include "Testing/ManualClock.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;

// In the left half, a square jumps between two places in pictures 10 to 29, and stands still otherwise.
const CmClip& GetJumpingSquare() {
    // The square fills the lower left quarter, except in the even pictures from 10 to 28, where it
    // fills the upper left one. It is below in 9, above in 10, below in 11 and so on until 29, so
    // pictures 10 to 29 each differ from the one before and picture 30 does not. A jump changes
    // two quarters, half of the picture. The clip is made once and shared by the tests.
    static const CmClip clip = MakeVideoClip(
        {.width = 128,
         .height = 128,
         .pictures = 40,
         .source = "color=c=black",
         .filters = R"(geq=lum='16+200*lt(X,64)*eq(lt(Y,64),between(N,10,29)*mod(N+1,2))':cb=128:cr=128)"});
    return clip;
}

const std::string Detection = "stream_motion_detection span_minimum_interval='0' ";

// Feeds pictures one at a time, and returns a '#' for each that has motion and a '.' for the others.
std::string Feed(CmSourceScript& camera, CmTestChain& chain, int first, int end) {
    std::string motion;
    for (int i = first; i < end; ++i) {
        // Pulls before the next push, so each answer belongs to the picture just sent. A new range
        // starts at a key frame, a multiple of 5, because decoding cannot start elsewhere.
        camera.PushLive(GetJumpingSquare()[static_cast<std::size_t>(i)]);
        motion += ValueOf<ImBooleanProperty>(*chain.Pull(), PropertyKeys::HasMotion).value() ? '#' : '.';
    }
    return motion;
}

struct SmMotionCase {
    const char* name;
    const char* settings;
    const char* motion;
};
class CmHasMotion : public testing::TestWithParam<SmMotionCase> {};

TEST_P(CmHasMotion, FollowsTheSquare) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({Detection + GetParam().settings}));
    EXPECT_EQ(Feed(camera, chain.Connect({PropertyKeys::HasMotion}).Start(), 0, 40), GetParam().motion);
}
constexpr char Moving[] = "..........####################..........";
constexpr char Still[] = "........................................";
// A jump changes 0.5 of the picture, all of it in the left column of a 2x1 grid. A region of the
// left column therefore sees it, a region of the right one does not, and an on_level of 0.6 is out
// of reach.
INSTANTIATE_TEST_SUITE_P(, CmHasMotion,
                         testing::Values(SmMotionCase{"Defaults", "", Moving},
                                         SmMotionCase{"RegionWithTheSquare", "region_grid='2x1;10'", Moving},
                                         SmMotionCase{"RegionBesideIt", "region_grid='2x1;01'", Still},
                                         SmMotionCase{"LevelTooHigh", "on_level='0.6'", Still},
                                         SmMotionCase{"OffLevelIsAtMostTheOnLevel", "on_level='0.05'", Moving}),
                         NameOfRow);

TEST(MotionDetection, KeepsItsStateOverUpdatesUntilTheFirstComparisonAndSurvivesDamage) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({Detection + "noise_sensitivity_update_key='noise' on_level_update_key='on' "
                                                "region_grid_update_key='grid'"}));
    chain.Connect({PropertyKeys::HasMotion}).Start();
    EXPECT_EQ(Feed(camera, chain, 5, 15), ".....#####");
    chain->UpdateConfiguration("noise", "0.01");
    // After the update, picture 15 has nothing to be compared with and keeps the '#' of picture
    // 14. From 16 on, the low sensitivity misses the jumps.
    EXPECT_EQ(Feed(camera, chain, 15, 20), "#....");
    chain->UpdateConfiguration("on", "0.2");
    EXPECT_EQ(Feed(camera, chain, 15, 20), ".....") << "the sensitivity went back";
    chain->UpdateConfiguration("noise", "0.9");
    // The same five pictures again: the first keeps the '.' from before the update, and the others
    // show that the jumps are seen once more.
    EXPECT_EQ(Feed(camera, chain, 15, 20), ".####");
    chain->UpdateConfiguration("on", "0.1");
    EXPECT_EQ(Feed(camera, chain, 15, 20), "#####");
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { chain->UpdateConfiguration("grid", "x"); }),
              ImInvalidArgumentError::InvalidValue);

    const std::uint8_t garbage[] = {0, 0, 1, 0x41, 0xFF, 0xFF, 0xFF};
    // The packet refers to picture 15 as its key frame, so it is sent as a dependent picture. It
    // leaves the last state, true, as it was.
    camera.PushLive(MakeVideoPacket(SmVideoCodec::H264, garbage, TimeOf(19) + 1, TimeOf(15)));
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*chain.Pull(), PropertyKeys::HasMotion), true);
    EXPECT_EQ(Feed(camera, chain, 20, 35), "##########.....");
}

// The camera sends 25 pictures a second and a key frame with every fifth, and the clock advances by `step` milliseconds
// before each picture is read. From the 20th on, the camera's clock differs by `jump`. The last three pictures come
// when the stage has read all others. A '#' is a picture that was examined.
struct SmLagCase {
    const char* name;
    int step;
    bool isReadAtOnce;
    std::int64_t jump;
    const char* examined;
    bool isInterrupted = false;  // Once the stage is behind, each call into the source takes 10 ms.
};
class CmMotionLag : public testing::TestWithParam<SmLagCase> {};

TEST_P(CmMotionLag, CostsAllButKeyFrames) {
    constexpr std::size_t lastQueued = 36;
    const SmLagCase& c = GetParam();
    CmClip clip = GetJumpingSquare();
    std::int64_t keyFrameTime = 0;
    // Rebuilds the packets from 20 on with shifted times. Picture 20 is a key frame, so
    // keyFrameTime is set before its first use, and later pictures refer to the shifted time of
    // their own key frame.
    for (std::size_t i = 20; i < clip.size(); ++i) {
        const std::int64_t time = clip[i].time + c.jump;
        if (clip[i].keyFrame) keyFrameTime = time;
        clip[i] = MakeVideoPacket(SmVideoCodec::H264, clip[i].GetPayload(), time, keyFrameTime);
    }
    CmManualClock clock;
    CmSourceScript camera;
    // Declared outside the loop because the callback below reads how far the loop has come.
    std::size_t i = 0;
    camera.OnCall([&](SmCall) {
        if (c.isInterrupted && i > 4) clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(10));
    });
    CmTestChain chain(camera, Nest({Detection + "motion_level_grid='1x1'"}));
    chain.Connect({PropertyKeys::HasMotion}).Start();
    std::string examined;
    bool hasMotion = true;
    for (; i < clip.size(); ++i) {
        if (c.isReadAtOnce || i > lastQueued) {
            EXPECT_EQ(chain.Pull(), nullptr);
        }
        // Unless isReadAtOnce is set, the first round queues pictures 0 to 36 together, rounds 1
        // to 36 add nothing, and 37 to 39 come singly.
        if (c.isReadAtOnce || i == 0 || i > lastQueued)
            camera.PushLive(CmClip(clip.begin() + i, clip.begin() + (c.isReadAtOnce || i > 0 ? i : lastQueued) + 1));
        clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(c.step));
        const CmItem item = chain.Pull();
        // An examined picture carries the grid and a skipped one does not, while HasMotion must be
        // present on both.
        examined += item->GetProperty(PropertyKeys::MotionLevelGrid) != nullptr ? '#' : '.';
        hasMotion = ValueOf<ImBooleanProperty>(*item, PropertyKeys::HasMotion).value();
    }
    EXPECT_EQ(examined, c.examined);
    EXPECT_FALSE(hasMotion) << "The square has stood still for long.";
}
constexpr char All[] = ".#######################################";
constexpr std::int64_t Hour = 3'600'000;
// With a step of 1000 ms and 40 ms between pictures, each picture adds 960 ms of lag. Picture 3 is
// 2880 ms behind and still examined; picture 4 is 3840 ms behind and skipped. After that only the
// key frames 5, 10 and so on are examined, until the queue is empty before 37. A camera clock set
// ahead at picture 20 starts the measure anew, so 20 to 23 are examined and 24 is not. When it is
// set back, picture 20 is not examined, but 21 is.
INSTANTIATE_TEST_SUITE_P(
    , CmMotionLag,
    testing::Values(SmLagCase{"TooSlow", 1000, false, 0, ".###.#....#....#....#....#....#....#.###"},
                    SmLagCase{"TooSlowForManyThreads", 1000, false, 0, ".###.#....#....#....#....#....#....#.###",
                              true},
                    SmLagCase{"TooSlowWhileTheCamerasClockIsSetAhead", 1000, false, Hour,
                              ".###.#....#....#....####.#....#....#.###"},
                    SmLagCase{"InStep", 40, false, 0, All}, SmLagCase{"FasterThanRealTime", 0, false, 0, All},
                    SmLagCase{"SlowSource", 1000, true, 0, All},
                    SmLagCase{"CamerasClockSetBack", 40, false, -Hour, ".###################.###################"}),
    NameOfRow);

TEST(MotionDetection, LetsAStageInsideSkipPictures) {
    CmManualClock clock;
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({Detection, "skip_to_catch_up lag_heuristic='false'"}));
    chain.Connect().Start();
    const CmClip& clip = GetJumpingSquare();
    for (const int keyFrame : {5, 10, 15}) {  // Before the last one, the stage has fallen behind.
        // Sends three pictures and the key frame after them, 2 to 5 in the first round. The stage
        // inside must skip to the key frame, so that is what the pull returns.
        camera.PushLive(CmClip(clip.begin() + keyFrame - 3, clip.begin() + keyFrame + 1));
        EXPECT_EQ(chain.Pull(/*timeout=*/60'000)->GetBeginTimeStamp(), TimeOf(keyFrame));
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(4));
    }
}

TEST(MotionDetection, KnowsNothingOfVideoThatCannotBeDecoded) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({Detection}));
    chain.Connect({PropertyKeys::HasMotion}).Start();
    const std::uint8_t payload[] = {0, 0, 1, 0x0D, 1, 2, 3};
    camera.PushLive(MakeVideoPacket(SmVideoCodec::VC1, payload, TimeOf(0), TimeOf(0)));
    // The property is missing rather than false, because nothing is known about this picture.
    EXPECT_EQ(chain.Pull()->GetProperty(PropertyKeys::HasMotion), nullptr);
    EXPECT_EQ(Feed(camera, chain, 5, 15), ".....#####");
}

TEST(MotionDetection, FindsNoMotionInDamage) {
    for (const std::uint32_t codec :
         {SmVideoCodec::JPEG, SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4}) {
        // The source is a still picture, so a motion level of 0.001 or more would come from the
        // damage.
        const CmClip clip = MakeVideoClip({.codec = codec, .width = 320, .height = 240, .source = "smptebars"});
        for (const std::size_t damaged : {10, 12}) {  // A key frame, and a picture that depends on one.
            CmClip packets = clip;
            const SmClipPacket& whole = clip[damaged];
            // Keeps the first half of the payload. A damaged key frame still refers to itself, and
            // a dependent picture 12 to the key frame 10.
            packets[damaged] = MakeVideoPacket(codec, whole.GetPayload().first(whole.GetPayload().size() / 2),
                                               whole.time, whole.keyFrame ? whole.time : clip[10].time);
            for (const std::string& stage :
                 {Detection, std::string("stream_motion_overlay span_minimum_interval='0'")}) {
                CmSourceScript camera;
                camera.PushLive(packets);
                CmTestChain chain(camera, Nest({stage}));
                const CmItems items = chain.Connect({PropertyKeys::MotionLevel}).Start().PullAll();
                EXPECT_GE(items.size(), 15u) << codec;
                for (const CmItem& item : items)
                    EXPECT_LT(ValueOf<ImDoubleProperty>(*item, PropertyKeys::MotionLevel), 0.001)
                        << "codec " << codec << ", damage at " << damaged << ", picture " << IndexOf(*item);
            }
        }
    }
}

TEST(MotionDetection, AttachesAGridThatReadsBack) {
    CmSourceScript camera;
    camera.PushLive(GetJumpingSquare());
    CmTestChain chain(camera, Nest({Detection + "motion_level_grid='2x1' detection_resolution='res_1_1'"}));
    const CmItems items = chain.Start().PullAll();
    ASSERT_EQ(items.size(), 40u);
    // This chain did not ask for HasMotion, so it is absent; the grid comes from the stage's own
    // setting.
    EXPECT_EQ(items[15]->GetProperty(PropertyKeys::HasMotion), nullptr);
    const auto bytes = ValueOf<ImByteArrayProperty>(*items[15], PropertyKeys::MotionLevelGrid).value();
    CmMlgQueryDetails grid(bytes.data(), bytes.size());
    ASSERT_EQ(grid.GetCellValues().size(), 2u);
    // From picture 14 to 15 the whole left half changes, 64 * 128 = 8192 pixels at full
    // resolution. The tolerance of 256 is about 3 percent of that.
    EXPECT_NEAR(grid.GetCellValues()[0], 64 * 128, 256);
    EXPECT_NEAR(grid.GetCellValues()[1], 0, 256);
}

TEST(MotionDetection, AsksForNoMasksAndKeepsThoseOfItsSource) {
    CmSourceScript camera;
    camera.SetMask(0, 1, PrivacyMaskFromString("1x1;1"));
    camera.PushLive(GetJumpingSquare());
    CmTestChain chain(camera, Nest({Detection}));
    chain.Connect({PropertyKeys::HasMotion}).Start();
    EXPECT_FALSE(camera.GetRequestedProperties().contains(PropertyKeys::PrivacyMask));
    EXPECT_NE(chain.Pull()->GetProperty(PropertyKeys::PrivacyMask), nullptr);
}

TEST(MotionDetection, LeavesAMaskToTheStageInsideWhileItIsNotConnectedItself) {
    CmSourceScript camera;
    CmTestChain chain(camera, Nest({"stream_motion_detection motion_level_grid='9999x9999'",
                                    "set_property name='Privacy_Mask' value='1x1;0' value_update_key='mask'"}));
    // Connect fails with this grid, so the detection stays unconnected. An update for the stage
    // inside it must still be accepted.
    EXPECT_THROW(chain.Connect(), ImConfigurationError);
    EXPECT_NO_THROW(chain->UpdateConfiguration("mask", "1x1;1"));
}

TEST(MotionOverlay, TintsWhatChanged) {
    for (const std::string style : {"false", "true"}) {
        CmSourceScript camera;
        camera.PushLive(GetJumpingSquare());
        CmTestChain chain(
            camera, Nest({"stream_motion_overlay span_minimum_interval='0' alpha_blend_overlay='" + style + "'"}));
        const CmItems pictures = chain.Connect({PropertyKeys::Transcoded}).Start().PullAll();
        // Picture 0 has nothing to be compared with and gives no output, so pictures[n] is picture
        // n + 1.
        ASSERT_EQ(IndicesOf(pictures), Range(1, 40));
        EXPECT_LT(SampleAt(*pictures[4], 0.25, 0.25), 30);
        EXPECT_GT(SampleAt(*pictures[10], 0.25, 0.25), 100) << style;  // Picture 11, where the square has just left.
        EXPECT_LT(SampleAt(*pictures[10], 0.75, 0.25), 30);
        EXPECT_EQ(ValueOf<ImBooleanProperty>(*pictures[0], PropertyKeys::Transcoded), true);
    }
}

TEST(MotionOverlay, DrawsTheMaskOfEachPicturesOwnPacket) {
    const std::string overlay = "stream_motion_overlay span_minimum_interval='0' force_low_delay_decoding='false'";
    for (const bool isRecorded : {false, true}) {
        // In the live case, B-pictures make packets arrive in another order than the pictures are
        // shown, so a mask taken from the latest packet could land on the wrong picture.
        const CmClip clip = MakeVideoClip(
            {.pictures = 30, .groupLength = 10, .bPictures = isRecorded ? 0 : 2, .source = "color=c=white"});
        CmSourceScript camera;
        // The left half is hidden in pictures 7 to 13, the right half in 14 to 19, and nothing
        // from 20 on. The source is white, so a sample below 50 means that the mask was drawn
        // there.
        camera.SetMask(TimeOf(7), 1, PrivacyMaskFromString("2x1;10"));
        camera.SetMask(TimeOf(14), 1, PrivacyMaskFromString("2x1;01"));
        camera.ClearMask(TimeOf(20));
        isRecorded ? camera.AddRecords(clip) : camera.PushLive(clip);
        CmManualClock clock;
        CmTestChain chain(camera, isRecorded ? Nest({overlay, "synthetic_live real_time='false'"}) : Nest({overlay}));
        chain.Connect({PropertyKeys::PrivacyMask}).Start();
        std::size_t pictures = 0;
        for (int i = 0; i < 40; ++i) {
            clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(PictureInterval));
            const CmItem picture = chain.Pull();
            // Decoding can hold pictures back, so a round may yield none. There are 40 rounds for
            // 30 pictures.
            if (!picture) continue;
            ++pictures;
            const std::int64_t index = IndexOf(*picture);
            EXPECT_EQ(picture->GetProperty(PropertyKeys::PrivacyMask), nullptr) << index;  // It has been drawn.
            EXPECT_EQ(SampleAt(*picture, 0.25, 0.5) < 50, index >= 7 && index < 14) << index;
            EXPECT_EQ(SampleAt(*picture, 0.75, 0.5) < 50, index >= 14 && index < 20) << index;
        }
        EXPECT_GT(pictures, 20u);
    }
}

TEST(MotionOverlay, ShowsNoOutlineOfWhatAMaskHasHidden) {
    const CmClip clip = MakeVideoClip({.width = 128,
                                       .height = 128,
                                       .pictures = 15,
                                       .source = "color=c=black",
                                       .filters = "geq=lum='16+200*lt(X,64)*mod(N+1,2)':cb=128:cr=128"});
    for (const std::int64_t end : {1, 8}) {
        for (const char* maskAfterwards : {"2x1;00", "2x1;01"}) {
            CmSourceScript camera;
            camera.SetMask(0, 1, PrivacyMaskFromString("2x1;10"));
            camera.SetMask(TimeOf(end), 2, PrivacyMaskFromString(maskAfterwards));
            camera.PushLive(clip);
            CmTestChain chain(camera, Nest({"stream_motion_overlay span_minimum_interval='0'"}));
            CmTimes expected = Range(1, 15);
            // The mask hides the left half up to this picture and no longer from it on, so a
            // comparison with the picture before would show the hidden shape as motion. The
            // picture must therefore be left out: with end = 8, the output is 1 to 7 and 9 to 14.
            std::erase(expected, end);
            EXPECT_EQ(IndicesOf(chain.Start().PullAll()), expected) << maskAfterwards;
        }
    }
}

struct SmLayoutCase {
    const char* name;
    const char* patch;  // The stored pixels that make up the top left quarter of the upright picture.
    void (*describe)(CmGenericVideoStreamDataPacket&);
};
class CmOverlayLayout : public testing::TestWithParam<SmLayoutCase> {};

// The patch is bright in odd pictures and dark in even ones. Unmasked, pictures 1 and 3 show the
// patch and picture 2 shows the tint of its change, so each has bright luma. Masked, none may have
// any.
TEST_P(CmOverlayLayout, ShowsNeitherAMaskedPatchNorItsMotion) {
    CmClip clip =
        MakeVideoClip({.codec = SmVideoCodec::JPEG,
                       .width = 128,
                       .height = 128,
                       .pictures = 4,
                       .source = "color=c=black",
                       .filters = std::string("geq=lum='16+200*mod(N,2)*") + GetParam().patch + "':cb=128:cr=128"});
    // The header object works on the packet's own bytes, so what describe sets is sent with the
    // packet.
    for (SmClipPacket& packet : clip) {
        CmGenericVideoStreamDataPacket header(packet.bytes.data(), packet.bytes.size());
        GetParam().describe(header);
    }
    for (const std::string style :
         {"", "alpha_blend_overlay='true'", "provide_full_color_image='false'", "detection_scope='key_frames_only'"}) {
        for (const bool isMasked : {false, true}) {
            CmSourceScript camera;
            if (isMasked) camera.SetMask(0, 1, PrivacyMaskFromString("2x2;10;00"));
            camera.PushLive(clip);
            CmTestChain chain(camera, Nest({"stream_motion_overlay span_minimum_interval='0' " + style}));
            const CmItems pictures = chain.Start().PullAll();
            // Each JPEG picture is a key frame, so key_frames_only also gives one output for each
            // picture but the first.
            ASSERT_EQ(pictures.size(), 3u) << style;
            for (const CmItem& picture : pictures) {
                std::vector<std::uint8_t> luma = PixelsOf(*picture);
                // Cuts the pixels down to the luma plane, which comes first.
                luma.resize(AsImage(*picture).GetWidth() * AsImage(*picture).GetHeight());
                EXPECT_EQ(std::ranges::max(luma) < 100, isMasked) << style;
            }
        }
    }
}
INSTANTIATE_TEST_SUITE_P(, CmOverlayLayout,
                         testing::Values(SmLayoutCase{"Turned", "gte(X,64)*lt(Y,64)",
                                                      [](CmGenericVideoStreamDataPacket& header) {
                                                          header.SetOrientationFlags(false, false, true);
                                                      }},
                                         SmLayoutCase{"StackedFields", "lt(X,64)*lt(mod(Y,64),32)",
                                                      [](CmGenericVideoStreamDataPacket& header) {
                                                          header.SetInterlacing(true, true,
                                                                                SmFieldMode::OneAboveTheOther);
                                                      }}),
                         NameOfRow);

}  // namespace
