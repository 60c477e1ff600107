// Cameras with the settings and quirks of real ones are recorded as a host does it: the recorder makes vectors, and the
// example client sends them to the server's port. After a restart of the server, every picture must be there once and
// in order, decode, and have a valid signature. A film of the recording must show what the camera sent.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <map>
#include <thread>

#include "DatabaseRecorder.h"
#include "Host.h"
#include "Primitives/BitStream/ByteOrder.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Network.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Fork/ItemsForTests.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmToolkit {
namespace {

using namespace NmTesting;
using Codec = NmMediaProcessing::SmVideoCodec;
using NmMediaProcessing::SmAudioCodec;
using CmPayload = std::vector<std::uint8_t>;

// Many cameras send the same pictures.
const CmClip& GetClip(const SmVideoClipOptions& options) {
    // The map keeps its elements in place when it grows, so the references that were returned stay
    // valid. The key holds the codec, the three numbers and the arguments. Options that differ
    // elsewhere, for example in width, share a clip, so a case that varies such a field needs it
    // in the key.
    static std::map<std::string, CmClip> clips;
    std::string key;
    for (const int number : {static_cast<int>(options.codec), options.pictures, options.groupLength, options.bPictures})
        key += std::to_string(number) + " ";
    for (const std::string& argument : options.arguments) key += argument + " ";
    CmClip& clip = clips[key];
    if (clip.empty()) clip = MakeVideoClip(options);
    return clip;
}

// Sends the pictures of a clip in its own way, and notes which payloads have to be recorded.
class CmCamera {
public:
    // The clip is copied, because the methods below change it, while the cached one serves other
    // cases.
    explicit CmCamera(const SmVideoClipOptions& options) : mCodec(options.codec), mClip(GetClip(options)) {}

    void SendParameterSetsOnce() { mClip = KeepFirstParameterSets(mClip); }
    // Some cameras write four bytes before every unit, and not only before the first one.
    void UseLongStartCodes() {
        const std::uint8_t startCode[] = {0, 0, 1};
        // Inserts a zero where a start code has three bytes. At the beginning, 0 0 1 becomes 0 0 0
        // 1, and 5 0 0 1 becomes 5 0 0 0 1. A start code that already follows a zero stays as it
        // is.
        for (SmClipPacket& packet : mClip) {
            CmPayload payload;
            for (const std::uint8_t byte : packet.GetPayload()) {
                payload.push_back(byte);
                const std::size_t size = payload.size();
                if (size >= 3 && std::equal(payload.end() - 3, payload.end(), startCode) &&
                    (size == 3 || payload[size - 4] != 0))
                    payload.insert(payload.end() - 3, 0);
            }
            // Push takes the payload, the time and the key frame flag from the clip, so the new
            // packet has to keep them. A key frame gets its own time as that of its key frame. The
            // others get 0 here, because Push puts in the right time when it sends them.
            packet = MakeVideoPacket(mCodec, payload, packet.time, packet.keyFrame ? packet.time : 0);
        }
    }
    // Makes the following pictures that large.
    void SetPictureSize(std::size_t size) { mPictureSize = size; }
    // Notes the payload as Push will send it, with its padding, because the tests compare bytes.
    // The time may differ from the clip's, but the picture keeps its number.
    void SendAt(std::int64_t time, int picture) {
        recorded.push_back(GetPayload(picture));
        ++pictures;
        Push(picture, time);
    }
    void Send(int first, int end) {
        for (int i = first; i < end; ++i) SendAt(mClip[i].time, i);
    }
    // These pictures are not to be recorded, because they were already, or because they cannot be decoded.
    void SendInVain(int first, int end) {
        for (int i = first; i < end; ++i) Push(i, mClip[i].time);
    }
    void SendSound(std::int64_t time) {
        CmItem sound = MakeSound(time);
        const auto& packet = dynamic_cast<const ImMediaData&>(*sound);
        // Copied before the item is moved into the script. Sound counts as recorded, but not among
        // the pictures, because that number is compared with what a decoder returns.
        recorded.emplace_back(packet.GetMediaBodyPointer(), packet.GetMediaBodyPointer() + packet.GetMediaBodySize());
        Push(std::move(sound));
    }
    void SendEvent(std::int64_t time) { Push(MakeEvent(time)); }
    // This can happen once.
    void LoseConnection() {
        // Lets the recorder read everything that has been pushed so far and then fails one call.
        // For this, mSent has to count every item, including sound and events. Record waits for
        // the second connection that is announced here.
        script.Fail(SmCall::GetLiveData, {.after = mSent, .times = 1});
        mConnections = 2;
    }
    int CountConnections() const { return mConnections; }

