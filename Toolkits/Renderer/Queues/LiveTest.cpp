/*
 * Tests what a live queue shows, and when, by driving it as a source and a render thread would.
 * The fixture puts packets of numbered pictures into mQueue, moves a manual clock and takes
 * images; the number read back from a surface tells which picture it is. Many expectations rest on
 * the shared clip having a key frame at every fifth picture, so that a queue that has lost its
 * reference resumes at 5, 10 and so on. Tests that need other parameters call Open before they put
 * anything.
 */
#include <Ostrakit/PropertyKeys.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <future>
#include <set>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "Platform/Testing/TestGraphics.h"
#include "Testing/ManualClock.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Renderer/Queues/ImageQueueLive.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;

struct SmTargetCase {
    const char* name;
    SmPixelSize video, window;
    bool keepsAspectRatio, hasSquarePixels;
    SmPixelSize target;
};
// GoogleTest finds this by the type's namespace and prints the name instead of the bytes of the
// case.
void PrintTo(const SmTargetCase& c, std::ostream* out) { *out << c.name; }
class CmTargetSize : public testing::TestWithParam<SmTargetCase> {};

TEST_P(CmTargetSize, FitsTheWindow) {
    const SmTargetCase& c = GetParam();
    SmImageRenderingParameters parameters = MakeWindow(c.window.width, c.window.height);
    parameters.keepAspectRatio = c.keepsAspectRatio;
    EXPECT_EQ(ComputeTargetSize(c.video, c.hasSquarePixels, parameters), c.target);
}
// Sides are rounded up to even numbers, so 641 becomes 642. With the aspect ratio kept, 1920x1080
// in 480x480 gives 480 * 1080 / 1920 = 270 lines. Pixels that are not square may be enlarged: 240
// lines grow to 1080, by 4.5, and 320 columns to 1440. A window with a negative side leaves the
// video's size as it is, odd sides included.
INSTANTIATE_TEST_SUITE_P(
    , CmTargetSize,
    testing::Values(SmTargetCase{"OddSidesRoundUp", {1920, 1080}, {641, 361}, false, true, {642, 362}},
                    SmTargetCase{"AspectRatioIsKept", {1920, 1080}, {480, 480}, true, true, {480, 270}},
                    SmTargetCase{"SquarePixelsAreNotEnlarged", {320, 240}, {1920, 1080}, true, true, {320, 240}},
                    SmTargetCase{"OtherPixelsAre", {320, 240}, {1920, 1080}, true, false, {1440, 1080}},
                    SmTargetCase{"NegativeWindow", {321, 241}, {-1, 10}, true, true, {321, 241}},
                    SmTargetCase{"NoSideVanishes", {4000, 2}, {100, 100}, true, true, {100, 2}},
                    SmTargetCase{"HugeWindow", {320, 240}, {INT32_MAX, INT32_MAX}, false, false, {8190, 8190}}),
    [](const auto& info) { return std::string(info.param.name); });

// Encoded once and shared by the tests, hence const. A test that changes a packet must copy it.
const CmClip& GetClip() {
    static const CmClip clip = MakeNumberedClip({.pictures = 100});
    return clip;
}

class CmLiveQueue : public testing::Test {
protected:
    // Destroys the former queue with its pictures before it makes the new one. Clock and observer
    // go on, so the observer's counts are not reset.
    void Open(const SmImageRenderingParameters& parameters) {
        mQueue.emplace(SmImageQueueSettings{parameters}, mObserver);
    }

