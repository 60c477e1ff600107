/*
 * Checks the paused and the playing image queue and the digital zoom with recordings made in
 * memory, whose pictures carry a painted number. A scripted camera feeds a source, a cache reads
 * from that source, and each queue gets its data from the cache through a provider. A test moves
 * or synchronizes a queue, lets it decode and then takes the image, often comparing the painted
 * number with the one computed from the time stamp. Playback depends on a manual clock, so
 * decoding, advancing the clock and taking images have to alternate by hand. The zoom test at the
 * end draws a computed fisheye surface and needs no recording.
 */
#include <Ostrakit/ToolkitError.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numbers>

#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "Platform/Testing/TestGraphics.h"
#include "Testing/ClipTimes.h"
#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Renderer/Queues/ImageQueuePause.h"
#include "Toolkits/Renderer/Queues/ImageQueuePlayback.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;

// The division drops the remainder, so a time anywhere within a picture's interval gives that
// picture: 39 ms after picture 9 is still 9.
int NumberAt(std::int64_t time) { return static_cast<int>((time - ClipBeginTime) / FrameInterval); }

// The recording has the pictures 0 to 49 in H.264 with B pictures, 50 to 59 in MPEG-4, a gap, and 200 to 209 in H.265.
class CmRecorded : public testing::Test {
protected:
    CmRecorded() {
        // The clips are static, so they are encoded once and shared by all tests, while each test
        // adds them to a camera of its own.
        static const CmClip clips[] = {MakeNumberedClip({.pictures = 50, .groupLength = 10, .bPictures = 2}),
                                       MakeNumberedClip({.codec = SmVideoCodec::MPEG4, .pictures = 10}, 50),
                                       MakeNumberedClip({.codec = SmVideoCodec::H265, .pictures = 10}, 200)};
        for (const CmClip& clip : clips) mCamera.AddRecords(clip);
        mCache.ConnectSimple(0);
    }

    // The start position, picture 1000, lies far behind the last picture, 209. A first
    // MovePrevious therefore arrives at 209.
    CmImageQueuePause OpenPause(const SmImageRenderingParameters& parameters = MakeWindow()) {
        return {std::make_shared<CmVideoDataProvider>(mCache),
                {parameters},
                mObserver,
                TimeOfPicture(1000),
                CmImageQueuePause::SmFollows::Other};
    }
    // Returns the numbers of the new picture and its neighbours, and its status.
    static std::string Describe(CmImageQueue& queue) {
        // Taking the image uses it up, so a second call without a move in between returns
        // "nothing".
        const auto image = TakeImage(queue);
        if (!image) return "nothing";
        if (!image->surface) return "blank " + std::to_string(image->status);
        // The painted number is compared modulo 24, so picture 200 has to show 8. The snapshot is
        // decoded separately and must agree with the surface that was drawn.
        EXPECT_EQ(ReadSurface(image->surface).GetNumber(), NumberAt(image->time) % 24);
        EXPECT_EQ(ReadSurface(queue.GetShownPicture().DecodeSnapshot({})).GetNumber(), NumberAt(image->time) % 24);
        // Indexed by the status. Blanks have returned above, so an image that gets here needs a
        // status from 0 to 3.
        const char* const statuses[] = {"", " first", " last", " gap"};
        return std::to_string(NumberAt(image->previousFrameTime)) + "<" + std::to_string(NumberAt(image->time)) + "<" +
               std::to_string(NumberAt(image->nextFrameTime)) + statuses[image->status];
    }
    // Runs the queue like the source's thread and the render thread, with at most that many steps in each frame.
    std::vector<CmImageDetails> Play(CmImageQueuePlayback& queue, int frames, int steps = 20) {
        std::vector<CmImageDetails> shown;
        for (int frame = 0; frame < frames; ++frame) {
            // A result of 0 means that there is more to decode at once, anything else is a time to
            // wait. A small limit on the steps imitates a decoder that cannot keep up. At most one
            // image is taken per frame, and frames without a new one add nothing to the result.
            for (int step = 0; step < steps && queue.DecodeStep() == 0; ++step) {
            }
            mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(20));
            if (const auto image = TakeImage(queue)) {
                EXPECT_EQ(ReadSurface(image->surface).GetNumber(), NumberAt(image->time) % 24);
                shown.push_back(*image);
            }
        }
        return shown;
    }

    NmPlatform::CmTestGraphics& mGraphics = NmPlatform::CmTestGraphics::Install();
    CmManualClock mClock;
    CmSourceScript mCamera;
    // The order of these members matters. The source is created from the script and the cache
    // holds a plain pointer to the source, so both must be constructed before the cache and
    // destroyed after it.
    const std::unique_ptr<ImSourceToolkit> mSource = mCamera.CreateSource();
    CmPlaybackCache mCache{mSource.get()};
    SmTestQueueObserver mObserver;
};

