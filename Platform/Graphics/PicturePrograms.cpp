// The programs that convert, scale, turn and deinterlace.
#include <cstdlib>
#include <utility>

#include "Platform/Graphics/ProgramFunctions.h"

namespace NmPlatform {

using NmPixels::SmPixel;
using NmPixels::SmSource;
using NmPixels::SmTarget;

namespace {

// The view starts at the last row and steps backwards, so a picture is flipped without copying
// pixels: of three rows, row 0 is the old row 2. It needs at least one row.
template <class Byte>
NmPixels::SmRows<Byte> BottomUp(const NmPixels::SmRows<Byte>& rows) {
    return {rows.Row(rows.height - 1), -rows.step, rows.width, rows.height};
}

// After transposing, a target row is an input column. So the input's columns are flipped by
// filling the target bottom-up, and its rows by reading the input bottom-up.
void Turn(const SmSource& input, SmTurn turn, const SmTarget& target, SmPixel pixel) {
    if (turn.transposes)
        return NmPixels::Transpose(turn.flipsRows ? BottomUp(input) : input,
                                   turn.flipsColumns ? BottomUp(target) : target, pixel);
    using enum NmPixels::SmAxis;
    // Without transposing, a turn must set at least one flip, since Horizontal is picked even if
    // neither is set.
    NmPixels::Mirror(input, target, pixel, !turn.flipsColumns ? Horizontal : turn.flipsRows ? Both : Vertical);
}

// The taps depend on the column alone, so they are worked out once and reused for every row. Pixel
// centres are mapped: four target columns sit at 0.125, 0.375, 0.625 and 0.875 of the width.
std::vector<SmLinearTaps> GetColumnTaps(std::uint32_t targetWidth, std::uint32_t inputWidth) {
    std::vector<SmLinearTaps> taps;
    taps.reserve(targetWidth);
    for (std::uint32_t x = 0; x < targetWidth; ++x) taps.emplace_back((x + 0.5) / targetWidth, inputWidth);
    return taps;
}

// The input scaled linearly to the canvas's width, with its own height.
class CmLinearRows {
public:
    // With equal widths the rows are those of the input itself, which therefore has to outlive
    // this object. Otherwise they point into mScaled.
    CmLinearRows(const SmSource& input, const CmCanvas& canvas) : mRows(input) {
        if (input.width == canvas.width) return;
        mScaled = CmScratchPicture(canvas.width, input.height, canvas.pixel);
        ScaleLinearly(input, mScaled.GetRows(), canvas.pixel);
        mRows = mScaled.GetRows();
    }
    // Callers ask for y - 1 and y + 1, so y may be -1 or the height. Limit turns these into the
    // nearest edge row.
    const std::uint8_t* Get(std::int64_t y) const { return mRows.Row(Limit(y, mRows.height)); }

private:
    CmScratchPicture mScaled;
    SmSource mRows;
};

// The rows around one that the adaptive filter works on. It decides by the nearest pixels and blends the linear ones.
struct SmFilterRows {
    const std::uint8_t *above, *own, *below, *linearAbove, *linearBelow;
};

template <std::size_t PixelSize>
void FilterRow(const SmFilterRows rows, std::size_t length, std::uint8_t* __restrict target) {
    // This truncates 61.2 to 61. The sums are whole numbers, so being above 61 is the same as
    // being above 61.2.
    constexpr int Threshold = static_cast<int>(0.08 * 255 * 3);  // For the sum of three colours.
    const auto sum = [](const std::uint8_t* pixel) {
        // Gray counts three times to fit the same threshold. Alpha is left out.
        return PixelSize == 1 ? 3 * *pixel : pixel[0] + pixel[1] + pixel[2];
    };
    for (std::size_t x = 0; x < length; x += PixelSize) {
        const int own = sum(rows.own + x);
        // Both neighbours have to differ. With sums of 300 here, 200 above and 250 below, the
        // smaller difference is 50, and the pixel does not count as combed.
        const bool isCombed =
            std::min(std::abs(sum(rows.above + x) - own), std::abs(sum(rows.below + x) - own)) > Threshold;
        for (std::size_t i = x; i < x + PixelSize; ++i) {
            // A combed pixel becomes the mean of its neighbours, any other keeps half of itself.
            // With neighbours 100 and 103 and an own value of 50, that gives 408 / 4 = 102 or 305
            // / 4 = 76. The largest result is 1022 / 4 = 255, so nothing overflows.
            const int neighbours = rows.linearAbove[i] + rows.linearBelow[i], doubled = 2 * rows.own[i];
            target[i] = static_cast<std::uint8_t>((neighbours + (isCombed ? neighbours : doubled) + 2) / 4);
        }
    }
}

}  // namespace

void DrawScaled(const SmSource& input, CmCanvas& canvas) {
    if (input.width == canvas.width && input.height == canvas.height)
        return canvas.CopyRows([&](std::uint32_t y) { return input.Row(y); });
    canvas.DrawWhole([&](const SmTarget& target) { ScaleLinearly(input, target, canvas.pixel); });
}

void DrawNV12(const TexturePlanes& input, bool blueFirst, CmCanvas& canvas) {
    // Chroma is a plane of its own size with two bytes per pixel, hence the separate taps and the
    // channel numbers 0 and 1 below.
    const SmSource luma = input[0], chroma = input[1];
    const auto lumaColumns = GetColumnTaps(canvas.width, luma.width);
    const auto chromaColumns = GetColumnTaps(canvas.width, chroma.width);
    canvas.DrawRows([&](std::uint32_t y, std::uint8_t* row) {
        const double v = (y + 0.5) / canvas.height;
        const SmLinearTaps lumaRow(v, luma.height), chromaRow(v, chroma.height);
        for (std::uint32_t x = 0; x < canvas.width; ++x, row += canvas.pixelSize) {
            // BT.601 with luma from 16 to 235.
            const float light = 1.164383f * (SampleLinearly(luma, 1, 0, lumaColumns[x], lumaRow) - 16);
            const float cb = SampleLinearly(chroma, 2, 0, chromaColumns[x], chromaRow) - 128;
            const float cr = SampleLinearly(chroma, 2, 1, chromaColumns[x], chromaRow) - 128;
            NmPixels::SmColor color{ToByte(light + 1.596027f * cr), ToByte(light - 0.391762f * cb - 0.812968f * cr),
                                    ToByte(light + 2.017232f * cb), 255};
            // A gray canvas copies just color[0], so blueFirst must be false for it to get red.
            if (blueFirst) std::swap(color[0], color[2]);
            std::copy_n(color.begin(), canvas.pixelSize, row);
        }
    });
}

void DrawTurned(const SmSource& input, SmTurn turn, CmCanvas& canvas) {
    const std::uint32_t width = turn.transposes ? input.height : input.width;
    const std::uint32_t height = turn.transposes ? input.width : input.height;
    if (width == canvas.width && height == canvas.height)
        return canvas.DrawWhole([&](const SmTarget& target) { Turn(input, turn, target, canvas.pixel); });
    // For another size, the picture is first turned at its own size, and the nearest rows and
    // columns of the result are then shown.
    const CmScratchPicture turned(width, height, canvas.pixel);
    Turn(input, turn, turned.GetRows(), canvas.pixel);
    DrawChosenRows(
        turned.GetRows(), [](std::int64_t y, std::int64_t) { return y; }, canvas);
}

// The target row is mapped to an input row before the choice is made, so the choice works in input
// rows even when the height changes. It may return a row past the end: y | 1 gives 5 for the last
// of five rows, and the last row is shown.
void DrawChosenRows(const SmSource& input, RowChoice choose, CmCanvas& canvas) {
    CmNearestRows rows(input, canvas);
    canvas.CopyRows(
        [&](std::uint32_t y) { return rows.Get(choose(GetNearest(y, canvas.height, input.height), input.height)); });
}

void DrawAdaptiveFilter(const SmSource& input, CmCanvas& canvas) {
    CmNearestRows above(input, canvas), own(input, canvas), below(input, canvas);
    const CmLinearRows linear(input, canvas);
    canvas.DrawRows([&](std::uint32_t targetRow, std::uint8_t* row) {
        const std::int64_t y = GetNearest(targetRow, canvas.height, input.height);
        // Even rows are kept, and so is the last one, which has no row below. Of five input rows,
        // 1 and 3 are filtered; of four, just row 1.
        if (y % 2 == 0 || y + 1 == input.height) {
            std::copy_n(own.Get(y), canvas.rowLength, row);
            return;
        }
        const SmFilterRows rows{above.Get(y - 1), own.Get(y), below.Get(y + 1), linear.Get(y - 1), linear.Get(y + 1)};
        (canvas.pixelSize == 1 ? FilterRow<1> : FilterRow<4>)(rows, canvas.rowLength, row);
    });
}

void DrawThreeRowBlur(const SmSource& input, CmCanvas& canvas) {
    const CmLinearRows rows(input, canvas);
    // The sum starts from opaque black.
    std::vector<std::uint8_t> start(canvas.rowLength);
    // Only alpha bytes start at 255; a gray canvas has none. The start is added before dividing by
    // three, so transparent input still ends with an alpha of 256 / 3 = 85.
    for (std::size_t i = 3; canvas.pixelSize == 4 && i < start.size(); i += 4) start[i] = 255;
    canvas.DrawRows([&](std::uint32_t targetRow, std::uint8_t* __restrict row) {
        const std::int64_t y = GetNearest(targetRow, canvas.height, input.height);
        const std::uint8_t *above = rows.Get(y - 1), *own = rows.Get(y), *below = rows.Get(y + 1), *bias = start.data();
        for (std::size_t i = 0, length = start.size(); i < length; ++i) {
            // Adding 1 rounds to the nearest: 10, 10 and 12 give 33 / 3 = 11. The sum is at most
            // 1021 and fits 16 bits. Opaque alpha reaches 340, which is why the result is limited
            // to 255.
            const auto sum = static_cast<std::uint16_t>(bias[i] + above[i] + own[i] + below[i] + 1);
            row[i] = static_cast<std::uint8_t>(std::min<std::uint16_t>(sum / 3, 255));
        }
    });
}

}  // namespace NmPlatform
