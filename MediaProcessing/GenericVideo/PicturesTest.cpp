// The pictures of every codec, held against those of ffmpeg.
#include "MediaProcessing/GenericVideo/DecodingForTests.h"
#include "MediaProcessing/GenericVideo/VideoFactory.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "Testing/Errors.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmMediaProcessing {
namespace {

using Codec = SmVideoCodec;
using NmTesting::SmVideoClipOptions;

// The reference is decoded by ffmpeg into pixelFormat. The ten-bit cases name an eight-bit format
// there and allow a difference of 1, since both sides have to reduce the samples.
struct SmClipCase {
    const char* name;
    SmVideoClipOptions options;
    const char* pixelFormat = "yuv420p";
    int tolerance = 0;              // JPEG leaves the precision of the transform open.
    std::uint32_t packetCodec = 0;  // If it differs from the encoder's.
};
// GoogleTest finds this by the type of its argument and prints the name instead of the raw bytes
// of the parameter.
void PrintTo(const SmClipCase& c, std::ostream* out) { *out << c.name; }
class CmPictures : public testing::TestWithParam<SmClipCase> {};

// The same clip is decoded in three forms: as it was made, stamped in coding order, and joined
// into blocks. Each form must give the same pictures, in the order and with the times in which
// they are shown.
TEST_P(CmPictures, EqualThoseOfFfmpegAsPacketsAndAsBlocks) {
    SmVideoClipOptions options = GetParam().options;
    // JPEG pictures do not refer to one another, so two are enough. The other codecs get twice the
    // group length, so that decoding also passes from one group into the next.
    options.pictures = options.codec == Codec::JPEG ? 2 : 12;
    options.groupLength = 6;
    const CmClip clip = MakeVideoClip(options);
    const std::vector<Bytes> reference = NmTesting::DecodeWithFfmpeg(clip, GetParam().pixelFormat);
    // Only the two derived forms are given this codec. The cases MPEG4ShortHeader and H263Plus are
    // encoded as H.263 and name another codec here.
    const std::uint32_t codec = GetParam().packetCodec != 0 ? GetParam().packetCodec : options.codec;

    for (const CmClip& form : {clip, StampInCodingOrder(clip, codec), JoinIntoBlocks(clip, codec)}) {
        const std::vector<CmImage> images = DecodeAll(form);
        // The loop reads reference[i], so a wrong number of pictures has to end the test here.
        ASSERT_EQ(images.size(), reference.size());
        for (std::size_t i = 0; i < images.size(); ++i) {
            SCOPED_TRACE(i);
            EXPECT_LE(GetLargestDifference(GetPixels(images[i]), reference[i]), GetParam().tolerance);
            EXPECT_EQ(GetTime(images[i]), TimeOfPicture(i));
            // The lookup is in the original clip whichever form was decoded. A form with other
            // stamps or joined packets must still report the key flag of the packet that bears
            // this picture's time.
            const auto packet = std::ranges::find(clip, TimeOfPicture(i), &NmTesting::SmClipPacket::time);
            ASSERT_NE(packet, clip.end());
            EXPECT_EQ(images[i].GetAttributes().isKeyFrame, packet->keyFrame);
            EXPECT_FALSE(images[i].GetAttributes().skip);
        }
    }
}

SmVideoClipOptions Jpeg(const char* format, int width = 176, int height = 144) {
    return {.codec = Codec::JPEG,
            .filters = "scale=" + std::to_string(width) + ":" + std::to_string(height),
            .arguments = {"-pix_fmt", format}};
}

// Encoders can leave rows below the picture, which are not shown, at 0 in all planes.
SmVideoClipOptions EmptyBelow(std::uint32_t codec, const std::string& headerFilter) {
    // At a height of 144, cropping 8 rows leaves 136. The lt terms are 1 above that row and 0 from
    // there on, and the chroma planes of 4:2:0 have half the height, hence 68. Zero in all planes
    // is green, so a hidden row that leaks into the result differs clearly from the reference.
    return {.codec = codec,
            .filters = "geq=lum='lum(X,Y)*lt(Y,136)':cb='cb(X,Y)*lt(Y,68)':cr='cr(X,Y)*lt(Y,68)'",
            .arguments = {"-bsf:v", headerFilter + "=crop_bottom=8"}};
}

INSTANTIATE_TEST_SUITE_P(
    , CmPictures,
    testing::Values(SmClipCase{"H264Baseline", {.arguments = {"-profile:v", "baseline"}}},
                    SmClipCase{"H264BPictures", {.bPictures = 3}},
                    SmClipCase{"H264OpenGroups", {.bPictures = 2, .arguments = {"-x264-params", "open-gop=1"}}},
                    SmClipCase{"H264Slices", {.arguments = {"-slices", "4"}}},
                    SmClipCase{"H264Interlaced", {.bPictures = 1, .arguments = {"-flags", "+ildct+ilme"}}},
                    SmClipCase{"H264Cropped", {.width = 170, .height = 130, .arguments = {"-x264-params", "cqm=jvt"}}},
                    SmClipCase{"H264EmptyBelow", EmptyBelow(Codec::H264, "h264_metadata")},
                    SmClipCase{"H265EmptyBelow", EmptyBelow(Codec::H265, "hevc_metadata")},
                    SmClipCase{"H264Chroma444", {.arguments = {"-pix_fmt", "yuv444p"}}, "yuv444p"},
                    SmClipCase{
                        "H265Chroma444", {.codec = Codec::H265, .arguments = {"-pix_fmt", "yuv444p"}}, "yuv444p"},
                    SmClipCase{"H264TenBits", {.arguments = {"-pix_fmt", "yuv420p10le"}}, "yuv420p", 1},
                    SmClipCase{"H265TenBits",
                               {.codec = Codec::H265, .bPictures = 2, .arguments = {"-pix_fmt", "yuv420p10le"}},
                               "yuv420p",
                               1},
                    SmClipCase{"H265", {.codec = Codec::H265, .width = 170, .height = 130}},
                    SmClipCase{"H265BPictures", {.codec = Codec::H265, .bPictures = 3}},
                    SmClipCase{"MPEG4", {.codec = Codec::MPEG4}},
                    SmClipCase{"MPEG4BPictures", {.codec = Codec::MPEG4, .bPictures = 2}},
                    SmClipCase{"MPEG4ShortHeader", {.codec = Codec::H263}, "yuv420p", 0, Codec::MPEG4ShortHeader},
                    SmClipCase{"H263", {.codec = Codec::H263}},
                    SmClipCase{"H263Plus",
                               {.codec = Codec::H263, .width = 200, .arguments = {"-c:v", "h263p"}},
                               "yuv420p",
                               0,
                               Codec::H263PlusPlus},
                    SmClipCase{"Jpeg420", Jpeg("yuvj420p"), "yuvj420p", 2},
                    SmClipCase{"Jpeg422", Jpeg("yuvj422p"), "yuvj422p", 2},
                    SmClipCase{"Jpeg444", Jpeg("yuvj444p"), "yuvj444p", 2},
                    SmClipCase{"JpegOddSize", Jpeg("yuvj420p", 101, 75), "yuvj420p", 2}),
    NameOfCase);

// The width and height are those expected after the division.
struct SmSizeCase {
    const char* name;
    std::uint32_t codec, divisor;
    std::uint64_t width, height;
};
void PrintTo(const SmSizeCase& c, std::ostream* out) { *out << c.name; }
class CmReducedPictures : public testing::TestWithParam<SmSizeCase> {};

// Decodes one picture whole, reduced, and reduced to luminance alone. The gray result must equal
// the luma of the reduced one exactly, while the reduced one is held against means computed from
// the whole picture.
TEST_P(CmReducedPictures, HaveTheDividedSizeAndTheSameContent) {
    const SmSizeCase& c = GetParam();
    // 202 x 122 does not divide evenly by 4 or 8, so the cases also show that sizes are rounded
    // down: 202 / 4 gives 50 and 122 / 8 gives 15.
    const CmClip clip = MakeVideoClip({.codec = c.codec, .width = 202, .height = 122, .pictures = 1});
    const CmImage whole = DecodeAll(clip).at(0), reduced = DecodeAll(clip, {.scaleDivisor = c.divisor}).at(0);
    const CmImage gray = DecodeAll(clip, {.luminanceOnly = true, .scaleDivisor = c.divisor}).at(0);
    ASSERT_EQ(reduced.GetWidth(), c.width);
    ASSERT_EQ(reduced.GetHeight(), c.height);
    ASSERT_EQ(reduced.GetColorFormat(), SmColorFormat::YCbCr420_Planar);
    ASSERT_EQ(gray.GetColorFormat(), SmColorFormat::Gray);
    EXPECT_EQ(gray.GetAttributes().subColorFormat,
              c.codec == Codec::JPEG ? SmSubColorFormat::JFIF : SmSubColorFormat::BT601);
    // The planes follow one another with luma first, so cutting the bytes to width * height leaves
    // just the luma.
    Bytes luma = GetPixels(reduced);
    luma.resize(c.width * c.height);
    EXPECT_EQ(GetLargestDifference(GetPixels(gray), luma), 0);

    // Each sample is the mean of the square that it covers.
    const std::uint64_t side = whole.GetWidth() / c.width;
    // The side comes from the sizes and not from the divisor, which can be 0 or 3. For a width of
    // 25 it is 202 / 25 = 8, rounded down.
    for (std::uint64_t plane = 0; plane < 3; ++plane) {
        const auto &from = whole.Allocator().GetPlane(plane), &to = reduced.Allocator().GetPlane(plane);
        // Only squares that lie wholly inside the source are compared. A chroma plane of 61 rows
        // holds 7 whole squares of side 8, and a further row made from the remaining 5 rows is
        // left out.
        const std::uint64_t rows = std::min(to.height, from.height / side),
                            columns = std::min(to.width, from.width / side);
        double error = 0;
        for (std::uint64_t i = 0; i < rows * columns; ++i) {
            const std::uint64_t x = i % columns, y = i / columns;
            double sum = 0;
            for (std::uint64_t j = 0; j < side * side; ++j)
                sum += *from.GetPixelAddress(x * side + j % side, y * side + j / side);
            // The position j runs through the square row by row. With side 4, j = 6 is the sample
            // 2 to the right and 1 down.
            error += std::abs(sum / static_cast<double>(side * side) - *to.GetPixelAddress(x, y));
        }
        // The limit is on the mean over the plane, so single samples may be further off through
        // rounding.
        EXPECT_LT(error / static_cast<double>(rows * columns), 1.5) << "plane " << plane;
    }
}

// A divisor of 0 leaves the size as it is, and for JPEG a divisor of 3 gives the same size as 8
// would, 25 x 15.
INSTANTIATE_TEST_SUITE_P(, CmReducedPictures,
                         testing::Values(SmSizeCase{"H264ZeroIsOne", Codec::H264, 0, 202, 122},
                                         SmSizeCase{"H264Half", Codec::H264, 2, 101, 61},
                                         SmSizeCase{"H264Eighth", Codec::H264, 8, 25, 15},
                                         SmSizeCase{"H265Quarter", Codec::H265, 4, 50, 30},
                                         SmSizeCase{"MPEG4Quarter", Codec::MPEG4, 4, 50, 30},
                                         SmSizeCase{"JpegHalf", Codec::JPEG, 2, 101, 61},
                                         SmSizeCase{"JpegQuarter", Codec::JPEG, 4, 50, 30},
                                         SmSizeCase{"JpegThreeMeansEight", Codec::JPEG, 3, 25, 15}),
                         NameOfCase);

// Feeds only the first packet to a temporary decoder, so the surface has to outlive the decoder
// that made it. The expectation does not end the test, and after a failure the surface can be
// null.
DxSurfacePtr DecodeFirstSurface(const CmClip& clip, const SmVideoDecoderConfiguration& configuration) {
    DxSurfacePtr surface;
    bool pending, taken;
    EXPECT_TRUE(CmGenericVideoDecoder(configuration).DecodeSurface(Attach(clip.at(0).bytes), surface, pending, taken));
    return surface;
}

TEST(Surfaces, HoldThePictureInATextureThatOnlyShrinks) {
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::JPEG, Codec::MPEG4, Codec::H263}) {
        SCOPED_TRACE(codec);
        const CmClip clip = MakeVideoClip({.codec = codec, .pictures = 1, .filters = "setsar=2"});
        // The tighter limit decides and the proportions stay: 88 / 176 is a half, so the height
        // becomes 72 although 500 would be allowed. Half the size by scaleDivisor gives the same
        // texture, and limits above the picture's size do not enlarge it.
        const DxSurfacePtr small = DecodeFirstSurface(clip, {.targetHeight = 500, .targetWidth = 88});
        const DxSurfacePtr divided = DecodeFirstSurface(clip, {.scaleDivisor = 2});
        const DxSurfacePtr whole = DecodeFirstSurface(clip, {.targetHeight = 500, .targetWidth = 500});
        ASSERT_TRUE(small && divided && whole);
        EXPECT_EQ(small->GetTextureSize(), (SmSurfaceSize{88, 72}));
        EXPECT_EQ(divided->GetTextureSize(), (SmSurfaceSize{88, 72}));
        EXPECT_EQ(whole->GetTextureSize(), (SmSurfaceSize{176, 144}));
        EXPECT_EQ(whole->GetPixelAspectRatio(), codec == Codec::H263 ? 12.0 / 11 : 2.0);  // Fixed in H.263.

        CmImage expected, texture;
        // This surface has not been asked for its texture yet, so the image still has the full
        // width of 176 although the texture is only 88 wide.
        small->GetImage(expected, true);
        EXPECT_EQ(expected.GetWidth(), 176u);
        CmImageColorFormatConvert(SmColorFormat::BGR24, 0).Execute(expected);
        // The order matters: the picture of a software decoder becomes a texture only when that is
        // requested, and the image read afterwards is to show the texture's content.
        whole->GetTexture();
        whole->GetImage(texture, false);
        CmImageColorFormatConvert(SmColorFormat::BGR24, 0).Execute(texture);
        EXPECT_LE(GetLargestDifference(GetPixels(texture), GetPixels(expected)), 1);
    }
}

