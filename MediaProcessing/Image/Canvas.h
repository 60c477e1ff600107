// A view of packed pixels for drawing. Rows are counted from the top of the picture, regardless of the storage order.
#pragma once

#include <cstddef>
#include <cstdint>

#include "MediaProcessing/Image/ColorFormat.h"

namespace NmMediaProcessing {

struct SmCanvas {
    std::uint8_t* data = nullptr;  // The top left pixel.
    std::ptrdiff_t step = 0;       // Bytes to the row below; negative for bottom-up storage.
    std::uint32_t width = 0, height = 0;
    std::uint32_t pixelStride = 0;
    SmColorFormat format = SmColorFormat::None;

    std::uint8_t* Row(std::uint32_t y) const { return data + static_cast<std::ptrdiff_t>(y) * step; }
};

}  // namespace NmMediaProcessing
