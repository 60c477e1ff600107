// Converts planes to the arguments of the pixel kernels. It is private to the code that calls them: ImageBufferHelpers,
// colour conversion, deinterlacing and tinted masks.
//
// Failures: the conversions throw NmIPP::CmIPPError for empty planes, null pointers and overlapping rows.
// RequireSamePixels throws CmIntegrityError.
#pragma once

#include <optional>
#include <string>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "Primitives/Error/Error.h"
#include "Primitives/IPP/IPP.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

// Returns nothing for pixels that the kernels do not support, such as the chroma pairs of NV12.
inline std::optional<NmPixels::SmPixel> GetPixelKind(const ImImageMemoryAllocation::CmPlane& plane) {
    switch (plane.pixelStride) {
        case 1:
            return NmPixels::SmPixel::One;
        case 3:
            return NmPixels::SmPixel::Three;
        case 4:
            return plane.bytesPerPixel == 4 ? NmPixels::SmPixel::Four : NmPixels::SmPixel::ThreeOfFour;
        default:
            return std::nullopt;
    }
}

// Like GetPixelKind, but an unused fourth byte is processed too.
inline std::optional<NmPixels::SmPixel> GetWholePixelKind(const ImImageMemoryAllocation::CmPlane& plane) {
    return plane.pixelStride == 4 ? NmPixels::SmPixel::Four : GetPixelKind(plane);
}

namespace NmPlaneRows {

template <class Byte>
NmPixels::SmRows<Byte> Checked(Byte* data, std::uint64_t step, std::uint64_t width, std::uint64_t height,
                               NmPixels::SmPixel pixel) {
    constexpr std::uint64_t largest = 0x7FFFFFFF;
    if (width > largest || height > largest) NmIPP::ThrowIPPStatus(NmPixels::WrongSize);
    const NmPixels::SmRows<Byte> rows{data, static_cast<std::ptrdiff_t>(step), static_cast<std::uint32_t>(width),
                                      static_cast<std::uint32_t>(height)};
    NmIPP::ThrowIPPStatus(NmPixels::Check(rows, pixel));
    return rows;
}

}  // namespace NmPlaneRows

// Returns rows of pixels, which are writeable if Plane is CmWriteablePlane.
template <class Plane>
auto ToPixelRows(const Plane& plane, NmPixels::SmPixel pixel) {
    return NmPlaneRows::Checked(plane.GetData(), plane.rowStride, plane.width, plane.height, pixel);
}

// Returns rows of bytes, regardless of the pixel format.
template <class Plane>
auto ToByteRows(const Plane& plane) {
    return NmPlaneRows::Checked(plane.GetData(), plane.rowStride, plane.GetRowLength(), plane.height,
                                NmPixels::SmPixel::One);
}

inline bool HaveSameSize(const ImImageMemoryAllocation::CmPlane& a, const ImImageMemoryAllocation::CmPlane& b) {
    return a.width == b.width && a.height == b.height;
}

// The error carries the location that the calling operation passes in.
inline void RequireSamePixels(const ImImageMemoryAllocation::CmPlane& a, const ImImageMemoryAllocation::CmPlane& b,
                              const std::string& location) {
    if (a.bytesPerPixel != b.bytesPerPixel)
        throw NmError::CmIntegrityError(location, "Planes have different number of bytes per pixel",
                                        NmError::CmIntegrityErrorCode::InvalidInput);
    if (a.pixelStride != b.pixelStride)
        throw NmError::CmIntegrityError(location, "Planes have different pixel strides",
                                        NmError::CmIntegrityErrorCode::InvalidInput);
}

}  // namespace NmMediaProcessing
