// The renderer as a host sees it, with real streams from the stand-in image server.
#include <gtest/gtest.h>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"

namespace {

using namespace NmTesting;
using NmMediaProcessing::SmVideoCodec;
// Plays clips through a renderer and compares what it shows with pictures that FFmpeg decodes from
// the same clip, or with the colours expected at chosen points. The test with stream cases goes
// from live to a pause and then takes a snapshot. The others cover a change of size after broken
// live requests, and chains of stages that deliver decoded or coded pictures. They all start an
// action on the host and then wait for a condition on the tile, since pictures and states arrive
// in their own time.
constexpr int Unlimited = NmToolkit::ImRendererToolkit::UnlimitedFrameRate;

// The mean difference of the colour values, at the centres of the picture's pixels.
double GetDifference(const SmTestPicture& picture, const SmTestPicture& reference) {
    double sum = 0;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            // Points are given as fractions of the sides, so a small shown picture can be compared
            // with a larger reference. In a picture 176 wide, column 0 is read at 0.5 / 176.
            const double u = (x + 0.5) / picture.width, v = (y + 0.5) / picture.height;
            for (int i = 0; i < 4; ++i) sum += std::abs(picture.At(u, v)[i] - reference.At(u, v)[i]);
        }
    }
    // The sum takes in all four bytes of a pixel but the divisor counts three. The result is the
    // mean for a colour value while the fourth bytes agree, and a difference between those raises
    // it.
    return sum / (3.0 * picture.width * picture.height);
}

SmTestPicture TurnCounterclockwise(const SmTestPicture& picture) {
    SmTestPicture turned;
    turned.width = picture.height;
    turned.height = picture.width;
    for (int x = 0; x < picture.width; ++x) {
        for (int y = 0; y < picture.height; ++y) {
            // Row x of the result is a column of the source, taken from the right and read
            // downwards, so the right edge becomes the top. With a width of 176, row 0 comes from
            // column 175.
            const std::uint8_t* pixel = picture.At(1 - (x + 0.5) / picture.width, (y + 0.5) / picture.height);
            turned.pixels.insert(turned.pixels.end(), pixel, pixel + 4);
        }
    }
    return turned;
}

// The codec is the name that the renderer is expected to report. The two flags are written into
// the packets' headers and leave the coded video as it is.
struct SmStreamCase {
    const char* name;
    const char* codec;
    SmVideoClipOptions options;
    bool isInterlaced = false, isTurned = false;
};
void PrintTo(const SmStreamCase& c, std::ostream* out) { *out << c.name; }
class CmRenderedStream : public testing::TestWithParam<SmStreamCase> {};

