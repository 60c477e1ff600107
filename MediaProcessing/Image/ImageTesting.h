// What the tests of images share.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

// "code message" of the integrity error that the call throws, or nothing.
template <class Call>
std::string FailureOf(Call&& call) {
    try {
        call();
    } catch (const NmError::CmIntegrityError& error) {
        return std::to_string(error.GetErrorCode()) + " " + error.what();
    }
    return {};
}

// The bytes of all pixels, row after row, without what lies between the rows.
inline std::vector<std::uint8_t> BytesOf(const ImImageMemoryAllocation::CmPlane& plane) {
    std::vector<std::uint8_t> bytes;
    for (std::uint64_t y = 0; y < plane.height; ++y) {
        const std::uint8_t* const row = plane.GetPixelAddress(0, y);
        bytes.insert(bytes.end(), row, row + plane.GetRowLength());
    }
    return bytes;
}

// Gives every byte of every pixel a value of its own, as far as 251 values reach.
inline void FillWithPattern(ImImageMemoryAllocation& allocator, unsigned first = 0) {
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i) {
        const ImImageMemoryAllocation::CmWriteablePlane& plane = allocator.GetWriteablePlane(i);
        for (std::uint64_t y = 0; y < plane.height; ++y)
            for (std::uint64_t x = 0; x < plane.GetRowLength(); ++x)
                plane.GetData()[y * plane.rowStride + x] = static_cast<std::uint8_t>(first++ % 251);
    }
}

}  // namespace NmMediaProcessing
