/*
 * Runs whole exports against a scripted camera and looks at the files, the status and the calls
 * that the camera received. Each test fills the camera, lets Create build a fresh toolkit for a
 * span, and runs it, either directly or on another thread if the test has to step in. Times in
 * spans are relative to the beginning of the clips, whose pictures are 40 ms apart, so most
 * expected counts follow from the span. Faults, hanging calls and stops are tied to the number of
 * a camera call or file operation, which makes them hit the same place in each run.
 */
#include <gtest/gtest.h>

#include <future>
#include <set>

#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/StillImages/CodecHelper.h"
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"
#include "Toolkits/Export/StillImages/ToolkitPrefetchThread.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Processing/Testing/TestChain.h"

namespace {

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;
namespace fs = std::filesystem;

// Made once and shared by the tests, which must therefore copy it before changing a picture. The
// 40 pictures lie at 0, 40 and so on up to 1560.
const CmClip& GetJPEGClip() {
    static const CmClip clip = MakeVideoClip({.codec = SmVideoCodec::JPEG, .width = 64, .height = 48, .pictures = 40});
    return clip;
}

// The plain white lets a black mask show in any pixel. The 15 pictures lie at 0 to 560.
const CmClip& GetWhiteClip() {
    static const CmClip clip = MakeVideoClip({.width = 64, .height = 48, .pictures = 15, .source = "color=c=white"});
    return clip;
}

class StillImages : public testing::Test {
protected:
    // Replaces the toolkit of the previous call, and with it the stop state and the updates. An
    // export that was started on another thread must have ended by then.
    ImExportToolkit& Create(std::int64_t begin, std::int64_t end, const std::string& codec = "JPEG") {
        toolkit.emplace(DescribeExport("qvsi", "<codec_name>" + codec + "</codec_name><directory>" + directory +
                                                   "</directory><time_zone>UTC</time_zone>" + DescribeSpan(begin, end) +
                                                   DescribeTrack(camera.GetDescription())));
        return *toolkit;
    }
    std::vector<std::string> ListFiles() const {
        // The set sorts the paths, since a directory is listed in no particular order. Names begin
        // with the time, so the files come out in the order of their pictures.
        std::set<std::string> paths;
        if (fs::exists(directory))
            for (const auto& entry : fs::directory_iterator(directory)) paths.insert(entry.path());
        return {paths.begin(), paths.end()};
    }
    // Returns the pixels of all files with that extension, in the order of their names.
    std::string Decode(const std::string& extension, const std::string& format) const {
        RunFfmpeg({"-pattern_type", "glob", "-i", directory + "/*" + extension, "-pix_fmt", format, "-f", "rawvideo",
                   "-y", folder / "raw"});
        return ReadText(folder / "raw");
    }
    // Leaves the test's thread free to stop the export or wait for camera calls.
    std::future<std::uint32_t> StartExport() {
        return std::async(std::launch::async, [this] { return RunExport(*toolkit); });
    }

