/*
 * Feeds encoded clips through stream motion detection and checks when motion is logged as starting
 * and ending. Many tests use a clip whose square moves through one quarter of the picture and
 * compare the logged times with a window around the true ones. A watcher holds one log for that
 * quarter and one for the opposite quarter, where no start may appear. Its logs grow over all
 * feeds, so a test that feeds twice must clear them or count both runs.
 */
#include "MediaProcessing/StreamMotionDetection/StreamMotionDetection.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <tuple>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"
#include "MediaProcessing/MotionDetection/MotionForTests.h"

namespace NmMediaProcessing {
namespace {

using NmTesting::ClipBeginTime;
using NmTimeStamp::CmTimeSpan;
using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::IsEmpty;
using testing::Le;
using Parameters = SmStreamMotionDetectionParameters;
using Resolution = SmDetectionResolution;
using Scope = SmDetectionScope;

// These match the overlay expression in MakeClip, which moves the square from 1.6 s to 3.6 s.
// Pictures are 40 ms apart, so a group of 10 lasts 400 ms.
constexpr std::int64_t MotionBegin = ClipBeginTime + 1600, MotionEnd = ClipBeginTime + 3600;
constexpr std::int64_t GroupDuration = 400;

// A white square in the top left quarter stands still, moves diagonally and stands still again.
CmClip MakeClip(std::uint32_t codec, int bPictures, int width, const std::vector<std::string>& arguments = {}) {
    // At a width of 320 the square is 40x40 and stops at x = 320 * 2 / 6 = 106, y = 240 * 2 / 7 =
    // 68. Its far corner, near (147, 109), is still inside the 160x120 quarter, so the other
    // quarters stay still.
    return MakeVideoClip({.codec = codec,
                          .width = width,
                          .height = width * 3 / 4,
                          .pictures = 140,
                          .groupLength = 10,
                          .bPictures = bPictures,
                          .source = "color=c=0x404040",
                          .filters = "split[scene][copy];[copy]scale=iw/8:ih/6,drawbox=c=white:t=fill[square];"
                                     "[scene][square]overlay=x='W*clip(t-1.6,0,2)/6':y='H*clip(t-1.6,0,2)/7'",
                          .arguments = arguments});
}

// Encodes a clip on the first request and returns the same object afterwards. References stay
// valid while more clips are added, because std::map does not move its elements. Tests share the
// clips and must alter copies.
const CmClip& GetClip(std::uint32_t codec = SmVideoCodec::H264, int bPictures = 0, int width = 320) {
    static std::map<std::tuple<std::uint32_t, int, int>, CmClip> clips;
    CmClip& clip = clips[{codec, bPictures, width}];
    if (clip.empty()) clip = MakeClip(codec, bPictures, width);
    return clip;
}

// Rebuilds the packets at moved times. Each one also gets the moved time of the latest key frame
// up to it, or 0 ahead of the first key frame. The caller must name the codec that the payloads
// are in.
CmClip Shift(const CmClip& clip, std::uint32_t codec, std::int64_t milliseconds) {
    CmClip shifted;
    std::int64_t keyTime = 0;
    for (const auto& packet : clip) {
        if (packet.keyFrame) keyTime = packet.time + milliseconds;
        shifted.push_back(NmTesting::MakeVideoPacket(codec, packet.GetPayload(), packet.time + milliseconds, keyTime));
    }
    return shifted;
}

// Watches the quarter in which the square moves, and the opposite one.
struct SmWatcher {
    explicit SmWatcher(const Parameters& parameters = {}) {
        detection.SetParameters(parameters);
        for (const int corner : {1, 0}) {
            CmRegionMotionDetection region;
            region.AddDetector({MakeCellRegion(corner, corner, 2, 2), 0.9});
            region.AddMotionCheck(CmLoggingCheck(corner == 0 ? moving : quiet, 0.004, 0.004));
            detection.AddRegionDetection(region);
        }
    }
    void Feed(const CmClip& clip) {
        for (const auto& packet : clip) detection.CheckMotionLevel(Attach(Bytes(packet.bytes)));
    }
    CmImage GetLastImage() const {
        CmImage image;
        return detection.GetLastImage(image);
    }
    // `spacing` is the time between two examined pictures.
    void ExpectMotion(std::int64_t spacing, std::int64_t shift = 0) const {
        // One matcher in ElementsAre demands exactly one start. The window opens 80 ms early and
        // closes two examined pictures late: with a spacing of 280 and no shift, 1520 to 2160 ms
        // into the clip passes.
        EXPECT_THAT(moving.starts,
                    ElementsAre(AllOf(Ge(MotionBegin + shift - 80), Le(MotionBegin + shift + 2 * spacing))));
        EXPECT_THAT(moving.ends, ElementsAre(AllOf(Ge(MotionEnd + shift - 80), Le(MotionEnd + shift + 2 * spacing))));
        EXPECT_THAT(quiet.starts, IsEmpty());
    }

