#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/PlaneRows.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace {

using CmPlane = ImImageMemoryAllocation::CmPlane;

bool HasAlpha(const CmPlane& plane) { return plane.bytesPerPixel == 4 && plane.pixelStride == 4; }

}  // namespace

void CmImageBufferHelpers::AlphaBlend(NmPixels::SmComposition composition, const CmPlane& first, const CmPlane& second,
                                      const CmWriteablePlane& destination) {
    if (!HaveSameSize(first, second) || !HaveSameSize(first, destination))
        NM_THROW(CmIntegrityError, "Planes have different dimensions", CmIntegrityErrorCode::InvalidInput);
    if (!HasAlpha(first) || !HasAlpha(second))
        NM_THROW(CmIntegrityError, "Source planes have invalid pixel format", CmIntegrityErrorCode::OutOfRange);
    if (!HasAlpha(destination))
        NM_THROW(CmIntegrityError, "Destination plane has invalid pixel format", CmIntegrityErrorCode::OutOfRange);
    if (composition < NmPixels::SmComposition::Over || composition > NmPixels::SmComposition::PremultipliedPlus)
        NmIPP::ThrowIPPStatus(NmPixels::WrongComposition);
    constexpr auto pixel = NmPixels::SmPixel::Four;
    NmPixels::Compose(ToPixelRows(first, pixel), ToPixelRows(second, pixel), ToPixelRows(destination, pixel),
                      composition);
}

void CmImageBufferHelpers::BitwiseAndPlaneContents(const CmPlane& source, const CmWriteablePlane& destination) {
    if (source.pixelStride != destination.pixelStride)
        NM_THROW(CmIntegrityError, "Planes have different pixel strides", CmIntegrityErrorCode::InvalidInput);
    if (!HaveSameSize(source, destination))
        NM_THROW(CmIntegrityError, "Planes have different dimensions", CmIntegrityErrorCode::InvalidInput);
    const NmPixels::SmTarget target = ToByteRows(destination);
    NmPixels::And(ToByteRows(source), target, target);
}

void CmImageBufferHelpers::BitwiseOrPlaneContents(const CmPlane& source, const CmWriteablePlane& destination) {
    if (source.pixelStride != destination.pixelStride)
        NM_THROW(CmIntegrityError, "Planes have different pixel strides", CmIntegrityErrorCode::InvalidInput);
    if (!HaveSameSize(source, destination))
        NM_THROW(CmIntegrityError, "Planes have different dimensions", CmIntegrityErrorCode::InvalidInput);
    const NmPixels::SmTarget target = ToByteRows(destination);
    NmPixels::Or(ToByteRows(source), target, target);
}

void CmImageBufferHelpers::BitwiseNotPlaneContents(const CmWriteablePlane& plane) {
    const NmPixels::SmTarget target = ToByteRows(plane);
    NmPixels::Not(target, target);
}

void CmImageBufferHelpers::ColorKeyOverlay(const CmPlane& first, const NmPixels::SmColor& key, const CmPlane& second,
                                           const CmWriteablePlane& destination) {
    if (first.bytesPerPixel != second.bytesPerPixel || first.bytesPerPixel != destination.bytesPerPixel)
        NM_THROW(CmIntegrityError, "Planes have different number of bytes per pixel",
                 CmIntegrityErrorCode::InvalidInput);
    if (first.pixelStride != second.pixelStride || first.pixelStride != destination.pixelStride)
        NM_THROW(CmIntegrityError, "Planes have different pixel strides", CmIntegrityErrorCode::InvalidInput);
    if (!HaveSameSize(first, second) || !HaveSameSize(first, destination))
        NM_THROW(CmIntegrityError, "Planes have different dimensions", CmIntegrityErrorCode::InvalidInput);
    const auto pixel = GetWholePixelKind(first);
    if (!pixel)
        NM_THROW(CmIntegrityError, "Colour key overlay is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    NmPixels::ColorKey(ToPixelRows(first, *pixel), key, ToPixelRows(second, *pixel), ToPixelRows(destination, *pixel),
                       *pixel);
}

