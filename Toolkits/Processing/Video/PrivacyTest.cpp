// No route through the decoders may show what a mask hides, and an export must get every picture exactly once.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/ManualClock.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;
using namespace PropertyKeys;

// A mask's text gives columns and rows, then one group of digits for each row from the top.
// "2x2;10;00" hides the left cell of the upper row.
constexpr char TopLeft[] = "2x2;10;00", TopRight[] = "2x2;01;00";

// Four groups of ten white pictures. Packets have their pictures' times.
const CmClip& GetWhiteClip() {
    // Built once and shared by the tests, so a test that changes packets has to work on a copy.
    // With B-pictures, the order of the packets differs from the order in which the pictures are
    // shown.
    static const CmClip clip = MakeVideoClip(
        {.width = 64, .height = 48, .pictures = 40, .groupLength = 10, .bPictures = 2, .source = "color=c=white"});
    return clip;
}

// Returns the quarters of a picture, row by row, in the form of a mask's text.
std::string ReadMask(const ImData& picture) {
    // White stays far above 50 and a masked cell falls below it. One sample in the centre of each
    // quarter is all that is read, so a mask "2x1;11", which covers everything, comes back as
    // "2x2;11;11".
    const auto cell = [&](double x, double y) { return SampleAt(picture, x, y) < 50 ? '1' : '0'; };
    return std::string("2x2;") + cell(0.25, 0.25) + cell(0.75, 0.25) + ';' + cell(0.25, 0.75) + cell(0.75, 0.75);
}
constexpr char NoMask[] = "2x2;00;00";

// The cell at the top left refers to method 1, which is removable. A picture therefore reads as
// TopLeft normally and as NoMask while removable masks are lifted.
CmPrivacyMaskGridDefinition MakeRemovableMask() {
    CmPrivacyMaskGridDefinition grid(2, 2);
    grid.AddSolidMethod(1, /*removable=*/true, 0, 0, 0);
    grid.SetCell(0, 0, 1);
    return grid;
}

// Stages are listed from the outermost to the one next to the source. The text still contains an
// '@' where further stages can be put in, as some tests do.
struct SmRoute {
    const char* name;
    std::string stages;
    std::size_t pictures = 40;  // In playback.
};
class CmMaskRoute : public testing::TestWithParam<SmRoute> {
protected:
    // The mask begins inside a group, moves inside one and at a key frame, and ends at a key frame. Its identifier
    // never changes.
    CmMaskRoute() {
        // Entries without a mask set nothing here. The one at 0 needs no call, and the one at 30
        // is made by clearing.
        for (const auto& [index, mask] : masks)
            if (mask != NoMask) camera.SetMask(TimeOf(index), 1, PrivacyMaskFromString(mask));
        camera.ClearMask(TimeOf(30));
    }
    // Finds the last entry that begins at or before the index. For 17, upper_bound gives the entry
    // 20, and the one before it is 15, so TopRight applies. The entry at 0 makes this work for
    // every index from 0 on.
    std::string MaskAt(std::int64_t index) const { return std::prev(masks.upper_bound(index))->second; }

    // The packets are stamped in coding order, so a picture may have the time of another packet than its own.
    void ExpectOwnMasks(const CmItems& pictures, std::int64_t timeOfFirst = TimeOf(0)) const {
        for (const CmItem& picture : pictures) {
            const std::int64_t index = (picture->GetBeginTimeStamp() - timeOfFirst) / 40;
            // The place of a picture's packet in the clip is its place in coding order, and by
            // that the camera has stamped and masked it. If picture 6 were the packet at place 4,
            // its own mask would be MaskAt(4), which is none. The test then expects MaskAt(6),
            // TopLeft, the mask in force at the time when the picture is shown.
            const auto own = std::find_if(GetWhiteClip().begin(), GetWhiteClip().end(),
                                          [&](const SmClipPacket& packet) { return packet.time == TimeOf(index); });
            const std::string mask = MaskAt(own - GetWhiteClip().begin());
            EXPECT_EQ(ReadMask(*picture), mask != NoMask ? mask : MaskAt(index)) << "picture " << index;
        }
    }

    const std::map<std::int64_t, std::string> masks{
        {0, NoMask}, {5, TopLeft}, {15, TopRight}, {20, TopLeft}, {30, NoMask}};
    CmSourceScript camera;
};

TEST_P(CmMaskRoute, DrawsEachPicturesOwnMask) {
    camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
    camera.PushLive(StampInCodingOrder(GetWhiteClip()));
    CmTestChain chain(camera, GetParam().stages);
    // Asking for the neighbours' times makes a decoder search around its position between two
    // pictures, which must not mix up their masks.
    const CmItems recorded = chain.Connect({PreviousBeginTime, NextBeginTime}).Walk();
    EXPECT_EQ(recorded.size(), GetParam().pictures);
    ExpectOwnMasks(recorded);
    const CmItems live = chain.Start().PullAll();
    // Live, up to a quarter of the pictures may be absent: 30 of 40 are enough, or 3 of 4 key
    // frames. Those that arrive must still have the right masks.
    EXPECT_GE(live.size(), GetParam().pictures * 3 / 4);
    ExpectOwnMasks(live);
}