    CmSourceScript script;
    std::vector<CmPayload> recorded;
    int pictures = 0;  // Among them.

private:
    CmPayload GetPayload(int picture) const {
        CmPayload payload(mClip[picture].GetPayload().begin(), mClip[picture].GetPayload().end());
        // Fills the payload up to the wanted size and leaves larger ones alone. With the initial
        // size of 0, nothing is added.
        payload.resize(std::max(payload.size(), mPictureSize));  // Decoders skip zeros between units.
        return payload;
    }
    void Push(int picture, std::int64_t time) {
        // The following pictures refer to the time at which their key frame was sent, not to the
        // clip's time. If a case sets the clock back within a group, the rest of the group
        // therefore still names the time from before the change.
        if (mClip[picture].keyFrame) mKeyFrameTime = time;
        // The index in the clip is the sequence number. A picture that is sent again has the same
        // number as before, by which the recorder can tell it from another one with equal content.
        SmClipPacket packet =
            MakeVideoPacket(mCodec, GetPayload(picture), time, mKeyFrameTime, static_cast<std::uint16_t>(picture));
        // The clip decides what is a key frame, because the times do not tell it: a case may give
        // pictures any time.
        NmMediaProcessing::CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size())
            .SetKeyFrame(mClip[picture].keyFrame);
        Push(MakeItem(packet));
    }
    void Push(CmItem item) {
        script.PushLive(std::move(item));
        ++mSent;
    }

    const std::uint32_t mCodec;
    CmClip mClip;
    std::size_t mPictureSize = 0;
    std::int64_t mKeyFrameTime = 0;
    int mSent = 0, mConnections = 1;
};

// Returns what the recorder delivers.
std::vector<CmItem> Record(CmCamera& camera) {
    CmManualClock clock;  // The recorder pauses before it connects again.
    NmExamples::CmGroupCollector collector("recording", camera.script.GetDescription(), 5000);
    // Moves the clock on by five seconds per millisecond, so that the recorder's pause is over
    // soon. The loop ends at the first connection, or at the second one if the script contains a
    // failure.
    while (camera.script.CountCalls(SmCall::Connect) < camera.CountConnections()) {
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(5));
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Stopping earlier would lose items that the recorder has not taken yet. Stop then makes it
    // hand out its last group and ends the collector's thread. After that no group can be added,
    // so a null from Read(0) means the end and not a delay.
    camera.script.AwaitLiveQueueEmpty();
    collector.Stop();
    std::vector<CmItem> items;
    while (CmItem item = collector.Read(0)) items.push_back(std::move(item));
    return items;
}

// The times rise, except between recordings.
std::vector<CmPayload> Play(const std::string& source, std::size_t recordings = 1) {
    std::vector<CmPayload> payloads;
    std::int64_t latest = 0;
    std::size_t begun = 1;
    for (const CmItem& record : CmTestPlayer(source).Walk()) {
        for (const ImMediaData* packet : ElementsOf(*record)) {
            const std::uint8_t* const payload = packet->GetMediaBodyPointer();
            payloads.emplace_back(payload, payload + packet->GetMediaBodySize());
            // Counts a new recording whenever the time does not rise: 40, 80, 120 is one, and 40,
            // 80, 80 or 40, 80, 20 are two. So two packets at the same millisecond fail a test
            // that expects a single recording.
            if (packet->GetBeginTimeStamp() <= std::exchange(latest, packet->GetBeginTimeStamp())) ++begun;
        }
    }
    // An upper limit, because a pause separates two recordings without a step back in time. The
    // case Pauses has two of them, but counts as one here.
    EXPECT_LE(begun, recordings);
    return payloads;
}

int CountDecodedPictures(const std::string& source) {
    int pictures = 0;
    // The decoder may also return what is not a picture, such as sound, and that does not count.
    for (const CmItem& item :
         CmTestPlayer(NmExamples::Describe("source", "zkr", "<video_decoder>" + source + "</video_decoder>")).Walk())
        pictures += dynamic_cast<const ImImage*>(item.get()) != nullptr;
    return pictures;
}

// Returns the path of a film of the whole recording.
std::string ExportFilm(const std::string& tracks, const CmTemporaryFolder& folder) {
    // The film lies in the caller's folder, which must live as long as the path is used.
    const std::string path = folder / "film.mkv";
    CmMKVExportToolkit toolkit(
        DescribeExport("mkv", "<file>" + path + "</file>" + NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + tracks));
    EXPECT_EQ(RunExport(toolkit), StatusSuccess);
    return path;
}

