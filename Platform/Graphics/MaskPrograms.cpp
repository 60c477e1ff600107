// The programs of privacy masks. Their sums start from opaque black.
#include <cmath>
#include <cstring>

#include "Platform/Graphics/ProgramFunctions.h"
#include "Platform/Graphics/RowKernels.h"

namespace NmPlatform {

using NmPixels::SmSource;

namespace {

constexpr std::uint32_t Blue = 0, Green = 1, Red = 2, Alpha = 3;

// How many pixels a blur adds on each side of the centre.
std::int64_t GetRadius(float kernelSize) { return static_cast<std::int64_t>(kernelSize / 2); }

// Any smaller kernel saturates every sum just the same, and would make the factor infinite.
float GetFactor(float kernelSize) { return 1 / std::max(kernelSize, 1.0f / 256); }

// Sums that start at 0. They are aligned, because the kernels are limited by how fast they can load them.
class CmSums {
public:
    explicit CmSums(std::size_t count) : mMemory((count + KernelPadding) * sizeof(std::int32_t), 64) {
        std::fill_n(Get(), count + KernelPadding, 0);
    }
    // Constness covers the memory's owner, not the numbers: the blurs write through sums that they
    // declare const.
    std::int32_t* Get() const { return reinterpret_cast<std::int32_t*>(mMemory.GetData()); }

private:
    NmPixels::CmPixelMemory mMemory;
};

// Four-byte pixels start with 255 in alpha and 0 in the colours; one-byte pixels have no alpha and
// start at 0 throughout.
CmSums MakeOpaqueBlack(const CmCanvas& canvas) {
    CmSums sums(canvas.rowLength);
    for (std::size_t i = Alpha; canvas.pixelSize == 4 && i < canvas.rowLength; i += 4) sums.Get()[i] = 255;
    return sums;
}

// Any pixel size but 1 is treated as 4, and the length, in bytes, must then be a multiple of 4.
void Repeat(const std::uint8_t* pixel, std::uint32_t pixelSize, std::size_t length, std::uint8_t* target) {
    if (pixelSize == 1)
        std::fill_n(target, length, *pixel);
    else
        for (std::size_t i = 0; i < length; i += 4) std::memcpy(target + i, pixel, 4);
}

// Returns the mean of 5 x 5 samples around a position in target pixels.
NmPixels::SmColor AverageAround(const SmSource& input, const CmCanvas& canvas, double x, double y) {
    // Alpha starts at 255 here too. Over opaque input it reaches 26 * 255 / 25 = 265.2, which
    // ToByte limits to 255; over fully transparent input it ends as 10.
    float sums[4] = {0, 0, 0, 255};
    for (int down = -2; down <= 2; ++down)
        for (int across = -2; across <= 2; ++across) {
            const SmLinearTaps column((x + across) / canvas.width, input.width);
            const SmLinearTaps row((y + down) / canvas.height, input.height);
            for (std::uint32_t channel = 0; channel < canvas.pixelSize; ++channel)
                sums[channel] += SampleLinearly(input, canvas.pixelSize, channel, column, row);
        }
    return {ToByte(sums[0] / 25), ToByte(sums[1] / 25), ToByte(sums[2] / 25), ToByte(sums[3] / 25)};
}

// Reads four bytes. A texel may be of no kind, such as one with red 128 and the rest 0, or of both
// blur kinds, if red and green are 255 and alpha is 0.
bool IsOfKind(const std::uint8_t* texel, SmMaskTexel kind) {
    switch (kind) {
        case SmMaskTexel::Blur1:
            return texel[Red] == 255 && texel[Alpha] == 0;
        case SmMaskTexel::Blur2:
            return texel[Green] == 255 && texel[Alpha] == 0;
        case SmMaskTexel::Solid:
            return texel[Alpha] != 0;
        case SmMaskTexel::Unmasked:
            break;
    }
    return (texel[Blue] | texel[Green] | texel[Red] | texel[Alpha]) == 0;
}

}  // namespace

void DrawHorizontalBlur(const SmSource& input, float kernelSize, CmCanvas& canvas) {
    // The sum of a window is the difference of two running totals over the row, whose ends are repeated.
    const std::size_t margin = GetRadius(kernelSize) * canvas.pixelSize;
    // One row with a margin on each side, so that windows at the edges need no special case. A
    // kernel of 5 has radius 2, which is 8 bytes a side for four-byte pixels.
    std::vector<std::uint8_t> padded(canvas.rowLength + 2 * margin);
    // One pixel more than the padded row, because the totals begin with the zeros that precede its
    // first pixel.
    const CmSums totals(padded.size() + canvas.pixelSize);
    const CmSums black = MakeOpaqueBlack(canvas);
    CmNearestRows rows(input, canvas);
    canvas.DrawRows([&](std::uint32_t y, std::uint8_t* row) {
        const std::uint8_t* const source = rows.Get(GetNearest(y, canvas.height, input.height));
        // Beyond the edges lie the input's outermost pixels, which a narrower canvas does not show.
        const std::uint8_t* const whole = input.Row(GetNearest(y, canvas.height, input.height));
        Repeat(whole, canvas.pixelSize, margin, padded.data());
        std::memcpy(padded.data() + margin, source, canvas.rowLength);
        Repeat(whole + (input.width - 1) * canvas.pixelSize, canvas.pixelSize, margin,
               padded.data() + margin + canvas.rowLength);
        AccumulateRow(padded.data(), padded.size(), canvas.pixelSize, totals.Get());
        // The totals at x + 2 * radius + 1 minus those at x leave the padded pixels x to x + 2 *
        // radius, which are centred on canvas pixel x. With radius 2 and four-byte pixels the
        // offset is 16 + 4 = 20 entries, or five pixels.
        ScaleSums(totals.Get() + 2 * margin + canvas.pixelSize, totals.Get(), black.Get(), GetFactor(kernelSize),
                  canvas.rowLength, row);
    });
}

void DrawVerticalBlur(const SmSource& input, float kernelSize, CmCanvas& canvas) {
    // This program reads the input at the target's pixel positions, without scaling.
    const std::int64_t radius = GetRadius(kernelSize);
    // Only the columns that input and canvas share are summed; the rest of each row is filled in
    // at the end.
    const std::size_t length = std::min(input.width, canvas.width) * canvas.pixelSize;
    // Rows above or below the shared height repeat its first or last row.
    const auto getRow = [&](std::int64_t y) { return input.Row(Limit(y, std::min(canvas.height, input.height))); };
    const CmSums sums = MakeOpaqueBlack(canvas);
    const CmSums zeros(canvas.rowLength);
    const std::vector<std::uint8_t> nothing(length);
    // Builds the window around row 0 by sliding in rows against a row of zeros. With radius 2
    // these are rows 0, 0, 0, 1 and 2.
    for (std::int64_t y = -radius; y <= radius; ++y) SlideSums(getRow(y), nothing.data(), length, sums.Get());

    std::int64_t centre = 0;
    canvas.DrawRows([&](std::uint32_t y, std::uint8_t* row) {
        // DrawRows skips rows without wanted pixels, so the window has to move through each
        // skipped row to stay correct. From centre 0 to 1 with radius 2, row 3 enters and row -2,
        // which is row 0 again, leaves. This relies on rows coming from the top down.
        for (; centre < y; ++centre)
            SlideSums(getRow(centre + radius + 1), getRow(centre - radius), length, sums.Get());
        // The opaque black is already in the sums, so zeros are passed both to subtract and to
        // add.
        ScaleSums(sums.Get(), zeros.Get(), zeros.Get(), GetFactor(kernelSize), length, row);
        // Repeats the last shared pixel to the right; this writes nothing if the input is at least
        // as wide as the canvas.
        Repeat(row + length - canvas.pixelSize, canvas.pixelSize, canvas.rowLength - length, row + length);
    });
}

void DrawPixelation(const SmSource& input, float kernelSize, CmCanvas& canvas) {
    const double brickSize = 0.4 * kernelSize;
    // A kernel of 20 gives bricks of 8 pixels: pixels 0 to 7 have their centre at 4, pixels 8 to
    // 15 at 12.
    const auto getBrickCentre = [=](std::uint32_t i) { return (std::floor((i + 0.5) / brickSize) + 0.5) * brickSize; };
    std::vector<std::uint8_t> bricks(canvas.rowLength);
    // No centre is negative, so the first wanted row always fills the bricks.
    double bricksY = -1;
    canvas.CopyRows([&](std::uint32_t y) {
        // Rows of one brick compute exactly the same centre, so they can share the finished row.
        if (getBrickCentre(y) == bricksY) return bricks.data();
        bricksY = getBrickCentre(y);
        NmPixels::SmColor color{};
        for (std::uint32_t x = 0; x < canvas.width; ++x) {
            // The 25 samples are taken once per brick, at its first pixel. Testing x == 0 first
            // also keeps x - 1 from wrapping around.
            if (x == 0 || getBrickCentre(x) != getBrickCentre(x - 1))
                color = AverageAround(input, canvas, getBrickCentre(x), bricksY);
            std::copy_n(color.begin(), canvas.pixelSize, &bricks[x * canvas.pixelSize]);
        }
        return bricks.data();
    });
}

// Sets the marks of pixels whose texel is of the kind in their own row, or one radius above or
// below it. Other marks are left as they are, so calls can add to each other. The input must have
// four bytes per pixel.
void MarkTexels(const SmSource& input, SmMaskTexel kind, float kernelSize, const NmPixels::SmTarget& marks,
                std::uint8_t mark) {
    std::vector<std::uint32_t> columns(marks.width);
    // The mapping is the same for every row. Four marks over eight texels take columns 1, 3, 5 and
    // 7.
    for (std::uint32_t x = 0; x < marks.width; ++x) columns[x] = GetNearest(x, marks.width, input.width);
    std::vector<std::uint8_t> isKept(input.width);
    const std::int64_t radius = GetRadius(kernelSize);
    const auto getRow = [&](std::int64_t y) {
        // The radius counts rows of the marks, so it is applied before a row is mapped to the
        // input, and rows outside take the input's first or last.
        if (y < 0 || y >= marks.height) return input.Row(y < 0 ? 0 : input.height - 1);
        return input.Row(GetNearest(static_cast<std::uint32_t>(y), marks.height, input.height));
    };
    for (std::uint32_t y = 0; y < marks.height; ++y) {
        const std::uint8_t *above = getRow(y - radius), *own = getRow(y), *below = getRow(y + radius);
        // Tests each input texel once per row, however many marks it is stretched over.
        for (std::size_t i = 0; i < input.width; ++i)
            isKept[i] = IsOfKind(own + 4 * i, kind) || IsOfKind(above + 4 * i, kind) || IsOfKind(below + 4 * i, kind);
        std::uint8_t* const row = marks.Row(y);
        for (std::uint32_t x = 0; x < marks.width; ++x)
            if (isKept[columns[x]]) row[x] = mark;
    }
}

}  // namespace NmPlatform
