// Tests turning, mirroring, cropping, deinterlacing, filtering and saving images.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <string>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "MediaProcessing/Image/Operations/ImageDeinterlace.h"
#include "MediaProcessing/Image/Operations/ImageFileHelpers.h"
#include "MediaProcessing/Image/Operations/ImageFilters.h"
#include "MediaProcessing/Image/Operations/ImageFlip.h"
#include "MediaProcessing/Image/Operations/NormalizeImage.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "Primitives/File/FileError.h"
#include "Testing/TemporaryFolder.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using enum SmInterlacing;

namespace {

using Bytes = std::vector<std::uint8_t>;

// Plane 0 is luma for YCbCr and gray images. For RGB it holds the whole packed pixels, so the RGB
// tests compare all their bytes with this.
Bytes LumaOf(const CmImage& image) { return BytesOf(image.Allocator().GetPlane(0)); }
// Equal addresses show that two images share their pixels, which comparing the bytes could not.
const std::uint8_t* DataOf(const CmImage& image) { return image.Allocator().GetPlane(0).GetData(); }

// All pixels of a row have the same value.
CmImage MakeRows(const Bytes& values, SmInterlacing interlacing) {
    // With one gray pixel per row, LumaOf returns the values in their stored order from top to
    // bottom.
    CmImage image = MakePatternImage(1, values.size(), Gray);
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    for (std::size_t y = 0; y < values.size(); ++y) *plane.GetPixelAddress(0, y) = values[y];
    image.GetAttributes().interlacing = interlacing;
    return image;
}

// --- Orientation ---

// Returns the pixels of the upright picture. The quarter turns come before the flips.
std::vector<std::vector<Bytes>> Show(const CmImage& image) {
    // NV12 keeps Cb and Cr as pairs in one plane. They are split first, and the recursive call
    // then reads the orientation and interlacing from the planar image, so the conversion has to
    // carry them over.
    if (image.GetColorFormat() == NV12) {
        CmImage planar;
        CmImageColorFormatConvert(YCbCr420_Planar, 0).Execute(image, planar);
        return Show(planar);
    }
    CmImage full;
    // At full chroma resolution, each pixel has its own Cb and Cr, so they can be turned together
    // with the luma. The conversion also resolves which chroma row belongs to which field. RGB
    // formats stay as they are.
    CmImageColorFormatConvert(IsYCbCrOrGray(image.GetColorFormat()) ? YCbCr444_Planar : image.GetColorFormat(), 0)
        .Execute(image, full);
    // An element is one pixel with its bytes from all planes appended in plane order, for example
    // Y, Cb, Cr. Moving elements therefore keeps the colours with their luma.
    std::vector<std::vector<Bytes>> rows(full.GetHeight(), std::vector<Bytes>(full.GetWidth()));
    for (std::uint64_t i = 0; i < full.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = full.Allocator().GetPlane(i);
        for (std::size_t y = 0; y < rows.size(); ++y)
            for (std::size_t x = 0; x < rows[y].size(); ++x) {
                const std::uint8_t* const pixel = plane.GetPixelAddress(x, y);
                rows[y][x].insert(rows[y][x].end(), pixel, pixel + plane.bytesPerPixel);
            }
    }
    const SmImageOrientation& orientation = image.GetAttributes().orientation;
    // Each pass turns the picture a quarter counterclockwise, so the rightmost column becomes the
    // top row. A single row A, B becomes a column with B above A, because turned[0][0] reads
    // rows[0][2 - 1 - 0].
    for (std::uint32_t turn = 0; turn < orientation.quarterTurns; ++turn) {
        std::vector<std::vector<Bytes>> turned(rows[0].size(), std::vector<Bytes>(rows.size()));
        for (std::size_t y = 0; y < turned.size(); ++y)
            for (std::size_t x = 0; x < turned[y].size(); ++x) turned[y][x] = rows[x][rows[0].size() - 1 - y];
        rows = turned;
    }
    // The flips must follow the turns. After one quarter turn, reversing the rows reverses what
    // were the stored columns, so the other order would show a different picture.
    if (orientation.verticalFlip) std::reverse(rows.begin(), rows.end());
    if (orientation.horizontalMirror)
        for (auto& row : rows) std::reverse(row.begin(), row.end());
    return rows;
}

class CmOrientations : public testing::TestWithParam<SmColorFormat> {};

// The upright picture must stay the same, however the pixels are turned or mirrored.
TEST_P(CmOrientations, AllLeadIntoEachOther) {
    // The sizes cover even and odd widths and heights, and a single pixel. Odd sizes matter
    // because the last chroma sample then belongs to only one luma column or row.
    for (const auto& [width, height] : {std::pair{6, 4}, {1, 1}, {5, 4}, {4, 7}, {3, 5}}) {
        if (GetParam() == NV12 && width == 1) continue;  // A caller's NV12 needs a pair.
        // Runs all pairs of 16 source and 16 target orientations. The remainder selects the source
        // and the quotient the target: 37 goes from 5 (one turn and one flip) to 2 (two turns).
        for (std::uint32_t combination = 0; combination < 16 * 16; ++combination) {
            // The two low bits are the number of quarter turns, from 0 to 3. The next two bits are
            // the flips.
            const auto orientation = [](std::uint32_t bits) {
                return SmImageOrientation{bits & 3, (bits & 4) != 0, (bits & 8) != 0};
            };
            const SmImageOrientation from = orientation(combination % 16), to = orientation(combination / 16);
            SCOPED_TRACE(testing::Message()
                         << width << "x" << height << " from " << combination % 16 << " to " << combination / 16);
            CmGuardedImage input(width, height, GetParam());
            input.image.GetAttributes().orientation = from;
            // The copy is made before the operation runs, so that the same input goes through both
            // the two-image and the in-place variant.
            CmImage output, itself(input.image);
            CmNormalizeImageOrientation operation(to);
            operation.Execute(input.image, output);
            operation.Execute(itself);
            ASSERT_EQ(output.GetAttributes().orientation, to);
            // The result must be expressed with at most one turn, although the target may ask for
            // three. Two turns, for instance, have to come back as both flips. The comparison
            // above must therefore treat equivalent orientations as equal.
            ASSERT_LE(output.GetAttributes().orientation.quarterTurns, 1u);
            ASSERT_EQ(Show(output), Show(input.image));
            ASSERT_EQ(Show(itself), Show(input.image));
            // Both variants have to settle on the same format, also where turning the picture
            // makes another chroma layout necessary.
            ASSERT_EQ(itself.GetColorFormat(), output.GetColorFormat());
        }
    }
}
// GoogleTest accepts only letters, digits and underscores in these names, so the number of the
// format is appended to a word.
INSTANTIATE_TEST_SUITE_P(, CmOrientations,
                         testing::Values(Gray, RGB24, BGR32, RGBA, YCbCr420_Planar, YCbCr422_Planar, YCbCr444_Planar,
                                         NV12),
                         [](const auto& info) { return "Format" + std::to_string(static_cast<int>(info.param)); });

TEST(NormalizeImageOrientation, TurnsSizesAndRatioAlong) {
    // The display width is 640 * 1.25 = 800. After the turn, the ratio is 1 / 1.25 = 0.8 and the
    // display size is 480x800, so the long side is still 800.
    CmImage image = MakePatternImage(640, 480, RGB24);
    CmStandardImageAttributes& attributes = image.GetAttributes();
    attributes.orientation.quarterTurns = 1;
    attributes.pixelAspectRatio = 1.25;
    image.SetDisplayWidth(800);
    CmImage output;
    CmNormalizeImageOrientation().Execute(image, output);
    EXPECT_EQ(SizeOf(output), "480x640");
    EXPECT_DOUBLE_EQ(output.GetAttributes().pixelAspectRatio, 0.8);
    EXPECT_EQ(output.GetDisplayWidth(), 480u);
    EXPECT_EQ(output.GetDisplayHeight(), 800u);
    // Row 9 of the output is the input column 640 - 1 - 9 = 630, and column 7 of the output is the
    // input row 7.
    EXPECT_EQ(*output.Allocator().GetPlane(0).GetPixelAddress(7, 9),
              *image.Allocator().GetPlane(0).GetPixelAddress(630, 7));

    // The reference still points into the image, which has its quarter turn left. Turning would
    // make columns of the rows, and the fields could no longer be described by rows.
    attributes.interlacing = InterleavedTopFirst;
    EXPECT_EQ(FailureOf([&] { CmNormalizeImageOrientation().Execute(image); }), "1 Cannot rotate interlaced images");
    // Without a turn, rows stay rows. The flip is therefore allowed for an interlaced image, and
    // the interlacing is kept.
    attributes.orientation = {0, true, false};
    CmNormalizeImageOrientation().Execute(image);
    EXPECT_EQ(image.GetAttributes().interlacing, InterleavedTopFirst);
}

TEST(NormalizeImage, MakesPixelsSquareAndNothingElse) {
    // Pixels become square by enlarging: a ratio of 1.5 widens 100 to 150, and 0.5 raises 80 to 80
    // / 0.5 = 160. With a turn, 1.5 applies to the new height, 100 * 1.5 = 150. A ratio of 0
    // changes no size and stays 0. A single field doubles its 80 rows even if square pixels are
    // not wanted. Interleaved fields must be joined before the turn, which rejects interlaced
    // images.
    const struct {
        double ratio;
        SmInterlacing interlacing;
        bool squarePixels;
        std::uint32_t quarterTurns;
        const char* size;
        double result;
    } cases[] = {
        {1.5, Progressive, true, 0, "150x80", 1},       {0.5, Progressive, true, 0, "100x160", 1},
        {0, Progressive, true, 0, "100x80", 0},         {0, Progressive, true, 1, "80x100", 0},
        {1.5, Progressive, false, 0, "100x80", 1.5},    {1.5, Progressive, true, 1, "80x150", 1},
        {1, TopField, true, 0, "100x160", 1},           {1, TopField, false, 0, "100x160", 1},
        {1, InterleavedTopFirst, true, 1, "80x100", 1},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.ratio << " interlacing " << int(each.interlacing));
        CmImage image = MakePatternImage(100, 80, YCbCr420_Planar), output;
        image.GetAttributes().pixelAspectRatio = each.ratio;
        image.GetAttributes().interlacing = each.interlacing;
        image.GetAttributes().orientation.quarterTurns = each.quarterTurns;
        CmNormalizeImage operation(each.squarePixels, {});
        // Running a clone checks that it has the same parameters. It must come before the in-place
        // call, which changes the input.
        operation.Clone()->Execute(image, output);
        operation.Execute(image);
        for (const CmImage* result : {&output, &image}) {
            EXPECT_EQ(SizeOf(*result), each.size);
            EXPECT_NEAR(result->GetAttributes().pixelAspectRatio, each.result, 1e-9);
            EXPECT_EQ(result->GetAttributes().interlacing, Progressive);
        }
    }
    // With nothing to normalize, the output must share the pixels of the input and not copy them.
    CmImage image = MakePatternImage(100, 80, Gray), output;
    CmNormalizeImage(true, {}).Execute(image, output);
    EXPECT_EQ(DataOf(output), DataOf(image));
    // A width of 100 * 1e9 or infinity must be refused before it is converted to an integer size.
    // The flip that is still pending shows that the failed call has not started to change the
    // image.
    for (const double ratio : {1e9, std::numeric_limits<double>::infinity()}) {
        image.GetAttributes().pixelAspectRatio = ratio;
        image.GetAttributes().orientation.verticalFlip = true;
        EXPECT_EQ(FailureOf([&] { CmNormalizeImage(true, {}).Execute(image); }), "2 Resized width out of range");
        EXPECT_TRUE(image.GetAttributes().orientation.verticalFlip);
    }
}

