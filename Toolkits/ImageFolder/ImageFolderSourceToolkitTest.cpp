/*
 * Plays real files from a temporary folder through the toolkit's public methods and checks which
 * frames, errors and times come out. The fixture writes the files, builds the description and
 * fetches frames. A stream test connects, starts and then calls Next, while the errors of Connect
 * are gathered by WhyNot. Expected times are lower bounds or differences between time stamps, so
 * they hold on a slow machine too.
 */
#include "Toolkits/ImageFolder/ImageFolderSourceToolkit.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <thread>

#include "Testing/TemporaryFolder.h"
#include "Testing/Threads.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using namespace NmToolkit;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

class CmFolderSource : public testing::Test {
protected:
    void Write(const std::string& name, const std::string& content) { NmTesting::WriteText(mFolder / name, content); }
    // By default a frame is due every 1000 / 1000 = 1 ms, and up to three are read ahead.
    std::string Describe(const std::string& rate = "1000", const std::string& ahead = "3") const {
        return "<toolkit type=\"source\"><provider>imagefolder</provider><config><folder>" + mFolder.GetPath() +
               "</folder><frames_per_second>" + rate + "</frames_per_second><frames_to_read_ahead>" + ahead +
               "</frames_to_read_ahead></config></toolkit>";
    }
    // Returns the description of the error that Connect throws, or an empty string.
    static std::string WhyNot(const std::string& description) {
        CmImageFolderSourceToolkit toolkit(description);
        try {
            toolkit.ConnectSimple(0);
        } catch (const CmNotConnectedError<ImNotConnectedError::ConnectFailed>& error) {
            return error.GetDescription();
        }
        return "";
    }
    static std::unique_ptr<ImData> Next(CmImageFolderSourceToolkit& toolkit, std::int64_t timeout = 10000) {
        ImData* data = nullptr;
        const std::uint32_t status = toolkit.GetLiveData(data, timeout);
        EXPECT_EQ(status, data != nullptr ? StatusSuccess : StatusNone);
        return std::unique_ptr<ImData>(data);
    }
    static std::string BodyOf(const ImData& data) {
        const auto& media = dynamic_cast<const ImMediaData&>(data);
        return std::string(media.GetMediaBodyPointer(), media.GetMediaBodyPointer() + media.GetMediaBodySize());
    }

    const NmTesting::CmTemporaryFolder mFolder;
};

}  // namespace

// Seven frames from five pictures show the start of the second round. Names go by bytes, so
// capitals come first and frame10 comes before frame2. The folder sub.jpg and the file a.jpeg must
// leave no trace.
TEST_F(CmFolderSource, PlaysInTheOrderOfNamesAgainAndAgain) {
    for (const char* name : {"b.jpg", "a.jpg", "B2.JPG", "frame10.jpg", "frame2.jpg"}) Write(name, name);
    Write("a.jpeg", "ignored beside a.jpg");
    fs::create_directory(mFolder / "sub.jpg");
    CmImageFolderSourceToolkit toolkit(Describe("100"));
    toolkit.ConnectSimple(0);
    const auto start = std::chrono::steady_clock::now();
    toolkit.StartLiveStream({});
    std::vector<std::string> bodies;
    std::int64_t first = 0;
    for (int i = 0; i < 7; ++i) {
        const auto data = Next(toolkit);
        if (i == 0) first = data->GetBeginTimeStamp();
        // At 100 frames per second the stamps are 10 ms apart, also where the list starts again at
        // i = 5.
        EXPECT_EQ(data->GetBeginTimeStamp(), first + i * 10);
        bodies.push_back(BodyOf(*data));
    }
    // The seventh frame is due 6 * 10 = 60 ms after the start. An upper limit would depend on the
    // speed of the machine.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(60));
    EXPECT_THAT(bodies, ElementsAre("B2.JPG", "a.jpg", "b.jpg", "frame10.jpg", "frame2.jpg", "B2.JPG", "a.jpg"));
}

TEST_F(CmFolderSource, PlaysTheDescriptionOnItsPage) {
    Write("a.jpg", "a");
    std::string description = NmTesting::ReadDescriptionFromPage("image-folder.md");
    description.replace(description.find(">frames<") + 1, std::strlen("frames"), mFolder.GetPath());
    CmImageFolderSourceToolkit toolkit(description);
    toolkit.ConnectSimple(0);
    toolkit.StartLiveStream({});
    EXPECT_EQ(BodyOf(*Next(toolkit, -1)), "a");
}

