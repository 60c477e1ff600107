// A camera's clock was set back during a recording, so that some time was recorded twice. Decoding it must show what is
// stored: one recording to its end, and then the other.
#include <Ostrakit/PropertyKeys.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <set>
#include <sstream>

#include "Host.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;

// At 40 ms a picture, a recording of 100 lasts 4000 ms and has four groups of one second each. The
// offsets of the cases below build on this: 2000 falls on picture 50, with which a group begins,
// while 2003 and 1990 fall between two pictures.
constexpr int Pictures = 100, GroupLength = 25;

// What a test expects of a player, or gets from it. The time is the one in the record, so it alone
// does not identify a picture here: two recordings may both have it.
struct SmPicture {
    std::int64_t time;
    std::vector<std::uint8_t> pixels;
    // Compares the pixels as well as the time. The two recordings show different test patterns, so
    // a picture of the wrong recording is noticed even if its time is right.
    bool operator==(const SmPicture&) const = default;
};
// GoogleTest finds this by the type of its argument. It leaves out the pixels, so that a failed
// comparison of 200 pictures prints a list of milliseconds instead of megabytes of bytes.
void PrintTo(const SmPicture& picture, std::ostream* out) { *out << picture.time - ClipBeginTime; }

// Copies the pixels, so the result does not depend on the item once the player has moved on.
SmPicture Decoded(const ImData& item) {
    // The cast to a reference throws std::bad_cast for an item that is not an image, which fails
    // the test instead of reading from a null pointer.
    const auto& image = dynamic_cast<const ImImage&>(item);
    SmPicture picture{item.GetBeginTimeStamp(), {}};
    // The planes are appended one after the other and without gaps, so that the bytes can be
    // compared directly with those from DecodeWithFfmpeg. Exactly three planes are read, so the
    // image must be a planar one.
    for (std::uint64_t plane = 0; plane < 3; ++plane)
        for (std::uint64_t row = 0; row < image.GetPlaneHeight(plane); ++row) {
            // Rows begin one stride apart, which may be more than the width. Only the width is
            // copied; padding at the end of a row would otherwise take part in the comparison.
            const std::uint8_t* const begin = image.GetPlaneData(plane) + row * image.GetPlaneRowStride(plane);
            picture.pixels.insert(picture.pixels.end(), begin, begin + image.GetPlaneWidth(plane));
        }
    return picture;
}

// The defaults describe the plainest case: whole groups as records, nothing but pictures in the
// table, and the ordinary decoder. A case sets what differs.
struct SmTwiceCase {
    const char* name;
    std::int64_t secondBegin;  // After that of the first recording, in milliseconds.
    // The end of a group also ends a record, so 7 does not divide the clip evenly: each group of
    // 25 becomes records of 7, 7, 7 and 4 pictures.
    std::size_t picturesInRecord = GroupLength;
    // Puts a metadata packet behind each record of pictures. These packets are not expected from
    // the decoder.
    bool hasEvents = false;
    // The opening tag of the decoder, with its attributes if it has any. The test derives the
    // closing tag from it.
    std::string stage = "<video_decoder>";
    // Changes just what is expected, not what is recorded. It therefore has to be set together
    // with a stage that leaves out the other pictures.
    bool hasKeyFramesOnly = false;
    bool hasSetsOnce = false;  // And the second recording has larger pictures.
    // Puts a record of 50 meaningless bytes behind each record of pictures. The expected pictures
    // remain the same, so the decoder has to get past these records in both directions.
    bool isDamaged = false;
};
void PrintTo(const SmTwiceCase& c, std::ostream* out) { *out << c.name; }
// Has no state of its own. The test makes its server itself, so no case finds the recordings of
// another one.
class CmRecordedTwice : public testing::TestWithParam<SmTwiceCase> {};

// Returns the pictures in the order in which they are stored.
std::vector<SmPicture> Record(const CmTestServer& server, const SmTwiceCase& c) {
    std::vector<SmPicture> stored;
    // The patterns differ so that pictures with equal times can be told apart. That nothing is
    // stored yet marks the first pass; the offset and the larger width apply to the second one.
    for (const std::string pattern : {"testsrc2", "testsrc"}) {
        CmClip clip = MakeVideoClip({.width = c.hasSetsOnce && !stored.empty() ? 96 : 64,
                                     .height = 48,
                                     .pictures = Pictures,
                                     .groupLength = GroupLength,
                                     .beginTime = ClipBeginTime + (stored.empty() ? 0 : c.secondBegin),
                                     .source = pattern});
        // This has to come before the next step: the expected pixels are those of the clip with
        // its parameter sets still complete.
        const auto pixels = DecodeWithFfmpeg(clip);
        if (c.hasSetsOnce) clip = KeepFirstParameterSets(clip);
        // Both passes write to the same table, but each with a recording of its own, as if the
        // camera had been started again.
        CmTestRecording recording(server, "gate");
        CmClip record;
        for (std::size_t i = 0; i < clip.size(); ++i) {
            // Every packet is recorded below, whatever is expected here. With key frames only, 4
            // pictures of each recording remain, so 8 in all.
            if (!c.hasKeyFramesOnly || clip[i].keyFrame) stored.push_back({clip[i].time, pixels[i]});
            record.push_back(clip[i]);
            // Goes on collecting until the record is full or the group ends, so that no record
            // contains pictures of two groups. The clip ends with a group, so nothing is left over
            // after the loop.
            if (record.size() < c.picturesInRecord && (i + 1) % GroupLength != 0) continue;
            // The exchange hands over the packets and leaves an empty record for the next
            // pictures.
            recording.Add(std::exchange(record, {}), c.picturesInRecord);
            // One millisecond after the last picture of the record is well before the next
            // picture, which follows after 40.
            if (c.hasEvents) recording.Add({MakeMetadataPacket("<a/>", clip[i].time + 1)});
            if (c.isDamaged)
                recording.AddRecord(NmDatabase::MediaColumnName, clip[i].time + 1, std::vector<std::uint8_t>(50, 7));
        }
        // The sound begins with the pictures of this pass and lasts as long, 4000 ms. The
        // microphone thus repeats the same times as the camera.
        CmTestRecording(server, "microphone")
            .Add(MakeAudioClip({.milliseconds = Pictures * PictureInterval, .beginTime = clip.front().time}));
    }
    return stored;
}

// Plays everything forward and then backward. `read` turns an item into one of those that are expected.
template <class Item, class Read>
void ExpectBothWays(CmTestPlayer& player, const std::vector<Item>& stored, const Read& read) {
    std::vector<Item> forward, backward;
    // Stops as soon as there is one item more than expected. A player that goes round in circles
    // where the recordings overlap then fails the comparison instead of running forever.
    for (auto status = player->MoveFirst(); status == StatusSuccess && forward.size() <= stored.size();
         status = player->MoveNext())
        forward.push_back(read(*player.Get()));
    // Comparing within EXPECT_TRUE prints only what was played. EXPECT_EQ would print the expected
    // list too.
    EXPECT_TRUE(forward == stored) << testing::PrintToString(forward);
    for (auto status = player->MoveLast(); status == StatusSuccess && backward.size() <= stored.size();
         status = player->MovePrevious())
        backward.push_back(read(*player.Get()));
    // After this, one list serves for both directions: playing backward must give exactly the
    // reverse of playing forward, also where one recording follows the other.
    std::reverse(backward.begin(), backward.end());
    EXPECT_TRUE(backward == stored) << testing::PrintToString(backward);
}
// The usual case, in which the player delivers decoded images. Tests that read something else pass
// their own function to the template.
void ExpectBothWays(CmTestPlayer& player, const std::vector<SmPicture>& stored) {
    ExpectBothWays(player, stored, Decoded);
}