TEST_P(CmMaskRoute, DrawsItBehindSyntheticLive) {
    camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
    std::string stages = GetParam().stages;
    // Puts the stage that plays recordings as live between the source and the decoders under test.
    stages.replace(stages.find('@'), 1, Nest({"synthetic_live repeat='false'"}));
    CmManualClock clock;
    CmTestChain chain(camera, stages);
    chain.Start();
    CmItems pictures;
    // Each pull is one picture interval of 40 ms. There are 43 turns for 40 pictures, so that a
    // route may deliver with some delay.
    for (int i = 0; i < 43; ++i, clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(40)))
        if (CmItem picture = chain.Pull()) pictures.push_back(std::move(picture));
    ASSERT_GE(pictures.size(), GetParam().pictures * 3 / 4);
    // The times are shifted to the moment of playing, so indices are counted from the first
    // picture received. The assertion before it also ensures that there is one.
    ExpectOwnMasks(pictures, pictures[0]->GetBeginTimeStamp());
}
// The clip is not JPEG, so in the row "Conditional" no group passes and each one is decoded. In
// the last two rows the decoder is told not to draw, and a stage outside of it has to.
INSTANTIATE_TEST_SUITE_P(
    , CmMaskRoute,
    testing::Values(SmRoute{"Decoder", Nest({"video_decoder"})},
                    SmRoute{"Threads", Nest({"video_decoder number_of_threads='4'"})},
                    SmRoute{"KeyFrames", Nest({"key_frames_only_video_decoder"}), 4},
                    SmRoute{"Conditional", Nest({"conditional_video_decoder pass_format='jpeg'"})},
                    SmRoute{"PropertyInBetween", Nest({"video_decoder", "set_property name='Note'"})},
                    SmRoute{"StageBehindDecoder",
                            Nest({"apply_privacy_mask", "set_property", "video_decoder apply_privacy_mask='false'"})},
                    SmRoute{"StageSwitchedOnInAnyCase",
                            Nest({"apply_privacy_mask enable='True'", "video_decoder apply_privacy_mask='false'"})}),
    NameOfRow);

TEST(Masks, CoverTheSamePartOfTheSceneWhenFlippedOrTurned) {
    CmClip turned = StampInCodingOrder(GetWhiteClip());
    for (SmClipPacket& packet : turned)
        CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size()).SetOrientationFlags(true, false, true);
    CmSourceScript camera;
    camera.AddRecords(turned);
    camera.SetMask(0, 1, PrivacyMaskFromString(TopLeft));
    const auto first = [&](const std::string& stages) {
        CmTestChain chain(camera, stages);
        chain.Connect()->MoveFirst();
        return chain.Get();
    };
    const CmItem upright = first(Nest({"video_decoder"}));
    // A width of 48 from a clip of 64x48 proves that the picture was turned. Without this, the
    // mask could be right just because nothing happened.
    EXPECT_EQ(AsImage(*upright).GetWidth(), 48u);
    EXPECT_EQ(ReadMask(*upright), TopLeft);
    // Flipping moves the top left quarter to the bottom left. The result must be the same whether
    // the decoder draws the mask or a stage behind it does.
    EXPECT_EQ(ReadMask(*first(Nest({"video_decoder flipped_vertically='true'"}))), "2x2;00;10");
    EXPECT_EQ(ReadMask(*first(
                  Nest({"apply_privacy_mask", "video_decoder flipped_vertically='true' apply_privacy_mask='false'"}))),
              "2x2;00;10");
}

class CmMaskDrawnLater : public testing::TestWithParam<SmRoute> {};

// Half of picture 11 is missing. From then on, the decoder erases what a stage outside hides, which is the upper half
// of the result, and a strip below it. The rest is still shown, until later pictures refer to what was erased.
TEST_P(CmMaskDrawnLater, IsErasedAfterALoss) {
    static const CmClip whole = MakeVideoClip({.width = 160,
                                               .height = 240,
                                               .pictures = 20,
                                               .groupLength = 20,
                                               .source = "color=c=white",
                                               .filters = "noise=c0s=20:c0f=t"});
    CmClip clip = whole;
    const auto payload = clip[11].GetPayload();
    // The truncated packet keeps its own time and that of its group's key frame, so it still
    // counts as picture 11 of the same group.
    clip[11] = MakeVideoPacket(SmVideoCodec::H264, payload.first(payload.size() / 2), clip[11].time, clip[0].time);
    CmSourceScript camera;
    camera.AddRecords(clip);
    CmTestChain chain(camera, GetParam().stages);
    const CmItems pictures = chain.Connect().Walk();
    ASSERT_EQ(pictures.size(), 20u);
    for (std::size_t i = 0; i < pictures.size(); ++i) {
        // The mask ends at 0.5. A sample at 0.4 is hidden throughout, and one at 0.53 lies in the
        // strip that must turn dark exactly at picture 11. The one at 0.64 must be bright up to
        // and including picture 11. After that it is not tested, since erased parts may have
        // spread by reference.
        EXPECT_LT(SampleAt(*pictures[i], 0.5, 0.4), 50) << i;
        EXPECT_EQ(SampleAt(*pictures[i], 0.5, 0.53) < 50, i >= 11) << i;
        EXPECT_TRUE(i > 11 || SampleAt(*pictures[i], 0.5, 0.64) > 150) << i;
    }
}
constexpr char DrawsUpperHalf[] = "apply_privacy_mask mask='1x2;1;0'";
// All rows must hide the upper half of the result, whatever that is in the decoded picture. With
// the crop from 0.25 and a height of 0.75, it is the part from 0.25 to 0.625 of the decoded
// picture. The mask in "CameraHasAnother" covers the lowest quarter, where no sample is taken.
INSTANTIATE_TEST_SUITE_P(
    , CmMaskDrawnLater,
    testing::Values(
        SmRoute{"OtherStageBetween", Nest({DrawsUpperHalf, "set_property", "video_decoder"})},
        SmRoute{"ImposedOnPictures",
                Nest({"apply_privacy_mask", "set_property name='Privacy_Mask' value='1x2;1;0'", "video_decoder"})},
        SmRoute{"CameraHasAnother",
                Nest({DrawsUpperHalf, "video_decoder", "set_property name='Privacy_Mask' value='1x4;0;0;0;1'"})},
        SmRoute{"DecodedTwice", Nest({DrawsUpperHalf, "video_decoder", "jpeg_encoder", "video_decoder"})},
        SmRoute{"Cropped", Nest({DrawsUpperHalf, "image_crop offset_y='0.25' height='0.75'", "video_decoder"})},
        SmRoute{"CroppedWithTheBottomRowFirst",
                Nest({"apply_privacy_mask mask='1x2;0;1'", "image_crop offset_y='0.25' height='0.75'",
                      "video_decoder flipped_vertically='true'"})},
        SmRoute{"BlackBorders",
                Nest({DrawsUpperHalf, "image_filled_resize width='240' height='240'", "video_decoder"})}),
    NameOfRow);

