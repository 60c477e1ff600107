/*
 * Sends pictures through the factory in both directions and compares bytes. Packets become a
 * vector whose bytes are one block, that block is split into items again, and the items must equal
 * the first packets. ffmpeg decodes the joined stream as an independent check that no picture is
 * lost or damaged.
 */
#include <gtest/gtest.h>

#include "MediaProcessing/StreamAnalyzer/PacketsForTests.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

using namespace NmMediaProcessing;
using namespace NmToolkit;
using NmTimeStamp::CmTimeStamp;

namespace {

// The ranges only point into `packets`, which has to live until the factory has copied the bytes.
std::unique_ptr<ImData> MakeVector(const std::vector<Bytes>& packets) {
    std::vector<CmMediaDataFactory::ByteRange> ranges;
    for (const Bytes& packet : packets) ranges.emplace_back(packet.data(), packet.size());
    return CmMediaDataFactory().CreateMediaData(ranges, CmTimeStamp(), {}, nullptr);
}

Bytes BytesOf(const ImData& data) { return {data.GetDataPointer(), data.GetDataPointer() + data.GetDataSize()}; }

// Returns the number of bytes of luminance that ffmpeg decodes from the stream without complaint.
std::size_t Decode(const char* format, const std::string& stream) {
    const NmTesting::CmTemporaryFolder folder;
    // The MxPEG demuxer ignores a last piece of less than a kilobyte.
    NmTesting::WriteText(folder / "in", stream + std::string(std::string_view(format) == "mxg" ? 2048 : 0, 0));
    // Gray output has one byte for each pixel, so the file size tells the number of pictures.
    // Passthrough keeps ffmpeg from repeating or dropping pictures to even out the frame rate,
    // which would falsify that number.
    EXPECT_EQ(NmTesting::RunFfmpeg({"-f", format, "-i", folder / "in", "-fps_mode", "passthrough", "-pix_fmt", "gray",
                                    "-f", "rawvideo", folder / "out"}),
              "");
    return NmTesting::ReadText(folder / "out").size();
}

struct SmBlockCase {
    const char* format;
    std::uint32_t codec;
    // Goes to MakeVideoClip; the MxPEG case does not use it, because its frames come from
    // MakeMxPEGFrames.
    int bPictures;
};
// GoogleTest finds this by argument-dependent lookup and shows the format when a case fails,
// instead of the raw bytes of the struct.
void PrintTo(const SmBlockCase& c, std::ostream* out) { *out << c.format; }
class CmVideoBlocks : public testing::TestWithParam<SmBlockCase> {};

}  // namespace

TEST_P(CmVideoBlocks, AreJoinedSplitAndJoinedAgain) {
    const SmBlockCase& c = GetParam();
    // The group length of 20 exceeds the 7 pictures, so that the whole clip fits into one group
    // and thus one block.
    const std::vector<Bytes> payloads =
        c.codec == SmVideoCodec::MxPEG
            ? MakeMxPEGFrames()
            : PayloadsOf(NmTesting::MakeVideoClip(
                  {.codec = c.codec, .pictures = 7, .groupLength = 20, .bPictures = c.bPictures}));
    std::vector<Bytes> packets;
    // The times rise by 40 from 1000, to 1240 for the seventh picture. Without a rise, the factory
    // would give items times that differ from their packets.
    for (std::size_t i = 0; i < payloads.size(); ++i)
        packets.push_back(Picture(1000, 1000 + 40 * i, i, 0, payloads[i], c.codec));

    const Bytes block = BytesOf(*MakeVector(packets));
    // The next check skips the header by iterator arithmetic, which would leave the buffer if the
    // block were shorter.
    ASSERT_GT(block.size(), SmPacketLength::BlockHeader);
    const std::size_t pixels = c.codec == SmVideoCodec::MxPEG ? 32 * 16 : 176 * 144;
    // Seven pictures of 176 x 144 pixels must give 177408 bytes.
    EXPECT_EQ(Decode(c.format, std::string(block.begin() + SmPacketLength::BlockHeader, block.end())),
              payloads.size() * pixels);

    const auto split = MakeVector({block});
    ASSERT_NE(split, nullptr);
    std::vector<Bytes> items;
    for (const ImMediaData* item : dynamic_cast<const ImMediaDataVector&>(*split).GetMediaDataVector())
        items.push_back(BytesOf(*item));
    EXPECT_EQ(items, packets);
    EXPECT_EQ(BytesOf(*split), block);
    // A call for a single item gets only the first picture out of a block.
    EXPECT_EQ(BytesOf(*CmMediaDataFactory().CreateSingleMediaData(block.data(), block.size(), CmTimeStamp(), nullptr)),
              packets.front());
}

INSTANTIATE_TEST_SUITE_P(, CmVideoBlocks,
                         testing::Values(SmBlockCase{"h264", SmVideoCodec::H264, 2},
                                         SmBlockCase{"hevc", SmVideoCodec::H265, 2},
                                         SmBlockCase{"m4v", SmVideoCodec::MPEG4, 2},
                                         SmBlockCase{"h263", SmVideoCodec::H263, 0},
                                         SmBlockCase{"mxg", SmVideoCodec::MxPEG, 0}),
                         [](const auto& info) { return std::string(info.param.format); });

TEST(VideoBlocks, ABareJPEGImageBecomesAnItem) {
    const Bytes jpeg{0xFF, 0xD8, 1, 2, 3, 4};
    const auto item =
        CmMediaDataFactory().CreateSingleMediaData(jpeg.data(), jpeg.size(), CmTimeStamp(std::int64_t{77}), nullptr);
    ASSERT_NE(item, nullptr);
    // A bare image has no packet header, so the factory builds one with the given time, 77, as
    // both begin and end.
    EXPECT_EQ(BytesOf(*item), Picture(77, 77, 0, 0, jpeg, SmVideoCodec::JPEG));
}
