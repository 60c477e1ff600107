// Tests the pixels that overlays draw.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <set>
#include <string>
#include <vector>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Overlays/AlphaBlendOverlay.h"
#include "MediaProcessing/Image/Overlays/ColorKeyOverlay.h"
#include "MediaProcessing/Image/Overlays/SemitransparentMaskOverlay.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;

namespace {

using Bytes = std::vector<std::uint8_t>;
using Pixel = std::array<std::uint8_t, 4>;
// The using-enum above brings in only the names of SmColorFormat, so the sub-formats that the
// tests need get short names here.
constexpr SmSubColorFormat JFIF = SmSubColorFormat::JFIF, BT601 = SmSubColorFormat::BT601,
                           FullRange = SmSubColorFormat::FullRange, NotApplicable = SmSubColorFormat::NotApplicable;

// Returns an image of a single colour, which is given as the bytes of a pixel or as one byte for each plane.
CmImage MakePlain(std::uint64_t width, std::uint64_t height, SmColorFormat format, const Pixel& colour,
                  SmSubColorFormat subFormat = NotApplicable) {
    CmImage image;
    image.Allocate(width, height, format);
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        // If pixels lie one byte apart, the plane index picks the byte, so {90, 100, 140} fills
        // three planes with 90, 100 and 140. Otherwise the position within the pixel picks it, so
        // one loop serves packed and planar formats. Entries that a caller leaves out of a Pixel
        // are zero.
        const auto& plane = image.Allocator().GetWriteablePlane(i);
        for (std::uint64_t y = 0; y < plane.height; ++y)
            for (std::uint64_t x = 0; x < plane.GetRowLength(); ++x)
                plane.GetPixelAddress(0, y)[x] = colour[plane.pixelStride == 1 ? i : x % plane.pixelStride];
    }
    image.GetAttributes().subColorFormat = subFormat;
    return image;
}

void SetPixels(CmImage& image, std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height,
               const Pixel& colour) {
    // Writes to the first plane only, so it suits packed formats and Gray; the chroma planes of
    // other formats keep their old content. The rectangle is not clipped and must lie inside the
    // image.
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    for (std::uint64_t row = y; row < y + height; ++row)
        for (std::uint64_t column = x; column < x + width; ++column)
            std::copy_n(colour.begin(), plane.pixelStride, plane.GetPixelAddress(column, row));
}

// Compares images by content: one entry for each plane, so that a failed comparison also shows a
// difference in the number of planes.
std::vector<Bytes> PlanesOf(const CmImage& image) {
    std::vector<Bytes> planes;
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i)
        planes.push_back(BytesOf(image.Allocator().GetPlane(i)));
    return planes;
}

// Returns the bytes of a pixel, including its chroma samples.
Bytes PixelOf(const CmImage& image, std::uint64_t x, std::uint64_t y) {
    Bytes pixel;
    const auto& first = image.Allocator().GetPlane(0);
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = image.Allocator().GetPlane(i);
        // A coordinate is halved only in the direction in which the plane is smaller than the
        // first one. For the pixel (5, 7), the chroma sample is (2, 3) if both directions are
        // halved, and (2, 7) if only the width is. Neighbouring pixels can therefore share the
        // chroma bytes returned here.
        const std::uint8_t* const at =
            plane.GetPixelAddress(plane.width == first.width ? x : x / 2, plane.height == first.height ? y : y / 2);
        pixel.insert(pixel.end(), at, at + plane.bytesPerPixel);
    }
    return pixel;
}

MATCHER_P2(IsNear, expected, tolerance, "") {
    // The sizes are compared first, because std::equal reads as many expected bytes as arg has.
    // Taking the bytes as int keeps a difference such as 3 - 5 from wrapping around.
    return arg.size() == expected.size() && std::equal(arg.begin(), arg.end(), expected.begin(),
                                                       [&](int a, int b) { return std::abs(a - b) <= tolerance; });
}

// --- Alpha blending ---

class CmAlphaBlend : public testing::TestWithParam<SmColorFormat> {};

