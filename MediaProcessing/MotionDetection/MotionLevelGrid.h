// Divides a picture into cells, and counts the pixels in each cell that differ from the previous picture by at least a
// threshold. The threshold is derived from the sensitivity. doc/motion-level-grid.md describes the serialized form.
//
// Threads: not thread-safe, but grids that share a compressor are independent. Failures: CmIntegrityError. A grid
// cannot be serialized after a failed update.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/MotionDetection/DataCompressor.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// The implementation of a grid for one counter width.
class ImImplementationMotionLevelGrid {
public:
    virtual ~ImImplementationMotionLevelGrid() = default;
    virtual void Update(const CmImage& reference, const CmImage& current, std::uint32_t gridWidth,
                        std::uint32_t gridHeight, double sensitivity) = 0;
    // Returns the plain form, which is valid until the next update.
    virtual const std::vector<std::uint8_t>& Serialize() = 0;
};

class CmMotionLevelGrid {
public:
    explicit CmMotionLevelGrid(std::shared_ptr<ImDataCompressor> compressor);
    virtual ~CmMotionLevelGrid() = default;

    // Both grid dimensions must be at least 1, and the sensitivity must be from 0 to 1.
    void Update(const CmImage& reference, const CmImage& current, std::uint64_t gridWidth, std::uint64_t gridHeight,
                double sensitivity);
    std::vector<std::uint8_t> Serialize(bool compress);

    // These return the interval between the two pictures of the last update.
    const NmTimeStamp::CmTimeStamp& GetBeginTimeStamp() const { return mBegin; }
    const NmTimeStamp::CmTimeStamp& GetEndTimeStamp() const { return mEnd; }

private:
    const std::shared_ptr<ImDataCompressor> mCompressor;
    std::uint32_t mEncoding = 1;  // The bytes in each counter.
    std::unique_ptr<ImImplementationMotionLevelGrid> mImplementation;
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
};

}  // namespace NmMediaProcessing
