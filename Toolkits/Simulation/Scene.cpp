/*
 * Keeps one picture formula twice, as an expression that ffmpeg's geq filter paints with and as
 * plain arithmetic, so that decoded video can be compared with what was filmed. Film and Imagine
 * must agree cell for cell: a change of levels, patterns or grid in one needs the same change in
 * the other. Pictures from a decoder or a renderer are sampled by Look into the same grid and onto
 * the same luma scale, and then go through comparisons that allow for small coding errors.
 */
#include "Toolkits/Simulation/Scene.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace NmTesting {
namespace {

// Scene and number cells take 45 + 14 * k with k from 0 to 11, so 45 to 199. Black lies 29 below
// that range and Secret 23 above it.
constexpr int Columns = 8, Rows = 6, Black = 16, Secret = 222;
constexpr int Tolerance = 6;  // The levels differ by more than twice as much.

bool IsTop(std::size_t cell) { return cell < Columns * Rows / 2; }
bool IsNear(int a, int b) { return std::abs(a - b) <= Tolerance; }
// The outer columns tell the number, and the others belong to the scene.
bool IsNumber(std::size_t cell) { return cell % Columns % (Columns - 1) == 0; }

}  // namespace

SmHalf SmScene::GetSecret(int number) const {
    if (secret == SmHalf::None || number < change) return secret;
    return secret == SmHalf::Top ? SmHalf::Bottom : SmHalf::Top;
}

// Picture 30 has 30 % 12 = 6 at the left of an odd row, level 129, and 30 / 12 = 2 at the right,
// level 73. Even rows multiply by 5, which shares no factor with 12, so they tell numbers apart
// just as well.
void Film(const SmScene& scene, SmVideoClipOptions& options, int skipped) {
    const std::string index = "(N-" + std::to_string(skipped) + ")", column = "floor(X*8/W)", row = "floor(Y*6/H)",
                      number = "if(mod(" + row + ",2),1,5)*if(" + column + ",floor(" + index + "/12)," + index + ")",
                      pattern = "3*" + column + "+5*" + row + "+7*" + std::to_string(scene.id),
                      cell = "if(mod(" + column + ",7),45+14*mod(" + pattern + ",12),45+14*mod(" + number + ",12))",
                      isChanged = "gte(" + index + "," + std::to_string(scene.change) + ")", isTop = "lt(Y,H/2)",
                      isSecret = scene.secret == SmHalf::None  ? "0"
                                 : scene.secret == SmHalf::Top ? "eq(" + isTop + ",not(" + isChanged + "))"
                                                               : "eq(" + isTop + "," + isChanged + ")";
    options.source = "color";
    // The single quotes keep the commas of the expression from ending the filter.
    options.filters = "geq=lum='if(" + isSecret + "," + std::to_string(Secret) + "," + cell + ")':cb=128:cr=128";
}

CmCells Imagine(const SmScene& scene, int number) {
    const SmHalf secret = scene.GetSecret(number);
    CmCells cells;
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const int column = static_cast<int>(i) % Columns, row = static_cast<int>(i) / Columns;
        const int pattern = IsNumber(i) ? (row % 2 == 1 ? 1 : 5) * (column != 0 ? number / 12 : number)
                                        : 3 * column + 5 * row + 7 * scene.id;
        // SmHalf::None equals neither half, so such a scene has no secret cells.
        const bool isSecret = secret == (IsTop(i) ? SmHalf::Top : SmHalf::Bottom);
        cells[i] = isSecret ? Secret : 45 + 14 * (pattern % 12);
    }
    return cells;
}

void Cover(CmCells& cells, SmHalf mask) {
    for (std::size_t i = 0; i < cells.size(); ++i)
        if (mask == (IsTop(i) ? SmHalf::Top : SmHalf::Bottom)) cells[i] = Black;
}

// Columns 6 and 7 go, and with them the right number column, which counts the dozens.
void CoverRightQuarter(CmCells& cells) {
    for (std::size_t i = 0; i < cells.size(); ++i)
        if (i % Columns >= Columns * 3 / 4) cells[i] = Black;
}

CmCells Look(const std::function<double(double x, double y)>& sample) {
    CmCells cells;
    for (std::size_t i = 0; i < cells.size(); ++i)
        cells[i] = static_cast<int>(std::lround(sample((i % Columns + 0.5) / Columns, (i / Columns + 0.5) / Rows)));
    return cells;
}

CmCells Look(const NmToolkit::ImImage& image) {
    using NmToolkit::ColorFormat;
    const std::uint32_t format = image.GetColorFormat();
    const bool hasLuma = format == ColorFormat::Gray || format == ColorFormat::NV12 ||
                         (format >= ColorFormat::YCbCr420_Planar && format <= ColorFormat::YCbCr444_Planar);
    const std::size_t pixelSize = hasLuma ? 1 : format == ColorFormat::RGB24 || format == ColorFormat::BGR24 ? 3 : 4;
    // BT601 luma is taken as it is. Other luma, and green, run from 0 to 255 and are mapped to 16
    // to 235 below.
    const bool isFullRange = !hasLuma || image.GetColorSpaceDetail() != NmToolkit::ColorSpaceDetail::BT601;
    return Look([&](double x, double y) {
        const std::uint8_t* const row =
            image.GetPlaneData(0) +
            static_cast<std::size_t>(y * static_cast<double>(image.GetHeight())) * image.GetPlaneRowStride(0);
        const std::size_t column = static_cast<std::size_t>(x * static_cast<double>(image.GetWidth()));
        const int value = row[column * pixelSize + (hasLuma ? 0 : 1)];  // Green, which is the second byte everywhere.
        return isFullRange ? 16 + value * 219.0 / 255 : value;
    });
}

CmCells Look(const SmTestPicture& picture) {
    return Look([&](double x, double y) { return 16 + picture.At(x, y)[1] * 219.0 / 255; });
}

// An encoder can miss the level of a cell or two. Another picture differs in three at least, even if half is masked.
bool IsSame(const CmCells& a, const CmCells& b) {
    int others = 0;
    for (std::size_t i = 0; i < a.size(); ++i) others += IsNear(a[i], b[i]) ? 0 : 1;
    return others < 3;
}

std::string Describe(const CmCells& cells) {
    std::string text;
    for (std::size_t i = 0; i < cells.size(); ++i)
        text += (i % Columns == 0 ? "\n   " : "") + (" " + std::to_string(cells[i]));
    return text;
}

bool ShowsSecret(const CmCells& cells) {
    // A whole secret fills 24 cells, or 18 beside a covered right quarter, so four also find a
    // remnant.
    return std::count_if(cells.begin(), cells.end(), [](int luma) { return IsNear(luma, Secret); }) >= 4;
}

bool ShowsScene(const CmCells& cells, const SmScene& other) {
    // Number 0 will do, because the cells that depend on the number are skipped below.
    const CmCells expected = Imagine(other, 0);
    int same = 0;
    for (std::size_t i = 0; i < cells.size(); ++i)
        same += !IsNumber(i) && expected[i] != Secret && IsNear(cells[i], expected[i]) ? 1 : 0;
    return same >= 9;  // Of at least 18. Two scenes have none in common.
}

}  // namespace NmTesting