    // The order of these members counts. The directory is built from the folder, and the toolkit
    // is destroyed first, while the camera that it reads still exists. Neither level of
    // "new/pictures" exists yet, so an export has to create both.
    const CmTemporaryFolder folder;
    const std::string directory = folder / "new/pictures";
    CmSourceScript camera;
    std::optional<CmQVStillImageExportToolkit> toolkit;
};

TEST(ImageFileName, ShowsTheLocalTimeAndItsOffset) {
    // Minutes appear in the offset only where it is not a whole hour. The last two cases lie an
    // hour apart, before and after the clocks go back, and both read 02:30; the offset alone keeps
    // their names apart.
    constexpr std::int64_t march = 1'614'834'367'089, endOfSummerTime = 1'635'642'000'000;
    const std::tuple<std::int64_t, const char*, const char*> cases[] = {
        {march, "UTC", "20210304050607089_UTC+00.jpg"},
        {march, "Romance Standard Time", "20210304060607089_UTC+01.jpg"},
        {march, "America/St_Johns", "20210304013607089_UTC-0330.jpg"},
        {march, "Asia/Kathmandu", "20210304105107089_UTC+0545.jpg"},
        {endOfSummerTime - 1'800'000, "Europe/Copenhagen", "20211031023000000_UTC+02.jpg"},
        {endOfSummerTime + 1'800'000, "Europe/Copenhagen", "20211031023000000_UTC+01.jpg"}};
    for (const auto& [time, zone, name] : cases) EXPECT_EQ(MakeImageFileName(time, zone, ".jpg"), name);
}

TEST_F(StillImages, CopiesJPEGPicturesOfTheSpan) {
    camera.AddRecords(GetJPEGClip());
    // Both ends of the span belong to it: 40 to 1200 in steps of 40 makes 30 pictures. The name of
    // the codec is in lower case here to show that case does not matter.
    ASSERT_EQ(RunExport(Create(40, 1200, "jpeg")), StatusSuccess);
    const auto files = ListFiles();
    ASSERT_EQ(files.size(), 30u);
    EXPECT_EQ(files[0], directory + "/20231114221320040_UTC+00.jpg");
    // File 0 holds picture 1, because the span begins after the picture at 0. Equal bytes prove
    // that nothing was encoded again.
    for (std::size_t i = 0; i < files.size(); ++i)
        EXPECT_TRUE(ReadText(files[i]) == JoinPayloads({GetJPEGClip()[i + 1]}));
    EXPECT_EQ(toolkit->GetProgress(nullptr), 100u);
    EXPECT_EQ(camera.CountToolkits(), 0);
    EXPECT_LE(camera.CountCalls(SmCall::GetData), 42) << "each record is read once";
    // A span of a single instant still contains the picture at that time, which joins the 30 files
    // that exist already.
    EXPECT_EQ(RunExport(Create(0, 0)), StatusSuccess);
    EXPECT_EQ(ListFiles().size(), 31u);
}

TEST_F(StillImages, WritesEachPictureOfARecord) {
    // Puts ten pictures into each record, so the span from 200 begins in the middle of the first
    // one.
    camera.AddRecords(GetJPEGClip(), 10);
    for (const char* codec : {"JPEG", "bitmap"}) ASSERT_EQ(RunExport(Create(200, 1000, codec)), StatusSuccess);
    const auto files = ListFiles();
    // Pictures 5 to 25 make 21 files for each format. Both formats share the time in the name and
    // ".bmp" sorts before ".jpg", so file 1 is the JPEG file of picture 5.
    ASSERT_EQ(files.size(), 2 * 21u);
    EXPECT_TRUE(ReadText(files[1]) == JoinPayloads({GetJPEGClip()[5]}));
}

TEST_F(StillImages, WritesTheRightColors) {
    const auto expectOrange = [&](const std::string& extension, std::size_t pixelCount) {
        const std::string pixels = Decode(extension, "rgb24");
        ASSERT_EQ(pixels.size(), 3 * pixelCount);
        // Three clearly different values, so that exchanged color channels would be noticed. The
        // tolerance of 6 allows for the losses of coding.
        constexpr int orange[] = {0xE0, 0x80, 0x20};
        for (std::size_t i = 0; i < pixels.size(); ++i)
            ASSERT_NEAR(static_cast<std::uint8_t>(pixels[i]), orange[i % 3], 6) << i;
    };
    camera.AddRecords(MakeVideoClip({.width = 64, .height = 48, .pictures = 2, .source = "color=c=0xE08020"}));
    // The odd width tests the padding of rows: at three bytes a pixel, 33 pixels take 99 bytes,
    // which a bitmap file fills up to 100.
    camera.AddRecords(MakeVideoClip({.codec = SmVideoCodec::JPEG,
                                     .pictures = 1,
                                     .beginTime = ClipBeginTime + 1000,
                                     .source = "color=c=0xE08020",
                                     .filters = "scale=33:24"}));
    ASSERT_EQ(RunExport(Create(0, 500)), StatusSuccess);
    expectOrange(".jpg", 2 * 64 * 48);

    std::uint64_t estimate = 0;
    ASSERT_EQ(Create(1000, 2000, "Bitmap").Estimate(estimate), StatusSuccess);
    ASSERT_EQ(RunExport(*toolkit), StatusSuccess);
    expectOrange(".bmp", 33 * 24);
    // The single picture lies in the part that is sampled, and the span is shorter than a sample,
    // so the estimate must match the file exactly.
    EXPECT_EQ(estimate, fs::file_size(ListFiles().back()));
}

TEST_F(StillImages, ShowPicturesUpright) {
    for (const CmClip& clip : MakeClipsToBeTurned(SmVideoCodec::JPEG)) {
        camera.AddRecords(clip);
        for (const auto& [codec, extension] : {std::pair{"JPEG", ".jpg"}, {"bitmap", ".bmp"}}) {
            ASSERT_EQ(RunExport(Create(0, 999, codec)), StatusSuccess);
            EXPECT_EQ(FindDarkParts(Decode(extension, "gray")), "top left ");
        }
        // Empties the camera, or the next clip would be mixed with this one.
        for (const SmClipPacket& packet : clip) camera.RemoveRecord(packet.time);
    }
}

TEST_F(StillImages, DrawsMasksAndStopsAtAForbiddenPicture) {
    camera.AddRecords(GetWhiteClip());
    // The mask covers the top left quarter from picture 3 until it is cleared at picture 10.
    // Exporting is forbidden from picture 12 on, at 480.
    camera.SetMask(TimeOf(3), 1, PrivacyMaskFromString("2x2;10;00"));
    camera.ClearMask(TimeOf(10));
    camera.SetProperty(TimeOf(12), PropertyKeys::ExportDisallowed, CmBooleanProperty(true));
    for (const auto& [codec, extension] : {std::pair{"JPEG", ".jpg"}, {"bitmap", ".bmp"}}) {
        // The span ends at 440 with picture 11, so the ban right behind it must not matter.
        EXPECT_EQ(RunExport(Create(0, 440, codec)), StatusSuccess);
        Create(0, 1000, codec);
        // The longer span runs into the ban. The twelve files before it stay, which the number of
        // pixels below confirms.
        EXPECT_EQ(CodeOf<ImAuthorizationError>([&] { RunExport(*toolkit); }), ImAuthorizationError::ExportNotAllowed);
        EXPECT_EQ(toolkit->GetProgress(nullptr), 100u);
        const std::string pixels = Decode(extension, "gray");
        ASSERT_EQ(pixels.size(), 12u * 64 * 48);
        // Looks at the pixel in column 10 and row 10 of each picture, which lies under the mask.
        // It must be dark for pictures 3 to 9 and bright for the others.
        for (int i = 0; i < 12; ++i)
            EXPECT_EQ(static_cast<std::uint8_t>(pixels[(i * 48 + 10) * 64 + 10]) < 50, i >= 3 && i < 10) << i;
    }
}

TEST_F(StillImages, StepsOverADamagedGroup) {
    CmClip clip = GetWhiteClip();
    // Replaces pictures 5 to 9 by bytes that do not decode. The ten others must arrive in both
    // formats, which makes 20 files.
    for (int i = 5; i < 10; ++i)
        clip[i] = MakeVideoPacket(SmVideoCodec::H264, std::vector<std::uint8_t>(50, 0x55), TimeOf(i), TimeOf(5));
    camera.AddRecords(clip);
    for (const char* codec : {"JPEG", "bitmap"}) EXPECT_EQ(RunExport(Create(0, 1000, codec)), StatusSuccess);
    EXPECT_EQ(ListFiles().size(), 20u);
}

TEST_F(StillImages, SearchesForPicturesOnlyInTheSpanAndUntilAStop) {
    camera.AddRecords(GetWhiteClip());
    // The damaged pictures follow the good ones and reach far beyond the first span, so a search
    // that ignored its end would go on through them.
    camera.AddRecords(MakeDamagedPictures(600, 1000));
    for (const char* codec : {"JPEG", "bitmap"}) {
        const int before = camera.CountCalls(SmCall::GetData);
        EXPECT_EQ(RunExport(Create(0, 1000, codec)), StatusSuccess);
        EXPECT_LT(camera.CountCalls(SmCall::GetData), before + 3000);
    }
    // Calls are counted over the whole life of the camera, hence the addition to the present
    // number.
    const int stopAt = camera.CountCalls(SmCall::GetData) + 100;
    camera.OnCall([&](SmCall call) {
        if (call != SmCall::GetData || camera.CountCalls(call) != stopAt) return;
        toolkit->Stop(true);
        // The read does not return until the camera receives another Break, so the test also
        // proves that a stop interrupts a source that is busy.
        camera.AwaitCalls(SmCall::Break, camera.CountCalls(SmCall::Break) + 1);
    });
    // The status is StatusEnded and not StatusNone, because the good pictures at the beginning
    // were written before the stop.
    EXPECT_EQ(RunExport(Create(0, 99'000)), StatusEnded);
    EXPECT_LT(camera.CountCalls(SmCall::GetData), stopAt + 200);
}

TEST_F(StillImages, CreatesNothingWithoutDataInTheSpan) {
    camera.AddRecords(GetJPEGClip());
    // One span lies before the recording and one behind it.
    for (const std::int64_t begin : {-2000, 5000}) {
        // Starts at 1 to show that the estimate sets it to 0.
        std::uint64_t size = 1;
        EXPECT_EQ(Create(begin, begin + 1000).Estimate(size), StatusNone);
        EXPECT_EQ(size, 0u);
        EXPECT_EQ(RunExport(*toolkit), StatusNone);
    }
    // Not even the directory may be created when there is nothing to write.
    EXPECT_TRUE(fs::is_empty(folder.GetPath()));
}

TEST_F(StillImages, EstimatesFromTheTimeThatItSampled) {
    const auto picture = GetJPEGClip()[0].GetPayload();
    for (std::int64_t time = ClipBeginTime; time < ClipBeginTime + 100'000; time += 1000)
        camera.AddRecord({MakeVideoPacket(SmVideoCodec::JPEG, picture, time, time)});
    // With one picture a second, the estimate should equal the seconds. For 4 the whole span is
    // measured; for 64 it is 10, 10 and 4 seconds; for 90 it is 30 seconds, multiplied by 3.
    for (const std::int64_t seconds : {4, 64, 90}) {
        std::uint64_t size = 0;
        ASSERT_EQ(Create(0, seconds * 1000).Estimate(size), StatusSuccess);
        EXPECT_NEAR(size, seconds * picture.size(), 1);
    }
    EXPECT_TRUE(fs::is_empty(folder.GetPath()));
}

TEST_F(StillImages, EstimatesADayWithFewPicturesAtOnce) {
    constexpr std::int64_t hour = 3'600'000;
    const auto picture = GetJPEGClip()[0].GetPayload();
    // The three pictures lie at 0, 8 and 16 hours, each at the beginning of a window and thus
    // inside a sample. That is why the estimate comes out three times too high.
    for (std::int64_t time = ClipBeginTime; time < ClipBeginTime + 24 * hour; time += 8 * hour)
        camera.AddRecord({MakeVideoPacket(SmVideoCodec::JPEG, picture, time, time)});
    std::uint64_t size = 0;
    ASSERT_EQ(Create(0, 24 * hour).Estimate(size), StatusSuccess);
    EXPECT_NEAR(size, 3 * 3 * picture.size(), 3) << "as a third of the span is measured";
    // A day has 2880 windows, so this fails if each of them opens its own source.
    EXPECT_LT(camera.CountCalls(SmCall::Connect), 10);
}

TEST_F(StillImages, NameTheCodecThatCannotBeDecoded) {
    camera.AddRecords(MakeVideoClip({.codec = SmVideoCodec::MPEG2}));
    camera.AddRecords(MakeDamagedPictures(5000, 5));
    for (const char* format : {"JPEG", "bitmap"}) {
        // An export without files must say why: a codec without a decoder, damaged data of a known
        // codec, or, in the last span, no video at all.
        EXPECT_EQ(CodeOf<ImNotSupportedError>([&] { RunExport(Create(0, 999, format)); }), ImNotSupportedError::Codec);
        EXPECT_EQ(CodeOf<ImStreamError>([&] { RunExport(Create(5000, 5999, format)); }), ImStreamError::Read);
        EXPECT_EQ(RunExport(Create(2000, 2999, format)), StatusNone);
    }
    EXPECT_TRUE(fs::is_empty(folder.GetPath()));
}

TEST_F(StillImages, NamePicturesThatCannotBeDecoded) {
    camera.AddRecords(GetWhiteClip());
    camera.AddRecords(MakeDamagedPictures(1000, 5));
    for (const char* format : {"JPEG", "bitmap"}) {
        std::string missing;
        EXPECT_EQ(RunExport(Create(0, 1999, format), &missing), StatusSuccess);
        // The five damaged pictures begin at 1000 and the last at 1160. The text names the
        // beginning of the first and of the last.
        EXPECT_EQ(missing, NmTimeStamp::CmTimeStamp(ClipBeginTime + 1000).GetAsRFC3339String(true) + "/" +
                               NmTimeStamp::CmTimeStamp(ClipBeginTime + 1160).GetAsRFC3339String(true));
    }
}

TEST_F(StillImages, ReportsInvalidDescriptions) {
    using Code = ImInvalidArgumentError;
    const std::string codec = "<codec_name>JPEG</codec_name>", rest = DescribeSpan(0, 1) + DescribeTrack("<toolkit/>");
    // Where several settings are missing, the one that is read first is expected. The fourth case
    // lacks both the track and the directory, and the track is named. The unknown codec is noticed
    // after the whole description was read, so that case needs a directory.
    const std::tuple<std::string, std::uint32_t, std::string> cases[] = {
        {"<", Code::MissingValue, "/toolkit"},
        {"<codec_name/>", Code::MissingValue, "/toolkit/config/codec_name"},
        {"<codec_name>GIF</codec_name><directory>a</directory>" + rest, Code::InvalidValue,
         "/toolkit/config/codec_name"},
        {codec + DescribeSpan(0, 1), Code::MissingValue, "/toolkit/config/track/toolkit"},
        {codec + rest, Code::MissingValue, "/toolkit/config/directory"},
        {codec + rest + "<directory/>", Code::InvalidType, "/toolkit/config/directory"},
        {codec + rest + "<directory>a</directory><time_zone/>", Code::InvalidType, "/toolkit/config/time_zone"}};
    for (const auto& [settings, code, argument] : cases) {
        try {
            RunExport(toolkit.emplace(DescribeExport("qvsi", settings)));
            ADD_FAILURE() << settings;
        } catch (const ImInvalidArgumentError& error) {
            EXPECT_EQ(error.GetErrorCode(), code) << settings;
            EXPECT_EQ(error.GetArguments().at(0), argument);
        }
    }
}

TEST_F(StillImages, ReportsWhicheverChangeOfTheDiskFails) {
    camera.AddRecords(GetJPEGClip());
    for (const char* codec : {"JPEG", "bitmap"}) {
        // Lets the first file operation fail, then the second, and so on, until a run gets through
        // without a fault.
        for (int failAt = 1, done = 0; !done; ++failAt) {
            // Removes the directories too, so that their creation is counted again in each round.
            fs::remove_all(folder / "new");
            const CmFaultyFiles files(failAt);
            done = !CodeOf<NmFile::CmFileError>([&] { RunExport(Create(0, 40, codec)); });
            EXPECT_EQ(files.HasStruck(), !done) << codec << failAt;
            // The two directories are made first, and each of the two files is opened, written and closed.
            // Then the disk is synced.
            EXPECT_TRUE(!done || failAt > 9);
            // The file that was being written is deleted, but finished ones stay. If operation 7
            // fails, the second file was being written, so one is left. Operation 9 is the sync,
            // which leaves both.
            const std::size_t wholeFiles = failAt <= 5 ? 0 : failAt <= 8 ? 1 : 2;
            EXPECT_EQ(ListFiles().size(), wholeFiles) << codec << failAt;
        }
    }
}

TEST_F(StillImages, FailIfTheirDirectoryDisappears) {
    camera.AddRecords(GetJPEGClip());
    // The reader is at most eleven pictures ahead, so some files exist by then, and others are still to come.
    camera.OnCall([&](SmCall call) {
        // Moves the directory away in the middle of the export, as if the stick had been pulled
        // out.
        if (call == SmCall::GetData && camera.CountCalls(call) == 25) fs::rename(folder / "new", folder / "pulled out");
    });
    EXPECT_EQ(CodeOf<NmFile::CmFileError>([&] { RunExport(Create(0, 2000)); }), NmFile::CmFileError::OpenFile);
    // The directory was created once and must not be made again at the old place, where the rest
    // of the pictures would go unnoticed.
    EXPECT_TRUE(ListFiles().empty());
}

TEST_F(StillImages, ReportsTheSourcesFailureAfterThePicturesBeforeIt) {
    camera.AddRecords(GetJPEGClip());
    camera.Fail(SmCall::GetData, {.after = 20},
                std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::ConnectFailed>()));
    EXPECT_EQ(CodeOf<ImNotConnectedError>([&] { RunExport(Create(0, 2000)); }), ImNotConnectedError::NotConnected);
    // The 20 records before the failure were read well, and at most eleven can still be waiting,
    // so the pictures before them must be on the disk.
    EXPECT_GT(ListFiles().size(), 5u);

    // The code depends on the cause, but the cause itself must remain available as the inner
    // error.
    const std::pair<std::exception_ptr, std::uint32_t> cases[] = {
        {std::make_exception_ptr(CmStreamError<ImStreamError::Position>()), ImStreamError::Read},
        {std::make_exception_ptr(CmBreakError<ImBreakError::Requested>()), ImStreamError::Position},
        {std::make_exception_ptr(std::bad_alloc()), ImStreamError::Position}};
    for (const auto& [cause, code] : cases) {
        camera.Fail(SmCall::Move, {}, cause);
        try {
            RunExport(Create(0, 2000));
            ADD_FAILURE();
        } catch (const ImStreamError& error) {
            EXPECT_EQ(error.GetErrorCode(), code);
            EXPECT_NE(error.GetInnerError(), nullptr);
        }
    }
}

TEST_F(StillImages, StopDiscardsOnlyWhatTheExportCreated) {
    camera.AddRecords(GetJPEGClip());
    // The reader is at most eleven pictures ahead, so some files exist when it hangs.
    const auto exportUntil = [&](const std::function<void()>& stop) {
        Create(0, 2000);
        // The export hangs in its 31st read. The calls of earlier rounds are added, because the
        // camera keeps counting.
        const int hangingCall = camera.CountCalls(SmCall::GetData) + 31;
        camera.Hang(SmCall::GetData, {.after = 30});
        auto result = StartExport();
        camera.AwaitCalls(SmCall::GetData, hangingCall);
        EXPECT_LT(toolkit->GetProgress(nullptr), 100u);
        stop();
        EXPECT_EQ(result.get(), StatusEnded);
    };
    exportUntil([&] { toolkit->Stop(false); });
    // Both directories were created by the export, so both must be gone along with the files.
    EXPECT_TRUE(fs::is_empty(folder.GetPath()));
    exportUntil([&] {
        // A foreign file appears while the export hangs. It must survive the discarding, and so
        // must the directory around it.
        WriteText(directory + "/mine.jpg", "mine");
        toolkit->Stop(false);
    });
    EXPECT_EQ(ListFiles(), std::vector{directory + "/mine.jpg"});
    exportUntil([&] { toolkit->Abort(); });
    // Counts "mine.jpg" as well, so more than one file means that the aborted export kept some of
    // its pictures.
    EXPECT_GT(ListFiles().size(), 1u);
    // The abort outlasts the export: the same toolkit starts again in the stopped state and writes
    // nothing.
    EXPECT_EQ(RunExport(*toolkit), StatusNone);
}

TEST_F(StillImages, StopInterruptsAConnect) {
    camera.Hang(SmCall::Connect);
    Create(0, 2000);
    auto result = StartExport();
    camera.AwaitCalls(SmCall::Connect, 1);
    toolkit->Stop(true);
    // No picture was written before the stop, so the status is StatusNone even though the export
    // was interrupted.
    EXPECT_EQ(result.get(), StatusNone);
}

TEST_F(StillImages, OnlyAStopThatKeepsEndsAnEstimate) {
    camera.AddRecords(GetJPEGClip());
    for (const bool keep : {true, false}) {
        const int stopAt = camera.CountCalls(SmCall::GetData) + 30;
        camera.OnCall([&](SmCall) {
            // Runs inside the 30th read, when the estimate has already measured some pictures but
            // not the whole clip.
            if (camera.CountCalls(SmCall::GetData) == stopAt) toolkit->Stop(keep);
        });
        std::uint64_t size = 7;
        EXPECT_EQ(Create(0, 2000).Estimate(size), keep ? StatusEnded : StatusSuccess);
        // The 7 remains if the estimate was ended. Otherwise the stop is ignored, and the clip
        // fits into the first sample, so the result is the exact sum of its 40 pictures.
        EXPECT_EQ(size, keep ? 7 : JoinPayloads(GetJPEGClip()).size());
    }
}

TEST_F(StillImages, ForwardsTheLatestUpdateOfEachSetting) {
    camera.AddRecords(GetJPEGClip());
    Create(0, 2000).UpdateConfiguration("token", "first");
    toolkit->UpdateConfiguration("mask", "1x1;1");
    toolkit->UpdateConfiguration("token", "second");
    EXPECT_EQ(RunExport(*toolkit), StatusSuccess);
    // Updates that arrive before the export are kept until it connects the source. The value
    // "first" was replaced by then and must not reach the camera.
    EXPECT_EQ(camera.GetConfigurationUpdates(), (ConfigurationList{{"mask", "1x1;1"}, {"token", "second"}}));
}

TEST_F(StillImages, AMaskThatWasSetByAnUpdateCoversAllLaterExports) {
    camera.AddRecords(GetWhiteClip());
    // The description itself sets a mask that covers nothing, so black pictures can only come from
    // the update.
    toolkit.emplace(DescribeExport(
        "qvsi", "<codec_name>bitmap</codec_name><directory>" + directory + "</directory>" + DescribeSpan(0, 2000) +
                    DescribeTrack("<toolkit type='source'><provider>zkr</provider><config><set_property "
                                  "name='Privacy_Mask' value='1x1;0' value_update_key='mask'>" +
                                  camera.GetDescription() + "</set_property></config></toolkit>")));
    toolkit->UpdateConfiguration("mask", "1x1;1");
    // The second run shows that the first one did not use up the update.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(RunExport(*toolkit), StatusSuccess);
        // A value other than zero would be a pixel that the mask leaves open.
        EXPECT_EQ(Decode(".bmp", "gray").find_first_not_of('\0'), std::string::npos);
    }
}

TEST_F(StillImages, PrefetchStaysWithinItsQueue) {
    camera.AddRecords(GetJPEGClip());
    CmExportSourceFactory sources;
    CmExportSource source(sources, camera.GetDescription());
    const auto never = [] { return false; };
    ASSERT_TRUE(source.Connect({}, never));
    CmToolkitPrefetchThread reader(source, 0, TimeOf(100));
    // The reader must fetch eleven records on its own, before anybody asks for one.
    camera.AwaitCalls(SmCall::GetData, 11);
    for (int taken = 0; taken < 40; ++taken) {
        // Each picture that is taken makes room for one more read, so after 5 there may be 16 at
        // most.
        EXPECT_LE(camera.CountCalls(SmCall::GetData), taken + 11);
        ASSERT_EQ(IndexOf(*reader.GetNext(never)), taken);
    }
    // The span reaches beyond the clip, so the end of the recording is what ends the reading, and
    // it is reported as null.
    EXPECT_EQ(reader.GetNext(never), nullptr);
}

}  // namespace
