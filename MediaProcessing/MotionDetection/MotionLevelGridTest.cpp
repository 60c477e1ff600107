/*
 * Tests the grid from both ends. Hand-built bytes, whole or damaged, go straight to the reader,
 * CmMlgQueryDetails. Pictures with a known difference go through CmMotionLevelGrid, and the same
 * reader then gives back the cells, so writer and reader must agree on the format. The remaining
 * tests cover a compressor shared by threads and the refusal of pictures that do not match.
 */
#include <cryptopp/zlib.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <thread>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"
#include "MediaProcessing/MotionDetection/MotionLevelGrid.h"
#include "Primitives/Error/Error.h"

using namespace NmMediaProcessing;
using testing::ElementsAre;

using Bytes = std::vector<std::uint8_t>;

// The right and bottom edges are exclusive, so an area of zeros changes nothing.
struct SmArea {
    std::uint64_t left, top, right, bottom;
};

// The header is not checked against the cells, which lets the tests build grids that contradict
// themselves.
static Bytes MakeGrid(SmMotionLevelGridHeader header, const Bytes& cells) {
    Bytes grid(sizeof header + cells.size());
    std::memcpy(grid.data(), &header, sizeof header);
    std::copy(cells.begin(), cells.end(), grid.begin() + sizeof header);
    return grid;
}

// Builds the compressed form without CmDataCompressor, so the reader is tested apart from the
// writer. The plain magic is skipped and replaced by the compressed one.
static Bytes Compress(const Bytes& plain) {
    CryptoPP::ZlibCompressor compressor(nullptr, 1);
    compressor.Put(plain.data() + 4, plain.size() - 4);
    // The stream must be ended before its size is asked for, or the last output would be missing.
    compressor.MessageEnd();
    Bytes compressed(4 + compressor.MaxRetrievable());
    std::memcpy(compressed.data(), "0zlm", 4);
    compressor.Get(compressed.data() + 4, compressed.size() - 4);
    return compressed;
}

// Two rows of three cells with two bytes each, so 12 bytes of cells. The sensitivity is 0.95 *
// 65535, cut to a whole number.
constexpr SmMotionLevelGridHeader twoByThree{MotionLevelGridMagic, 3, 2, 640, 480, 62258, 2};

TEST(MotionLevelGrid, ReadsPlainAndCompressedAlike) {
    const Bytes plain = MakeGrid(twoByThree, {1, 0, 0, 1, 2, 2, 0, 0, 5, 0, 6, 0, 99});  // one byte too many
    // The low byte of the magic comes first, so the numbers are little-endian.
    EXPECT_EQ(plain[0], 0x30);
    for (const Bytes& grid : {plain, Compress(plain)}) {
        CmMlgQueryDetails query(grid.data(), grid.size());
        // Each pair of bytes is one cell, low byte first: 0, 1 is 256, and 2, 2 is 2 + 512 = 514.
        // The surplus 99 is ignored.
        EXPECT_THAT(query.GetCellValues(), ElementsAre(1, 256, 514, 0, 5, 6));
        EXPECT_EQ(query.GetGridWidth(), 3u);
        EXPECT_EQ(query.GetGridHeight(), 2u);
        EXPECT_EQ(query.GetImageWidth(), 640u);
        EXPECT_EQ(query.GetImageHeight(), 480u);
        // Cutting off the fraction loses less than one step of the scale.
        EXPECT_NEAR(query.GetSensitivity(), 0.95, 1 / 65535.0);
    }
}

// The text is compared with the end of the error message only.
struct SmBadGridCase {
    const char* name;
    Bytes bytes;
    std::uint32_t code;
    const char* text;
};
class CmBadGrid : public testing::TestWithParam<SmBadGridCase> {};

TEST_P(CmBadGrid, IsRefusedAtEveryQuery) {
    const Bytes& bytes = GetParam().bytes;
    // Constructed outside the try block, because bad bytes must be reported by the query and not
    // by the constructor.
    CmMlgQueryDetails query(bytes.data(), bytes.size());
    // The second round shows that a failed query leaves nothing behind that a later one would take
    // for a valid grid.
    for (int i = 0; i < 2; ++i) {
        try {
            (void)query.GetGridWidth();
            FAIL();
        } catch (const NmError::CmIntegrityError& error) {
            EXPECT_EQ(error.GetErrorCode(), GetParam().code);
            EXPECT_THAT(error.what(), testing::EndsWith(GetParam().text));
        }
    }
}

static SmMotionLevelGridHeader With(std::uint32_t width, std::uint32_t height, std::uint32_t encoding) {
    return {MotionLevelGridMagic, width, height, 640, 480, 0, encoding};
}
// The bytes must not be empty. In a compressed grid this cuts into the checksum that ends a zlib
// stream.
static Bytes CutOff(Bytes bytes) {
    bytes.pop_back();
    return bytes;
}
// Zeros compress so well that a small input grows to more than 64 MiB when it is unpacked.
static Bytes Bomb() { return Compress(Bytes((std::size_t{1} << 26) + 100)); }