// Expects a film to show the recorded pictures, as ffmpeg decodes both.
void ExpectSameFilm(const std::string& track, const CmCamera& camera) {
    // Sound is told from pictures by its size alone, so test sound must not exceed 8 bytes, and
    // each picture must. The pictures are joined in the order of camera.recorded, so a case has to
    // bring them into the order in which the film shows them.
    constexpr std::size_t soundSize = 8;
    std::string stream;
    for (const CmPayload& payload : camera.recorded)
        if (payload.size() > soundSize) stream.append(payload.begin(), payload.end());
    const CmTemporaryFolder folder;
    WriteText(folder / "stream", stream);

    std::vector<std::string> arguments{"-threads", "1", "-i", ExportFilm(track, folder),
                                       "-threads", "1", "-i", folder / "stream"};
    // Input 0 is the film and input 1 the raw stream, and each is written to a file with its
    // number. With passthrough, ffmpeg neither repeats nor drops pictures to reach a steady rate.
    // Otherwise the two files could differ only because of their times.
    for (const std::string input : {"0", "1"}) {
        const std::string video = input + ":v", file = folder / input;
        for (const char* argument : {"-map", video.c_str(), "-vsync", "passthrough", "-enc_time_base", "1:1000",
                                     "-pix_fmt", "yuv420p", "-f", "rawvideo", file.c_str()})
            arguments.push_back(argument);
    }
    EXPECT_EQ(RunFfmpeg(arguments), "");
    const std::string pictures = ReadText(folder / "0");
    // A picture in yuv420p has 64 * 48 * 3 / 2 = 4608 bytes, so 100 pictures make 460,800. Without
    // this check, two files that lack the same pictures would pass as equal.
    EXPECT_EQ(pictures.size(), 64u * 48 * 3 / 2 * static_cast<std::size_t>(camera.pictures));
    EXPECT_TRUE(pictures == ReadText(folder / "1"));
}

// Records two microphones, and expects their sound and the mix in a film.
void ExpectSoundInFilm(CmTestServer& server, std::uint16_t port, const std::string& videoTrack) {
    std::string tracks = videoTrack;
    for (const std::uint32_t codec : {SmAudioCodec::G711, SmAudioCodec::MPEG4AAC}) {
        const std::string name = "microphone" + std::to_string(codec);
        NmExamples::CmDatabaseConnection connection(port);
        NmExamples::CmTableRecorder table(connection, server.GetBank(), name, NmExamples::SmSigning::Off);
        // The item lives until the end of the statement, so the recorder has its pointer only
        // during the call.
        for (const SmClipPacket& packet : MakeAudioClip({.codec = codec, .sampleRate = 16000, .milliseconds = 4000}))
            table.Add({dynamic_cast<ImMediaData*>(MakeItem(packet).get())});
        table.Close();
        tracks += DescribeTrack(server.DescribeSource("<name>" + name + "</name>"), "audio");
    }
    const CmTemporaryFolder folder;
    const std::string film = ExportFilm(tracks, folder);
    // ffmpeg reports an error if a mapped stream does not exist. So the empty output shows that
    // the film has three sound tracks, the two microphones and the mix, and that all of them can
    // be decoded.
    EXPECT_EQ(RunFfmpeg({"-i", film, "-map", "0:a:0", "-map", "0:a:1", "-map", "0:a:2", "-f", "null", "-"}), "");
}

// A camera and what must come of it. The function fills the whole script before the recorder
// starts, so it cannot react to anything that the recorder does.
struct SmCameraCase {
    const char* name;
    SmVideoClipOptions options;
    std::function<void(CmCamera&)> send;
    std::size_t sequences = 1;       // As a time line shows them.
    std::size_t repeatedGroups = 0;  // By a host that has lost its connection to the database.
    bool hasMicrophones = false;
};
// GoogleTest finds this by its name and the argument's type. Without it, a failure would print the
// bytes of the structure.
void PrintTo(const SmCameraCase& c, std::ostream* out) { *out << c.name; }
class CmRecordedCamera : public testing::TestWithParam<SmCameraCase> {};

TEST_P(CmRecordedCamera, IsPlayedOnceAndInOrder) {
    const CmReservedPort port;
    CmTestServer server(port.Get());
    CmCamera camera(GetParam().options);
    GetParam().send(camera);
    const std::vector<CmItem> groups = Record(camera);
    // Each call stands for a host that was started anew: it has a new connection and a new
    // recorder, which knows only what it reads from the table. The recorder is declared last,
    // because the connection must outlive it. Groups that are not vectors, such as events, are
    // left out.
    const auto store = [&](std::size_t first) {
        NmExamples::CmDatabaseConnection connection(port.Get());
        NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
        for (std::size_t i = first; i < groups.size(); ++i)
            if (dynamic_cast<const ImMediaDataVector*>(groups[i].get()) != nullptr) table.Add(ElementsOf(*groups[i]));
        table.Close();
    };
    store(0);
    // Passes the last groups again, which must not be stored twice. Without repeated groups, this
    // starts at the end of the list, and a recorder that gets no packets must leave the table as
    // it is.
    store(groups.size() - GetParam().repeatedGroups);
    // What is played from here on has to come from the files, and not from what the server had in
    // memory.
    server.Restart();

    const std::string source = server.DescribeSource("<name>gate</name>");
    const auto expectAll = [&](const std::string& player) {
        const std::vector<CmPayload> played = Play(player, GetParam().sequences);
        // Play has checked the order by the times. Here each payload must occur exactly as often
        // as it was sent. The positions may differ, because late sound is moved behind the
        // pictures, and a recording with earlier times is played first.
        EXPECT_TRUE(std::is_permutation(played.begin(), played.end(), camera.recorded.begin(), camera.recorded.end()));
    };
    expectAll(source);
    EXPECT_EQ(CountDecodedPictures(source), camera.pictures);

    // The export verifies the signatures that it copies.
    const CmTemporaryFolder folder;
    NmExamples::Export("qvks", NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + "<bank_path>" + folder / "case" +
                                   "</bank_path><table><name>gate</name></table><signing recorded_signatures='include' "
                                   "exported_signatures='generate'/><track>" +
                                   source + "</track>");
    // Plays the exported bank by itself, so a packet that the export has left out is noticed.
    expectAll(DescribeBankSource(folder / "case", "gate"));

    // The film shows the earlier recording first, also if that was made last.
    ExpectSameFilm(DescribeTrack(source), camera);
    if (GetParam().hasMicrophones) ExpectSoundInFilm(server, port.Get(), DescribeTrack(source));

    const std::string sequences = server.DescribeSource("<name>gate</name>", "column='Recording_Sequence'");
    EXPECT_EQ(CmTestPlayer(sequences).Walk().size(), GetParam().sequences);
}