    // The result does not keep the packet alive, so a test can see from it whether the queue still
    // does.
    std::weak_ptr<const ImData> Put(const SmClipPacket& packet, const ImProperty* mask = nullptr) {
        return Put(packet, PropertyKeys::PrivacyMask, mask);
    }
    std::weak_ptr<const ImData> Put(const SmClipPacket& packet, const char* name, const ImProperty* property) {
        auto properties = std::make_unique<CmPropertySet>();
        // The set gets a copy, so that one mask can be put with many packets.
        if (property != nullptr) properties->SetProperty(name, property->Clone());
        const std::shared_ptr<const ImData> data = CmMediaDataFactory().CreateSingleMediaData(
            packet.bytes.data(), packet.bytes.size(), ToTimeStamp(packet.time), std::move(properties));
        mQueue->PutData(data);
        return data;
    }
    void Advance(std::int64_t milliseconds = FrameInterval) {
        mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(milliseconds));
    }
    // Feeds pictures at their own pace, and returns the numbers of those that were shown.
    std::vector<int> Play(int first, int end) {
        // One packet and one attempt to take an image per interval. The clock also advances when
        // nothing is shown, because the step belongs to the loop head.
        std::vector<int> shown;
        for (int i = first; i < end; ++i, Advance()) {
            Put(GetClip()[i]);
            const auto image = TakeImage(*mQueue);
            if (!image || !image->surface) continue;
            shown.push_back(static_cast<int>((image->time - ClipBeginTime) / FrameInterval));
            // The number drawn in the picture wraps at 24, so picture 50 reads as 2. This checks
            // that the content belongs to the time.
            EXPECT_EQ(ReadSurface(image->surface).GetNumber(), shown.back() % 24);
        }
        return shown;
    }
    DxSurfacePtr Snapshot() { return mQueue->GetShownPicture().DecodeSnapshot(MakeWindow()); }

    // The order of these members matters: graphics, clock and observer must exist before the queue
    // is made, and they outlive it because members are destroyed in reverse.
    NmPlatform::CmTestGraphics& mGraphics = NmPlatform::CmTestGraphics::Install();
    CmManualClock mClock;
    SmTestQueueObserver mObserver;
    std::optional<CmImageQueueLive> mQueue{std::in_place, SmImageQueueSettings{MakeWindow()}, mObserver};
    const CmPrivacyMaskProperty mMask{1, MakeGreenMask()};
    const SmHeldMasks mNewMask{std::make_shared<CmPrivacyMaskProperty>(mMask), 0};
};
using Numbers = std::vector<int>;

TEST_F(CmLiveQueue, ShowsEachPictureAtOnceFromTheFirstKeyFrame) {
    EXPECT_EQ(TakeImage(*mQueue)->status, ImageStatus::NoPictureYet);
    EXPECT_EQ(Snapshot(), nullptr);
    // Pictures 3 and 4 depend on a key frame that was not put, so 5 is the first to appear.
    EXPECT_EQ(Play(3, 9), Numbers({5, 6, 7, 8}));
    const SmTestPicture snapshot = ReadSurface(Snapshot());
    EXPECT_EQ(snapshot.width, 176);
    EXPECT_EQ(snapshot.GetNumber(), 8);

    mQueue->UpdateRenderingParameters(MakeWindow(44, 100));
    Put(GetClip()[9]);
    const auto image = TakeImage(*mQueue);
    // The width limits the size: 144 * 44 / 176 = 36. The image still reports the full size of the
    // video.
    EXPECT_EQ(image->GetTextureSize(), (SmPixelSize{44, 36}));
    EXPECT_EQ(image->imageSize, (SmPixelSize{176, 144}));
}

TEST_F(CmLiveQueue, DrawsTheMaskOfAnUpdateOnAllPicturesThatItShowsAfterwards) {
    SmImageRenderingParameters parameters = MakeWindow();
    parameters.latency = 10 * FrameInterval;
    Open(parameters);
    for (int i = 0; i < 10; ++i) Put(GetClip()[i]);
    EXPECT_NE(GetRightSide(TakeImage(*mQueue)->surface), "green green");
    mQueue->UpdateMasks({}, mNewMask);
    EXPECT_EQ(GetRightSide(Snapshot()), "green green");
    // The clock stands still, so the update alone makes no further picture due.
    EXPECT_FALSE(TakeImage(*mQueue));
    Put(GetClip()[10], &mMask);
    EXPECT_EQ(GetRightSide(TakeImage(*mQueue)->surface), "green green") << "The next picture is shown at once.";
}

