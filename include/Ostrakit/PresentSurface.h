// A rendered picture as a host reads it: four bytes per pixel in the order blue, green, red, alpha, rows top down.
//
// The memory is the renderer's own back buffer, not a copy, and stays valid as long as this object.
// Threads: any thread may read. Nothing here fails.
#pragma once

#include <cstdint>

namespace NmToolkit {

class ImPresentSurface {
public:
    virtual ~ImPresentSurface() = default;
    virtual std::uint32_t GetWidth() const = 0;
    virtual std::uint32_t GetHeight() const = 0;
    // The number of bytes from one row to the next.
    virtual std::uint64_t GetRowStride() const = 0;
    // The top left pixel.
    virtual const std::uint8_t* GetData() const = 0;
};

}  // namespace NmToolkit
