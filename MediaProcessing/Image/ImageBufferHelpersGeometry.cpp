/*
 * Mirrors and transposes planes, and makes views of a region or of one field of an interlaced
 * picture. Mirroring and transposing write pixels: they check the planes, find the pixel kind and
 * pass rows to an NmPixels kernel. Cropping and field selection just compute a new start address,
 * size and row stride, so their results refer to the memory of the given plane and are valid only
 * as long as it is. The writeable overloads reuse the read-only ones and turn the resulting view
 * back into a writeable one.
 */
#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/PlaneRows.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

void CmImageBufferHelpers::FlipPlaneContents(const CmPlane& source, const CmWriteablePlane& destination,
                                             NmPixels::SmAxis axis) {
    if (source.bytesPerPixel != destination.bytesPerPixel || source.pixelStride != destination.pixelStride ||
        !HaveSameSize(source, destination))
        NM_THROW(CmIntegrityError, "Source and destination planes must have the same dimensions for mirroring",
                 CmIntegrityErrorCode::InvalidState);
    // Tested before the shortcut below, so that an unknown axis fails for a plane of one pixel
    // too.
    if (axis > NmPixels::SmAxis::Both) NmIPP::ThrowIPPStatus(NmPixels::WrongAxis);
    // Mirroring along a side of one pixel changes nothing, so copy the plane with its unused fourth bytes.
    const bool staysInRow = source.width == 1 || axis == NmPixels::SmAxis::Horizontal;
    // Horizontal exchanges rows and leaves each pixel in its column, Vertical does the opposite. A
    // plane of 1 by 6 is thus unchanged by Vertical, but Both still reverses its six rows.
    const bool staysInColumn = source.height == 1 || axis == NmPixels::SmAxis::Vertical;
    // This path needs no pixel kind, so it also serves strides that the kernel does not support.
    if (staysInRow && staysInColumn) return CopyPlaneContents(source, destination);
    const auto pixel = GetPixelKind(source);
    if (!pixel)
        NM_THROW(CmIntegrityError, "Mirroring is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    NmPixels::Mirror(ToPixelRows(source, *pixel), ToPixelRows(destination, *pixel), *pixel, axis);
}

void CmImageBufferHelpers::FlipPlaneContents(const CmWriteablePlane& plane, NmPixels::SmAxis axis) {
    // Source and destination are the same memory here, so the kernel must be able to mirror in
    // place.
    FlipPlaneContents(plane, plane, axis);
}

void CmImageBufferHelpers::FlipAllocatorContents(ImImageMemoryAllocation& allocator, NmPixels::SmAxis axis) {
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i)
        FlipPlaneContents(allocator.GetWriteablePlane(i), axis);
}

void CmImageBufferHelpers::FlipAllocatorContents(const ImImageMemoryAllocation& source,
                                                 ImImageMemoryAllocation& destination, NmPixels::SmAxis axis) {
    for (std::uint64_t i = 0; i < source.GetPlaneCount(); ++i) {
        // Function arguments are evaluated in no fixed order. The separate statement makes sure
        // that the writeable plane is fetched first, and the source plane is looked up only after
        // any change this makes to shared memory.
        const CmWriteablePlane& target = destination.GetWriteablePlane(i);
        FlipPlaneContents(source.GetPlane(i), target, axis);
    }
}

