// A camera, a viewer and a recorder, built by a host from the descriptions on the toolkits' pages.
#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "Testing/Clips.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/TestAuthority.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Fork/ForksForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

// Returns the page's fork, with the stand-in's address and token in place of the example's.
std::string DescribeCamera(CmStandInImageServer& server, const std::string& host = "http://127.0.0.1") {
    // The token is set on the server and the text keeps its own; only the address is replaced in
    // the description.
    server.SetToken("TOKEN");
    std::string fork = ReadDescriptionFromPage("fork.md", 0);
    const std::string uri = "https://recorder.example.com:7563";
    // If the page no longer had this address, find would return npos and replace would throw, so
    // the test cannot go on with the example's host.
    return fork.replace(fork.find(uri), uri.size(), host + ":" + std::to_string(server.GetPort()));
}

TEST(RecorderHost, RecordsAroundMotionWhileAViewerWatches) {
    // Three seconds at 5 pictures per second make 15 buffered pictures.
    constexpr std::size_t MovingPicture = 37, BufferedPictures = 15;  // The page's buffers have 3 seconds each.
    // The 75 pictures last 15 seconds and form 15 groups, and so 15 records, of 5 pictures each,
    // 200 ms apart.
    const CmClip clip = MakeVideoClip({.pictures = 75, .picturesPerSecond = 5, .groupLength = 5});
    auto records = GroupIntoRecords(clip);
    for (SmServedRecord& record : records) {
        record.motion = "00000";
        record.mask = MakeMaskXml(16, 3);
    }
    // Picture 37 is in record 37 / 5 = 7, at place 37 % 5 = 2 of its motion text, which has one
    // character for each picture.
    records[MovingPicture / 5].motion[MovingPicture % 5] = '1';
    // Only one picture is there before the recorder has started, so it cannot fall behind in its preamble.
    CmStandInImageServer server;
    const std::string id =
        server.AddDevice({.records = {{.time = ClipBeginTime, .packets = {clip[0].bytes}, .mask = records[0].mask}}});
    // The server has picture 0 already, so the first record goes on from picture 1. Its time and
    // the length of its motion text must change with its packets.
    records[0].packets.erase(records[0].packets.begin());
    records[0].time = clip[1].time;
    records[0].motion.pop_back();

    Create<ImDictionaryToolkit>(ReadDescriptionFromPage("dictionary.md", 0));
    Create<ImCompositeToolkit>(ReadDescriptionFromPage("fork.md", 0));
    const std::string pipe = ReadDescriptionFromPage("fork.md", 2);
    // The descriptions started below find these forks by name, so the forks must exist before them
    // and outlive them.
    const CmNamedFork camera("camera", DescribeCamera(server)), recordingPipe("recording", pipe), logPipe("log", pipe);
    Create<ImCompositeToolkit>(ReadDescriptionFromPage("dictionary.md", 1));
    Create<ImSinkToolkit>(ReadDescriptionFromPage("fork.md", 3))->Connect(0);
    Create<ImCompositeToolkit>(ReadDescriptionFromPage("recorder.md", 1));

    // Viewer and branches start ahead of the recorder, so that its first log item and its first
    // recorded pictures are not missed.
    const auto viewer = StartSource(ReadDescriptionFromPage("fork.md", 1));
    const auto recording = StartSource(ReadDescriptionFromPage("recorder.md", 2)), log = logPipe.StartBranch();
    const auto recorder = Create<ImCompositeToolkit>(ReadDescriptionFromPage("recorder.md", 0));
    // Waiting for this item holds back the remaining records until the recorder is connected.
    const auto connected = Read(*log);
    EXPECT_EQ(GetLogField(*connected, "message_id"), "Connected");
    EXPECT_EQ(GetLogField(*connected, "module"), "chrec");
    for (const SmServedRecord& record : records) server.AddRecord(id, record);

    std::vector<std::unique_ptr<ImData>> viewed;
    for (const SmClipPacket& packet : clip) {
        viewed.push_back(Read(*viewer));
        ASSERT_EQ(viewed.back()->GetBeginTimeStamp(), packet.time);
        EXPECT_NE(viewed.back()->GetProperty(PropertyKeys::PrivacyMask), nullptr);
    }

    CmClip recorded;
    std::size_t first = 0;
    // first + recorded.size() is the index of the next picture to come. The loop ends once picture
    // 37 + 15 = 52 is recorded.
    while (first + recorded.size() <= MovingPicture + BufferedPictures) {
        const auto vector = Read(*recording);
        if (recorded.empty()) first = (vector->GetBeginTimeStamp() - ClipBeginTime) / 200;
        for (const ImMediaData* element : dynamic_cast<ImMediaDataVector&>(*vector).GetMediaDataVector()) {
            // Equal addresses show that recorder and viewer share one copy of the picture. The
            // items in viewed stay alive meanwhile, so that their memory cannot be used again for
            // another picture. The index also proves that none is left out.
            ASSERT_EQ(element->GetDataPointer(), viewed.at(first + recorded.size())->GetDataPointer());
            EXPECT_NE(element->GetProperty(PropertyKeys::PrivacyMask), nullptr);
            recorded.push_back(
                {.bytes = {element->GetDataPointer(), element->GetDataPointer() + element->GetDataSize()},
                 .headerLength = element->GetDataSize() - element->GetMediaBodySize()});
        }
    }
    // The recording may begin at pictures 12 to 22: at least 15 before the motion, and at most two
    // groups more.
    EXPECT_LE(first, MovingPicture - BufferedPictures);
    EXPECT_GE(first, MovingPicture - BufferedPictures - 10);
    // Viewer and recorder together cause a single connection to the camera.
    EXPECT_EQ(server.GetRequests("connect").size(), 1u);

    const CmTemporaryFolder folder;
    WriteText(folder / "recorded.h264", JoinPayloads(recorded));
    EXPECT_EQ(RunFfmpeg({"-i", folder / "recorded.h264", "-f", "null", "-"}), "");
    const auto pictures = DecodeWithFfmpeg(clip);
    // The recording must decode on its own to the same pictures as that stretch of the whole clip.
    EXPECT_TRUE(DecodeWithFfmpeg(recorded) ==
                std::vector(pictures.begin() + first, pictures.begin() + first + recorded.size()));
}

