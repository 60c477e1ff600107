/*
 * Checks the lens against positions that follow from the equidistant model, and checks that
 * drawing does not read past the input. MakeLens sets up a lens in the needed order, and Lookup
 * samples its mesh by linear interpolation. With the default input of 2000 by 2000, the axis is at
 * (1000, 1000) and a ray 90 degrees off it lands 1000 pixels away.
 */
#include "Platform/Lens/FisheyeLens.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "Testing/GuardedMemory.h"

namespace NmPlatform {
namespace {

using enum SmCameraPosition;
constexpr auto Ok = SmLensStatus::Ok;

// The zoom limits are set before the view, as they apply to later views; their maximum of 180 lets
// zooms above the default 120 through, up to the cap of 150. EXPECT is used because a fatal
// assertion cannot stand in a function that returns a value.
CmFisheyeLens MakeLens(SmCameraPosition position, SmLensView view, NmPixels::SmSize output = {640, 480},
                       NmPixels::SmSize input = {2000, 2000}) {
    CmFisheyeLens lens;
    EXPECT_EQ(lens.SetParameters({.input = input, .output = output, .cameraPosition = position}), Ok);
    EXPECT_EQ(lens.SetZoomLimits({6, 180}), Ok);
    EXPECT_EQ(lens.SetView(view), Ok);
    return lens;
}

// The source position that the mesh gives to a point of the output.
SmVertex Lookup(const SmMesh& mesh, double x, double y) {
    // A point on the right edge belongs to the last cell, with a fraction of up to 1; otherwise
    // the read would go past the row.
    const auto column = std::min<std::size_t>(x / mesh.cellSize, mesh.columns - 1);
    const auto row = std::min<std::size_t>(y / mesh.cellSize, mesh.rows - 1);
    const auto mix = [](SmVertex a, SmVertex b, float t) {
        return SmVertex{std::lerp(a.x, b.x, t), std::lerp(a.y, b.y, t)};
    };
    const SmVertex *top = &mesh.vertices[row * (mesh.columns + 1) + column], *bottom = top + mesh.columns + 1;
    const double across = x / mesh.cellSize - column;
    return mix(mix(top[0], top[1], across), mix(bottom[0], bottom[1], across), y / mesh.cellSize - row);
}

TEST(FisheyeLens, ViewsLookWhereTheAnglesSayAndStandUpright) {
    // Directions are given in the fisheye picture, with y downwards. Above is towards the rim under a ceiling.
    const struct {
        const char* name;
        SmCameraPosition position;
        SmLensView view;
        // The centre is a position in the input: 45 degrees is half the radius of 1000, so 500
        // pixels from the middle. The other two are unit directions.
        SmVertex centre, up, right;
    } cases[] = {
        {"WallAhead", Wall, {0, 0, 60}, {1000, 1000}, {0, -1}, {1, 0}},
        {"WallRight", Wall, {45, 0, 60}, {1500, 1000}, {0, -1}, {1, 0}},
        {"WallUp", Wall, {0, 45, 60}, {1000, 500}, {0, -1}, {1, 0}},
        {"Ceiling", Ceiling, {0, 45, 60}, {1000, 500}, {0, -1}, {1, 0}},
        {"CeilingRight", Ceiling, {90, 45, 60}, {1500, 1000}, {1, 0}, {0, 1}},
        {"Ground", Ground, {0, -45, 60}, {1000, 1500}, {0, -1}, {1, 0}},
        {"GroundRight", Ground, {90, -45, 60}, {1500, 1000}, {-1, 0}, {0, -1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmFisheyeLens lens = MakeLens(c.position, c.view);
        const SmVertex centre = Lookup(lens.GetMesh(), 320, 240);
        EXPECT_LT(std::hypot(centre.x - c.centre.x, centre.y - c.centre.y), 0.01);
        const auto expectDirection = [&](SmVertex to, SmVertex expected) {
            const float x = to.x - centre.x, y = to.y - centre.y;
            // The cosine of the angle between them; 0.999 allows about 2.6 degrees.
            EXPECT_GT((x * expected.x + y * expected.y) / std::hypot(x, y), 0.999);
        };
        expectDirection(Lookup(lens.GetMesh(), 320, 230), c.up);
        expectDirection(Lookup(lens.GetMesh(), 330, 240), c.right);
    }
}

TEST(FisheyeLens, MeshIsWithinAQuarterOfASourcePixel) {
    for (const NmPixels::SmSize size : {NmPixels::SmSize{1280, 720}, {320, 240}, {20, 12}})
        for (const float zoom : {6, 60, 120, 150}) {
            CmFisheyeLens lens = MakeLens(Wall, {0, 0, zoom}, size);
            const double focalLength = size.width / 2.0 / std::tan(zoom * std::numbers::pi / 360);
            double worst = 0;
            // At one vertex per pixel the mesh is as fine as it gets.
            for (double y = 0.5; lens.GetMesh().cellSize > 1 && y < size.height; y += 3)
                for (double x = 0.5; x < size.width; x += 3) {
                    // The sizes are even and the samples lie at half pixels, so the distance is
                    // never 0.
                    const double dx = x - size.width / 2.0, dy = y - size.height / 2.0, distance = std::hypot(dx, dy);
                    // The angle off the axis times 2000 / pi pixels per radian, divided by the
                    // distance so that it scales dx and dy.
                    const double scale = std::atan(distance / focalLength) * 2000 / std::numbers::pi / distance;
                    const SmVertex found = Lookup(lens.GetMesh(), x, y);
                    worst = std::max(worst, std::hypot(found.x - 1000 - dx * scale, found.y - 1000 - dy * scale));
                }
            EXPECT_LE(worst, 0.25) << size.width << " " << zoom;
        }
    EXPECT_EQ(MakeLens(Wall, {0, 0, 90}, {1280, 720}).GetMesh().cellSize, 16u);
}

TEST(FisheyeLens, CorrectsAView) {
    const struct {
        SmCameraPosition position;
        SmLensView given, corrected;
    } cases[] = {{Wall, {100, -100, 170}, {90, -90, 150}},
                 {Ceiling, {190, -5, 1}, {-170, 0, 6}},
                 {Ceiling, {180, 95, 60}, {180, 90, 60}},
                 {Ground, {-550, 5, 60}, {170, 0, 60}}};
    // A copy, because Correct changes the view in place. Whole turns are removed from the pan: 190
    // - 360 is -170, and -550 + 720 is 170.
    for (auto c : cases) {
        ASSERT_EQ(MakeLens(c.position, {}).Correct(c.given), Ok);
        EXPECT_EQ(c.given, c.corrected) << c.given.pan << " " << c.given.tilt << " " << c.given.zoom;
    }
}

TEST(FisheyeLens, ReadsNoByteBehindTheLastPixel) {
    for (const NmPixels::SmPixel pixel : {NmPixels::SmPixel::Three, NmPixels::SmPixel::Four})
        for (const NmPixels::SmSize size : {NmPixels::SmSize{1, 1}, {2, 1}, {1, 2}, {2, 2}, {3, 3}}) {
            const std::uint32_t step = size.width * BytesPerPixel(pixel), outputStep = 20 * BytesPerPixel(pixel);
            NmTesting::CmGuardedMemory input(step * size.height), output(outputStep * 20);
            // The rows have no padding and end at GetEnd, so nothing separates the last pixel from
            // the end of the memory.
            const NmPixels::SmTarget source{input.GetEnd() - step * size.height, step, size.width, size.height};
            const NmPixels::SmTarget target{output.GetEnd() - outputStep * 20, outputStep, 20, 20};
            std::fill(source.data, input.GetEnd(), 77);
            ASSERT_EQ(MakeLens(Wall, {45, -45, 150}, {20, 20}, size).Draw(source, target, pixel), Ok);
            EXPECT_EQ(target.Row(10)[10 * BytesPerPixel(pixel) + 2], 77);
            // This corner of the view looks more than 90 degrees off the axis, outside the fisheye
            // circle, so 0 is expected.
            EXPECT_EQ(target.Row(19)[19 * BytesPerPixel(pixel)], 0);
        }
}

}  // namespace
}  // namespace NmPlatform