TEST(Masks, InTheMiddleOfAPictureWithBlackBordersLeaveItsCornersAfterALoss) {
    CmClip clip = MakeVideoClip({.width = 160, .height = 240, .pictures = 4, .source = "color=c=white"});
    // Here the loss is a whole missing packet, not a truncated one.
    clip.erase(clip.begin() + 2);
    CmSourceScript camera;
    camera.AddRecords(clip);
    CmTestChain chain(camera, Nest({"apply_privacy_mask mask='5x5;00000;00000;00100;00000;00000'",
                                    "image_filled_resize width='240' height='240'", "video_decoder"}));
    // A picture of 160x240 in a square of 240 has borders of 40 columns on both sides. The sample
    // at 0.2 is column 48, just inside the picture, and far from the masked cell, which begins at
    // column 96.
    for (const CmItem& picture : chain.Connect().Walk()) EXPECT_GT(SampleAt(*picture, 0.2, 0.05), 150);
}

// Returns a packet that lacks the second half of its data.
SmClipPacket CutInHalf(const SmClipPacket& packet, std::uint32_t codec, std::int64_t time) {
    // The time is given both as the packet's own and as that of its group, so this fits key frames
    // only.
    const auto payload = packet.GetPayload();
    return MakeVideoPacket(codec, payload.first(payload.size() / 2), time, time);
}

// The picture before it takes its place, unless the camera was silent in between.
TEST(Masks, CoverOnlyTheirPartOfADamagedKeyFrameInALiveStreamOfKeyFrames) {
    constexpr std::uint32_t codec = SmVideoCodec::H264;
    const CmClip white =
        MakeVideoClip({.pictures = 6, .groupLength = 1, .source = "color=c=white", .filters = "noise=c0s=20:c0f=t"});
    // The clip ends with five packets: two whole ones, a damaged one, a whole one and a damaged
    // one. The last follows after 60 s more than the interval. What counts as silence must not
    // depend on the interval alone, so a stream with a key frame every 10 s is tested as well.
    for (const int interval : {40, 10'000}) {
        CmClip clip = StampInCodingOrder(white, codec, ClipBeginTime, interval);
        clip[2] = CutInHalf(clip[2], codec, clip[2].time);
        clip.erase(clip.begin() + 3);
        clip.back() = CutInHalf(clip.back(), codec, clip.back().time + 60'000);
        CmSourceScript camera;
        camera.PushLive(clip);
        camera.SetMask(0, 1, PrivacyMaskFromString(TopLeft));
        const CmItems pictures = CmTestChain(camera, Nest({"key_frames_only_video_decoder"})).Start().PullAll();
        ASSERT_EQ(pictures.size(), 5u);
        // This includes the damaged packet 2, which must show the picture before it with the mask
        // in its place.
        for (std::size_t i = 0; i < 4; ++i) EXPECT_EQ(ReadMask(*pictures[i]), TopLeft) << i << ", " << interval;
        // The sample lies outside the mask, so after the silence the damaged picture has to be
        // dark there too.
        EXPECT_LT(SampleAt(*pictures[4], 0.75, 0.75), 50) << interval;
    }
}

// Going back, decoding begins at the damaged key frame, and then once more at a group before.
TEST(Masks, CoverOnlyTheirPartOfADamagedGroupInBothDirections) {
    constexpr std::uint32_t unsupportedCodec = SmVideoCodec::MPEG2;
    enum class SmGroupBefore { Whole, Damaged, Undecodable, Unsupported };
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4}) {
        for (const auto before :
             {SmGroupBefore::Whole, SmGroupBefore::Damaged, SmGroupBefore::Undecodable, SmGroupBefore::Unsupported}) {
            SCOPED_TRACE(std::to_string(codec) + ", group before: " + std::to_string(static_cast<int>(before)));
            CmClip clip = MakeVideoClip(
                {.codec = codec, .pictures = 20, .source = "color=c=white", .filters = "noise=c0s=20:c0f=t"});
            // Groups have five pictures, so packets 5 and 10 are key frames. Packet 10 is damaged
            // in all cases, and the cases differ in the group from 5 to 9.
            clip[10] = CutInHalf(clip[10], codec, clip[10].time);
            if (before == SmGroupBefore::Damaged) clip[5] = CutInHalf(clip[5], codec, clip[5].time);
            // The header is kept and just the payload is overwritten, so the packet still looks
            // like a key frame until it is decoded.
            if (before == SmGroupBefore::Undecodable)
                std::fill(clip[5].bytes.begin() + static_cast<std::ptrdiff_t>(clip[5].headerLength),
                          clip[5].bytes.end(), 0x55);
            for (std::size_t i = 5; i < 10 && before == SmGroupBefore::Unsupported; ++i)
                clip[i] = MakeVideoPacket(unsupportedCodec, clip[i].GetPayload(), clip[i].time, clip[5].time);
            // If the group before cannot be decoded, more than the masked quarter may be dark. The
            // exact mask is then not demanded, but the masked quarter must be hidden in every
            // case.
            const bool isCovered = before == SmGroupBefore::Whole || before == SmGroupBefore::Damaged;
            CmSourceScript camera;
            camera.AddRecords(clip);
            camera.SetMask(0, 1, PrivacyMaskFromString(TopLeft));
            CmTestChain chain(camera, Nest({"video_decoder"}));
            const CmTimes forwards = IndicesOf(chain.Connect().Walk());
            EXPECT_EQ(std::ranges::count(forwards, 10), 1);
            CmTimes backwards;
            // Walking back inserts each index at the front, so both lists are in ascending order
            // and can be compared. They must agree even though decoding starts at other places in
            // this direction.
            for (auto status = chain->MoveLast(); status == StatusSuccess; status = chain->MovePrevious()) {
                const CmItem picture = chain.Get();
                backwards.insert(backwards.begin(), IndexOf(*picture));
                EXPECT_TRUE(!isCovered || ReadMask(*picture) == TopLeft) << backwards.front();
                EXPECT_LT(SampleAt(*picture, 0.25, 0.25), 50) << backwards.front();
            }
            EXPECT_EQ(backwards, forwards);
        }
    }
}