TEST_F(CmRecorded, TheMovesReachTheExactPicture) {
    using Queue = CmImageQueuePause;
    using Move = std::function<void(Queue&)>;
    const auto to = [](int number, int offset = 0) -> Move {
        return [=](Queue& queue) { queue.MoveTo(TimeOfPicture(number) + offset); };
    };
    // The steps build on each other, each starting where the one before ended, so inserting or
    // removing one changes what the following ones should give. At either end a picture is its own
    // neighbour, as in "0<0<1". A time in the gap, such as 100, shows picture 59 marked as gap,
    // and the next move goes on to 200. After a move to 300, behind the end, the previous sequence
    // leads to 209, whereas from 209 itself it leads to 0.
    const std::pair<Move, const char*> steps[] = {
        {&Queue::Step, "blank 5"},
        {&Queue::MovePrevious, "208<209<209"},
        {&Queue::MoveFirst, "0<0<1"},
        {&Queue::MovePrevious, "nothing"},
        {&Queue::MoveNext, "0<1<2"},
        {to(9, 39), "8<9<10"},
        {&Queue::MoveNext, "9<10<11"},
        {&Queue::MovePrevious, "8<9<10"},
        {to(49), "48<49<50"},
        {&Queue::MoveNext, "49<50<51"},
        {&Queue::MovePrevious, "48<49<50"},
        {&Queue::MoveNextSequence, "59<200<201"},
        {&Queue::MovePrevious, "58<59<200"},
        {to(100), "58<59<200 gap"},
        {&Queue::MoveNext, "59<200<201"},
        {&Queue::MoveNextSequence, "208<209<209"},
        {&Queue::MoveNext, "nothing"},
        {&Queue::MovePreviousSequence, "0<0<1"},
        {&Queue::MoveLast, "208<209<209"},
        {to(-50), "0<0<1 first"},
        {to(300), "208<209<209 last"},
        {&Queue::MovePreviousSequence, "208<209<209"},
        {&Queue::Step, "nothing"},
    };
    Queue queue = OpenPause();
    for (const auto& step : steps) {
        step.first(queue);
        EXPECT_EQ(Describe(queue), step.second) << "in step " << &step - steps;
    }
}

TEST_F(CmRecorded, EveryNewTagArrivesEvenIfTheMoveLeadsNowhere) {
    const std::uint8_t garbage[] = {1, 2, 3, 4, 5, 6, 7, 8};
    // Eight bytes that are no JPEG become the last picture of the recording. The moves to 300 and
    // to the end thus arrive at something that has no surface to show.
    mCamera.AddRecord({MakeVideoPacket(SmVideoCodec::JPEG, garbage, TimeOfPicture(300), TimeOfPicture(300))});
    CmImageQueuePause queue = OpenPause();
    std::uint32_t tag = 0;
    const std::function<void()> moves[] = {
        [&] { queue.MoveTo(TimeOfPicture(12)); },  [&] { queue.MoveFirst(); }, [&] { queue.MovePrevious(); },
        [&] { queue.MoveTo(TimeOfPicture(300)); }, [&] { queue.MoveLast(); },
    };
    for (const auto& move : moves) {
        // The second round asks for the place that is already reached. Without a new tag this
        // delivers nothing, as the repeated move checks, but with a new tag an image must come,
        // because a caller may be waiting for that tag.
        for (int round = 0; round < 2; ++round) {
            queue.SetImageSynchronizationTag(++tag);
            move();
            EXPECT_EQ(TakeImage(queue).value().synchronizationTag, tag) << &move - moves;
            move();
            EXPECT_FALSE(TakeImage(queue)) << &move - moves;
        }
    }
    // In an empty recording no move can find a picture, yet each new tag still has to come back.
    CmSourceScript empty;
    const auto source = empty.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    CmImageQueuePause other(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow()}, mObserver, 0,
                            CmImageQueuePause::SmFollows::Other);
    for (const auto move : {&CmImageQueuePause::MoveFirst, &CmImageQueuePause::MoveNext}) {
        other.SetImageSynchronizationTag(++tag);
        (other.*move)();
        EXPECT_EQ(TakeImage(other).value().synchronizationTag, tag);
    }
}

TEST_F(CmRecorded, ABreakEndsDecodingOnTheWayToAPicture) {
    CmImageQueuePause queue = OpenPause();
    mObserver.breakAfter = 3;
    EXPECT_THROW(queue.MoveTo(TimeOfPicture(9)), ImBreakError);
    // Three requests are answered with 0 and the fourth with 1, which ends the move. Nothing is
    // asked after that, and no image is left to take.
    EXPECT_EQ(mObserver.askedForBreaks, 4u);
    EXPECT_EQ(Describe(queue), "nothing");
    // The observer goes on returning 1, and still this move succeeds. What breaks off decoding is
    // thus a change of the count during a move, not a count above zero.
    queue.MoveTo(TimeOfPicture(9));
    EXPECT_EQ(Describe(queue), "8<9<10");
}