// Most cases break one rule and keep the others. 27 bytes are one short of a header, while 28
// zeros are long enough but have the wrong magic. Four cells get three bytes. The odd encoding
// comes with the three bytes it asks for, so its size is right. 0x10000 * 0x10000 is 2^32, which
// wraps to 0 in 32 bits and would then agree with the absent cells.
INSTANTIATE_TEST_SUITE_P(
    , CmBadGrid,
    testing::Values(SmBadGridCase{"NoMagic", {1, 2, 3}, 1, "too short to hold magic"},
                    SmBadGridCase{"NoHeader", Bytes(27), 2, "data length too short"},
                    SmBadGridCase{"AnotherMagic", Bytes(28), 1, "Bad header magic"},
                    SmBadGridCase{"CellsMissing", MakeGrid(With(2, 2, 1), {1, 2, 3}), 1, "seems truncated"},
                    SmBadGridCase{"OddEncoding", MakeGrid(With(1, 1, 3), {1, 2, 3}), 1, "Illegal encoding"},
                    SmBadGridCase{"SizeWrapsAround", MakeGrid(With(0x10000, 0x10000, 1), {}), 1, "seems corrupted"},
                    SmBadGridCase{"StreamCutOff", CutOff(Compress(MakeGrid(With(1, 1, 1), {1}))), 1,
                                  "invalid motion level grid data"},
                    SmBadGridCase{"GrowsWithoutEnd", Bomb(), 1, "invalid motion level grid data"}),
    [](const auto& info) { return std::string(info.param.name); });

// Two pictures that differ by `difference` in the luminance of every pixel of a rectangle.
static std::pair<CmImage, CmImage> MakePair(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                                            std::uint8_t difference, const SmArea& area) {
    std::pair<CmImage, CmImage> images;
    for (CmImage* image : {&images.first, &images.second}) {
        image->Allocate(width, height, format);
        const auto& plane = image->Allocator().GetWriteablePlane(0);
        // Sets every byte of the plane, padding included, so the two pictures start out equal.
        std::memset(plane.GetData(), 100, plane.rowStride * plane.height);
        image->GetAttributes().subColorFormat = AnySubFormat(format);
    }
    // Changing plane 0 is enough: it holds the luminance of the planar format and all channels of
    // the RGB formats. 100 + difference must fit in a byte.
    const auto& plane = images.second.Allocator().GetWriteablePlane(0);
    for (std::uint64_t y = area.top; y < area.bottom; ++y)
        std::memset(plane.GetPixelAddress(area.left, y), 100 + difference,
                    (area.right - area.left) * plane.pixelStride);
    return images;
}

// Reads the cells from the compressed form and expects the plain form to give the same. The size
// stored in `bytes` is that of the plain form.
static std::vector<std::uint32_t> LevelsOf(const std::pair<CmImage, CmImage>& images, std::uint64_t gridWidth,
                                           std::uint64_t gridHeight, double sensitivity,
                                           std::uint32_t* bytes = nullptr) {
    CmMotionLevelGrid grid(std::make_shared<CmDataCompressor>());
    grid.Update(images.first, images.second, gridWidth, gridHeight, sensitivity);
    const Bytes plain = grid.Serialize(false), compressed = grid.Serialize(true);
    if (bytes != nullptr) *bytes = static_cast<std::uint32_t>(plain.size());
    CmMlgQueryDetails query(compressed.data(), compressed.size());
    EXPECT_EQ(query.GetCellValues(), CmMlgQueryDetails(plain.data(), plain.size()).GetCellValues());
    EXPECT_EQ(query.GetImageWidth(), images.second.GetWidth());
    return query.GetCellValues();
}

TEST(MotionLevelGrid, CountsChangedPixelsInEachCell) {
    for (const SmColorFormat format :
         {SmColorFormat::Gray, SmColorFormat::YCbCr420_Planar, SmColorFormat::RGB24, SmColorFormat::BGRA}) {
        // Columns begin at 0, 3, 5 and 8.
        const auto images = MakePair(10, 4, format, 50, {2, 1, 6, 4});
        // The area covers columns 2 to 5 and rows 1 to 3. The upper cells see only row 1, with 1,
        // 2 and 1 changed pixels; the lower ones see two rows and count twice as many.
        EXPECT_THAT(LevelsOf(images, 4, 2, 0.95), ElementsAre(1, 2, 1, 0, 2, 4, 2, 0)) << int(format);
        EXPECT_THAT(LevelsOf(images, 1, 1, 0.0), ElementsAre(0));
    }
}

