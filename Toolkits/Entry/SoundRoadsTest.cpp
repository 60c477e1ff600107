// A camera and its microphone in one table. The sound begins before the pictures, comes between them, ends after them
// and pauses for a while. Whichever way a host takes, it gets every picture and every sound.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <memory>

#include "DatabaseRecorder.h"
#include "Testing/DataItems.h"
#include "Testing/PacketData.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Audio/ListenerForTests.h"
#include "Toolkits/Entry/RoadsForTests.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

// Records pictures and sounds into one table through a database server, then reads them back by
// way of decoding stages, a renderer, three kinds of export and an audio toolkit. The case sets
// the number, grouping and spacing of the pictures. The fixture's constructor makes the whole
// recording before the test begins and counts the sounds that belong to the film. The test then
// needs only the table's description and the times that the case computes.
struct SmRecordingCase {
    const char* name;
    int pictures, groupLength;
    std::int64_t interval;  // In milliseconds, between two pictures.

    std::int64_t TimeOf(int picture) const { return ClipBeginTime + picture * interval; }
    // The time at which the last picture begins, not when it ends: 500 pictures at 100 ms give
    // 49,900 ms after the first.
    std::int64_t GetEnd() const { return TimeOf(pictures - 1); }
};
void PrintTo(const SmRecordingCase& c, std::ostream* out) { *out << c.name; }

class CmSoundRoads : public testing::TestWithParam<SmRecordingCase> {
protected:
    static constexpr int SamplesPerSound = 1600;

    // The server lives only as long as this constructor. Recorder and connection are declared
    // after it and so are destroyed before it, and the test later opens the bank by its path.
    CmSoundRoads() {
        const SmRecordingCase& c = GetParam();
        const std::uint16_t port = NmExamples::FindFreePort();
        const auto server = Create<ImToolkit>(Describe("source", "qvks",
                                                       "<database_server><banks><bank><path>" + GetBank() +
                                                           "</path></bank></banks><socket_communication><port_number>" +
                                                           std::to_string(port) +
                                                           "</port_number></socket_communication></database_server>"));
        NmExamples::CmDatabaseConnection connection(port);
        NmExamples::CmTableRecorder recorder(connection, GetBank(), "gate", NmExamples::SmSigning::Off);
        const auto store = [&](const SmClipPacket& packet) {
            CmPacketData data(packet);
            recorder.Add({&data});
        };

        constexpr std::int64_t lead = 30'000;
        // The sound begins 29,993 ms before the first picture and lasts until 30,007 ms after the
        // last.
        const CmClip sound = MakeAudioClip({.milliseconds = static_cast<int>(c.GetEnd() - ClipBeginTime + 2 * lead),
                                            .samplesPerPacket = SamplesPerSound,
                                            .beginTime = ClipBeginTime + 7 - lead});
        // Only the payloads of this clip are used. The loop below gives each picture its time from
        // the case.
        const CmClip video =
            MakeVideoClip({.width = 64, .height = 48, .pictures = c.pictures, .groupLength = c.groupLength});
        auto next = sound.begin();
        // next keeps its place between calls, so a call continues where the last one stopped and
        // the table is filled in order of time. At equal times the picture goes first.
        const auto storeSoundUntil = [&](std::int64_t time) {
            for (; next != sound.end() && next->time < time; ++next) {
                const std::int64_t offset = next->time - ClipBeginTime;
                // The gap reaches from 5 to 45 seconds after the first picture. The shortest video
                // lasts 49.9 seconds, so sound comes back before the pictures end in every case.
                if (offset >= 5000 && offset < 45'000) continue;  // The microphone is silent.
                store(*next);
                // Counts stored sounds that begin between the first and the last picture, both
                // included, because the film is exported for just that span.
                mSounds += next->time >= ClipBeginTime && next->time <= c.GetEnd() ? 1 : 0;
            }
        };
        for (int i = 0; i < c.pictures; ++i) {
            storeSoundUntil(c.TimeOf(i));
            // The last argument is the time of the picture that begins the group: with groups of
            // 10, picture 25 refers to picture 20.
            store(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264,
                                  video[static_cast<std::size_t>(i)].GetPayload(), c.TimeOf(i),
                                  c.TimeOf(i - i % c.groupLength)));
        }
        // Stores what is left, including the sounds after the last picture.
        storeSoundUntil(std::numeric_limits<std::int64_t>::max());
        recorder.Close();
    }

