// Tests the position and size of overlays on frames of any orientation and pixel aspect ratio.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"
#include "MediaProcessing/Image/Overlays/ColorKeyOverlay.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;

namespace {

// An x or y of -1 counts as unset, so the defaults describe an aligned placement and not an exact
// one.
SmOverlayPlacement Place(std::uint32_t flags, double factor = 1.0, double x = -1.0, double y = -1.0) {
    SmOverlayPlacement placement(flags);
    placement.scalingFactor = factor;
    placement.x = x;
    placement.y = y;
    return placement;
}

// An overlay that is placed but not drawn.
class CmPlacedOverlay : public CmBaseOverlayTransformation {
public:
    using CmBaseOverlayTransformation::CmBaseOverlayTransformation;
    // The tests here never clone this overlay, so there is nothing to return.
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override { return nullptr; }
};

constexpr std::uint32_t LeftTop = AlignLeft | AlignTop, Stretch = ScaleWithImage | IgnorePixelAspectRatio;
constexpr double None = -1.0;
constexpr double NaN = std::numeric_limits<double>::quiet_NaN();
// The fields are the number of quarter turns, the vertical flip and the horizontal mirroring.
constexpr SmImageOrientation Upright, Flipped{0, true, false}, Turned{1, false, false}, TurnedThrice{3, false, false};

struct SmPlaceCase {
    const char* name;
    SmOverlayPlacement placement;
    std::uint64_t width, height;  // The size of the overlay. The frame has 640x480 pixels.
    double aspectRatio;           // The pixel aspect ratio of the overlay. The frame's is 1.
    SmImageOrientation frame;
    const char* expected;  // The column, row and size in the stored frame.
};
// GoogleTest finds this function by its name and uses it to show the parameter instead of the
// bytes of the struct.
void PrintTo(const SmPlaceCase& c, std::ostream* out) { *out << c.expected; }
class CmOverlayPlaces : public testing::TestWithParam<SmPlaceCase> {};

// Compares position and size as one text. The position is computed from the prepared overlay, as
// it is for drawing.
TEST_P(CmOverlayPlaces, AreThoseAskedFor) {
    const SmPlaceCase& c = GetParam();
    CmImage frame = MakePatternImage(640, 480, Gray), overlay = MakePatternImage(c.width, c.height, Gray), prepared;
    frame.GetAttributes().orientation = c.frame;
    overlay.GetAttributes().pixelAspectRatio = c.aspectRatio;
    const CmPlacedOverlay placed(c.placement);
    placed.CreateScaledOverlay(prepared, frame, overlay, CmBaseOverlayTransformation::SmQuality::Fast);
    const auto place = placed.GetOverlayRectangle({640, 480}, prepared);
    EXPECT_EQ(std::to_string(place.x) + "," + std::to_string(place.y) + " " + SizeOf(prepared), c.expected);
    // This passes the original overlay, whereas CreateScaledOverlay measures the turned one, so
    // both must lead to the same size.
    EXPECT_TRUE(placed.IsOverlayMatching(frame, overlay, prepared)) << "would be prepared again for every frame";
}
// The frame of 640x480 explains the numbers. Centred, 100x50 leaves 540 columns and 430 rows, and
// half of each is 270,215. At 0.9, a tenth of the frame remains, which cuts 100x100 to 64x48. In a
// turned frame, y = 0.9 applies to the stored width, which leaves 64x100. A share of 7 counts as
// 1, where a single column is kept, the last one at 639.
INSTANTIATE_TEST_SUITE_P(
    , CmOverlayPlaces,
    testing::Values(
        SmPlaceCase{"CentredByDefault", Place(0), 100, 50, 1, Upright, "270,215 100x50"},
        SmPlaceCase{"BottomIsStoredAtTheTop", Place(AlignRight | AlignBottom), 100, 50, 1, Flipped, "540,0 100x50"},
        SmPlaceCase{"TurnedWithTheFrame", Place(LeftTop), 100, 50, 1, Turned, "590,0 50x100"},
        SmPlaceCase{"TurnedTheOtherWay", Place(LeftTop), 100, 50, 1, TurnedThrice, "0,380 50x100"},
        SmPlaceCase{"WidePixelsMakeItWider", Place(LeftTop), 100, 50, 2, Upright, "0,0 200x50"},
        SmPlaceCase{"NarrowPixelsMakeItHigher", Place(LeftTop), 100, 50, 0.5, Upright, "0,0 100x100"},
        SmPlaceCase{"KeepsItsPixels", Place(LeftTop | IgnorePixelAspectRatio), 100, 50, 2, Upright, "0,0 100x50"},
        SmPlaceCase{"StretchedToTheFrame", Place(Stretch, 0.5), 9, 50, 2, Upright, "160,120 320x240"},
        SmPlaceCase{"FitsByWidth", Place(ScaleWithImage, 0.5), 100, 50, 1, Upright, "160,160 320x160"},
        SmPlaceCase{"FitsByHeight", Place(ScaleWithImage, 0.5), 50, 100, 1, Upright, "260,120 120x240"},
        SmPlaceCase{"CutToTheFrame", Place(AlignRight), 1000, 600, 1, Upright, "0,0 640x480"},
        SmPlaceCase{"ExactAndCutAtTheEdge", Place(LeftTop, 1, 0.9, 0.9), 100, 100, 1, Upright, "576,432 64x48"},
        SmPlaceCase{"ExactFromTheOtherEnd", Place(LeftTop, 1, 0.5, 0.25), 100, 50, 1, Flipped, "320,310 100x50"},
        SmPlaceCase{"ExactInATurnedFrame", Place(LeftTop, 1, 0.5, 0.25), 100, 50, 1, Turned, "430,240 50x100"},
        SmPlaceCase{"ExactCutInATurnedFrame", Place(LeftTop, 1, 0, 0.9), 100, 100, 1, Turned, "0,0 64x100"},
        SmPlaceCase{"MissingCoordinateIsNone", Place(LeftTop, 1, None, 0.5), 100, 50, 1, Upright, "0,240 100x50"},
        SmPlaceCase{"SharesAreClamped", Place(LeftTop, 1, 7, -3), 100, 50, 1, Upright, "639,0 1x50"},
        SmPlaceCase{"NoNumberIsNone", Place(LeftTop, 1, NaN, 0.5), 100, 50, 1, Upright, "0,240 100x50"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(OverlayPlacement, RefusesWhatContradictsItself) {
    const auto failureOf = [](const SmOverlayPlacement& placement) {
        return FailureOf([&] { const CmPlacedOverlay overlay(placement); });
    };
    EXPECT_EQ(failureOf(Place(ScaleWithImage, 0)), "2 Scaling factor must be positive if scaling is enabled");
    // NaN is neither above nor below 0, so a check for factors up to 0 would let it pass.
    EXPECT_EQ(failureOf(Place(ScaleWithImage, NaN)), "2 Scaling factor must be positive if scaling is enabled");
    EXPECT_EQ(failureOf(Place(AlignLeft | AlignRight)), "2 Overlay cannot be both left- and right-aligned");
    EXPECT_EQ(failureOf(Place(AlignTop | AlignBottom)), "2 Overlay cannot be both top- and bottom-aligned");
    // x alone makes the placement exact, so the top flag is required although y is unset.
    EXPECT_EQ(failureOf(Place(AlignLeft, 1, 0.5)),
              "2 Exact positioning of overlay requires top and left flags to be set");
    // Unlike -1, a coordinate of 0 is a set one.
    EXPECT_EQ(failureOf(Place(LeftTop | ScaleWithImage, 1, 0, 0)), "2 Exact positioned overlays cannot be scaled");
}

TEST(OverlayPlacement, RefusesFramesThatHaveNoPlaceForIt) {
    CmImage frame = MakePatternImage(640, 480, Gray), overlay = MakePatternImage(10, 10, Gray), prepared;
    const CmPlacedOverlay placed(SmOverlayPlacement{});
    const auto prepare = [&] {
        placed.CreateScaledOverlay(prepared, frame, overlay, CmBaseOverlayTransformation::SmQuality::Fast);
    };
    // The ratio is a divisor here: 0 makes the wanted width infinite and 1e-300 makes it enormous,
    // while -1 and NaN make the height negative and NaN. The constructor cannot refuse this,
    // because the ratio belongs to the frame.
    for (const double ratio : {0.0, -1.0, NaN, 1e-300}) {
        frame.GetAttributes().pixelAspectRatio = ratio;
        EXPECT_THAT(FailureOf(prepare), testing::HasSubstr("out of range")) << ratio;
    }
    // The frame still has the last ratio of the loop, but empty pictures are refused before a size
    // is computed from it.
    EXPECT_EQ(
        FailureOf([&] { placed.GetActualOverlaySize(frame, CmImage(), CmBaseOverlayTransformation::SmClip::No); }),
        "2 Invalid image for overlay");
    // Interlacing is checked before the prepared overlay is looked at, so it does not matter that
    // the failures above left that one empty.
    frame.GetAttributes().interlacing = SmInterlacing::SeparateTopFirst;
    EXPECT_EQ(FailureOf([&] { placed.IsOverlayMatching(frame, overlay, prepared); }),
              "2 Overlays cannot be placed on interlaced images");
}

TEST(OverlayPlacement, AShapeOfPixelsMattersByWholePixels) {
    CmImage frame = MakePatternImage(640, 480, Gray), overlay = MakePatternImage(100, 50, Gray), prepared;
    const CmPlacedOverlay placed(SmOverlayPlacement{});
    placed.CreateScaledOverlay(prepared, frame, overlay, CmBaseOverlayTransformation::SmQuality::Fast);
    const auto matches = [&](double ratio) {
        frame.GetAttributes().pixelAspectRatio = ratio;
        return placed.IsOverlayMatching(frame, overlay, prepared);
    };
    // 50 * 1.004 is 50.2 rows and 100 / 0.996 is about 100.4 columns, so the size in whole pixels
    // stays 100x50.
    EXPECT_TRUE(matches(1.004));
    EXPECT_TRUE(matches(0.996));
    // Now the size changes: 50 * 1.03 is 51.5 rows, and 100 / 0.97 is about 103 columns.
    EXPECT_FALSE(matches(1.03));
    EXPECT_FALSE(matches(0.97));
}

// The whole scaled overlay would take 3 GB.
TEST(OverlayPlacement, ScalesOnlyThePartThatStays) {
    CmImage overlay = MakePatternImage(2, 2, BGRA);
    const auto& pixels = overlay.Allocator().GetWriteablePlane(0);
    // All four bytes of a pixel get the same value: 50 and 100 in the upper row, 150 and 200 in
    // the lower one.
    for (std::uint64_t y = 0; y < 2; ++y)
        for (std::uint64_t x = 0; x < 2; ++x) std::fill_n(pixels.GetPixelAddress(x, y), 4, 50 * (1 + x + 2 * y));
    const auto cornersOf = [&](std::uint32_t flags) {
        CmImage frame = MakePatternImage(640, 480, BGRA);
        // A factor of 50 asks for 32000x24000 pixels, of which each overlay pixel covers
        // 16000x12000.
        CmColorKeyOverlay(overlay, Place(flags | Stretch, 50), {}).Execute(frame);
        const auto& drawn = frame.Allocator().GetPlane(0);
        return std::vector<int>{*drawn.GetPixelAddress(0, 0), *drawn.GetPixelAddress(320, 239),
                                *drawn.GetPixelAddress(319, 240), *drawn.GetPixelAddress(639, 479)};
    };
    // The four overlay pixels meet in the middle of the centred part, at 320,240. The two inner
    // positions lie directly beside that point and would show a shift by one pixel.
    EXPECT_EQ(cornersOf(0), (std::vector<int>{50, 100, 150, 200}));
    // The kept part begins at column 31360 and row 0, so it lies entirely within the upper right
    // overlay pixel.
    EXPECT_EQ(cornersOf(AlignRight | AlignTop), (std::vector<int>{100, 100, 100, 100}));
}

// In the upright picture, the overlay must look the same for every orientation of the stored frame.
TEST(OverlayPlacement, IsThatOfThePictureShown) {
    const CmImage upright = MakePatternImage(40, 30, RGB24), overlay = MakePatternImage(11, 6, RGB24);
    for (const SmOverlayPlacement& placement :
         {Place(LeftTop), Place(AlignRight | AlignTop), Place(AlignLeft | AlignBottom), Place(LeftTop, 1, 0.25, 0.5),
          Place(LeftTop, 1, 0.9, 0.9)}) {
        // One object draws all the frames of a placement, so it must notice when the orientation
        // changes. After a half turn the overlay has the same size, and only the comparison of
        // orientations reveals the change.
        CmColorKeyOverlay draw(overlay, placement, {});
        CmImage expected;
        draw.Execute(upright, expected);
        // The lowest two bits count quarter turns and the next two are the flip and the mirroring.
        // Some combinations describe the same picture, but each must give the same result.
        for (std::uint32_t i = 0; i < 16; ++i) {
            const SmImageOrientation orientation{i % 4, (i & 4) != 0, (i & 8) != 0};
            CmImage frame;
            // Stores the upright picture in this orientation. After drawing, the frame is turned
            // back, so that its bytes can be compared with those of the upright drawing.
            CmNormalizeImageOrientation(orientation).Execute(upright, frame);
            draw.Execute(frame);
            CmNormalizeImageOrientation().Execute(frame);
            EXPECT_EQ(BytesOf(frame.Allocator().GetPlane(0)), BytesOf(expected.Allocator().GetPlane(0)))
                << "flags " << placement.flags << ", x " << placement.x << ", orientation " << i;
        }
    }
}

}  // namespace
