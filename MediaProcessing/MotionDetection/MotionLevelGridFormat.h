// The serialized form of a motion level grid, as stored in the database and in the "Motion_Level_Grid" property. See
// doc/motion-level-grid.md.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

struct SmMotionLevelGridHeader {
    std::uint32_t magic;
    std::uint32_t gridWidth, gridHeight;
    std::uint32_t imageWidth, imageHeight;
    std::uint32_t sensitivity;  // Multiplied by SensitivityScale.
    std::uint32_t encoding;     // The bytes in each cell: 1, 2 or 4.
};
static_assert(sizeof(SmMotionLevelGridHeader) == 28);

constexpr std::uint32_t MotionLevelGridMagic = 0x6D6C7530;            // "0ulm"
constexpr std::uint32_t CompressedMotionLevelGridMagic = 0x6D6C7A30;  // "0zlm"
constexpr double SensitivityScale = 65535.0;

}  // namespace NmMediaProcessing
