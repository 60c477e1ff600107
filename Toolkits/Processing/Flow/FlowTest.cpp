/*
 * Checks the stages that drop, pace or label items, mostly by the begin times of what they let
 * through. A scripted camera supplies the items, and TimeOf(i) lies 40 ms times i after
 * ClipBeginTime, so packet 5 shows up as 200. Where time matters a manual clock stands still until
 * the test moves it, which makes the waits exact.
 */
#include <gtest/gtest.h>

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
using NmTimeStamp::CmTimeSpan;

// Packets that only look like video, in groups of five.
CmClip MakePackets(std::int64_t first, std::int64_t end) {
    // The last argument of MakeVideoPacket is the time of the packet's key frame. Packet 7 names
    // packet 5, while 0, 5 and 10 name themselves and so are key frames.
    const std::uint8_t payload[] = {1};
    CmClip clip;
    for (std::int64_t i = first; i < end; ++i)
        clip.push_back(MakeVideoPacket(SmVideoCodec::H264, payload, TimeOf(i), TimeOf(i - i % 5)));
    return clip;
}

// Pulls items that are ready, and returns their times since the start of the clip. The manual clock keeps the timeout
// from expiring.
CmTimes PullTimes(CmTestChain& chain, std::size_t count) {
    const CmManualClock clock;
    CmTimes times;
    while (times.size() < count) times.push_back(chain.Pull(1)->GetBeginTimeStamp() - ClipBeginTime);
    return times;
}

// The picture at 520 comes only 240 ms after the one at 280, which itself came 280 ms after the
// first. The stage therefore counts from its schedule and not from the last picture it delivered.
// A step back from 5210 to 4500 is dropped, but the step to 2000 restarts the schedule. The event
// passes whatever its time.
TEST(SubSampler, KeepsItsScheduleAndRestartsIt) {
    CmSourceScript camera;
    for (std::int64_t i = 0; i <= 25; ++i) camera.PushLive(MakeWhiteImageItem(2, 2, TimeOf(i)));
    // A pause, a small step back, an event, and a clock that is set back.
    for (const std::int64_t time : {5000, 5200, 5210, 4500})
        camera.PushLive(MakeWhiteImageItem(2, 2, ClipBeginTime + time));
    camera.PushLive(MakeEvent(ClipBeginTime + 1));
    for (const std::int64_t time : {2000, 2040, 2250}) camera.PushLive(MakeWhiteImageItem(2, 2, ClipBeginTime + time));
    CmTestChain chain(camera, Nest({"video_subsampler"}));
    // A pull with no time to wait gives nothing here, but it loses nothing either, as time 0 still
    // comes first.
    EXPECT_EQ(chain.Start().Pull(0), nullptr);
    EXPECT_EQ(PullTimes(chain, 10), (CmTimes{0, 280, 520, 760, 1000, 5000, 5210, 1, 2000, 2250}));
}

TEST(SubSampler, LetsOnlyKeyFramesOfCodedMediaThrough) {
    CmSourceScript camera;
    camera.PushLive(MakeMetadataPacket("<a/>", ClipBeginTime));
    camera.PushLive(MakePackets(1, 21));
    // The interval is shorter than the 40 ms between packets, so the schedule holds nothing back,
    // and what is dropped is dropped for not being a key frame.
    CmTestChain chain(camera, Nest({"video_subsampler interval='10'"}));
    EXPECT_EQ(PullTimes(chain.Start(), 4), (CmTimes{200, 400, 600, 800}));
}

TEST(SkipToCatchUp, JumpsToTheNewestGroupAndKeepsEvents) {
    CmSourceScript camera;
    camera.PushLive(MakePackets(0, 3));
    camera.PushLive(MakeEvent(ClipBeginTime + 1));
    camera.PushLive(MakePackets(3, 7));
    camera.PushLive(MakeEvent(ClipBeginTime + 2));
    camera.PushLive(MakePackets(7, 8));
    CmTestChain chain(camera, Nest({"skip_to_catch_up enable_update_key='enable'"}));
    // Packet 5 begins the newest group, so packets 0 to 4 are dropped. The event that lay between
    // them is kept and comes first.
    EXPECT_EQ(PullTimes(chain.Start(), 2), (CmTimes{1, 200}));
    chain->UpdateConfiguration("enable", "FALSE");
    camera.PushLive(MakePackets(8, 11));
    // With the stage switched off, packets 6 to 9 come out although key frame 10 is already
    // waiting. The second event keeps its place after packet 6.
    EXPECT_EQ(PullTimes(chain, 6), (CmTimes{240, 2, 280, 320, 360, 400}));
}

TEST(SkipToCatchUp, DropsNoVideoForAudioOrMetadata) {
    CmSourceScript camera;
    camera.PushLive(MakePackets(0, 2));
    camera.PushLive(MakeAudioClip({.milliseconds = 20, .samplesPerPacket = 80, .beginTime = TimeOf(1) + 1}));
    camera.PushLive(MakeMetadataPacket("<a/>", TimeOf(1) + 30));
    camera.PushLive(MakePackets(2, 4));
    CmTestChain chain(camera, Nest({"skip_to_catch_up"}));
    // The audio packets lie at 41 and 51, and the newer one replaces the older. Neither they nor
    // the metadata at 70 push out the video at 40.
    EXPECT_EQ(PullTimes(chain.Start(), 6), (CmTimes{0, 40, 51, 70, 80, 120}));
}