// Covers both places where a picture can wait for an update: packets already given to the decoder,
// whose pictures come out later because of reordering, and packets that were put off undecoded.
TEST_F(CmLiveQueue, DrawsItOnPicturesThatWereReorderedOrPutOff) {
    const CmClip clip = MakeNumberedClip({.pictures = 12, .groupLength = 12, .bPictures = 2});
    for (int i = 0; i < 6; ++i) Put(clip[i]);
    for (int i = 6; i < 10; ++i)
        mQueue->PutOff(CmMediaDataFactory().CreateSingleMediaData(clip[i].bytes.data(), clip[i].bytes.size(), {},
                                                                  std::make_unique<CmPropertySet>()));
    mQueue->UpdateMasks({}, mNewMask);
    int shown = 0;
    // The condition is tested before each round, so the round in which DecodePutOff returns false
    // still takes its image.
    for (bool isLeft = true; isLeft; Advance()) {
        isLeft = mQueue->DecodePutOff();
        mQueue->OnIdle();
        const auto image = TakeImage(*mQueue);
        if (!image) continue;
        ++shown;
        EXPECT_EQ(GetRightSide(image->surface), "green green") << image->time;
    }
    // Without this, the test would pass if no image had come out at all.
    EXPECT_GE(shown, 3);
}

TEST_F(CmLiveQueue, ForgetsPicturesIntoWhichAnOldMaskWasDrawn) {
    const CmClip clip = MakeNumberedClip({.codec = SmVideoCodec::JPEG, .pictures = 2});
    Put(clip[0]);
    EXPECT_TRUE(TakeImage(*mQueue)->surface);
    mQueue->PutOff(CmMediaDataFactory().CreateSingleMediaData(clip[1].bytes.data(), clip[1].bytes.size(), {},
                                                              std::make_unique<CmPropertySet>()));
    mQueue->UpdateMasks({}, {nullptr, 1});
    // The update leaves neither the packet that was put off nor the picture on the screen, which
    // could still contain the old mask.
    EXPECT_FALSE(mQueue->DecodePutOff());
    EXPECT_EQ(Snapshot(), nullptr);
}

TEST_F(CmLiveQueue, LimitsTheFrameRateAlsoAfterTheCamerasClockWentBack) {
    mQueue->SetMaximumFrameRate(5);
    // At 25 pictures a second, a limit of 5 lets every fifth one through. The second run starts 50
    // pictures earlier; measured against the time of picture 60, none of it would be due.
    EXPECT_EQ(Play(50, 62), Numbers({50, 55, 60}));
    EXPECT_EQ(Play(0, 7), Numbers({0, 5}));
}

TEST_F(CmLiveQueue, ShowsAsManyPicturesAsItMayAlthoughTheirTimesJitter) {
    const CmClip clip = MakeNumberedClip({.codec = SmVideoCodec::JPEG, .pictures = 50, .groupLength = 1});
    for (const int limit : {25, 20, 10}) {
        Open(MakeWindow());
        mQueue->SetMaximumFrameRate(limit);
        int shown = 0;
        for (int i = 0; i < 50; ++i, Advance()) {
            // The offsets run through -2, 0, 2, -1 and 1 ms, so neighbours can be 3 ms closer than
            // the regular interval. A strict comparison of distances would then drop pictures even
            // at a limit of 25.
            const std::int64_t time = TimeOfPicture(i) + i * 7 % 5 - 2;
            Put(MakeVideoPacket(SmVideoCodec::JPEG, clip[i].GetPayload(), time, time));
            shown += TakeImage(*mQueue).has_value();
        }
        // The 50 pictures last two seconds, hence twice the limit.
        EXPECT_NEAR(shown, 2 * limit, 2);
    }
}

