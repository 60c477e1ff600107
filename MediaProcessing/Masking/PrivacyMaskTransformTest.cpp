/*
 * Draws small masks on generated pictures and compares the results with expectations worked out
 * here, apart from the transform under test. MakeMask turns rows of digits into a layout, one
 * digit per cell with 0 for a free cell, and CellOf tells which cell a pixel falls into, so a test
 * can decide pixel by pixel what must have changed. Blurring is checked against a plain box mean,
 * and solid colours against literal bytes. Further tests cover removable methods, grids finer than
 * the picture and input that is refused.
 */
#include "MediaProcessing/Masking/PrivacyMaskTransform.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/Masking/MasksForTests.h"

namespace NmMediaProcessing {
namespace {

using enum SmColorFormat;
using Bytes = std::vector<std::uint8_t>;

// Method 3 is black and removable, and method 6 blurs and is removable. Method 7 is too weak for small pictures.
CmPrivacyMaskLayout MakeMask(const std::vector<std::string>& rows) {
    // The selectors here are the digits used in the rows of the tests. Methods 4 and 5 share level
    // 30, so neighbouring cells can differ in selector and still need the same blur.
    CmPrivacyMaskGridDefinition methods;
    methods.AddSolidMethod(1, false, 200, 100, 50);
    methods.AddBlurryMethod(2, false, 100);
    methods.AddSolidMethod(3, true, 0, 0, 0);
    methods.AddBlurryMethod(4, false, 30);
    methods.AddBlurryMethod(5, false, 30);
    methods.AddBlurryMethod(6, true, 60);
    methods.AddBlurryMethod(7, false, 1);
    return MakeLayout(methods, rows);
}

Bytes PlaneOf(const CmImage& image, std::uint64_t index = 0) { return BytesOf(image.Allocator().GetPlane(index)); }

// Returns the cell of a pixel in an upright picture.
std::size_t CellOf(std::uint64_t pixel, std::uint64_t pixels, std::size_t cells) {
    // Cell edges lie at multiples of the exact cell width, rounded half up. With 71 pixels and 5
    // cells a cell is 14.2 wide, so the edges are 14, 28, 43, 57 and 71, and pixel 14 is the first
    // one of cell 1. The pixel must be less than the pixel count, or the result is no valid cell
    // index.
    std::size_t cell = 0;
    while (std::floor((cell + 1) * (static_cast<double>(pixels) / cells) + 0.5) <= pixel) ++cell;
    return cell;
}

// Masks a picture as stored, turns the result upright and compares it with the upright original.
// The mask is defined on the upright picture, so the same cells must be hidden whatever the stored
// orientation is.
TEST(PrivacyMaskTransform, HidesTheSameCellsInEveryOrientationAndFormat) {
    // The pattern has no symmetry, so a wrong turn or a missed flip moves a masked cell onto a
    // free one and is noticed.
    const std::vector<std::string> cells{"11020", "10000", "00210"};
    CmPrivacyMaskTransform transform(MakeMask(cells), false);
    for (int format = 0; format < 10; ++format)
        for (std::uint32_t i = 0; i < 16; ++i) {
            SCOPED_TRACE(testing::Message() << "format " << format << ", orientation " << i);
            CmImage stored = MakeSpeckledImage(71, 53, static_cast<SmColorFormat>(format));
            // The 16 rounds combine the four values of the first field with both values of each
            // flag.
            stored.GetAttributes().orientation = {i % 4, (i & 4) != 0, (i & 8) != 0};
            const Bytes before = PlaneOf(stored);
            CmImage masked, upright;
            transform.Execute(stored, masked);
            // With a separate output, the source must keep its samples. The upright original below
            // is made from it and would otherwise be masked too.
            ASSERT_EQ(PlaneOf(stored), before);
            CmNormalizeImageOrientation().Execute(masked);
            CmNormalizeImageOrientation().Execute(stored, upright);

            for (std::uint64_t index = 0; index < masked.Allocator().GetPlaneCount(); ++index) {
                const auto &plane = masked.Allocator().GetPlane(index), &original = upright.Allocator().GetPlane(index);
                // Turning may double the chroma samples, and with them the width of a border.
                const std::uint64_t border = index == 0 ? 1 : 2;
                // The clamping lets callers ask for positions beyond the right and bottom edges,
                // which count as part of the last cell. CellOf alone would return an index outside
                // the grid there.
                const auto cellAt = [&](std::uint64_t x, std::uint64_t y) {
                    return cells[CellOf(std::min(y, plane.height - 1), plane.height, 3)]
                                [CellOf(std::min(x, plane.width - 1), plane.width, 5)];
                };
                for (std::uint64_t y = 0; y < plane.height; ++y)
                    for (std::uint64_t x = 0; x < plane.width; ++x) {
                        const char cell = cellAt(x, y);
                        // The coordinates are unsigned, so at most x itself is subtracted.
                        // Otherwise the first column would wrap to a huge position, which cellAt
                        // clamps to the last one.
                        const std::uint64_t left = x - std::min(x, border), top = y - std::min(y, border);
                        // A pixel is judged only if the four corners around it lie in its own
                        // cell. Rounded edges can shift by a sample when the picture is turned, so
                        // pixels next to another cell prove nothing.
                        if (cellAt(left, top) != cell || cellAt(x + border, top) != cell ||
                            cellAt(left, y + border) != cell || cellAt(x + border, y + border) != cell)
                            continue;
                        // This checks both directions: a masked sample must differ from the
                        // original, and a free one must be equal. Only the first byte of a pixel
                        // is compared.
                        ASSERT_EQ(*plane.GetPixelAddress(x, y) != *original.GetPixelAddress(x, y), cell != '0')
                            << "plane " << index << " at " << x << ", " << y;
                    }
            }
        }
}

// Computes the reference value for one blurred sample directly from the definition. Positions
// outside the plane repeat the nearest edge sample, so the divisor is the full box even in a
// corner. The size must be odd to centre the box: 15 reaches 7 samples to either side.
int GetBoxMean(const ImImageMemoryAllocation::CmPlane& plane, int x, int y, std::uint64_t channel, int size) {
    int sum = 0;
    for (int row = y - size / 2; row <= y + size / 2; ++row)
        for (int column = x - size / 2; column <= x + size / 2; ++column)
            sum += plane.GetData()[std::clamp<int>(row, 0, plane.height - 1) * plane.rowStride +
                                   std::clamp<int>(column, 0, plane.width - 1) * plane.pixelStride + channel];
    // Adding half the divisor rounds to the nearest value. With size 1 this adds nothing and
    // returns the sample itself, so the caller can use the same function for samples that must not
    // change.
    return (sum + size * size / 2) / (size * size);
}

// The picture is masked in place, so a transform that reads samples it has already blurred or
// painted would fail near cells that touch. The reference is computed from a separate picture with
// the same samples.
TEST(PrivacyMaskTransform, BlursWithTheBoxMeanOfTheUnmaskedPicture) {
    const std::vector<std::string> cells{"2456002", "4217000", "0000000", "0000000", "0000000", "0040026"};
    // The sizes are a quarter of the shorter side times the level, with an even integer part
    // raised by one. For 61 rows, level 100 gives 15.25 and so 15, level 60 gives 9.15 and so 9,
    // and level 30 gives 4.575, whose 4 becomes 5. Level 1 gives 0.15, which ends as 1 and leaves
    // the cell as it was.
    const std::map<char, int> boxSizes{{'0', 1}, {'2', 15}, {'4', 5}, {'5', 5}, {'6', 9}, {'7', 1}};
    CmPrivacyMaskTransform transform(MakeMask(cells), false);
    for (const SmColorFormat format : {Gray, RGB24, BGR32, RGBA}) {
        CmGuardedImage masked(83, 61, format, 3);
        const CmImage original = MakePatternImage(83, 61, format);
        transform.Execute(masked.image);
        const auto &before = original.Allocator().GetPlane(0), &after = masked.image.Allocator().GetPlane(0);
        for (int y = 0; y < 61; ++y)
            for (int x = 0; x < 83; ++x) {
                const char cell = cells[CellOf(y, 61, 6)][CellOf(x, 83, 7)];
                // Solid cells are left out by the loop condition, as they have no entry among the
                // box sizes.
                for (std::uint64_t channel = 0; cell != '1' && channel < before.pixelStride; ++channel) {
                    // Bytes between the samples of a pixel and the start of the next one are
                    // padding. Size 1 demands that they are kept.
                    const int size = channel < before.bytesPerPixel ? boxSizes.at(cell) : 1;
                    // The last argument is a tolerance of 1 for blurred samples, which may be
                    // rounded differently, and of 0 for the others.
                    ASSERT_NEAR(after.GetPixelAddress(x, y)[channel], GetBoxMean(before, x, y, channel, size), size > 1)
                        << "format " << static_cast<int>(format) << " at " << x << ", " << y;
                }
            }
    }
}

// Returns an image with the same samples and the two chroma planes interleaved.
CmImage ToNV12(const CmImage& planar) {
    // The new image supplies the planes and their sizes, and its samples are then overwritten. The
    // input must be 4:2:0, because NV12 holds one pair of chroma samples for two by two pixels.
    // Both planes are filled in one run, which needs rows without gaps.
    CmImage image = MakePatternImage(planar.GetWidth(), planar.GetHeight(), NV12);
    const Bytes luma = PlaneOf(planar, 0), cb = PlaneOf(planar, 1), cr = PlaneOf(planar, 2);
    std::copy(luma.begin(), luma.end(), image.Allocator().GetWriteablePlane(0).GetData());
    std::uint8_t* pair = image.Allocator().GetWriteablePlane(1).GetData();
    for (std::size_t i = 0; i < cb.size(); ++i) {
        *pair++ = cb[i];
        *pair++ = cr[i];
    }
    return image;
}

// Masks the same stripes in RGB and in each chroma format, then compares the results in RGB. A
// format whose chroma stayed sharp would still show the stripes.
TEST(PrivacyMaskTransform, BlursColorsAsMuchInEveryFormat) {
    // Stripes of red and blue that are about equally bright, like a coloured coat whose pattern only chroma shows.
    CmImage stripes = MakePatternImage(128, 128, RGB24);
    for (std::uint64_t y = 0; y < 128; ++y)
        for (std::uint64_t x = 0; x < 128; ++x) {
            // Each stripe is two pixels wide and starts at an even column, so a chroma sample that
            // covers two columns lies within one colour. The brightness is about 88 for the red
            // and 92 for the blue.
            const Bytes color = x / 2 % 2 == 0 ? Bytes{200, 40, 40} : Bytes{40, 90, 240};
            std::copy(color.begin(), color.end(), stripes.Allocator().GetWriteablePlane(0).GetPixelAddress(x, y));
        }
    CmPrivacyMaskTransform transform(MakeMask({"0000", "0220", "0220", "0000"}), false);
    CmImage expected;
    transform.Execute(stripes, expected);

    for (const SmColorFormat format : {YCbCr420_Planar, YCbCr422_Planar, YCbCr444_Planar, NV12}) {
        CmImage masked;
        // NV12 takes a detour through the planar format on the way in and on the way out, and only
        // the masking itself happens in NV12. The mask has no solid cells, which that format would
        // refuse.
        CmImageColorFormatConvert(format == NV12 ? YCbCr420_Planar : format, 0).Execute(stripes, masked);
        if (format == NV12) masked = ToNV12(masked);
        transform.Execute(masked);
        if (format == NV12) CmImageColorFormatConvert(YCbCr420_Planar, 0).Execute(masked);
        CmImageColorFormatConvert(RGB24, 0).Execute(masked);
        const Bytes ours = PlaneOf(masked), theirs = PlaneOf(expected);
        // The tolerance of 10 leaves room for the rounding of two colour conversions. Free cells
        // are compared as well.
        for (std::size_t i = 0; i < ours.size(); ++i)
            ASSERT_NEAR(ours[i], theirs[i], 10) << "format " << static_cast<int>(format) << " at byte " << i;
    }
}

// One transform object serves all the cases in turn, so a colour converted for one format or range
// must not be reused for the next.
TEST(PrivacyMaskTransform, ConvertsSolidColorsWheneverTheFormatChanges) {
    struct SmCase {
        const char* name;
        SmColorFormat format;
        SmSubColorFormat subFormat;
        Bytes expected;  // An orange and a black pixel, plane after plane.
    };
    // The video range values follow BT.601: the luma of the orange is 16 + 0.257 * 200 + 0.504 *
    // 100 + 0.098 * 50, about 123, and black is 16. In the full range case the orange keeps its
    // video range value and only black moves to 0. In the planar cases both luma samples come
    // first, then both of Cb and both of Cr.
    const SmCase cases[] = {
        {"RedFirst", RGB24, SmSubColorFormat::NotApplicable, {200, 100, 50, 0, 0, 0}},
        {"UnusedFourthByteIsKept", BGR32, SmSubColorFormat::NotApplicable, {50, 100, 200, 3, 0, 0, 0, 7}},
        {"AlphaBecomesOpaque", RGBA, SmSubColorFormat::NotApplicable, {200, 100, 50, 255, 0, 0, 0, 255}},
        {"VideoRange", YCbCr444_Planar, SmSubColorFormat::BT601, {123, 16, 91, 128, 175, 128}},
        {"FullRangeCorrectsOnlyBlack", YCbCr444_Planar, SmSubColorFormat::JFIF, {123, 0, 91, 128, 175, 128}},
        {"Gray", Gray, SmSubColorFormat::BT601, {123, 16}},
    };
    CmPrivacyMaskTransform transform(MakeMask({"13"}), false);
    for (const SmCase& c : cases) {
        CmImage image = MakePatternImage(2, 1, c.format);
        image.GetAttributes().subColorFormat = c.subFormat;
        transform.Execute(image);
        Bytes all;
        for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i)
            for (const std::uint8_t sample : PlaneOf(image, i)) all.push_back(sample);
        EXPECT_EQ(all, c.expected) << c.name;
    }
}

// Covers the switch on an existing transform and the constructor argument, and shows that a clone
// takes over the current setting.
TEST(PrivacyMaskTransform, LiftsOnlyRemovableMethods) {
    const CmImage original = MakeSpeckledImage(64, 48, Gray);
    // Every call draws from the untouched original into a new image, so the results can be
    // compared with one another.
    const auto draw = [&](ImImageTransformation&& transform) {
        CmImage masked;
        transform.Execute(original, masked);
        return PlaneOf(masked);
    };
    CmPrivacyMaskTransform transform(MakeMask({"1326"}), false);
    const Bytes all = draw(std::move(*transform.Clone()));
    transform.SetSkipRemovable(true);
    const Bytes lifted = draw(std::move(*transform.Clone()));
    // Lifting must give the same bytes as a mask in which the cells of methods 3 and 6 are free.
    EXPECT_EQ(lifted, draw(CmPrivacyMaskTransform(MakeMask({"1020"}), false)));
    EXPECT_NE(lifted, all);

    // The copy shares its samples with the original until someone asks for write access. Methods 3
    // and 6 are lifted and method 7 is too weak to change anything, so the transform must find
    // that nothing is to be drawn before it makes a private copy.
    CmImage untouched = original;
    CmPrivacyMaskTransform(MakeMask({"0367"}), true).Execute(untouched);
    EXPECT_TRUE(untouched.IsShared());
}

// With 64 cells for 21 columns or a single pixel, rounding puts many cell edges on the same pixel
// and leaves cells empty. Those must neither write outside the planes nor leave a gap.
TEST(PrivacyMaskTransform, SkipsCellsWithoutPixels) {
    std::vector<std::string> cells(64);
    // A chessboard of solid and blurred cells has no free cell, so whichever cell a pixel falls
    // into, it must be masked.
    for (int row = 0; row < 64; ++row)
        for (int column = 0; column < 64; ++column) cells[row] += (row + column) % 2 == 0 ? '1' : '2';
    CmPrivacyMaskTransform transform(MakeMask(cells), false);
    CmGuardedImage tiny(1, 1, YCbCr420_Planar);
    transform.Execute(tiny.image);
    CmImage small = MakeSpeckledImage(21, 23, YCbCr420_Planar);
    transform.Execute(small);
    // The solid colour has a luma of 123, well inside the bounds, and blurred samples must be
    // averaged into them.
    EXPECT_THAT(PlaneOf(small), testing::Each(testing::AllOf(testing::Gt(20), testing::Lt(220))));
}

TEST(PrivacyMaskTransform, RefusesWhatItCannotMask) {
    CmPrivacyMaskTransform transform(MakeMask({"23"}), false);
    CmImage empty, nv12 = MakeSpeckledImage(32, 32, NV12);
    EXPECT_EQ(FailureOf([&] { transform.Execute(empty); }), "1 No valid source image data");
    // The second call shows that a refusal leaves nothing behind that lets a later attempt
    // through.
    EXPECT_THROW(transform.Execute(nv12), NmError::CmError);
    EXPECT_THROW(transform.Execute(nv12), NmError::CmError);

    // Lifting method 3 removes the only solid method in this mask. The blur of method 2 remains,
    // and NV12 accepts it.
    transform.SetSkipRemovable(true);
    nv12 = MakeSpeckledImage(32, 32, NV12);
    transform.Execute(nv12);
    // The first sample lies in the left cell, which is the blurred one.
    EXPECT_THAT(PlaneOf(nv12)[0], testing::AllOf(testing::Gt(20), testing::Lt(220)));
}

}  // namespace
}  // namespace NmMediaProcessing
