/*
 * These tests run whole decoder stages against a scripted camera. A CmSourceScript holds records
 * for playback and items for live, a CmTestChain puts the configured stages on top of it, and the
 * test then walks, moves or pulls and looks at what comes out. Pixels are compared with those that
 * Ffmpeg decodes from the same clip, and positions with a plain list of times. Pictures are mostly
 * identified by their index in the clip, which is derived from their time. Some tests also count
 * the reads of the source, to show that the cache works.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Stage/Move.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;
using namespace PropertyKeys;

// Five groups of five pictures.
const CmClip& GetClip() {
    // The clip is made once and shared by the tests, so a test that needs damage or a shorter clip
    // works on a copy. Its key frames are pictures 0, 5, 10, 15 and 20.
    static const CmClip clip = MakeVideoClip();
    return clip;
}

struct SmCodecCase {
    const char* name;
    std::uint32_t codec;
    int bPictures = 0;
    // This is text because it is pasted into the stage's configuration; the test turns it into a
    // number where it has to calculate.
    const char* threads = "0";
};
class CmDecoding : public testing::TestWithParam<SmCodecCase> {};

TEST_P(CmDecoding, GivesThePixelsOfFfmpegAcrossAChangeOfSize) {
    const SmCodecCase& c = GetParam();
    const bool isJpeg = c.codec == SmVideoCodec::JPEG;
    CmClip clip;
    std::vector<std::vector<std::uint8_t>> expected;
    // The stream changes from 176 to 96 pixels in width after 15 pictures, without a new decoder.
    // The stamps are given to the joined clip further down, so the indices run from 0 to 29 across
    // the change.
    for (const int width : {176, 96}) {
        const CmClip part = MakeVideoClip({.codec = c.codec, .width = width, .pictures = 15, .bPictures = c.bPictures});
        clip.insert(clip.end(), part.begin(), part.end());
        // JPEG uses the full range of values, which is the format yuvj420p in Ffmpeg. The pictures
        // are appended in the order of the clip, so expected[i] belongs to the picture with index
        // i.
        for (auto& pixels : DecodeWithFfmpeg(part, isJpeg ? "yuvj420p" : "yuv420p")) expected.push_back(pixels);
    }
    const auto check = [&](const CmItems& pictures, std::int64_t count) {
        // This has to be an ASSERT: it proves the number and order of the pictures before the loop
        // uses their position as an index into the expected ones.
        ASSERT_EQ(IndicesOf(pictures), Range(0, count));
        for (std::size_t i = 0; i < pictures.size(); ++i) {
            const auto pixels = PixelsOf(*pictures[i]);
            // JPEG does not define its inverse transform exactly.
            const auto isClose = [&](int a, int b) { return std::abs(a - b) <= (isJpeg ? 2 : 0); };
            // Passing both ends makes a different number of bytes a failure, so a picture that
            // still has the size from before the change is found.
            EXPECT_TRUE(std::equal(pixels.begin(), pixels.end(), expected[i].begin(), expected[i].end(), isClose)) << i;
        }
    };
    CmSourceScript camera;
    camera.AddRecords(StampInCodingOrder(clip, c.codec));
    camera.PushLive(StampInCodingOrder(clip, c.codec));
    CmTestChain chain(camera, Nest({std::string("video_decoder number_of_threads='") + c.threads + "'"}));
    check(chain.Connect().Walk(), 30);
    const CmItems live = chain.Start().PullAll();
    // The decoder still holds the last pictures.
    EXPECT_GE(std::ssize(live), 30 - c.bPictures - std::stoi(c.threads));
    // The count is that of the list itself, so this checks that the live pictures are the first
    // ones of the clip without a gap, however many the decoder kept.
    check(live, std::ssize(live));
}
INSTANTIATE_TEST_SUITE_P(, CmDecoding,
                         testing::Values(SmCodecCase{"H264", SmVideoCodec::H264},
                                         SmCodecCase{"H264WithBPicturesAndThreads", SmVideoCodec::H264, 2, "4"},
                                         SmCodecCase{"H265", SmVideoCodec::H265},
                                         SmCodecCase{"MPEG4", SmVideoCodec::MPEG4},
                                         SmCodecCase{"JPEG", SmVideoCodec::JPEG}),
                         NameOfRow);

// Returns where a move lands in a plain list of times.
std::optional<std::int64_t> FindInList(const CmTimes& times, std::int64_t time, MoveToMode mode) {
    const auto first = [&](auto found) { return found != times.end() ? std::optional(*found) : std::nullopt; };
    // Takes the iterator behind the wanted element, so times.begin() means that there is nothing
    // before.
    const auto last = [&](auto found) { return found != times.begin() ? std::optional(*(found - 1)) : std::nullopt; };
    // For the times 0, 40 and 80 and the time 40, lower points to 40 and upper to 80. TimeBefore
    // then gives 0, TimeOrBefore and TimeOrAfter give 40, and TimeAfter gives 80.
    const auto lower = std::lower_bound(times.begin(), times.end(), time);
    const auto upper = std::upper_bound(times.begin(), times.end(), time);
    if (mode == MoveToMode::TimeBefore) return last(lower);
    if (mode == MoveToMode::TimeOrBefore) return last(upper);
    if (mode == MoveToMode::TimeAfter) return first(upper);
    if (mode == MoveToMode::TimeOrAfter) return first(lower);
    // The list must not be empty here. Of two times at the same distance, the earlier one wins,
    // because min_element returns the first minimum.
    return *std::min_element(times.begin(), times.end(),
                             [&](auto a, auto b) { return std::abs(a - time) < std::abs(b - time); });
}

struct SmMovesCase {
    const char* name;
    const char* stage;
    int step;  // The distance between the pictures that the stage delivers.
    // Below 5, a group is spread over several records, and a picture may need records before its
    // own to be decoded.
    std::size_t picturesPerRecord = 5;
    bool isDamaged = false;  // The missing pictures are in records that cannot be read.
};
class CmRandomMoves : public testing::TestWithParam<SmMovesCase> {};

// Makes 400 random moves over a recording without its third group, and checks status, position,
// pixels and neighbour times after each of them against FindInList.
TEST_P(CmRandomMoves, LandWhereAListOfTimesSays) {
    // Holds all 25 pictures, including those of the missing group, so it can be indexed by the
    // picture's index. Being static, it is decoded once for all rows.
    static const auto pixels = DecodeWithFfmpeg(GetClip());
    CmSourceScript camera;
    if (GetParam().picturesPerRecord < 5)
        camera.AddPieces(GetClip(), GetParam().picturesPerRecord);
    else
        camera.AddRecords(GetClip());
    // Goes by the time of each picture, which reaches the records of the third group however it
    // was cut into pieces.
    for (int i = 10; i < 15; ++i)
        GetParam().isDamaged ? camera.DamageRecord(TimeOf(i)) : camera.RemoveRecord(TimeOf(i));
    CmTimes times;
    // With a step of 1 this lists pictures 0 to 9 and 15 to 24, with a step of 5 the key frames 0,
    // 5, 15 and 20.
    for (int i = 0; i < 25; i += GetParam().step)
        if (i / 5 != 2) times.push_back(TimeOf(i));

    CmTestChain chain(camera, Nest({GetParam().stage}));
    ASSERT_EQ(chain.Connect({PreviousEndTime, NextBeginTime})->MoveLast(), StatusSuccess);
    std::int64_t position = times.back();
    // The fixed seed repeats the same moves in every run, so the step number in a failure is
    // enough to find the move again.
    std::mt19937 random(7);
    for (int step = 0; step < 400; ++step) {
        SCOPED_TRACE(step);
        const std::int64_t offsets[] = {0, 0, -1, 1, 13};
        // The base is a picture from -2 to 26, so some targets lie before or after the clip. The
        // offset then hits a picture exactly in two of five cases and otherwise misses it by a
        // little.
        SmMove move{SmMove::SmKind::To, TimeOf(static_cast<int>(random() % 29) - 2) + offsets[random() % 5],
                    static_cast<MoveToMode>(random() % 5)};
        if (random() % 4 == 0) move = {SmMove::SmKind::Next, position, MoveToMode::TimeAfter};
        // This may replace the Next from the line above. About 1 move in 4 is a Previous, 3 in 16
        // are a Next, and the other 9 in 16 go to a time. The position and mode given here let
        // FindInList predict relative moves as well.
        if (random() % 4 == 0) move = {SmMove::SmKind::Previous, position, MoveToMode::TimeBefore};
        // FindInList prefers the earlier of two equally distant pictures, and the stage is not
        // held to that choice.
        if (move.mode == MoveToMode::Time && move.time % 20 == 0) ++move.time;  // Avoids ties.
        const auto expected = FindInList(times, move.time, move.mode);
        ASSERT_EQ(move.ApplyTo(*chain.playback), expected ? StatusSuccess : StatusNone);
        // A move that finds nothing must keep the current picture, so the checks below then expect
        // the old position again.
        position = expected.value_or(position);

        const CmItem picture = chain.Get();
        ASSERT_EQ(picture->GetBeginTimeStamp(), position);
        ASSERT_EQ(PixelsOf(*picture), pixels[static_cast<std::size_t>(IndexOf(*picture))]);
        // At the first picture, both sides are empty: the property is missing and the list has
        // nothing before it.
        ASSERT_EQ(ValueOf<ImUTCTimeProperty>(*picture, PreviousEndTime),
                  FindInList(times, position, MoveToMode::TimeBefore));
        ASSERT_EQ(ValueOf<ImUTCTimeProperty>(*picture, NextBeginTime),
                  FindInList(times, position, MoveToMode::TimeAfter));
    }

    if (GetParam().picturesPerRecord < 5 || GetParam().isDamaged) return;  // The records leave no gap.
    camera.SetSequenceGap(100);
    chain->MoveTo(TimeOf(5), MoveToMode::Time);
    // Pictures 0 to 9 form the first sequence and 15 to 24 the second. From picture 5 the next
    // sequence therefore begins at 15, no other follows, and the previous one begins at 0.
    EXPECT_EQ(chain->MoveNextSequence(), StatusSuccess);
    EXPECT_EQ(IndexOf(*chain.Get()), 15);
    EXPECT_EQ(chain->MoveNextSequence(), StatusNone);
    EXPECT_EQ(chain->MovePreviousSequence(), StatusSuccess);
    EXPECT_EQ(IndexOf(*chain.Get()), 0);
    // The ends of the 64-bit range show that a calculation with the requested time does not wrap
    // around. Nothing lies before the smallest time, while the largest still has a nearest
    // picture.
    EXPECT_EQ(chain->MoveTo(INT64_MIN, MoveToMode::TimeBefore), StatusNone);
    EXPECT_EQ(chain->MoveTo(INT64_MAX, MoveToMode::Time), StatusSuccess);
    // The five modes have the values 0 to 4, so 5 is the first that must be refused.
    EXPECT_THROW(chain->MoveTo(0, MoveToMode{5}), ImInvalidArgumentError);
}
// Two pictures per record cut a group into 2, 2 and 1, and three cut it into 3 and 2. The rows for
// key frames use a step of 5, because such a stage delivers one picture per group.
INSTANTIATE_TEST_SUITE_P(
    , CmRandomMoves,
    testing::Values(SmMovesCase{"Decoder", "video_decoder", 1},
                    SmMovesCase{"ReadingAhead", "video_decoder number_of_threads='4'", 1},
                    SmMovesCase{"Conditional", "conditional_video_decoder pass_format='jpeg'", 1},
                    SmMovesCase{"KeyFrames", "key_frames_only_video_decoder", 5},
                    SmMovesCase{"GroupsInPieces", "video_decoder", 1, 2},
                    SmMovesCase{"ConditionalInPieces", "conditional_video_decoder pass_format='jpeg'", 1, 1},
                    SmMovesCase{"DamagedGroup", "video_decoder", 1, 5, true},
                    SmMovesCase{"DamagedPieces", "video_decoder", 1, 3, true},
                    SmMovesCase{"ConditionalDamagedGroup", "conditional_video_decoder pass_format='jpeg'", 1, 5, true},
                    SmMovesCase{"KeyFramesDamagedGroup", "key_frames_only_video_decoder", 5, 5, true}),
    NameOfRow);

TEST(VideoDecoders, ReadEachRecordAboutOnceWhenWalkingForward) {
    for (const char* stage : {"video_decoder", "video_decoder number_of_threads='3'", "key_frames_only_video_decoder",
                              "conditional_video_decoder", "conditional_video_decoder pass_format='jpeg'"}) {
        CmSourceScript camera;
        camera.AddRecords(GetClip());
        CmTestChain(camera, Nest({stage})).Connect({PreviousBeginTime, NextBeginTime, ExportDisallowed}).Walk();
        // The clip has 5 records, and 2 more reads are tolerated. Since the neighbour times are
        // requested too, looking for them must not read the records again.
        EXPECT_LE(camera.CountCalls(SmCall::GetData), 5 + 2) << stage;
    }
}

TEST(VideoDecoders, TellWhatHasBeenRecordedNextToTheCurrentRecordMeanwhile) {
    for (const std::string stage : {"video_decoder", "key_frames_only_video_decoder", "conditional_video_decoder"}) {
        SCOPED_TRACE(stage);
        CmSourceScript camera;
        camera.AddRecords(CmClip(GetClip().begin(), GetClip().begin() + 5));
        CmTestChain chain(camera, Nest({stage}));
        chain.Connect({NextBeginTime});
        ASSERT_EQ(chain->MoveLast(), StatusSuccess);
        const CmItem last = chain.Get();
        EXPECT_EQ(last->GetProperty(NextBeginTime), nullptr);
        camera.AddRecords(CmClip(GetClip().begin() + 5, GetClip().begin() + 10));
        // This moves to where the chain already is. The stage must ask the source again instead of
        // remembering that nothing followed, because a second group has been recorded since.
        ASSERT_EQ(chain->MoveTo(last->GetBeginTimeStamp(), MoveToMode::Time), StatusSuccess);
        EXPECT_NE(chain.Get()->GetProperty(NextBeginTime), nullptr);
    }
}

TEST(VideoDecoder, FollowsItsSettings) {
    CmSourceScript camera;
    camera.AddRecords(GetClip());
    // The two update keys are the names under which UpdateConfiguration reaches the settings
    // below.
    CmTestChain chain(camera, Nest({"video_decoder decoder_implementation='IPP' luminance_only_update_key='gray' "
                                    "decoder_implementation_update_key='decoder'"}));
    // There is no current picture before the first move, so there is nothing to get.
    EXPECT_EQ(chain.Connect({DecoderImplementation}).Get(), nullptr);
    chain->MoveTo(TimeOf(7), MoveToMode::Time);
    EXPECT_EQ(ValueOf<ImStringProperty>(*chain.Get(), DecoderImplementation), "ipp");
    chain->UpdateConfiguration("gray", "true");
    // No move takes place between the update and this call, so the current picture itself must
    // follow the new setting.
    EXPECT_EQ(AsImage(*chain.Get()).GetColorFormat(), ColorFormat::Gray);
    // Only the exact text "true" switches this setting on. "TRUE" switches it off, and the colours
    // must come back although the picture was delivered in gray before.
    chain->UpdateConfiguration("gray", "TRUE");
    EXPECT_EQ(AsImage(*chain.Get()).GetColorFormat(), ColorFormat::YCbCr420_Planar);
    EXPECT_THROW(chain->UpdateConfiguration("decoder", "fast"), ImToolkitIntegrityError);
    // The refused update must leave both the settings and the position as they were.
    EXPECT_EQ(IndexOf(*chain.Get()), 7);
}

TEST(VideoDecoder, GoesToTheLastPictureThatCanBeDecoded) {
    CmClip clip = MakeVideoClip({.codec = SmVideoCodec::JPEG, .pictures = 5});
    const auto header = static_cast<std::ptrdiff_t>(clip.back().headerLength);
    // Overwrites what follows the header of the last packet. JPEG pictures do not depend on each
    // other, so picture 3 is still whole and is the last one that can be shown.
    std::fill(clip.back().bytes.begin() + header, clip.back().bytes.end(), 0x55);
    CmSourceScript camera;
    camera.AddRecord(clip);
    CmTestChain chain(camera, Nest({"video_decoder"}));
    EXPECT_EQ(chain.Connect()->MoveLast(), StatusSuccess);
    EXPECT_EQ(IndexOf(*chain.Get()), 3);
}

// A decoder fills the missing part of a picture from an earlier one. Across a gap of a day that
// would show old content under a new time, so the decoder must have forgotten the pictures before
// the gap.
TEST(VideoDecoder, FillsADamagedPictureWithNothingFromBeforeAGap) {
    constexpr std::int64_t nextDay = ClipBeginTime + 86'400'000;
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4}) {
        CmClip next = MakeVideoClip({.codec = codec, .pictures = 5, .beginTime = nextDay});
        const auto payload = next[0].GetPayload();
        // Half of the first packet is cut off, so the lower part of that picture has no data.
        next[0] = MakeVideoPacket(codec, payload.first(payload.size() / 2), nextDay, nextDay);
        CmSourceScript camera;
        camera.AddRecords(MakeVideoClip({.codec = codec, .pictures = 5, .source = "color=c=white"}));
        camera.AddRecords(next);
        const CmItems pictures = CmTestChain(camera, Nest({"video_decoder"})).Connect().Walk();
        ASSERT_EQ(pictures.at(5)->GetBeginTimeStamp(), nextDay);
        // The sample lies at 0.9 of the height, in the missing part. The clip before the gap is
        // white, so an equal value would mean that its last picture shows through.
        EXPECT_NE(SampleAt(*pictures[5], 0.5, 0.9), SampleAt(*pictures[4], 0.5, 0.9)) << codec;

        // The same check for the live decoder, which has to notice the gap from the packets alone.
        camera.PushLive(MakeVideoClip({.codec = codec, .pictures = 5, .source = "color=c=white"}));
        camera.PushLive(next);
        const CmItems live = CmTestChain(camera, Nest({"video_decoder"})).Start().PullAll();
        ASSERT_EQ(live.at(5)->GetBeginTimeStamp(), nextDay);
        EXPECT_NE(SampleAt(*live[5], 0.5, 0.9), SampleAt(*live[4], 0.5, 0.9)) << codec << " live";
    }
}

// A picture of the groups without a key frame comes out after those of many later packets.
TEST(VideoDecoder, PlaysOnAfterTwoLostKeyFramesInARow) {
    CmClip clip = StampInCodingOrder(MakeVideoClip({.pictures = 48, .groupLength = 12, .bPictures = 2}));
    // Erases from the back, so that the smaller positions stay valid. The groups begin at 0, 12,
    // 24 and 36; those at 12 and 24 lose their key frames, and the one at 24 also loses a later
    // packet.
    for (const int lost : {34, 24, 12}) clip.erase(clip.begin() + lost);
    for (const std::string threads : {"1", "8"}) {
        CmSourceScript camera;
        camera.AddRecords(clip);
        CmTestChain chain(camera, Nest({"video_decoder number_of_threads='" + threads + "'"}));
        const CmTimes shown = IndicesOf(chain.Connect().Walk());
        // Pictures 0 to 11 and 36 to 47 have all their packets and must be shown exactly once. A
        // count of 1 finds a repeated picture as well as a lost one. Nothing is asked of the two
        // damaged groups.
        for (const std::int64_t whole : {0, 36})
            for (const std::int64_t index : Range(whole, whole + 12))
                EXPECT_TRUE(std::ranges::count(shown, index) == 1) << index << ", threads " << threads;
    }
}

TEST(VideoDecoders, DropThePicturesOfThePreambleAndPassEvents) {
    const CmClip clip = MakeVideoClip({.pictures = 15, .bPictures = 2});
    for (const std::string stage : {"video_decoder", "key_frames_only_video_decoder"}) {
        CmSourceScript camera;
        // The property holds from time 0 until it is cleared at picture 5, so pictures 0 to 4
        // belong to the preamble.
        camera.SetProperty(0, LivePreamble, CmBooleanProperty(true));
        camera.ClearProperty(TimeOf(5), LivePreamble);
        camera.PushLive(MakeEvent());
        camera.PushLive(MakeMetadataPacket("<a/>", 0));
        camera.PushLive(clip);
        const CmItems items = CmTestChain(camera, Nest({stage})).Start().PullAll();
        EXPECT_FALSE(IsImage(*items.at(0)));
        // The item right after the event is picture 5, so neither the metadata packet nor a
        // picture of the preamble came out between them.
        EXPECT_EQ(IndexOf(*items.at(1)), 5) << stage;
    }
}

TEST(KeyFramesOnlyVideoDecoder, GivesAnEmptyPictureWithTheTimeOfARecordWithoutOne) {
    CmSourceScript camera;
    camera.AddRecord({MakeMetadataPacket("<a/>", TimeOf(-1))});
    camera.AddRecords(GetClip());
    const CmItems pictures =
        CmTestChain(camera, Nest({"key_frames_only_video_decoder"})).Connect({NextBeginTime}).Walk();
    // The record at -1 holds only metadata and still counts as a position. A walk must stop there
    // instead of passing over it or ending.
    EXPECT_EQ(IndicesOf(pictures), (CmTimes{-1, 0, 5, 10, 15, 20}));
    EXPECT_EQ(AsImage(*pictures[0]).GetWidth(), 0u);
}

TEST(KeyFramesOnlyVideoDecoder, DecodesKeyFramesWithoutTheirOwnParameterSets) {
    CmSourceScript camera;
    camera.AddRecords(KeepFirstParameterSets(GetClip()));
    CmTestChain chain(camera, Nest({"key_frames_only_video_decoder"}));
    // Jumps straight to a later group, so the stage must fetch the parameter sets from the
    // beginning of the recording. A failed attempt would give an empty picture with a width of 0.
    chain.Connect()->MoveTo(TimeOf(15), MoveToMode::Time);
    EXPECT_EQ(AsImage(*chain.Get()).GetWidth(), 176u);
    EXPECT_EQ(chain->MoveNext(), StatusSuccess);
    EXPECT_EQ(IndexOf(*chain.Get()), 20);
}

struct SmPassCase {
    const char* name;
    const char* conditions;
    bool passes;
};
class CmPassConditionsTest : public testing::TestWithParam<SmPassCase> {};

TEST_P(CmPassConditionsTest, DecideInBothModes) {
    CmSourceScript camera;
    camera.AddRecords(GetClip());
    camera.PushLive(GetClip());
    CmTestChain chain(camera, Nest({std::string("conditional_video_decoder ") + GetParam().conditions}));
    // In playback, coded video passes as whole records, which makes 5 items; decoding gives 25
    // pictures.
    EXPECT_EQ(chain.Connect().Walk().size(), GetParam().passes ? 5u : 25u);
    const CmItems live = chain.Start().PullAll();
    EXPECT_EQ(IndicesOf(live), Range(0, 25));
    // Live, there are 25 items either way because each packet is an item of its own. Only their
    // kind tells whether they were decoded.
    for (const CmItem& item : live) EXPECT_EQ(IsImage(*item), !GetParam().passes);
}
// An empty list of conditions lets everything pass. '*' accepts any width, while a width that is
// no number matches nothing. The aspect ratios 1.0005 and 1.002 lie on either side of the accepted
// tolerance.
INSTANTIATE_TEST_SUITE_P(
    , CmPassConditionsTest,
    testing::Values(SmPassCase{"None", "", true},
                    SmPassCase{"All",
                               "pass_format='h264' pass_width='176' pass_height='144' pass_pixel_aspect_ratio='1.0005'",
                               true},
                    SmPassCase{"FormatIsCaseSensitive", "pass_format='H264'", false},
                    SmPassCase{"OtherHeight", "pass_width='*' pass_height='480'", false},
                    SmPassCase{"WidthThatIsNoNumber", "pass_width='wide'", false},
                    SmPassCase{"OtherAspectRatio", "pass_pixel_aspect_ratio='1.002'", false}),
    NameOfRow);

TEST(KeyFramesOnlyVideoDecoder, PassesOverRecordsThatContinueAGroup) {
    CmSourceScript camera;
    // Each picture gets its own record, so only every fifth record begins a group.
    for (std::size_t i = 0; i < 25; ++i) camera.AddRecord({GetClip()[i]});
    CmTestChain chain(camera, Nest({"key_frames_only_video_decoder"}));
    const CmItems pictures = chain.Connect({NextBeginTime, PreviousBeginTime}).Walk();
    EXPECT_EQ(IndicesOf(pictures), (CmTimes{0, 5, 10, 15, 20}));
    // The neighbour of picture 5 is the next key frame, 10, and not the record of picture 6.
    // Otherwise the stage would announce a time at which it shows nothing.
    EXPECT_EQ(ValueOf<ImUTCTimeProperty>(*pictures[1], NextBeginTime), TimeOf(10));
    EXPECT_EQ(chain->MoveNext(), StatusNone);
    EXPECT_EQ(IndexOf(*chain.Get()), 20);
    EXPECT_EQ(chain->MovePrevious(), StatusSuccess);
    EXPECT_EQ(IndexOf(*chain.Get()), 15);
}

TEST(ConditionalVideoDecoder, PassesARecordOnlyIfItsGroupHasPassedSoFar) {
    const auto walk = [](const CmSourceScript& camera) {
        std::string text;
        for (const CmItem& item :
             CmTestChain(camera, Nest({"conditional_video_decoder pass_width='176'"})).Connect({PrivacyMask}).Walk())
            if (IsImage(*item) || IsVideoRecord(*item))
                text += (IsImage(*item) ? " " : " coded") + std::to_string(IndexOf(*item));
        return text;
    };
    CmSourceScript camera;
    camera.AddPieces(CmClip(GetClip().begin(), GetClip().begin() + 10), 2);
    // Pieces of two begin anew with each group, so the records start at 0, 2, 4, 5, 7 and 9.
    EXPECT_EQ(walk(camera), " coded0 coded2 coded4 coded5 coded7 coded9");
    camera.SetMask(TimeOf(2), 1, PrivacyMaskFromString("1x1;1;"));
    camera.ClearMask(TimeOf(4));
    // The record with pictures 2 and 3 is decoded because its mask has to be drawn. Picture 4 has
    // no mask but continues a group that is no longer coded, so it is decoded too. The key frame
    // at 5 starts afresh.
    EXPECT_EQ(walk(camera), " coded0 2 3 4 coded5 coded7 coded9");
}

TEST(ConditionalVideoDecoder, GoesBackToTheKeyFrameOnlyOncePerGroup) {
    // More than the reader keeps in memory.
    constexpr int count = 40;
    const std::vector<std::uint8_t> payload(500'000, 1);
    CmSourceScript camera;
    camera.AddRecord({GetClip()[0]});
    // The last argument is the time of the key frame, so all 40 records belong to the group that
    // begins at picture 0. The payload cannot be decoded, which does not matter while the records
    // pass coded.
    for (int i = 1; i < count; ++i)
        camera.AddRecord({MakeVideoPacket(SmVideoCodec::H264, payload, TimeOf(i), TimeOf(0))});
    CmTestChain chain(camera, Nest({"conditional_video_decoder"}));
    chain.Connect();
    int records = 0;
    for (auto status = chain->MoveLast(); status == StatusSuccess; status = chain->MovePrevious()) ++records;
    EXPECT_EQ(records, count);
    // Allows 200 reads. Walking back to the key frame from each record would take about 40 * 41 /
    // 2 = 820.
    EXPECT_LE(camera.CountCalls(SmCall::GetData), 5 * count);
}

TEST(ConditionalVideoDecoder, LetsNoGroupWithoutItsKeyPictureIntoAFilm) {
    const std::uint8_t keyPicture[] = {0, 0, 1, 0x65};
    const auto payload = GetClip()[0].GetPayload();
    // What lies before the key picture are the parameter sets, and makeSets builds a packet from
    // that part alone.
    const auto end = std::search(payload.begin(), payload.end(), std::begin(keyPicture), std::end(keyPicture));
    const auto makeSets = [&](std::int64_t time) {
        return MakeVideoPacket(SmVideoCodec::H264, {payload.begin(), end}, time, time);
    };
    CmClip clip(GetClip().begin(), GetClip().begin() + 10);
    const CmClip whole = clip;
    // The first group now begins with parameter sets but has no key picture, while the second
    // stays whole.
    clip[0] = makeSets(TimeOf(0));
    CmSourceScript damaged, separate;
    damaged.AddRecords(clip);
    const auto walk = [](const CmSourceScript& camera, const char* stage) {
        return IndicesOf(CmTestChain(camera, Nest({stage})).Connect().Walk());
    };
    const char* const film = "conditional_video_decoder pass_format='h264'";
    EXPECT_EQ(walk(damaged, film), CmTimes{5});
    EXPECT_EQ(walk(damaged, "conditional_video_decoder"), (CmTimes{0, 5})) << "Without a format, nothing is decoded.";
    // This camera sends its parameter sets in a packet of their own.
    separate.AddRecord({makeSets(TimeOf(-1)), whole[0], whole[1]});
    // The key picture is in the second packet of this record, so the stage must look beyond the
    // first one before it rejects the group. The record passes with the time of its first packet.
    EXPECT_EQ(walk(separate, film), CmTimes{-1});
}

TEST(ConditionalVideoDecoder, TellsShortHeadersFromMPEG4) {
    const auto passes = [](const std::vector<std::uint8_t>& payload) {
        CmSourceScript camera;
        camera.PushLive(MakeVideoPacket(SmVideoCodec::MPEG4, payload, TimeOf(0), TimeOf(0)));
        const CmItem item =
            CmTestChain(camera, Nest({"conditional_video_decoder pass_format='mpeg4_no_short_header'"})).Start().Pull();
        return item && !IsImage(*item);
    };
    // Both payloads hold the same two sequences of four bytes, in opposite order. The one that
    // comes first decides.
    EXPECT_TRUE(passes({0, 0, 1, 0xB6, 0, 0, 0x80, 2, 3, 4}));
    EXPECT_FALSE(passes({0, 0, 0x80, 2, 0, 0, 1, 0xB6, 3, 4}));
}

// A hostile packet can hold hundreds of huge pictures.
TEST(VideoDecoder, StopsBetweenThePicturesOfAPacketAfterABreak) {
    std::vector<std::uint8_t> payload;
    // Joins the 50 pictures into a single packet, so the decoder has to be interrupted within a
    // packet and not between two of them.
    for (const SmClipPacket& packet : MakeVideoClip({.width = 32, .height = 32, .pictures = 50, .bPictures = 2}))
        payload.insert(payload.end(), packet.GetPayload().begin(), packet.GetPayload().end());
    CmSourceScript camera;
    camera.AddRecord({MakeVideoPacket(SmVideoCodec::H264, payload, TimeOf(0), TimeOf(0))});
    CmTestChain chain(camera, Nest({"video_decoder"}));
    chain.Connect();
    chain->Break();
    EXPECT_THROW(chain->MoveTo(TimeOf(40), MoveToMode::TimeOrBefore), ImBreakError);
    // The exception has used up the break, so the same move succeeds when it is repeated.
    EXPECT_EQ(chain->MoveTo(TimeOf(40), MoveToMode::TimeOrBefore), StatusSuccess);
}

}  // namespace