// Each picture takes a second, and then there is a newer request.
TEST_F(CmRecorded, WhileTheTimeLineIsDraggedARequestIsEitherAnsweredOrGivenUpAtOnce) {
    struct SmDraggingObserver : SmTestQueueObserver {
        explicit SmDraggingObserver(CmManualClock& manualClock) : clock(manualClock) {}
        bool HasNewerRequest() const override {
            // Each question costs a second on the manual clock and is answered with yes, which is
            // the worst case for a queue that wants to finish a picture.
            clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(1));
            return true;
        }
        // Being a reference, it lets the const method above advance the clock of the fixture.
        CmManualClock& clock;
    } observer(mClock);
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(mCache), {MakeWindow()}, observer, 0,
                            CmImageQueuePause::SmFollows::Other);
    EXPECT_THROW(queue.MoveTo(TimeOfPicture(9)), ImBreakError);
    EXPECT_THROW(queue.MoveTo(TimeOfPicture(19)), ImBreakError);
    // Two requests in a row were given up. The third has to be carried through although a newer
    // one is still reported, or the view would stand still for as long as the user drags.
    queue.MoveTo(TimeOfPicture(29));
    EXPECT_EQ(Describe(queue), "28<29<30");
}

TEST_F(CmRecorded, APausedPictureKeepsItsOwnMask) {
    mCamera.SetMask(TimeOfPicture(11), 1, MakeGreenMask());
    mCamera.ClearMask(TimeOfPicture(12));  // Packet 11 carries picture 13.
    CmImageQueuePause queue = OpenPause();
    queue.MoveTo(TimeOfPicture(15));
    // Walks backwards from 15 to 9 and moves only after both checks. Pictures 11 and 13 are masked
    // but 12 between them is not, so a mask carried over from the neighbour shown before would be
    // noticed. Both quarters turn green because this window does not lift removable masks.
    for (int number = 15; number >= 9; --number, queue.MovePrevious()) {
        const char* const expected = number == 11 || number == 13 ? "green green" : "red blue";
        EXPECT_EQ(GetRightSide(TakeImage(queue)->surface), expected) << number;
        EXPECT_EQ(GetRightSide(queue.GetShownPicture().DecodeSnapshot({})), expected) << number;
    }
}

TEST_F(CmRecorded, APausedPictureIsDrawnAgainAfterEveryChange) {
    SmImageRenderingParameters parameters = MakeWindow();
    parameters.removableMasksLifted = true;
    CmImageQueuePause queue = OpenPause(parameters);
    // Step stays at the same picture, so an image arrives here only because something has to be
    // drawn again. If nothing arrives, value() throws and the test fails.
    const auto redrawn = [&] {
        queue.Step();
        return TakeImage(queue).value().surface;
    };
    queue.MoveTo(TimeOfPicture(52));
    EXPECT_EQ(GetRightSide(redrawn()), "red blue");

    mCamera.SetMask(0, 1, MakeGreenMask());
    // The range is given with its later end first and must still include picture 52. The mask then
    // covers the upper quarter only, since the lower one is removable and lifted.
    queue.Invalidate(TimeOfPicture(60), TimeOfPicture(50));
    EXPECT_EQ(GetRightSide(redrawn()), "green blue");

    queue.UpdateRenderingParameters(MakeWindow());
    // The second, identical update must not cancel the redraw that the first one made necessary.
    // Masks are no longer lifted now, so the lower quarter turns green as well.
    queue.UpdateRenderingParameters(MakeWindow());
    EXPECT_EQ(GetRightSide(redrawn()), "green green");

    queue.UpdateRenderingParameters(MakeWindow(176, 144));
    const DxSurfacePtr resized = redrawn();
    EXPECT_EQ(resized->GetTextureSize().width, 176u);
    EXPECT_EQ(GetRightSide(resized), "green green");

    // The middle of the view is the middle of the picture, and the mask covers everything right of it.
    const auto zoom = std::make_shared<CmDigitalZoomController>(CeilingLens);
    zoom->SetViewState("1 1 3 0 0 90");
    queue.SetDigitalZoomController(zoom);
    const SmTestPicture view = ReadSurface(redrawn());
    EXPECT_TRUE(mObserver.isZoomApplied);
    // A multiset ignores which corner has which colour. The test thus holds however the view is
    // turned about its middle: two of the four points lie on the mask and two beside it.
    std::multiset<std::string> colors;
    for (const double x : {0.2, 0.8})
        for (const double y : {0.2, 0.8}) colors.insert(view.GetColor(x, y));
    EXPECT_EQ(colors, std::multiset<std::string>({"green", "green", "other", "other"}));
}