TEST_F(CmLiveQueue, KeepsItsBufferWhenTheCamerasClockIsSetBack) {
    SmImageRenderingParameters parameters = MakeWindow();
    parameters.latency = 200;
    Open(parameters);
    Play(20, 100);
    const Numbers shown = Play(0, 20);
    // The numbers begin with the old pictures that were still in the buffer, so nearly every one
    // of the 20 rounds shows something.
    EXPECT_GE(std::ssize(shown), 19);
    // A latency of 200 ms is five intervals, which puts the last picture at about 14.
    EXPECT_NEAR(shown.back(), 19 - 200 / FrameInterval, 1);
}

TEST_F(CmLiveQueue, DecodesNothingOverWhatWasDroppedOnTheWay) {
    Play(0, 2);
    const CmBooleanProperty isTrue(true);
    // Picture 2 is left out, and the property tells the queue so. Picture 4 depends on the lost
    // one as well, and the key frame 5 ends the pause.
    Put(GetClip()[3], FollowsLoss, &isTrue);
    EXPECT_FALSE(TakeImage(*mQueue));
    EXPECT_EQ(Play(4, 8), Numbers({5, 6, 7}));
}

TEST_F(CmLiveQueue, BuildsUpItsLatencyAndFollowsAPictureThatIsAhead) {
    SmImageRenderingParameters parameters = MakeWindow();
    parameters.latency = 200;
    Open(parameters);
    const Numbers shown = Play(0, 80);
    // The numbers start at 0, so a last number one below the count means that there is no gap.
    EXPECT_EQ(shown.back() + 1, std::ssize(shown)) << "No picture is lost while the buffer builds up.";
    EXPECT_NEAR(shown.back(), 79 - 200 / FrameInterval, 1);

    // By its time, 95 is 16 intervals after 79, but it is shown once the latency of 200 ms has
    // passed. It is a key frame and needs none of the pictures between.
    Put(GetClip()[95]);
    EXPECT_EQ(TakeImage(*mQueue)->time, TimeOfPicture(79));
    Advance(200);
    EXPECT_EQ(TakeImage(*mQueue)->time, TimeOfPicture(95));
}

TEST_F(CmLiveQueue, ShowsEveryPictureOfAStreamThatCatchesUp) {
    // The clock gains 1 ms less than the pictures at each step, so the last ones are about 100 ms
    // ahead of it. They must still be shown on arrival, not held back until the clock has caught
    // up.
    const auto advance = [&] { Advance(FrameInterval - 1); };
    for (int i = 0; i < 100; ++i, advance()) {
        Put(GetClip()[i]);
        EXPECT_EQ(TakeImage(*mQueue)->time, TimeOfPicture(i));
    }
}

TEST_F(CmLiveQueue, PreparesOnlyTheFirstAndTheLastPictureOfABurst) {
    for (int i = 0; i < 5; ++i) Put(GetClip()[i]);
    // The clock stands still, so the five pictures arrive together. The first and the last are
    // kept, and the three between count as overflows.
    EXPECT_EQ(mObserver.GetCount(DiagnosticsKeys::Overflows), 3);
    mQueue->OnIdle();
    EXPECT_EQ(TakeImage(*mQueue)->time, TimeOfPicture(4));
    EXPECT_FALSE(TakeImage(*mQueue));
    EXPECT_EQ(Play(5, 7), Numbers({5, 6}));
}

