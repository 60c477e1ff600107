// Divides a picture into cells and counts, for each, the pixels that changed since the picture before by at least a
// threshold, which follows from the sensitivity. The serialised form is in doc/motion-level-grid.md.
//
// Threads: one at a time; grids that share a compressor may be used apart. Failures: CmIntegrityError; a grid whose
// update failed cannot be serialised.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/MotionDetection/DataCompressor.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

// A grid with counters of one width.
class ImImplementationMotionLevelGrid {
public:
    virtual ~ImImplementationMotionLevelGrid() = default;
    virtual void Update(const CmImage& reference, const CmImage& current, std::uint32_t gridWidth,
                        std::uint32_t gridHeight, double sensitivity) = 0;
    // The plain form, valid until the next update.
    virtual const std::vector<std::uint8_t>& Serialize() = 0;
};

class CmMotionLevelGrid {
public:
    explicit CmMotionLevelGrid(std::shared_ptr<ImDataCompressor> compressor);
    virtual ~CmMotionLevelGrid() = default;

    // Both sizes are at least 1; the sensitivity goes from 0 to 1.
    void Update(const CmImage& reference, const CmImage& current, std::uint64_t gridWidth, std::uint64_t gridHeight,
                double sensitivity);
    std::vector<std::uint8_t> Serialize(bool compress);

    // The time between the two pictures of the last update.
    const NmTimeStamp::CmTimeStamp& GetBeginTimeStamp() const { return mBegin; }
    const NmTimeStamp::CmTimeStamp& GetEndTimeStamp() const { return mEnd; }

private:
    const std::shared_ptr<ImDataCompressor> mCompressor;
    std::uint32_t mEncoding = 1;  // bytes for each counter
    std::unique_ptr<ImImplementationMotionLevelGrid> mImplementation;
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
};

}  // namespace NmMediaProcessing