// Three groups of ten pictures are stored as records of three, with metadata between them. The second one cannot be
// decoded, because its key frame is lost.
TEST_F(CmRecorded, StepsFollowGroupsThroughTheirRecordsAndPassOverWhatCannotBeDecoded) {
    CmSourceScript camera;
    camera.AddPieces(MakeNumberedClip({.pictures = 30, .groupLength = 10, .bPictures = 2}), 3);
    camera.RemoveRecord(TimeOfPicture(10));
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow()}, mObserver, TimeOfPicture(0),
                            CmImageQueuePause::SmFollows::Other);
    // Returns -1 both when there is no new image and when the image is a blank.
    const auto show = [&] {
        const auto image = TakeImage(queue);
        if (!image || !image->surface) return -1;
        EXPECT_EQ(ReadSurface(image->surface).GetNumber(), NumberAt(image->time) % 24);
        const DxSurfacePtr snapshot = queue.GetShownPicture().DecodeSnapshot({});
        EXPECT_TRUE(snapshot && ReadSurface(snapshot).GetNumber() == NumberAt(image->time) % 24)
            << NumberAt(image->time);
        return NumberAt(image->time);
    };
    queue.MoveFirst();
    // Goes from 9 straight to 20, because pictures 10 to 19 depend on the lost key frame. After 29
    // the loop makes one more move, which finds nothing, as the next line checks.
    for (int number = 0; number < 30; number = number == 9 ? 20 : number + 1, queue.MoveNext())
        EXPECT_EQ(show(), number);
    EXPECT_EQ(show(), -1) << "There is no further picture.";
    // Starts at 28 because the queue still stands at 29 after the move that led nowhere. Backwards
    // the jump goes from 20 to 9.
    for (int number = 28; number >= 0; number = number == 20 ? 9 : number - 1) {
        queue.MovePrevious();
        EXPECT_EQ(show(), number);
    }
    // The blank at 15 still becomes the position of the queue: from there the previous picture is
    // 9 and the next is 20. The move to 15 is repeated below because MovePrevious has left the
    // queue at 9.
    queue.MoveTo(TimeOfPicture(15));
    EXPECT_EQ(show(), -1);
    queue.MovePrevious();
    EXPECT_EQ(show(), 9);
    queue.MoveTo(TimeOfPicture(15));
    queue.MoveNext();
    EXPECT_EQ(show(), 20);
}

// The first pictures behind the gap refer to a group that was not recorded.
TEST_F(CmRecorded, StepsBackPassAGapBehindWhichAnOpenGroupBegins) {
    const CmClip clip =
        MakeNumberedClip({.codec = SmVideoCodec::MPEG4, .pictures = 24, .groupLength = 8, .bPictures = 2});
    // The search begins at packet 9 to get past the start of the clip, and the clip is cut at the
    // key frame it finds. The part before the cut keeps its times, the rest is stamped again from
    // picture 1000 on, which makes the gap.
    const auto second = std::find_if(clip.begin() + 9, clip.end(), [](const auto& packet) { return packet.keyFrame; });
    CmSourceScript camera;
    camera.AddRecords({clip.begin(), second});
    camera.AddRecords(StampInCodingOrder({second, clip.end()}, SmVideoCodec::MPEG4, TimeOfPicture(1000)));
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    CmImageQueuePause queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow()}, mObserver, 0,
                            CmImageQueuePause::SmFollows::Other);
    queue.MoveLast();
    std::int64_t shown = TakeImage(queue).value().time;
    EXPECT_GE(NumberAt(shown), 1000);
    while (shown > ClipBeginTime) {
        queue.MovePrevious();
        const auto image = TakeImage(queue);
        // Each step has to arrive at a strictly earlier time. The assertion also ends the test
        // when the queue is stuck, for otherwise the loop would not end.
        ASSERT_TRUE(image && image->time < shown) << "after " << NumberAt(shown);
        shown = image->time;
    }
}

TEST_F(CmRecorded, APictureThatCannotBeDecodedIsReportedOnce) {
    const std::uint8_t garbage[] = {1, 2, 3, 4, 5, 6, 7, 8};
    mCamera.AddRecord({MakeVideoPacket(SmVideoCodec::JPEG, garbage, TimeOfPicture(300), TimeOfPicture(300))});
    CmImageQueuePause queue = OpenPause();
    queue.MoveFirst();
    EXPECT_EQ(Describe(queue), "0<0<1");
    queue.MoveLast();
    // The damaged picture gives a blank with status 6 once, not again at each request for an
    // image. The move back to the first picture then shows that the queue still works.
    EXPECT_EQ(Describe(queue), "blank 6");
    EXPECT_EQ(Describe(queue), "nothing");
    queue.MoveFirst();
    EXPECT_EQ(Describe(queue), "0<0<1");
}

