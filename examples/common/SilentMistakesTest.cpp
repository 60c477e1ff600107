// Mistakes that everybody makes once. Each of them must be named, by an exception or by a line of the debug file.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iostream>
#include <thread>

#include "DatabaseRecorder.h"
#include "Host.h"
#include "Testing/ClipTimes.h"
#include "Testing/PacketData.h"
#include "Testing/TemporaryFolder.h"

namespace {

using namespace NmExamples;
using namespace NmToolkit;

// The source behind most of the mistakes. It delivers coded pictures as a live stream, so a stage
// that wants decoded ones needs a decoder in between.
const std::string Camera = Describe("source", "imagefolder",
                                    "<folder>" FRAMES
                                    "</folder><frames_per_second>25</frames_per_second>"
                                    "<frames_to_read_ahead>3</frames_to_read_ahead>");

std::string DescribeChain(const std::string& stage, const std::string& attributes = "",
                          const std::string& source = Camera) {
    // The stage encloses its source, so data flows from the inside outwards. Names and attributes
    // are inserted unchecked, which lets a misspelled one reach the toolkit.
    return Describe("source", "zkr", "<" + stage + " " + attributes + ">" + source + "</" + stage + ">");
}
// The order is camera, decoder, stage. With video_decoder as the stage, a second decoder gets
// pictures that are already decoded.
std::string DescribeDecodedChain(const std::string& stage, const std::string& attributes) {
    return DescribeChain(stage, attributes, "<video_decoder>" + Camera + "</video_decoder>");
}

// What the mistaken hosts do. A host prints the errors that it gets.
using CmHost = std::function<void(const std::string& folder)>;

// For mistakes that show up at the latest when connecting. The description is captured by value
// because the host runs long after this call has returned, and the toolkit is gone again when the
// statement ends.
CmHost Connect(const std::string& description) {
    return [=](const std::string&) { CmToolkit<ImSourceToolkit>(description)->ConnectSimple(Timeout); };
}

// Goes on to the first data, for a mistake that need not show before something flows through the
// chain.
CmHost Receive(const std::string& description) {
    return [=](const std::string&) {
        const CmToolkit<ImLiveSourceToolkit> source(description);
        source->ConnectSimple(Timeout);
        source->StartLiveStream({});
        GetLiveData(source, Timeout);
    };
}

// For mistakes that the construction alone must reveal. The toolkit is not connected and is
// destroyed at once.
CmHost Create(const std::string& description) {
    return [=](const std::string&) { const CmToolkit<> toolkit(description); };
}

// Here the description is right and the order of calls is wrong: StartLiveStream is left out
// between connecting and receiving. The timeout is short because nothing is expected to arrive.
void ReceiveBeforeStarting(const std::string&) {
    const CmToolkit<ImLiveSourceToolkit> source(Camera);
    source->ConnectSimple(Timeout);
    GetLiveData(source, /*timeout=*/1);
}

// The folder is known only when the host runs, so the film goes into the temporary folder of that
// test. The caller's settings choose the mistake: a span from 0 to 1 is in order and leaves the
// live source as the fault, while one from 1 to 0 is itself wrong.
CmHost ExportCamera(const std::string& provider, const std::string& settings) {
    return [=](const std::string& folder) {
        Export(provider, "<file>" + folder + "/film.mkv</file>" + settings + "<track>" + Camera + "</track>");
    };
}

// The recorder runs until the test has seen what it expects.
CmHost Record(const std::string& source, const std::string& rules = "") {
    return [=](const std::string&) {
        // Both objects are static because IsNamedInTime watches the output after the host has
        // returned, and local ones would have stopped recording by then. A second call in the same
        // process would get the recorder of the first, so this relies on each mistake having its
        // own process. The pipe comes first because the recorder's sink refers to it.
        static const CmRegistration pipe("pipe", Describe("source", "zfork", "<pipe/>"));
        static const CmToolkit<> recorder(
            Describe("generic", "chrec",
                     "<source>" + source + "</source><sink>" +
                         Describe("source", "zfork", "<get_sink>" + pipe.Refer() + "</get_sink>") + "</sink>" + rules));
    };
}

// Reads a pipe only when more has arrived than it holds.
void ReadTooLate(const std::string&) {
    const CmRegistration pipe("pipe", Describe("source", "zfork", "<pipe/>"));
    // The camera is not connected to the pipe. The loop below carries its pictures over by hand,
    // so this one thread decides when the pipe is filled and when it is read.
    const CmToolkit<ImLiveSourceToolkit> branch(DescribeBranch(pipe)), camera(Camera);
    const CmToolkit<ImSinkToolkit> sink(Describe("source", "zfork", "<get_sink>" + pipe.Refer() + "</get_sink>"));
    sink->Connect(Timeout);
    // The branch has to be started before the pictures are put in, or it would not be a reader
    // that falls behind.
    for (const auto* source : {&branch, &camera}) {
        (*source)->ConnectSimple(Timeout);
        (*source)->StartLiveStream({});
    }
    // Ten pictures go in while nobody reads the branch. The pointer is valid during PutData
    // because the temporary owner lives to the end of the statement.
    for (int i = 0; i < 10; ++i) sink->PutData(GetLiveData(camera, Timeout).get());
    // The first read of the branch comes after the queue has overflowed. The message must name the
    // setting that would allow more.
    GetLiveData(branch, Timeout);
}

// Decodes one key frame a second, without parameter sets.
void ReceiveUndecodableVideo(const std::string&) {
    const CmRegistration pipe("pipe", Describe("source", "zfork", "<pipe/>"));
    const CmToolkit<ImSinkToolkit> sink(Describe("source", "zfork", "<get_sink>" + pipe.Refer() + "</get_sink>"));
    // The decoder reads the branch of the pipe, so whatever is put into the sink below arrives as
    // its input.
    const CmToolkit<ImLiveSourceToolkit> decoder(DescribeChain("video_decoder", "", DescribeBranch(pipe)));
    sink->Connect(Timeout);
    decoder->ConnectSimple(Timeout);
    decoder->StartLiveStream({});
    const std::uint8_t picture[] = {0, 0, 0, 1, 0x65, 0x88, 0x84, 0x21};
    // Four packets, for the pictures 0, 25, 50 and 75. Each has its own time as both time
    // arguments, so none depends on an earlier one.
    for (int i = 0; i < 100; i += 25) {
        const NmTesting::CmPacketData packet(NmTesting::MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, picture,
                                                                        NmTesting::TimeOf(i), NmTesting::TimeOf(i)));
        sink->PutData(&packet);
        // No picture is expected, so the wait is short and the result is not looked at. It gives
        // the decoder time to work on the packet.
        GetLiveData(decoder, /*timeout=*/10);
    }
}