    std::string GetBank() const { return mFolder / "bank"; }
    std::string DescribeTable() const {
        return Describe("source", "qvks",
                        "<table><name>gate</name><bank><path>" + GetBank() + "</path></bank></table>");
    }
    // Returns how many pictures follow that one, which must be found.
    static int CountPictures(const std::string& source, std::int64_t first, int most) {
        const auto playback = Create<ImPlaybackSourceToolkit>(source);
        playback->ConnectSimple(Patience);
        int count = 0;
        // The picture at first is counted too, and most keeps the loop from running on.
        for (auto status = playback->MoveTo(first, MoveToMode::TimeOrBefore); status == StatusSuccess && count < most;
             status = playback->MoveNext()) {
            ImData* raw = nullptr;
            playback->GetData(raw);
            // GetData hands over ownership of the item, so it has to be deleted here.
            const std::unique_ptr<ImData> item(raw);
            const auto* const image = dynamic_cast<const ImImage*>(item.get());
            // Anything but a real picture ends the count, so a sound that slipped through a video
            // stage makes the number too small.
            if (image == nullptr || image->GetWidth() == 0) break;
            // TimeOrBefore may land on an earlier picture. The result is then 0 instead of a count
            // from the wrong place.
            if (count == 0 && image->GetBeginTimeStamp() != first) break;
            ++count;
        }
        return count;
    }
    // Takes absolute times and passes them on as offsets from the beginning of the clip. The
    // returned text can describe a source, as the evidence below does.
    std::string Export(const std::string& provider, std::int64_t begin, std::int64_t end, const std::string& settings) {
        const auto toolkit = Create<ImExportToolkit>(
            DescribeExport(provider, DescribeSpan(begin - ClipBeginTime, end - ClipBeginTime) + settings +
                                         DescribeTrack(DescribeTable()) +
                                         (provider == "mkv" ? DescribeTrack(DescribeTable(), "audio") : "")));
        ImData* result = nullptr;
        std::string text;
        EXPECT_EQ(toolkit->Export(result, &text), StatusSuccess) << provider;
        delete result;
        return text;
    }

    const CmTemporaryFolder mFolder;
    int mSounds = 0;  // While there are pictures.
};

TEST_P(CmSoundRoads, DeliverAllPicturesAndSounds) {
    const SmRecordingCase& c = GetParam();
    // Picture 1207 of 1210, for example, is the eighth of a group that begins at 1200. Decoding it
    // takes the seven before it, with the sounds stored between them.
    const int late = c.pictures - 3;  // In the middle of its group.
    const std::int64_t time = c.TimeOf(late);

    for (const char* decoder : {"video_decoder", "conditional_video_decoder pass_format='jpeg'"}) {
        const std::string stage = decoder, name = stage.substr(0, stage.find(' '));
        // From the third last picture on there are three, and the limit of 10 would let surplus
        // ones show.
        EXPECT_EQ(CountPictures(Chain("<" + stage + ">" + DescribeTable() + "</" + name + ">"), time, 10), 3) << stage;
    }
    {
        CmTestHost host;
        const int id = host.Connect(DescribeTable());
        // Jumps to a late picture, one step back within the group, to the very first and far ahead
        // again, so the renderer cannot simply go on decoding from where it was.
        for (const int picture : {late, late - 1, 0, late}) {
            host->MoveTo(id, c.TimeOf(picture));
            EXPECT_TRUE(host.AwaitPicture(id, c.TimeOf(picture)).Shows(c.TimeOf(picture))) << picture;
        }
    }

    Export("mkv", ClipBeginTime, c.GetEnd(), "<file>" + (mFolder / "film.mkv") + "</file>");
    // Each picture is cropped to a single grey pixel of one byte, so the file's size is the number
    // of pictures. With passthrough FFmpeg neither repeats nor drops any to even out the rate.
    RunFfmpeg({"-i", mFolder / "film.mkv", "-map", "v", "-vsync", "passthrough", "-vf", "format=gray,crop=1:1", "-f",
               "rawvideo", mFolder / "pictures", "-map", "a", "-f", "s16le", mFolder / "sound"});
    EXPECT_EQ(std::filesystem::file_size(mFolder / "pictures"), static_cast<std::uint64_t>(c.pictures));
    // A sound has 1600 samples of 2 bytes, which makes 3200 bytes each.
    EXPECT_EQ(std::filesystem::file_size(mFolder / "sound"), static_cast<std::uint64_t>(mSounds) * SamplesPerSound * 2);

    // A span that begins and ends at the same picture must give exactly one still.
    Export(
        "qvsi", time, time,
        "<codec_name>JPEG</codec_name><time_zone>UTC</time_zone><directory>" + (mFolder / "stills") + "</directory>");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(mFolder / "stills"), {}), 1);

    const std::string evidence =
        Export("qvks", time, c.GetEnd(),
               "<bank_path>" + (mFolder / "evidence") + "</bank_path><table><name>gate</name></table>");
    // The export begins within a group, yet its first picture must be decodable, which it is only
    // if the earlier ones of that group came along.
    EXPECT_EQ(CountPictures(Chain("<video_decoder>" + evidence + "</video_decoder>"), time, 10), 3);

    const auto audio = Create<ImAudioToolkit>(
        Describe("audio", "aud", Chain("<audio_decoder>" + DescribeTable() + "</audio_decoder>")));
    const auto listener = std::make_shared<CmListener>();
    listener->Attach(*audio);
    audio->Connect();
    audio->DoPlayback(static_cast<std::uint64_t>(ClipBeginTime), 1.0);
    EXPECT_GE(listener->AwaitPackages(3).size(), 3u);
    audio->Disconnect();
}
// The second case has a group of 1200 pictures, 240 seconds long, and a last one of 10. In the
// third, 3 seconds lie between pictures, so many sounds can come between two of them.
INSTANTIATE_TEST_SUITE_P(, CmSoundRoads,
                         testing::Values(SmRecordingCase{"GroupsOfOneSecond", 500, 10, 100},
                                         SmRecordingCase{"GroupsOfFourMinutes", 1210, 1200, 200},
                                         SmRecordingCase{"ASlowCamera", 60, 20, 3000}),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