// The start is a picture number, a frame lasts 20 ms, and a negative speed plays backwards. The
// number of different pictures shown must reach leastShown.
struct SmSpeedCase {
    const char* name;
    double speed;
    int start, frames, stepsPerFrame;
    std::size_t leastShown;
};
// GoogleTest finds this function by its name and prints the case with it instead of dumping the
// bytes of the struct.
void PrintTo(const SmSpeedCase& c, std::ostream* out) { *out << c.name; }
class CmPlayback : public CmRecorded, public testing::WithParamInterface<SmSpeedCase> {};

TEST_P(CmPlayback, FollowsTheClock) {
    const SmSpeedCase& c = GetParam();
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(mCache), {MakeWindow()}, mObserver);
    queue.SetSpeed(c.speed);
    queue.Synchronize(TimeOfPicture(c.start), 0);
    std::set<std::int64_t> shown;
    for (int frame = 1; frame <= c.frames; ++frame) {
        // The place in the recording that the clock has reached after this frame: each frame adds
        // 20 ms times the speed, so at speed 8 it moves on by 160 ms. Play is called for one frame
        // at a time so that each image is compared with the clock of its own frame.
        const double now = static_cast<double>(TimeOfPicture(c.start)) + frame * 20 * c.speed;
        for (const CmImageDetails& image : Play(queue, 1, c.stepsPerFrame)) {
            const double lag = (now - static_cast<double>(image.time)) * (c.speed > 0 ? 1 : -1);
            EXPECT_GE(lag, 0);
            // A picture may be late by one picture interval or by the distance covered in one
            // frame, whichever is greater. At speed 1 the interval decides, at speed 8 the 160 ms
            // of a frame. The sign is turned for backward playback, so a negative lag means too
            // early in both directions.
            EXPECT_LE(lag, std::max(FrameInterval * 1.0, std::abs(c.speed) * 20));
            shown.insert(image.time);
        }
    }
    EXPECT_GE(shown.size(), c.leastShown);
}
// The least counts follow from the distance covered. Slow covers 80 frames of 20 ms at a quarter
// of the speed, 400 ms or 10 pictures of 40 ms, and with the first one that makes 11. The fast
// cases pass 56 pictures in 14 frames but can show only one per frame, hence 14.
INSTANTIATE_TEST_SUITE_P(, CmPlayback,
                         testing::Values(SmSpeedCase{"Slow", 0.25, 5, 80, 20, 11},
                                         SmSpeedCase{"AcrossAChangeOfCodec", 1, 35, 40, 20, 21},
                                         SmSpeedCase{"Fast", 8, 0, 14, 20, 14},
                                         SmSpeedCase{"FastWithASlowDecoder", 8, 0, 14, 1, 14},
                                         SmSpeedCase{"Backwards", -1, 55, 40, 20, 20}),
                         [](const auto& info) { return std::string(info.param.name); });

// Behind each P picture, the three B pictures that are shown before it are stored a millisecond apart.
TEST_F(CmRecorded, BPicturesOfACameraThatStampsThemWhenShownMoveEvenly) {
    const CmClip shown = MakeVideoClip(DrawNumbers({.pictures = 48, .groupLength = 12, .bPictures = 3}));
    CmSourceScript camera;
    camera.AddPieces(StampAsRecorded(shown, SmVideoCodec::H264), 3);
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    for (const int direction : {1, -1}) {
        CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow()}, mObserver);
        queue.SetSpeed(direction);
        const int start = direction > 0 ? 0 : 36;
        // The 10 ms keep the clock away from the moment at which pictures change. Each advance by
        // one interval then makes exactly one new picture due, in both directions.
        queue.Synchronize(TimeOfPicture(start) + 10 * direction, 0);
        for (int i = 1; i < 36; ++i) {
            for (int step = 0; step < 20 && queue.DecodeStep() == 0; ++step) {
            }
            mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(FrameInterval));
            const auto image = TakeImage(queue);
            // Every interval must bring a new picture. If the uneven stamps were used as they are,
            // some intervals would bring none and the numbers would jump.
            ASSERT_TRUE(image && image->surface) << i;
            EXPECT_EQ(ReadSurface(image->surface).GetNumber(), (start + direction * i) % 24) << i;
        }
    }
}

TEST_F(CmRecorded, PlaybackHoldsThePictureBeforeAGapAndMarksTheEnds) {
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(mCache), {MakeWindow()}, mObserver);
    queue.SetSpeed(2);
    queue.Synchronize(TimeOfPicture(45), /*delay=*/200);
    std::vector<CmImageDetails> shown = Play(queue, 140);
    // The delay of 200 ms counts twice at speed 2, so playback begins 400 ms or 10 pictures
    // further on, at 55. The first frame adds another 40 ms, hence 56 at most.
    EXPECT_LE(NumberAt(shown.front().time), 56);
    EXPECT_GE(NumberAt(shown.front().time), 55);
    EXPECT_EQ(NumberAt(shown.back().time), 59);
    EXPECT_EQ(shown.back().status, ImageStatus::NextToGap);
    // The 140 frames cover 5600 ms of the recording and the delay 400 ms, together 150 pictures:
    // 45 + 150 = 195. The clock has run on into the gap while 59 is still the last picture shown.
    EXPECT_EQ(queue.GetPosition(), TimeOfPicture(195));

    // Another 20 frames cover 20 pictures, from 195 to 215, and so pass both the end of the gap
    // and the end of the recording.
    shown = Play(queue, 20);
    EXPECT_EQ(NumberAt(shown.front().time), 200);
    EXPECT_EQ(shown.back().status, ImageStatus::Last);

    queue.SetSpeed(-1);
    queue.Synchronize(TimeOfPicture(3), 0);
    EXPECT_EQ(Play(queue, 10).back().status, ImageStatus::First);
}

