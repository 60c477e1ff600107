// The files are read back with the programs of FFmpeg and MKVToolNix.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <future>
#include <sstream>

#include "Primitives/BitStream/ByteOrder.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;
using CmBytes = std::vector<std::uint8_t>;

// Sources are scripted in absolute times from here on, whereas Create and Export take a span that
// counts from it. That is why TimeOf(first) - Begin appears as an argument.
constexpr std::int64_t Begin = ClipBeginTime;
constexpr int Width = 64, Height = 48;

using CmArguments = std::vector<std::string>;

// The output is read to its end before the wait, since a program whose pipe is full would not
// exit. A bad exit status is reported, but the test goes on with whatever was printed.
std::string RunProgram(const CmArguments& command) {
    CmProgram program(command);
    const std::string output = program.ReadAll();
    EXPECT_EQ(program.Wait(), 0) << command[0] << ": " << output.substr(0, 2000);
    return output;
}

// What mkvinfo finds in a file, which also checks it. It starts several times faster than ffprobe.
class CmMatroskaInfo {
public:
    // A line such as "| + Codec ID: V_MJPEG" gives the key "Codec ID" and its value. The line with
    // the track number selects the track, and later fields go to it until the next such line. If a
    // key occurs twice for a track, the first value stays, because emplace does not overwrite.
    explicit CmMatroskaInfo(const std::string& path) {
        // The labels are compared as text, so the language is fixed. Without -a, mkvinfo would
        // stop at the first cluster and not list the blocks.
        std::istringstream lines(RunProgram({"mkvinfo", "--ui-language", "en_US", "-a", path}));
        SmTrack* track = nullptr;
        std::int64_t latest = 0;
        for (std::string line; std::getline(lines, line);) {
            const std::size_t name = line.find("+ "), value = line.find(": ");
            if (name == std::string::npos || value == std::string::npos) continue;
            const std::string key = line.substr(name + 2, value - name - 2);
            if (key == "Duration") duration = ReadTime(line);
            if (key == "Track number") track = &mTracks[std::stoi(line.substr(value + 2))];
            if (key == "Simple block") {
                // The track number follows "number ", which has seven characters, and std::stoi
                // stops at the first character that is no digit. Blocks stored with the times 0,
                // 400 and 100 give a longest delay of 300, since the third lies that far behind
                // the latest one before it.
                mTracks[std::stoi(line.substr(line.find("number ") + 7))].times.push_back(ReadTime(line));
                latest = std::max(latest, ReadTime(line));
                longestDelay = std::max(longestDelay, latest - ReadTime(line));
            } else if (track != nullptr)
                track->fields.emplace(key, line.substr(value + 2));
        }
    }

    // Returns a line for each track of the type, with the values of these fields.
    std::string Show(const CmArguments& fields, const std::string& type = "") {
        std::string text;
        for (auto& [number, track] : mTracks) {
            if (!type.empty() && track.fields["Track type"] != type) continue;
            // Fields are joined by commas and each track ends its line, as in "V_MJPEG,176,144". A
            // field that mkvinfo did not print comes out empty, because the lookup inserts it.
            for (const std::string& field : fields) text += track.fields[field] + (field == fields.back() ? "\n" : ",");
        }
        return text;
    }
    // Returns the times of the blocks of the first track of that type.
    CmTimes GetTimes(const std::string& type) {
        for (auto& [number, track] : mTracks)
            if (track.fields["Track type"] == type) return track.times;
        return {};
    }

    std::int64_t duration = 0;
    std::int64_t longestDelay = 0;  // How far a block lies behind others that are played later.

private:
    struct SmTrack {
        std::map<std::string, std::string> fields;
        CmTimes times;
    };

    // Returns the milliseconds of the time at the end of the line.
    static std::int64_t ReadTime(const std::string& line) {
        int hours = 0, minutes = 0, seconds = 0, milliseconds = 0;
        // Three digits are read after the point, so the finer ones that follow are ignored:
        // 00:00:01.040000000 becomes 1040.
        std::sscanf(line.substr(line.rfind(' ')).c_str(), "%d:%d:%d.%3d", &hours, &minutes, &seconds, &milliseconds);
        return ((hours * 60 + minutes) * 60 + seconds) * std::int64_t{1000} + milliseconds;
    }

    std::map<int, SmTrack> mTracks;  // By number.
};

// These are the output options for ffmpeg that make it write the pictures of a stream, or its samples.
CmArguments PicturesOf(const std::string& stream, const std::string& format = "yuv420p") {
    // Passthrough keeps ffmpeg from repeating or dropping pictures to reach a steady rate, so the
    // raw bytes can be compared picture by picture.
    return {"-map", stream, "-vsync", "passthrough", "-pix_fmt", format, "-f", "rawvideo"};
}
// A player fills gaps with silence, and so does this.
CmArguments SamplesOf(const std::string& stream) {
    // All sound comes out as one channel of 16 bits at 8000 samples per second that starts at time
    // 0. Position and time therefore correspond, which FindClicks relies on.
    return {"-map", stream, "-af", "aresample=8000:async=1:min_hard_comp=0.01:first_pts=0", "-ac", "1", "-f", "s16le"};
}

// Returns the times at which something loud begins in what SamplesOf has written.
CmTimes FindClicks(const std::string& raw) {
    CmTimes clicks;
    // Each sample has two bytes, and eight samples last a millisecond: sample 8000 is at 1000 ms.
    // After a click has begun, the next 500 ms are skipped, so that its many peaks count once.
    for (std::int64_t i = 0; i < std::ssize(raw) / 2; ++i) {
        std::int16_t sample;
        std::memcpy(&sample, raw.data() + 2 * i, 2);
        if (sample > 3000 && (clicks.empty() || i / 8 > clicks.back() + 500)) clicks.push_back(i / 8);
    }
    return clicks;
}

// Ten groups of five pictures, two seconds in all.
const CmClip& GetClip() {
    static const CmClip clip = MakeVideoClip({.width = Width, .height = Height, .pictures = 50});
    return clip;
}

const CmClip& GetLongGroups() {
    static const CmClip clip = MakeVideoClip({.width = Width, .height = Height, .pictures = 80, .groupLength = 20});
    return clip;
}

const CmClip& GetSound(std::uint32_t codec = SmAudioCodec::G711) {
    static const CmClip g711 = MakeAudioClip({.milliseconds = 2000});
    static const CmClip aac =
        MakeAudioClip({.codec = SmAudioCodec::MPEG4AAC, .sampleRate = 16000, .milliseconds = 2000});
    return codec == SmAudioCodec::G711 ? g711 : aac;
}

CmTimes TimesOf(const CmClip& clip) {
    CmTimes times;
    for (const SmClipPacket& packet : clip) times.push_back(packet.time - clip[0].time);
    return times;
}

// Moves the packets so that each begins `interval` milliseconds after the one before it.
CmClip Restamp(CmClip sound, std::int64_t interval) {
    for (std::int64_t i = 0; i < std::ssize(sound); ++i) {
        // The time is kept twice, beside the bytes and in the packet header within them, and both
        // must agree. Sample data stays the same, so an interval other than the real length
        // imitates a clock that drifts.
        sound[i].time = Begin + i * interval;
        NmBitStream::Store<std::endian::big>(&sound[i].bytes[SmPacketOffset::StreamTime], sound[i].time);
    }
    return sound;
}

// Removes the packets from `begin` up to `end`, which count from the start of the clips.
CmClip WithGap(CmClip clip, std::int64_t begin, std::int64_t end) {
    std::erase_if(clip, [&](const auto& packet) { return packet.time >= Begin + begin && packet.time < Begin + end; });
    return clip;
}

// Tests script the sources, run an export to a temporary folder and read the file back. A second
// call of Create replaces the toolkit but not the sources, whose call counts and records go on.
class MatroskaExport : public testing::Test {
protected:
    ImExportToolkit& Create(std::int64_t begin, std::int64_t end, const std::string& settings = {}) {
        // The settings come after the camera's track. A video track among them therefore takes the
        // camera's place, which several tests use to try one source after another.
        toolkit.emplace(DescribeExport("mkv", "<file>" + file + "</file>" + DescribeSpan(begin, end) +
                                                  DescribeTrack(camera.GetDescription()) + settings));
        return *toolkit;
    }
    std::uint32_t Export(std::int64_t begin, std::int64_t end, const std::string& settings = {}) {
        return RunExport(Create(begin, end, settings));
    }
    static std::string Audio(const CmSourceScript& source) { return DescribeTrack(source.GetDescription(), "audio"); }
    bool FileExists() const { return std::filesystem::exists(file); }