SmVideoClipOptions Groups(int length, int pictures = 100, int bPictures = 0) {
    return {.width = 64, .height = 48, .pictures = pictures, .groupLength = length, .bPictures = bPictures};
}
SmVideoClipOptions Encoded(std::uint32_t codec, std::vector<std::string> arguments = {}, int bPictures = 0) {
    SmVideoClipOptions options = Groups(25, 100, bPictures);
    options.codec = codec;
    options.arguments = std::move(arguments);
    return options;
}
void SendAll(CmCamera& camera) { camera.Send(0, 100); }
void SendHeadersOnce(CmCamera& camera) {
    camera.SendParameterSetsOnce();
    SendAll(camera);
}
void SendLongStartCodes(CmCamera& camera) {
    camera.UseLongStartCodes();
    SendAll(camera);
}

// Each case has a name, a clip and a script. Then follow, where they differ from the defaults, the
// number of recordings, the groups that the host passes again, and whether there are microphones.
// A picture lasts 40 ms, so a group of 25 takes one second. When a case sets the clock back, it
// has to rotate the recorded payloads, because the film begins with the earlier times.
INSTANTIATE_TEST_SUITE_P(
    , CmRecordedCamera,
    testing::ValuesIn(std::vector<SmCameraCase>{
        {"IsSteady", Groups(25), SendAll},
        {"HasTwoMicrophones", Groups(25), SendAll, 1, 0, true},
        {"SendsSlices", Encoded(Codec::H264, {"-x264-params", "slices=3:cabac=0"}), SendLongStartCodes},
        {"SendsOpenGroups", Encoded(Codec::H264, {"-x264-params", "open-gop=1"}, 2), SendAll},
        {"SendsItsParameterSetsOnce", Groups(25), SendHeadersOnce},
        {"HasAHighBitRate", Encoded(Codec::H264, {"-qp", "1"}), SendAll},
        {"SendsBT709", Encoded(Codec::H264, {"-colorspace", "bt709", "-color_range", "tv"}), SendAll},
        {"SendsH265", Encoded(Codec::H265), SendLongStartCodes},
        {"SendsH265WithOpenGroups",
         Encoded(Codec::H265, {"-x265-params", "log-level=none:pools=none:frame-threads=1:open-gop=1:repeat-headers=1"},
                 2),
         SendAll},
        {"SendsMPEG4", Encoded(Codec::MPEG4), SendHeadersOnce},
        {"RepeatsTimes", Groups(25),
         [](CmCamera& camera) {
             // The pictures 5, 15, 25 and so on have the time of the picture before them. One of
             // these, 25, is a key frame. The recorder has to store each of them a little later,
             // because Play accepts no equal times within a recording.
             for (int i = 0; i < 100; ++i) camera.SendAt(TimeOf(i % 10 == 5 ? i - 1 : i), i);
         }},
        {"StampsPicturesInDisplayOrder", Groups(25, 100, 2), [](CmCamera& camera) { camera.Send(0, 100); }},
        {"HasGroupsOfTwelveSeconds", Groups(300, 650), [](CmCamera& camera) { camera.Send(0, 650); }},
        {"HasGroupsOf1500Pictures", Groups(1500, 1600), [](CmCamera& camera) { camera.Send(0, 1600); }},
        {"HasGroupsOfFourMegabytes", Groups(25, 60),
         [](CmCamera& camera) {
             // Has to come before Send, which takes the size as it is then. A group of 25 such
             // pictures has 4.25 MB.
             camera.SetPictureSize(170'000);
             camera.Send(0, 60);
         }},
        {"SendsSoundWithinGroups", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 // The sound has exactly the time of the picture that was sent just before it, so
                 // it cannot keep that time in the table.
                 if (i % 3 == 0) camera.SendSound(TimeOf(i));
             }
         }},
        {"SendsSoundLate", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 // This sound is 1.5 seconds old, more than a group lasts. So it is older than
                 // pictures that have been stored, and it must neither be lost nor begin another
                 // recording.
                 if (i % 5 == 0) camera.SendSound(TimeOf(i) - 1500);
             }
         }},
        {"StampsASoundADayAhead", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 // 60 is divisible by 3, so one sound gets the time of the next day. If it were
                 // stored there, the pictures after it would be moved behind it. The case expects
                 // one recording, as if the sound had a usual time.
                 if (i % 3 == 0) camera.SendSound(TimeOf(i) + (i == 60 ? 86'400'000 : 0));
             }
         }},
        {"SendsEventsWithinGroups", Groups(25),
         [](CmCamera& camera) {
             for (int i = 0; i < 100; ++i) {
                 camera.Send(i, i + 1);
                 // Events are not noted as recorded, and they must not split the groups between
                 // whose pictures they come.
                 camera.SendEvent(TimeOf(i));
             }
         }},
        {"LosesItsConnectionWithinAGroup", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 35);
             camera.LoseConnection();
             // The pictures 35 to 39 are lost with the connection. Those from 40 to 49 belong to
             // the group that began at 25 and cannot be decoded without the missing ones. The
             // recording goes on with the key frame 50, and the gap after 34 makes it two
             // recordings.
             camera.SendInVain(40, 50);
             camera.Send(50, 100);
         },
         2},
        {"RepeatsTheBeginningOfAGroup", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 35);
             camera.LoseConnection();
             // The camera begins its group again with the key frame 25. The ten pictures up to 34
             // are known already, and 35 follows without a gap, so there is still one recording.
             camera.SendInVain(25, 35);
             camera.Send(35, 100);
         }},
        {"RepeatsAWholeGroup", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 50);
             camera.LoseConnection();
             // Here the repeated group was complete, so all of its 25 pictures have to be skipped
             // before the next key frame comes.
             camera.SendInVain(25, 50);
             camera.Send(50, 100);
         }},
        {"SetsItsClockBackByAnHour", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 60);
             // Picture 75 is the first key frame after the change. So 75 to 99 form a recording
             // that lies an hour earlier, and the film shows them before 0 to 74.
             for (int i = 60; i < 100; ++i) camera.SendAt(TimeOf(i) - 3'600'000, i);
             // The pictures 60 to 74 belong to a group from before the change.
             std::rotate(camera.recorded.begin(), camera.recorded.begin() + 75, camera.recorded.end());
         },
         2},
        {"SetsItsClockBackWhileItSendsSound", Groups(25),
         [](CmCamera& camera) {
             std::size_t firstOfNewGroup = 0;
             camera.Send(0, 60);
             for (int i = 60; i < 100; ++i) {
                 const std::int64_t time = TimeOf(i) - 3'600'000;
                 if (i % 5 == 0) camera.SendSound(time - 1);
                 // Taken after the sound that precedes picture 75, so that sound stays with the
                 // old group. At this point there are 75 pictures and the four sounds sent at 60,
                 // 65, 70 and 75, which gives 79. A fixed number as in the case before would be
                 // wrong here.
                 if (i == 75) firstOfNewGroup = camera.recorded.size();
                 camera.SendAt(time, i);
             }
             const auto begin = camera.recorded.begin();
             std::rotate(begin, begin + static_cast<std::ptrdiff_t>(firstOfNewGroup), camera.recorded.end());
         },
         2},
        {"SendsOldSoundAfterItsClockWasSetBack", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 50);
             for (int i = 50; i < 100; ++i) {
                 camera.SendAt(TimeOf(i) - 3'600'000, i);
                 // After the change, four sounds still have times from before it, those of the
                 // pictures 45 to 48. They are about an hour ahead of the new pictures and must
                 // not pull these along. They were noted after the first 50 payloads, so the
                 // rotation by 50 still separates the pictures correctly.
                 if (i < 54) camera.SendSound(TimeOf(i - 5));
             }
             std::rotate(camera.recorded.begin(), camera.recorded.begin() + 50, camera.recorded.end());
         },
         2},
        {"HasAForgetfulHost", Groups(25), [](CmCamera& camera) { camera.Send(0, 100); }, 1, 1},
        {"Pauses", Groups(25),
         [](CmCamera& camera) {
             camera.Send(0, 50);
             // The key frame 50 comes a minute late. The times still rise, so there are two
             // recordings, but the payloads need no rotation.
             for (int i = 50; i < 100; ++i) camera.SendAt(TimeOf(i) + 60'000, i);
         },
         2},
    }),
    [](const auto& info) { return std::string(info.param.name); });

