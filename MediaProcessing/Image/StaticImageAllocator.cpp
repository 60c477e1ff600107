/*
 * Presents memory that belongs to the caller as an image; it neither allocates nor frees pixels.
 * The constructors check pointers, sizes and strides in AddPlane and record the planes. Allocate
 * only confirms that the requested format, sizes and alignment match these planes, and Copy calls
 * it before it writes pixels. The buffers must outlive this object and its copies, since copies
 * refer to the same memory.
 */
#include "MediaProcessing/Image/StaticImageAllocator.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/Image/AllocatorChecks.h"
#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace {

// Like GetImageLayout, but the chroma size of NV12 is rounded down.
SmImageLayout GetStaticLayout(SmColorFormat format, std::uint64_t width, std::uint64_t height) {
    SmImageLayout layout = GetImageLayout(format, width, height);
    if (format == SmColorFormat::NV12) {
        // A 5 x 5 picture gets 2 x 2 chroma pairs here instead of 3 x 3, so the caller's buffer
        // needs no pairs for the odd last column and row.
        layout.planes[1].width = width / 2;
        layout.planes[1].height = height / 2;
    }
    return layout;
}

}  // namespace

CmStaticImageAllocator::CmStaticImageAllocator(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                                               std::uint64_t rowStride, std::uint8_t* data)
    : mFormat(format) {
    // Throws for an unknown format, so the next check only has to tell one plane from several.
    const std::uint64_t bytesPerPixel = GetBytesPerPixel(format);
    if (GetImageLayout(format, width, height).planeCount != 1)
        NM_THROW(CmIntegrityError, "Specifed color format has more than one plane", CmIntegrityErrorCode::OutOfRange);
    AddPlane(width, height, bytesPerPixel, GetPixelStride(format), rowStride, data);
}

CmStaticImageAllocator::CmStaticImageAllocator(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                                               const std::vector<SmPlaneMemory>& planes)
    : mFormat(format) {
    const SmImageLayout layout = GetStaticLayout(format, width, height);
    if (layout.planeCount == 0)
        NM_THROW(CmIntegrityError, "Unknown image color format", CmIntegrityErrorCode::OutOfRange);
    if (planes.size() != layout.planeCount)
        NM_THROW(CmIntegrityError, "Plane count doesn't match color format", CmIntegrityErrorCode::InvalidInput);
    for (std::size_t i = 0; i < planes.size(); ++i) {
        const SmPlaneLayout& plane = layout.planes[i];
        AddPlane(plane.width, plane.height, plane.bytesPerPixel, plane.pixelStride, planes[i].rowStride,
                 planes[i].data);
    }
}

CmStaticImageAllocator::CmStaticImageAllocator(ImImageMemoryAllocation& allocator)
    : mFormat(allocator.GetColorFormat()) {
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i) {
        // With a reference-counting allocator, this call first separates the plane from images
        // that share it, so writes through this object do not reach them. The allocator must keep
        // its blocks while this object is used.
        const CmWriteablePlane& plane = allocator.GetWriteablePlane(i);
        AddPlane(plane.width, plane.height, plane.bytesPerPixel, plane.pixelStride, plane.rowStride, plane.GetData());
    }
}

std::uint64_t CmStaticImageAllocator::GetBytesPerPixel(SmColorFormat format) {
    const SmImageLayout layout = GetImageLayout(format, 1, 1);
    if (layout.planeCount == 0)
        NM_THROW(CmIntegrityError, "Unknown image color format", CmIntegrityErrorCode::OutOfRange);
    return layout.planes[0].bytesPerPixel;
}

std::uint64_t CmStaticImageAllocator::GetPixelStride(SmColorFormat format) {
    const SmImageLayout layout = GetImageLayout(format, 1, 1);
    if (layout.planeCount == 0)
        NM_THROW(CmIntegrityError, "Unknown image color format", CmIntegrityErrorCode::OutOfRange);
    return layout.planes[0].pixelStride;
}

void CmStaticImageAllocator::AddPlane(std::uint64_t width, std::uint64_t height, std::uint64_t bytesPerPixel,
                                      std::uint64_t pixelStride, std::uint64_t rowStride, std::uint8_t* data) {
    if (data == nullptr)
        NM_THROW(CmIntegrityError, "Static buffer pointer cannot be NULL", CmIntegrityErrorCode::OutOfRange);
    RequireSize(width, height, NM_LOCATION);
    // A row of 100 pixels with a pixel stride of 3 needs 300 bytes: a row stride of 300 passes and
    // 299 does not.
    if (pixelStride * width > rowStride)
        NM_THROW(CmIntegrityError, "Row stride is too small for width and color format",
                 CmIntegrityErrorCode::InvalidInput);
    if (bytesPerPixel > pixelStride)
        NM_THROW(CmIntegrityError, "Pixel stride is too small for color format", CmIntegrityErrorCode::InvalidInput);
    mPlanes.emplace_back(width, height, bytesPerPixel, pixelStride, rowStride, data);
}

