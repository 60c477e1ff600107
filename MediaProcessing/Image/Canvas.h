// Packed pixels to draw on, with the rows counted from the top of the picture however they are stored.
#pragma once

#include <cstddef>
#include <cstdint>

#include "MediaProcessing/Image/ColorFormat.h"

namespace NmMediaProcessing {

struct SmCanvas {
    std::uint8_t* data = nullptr;  // the left pixel of the top row
    std::ptrdiff_t step = 0;       // bytes to the row below; negative when the rows are stored bottom-up
    std::uint32_t width = 0, height = 0;
    std::uint32_t pixelStride = 0;
    SmColorFormat format = SmColorFormat::None;

    std::uint8_t* Row(std::uint32_t y) const { return data + static_cast<std::ptrdiff_t>(y) * step; }
};

}  // namespace NmMediaProcessing