TEST(NormalizeImage, NeedsNoMoreOfACallersMemoryThanTheResultTakes) {
    // The field of 6x4 becomes 6x8 when its lines are doubled and 8x6 when it is turned, which is
    // exactly the size of the caller's image below.
    CmImage field = MakePatternImage(6, 4, YCbCr420_Planar), output;
    field.GetAttributes().interlacing = TopField;
    field.GetAttributes().orientation.quarterTurns = 1;
    CmNormalizeImage operation(true, {});
    operation.Execute(field, output);
    CmGuardedImage callers(8, 6, YCbCr420_Planar, 3);  // The rows have no common alignment.
    // The result has to fit into the caller's planes as they are. The first run, into an ordinary
    // image, supplies the expected bytes.
    operation.Execute(field, callers.image);
    for (std::uint64_t i = 0; i < 3; ++i)
        EXPECT_EQ(BytesOf(callers.image.Allocator().GetPlane(i)), BytesOf(output.Allocator().GetPlane(i)));
}

TEST(ImageFlip, MovesWholePixelsAndLeavesSharedOnesAlone) {
    // The pattern counts the bytes from 0, so each pixel is a run of four numbers and each row has
    // eight.
    const CmImage original = MakePatternImage(2, 2, RGB32);
    const Bytes before = LumaOf(original);
    // The copy shares its pixels with the original, so the in-place flip has to detach it before
    // it writes. The last check of this test relies on that.
    CmImage image(original);
    CmImageFlipVertically().Execute(image);
    EXPECT_EQ(LumaOf(image), (Bytes{8, 9, 10, 11, 12, 13, 14, 15, 0, 1, 2, 3, 4, 5, 6, 7}));
    // The pixels and the orientation change together, so the upright picture stays the same.
    EXPECT_TRUE(image.GetAttributes().orientation.verticalFlip);
    CmImage both;
    CmImageFlipHorizontally().Execute(image, both);
    // The order of the pixels is reversed, but not the bytes within them: 12 to 15 come first and
    // still ascend.
    EXPECT_EQ(LumaOf(both), (Bytes{12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3}));
    EXPECT_EQ(LumaOf(original), before);
}