// The overlay is at an odd position, and the frame has an odd size and planes that end at a guard page.
TEST_P(CmAlphaBlend, TouchesWhatItCoversAndNothingElse) {
    const SmColorFormat format = GetParam();
    constexpr Pixel opaque{30, 200, 90, 255}, half{20, 60, 100, 128};
    // The columns of the overlay fall into three bands of three. In the frame, columns 5 to 7 are
    // opaque, 8 to 10 are half covered and 11 to 13 must stay as they were, all in rows 5 to 10.
    CmImage overlay = MakePlain(9, 6, BGRA, {});
    SetPixels(overlay, 0, 0, 3, 6, opaque);
    SetPixels(overlay, 3, 0, 3, 6, half);  // The rest is transparent.
    SmOverlayPlacement placement(AlignLeft | AlignTop);
    placement.x = 0.25;
    placement.y = 0.4;  // The overlay begins at column 5 and row 5.
    CmAlphaBlendOverlay blend(overlay, placement);

    CmGuardedImage frame(21, 13, format);
    for (std::uint64_t i = 0; i < frame.image.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = frame.image.Allocator().GetWriteablePlane(i);
        // The right half has colours that a conversion to RGB and back would change.
        for (std::uint64_t k = 0; k < plane.GetDataSize(); ++k)
            plane.GetData()[k] =
                i > 0 && k % plane.rowStride > plane.width / 2 ? 250 : static_cast<std::uint8_t>(100 + 7 * k % 30);
    }
    // Keeps the state before drawing. The call with a separate output comes first, since the call
    // in place changes the frame. From then on, this copy serves as the input.
    const CmImage before(frame.image);
    CmImage output, packed;
    blend.Execute(frame.image, output);
    EXPECT_EQ(PlanesOf(frame.image), PlanesOf(before));
    blend.Execute(frame.image);
    EXPECT_EQ(PlanesOf(frame.image), PlanesOf(output));
    CmGuardedImage callers(21, 13, format, 3);  // The rows have no common alignment.
    blend.Execute(before, callers.image);
    EXPECT_EQ(PlanesOf(callers.image), PlanesOf(output));

    CmImageColorFormatConvert(BGRA, 0).Execute(before, packed);
    // Computes the expected pixel independently: it blends in BGRA, converts that one pixel to the
    // frame's format and compares it with the output. The tolerance of 2 allows for rounding in
    // the conversions.
    const auto expect = [&](std::uint64_t x, std::uint64_t y, const Pixel& drawn) {
        const Bytes from = PixelOf(packed, x, y);
        Pixel colour;
        // The overlay's colours are already multiplied by alpha, so they are added without scaling
        // and only the frame is weighted. With a frame byte of 100, the blue of the half pixel
        // gives 20 + 100 * 127 / 255 = 69. For the opaque pixel, the frame's part is zero.
        for (int c = 0; c < 4; ++c) colour[c] = static_cast<std::uint8_t>(drawn[c] + from[c] * (255 - drawn[3]) / 255);
        CmImage blended = MakePlain(1, 1, BGRA, colour);
        CmImageColorFormatConvert(format, before.GetAttributes().subColorFormat, 0).Execute(blended);
        EXPECT_THAT(PixelOf(output, x, y), IsNear(PixelOf(blended, 0, 0), 2)) << x << ", " << y;
    };
    // Both points lie where a whole 2x2 chroma block is inside one band: columns 6 and 7 are
    // opaque, columns 8 and 9 are half covered. At a band's edge, the chroma would mix two colours
    // and this formula would not hold.
    expect(6, 7, opaque);
    expect(9, 8, half);
    for (std::uint64_t y = 0; y < 13; ++y)
        for (std::uint64_t x = 0; x < 21; ++x) {
            // A chroma sample at an edge is only partly covered.
            const bool isFar = x < 4 || x >= 12 || y < 4 || y >= 12, isOutside = x < 5 || x >= 11 || y < 5 || y >= 11;
            // Outside the drawn columns 5 to 10, the first byte must be unchanged, which is luma
            // in the planar formats. Whole pixels are compared only further out, because the
            // chroma sample for columns 4 and 5 also serves column 4, and the one for columns 10
            // and 11 also serves column 11. The rows behave alike.
            const Bytes pixel = PixelOf(output, x, y), was = PixelOf(before, x, y);
            ASSERT_TRUE(!isFar || pixel == was) << x << ", " << y;
            ASSERT_TRUE(!isOutside || pixel[0] == was[0]) << x << ", " << y;
        }
}
INSTANTIATE_TEST_SUITE_P(, CmAlphaBlend,
                         testing::Values(Gray, RGB24, BGR24, RGB32, BGR32, RGBA, BGRA, YCbCr420_Planar, YCbCr422_Planar,
                                         YCbCr444_Planar));