// The lambda runs in a child process, which calls std::exit while its recorder is at work, and the
// parent judges the exit code and the error output.
TEST(RecorderHostDeathTest, AProcessMayEndWhileItIsRecording) {
    const auto run = [] {
        // std::exit destroys static objects but not the locals of this lambda. These are
        // constructed before the exit handler below is registered, so they are destroyed after it
        // has run, and the handler can still use the server. They also have to be static because
        // std::atexit takes a function without captures.
        static const CmTemporaryFolder folder;
        static std::optional<CmStandInImageServer> server;
        static std::shared_ptr<ImLiveSourceToolkit> recording;
        const auto dictionary = CreateDictionary();
        for (const char* name : {"recording", "log"}) dictionary->Add(name, ReadDescriptionFromPage("recorder.md", 1));

        // TLS must still work just before the dictionary's exit handler runs, although it is first used after that
        // handler was registered. This one connects as a recorder might at that moment.
        std::atexit([] {
            StartSource(DescribeFork("<get_branch>" + DescribeCamera(*server, "https://localhost") + "</get_branch>"));
        });
        const CmTestAuthority authority;
        WriteText(folder / "authority.pem", authority.GetPEM());
        // OpenSSL reads its trusted certificates from the file named here, so it has to be set
        // before the first TLS connection. The certificate is for "localhost", which is why the
        // camera's address uses that name and not 127.0.0.1.
        setenv("SSL_CERT_FILE", (folder / "authority.pem").c_str(), 1);
        server.emplace(SmStandInOptions{.certificate = authority.Issue({.names = {"localhost"}})});
        std::vector<ServedPacket> packets;
        // These are 9900 packets, each the beginning of its own group, so a record has one packet
        // and needs one motion character. Served in real time they last 99 seconds, far longer
        // than the test needs to reach its exit.
        for (std::int64_t time = 1000; time < 100'000; time += 10) packets.push_back(MakeFakeVideoPacket(time, time));
        auto records = GroupIntoRecords(packets);
        for (SmServedRecord& record : records) record.motion = "1";
        server->AddDevice({.records = records, .pace = SmLivePace::RealTime});

        dictionary->Add("camera", DescribeCamera(*server, "https://localhost"));
        recording = StartSource(ReadDescriptionFromPage("recorder.md", 2));
        dictionary->Add("recorder", ReadDescriptionFromPage("recorder.md", 0));
        // Waits for the first recorded item, so that the exit falls into a running recording.
        Read(*recording);
        std::exit(0);
    };
    // This style starts the test program afresh for the child instead of only forking a process
    // that may have threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The pattern matches empty error output only, so a message printed during the exit fails the
    // test too.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "^$");
}

}  // namespace
