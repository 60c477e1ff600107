// Writes baseline JPEG with a JFIF header: gray, or YCbCr 4:2:0 from planes or from packed RGB pixels.
//
// Not thread-safe. The output buffer is kept between calls, so encoding pictures of a steady size does not grow it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

enum class SmJpegInput { Gray, Planar420, RGB, BGR, RGBX, BGRX };

struct SmJpegParameters {
    int quality = 75;                          // 1 to 100.
    std::uint16_t xDensity = 1, yDensity = 1;  // Without a unit: only their ratio counts.
    std::string_view comment;
};

enum class SmJpegEncoded { Done, BadParameters, WriteFailed };

class CmJpegEncoder {
public:
    static constexpr std::size_t MaximumSize = 16 << 20;  // Larger output gives WriteFailed.

    CmJpegEncoder();
    ~CmJpegEncoder();

    // Gray and YCbCr samples must have the full range. All inputs but Planar420 use only planes.y.
    SmJpegEncoded Encode(SmJpegInput input, const NmPixels::SmSourcePlanes& planes, const SmJpegParameters& parameters);
    // The result of the last Encode, valid until the next one. Empty after a failure.
    std::span<std::uint8_t> GetOutput();

private:
    class CmCompressor;
    const std::unique_ptr<CmCompressor> mCompressor;
};

}  // namespace NmPlatform