TEST(AlphaBlend, FollowsFramesOfOtherSizesAndFormats) {
    // One object draws on all five frames, so nothing that it keeps from one frame may spoil the
    // next. The steps change only the byte order, then the pixel size, then the frame size and
    // finally both sizes.
    CmAlphaBlendOverlay blend(MakePlain(2, 2, RGBA, {200, 0, 0, 255}),
                              SmOverlayPlacement(ScaleWithImage | IgnorePixelAspectRatio));
    for (const auto& [size, format] : {std::pair{8, BGRA}, {8, RGBA}, {8, BGR24}, {16, RGBA}, {6, RGB24}}) {
        CmImage frame = MakePatternImage(size, size, format), output;
        blend.Execute(frame, output);
        // The last pixel is checked because only an overlay that was scaled to the full frame
        // reaches it. Red is byte 0 in the formats that begin with red and byte 2 in the others.
        EXPECT_EQ(PixelOf(output, size - 1, size - 1)[format == RGBA || format == RGB24 ? 0 : 2], 200);
        EXPECT_EQ(PixelOf(output, size - 1, size - 1)[1], 0);
    }
    // Chroma samples in the middle are covered completely or in part.
    CmAlphaBlendOverlay logo(MakePlain(4, 4, BGRA, {20, 60, 100, 128}), SmOverlayPlacement());
    // A centred logo of 4 columns begins at column 2 of 8, where it covers whole chroma pairs, but
    // at column 3 of 10, where it cuts a pair on either side.
    for (const auto& [size, format, subFormat] : {std::tuple{8, YCbCr420_Planar, BT601},
                                                  {10, YCbCr420_Planar, BT601},
                                                  {10, YCbCr420_Planar, JFIF},
                                                  {10, YCbCr422_Planar, JFIF},
                                                  {10, Gray, JFIF}}) {
        CmImage frame = MakePlain(size, size, format, {90, 100, 140}, subFormat), expected;
        // The clone draws a frame that the original has not seen yet, while the original has
        // already drawn the earlier ones. Both must give the same bytes.
        logo.CloneOverlay()->Execute(frame, expected);
        logo.Execute(frame);
        EXPECT_EQ(PlanesOf(frame), PlanesOf(expected)) << size << ", " << static_cast<int>(format);
    }
}

TEST(AlphaBlend, RefusesWhatItCannotDrawAndLeavesItAlone) {
    EXPECT_EQ(FailureOf([] { CmAlphaBlendOverlay(MakePatternImage(2, 2, RGB32), SmOverlayPlacement()); }),
              "2 An overlay with an alpha channel is required for alpha blend");
    CmAlphaBlendOverlay blend(MakePlain(2, 2, BGRA, {1, 2, 3, 255}), SmOverlayPlacement());
    // The output starts with a size and format unlike the frame's, so that allocating it before
    // the failure would show in its planes.
    CmImage frame = MakePatternImage(8, 8, NV12), output = MakePatternImage(3, 3, Gray);
    const auto before = PlanesOf(frame), beforeOutput = PlanesOf(output);
    EXPECT_THAT(FailureOf([&] { blend.Execute(frame, output); }), testing::StartsWith("0 Unable to convert"));
    EXPECT_THAT(FailureOf([&] { blend.Execute(frame); }), testing::StartsWith("0 Unable to convert"));
    EXPECT_EQ(PlanesOf(frame), before);
    EXPECT_EQ(PlanesOf(output), beforeOutput);
}

// --- Tint ---

struct SmTintCase {
    // Becomes the suffix of the test's name, so it must be unique and may hold only letters and
    // digits.
    const char* name;
    SmColorFormat format;
    SmSubColorFormat subFormat;
    std::uint8_t opacity;
    Bytes expected;  // For a frame that is 100 everywhere, and the tint 200, 100, 50.
};
// GoogleTest finds this function through the argument's namespace and shows the name instead of
// the raw bytes of the struct.
void PrintTo(const SmTintCase& c, std::ostream* out) { *out << c.name; }
class CmTints : public testing::TestWithParam<SmTintCase> {};