TEST_F(CmFolderSource, MetadataCarriesTheTimeOfItsFrame) {
    Write("a.jpg", "a");
    // The prefix tt shows that the element is found by its namespace, not by its written name.
    Write("a.xml",
          "<tt:MetadataStream xmlns:tt=\"http://www.onvif.org/ver10/schema\"><tt:VideoAnalytics>"
          "<tt:Frame UtcTime=\"2001-01-01T00:00:00Z\"/></tt:VideoAnalytics></tt:MetadataStream>");
    CmImageFolderSourceToolkit toolkit(Describe("1"));
    toolkit.ConnectSimple(0);
    toolkit.StartLiveStream({});
    const auto data = Next(toolkit);
    const auto* metadata = dynamic_cast<const ImStringProperty*>(data->GetProperty("Metadata"));
    ASSERT_NE(metadata, nullptr);
    const std::string time = NmTimeStamp::CmTimeStamp(data->GetBeginTimeStamp()).GetAsRFC3339String(true);
    EXPECT_THAT(metadata->GetValue(), HasSubstr("UtcTime=\"" + time + "\""));
}

TEST_F(CmFolderSource, IgnoresAPipeInPlaceOfMetadata) {
    Write("a.jpg", "a");
    // Opening a pipe for reading waits for a writer, which never comes here, so the test would
    // hang if the thread opened it.
    ASSERT_EQ(::mkfifo((mFolder / "a.xml").c_str(), 0600), 0);
    CmImageFolderSourceToolkit toolkit(Describe());
    toolkit.ConnectSimple(0);
    toolkit.StartLiveStream({});
    const auto data = Next(toolkit);
    ASSERT_NE(data, nullptr);
    EXPECT_EQ(data->GetProperty("Metadata"), nullptr);
}

TEST_F(CmFolderSource, ErrorsTellWhyItCannotConnect) {
    Write("a.jpg", "a");
    EXPECT_EQ(WhyNot(Describe()), "");
    EXPECT_THAT(WhyNot("<toolkit/>"), HasSubstr("Configuration XML did not contain a <folder> node!"));
    EXPECT_THAT(WhyNot("<toolkit>"), HasSubstr("Unable to connect to toolkit!"));
    EXPECT_THAT(WhyNot(Describe("25fps")), HasSubstr("Unable to connect to toolkit!"));
    EXPECT_THAT(WhyNot(Describe("0")), HasSubstr("frames_per_second' has invalid value '0'"));
    EXPECT_THAT(WhyNot(Describe("25", "0")), HasSubstr("frames_to_read_ahead' has invalid value '0'"));
    // Must come after the successful connect, which it would prevent, because each name in the
    // folder needs a picture.
    Write("readme.txt", "");
    EXPECT_THAT(WhyNot(Describe()), HasSubstr("The frame 'readme' has no jpg associated with it."));
    fs::remove_all(mFolder.GetPath());
    EXPECT_THAT(WhyNot(Describe()), HasSubstr("Unable to connect to toolkit!"));
}

TEST_F(CmFolderSource, ADeletedFileEndsTheStreamUntilTheNextStart) {
    Write("a.jpg", "a");
    CmImageFolderSourceToolkit toolkit(Describe("1000", "1"));
    toolkit.ConnectSimple(0);
    // Connect has already listed a.jpg, so the failure happens in the background thread and not in
    // Connect.
    fs::rename(mFolder / "a.jpg", mFolder / "hidden");
    toolkit.StartLiveStream({});
    // The second round shows that the error stays after it was thrown once.
    for (int i = 0; i < 2; ++i) {
        try {
            Next(toolkit, -1);
            FAIL();
        } catch (const CmStreamError<ImStreamError::Read>& error) {
            // The details name both places, first the caller's and then the thread's, which
            // ReadAhead gets as its location.
            EXPECT_THAT(error.GetDetails(), testing::ContainsRegex("::GetLiveData .*::ReadAheadThreadFunction "));
            EXPECT_THAT(error.GetDetails(), HasSubstr("Error finding file '" + mFolder / "a.jpg" + "'"));
        }
    }
    fs::rename(mFolder / "hidden", mFolder / "a.jpg");
    // Starting clears the error. No new Connect is needed, as the frame list still holds a.jpg.
    toolkit.StartLiveStream({});
    EXPECT_NE(Next(toolkit), nullptr);
}

