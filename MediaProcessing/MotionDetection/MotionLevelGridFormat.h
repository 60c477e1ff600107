// The serialised motion level grid, as the database and the "Motion_Level_Grid" property keep it: see
// doc/motion-level-grid.md.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

struct SmMotionLevelGridHeader {
    std::uint32_t magic;
    std::uint32_t gridWidth, gridHeight;
    std::uint32_t imageWidth, imageHeight;
    std::uint32_t sensitivity;  // times SensitivityScale
    std::uint32_t encoding;     // bytes for each cell: 1, 2 or 4
};
static_assert(sizeof(SmMotionLevelGridHeader) == 28);

constexpr std::uint32_t MotionLevelGridMagic = 0x6D6C7530;            // "0ulm"
constexpr std::uint32_t CompressedMotionLevelGridMagic = 0x6D6C7A30;  // "0zlm"
constexpr double SensitivityScale = 65535.0;

}  // namespace NmMediaProcessing