// A busy computer still decodes the picture before the gap when the one behind it is due.
TEST_F(CmRecorded, PlaybackNeverJumpsBackOverAGap) {
    struct SmSlowDecoding : SmTestQueueObserver {
        std::uint64_t GetBreakCount() const override {
            // The queue asks for the break count while it decodes, so rendering from here lets the
            // clock run and images be taken in the middle of a decoding step. The constant 0 never
            // breaks anything off.
            render();
            return 0;
        }
        // Empty at first, so that a call before the test sets the real function does no harm.
        std::function<void()> render = [] {};
    } observer;
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(mCache), {MakeWindow()}, observer);
    std::vector<std::int64_t> shown;
    observer.render = [&] {
        mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(20));
        if (const auto image = TakeImage(queue)) shown.push_back(NumberAt(image->time));
    };
    for (const double speed : {4, 8, 16, 32}) {
        SCOPED_TRACE(speed);
        shown.clear();
        queue.SetSpeed(speed);
        queue.Synchronize(TimeOfPicture(30), 0);
        while (shown.empty() || shown.back() < 200) {
            queue.DecodeStep();
            // Also rendered between the steps. The clock then advances even when a step decodes
            // nothing, and the loop can reach picture 200.
            observer.render();
        }
        // If 59 were finished late and shown after 200, the numbers would no longer be in order.
        EXPECT_TRUE(std::ranges::is_sorted(shown)) << testing::PrintToString(shown);
    }
}

TEST_F(CmRecorded, ARedrawRightAfterAJumpKeepsTheNewPlace) {
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(mCache), {MakeWindow()}, mObserver);
    const struct {
        double speed;
        int picture;
    } jumps[] = {{1, 40}, {1, 5}, {1, 40}, {-1, 10}, {-1, 45}, {-1, 10}};
    // The redraw is requested after no, one and two decoding steps, so it meets the new place at
    // different stages of its preparation.
    for (int steps = 0; steps < 3; ++steps) {
        for (const auto& [speed, picture] : jumps) {
            SCOPED_TRACE(testing::Message() << steps << " steps after the jump to " << picture);
            queue.SetSpeed(speed);
            queue.Synchronize(TimeOfPicture(picture), 0);
            for (int step = 0; step < steps; ++step) queue.DecodeStep();
            queue.RequireRedraw();
            const std::vector<CmImageDetails> shown = Play(queue, 10);
            EXPECT_GE(shown.size(), 5u);
            // Ten frames cover 200 ms or 5 pictures, so a distance of 6 is enough for the right
            // place. An image from before the jump would lie at least 30 pictures away.
            for (const CmImageDetails& image : shown) EXPECT_NEAR(NumberAt(image.time), picture, 6);
        }
    }
}

// The pictures are ten seconds apart.
TEST_F(CmRecorded, PlaybackBeginsWithThePictureThatWasValidAtItsTimeOrABlank) {
    const CmClip clip = MakeNumberedClip({.codec = SmVideoCodec::JPEG, .pictures = 5, .groupLength = 1});
    // Takes fractions, so that 2.5 means halfway between pictures 2 and 3.
    const auto at = [](double picture) { return ClipBeginTime + static_cast<std::int64_t>(picture * 10'000); };
    CmSourceScript camera;
    for (int i = 0; i < 5; ++i)
        camera.AddRecord({MakeVideoPacket(SmVideoCodec::JPEG, clip[i].GetPayload(), at(i), at(i))});
    const auto source = camera.CreateSource();
    CmPlaybackCache cache(source.get());
    cache.ConnectSimple(0);
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(cache), {MakeWindow()}, mObserver);
    // Packs three outcomes into one number: -1 for no new image, the painted number for a picture,
    // and -10 or less for a blank, from which the status can be told.
    const auto show = [&] {
        for (int step = 0; step < 20 && queue.DecodeStep() == 0; ++step) {
        }
        const auto image = TakeImage(queue);
        return !image           ? -1
               : image->surface ? ReadSurface(image->surface).GetNumber()
                                : -10 - static_cast<int>(image->status);
    };
    constexpr int nothing = -1, blank = -10 - static_cast<int>(ImageStatus::LiveOrBlank);
    const struct {
        double speed, start;
        int first, seconds, next;
    } cases[] = {{1, 2.5, 2, 10, 3}, {-1, 2.5, 2, 20, 1}, {1, -0.5, blank, 10, 0}, {1, 3, 3, 10, 4}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.start);
        queue.SetSpeed(c.speed);
        queue.Synchronize(at(c.start), 0);
        EXPECT_EQ(show(), c.first);
        mClock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(100));
        EXPECT_EQ(show(), nothing);
        mClock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(c.seconds));
        EXPECT_EQ(show(), c.next);
    }
}