TEST_F(CmLiveQueue, TheRenderThreadNeitherWaitsForTheSourceNorFreesItsPictures) {
    // The queue reports its size while it is locked.
    struct SmImpatientObserver : SmTestQueueObserver {
        CmDiagnosticsLogger& GetDiagnostics() override {
            // Takes an image on another thread and waits for it while the caller holds the lock.
            // If TakeImage waited for that lock, neither side could go on and the test would hang.
            if (queue != nullptr) std::async(std::launch::async, [&] { TakeImage(*queue); }).get();
            return logger;
        }
        CmImageQueueLive* queue = nullptr;
    } observer;
    mQueue.emplace(SmImageQueueSettings{MakeWindow()}, observer);
    const std::weak_ptr<const ImData> first = Put(GetClip()[0]);
    EXPECT_TRUE(TakeImage(*mQueue));
    observer.queue = &*mQueue;
    // Picture 5 is a key frame and starts a new group.
    Put(GetClip()[5]);
    observer.queue = nullptr;
    EXPECT_TRUE(TakeImage(*mQueue));
    // Taking the new image does not release the old group on the render thread; the source's
    // OnIdle does that further down.
    EXPECT_FALSE(first.expired());
    Put(GetClip()[10]);  // Until then, pictures could refer to that group.
    mQueue->OnIdle();
    EXPECT_TRUE(first.expired());
}

TEST_F(CmLiveQueue, StaysSmallWhenNobodyDrawsAndTimeStandsStill) {
    std::vector<std::weak_ptr<const ImData>> packets;
    for (int i = 0; i < 200; ++i) packets.push_back(Put(GetClip()[0]));
    // The bounds stay far below 200, so what is kept does not grow with the number of packets.
    EXPECT_LT(std::count_if(packets.begin(), packets.end(), [](const auto& each) { return !each.expired(); }), 12);
    EXPECT_LT(mGraphics.GetLiveTextureCount(), 16u);
}

TEST_F(CmLiveQueue, KeepsFewSurfacesWhileItsWindowIsResized) {
    auto& adapters = NmHardwareInformation::CmDX11Information::GetInstance();
    for (const bool hasTwoAdapters : {false, true}) {
        SCOPED_TRACE(hasTwoAdapters);
        Open(MakeWindow());
        mGraphics.HoldFences();
        Put(GetClip()[0]);
        if (hasTwoAdapters) {  // The first one decodes, and the second one renders.
            NmPlatform::CmTestGraphics::Install({{}, {.outputs = 2}});
            // The adapter information is a single instance for the process and must be read again
            // after the graphics were replaced.
            adapters.RefreshAdapters();
        }
        mGraphics.ReleaseFences();
        for (int i = 1; i < 60; ++i) {
            // Each round has another width, from 22 to 138, so surfaces of an earlier size cannot
            // simply be used again. If they were kept, the count would pass the limit.
            mQueue->UpdateRenderingParameters(MakeWindow(20 + 2 * i, 144));
            EXPECT_EQ(Play(i, i + 1).size(), 1u);
        }
        EXPECT_LT(mGraphics.GetLiveTextureCount(), 25u);
    }
    // Puts the usual graphics back for the tests that follow.
    NmPlatform::CmTestGraphics::Install();
    adapters.RefreshAdapters();
}

TEST_F(CmLiveQueue, HoldsFourPicturesForABusyDevice) {
    SmImageRenderingParameters parameters = MakeWindow();
    parameters.latency = 1000;
    Open(parameters);
    mGraphics.HoldFences();
    EXPECT_EQ(Play(0, 5), Numbers());
    // While the fences are held, no picture is finished. Four wait, and the fifth is the overflow.
    EXPECT_EQ(mObserver.GetCount(DiagnosticsKeys::Overflows), 1);
    mGraphics.ReleaseFences();
    mQueue->OnIdle();
    // The first picture is still there, so the overflow was not resolved at its expense.
    EXPECT_EQ(TakeImage(*mQueue)->time, ClipBeginTime);
}