    // Returns what ffmpeg writes for each set of output options. It must not print anything.
    std::vector<std::string> Convert(const std::vector<CmArguments>& outputs, CmArguments command = {}) const {
        // All outputs come from one run of ffmpeg and go to the files raw0, raw1 and so on. The
        // option -y lets a later call in the same test overwrite them. A message from ffmpeg fails
        // the test, but the results are still returned.
        if (command.empty()) command = {"-i", file};
        command.push_back("-y");
        const std::string path = folder / "raw";
        for (std::size_t i = 0; i < outputs.size(); ++i) {
            command.insert(command.end(), outputs[i].begin(), outputs[i].end());
            command.push_back(path + std::to_string(i));
        }
        EXPECT_EQ(RunFfmpeg(command), "");
        std::vector<std::string> results;
        for (std::size_t i = 0; i < outputs.size(); ++i) results.push_back(ReadText(path + std::to_string(i)));
        return results;
    }
    // Returns the pictures from each of these seconds on.
    std::vector<std::string> SeekTo(const CmArguments& seconds) const {
        CmArguments command;
        std::vector<CmArguments> outputs;
        for (const std::string& each : seconds) {
            // Before -i, the option -ss seeks in the input rather than decoding and dropping what
            // comes first. Each second is an input of its own, and the number of outputs so far is
            // the number of that input.
            command.insert(command.end(), {"-ss", each, "-i", file});
            outputs.push_back(PicturesOf(std::to_string(outputs.size()) + ":v:0"));
        }
        return Convert(outputs, command);
    }
    // Returns as Convert does.
    std::vector<std::string> ExpectPlayable(const std::vector<CmArguments>& outputs = {}) const {
        // mkvmerge serves as a second reader; it returns a status other than 0 for warnings too,
        // which RunProgram reports. The null output below makes ffmpeg decode the file even if no
        // other output is asked for.
        RunProgram({"mkvmerge", "-o", folder / "copy.mkv", file});
        return Convert(outputs, {"-i", file, "-f", "null", "-"});
    }

    const CmTemporaryFolder folder;
    // The directory does not exist at first, so the export has to create it.
    std::string file = folder / "new/a.mkv";
    CmSourceScript camera, microphone, secondMicrophone;
    std::optional<CmMKVExportToolkit> toolkit;
};

std::string Join(const std::vector<CmBytes>& pictures, std::size_t first = 0) {
    std::string all;
    for (std::size_t i = first; i < pictures.size(); ++i) all.append(pictures[i].begin(), pictures[i].end());
    return all;
}

// --- Video ---

struct SmCopyCase {
    const char* name;
    SmVideoClipOptions clip;
    const char* codecs;
};
class MatroskaCopy : public MatroskaExport, public testing::WithParamInterface<SmCopyCase> {};

TEST_P(MatroskaCopy, KeepsAllPicturesAndTheirTimes) {
    const CmClip clip = MakeVideoClip(GetParam().clip);
    camera.AddRecords(clip);
    ASSERT_EQ(Export(0, 999), StatusSuccess);
    EXPECT_EQ(toolkit->GetProgress(nullptr), 100u);
    EXPECT_EQ(camera.CountToolkits(), 0);
    const auto pictures = ExpectPlayable({PicturesOf("0:v:0")});
    // A plain comparison within EXPECT_TRUE keeps a failure from printing megabytes of pixels.
    EXPECT_TRUE(pictures[0] == Join(DecodeWithFfmpeg(clip)));
    CmMatroskaInfo info(file);
    EXPECT_EQ(info.Show({"Codec ID"}), GetParam().codecs);
    EXPECT_EQ(info.GetTimes("video"), TimesOf(clip));
}

INSTANTIATE_TEST_SUITE_P(, MatroskaCopy,
                         testing::Values(SmCopyCase{"H264FullHD",
                                                    {.width = 1920, .height = 1080, .pictures = 6, .groupLength = 3},
                                                    "V_MPEG4/ISO/AVC\n"},
                                         SmCopyCase{"H265", {.codec = SmVideoCodec::H265}, "V_MPEGH/ISO/HEVC\n"},
                                         SmCopyCase{"MPEG4", {.codec = SmVideoCodec::MPEG4}, "V_MPEG4/ISO/ASP\n"},
                                         SmCopyCase{"JPEG", {.codec = SmVideoCodec::JPEG}, "V_MJPEG\n"}),
                         NameOfRow);

TEST_F(MatroskaExport, WritesNoZerosBetweenUnits) {
    // ffmpeg takes a length of 480 bytes (00 00 01 E0) after a zero byte for a start code, and then does not find the
    // end of the slice before it. Here, filler data of that length separates the two slices of each picture.
    CmBytes filler(480, 0xFF);
    filler.front() = 0x0C;
    filler.back() = 0x80;
    // The four bytes of the start code come on top of the 480. A Matroska block stores the length
    // of a unit in their place, and that length is what must not be mistaken.
    filler.insert(filler.begin(), {0, 0, 0, 1});
    CmClip clip = MakeVideoClip({.pictures = 10, .arguments = {"-x264-params", "cabac=0:slices=2"}});
    for (SmClipPacket& packet : clip) {
        const CmBytes startCode = {0, 0, 1};
        // If the last slice has a start code of four bytes, this finds its last three. The zero
        // left before the filler then merely leads into the start code of the filler.
        const auto lastSlice =
            std::find_end(packet.bytes.begin(), packet.bytes.end(), startCode.begin(), startCode.end());
        packet.bytes.insert(lastSlice, filler.begin(), filler.end());
        NmBitStream::Store<std::endian::big>(&packet.bytes[SmPacketOffset::Length],
                                             static_cast<std::uint32_t>(packet.bytes.size()));
    }
    camera.AddRecords(clip);
    ASSERT_EQ(Export(0, 999), StatusSuccess);
    EXPECT_TRUE(ExpectPlayable({PicturesOf("0:v:0")})[0] == Join(DecodeWithFfmpeg(clip)));
}

TEST_F(MatroskaExport, CopiesGroupsWithoutTheirOwnHeaders) {
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4}) {
        SCOPED_TRACE(codec);
        const CmClip clip = KeepFirstParameterSets(MakeVideoClip({.codec = codec}));
        const auto pictures = DecodeWithFfmpeg(clip);
        CmSourceScript source;
        source.AddRecords(clip);
        // From picture 10 on, the groups in the span have no headers of their own. They must come
        // from the start of the recording, which lies before the span.
        for (const std::size_t first : {0, 10}) {
            ASSERT_EQ(Export(TimeOf(first) - Begin, 999, DescribeTrack(source.GetDescription())), StatusSuccess);
            EXPECT_TRUE(ExpectPlayable({PicturesOf("0:v:0")})[0] == Join(pictures, first));
            EXPECT_EQ(CmMatroskaInfo(file).GetTimes("video").size(), clip.size() - first);
        }
    }
}

TEST_F(MatroskaExport, CopiesGroupsThatBeginAtARecoveryPoint) {
    const std::pair<std::uint32_t, CmArguments> cases[] = {
        {SmVideoCodec::H264, {"-x264-params", "open-gop=1"}},
        {SmVideoCodec::H264, {"-x264-params", "intra-refresh=1"}},
        {SmVideoCodec::H265,
         {"-x265-params", "log-level=none:pools=none:frame-threads=1:open-gop=1:repeat-headers=1"}}};
    // These encoder options make later groups begin without a picture that resets the decoder.
    // Copying must still find where a group begins and keep all 48 pictures.
    for (const auto& [codec, arguments] : cases) {
        SCOPED_TRACE(arguments[1]);
        CmClip clip =
            MakeVideoClip({.codec = codec, .pictures = 48, .groupLength = 12, .bPictures = 2, .arguments = arguments});
        CmSourceScript source;
        source.AddRecords(clip);
        ASSERT_EQ(Export(0, 1999, DescribeTrack(source.GetDescription())), StatusSuccess);
        CmMatroskaInfo info(file);
        EXPECT_EQ(info.Show({"Codec ID"}), codec == SmVideoCodec::H264 ? "V_MPEG4/ISO/AVC\n" : "V_MPEGH/ISO/HEVC\n");
        EXPECT_EQ(info.GetTimes("video").size(), clip.size());
        const auto pictures = ExpectPlayable({PicturesOf("0:v:0")});
        EXPECT_TRUE(pictures[0] == Join(DecodeWithFfmpeg(clip)));

        // A film may begin there too.
        clip.erase(clip.begin(), std::find_if(clip.begin() + 1, clip.end(), [](const auto& p) { return p.keyFrame; }));
        // Without the first group, pictures at the new start may refer to some that are gone. The
        // test therefore asks only whether the video is still copied and not transcoded.
        CmSourceScript later;
        later.AddRecords(clip);
        ASSERT_EQ(Export(0, 1999, DescribeTrack(later.GetDescription())), StatusSuccess);
        EXPECT_EQ(CmMatroskaInfo(file).Show({"Codec ID"}), info.Show({"Codec ID"}));
    }
}