// After playing everything both ways, it wanders about at random, with the expected place in the
// stored list kept in a variable. Each step must lead to the neighbour in that list, however the
// times of the two compare.
TEST_P(CmRecordedTwice, IsDecodedAsItIsStored) {
    const SmTwiceCase& c = GetParam();
    const CmTestServer server;
    const std::vector<SmPicture> stored = Record(server, c);
    const std::string source = server.DescribeSource("<name>gate</name>");
    // The closing tag needs the bare name: of "<conditional_video_decoder pass_format='jpeg'>",
    // the part from behind the bracket to the first space or bracket is taken, which is
    // "conditional_video_decoder".
    CmTestPlayer player(NmExamples::Describe(
        "source", "zkr", c.stage + source + "</" + c.stage.substr(1, c.stage.find_first_of(" >") - 1) + ">"));
    ExpectBothWays(player, stored);

    // The seed is fixed, so a failure comes back with the same steps.
    std::mt19937 random(35);
    std::size_t at = 0;
    ASSERT_EQ(player->MoveFirst(), StatusSuccess);
    for (int run = 0; run < 15; ++run) {
        // Even runs go on from where the last run has ended, so the direction may also change
        // without a search in between.
        if (run % 2 != 0) {  // Either recording of the time will do.
            ASSERT_EQ(player->MoveTo(stored[random() % stored.size()].time, MoveToMode::TimeOrBefore), StatusSuccess);
            // The search may end in either recording, and the following steps depend on which one
            // it was. Time and pixels together give the place; the time alone could give the place
            // in the other recording.
            at = std::find(stored.begin(), stored.end(), Decoded(*player.Get())) - stored.begin();
            // A place equal to the size means that the picture shown is not among the stored ones.
            ASSERT_LT(at, stored.size()) << run;
        }
        const bool isForward = random() % 2 == 0;
        // With 200 pictures, a run has up to 132 steps. That is more than one recording, so many
        // runs pass from one to the other or reach an end.
        for (std::size_t steps = random() % (2 * stored.size() / 3); steps > 0; --steps) {
            const bool isPossible = isForward ? at + 1 < stored.size() : at > 0;
            // A step beyond either end must report that there is nothing. It does not end the run:
            // the remaining steps in that direction must report the same.
            ASSERT_EQ(isForward ? player->MoveNext() : player->MovePrevious(), isPossible ? StatusSuccess : StatusNone);
            // Adding -1 to an unsigned number wraps around to one less. This is right because a
            // step backward is possible only if the place is above zero.
            if (isPossible) at += isForward ? 1 : -1;
            // Also checked after a step that was not possible, when the player must still have the
            // same picture.
            ASSERT_TRUE(Decoded(*player.Get()) == stored[at]) << run << ' ' << at;
        }
    }
}

// Used by several cases and by the test with events below, which writes the closing tag out
// itself.
const std::string Decoding = "<conditional_video_decoder pass_format='jpeg'>";
// With an offset of 2000, pictures 0 to 49 of the second recording have the same times as 50 to 99
// of the first; with 2003, they lie between them. With 3900, just the pictures at 3920 and 3960
// are later than the new begin. A negative offset puts the begin of the second recording before
// that of the first, although it is stored later. With 0, both cover exactly the same time.
INSTANTIATE_TEST_SUITE_P(
    , CmRecordedTwice,
    testing::Values(SmTwiceCase{"WholeGroups", 2003}, SmTwiceCase{"EqualTimes", 2000},
                    SmTwiceCase{"SinglePictures", 2003, 1}, SmTwiceCase{"EqualSinglePictures", 2000, 1},
                    SmTwiceCase{"SetBackByHalfASecond", 3480, 7, true}, SmTwiceCase{"SameBegin", 0, 7, true, Decoding},
                    SmTwiceCase{"SeveralRecords", 1990, 7, true}, SmTwiceCase{"LittleOverlap", 3900, 7, true},
                    SmTwiceCase{"Conditional", 2003, 7, false, Decoding},
                    SmTwiceCase{"KeyFrames", 2003, 7, false, "<key_frames_only_video_decoder>", true},
                    SmTwiceCase{"EarlierKeyFrames", -2003, 7, false, "<key_frames_only_video_decoder>", true},
                    SmTwiceCase{"EqualKeyFrames", 2000, 7, false, "<key_frames_only_video_decoder>", true},
                    SmTwiceCase{"OtherSets", 2003, 7, false, "<video_decoder>", false, true},
                    SmTwiceCase{.name = "DamagedRecords", .secondBegin = 2003, .isDamaged = true},
                    SmTwiceCase{.name = "DamagedWithinGroups",
                                .secondBegin = 1990,
                                .picturesInRecord = 7,
                                .stage = Decoding,
                                .isDamaged = true}),
    [](const auto& info) { return std::string(info.param.name); });

// Players leave out what is older than the last picture that they have shown.
std::vector<std::vector<std::uint8_t>> GetPictures(const std::string& film) {
    const CmTemporaryFolder folder;
    // With vfr, ffmpeg keeps the times of the pictures and drops one rather than show two at the
    // same time. The time base of a millisecond keeps pictures apart that are closer together than
    // the frame rate suggests.
    RunFfmpeg({"-v", "fatal", "-i", film, "-vsync", "vfr", "-enc_time_base", "1:1000", "-pix_fmt", "yuv420p", "-f",
               "rawvideo", folder / "raw"});
    const std::string raw = ReadText(folder / "raw");
    // In yuv420p, a picture of 64 x 48 has 3072 bytes of luma and twice 768 of chroma, so 4608.
    // Films with pictures of another size cannot be read with this function.
    constexpr std::ptrdiff_t size = 64 * 48 * 3 / 2;
    std::vector<std::vector<std::uint8_t>> pictures;
    // Compares the remaining length before each step, so that no iterator passes the end. An
    // incomplete picture at the end is left out.
    for (auto next = raw.begin(); raw.end() - next >= size; next += size) pictures.emplace_back(next, next + size);
    return pictures;
}

// Returns the times in milliseconds.
std::vector<std::int64_t> GetPacketTimes(const std::string& film, const std::string& track) {
    std::vector<std::int64_t> times;
    // Nothing is decoded: framecrc writes one line of text for each packet. Without copyts, ffmpeg
    // might shift the times to begin at zero, and a delay at the begin of a film would go
    // unnoticed.
    std::istringstream lines(RunFfmpeg({"-i", film, "-map", track, "-c", "copy", "-copyts", "-f", "framecrc", "-"}));
    // Lines with a hash sign are the header. In a line such as "0, 40, 40, ...", the number after
    // the first comma is the decoding time of the packet, here 40. The conversion skips the spaces
    // and stops at the next comma.
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with('#')) times.push_back(std::stoll(line.substr(line.find(',') + 1)));
    return times;
}

// Counts the entries of this folder without those of subfolders. It throws if there is no such
// folder, so an export that has created nothing does not count as zero files.
std::size_t CountFiles(const std::string& path) {
    const std::filesystem::directory_iterator files(path);
    return static_cast<std::size_t>(std::distance(begin(files), end(files)));
}