TEST_F(CmLiveQueue, ReportsDamageOnceAndResumesAtAKeyFrame) {
    const CmClip clip = MakeNumberedClip({.codec = SmVideoCodec::JPEG, .pictures = 3});
    const std::uint8_t garbage[] = {1, 2, 3, 4, 5, 6, 7, 8};
    Put(clip[0]);
    EXPECT_TRUE(TakeImage(*mQueue)->surface);
    Advance(1000);
    Put(MakeVideoPacket(SmVideoCodec::JPEG, garbage, TimeOfPicture(1), TimeOfPicture(1)));
    EXPECT_EQ(TakeImage(*mQueue)->status, ImageStatus::EndOfData);
    // The failure is reported by one image, not again at the next draw.
    EXPECT_FALSE(TakeImage(*mQueue));
    Put(clip[2]);
    EXPECT_EQ(ReadSurface(TakeImage(*mQueue)->surface).GetNumber(), 2);

    // No decoder takes this codec.
    for (int number = 3; number < 6; ++number, Advance()) {
        Put(MakeVideoPacket(SmVideoCodec::VC1, garbage, TimeOfPicture(number), TimeOfPicture(number)));
        const auto image = TakeImage(*mQueue);
        // All three packets fail, but only the first of them produces an image.
        EXPECT_EQ(image.has_value(), number == 3);
        EXPECT_TRUE(!image || (image->status == ImageStatus::EndOfData && image->codec == SmVideoCodec::VC1));
    }
    EXPECT_EQ(Play(9, 12), Numbers({10, 11})) << "The next key frame is shown at once.";
}

TEST_F(CmLiveQueue, ShowsTheFirstKeyFrameOfReorderedVideoAsSoonAsTheSourceIsIdle) {
    const CmClip clip = MakeNumberedClip({.pictures = 12, .groupLength = 12, .bPictures = 2});
    // Takes the blank that comes before the first picture, so that it is not counted below.
    EXPECT_TRUE(TakeImage(*mQueue));
    Numbers shown;
    for (const SmClipPacket& packet : clip) {
        Put(packet, &mMask);
        mQueue->OnIdle();
        Advance();
        const auto image = TakeImage(*mQueue);
        if (image) shown.push_back(ReadSurface(image->surface).GetNumber());
        EXPECT_TRUE(!image || GetRightSide(image->surface) == "green green");
        // With nothing shown yet this compares -1, so the key frame must appear in the very first
        // round, although the decoder may hold it back for reordering.
        ASSERT_EQ(shown.empty() ? -1 : shown.front(), 0);
    }
    ASSERT_GE(shown.size(), 8u);
    // Finds the first pair that does not increase, so a picture shown out of order fails as well.
    EXPECT_EQ(std::adjacent_find(shown.begin(), shown.end(), std::greater_equal()), shown.end()) << "Shown twice.";
}

TEST_F(CmLiveQueue, DecodesWhatWasSentBeforeTheStartButShowsOnlyWhatFollows) {
    const CmBooleanProperty preamble(true);
    for (int i = 0; i < 3; ++i) Put(GetClip()[i], PropertyKeys::LivePreamble, &preamble);
    EXPECT_EQ(TakeImage(*mQueue)->status, ImageStatus::NoPictureYet);
    // Picture 3 is no key frame. That it appears at once proves that 0 to 2 were decoded.
    EXPECT_EQ(Play(3, 7), Numbers({3, 4, 5, 6}));
}

TEST_F(CmLiveQueue, ABreakEndsAPacketOfManyPictures) {
    std::vector<std::uint8_t> payload;
    for (const SmClipPacket& packet : GetClip())
        payload.insert(payload.end(), packet.GetPayload().begin(), packet.GetPayload().end());
    const SmClipPacket all = MakeVideoPacket(SmVideoCodec::H264, payload, ClipBeginTime, ClipBeginTime);
    mObserver.breakAfter = 10;
    // The packet holds the whole clip of 100 pictures; the few questions counted below show that
    // the break ended it early.
    Put(all);
    EXPECT_LT(mObserver.askedForBreaks, 20u);  // Once for each picture.
    EXPECT_EQ(Play(50, 53).back(), 52);
}