// The renderer and the audio toolkit tell the host only that a source has failed.
CmHost Watch(const std::string& source, int windowSize = 64) {
    return [=](const std::string&) {
        // It must outlive the host, as the recorder in Record does, because the failure may be
        // reported after DoLive has returned.
        static const CmToolkit<ImRendererToolkit> renderer(
            "<toolkit type='renderer'><provider>vr</provider></toolkit>");
        auto window = std::make_shared<ImRendererToolkit::SmImageRenderingParameters>();
        // A size of 0 is the mistake of the window without a size. The default of 64 keeps the
        // window out of the way of the other mistakes.
        window->windowWidth = window->windowHeight = windowSize;
        renderer->Start();
        // The returned numbers identify the sources in the calls that follow, so adding comes
        // first, then connecting, then playing.
        const std::vector<int> ids = renderer->AddSources({{source, window}});
        renderer->ConnectSources({ids.begin(), ids.end()});
        renderer->DoLive(ids.front(), ImRendererToolkit::UnlimitedFrameRate);
    };
}
CmHost Hear(const std::string& source) {
    return [=](const std::string&) {
        // Static for the same reason as the renderer: the error may come when the host has already
        // returned.
        static const CmToolkit<ImAudioToolkit> audio(Describe("audio", "aud", source));
        audio->Connect();
    };
}

