// Holds every program against its formula, written out per pixel in floating point.
#include <gtest/gtest.h>
#include <hwy/targets.h>

#include <cmath>
#include <functional>
#include <valarray>

#include "Platform/Graphics/TexturesForTests.h"

namespace NmPlatform {
namespace {

using enum SmTextureFormat;
using Bytes = CmTextureMaker::Bytes;
using Color = std::valarray<double>;  // Red, green, blue and alpha from 0 to 255.
constexpr auto Ok = SmGraphicsStatus::Ok, Invalid = SmGraphicsStatus::InvalidArgument;

// A view of bytes read back from a texture, which have to outlive it. It samples them in floating
// point as a reference for the programs.
struct SmPlane {
    // Coordinates outside the plane give the nearest edge pixel, so the formulas may sample past
    // the edges. Four channels are taken as BGRA and returned red first. The factors of 1.0 are
    // needed because braces do not allow an integer variable to become a double.
    Color Load(int x, int y) const {
        const std::uint8_t* p = data + channels * (std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1));
        if (channels == 4) return {1.0 * p[2], 1.0 * p[1], 1.0 * p[0], 1.0 * p[3]};
        // One channel fills all three colours. With the two channels of chroma, the first lands in
        // [0] and the second in [1], where FromNV12 expects them.
        return {1.0 * p[0], 1.0 * p[channels - 1], 1.0 * p[0], 255};
    }
    // The small addend keeps a product that should be a whole number, but came out just below it,
    // from falling into the previous pixel.
    Color Point(double u, double v) const { return Load(std::floor(u * width + 1e-9), std::floor(v * height + 1e-9)); }
    // Pixel centres lie at halves, hence the - 0.5. With a width of 4, u = 0.5 gives 1.5, an even
    // blend of pixels 1 and 2. Near the left edge x becomes -1, and Load then repeats pixel 0.
    Color Linear(double u, double v) const {
        const int x = std::floor(u * width - 0.5), y = std::floor(v * height - 0.5);
        const double s = u * width - 0.5 - x, t = v * height - 0.5 - y;
        return (Load(x, y) * (1 - s) + Load(x + 1, y) * s) * (1 - t) +
               (Load(x, y + 1) * (1 - s) + Load(x + 1, y + 1) * s) * t;
    }

    const std::uint8_t* data;
    int width, height, channels;
};

// What a formula knows about the pixel that it computes.
struct SmPixelInput {
    int Row() const { return std::floor(v * in.height + 1e-9); }
    // Aims at the centre of the row, so a row of -1 or in.height ends at the edge row.
    Color PointInRow(int row) const { return in.Point(u, (row + 0.5) / in.height); }
    // At the centre of a row the vertical weight is 0 but for rounding, so this blends along the
    // row alone.
    Color LinearInRow(int row) const { return in.Linear(u, (row + 0.5) / in.height); }

