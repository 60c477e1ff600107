// Masks and pictures for the tests of the mask transforms.
#pragma once

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Masking/PrivacyMaskLayout.h"

namespace NmMediaProcessing {

// Lays out the methods as rows of digits say. Each digit is the selector of its cell.
inline CmPrivacyMaskLayout MakeLayout(CmPrivacyMaskGridDefinition methods, const std::vector<std::string>& rows) {
    methods.Reset(rows.size(), rows.front().size());
    for (std::size_t row = 0; row < rows.size(); ++row)
        for (std::size_t column = 0; column < rows[row].size(); ++column)
            methods.SetCell(row, column, static_cast<std::uint8_t>(rows[row][column] - '0'));
    return CmPrivacyMaskLayout(methods);
}

// Every sample is either 20 or 220, so a sample with any other value has been masked.
inline CmImage MakeSpeckledImage(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
    CmImage image = MakePatternImage(width, height, format);
    std::mt19937 random(1);
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
        const auto& plane = image.Allocator().GetWriteablePlane(i);
        for (std::uint64_t y = 0; y < plane.height; ++y)
            for (std::uint64_t x = 0; x < plane.GetRowLength(); ++x)
                plane.GetData()[y * plane.rowStride + x] = random() % 2 == 0 ? 20 : 220;
    }
    return image;
}

}  // namespace NmMediaProcessing