void CmStaticImageAllocator::Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                                      std::uint64_t alignment) {
    if (format != mFormat)
        NM_THROW(CmStaticImageAllocationError, "Color format cannot be changed during allocation",
                 CmStaticImageAllocationErrorCode::Mismatch);
    const SmImageLayout layout = GetImageLayout(format, width, height);
    // NV12 has two planes and is refused, so Copy cannot write another image into an NV12 buffer
    // either.
    if (layout.planeCount != 1 && layout.planeCount != 3)
        NM_THROW(CmIntegrityError, "Unsupported color format", CmIntegrityErrorCode::OutOfRange);
    // Strides are not compared, because the caller chose them. A different number of planes also
    // counts as a mismatch.
    const bool fits = std::equal(mPlanes.begin(), mPlanes.end(), layout.planes, layout.planes + layout.planeCount,
                                 [](const CmPlane& plane, const SmPlaneLayout& wanted) {
                                     return plane.width == wanted.width && plane.height == wanted.height;
                                 });
    if (!fits)
        NM_THROW(CmStaticImageAllocationError,
                 layout.planeCount == 1 ? "Image size cannot be changed during allocation"
                                        : "Plane size cannot be changed during allocation",
                 CmStaticImageAllocationErrorCode::Mismatch);
    if (alignment != 0 && !HasRowsAlignedTo(alignment))
        NM_THROW(CmStaticImageAllocationError, "Alignment doesn't match the static buffer row stride",
                 CmStaticImageAllocationErrorCode::Mismatch);
    // Without a request, this takes what FindAlignment finds, which is 0 if nothing fits.
    mAlignment = alignment != 0 ? alignment : FindAlignment();
    mAllocated = true;
}

void CmStaticImageAllocator::Copy(const ImImageMemoryAllocation& source) {
    if (&source == this) return;
    const CmPlane& first = source.GetPlane(0);
    // Passes the alignment accepted last, which the rows still have, or 0 to accept any. A
    // mismatch throws before a pixel is written.
    Allocate(first.width, first.height, source.GetColorFormat(), mAlignment);
    CmImageBufferHelpers::CopyAllocatorContents(source, *this);
}

void CmStaticImageAllocator::Swap(ImImageMemoryAllocation& other) {
    if (auto* const sameKind = dynamic_cast<CmStaticImageAllocator*>(&other)) {
        // Exchanges the descriptions of the buffers, not the pixels: each object then refers to
        // the other's memory.
        std::swap(*this, *sameKind);
        return;
    }
    const CmPlane& first = other.GetPlane(0);
    // Checks on a temporary copy that the other image fits into this buffer, before any pixels are
    // overwritten. The copy takes the changes to mAlignment and mAllocated, so this object keeps
    // its own.
    CmStaticImageAllocator(*this).Allocate(first.width, first.height, other.GetColorFormat());
    CmReferenceCountingImageAllocator saved;
    // The other image's pixels must be saved first, since other.Copy replaces them.
    saved.Copy(other);
    other.Copy(*this);
    Copy(saved);
}

std::uint64_t CmStaticImageAllocator::GetAlignment() const {
    return mAllocated && mAlignment != 0 ? mAlignment : GetDefaultAlignment();
}

std::uint64_t CmStaticImageAllocator::GetDefaultAlignment() const {
    const std::uint64_t alignment = FindAlignment();
    if (alignment == 0)
        NM_THROW(CmStaticImageAllocationError, "No alignment can be found that matches all the given row strides",
                 CmStaticImageAllocationErrorCode::Mismatch);
    return alignment;
}

const ImImageMemoryAllocation::CmPlane& CmStaticImageAllocator::GetPlane(std::uint64_t index) const {
    RequirePlane(index, mPlanes.size(), NM_LOCATION);
    return mPlanes[index];
}

ImImageMemoryAllocation::CmWriteablePlane& CmStaticImageAllocator::GetWriteablePlane(std::uint64_t index) {
    RequirePlane(index, mPlanes.size(), NM_LOCATION);
    // Writes go straight to the caller's memory; unlike in the reference-counting allocator, no
    // block is copied first.
    return mPlanes[index];
}

void CmStaticImageAllocator::ReinterpretFormat(SmColorFormat format) {
    if (format == mFormat) return;
    // Relies on BGRA having the highest value in the enumeration: a format above it is reported as
    // unknown.
    if (format > SmColorFormat::BGRA)
        NM_THROW(CmIntegrityError, "Unknown color format", CmIntegrityErrorCode::OutOfRange);
    const bool exchangesRedAndBlue = (format == SmColorFormat::RGB24 && mFormat == SmColorFormat::BGR24) ||
                                     (format == SmColorFormat::BGR24 && mFormat == SmColorFormat::RGB24);
    // The accepted conversions keep the single plane and its pixel stride, so only bytesPerPixel
    // and mFormat change. Going from gray to a planar format is refused, as there is no memory for
    // chroma planes.
    if (!exchangesRedAndBlue && !(HasFourBytePixels(format) && HasFourBytePixels(mFormat)))
        NM_THROW(CmIntegrityError, "Invalid color format conversion", CmIntegrityErrorCode::OutOfRange);
    mPlanes[0].bytesPerPixel = GetBytesPerPixel(format);
    mFormat = format;
}

void CmStaticImageAllocator::Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) {
    // Later Allocate calls are compared with the cropped size, so the former size is then refused.
    CropPlanes(mPlanes.data(), mPlanes.size(), mFormat, x, y, width, height);
    // The cropped rows may no longer be aligned. Copying into the region must still work, so give up the alignment.
    if (mAlignment != 0 && !HasRowsAlignedTo(mAlignment)) mAlignment = 0;
}

std::uint64_t CmStaticImageAllocator::FindAlignment() const {
    for (std::uint64_t alignment = 1; alignment <= MaximumAlignment; alignment *= 2)
        if (HasRowsAlignedTo(alignment)) return alignment;
    // No power of two up to the maximum fits, so this tries the stride itself, which may be a
    // number such as 1000. A result of 0 means that no alignment was found for all planes. mPlanes
    // has an element here, because an empty one returns at alignment 1.
    const std::uint64_t stride = mPlanes.front().rowStride;
    return HasRowsAlignedTo(stride) ? stride : 0;
}

bool CmStaticImageAllocator::HasRowsAlignedTo(std::uint64_t alignment) const {
    return mPlanes.empty() || CmImageBufferHelpers::HasPackedRows(*this, alignment);
}

}  // namespace NmMediaProcessing