TEST(Masks, OfAnInnerStageTakeEffectWithTheUpdate) {
    const std::string imposed = "set_property name='Privacy_Mask' value='2x2;10;00' value_update_key='mask'";
    for (const std::string& stages :
         {Nest({"video_decoder", imposed}), Nest({"key_frames_only_video_decoder", imposed}),
          Nest({"conditional_video_decoder", imposed}),
          Nest({"video_decoder", "jpeg_encoder", "video_decoder", imposed})}) {
        CmSourceScript camera;
        camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
        // The camera hides another quarter than the imposed mask. Reading exactly TopLeft shows
        // that the imposed mask replaces the camera's and is not added to it.
        camera.SetMask(0, 42, PrivacyMaskFromString("2x2;00;01"));
        CmTestChain chain(camera, stages);
        chain.Connect()->MoveTo(TimeOf(10), MoveToMode::Time);
        EXPECT_EQ(ReadMask(*chain.Get()), TopLeft) << stages;
        chain->UpdateConfiguration("mask", TopRight);
        // There is no move between the update and this call. The same position must give picture
        // 10 again with the new mask, not the image made before the update.
        const CmItem picture = chain.Get();
        EXPECT_EQ(ReadMask(*picture), TopRight) << stages;
        EXPECT_EQ(IndexOf(*picture), 10);
    }
}

TEST(Masks, OfAnInnerStageReachWhatAnOuterDecoderHolds) {
    CmSourceScript camera;
    camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
    // The empty mask lets the group pass the inner decoder coded, and the encoder hands it on, so
    // the outer decoder holds a group without a mask. After the update the inner decoder has to
    // decode and draw, and what the outer one holds is no longer valid.
    CmTestChain chain(camera,
                      Nest({"video_decoder", "jpeg_encoder non_bitmap_pass_through='true'", "conditional_video_decoder",
                            "set_property name='Privacy_Mask' value='2x2;00;00' value_update_key='mask'"}));
    ASSERT_EQ(chain.Connect()->MoveTo(TimeOf(13), MoveToMode::Time), StatusSuccess);
    EXPECT_EQ(ReadMask(*chain.Get()), NoMask);
    chain->UpdateConfiguration("mask", TopLeft);
    EXPECT_EQ(ReadMask(*chain.Get()), TopLeft);
    // The next picture belongs to the same group and would also come from what was held before.
    ASSERT_EQ(chain->MoveNext(), StatusSuccess);
    EXPECT_EQ(ReadMask(*chain.Get()), TopLeft);
}

class CmLiveMaskUpdate : public testing::TestWithParam<SmRoute> {};

