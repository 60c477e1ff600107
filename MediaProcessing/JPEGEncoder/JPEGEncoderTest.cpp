/*
 * Encodes small computed pictures and has them judged by ffprobe and djpeg, so that an error
 * shared by the encoder and its own library cannot hide. MakeImage paints one colour ramp and
 * converts it to the format under test, and EncodeAndRun writes the JPEG to a file and returns
 * what the other program says about it. The later tests cover the limit on the output size and the
 * packet that the wrapper builds around a picture.
 */
#include <gmock/gmock.h>

#include <random>
#include <string>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoderWrapper.h"
#include "Platform/Video/JpegDecoder.h"
#include "Testing/Errors.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmMediaProcessing {
namespace {

using enum SmColorFormat;

constexpr std::uint64_t Width = 37, Height = 21;  // Neither is a multiple of a block.

// A smooth ramp whose three colours differ everywhere.
int Sample(std::uint64_t x, std::uint64_t y, std::uint64_t colour) {
    // Within the picture red runs from 170 to 242, green from 60 to 120 and blue from 30 to 66.
    // All fit a byte, and red and blue are at least 140 apart, so swapping them cannot go
    // unnoticed.
    return static_cast<int>(colour == 0 ? 170 + 2 * x : colour == 1 ? 60 + 3 * y : 30 + x);
}

CmImage MakeImage(SmColorFormat format) {
    CmImage image;
    image.Allocate(Width, Height, RGB24);
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    for (std::uint64_t y = 0; y < Height; ++y)
        for (std::uint64_t x = 0; x < 3 * Width; ++x)
            plane.GetPixelAddress(0, y)[x] = static_cast<std::uint8_t>(Sample(x / 3, y, x % 3));
    // NV12 takes a detour through the planar format with the same chroma size, and its planes are
    // then interleaved below.
    CmImageColorFormatConvert(format == NV12 ? YCbCr420_Planar : format, 0).Execute(image);
    if (format != NV12) return image;

    CmImage pairs;
    pairs.Allocate(Width, Height, NV12);
    pairs.SetAttributes(image.GetAttributes());
    for (std::uint64_t i = 0; i < 3; ++i) {
        const auto& source = image.Allocator().GetPlane(i);
        const auto& target = pairs.Allocator().GetWriteablePlane(i == 0 ? 0 : 1);
        for (std::uint64_t y = 0; y < source.height; ++y)
            for (std::uint64_t x = 0; x < source.width; ++x)
                target.GetPixelAddress(x, y)[i / 2] = *source.GetPixelAddress(x, y);
    }
    return pairs;
}

// Encodes the image and returns all that the command prints for the file, warnings included.
std::string EncodeAndRun(const CmImage& image, std::vector<std::string> command, bool useRatio = true) {
    static CmSimpleJPEGEncoder encoder;  // Shared, so that leftovers of an earlier picture would show.
    std::uint8_t* data;
    std::uint64_t size;
    EXPECT_TRUE(encoder.Encode(image, 95, data, size, useRatio));
    const NmTesting::CmTemporaryFolder folder;
    // The path becomes the last argument of the command, and emplace_back returns it for writing.
    // The command is a copy, so the caller's list does not grow.
    NmTesting::WriteText(command.emplace_back(folder / "picture.jpg"), std::string(data, data + size));
    NmTesting::CmProgram program(command);
    const std::string output = program.ReadAll();
    EXPECT_EQ(program.Wait(), 0) << output;
    return output;
}

std::string Probe(const CmImage& image, const std::string& entries, bool useRatio = true) {
    // Warnings end up in the returned text, so the exact comparisons in the tests fail on a file
    // that ffprobe finds odd.
    return EncodeAndRun(image, {"ffprobe", "-v", "warning", "-of", "csv=p=0", "-show_entries", "stream=" + entries},
                        useRatio);
}

TEST(SimpleJPEGEncoder, EveryColourFormatIsReadBackByOtherPrograms) {
    for (const SmColorFormat format :
         {Gray, RGB24, BGR24, RGB32, BGR32, YCbCr420_Planar, YCbCr422_Planar, YCbCr444_Planar, RGBA, BGRA, NV12}) {
        SCOPED_TRACE(static_cast<int>(format));
        const CmImage image = MakeImage(format);
        // Colour is stored with halved chroma in both directions, even if the input had it in
        // full.
        EXPECT_EQ(Probe(image, "profile,pix_fmt"), format == Gray ? "Baseline,gray\n" : "Baseline,yuvj420p\n");

        const std::string header = "P6\n37 21\n255\n", decoded = EncodeAndRun(image, {"djpeg", "-rgb"});
        ASSERT_THAT(decoded, testing::StartsWith(header));
        ASSERT_EQ(decoded.size(), header.size() + 3 * Width * Height);
        for (std::uint64_t i = 0; i < 3 * Width * Height; ++i) {
            // Byte 200 belongs to pixel 66, which is column 29 of row 1, and holds its blue.
            const std::uint64_t x = i / 3 % Width, y = i / 3 / Width;
            // The JFIF weights for luma. djpeg repeats the gray value in all three channels, so
            // each is compared with it.
            const double luma = 0.299 * Sample(x, y, 0) + 0.587 * Sample(x, y, 1) + 0.114 * Sample(x, y, 2);
            ASSERT_NEAR(static_cast<std::uint8_t>(decoded[header.size() + i]),
                        format == Gray ? luma : Sample(x, y, i % 3), 6)
                << x << "," << y;
        }
    }
}

TEST(SimpleJPEGEncoder, WritesThePixelAspectRatioOnRequest) {
    CmImage image = MakeImage(Gray);
    for (const auto& [ratio, text] : {std::pair{2.0, "2:1\n"}, {0.5, "1:2\n"}}) {
        image.GetAttributes().pixelAspectRatio = ratio;
        EXPECT_EQ(Probe(image, "sample_aspect_ratio"), text);
    }
    // The image still has the ratio 0.5 from the loop, but it is not written.
    EXPECT_EQ(Probe(image, "sample_aspect_ratio", false), "1:1\n");
    image.GetAttributes().pixelAspectRatio = 1e9;
    // The density fields of a JFIF header have 16 bits, so a ratio of a billion cannot be written
    // as it is and is cut to 30000 to 1.
    EXPECT_THAT(EncodeAndRun(image, {"djpeg", "-verbose", "-outfile", "/dev/null"}), testing::HasSubstr("30000x1 "));
}

TEST(SimpleJPEGEncoder, RefusesOutputBeyondItsLimitAndGoesOn) {
    CmImage noise;
    noise.Allocate(4096, 3072, Gray);
    noise.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    const auto& plane = noise.Allocator().GetWriteablePlane(0);
    std::minstd_rand random;
    // Random bytes hardly compress, which at quality 100 makes the output of 12.6 million pixels
    // too large.
    std::generate_n(plane.GetData(), plane.GetDataSize(), [&] { return static_cast<std::uint8_t>(random() >> 8); });

    CmSimpleJPEGEncoder encoder;
    std::uint8_t* data;
    std::uint64_t size;
    EXPECT_FALSE(encoder.Encode(noise, 100, data, size, false));
    EXPECT_EQ(size, 0u);
    // The same encoder must work again after the refusal, and 0 is still a valid quality. Beyond
    // 100 it throws instead of returning false.
    EXPECT_TRUE(encoder.Encode(MakeImage(Gray), 0, data, size, false));
    EXPECT_EQ(
        NmTesting::CodeOf<NmError::CmIntegrityError>([&] { (void)encoder.Encode(noise, 101, data, size, false); }),
        NmError::CmIntegrityErrorCode::OutOfRange);
}

TEST(SimpleJPEGEncoderWrapper, DescribesThePictureOrNormalisesIt) {
    CmImage image = MakeImage(NV12);
    image.GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(123456);
    image.GetAttributes().orientation.quarterTurns = 3;
    CmSimpleJPEGEncoderWrapper wrapper;
    CmSimpleJPEGEncoderWrapper::PacketPtr packet;

    wrapper.DoEncode(image, 80, false, false, packet);
    const CmRawVideoByteDataAccess upright(*packet, false, nullptr);
    ASSERT_TRUE(upright.IsKeyFrame());
    EXPECT_EQ(upright.codec, SmVideoCodec::JPEG);
    EXPECT_EQ(upright.firstTimeStamp.GetAsMilliseconds(), 123456);
    EXPECT_EQ(upright.orientationCode, 0u);
    const auto header = NmPlatform::CmJpegDecoder().ReadHeader({upright.payload, upright.payloadLength});
    ASSERT_TRUE(header);
    // Three quarter turns swap the sides, so the upright picture is 21 wide and 37 high.
    EXPECT_EQ(header->width, Height);

    image.GetAttributes().interlacing = SmInterlacing::SeparateTopFirst;
    // Now the pixels stay as they are, and the packet has to describe the turn and the fields
    // instead.
    wrapper.DoEncode(image, 80, true, false, packet);
    const CmRawVideoByteDataAccess asItIs(*packet, false, nullptr);
    EXPECT_EQ(asItIs.orientationCode, ConvertOrientationFlags(true, true, true));
    EXPECT_TRUE(asItIs.interlaced && asItIs.topFieldFirst);
    EXPECT_EQ(asItIs.fieldMode, SmFieldMode::OneAboveTheOther);

    wrapper.DoEncode(CmImage(), 80, false, false, packet);
    // The packet still held the previous picture, so an empty image has to clear it.
    EXPECT_FALSE(packet);
}

}  // namespace
}  // namespace NmMediaProcessing