// The bank is FOLDER/bank.
std::string DescribeServer(const std::string& folder, std::uint16_t port, const std::string& bankSettings = "",
                           const std::string& socketSettings = "") {
    // The bank settings are placed beside the path of the bank and the socket settings beside the
    // port, so each must be a complete element of its own. Both are left out by default, which
    // gives a server without mistakes.
    return Describe("source", "qvks",
                    "<database_server><banks><bank><path>" + folder + "/bank</path>" + bankSettings +
                        "</bank></banks><socket_communication><port_number>" + std::to_string(port) + "</port_number>" +
                        socketSettings + "</socket_communication></database_server>");
}

void RecordTwiceIntoOneTable(const std::string& folder) {
    const auto port = FindFreePort();
    const CmToolkit<> server(DescribeServer(folder, port));
    // One connection for each recorder, as if two hosts did not know of each other.
    CmDatabaseConnection connections[] = {CmDatabaseConnection(port), CmDatabaseConnection(port)};
    CmTableRecorder first(connections[0], folder + "/bank", "gate", SmSigning::Off),
        second(connections[1], folder + "/bank", "gate", SmSigning::Off);
    const CmToolkit<ImLiveSourceToolkit> camera(Camera);
    camera->ConnectSimple(Timeout);
    camera->StartLiveStream({});
    // The variables are initialised from left to right, so early holds the older picture.
    const DataPtr early = GetLiveData(camera, Timeout), late = GetLiveData(camera, Timeout);
    // The newer picture is stored first, so the older one from the second recorder lies before the
    // end of the table. In the order of their times the two might go unnoticed. The owners above
    // keep both pictures alive during the calls.
    first.Add({dynamic_cast<ImMediaData*>(late.get())});
    second.Add({dynamic_cast<ImMediaData*>(early.get())});
}

void LogInWithATokenFileThatOthersCanRead(const std::string& folder) {
    const std::string tokens = folder + "/tokens";
    NmTesting::WriteText(tokens, std::string(64, '0'));
    // This is the mistake: the owner may write, but the group and everybody else may read.
    std::filesystem::permissions(tokens, std::filesystem::perms(0644));
    // The variable is set before the server and the connection are made, since both live in this
    // process. It does not reach the other tests, because this is the child of a death test.
    setenv("OSTRAKIT_DATABASE_TOKENS", tokens.c_str(), 1);
    const auto port = FindFreePort();
    const CmToolkit<> server(
        DescribeServer(folder, port, "", "<authentication><token><enable>true</enable></token></authentication>"));
    // The attempt may well fail with an exception. That does not matter, because IsNamedInTime
    // catches it and goes on to look for the expected line.
    CmDatabaseConnection(port, "token");
}

// Starts a server and sends it a database document.
CmHost Configure(const std::string& bankSettings, const std::string& document = "") {
    return [=](const std::string& folder) {
        const auto port = FindFreePort();
        const CmToolkit<> server(DescribeServer(folder, port, bankSettings));
        // Without a document the mistake is in the bank settings, and making the server must be
        // enough to name it.
        if (document.empty()) return;
        CmDatabaseConnection connection(port);
        // The document begins with the rest of the path and closes that element itself. "/bank"
        // therefore addresses the bank of the server, and "/bnak" one that the server does not
        // have.
        connection.ApplyConfiguration("<database><bank><path>" + folder + document + "</bank></database>");
    };
}

struct SmMistake {
    // It becomes the last part of the test's name, so it must be unique and made of letters,
    // digits and underscores.
    const char* name;
    CmHost host;
    const char* line;  // A part of it.
};
// GoogleTest finds this function by the type of its argument. Without it, a failure would show the
// bytes of the structure.
void PrintTo(const SmMistake& mistake, std::ostream* out) { *out << mistake.name; }
class MistakeDeathTest : public testing::TestWithParam<SmMistake> {};

