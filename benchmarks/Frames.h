// Test frames for benchmarks. Every byte differs from its neighbours, so no kernel can take a shortcut.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/Image.h"

namespace NmMeasure {

inline NmMediaProcessing::CmImage MakeNoise(std::uint64_t width, std::uint64_t height,
                                            NmMediaProcessing::SmColorFormat format) {
    using namespace NmMediaProcessing;
    CmImage image;
    image.Allocate(width, height, format);
    std::uint32_t noise = 1;
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = image.Allocator().GetWriteablePlane(i);
        for (std::uint64_t k = 0; k < plane.GetDataSize(); ++k)
            plane.GetData()[k] = static_cast<std::uint8_t>((noise = noise * 1664525 + 1013904223) >> 24);
    }
    image.GetAttributes().subColorFormat =
        IsYCbCrOrGray(format) ? SmSubColorFormat::BT601 : SmSubColorFormat::NotApplicable;
    return image;
}

}  // namespace NmMeasure