TEST_P(CmTints, AreExact) {
    const SmTintCase& c = GetParam();
    CmImage mask = MakePlain(2, 2, Gray, {0}, FullRange);
    // Marks one cell with 1 rather than 255, since a cell counts as marked if it is not zero. On
    // the frame of 8x6, it covers columns 0 to 3 and rows 0 to 2.
    SetPixels(mask, 0, 0, 1, 1, {1});
    CmSemitransparentMaskOverlay tint(mask, 200, 100, 50, c.opacity);
    CmImage frame = MakePlain(8, 6, c.format, {100, 100, 100, 100}, c.subFormat), output;
    const CmImage before(frame);
    tint.Execute(frame, output);
    tint.Execute(frame);
    EXPECT_EQ(PlanesOf(frame), PlanesOf(output));
    EXPECT_EQ(PixelOf(output, 0, 0), c.expected);
    EXPECT_EQ(PixelOf(output, 3, 2), c.expected);
    // Column 4 is the first one past the cell, but the row checked below is 4 and not 3. With
    // 4:2:0, the three chroma rows are split so that rows 0 and 1 belong to the marked cell, and
    // chroma row 1 also serves luma row 3.
    EXPECT_EQ(PixelOf(output, 4, 2), PixelOf(before, 4, 2));
    EXPECT_EQ(PixelOf(output, 3, 4), PixelOf(before, 3, 4));
}
// At opacity 51, GetTint makes 200 * 51 / 255 = 40 from red and a frame weight of 52428 / 65536.
// That leaves 79.998 of the frame's 100, which counts as 79, so the sum is 119 and not 120. BT601
// luma is 16 + 51.36 + 50.41 + 4.90 = 122.67, which rounds to 123.
INSTANTIATE_TEST_SUITE_P(, CmTints,
                         testing::Values(SmTintCase{"Replaces", RGB24, NotApplicable, 255, {200, 100, 50}},
                                         SmTintCase{"IsInvisible", BGR24, NotApplicable, 0, {100, 100, 100}},
                                         SmTintCase{"BlueFirst", BGR24, NotApplicable, 51, {89, 99, 119}},
                                         SmTintCase{"KeepsAlpha", RGBA, NotApplicable, 51, {119, 99, 89, 100}},
                                         SmTintCase{"VideoRange", YCbCr420_Planar, BT601, 255, {123, 91, 175}},
                                         SmTintCase{"FullRangeChroma", YCbCr422_Planar, JFIF, 255, {124, 86, 182}},
                                         SmTintCase{
                                             "OtherChromaScaling", YCbCr444_Planar, FullRange, 255, {124, 86, 182}},
                                         SmTintCase{"GrayHasLumaOnly", Gray, BT601, 255, {123}}),
                         [](const auto& info) { return std::string(info.param.name); });

// Each mask cell marks the samples that it covers. Samples after the last complete group of 8, 4 or 2 are not tinted.
TEST(SemitransparentMask, FindsTheCellsOfPlanarFrames) {
    // Tints a black frame with opaque white and draws the tinted samples of a row as '#'. The mask
    // has one row and the frame two, so reading row 1 also shows that a mask row is repeated.
    const auto marksOf = [](std::uint64_t width, const Bytes& cells) {
        CmImage mask = MakePlain(cells.size(), 1, Gray, {0}, FullRange);
        std::copy(cells.begin(), cells.end(), mask.Allocator().GetWriteablePlane(0).GetData());
        CmImage frame = MakePlain(width, 2, Gray, {0}, JFIF);
        CmSemitransparentMaskOverlay(mask, 255, 255, 255, 255).Execute(frame);
        std::string marks;
        for (std::uint64_t x = 0; x < width; ++x) marks += PixelOf(frame, x, 1)[0] != 0 ? '#' : '.';
        return marks;
    };
    // 20 samples in groups of 8 need 3 cells, but only 16 samples form complete groups. The last 4
    // stay untinted although their cell is set.
    EXPECT_EQ(marksOf(20, {1, 0, 1}), "########............");
    // Groups of 8 would need 2 cells, so groups of 4 are chosen, and samples 8 and 9 are left
    // over.
    EXPECT_EQ(marksOf(10, {0, 1, 1}), "....####..");
    EXPECT_EQ(marksOf(5, {1, 0, 1}), "##...");
    EXPECT_EQ(marksOf(5, {1, 0, 1, 0, 1}), "#.#.#");
    // This is the case of a chroma plane whose mask is as wide as the luma plane: 3 is half of 5,
    // rounded up, so samples 0, 1 and 2 read cells 0, 2 and 4.
    EXPECT_EQ(marksOf(3, {1, 0, 0, 1, 1}), "#.#");
    // With exactly twice as many cells as samples, SplitPairs picks every second cell in place of
    // the runs. It must choose the same columns as GetColumn.
    EXPECT_EQ(marksOf(3, {1, 0, 0, 1, 9, 0}), "#.#");
    EXPECT_EQ(marksOf(6, {1, 0, 9}), "##..##");
    // One cell matches a group of 8, and a width of 2 has no complete group, so nothing is tinted.
    EXPECT_EQ(marksOf(2, {1}), "..");
    // No group size and no half width fits, so the column is x * 4 / 9. Samples 0 to 2 get cell 0,
    // 3 and 4 get cell 1, 5 and 6 get cell 2, 7 and 8 get cell 3.
    EXPECT_EQ(marksOf(9, {0, 1, 0, 1}), "...##..##");
}