TEST_F(CmRecorded, PlaybackTellsAnEmptyRecordingFromADamagedOne) {
    const std::uint8_t garbage[] = {1, 2, 3, 4, 5, 6, 7, 8};
    for (const std::int64_t latency : {0, 200}) {
        for (const bool isDamaged : {false, true}) {
            CmSourceScript camera;
            if (isDamaged)
                camera.AddRecord({MakeVideoPacket(SmVideoCodec::JPEG, garbage, TimeOfPicture(0), TimeOfPicture(0))});
            const auto source = camera.CreateSource();
            CmPlaybackCache cache(source.get());
            cache.ConnectSimple(0);
            SmImageRenderingParameters parameters = MakeWindow();
            parameters.latency = latency;
            CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(cache), {parameters}, mObserver);
            queue.SetSpeed(1);
            queue.Synchronize(TimeOfPicture(0), 0);
            const std::int64_t wait = queue.DecodeStep();
            // With a damaged picture the queue has to look again soon. An empty recording puts no
            // limit on the wait.
            EXPECT_TRUE(!isDamaged || wait < 500) << "Good pictures may follow.";
            EXPECT_EQ(Describe(queue), isDamaged ? "blank 6" : "blank 4") << "with latency " << latency;
        }
    }
}

TEST_F(CmRecorded, APauseShowsThePictureOfThePlaybackWithoutDecodingItsGroupAgain) {
    CmImageQueuePlayback playback(std::make_shared<CmVideoDataProvider>(mCache), {MakeWindow()}, mObserver);
    playback.SetSpeed(1);
    playback.Synchronize(TimeOfPicture(10), 0);
    const std::int64_t shown = Play(playback, 12).back().time;
    EXPECT_GE(NumberAt(shown), 14);
    // Decodes ahead until the playback has nothing to do at the moment, so that the pictures
    // behind the shown one are prepared before the pause begins.
    while (playback.DecodeStep() == 0) {
    }

    // The pause gets the provider of the playback itself. With a provider of its own it would know
    // nothing of what has been decoded.
    CmImageQueuePause pause(playback.GetProvider(), {MakeWindow()}, mObserver, 0, CmImageQueuePause::SmFollows::Other);
    // Both queues use the same observer, so the count is taken only after the playback has
    // finished its work.
    const std::uint64_t before = mObserver.askedForBreaks;
    pause.MoveTo(shown);
    pause.MoveNext();
    // Both moves together may ask twice. Beginning again at the key frame of the group would ask
    // once for each packet on the way.
    EXPECT_EQ(mObserver.askedForBreaks - before, 2u) << "It is asked before each further packet that is decoded.";
    EXPECT_EQ(TakeImage(pause).value().time, shown + FrameInterval);
}

TEST_F(CmRecorded, AStandingPlaybackSleepsAndRedraws) {
    mCamera.SetMask(0, 1, MakeGreenMask());
    SmImageRenderingParameters lifted = MakeWindow();
    lifted.removableMasksLifted = true;
    CmImageQueuePlayback queue(std::make_shared<CmVideoDataProvider>(mCache), {lifted}, mObserver);
    queue.SetSpeed(1);
    queue.Synchronize(TimeOfPicture(20), 0);
    const CmImageDetails last = Play(queue, 5).back();
    queue.SetSpeed(0);
    queue.Synchronize(TimeOfPicture(0), 0);
    // At speed 0 the new position is not shown: the old picture stays, and the decoding thread can
    // sleep until it is woken.
    EXPECT_TRUE(Play(queue, 5).empty());
    EXPECT_EQ(queue.DecodeStep(), WaitUntilWoken);

    queue.UpdateRenderingParameters(MakeWindow());
    const std::vector<CmImageDetails> redrawn = Play(queue, 5);
    // The changed parameters cause exactly one new image, with the time of the picture that was on
    // display and not that of the position 0 set above.
    ASSERT_EQ(redrawn.size(), 1u);
    EXPECT_EQ(redrawn[0].time, last.time);
    EXPECT_EQ(GetRightSide(redrawn[0].surface), "green green");

    queue.SetSpeed(1);
    queue.Synchronize(TimeOfPicture(0), 0);
    // The redrawn picture lies around 20, the new start is 0. Playback has to drop the old one, or
    // nothing would appear until the clock gets there.
    const std::vector<CmImageDetails> started = Play(queue, 5);
    ASSERT_FALSE(started.empty()) << "It waits for the clock to reach the redrawn picture.";
    EXPECT_LE(NumberAt(started[0].time), 1);
}

