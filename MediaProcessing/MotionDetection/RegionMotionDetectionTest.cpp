/*
 * Tests motion checks, image regions, single detectors and the combined detection on small
 * synthetic pictures whose changed pixels are known exactly. MakeImage builds black pictures with
 * at most one painted block, so expected counts follow from the block's size. Feed bypasses pixel
 * comparison and hands a level to the checks, whose events gather in an SmMotionLog that must
 * outlive them. The last two tests hold the combined detection against separate detectors, and
 * against a mask that is reused between calls.
 */
#include "MediaProcessing/MotionDetection/RegionMotionDetection.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "MediaProcessing/MotionDetection/MotionForTests.h"

namespace NmMediaProcessing {
namespace {

using enum SmColorFormat;
using NmTimeStamp::CmTimeSpan;
using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;
using Times = std::vector<std::int64_t>;

// Returns a black image in which the given pixels have the given bytes.
CmImage MakeImage(std::uint64_t width, std::uint64_t height, SmColorFormat format = Gray, SmPixelRectangle area = {},
                  const Bytes& pixel = {255}) {
    CmImage image = MakePatternImage(width, height, format);
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    std::fill_n(plane.GetData(), plane.GetDataSize(), 0);
    // The default area is empty, so nothing is painted. The area must lie inside the picture, and
    // `pixel` must not have more bytes than a pixel of the format, because neither is checked
    // here.
    for (std::uint32_t y = area.rows.begin; y < area.rows.end; ++y)
        for (std::uint32_t x = area.columns.begin; x < area.columns.end; ++x)
            std::copy(pixel.begin(), pixel.end(), plane.GetPixelAddress(x, y));
    return image;
}

// The level is passed by hand, so the image only supplies the source information, with its time
// stamp moved by the given milliseconds.
void Feed(CmRegionMotionDetection& detection, double level, std::int64_t milliseconds) {
    CmImage image = MakeImage(1, 1);
    image.GetAttributes().timeStamp += CmTimeSpan::FromMilliseconds(milliseconds);
    detection.CheckMotionLevel(level, CmBasicMotionSourceInformation(image));
}

TEST(MotionCheck, StartsAndEndsWithHysteresis) {
    // The on level is 0.3 and the off level 0.1. There is one level for each millisecond.
    struct SmCase {
        const char* name;
        int onDelay, offDelay;
        std::vector<double> levels;
        Times starts, ends;
    };
    // In the second case the level 0.4 at 0 ms starts the delay, 0.2 at 1 ms is not below the off
    // level and lets it run on, and 0.4 at 2 ms completes it. In the fourth, 0.05 at 1 ms cancels
    // the delay, so it runs anew from 2 ms and motion starts at 4 ms. In the last, the level 1 at
    // 3 ms cancels the off delay, which then runs from 4 to 6 ms.
    const SmCase cases[] = {
        {"OnLevelStartsButOffLevelDoesNotEnd", 0, 0, {0.29, 0.3, 0.1, 0.09, 1}, {1, 4}, {3}},
        {"OnDelayRunsOnBetweenTheLevels", 2, 0, {0.4, 0.2, 0.4}, {2}, {}},
        {"OnlyTheOnLevelCompletesTheOnDelay", 2, 0, {0.4, 0.2, 0.2, 0.4}, {3}, {}},
        {"LowLevelRestartsTheOnDelay", 2, 0, {0.4, 0.05, 0.4, 0.4, 0.4}, {4}, {}},
        {"OffDelayRunsOnBetweenTheLevels", 0, 2, {0.4, 0, 0.2, 0}, {0}, {3}},
        {"ReturningMotionIsNotReportedAgain", 1, 2, {1, 1, 0, 1, 0, 0, 0}, {1}, {6}},
    };
    for (const SmCase& c : cases) {
        SmMotionLog log;
        // The detection keeps a copy of this check and the loop clones that copy again, yet all of
        // them write to the same log, so the events add up across copies.
        CmLoggingCheck check(log, 0.3, 0.1);
        check.SetOnDelay(CmTimeSpan::FromMilliseconds(c.onDelay));
        check.SetOffDelay(CmTimeSpan::FromMilliseconds(c.offDelay));
        CmRegionMotionDetection detection;
        detection.AddMotionCheck(check);
        for (std::size_t i = 0; i < c.levels.size(); ++i) {
            Feed(detection, c.levels[i], i);
            detection = *detection.Clone();  // A copy continues where the original was.
        }
        EXPECT_EQ(log.starts, c.starts) << c.name;
        EXPECT_EQ(log.ends, c.ends) << c.name;
    }
}

// The level -0.2 arrives as 0, which is not below the off level 0 and so cannot end the motion.
// The second start at 2 ms therefore proves that Reset made the check forget the first one.
TEST(MotionCheck, GetsClampedLevelsAndForgetsMotionOnReset) {
    SmMotionLog log;
    CmRegionMotionDetection detection;
    detection.AddMotionCheck(CmLoggingCheck(log, 1, 0));
    Feed(detection, 1.5, 0);
    detection.Reset();
    Feed(detection, -0.2, 1);
    Feed(detection, 1, 2);
    EXPECT_THAT(log.levels, ElementsAre(1, 0, 1));
    EXPECT_THAT(log.starts, ElementsAre(0, 2));
}

TEST(MotionCheck, RefusesInvalidSettings) {
    SmMotionLog log;
    CmLoggingCheck check(log);
    EXPECT_EQ(FailureOf([&] { check.SetOnAndOffLevel(std::nan(""), 2); }),
              "2 Invalid motion-on level value (must be between 0.0 and 1.0)");
    EXPECT_EQ(FailureOf([&] { check.SetOnAndOffLevel(1, -0.1); }),
              "2 Invalid motion-off level value (must be between 0.0 and 1.0)");
    EXPECT_EQ(FailureOf([&] { check.SetOnAndOffLevel(0.5, 0.6); }),
              "2 Off Level must be lower than or equal to the On Level");
    EXPECT_EQ(FailureOf([&] { check.SetOnDelay(CmTimeSpan::FromTicks(-1)); }), "2 Motion-on delay cannot be negative");
    EXPECT_THROW(check.SetOffDelay(CmTimeSpan::FromTicks(-1)), NmError::CmIntegrityError);
    CmRegionMotionDetection detection;
    // The refused calls above must have left the levels unset, since the copy made here still
    // reports a missing on level when it is fed.
    detection.AddMotionCheck(check);
    EXPECT_EQ(FailureOf([&] { Feed(detection, 0, 0); }), "2 Motion-on level must be set before checking");
}

TEST(ImageRegion, RoundsAndRefusesPositions) {
    using CmPosition = CmSimpleImageRegion::CmPosition;
    // A third of 100 pixels is (100 + 1) / 3 = 33, and half of 5 pixels is (5 + 1) / 2 = 3, so 2.5
    // is rounded up.
    EXPECT_EQ(CmPosition(1, 3).ToInteger(100), 33u);
    EXPECT_EQ(CmPosition(1, 2).ToInteger(5), 3u);
    EXPECT_EQ(FailureOf([] { CmPosition(0, 1ull << 32); }), "2 Invalid range for position");
    EXPECT_EQ(FailureOf([] { CmPosition(3, 2); }), "3 Position cannot exceed range");
    EXPECT_EQ(FailureOf([] { CmPosition(1, 2).ToInteger(0); }), "2 Invalid range for conversion");
    CmSimpleImageRegion region = MakeCellRegion(1, 1, 3, 3);
    EXPECT_THROW(region.SetTop({3, 4}), NmError::CmIntegrityError);
    EXPECT_THROW(region.SetBottom({1, 4}), NmError::CmIntegrityError);
    EXPECT_THROW(region.SetLeft({3, 4}), NmError::CmIntegrityError);
    EXPECT_THROW(region.SetRight({1, 4}), NmError::CmIntegrityError);
    EXPECT_NEAR(region.GetArea(), 1.0 / 9, 1e-12);
    // 4/6 equals the right side 2/3, so the setter accepts it and the region becomes empty.
    // Positions are compared by cross products, which need no common range.
    region.SetLeft({4, 6});
    EXPECT_EQ(region.GetArea(), 0);
}

TEST(RegionDetector, CountsDifferencesAboveTheThreshold) {
    struct SmCase {
        const char* name;
        SmColorFormat format;
        double sensitivity;
        Bytes still, changed;
    };
    // Each pair of pixels lies on either side of the limit. A sensitivity of 0.9 leaves 0.1 of the
    // range: 21 whole levels in the first case, but about 25.5 levels for colour, where the
    // fraction is kept. A sensitivity of 7 acts as 1, so a difference of one level already counts.
    const SmCase cases[] = {
        {"VideoRange", YCbCr420_Planar, 0.9, {21}, {22}},
        {"SensitivityIsClamped", Gray, 7, {0}, {1}},
        {"ColorKeepsTheFractionOfALevel", RGB24, 0.9, {85, 0, 0}, {86, 0, 0}},
        {"BlueFirst", BGR24, 0.9, {223, 0, 0}, {224, 0, 0}},
        {"FourthByteIsIgnored", RGBA, 0.9, {0, 43, 0, 255}, {0, 44, 0, 0}},
        {"BlueFirstOfFour", BGR32, 0.9, {0, 0, 85, 255}, {0, 0, 86, 0}},
    };
    for (const SmCase& c : cases) {
        const CmSimpleRegionDetector detector({}, c.sensitivity);
        const auto detect = [&](const Bytes& pixel) {
            return detector.DetectExt(MakeImage(70, 4, c.format),
                                      MakeImage(70, 4, c.format, {{60, 70}, {1, 3}}, pixel));
        };
        EXPECT_EQ(detect(c.still), (SmDetectionResult{0, 280})) << c.name;
        EXPECT_EQ(detect(c.changed), (SmDetectionResult{20, 280})) << c.name;
    }
    EXPECT_THROW(CmSimpleRegionDetector({}, 1).Detect(MakeImage(4, 4, NV12), MakeImage(4, 4, NV12)),
                 NmError::CmIntegrityError);
}

TEST(RegionDetector, CoversTheSamePartOfTheSceneInEveryOrientation) {
    CmRegionMotionDetection detection;
    detection.AddDetector({MakeCellRegion(1, 0, 5, 3), 0.9});
    // The 16 passes combine four rotations with both flips. One detection serves them all, so a
    // plan kept from the previous orientation would give wrong rectangles. The sides 35 and 27
    // divide evenly by 5 and 3, which keeps rounding out of the result.
    for (std::uint32_t i = 0; i < 16; ++i) {
        const SmImageOrientation orientation{i % 4, (i & 4) != 0, (i & 8) != 0};
        CmImage before = MakeImage(35, 27), after = MakeImage(35, 27, Gray, {{7, 14}, {0, 9}}), mask;
        for (CmImage* image : {&before, &after}) {
            CmNormalizeImageOrientation(orientation).Execute(*image);
            image->GetAttributes().orientation = orientation;
        }
        EXPECT_EQ(detection.GetMotionLevel(before, after), 1) << i;
        detection.UpdateMotionMask(before, after, mask, 0);
        // A level of 1 only shows that the region lies within the white block. Equal bytes show
        // that it covers the block exactly.
        EXPECT_EQ(BytesOf(mask.Allocator().GetPlane(0)), BytesOf(after.Allocator().GetPlane(0))) << i;
        EXPECT_EQ(mask.GetAttributes().orientation, orientation);
    }
}

TEST(RegionDetector, PaintsTheMaskThatTheFlagsAskFor) {
    // The first pixel has changed, the second has not, and the last two are outside the region.
    struct SmCase {
        const char* name;
        std::uint32_t flags;
        SmColorFormat given, expected;
        Bytes bytes;
    };
    // The kept masks show the pattern outside the region, such as the 8 in the fourth case, while
    // replaced masks are 0 there. Unchanged pixels inside the region are cleared. A fourth byte
    // without alpha stays as it was: 3 and 7 in a kept BGR32 mask, 0 in a new one.
    const SmCase cases[] = {
        {"VideoRangeGrayIsReplaced", 0, Gray, Gray, {255, 0, 0, 0}},
        {"Color", ColorMotionMask, RGBA, BGR32, {100, 255, 100, 0, 0, 0, 0, 0, 0}},
        {"Alpha", AlphaMotionMask, RGB24, BGRA, {191, 191, 191, 191, 0, 0, 0, 0, 0}},
        {"FittingAlphaIsKept", ColorMotionMask | AlphaMotionMask, RGBA, RGBA, {75, 191, 75, 191, 0, 0, 0, 0, 8}},
        {"FourthByteIsKept", ColorMotionMask, BGR32, BGR32, {100, 255, 100, 3, 0, 0, 0, 7, 8}},
        {"ThreeBytes", ColorMotionMask, RGB24, RGB24, {100, 255, 100, 0, 0, 0, 6}},
    };
    const CmSimpleRegionDetector detector(MakeCellRegion(0, 0, 2, 1), 0.9);
    for (const SmCase& c : cases) {
        CmImage mask = MakePatternImage(4, 1, c.given);
        EXPECT_EQ(detector.UpdateMotionMask(MakeImage(4, 1), MakeImage(4, 1, Gray, {{0, 1}, {0, 1}}), mask, c.flags),
                  0.5);
        Bytes bytes = BytesOf(mask.Allocator().GetPlane(0));
        bytes.resize(c.bytes.size());
        EXPECT_EQ(bytes, c.bytes) << c.name;
        EXPECT_EQ(mask.GetColorFormat(), c.expected) << c.name;
    }
}

TEST(RegionMotionDetection, EqualsTheSumOfItsDetectors) {
    // The regions overlap and differ in sensitivity. In the small picture many are empty, also at the borders.
    std::vector<CmSimpleRegionDetector> detectors{{{}, 0.7}, {MakeCellRegion(0, 5, 2, 64), 0.9}};
    // Leaving out every seventh cell makes gaps, and 3511 cells remain. With 17 rows, cell row 0
    // reaches from edge 0 to (17 + 32) / 64 = 0, so it is empty.
    for (std::uint64_t cell = 0; cell < 64 * 64; ++cell)
        if (cell % 7 != 3) detectors.emplace_back(MakeCellRegion(cell / 64, cell % 64, 64, 64), cell % 5 ? 0.9 : 0.5);
    CmRegionMotionDetection detection;
    for (const CmSimpleRegionDetector& detector : detectors) detection.AddDetector(detector);

    // The second pass changes the size. The third keeps the size but has a new sensitivity, so it
    // fails if the detection still uses the groups or limits of the pass before.
    for (const std::uint32_t side : {20u, 150u, 150u}) {
        const CmGuardedImage after(side, side - 3, Gray, 5);
        const CmImage before = MakeImage(side, side - 3);
        SmDetectionResult sum;
        double weighted = 0;
        for (const CmSimpleRegionDetector& detector : detectors) {
            const SmDetectionResult own = detector.DetectExt(before, after.image);
            sum = {sum.count + own.count, sum.total + own.total};
            weighted += detector.GetArea() * own.GetLevel();
        }
        CmImage mask;
        EXPECT_GT(sum.count, 0u);
        EXPECT_EQ(detection.GetMotionLevel(before, after.image), sum.GetLevel());
        EXPECT_DOUBLE_EQ(detection.UpdateMotionMask(before, after.image, mask, 0), weighted);
        if (side == 20) continue;
        detection.SetNoiseSensitivity(0.2);
        for (CmSimpleRegionDetector& detector : detectors) detector.SetNoiseSensitivity(0.2);
    }
}

TEST(RegionMotionDetection, RemovesTheMarksOfTheLastPicture) {
    const CmImage black = MakeImage(4, 1), white = MakeImage(4, 1, Gray, {{0, 4}, {0, 1}});
    CmRegionMotionDetection whole, half, none;
    whole.AddDetector({{}, 0.9});
    half.AddDetector({MakeCellRegion(1, 0, 2, 1), 0.9});
    CmImage mask;
    whole.UpdateMotionMask(black, white, mask, 0);
    // All pixels of the right half have changed, so the result is the level 1 times the area 0.5.
    // The left half must lose the white of the call before.
    EXPECT_EQ(half.UpdateMotionMask(black, white, mask, 0), 0.5);
    EXPECT_THAT(BytesOf(mask.Allocator().GetPlane(0)), ElementsAre(0, 0, 255, 255));
    EXPECT_EQ(none.UpdateMotionMask(black, white, mask, 0), 0);
    EXPECT_THAT(BytesOf(mask.Allocator().GetPlane(0)), ElementsAre(0, 0, 0, 0));
    EXPECT_EQ(none.GetMotionLevel(black, white), 0);
}

}  // namespace
}  // namespace NmMediaProcessing