// The conversion works in place, so the image is taken by value and the caller's stays unchanged.
Bytes ToBGR(CmImage image) {
    CmImageColorFormatConvert(SmColorFormat::BGR24, 0).Execute(image);
    return GetPixels(image);
}

// Limited range puts black at 16 and white at 235, full range at 0 and 255. If a decoder
// overlooked the range, the contrast of the full clip would be wrong, so both clips are compared
// as BGR.
TEST(FullRange, ShowsTheColoursOfTheLimitedRange) {
    for (const std::uint32_t codec : {Codec::H264, Codec::H265}) {
        SCOPED_TRACE(codec);
        SmVideoClipOptions options{.codec = codec, .pictures = 1, .filters = "gblur=sigma=2"};
        // The low crf keeps coding losses small, so that a mean difference of 1.5 is enough to
        // tell a wrong range.
        options.arguments = {"-crf", "4", "-pix_fmt", "yuv420p"};
        const CmClip limited = MakeVideoClip(options);
        // This replaces the pixel format, which therefore has to stay the last argument.
        options.arguments.back() = "yuvj420p";
        const CmClip full = MakeVideoClip(options);

        const Bytes expected = ToBGR(DecodeAll(limited).at(0));
        EXPECT_LT(GetMeanDifference(ToBGR(DecodeAll(full).at(0)), expected), 1.5);
        // The texture is converted on its own path, so it is checked apart from the image.
        const DxSurfacePtr surface = DecodeFirstSurface(full, {});
        surface->GetTexture();
        CmImage texture;
        surface->GetImage(texture, false);
        EXPECT_LT(GetMeanDifference(ToBGR(texture), expected), 1.5);
        // A camera can be switched over while it streams.
        EXPECT_LT(GetMeanDifference(ToBGR(DecodeAll({limited[0], full[0]}).at(1)), expected), 1.5);
    }
}