    SmPlane in, chroma;
    int x, y, width, height;
    double u, v, k;
};
using P = const SmPixelInput&;

// Opaque, so a sum that starts from Grey(0) carries an extra 255 in alpha.
Color Grey(double value) { return {value, value, value, 255}; }

// Divides by the kernel size and not by the number of samples. The casts cut towards zero, so a
// size of 4 takes the five samples from -2 to 2 and divides by 4. White then exceeds 255, which
// CheckFormula limits.
Color Blur(P p, const std::function<Color(int)>& sample) {
    Color sum = Grey(0);
    for (int i = static_cast<int>(-0.5 * p.k); i <= static_cast<int>(0.5 * p.k); ++i) sum += sample(i);
    return sum / p.k;
}
// The steps are target pixels, so with a smaller input several of them may hit the same input
// pixel.
Color HorizontalBlur(P p) {
    return Blur(p, [&](int i) { return p.in.Point(p.u + 1.0 * i / p.width, p.v); });
}
// Uses the target's pixel numbers on the input without scaling. On a target 22 wide with an input
// 5 wide, columns 4 to 21 all read input column 4.
Color VerticalBlur(P p) {
    return Blur(p, [&](int i) { return p.in.Load(p.x, std::clamp(p.y + i, 0, p.height - 1)); });
}
// The target is divided into blocks of 0.4 * k pixels, which is 1.6 for a size of 4. All pixels of
// a block get the mean of the same 5 by 5 linear samples, one target pixel apart, around the
// block's centre.
Color Pixelation(P p) {
    const double across = p.width / (0.4 * p.k), down = p.height / (0.4 * p.k);
    const double u = (std::floor(p.u * across) + 0.5) / across, v = (std::floor(p.v * down) + 0.5) / down;
    Color sum = Grey(0);
    for (int i = 0; i < 25; ++i) sum += p.in.Linear(u + (i % 5 - 2.0) / p.width, v + (i / 5 - 2.0) / p.height);
    return sum / 25.0;
}
// The decision uses the nearest pixels and the blend uses linear ones, as in DrawAdaptiveFilter.
// Even rows and the last row stay as they are.
Color Adaptive(P p) {
    const int y = p.Row();
    const Color own = p.PointInRow(y);
    if (y % 2 == 0 || y >= p.in.height - 1) return own;
    const auto differs = [&](const Color& c) {
        // The mean difference of the three colours as a part of the full range. Being above 0.08
        // means that the sums differ by more than 61.2.
        return std::abs(c[0] + c[1] + c[2] - own[0] - own[1] - own[2]) / 3 / 255 > 0.08;
    };
    const Color both = p.LinearInRow(y - 1) + p.LinearInRow(y + 1);
    if (differs(p.PointInRow(y - 1)) && differs(p.PointInRow(y + 1))) return both / 2.0;
    return (own * 2.0 + both) / 4.0;
}
Color FromNV12(P p) {
    const double y = 1.164383 * (p.in.Linear(p.u, p.v)[0] - 16);
    const Color c = p.chroma.Linear(p.u, p.v) - 128.0;
    return {y + 1.596027 * c[1], y - 0.391762 * c[0] - 0.812968 * c[1], y + 2.017232 * c[0], 255};
}

// Each formula gives the colour of one target pixel, red first and not yet limited to 0 to 255. A
// turn is written as the input point that the target pixel shows.
const std::pair<const char*, Color (*)(P)> Formulas[] = {
    {"BGRAPixelShader", [](P p) { return p.in.Linear(p.u, p.v); }},
    {"BGRAToGrayPixelShader",
     [](P p) {
         return Grey((p.in.Linear(p.u, p.v) * Color{0.299, 0.587, 0.114, 0}).sum());
     }},
    {"NV12PixelShader", FromNV12},
    {"NV12ToGrayPixelShader", [](P p) { return p.in.Linear(p.u, p.v); }},
    {"Rotation90PixelShader", [](P p) { return p.in.Point(p.v, 1 - p.u); }},
    {"Rotation180PixelShader", [](P p) { return p.in.Point(1 - p.u, 1 - p.v); }},
    {"Rotate270PixelShader", [](P p) { return p.in.Point(1 - p.v, p.u); }},
    {"FlipPixelShader", [](P p) { return p.in.Point(p.u, 1 - p.v); }},
    {"MirrorPixelShader", [](P p) { return p.in.Point(1 - p.u, p.v); }},
    {"Rotate90AndFlipPixelShader", [](P p) { return p.in.Point(1 - p.v, 1 - p.u); }},
    {"Rotate90AndMirrorPixelShader", [](P p) { return p.in.Point(p.v, p.u); }},
    {"AdaptiveFilter", Adaptive},
    {"BlurVerticaliy",
     [](P p) -> Color {
         // The return type is spelled out because valarray arithmetic may yield a type other than
         // Color, and the lambda would then not fit the function pointer of the table.
         return (Grey(0) + p.LinearInRow(p.Row() - 1) + p.LinearInRow(p.Row()) + p.LinearInRow(p.Row() + 1)) / 3.0;
     }},
    {"ApplyHorizontalBlurMask1", HorizontalBlur},
    {"ApplyHorizontalBlurMask2", HorizontalBlur},
    {"ApplyVerticalBlurMask1", VerticalBlur},
    {"ApplyVerticalBlurMask2", VerticalBlur},
    {"ApplyPixelationMask1", Pixelation},
    {"ApplyPixelationMask2", Pixelation},
    {"ApplySolidMask", [](P p) { return p.in.Point(p.u, p.v); }},
    {"ApplyNonMask", [](P p) { return p.in.Linear(p.u, p.v); }},
};

// Tests may force a weaker instruction set for the whole process, so the destructor restores the
// detected one for the tests that follow.
class CmProgramsTest : public testing::Test, protected CmTextureMaker {
protected:
    ~CmProgramsTest() override { UseProcessor(0); }
    // 0 stands for whatever the processor has.
    static void UseProcessor(std::int64_t target) {
        hwy::SetSupportedTargetsForTest(target);
        // Makes the next dynamic dispatch choose its target again. Without it, the earlier choice
        // would stay in use.
        hwy::GetChosenTarget().DeInit();
    }
    // Must be called while no target is forced, because SupportedTargets would then report the
    // forced one. The scalar target is kept in any case.
    static std::vector<std::int64_t> GetProcessors() {
        std::vector<std::int64_t> targets;
        for (const std::int64_t target : {HWY_AVX3, HWY_AVX2, HWY_SSSE3, HWY_SCALAR})
            if (target == HWY_SCALAR || (hwy::SupportedTargets() & target) != 0) targets.push_back(target);
        return targets;
    }
    SmProgramId Find(std::string_view name) {
        SmProgramId program;
        EXPECT_EQ(device->FindProgram(name, program), Ok) << name;
        return program;
    }

