/*
 * Checks the three scaling operations by what a caller sees: output size, pixel aspect ratio,
 * sample values and error text. Sizes and failures are both compared as strings, so one table can
 * hold either. A failure begins with 2 for an invalid size and with 1 for an image that cannot be
 * scaled. Pixel checks use planes filled with one value, because a constant picture must stay
 * constant whichever filter runs.
 */
#include "MediaProcessing/Image/Operations/ImageResize.h"

#include <gtest/gtest.h>

#include <limits>
#include <string>
#include <utility>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/ImageTesting.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using enum SmInterlacing;

namespace {

using Bytes = std::vector<std::uint8_t>;

// Halving only the width of 640x240 doubles the ratio from 1 to 2, unless the ratio is to be kept.
// Without upscaling, the number of pixels decides, not each side: 700x300 has 210000 against
// 153600, so the image keeps its size, while 700x100 has 70000 and is scaled although it becomes
// wider.
TEST(ImageResize, KeepsTheShapeInWhichThePictureIsShown) {
    const auto ratioOf = [](CmImageResize&& operation) {
        CmImage image = MakePatternImage(640, 240, Gray), output;
        operation.Execute(image, output);
        // The text is cut, not rounded: 640 / 700 * 100 / 240 is about 0.381 and reads 0.3.
        return SizeOf(output) + " " + std::to_string(output.GetAttributes().pixelAspectRatio).substr(0, 3);
    };
    EXPECT_EQ(ratioOf(CmImageResize(320, 240, false, true)), "320x240 2.0");
    EXPECT_EQ(ratioOf(CmImageResize(320, 240, true, true)), "320x240 1.0");
    EXPECT_EQ(ratioOf(CmImageResize(700, 300, false, false)), "640x240 1.0");
    EXPECT_EQ(ratioOf(CmImageResize(700, 100, false, false)), "700x100 0.3");
}

TEST(ImageResize, RefusesWhatCannotBeScaled) {
    EXPECT_EQ(FailureOf([] { CmImageResize(0, 0, true, true); }), "2 Resized width out of range");
    EXPECT_EQ(FailureOf([] { CmImageResize(1, 32768, true, true); }), "2 Resized height out of range");
    CmImage empty, image = MakePatternImage(64, 48, YCbCr420_Planar), output;
    EXPECT_EQ(FailureOf([&] { CmImageResize(1, 1, true, true).Execute(empty, output); }),
              "1 Cannot resize invalid image with width and/or height of 0");
    // From here on the rows belong to two fields, so 24 of 48 rows are refused. The call after
    // that keeps all 48 rows and changes only the width, using the same image after the failure.
    image.GetAttributes().interlacing = InterleavedBottomFirst;
    EXPECT_EQ(FailureOf([&] { CmImageResize(32, 24, true, true).Execute(image); }),
              "1 Cannot resize interleaved images vertically");
    CmImageResize(32, 48, true, true).Execute(image);
    EXPECT_EQ(SizeOf(image), "32x48");
}

TEST(ImageResize, ScalesAllFormatsFromAndToAnySize) {
    for (std::uint32_t format = 0; format <= 9; ++format)
        for (const std::uint32_t flags : {0u, std::uint32_t(HighQualityScaling), std::uint32_t(FastScaling)})
            for (const auto& [width, height] : {std::pair{1, 1}, {1, 9}, {9, 1}, {13, 7}, {40, 30}})
                for (const auto& [toWidth, toHeight] : {std::pair{1, 1}, {2, 5}, {16, 8}, {33, 31}}) {
                    SCOPED_TRACE(testing::Message() << format << " flags " << flags << ", " << width << "x" << height
                                                    << " to " << toWidth << "x" << toHeight);
                    CmGuardedImage input(width, height, static_cast<SmColorFormat>(format));
                    for (std::uint64_t i = 0; i < input.image.Allocator().GetPlaneCount(); ++i)
                        CmImageBufferHelpers::FillPlaneContents(77, input.image.Allocator().GetWriteablePlane(i));
                    CmImageResize operation(toWidth, toHeight, true, true);
                    operation.AddFlags(flags);
                    CmImage output;
                    operation.Execute(input.image, output);
                    ASSERT_EQ(SizeOf(output), std::to_string(toWidth) + "x" + std::to_string(toHeight));
                    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i) {
                        const Bytes bytes = BytesOf(output.Allocator().GetPlane(i));
                        // Filter weights that do not add up to one, or samples taken from outside
                        // the plane, could show here as a value other than 77.
                        ASSERT_EQ(bytes, Bytes(bytes.size(), 77));
                    }
                }
}