TEST(ImageFlip, LeavesEachLineTheChromaOfItsField) {
    // The heights cover all remainders of the interleaved groups of four. With six rows, rows 4
    // and 5 share chroma row 2. Flipped, they become rows 0 and 1, which would use two different
    // chroma rows, so moving the chroma rows alone is not enough.
    for (const SmInterlacing interlacing : {InterleavedTopFirst, SeparateTopFirst})
        for (const std::uint64_t height : {4, 5, 6, 7, 8}) {
            CmImage image = MakePatternImage(2, height, YCbCr420_Planar), output;
            image.GetAttributes().interlacing = interlacing;
            CmImageFlipVertically().Execute(image, output);
            EXPECT_EQ(Show(output), Show(image)) << height << " rows, interlacing " << int(interlacing);
        }
}

// --- Fields ---

TEST(ImageDeinterlace, PutsLinesWhereTheyBelong) {
    // Stacked fields are woven together: the top field 1, 2 and the bottom field 3, 4 give 1, 3,
    // 2, 4. With five rows, the top field has three. If the picture is stored upside down, the
    // shorter field comes first, so 1, 2 and 3, 4, 5 give 3, 1, 4, 2, 5. Which field is first in
    // time does not change the place of a line.
    const struct {
        SmInterlacing interlacing;
        bool flipped;
        Bytes rows, result;
    } cases[] = {
        {Progressive, false, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {InterleavedBottomFirst, false, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {SeparateTopFirst, false, {1, 2, 3, 4}, {1, 3, 2, 4}},
        {SeparateTopFirst, true, {1, 2, 3, 4}, {1, 3, 2, 4}},
        {SeparateBottomFirst, false, {1, 2, 3, 4, 5}, {1, 4, 2, 5, 3}},
        {SeparateBottomFirst, true, {1, 2, 3, 4, 5}, {3, 1, 4, 2, 5}},
        {SeparateTopFirst, false, {1}, {1}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << int(each.interlacing) << each.flipped);
        CmImage image = MakeRows(each.rows, each.interlacing), output;
        image.GetAttributes().orientation.verticalFlip = each.flipped;
        CmImageDeinterlace(true).Execute(image, output);
        CmImageDeinterlace(true).Execute(image);
        EXPECT_EQ(LumaOf(output), each.result);
        EXPECT_EQ(LumaOf(image), each.result);
        EXPECT_EQ(output.GetAttributes().interlacing, Progressive);
    }
    CmImage turned = MakeRows({1, 2, 3, 4, 5}, SeparateTopFirst);
    // After a quarter turn, the vertical flip reverses the stored columns and not the rows. The
    // field with three rows is thus still the first one.
    turned.GetAttributes().orientation = {.quarterTurns = 1, .verticalFlip = true};
    CmImageDeinterlace(true).Execute(turned);
    EXPECT_EQ(LumaOf(turned), (Bytes{1, 4, 2, 5, 3}));
    // The value 7 is no known interlacing. Both operations have to refuse it and not treat it as
    // progressive.
    CmImage image = MakeRows({1, 2}, static_cast<SmInterlacing>(7)), output;
    EXPECT_EQ(FailureOf([&] { CmImageDeinterlace(true).Execute(image, output); }), "1 Unknown interlacing format");
    EXPECT_EQ(FailureOf([&] { CmImageDeinterlaceCAVT(true, 12).Execute(image); }), "1 Unknown interlacing format");
}

TEST(ImageDeinterlace, GivesEachLineTheChromaOfItsField) {
    for (const SmColorFormat format : {YCbCr420_Planar, NV12})
        for (const SmInterlacing interlacing : {InterleavedTopFirst, SeparateTopFirst}) {
            CmImage image = MakePatternImage(2, 8, format), output;
            image.GetAttributes().interlacing = interlacing;
            const auto& chroma = image.Allocator().GetWriteablePlane(1);
            // Both layouts describe the same chroma lines. Interleaved fields alternate 10, 20,
            // 30, 40, while stacked fields have the top field's 10, 30 before the bottom field's
            // 20, 40.
            const Bytes rows = interlacing == InterleavedTopFirst ? Bytes{10, 20, 30, 40} : Bytes{10, 30, 20, 40};
            for (std::size_t y = 0; y < 4; ++y) *chroma.GetPixelAddress(0, y) = rows[y];
            CmImageDeinterlace(true).Execute(image, output);
            EXPECT_EQ(output.GetColorFormat(), YCbCr422_Planar);
            EXPECT_EQ(BytesOf(output.Allocator().GetPlane(1)), (Bytes{10, 20, 10, 20, 30, 40, 30, 40}));
        }
    CmImage field = MakePatternImage(2, 4, NV12);
    // A single field has only every second line, so its 4 rows become 8.
    field.GetAttributes().interlacing = TopField;
    CmImageDeinterlace(false).Execute(field);
    EXPECT_EQ(SizeOf(field), "2x8");
}

TEST(ImageDeinterlaceCAVT, RemovesCombsAndKeepsStillPictures) {
    const auto filter = [](const Bytes& rows) {
        CmImage image = MakeRows(rows, InterleavedTopFirst), output;
        // The filter runs on a clone, so a parameter that Clone loses would show in the results.
        CmImageDeinterlaceCAVT(true, 12).Clone()->Execute(image, output);
        return LumaOf(output);
    };
    // Rows that alternate by 150 are a comb, and the lines of the second field are replaced. In
    // the next case, neighbours differ by only 5, so the slope must stay as it is.
    EXPECT_EQ(filter({50, 200, 50, 200, 50, 200}), (Bytes{50, 50, 50, 50, 50, 50}));
    EXPECT_EQ(filter({50, 55, 60, 65, 70, 75}), (Bytes{50, 55, 60, 65, 70, 75}));
    for (const SmColorFormat format : {BGR24, NV12, YCbCr420_Planar}) {
        CmImage image = MakePatternImage(6, 6, format);
        // The colour conversion rejects RGB images that have a sub-format and YCbCr images that
        // have none.
        image.GetAttributes().subColorFormat =
            format == BGR24 ? SmSubColorFormat::NotApplicable : SmSubColorFormat::BT601;
        image.GetAttributes().interlacing = SeparateBottomFirst;
        CmImageDeinterlaceCAVT(true, 12).Execute(image);
        EXPECT_EQ(image.GetColorFormat(), YCbCr422_Planar);
    }
}

// --- Crops and filters ---

TEST(ImageCrop, CutsChromaWithLuma) {
    // The chroma can be cut along only if the corner lies on a chroma sample. Otherwise the result
    // has full chroma resolution. In 4:2:0, x and y must be even, and y a multiple of 4 for
    // interleaved fields, so y = 4 keeps the format and y = 2 does not. In 4:2:2, only x matters.
    // The width and height may be odd.
    const struct {
        SmColorFormat format;
        std::uint64_t x, y, width, height;
        SmColorFormat result;
        SmInterlacing interlacing = Progressive;
    } cases[] = {
        {YCbCr420_Planar, 0, 4, 8, 3, YCbCr420_Planar, InterleavedTopFirst},
        {YCbCr420_Planar, 0, 2, 8, 4, YCbCr444_Planar, InterleavedTopFirst},
        {YCbCr420_Planar, 2, 2, 3, 3, YCbCr420_Planar},
        {YCbCr420_Planar, 1, 0, 4, 4, YCbCr444_Planar},
        {YCbCr420_Planar, 0, 3, 4, 4, YCbCr444_Planar},
        {YCbCr422_Planar, 2, 1, 6, 1, YCbCr422_Planar},
        {YCbCr422_Planar, 1, 1, 1, 5, YCbCr444_Planar},
        {NV12, 2, 2, 4, 4, NV12},
        {NV12, 1, 2, 4, 4, YCbCr444_Planar},
        {RGB24, 1, 1, 7, 6, RGB24},
    };
    for (const auto& each : cases)
        for (const bool callersMemory : {false, true}) {
            SCOPED_TRACE(testing::Message() << int(each.format) << " at " << each.x << "," << each.y << callersMemory);
            CmGuardedImage callers(8, 7, each.format);
            CmImage input = callersMemory ? CmImage(callers.image) : MakePatternImage(8, 7, each.format), output;
            CmImage& source = callersMemory ? callers.image : input;
            // An arbitrary mark that shows whether the crop carries the attributes over.
            source.GetAttributes().reserved = 5;
            source.GetAttributes().interlacing = each.interlacing;
            // The whole picture is recorded first, because the in-place crop below changes the
            // source.
            const auto whole = Show(source);
            CmImageCrop operation(each.x, each.y, each.width, each.height);
            operation.Execute(source, output);
            std::vector<std::vector<Bytes>> expected(whole.begin() + each.y, whole.begin() + each.y + each.height);
            for (auto& row : expected)
                row = std::vector<Bytes>(row.begin() + each.x, row.begin() + each.x + each.width);
            EXPECT_EQ(Show(output), expected);
            EXPECT_EQ(output.GetColorFormat(), each.result);
            EXPECT_EQ(output.GetAttributes().reserved, 5u);
            // A crop that has to change the format is tried in place only on the image's own
            // memory, not on a caller's.
            if (callersMemory && each.result != each.format) continue;
            operation.Execute(source);
            EXPECT_EQ(Show(source), expected);
            EXPECT_EQ(source.GetAttributes().reserved, 5u);
        }
}

TEST(ImageCrop, ChangesNothingWhenItFails) {
    // Sizes of 0 and 32768 are both out of range. The width is checked first, and 32767 passes, so
    // the second failure is about the height.
    EXPECT_EQ(FailureOf([] { CmImageCrop(0, 0, 0, 32768); }), "2 Cropping area width out of range");
    EXPECT_EQ(FailureOf([] { CmImageCrop(0, 0, 32767, 32768); }), "2 Cropping area height out of range");
    CmGuardedImage callers(8, 7, RGB24);
    CmImage counted = MakePatternImage(8, 7, YCbCr420_Planar);
    for (CmImage* image : {&callers.image, &counted}) {
        const Bytes before = LumaOf(*image);
        // The first x is just past the right edge. The others overflow when the width is added:
        // the largest value plus 2 wraps to 1, and the one below it to 0. A check of the sum alone
        // would accept them.
        for (const std::uint64_t x : {std::uint64_t(8), ~std::uint64_t(0), ~std::uint64_t(1)})
            EXPECT_EQ(FailureOf([&] { CmImageCrop(x, 0, 2, 2).Execute(*image); }),
                      "3 Clipping region is outside plane");
        ASSERT_TRUE(image->IsValid());
        EXPECT_EQ(LumaOf(*image), before);
        EXPECT_EQ(SizeOf(*image), "8x7");
    }
}

TEST(ImageFilters, WorkOnWholePixels) {
    // Taking an rvalue reference lets the calls pass temporary operations of different classes.
    const auto filter = [](ImImageTransformation&& operation, SmColorFormat format) {
        CmImage image = MakePatternImage(5, 5, format);
        operation.Execute(image);
        return image.GetColorFormat();
    };
    // A filter that works on whole pixels needs chroma for each of them, so 4:2:0 becomes 4:4:4.
    // The Wiener filter turns gray and YCbCr into RGB32, but leaves RGB24 in its format.
    EXPECT_EQ(filter(CmMedianFilter(), YCbCr420_Planar), YCbCr444_Planar);
    EXPECT_EQ(filter(CmMedianFilter(), BGRA), BGRA);
    EXPECT_EQ(filter(CmWienerFilter(), Gray), RGB32);
    EXPECT_EQ(filter(CmWienerFilter(), YCbCr444_Planar), RGB32);
    EXPECT_EQ(filter(CmWienerFilter(), RGB24), RGB24);

    // Each median is taken over mostly sevens, so the single 200 in the middle has to disappear.
    // The empty image must lead to an empty output and not to a failure.
    CmImage spot = MakePatternImage(3, 3, Gray), empty, output;
    CmImageBufferHelpers::FillPlaneContents(7, spot.Allocator().GetWriteablePlane(0));
    *spot.Allocator().GetWriteablePlane(0).GetPixelAddress(1, 1) = 200;
    CmMedianFilter().Execute(spot);
    EXPECT_EQ(LumaOf(spot), Bytes(9, 7));
    CmWienerFilter().Execute(empty, output);
    EXPECT_FALSE(output.IsValid());
}

// --- Files ---

TEST(ImageFileHelpers, SavesABitmap) {
    const NmTesting::CmTemporaryFolder folder;
    const CmImage image = MakePatternImage(3, 2, RGB24);
    CmImageFileHelpers::SaveAsWindowsBitmap(folder / "a.bmp", image);
    // The length is given because the text contains zero bytes. The headers take 38 + 16 = 54
    // bytes (0x36). A row of three pixels has 9 bytes and is padded to 12, so two rows take 24
    // (0x18) and the file 78 (0x4E).
    const std::string headers("BM\x4E\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\3\0\0\0\2\0\0\0\1\0\x18\0\0\0\0\0\x18\0\0\0",
                              38);
    // A bitmap stores the bottom row first and blue before red, so the file starts with the bytes
    // 11, 10, 9 of the second row. Three zeros pad each row.
    const std::string pixels("\x0B\x0A\x09\x0E\x0D\x0C\x11\x10\x0F\0\0\0\2\1\0\5\4\3\x08\7\6\0\0\0", 24);
    EXPECT_EQ(NmTesting::ReadText(folder / "a.bmp"), headers + std::string(16, '\0') + pixels);
    CmImageFileHelpers::SaveAsWindowsBitmap(folder / "a.bmp", MakePatternImage(4, 1, NV12));
    // A row of four pixels has 12 bytes and needs no padding, so the file has 54 + 12 = 66 bytes.
    EXPECT_EQ(NmTesting::ReadText(folder / "a.bmp").size(), 66u);

    try {
        CmImageFileHelpers::SaveAsWindowsBitmap(folder / "missing/a.bmp", image);
        // FAIL leaves the test if nothing is thrown, so a missing exception cannot pass unnoticed.
        FAIL();
    } catch (const NmFile::CmFileError& error) {
        EXPECT_EQ(error.GetErrorCode(), NmFile::CmFileError::TruncateFile);
    }
    try {
        // On Linux, this device can be opened, but writing to it fails as if the disk were full.
        // This reaches the error after the file has been opened.
        CmImageFileHelpers::SaveAsWindowsBitmap("/dev/full", image);
        FAIL();
    } catch (const NmFile::CmFileError& error) {
        EXPECT_EQ(error.GetErrorCode(), NmFile::CmFileError::WriteFile);
    }
}

}  // namespace