// Returns the times of the pictures that a player shows.
CmTimes ReadShownTimes(const std::string& frames) {
    std::istringstream lines(frames);
    CmTimes times;
    for (std::string line; std::getline(lines, line);) {
        long long time = 0;
        // Each line lists the stream, the decoding time and then the time of presentation, which
        // is the one that is read. Header lines begin with # and do not match.
        if (std::sscanf(line.c_str(), "0, %*d, %lld,", &time) == 1) times.push_back(time);
    }
    return times;
}

TEST_F(MatroskaExport, GivesBPicturesTheTimesAtWhichTheyAreShown) {
    const CmArguments frames = {"-map", "0:v:0", "-vsync", "passthrough", "-enc_time_base", "1:1000", "-f", "framecrc"};
    const std::pair<std::uint32_t, CmArguments> cases[] = {
        {SmVideoCodec::H264, {}},
        {SmVideoCodec::H264, {"-x264-params", "b-pyramid=normal:open-gop=1"}},
        {SmVideoCodec::H265, {}},
        {SmVideoCodec::MPEG4, {}},
        {SmVideoCodec::MPEG2, {}}};
    for (const auto& [codec, arguments] : cases) {
        const CmClip shown =
            MakeVideoClip({.codec = codec, .pictures = 48, .groupLength = 12, .bPictures = 3, .arguments = arguments});
        const std::string pictures = Join(DecodeWithFfmpeg(shown));
        CmTimes expected;
        for (int i = 0; i < 48; ++i) expected.push_back(PictureInterval * i);
        // Some cameras stamp each picture when it is encoded, and others with the time at which it was taken.
        for (const CmClip& clip : {StampInCodingOrder(shown, codec), StampAsRecorded(shown, codec)}) {
            SCOPED_TRACE(codec);
            CmSourceScript source;
            source.AddPieces(clip, 5);
            ASSERT_EQ(Export(0, 1999, DescribeTrack(source.GetDescription())), StatusSuccess);
            const auto played = Convert({PicturesOf("0:v:0"), frames});
            EXPECT_TRUE(played[0] == pictures);
            // Both ways of stamping must lead to the same even times, although the stored order
            // differs from the order in which the pictures are shown.
            EXPECT_EQ(ReadShownTimes(played[1]), expected);
            if (codec != SmVideoCodec::MPEG4) continue;
            ASSERT_EQ(Export(0, 1999, "<force_transcoding/>" + DescribeTrack(source.GetDescription())), StatusSuccess);
            EXPECT_EQ(ReadShownTimes(Convert({frames})[0]), expected);
        }
    }
}

TEST_F(MatroskaExport, CopiesVideoThatItCannotDecode) {
    const CmArguments tenBits{"-pix_fmt", "yuv420p10le"};
    const CmClip clip = MakeVideoClip({.codec = SmVideoCodec::H265, .arguments = tenBits});
    camera.AddRecords(clip);
    std::string missing;
    ASSERT_EQ(RunExport(Create(0, 999), &missing), StatusSuccess);
    // The video is copied, so its pictures do not count as missing although they could not be
    // decoded here.
    EXPECT_EQ(missing, "");
    const auto pictures = ExpectPlayable({PicturesOf("0:v:0", tenBits[1])});
    EXPECT_TRUE(pictures[0] == Join(DecodeWithFfmpeg(clip, tenBits[1])));
    EXPECT_EQ(CmMatroskaInfo(file).Show({"Pixel width", "Pixel height"}), "176,144\n");

    // The player finds the shape of the pixels itself.
    const CmClip wide = MakeVideoClip({.codec = SmVideoCodec::MPEG2, .arguments = {"-aspect", "16:9"}});
    CmSourceScript source;
    source.AddRecords(wide);
    ASSERT_EQ(Export(0, 999, DescribeTrack(source.GetDescription())), StatusSuccess);
    EXPECT_TRUE(ExpectPlayable({PicturesOf("0:v:0")})[0] == Join(DecodeWithFfmpeg(wide)));
    const CmArguments showShape = {"ffprobe", "-show_entries", "stream=display_aspect_ratio", file};
    EXPECT_THAT(RunProgram(showShape), testing::HasSubstr("display_aspect_ratio=16:9"));
}

TEST_F(MatroskaExport, NamesTheCodecThatItCanNeitherCopyNorDecode) {
    camera.AddRecord({MakeVideoPacket(SmVideoCodec::VC1, CmBytes(50, 0x55), Begin, Begin)});
    // The codec matters only where there are pictures. A span without any gives StatusNone, and
    // the next one, which holds the packet, gives the error.
    EXPECT_EQ(Export(2000, 2999), StatusNone);
    try {
        Export(0, 999);
        ADD_FAILURE();
    } catch (const ImNotSupportedError& error) {
        EXPECT_EQ(error.GetMessage(), "Codec 'VC-1' not supported!");
    }
    EXPECT_FALSE(FileExists());

    CmSourceScript damaged;
    // Damaged pictures in the span are a read error, not a lack of support.
    damaged.AddRecords(MakeDamagedPictures(0, 5));
    EXPECT_EQ(CodeOf<ImStreamError>([&] { Export(0, 999, DescribeTrack(damaged.GetDescription())); }),
              ImStreamError::Read);
}

TEST_F(MatroskaExport, FindsBothMediaInOneRecording) {
    CmSourceScript both;
    // Every packet is a record of its own, and all sound records are added after the pictures.
    // Both tracks open the same source, and each must skip the other's packets.
    for (const SmClipPacket& picture : GetClip()) both.AddRecord({picture});
    for (const SmClipPacket& sound : MakeAudioClip(
             {.codec = SmAudioCodec::MPEG4AAC, .sampleRate = 16000, .milliseconds = 2000, .beginTime = Begin - 54}))
        both.AddRecord({sound});
    for (const std::int64_t begin : {-100, 0}) {
        ASSERT_EQ(Export(begin, 1900, DescribeTrack(both.GetDescription()) + Audio(both)), StatusSuccess);
        ExpectPlayable();
        CmMatroskaInfo info(file);
        EXPECT_EQ(info.Show({"Codec ID"}), "V_MPEG4/ISO/AVC\nA_AAC/MPEG4/LC\n");
        // Pictures are 40 ms apart, so the last one up to 1900 is number 47, at 1880.
        EXPECT_EQ(info.GetTimes("video").size(), 48u);
        EXPECT_GE(info.GetTimes("audio").size(), 30u);
    }
}

TEST_F(MatroskaExport, HasAShortSoundAfterSilence) {
    for (const SmClipPacket& picture : GetLongGroups()) camera.AddRecord({picture});
    // The sound begins 2300 ms after the first picture, so the search for it has to pass many
    // records of pictures. The estimate runs first on the same toolkit; what its quick search may
    // miss must not be missing in the export.
    const CmClip sound = MakeAudioClip({.milliseconds = 400, .beginTime = Begin + 2300});
    for (const SmClipPacket& packet : sound) camera.AddRecord({packet});
    ImExportToolkit& film = Create(0, 3199, Audio(camera));
    std::uint64_t size = 0;
    EXPECT_EQ(film.Estimate(size), StatusSuccess);
    ASSERT_EQ(RunExport(film), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("audio").size(), sound.size());
}

