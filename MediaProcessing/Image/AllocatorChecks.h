// Argument checks and cropping that all allocators share. Errors carry the location that the calling operation passes
// in.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

inline void RequireSize(std::uint64_t width, std::uint64_t height, const std::string& location) {
    constexpr std::uint64_t maximum = ImImageMemoryAllocation::MaximumSize;
    if (width < 1 || width > maximum)
        throw NmError::CmIntegrityError(location, "Image width is out of range",
                                        NmError::CmIntegrityErrorCode::OutOfRange);
    if (height < 1 || height > maximum)
        throw NmError::CmIntegrityError(location, "Image height is out of range",
                                        NmError::CmIntegrityErrorCode::OutOfRange);
}

inline void RequireImage(std::uint64_t planeCount, const std::string& location) {
    if (planeCount == 0)
        throw NmError::CmIntegrityError(location, "No image is allocated", NmError::CmIntegrityErrorCode::InvalidState);
}

inline void RequirePlane(std::uint64_t index, std::uint64_t planeCount, const std::string& location) {
    if (index >= planeCount)
        throw NmError::CmIntegrityError(location, "Plane index out of range",
                                        NmError::CmIntegrityErrorCode::OutOfRange);
}

// Crops plane 0 to the region, and the chroma planes to match. On failure, no plane is changed.
template <class Plane>
void CropPlanes(Plane* planes, std::uint64_t planeCount, SmColorFormat format, std::uint64_t x, std::uint64_t y,
                std::uint64_t width, std::uint64_t height) {
    if (planeCount == 1) return planes[0].Crop(x, y, width, height);
    const ImImageMemoryAllocation::CmPlane& last = planes[planeCount - 1];
    std::uint64_t chromaX = x, chromaY = y, chromaWidth = width, chromaHeight = height;
    if (format != SmColorFormat::YCbCr444_Planar) {
        chromaX = x / 2;
        chromaWidth = (width + 1) / 2;
        if (format != SmColorFormat::YCbCr422_Planar) {
            chromaY = y / 2;
            chromaHeight = (height + 1) / 2;
        }
    }
    if (format == SmColorFormat::NV12) {
        // A caller's chroma planes may lack the last column and row of an odd size, so use the preceding ones.
        chromaX = std::min(chromaX, last.width - 1);
        chromaY = std::min(chromaY, last.height - 1);
        chromaWidth = std::min(chromaWidth, last.width - chromaX);
        chromaHeight = std::min(chromaHeight, last.height - chromaY);
    }
    ImImageMemoryAllocation::CmPlane trial = last;
    trial.Crop(chromaX, chromaY, chromaWidth, chromaHeight);
    planes[0].Crop(x, y, width, height);
    for (std::uint64_t i = 1; i < planeCount; ++i) planes[i].Crop(chromaX, chromaY, chromaWidth, chromaHeight);
}

}  // namespace NmMediaProcessing
