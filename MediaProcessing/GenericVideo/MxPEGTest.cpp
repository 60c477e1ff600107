// No encoder writes MxPEG, so the frames are put together from JPEG pictures; see Platform/Video/README.md.
#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "Platform/Video/JpegEncoder.h"
#include "Primitives/BitStream/JpegSegments.h"

namespace NmMediaProcessing {
namespace {

// 58 is three tiles of 16 and 10 more, and 26 is one and 10 more.
constexpr std::uint32_t Width = 58, Height = 26;  // 4 x 2 tiles, the last ones incomplete.

// Makes a picture of one colour with the tile mask in a comment. A pitch of 0 lets all rows of a
// plane read the same single row.
Bytes Encode(std::uint32_t width, std::uint32_t height, std::uint8_t luma, std::uint8_t chroma, std::uint8_t mask) {
    const Bytes lumaRow(width, luma), chromaRow(width, chroma);
    const NmPixels::SmSource chromaPlane{chromaRow.data(), 0, (width + 1) / 2, (height + 1) / 2};
    // The length is given because the text contains zeros, at the first of which it would
    // otherwise end.
    const std::string comment = std::string("MXM\0\4\0\2\0\0\0\0\0", 12) + static_cast<char>(mask);
    NmPlatform::CmJpegEncoder encoder;
    encoder.Encode(NmPlatform::SmJpegInput::Planar420, {{lumaRow.data(), 0, width, height}, chromaPlane, chromaPlane},
                   {.quality = 100, .comment = comment});
    return {encoder.GetOutput().begin(), encoder.GetOutput().end()};
}

Bytes KeyFrame(std::uint8_t luma) { return Encode(Width, Height, luma, 128, 0xFF); }

// The scan of one tile, without the frame header.
Bytes DeltaFrame(int tile, std::uint8_t luma) {
    // Tile 0 is the highest bit of the mask, so tile 1 gives 0x40 and tile 7 gives 0x01. The
    // chroma differs from the 128 of the key frames, so that a test can see it change as well.
    Bytes frame = Encode(16, 16, luma, 90, static_cast<std::uint8_t>(0x80 >> tile));
    NmBitStream::CmJpegSegments segments(frame);
    while (segments.Next() && segments.GetMarker() != NmBitStream::SmJpegMarker::BaselineFrame) continue;
    // Both positions are read before the erasure moves the bytes behind them.
    frame.erase(frame.begin() + static_cast<std::ptrdiff_t>(segments.GetStart()),
                frame.begin() + static_cast<std::ptrdiff_t>(segments.GetEnd()));
    return frame;
}

CmClip MakeClip() {
    const auto packet = [](const Bytes& frame, std::size_t index, std::size_t key) {
        return NmTesting::MakeVideoPacket(SmVideoCodec::MxPEG, frame, TimeOfPicture(index), TimeOfPicture(key));
    };
    // Tile 1 becomes 100 and then tile 7 becomes 150, both on the first key frame. The second key
    // frame replaces everything.
    return {packet(KeyFrame(50), 0, 0), packet(DeltaFrame(1, 100), 1, 0), packet(DeltaFrame(7, 150), 2, 0),
            packet(KeyFrame(200), 3, 3)};
}

// Expects every luma sample to have the value of its tile.
void ExpectTiles(const CmImage& image, std::uint64_t tileSide, const std::vector<int>& tiles) {
    const auto& plane = image.Allocator().GetPlane(0);
    // For tiles of 16, the sample at 57,25 belongs to entry 1 * 4 + 3 = 7, the last one.
    for (std::uint64_t y = 0; y < plane.height; ++y)
        for (std::uint64_t x = 0; x < plane.width; ++x)
            ASSERT_EQ(*plane.GetPixelAddress(x, y), tiles.at(y / tileSide * 4 + x / tileSide)) << x << "," << y;
}

TEST(MxPEG, DeltaFramesChangeOnlyTheirTiles) {
    const struct {
        std::uint32_t divisor;
        std::uint64_t tileSide, width, height;
    } sizes[] = {{0, 16, 58, 26}, {2, 8, 29, 13}, {3, 5, 20, 9}, {8, 2, 8, 4}, {99, 1, 4, 2}};
    // The size of the picture is rounded up and that of a tile down: a third of 58 x 26 is 20 x 9,
    // with tiles of 5. A tile keeps at least one sample, so a divisor of 99 gives 4 x 2 and
    // nothing smaller.
    for (const auto& size : sizes) {
        SCOPED_TRACE(size.divisor);
        const std::vector<CmImage> images = DecodeAll(MakeClip(), {.scaleDivisor = size.divisor});
        ASSERT_EQ(images.size(), 4u);
        EXPECT_EQ(images[2].GetWidth(), size.width);
        EXPECT_EQ(images[2].GetHeight(), size.height);
        ExpectTiles(images[0], size.tileSide, std::vector(8, 50));
        ExpectTiles(images[1], size.tileSide, {50, 100, 50, 50, 50, 50, 50, 50});
        ExpectTiles(images[2], size.tileSide, {50, 100, 50, 50, 50, 50, 50, 150});
        ExpectTiles(images[3], size.tileSide, std::vector(8, 200));
        // The last sample is chroma of tile 7. It has the 90 of the delta frame, not the 128 of
        // the key frame.
        EXPECT_EQ(GetPixels(images[2]).back(), 90);
        EXPECT_TRUE(images[0].GetAttributes().isKeyFrame);
        EXPECT_FALSE(images[1].GetAttributes().isKeyFrame);
    }
}

// libavcodec leaves an earlier picture in the missing part.
TEST(MxPEG, AKeyFrameThatLacksDataMarksThePicturesUpToTheNextOne) {
    // The key frame lacks its last 8 bytes. All four pictures still come out, but the first three
    // are marked, as the two delta frames build on the incomplete one.
    CmClip clip = MakeClip();
    const auto key = clip[0].GetPayload();
    clip[0] = NmTesting::MakeVideoPacket(SmVideoCodec::MxPEG, key.first(key.size() - 8), clip[0].time, clip[0].time);
    std::vector<bool> marks;
    for (const CmImage& image : DecodeAll(clip)) marks.push_back(image.GetAttributes().skip);
    EXPECT_EQ(marks, (std::vector{true, true, true, false}));
}

TEST(MxPEG, BlocksLateJoinsAndKeyPictures) {
    const CmClip clip = MakeClip();
    const std::vector<CmImage> all = DecodeAll(clip);
    ASSERT_EQ(all.size(), 4u);
    ExpectSamePictures(DecodeAll(JoinIntoBlocks(clip, SmVideoCodec::MxPEG)), all);
    // Without the first key frame, the delta frames have nothing to change and give no pictures.
    ExpectSamePictures(DecodeAll({clip.begin() + 1, clip.end()}), {all[3]});
    ExpectSamePictures(DecodeAll(clip, {.frameSelection = SmFrameSelection::KeyPictures}), {all[0], all[3]});
}

TEST(MxPEG, AFrameHeaderWithoutASizeFailsQuietlyWhereverItIs) {
    const Bytes header{0xFF, 0xC0, 0, 17, 8, 0, 0, 0, 0, 3, 1, 0x22, 0, 2, 0x11, 1, 3, 0x11, 1};
    const auto inside = [&](std::uint8_t marker) {
        Bytes segment = header;
        // The length of a JPEG segment includes its own two bytes, so the 19 bytes of the header
        // give 21.
        segment.insert(segment.begin(), {0xFF, marker, 0, static_cast<std::uint8_t>(2 + header.size())});
        return segment;
    };
    const Bytes key = KeyFrame(50);
    const auto insert = [&](std::ptrdiff_t position, const Bytes& bytes) {
        Bytes frame = key;
        frame.insert(frame.begin() + position, bytes.begin(), bytes.end());
        return frame;
    };
    // Ends inside the inserted header. It starts two bytes before the end of the key frame, so a
    // size of three more than the key frame leaves five bytes of it.
    Bytes cutShort = insert(std::ssize(key) - 2, header);
    cutShort.resize(key.size() + 3);
    const struct {
        const char* name;
        Bytes frame;
        int failures;
    } cases[] = {{"BeforeTheScan", insert(2, header), 1},
                 {"AfterTheScan", insert(std::ssize(key) - 2, header), 1},
                 {"CutShort", cutShort, 1},
                 {"InAnUnknownSegment", insert(2, inside(0xF0)), 1},
                 {"InAudioDataItIsNoHeader", insert(2, inside(0xED)), 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmRecorder recorder;
        testing::internal::CaptureStderr();
        // An intact key frame follows each bad one. It must give a picture in every case, which
        // shows that a failure does not outlast its packet.
        recorder.Feed({NmTesting::MakeVideoPacket(SmVideoCodec::MxPEG, c.frame, 1, 1), MakeClip()[0]});
        // Nothing may reach the error output, not even a message from a library.
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        EXPECT_EQ(recorder.failures, c.failures);
        EXPECT_EQ(std::ssize(recorder.images), 2 - c.failures);
    }
}

TEST(MxPEG, ANewFormatWaitsForTheNextKeyFrame) {
    const CmClip clip = MakeClip();
    CmRecorder recorder;
    recorder.Feed({clip[0]});
    recorder.decoder.SetConfiguration({.luminanceOnly = true, .scaleDivisor = 2});
    // The large frame has a time of 1 and a key time of 0, so it is no key frame and must not
    // change the size. The new settings wait as well, and take effect together at the last packet.
    recorder.Feed(
        {clip[1], NmTesting::MakeVideoPacket(SmVideoCodec::MxPEG, Encode(640, 480, 1, 1, 0x01), 1, 0), clip[3]});
    ASSERT_EQ(recorder.images.size(), 4u);
    EXPECT_EQ(recorder.images[1].GetWidth(), Width);
    EXPECT_EQ(recorder.images[2].GetWidth(), Width);
    EXPECT_EQ(recorder.images[3].GetWidth(), Width / 2);
    EXPECT_EQ(recorder.images[3].GetColorFormat(), SmColorFormat::Gray);
}

}  // namespace
}  // namespace NmMediaProcessing
