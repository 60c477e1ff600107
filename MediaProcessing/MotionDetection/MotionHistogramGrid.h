// Divides the upright picture into cells, and keeps a cumulative histogram of each cell's differences from the previous
// picture: bin k is the number of pixels that differ by at least k levels. A cell stores only the bins that it uses.
// doc/motion-histogram-grid.md describes the serialized form.
//
// Not thread-safe. Failures: NmError::CmIntegrityError. A new grid is invalid, and so is one whose last Update or
// Deserialize failed.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/MotionDetection/MotionHistogramGridFormat.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

class CmMotionHistogramGrid {
public:
    using Histogram = std::array<std::uint32_t, 256>;

    // Both grid dimensions must be at least 1.
    void Update(const CmImage& reference, const CmImage& current, std::uint64_t gridWidth, std::uint64_t gridHeight);

    std::vector<std::uint8_t> Serialize() const;
    // Returns the number of bytes that the cells occupy. Bytes beyond the header's total length are ignored.
    std::uint64_t Deserialize(std::span<const std::uint8_t> bytes);

    // Both are 0 while the grid is invalid.
    std::uint32_t GetGridWidth() const { return mHeader.gridWidth; }
    std::uint32_t GetGridHeight() const { return mHeader.gridHeight; }
    // These throw OutOfRange for a cell outside the grid. Bin 0 is the number of pixels in the cell.
    Histogram GetHistogram(std::uint32_t column, std::uint32_t row) const;
    std::uint32_t GetBinValue(std::uint32_t column, std::uint32_t row, std::uint32_t bin) const;

    // These return the times of the two pictures of the last update.
    const NmTimeStamp::CmTimeStamp& GetBeginTimeStamp() const { return mBegin; }
    const NmTimeStamp::CmTimeStamp& GetEndTimeStamp() const { return mEnd; }

private:
    void Invalidate();
    void AppendCell(Histogram counts);

    SmMotionHistogramGridHeader mHeader{};  // All zeros while the grid is invalid.
    std::vector<std::uint32_t> mElements;   // For each cell, its highest used bin N and then the bins 1 to N.
    std::vector<std::size_t> mCellStarts;   // Indices into mElements, row by row.
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
};

}  // namespace NmMediaProcessing