TEST(BT709, ShowsTheColoursOfBT601) {
    for (const std::uint32_t codec : {Codec::H264, Codec::H265}) {
        // These are ffmpeg's names for limited and full range.
        for (const char* range : {"tv", "pc"}) {
            SCOPED_TRACE(std::to_string(codec) + ", " + range);
            const std::string format = std::string(range) == "tv" ? "yuv420p" : "yuvj420p";
            const auto make = [&](const std::string& matrix) {
                // The picture goes through RGB, so that scale applies the chosen matrix itself.
                // The colorspace argument then writes that matrix into the stream, which is how a
                // decoder can know it.
                return MakeVideoClip({.codec = codec,
                                      .pictures = 3,
                                      .filters = "format=gbrp,gblur=sigma=2,scale=out_color_matrix=" + matrix +
                                                 ":out_range=" + range + ",format=" + format,
                                      .arguments = {"-crf", "4", "-pix_fmt", format, "-colorspace", matrix}});
            };
            // The matrix that ffmpeg calls smpte170m is that of BT.601.
            const CmClip bt601 = make("smpte170m"), bt709 = make("bt709");
            // Three pictures are compared, so the matrix must also hold for those after the key
            // picture. If the BT.709 clip gives fewer than the other, at() throws.
            const std::vector<CmImage> expected = DecodeAll(bt601), pictures = DecodeAll(bt709);
            for (std::size_t i = 0; i < expected.size(); ++i)
                EXPECT_LT(GetMeanDifference(ToBGR(pictures.at(i)), ToBGR(expected[i])), 1.5) << "picture " << i;
            const DxSurfacePtr surface = DecodeFirstSurface(bt709, {});
            surface->GetTexture();
            CmImage texture;
            surface->GetImage(texture, false);
            EXPECT_LT(GetMeanDifference(ToBGR(texture), ToBGR(expected[0])), 1.5);
        }
    }
}