// Recordings that overlap cannot be exported together.
void ExpectExport(const std::string& source) {
    const CmTemporaryFolder folder;
    EXPECT_NO_THROW(NmExamples::Export("qvks", NmExamples::DescribeSpan(0, 2 * ClipBeginTime) + "<bank_path>" +
                                                   folder / "case" +
                                                   "</bank_path><table><name>gate</name></table>"
                                                   "<signing recorded_signatures='include'/><track>" +
                                                   source + "</track>"));
}

TEST(TableRecorder, PutsLateSoundBehindTheVideoAlsoAfterAFailure) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    {
        NmExamples::CmDatabaseConnection connection(port.Get());
        NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
        const auto add = [&](CmItem item) { table.Add({dynamic_cast<ImMediaData*>(item.get())}); };
        const auto addPictures = [&](int first, int end) {
            for (const SmClipPacket& picture : MakePictures(first, end)) add(MakeItem(picture));
        };
        addPictures(0, 25);
        std::string closeCursor(16, '\0');  // The cursor has the number 0.
        closeCursor[1] = 33;
        // Closes the cursor without the recorder's knowledge, over the connection that both use.
        // The recorder's next request therefore fails, as it would after the server had closed the
        // cursor itself.
        connection.Call(closeCursor);
        EXPECT_THROW(add(MakeSound(TimeOf(19))), std::runtime_error);
        // The sound before this one was lost with the failure. This call opens the table again,
        // and although no picture has come since, the sound must go behind picture 24, which is
        // later than its own time.
        add(MakeSound(TimeOf(20)));
        addPictures(20, 50);  // Five of them are stored already.
        table.Close();
    }
    const std::string source = server.DescribeSource("<name>gate</name>");
    // The first 25 pictures, one sound, and 25 more pictures, because 20 to 24 are skipped.
    EXPECT_EQ(Play(source).size(), 51u);
    ExpectExport(source);
}