TEST_P(CmLiveMaskUpdate, ReachesAllPicturesThatHaveNotBeenDelivered) {
    CmSourceScript camera;
    camera.PushLive(StampInCodingOrder(GetWhiteClip()));
    CmTestChain chain(camera, GetParam().stages);
    // Pulls until the first item has arrived, so that the stages are already holding others when
    // the mask changes.
    for (chain.Start(); !chain.Pull();) {
    }
    chain->UpdateConfiguration("mask", TopLeft);
    const CmItems pictures = chain.PullAll();
    EXPECT_GE(pictures.size(), GetParam().pictures);
    for (const CmItem& picture : pictures) {
        // A coded item cannot be sampled. It has to carry a mask that hides something, so that
        // whoever decodes it later can draw it.
        const ImPrivacyMaskProperty* const mask = GetPrivacyMaskProperty(*picture);
        if (IsImage(*picture))
            EXPECT_EQ(ReadMask(*picture), TopLeft) << IndexOf(*picture);
        else
            EXPECT_TRUE(mask != nullptr && !mask->IsEmpty(false)) << IndexOf(*picture);
    }
}
const std::string ImposedLater = "set_property name='Privacy_Mask' value='2x2;00;00' value_update_key='mask'";
// Here the number is the least count of items still expected after the update. Queues may skip
// some, so their rows ask for less than the 30 of the plain decoders.
INSTANTIATE_TEST_SUITE_P(
    , CmLiveMaskUpdate,
    testing::Values(SmRoute{"BPictures", Nest({"video_decoder", ImposedLater}), 30},
                    SmRoute{"Threads", Nest({"video_decoder number_of_threads='4'", ImposedLater}), 30},
                    SmRoute{"Queue", Nest({"video_decoder", "skip_to_catch_up", ImposedLater}), 20},
                    SmRoute{"QueueOfPictures", Nest({"skip_to_catch_up", "video_decoder", ImposedLater}), 1},
                    SmRoute{"CodedQueue", Nest({"skip_to_catch_up lookahead_limit='3'", ImposedLater}), 20},
                    SmRoute{"LaterStage",
                            Nest({"apply_privacy_mask", "video_decoder apply_privacy_mask='false'", ImposedLater}), 30},
                    SmRoute{"DecodedTwice",
                            Nest({"video_decoder", "jpeg_encoder non_bitmap_pass_through='true'",
                                  "conditional_video_decoder", ImposedLater}),
                            20},
                    SmRoute{"Overlay",
                            Nest({"stream_motion_overlay span_minimum_interval='0' force_low_delay_decoding='false'",
                                  ImposedLater}),
                            20}),
    NameOfRow);