void CmImageBufferHelpers::ColorKeyOverlay(const CmPlane& first, const NmPixels::SmColor& key,
                                           const CmWriteablePlane& second) {
    ColorKeyOverlay(first, key, second, second);
}

void CmImageBufferHelpers::Compare(const CmPlane& source, const NmPixels::SmColor& constant,
                                   NmPixels::SmComparison comparison, const CmWriteablePlane& destination) {
    if (!HaveSameSize(source, destination))
        NM_THROW(CmIntegrityError, "Planes have different dimensions", CmIntegrityErrorCode::InvalidInput);
    if (destination.pixelStride != 1)
        NM_THROW(CmIntegrityError, "Destination plane must be monochrome", CmIntegrityErrorCode::InvalidInput);
    const auto pixel = GetPixelKind(source);
    if (!pixel)
        NM_THROW(CmIntegrityError, "Colour comparison is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    NmPixels::Compare(ToPixelRows(source, *pixel), *pixel, constant, comparison,
                      ToPixelRows(destination, NmPixels::SmPixel::One));
}

void CmImageBufferHelpers::CopyPlaneMasked(const CmPlane& source, const CmPlane& mask,
                                           const CmWriteablePlane& destination) {
    if (source.bytesPerPixel != destination.bytesPerPixel)
        NM_THROW(CmIntegrityError, "Planes have different number of bytes per pixel",
                 CmIntegrityErrorCode::InvalidInput);
    if (source.pixelStride != destination.pixelStride)
        NM_THROW(CmIntegrityError, "Pixel strides do not match", CmIntegrityErrorCode::InvalidInput);
    if (source.width != destination.width || mask.width != destination.width)
        NM_THROW(CmIntegrityError, "Plane widths do not match", CmIntegrityErrorCode::InvalidInput);
    if (source.height != destination.height || mask.height != destination.height)
        NM_THROW(CmIntegrityError, "Plane heights do not match", CmIntegrityErrorCode::InvalidInput);
    if (mask.pixelStride != 1)
        NM_THROW(CmIntegrityError, "Cannot copy with composite plane masks", CmIntegrityErrorCode::OutOfRange);
    const auto pixel = GetPixelKind(source);
    if (!pixel)
        NM_THROW(CmIntegrityError, "Masked copy is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    NmPixels::CopyWhere(ToPixelRows(source, *pixel), ToPixelRows(mask, NmPixels::SmPixel::One),
                        ToPixelRows(destination, *pixel), *pixel);
}

void CmImageBufferHelpers::CopyAllocatorMasked(const ImImageMemoryAllocation& source,
                                               const ImImageMemoryAllocation& mask,
                                               ImImageMemoryAllocation& destination) {
    const SmColorFormat format = source.GetColorFormat();
    if (format != destination.GetColorFormat())
        NM_THROW(CmIntegrityError, "Allocators have different formats", CmIntegrityErrorCode::OutOfRange);
    const bool isMonochrome = mask.GetPlaneCount() == 1;
    if (isMonochrome && IsSubsampled(format))
        NM_THROW(CmIntegrityError, "Monochrome masks cannot be used to copy subsampled formats",
                 CmIntegrityErrorCode::InvalidInput);
    if (!isMonochrome && mask.GetColorFormat() != format)
        NM_THROW(CmIntegrityError, "If a planar copy mask is specified, its color format must match the image data",
                 CmIntegrityErrorCode::InvalidInput);
    for (std::uint64_t i = 0; i < source.GetPlaneCount(); ++i) {
        const CmWriteablePlane& target = destination.GetWriteablePlane(i);
        CopyPlaneMasked(source.GetPlane(i), mask.GetPlane(isMonochrome ? 0 : i), target);
    }
}

}  // namespace NmMediaProcessing