TEST(TableRecorder, GoesOnWhenADiskThatWasFullAtAPauseHasRoomAgain) {
    struct SmFullDisk : CmForwardingFiles {
        ssize_t WriteAt(int file, std::span<const iovec> pieces, std::uint64_t offset) override {
            // Set before the return, because a caller looks at errno when it gets -1. The flag
            // below is atomic, because the server's threads may write while the test changes it.
            errno = ENOSPC;
            return isFull ? -1 : CmForwardingFiles::WriteAt(file, pieces, offset);
        }
        std::atomic<bool> isFull = false;
    } disk;
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    NmExamples::CmDatabaseConnection connection(port.Get());
    NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
    const auto addPictures = [&](int first, int end) {
        for (const SmClipPacket& picture : MakePictures(first, end))
            table.Add({dynamic_cast<ImMediaData*>(MakeItem(picture).get())});
    };
    addPictures(0, 25);
    disk.isFull = true;
    // Picture 500 comes 19 seconds after the last one, so the recorder meets the full disk while
    // it deals with the pause. The picture is not stored, and the next call passes it again.
    EXPECT_THROW(addPictures(500, 501), std::runtime_error);
    disk.isFull = false;
    addPictures(500, 525);
    table.Close();
    EXPECT_EQ(Play(server.DescribeSource("<name>gate</name>")).size(), 50u);
}

// Both cameras share a connection. The server gives the number of a table that was closed to the next one.
TEST(TableRecorder, GoesOnWhenItsBankHasReturnedAndInTheBankToWhichItsTableWasMoved) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    const CmTemporaryFolder folder;
    const std::string bank = server.GetBank(), other = folder / "other";
    CmStorageConnection manager(server.GetServer());
    manager->AddBank({.path = other, .alternateId = {}, .password = {}});
    NmExamples::CmDatabaseConnection connection(port.Get());
    NmExamples::CmTableRecorder gate(connection, bank, "gate", NmExamples::SmSigning::On);
    NmExamples::CmTableRecorder door(connection, bank, "door", NmExamples::SmSigning::Off);
    const auto add = [](NmExamples::CmTableRecorder& table, int picture) {
        table.Add({dynamic_cast<ImMediaData*>(MakeItem(MakePictures(picture, picture + 1).front()).get())});
    };
    add(gate, 0);
    add(door, 0);
    manager->RemoveBank(NmFile::CmDirectory(bank), NmDatabase::SmBankFiles::Keep);
    // Both are tried twice. The first attempt fails with the identifiers from before, and the
    // second one has to open the table, which must fail as well while the bank is away.
    for (NmExamples::CmTableRecorder* const table : {&gate, &door, &gate, &door})
        EXPECT_THROW(add(*table, 1), std::runtime_error);
    manager->AddBank({.path = bank, .alternateId = {}, .password = {}});
    // The tables are opened again in the other order, so the server may give one recorder the
    // number that the other had before. A recorder that went on with its old number would write
    // into the wrong table.
    add(door, 1);
    add(gate, 1);
    add(door, 2);
    manager->GetSession().MoveTableToOtherBank("gate", NmFile::CmDirectory(other), {}, {}, 0,
                                               NmDatabase::SmSignTable::Yes);
    // The move has closed the table that the recorder had open, so this picture is refused. The
    // next call finds the table in its new bank, and the picture has to be passed again to be
    // stored.
    EXPECT_THROW(add(gate, 2), std::runtime_error);
    add(gate, 2);
    gate.Close();
    door.Close();
    for (const char* const name : {"gate", "door"})
        EXPECT_EQ(Play(server.DescribeSource("<name>" + std::string(name) + "</name>")).size(), 3u) << name;
}