// A fisheye under the ceiling sees a floor with black lines, which are bent in its picture.
DxSurfacePtr MakeFisheyeGrid() {
    constexpr int side = 800;
    const auto surface = std::make_shared<CmDxSurface>(
        side, side, SmTextureFormat::BGRA, SmSubColorFormat::NotApplicable,
        NmHardwareInformation::CmDX11Information::GetInstance().CreateDeviceWithMostDisplaysAttached(),
        SmTextureKind::RenderTarget);
    surface->Map(SmMapAccess::Overwrite);
    const auto plane = surface->MappingData().front();
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            // The 0.5 measures from the centre of each pixel. It also keeps the radius above zero,
            // so the division below is always defined.
            const double dx = x + 0.5 - side / 2, dy = y + 0.5 - side / 2, radius = std::hypot(dx, dy);
            // The angle from the vertical grows evenly with the radius, up to a quarter turn at
            // 400 pixels. Its tangent is the distance on the floor, in units of the camera's
            // height. The angle is capped at 1.5 because the tangent has no bound near a quarter
            // turn.
            const double scale = std::tan(std::min(radius / side * std::numbers::pi, 1.5)) / radius;
            // The floor has two lines in each direction, at -0.5 and 0.5, each 0.08 wide.
            const auto isOnLine = [](double floor) { return std::abs(std::abs(floor) - 0.5) < 0.04; };
            std::fill_n(plane.data + y * plane.rowStride + x * 4, 4,
                        isOnLine(dx * scale) || isOnLine(dy * scale) ? 0 : 255);
        }
    }
    surface->Unmap(SmMapOutcome::Written);
    return surface;
}

TEST(DigitalZoom, StraightensAGridAndRestoresASavedView) {
    NmPlatform::CmTestGraphics::Install();
    const DxSurfacePtr fisheye = MakeFisheyeGrid();
    // Prepare puts the drawn view in place of the surface it is given. The local copy of the
    // pointer keeps the fisheye for the next call.
    const auto draw = [&](CmDigitalZoomController& controller) {
        DxSurfacePtr surface = fisheye;
        EXPECT_TRUE(controller.Prepare(surface, {200, 200}));
        return ReadSurface(surface);
    };
    CmDigitalZoomController zoom(CeilingLens);
    EXPECT_NEAR(zoom.GetZoomFactor(), 0.775, 1e-6);
    zoom.Move(ImDigitalZoomController::Right);
    EXPECT_FALSE(zoom.TakeChange()) << "It is not ready yet.";

    zoom.SetViewState("1 1 3 0 0 90");
    const SmTestPicture straightDown = draw(zoom);
    // The view spans the floor from -1 to 1, so the lines at -0.5 and 0.5 must run straight at a
    // quarter and three quarters of its width and height. The limit of 60 leaves room for blurred
    // edges.
    for (double along = 0.02; along < 1; along += 0.04) {
        for (const double line : {0.25, 0.75}) {
            EXPECT_LT(straightDown.At(line, along)[0], 60) << along;
            EXPECT_LT(straightDown.At(along, line)[0], 60) << along;
        }
    }
    EXPECT_EQ(straightDown.At(0.5, 0.5)[0], 255);

    // Each of these strings has to be refused as a whole. The 9s and the 50 differ from the
    // current view, so a state applied in part would show in the comparison below.
    for (const char* ignored : {"2 1 3 9 9 50", "1 0 3 9 9 50", "1 1 3 9 9", "1 1 2 9 9", "1 1 3 1e300 9 50"})
        zoom.SetViewState(ignored);
    EXPECT_EQ(zoom.GetViewState(), "1 1 3 0 0 90");

    zoom.Move(ImDigitalZoomController::UpRight);
    zoom.Move(ImDigitalZoomController::ZoomIn);
    EXPECT_TRUE(zoom.TakeChange());
    EXPECT_LT(zoom.GetZoomFactor(), 0.75);
    // Gets the saved state before it has drawn anything, and must then draw the same pixels. The
    // comparison with the view straight down shows that the moves had an effect at all.
    CmDigitalZoomController restored(CeilingLens);
    restored.SetViewState(zoom.GetViewState());
    EXPECT_EQ(draw(restored).pixels, draw(zoom).pixels);
    EXPECT_NE(draw(restored).pixels, straightDown.pixels);

    // Neither an empty description nor one of a disabled lens makes a controller, so the
    // constructor has to throw.
    EXPECT_THROW(CmDigitalZoomController(""), ImInvalidArgumentError);
    EXPECT_THROW(CmDigitalZoomController("<panoramiclens><enabled>no</enabled></panoramiclens>"),
                 ImInvalidArgumentError);
}

}  // namespace
