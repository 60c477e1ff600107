// Reads a serialised motion level grid, plain or compressed, on the first query.
//
// The bytes are not copied: they must live and stay as they are while the object is used.
// Threads: one at a time. Failures: CmIntegrityError for bytes that are no grid, from every query.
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
    // How many pixels changed in each cell, row by row.
    const std::vector<std::uint32_t>& GetCellValues();

private:
    const SmMotionLevelGridHeader& GetHeader();

    const std::uint8_t* const mBytes;
    const std::uint64_t mLength;
    bool mParsed = false;
    SmMotionLevelGridHeader mHeader{};
    std::vector<std::uint32_t> mCellValues;
};

// The plain form of a compressed grid; empty when the bytes are not in the compressed form.
std::vector<std::uint8_t> DecompressGridData(const std::uint8_t* bytes, std::uint64_t length);
SmMotionLevelGridHeader ReadAndValidateHeader(const std::uint8_t* bytes, std::uint64_t length);

}  // namespace NmMediaProcessing