// A status is delivered first, and the picture behind it waits in the queue.
TEST(Masks, ThatArePutBackReachAPictureInAQueue) {
    // An out-of-band item without times, data or properties. The caller of Clone owns the new
    // object.
    struct SmStatus : ImOutOfBandData {
        std::int64_t GetBeginTimeStamp() const override { return 0; }
        std::int64_t GetEndTimeStamp() const override { return 0; }
        std::uint64_t GetDataSize() const override { return 0; }
        const std::uint8_t* GetDataPointer() const override { return nullptr; }
        const ImProperty* GetProperty(const std::string&) const override { return nullptr; }
        ImData* Clone() const override { return new SmStatus; }
    };
    const std::string lifting =
        "video_decoder removable_masks_lifted='true' removable_masks_lifted_update_key='lifted'";
    for (const std::string& stages :
         {Nest({"skip_to_catch_up", lifting}),
          Nest({"video_decoder apply_privacy_mask='false'", "skip_to_catch_up", "jpeg_encoder", lifting})}) {
        CmSourceScript camera;
        camera.SetMask(0, 1, MakeRemovableMask());
        camera.PushLive(std::make_unique<SmStatus>());
        const CmClip clip = MakeVideoClip({.codec = SmVideoCodec::JPEG, .pictures = 2, .source = "color=c=white"});
        camera.PushLive(clip[0]);
        CmTestChain chain(camera, stages);
        // The first pull returns the status, while the picture behind it has already been taken
        // into the queue with its mask lifted.
        ASSERT_FALSE(IsImage(*chain.Start().Pull(/*timeout=*/60'000)));  // With time left, the queue looks ahead.
        chain->UpdateConfiguration("lifted", "false");
        // The waiting picture was made without its mask, so it has to be dropped. The next packet
        // then shows that the stream goes on, with the mask.
        EXPECT_EQ(chain.Pull(), nullptr);
        camera.PushLive(clip[1]);
        EXPECT_EQ(ReadMask(*chain.Pull()), TopLeft);
    }
}

TEST(Masks, OfTheSourceReturnOnceNoOtherIsImposed) {
    const std::string imposed =
        "set_property name='Privacy_Mask' value='2x2;00;00' enable_update_key='on' name_update_key='name'";
    for (const std::string decoder :
         {"video_decoder", "video_decoder number_of_threads='4'", "stream_motion_overlay span_minimum_interval='0'"}) {
        // The imposed mask ends in two ways: the stage is switched off, or it sets a property of
        // another name. Either way, the camera's mask must count again.
        for (const std::pair<std::string, std::string> update : {std::pair("on", "false"), std::pair("name", "Note")}) {
            CmSourceScript camera;
            camera.SetMask(0, 1, PrivacyMaskFromString(TopLeft));
            camera.PushLive(StampInCodingOrder(GetWhiteClip()));
            CmTestChain chain(camera, Nest({decoder, imposed}));
            CmItem before;
            for (chain.Start(); !before;) before = chain.Pull();
            EXPECT_EQ(ReadMask(*before), NoMask);
            chain->UpdateConfiguration(update.first, update.second);
            const CmItems pictures = chain.PullAll();
            EXPECT_GE(pictures.size(), 20u);
            for (const CmItem& picture : pictures)
                EXPECT_LT(SampleAt(*picture, 0.25, 0.25), 50) << decoder << ", " << IndexOf(*picture);
            EXPECT_EQ(ReadMask(*pictures.back()), TopLeft);
        }
    }
}

// One update, with what the mask must look like before it and after it has been refused.
struct SmRefusedUpdate {
    const char* name;
    std::string stages;
    ConfigurationList update;
    const char* maskBefore;
    const char* maskAfterwards;
};
class CmRefusedUpdate : public testing::TestWithParam<SmRefusedUpdate> {};

TEST_P(CmRefusedUpdate, ChangesNothingExceptThatItPutsMaskingBack) {
    // The last value is refused by a stage outside of the others, by one inside of them, or by the source.
    const std::pair<std::string, std::string> refused[] = {
        {"outer", "0"}, {"inner", "x"}, {"source", CmSourceScript::RefusedValue}};
    for (const auto& [key, value] : refused) {
        SCOPED_TRACE(key);
        CmSourceScript camera;
        camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
        camera.SetMask(0, 1, MakeRemovableMask());
        const auto& p = GetParam();
        // The stage around the others and the motion detection inside them each have a key whose
        // value can be refused, so the refusal comes once from either side of the stages under
        // test and once from the source.
        std::string stages = "<image_resize width='64' height='48' width_update_key='outer' height_update_key='size'>" +
                             p.stages + "</image_resize>";
        CmTestChain chain(camera, stages.replace(stages.find('@'), 1,
                                                 Nest({"stream_motion_detection region_grid_update_key='inner'"})));
        ASSERT_EQ(chain.Connect()->MoveTo(TimeOf(10), MoveToMode::Time), StatusSuccess);
        EXPECT_EQ(ReadMask(*chain.Get()), p.maskBefore);
        ConfigurationList update = p.update;
        // A valid change of height goes first and the refused value last. The height must still be
        // 48 afterwards, which shows that what came before the refusal was not kept.
        update.emplace_front("size", "24");
        update.emplace_back(key, value);
        EXPECT_THROW(chain->UpdateConfigurationList(update), ImToolkitError);
        const CmItem picture = chain.Get();
        EXPECT_EQ(ReadMask(*picture), p.maskAfterwards);
        EXPECT_EQ(AsImage(*picture).GetHeight(), 48u);
        // Repeats the height alone. It must take effect now, and the update must not bring back a
        // mask state that the refused one has replaced.
        chain->UpdateConfiguration("size", "24");
        EXPECT_EQ(AsImage(*chain.Get()).GetHeight(), 24u);
        EXPECT_EQ(ReadMask(*chain.Get()), p.maskAfterwards) << "after another update";
    }
}
const std::string Lifting = "removable_masks_lifted_update_key='lifted' removable_masks_lifted=";
// These texts end with an open attribute, so each row has to append the quoted value that it
// starts with.
const std::string Applying =
    "apply_privacy_mask enable_update_key='on' mask_update_key='mask' mask='2x2;10;00' enable=";
const std::string Imposing =
    "set_property name='Privacy_Mask' enable_update_key='on' value_update_key='mask' value='2x2;10;00' enable=";
// The rows follow one rule: a refused update has no effect where it would uncover something, but
// does where it hides more. TopRight in place of TopLeft would uncover a quarter, so TopLeft
// stays. "2x1;11" contains TopLeft, so it is taken over although the update fails.
INSTANTIATE_TEST_SUITE_P(
    , CmRefusedUpdate,
    testing::Values(
        SmRefusedUpdate{
            "LiftingIsRefused", Nest({"video_decoder " + Lifting + "'false'"}), {{"lifted", "true"}}, TopLeft, TopLeft},
        SmRefusedUpdate{
            "PuttingBackIsNot", Nest({"video_decoder " + Lifting + "'true'"}), {{"lifted", "false"}}, NoMask, TopLeft},
        SmRefusedUpdate{"PuttingBackWithAnUnreadableValueIsNot",
                        Nest({"conditional_video_decoder pass_format='jpeg' " + Lifting + "'true'"}),
                        {{"lifted", "0"}},
                        NoMask,
                        TopLeft},
        SmRefusedUpdate{"SwitchingOffIsRefused",
                        Nest({Applying + "'true'", "video_decoder apply_privacy_mask='false'"}),
                        {{"on", "false"}, {"mask", "bad"}},
                        TopLeft,
                        TopLeft},
        SmRefusedUpdate{"SwitchingOnIsNot",
                        Nest({Applying + "'false'", "video_decoder apply_privacy_mask='false'"}),
                        {{"on", "True"}},
                        NoMask,
                        TopLeft},
        SmRefusedUpdate{"AnotherMaskIsRefused",
                        Nest({Applying + "'true'", "video_decoder apply_privacy_mask='false'"}),
                        {{"mask", TopRight}},
                        TopLeft,
                        TopLeft},
        SmRefusedUpdate{"ALargerMaskToDrawIsNot",
                        Nest({Applying + "'true'", "video_decoder apply_privacy_mask='false'"}),
                        {{"mask", "2x1;11"}},
                        TopLeft,
                        "2x2;11;11"},
        SmRefusedUpdate{"ALargerMaskIsNot",
                        Nest({"video_decoder", Imposing + "'true'"}),
                        {{"mask", "2x1;11"}},
                        TopLeft,
                        "2x2;11;11"},
        SmRefusedUpdate{"ImposingNoMaskIsRefused",
                        Nest({"video_decoder", Imposing + "'true'"}),
                        {{"mask", NoMask}, {"on", "false"}},
                        TopLeft,
                        TopLeft}),
    NameOfRow);

TEST(Masks, ThatCannotBeReadLeaveNoPicture) {
    CmSourceScript camera;
    camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
    camera.SetMask(0, 1, PrivacyMaskFromString(TopLeft));
    CmTestChain chain(camera, Nest({"video_decoder"}));
    ASSERT_EQ(chain.Connect()->MoveTo(TimeOf(13), MoveToMode::Time), StatusSuccess);
    // The key belongs to no setting. The update serves to make the stages read from the source
    // again.
    chain->UpdateConfiguration("anything", "empties the cache");
    camera.Fail(SmCall::GetData);
    EXPECT_EQ(chain.Get(), nullptr);
    camera.Heal(SmCall::GetData);
    EXPECT_EQ(ReadMask(*chain.Get()), TopLeft);
    chain->UpdateConfiguration("anything", "empties the cache again");
    // Picture 13 needs the key frame at 10. Without that record there must be no picture at all,
    // not one from data read earlier.
    camera.RemoveRecord(TimeOf(10));
    EXPECT_EQ(chain.Get(), nullptr);

    // A mask property of a wrong type cannot be read as a mask, so the live packet from that time
    // must lead to an error. Later packets have a proper mask, and the group from 20 on must be
    // delivered with it, so one error does not end the stream.
    camera.SetProperty(TimeOf(10), PrivacyMask, CmBooleanProperty(true));
    camera.SetMask(TimeOf(11), 1, PrivacyMaskFromString(TopLeft));
    camera.PushLive(GetWhiteClip()[10]);
    camera.PushLive(CmClip(GetWhiteClip().begin() + 20, GetWhiteClip().end()));
    EXPECT_THROW(chain.Start().Pull(), ImInvalidArgumentError);
    EXPECT_EQ(ReadMask(*chain.PullAll().at(0)), TopLeft);
}

// Returns 'P' for each packet that passed coded, and '#' or '.' for each picture with or without a mask.
std::string Describe(const CmItems& items) {
    // A picture counts as masked if any of its quarters is dark, whichever it is.
    std::string text;
    for (const CmItem& item : items) text += !IsImage(*item) ? 'P' : ReadMask(*item) != NoMask ? '#' : '.';
    return text;
}

TEST(ConditionalVideoDecoder, LetsNoMaskedLivePacketPass) {
    CmSourceScript camera;
    camera.SetMask(TimeOf(4), 1, PrivacyMaskFromString(TopLeft));
    camera.ClearMask(TimeOf(20));
    camera.SetMask(TimeOf(30), 2, MakeRemovableMask());
    const CmClip clip = StampInCodingOrder(GetWhiteClip());
    camera.PushLive(CmClip(clip.begin(), clip.begin() + 33));
    CmTestChain chain(camera, Nest({"conditional_video_decoder number_of_threads='3' removable_masks_lifted='true' "
                                    "removable_masks_lifted_update_key='lifted'"}));
    const CmItems items = chain.Start().PullAll();
    // Packets 0 to 3 pass. The mask begins at 4, inside a group that has been passing, so 4 to 9
    // are dropped. The group from 10 to 19 is decoded and drawn. From 20 to 32 all 13 packets
    // pass, the last three because their removable mask is lifted.
    EXPECT_EQ(Describe(items), "PPPP##########PPPPPPPPPPPPP");
    const CmTimes indices = IndicesOf(items);
    EXPECT_EQ(CmTimes(indices.begin() + 4, indices.end()), Range(10, 33));

    chain->UpdateConfiguration("lifted", "false");
    camera.PushLive(CmClip(clip.begin() + 33, clip.end()));
    // Packets 33 to 39 continue the group from 30, of which the first packets have gone out coded.
    // With the masks back they can neither pass nor be decoded on their own, so nothing may come.
    EXPECT_EQ(Describe(chain.PullAll()), "");
}

TEST(ConditionalVideoDecoder, FollowsLiftedMasksInTheMiddleOfAWalk) {
    CmSourceScript camera;
    camera.AddRecords(StampInCodingOrder(GetWhiteClip()));
    camera.SetMask(0, 1, MakeRemovableMask());
    CmTestChain chain(camera, Nest({"conditional_video_decoder removable_masks_lifted='true' "
                                    "removable_masks_lifted_update_key='lifted'"}));
    CmItems items;
    chain.Connect()->MoveFirst();
    items.push_back(chain.Get());
    chain->UpdateConfiguration("lifted", "false");
    items.push_back(chain.Get());
    chain->UpdateConfiguration("lifted", "true");
    while (chain->MoveNext() == StatusSuccess) items.push_back(chain.Get());
    // The first record passes, then its first picture is delivered again, decoded and masked.
    // After lifting, the other nine pictures of that group still come one by one, without a mask.
    // The remaining three groups pass as one record each, which makes 14 items.
    EXPECT_EQ(Describe(items), "P#.........PPP");
}

struct SmExportCase {
    const char* name;
    std::string stages;
    bool passes;
};
class CmExportChain : public testing::TestWithParam<SmExportCase> {};

TEST_P(CmExportChain, DeliversEveryPictureOnceAndGoesOnBehindDamage) {
    // Groups 1, 2, 3 and 5 are masked, and group 2 cannot be decoded.
    static const CmClip sound = MakeVideoClip({.width = 64, .height = 48, .pictures = 30, .source = "color=c=white"});
    CmClip clip = sound;
    const std::uint8_t garbage[] = {1, 2, 3, 4, 5, 6};
    // Replaces the third group by six bytes of nonsense for each packet, while times and group
    // stay valid. The source still finds these records, but they cannot be decoded.
    for (std::int64_t i = 10; i < 15; ++i)
        clip[static_cast<std::size_t>(i)] = MakeVideoPacket(SmVideoCodec::H264, garbage, TimeOf(i), TimeOf(10));
    CmSourceScript camera;
    camera.AddRecords(clip);
    camera.SetMask(TimeOf(5), 1, PrivacyMaskFromString(TopLeft));
    camera.ClearMask(TimeOf(20));
    camera.SetMask(TimeOf(27), 1, PrivacyMaskFromString(TopLeft));
    camera.SetProperty(0, ExportDisallowed, CmBooleanProperty(true));
    camera.SetProperty(0, OriginalDataForSigning, CmDataProperty(nullptr));

    CmTestChain chain(camera, GetParam().stages);
    const CmItems items = chain.Connect({ExportDisallowed, Transcoded, OriginalDataForSigning}).Walk();
    CmTimes pictures, expected = Range(0, 30);
    // Pictures 10 to 14 are lost with their group, so 25 remain. None may be repeated and no other
    // may be missing.
    expected.erase(expected.begin() + 10, expected.begin() + 15);
    for (const CmItem& item : items) {
        // Groups begin at 0, 5, 10 and so on. The unmasked ones are those at 0 and 20, and a
        // passing group is one item with the time of its key frame.
        const bool passed = GetParam().passes && (IndexOf(*item) == 0 || IndexOf(*item) == 20);
        EXPECT_EQ(item->GetProperty(Transcoded) == nullptr, passed);
        // Data for signing belongs to the stored bytes, so it must be gone from whatever was
        // decoded. The ban on exporting must stay on every item.
        EXPECT_EQ(item->GetProperty(OriginalDataForSigning) != nullptr, passed);
        EXPECT_EQ(ValueOf<ImBooleanProperty>(*item, ExportDisallowed), true);
        if (IsImage(*item))
            pictures.push_back(IndexOf(*item));
        else
            for (const ImMediaData* element : ElementsOf(*item)) pictures.push_back(IndexOf(*element));
    }
    EXPECT_EQ(pictures, expected);

    // The walk has left the chain on its last item, which is therefore the first one going back.
    CmTimes backward{IndexOf(*chain.Get())};
    while (chain->MovePrevious() == StatusSuccess) backward.insert(backward.begin(), IndexOf(*chain.Get()));
    EXPECT_EQ(backward, IndicesOf(items));
    EXPECT_EQ(chain->MoveTo(TimeOf(12), MoveToMode::TimeOrBefore), StatusNone);
    EXPECT_EQ(chain->MoveTo(TimeOf(12), MoveToMode::TimeOrAfter), StatusSuccess);
    // The search forward has to skip the rest of the group that cannot be decoded and arrive at
    // the next one.
    EXPECT_EQ(IndexOf(*chain.Get()), 15);
    if (!GetParam().passes) return;

    chain->MoveFirst();
    const CmItem record = chain.Get();
    EXPECT_EQ(ValueOf<ImStringProperty>(*record, DecoderImplementation), "none");
    // Getting the record twice must give the same memory, so passing makes no copy of the video.
    // The next line compares its bytes with those put in.
    EXPECT_EQ(ElementsOf(*record)[1]->GetDataPointer(), ElementsOf(*chain.Get())[1]->GetDataPointer());
    EXPECT_TRUE(std::equal(clip[1].bytes.begin(), clip[1].bytes.end(), ElementsOf(*record)[1]->GetDataPointer()));
}
const std::string Encoder = "jpeg_encoder non_bitmap_pass_through='true'";
// In the first two rows, what passes the decoder coded must also get through the stages around it,
// so these are told to hand on anything but bitmaps. The clip is H.264, so asking for JPEG makes
// "Stills" decode it all.
INSTANTIATE_TEST_SUITE_P(
    , CmExportChain,
    testing::Values(
        SmExportCase{"Database", Nest({Encoder, "conditional_video_decoder"}), true},
        SmExportCase{"VideoFile",
                     Nest({Encoder, "image_filled_resize width='64' height='48' non_bitmap_pass_through='true'",
                           "conditional_video_decoder pass_format='h264' pass_width='64' pass_height='48'"}),
                     true},
        SmExportCase{"Stills", Nest({Encoder, "conditional_video_decoder pass_format='jpeg' number_of_threads='-1'"}),
                     false},
        SmExportCase{"Bitmaps", Nest({"image_color_format_convert format='RGB24' row_alignment='4'", "video_decoder"}),
                     false}),
    NameOfRow);

}  // namespace
