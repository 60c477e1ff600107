// What the programs of the software device draw with. Private to Platform/Graphics.
//
// A program sees its input in the target's pixel layout, and writes through a CmCanvas, which applies the marks.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "Platform/Graphics/Texture.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmPlatform {

// Pixels for the length of one pass, from the store of pixel blocks.
class CmScratchPicture {
public:
    CmScratchPicture() = default;
    CmScratchPicture(std::uint32_t width, std::uint32_t height, NmPixels::SmPixel pixel);

    const NmPixels::SmTarget& GetRows() const { return mRows; }

private:
    NmPixels::CmPixelMemory mMemory;
    NmPixels::SmTarget mRows;
};

class CmCanvas {
public:
    // Without marks (null data), every pixel is drawn.
    CmCanvas(const NmPixels::SmTarget& target, NmPixels::SmPixel targetPixel, const NmPixels::SmSource& marks,
             std::uint8_t mark);

    // Calls fill(y, row) for each row that has pixels to draw, from the top down.
    template <class Fill>
    void DrawRows(Fill&& fill) {
        for (std::uint32_t y = 0; y < height; ++y) {
            if (!IsWanted(y)) continue;
            std::uint8_t* const row = HasMarks() ? mRow.data() : mTarget.Row(y);
            fill(y, row);
            if (HasMarks()) PutRow(y, row);
        }
    }
    // The same for rows that exist already: getRow(y) returns them.
    template <class GetRow>
    void CopyRows(GetRow&& getRow) {
        for (std::uint32_t y = 0; y < height; ++y)
            if (IsWanted(y)) PutRow(y, getRow(y));
    }
    // Calls fill(rows) once for the whole picture.
    template <class Fill>
    void DrawWhole(Fill&& fill) {
        if (!HasMarks()) return fill(mTarget);
        const CmScratchPicture picture(width, height, pixel);
        fill(picture.GetRows());
        CopyRows([&](std::uint32_t y) { return picture.GetRows().Row(y); });
    }

    const std::uint32_t width, height;
    const NmPixels::SmPixel pixel;
    const std::uint32_t pixelSize;
    const std::size_t rowLength;  // In bytes.

private:
    bool HasMarks() const { return mMarks.data != nullptr; }
    bool IsWanted(std::uint32_t y) const;
    void PutRow(std::uint32_t y, const std::uint8_t* row);

    const NmPixels::SmTarget mTarget;
    const NmPixels::SmSource mMarks;
    const std::uint8_t mMark;
    std::vector<std::uint8_t> mRow, mSelection;
};

inline std::uint32_t Limit(std::int64_t index, std::uint32_t size) {
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(index, 0, size - 1));
}

// Returns the input pixel under the centre of a target pixel, along one axis.
inline std::uint32_t GetNearest(std::uint32_t index, std::uint32_t targetSize, std::uint32_t inputSize) {
    return static_cast<std::uint32_t>((2 * std::uint64_t{index} + 1) * inputSize / (2 * std::uint64_t{targetSize}));
}

// The two input pixels between which a coordinate from 0 to 1 lies, along one axis.
struct SmLinearTaps {
    SmLinearTaps(double coordinate, std::uint32_t size);

    std::uint32_t first, second;
    float weight;  // The second one's.
};

// Returns one channel of the input, from 0 to 255.
inline float SampleLinearly(const NmPixels::SmSource& input, std::uint32_t pixelSize, std::uint32_t channel,
                            const SmLinearTaps& x, const SmLinearTaps& y) {
    const auto sampleRow = [&](const std::uint8_t* row) {
        const float left = row[x.first * pixelSize + channel], right = row[x.second * pixelSize + channel];
        return left + (right - left) * x.weight;
    };
    const float upper = sampleRow(input.Row(y.first));
    return upper + (sampleRow(input.Row(y.second)) - upper) * y.weight;
}

inline std::uint8_t ToByte(float value) { return static_cast<std::uint8_t>(std::clamp(value, 0.0f, 255.0f) + 0.5f); }

void ScaleLinearly(const NmPixels::SmSource& input, const NmPixels::SmTarget& target, NmPixels::SmPixel pixel);

// The rows of an input, stretched to the canvas's width by taking the nearest pixel.
class CmNearestRows {
public:
    CmNearestRows(const NmPixels::SmSource& input, const CmCanvas& canvas);

    // The result is valid until the next call. Rows outside the input are its first or last.
    const std::uint8_t* Get(std::int64_t y);

private:
    const NmPixels::SmSource mInput;
    const std::uint32_t mPixelSize;
    std::vector<std::uint32_t> mColumns;  // Empty if the widths are equal.
    std::vector<std::uint8_t> mRow;
    const std::uint8_t* mStretched = nullptr;  // The input row that mRow was made from.
};

}  // namespace NmPlatform