    // The checks write into these logs. Declared before the detection, the logs are destroyed
    // after it, so no check outlives its log.
    SmMotionLog moving, quiet;
    CmStreamMotionDetection detection;
};

struct SmStreamCase {
    const char* name;
    std::uint32_t codec;
    int bPictures;
};
void PrintTo(const SmStreamCase& c, std::ostream* out) { *out << c.name; }
class CmStreamMotion : public testing::TestWithParam<SmStreamCase> {};

TEST_P(CmStreamMotion, IsFoundInItsCornerAtEveryScopeAndResolution) {
    const std::tuple<Scope, Resolution, const char*> settings[] = {
        {Scope::Automatic, Resolution::Automatic, "80x60"},
        {Scope::AllFrames, Resolution::Full, "320x240"},
        {Scope::ReferenceFramesOnly, Resolution::Half, "160x120"},
        {Scope::KeyFramesOnly, Resolution::Quarter, "80x60"},
        {Scope::LowDelay, Resolution::Eighth, "40x30"},
    };
    for (const auto& [scope, resolution, size] : settings) {
        SCOPED_TRACE(static_cast<int>(scope));
        SmWatcher watcher(
            {.detectionScope = scope, .detectionResolution = resolution, .levelGridWidth = 2, .levelGridHeight = 2});
        std::uint64_t cells[4] = {}, painted[2] = {}, grids = 0;
        for (const auto& packet : GetClip(GetParam().codec, GetParam().bPictures)) {
            CmImage mask;
            std::unique_ptr<CmMotionLevelGrid> grid;
            watcher.detection.CheckMotionLevelWithOverlay(mask, Attach(packet.bytes), 0);
            watcher.detection.PopMotionLevelGrid(grid);
            // A packet gives both a mask and a grid, or neither if no picture was examined.
            ASSERT_EQ(mask.IsValid(), grid != nullptr);
            if (!grid) continue;
            ++grids;
            ASSERT_EQ(SizeOf(mask), size);
            ASSERT_EQ(GetTime(mask), watcher.moving.times.back());
            const Bytes pixels = GetPixels(mask), serialized = grid->Serialize(false);
            // The integer division sorts bytes into upper and lower half: of 4800 bytes, byte 2399
            // goes to painted[0] and byte 2400 to painted[1].
            for (std::size_t i = 0; i < pixels.size(); ++i) painted[2 * i / pixels.size()] += pixels[i];
            CmMlgQueryDetails query(serialized.data(), serialized.size());
            for (int i = 0; i < 4; ++i) cells[i] += query.GetCellValues()[i];
        }
        // Key frames are 400 ms apart, so that scope cannot be held to a finer window. Clips with
        // B pictures get the wider one too.
        watcher.ExpectMotion(scope == Scope::KeyFramesOnly || GetParam().bPictures != 0 ? GroupDuration : 280);
        EXPECT_THAT(cells, ElementsAre(testing::Gt(0u), 0, 0, 0));
        EXPECT_THAT(painted, ElementsAre(testing::Gt(0u), 0));
        EXPECT_EQ(grids, watcher.moving.levels.size());
        EXPECT_EQ(watcher.moving.resets, 0) << "the decoder was reset";
    }
}

INSTANTIATE_TEST_SUITE_P(, CmStreamMotion,
                         testing::Values(SmStreamCase{"H264", SmVideoCodec::H264, 0},
                                         SmStreamCase{"H264WithBPictures", SmVideoCodec::H264, 3},
                                         SmStreamCase{"H265", SmVideoCodec::H265, 0},
                                         SmStreamCase{"MPEG4", SmVideoCodec::MPEG4, 0},
                                         SmStreamCase{"JPEG", SmVideoCodec::JPEG, 0}),
                         NameOfCase);

// The key pictures of an open group name references that are missing after a start. They do not use them.
TEST(StreamMotion, IsFoundWhereGroupsAreOpen) {
    const CmClip clip = MakeClip(SmVideoCodec::H265, 0, 320,
                                 {"-x265-params", "log-level=none:pools=none:scenecut=0:open-gop=1:repeat-headers=1"});
    for (const Scope scope : {Scope::AllFrames, Scope::KeyFramesOnly}) {
        SmWatcher watcher({.detectionScope = scope});
        // Starts at picture 10, the key frame of the second group, 400 ms in and well before the
        // motion. This needs repeat-headers, which puts parameter sets before every key frame.
        watcher.Feed({clip.begin() + 10, clip.end()});
        watcher.ExpectMotion(GroupDuration);
    }
}

// The B pictures are left out, but the pictures after them still name them as references.
TEST(StreamMotion, IsFoundBetweenTheKeyFramesOfReorderedH265) {
    const CmClip clip =
        MakeClip(SmVideoCodec::H265, 2, 320,
                 {"-x265-params", "log-level=none:pools=none:scenecut=0:keyint=200:min-keyint=200:repeat-headers=1"});
    // The key frame distance of 200 exceeds the 140 pictures. With a second key frame the test
    // would no longer show that motion is found between key frames.
    ASSERT_EQ(std::count_if(clip.begin(), clip.end(), [](const auto& packet) { return packet.keyFrame; }), 1);
    SmWatcher watcher;
    watcher.Feed(clip);
    watcher.ExpectMotion(GroupDuration);
}

TEST(StreamMotion, AutomaticSensitivityIgnoresNoise) {
    const CmClip noisy = MakeVideoClip({.codec = SmVideoCodec::JPEG,
                                        .source = "color=c=gray",
                                        .filters = "noise=alls=30:allf=t",
                                        .arguments = {"-q:v", "2"}});
    for (const bool automatic : {false, true}) {
        // Without automatic sensitivity the noise must cause a start, which proves that the clip
        // is noisy enough. With it there must be none.
        SmWatcher watcher({.detectionResolution = Resolution::Full, .automaticRegionSensitivity = automatic});
        watcher.Feed(noisy);
        EXPECT_EQ(watcher.moving.starts.empty(), automatic);
    }
    SmWatcher watcher({.automaticRegionSensitivity = true});
    watcher.Feed(GetClip());
    watcher.ExpectMotion(280);
}

TEST(StreamMotion, GoesOnAfterADisturbance) {
    const auto firstSecond = [](const CmClip& clip) { return CmClip(clip.begin(), clip.begin() + 25); };
    // The copy for gaps is taken before the next line damages packets, so the two disturbances
    // stay separate.
    CmClip damaged = firstSecond(GetClip(SmVideoCodec::H264, 3)), gaps = damaged;
    for (const int i : {3, 10, 14}) std::fill(damaged[i].bytes.end() - 6, damaged[i].bytes.end(), 0xFF);
    gaps.erase(gaps.begin() + 8, gaps.begin() + 13);
    // The last value shifts the clip that follows: 1000 ms continues the 25 pictures without a
    // gap, -3,600,000 ms sets the clock back an hour.
    const std::tuple<const char*, CmClip, std::int64_t> cases[] = {
        {"DamagedPackets", damaged, 1000},
        {"MissingPackets", gaps, 1000},
        {"OtherSize", firstSecond(GetClip(SmVideoCodec::H264, 0, 96)), 1000},
        {"OtherCodec", firstSecond(GetClip(SmVideoCodec::JPEG)), 1000},
        {"ClockSetBack", firstSecond(GetClip()), -3'600'000},
        {"ClockSetBackWithBPictures", firstSecond(GetClip(SmVideoCodec::H264, 3)), -3'600'000},
    };
    for (const auto& [name, before, shift] : cases) {
        SCOPED_TRACE(name);
        SmWatcher watcher;
        watcher.Feed(before);
        const CmClip after = Shift(GetClip(SmVideoCodec::H264, 3), SmVideoCodec::H264, shift);
        // These 30 packets cover about 1200 ms, and the motion begins at 1600 ms. Clearing the
        // logs afterwards therefore loses no real start.
        watcher.Feed({after.begin(), after.begin() + 30});
        watcher.moving.starts.clear();  // Damage may look like motion.
        watcher.moving.ends.clear();
        watcher.quiet.starts.clear();
        watcher.Feed({after.begin() + 30, after.end()});
        watcher.ExpectMotion(GroupDuration, shift);
        EXPECT_EQ(SizeOf(watcher.GetLastImage()), "80x60");
        // The resets were not cleared with the starts and ends, so this covers the disturbance as
        // well.
        EXPECT_EQ(watcher.moving.resets, 0) << "the decoder was reset";
    }
}

// The only key frame with parameter sets comes sooner after the last examined picture than the minimum interval.
TEST(StreamMotion, IsFoundAfterAChangeToACodecWhoseParameterSetsComeOnce) {
    // The interval is 800 ms, but the H264 key frame comes 40 ms after the JPEG picture. Skipping
    // it as too early would lose the parameter sets, which no later key frame repeats.
    SmWatcher watcher({.minimumInterval = CmTimeSpan::FromMilliseconds(2 * GroupDuration)});
    watcher.Feed({GetClip(SmVideoCodec::JPEG).front()});
    watcher.Feed(Shift(NmTesting::KeepFirstParameterSets(GetClip()), SmVideoCodec::H264, 40));
    watcher.ExpectMotion(2 * GroupDuration);
}

// Only the first and the last key frame are whole. The edges in the scene lie between the blocks of the codec, so
// the pictures drift much.
TEST(StreamMotion, IsFoundBetweenIncompleteKeyFrames) {
    // The square sets off at 4.6 s instead of 1.6 s, hence the delay. Key frames come every 50
    // pictures, or 2000 ms, so the ones at 2000, 4000 and 6000 ms are cut in half below.
    constexpr std::int64_t delay = 3000, lastKeyTime = ClipBeginTime + 8000;
    CmClip clip =
        MakeVideoClip({.codec = SmVideoCodec::H265,
                       .width = 320,
                       .height = 240,
                       .pictures = 250,
                       .groupLength = 50,
                       .source = "color=c=gray",
                       .filters = "geq=lum='90+30*mod(floor(X/16)+floor(Y/16),2)':cb=128:cr=128,"
                                  "noise=alls=4:allf=t[scene];color=c=white:s=40x40:r=25[square];"
                                  "[scene][square]overlay=x='W*clip(t-4.6,0,2)/6':y='H*clip(t-4.6,0,2)/7':shortest=1"});
    for (auto& packet : clip) {
        if (!packet.keyFrame || packet.time == ClipBeginTime || packet.time == lastKeyTime) continue;
        const auto payload = packet.GetPayload();
        packet =
            NmTesting::MakeVideoPacket(SmVideoCodec::H265, payload.first(payload.size() / 2), packet.time, packet.time);
    }
    SmWatcher watcher;
    watcher.Feed(clip);
    watcher.ExpectMotion(280, delay);
}

TEST(StreamMotion, ExaminesEveryPictureOfABlock) {
    SmWatcher watcher;
    watcher.Feed(JoinIntoBlocks(GetClip(), SmVideoCodec::H264));
    watcher.ExpectMotion(280);
    EXPECT_EQ(watcher.moving.resets, 0);
}

TEST(StreamMotion, CanBeInterruptedBetweenThePicturesOfAPacket) {
    const CmClip& clip = GetClip();
    Bytes payload;
    for (const auto& packet : clip)
        payload.insert(payload.end(), packet.GetPayload().begin(), packet.GetPayload().end());
    const auto packet = NmTesting::MakeVideoPacket(SmVideoCodec::H264, payload, ClipBeginTime, ClipBeginTime);
    SmWatcher watcher;
    int pictures = 0;
    // True at the third call and not again, since the counter keeps rising. The callback stays
    // installed, yet it does not stop the second feed.
    watcher.detection.SetInterruption([&] { return ++pictures == 3; });
    EXPECT_THROW(watcher.Feed({packet}), NmError::CmError);
    EXPECT_EQ(pictures, 3);
    watcher.Feed(clip);
    watcher.ExpectMotion(280);
}

TEST(StreamMotion, ResetsADecoderThatGivesNothing) {
    SmWatcher watcher;
    watcher.Feed({GetClip().begin(), GetClip().begin() + 20});
    const Bytes noPicture{0, 0, 0, 1, 9, 0xF0};
    // Eleven packets without a picture. The count is checked before each feed, so the reset has to
    // come with the last one. The key time is that of the group: picture 27 gives 27 / 10 * 10 =
    // 20.
    for (int i = 20; i <= 30; ++i) {
        EXPECT_EQ(watcher.moving.resets, 0);
        watcher.Feed(
            {NmTesting::MakeVideoPacket(SmVideoCodec::H264, noPicture, TimeOfPicture(i), TimeOfPicture(i / 10 * 10))});
    }
    EXPECT_EQ(watcher.moving.resets, 1);
    // Picture 40 is a key frame, which the reset decoder needs, and lies exactly where the motion
    // begins.
    watcher.Feed({GetClip().begin() + 40, GetClip().end()});
    watcher.ExpectMotion(280);
}

TEST(StreamMotion, GoesOnAfterTwoLostKeyFramesIfParameterSetsComeOnce) {
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::H265}) {
        CmClip clip = NmTesting::KeepFirstParameterSets(GetClip(codec));
        // Replaces the key frames at 400 and 800 ms and keeps their times. The parameter sets from
        // the first packet must survive both losses.
        for (const int i : {10, 20})
            clip[i] = NmTesting::MakeVideoPacket(codec, Bytes(500, 0xAB), clip[i].time, clip[i].time);
        SmWatcher watcher;
        watcher.Feed(clip);
        watcher.ExpectMotion(280);
    }
}