TEST(ImageBoundingRectangleResize, FindsTheSize) {
    using SmMode = CmImageBoundingRectangleResize::SmMode;
    constexpr double nan = std::numeric_limits<double>::quiet_NaN();
    // Fitting 640x360 into 320x240 is limited by the width and gives 320x180. Covering is governed
    // by the height, and 640 * 240 / 360 = 426.7 becomes 427. FitDown keeps the 720 columns of
    // 720x576 at 16/15 and reduces the rows to 576 * 15 / 16 = 540, so square pixels show the same
    // shape with neither side enlarged. Very flat pictures keep one row. Ratios that are zero,
    // negative, huge or NaN must end in a size error.
    const struct {
        std::uint64_t width, height;
        double ratio;
        std::uint64_t boxWidth, boxHeight;
        SmMode mode;
        const char* result;
    } cases[] = {
        {640, 360, 1, 320, 240, SmMode::Fit, "320x180"},
        {640, 360, 1, 320, 240, SmMode::Cover, "427x240"},
        {360, 640, 1, 320, 240, SmMode::Fit, "135x240"},
        {360, 640, 1, 320, 240, SmMode::Cover, "320x569"},
        // The exact width is 99.6. A width of 100 would need a height of 241.
        {83, 200, 1, 100, 240, SmMode::Fit, "100x240"},
        {200, 50, 1, 0, 100, SmMode::Fit, "400x100"},
        {200, 50, 1, 0, 100, SmMode::FitDown, "200x50"},
        {200, 50, 1, 100, 0, SmMode::FitDown, "100x25"},
        {720, 576, 16.0 / 15, 1920, 1080, SmMode::FitDown, "720x540"},
        {32767, 1, 1, 100, 100, SmMode::Fit, "100x1"},
        {18, 1, 2.5, 70, 80, SmMode::FitDown, "18x1"},
        {100, 100, 1e9, 0, 100, SmMode::Fit, "2 Resized width out of range"},
        {100, 100, 0, 100, 0, SmMode::Fit, "2 Resized height out of range"},
        {100, 100, -1, 100, 0, SmMode::Fit, "2 Resized height out of range"},
        {100, 100, nan, 0, 100, SmMode::Fit, "2 Resized width out of range"},
        {100, 100, nan, 100, 100, SmMode::Fit, "2 Resized height out of range"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.width << "x" << each.height << " into " << each.boxWidth << "x"
                                        << each.boxHeight << " mode " << int(each.mode));
        CmImage image = MakePatternImage(each.width, each.height, Gray), output;
        image.GetAttributes().pixelAspectRatio = each.ratio;
        // The same operation later scales a square picture to a different size, so the resize that
        // it keeps has to be replaced.
        CmImageBoundingRectangleResize operation(each.boxWidth, each.boxHeight, each.mode, 1);
        const std::string failure = FailureOf([&] { operation.Execute(image, output); });
        EXPECT_EQ(failure.empty() ? SizeOf(output) : failure, each.result);
        // A failure must not affect later calls.
        CmImage square = MakePatternImage(10, 10, Gray);
        EXPECT_NO_THROW(operation.Execute(square));
    }
    const auto make = [](std::uint64_t width, std::uint64_t height) {
        return FailureOf([&] { CmImageBoundingRectangleResize(width, height, SmMode::Fit, 1); });
    };
    EXPECT_EQ(make(32768, 32768), "2 Bounding rectangle width out of range");
    EXPECT_EQ(make(0, 32768), "2 Bounding rectangle height out of range");
    EXPECT_EQ(make(0, 0), "2 No bounding dimensions given");
}

TEST(ImageFilledRectangleResize, PutsTheUprightPictureIntoTheMiddle) {
    // 640x360 fits as 320x180, which leaves 30 rows above and below. On its side it is 360x640 and
    // fits as 135x240, and the left bar is 185 / 2 rounded down, so the picture covers columns 92
    // to 226. The single field counts as 640x720 and fits as 213x240, starting at 107 / 2 = 53.
    // Right and bottom are exclusive.
    const struct {
        const char* name;
        SmColorFormat format;
        std::uint32_t quarterTurns;
        SmInterlacing interlacing;
        std::uint64_t left, top, right, bottom;  // The place of the picture within 320x240.
    } cases[] = {
        {"bars above and below", YCbCr420_Planar, 0, Progressive, 0, 30, 320, 210},
        {"turned on its side", YCbCr420_Planar, 1, Progressive, 92, 0, 227, 240},
        {"a single field is twice as high", Gray, 0, BottomField, 53, 0, 266, 240},
        {"four bytes", BGRA, 3, Progressive, 92, 0, 227, 240},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        CmImage image = MakePatternImage(640, 360, each.format), output;
        // This sets the alpha bytes of BGRA to 200 as well, which tells the picture from the
        // border's opaque 255.
        for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i)
            CmImageBufferHelpers::FillPlaneContents(200, image.Allocator().GetWriteablePlane(i));
        image.GetAttributes().orientation.quarterTurns = each.quarterTurns;
        image.GetAttributes().interlacing = each.interlacing;
        CmImageFilledRectangleResize operation(320, 240, 1, true);
        operation.Execute(image, output);
        ASSERT_EQ(SizeOf(output), "320x240");
        EXPECT_EQ(output.GetAttributes().pixelAspectRatio, 1);
        const std::uint8_t black = each.format == BGRA ? 0 : 16;
        const auto& plane = output.Allocator().GetPlane(0);
        for (std::uint64_t y = 0; y < 240; ++y)
            for (std::uint64_t x = 0; x < 320; ++x) {
                const bool isInside = x >= each.left && x < each.right && y >= each.top && y < each.bottom;
                ASSERT_EQ(*plane.GetPixelAddress(x, y), isInside ? 200 : black) << x << "," << y;
                if (each.format == BGRA) {
                    ASSERT_EQ(plane.GetPixelAddress(x, y)[3], isInside ? 200 : 255);
                }
            }
        // The corner lies in the border in both three-plane cases, so it must hold the neutral
        // chroma value 128 and not the picture's 200.
        if (output.Allocator().GetPlaneCount() == 3) {
            EXPECT_EQ(*output.Allocator().GetPlane(2).GetPixelAddress(0, 0), 128);
        }
    }
}

}  // namespace