TEST(MotionLevelGrid, TheThresholdFollowsSensitivityAndRange) {
    const auto changed = [](SmSubColorFormat range, std::uint8_t difference, double sensitivity) {
        auto images = MakePair(1, 1, SmColorFormat::Gray, difference, {0, 0, 1, 1});
        // Both pictures get the range, so that they remain compatible.
        images.first.GetAttributes().subColorFormat = images.second.GetAttributes().subColorFormat = range;
        return LevelsOf(images, 1, 1, sensitivity).front() != 0;
    };
    // JFIF has 255 steps: 0.05 * 255 + 1 is 13.75, so 13 levels are needed. BT601 has 219: 11.95
    // gives 11.
    EXPECT_TRUE(changed(SmSubColorFormat::JFIF, 13, 0.95));
    EXPECT_FALSE(changed(SmSubColorFormat::JFIF, 12, 0.95));
    EXPECT_TRUE(changed(SmSubColorFormat::BT601, 11, 0.95));
    EXPECT_TRUE(changed(SmSubColorFormat::JFIF, 1, 1.0));
    EXPECT_FALSE(changed(SmSubColorFormat::JFIF, 0, 1.0));
}

TEST(MotionLevelGrid, CountersAreAsWideAsTheLargestCellNeeds) {
    std::uint32_t bytes = 0;
    // Only the size matters here, so no pixel changes. Cells of 10 x 10 pixels fit in one byte.
    LevelsOf(MakePair(640, 480, SmColorFormat::Gray, 9, {0, 0, 0, 0}), 64, 48, 0.9, &bytes);
    EXPECT_EQ(bytes, 28u + 64 * 48);
    // 80000 exceeds 65535, so the single cell takes four bytes after the header of 28.
    EXPECT_THAT(LevelsOf(MakePair(400, 200, SmColorFormat::Gray, 90, {0, 0, 400, 200}), 1, 1, 0.9, &bytes),
                ElementsAre(80000));
    EXPECT_EQ(bytes, 32u);
    // Cells of 120 x 68 pixels need two bytes: 28 + 256 * 2 = 540.
    LevelsOf(MakePair(1920, 1080, SmColorFormat::Gray, 9, {0, 0, 0, 0}), 16, 16, 0.9, &bytes);
    EXPECT_EQ(bytes, 540u);

    // The cells would have 16 x 15 pixels, but upright they have 8 x 32: one more than a byte counts.
    auto turned = MakePair(32, 15, SmColorFormat::Gray, 90, {0, 0, 32, 15});
    for (CmImage* image : {&turned.first, &turned.second}) image->GetAttributes().orientation.Rotate(1);
    // Upright, the 15 columns split into 8 and 7, each 32 pixels high. A one-byte counter would
    // turn 256 into 0.
    EXPECT_THAT(LevelsOf(turned, 2, 1, 0.9), ElementsAre(256, 224));
}

TEST(MotionLevelGrid, GridsOfSeveralThreadsShareACompressor) {
    const auto compressor = std::make_shared<CmDataCompressor>();
    // Declared after the compressor, so the threads are joined before the test gives up its
    // reference to it.
    std::vector<std::jthread> threads;
    for (std::uint64_t cells = 1; cells <= 4; ++cells)
        threads.emplace_back([&compressor, cells] {
            CmMotionLevelGrid grid(compressor);
            for (std::uint64_t width = 1; width <= 8; ++width) {
                const auto images = MakePair(8, 8, SmColorFormat::Gray, 90, {0, 0, width, 8});
                grid.Update(images.first, images.second, cells, cells, 0.9);
                const Bytes compressed = grid.Serialize(true);
                EXPECT_EQ(DecompressGridData(compressed.data(), compressed.size()), grid.Serialize(false));
            }
        });
}

TEST(MotionLevelGrid, RefusesImagesThatDoNotGoTogether) {
    const auto good = MakePair(8, 8, SmColorFormat::Gray, 1, {0, 0, 8, 8});
    CmMotionLevelGrid grid(std::make_shared<CmDataCompressor>());
    EXPECT_EQ(FailureOf([&] { grid.Serialize(false); }), "1 Cannot serialize invalid motion histogram grid");
    const auto failure = [&](const CmImage& other) {
        return FailureOf([&] { grid.Update(good.first, other, 1, 1, 0.5); });
    };
    // This update must succeed, so that the last check of Serialize shows that a failed update
    // invalidates an earlier good one.
    EXPECT_EQ(failure(good.second), "");
    EXPECT_EQ(failure(MakePatternImage(8, 8, SmColorFormat::RGB24)),
              "3 Image color formats for motion detection must be identical");
    EXPECT_EQ(failure(MakePatternImage(8, 9, SmColorFormat::Gray)),
              "3 Image dimensions for motion detection must be identical");
    // The picture is square, so turning it leaves the dimensions equal and only the orientation
    // differs.
    CmImage turned = good.second;
    turned.GetAttributes().orientation.Rotate(1);
    EXPECT_EQ(failure(turned), "3 Image orientation for motion detection must be equivalent");
    EXPECT_EQ(FailureOf([&] { grid.Serialize(false); }), "1 Cannot serialize invalid motion histogram grid");
    const CmImage nv12 = MakePatternImage(8, 8, SmColorFormat::NV12);
    // A picture always matches itself, so the refusal can only come from its format.
    EXPECT_EQ(FailureOf([&] { grid.Update(nv12, nv12, 1, 1, 0.5); }),
              "1 Color sub-format 2 not supported for RGB motion detection");
}