TEST_F(CmFolderSource, TheErrorNamesAnEmptyFile) {
    // Connect does not look at sizes, so the empty file is noticed only when it is loaded.
    Write("a.jpg", "");
    CmImageFolderSourceToolkit toolkit(Describe());
    toolkit.ConnectSimple(0);
    toolkit.StartLiveStream({});
    try {
        Next(toolkit, -1);
        FAIL();
    } catch (const CmStreamError<ImStreamError::Read>& error) {
        EXPECT_THAT(error.GetDetails(), HasSubstr(mFolder / "a.jpg"));
        EXPECT_THAT(error.GetDetails(), HasSubstr("Error pre-allocating data of video stream data packet!"));
    }
}

TEST_F(CmFolderSource, StopAndBreakEndAWaitWithoutLimit) {
    CmImageFolderSourceToolkit toolkit(
        Describe());  // The folder has no pictures, so only a stop or a break ends a wait.
    toolkit.ConnectSimple(0);
    // INT64_MIN must act like -1, to which GetLiveData raises it.
    for (const std::int64_t timeout : {std::int64_t{-1}, INT64_MIN}) {
        toolkit.StartLiveStream({});
        NmTesting::CmWaitingThread waiter([&] { EXPECT_EQ(Next(toolkit, timeout), nullptr); });
        waiter.AwaitSleep();
        EXPECT_FALSE(waiter.IsDone());
        // A stop ends only a wait that has begun, and the thread may have slept before that. So stop repeatedly.
        for (; !waiter.IsDone(); std::this_thread::yield()) toolkit.StopLiveStream();
    }
    toolkit.StartLiveStream({});
    NmTesting::CmWaitingThread waiter(
        [&] { EXPECT_THROW(Next(toolkit, INT64_MAX), CmBreakError<ImBreakError::Requested>); });
    waiter.AwaitSleep();
    // One call is enough, unlike a stop: the break stays set until a GetLiveData call takes it.
    toolkit.Break();
    waiter.Join();
    toolkit.Disconnect();
    EXPECT_THROW(toolkit.StartLiveStream({}), CmNotConnectedError<ImNotConnectedError::NotConnected>);
}

TEST_F(CmFolderSource, ABreakLosesNoFrame) {
    Write("a.jpg", "a");
    Write("b.jpg", "b");
    CmImageFolderSourceToolkit toolkit(Describe("10"));
    toolkit.ConnectSimple(0);
    toolkit.StartLiveStream({});
    EXPECT_EQ(BodyOf(*Next(toolkit)), "a");
    toolkit.Break();
    // The break waits for this call, which throws before it takes a frame, so b is still delivered
    // next.
    EXPECT_THROW(Next(toolkit), CmBreakError<ImBreakError::Requested>);
    EXPECT_EQ(BodyOf(*Next(toolkit)), "b");
    toolkit.Disconnect();  // Frames that were read ahead are dropped.
    EXPECT_EQ(Next(toolkit, 0), nullptr);
}

TEST_F(CmFolderSource, CanBeRestartedWhileAThreadWaitsForAFrame) {
    for (const char* name : {"a.jpg", "b.jpg"}) Write(name, name);
    CmImageFolderSourceToolkit toolkit(Describe("1000"));
    toolkit.ConnectSimple(0);
    std::atomic<int> frames{0};
    // Declared after the toolkit, so it is stopped and joined before the toolkit is destroyed.
    const std::jthread host([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) frames += Next(toolkit, 1) != nullptr;
    });
    for (int i = 0; i < 50; ++i) {
        toolkit.StartLiveStream({});
        // Waits for two, because the first may still be a frame that the host thread took before
        // the restart but had not counted.
        for (const int before = frames; frames < before + 2;) std::this_thread::yield();
    }
    toolkit.Disconnect();
}

TEST_F(CmFolderSource, CanBeDestroyedWhileItPlays) {
    Write("a.jpg", "a");
    // The interval is 1000 / 100000 = 0 ms, so the thread loads as fast as frames are taken.
    CmImageFolderSourceToolkit playing(Describe("100000", "1"));
    playing.ConnectSimple(0);
    playing.StartLiveStream({});
    Next(playing);
    playing.StartLiveStream({});
    Next(playing);
    // The thread may now fail or wait while the destructor runs, and the destructor must cope with
    // both.
    fs::remove(mFolder / "a.jpg");
    CmImageFolderSourceToolkit empty(Describe());
    empty.ConnectSimple(0);
    // With no pictures the thread only waits for the stop, and the destructor must wake it.
    empty.StartLiveStream({});
    EXPECT_EQ(Next(empty, 1), nullptr);
}