// The second recording begins at the time of a picture of the first one, so some still images have the same time.
TEST(RecordedTwice, IsInFilmsAndStillImagesTwice) {
    const CmTestServer server;
    // The count is 200, although the two recordings cover just 6000 ms and share 50 times.
    const std::size_t pictures = Record(server, {"Film", 2000, 7, true}).size();
    const CmTemporaryFolder folder;
    // The recordings lie shortly after ClipBeginTime, so this span has room for all of them on
    // both sides.
    const std::string common =
        NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + DescribeTrack(server.DescribeSource("<name>gate</name>"));
    const std::string sound = DescribeTrack(server.DescribeSource("<name>microphone</name>"), "audio");
    CmMKVExportToolkit film(DescribeExport("mkv", "<file>" + folder / "film.mkv" + "</file>" + common + sound + sound));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    // If the second recording kept its times in the film, its first pictures would be older than
    // those already shown and would be dropped. The full number shows that it was moved behind the
    // first one.
    EXPECT_EQ(GetPictures(folder / "film.mkv").size(), pictures);
    for (const std::string track : {"0:v", "0:a:0", "0:a:1", "0:a:2"}) {
        SCOPED_TRACE(track);
        const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", track);
        EXPECT_TRUE(std::is_sorted(times.begin(), times.end()));
        ASSERT_FALSE(times.empty());
        // Two recordings of 4000 ms, one after the other. The tolerance covers the last packet,
        // whose own duration is not counted, and packets that do not fit the seam.
        EXPECT_NEAR(times.back() - times.front(), 8000, 200);
    }

    CmQVStillImageExportToolkit images(DescribeExport(
        "qvsi", "<codec_name>bitmap</codec_name><directory>" + folder / "images" + "</directory>" + common));
    EXPECT_EQ(RunExport(images), StatusSuccess);
    // Pictures with equal times need different file names. If they replaced each other, 50 files
    // would be missing.
    EXPECT_EQ(CountFiles(folder / "images"), pictures);
}

// The steady microphone has 6000 ms without a repetition, while the camera has 0 to 4000 and then
// 2000 to 6000. The film lasts 8000 ms, so the sound from 2000 to 4000 is needed twice, once with
// each recording.
TEST(RecordedTwice, ASteadyMicrophoneIsHeardWithBothRecordings) {
    const CmTestServer server;
    Record(server, {"Film", 2000});
    CmTestRecording(server, "steady").Add(MakeAudioClip({.milliseconds = 6000}));
    const CmTemporaryFolder folder;
    CmMKVExportToolkit film(DescribeExport(
        "mkv", "<file>" + folder / "film.mkv" + "</file>" + NmExamples::DescribeSpan(0, 2 * ClipBeginTime) +
                   DescribeTrack(server.DescribeSource("<name>gate</name>")) +
                   DescribeTrack(server.DescribeSource("<name>steady</name>"), "audio")));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", "0:a");
    ASSERT_FALSE(times.empty());
    EXPECT_NEAR(times.back() - times.front(), 8000, 200);
    // A packet lasts 40 ms, so at most one may be missing at a time. This finds a hole where the
    // second recording begins, which the length alone would not show.
    for (std::size_t i = 1; i < times.size(); ++i) ASSERT_LE(times[i] - times[i - 1], 2 * PictureInterval);
}

// The film has the camera "gate", and a microphone that has a table of its own.
std::string DescribeFilmWithSound(const CmTestServer& server, const std::string& file, int milliseconds = 12'000) {
    // The span is in recorded time, whereas the times in the finished film count from its begin.
    // That is why the tests below compare with multiples of PictureInterval and not with
    // ClipBeginTime.
    return DescribeExport("mkv", "<file>" + file + "</file>" +
                                     NmExamples::DescribeSpan(ClipBeginTime, ClipBeginTime + milliseconds) +
                                     DescribeTrack(server.DescribeSource("<name>gate</name>")) +
                                     DescribeTrack(server.DescribeSource("<name>microphone</name>"), "audio"));
}

// The camera records on motion, and nothing has moved when the clocks were set back by a second.
TEST(RecordedTwice, SoundStaysBesideThePicturesIfOnlyTheMicrophoneRepeatsATime) {
    const CmTestServer server;
    // Pictures from 0 to 4000 and from 8000 to 12000, with a pause between them. No time of the
    // camera is repeated.
    CmTestRecording(server, "gate")
        .Add(MakeVideoClip({.pictures = 100}))
        .Add(MakeVideoClip({.pictures = 100, .beginTime = ClipBeginTime + 8000}));
    // The microphone records 0 to 6000 and then, as 5000 / 5 adds a second, 5000 to 12000. The
    // second from 5000 to 6000 lies in the pause of the camera and is there twice.
    for (const std::int64_t begin : {0, 5000})
        CmTestRecording(server, "microphone")
            .Add(MakeAudioClip(
                {.milliseconds = 6000 + static_cast<int>(begin / 5), .beginTime = ClipBeginTime + begin}));
    const CmTemporaryFolder folder;
    CmMKVExportToolkit film(DescribeFilmWithSound(server, folder / "film.mkv"));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    // The last picture is at 11960, just as it was recorded. A film that made room for the
    // repeated second of sound would have it at 12960.
    EXPECT_EQ(GetPacketTimes(folder / "film.mkv", "0:v").back(), 299 * PictureInterval);
    const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", "0:a");
    // There are 13000 ms of sound, which would be 325 packets. The film has 300 because the
    // repeated second is heard once.
    ASSERT_EQ(times.size(), 300u);
    for (std::size_t i = 0; i < times.size(); ++i) ASSERT_EQ(times[i], static_cast<std::int64_t>(i) * PictureInterval);
}

