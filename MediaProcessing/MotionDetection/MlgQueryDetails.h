// Reads a serialized motion level grid, plain or compressed. It is parsed on the first query.
//
// The bytes are not copied, so they must stay valid and unchanged while the object is in use.
//
// Threads: not thread-safe. Failures: every query throws CmIntegrityError if the bytes are not a valid grid.
#pragma once

#include <cstdint>
#include <vector>

#include "MediaProcessing/MotionDetection/MotionLevelGridFormat.h"

namespace NmMediaProcessing {

class CmMlgQueryDetails {
public:
    CmMlgQueryDetails(const std::uint8_t* bytes, std::uint64_t length) : mBytes(bytes), mLength(length) {}
    virtual ~CmMlgQueryDetails() = default;

    void UpdateValuesFromSerializedGridData();
    std::uint64_t GetGridWidth() { return GetHeader().gridWidth; }
    std::uint64_t GetGridHeight() { return GetHeader().gridHeight; }
    std::uint64_t GetImageWidth() { return GetHeader().imageWidth; }
    std::uint64_t GetImageHeight() { return GetHeader().imageHeight; }
    double GetSensitivity() { return GetHeader().sensitivity / SensitivityScale; }
    // Returns the number of changed pixels in each cell, row by row.
    const std::vector<std::uint32_t>& GetCellValues();

private:
    const SmMotionLevelGridHeader& GetHeader();

    const std::uint8_t* const mBytes;
    const std::uint64_t mLength;
    bool mParsed = false;
    SmMotionLevelGridHeader mHeader{};
    std::vector<std::uint32_t> mCellValues;
};

// Returns the plain form of a compressed grid, or an empty vector if the grid is not compressed.
std::vector<std::uint8_t> DecompressGridData(const std::uint8_t* bytes, std::uint64_t length);
SmMotionLevelGridHeader ReadAndValidateHeader(const std::uint8_t* bytes, std::uint64_t length);

}  // namespace NmMediaProcessing