// A kill has left a table without columns. Then its disk becomes read-only.
TEST(TableRecorder, MakesTheTableAndTheColumnsThatItsBankLacks) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    const CmTemporaryFolder folder;
    const std::string bank = server.GetBank(), other = folder / "other";
    CmStorageConnection manager(server.GetServer());
    manager->AddBank({.path = other, .alternateId = {}, .password = {}});
    // Creates the table alone. The recorder then has to add the columns to a table that exists,
    // instead of creating everything.
    manager->GetSession().OpenTable(NmDatabase::SmCreateMode::Create, {"gate", NmFile::CmDirectory(bank)});
    NmExamples::CmDatabaseConnection connection(port.Get());
    const auto record = [&](const std::string& path, int picture) {
        NmExamples::CmTableRecorder table(connection, path, "gate", NmExamples::SmSigning::On);
        table.Add({dynamic_cast<ImMediaData*>(MakeItem(MakePictures(picture, picture + 1).front()).get())});
        table.Close();
    };
    record(bank, 0);
    EXPECT_EQ(Play(server.DescribeSource("<name>gate</name>")).size(), 1u);
    manager->RemoveBank(NmFile::CmDirectory(bank), NmDatabase::SmBankFiles::Keep);
    manager->AddBank({.path = bank, .alternateId = {}, .password = {}, .readOnly = true});
    EXPECT_THROW(record(bank, 1), std::runtime_error);
    // The table in the first bank can be read but not written. The recorder must not insist on it
    // and has to create a table of the same name in this bank.
    record(other, 1);
}

TEST(DatabaseConnection, LocksAPeriodAgainstDeletion) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    CmTestRecording(server, "gate").Add(MakePictures(0, 10));
    CmStorageConnection manager(server.GetServer());
    NmExamples::CmDatabaseConnection connection(port.Get());
    // Lock fails until a client has made this call.
    connection.SetNoStickers();
    connection.Lock("gate", "alarm 1", TimeOf(0), TimeOf(1));
    using Select = NmDatabase::SmSelectTables;
    constexpr std::uint16_t all = Select::Table | Select::ArchivesInSameBank;
    // The lock covers the times from picture 0 to 1 of ten, but that is enough to keep the whole
    // table from being deleted.
    EXPECT_THROW(manager->DeleteTable("gate", all), NmError::CmError);
    connection.Unlock("gate", "alarm 1");
    manager->DeleteTable("gate", all);
}

// The camera's clock was corrected, so its last group has been stored with other times. The host is restarted within
// that group, and the camera sends it again. The first picture, which has the number 0, was alone in its record.
TEST(TableRecorder, SkipsARepeatedGroupWhoseTimesWereChanged) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    // The first round records both groups. The second one is the restarted host, which gets only
    // the last group again.
    for (const int firstGroup : {0, 1}) {
        NmExamples::CmDatabaseConnection connection(port.Get());
        NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
        for (int group = firstGroup; group < 2; ++group) {
            // The second group is stamped 300 ms too early. It begins 100 ms after the first one,
            // which lasts until 360 ms, so the recorder has to store its pictures with later times
            // than these.
            const std::int64_t begin = TimeOf(10 * group) - 300 * group;
            std::vector<CmItem> items;
            std::vector<ImMediaData*> packets;
            // All pictures of a group have the same bytes, so only their numbers tell them apart.
            const CmPayload payload(100, static_cast<std::uint8_t>(group));
            for (int i = 0; i < 10; ++i) {
                const auto number = static_cast<std::uint16_t>(i);
                items.push_back(
                    MakeItem(MakeVideoPacket(Codec::H264, payload, begin + i * PictureInterval, begin, number)));
                packets.push_back(dynamic_cast<ImMediaData*>(items.back().get()));
            }
            if (firstGroup == 0) table.Add({packets.front()});
            // In the repetition, the first picture comes in one record with the others, so it has
            // to be recognized although the records are divided differently. The items own the
            // packets and must live until this call returns.
            table.Add({packets.begin() + (firstGroup == 0 ? 1 : 0), packets.end()});
        }
        table.Close();
    }
    EXPECT_EQ(Play(server.DescribeSource("<name>gate</name>")).size(), 20u);
}

