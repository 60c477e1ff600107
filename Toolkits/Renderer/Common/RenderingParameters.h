// Short names for the renderer's public types, and the limits of its parameters.
#pragma once

#include <Ostrakit/RendererToolkit.h>

#include <cstdint>

namespace NmToolkit {

using SmImageRenderingParameters = ImRendererToolkit::SmImageRenderingParameters;
using ImageStatus = ImRendererToolkit::ImageStatus;

// A back buffer has at most 8192 pixels a side, and every picture in it has a border of one pixel.
inline constexpr std::int32_t MaximumBackBufferSide = 8192;
inline constexpr std::int32_t MaximumPictureSide = MaximumBackBufferSide - 2;

struct SmPixelSize {
    std::int32_t width = 0, height = 0;
    bool operator==(const SmPixelSize&) const = default;
};

inline SmPixelSize GetWindowSize(const SmImageRenderingParameters& parameters) {
    return {parameters.windowWidth, parameters.windowHeight};
}

bool operator==(const SmImageRenderingParameters& a, const SmImageRenderingParameters& b);

// Throws ImInvalidArgumentError if the parameters are null or of another type.
const SmImageRenderingParameters& AsImageRenderingParameters(
    const ImRendererToolkit::ImRenderingParameters* parameters);

}  // namespace NmToolkit