TEST(Interlacing, IsThatOfTheDecoderIfThePacketsDoNotTell) {
    for (const bool topFirst : {true, false}) {
        // The flags turn on interlaced coding, and top says which field comes first. The decoder
        // has to find this order in the stream.
        const CmClip clip =
            MakeVideoClip({.pictures = 2, .arguments = {"-flags", "+ildct+ilme", "-top", topFirst ? "1" : "0"}});
        for (const CmImage& image : DecodeAll(clip))
            EXPECT_EQ(image.GetAttributes().interlacing,
                      topFirst ? SmInterlacing::InterleavedTopFirst : SmInterlacing::InterleavedBottomFirst);
    }
}

// Compresses a picture of 40 x 24 pixels of the value 200.
Bytes MakeJpeg(std::vector<std::string> options) {
    const NmTesting::CmTemporaryFolder folder;
    // A binary PPM has a short text header and then 3 bytes for each pixel, here 2880. As all
    // three are 200, the picture is gray and its luma is 200 too, which the test of unusual
    // pictures relies on.
    NmTesting::WriteText(folder / "in.ppm", "P6\n40 24\n255\n" + std::string(3 * 40 * 24, static_cast<char>(200)));
    // The options end up between the program's name and the input file. Without an output file,
    // cjpeg writes the JPEG to its standard output.
    options.insert(options.begin(), "cjpeg");
    options.push_back(folder / "in.ppm");
    const std::string bytes = NmTesting::CmProgram(options).ReadAll();
    return {bytes.begin(), bytes.end()};
}