TEST(StreamMotion, ComparesKeyFramesBackwards) {
    const CmClip& clip = GetClip(SmVideoCodec::JPEG);
    SmWatcher watcher({.minimumInterval = CmTimeSpan::FromMilliseconds(-200)});
    watcher.Feed({clip.rbegin(), clip.rend()});
    // Seen backwards, the motion starts at its real end and ends at its real beginning. Both may
    // be noticed up to 400 ms lower, twice the interval.
    EXPECT_THAT(watcher.moving.starts, ElementsAre(AllOf(Le(MotionEnd), Ge(MotionEnd - 400))));
    EXPECT_THAT(watcher.moving.ends, ElementsAre(AllOf(Le(MotionBegin), Ge(MotionBegin - 400))));
    // A jump forwards restarts the detection.
    watcher.Feed({clip.rbegin(), clip.rend()});
    EXPECT_EQ(watcher.moving.starts.size(), 2u);

    EXPECT_EQ(FailureOf([&] {
                  watcher.detection.SetParameters(
                      {.minimumInterval = CmTimeSpan::FromMilliseconds(-1), .detectionScope = Scope::AllFrames});
              }),
              "3 Reverse motion detection can only be performed in key frame only scope");
}

TEST(StreamMotion, ProvidesTheLastPictureAndItsPacketTime) {
    const CmClip clip = StampInCodingOrder(GetClip(SmVideoCodec::H264, 3), SmVideoCodec::H264);
    for (const Scope scope : {Scope::AllFrames, Scope::KeyFramesOnly}) {
        SmWatcher color({.minimumInterval = {}, .detectionScope = scope, .provideFullColorImage = true});
        SmWatcher gray({.minimumInterval = {}, .detectionScope = scope});
        // Decodes the same packets independently as a reference. The cast relies on both enums
        // having the same numbers for these two scopes.
        CmRecorder reference({.frameSelection = static_cast<SmFrameSelection>(scope)});
        for (int i = 40; i < 65; ++i) {
            color.Feed({clip[i]});
            gray.Feed({clip[i]});
            reference.Feed({clip[i]});
            // Until the decoder gives its first picture, both sides must have none. From then on
            // they must agree after every packet.
            ASSERT_EQ(color.GetLastImage().IsValid(), !reference.images.empty());
            if (reference.images.empty()) continue;
            ASSERT_EQ(GetPixels(color.GetLastImage()), GetPixels(reference.images.back()));
            EXPECT_EQ(color.detection.GetOriginOfLastImage().notes, reference.decoder.GetNotes());
            EXPECT_EQ(gray.detection.GetOriginOfLastImage().notes, reference.decoder.GetNotes());
        }
        EXPECT_EQ(gray.GetLastImage().GetColorFormat(), SmColorFormat::Gray);
        EXPECT_EQ(color.moving.times, gray.moving.times);
        EXPECT_EQ(color.detection.GetUsedImplementation(), SmDecoderImplementation::Ipp);
    }
}

