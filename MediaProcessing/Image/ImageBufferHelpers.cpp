#include "MediaProcessing/Image/ImageBufferHelpers.h"

#include <optional>

#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPixels::SmFourth;
using NmPixels::SmPixel;

void CmImageBufferHelpers::CopyPlaneContents(const CmPlane& source, const CmWriteablePlane& destination) {
    if (source.bytesPerPixel != destination.bytesPerPixel)
        NM_THROW(CmIntegrityError, "Planes have different number of bytes per pixel",
                 CmIntegrityErrorCode::InvalidInput);
    if (source.pixelStride != destination.pixelStride)
        NM_THROW(CmIntegrityError, "Pixel strides do not match", CmIntegrityErrorCode::InvalidInput);
    if (source.width != destination.width)
        NM_THROW(CmIntegrityError, "Plane widths do not match", CmIntegrityErrorCode::InvalidInput);
    if (source.height != destination.height)
        NM_THROW(CmIntegrityError, "Plane heights do not match", CmIntegrityErrorCode::InvalidInput);
    CopyRows(source.GetData(), source.rowStride, destination.GetData(), destination.rowStride,
             static_cast<std::uint32_t>(source.GetRowLength()), static_cast<std::uint32_t>(source.height));
}

void CmImageBufferHelpers::CopyAllocatorContents(const ImImageMemoryAllocation& source,
                                                 ImImageMemoryAllocation& destination) {
    if (source.GetColorFormat() != destination.GetColorFormat())
        NM_THROW(CmIntegrityError, "Allocators have different formats", CmIntegrityErrorCode::OutOfRange);
    for (std::uint64_t i = 0; i < source.GetPlaneCount(); ++i) {
        // Get the writeable plane first. If both images share this plane, that frees the old block, which the source's
        // plane may point to.
        const CmWriteablePlane& target = destination.GetWriteablePlane(i);
        CopyPlaneContents(source.GetPlane(i), target);
    }
}

void CmImageBufferHelpers::CopyRows(const std::uint8_t* source, std::uint64_t sourceStep, std::uint8_t* destination,
                                    std::uint64_t destinationStep, std::uint32_t rowBytes, std::uint32_t rows) {
    NmPixels::Copy(NmPlaneRows::Checked(source, sourceStep, rowBytes, rows, SmPixel::One),
                   NmPlaneRows::Checked(destination, destinationStep, rowBytes, rows, SmPixel::One));
}

void CmImageBufferHelpers::CopyPlaneAndFill(const CmPlane& source, std::uint8_t value, std::uint64_t x, std::uint64_t y,
                                            const CmWriteablePlane& destination) {
    if (source.pixelStride != destination.pixelStride)
        NM_THROW(CmIntegrityError, "Pixel strides do not match", CmIntegrityErrorCode::InvalidInput);
    CmWriteablePlane inner = destination;
    inner.Crop(x, y, source.width, source.height);
    // Fills one of the four bands around the copied picture.
    const auto fill = [&](std::uint64_t left, std::uint64_t top, std::uint64_t width, std::uint64_t height) {
        if (width == 0 || height == 0) return;
        CmWriteablePlane band = destination;
        band.Crop(left, top, width, height);
        FillPlaneContents(value, band);
    };
    const std::uint64_t right = x + source.width, bottom = y + source.height;
    CopyRows(source.GetData(), source.rowStride, inner.GetData(), inner.rowStride,
             static_cast<std::uint32_t>(source.GetRowLength()), static_cast<std::uint32_t>(source.height));
    fill(0, 0, destination.width, y);
    fill(0, bottom, destination.width, destination.height - bottom);
    fill(0, y, x, source.height);
    fill(right, y, destination.width - right, source.height);
}

void CmImageBufferHelpers::FillPlaneContents(std::uint8_t value, const CmWriteablePlane& plane) {
    NmPixels::Fill(ToByteRows(plane), value);
}

void CmImageBufferHelpers::FillPaddingBytes(std::uint8_t value, ImImageMemoryAllocation& allocator) {
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i) {
        const CmWriteablePlane& plane = allocator.GetWriteablePlane(i);
        if (GetPixelKind(plane) == SmPixel::ThreeOfFour)
            NmPixels::FillFourth(ToPixelRows(plane, SmPixel::ThreeOfFour), value);
        NmPixels::SmTarget tails = ToByteRows(plane);
        tails.data += tails.width;
        tails.width = static_cast<std::uint32_t>(plane.rowStride - tails.width);
        if (tails.width > 0) NmPixels::Fill(tails, value);
    }
}

void CmImageBufferHelpers::SetAlphaChannel(ImImageMemoryAllocation& allocator, std::uint8_t alpha) {
    if (!HasFourBytePixels(allocator.GetColorFormat()))
        NM_THROW(CmIntegrityError, "The given colour format doesn't have an alpha channel",
                 CmIntegrityErrorCode::InvalidState);
    NmPixels::FillFourth(ToPixelRows(allocator.GetWriteablePlane(0), SmPixel::Four), alpha);
}

void CmImageBufferHelpers::SwapChannels(ImImageMemoryAllocation& allocator) {
    if (!IsRGB(allocator.GetColorFormat()))
        NM_THROW(CmIntegrityError, "Unable to swap color channels in the given format",
                 CmIntegrityErrorCode::Unexpected);
    const CmWriteablePlane& plane = allocator.GetWriteablePlane(0);
    const SmPixel pixel = *GetWholePixelKind(plane);
    const NmPixels::SmTarget rows = ToPixelRows(plane, pixel);
    NmPixels::Shuffle(rows, pixel, rows, pixel, true, SmFourth::Copy);
}

namespace {

// Returns how to treat the fourth byte when swapping red and blue, or nothing if the formats do not differ in their
// order.
std::optional<SmFourth> FindSwap(SmColorFormat from, SmColorFormat to) {
    if (!IsRGB(from) || !IsRGB(to) || IsBlueFirst(from) == IsBlueFirst(to)) return std::nullopt;
    if (!HasAlpha(to)) return SmFourth::Keep;
    return HasAlpha(from) ? SmFourth::Copy : SmFourth::Opaque;
}

}  // namespace

void CmImageBufferHelpers::SwapChannels(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination) {
    if (!HaveSameSize(destination.GetPlane(0), source.GetPlane(0)))
        NM_THROW(CmIntegrityError, "Unable to swap color channels between the given allocator dimensions",
                 CmIntegrityErrorCode::InvalidInput);
    const std::optional<SmFourth> fourth = FindSwap(source.GetColorFormat(), destination.GetColorFormat());
    if (!fourth)
        NM_THROW(CmIntegrityError, "Unable to swap color channels between the given formats",
                 CmIntegrityErrorCode::InvalidInput);
    const CmWriteablePlane& to = destination.GetWriteablePlane(0);
    const CmPlane& from = source.GetPlane(0);
    const SmPixel read = *GetWholePixelKind(from), written = *GetWholePixelKind(to);
    NmPixels::Shuffle(ToPixelRows(from, read), read, ToPixelRows(to, written), written, true, *fourth);
}

bool CmImageBufferHelpers::HasPackedRows(const ImImageMemoryAllocation& allocator, std::uint64_t alignment) {
    const std::uint64_t planeCount = allocator.GetPlaneCount();
    if (planeCount == 0) return false;
    if (alignment == 0) return true;
    for (std::uint64_t i = 0; i < planeCount; ++i) {
        const CmPlane& plane = allocator.GetPlane(i);
        if (plane.rowStride != RoundUpToMultiple(plane.GetRowLength(), alignment)) return false;
    }
    return true;
}

}  // namespace NmMediaProcessing