// The camera has no signal, so it sends the same picture all the time. It does not number its packets.
TEST(TableRecorder, StoresPicturesThatAreAlikeAfterTheClockWasSetBack) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    NmExamples::CmDatabaseConnection connection(port.Get());
    NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::Off);
    const CmPayload payload(100, 1);
    // The second recording is a minute earlier. Its pictures equal the stored ones in everything
    // but the time, and nothing may be taken for a repetition: 25 pictures from each begin make
    // 50.
    for (const std::int64_t begin : {ClipBeginTime, ClipBeginTime - 60'000})
        for (std::int64_t time = begin; time < begin + 1000; time += PictureInterval)
            table.Add({dynamic_cast<ImMediaData*>(MakeItem(MakeVideoPacket(Codec::H264, payload, time, time)).get())});
    table.Close();
    EXPECT_EQ(Play(server.DescribeSource("<name>gate</name>"), 2).size(), 50u);
}

TEST(TableRecorder, KeepsTheTimesOfAMicrophoneWhoseClockWasSetBack) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    NmExamples::CmDatabaseConnection connection(port.Get());
    NmExamples::CmTableRecorder table(connection, server.GetBank(), "hall", NmExamples::SmSigning::Off);
    std::vector<std::int64_t> sent, played;
    for (SmClipPacket& sound : MakeAudioClip({.milliseconds = 8000, .source = "anoisesrc"})) {
        // The first 100 sounds keep their times, and the later ones are stamped two seconds
        // earlier. The time is written into the packet itself, because the recorder reads it from
        // there.
        sent.push_back(sound.time - (sent.size() < 100 ? 0 : 2000));
        NmBitStream::Store<std::endian::big>(&sound.bytes[NmMediaProcessing::SmPacketOffset::StreamTime], sent.back());
        table.Add({dynamic_cast<ImMediaData*>(MakeItem(sound).get())});
    }
    table.Close();
    for (const CmItem& record : CmTestPlayer(server.DescribeSource("<name>hall</name>")).Walk())
        played.push_back(record->GetBeginTimeStamp());
    // Compares the order, too. The step back has to appear when the table is played, and must not
    // be smoothed out by putting the later sounds behind the earlier ones.
    EXPECT_EQ(played, sent);
}

// The camera's clock was set back. Then the host was killed, which leaves an empty table.
TEST(TableRecorder, SkipsTheGroupThatWasRecordedLastAlsoIfOthersAreLater) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    // The second run is earlier than the first, and the third repeats 20 to 24 from the second.
    // These can be recognized only if the recorder looks for what was recorded last, and not for
    // the latest time. So 0 to 29 are stored once, besides the 25 of the first run.
    for (const auto& [first, end] : {std::pair(100, 125), std::pair(0, 25), std::pair(20, 30)}) {
        NmExamples::CmDatabaseConnection connection(port.Get());
        NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
        for (const SmClipPacket& picture : MakePictures(first, end))
            table.Add({dynamic_cast<ImMediaData*>(MakeItem(picture).get())});
        table.Close();
        // Moves everything into an archive, so the next recorder finds nothing in the table itself
        // and has to read the end from the archives.
        CmStorageConnection(server.GetServer())->CreateLocalArchive("gate", {});
    }
    EXPECT_EQ(Play(server.DescribeSource("<name>gate</name>"), 2).size(), 25u + 30u);
}

TEST(TableRecorder, StoresMotionThatGoesOnAcrossAGap) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    NmExamples::CmDatabaseConnection connection(port.Get());
    NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::Off);
    // All 20 pictures have motion, so the value does not change across the gap of about 40
    // seconds. Still, each side needs its own motion sequence, or the motion would seem to last
    // through the gap.
    for (const int first : {0, 1000})
        for (const SmClipPacket& picture : MakePictures(first, first + 10))
            table.Add({dynamic_cast<ImMediaData*>(MakeItem(picture, SmMotion::Yes).get())});
    table.Close();
    const std::string motion = server.DescribeSource("<name>gate</name>", "column='Motion_Sequence'");
    EXPECT_EQ(CmTestPlayer(motion).Walk().size(), 2u);
}

// After a restart of the host, the first sound can be older than the last picture. It begins no recording of that time.
TEST(TableRecorder, PutsSoundFromBeforeItsStartBehindTheLastPicture) {
    const CmReservedPort port;
    const CmTestServer server(port.Get());
    for (const int first : {0, 25}) {
        NmExamples::CmDatabaseConnection connection(port.Get());
        NmExamples::CmTableRecorder table(connection, server.GetBank(), "gate", NmExamples::SmSigning::On);
        const auto add = [&](CmItem item) { table.Add({dynamic_cast<ImMediaData*>(item.get())}); };
        // In the second run, these are the times of 22, 24 and 25, while the last stored picture
        // is 24. The first two are therefore not later than what the table holds, and have to be
        // moved.
        for (const int sound : {first - 3, first - 1, first}) add(MakeSound(TimeOf(sound)));
        for (const SmClipPacket& picture : MakePictures(first + 1, first + 25)) add(MakeItem(picture));
        table.Close();
    }
    const std::string source = server.DescribeSource("<name>gate</name>");
    // Each run has three sounds and the 24 pictures from first + 1 to first + 24, so 54 packets
    // show that no sound was dropped.
    EXPECT_EQ(Play(source).size(), 2u * (3 + 24));
    ExpectExport(source);
}

}  // namespace
}  // namespace NmToolkit