// ffmpeg writes no gray JPEG, so the colour is taken out afterwards.
TEST(JpegPictures, AGrayOneEqualsThatOfFfmpeg) {
    const CmClip colour = MakeVideoClip(Jpeg("yuvj420p", 101, 75));
    const NmTesting::CmTemporaryFolder folder;
    NmTesting::WriteText(folder / "in.jpg", std::string(colour[0].GetPayload().begin(), colour[0].GetPayload().end()));
    // Jpegtran drops the chroma without coding the luma again. The input is the payload alone,
    // without the packet's header.
    const std::string gray = NmTesting::CmProgram({"jpegtran", "-grayscale", folder / "in.jpg"}).ReadAll();
    const CmClip clip{NmTesting::MakeVideoPacket(Codec::JPEG, Bytes(gray.begin(), gray.end()), 1, 1)};
    EXPECT_LE(GetLargestDifference(GetPixels(DecodeAll(clip).at(0)), NmTesting::DecodeWithFfmpeg(clip, "gray").at(0)),
              2);
}

TEST(JpegPictures, UnusualOnesAreDecodedOrRefusedWithoutHarm) {
    const Bytes plain = MakeJpeg({});
    const auto find = [&](std::uint8_t marker) { return Find(plain, {0xFF, marker}); };
    Bytes huge = plain;
    // In a frame header, the height and width are the four bytes from offset 5 after the start of
    // the marker. 0x7F7F makes each of them 32639.
    std::fill_n(huge.begin() + find(0xC0) + 5, 4, 0x7F);
    // A stray byte gives a warning, and the reference to a missing table then a fatal error.
    Bytes warningThenError = plain;
    // Offset 12 is the quantisation table of the first component. It is set before the stray byte
    // goes in, because find gives positions in plain, and the insertion moves everything behind it
    // by one.
    warningThenError[static_cast<std::size_t>(find(0xC0)) + 12] = 3;
    warningThenError.insert(warningThenError.begin() + find(0xC0), 0);
    // Twenty scans of 11584 x 11584 pixels in 2 KB.
    const Bytes progressive = MakeJpeg({"-progressive"});
    Bytes manyScans = progressive;
    // Sizes are stored with the high byte first: 11584 is 0x2D40, so the bytes are 0x2D and 0x40.
    const Bytes side{11584 >> 8, 11584 & 0xFF};
    for (const int field : {5, 7}) std::ranges::copy(side, manyScans.begin() + Find(manyScans, {0xFF, 0xC2}) + field);
    // Copies everything from the first scan to just before the end marker and puts it in front of
    // that marker again, which doubles the ten scans. The source is the untouched progressive,
    // since inserting a vector's own range into itself is not allowed.
    manyScans.insert(manyScans.end() - 2, progressive.begin() + Find(progressive, {0xFF, 0xDA}), progressive.end() - 2);
    // The last two bytes are the end marker. Cutting 2 takes only that, and cutting 6 also takes
    // four bytes of picture data.
    const auto cut = [&](std::ptrdiff_t missing, const Bytes& end) {
        Bytes jpeg(plain.begin(), plain.end() - missing);
        jpeg.insert(jpeg.end(), end.begin(), end.end());
        return jpeg;
    };

    // A picture without its end marker, or with stray bytes before it, counts as whole. One that
    // lacks data is still delivered, but marked as damaged.
    const struct {
        const char* name;
        Bytes jpeg;
        bool decodes, isDamaged = false;
    } cases[] = {{"Gray", MakeJpeg({"-grayscale"}), true},
                 {"Sampling411", MakeJpeg({"-sample", "4x1"}), false},
                 {"Progressive", progressive, true},
                 {"HugeWithManyScans", manyScans, false},
                 {"RGB", MakeJpeg({"-rgb"}), false},
                 {"CutInTheHeader", Bytes(plain.begin(), plain.begin() + 100), false},
                 {"CutInTheData", cut(6, {}), true, true},
                 {"CutInTheDataAndEnded", cut(6, {0xFF, 0xD9}), true, true},
                 {"ManyStrayBytesBeforeTheEndMarker", cut(2, Bytes(1000, 0) + Bytes{0xFF, 0xD9}), true},
                 {"WithoutTheEndMarker", cut(2, {}), true},
                 {"StrayBytesBeforeTheEndMarker", cut(2, {0, 0, 0xFF, 0xD9}), true},
                 {"Huge", huge, false},
                 {"WarningThenError", warningThenError, false},
                 {"Plain", plain, true}};
    // All cases share one decoder, so it has to recover from each refused picture. The plain one
    // at the end shows that it still works after the fatal errors.
    CmRecorder recorder;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        recorder.images.clear();
        recorder.failures = 0;
        recorder.Feed({NmTesting::MakeVideoPacket(Codec::JPEG, c.jpeg, 1, 1)});
        EXPECT_EQ(recorder.failures, c.decodes ? 0 : 1);
        ASSERT_EQ(recorder.images.size(), c.decodes ? 1u : 0u);
        if (c.decodes) {
            // The first sample is right even in the damaged pictures, because they are cut at the
            // end.
            EXPECT_EQ(GetPixels(recorder.images[0])[0], 200);
            EXPECT_EQ(recorder.images[0].GetAttributes().skip, c.isDamaged);
        }
    }
}

