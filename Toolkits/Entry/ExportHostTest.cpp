// The exporters as a host sees them: made from the descriptions on their pages, around the image-server source.
#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <memory>

#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Export/ExportsForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

// Every test gets a fresh folder and server. The order of the members matters: the folder comes
// before the path made from it, and the server before the devices added to it.
class ExportHost : public testing::Test {
protected:
    // Takes the page's description, and replaces its output folder, its span and its sources.
    std::uint32_t Export(const std::string& page) {
        std::string text = ReadDescriptionFromPage(page);
        // Replaces the first stretch from the opening through the closing text, both included.
        // Thus "/srv/films/exports/entrance" becomes the temporary folder followed by "/entrance".
        // A page without the opening text is left as it is, so a page need not have every kind of
        // track.
        const auto replace = [&](const std::string& opening, const std::string& closing, const std::string& with) {
            const std::size_t begin = text.find(opening);
            if (begin != std::string::npos)
                text.replace(begin, text.find(closing, begin) + closing.size() - begin, with);
        };
        replace("/srv/", "exports", folder.GetPath());
        replace("<span", "/>", DescribeSpan(0, 999));
        replace("<track type=\"video\">", "</track>", DescribeTrack(server.GetDescription(camera)));
        replace("<track type=\"audio\">", "</track>",
                DescribeTrack(server.GetDescription(microphone, "<media_type>AUDIO</media_type>"), "audio"));
        // The toolkit is deleted when this method returns or throws, so the tests look at the
        // output only after the exporter is gone.
        const std::unique_ptr<ImToolkit, decltype(&DeleteInstance)> toolkit(CreateInstance(text.c_str()),
                                                                            DeleteInstance);
        return RunExport(dynamic_cast<ImExportToolkit&>(*toolkit));
    }

    // The second half of the recording is masked.
    static std::vector<SmServedRecord> Record() {
        // The pictures are white, so that a black mask stands out.
        auto records =
            GroupIntoRecords(MakeVideoClip({.width = 64, .height = 48, .pictures = 20, .source = "color=c=white"}));
        records[2].mask = records[3].mask = MakeMaskXml(8, 0);
        return records;
    }

    // Returns a character for each picture of the input, which is 'm' if its top is black.
    std::string ReadMasks(std::vector<std::string> input) const {
        // Passthrough keeps ffmpeg from repeating or dropping pictures to even out the rate, which
        // would change the count of characters.
        input.insert(input.end(),
                     {"-vsync", "passthrough", "-pix_fmt", "gray", "-f", "rawvideo", "-y", folder / "raw"});
        EXPECT_EQ(RunFfmpeg(input), "");
        const std::string pixels = ReadText(folder / "raw");
        std::string masks;
        // Gray raw video has one byte for each pixel, so a picture takes 64 * 48 = 3072 bytes and
        // i is at its top left pixel. The limit of 50 leaves room for what lossy coding does to
        // black.
        for (std::size_t i = 0; i < pixels.size(); i += 64 * 48)
            masks += static_cast<std::uint8_t>(pixels[i]) < 50 ? 'm' : '-';
        return masks;
    }

    const CmTemporaryFolder folder;
    const std::string file = folder / "entrance.mkv";
    // The script in the last test counts here. The counter is declared before the server, so it is
    // destroyed after it.
    std::atomic<int> requests = 0;
    CmStandInImageServer server;
    const std::string camera = server.AddDevice({.records = Record()});
    const std::string microphone = server.AddDevice({.id = "10112233-4455-6677-8899-aabbccddeeff",
                                                     .media = SmServedMedia::Audio,
                                                     .records = GroupIntoRecords(MakeAudioClip(), 5)});
};

TEST_F(ExportHost, WritesAMatroskaFile) {
    ASSERT_EQ(Export("matroska-export.md"), StatusSuccess);
    // The masked pictures are in a second video track, so each track holds one half of the
    // recording.
    EXPECT_EQ(ReadMasks({"-i", file, "-map", "0:v:0"}), "----------");
    EXPECT_EQ(ReadMasks({"-i", file, "-map", "0:v:1"}), "mmmmmmmmmm");
    RunFfmpeg({"-i", file, "-f", "s16le", folder / "sound"});
    // These are 8000 samples of two bytes.
    EXPECT_EQ(std::filesystem::file_size(folder / "sound"), 16000u);
}

TEST_F(ExportHost, WritesStillImages) {
    ASSERT_EQ(Export("still-image-export.md"), StatusSuccess);
    // The name has the local time down to milliseconds: 231320000 is 23:13:20.000 in a zone an
    // hour ahead of UTC, so 22:13:20 UTC.
    EXPECT_TRUE(std::filesystem::exists(folder / "entrance/20231114231320000_UTC+01.jpg"));
    // The glob reads the files in the order of their names, which is also the order of time.
    EXPECT_EQ(ReadMasks({"-pattern_type", "glob", "-i", folder / "entrance/*.jpg"}), "----------mmmmmmmmmm");
}

// The connection ends at each request of an export in turn.
TEST_F(ExportHost, NeverReportsSuccessForAnExportThatTheServerCutShort) {
    for (const std::string page : {"matroska-export.md", "still-image-export.md"}) {
        // If an export takes five requests, the rounds 1 to 5 fail and round 6 survives, which
        // ends the loop.
        for (int dieAt = 1, survived = 0; !survived; ++dieAt) {
            // The connections of the round before must be gone first, or a late request could be
            // counted in this one.
            server.WaitForOpenConnections(0);
            requests = 0;
            server.SetScript([this, dieAt](const auto&, const std::string& answer, ImServerConnection& connection) {
                // Every later request is reset too, so connecting again does not rescue the
                // export. The script outlives this round, hence its own copy of dieAt.
                if (++requests >= dieAt)
                    connection.Reset();
                else
                    connection.Send(answer);
            });
            try {
                EXPECT_EQ(Export(page), StatusSuccess) << page << dieAt;
                survived = 1;
            } catch (const ImToolkitError&) {
                EXPECT_FALSE(std::filesystem::exists(file));
            }
        }
        if (page.starts_with("matroska")) {
            EXPECT_EQ(ReadMasks({"-i", file, "-map", "0:v:1"}).size(), 10u);
            // The next page checks after each failure that this file does not exist, so the good
            // one has to go.
            std::filesystem::remove(file);
        } else {
            // The rounds cut short used the same folder, and yet there must be exactly one image
            // for each of the 20 pictures.
            EXPECT_EQ(ReadMasks({"-pattern_type", "glob", "-i", folder / "entrance/*.jpg"}).size(), 20u);
        }
    }
}

}  // namespace