TEST_F(MatroskaExport, EncodesOtherCodecsAsMotionJPEG) {
    const CmClip clip = MakeVideoClip({.codec = SmVideoCodec::H263});
    camera.AddRecords(clip);
    ASSERT_EQ(Export(0, 999), StatusSuccess);
    ExpectPlayable();
    CmMatroskaInfo info(file);
    EXPECT_EQ(info.Show({"Codec ID", "Pixel width", "Pixel height"}), "V_MJPEG,176,144\n");
    EXPECT_EQ(info.GetTimes("video"), TimesOf(clip));
}

TEST_F(MatroskaExport, EncodesMxPEGAsMotionJPEG) {
    // A key frame is a JPEG picture with a comment that marks all of its 4 x 2 tiles as present.
    const CmBytes comment = {0xFF, 0xFE, 0, 15, 'M', 'X', 'M', 0, 4, 0, 2, 0, 0, 0, 0, 0, 0xFF};
    for (const SmClipPacket& packet : MakeVideoClip({.codec = SmVideoCodec::JPEG,
                                      .width = 64,
                                      .height = 32,
                                      .pictures = 3,
                                      .arguments = {"-pix_fmt", "yuvj420p"}})) {
        CmBytes frame(packet.GetPayload().begin(), packet.GetPayload().end());
        frame.insert(frame.begin() + 2, comment.begin(), comment.end());
        camera.AddRecord({MakeVideoPacket(SmVideoCodec::MxPEG, frame, packet.time, packet.time)});
    }
    ASSERT_EQ(Export(0, 999), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).Show({"Codec ID"}), "V_MJPEG\n");
    EXPECT_EQ(Convert({PicturesOf("0:v:0", "gray")})[0].size(), 3u * 64 * 32);
}

TEST_F(MatroskaExport, ShowsPicturesUpright) {
    for (const std::uint32_t codec : {SmVideoCodec::H264, SmVideoCodec::JPEG}) {
        for (const CmClip& clip : MakeClipsToBeTurned(codec)) {
            CmSourceScript source;
            source.AddRecords(clip);
            ASSERT_EQ(Export(0, 999, DescribeTrack(source.GetDescription())), StatusSuccess);
            const std::string pixels = Convert({PicturesOf("0:v:0", "gray")})[0];
            EXPECT_EQ(pixels.size(), 2u * Width * Height);
            EXPECT_EQ(FindDarkParts(pixels), "top left ") << codec;
        }
    }
}

TEST_F(MatroskaExport, ForcedTranscodingLeavesOneTrack) {
    camera.AddRecords(GetClip());
    ASSERT_EQ(Export(0, 1999, "<force_transcoding/>"), StatusSuccess);
    ExpectPlayable();
    CmMatroskaInfo info(file);
    EXPECT_EQ(info.Show({"Codec ID"}), "V_MJPEG\n");
    EXPECT_EQ(info.GetTimes("video"), TimesOf(GetClip()));
}