    // Draws twice: everywhere, and only where random marks are set.
    void CheckFormula(std::string_view name, Color (*formula)(P), const SmTextureDescription& from,
                      const SmTextureDescription& to) {
        SCOPED_TRACE(testing::Message() << name << " " << from.width << "x" << from.height << "x" << int(from.format)
                                        << " to " << to.width << "x" << to.height << "x" << int(to.format));
        const TexturePtr input = MakeNoise(from.width, from.height, from.format);
        // The second target starts as noise, so that a pixel changed by mistake shows up.
        const TexturePtr whole = MakeEmpty(to.width, to.height, to.format),
                         part = MakeNoise(to.width, to.height, to.format);
        const Bytes source = Read(*input), before = Read(*part);
        CmMarks marks(to.width, to.height);
        std::uint8_t* const marked = marks.GetRows().data;
        // Spreads the values 0 to 2, of which the pass draws where there is a 2. The first two
        // rows keep the marks that CmMarks starts with, so a target of two rows or fewer has no
        // random marks.
        for (std::size_t i = 2 * to.width; i < to.width * to.height; ++i) marked[i] = before[i] % 3;
        // The mask size has to equal the target's size, or the kernel programs refuse the pass.
        // Half of the larger kernel is 44 pixels, more than the largest side tested, so it reaches
        // past both edges.
        SmPass pass{Find(name), input.get(), whole.get(), {to.width, to.height, 4, 89.1f}, &marks, 2};
        ASSERT_EQ(device->Draw(pass), Ok);
        pass.target = part.get();
        pass.use = SmMarking::WhereEqual;
        ASSERT_EQ(device->Draw(pass), Ok);

        const int inWidth = from.width, inHeight = from.height, width = to.width, height = to.height;
        const SmPlane in{source.data(), inWidth, inHeight, from.format == BGRA ? 4 : 1};
        // The chroma plane follows the luma, with half the size rounded up: for 37 by 11 it starts
        // at byte 407 and has 19 by 6 pixels. For other formats this view means nothing, and only
        // FromNV12 reads it.
        const SmPlane chroma{source.data() + inWidth * inHeight, (inWidth + 1) / 2, (inHeight + 1) / 2, 2};
        const Bytes drawn = Read(*whole), drawnInPart = Read(*part);
        const int channels = to.format == Gray ? 1 : 4;
        // Scaling may round more than once on the way, so it is allowed one step more.
        const double tolerance = inWidth == width && inHeight == height ? 1 : 2;
        for (int i = 0; i < width * height; ++i) {
            const int x = i % width, y = i / width;
            Color expected = formula({in, chroma, x, y, width, height, (x + 0.5) / width, (y + 0.5) / height,
                                      name.ends_with('1') ? pass.mask.kernelSize1 : pass.mask.kernelSize2});
            // Formulas give red first. A gray target is compared with expected[0] alone, which is
            // red.
            if (to.format == BGRA) std::swap(expected[0], expected[2]);
            for (int c = 0, at = i * channels; c < channels; ++c, ++at) {
                ASSERT_NEAR(drawn[at], std::clamp(expected[c], 0.0, 255.0), tolerance) << x << "," << y << "," << c;
                // Marked pixels have to equal the full drawing exactly, without tolerance, and the
                // others must still hold the noise.
                ASSERT_EQ(drawnInPart[at], marked[i] == 2 ? drawn[at] : before[at]) << x << "," << y;
            }
        }
    }
};

TEST_F(CmProgramsTest, MeetTheirFormulas) {
    // No pixel centre of these targets falls on an edge between two input pixels.
    const NmPixels::SmSize sizes[][2] = {{{37, 11}, {37, 11}}, {{37, 11}, {11, 37}}, {{37, 11}, {18, 6}},
                                         {{5, 3}, {22, 14}},   {{2, 2}, {2, 2}},     {{1, 1}, {3, 3}}};
    for (const auto& [name, formula] : Formulas)
        for (const auto& [from, to] : sizes)
            for (const auto& [input, target] : {std::pair(BGRA, BGRA), {BGRA, RGBA}, {Gray, BGRA}, {Gray, Gray}}) {
                // The NV12 programs accept no other input, so the pairs merely vary their target
                // format.
                const SmTextureFormat format = std::string_view(name).starts_with("NV12") ? NV12 : input;
                CheckFormula(name, formula, {from.width, from.height, format}, {to.width, to.height, target});
            }
}

// The formula test runs on the detected processor alone; this one repeats the blurs for each
// instruction set available. A row of 37 pixels, at one or four bytes each, does not fill a whole
// number of 16-byte vectors, so the remainder is tested too.
TEST_F(CmProgramsTest, BlurOnEveryProcessor) {
    for (const std::int64_t processor : GetProcessors()) {
        UseProcessor(processor);
        for (const SmTextureFormat format : {Gray, BGRA}) {
            CheckFormula("ApplyHorizontalBlurMask1", HorizontalBlur, {37, 9, format}, {37, 9, format});
            CheckFormula("ApplyVerticalBlurMask1", VerticalBlur, {37, 9, format}, {37, 9, format});
        }
    }
}

TEST_F(CmProgramsTest, RowProgramsMoveWholeRows) {
    // Each input row is a single pixel that holds its own number, so the expected bytes are the
    // numbers of the rows shown. Heights of five and four cover odd and even fields. Where a
    // program asks for row 5 of five, row 4 is expected.
    const struct {
        const char* name;
        Bytes ofFive, ofFour;
    } cases[] = {
        {"DeinterlaceTwoFieldsSeparateTopFirst", {0, 3, 1, 4, 2}, {0, 2, 1, 3}},
        {"DeinterlaceTwoFieldsSeparateBottomFirst", {2, 0, 3, 1, 4}, {2, 0, 3, 1}},
        {"DeinterlaceTwoFieldsInterleavedBottomFirst", {1, 0, 3, 2, 4}, {1, 0, 3, 2}},
        {"DeinterlaceStretchFirstHalf", {0, 0, 1, 1, 2}, {0, 0, 1, 1}},
        {"DeinterlaceStretchSecondtHalf", {2, 2, 3, 3, 4}, {2, 2, 3, 3}},
        {"DeinterlaceStretchEvenRows", {0, 0, 2, 2, 4}, {0, 0, 2, 2}},
        {"DeinterlaceStretchOddRows", {1, 1, 3, 3, 4}, {1, 1, 3, 3}},
        {"SameOutputUsingIntRange", {0, 1, 2, 3, 4}, {0, 1, 2, 3}},
        {"InterlaceToTwoFieldsSeparateTopFirst", {0, 2, 4, 1, 3}, {0, 2, 1, 3}},
    };
    for (const auto& c : cases)
        for (const Bytes& expected : {c.ofFive, c.ofFour}) {
            const auto height = static_cast<std::uint32_t>(expected.size());
            const TexturePtr input = Make(1, height, Gray, {0, 1, 2, 3, 4}), target = MakeEmpty(1, height, Gray);
            ASSERT_EQ(device->Draw({Find(c.name), input.get(), target.get()}), Ok);
            EXPECT_EQ(Read(*target), expected) << c.name;
        }
}

TEST_F(CmProgramsTest, MarkingProgramsKeepTheirTexels) {
    // From the top: unmasked, first blur, second blur, solid black, solid red. Each covers two rows.
    const TexturePtr mask = Make(1, 5, BGRA, {0, 0, 0, 0, 0, 0, 255, 0, 0, 255, 0, 0, 0, 0, 0, 255, 0, 0, 255, 255});
    // One character per row of marks. The extended masks also test the single row half a kernel
    // away, cut to a whole number, on each side, but not the rows between. For a size of 7 that is
    // 3 rows: row 1 is marked because row 4 is second blur, while row 3 finds rows 0 and 6 and
    // stays clear.
    const std::pair<const char*, std::string> cases[] = {
        {"CreateNonMask", "##........"},           {"CreateBlurMask1", "..##......"},
        {"CreateBlurMask2", "....##...."},         {"CreateSolidMask", "......####"},
        {"CreateExtendedBlurMask1", ".####....."}, {"CreateExtendedBlurMask2", ".##.##.##."}};
    for (const auto& [name, expected] : cases) {
        CmMarks marks(3, 10);
        // The fill makes untouched marks visible, as the program writes '#' and must leave the
        // others alone.
        NmPixels::Fill(marks.GetRows(), '.');
        ASSERT_EQ(device->Draw({Find(name), mask.get(), nullptr, {3, 10, 3.9f, 7}, &marks, '#', SmMarking::Write}), Ok);
        std::string column;
        for (std::uint32_t y = 0; y < 10; ++y) column += static_cast<char>(marks.GetRows().Row(y)[2]);
        EXPECT_EQ(column, expected) << name;
    }
}

TEST_F(CmProgramsTest, RefusesAPassBeforeItWrites) {
    const TexturePtr input = MakeNoise(4, 4, BGRA), nv12 = MakeNoise(4, 4, NV12), target = MakeNoise(4, 4, BGRA);
    const Bytes before = Read(*target);
    const SmProgramId copy = Find("BGRAPixelShader"), blur = Find("ApplyVerticalBlurMask1");
    CmMarks small(4, 3);
    // Covers bad ids, stages that cannot be drawn with, shared or absent textures, wrong formats,
    // absent or wrongly sized marks, a marking pass with a target, and bad kernel or mask sizes.
    const SmPass passes[] = {
        {SmProgramId::None, input.get(), target.get()},
        {SmProgramId{999}, input.get(), target.get()},
        {Find("VSQuad"), input.get(), target.get()},
        {Find("VSDewarp"), input.get(), target.get()},
        {copy, target.get(), target.get()},
        {copy, nullptr, target.get()},
        {copy, input.get(), nullptr},
        {copy, nv12.get(), target.get()},
        {copy, input.get(), nv12.get()},
        {Find("NV12PixelShader"), input.get(), target.get()},
        {copy, input.get(), target.get(), {}, nullptr, 0, SmMarking::WhereEqual},
        {copy, input.get(), target.get(), {}, &small, 0, SmMarking::WhereEqual},
        {Find("CreateNonMask"), input.get(), target.get(), {}, &small, 0, SmMarking::Write},
        {blur, input.get(), target.get(), {4, 4, 0, 3}},
        {blur, input.get(), target.get(), {4, 4, NAN, 3}},
        {blur, input.get(), target.get(), {4, 5, 3, 3}},
    };
    // The pointer difference prints the index of the pass that failed.
    for (const SmPass& pass : passes) EXPECT_EQ(device->Draw(pass), Invalid) << &pass - passes;
    EXPECT_EQ(Read(*target), before);
    SmProgramId program;
    EXPECT_EQ(device->FindProgram("Sharpen", program), Invalid);
}

TEST_F(CmProgramsTest, MeshSamplesLinearlyInsideItsCircleOnEveryProcessor) {
    const TexturePtr input = MakeNoise(9, 7, BGRA), target = MakeEmpty(21, 8, RGBA);
    const Bytes source = Read(*input);
    // Takes a target position to an input position. It is affine, so interpolating between
    // vertices gives the same map for every cell size, and one expectation serves all of them.
    const auto map = [](float x, float y) { return SmVertex{0.53f * x - 0.11f * y - 1, 0.07f * x + 0.9f * y - 1}; };
    for (const std::int64_t processor : GetProcessors())
        for (const std::uint32_t cell : {1, 4, 16}) {
            UseProcessor(processor);
            // The counts are rounded up so that the cells cover all 21 by 8 pixels: cells of 16
            // need 2 columns and 1 row. The circle lies around the middle of the 9 by 7 input.
            SmMesh mesh{cell, 20 / cell + 1, 7 / cell + 1, {}, {4.5, 3.5}, 5.25};
            // The bounds are inclusive because n cells have n + 1 vertices in each direction.
            for (std::uint32_t y = 0; y <= mesh.rows; ++y)
                for (std::uint32_t x = 0; x <= mesh.columns; ++x) mesh.vertices.push_back(map(x * cell, y * cell));
            ASSERT_EQ(device->DrawMesh(mesh, *input, *target), Ok);
            const Bytes drawn = Read(*target);
            for (std::size_t i = 0; i < drawn.size(); ++i) {
                const SmVertex at = map(i / 4 % 21 + 0.5f, i / 4 / 21 + 0.5f);
                const bool isInside = std::hypot(at.x - 4.5, at.y - 3.5) <= mesh.radius;
                // Outside the circle opaque black is expected. The target is RGBA, the order of
                // Color, so no swap is needed here.
                const Color expected = isInside ? SmPlane{source.data(), 9, 7, 4}.Linear(at.x / 9, at.y / 7) : Grey(0);
                ASSERT_NEAR(drawn[i], expected[i % 4], 2) << processor << " " << cell << " " << i;
            }
            // Wild vertices have to be accepted without a failure; the pixels they give are not
            // compared. The infinite radius keeps the circle from excluding them.
            mesh.vertices[0] = {NAN, 1e30f};
            mesh.vertices[1] = {-1e9f, 1e9f};
            mesh.radius = INFINITY;
            EXPECT_EQ(device->DrawMesh(mesh, *input, *target), Ok);
            // The widest of these meshes covers 32 columns, so a target 33 wide is refused for
            // each cell size.
            EXPECT_EQ(device->DrawMesh(mesh, *input, *MakeEmpty(33, 8, BGRA)), Invalid);
        }
}

}  // namespace
}  // namespace NmPlatform