// Returns whether the mistake has been named before the time is up.
bool IsNamedInTime(const SmMistake& mistake) {
    const NmTesting::CmTemporaryFolder folder;
    const std::string output = folder / "output";
    // This must come before the host makes its first toolkit, because the choice of the file can't
    // be changed afterwards.
    setenv("OSTRAKIT_DEBUG", output.c_str(), 1);
    std::string caught;
    try {
        mistake.host(folder.GetPath());
    } catch (const ImToolkitError& error) {
        // The text counts as much as the debug file: the loop searches both joined together, so it
        // does not matter which of them names the mistake.
        caught = error.GetDescription();
    } catch (const std::runtime_error&) {  // An example has only seen that there is no result.
    }
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    // The file is read anew in each round because threads of a running recorder or renderer can
    // still add to it. The search comes before the look at the clock, so it is made at least once.
    while ((NmTesting::ReadText(output) + caught).find(mistake.line) == std::string::npos) {
        if (std::chrono::steady_clock::now() > end) {
            std::cerr << "This does not name it: " << NmTesting::ReadText(output) << caught << std::endl;
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

TEST_P(MistakeDeathTest, IsNamed) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // The debug file is chosen once in a process.
    // _Exit runs no destructors of static objects, so a recorder or renderer that is still at work
    // is not taken down. The exit code is the whole result, and the reason for a failure goes to
    // the error stream.
    EXPECT_EXIT(std::_Exit(IsNamedInTime(GetParam()) ? 0 : 1), testing::ExitedWithCode(0), "");
}
// To add a mistake, give its name, the host that makes it and a part of the message. The
// misspelled words in the descriptions are the mistakes themselves and must stay, and where the
// expected text quotes one, both must be spelled alike. The expected part should be so specific
// that no unrelated line of the debug file contains it, since one match is enough to pass.
INSTANTIATE_TEST_SUITE_P(
    , MistakeDeathTest,
    testing::Values(
        SmMistake{"Stage", Connect(DescribeChain("vidoe_decoder")), "vidoe_decoder"},
        SmMistake{"TwoDecoders", Receive(DescribeDecodedChain("video_decoder", "")), "needs coded video"},
        SmMistake{"SettingOfAStage", Connect(DescribeDecodedChain("image_resize", "widht='320'")),
                  "Setting without effect: /toolkit/config/image_resize/@widht"},
        SmMistake{"ValueOfAStage", Connect(DescribeDecodedChain("image_resize", "width='wide'")),
                  "Unknown value 'wide' of the setting image_resize/@width"},
        SmMistake{"WordOfAStage", Connect(DescribeChain("stream_motion_detection", "detection_scope='all_pictures'")),
                  "Unknown value 'all_pictures'"},
        SmMistake{"MotionLevelInPercent", Connect(DescribeChain("stream_motion_detection", "on_level='5'")), "'5'"},
        SmMistake{"MountOfACamera", Connect(DescribeDecodedChain("ptz_immer_vision", "camera_position='floor'")),
                  "Unknown value 'floor'"},
        SmMistake{"SettingOfANestedToolkit",
                  Connect(DescribeChain("video_decoder", "",
                                        Describe("source", "imagefolder",
                                                 "<folder>" FRAMES "</folder><frames_per_second>25</frames_per_second>"
                                                 "<frames_to_read_ahead>3</frames_to_read_ahead><repeat/>"))),
                  "Setting without effect: /toolkit/config/repeat of the toolkit 'imagefolder'"},
        SmMistake{"Mask", Connect(DescribeDecodedChain("apply_privacy_mask", "msak='1x1;1'")), "'msak'"},
        SmMistake{"SwitchOfAMask", Connect(DescribeDecodedChain("apply_privacy_mask", "enable='yes'")), "'enable'"},
        SmMistake{"TimeZone", Connect(DescribeDecodedChain("time_stamp_overlay", "time_zone='Mars/North'")),
                  "Mars/North"},
        SmMistake{"SizeOfADewarpedPicture", Connect(DescribeDecodedChain("ptz_immer_vision", "width='0'")), "width"},
        SmMistake{"Column", Connect(Describe("source", "qvks", "<table column='Motion'><name>gate</name></table>")),
                  "Unknown value 'Motion'"},
        SmMistake{"SettingAfterWhichAServerCanStillBeReached",
                  Create(Describe("source", "is",
                                  "<server_uri>http://127.0.0.1</server_uri><device_id>1</device_id><authorization "
                                  "method='token'><token update_key='token'>TOKEN</token></authorization>"
                                  "<sendinitialimage>maybe</sendinitialimage>")),
                  "'maybe'"},
        SmMistake{"Server", Create(Describe("source", "qvks", "<databsae_server/>")), "<database_server>"},
        SmMistake{"Reference", Create(Describe("generic", "qtd", "<lookup nmae='gate'/>")), "'name'"},
        SmMistake{"LiveStreamIsNotStarted", ReceiveBeforeStarting, "StartLiveStream"},
        SmMistake{"FilmOfALiveSource", ExportCamera("mkv", DescribeSpan(0, 1)), "has no recordings"},
        SmMistake{"FilmThatEndsBeforeItBegins", ExportCamera("mkv", DescribeSpan(1, 0)), "ends before it begins"},
        SmMistake{"Table", Connect(Describe("source", "qvks", "<table><name>gaet</name></table>")), "'gaet'"},
        SmMistake{"RecordedStage", Record(DescribeChain("vidoe_decoder")), "vidoe_decoder"},
        SmMistake{"RecordedCameraIsUnreachable",
                  Record(Describe("source", "is",
                                  "<server_uri>http://127.0.0.1:1</server_uri><device_id>"
                                  "00112233-4455-6677-8899-aabbccddeeff</device_id><authorization method='token'>"
                                  "<token update_key='token'>TOKEN</token></authorization>")),
                  "Channel recorder: The source has failed"},
        SmMistake{"RecordedPicturesAreDecoded", Record(DescribeChain("video_decoder")),
                  "Channel recorder: What the source delivers cannot be recorded"},
        SmMistake{"PipeIsReadTooLate", ReadTooLate, "<max_queue_length>"},
        SmMistake{"WatchedStage", Watch(DescribeChain("vidoe_decoder")), "Renderer, source 1: "},
        SmMistake{"WindowWithoutASize", Watch(Camera, 0), "has no size"},
        SmMistake{"VideoWithoutParameterSets", ReceiveUndecodableVideo, "cannot be decoded"},
        SmMistake{"TokenFileForEverybody", LogInWithATokenFileThatOthersCanRead, "is ignored"},
        SmMistake{"WatchedPicturesAreDecoded", Watch(DescribeChain("video_decoder")), "must deliver coded video"},
        SmMistake{"HeardStage", Hear(DescribeChain("audoi_decoder")), "audoi_decoder"},
        SmMistake{"RecordingOnMotionWithoutDetection",
                  Record(Camera, "<conditional_recording><on_has_motion/></conditional_recording>"), "Has_Motion"},
        SmMistake{"TwoRecordersForOneTable", RecordTwiceIntoOneTable, "Ignoring record!"},
        SmMistake{"LimitInTheServersDocument", Configure("<max_minutes>60</max_minutes>"), "'banks/bank/max_minutes'"},
        SmMistake{"LimitWithoutSplit", Configure("", "/bank</path><max_minutes>60</max_minutes>"), "'table_split'"},
        SmMistake{"PathOfABank", Configure("", "/bnak</path><max_minutes>60</max_minutes>"), "/bnak'"}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