TEST(StreamMotion, ExaminesTheUpperOfTwoStackedFields) {
    Bytes bytes = GetClip(SmVideoCodec::JPEG)[0].bytes;
    CmGenericVideoStreamDataPacket packet(bytes.data(), bytes.size());
    ASSERT_TRUE(packet.SetInterlacing(true, true, SmFieldMode::OneAboveTheOther));
    SmWatcher watcher;
    watcher.detection.CheckMotionLevel(packet);
    // The 80x60 picture holds two fields of 30 rows. A row of one field stands for two rows of the
    // frame, so a pixel is twice as high as wide: 0.5.
    EXPECT_EQ(SizeOf(watcher.GetLastImage()), "80x30");
    EXPECT_EQ(watcher.GetLastImage().GetAttributes().pixelAspectRatio, 0.5);
}

TEST(StreamMotion, NestsErrorsAndThenWaitsForAKeyFrame) {
    const CmClip& clip = GetClip();
    // Declared before the watcher, so that it outlives the check writing to it.
    SmMotionLog log;
    SmWatcher watcher({.minimumInterval = {}});
    CmRegionMotionDetection failing;
    failing.AddMotionCheck(CmLoggingCheck(log));  // It has no levels.
    watcher.detection.AddRegionDetection(failing);
    EXPECT_EQ(FailureOf([&] { watcher.Feed({NmTesting::MakeMetadataPacket("x", ClipBeginTime)}); }),
              "2 Invalid byte data passed to motion detection");

    watcher.Feed({clip[0]});
    EXPECT_THAT([&] { watcher.Feed({clip[1]}); }, testing::ThrowsMessage<CmVideoProcessingError>(
                                                      testing::HasSubstr("Exception passed to consumer interface")));
    // Pictures 2 to 9 must neither throw nor reach the log. Picture 10, the next key frame, meets
    // the failing region again.
    watcher.Feed({clip.begin() + 2, clip.begin() + 10});
    EXPECT_EQ(log.levels.size(), 1u);
    EXPECT_THROW(watcher.Feed({clip[10]}), CmVideoProcessingError);

    // Picture 11 is not a key frame, so after the reset it cannot yield an image.
    watcher.detection.Reset();
    watcher.Feed({clip[11]});
    EXPECT_FALSE(watcher.GetLastImage().IsValid());
}

}  // namespace
}  // namespace NmMediaProcessing