TEST_F(CmLiveQueue, MasksEachPictureAndSnapshotLikeItsOwnPacket) {
    // Picture 3 is coded in packet 1, and the pictures 1 and 2 in the packets 2 and 3.
    const CmClip clip = MakeNumberedClip({.pictures = 10, .groupLength = 10, .bPictures = 2});
    // The expected sets contain the picture coded in the masked packet and the one with the
    // packet's number: packet 1 gives 3 and 1, packet 3 gives 2 and 3, and for packet 0 both are
    // the same.
    for (const auto& [maskedPacket, expected] : {std::pair{0, std::set{0}}, {1, {1, 3}}, {3, {2, 3}}}) {
        SmImageRenderingParameters parameters = MakeWindow();
        parameters.latency = 2000;
        Open(parameters);
        for (int i = 0; i < 10; ++i) Put(clip[i], i == maskedPacket ? &mMask : nullptr);
        std::set<int> masked;
        // A step of 45 ms is a little more than one interval, so the next picture is due at each
        // draw.
        for (int number = 0; number < 6; ++number, Advance(45)) {
            const auto image = TakeImage(*mQueue);
            ASSERT_EQ(ReadSurface(image->surface).GetNumber(), number);
            ASSERT_EQ(ReadSurface(Snapshot()).GetNumber(), number);
            EXPECT_EQ(GetRightSide(Snapshot()), GetRightSide(image->surface));
            if (GetRightSide(image->surface) == "green green") masked.insert(number);
        }
        EXPECT_EQ(masked, expected) << maskedPacket;
    }
}

TEST_F(CmLiveQueue, DropsQueuedPicturesWhenMasksAreNoLongerLifted) {
    SmImageRenderingParameters lifted = MakeWindow();
    lifted.removableMasksLifted = true;
    Open(lifted);
    Put(GetClip()[0], &mMask);
    EXPECT_EQ(GetRightSide(TakeImage(*mQueue)->surface), "green blue");
    Advance(1000);
    Put(GetClip()[1], &mMask);
    // Picture 1 was prepared with its mask lifted and is still queued. Showing it now would reveal
    // what the new parameters hide.
    mQueue->UpdateRenderingParameters(MakeWindow());
    EXPECT_FALSE(TakeImage(*mQueue));
}

TEST_F(CmLiveQueue, ShowsNoPictureIfItsMaskCannotBeDrawn) {
    Play(0, 1);
    mGraphics.Calls().Fail("Draw", NmPlatform::SmGraphicsStatus::OutOfMemory);
    Put(GetClip()[1], &mMask);
    // The queue reports an end rather than showing the picture without its mask. Pictures 2 to 4
    // are lost with it, until the key frame 5.
    EXPECT_EQ(TakeImage(*mQueue)->status, ImageStatus::EndOfData);
    EXPECT_EQ(Play(2, 7), Numbers({5, 6}));
}

TEST_F(CmLiveQueue, FitsAndMasksATurnedPictureAtItsUprightSize) {
    SmClipPacket packet = GetClip()[0];
    // The flags are written into the bytes of a copy, which leaves the shared clip as it is.
    CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size()).SetOrientationFlags(false, false, true);
    Put(packet, &mMask);
    const auto image = TakeImage(*mQueue);
    EXPECT_EQ(image->imageSize, (SmPixelSize{144, 176}));
    // The turned picture is fitted by its height: 144 * 72 / 176 is about 58.9, which becomes the
    // even 60.
    EXPECT_EQ(image->GetTextureSize(), (SmPixelSize{60, 72}));
    for (const DxSurfacePtr& surface : {image->surface, Snapshot()}) {
        EXPECT_EQ(GetRightSide(surface), "green green");
        EXPECT_EQ(ReadSurface(surface).GetColor(0.25, 0.25), "red");
    }
}

}  // namespace