TEST(SemitransparentMask, RefusesBeforeItWrites) {
    const CmImage mask = MakePlain(2, 2, Gray, {1}, FullRange);
    CmImage turned(mask);
    turned.GetAttributes().orientation.verticalFlip = true;
    // Runs both forms of Execute and expects the same message from each. GetTint throws before
    // anything is allocated or written, so the frame keeps its bytes and the output stays 3x3. The
    // number before the message is the error code, 2 for OutOfRange and 1 for InvalidState.
    const auto failureOf = [](const CmImage& marks, CmImage frame) {
        const auto before = PlanesOf(frame);
        CmSemitransparentMaskOverlay tint(marks, 1, 2, 3, 4);
        const std::string failure = FailureOf([&] { tint.Execute(frame); });
        EXPECT_EQ(PlanesOf(frame), before);
        CmImage output = MakePatternImage(3, 3, Gray);
        EXPECT_EQ(FailureOf([&] { tint.Execute(frame, output); }), failure);
        EXPECT_EQ(SizeOf(output), "3x3");
        return failure;
    };
    CmImage interlaced = MakePatternImage(8, 8, Gray);
    interlaced.GetAttributes().interlacing = SmInterlacing::InterleavedTopFirst;
    EXPECT_EQ(failureOf(mask, interlaced), "2 Mask cannot be interlaced and cannot be applied to interlaced images");
    EXPECT_EQ(failureOf(turned, MakePatternImage(8, 8, Gray)), "2 Image and mask do not agree on orientation");
    EXPECT_EQ(failureOf(mask, MakePatternImage(8, 8, NV12)), "2 Mask cannot be applied to the given color format");
    // This sub-format has no entry in FindChannels, which then returns null for Gray as it does
    // for NV12.
    EXPECT_EQ(failureOf(mask, MakePlain(8, 8, Gray, {5}, SmSubColorFormat(9))),
              "2 Mask cannot be applied to the given color format");
    // GetTint looks at the attributes before it checks that the mask is valid. This message
    // therefore also needs an empty mask to count as progressive and to have the frame's
    // orientation.
    EXPECT_EQ(failureOf(CmImage(), MakePatternImage(8, 8, Gray)), "1 No valid image data");
}

// --- Colour key ---

// Draws white pictures whose right half has the key colour on frames of all formats.
class CmColorKey : public testing::TestWithParam<std::tuple<SmColorFormat, SmColorFormat>> {};