// The camera has sent these pictures later, and its microphone never failed.
TEST(RecordedTwice, FilledGapsAreInTheirPlaceInAFilm) {
    const CmTestServer server;
    CmTestRecording(server, "microphone").Add(MakeAudioClip({.milliseconds = 12'000}));
    const CmTemporaryFolder folder;
    CmMKVExportToolkit film(DescribeFilmWithSound(server, folder / "film.mkv"));
    // The middle part is stored last, as if the clock had been set back, but it overlaps nothing.
    // It belongs between the other two and not behind them.
    for (const std::int64_t begin : {0, 8000, 4000}) {
        CmTestRecording(server, "gate").Add(MakeVideoClip({.pictures = 100, .beginTime = ClipBeginTime + begin}));
        std::uint64_t size = 0;
        EXPECT_EQ(film.Estimate(size), StatusSuccess);  // What is recorded after this must not be missing.
    }
    EXPECT_EQ(RunExport(film), StatusSuccess);
    for (const std::string track : {"0:v", "0:a"}) {
        const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", track);
        // Three times 100 pictures without a gap, and 12000 ms of sound beside them.
        ASSERT_EQ(times.size(), 300u) << track;
        for (std::size_t i = 0; i < times.size(); ++i)
            ASSERT_EQ(times[i], static_cast<std::int64_t>(i) * PictureInterval) << track;
    }

    // This film begins within the part that was stored last and has to go on with the one stored
    // before it.
    CmMKVExportToolkit fromGap(
        DescribeExport("mkv", "<file>" + folder / "gap.mkv" + "</file>" +
                                  NmExamples::DescribeSpan(ClipBeginTime + 5000, ClipBeginTime + 12'000) +
                                  DescribeTrack(server.DescribeSource("<name>gate</name>"))));
    EXPECT_EQ(RunExport(fromGap), StatusSuccess);
    const std::vector<std::int64_t> times = GetPacketTimes(folder / "gap.mkv", "0:v");
    // From 5000 to the last picture at 11960 there are 174 intervals, so 175 pictures. 75 of them
    // are from the filled gap and 100 from the part that follows it.
    ASSERT_EQ(times.size(), 175u);
    for (std::size_t i = 0; i < times.size(); ++i) ASSERT_EQ(times[i], static_cast<std::int64_t>(i) * PictureInterval);
}

// The key frame seems to be earlier than the whole recording before it, but all others follow that recording, at once
// or after a pause in which only the microphone was recorded.
TEST(RecordedTwice, AKeyFrameThatIsStampedAnHourBehindMovesNothingInAFilm) {
    for (const int pause : {0, 3000}) {
        SCOPED_TRACE(pause);
        const CmTestServer server;
        // The first picture after the pause should have the time "second", but is stamped an hour
        // earlier. The microphone below records through the pause without a break.
        const std::int64_t second = ClipBeginTime + 4000 + pause, keyTime = second - 3'600'000;
        CmTestRecording(server, "microphone").Add(MakeAudioClip({.milliseconds = 8000 + pause}));
        CmTestRecording(server, "gate").Add(MakeVideoClip({.pictures = 100}));
        CmClip group;
        // Builds the group anew with other times. The first packet gets the wrong time, the others
        // keep theirs, and all of them name the wrong time as that of their key frame, which holds
        // the group together.
        for (const SmClipPacket& each : MakeVideoClip({.groupLength = 25, .beginTime = second}))
            group.push_back(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, each.GetPayload(),
                                            group.empty() ? keyTime : each.time, keyTime));
        // The key frame is in a record of its own, so the wrong time is also that of a whole
        // record. The last 75 pictures have consistent times again.
        CmTestRecording(server, "gate")
            .Add({group.front()})
            .Add({group.begin() + 1, group.end()})
            .Add(MakeVideoClip({.pictures = 75, .beginTime = second + 1000}));
        const CmTemporaryFolder folder;
        CmMKVExportToolkit film(DescribeFilmWithSound(server, folder / "film.mkv"));
        EXPECT_EQ(RunExport(film), StatusSuccess);
        for (const std::string track : {"0:v", "0:a"}) {
            const bool isVideo = track == "0:v";
            const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", track);
            // There are 200 pictures in either case. The sound lasts as long as the pause adds:
            // 200 packets without one, and 275 with 3000 ms.
            ASSERT_EQ(std::ssize(times), 200 + (isVideo ? 0 : pause / PictureInterval)) << track;
            // Picture 100 is the key frame with the wrong time. It is expected right behind the
            // first recording, at 4000, and therefore without the pause. From picture 101 on the
            // pause counts, so that one is expected at 7040 if the pause is 3000 ms.
            for (std::int64_t i = 0; i < std::ssize(times); ++i)
                ASSERT_NEAR(times[i], i * PictureInterval + (isVideo && i > 100 ? pause : 0), PictureInterval) << track;
        }
    }
}

// After a pause, the clock is an hour behind for one picture, or for a second. Whether the film lasts until then or
// not, its pictures stay in order, and the microphone is heard once, also ahead of the first picture and in the pause.
TEST(RecordedTwice, AClockThatIsBehindAfterAPauseMovesNothingInAFilm) {
    // With 1, the wrong time ends within the group, whose other pictures still refer to it. With
    // 25, the whole group is wrong, and the next one begins with a correct key frame.
    for (const std::size_t wrongPictures : {1, 25}) {
        const CmTestServer server;
        CmTestRecording(server, "microphone").Add(MakeAudioClip({.milliseconds = 12'000}), 1);
        CmTestRecording(server, "gate").Add(MakeVideoClip({.beginTime = ClipBeginTime + 2000}));
        CmClip wrong, right;
        std::int64_t keyTime = 0;
        for (const SmClipPacket& each :
             MakeVideoClip({.pictures = 50, .groupLength = 25, .beginTime = ClipBeginTime + 8000})) {
            // The first packets go to the wrong part until it is full, and the rest to the right
            // one. Comparing the addresses then tells which of them a packet belongs to.
            CmClip& part = wrong.size() < wrongPictures ? wrong : right;
            const std::int64_t time = each.time - (&part == &wrong ? 3'600'000 : 0);
            // The key time is the one that was stamped, not the true one. If only the first
            // picture is wrong, the 24 after it have correct times but name a key frame an hour
            // before them.
            if (each.keyFrame) keyTime = time;
            part.push_back(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, each.GetPayload(), time, keyTime));
        }
        CmTestRecording(server, "gate").Add(wrong, 25).Add(right, 25);
        // The film of 6000 ms ends in the pause, before the pictures with the wrong clock. They
        // must have no effect on it, although their wrong times are earlier than its begin.
        for (const int end : {6000, 12'000}) {
            SCOPED_TRACE(testing::Message() << wrongPictures << " wrong pictures, " << end << " ms");
            const CmTemporaryFolder folder;
            CmMKVExportToolkit film(DescribeFilmWithSound(server, folder / "film.mkv", end));
            EXPECT_EQ(RunExport(film), StatusSuccess);
            const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", "0:a");
            // The camera starts two seconds after the microphone. The film has to begin with sound
            // alone and must not move the pictures to its begin.
            EXPECT_EQ(GetPacketTimes(folder / "film.mkv", "0:v").front(), 2000);
            // 150 packets for the short film and 300 for the long one. If the sound were repeated
            // for the wrong pictures, there would be more.
            ASSERT_NEAR(std::ssize(times), end / PictureInterval, 1);
            for (std::int64_t i = 0; i < std::ssize(times); ++i)
                ASSERT_NEAR(times[i], i * PictureInterval, PictureInterval);
        }
    }
}

// The clock was ten seconds ahead for a second. A film that begins after that has the later recording first.
TEST(RecordedTwice, AClockThatWasAheadDelaysNoFilm) {
    const CmTestServer server;
    // The second that was stamped 10000 is stored first. The recording after it runs from 1000 to
    // 15960 and so covers the same second again.
    for (const auto& [begin, pictures] : {std::pair(10'000, 25), std::pair(1000, 375)})
        CmTestRecording(server, "gate")
            .Add(MakeVideoClip({.pictures = pictures, .groupLength = 25, .beginTime = ClipBeginTime + begin}), 25);
    const CmTemporaryFolder folder;
    // The span ends with a picture, at 11960, since its end is included.
    CmMKVExportToolkit film(DescribeExport(
        "mkv", "<file>" + folder / "film.mkv" + "</file>" +
                   NmExamples::DescribeSpan(ClipBeginTime + 3000, ClipBeginTime + 12'000 - PictureInterval) +
                   DescribeTrack(server.DescribeSource("<name>gate</name>"))));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", "0:v");
    // 225 pictures of the later recording, from 3000 to 11960, and the 25 that were stored first.
    // The first time being 0 shows that the film does not wait for the pictures at 10000.
    ASSERT_EQ(times.size(), 250u);
    for (std::size_t i = 0; i < times.size(); ++i) ASSERT_EQ(times[i], static_cast<std::int64_t>(i) * PictureInterval);
}

// The clock was an hour ahead from the middle of a group on, for less than a second. A film of the hour does not begin
// with that group.
TEST(RecordedTwice, AClockThatWasAheadWithinAGroupLengthensNoFilm) {
    const CmTestServer server;
    CmClip group;
    // The key frame keeps its time and the other 24 are an hour ahead. From its first to its last
    // time, the group seems to cover the whole hour, and with it the span of the film.
    for (const SmClipPacket& each : MakeVideoClip({.groupLength = 25}))
        group.push_back(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, each.GetPayload(),
                                        each.time + (each.keyFrame ? 0 : 3'600'000), ClipBeginTime));
    CmTestRecording(server, "gate").Add(group, 1);
    CmTestRecording(server, "gate").Add(MakeVideoClip({.pictures = 100, .beginTime = ClipBeginTime + 1000}));
    const CmTemporaryFolder folder;
    CmMKVExportToolkit film(DescribeExport(
        "mkv", "<file>" + folder / "film.mkv" + "</file>" +
                   NmExamples::DescribeSpan(ClipBeginTime + 3000, ClipBeginTime + 5000 - PictureInterval) +
                   DescribeTrack(server.DescribeSource("<name>gate</name>"))));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", "0:v");
    // The 50 pictures from 3000 to 4960 are those of the second recording. No picture of the wrong
    // group has a time in the span, so none may be added.
    ASSERT_EQ(times.size(), 50u);
    EXPECT_EQ(times.back(), 49 * PictureInterval);
}

// The recorder has started in 2000, and has got the time within a group of pictures.
TEST(RecordedTwice, AFilmHasTheGroupInWhichTheClockWasCorrected) {
    const CmTestServer server;
    CmTestRecording(server, "gate").Add(MakeVideoClip({.pictures = 50}));
    CmTestRecording recording(server, "gate");
    constexpr std::int64_t wrongTime = 946'684'800'000;
    // The reverse of the test before: here the key frame has the wrong time, and the 24 pictures
    // that need it have the right one. Each packet is added on its own, so the wrong time stands
    // alone in its record.
    for (const SmClipPacket& each : MakeVideoClip({.groupLength = 25, .beginTime = ClipBeginTime + 4000}))
        recording.Add({MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, each.GetPayload(),
                                       each.keyFrame ? wrongTime : each.time, wrongTime)});
    const CmTemporaryFolder folder;
    CmMKVExportToolkit film(DescribeExport("mkv", "<file>" + folder / "film.mkv" + "</file>" +
                                                      NmExamples::DescribeSpan(ClipBeginTime, ClipBeginTime + 5000) +
                                                      DescribeTrack(server.DescribeSource("<name>gate</name>"))));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    const std::vector<std::int64_t> times = GetPacketTimes(folder / "film.mkv", "0:v");
    // 50 pictures of the first recording and the whole group of 25. The key frame is included
    // although its time is far outside the span, as the others cannot be decoded without it.
    ASSERT_EQ(times.size(), 75u);
    // The last picture keeps its distance from the begin of the film, including the pause between
    // 2000 and 4000.
    EXPECT_EQ(times.back(), 4960);
}

// A host has opened a new write cursor within a group of pictures, and then the clock was set back twice.
TEST(RecordedTwice, GroupsAreNotTornApart) {
    const CmTestServer server;
    std::vector<SmPicture> stored;
    // Neither 40 nor 60 is a multiple of 25: the cut leaves 15 pictures of a group before it in
    // one case and 10 in the other. Zero stands for a recording without a cut. The second
    // recording would end at 5203, and the third begins at 811, before both others have ended.
    for (const auto& [begin, newCursor] : {std::pair(0, 40), std::pair(1203, 0), std::pair(811, 60)}) {
        const CmClip clip = MakeVideoClip({.width = 64,
                                           .height = 48,
                                           .pictures = Pictures,
                                           .groupLength = GroupLength,
                                           .beginTime = ClipBeginTime + begin,
                                           .source = begin == 0 ? "testsrc2" : "testsrc"});
        const auto pixels = DecodeWithFfmpeg(clip);
        // The cut is not visible in what is expected. A recording counts as one, even if two
        // cursors have written it.
        for (std::size_t i = 0; i < clip.size(); ++i) stored.push_back({clip[i].time, pixels[i]});
        // The first part ends in the middle of a group. The next recording goes on with pictures
        // whose key frame was written by this one.
        if (newCursor != 0) CmTestRecording(server, "gate").Add(CmClip(clip.begin(), clip.begin() + newCursor));
        CmTestRecording(server, "gate").Add(CmClip(clip.begin() + newCursor, clip.end()));
    }
    CmTestPlayer player(NmExamples::Describe(
        "source", "zkr", "<video_decoder>" + server.DescribeSource("<name>gate</name>") + "</video_decoder>"));
    ExpectBothWays(player, stored);

    const CmTemporaryFolder folder;
    CmQVStillImageExportToolkit images(
        DescribeExport("qvsi", "<codec_name>bitmap</codec_name><directory>" + folder / "images" + "</directory>" +
                                   NmExamples::DescribeSpan(0, 2 * ClipBeginTime) +
                                   DescribeTrack(server.DescribeSource("<name>gate</name>"))));
    EXPECT_EQ(RunExport(images), StatusSuccess);
    // Still images are the second way to read the table. Each of the 300 pictures must come out,
    // also those whose key frame is on the other side of a cut.
    EXPECT_EQ(CountFiles(folder / "images"), stored.size());
}

TEST(RecordedTwice, IsPlayedBetweenRecordingsThatCannotBeDecoded) {
    const CmTestServer server;
    std::vector<SmPicture> stored;
    for (const std::int64_t begin : {0, 1000, 2000}) {
        CmClip clip = MakeVideoClip({.width = 64, .height = 48, .pictures = 50, .beginTime = ClipBeginTime + begin});
        // Only the middle recording is left intact. The index is read before the picture is
        // appended, so it counts through the clip. In the other recordings, the packets keep their
        // headers and times, but everything after the header is overwritten, so they can be found
        // and not decoded.
        if (begin == 1000)
            for (const auto& pixels : DecodeWithFfmpeg(clip)) stored.push_back({clip[stored.size()].time, pixels});
        else
            for (SmClipPacket& each : clip)
                std::fill(each.bytes.begin() + static_cast<std::ptrdiff_t>(each.headerLength), each.bytes.end(), 0x55);
        CmTestRecording(server, "gate").Add(clip);
    }
    CmTestPlayer player(NmExamples::Describe(
        "source", "zkr", "<video_decoder>" + server.DescribeSource("<name>gate</name>") + "</video_decoder>"));
    // This ends with playing backward, so the player is left at the first picture that can be
    // decoded. The steps below start from there.
    ExpectBothWays(player, stored);
    // A step that finds nothing keeps the place.
    EXPECT_EQ(player->MovePrevious(), StatusNone);
    // Leads to the second picture. If the failed step had moved into the damaged recording before
    // it, this one would lead to the first picture again.
    EXPECT_EQ(player->MoveNext(), StatusSuccess);
    EXPECT_EQ(Decoded(*player.Get()), stored.at(1));
    EXPECT_EQ(player->MoveLast(), StatusSuccess);
    EXPECT_EQ(player->MoveNext(), StatusNone);
    // The same at the other end: one step back from the last picture, not the last picture once
    // more.
    EXPECT_EQ(player->MovePrevious(), StatusSuccess);
    EXPECT_EQ(Decoded(*player.Get()), stored.at(stored.size() - 2));
}

TEST(RecordedTwice, IsAllInASyntheticLiveStreamAtItsPace) {
    const CmTestServer server;
    // The recordings are stored in the order of falling times, so the clock jumps back twice, the
    // first time by almost a thousand hours. The stream has to pass on all 15 pictures
    // nevertheless.
    for (const std::int64_t begin : {3'600'000'000L, 3'600'000L, 0L})
        CmTestRecording(server, "gate").Add(MakeVideoClip({.pictures = 5, .beginTime = ClipBeginTime + begin}));
    const NmExamples::CmToolkit<ImLiveSourceToolkit> live(NmExamples::Describe(
        "source", "zkr",
        "<synthetic_live repeat='false'>" + server.DescribeSource("<name>gate</name>") + "</synthetic_live>"));
    live->ConnectSimple(NmExamples::Timeout);
    live->StartLiveStream({});
    std::int64_t last = 0;
    for (int i = 0; i < 15; ++i) {
        const std::int64_t time = NmExamples::GetLiveData(live, NmExamples::Timeout)->GetBeginTimeStamp();
        // Every fifth picture begins a recording, and any difference is accepted there. Within a
        // recording, the times must be 40 ms apart.
        EXPECT_TRUE(i % 5 == 0 || time - last == PictureInterval) << i << ": " << time - last;
        last = time;
    }
}

// The second recording has a gap, during which the first one went on.
TEST(RecordedTwice, ASearchLeadsToTheRecordingThatHasTheTime) {
    const CmTestServer server;
    std::vector<SmPicture> stored;
    // In the stored list, places 0 to 99 are the first recording, 100 to 124 the pictures from
    // 1000 to 1960, and 125 to 149 those from 4500 on. Nothing but the first recording has
    // pictures between 2000 and 3960.
    for (const auto& [begin, pictures] : {std::pair(0, Pictures), std::pair(1000, 25), std::pair(4500, 25)}) {
        const CmClip clip = MakeVideoClip({.width = 64,
                                           .height = 48,
                                           .pictures = pictures,
                                           .beginTime = ClipBeginTime + begin,
                                           .source = begin == 0 ? "testsrc2" : "testsrc"});
        const auto pixels = DecodeWithFfmpeg(clip);
        for (std::size_t i = 0; i < clip.size(); ++i) stored.push_back({clip[i].time, pixels[i]});
        CmTestRecording(server, "gate").Add(clip);
    }
    for (const std::string stage : {"<video_decoder>", "<conditional_video_decoder pass_format='jpeg'>"}) {
        SCOPED_TRACE(stage);
        CmTestPlayer player(NmExamples::Describe("source", "zkr",
                                                 stage + server.DescribeSource("<name>gate</name>") + "</" +
                                                     stage.substr(1, stage.find_first_of(" >") - 1) + ">"));
        // Returns the place in the stored list. It compares the pixels too, so it tells which
        // recording the search has led to.
        const auto search = [&](std::int64_t time) {
            EXPECT_EQ(player->MoveTo(ClipBeginTime + time, MoveToMode::TimeOrBefore), StatusSuccess);
            return std::find(stored.begin(), stored.end(), Decoded(*player.Get())) - stored.begin();
        };
        // From the last picture, 25 steps back lead to place 124, across the gap, and 25 forward
        // lead to the end again. The search thus begins after the player has seen both sides of
        // the gap.
        ASSERT_EQ(player->MoveLast(), StatusSuccess);
        for (int steps = 0; steps < 25; ++steps) ASSERT_EQ(player->MovePrevious(), StatusSuccess);
        for (int steps = 0; steps < 25; ++steps) ASSERT_EQ(player->MoveNext(), StatusSuccess);
        // Place 75 is the picture at 3000 in the first recording. The picture at 1960 before the
        // gap would also be before the time, but much farther from it.
        EXPECT_EQ(search(3000), 75);
        // The last picture of the second recording still counts here, so either will do.
        ASSERT_EQ(player->MoveLast(), StatusSuccess);
        for (int steps = 0; steps < 25; ++steps) ASSERT_EQ(player->MovePrevious(), StatusSuccess);
        // The picture at 1960 is at places 49 and 124. Whichever is found, the step back must stay
        // in that recording and lead to the place before it.
        const auto found = static_cast<std::size_t>(search(1961));
        ASSERT_EQ(player->MovePrevious(), StatusSuccess);
        EXPECT_EQ(Decoded(*player.Get()), stored.at(found - 1));
    }
}

// The clock was a minute ahead for two seconds. What was recorded afterwards is played after that, but lies before it.
TEST(RecordedTwice, ASearchFindsWhatWasRecordedAfterTheClockWasAhead) {
    const CmTestServer server;
    constexpr std::int64_t ahead = 60'000;
    // Played in this order, the times are 0 to 1960, 60000 to 61960 and 5000 to 6960, so the time
    // searched for below is behind the player although it lies earlier.
    for (const std::int64_t begin : {std::int64_t{0}, ahead, std::int64_t{5000}})
        CmTestRecording(server, "gate")
            .Add(MakeVideoClip({.width = 64, .height = 48, .pictures = 50, .beginTime = ClipBeginTime + begin}));
    for (const std::string stage : {"video_decoder", "conditional_video_decoder", "key_frames_only_video_decoder"}) {
        SCOPED_TRACE(stage);
        CmTestPlayer player(NmExamples::Describe(
            "source", "zkr", "<" + stage + ">" + server.DescribeSource("<name>gate</name>") + "</" + stage + ">"));
        const auto getTime = [&] { return player.Get()->GetBeginTimeStamp() - ClipBeginTime; };
        // The next loop plays until the clock is ahead, so that the search starts in the recording
        // with the later times.
        ASSERT_EQ(player->MoveFirst(), StatusSuccess);
        while (getTime() < ahead) ASSERT_EQ(player->MoveNext(), StatusSuccess);
        // 6000 is picture 25 of the third recording. The last picture of the first one, at 1960,
        // is also before that time, but would be the wrong answer. The third stage can find 6000
        // only because a key frame is there.
        EXPECT_EQ(player->MoveTo(ClipBeginTime + 6000, MoveToMode::TimeOrBefore), StatusSuccess);
        EXPECT_EQ(getTime(), 6000);
    }
}

// The last recording lies in the gap between the others, and events surround all three.
TEST(RecordedTwice, EventsLeadToTheRecordingThatIsPlayedNext) {
    const CmTestServer server;
    std::vector<SmPicture> stored;
    // The recordings are stored in the order 0, 2000 and 1000 seconds, and they have to be played
    // in that order, since no time is repeated within the pictures of two of them.
    for (const std::int64_t begin : {0, 2'000'000, 1'000'000}) {
        const CmClip clip = MakeVideoClip({.width = 64, .height = 48, .beginTime = ClipBeginTime + begin});
        const auto pixels = DecodeWithFfmpeg(clip);
        for (std::size_t i = 0; i < clip.size(); ++i) stored.push_back({clip[i].time, pixels[i]});
        CmTestRecording recording(server, "gate");
        // Five events, one millisecond apart, end just before the first picture, and five more
        // follow the last one. A recording therefore begins and ends with records that give the
        // decoder nothing to show.
        for (int i = -5; i < 0; ++i) recording.Add({MakeMetadataPacket("<a/>", clip.front().time + i)});
        recording.Add(clip);
        for (int i = 1; i <= 5; ++i) recording.Add({MakeMetadataPacket("<a/>", clip.back().time + i)});
    }
    CmTestPlayer player(NmExamples::Describe(
        "source", "zkr", Decoding + server.DescribeSource("<name>gate</name>") + "</conditional_video_decoder>"));
    ExpectBothWays(player, stored);
}

// The second table fills the gaps of the first one. It has none here, or one that both recordings cover.
TEST(RecordedTwice, IsPlayedInTheSameOrderIfTwoTablesAreMerged) {
    const CmTestServer server;
    for (const int begin : {0, 50}) {
        CmClip clip;
        std::int64_t keyTime = 0;
        // The begin serves as the number of the first picture and as a shift in milliseconds. The
        // second recording thus lies 50 ms off the grid of the first, so the two share no exact
        // time. The time of the key frame is shifted too, or the packets would refer to one that
        // is not there.
        for (const SmClipPacket& each : MakePictures(begin, begin + 100)) {
            if (each.keyFrame) keyTime = each.time + begin;
            clip.push_back(
                MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, each.GetPayload(), each.time + begin, keyTime));
        }
        CmTestRecording(server, "gate").Add(clip);
    }
    // Five pictures before everything in the first table. The other table has ten in a period that
    // both recordings have, so there is no gap for them to fill.
    CmTestRecording(server, "before").Add(MakePictures(-10, -5));
    CmTestRecording(server, "within").Add(MakePictures(60, 70));
    // The table played alone gives the expected order. Merging must not change it.
    const CmClip alone = CmTestPlayer(server.DescribeSource("<name>gate</name>")).PlayAll();
    ASSERT_EQ(alone.size(), 200u);
    using CmNames = std::set<std::string>;
    // Asking for the neighbouring times makes the player look beyond the current record. The order
    // must be the same with and without this.
    for (const CmNames& requested : {CmNames(), CmNames{PropertyKeys::NextBeginTime, PropertyKeys::PreviousBeginTime}})
        for (const std::string other : {"before", "within"}) {
            SCOPED_TRACE(other);
            CmTestPlayer player(server.DescribeSource("<name>gate</name><name>" + other + "</name>"), requested);
            const CmClip expected = other == "before" ? Join(MakePictures(-10, -5), alone) : alone;
            EXPECT_TRUE(player.PlayAll() == expected);
            CmClip backward;
            // Playing backward is checked by number alone. A record may have several packets, so
            // they are counted one by one.
            for (auto status = player->MoveLast(); status == StatusSuccess; status = player->MovePrevious()) {
                const auto record = player.Get();
                for (const ImMediaData* each : ElementsOf(*record))
                    backward.push_back({{}, 0, each->GetBeginTimeStamp()});
                // Ends the test if the player goes round between the recordings and would never
                // reach the begin.
                ASSERT_LE(backward.size(), expected.size());
            }
            EXPECT_EQ(backward.size(), expected.size());
        }
}

TEST(RecordedTwice, PlayingTwoMergedTablesEndsWhereverTheirClocksHaveJumped) {
    const CmTestServer server;
    std::mt19937 random(54);
    for (int trial = 0; trial < 10; ++trial) {
        SCOPED_TRACE(trial);
        std::string names;
        std::size_t records = 0;
        // The name includes the trial, so each trial starts with empty tables on the same server.
        for (const std::string table : {"first", "second"}) {
            const std::string name = table + std::to_string(trial);
            names += "<name>" + name + "</name>";
            for (int recording = 0; recording < 4; ++recording) {
                // Begins are multiples of 5 from 0 to 145, and the lengths are 5 to 50 pictures.
                // Four such recordings in a table often overlap and jump back, which is what this
                // test needs.
                const int begin = 5 * static_cast<int>(random() % 30), length = 1 + static_cast<int>(random() % 10);
                CmTestRecording(server, name).Add(MakePictures(begin, begin + 5 * length));
                records += static_cast<std::size_t>(length);
            }
        }
        CmTestPlayer player(server.DescribeSource(names));
        std::size_t played = 0;
        for (auto status = player->MoveFirst(); status == StatusSuccess; status = player->MoveNext())
            ASSERT_LE(++played, 10 * records);
        // The count goes on from the first loop, hence the doubled limit.
        for (auto status = player->MoveLast(); status == StatusSuccess; status = player->MovePrevious())
            ASSERT_LE(++played, 20 * records);
    }
}

// What has been acknowledged of a week in which nothing goes right.
class CmWrongWeek {
public:
    // Records the next second of the video, with some motion. The camera's clock says `begin`, in milliseconds after
    // ClipBeginTime.
    void Record(const CmTestServer& server, std::int64_t begin, std::size_t step = 1) {
        std::vector<SmPicture> second;
        CmClip packets;
        for (std::size_t i = 0; i < 25; i += step) {
            // The video goes on with each call, whatever the clock says, so no two seconds have
            // the same numbers. The 500 pictures are enough for 20 calls; after that, the access
            // below throws.
            const std::size_t number = 25 * mSeconds.size() + i;
            const std::int64_t time = ClipBeginTime + begin + static_cast<std::int64_t>(i) * PictureInterval;
            const std::int64_t keyTime = mClip.at(number).keyFrame ? time : packets.back().time;
            packets.push_back(
                MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, mClip[number].GetPayload(), time, keyTime));
            second.push_back({time, mPixels[number]});
        }
        // The motion lasts from the second to the fourth picture, so a step must leave at least
        // four. With a step of 5, there are five.
        CmTestRecording(server, "gate", CmTestRecording::Signed).Add(packets).AddMotion(second[1].time, second[3].time);
        // Comes last, because the number of stored seconds determines which pictures a call takes.
        mSeconds.push_back(std::move(second));
    }
    // The recordings are played in the order of their begin, and the live one last.
    std::vector<std::vector<SmPicture>> GetPlayed() const {
        auto played = mSeconds;
        // The last second is left out of the sorting because it is the live one. There must be at
        // least one second, or the end of the range would lie before its begin.
        std::sort(played.begin(), played.end() - 1,
                  [](const auto& a, const auto& b) { return a.front().time < b.front().time; });
        return played;
    }

private:
    // Has to be declared before the pixels, since members are initialized in this order and the
    // pixels are decoded from the clip.
    const CmClip mClip = MakeVideoClip({.width = 64, .height = 48, .pictures = 500, .source = "mandelbrot"});
    const std::vector<std::vector<std::uint8_t>> mPixels = DecodeWithFfmpeg(mClip);
    std::vector<std::vector<SmPicture>> mSeconds;
};

std::string DescribeDecoder(const std::string& source) {
    return NmExamples::Describe("source", "zkr", "<video_decoder>" + source + "</video_decoder>");
}

// Searches for times at which a picture was recorded, and for others.
void ExpectSearches(const std::string& source, const std::vector<SmPicture>& pictures) {
    CmTestPlayer player(source);
    std::mt19937 random(54);
    // Even rounds search for a time that was recorded, odd ones for a time up to almost 28 hours
    // after one. Many of the latter fall into the pauses between the days.
    for (int i = 0; i < 500; ++i) {
        const std::int64_t picture = pictures[random() % pictures.size()].time;
        const std::int64_t time = i % 2 == 0 ? picture : picture + static_cast<std::int64_t>(random() % 100'000'000);
        // The nearest recorded times on both sides are found by looking at every picture, since
        // the list is in the order of playing and not of time. There is always one before, but
        // after the last one INT64_MAX remains.
        std::int64_t before = 0, after = INT64_MAX;
        for (const SmPicture& each : pictures) {
            if (each.time <= time) before = std::max(before, each.time);
            if (each.time >= time) after = std::min(after, each.time);
        }
        SCOPED_TRACE(time - ClipBeginTime);
        ASSERT_EQ(player->MoveTo(time, MoveToMode::Time), StatusSuccess);
        const auto found = player.Get();
        // Zero if the time lies within the record that was found, otherwise the distance to its
        // nearer end.
        const std::int64_t distance =
            std::max({found->GetBeginTimeStamp() - time, time - found->GetEndTimeStamp(), std::int64_t{0}});
        // The search stays in a recording that has the time, even if it is between two of its records.
        EXPECT_LE(distance, std::max(std::min(time - before, after - time), PictureInterval));
        // The exact result is checked only in pauses of more than a second. For a recorded time
        // both sides are equal, and within or between overlapping recordings more than one answer
        // is acceptable.
        if (after - before <= 1000) continue;
        ASSERT_EQ(player->MoveTo(time, MoveToMode::TimeOrBefore), StatusSuccess);
        EXPECT_EQ(player.Get()->GetEndTimeStamp(), before);
        // After the latest picture there is nothing to find, which must be reported and not
        // answered with the nearest record.
        ASSERT_EQ(player->MoveTo(time, MoveToMode::TimeOrAfter), after == INT64_MAX ? StatusNone : StatusSuccess);
        if (after != INT64_MAX) {
            EXPECT_EQ(player.Get()->GetBeginTimeStamp(), after);
        }
    }
}

// The times are milliseconds after ClipBeginTime.
void ExpectFilm(const std::string& source, const std::vector<SmPicture>& pictures, std::int64_t begin,
                std::int64_t end) {
    const CmTemporaryFolder folder;
    CmMKVExportToolkit film(DescribeExport(
        "mkv", "<file>" + folder / "film.mkv" + "</file>" +
                   NmExamples::DescribeSpan(ClipBeginTime + begin, ClipBeginTime + end) + DescribeTrack(source)));
    EXPECT_EQ(RunExport(film), StatusSuccess);
    std::vector<std::vector<std::uint8_t>> shown = GetPictures(folder / "film.mkv"), expected;
    // Both ends of the span belong to the film.
    for (const SmPicture& each : pictures)
        if (begin <= each.time - ClipBeginTime && each.time - ClipBeginTime <= end) expected.push_back(each.pixels);
    // Sorting leaves the order out of the comparison but not the number: a picture that is missing
    // or shown twice still makes a difference.
    std::sort(shown.begin(), shown.end());
    std::sort(expected.begin(), expected.end());
    EXPECT_TRUE(shown == expected) << shown.size() << " of " << expected.size();
}

// Expects each picture once in still images and in a signed export.
void ExpectExports(const std::string& source, std::vector<SmPicture> pictures) {
    const CmTemporaryFolder folder;
    const std::string span = NmExamples::DescribeSpan(0, 2 * ClipBeginTime);
    CmQVStillImageExportToolkit images(DescribeExport("qvsi", "<codec_name>bitmap</codec_name><directory>" +
                                                                  folder / "images" + "</directory>" + span +
                                                                  DescribeTrack(source)));
    EXPECT_EQ(RunExport(images), StatusSuccess);
    // Sets of contents, so that what is counted are different images. A file that repeats another
    // one does not make up for a missing picture.
    std::set<std::string> files;
    std::set<std::vector<std::uint8_t>> expected;
    for (const auto& each : std::filesystem::directory_iterator(folder / "images"))
        files.insert(ReadText(each.path().string()));
    for (const SmPicture& each : pictures) expected.insert(each.pixels);
    EXPECT_EQ(files.size(), expected.size());

    // The export has to be finished before the bank that it writes is opened below.
    NmExamples::Export("qvks",
                       span + "<bank_path>" + folder / "case" +
                           "</bank_path><table><name>gate</name></table><signing recorded_signatures='include' "
                           "exported_signatures='generate'/><track>" +
                           source + "</track>",
                       NmExamples::SmSignatures::Required);
    std::vector<SmPicture> exported;
    for (const auto& item : CmTestPlayer(DescribeDecoder(DescribeBankSource(folder / "case", "gate"))).Walk())
        exported.push_back(Decoded(*item));
    // Here, the recordings can be played in another order.
    for (auto* const list : {&exported, &pictures})
        std::sort(list->begin(), list->end(), [](const auto& a, const auto& b) { return a.time < b.time; });
    // The sorting leaves the order of equal times open. The lists can be compared because no two
    // pictures of the week have the same time.
    EXPECT_TRUE(exported == pictures) << testing::PrintToString(exported);
}

// Stores 19 seconds under a clock that jumps in many ways, and then reads the one table in each
// way a user might: playing, sequences, motion, searches, films and exports. The order in which
// the seconds are recorded matters, since the last one counts as live.
TEST(OneTimeLine, HoldsAWeekInWhichTheClockIsNeverRight) {
    constexpr std::int64_t hour = 3'600'000, day = 24 * hour;
    const CmTestServer server;
    CmWrongWeek week;
    // The second call begins 3007 ms before the first, so each day is stored in the reverse of the
    // order in which it is played. The odd 7 ms keep the times of the two apart.
    const auto recordDay = [&](std::int64_t number) {
        week.Record(server, number * day);
        week.Record(server, number * day - 3007);  // The daily correction sets the clock back.
    };
    recordDay(0);
    week.Record(server, hour - ClipBeginTime);  // The clock is lost, and says 1970.
    recordDay(1);
    week.Record(server, day - 2507, 5);  // The end is sent again, with most pictures missing.
    recordDay(3);
    recordDay(2);                     // A gap is filled from the camera's memory.
    week.Record(server, 4000 * day);  // The clock is years ahead.
    recordDay(4);
    week.Record(server, 4 * day + 2 * hour);      // Summer time ends,
    week.Record(server, 4 * day + 2 * hour + 7);  // and the hour comes again.
    recordDay(5);
    recordDay(6);

    // The seconds become one list in the order of playing: 1970 first, then the days, then the
    // year that is far ahead, and at last the second half of day 6, which was recorded last.
    std::vector<SmPicture> pictures;
    for (const auto& second : week.GetPlayed()) pictures.insert(pictures.end(), second.begin(), second.end());
    const std::string source = server.DescribeSource("<name>gate</name>");
    CmTestPlayer player(DescribeDecoder(source));
    ExpectBothWays(player, pictures);
    using CmPeriod = std::pair<std::int64_t, std::int64_t>;
    // The margin is the place of the picture with which a period begins. A recording lasts from
    // the first to the last picture of its second, and the motion from the second to the fourth.
    for (const auto& [column, margin] : {std::pair("Recording_Sequence", std::size_t{0}), {"Motion_Sequence", 1}}) {
        SCOPED_TRACE(column);
        std::vector<CmPeriod> periods;
        for (const auto& second : week.GetPlayed())
            periods.emplace_back(second[margin].time, margin == 0 ? second.back().time : second[3].time);
        CmTestPlayer sequences(server.DescribeSource("<name>gate</name>", "column='" + std::string(column) + "'"));
        ExpectBothWays(sequences, periods, [](const ImData& item) {
            const auto& period = dynamic_cast<const ImSequenceInfoData&>(item);
            return CmPeriod(period.GetSequenceBeginTimeStamp(), period.GetSequenceEndTimeStamp());
        });
    }
    // Pictures 1, 2 and 3 of each second have motion, also in the second that has just five
    // pictures. For 19 seconds this gives 57.
    EXPECT_EQ(CmTestPlayer(source, {PropertyKeys::HasMotion}).FindMotion().size(), 3 * week.GetPlayed().size());
    ExpectSearches(source, pictures);
    // Begins at the epoch, so that the second from 1970 is in the film as well as the one that is
    // years ahead.
    ExpectFilm(source, pictures, -ClipBeginTime, ClipBeginTime);
    // The live recording is played after one that begins behind this span.
    ExpectFilm(source, pictures, 5 * day - hour, 7 * day);
    ExpectExports(source, pictures);
}

// The host was restarted, and the camera sends its buffer again. Skipping what is repeated is up to the writer.
TEST(RecordedTwice, MinutesThatAreStoredAgainArePlayedAgain) {
    const CmTestServer server;
    // The two recordings share pictures 500 to 3499. All 7000 are expected, the shared ones twice,
    // with nothing merged or skipped.
    CmTestRecording(server, "gate").Add(MakePictures(0, 3500));
    CmTestRecording(server, "gate").Add(MakePictures(500, 4000));
    EXPECT_TRUE(CmTestPlayer(server.DescribeSource("<name>gate</name>")).PlayAll() ==
                Join(MakePictures(0, 3500), MakePictures(500, 4000)));
}

}  // namespace
}  // namespace NmToolkit