TEST_P(CmRenderedStream, MatchesFfmpegLiveAndInPause) {
    const SmStreamCase& c = GetParam();
    SmVideoClipOptions options = c.options;
    options.pictures = 12;
    // The source filter rounds to even sides.
    if (options.width % 2 != 0)
        options.filters = "scale=" + std::to_string(options.width) + ":" + std::to_string(options.height);
    CmClip clip = MakeNumberedClip(options);
    // Decoded before the headers change, so the references are neither turned nor marked as
    // interlaced, and check has to turn them itself.
    const auto references = DecodeWithFfmpeg(clip, "bgra");
    for (SmClipPacket& packet : clip) {
        // The header object works on the packet's own bytes, so its setters change the clip that
        // the server gets later.
        NmMediaProcessing::CmGenericVideoStreamDataPacket header(packet.bytes.data(), packet.bytes.size());
        if (c.isInterlaced) header.SetInterlacing(true, true, NmMediaProcessing::SmFieldMode::InterleavedFrame);
        if (c.isTurned) header.SetOrientationFlags(false, false, true);
    }
    std::pair<std::int64_t, std::int64_t> upright(options.width, options.height);
    if (c.isTurned) std::swap(upright.first, upright.second);
    const auto check = [&](const SmTestPicture& picture, std::int64_t time) {
        // The time of a shown picture gives its index in the clip. A time beyond the clip makes at
        // throw.
        const auto& pixels = references.at((time - ClipBeginTime) / FrameInterval);
        SmTestPicture reference(pixels.data(), options.width * 4, options.width, options.height);
        if (c.isTurned) reference = TurnCounterclockwise(reference);
        EXPECT_LT(GetDifference(picture, reference), 4);
        // The mean difference may stay small even for the wrong picture of the clip. This point
        // tells the numbered pictures apart by their second colour byte.
        EXPECT_NEAR(picture.At(0.25, 0.75)[1], reference.At(0.25, 0.75)[1], 3) << "This is another picture.";
    };

    CmStandInImageServer server;
    CmTestHost host(ReadDescriptionFromPage("renderer.md"));
    const int id = host.Connect(server.GetDescription(server.AddDevice({.records = GroupIntoRecords(clip)})));
    host->DoLive(id, Unlimited);
    // Live has to pass picture 8 first, so that the pause at picture 7 is a step back and not
    // simply the latest picture.
    host.Await(
        id, [](const SmTile& tile) { return !tile.pictures.empty() && tile.pictures.back().time >= TimeOfPicture(8); });
    host->MoveTo(id, TimeOfPicture(7));
    const SmTile tile = host.Await(id, [](const SmTile& each) { return !each.pictures.back().isLive; });
    for (const SmShownPicture& picture : tile.pictures) {
        EXPECT_EQ(picture.codec, c.codec);
        EXPECT_EQ(picture.imageWidth, upright.first);
        // imageWidth follows the size of the upright source picture, while height is that of the
        // shown one: 72 in all these cases, also for 175 by 143 and for the turned picture.
        EXPECT_EQ(picture.height, 72);
        check(picture, picture.time);
    }
    // The snapshot has the full size of the source, unlike the pictures shown in the tile.
    const SmTestPicture snapshot = host.GetCurrentImage(id);
    ASSERT_EQ(std::pair(snapshot.width, snapshot.height), upright);
    check(snapshot, TimeOfPicture(7));
}
INSTANTIATE_TEST_SUITE_P(
    , CmRenderedStream,
    testing::Values(SmStreamCase{"H264", "H.264", {.bPictures = 2}},
                    SmStreamCase{"H265", "H.265", {.codec = SmVideoCodec::H265}},
                    SmStreamCase{"MPEG4", "MPEG-4", {.codec = SmVideoCodec::MPEG4}},
                    SmStreamCase{"JPEG", "JPEG", {.codec = SmVideoCodec::JPEG}},
                    SmStreamCase{"OddSize", "JPEG", {.codec = SmVideoCodec::JPEG, .width = 175, .height = 143}},
                    SmStreamCase{"Gray",
                                 "H.264",
                                 {.filters = "format=yuv420p,extractplanes=y",
                                  .arguments = {"-pix_fmt", "gray", "-color_range", "tv"}}},
                    SmStreamCase{"Interlaced", "H.264", {.arguments = {"-flags", "+ildct"}}, true},
                    SmStreamCase{"Turned", "H.264", {}, /*isInterlaced=*/false, /*isTurned=*/true}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(RendererHost, FollowsAChangeOfSizeAndAServerThatComesBack) {
    CmClip clip = MakeNumberedClip({.pictures = 5});
    // The second clip is numbered from 5, so pictures 5 to 9 follow 0 to 4 with another size and
    // shape.
    for (const SmClipPacket& packet : MakeNumberedClip({.width = 320, .height = 160, .pictures = 5}, 5))
        clip.push_back(packet);
    auto records = GroupIntoRecords(clip);
    // Row 1 of 8 is masked, which is the height from 0.125 to 0.25. The point at 0.19 below is
    // inside it and black, and the one at 0.35 is outside and red.
    for (SmServedRecord& record : records) record.mask = MakeMaskXml(8, 1);
    CmStandInImageServer server;
    // Requests are answered as usual except for "live", which closes the connection. Playback
    // would therefore still work while live fails.
    server.SetScript([](const SmServerRequest& request, const std::string& answer, ImServerConnection& connection) {
        if (request.method == "live") return connection.Close();
        connection.Send(answer);
    });
    CmTestHost host;
    const int id = host.Connect(server.GetDescription(server.AddDevice({.records = records})));
    host->DoLive(id, Unlimited);
    // Three states must have been reported before the server answers again; otherwise the failure
    // might go unnoticed by the host.
    host.Await(id, [](const SmTile& tile) { return tile.states.size() >= 3; });
    server.SetScript({});

    const SmTile tile = host.AwaitPicture(id, TimeOfPicture(9));
    EXPECT_TRUE(tile.states.ends_with("52"));
    for (const SmShownPicture& picture : tile.pictures) {
        // 320 by 160 is twice as wide as high, so it is shown lower than the first five pictures.
        EXPECT_EQ(picture.height, picture.time < TimeOfPicture(5) ? 72 : 44);
        EXPECT_EQ(picture.GetColor(0.75, 0.19), "black");
        EXPECT_EQ(picture.GetColor(0.75, 0.35), "red");
    }
    EXPECT_EQ(host.GetCurrentImage(id).GetColor(0.75, 0.19), "black");
}

TEST(RendererHost, ShowsTheCodedVideoOfAChainButNotItsDecodedPictures) {
    const CmTemporaryFolder pictures;
    // Red pictures make a masked cell easy to tell from an open one.
    RunFfmpeg({"-f", "lavfi", "-i", "color=c=red:size=176x144", "-frames:v", "3", pictures / "%d.jpg"});
    const auto chain = [&](const std::string& stage, const std::string& attributes) {
        return "<toolkit type='source'><provider>zkr</provider><config><" + stage + " " + attributes +
               "><toolkit type='source'><provider>imagefolder</provider><config><folder>" + pictures.GetPath() +
               "</folder><frames_per_second>50</frames_per_second><frames_to_read_ahead>3</frames_to_read_ahead>"
               "</config></toolkit></" +
               stage + "></config></toolkit>";
    };
    CmTestHost host;
    const int decoded = host.Connect(chain("video_decoder", ""));
    host->DoLive(decoded, Unlimited);
    host.AwaitStates(decoded, "12");
    // The mask has two rows of two cells, "01" and "00", so only the upper right one is covered:
    // (0.75, 0.25) lies in it and (0.25, 0.25) does not.
    const int coded = host.Connect(chain("set_property", "name='Privacy_Mask' value='2x2;01;00'"));
    host->DoLive(coded, Unlimited);

    for (const auto& picture :
         host.Await(coded, [](const SmTile& tile) { return tile.pictures.size() >= 10; }).pictures) {
        EXPECT_EQ(picture.GetColor(0.25, 0.25), "red");
        EXPECT_NE(picture.GetColor(0.75, 0.25), "red");
    }
    // Ten pictures of the other chain have been shown by now, so the decoded chain has had time to
    // show one, if it ever did.
    const SmTile tile = host.AwaitStates(decoded, "12");
    EXPECT_EQ(tile.states, "12");
    EXPECT_TRUE(tile.pictures.empty());
}

}  // namespace