TEST_P(CmColorKey, LetsTheFrameShowThrough) {
    const auto [overlayFormat, frameFormat] = GetParam();
    const bool isRGB = IsRGB(overlayFormat);
    const SmSubColorFormat subFormat = isRGB ? NotApplicable : JFIF;
    // White and the key colour, as the bytes of a pixel or one byte for each plane.
    const Pixel white = isRGB ? Pixel{255, 255, 255, 255} : Pixel{255, 128, 128};
    const Pixel key = isRGB ? Pixel{10, 90, 20, 255} : Pixel{50, 60, 70};
    CmImage overlay = MakePlain(8, 8, overlayFormat, white, subFormat);
    const CmImage hole = MakePlain(4, 8, overlayFormat, key, subFormat);
    // This allocator refers to the overlay's own memory, so copying into the cropped area puts the
    // key colour into columns 4 to 7 of the overlay.
    CmStaticImageAllocator right(overlay.Allocator());
    right.Crop(4, 0, 4, 8);
    CmImageBufferHelpers::CopyAllocatorContents(hole.Allocator(), right);

    for (const auto& [width, height] : {std::pair{8, 8}, {21, 13}}) {
        CmGuardedImage frame(width, height, frameFormat);
        const CmImage before(frame.image);
        // Only BGRA compares the fourth byte. The other formats get a 7 there, which no overlay
        // pixel contains, so the key would fail to match RGB32 pixels if that byte counted.
        CmColorKeyOverlay draw(overlay, SmOverlayPlacement(AlignLeft | AlignTop),
                               {key[0], key[1], key[2], overlayFormat == BGRA ? key[3] : std::uint8_t{7}});
        CmImage output;
        draw.Execute(frame.image, output);
        EXPECT_EQ(PlanesOf(frame.image), PlanesOf(before));
        draw.Execute(frame.image);
        EXPECT_EQ(PlanesOf(frame.image), PlanesOf(output));
        CmImage drawn = MakePlain(1, 1, RGB24, {255, 255, 255});
        CmImageColorFormatConvert(frameFormat, before.GetAttributes().subColorFormat, 0).Execute(drawn);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // The white part ends at column 4 and row 8. Both are even, so no chroma sample
                // lies half inside it, and each pixel can be compared with either the drawn colour
                // or the old one. Pixels of the frame that show through must match exactly.
                const bool isDrawn = x < 4 && y < 8;
                // Converting to the full range and back may change a sample by one.
                ASSERT_THAT(PixelOf(output, x, y),
                            IsNear(isDrawn ? PixelOf(drawn, 0, 0) : PixelOf(before, x, y), isDrawn ? 1 : 0))
                    << x << ", " << y;
            }
    }
}
INSTANTIATE_TEST_SUITE_P(, CmColorKey,
                         testing::Combine(testing::Values(Gray, RGB24, RGB32, BGRA, YCbCr420_Planar, YCbCr444_Planar),
                                          testing::Values(Gray, RGB24, BGR24, RGB32, BGR32, RGBA, BGRA, YCbCr420_Planar,
                                                          YCbCr422_Planar, YCbCr444_Planar)));

// A checkerboard in which every second chroma sample has the key colour. Its size is odd, so that no plane is exactly
// half as large as another.
TEST(ColorKey, OfSubsampledPicturesNeverReachesTheFrame) {
    CmImage overlay = MakePlain(9, 7, YCbCr420_Planar, {}, JFIF);
    for (std::uint64_t i = 0; i < 3; ++i) {
        const auto& plane = overlay.Allocator().GetWriteablePlane(i);
        // Luma squares have a side of 2 and chroma squares a side of 1, so each chroma sample
        // belongs to one luma square of the same value. For example, luma (5, 2) and its chroma
        // (2, 1) are both 200.
        const std::uint64_t side = i == 0 ? 2 : 1;
        for (std::uint64_t y = 0; y < plane.height; ++y)
            for (std::uint64_t x = 0; x < plane.width; ++x)
                *plane.GetPixelAddress(x, y) = (x / side + y / side) % 2 != 0 ? 200 : 50;
    }
    // Draws the overlay once at its own size and once scaled. In either case, the chroma has to be
    // enlarged for a 4:4:4 frame, and averaging neighbours there would mix 50 with 200.
    for (const std::uint32_t flags : {0u, std::uint32_t{ScaleWithImage}}) {
        CmImage frame = MakePlain(31, 23, YCbCr444_Planar, {7, 7, 7}, JFIF);
        CmColorKeyOverlay(overlay, SmOverlayPlacement(flags), {50, 50, 50}).Execute(frame);
        // Only the frame's 7 and the visible 200 may occur. A 50 would be the key colour itself,
        // and a value in between would come from mixing it into a neighbour.
        for (const Bytes& plane : PlanesOf(frame))
            EXPECT_EQ(std::set(plane.begin(), plane.end()), (std::set<std::uint8_t>{7, 200})) << flags;
    }
}

TEST(ColorKey, FollowsTheRangeOfTheStream) {
    // The key does not occur in the white overlay, so every pixel is drawn.
    CmColorKeyOverlay draw(MakePlain(2, 2, BGR24, {255, 255, 255}), SmOverlayPlacement(), {1, 2, 3});
    // The same object meets BT601 again after JFIF, so a converted overlay kept from either stream
    // would give the wrong white: luma is 235 in the one and 255 in the other.
    for (const auto& [subFormat, white] : {std::pair{BT601, 235}, {JFIF, 255}, {BT601, 235}}) {
        CmImage frame = MakePlain(2, 2, YCbCr420_Planar, {}, subFormat);
        draw.Execute(frame);
        EXPECT_EQ(PixelOf(frame, 0, 0), (Bytes{std::uint8_t(white), 128, 128}));
    }
}

}  // namespace