TEST(JpegPictures, AreDamagedIfZerosTakeThePlaceOfTheirData) {
    CmClip clip = MakeVideoClip(
        {.codec = Codec::JPEG, .pictures = 1, .arguments = {"-pix_fmt", "yuvj420p", "-huffman", "default"}});
    EXPECT_FALSE(DecodeAll(clip).at(0).GetAttributes().skip);
    // Zeros fill the second half of the payload but for the end marker. The length and the
    // structure stay intact, so the damage shows in the coded data alone.
    std::fill(clip[0].bytes.end() - std::ssize(clip[0].GetPayload()) / 2, clip[0].bytes.end() - 2, 0);
    EXPECT_TRUE(DecodeAll(clip).at(0).GetAttributes().skip);
}

// Runs each codec with each setting and expects software decoding wherever the setting permits it.
// The results assume that no hardware decoder can be used.
TEST(Implementations, EndAsOnAMachineWithoutHardware) {
    using enum SmDecoderImplementation;
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::JPEG, Codec::MPEG4, Codec::H263}) {
        const CmClip clip = MakeVideoClip({.codec = codec, .pictures = 2});
        for (const auto value :
             {AutoNvidia, OnlyIntel, OnlyNvidia, HardwareIntel, SoftwareIntel, HardwareNvidia, Ipp}) {
            SCOPED_TRACE(std::to_string(codec) + " " + GetDecoderImplementationName(value));
            const bool hardwareCodec = codec == Codec::H264 || codec == Codec::H265;
            // Only the strict hardware settings fail, and only for codecs that they cover: H.264
            // and H.265 for both, and JPEG for Nvidia's alone. MPEG-4 and H.263 are decoded with
            // any of these settings.
            const bool fails = (value == HardwareIntel && hardwareCodec) ||
                               (value == HardwareNvidia && (hardwareCodec || codec == Codec::JPEG));
            CmRecorder recorder({.decoderImplementation = value});
            recorder.Feed(clip);
            EXPECT_EQ(recorder.images.size(), fails ? 0u : 2u);
            // Each of the two packets reports its own failure.
            EXPECT_EQ(recorder.failures, fails ? 2 : 0);
            if (fails) continue;
            // The setting does not matter here: H.264 ends with Ipp even if SoftwareIntel was
            // asked for, and H.265 with SoftwareIntel even if Ipp was.
            EXPECT_EQ(recorder.decoder.GetUsedImplementation(), codec == Codec::H265 ? SoftwareIntel : Ipp);
        }
    }
}