// The flags make the kernel walk the source or the destination from its last row upwards.
// Transposing combined with one flip is a quarter turn: for the rows 1 2, 3 4, 5 6, flipSource
// gives 5 3 1, 6 4 2, which is clockwise, and flipDestination gives 2 4 6, 1 3 5, which is
// counterclockwise.
void CmImageBufferHelpers::Transpose(const CmPlane& source, const CmWriteablePlane& destination, bool flipSource,
                                     bool flipDestination) {
    RequireSamePixels(source, destination, NM_LOCATION);
    if (destination.width != source.height || destination.height != source.width)
        NM_THROW(CmIntegrityError, "Planes have incompatible dimensions", CmIntegrityErrorCode::InvalidInput);
    const auto pixel = GetWholePixelKind(source);
    if (!pixel)
        NM_THROW(CmIntegrityError, "Transposition is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    // The last row must be located before the step is negated, because Row depends on the step.
    // The rows are passed by value, so the caller's description stays as it was.
    const auto bottomUp = [](auto rows) {
        rows.data = rows.Row(rows.height - 1);
        rows.step = -rows.step;
        return rows;
    };
    const NmPixels::SmSource from = ToPixelRows(source, *pixel);
    const NmPixels::SmTarget to = ToPixelRows(destination, *pixel);
    NmPixels::Transpose(flipSource ? bottomUp(from) : from, flipDestination ? bottomUp(to) : to, *pixel);
}

CmImageBufferHelpers::CmPlane CmImageBufferHelpers::GetCroppedPlane(const CmPlane& plane, const SmRegion& region) {
    // The 64-bit parameters keep the sum from overflowing: 0x7FFFFFFF plus 0x7FFFFFFF is
    // 0xFFFFFFFE and is compared as such. The first two tests make sure that the sum is positive
    // before it becomes unsigned.
    const auto isInside = [](std::int64_t begin, std::int64_t length, std::uint64_t size) {
        return begin >= 0 && length >= 1 && static_cast<std::uint64_t>(begin + length) <= size;
    };
    if (!isInside(region.x, region.width, plane.width) || !isInside(region.y, region.height, plane.height))
        NM_THROW(CmIntegrityError, "Cropping region (ROI) is empty or outside of plane area",
                 CmIntegrityErrorCode::InvalidInput);
    CmPlane cropped = plane;
    cropped.Crop(static_cast<std::uint64_t>(region.x), static_cast<std::uint64_t>(region.y),
                 static_cast<std::uint64_t>(region.width), static_cast<std::uint64_t>(region.height));
    return cropped;
}

// The returned rows stay in stored order, also for a picture that is upside down. Which field
// comes first in time makes no difference to the result.
CmImageBufferHelpers::CmPlane CmImageBufferHelpers::GetFieldPlane(const CmPlane& plane, SmInterlacing interlacing,
                                                                  SmImageOrientation orientation, SmField field) {
    orientation.Normalize();
    const bool isRotated = orientation.quarterTurns != 0, isFlipped = orientation.verticalFlip;
    const bool isTop = field == SmField::Top;
    const std::uint64_t height = plane.height;
    std::uint64_t firstRow = 0, rowStride = plane.rowStride;
    switch (interlacing) {
        case SmInterlacing::Progressive:
            NM_THROW(CmIntegrityError, "The image is progressive, and has no fields",
                     CmIntegrityErrorCode::InvalidState);
        case SmInterlacing::InterleavedTopFirst:
        case SmInterlacing::InterleavedBottomFirst:
            if (isRotated)
                NM_THROW(CmIntegrityError, "Can not get an interleaved field from a rotated image",
                         CmIntegrityErrorCode::InvalidState);
            // In a picture that is stored upside down, the top field begins with the last row.
            firstRow = isFlipped ? (isTop ? height + 1 : height) % 2 : (isTop ? 0 : 1);
            rowStride *= 2;
            break;
        case SmInterlacing::SeparateTopFirst:
        case SmInterlacing::SeparateBottomFirst:
            if (isRotated)
                NM_THROW(CmIntegrityError, "Can not get a separate field from a rotated image",
                         CmIntegrityErrorCode::InvalidState);
            // Only the field that is stored second needs an offset, which is the row count of the
            // other field. For 5 rows this is row 3 for the bottom field, or row 2 for the top
            // field of a flipped picture.
            if (isTop == isFlipped) firstRow = isTop ? height / 2 : (height + 1) / 2;
            break;
        case SmInterlacing::TopField:
            if (!isTop)
                NM_THROW(CmIntegrityError, "The image does not contain a bottom field",
                         CmIntegrityErrorCode::InvalidState);
            // A plane with a single field is returned whole, so a rotated picture is accepted
            // here.
            return plane;
        case SmInterlacing::BottomField:
            if (isTop)
                NM_THROW(CmIntegrityError, "The image does not contain a top field",
                         CmIntegrityErrorCode::InvalidState);
            return plane;
        default:
            return plane;
    }
    // The top field gets the extra row of an odd height: 5 rows are split into 3 and 2.
    return CmPlane(plane.width, isTop ? (height + 1) / 2 : height / 2, plane.bytesPerPixel, plane.pixelStride,
                   rowStride, plane.GetPixelAddress(0, firstRow));
}

namespace {

// Only for views into a writeable plane.
CmImageBufferHelpers::CmWriteablePlane AsWriteable(const CmImageBufferHelpers::CmPlane& view) {
    return {view.width,       view.height,    view.bytesPerPixel,
            view.pixelStride, view.rowStride, const_cast<std::uint8_t*>(view.GetData())};
}

}  // namespace

CmImageBufferHelpers::CmWriteablePlane CmImageBufferHelpers::GetCroppedPlane(const CmWriteablePlane& plane,
                                                                             const SmRegion& region) {
    // The conversion to CmPlane selects the read-only overload. Without it this method would call
    // itself without end.
    return AsWriteable(GetCroppedPlane(CmPlane(plane), region));
}

CmImageBufferHelpers::CmWriteablePlane CmImageBufferHelpers::GetFieldPlane(const CmWriteablePlane& plane,
                                                                           SmInterlacing interlacing,
                                                                           SmImageOrientation orientation,
                                                                           SmField field) {
    // As with cropping, the conversion to CmPlane is what prevents endless recursion.
    return AsWriteable(GetFieldPlane(CmPlane(plane), interlacing, orientation, field));
}

}  // namespace NmMediaProcessing
