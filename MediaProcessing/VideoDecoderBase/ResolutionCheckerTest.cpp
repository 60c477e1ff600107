/*
 * Checks the output size computation with a table of named cases, each giving a source, a target
 * box, a divisor and the expected size.
 */
#include "MediaProcessing/VideoDecoderBase/ResolutionChecker.h"

#include <gmock/gmock.h>

#include <climits>
#include <string>

namespace NmMediaProcessing {
namespace {

struct SmSizeCase {
    const char* name;
    SmResolution source, target;
    std::uint32_t divisor;
    SmResolution output;
};
// GoogleTest finds this by its name and argument types, and prints the case's name instead of its
// raw bytes.
void PrintTo(const SmSizeCase& c, std::ostream* out) { *out << c.name; }
class CmOutputResolution : public testing::TestWithParam<SmSizeCase> {};

TEST_P(CmOutputResolution, OnlyShrinksAndKeepsTheShape) {
    const SmSizeCase& c = GetParam();
    const SmResolution output = CmResolutionChecker::ComputeOutputResolution(
        {.scaleDivisor = c.divisor, .targetHeight = c.target.height, .targetWidth = c.target.width}, c.source.width,
        c.source.height);
    EXPECT_EQ(output.width, c.output.width);
    EXPECT_EQ(output.height, c.output.height);
}

// In WidthLimits the box ratio 1 is below 1.78, so the height is 640 / 1.78 = 360. In
// ThinPictureKeepsARow the height is 100 / 2000 = 0.05, which rounds to 0, is raised to 1 and then
// made even as 2. TargetOverridesDivisor would give 320x180 if the divisor counted.
INSTANTIATE_TEST_SUITE_P(
    , CmOutputResolution,
    testing::Values(SmSizeCase{"WidthLimits", {1920, 1080}, {640, 640}, 1, {640, 360}},
                    SmSizeCase{"HeightLimitsAndOddBecomesEven", {1920, 1080}, {640, 300}, 1, {534, 300}},
                    SmSizeCase{"TargetOverridesDivisor", {1280, 720}, {1920, 1200}, 4, {1280, 720}},
                    SmSizeCase{"LargestTarget", {1280, 720}, {INT_MAX, INT_MAX}, 1, {1280, 720}},
                    SmSizeCase{"NegativeTargetIsNone", {1280, 720}, {-7, 100}, 4, {320, 180}},
                    SmSizeCase{"TargetOfZeroIsIgnored", {1280, 720}, {641, 0}, 1, {1280, 720}},
                    SmSizeCase{"DivisorOfZeroIsOne", {721, 481}, {-1, -1}, 0, {722, 482}},
                    SmSizeCase{"ThinPictureKeepsARow", {4000, 2}, {100, 100}, 1, {100, 2}}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace NmMediaProcessing
