// The serialized form of a motion histogram grid. See doc/motion-histogram-grid.md.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

struct SmMotionHistogramGridHeader {
    std::uint32_t magic;
    std::uint32_t totalLength;  // The bytes of the header and the cells.
    std::uint32_t gridWidth, gridHeight;
    std::uint32_t range;     // The levels from black to white.
    std::uint32_t encoding;  // The bytes in each element: 1, 2 or 4.
    std::uint32_t imageWidth, imageHeight;
};
static_assert(sizeof(SmMotionHistogramGridHeader) == 32);

constexpr std::uint32_t MotionHistogramGridMagic = 0x6D687530;  // "0uhm"

}  // namespace NmMediaProcessing