TEST(VideoFactory, TriesImplementationsOutAndRefusesInvalidOnes) {
    using enum SmDecoderImplementation;
    for (const std::uint32_t codec : {Codec::H264, Codec::H265, Codec::JPEG}) {
        const auto factory = CmVideoFactory::CreateFromCodec(codec);
        EXPECT_TRUE(factory->IsImplementationSupported(SoftwareIntel));
        EXPECT_EQ(factory->IsImplementationSupported(Ipp), codec != Codec::H265);
        // Missing hardware is reported by an exception and not by false, so callers that probe for
        // it must be ready to catch one.
        EXPECT_THROW(factory->IsImplementationSupported(HardwareIntel), NmError::CmSystemError);
    }
    // CodeOf runs the function and gives the code of the error that it throws. None is refused as
    // a value out of range, whereas a codec for which there is no factory is an invalid state.
    EXPECT_EQ(NmTesting::CodeOf<NmError::CmIntegrityError>([] { CmVideoFactoryH263().CreateDecoder(None); }),
              NmError::CmIntegrityErrorCode::OutOfRange);
    EXPECT_EQ(NmTesting::CodeOf<NmError::CmIntegrityError>([] { CmVideoFactory::CreateFromCodec(Codec::MPEG2); }),
              NmError::CmIntegrityErrorCode::InvalidState);
}

}  // namespace
}  // namespace NmMediaProcessing
