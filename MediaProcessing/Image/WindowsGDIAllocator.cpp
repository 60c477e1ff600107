/*
 * Holds one plane of four-byte pixels without padding between rows, and offers it both as an image
 * plane and as a canvas to draw on. mBitmap describes the whole memory and mPlane the visible
 * part: Crop narrows only mPlane, and Allocate sets it back to the whole. An empty allocator has
 * the format None, which makes the plane count 0, and the getters check that count before they
 * touch a plane.
 */
#include "MediaProcessing/Image/WindowsGDIAllocator.h"

#include <utility>

#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/Image/AllocatorChecks.h"
#include "MediaProcessing/Image/ImageBufferHelpers.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

SmCanvas CmWindowsGDIAllocator::GetHandle() const {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    // Made signed here because rowStride is unsigned, and the step must become negative below.
    const auto step = static_cast<std::ptrdiff_t>(mBitmap.rowStride);
    // The canvas starts at the last row in memory and steps backwards. With 3 rows of 40 bytes,
    // canvas row 0 lies at byte 80 and row 2 at byte 0.
    return {mBitmap.GetPixelAddress(0, mBitmap.height - 1),  -step,
            static_cast<std::uint32_t>(mBitmap.width),       static_cast<std::uint32_t>(mBitmap.height),
            static_cast<std::uint32_t>(mBitmap.pixelStride), mFormat};
}

void CmWindowsGDIAllocator::Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                                     std::uint64_t alignment) {
    RequireSize(width, height, NM_LOCATION);
    if (alignment == 0) alignment = DefaultAlignment;
    if (!HasFourBytePixels(format)) NM_THROW(CmVideoProcessingError, "Device does not support the given color format");
    const SmPlaneLayout layout = GetImageLayout(format, width, height).planes[0];
    const std::uint64_t stride = width * layout.pixelStride;  // Always a multiple of 4.
    // Rows are never padded to reach an alignment. A width of 5 gives 20 bytes, which suits 4 but
    // not 8, where 24 would be needed. The checks up to here change nothing, so a refused request
    // leaves the old image in place.
    if (CmImageBufferHelpers::RoundUpToMultiple(stride, alignment) != stride)
        NM_THROW(CmVideoProcessingError, "Device does not support the requested alignment");
    // The comparison is with the whole bitmap, not the cropped view. A request that matches it
    // reuses the memory, and the old pixels remain in it.
    if (format != mFormat || width != mBitmap.width || height != mBitmap.height) {
        mMemory = NmPixels::CmPixelMemory(stride * height, DefaultAlignment);
        mBitmap = CmWriteablePlane(width, height, layout.bytesPerPixel, layout.pixelStride, stride, mMemory.GetData());
        mFormat = format;
    }
    // This also undoes an earlier crop when the memory is reused.
    mPlane = mBitmap;
    mAlignment = alignment;
}

// All members return to their defaults, so the format is None again and GetPlaneCount gives 0.
void CmWindowsGDIAllocator::Release() { *this = CmWindowsGDIAllocator(); }

void CmWindowsGDIAllocator::Copy(const ImImageMemoryAllocation& source) {
    if (&source == this) return;
    if (source.GetPlaneCount() == 0) return Release();
    const CmPlane& first = source.GetPlane(0);
    // Keep the alignment of another bitmap, unless its rows no longer match it because it was cropped.
    const auto* const sameKind = dynamic_cast<const CmWindowsGDIAllocator*>(&source);
    // The alignment cannot be 0 here, because a source with a plane has been through Allocate. If
    // an image 8 pixels wide with an alignment of 16 is cropped to 5, its copy has rows of 20
    // bytes, for which Allocate would refuse 16, so the default is used.
    const bool keepsAlignment = sameKind != nullptr && first.GetRowLength() % sameKind->mAlignment == 0;
    Allocate(first.width, first.height, source.GetColorFormat(), keepsAlignment ? sameKind->mAlignment : 0);
    CmImageBufferHelpers::CopyAllocatorContents(source, *this);
}

void CmWindowsGDIAllocator::Swap(ImImageMemoryAllocation& other) {
    if (auto* const sameKind = dynamic_cast<CmWindowsGDIAllocator*>(&other)) {
        std::swap(*this, *sameKind);
        return;
    }
    CmWindowsGDIAllocator copy;
    // The other image is copied first, because the next line overwrites it. This is also the step
    // that throws if its format or size does not suit a bitmap, and at that point neither side has
    // changed.
    copy.Copy(other);
    other.Copy(*this);
    std::swap(*this, copy);
}

SmColorFormat CmWindowsGDIAllocator::GetColorFormat() const {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    return mFormat;
}

std::uint64_t CmWindowsGDIAllocator::GetAlignment() const {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    return mAlignment;
}

const ImImageMemoryAllocation::CmPlane& CmWindowsGDIAllocator::GetPlane(std::uint64_t index) const {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    RequirePlane(index, 1, NM_LOCATION);
    return mPlane;
}

ImImageMemoryAllocation::CmWriteablePlane& CmWindowsGDIAllocator::GetWriteablePlane(std::uint64_t index) {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    RequirePlane(index, 1, NM_LOCATION);
    return mPlane;
}

bool CmWindowsGDIAllocator::IsSharedPlane(std::uint64_t index) const {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    RequirePlane(index, 1, NM_LOCATION);
    return false;
}

void CmWindowsGDIAllocator::ReinterpretFormat(SmColorFormat format) {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    // Asking for the present format is accepted and does nothing.
    if (format != mFormat)
        NM_THROW(CmIntegrityError, "Cannot change color format on this device", CmIntegrityErrorCode::InvalidState);
}

void CmWindowsGDIAllocator::Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) {
    RequireImage(GetPlaneCount(), NM_LOCATION);
    // mBitmap stays as it is, so GetHandle still covers all pixels and a later Allocate can
    // recognise the full size.
    mPlane.Crop(x, y, width, height);
}

}  // namespace NmMediaProcessing