TEST_F(MatroskaExport, SeeksInLongGroupsAndAcrossGaps) {
    // Each group lasts 40 seconds, and the second one is missing.
    CmClip clip;
    for (std::int64_t i = 0; i < std::ssize(GetLongGroups()); ++i)
        clip.push_back(MakeVideoPacket(SmVideoCodec::H264, GetLongGroups()[i].GetPayload(), Begin + 2000 * i,
                                       Begin + 40'000 * (i / 20)));
    clip = WithGap(clip, 40'000, 80'000);
    camera.AddRecords(clip);
    ASSERT_EQ(Export(0, 159'999), StatusSuccess);
    ExpectPlayable();
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("video"), TimesOf(clip));
    const auto pictures = DecodeWithFfmpeg(clip);
    const auto played = SeekTo({"36", "50", "116", "122"});
    // Second 36 is picture 18. Second 50 lies in the gap, so the next group follows, which begins
    // with picture 20 of those that are left. Seconds 116 and 122 would be pictures 58 and 61;
    // less the 20 removed ones, they are 38 and 41.
    constexpr std::size_t firstPictures[] = {18, 20, 38, 41};
    for (std::size_t i = 0; i < played.size(); ++i)
        EXPECT_TRUE(played[i] == Join(pictures, firstPictures[i])) << firstPictures[i];
}

TEST_F(MatroskaExport, HasTheGroupAroundASpanBetweenTwoPictures) {
    // Pictures lie at 2000 and 4000, so none is in the span from 2500. The one at 2000 is still
    // being shown then, and the export must succeed with it. The two ends put the sound at 3000 on
    // the last millisecond of the span and within it.
    for (int i = 0; i < 20; ++i)
        camera.AddRecord(
            {MakeVideoPacket(SmVideoCodec::H264, GetLongGroups()[i].GetPayload(), Begin + 2000 * i, Begin)});
    camera.AddRecords(MakeAudioClip({.milliseconds = 20, .beginTime = Begin + 3000}));
    for (const std::int64_t end : {3000, 3100}) EXPECT_EQ(Export(2500, end), StatusSuccess) << end;
}

TEST_F(MatroskaExport, BeginsWithinAGroupInWhichTheClockWasSet) {
    constexpr std::int64_t year = 31'536'000'000;
    CmClip clip;
    for (std::int64_t i = 0; i < std::ssize(GetLongGroups()); ++i) {
        const SmClipPacket& picture = GetLongGroups()[i];
        // The first ten pictures are stamped a year too early, and a record ends at the change.
        // All pictures of the first group name its start in the wrong year, even those after the
        // change.
        const std::int64_t time = picture.time - (i < 10 ? year : 0);
        clip.push_back(MakeVideoPacket(SmVideoCodec::H264, picture.GetPayload(), time, i < 20 ? Begin - year : time));
        if (i == 9 || i % 20 == 19) camera.AddRecord(std::exchange(clip, {}));
    }
    microphone.AddRecords(GetSound());
    ASSERT_EQ(Export(400, 3199, Audio(microphone) + Audio(microphone)), StatusSuccess);
    CmMatroskaInfo info(file);
    // The span begins at picture 10, whose group needs the ten pictures from a year before. In the
    // film they take up the 400 ms ahead of the span, so its sound begins at 400 and its end,
    // 3199, keeps its value.
    EXPECT_EQ(info.GetTimes("video"), TimesOf(GetLongGroups()));
    EXPECT_EQ(info.GetTimes("audio").front(), 400);
    EXPECT_EQ(info.duration, 3199);
    std::uint64_t size = 0;
    ASSERT_EQ(toolkit->Estimate(size), StatusSuccess);
    EXPECT_NEAR(static_cast<double>(size), static_cast<double>(std::filesystem::file_size(file)), 0.3 * size);
}

TEST_F(MatroskaExport, WritesWholeGroupsAndNoEarlierSound) {
    camera.AddRecords(GetClip());
    microphone.AddRecords(GetSound());
    ASSERT_EQ(Export(500, 800, Audio(microphone)), StatusSuccess);
    // The groups are those that begin at 400, 600 and 800.
    CmMatroskaInfo info(file);
    // Three groups of five pictures. The film begins at 400, so sound at the end of the span, 800,
    // has the time 400, and the last picture, at 960, gives the duration of 560.
    EXPECT_EQ(info.GetTimes("video").size(), 15u);
    EXPECT_EQ(info.GetTimes("video").front(), 0);
    EXPECT_EQ(info.GetTimes("audio").back(), 400);
    EXPECT_EQ(info.duration, 560);

    // Four packets of 40 ms make a record, so the packet at 400 is in the one that begins at 320.
    // The export must enter that record and leave out its first two packets.
    secondMicrophone.AddRecords(GetSound(), 4);
    ASSERT_EQ(Export(430, 800, Audio(secondMicrophone)), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("audio").front(), 0) << "in a record that begins before the file";
}

TEST_F(MatroskaExport, ReturnsNoneWithoutDataInTheSpan) {
    camera.AddRecords(WithGap(GetClip(), 400, 1600));
    microphone.AddRecords(GetSound());
    // At 800 there is sound but no picture, and at 5000 there is neither. Sound alone makes no
    // film, so both give StatusNone and leave a small file behind.
    for (const std::int64_t begin : {800, 5000}) {
        std::uint64_t size = 0;
        EXPECT_EQ(Create(begin, begin + 200, Audio(microphone)).Estimate(size), StatusNone);
        EXPECT_EQ(RunExport(*toolkit), StatusNone);
        EXPECT_LT(std::filesystem::file_size(file), 1000u);
    }
}

TEST_F(MatroskaExport, ProbesAgainAfterARunThatFoundNoVideo) {
    std::uint64_t size = 0;
    // The sources are still empty here. Run then resets mConfigured, so the export reads the
    // description again and finds the codec and size of the new pictures.
    ASSERT_EQ(Create(0, 399, Audio(microphone)).Estimate(size), StatusNone);
    camera.AddRecords(GetClip());
    microphone.AddRecords(GetSound());
    ASSERT_EQ(RunExport(*toolkit), StatusSuccess);
    CmMatroskaInfo info(file);
    EXPECT_EQ(info.Show({"Codec ID", "Pixel width", "Pixel height"}, "video"), "V_MPEG4/ISO/AVC,64,48\n");
    EXPECT_EQ(info.Show({"Codec ID"}, "audio"), "A_PCM/INT/LIT\n");
}

TEST_F(MatroskaExport, StepsOverDamagedRecords) {
    CmClip clip = GetClip(), sound = GetSound();
    // Pictures 20 to 24 are one whole group, from 800 up to 1000, so no intact picture depends on
    // a damaged one. The sound loses packets 0 and 10, among them the very first, from which a
    // format might be taken.
    for (int i = 20; i < 25; ++i)
        clip[i] = MakeVideoPacket(SmVideoCodec::H264, CmBytes(50, 0x55), TimeOf(i), TimeOf(20));
    for (const int i : {0, 10}) sound[i].bytes[SmPacketOffset::AudioCodecParameter + 1] = 0x77;
    camera.AddRecords(clip);
    microphone.AddRecords(sound);
    for (const std::string settings : {"", "<force_transcoding/>"}) {
        ASSERT_EQ(Export(0, 1999, settings + Audio(microphone)), StatusSuccess);
        CmMatroskaInfo info(file);
        EXPECT_EQ(info.GetTimes("video"), TimesOf(WithGap(clip, 800, 1000)));
        EXPECT_EQ(info.GetTimes("audio").size(), sound.size() - 2);
    }
}

TEST_F(MatroskaExport, TakesItsFormatFromTheFirstSoundGroup) {
    const CmClip clip = MakeVideoClip({.codec = SmVideoCodec::H265, .width = Width, .height = Height});
    for (const std::int64_t damagedRecords : {1, 15}) {
        CmSourceScript source;
        source.AddRecords(MakeDamagedPictures(-40 * damagedRecords, static_cast<int>(damagedRecords)));
        source.AddRecords(clip);
        ASSERT_EQ(Export(-1000, 999, DescribeTrack(source.GetDescription())), StatusSuccess);
        EXPECT_TRUE(ExpectPlayable({PicturesOf("0:v:0")})[0] == Join(DecodeWithFfmpeg(clip)));
        EXPECT_EQ(CmMatroskaInfo(file).Show({"Codec ID", "Pixel width"}), "V_MPEGH/ISO/HEVC,64\n");
    }
}

TEST_F(MatroskaExport, TakesItsSizeFromTheGroupsThatAgree) {
    // The first picture claims to be 2112 pixels wide and 2096 high.
    CmClip clip = MakeVideoClip({.codec = SmVideoCodec::JPEG, .width = Width, .height = Height, .pictures = 10});
    const std::uint8_t size[] = {0, Height, 0, Width};
    const auto claimed = std::search(clip[0].bytes.begin(), clip[0].bytes.end(), std::begin(size), std::end(size));
    ASSERT_NE(claimed, clip[0].bytes.end());
    // Height and width are stored as two bytes each, the higher one first. Setting the higher ones
    // to 8 adds 8 * 256 = 2048 to both, which gives 2096 and 2112.
    claimed[0] = claimed[2] = 8;
    camera.AddRecords(clip);
    for (const std::string settings : {"", "<force_transcoding/>"}) {
        ASSERT_EQ(Export(0, 999, settings), StatusSuccess);
        CmMatroskaInfo info(file);
        EXPECT_EQ(info.Show({"Pixel width", "Pixel height"}), "64,48\n");
        EXPECT_GE(info.GetTimes("video").size(), 9u);
    }
}

// --- Privacy ---

TEST_F(MatroskaExport, SearchesOnlyTheSpanForPicturesThatItCanDecode) {
    // Five good pictures, twenty damaged ones up to 1000, five good ones and then a thousand
    // damaged ones behind the span. The ten good ones must be found without an endless search
    // through the last part.
    camera.AddRecords(WithGap(GetClip(), 200, 2000));
    camera.AddRecords(MakeDamagedPictures(200, 20));
    camera.AddRecords(MakeVideoClip({.width = Width, .height = Height, .pictures = 5, .beginTime = Begin + 1000}));
    camera.AddRecords(MakeDamagedPictures(1200, 1000));
    ASSERT_EQ(Export(0, 1199, "<force_transcoding/>"), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("video").size(), 10u);
    EXPECT_LT(camera.CountCalls(SmCall::GetData), 5000);
}

TEST_F(MatroskaExport, StopEndsASearchForPicturesThatItCanDecode) {
    camera.AddRecords(WithGap(GetClip(), 200, 2000));
    camera.AddRecords(MakeDamagedPictures(200, 1000));
    // The stop comes from within a call to the source, amid the damaged pictures. The export must
    // then end with the five pictures that it has, long before it has tried all thousand.
    camera.OnCall([&](SmCall) {
        if (camera.CountCalls(SmCall::GetData) == 100) toolkit->Stop(true);
    });
    ASSERT_EQ(Export(0, 99'999, "<force_transcoding/>"), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("video").size(), 5u);
    EXPECT_LT(camera.CountCalls(SmCall::GetData), 300);
}

TEST_F(MatroskaExport, DrawsMasksAndCopiesNoMaskedGroup) {
    // The noise makes the pictures differ, so that the end of their data can tell below whether
    // they were copied.
    const CmClip clip = MakeVideoClip({.width = Width,
                                       .height = Height,
                                       .pictures = 20,
                                       .source = "color=c=white",
                                       .filters = "noise=alls=20:allf=t"});
    camera.AddRecords(clip);
    // The mask covers pictures 7 to 14. Groups have five pictures, so the groups 5 to 9 and 10 to
    // 14 are encoded anew and the others are copied. Lifting removable masks is switched on, but
    // this mask must stay.
    camera.SetMask(TimeOf(7), 1, PrivacyMaskFromString("2x2;10;00"));
    camera.ClearMask(TimeOf(15));
    ASSERT_EQ(Export(0, 799, "<removable_masks_lifted>true</removable_masks_lifted>"), StatusSuccess);

    const std::string bytes = ReadText(file), drawn = Convert({PicturesOf("0:v:1", "gray")})[0];
    ASSERT_EQ(drawn.size(), 10u * Width * Height);
    for (int i = 0; i < 20; ++i) {
        const auto tail = clip[i].GetPayload().last(16);
        const bool isCopied = i < 5 || i >= 15;
        EXPECT_EQ(bytes.find(std::string(tail.begin(), tail.end())) != std::string::npos, isCopied) << i;
        if (isCopied) continue;
        // The second video track starts with picture 5. The pixel at column 10 and row 10 lies
        // under the mask and is dark from picture 7 on; pictures 5 and 6 are drawn without a mask,
        // in a white scene.
        EXPECT_EQ(static_cast<std::uint8_t>(drawn[((i - 5) * Height + 10) * Width + 10]) < 50, i >= 7) << i;
    }
}

TEST_F(MatroskaExport, LiftsRemovableMasksOnRequest) {
    CmPrivacyMaskGridDefinition grid(2, 2);
    grid.AddSolidMethod(1, /*removable=*/true, 0, 0, 0);
    grid.SetCell(0, 0, 1);
    camera.AddRecords(GetClip());
    // The mask is in force from time 0, long before the clip, so it covers every group. Left in
    // place it forces encoding; once lifted, the same ten pictures can be copied.
    camera.SetMask(0, 1, grid);
    ASSERT_EQ(Export(0, 399), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).Show({"Codec ID"}), "V_MJPEG\n");
    ASSERT_EQ(Export(0, 399, "<removable_masks_lifted>true</removable_masks_lifted>"), StatusSuccess);
    CmMatroskaInfo info(file);
    EXPECT_EQ(info.GetTimes("video").size(), 10u);
    EXPECT_EQ(info.Show({"Codec ID"}), "V_MPEG4/ISO/AVC\n");
}

TEST_F(MatroskaExport, RefusesAForbiddenPacketOfAnyTrack) {
    camera.AddRecords(GetClip());
    microphone.AddRecords(GetSound(), 5);
    secondMicrophone.AddRecords(GetSound(SmAudioCodec::MPEG4AAC), 5);
    // One packet in the middle of a record is forbidden.
    for (const auto& [source, time] : {std::pair{&camera, 1080}, {&microphone, 1080}, {&secondMicrophone, 1088}}) {
        source->SetProperty(Begin + time, PropertyKeys::ExportDisallowed, CmBooleanProperty(true));
        source->ClearProperty(Begin + time + 1, PropertyKeys::ExportDisallowed);
        for (const std::string transcoding : {"", "<force_transcoding/>"}) {
            const std::string settings = transcoding + Audio(microphone) + Audio(secondMicrophone);
            EXPECT_EQ(Export(0, 900, settings), StatusSuccess);
            EXPECT_EQ(CodeOf<ImAuthorizationError>([&] { Export(0, 1999, settings); }),
                      ImAuthorizationError::ExportNotAllowed);
            // Whatever has been written before the forbidden packet must not remain.
            EXPECT_FALSE(FileExists());
        }
        source->ClearProperty(Begin + time, PropertyKeys::ExportDisallowed);
    }
}

// --- Sound ---

TEST_F(MatroskaExport, KeepsSoundInStepOnAllTracks) {
    // There is a click in every fourth second. The AAC encoder delays the sound by one frame of 23 ms.
    const std::string clicks = "aevalsrc='0.8*sin(2*PI*700*t)*between(mod(t,4),1,1.05)'";
    const CmClip g711 = MakeAudioClip({.milliseconds = 30'000, .source = clicks});
    const CmClip aac = MakeAudioClip({.codec = SmAudioCodec::MPEG4AAC,
                                      .sampleRate = 44100,
                                      .milliseconds = 30'000,
                                      .beginTime = Begin - 23,
                                      .source = clicks});
    camera.AddRecords(GetClip());
    microphone.AddRecords(WithGap(g711, 3000, 11'000), 25);
    secondMicrophone.AddRecords(WithGap(aac, 7000, 15'000), 40);
    ASSERT_EQ(Export(0, 30'000, Audio(microphone) + Audio(secondMicrophone)), StatusSuccess);
    const auto samples = ExpectPlayable({SamplesOf("0:a:0"), SamplesOf("0:a:1"), SamplesOf("0:a:2")});
    CmMatroskaInfo info(file);
    EXPECT_EQ(info.Show({"Codec ID", "Sampling frequency", "\"Default track\" flag"}, "audio"),
              "A_PCM/INT/LIT,44100,1\nA_PCM/INT/LIT,8000,0\nA_AAC/MPEG4/LC,44100,0\n");

    // The first gap takes the clicks at 5 and 9 seconds, the second those at 9 and 13. The mix has
    // a click wherever one microphone has it, so it misses only the one at 9.
    const CmTimes clickSeconds[] = {{1, 5, 13, 17, 21, 25, 29}, {1, 13, 17, 21, 25, 29}, {1, 5, 17, 21, 25, 29}};
    for (std::size_t track = 0; track < samples.size(); ++track) {
        const CmTimes found = FindClicks(samples[track]), &seconds = clickSeconds[track];
        ASSERT_EQ(found.size(), seconds.size()) << track;
        for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], 1000 * seconds[i], 15) << track;
    }
    // Both microphones have no packets from 7000 to 11'000. The mix leaves this time out rather
    // than storing silence.
    for (const std::int64_t time : info.GetTimes("audio"))
        EXPECT_FALSE(time > 7100 && time < 10'900) << "in the common gap";

    // mkvextract counts tracks from 0: the video, the mix, the first microphone and then the AAC
    // sound. The extracted sound must be playable without the container.
    RunProgram({"mkvextract", file, "tracks", "3:" + folder / "a.aac"});
    EXPECT_EQ(RunFfmpeg({"-i", folder / "a.aac", "-f", "null", "-"}), "");
}

TEST_F(MatroskaExport, KeepsSoundWhoseFormatChanges) {
    constexpr int length = 2500;
    SmAudioClipOptions formats[] = {{.codec = SmAudioCodec::MPEG4AAC, .sampleRate = 16000},
                                    {.codec = SmAudioCodec::G711},
                                    {.codec = SmAudioCodec::MPEG4AAC, .sampleRate = 48000},
                                    {.codec = SmAudioCodec::PCM, .sampleRate = 16000, .channels = 2}};
    CmTimes clicks;
    for (SmAudioClipOptions& format : formats) {
        // The pointer difference is the index, so the formats begin at 0, 2500, 5000 and 7500,
        // with a pause of 500 ms after each.
        const std::int64_t begin = length * (&format - formats);
        format.milliseconds = 2000;
        const bool isAAC = format.codec == SmAudioCodec::MPEG4AAC;  // Its encoder delays the sound by one frame.
        // An AAC frame has 1024 samples, which is 64 ms at 16000 Hz and 21 ms at 48000. Starting
        // earlier by that much makes the click fall on the planned time.
        format.beginTime = Begin + begin - (isAAC ? 1024 * 1000 / format.sampleRate : 0);
        format.source = "aevalsrc='0.8*sin(2*PI*700*t)*between(t,1,1.1)'";
        microphone.AddRecords(MakeAudioClip(format), 5);
        clicks.push_back(begin + 1000);
    }
    camera.AddRecords(GetClip());
    ASSERT_EQ(Export(0, length * std::ssize(formats), Audio(microphone)), StatusSuccess);
    const CmTimes found = FindClicks(ExpectPlayable({SamplesOf("0:a")})[0]);
    ASSERT_EQ(found.size(), clicks.size());
    for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], clicks[i], 40);
}

TEST_F(MatroskaExport, MixFollowsThePacketTimesOfDriftingClocks) {
    const CmClip sound =
        MakeAudioClip({.milliseconds = 10'000, .source = "aevalsrc='0.8*sin(2*PI*700*t)*between(t,9,9.1)'"});
    camera.AddRecords(GetClip());
    secondMicrophone.AddRecords(MakeAudioClip({.sampleRate = 16000, .milliseconds = 100, .source = "anullsrc"}));
    for (const std::int64_t packetInterval : {39, 41}) {
        CmSourceScript source;
        source.AddRecords(Restamp(sound, packetInterval), 25);
        ASSERT_EQ(Export(0, 11'000, Audio(source) + Audio(secondMicrophone)), StatusSuccess);
        const CmTimes clicks = FindClicks(Convert({SamplesOf("0:a:0")})[0]);
        ASSERT_EQ(clicks.size(), 1u);
        // Nine seconds are 225 packets of 40 ms. Stamped 39 or 41 ms apart, the packets move the
        // click to 8775 or 9225; counting samples alone would leave it at 9000 and miss the
        // tolerance.
        EXPECT_NEAR(clicks[0], 9000 / 40 * packetInterval, 30);
    }
}

TEST_F(MatroskaExport, KeepsTheLevelOfEverySampleSize) {
    // Every sample has half of the full scale. Each packet lasts 40 ms.
    const CmBytes samples[] = {{0xC0}, {0, 0x40}, {0, 0, 0x40}};
    const CmClip clip = MakeAudioClip({.codec = SmAudioCodec::PCM, .milliseconds = 400});
    camera.AddRecords(GetClip());
    for (const CmBytes& sample : samples) {
        SCOPED_TRACE(sample.size());
        CmClip sound = clip;
        for (SmClipPacket& packet : sound) {
            packet.bytes.resize(SmPacketLength::AudioHeader);
            for (int i = 0; i < 320; ++i) packet.bytes.insert(packet.bytes.end(), sample.begin(), sample.end());
            packet.bytes[SmPacketOffset::AudioBits] = static_cast<std::uint8_t>(8 * sample.size());
            NmBitStream::Store<std::endian::big>(&packet.bytes[SmPacketOffset::Length],
                                                 static_cast<std::uint32_t>(packet.bytes.size()));
        }
        CmSourceScript source;
        source.AddRecords(sound, 5);
        ASSERT_EQ(Export(0, 999, Audio(source) + Audio(source)), StatusSuccess);
        for (const std::string& raw : Convert({{"-map", "0:a:0", "-f", "u8"}, {"-map", "0:a:1", "-f", "u8"}})) {
            // Ten packets of 320 samples, at one byte each. The first track is the mix of this
            // sound with itself, which must not be louder than the sound alone.
            ASSERT_EQ(raw.size(), 3200u);
            EXPECT_NEAR(static_cast<std::uint8_t>(raw[1600]), 0xC0, 1);
        }
    }
}

TEST_F(MatroskaExport, MixesWhatCanBeDecoded) {
    CmClip damaged = GetSound(SmAudioCodec::MPEG4AAC);
    std::fill(damaged[10].bytes.begin() + static_cast<std::ptrdiff_t>(damaged[10].headerLength),
              damaged[10].bytes.end(), std::uint8_t{0x55});
    camera.AddRecords(GetClip());
    microphone.AddRecords(GetSound());
    secondMicrophone.AddRecords(damaged, 5);
    ASSERT_EQ(Export(0, 1999, Audio(microphone) + Audio(secondMicrophone)), StatusSuccess);
    const auto samples = Convert({SamplesOf("0:a:0")});
    EXPECT_NEAR(static_cast<double>(samples[0].size()), 2 * 8000 * 2, 1000);
}

TEST_F(MatroskaExport, HasTheMixBesideThePicturesIfAMicrophoneCannotBeDecoded) {
    camera.AddRecords(GetClip());
    microphone.AddRecords(GetSound());
    for (const std::size_t decodable : {0, 10}) {
        CmClip sound = GetSound();
        // From here on, the packets name another codec in their headers: with 0 that is all of
        // them, and with 10 the sound is usable for 400 ms first.
        for (std::size_t i = decodable; i < sound.size(); ++i)
            NmBitStream::Store<std::endian::big>(&sound[i].bytes[SmPacketOffset::StreamCodec],
                                                 static_cast<std::uint16_t>(SmAudioCodec::G722_1));
        CmSourceScript source;
        source.AddRecords(sound, 5);
        ASSERT_EQ(Export(0, 1999, Audio(microphone) + Audio(source)), StatusSuccess);
        CmMatroskaInfo info(file);
        // The mix must reach the end and stay near the pictures. If it waited for the unusable
        // microphone until the end, its blocks would lie far behind the pictures in the file.
        EXPECT_GE(info.GetTimes("audio").back(), 1800) << decodable;
        EXPECT_LT(info.longestDelay, 600) << decodable;
    }
}

TEST_F(MatroskaExport, LeavesOutAMicrophoneWithoutSoundButNotOneThatFails) {
    camera.AddRecords(GetClip());
    microphone.AddRecords(GetSound());
    // Its sound begins at 1500, after the span. The other microphone is then alone, so there is no
    // mix and its own track is the default one.
    secondMicrophone.AddRecords(WithGap(GetSound(), 0, 1500));
    ASSERT_EQ(Export(0, 999, Audio(secondMicrophone) + Audio(microphone)), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).Show({"Codec ID", "\"Default track\" flag"}, "audio"), "A_PCM/INT/LIT,1\n");
    for (const SmCall call : {SmCall::Move, SmCall::GetData}) {
        microphone.Fail(call);
        EXPECT_THROW(Export(0, 999, Audio(microphone)), ImToolkitError);
        microphone.Heal(call);
    }
}

TEST_F(MatroskaExport, SearchesOnlyTheSpanForSoundThatItCanDecode) {
    camera.AddRecords(GetClip());
    SmClipPacket unusable = GetSound()[0];
    unusable.bytes[SmPacketOffset::AudioCodecParameter + 1] = 0x77;
    // Fifty usable packets form the first record, and then one unusable packet follows each second
    // for many minutes, past the end of the span. The limit on the calls of Move shows whether the
    // search stays within the span.
    microphone.AddRecords(GetSound(), 50);
    microphone.AddRecords(WithGap(Restamp(CmClip(1000, unusable), 1000), 0, 2000));
    ASSERT_EQ(Export(0, 1999, Audio(microphone)), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("audio").size(), 50u);
    EXPECT_LT(microphone.CountCalls(SmCall::Move), 200);

    // The day between the start of the span and the recording is not searched.
    constexpr std::int64_t day = 86'400'000;
    // The unusable packets begin with the pictures, a day after the span does. The search for
    // sound starts at the recording's firstTime, the first picture, which keeps the number of
    // moves small.
    secondMicrophone.AddRecords(Restamp(CmClip(1000, unusable), 1000));
    ASSERT_EQ(Export(-day, 1999, Audio(secondMicrophone)), StatusSuccess);
    EXPECT_LT(secondMicrophone.CountCalls(SmCall::Move), 200);
}

// --- Estimates ---

TEST_F(MatroskaExport, EstimatesSteadyRecordings) {
    microphone.AddRecords(Restamp(CmClip(1500, GetSound()[0]), 40), 25);
    secondMicrophone.AddRecords(MakeAudioClip({.sampleRate = 16000, .milliseconds = 60'000}), 10);
    struct SmCase {
        std::int64_t interval, groupLength;
        std::string settings;
    };
    const SmCase cases[] = {{100, 10, ""}, {2000, 1, ""}, {1000, 10, Audio(microphone) + Audio(secondMicrophone)}};
    for (const SmCase& each : cases) {
        CmSourceScript steady;
        CmClip clip;
        for (std::int64_t i = 0; i * each.interval < 60'000; ++i)
            clip.push_back(MakeVideoPacket(SmVideoCodec::H264, GetLongGroups()[i % each.groupLength].GetPayload(),
                                           Begin + i * each.interval,
                                           Begin + (i - i % each.groupLength) * each.interval));
        steady.AddRecords(clip);
        // Removes the file of the round before, because an estimate must leave the folder empty:
        // it makes neither the file nor its directory.
        std::filesystem::remove_all(folder / "new");
        std::uint64_t estimate = 0;
        // A later video track replaces the fixture's.
        ASSERT_EQ(Create(0, 59'999, DescribeTrack(steady.GetDescription()) + each.settings).Estimate(estimate),
                  StatusSuccess);
        EXPECT_TRUE(std::filesystem::is_empty(folder.GetPath()));
        EXPECT_LT(steady.CountCalls(SmCall::GetData), 30);
        ASSERT_EQ(RunExport(*toolkit), StatusSuccess);
        EXPECT_NEAR(static_cast<double>(estimate) / static_cast<double>(std::filesystem::file_size(file)), 1, 0.15)
            << each.interval;
    }
}

// --- Failures and requests ---

TEST_F(MatroskaExport, ReportsInvalidDescriptions) {
    const std::string start = "<file>a</file>" + DescribeSpan(0, 1);
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"<file/>", {"/toolkit/config/file"}},
        {start, {"/toolkit/config/track"}},
        {start + "<track/>", {"/toolkit/config/track/toolkit"}},
        {start + DescribeTrack("<toolkit/>", "Audio"), {"/toolkit/config/track/toolkit/type", "Audio"}}};
    for (const auto& [settings, arguments] : cases) {
        try {
            RunExport(toolkit.emplace(DescribeExport("mkv", settings)));
            ADD_FAILURE() << settings;
        } catch (const ImInvalidArgumentError& error) {
            EXPECT_EQ(error.GetArguments(), arguments);
            // One argument is the path of something missing; with two, the second is the value
            // that is wrong.
            EXPECT_EQ(error.GetErrorCode(), arguments.size() == 1 ? ImInvalidArgumentError::MissingValue
                                                                  : ImInvalidArgumentError::InvalidValue);
        }
    }
}

TEST_F(MatroskaExport, ReportsWhicheverChangeOfTheDiskFails) {
    camera.AddRecords(GetClip());
    microphone.AddRecords(
        MakeAudioClip({.codec = SmAudioCodec::PCM, .sampleRate = 48000, .channels = 2, .milliseconds = 2000}), 20);
    Create(0, 1999, "<force_transcoding/>" + Audio(microphone));
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    CmFaultyFiles files;
    // A run without faults counts the changes to the disk, and the loop then lets each of them
    // fail in turn. The directory is removed every time, so that the numbers keep their meaning.
    ASSERT_EQ(RunExport(*toolkit), StatusSuccess);
    const std::string whole = ReadText(file);

    constexpr int makeDirectory = 1, open = 2;
    for (int failAt = 1, count = files.GetChangeCount(); failAt <= count; ++failAt) {
        SCOPED_TRACE(failAt);
        std::filesystem::remove_all(folder / "new");
        files.FailAt(failAt);
        if (failAt == makeDirectory) {
            EXPECT_EQ(CodeOf<ImFileError>([&] { RunExport(*toolkit); }), ImFileError::MakeDirectory);
        } else if (failAt == open) {
            // A single failure to open is overcome, and the file is the same as without it.
            EXPECT_EQ(RunExport(*toolkit), StatusSuccess);
            EXPECT_TRUE(ReadText(file) == whole);
        } else {
            try {
                RunExport(*toolkit);
                ADD_FAILURE();
            } catch (const ImStreamError& error) {
                EXPECT_EQ(error.GetErrorCode(), ImStreamError::Write);
                EXPECT_NE(error.GetDetails(), "");  // Why it failed, such as a full disk.
            }
            EXPECT_TRUE(FileExists());
        }
    }
    // If all changes fail, opening must give up after a limited number of attempts.
    const CmFaultyFiles brokenDisk(1, CmFaultyFiles::SmFault::AllAfter);
    EXPECT_EQ(CodeOf<ImFileError>([&] { RunExport(*toolkit); }), ImFileError::OpenFile);
    EXPECT_EQ(brokenDisk.GetChangeCount(), 6);
}

TEST_F(MatroskaExport, FailsIfTheFileIsDeletedMeanwhile) {
    camera.AddRecords(GetClip());
    // On POSIX systems, an open file can be written to after its name is gone. The writes would
    // succeed, so the export has to notice that no file would remain.
    camera.OnCall([&](SmCall) {
        if (toolkit->GetProgress(nullptr) >= 40) std::filesystem::remove_all(folder / "new");
    });
    EXPECT_EQ(CodeOf<ImStreamError>([&] { Export(0, 1999); }), ImStreamError::Write);
}

TEST_F(MatroskaExport, RefusesAFileThatAnotherExportIsWriting) {
    camera.AddRecords(GetClip());
    // The two exports name the same file by different paths, so comparing the paths would not
    // reveal it.
    std::filesystem::create_directory_symlink(folder / "new", folder / "link");
    secondMicrophone.AddRecords(GetClip());
    CmMKVExportToolkit other(DescribeExport("mkv", "<file>" + (folder / "link/a.mkv") + "</file>" +
                                                       DescribeSpan(0, 1999) +
                                                       DescribeTrack(secondMicrophone.GetDescription())));
    int refusals = 0;
    camera.OnCall([&](SmCall) {
        // The other export reads secondMicrophone as its video, so it does not enter this callback
        // again. The counter makes the attempt happen once.
        if (toolkit->GetProgress(nullptr) < 40 || refusals > 0) return;
        EXPECT_EQ(CodeOf<ImFileError>([&] { RunExport(other); }), ImFileError::OpenFile);
        ++refusals;
    });
    ASSERT_EQ(Export(0, 1999), StatusSuccess);
    EXPECT_EQ(refusals, 1);
    ExpectPlayable();
    EXPECT_EQ(RunExport(other), StatusSuccess);
}

TEST_F(MatroskaExport, DeletesTheFileWhicheverMoveFails) {
    camera.AddRecords(GetClip());
    for (const std::string settings : {"", "<force_transcoding/>"}) {
        const int before = camera.CountCalls(SmCall::Move);
        ASSERT_EQ(Export(0, 399, settings), StatusSuccess);
        std::filesystem::remove(file);
        // The camera counts over all exports, so the calls of this one are a difference. Each of
        // them then fails once, from the last to the first.
        for (int failAt = camera.CountCalls(SmCall::Move) - before; failAt-- > 0;) {
            camera.Fail(SmCall::Move, {.after = failAt, .times = 1});
            EXPECT_THROW(Export(0, 399, settings), ImToolkitError) << failAt;
            EXPECT_FALSE(FileExists());
            EXPECT_EQ(camera.CountToolkits(), 0);
        }
    }
}

TEST_F(MatroskaExport, StopKeepsAPlayableFileOrNothing) {
    camera.AddRecords(GetClip());
    for (const bool keep : {true, false}) {
        camera.OnCall([&](SmCall) {
            if (toolkit->GetProgress(nullptr) >= 40) toolkit->Stop(keep);
        });
        EXPECT_EQ(Export(0, 1999), StatusSuccess);
        ASSERT_EQ(FileExists(), keep);
        if (!keep) continue;
        ExpectPlayable();
        CmMatroskaInfo info(file);
        EXPECT_EQ(info.duration, info.GetTimes("video").back());
        // The stopped film has six groups, which end at 1200, and second 0.48 is picture 12.
        const auto pictures = DecodeWithFfmpeg(WithGap(GetClip(), 1200, 2000));
        EXPECT_TRUE(SeekTo({"0.48"})[0] == Join(pictures, 12));
    }
}

TEST_F(MatroskaExport, AbortEndsOnlyEstimates) {
    camera.AddRecords(GetClip());
    // The request is made before the run and stays set. The estimate therefore ends at once and is
    // small but still succeeds, whereas the export looks at the request of Stop alone.
    Create(0, 1999).Abort();
    std::uint64_t size = 0;
    EXPECT_EQ(toolkit->Estimate(size), StatusSuccess);
    EXPECT_LT(size, 1000u);
    EXPECT_EQ(RunExport(*toolkit), StatusSuccess);
    EXPECT_EQ(CmMatroskaInfo(file).GetTimes("video").size(), 50u);
}

TEST_F(MatroskaExport, BreakInterruptsEveryWaitAndIsReportedOnce) {
    camera.AddRecords(GetClip());
    for (const auto& [call, after] :
         {std::pair{SmCall::Connect, 0}, {SmCall::Connect, 1}, {SmCall::Connect, 2}, {SmCall::GetData, 8}}) {
        Create(0, 1999);
        // The camera's count goes on from round to round, so the call that will hang is counted
        // from the present one. Waiting for it makes sure that the break arrives during the call.
        const int hangingCall = camera.CountCalls(call) + after + 1;
        camera.Hang(call, {.after = after});
        auto result = std::async(std::launch::async, [&] { return RunExport(*toolkit); });
        camera.AwaitCalls(call, hangingCall);
        toolkit->Break();
        EXPECT_THROW(result.get(), ImBreakError);
        EXPECT_FALSE(FileExists());
        camera.Heal(call);
        // A reported break is used up, so the same toolkit can export again.
        EXPECT_EQ(RunExport(*toolkit), StatusSuccess);
        std::filesystem::remove(file);
    }
    // No run is active here, so the break waits for the next one.
    toolkit->Break();
    EXPECT_THROW(RunExport(*toolkit), ImBreakError);
}

TEST_F(MatroskaExport, TakesUpdatesAndReportsProgressWhileItRuns) {
    camera.AddRecords(GetClip());
    Create(0, 1999).UpdateConfiguration("token", "first");
    // The thirteenth call hangs, when a part of the film has been written and the progress must
    // lie between 0 and 100.
    camera.Hang(SmCall::GetData, {.after = 12, .times = 1});  // The film has ten groups.
    auto result = std::async(std::launch::async, [&] { return RunExport(*toolkit); });
    camera.AwaitCalls(SmCall::GetData, 13);
    const std::uint64_t progress = toolkit->GetProgress(nullptr);
    EXPECT_TRUE(progress > 0 && progress < 100) << progress;
    EXPECT_EQ(camera.GetConfigurationUpdates().back().second, "first");
    // The update must get through while another thread waits within the source. The refused value
    // after it must neither fail the export nor replace the one that was accepted.
    toolkit->UpdateConfiguration("token", "second");
    toolkit->UpdateConfiguration("unknown to this track", camera.RefusedValue);
    camera.Heal(SmCall::GetData);
    EXPECT_EQ(result.get(), StatusSuccess);
    EXPECT_EQ(camera.GetConfigurationUpdates().back().second, "second");
}

}  // namespace