TEST(SkipToCatchUp, LooksAheadOnlyWithinItsLimits) {
    for (const std::string limit : {"gop_queue_limit='4'", "lookahead_limit='4'"}) {
        CmSourceScript camera;
        camera.PushLive(MakePackets(0, 20));
        CmTestChain chain(camera, Nest({"skip_to_catch_up " + limit}));
        EXPECT_EQ(PullTimes(chain.Start(), 1), CmTimes{0});
        // The next key frame after 0 is the sixth item. The stage stops looking after four calls,
        // so it finds none and delivers packet 0.
        EXPECT_EQ(camera.CountCalls(SmCall::GetLiveData), 4);
    }
}

TEST(SetProperty, MakesEachKindOfProperty) {
    CmSourceScript camera;
    camera.AddRecords(MakePackets(0, 5));
    camera.SetProperty(0, ExportDisallowed, CmBooleanProperty(true));
    const auto get = [&](const std::string& settings) {
        return std::move(
            CmTestChain(camera, Nest({"set_property " + settings})).Connect({ExportDisallowed}).Walk().at(0));
    };
    // Only the exact text "true" makes a boolean property true.
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*get("name='A' type='boolean' value='True'"), "A"), false);
    // The type is compared with its case as well, so "Boolean" gives a string property.
    EXPECT_EQ(ValueOf<ImStringProperty>(*get("name='A' type='Boolean' value='true'"), "A"), "true");
    EXPECT_EQ(ValueOf<ImBooleanProperty>(*get(""), ExportDisallowed), true);
    // For a privacy mask a misspelt setting, a name in the wrong case or an unreadable value must
    // throw, because otherwise the pictures would go out without their mask.
    for (const char* mistake :
         {"name='Privacy_Mask' value='x'", "name='Privacy_Mask' valeu='1x1;1'", "nmae='Privacy_Mask' value='1x1;1'",
          "name='privacy_mask' value='1x1;1'", "name='Privacy_Mask' value='1x1;1' enable='yes'"})
        EXPECT_THROW(get(mistake), ImConfigurationError) << mistake;

    CmTestChain chain(camera, Nest({"set_property name='Privacy_Mask' value='1x1;1' value_update_key='mask'"}));
    chain.Connect()->MoveFirst();
    // The id stays the same from item to item and goes up by one with the update, so a change of
    // mask can be told from the id.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(GetPrivacyMaskProperty(*chain.Get())->GetMaskId(), 42u);
    chain->UpdateConfiguration("mask", "2x1;10");
    EXPECT_EQ(GetPrivacyMaskProperty(*chain.Get())->GetMaskId(), 43u);
}

TEST(SetProperty, LeavesTheOtherProperties) {
    const std::string a = "set_property name='A' value='1'", b = "set_property name='B' value='2'";
    // The last stage in a list is nearest to the source. In the fourth chain B is set before the
    // resizing and the encoding and has to survive both, while A is added after them.
    for (const std::string& stages :
         {Nest({a, b}), Nest({a, "skip_to_catch_up", b}), Nest({a, "stream_motion_detection", b}),
          Nest({a, "jpeg_encoder", "image_resize", b, "video_decoder apply_privacy_mask='false'"})}) {
        CmSourceScript camera;
        camera.PushLive(MakeVideoClip({.pictures = 5}));
        camera.SetMask(0, 1, PrivacyMaskFromString("1x1;1"));
        camera.SetProperty(0, "Foreign", CmBooleanProperty(true));
        CmTestChain chain(camera, stages);
        const CmItem item = chain.Start().Pull();
        EXPECT_EQ(ValueOf<ImStringProperty>(*item, "A"), "1") << stages;
        EXPECT_EQ(ValueOf<ImStringProperty>(*item, "B"), "2") << stages;
        EXPECT_NE(GetPrivacyMaskProperty(*item), nullptr) << stages;
        // The encoder and the resizer make new items. These keep the mask and what "set_property"
        // added, but not a property unknown to the stages.
        const bool isNewItem = stages.find("jpeg") != std::string::npos;
        EXPECT_EQ(item->GetProperty("Foreign") != nullptr, !isNewItem) << stages;
    }
}

class CmSyntheticLiveTest : public testing::Test {
protected:
    // Advances the clock in steps of 5 ms until an item comes, and returns how long that took.
    std::int64_t Await(CmTestChain& chain) {
        std::int64_t waited = 0;
        // Pulls before it moves the clock, so an item that is ready gives 0. After 1000 ms it
        // gives up and leaves the item null.
        for (; !(item = chain.Pull()) && waited < 1000; waited += 5) clock.Advance(CmTimeSpan::FromMilliseconds(5));
        return waited;
    }
    // Returns the part of the error's details after the last ": ", or an empty string if no stream
    // error came. In that case the member item holds what Await got.
    std::string FailureOf(CmTestChain& chain) {
        try {
            Await(chain);
        } catch (const ImStreamError& error) {
            return error.GetDetails().substr(error.GetDetails().rfind(": ") + 2);
        }
        return "";
    }

    CmManualClock clock;
    CmSourceScript camera{SmSourceKind::Playback};
    CmItem item;
};

TEST_F(CmSyntheticLiveTest, PacesStampsAndRepeatsTheSpan) {
    camera.AddRecords(MakePackets(0, 15));
    CmTestChain chain(camera,
                      Nest({"synthetic_live start_time='2023-11-14T22:13:20.2Z' end_time='2023-11-14T22:13:20.44Z'"}));
    chain.Start();
    std::int64_t keyFrameTime = 0;
    for (int i = 0; i < 14; ++i) {
        // The span from 200 to 440 ms holds packets 5 to 11, so a round has seven items and 14
        // items make two rounds. Each round begins with a wait of 125 ms, and the packets within
        // it keep their distance of 40 ms.
        ASSERT_EQ(Await(chain), i % 7 == 0 ? 125 : 40) << i;
        const std::int64_t now = NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now).GetAsMilliseconds();
        const CmGenericVideoStreamDataPacket packet(item->GetDataPointer(), item->GetDataSize());
        // Packets 5 and 10, at places 0 and 5 of a round, are the key frames. The packets after
        // them must name the time at which that key frame was delivered, not the recorded one.
        if (i % 7 % 5 == 0) keyFrameTime = now;
        EXPECT_EQ(item->GetBeginTimeStamp(), now);
        EXPECT_EQ(packet.GetEndTimeStamp().GetAsMilliseconds(), now);
        EXPECT_EQ(packet.GetBeginTimeStamp().GetAsMilliseconds(), keyFrameTime);
        EXPECT_EQ(dynamic_cast<ImMediaData&>(*item).GetMediaBodySize(), 1u);
    }
    clock.SetWallTime(NmTimeStamp::CmTimeStamp(ClipBeginTime));
    // The wall clock was set far back, but the wait before the third round is unchanged.
    EXPECT_EQ(Await(chain), 125);
}

TEST_F(CmSyntheticLiveTest, WaitsForTheEndOfTheLastAudioPacket) {
    CmClip clip = MakeAudioClip({.milliseconds = 100, .samplesPerPacket = 800});
    camera.AddRecords(clip);
    camera.AddRecord({MakeMetadataPacket("<a/>", ClipBeginTime + 10)});
    CmTestChain chain(camera, Nest({"synthetic_live"}));
    EXPECT_EQ(Await(chain.Start()), 125);
    // The metadata begins 10 ms after the audio, but the audio packet holds 800 samples, which are
    // 100 ms at 8 kHz. The wait runs to its end.
    EXPECT_EQ(Await(chain), 100);
}

TEST_F(CmSyntheticLiveTest, ReportsWhyItStops) {
    CmTestChain chain(camera, Nest({"synthetic_live repeat='False' real_time='false' exception_interval='2'"}));
    EXPECT_EQ(FailureOf(chain.Start()), "Unable to move. ");
    camera.AddRecords(MakePackets(0, 3));
    EXPECT_EQ(FailureOf(chain), "At end and not repeating");
    chain.live->StopLiveStream();
    EXPECT_EQ(FailureOf(chain.Start()), "");
    // The exception takes the place of packet 1, which is not delivered afterwards: the next item
    // is packet 2.
    EXPECT_EQ(FailureOf(chain), "Exception threshold reached");
    EXPECT_EQ(FailureOf(chain), "");
    EXPECT_EQ(IndexOf(*item), 2);
    EXPECT_EQ(FailureOf(chain), "At end and not repeating");
    CmTestChain early(camera, Nest({"synthetic_live end_time='2000-01-01T00:00:00Z'"}));
    EXPECT_EQ(FailureOf(early.Start()), "First frame was later than endTime");
}

TEST_F(CmSyntheticLiveTest, GivesElementsTheMaskOfTheirVectorAndFollowsItsUpdates) {
    camera.AddRecords(MakePackets(0, 5));
    for (const std::string realTime : {"true", "false"}) {
        CmTestChain chain(camera, Nest({"synthetic_live real_time='" + realTime + "'",
                                        "set_property name='Export_Disallowed' type='boolean' value='true'",
                                        "set_property name='Privacy_Mask' value='1x1;1' value_update_key='mask'"}));
        Await(chain.Connect({PrivacyMask, ExportDisallowed}).Start());
        EXPECT_EQ(GetPrivacyMaskProperty(*item)->GetMaskId(), 42u);
        // The next packet is 40 ms away, so this pull only begins to wait for it. That packet must
        // still carry the mask from the update that follows, and must not come later because of
        // it.
        chain.Pull();
        chain->UpdateConfiguration("mask", "2x1;10");
        EXPECT_EQ(Await(chain), 40);
        EXPECT_EQ(GetPrivacyMaskProperty(*item)->GetMaskId(), 43u);
        EXPECT_EQ(ValueOf<ImBooleanProperty>(*item, ExportDisallowed), true);
    }
}

}  // namespace
