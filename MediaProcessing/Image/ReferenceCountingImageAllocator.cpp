/*
 * Stores an image as planes, each a view (size, strides and data pointer) plus a pointer to a
 * counted block that owns the memory. Copies of an image raise the counts, and GetWriteablePlane
 * gives a plane its own block before it is written. Steps that allocate build new planes or a
 * temporary image first and then swap, so an exception leaves the old image in place. Copy and
 * Swap share or exchange blocks with images of the same class; for other kinds they copy pixels.
 */
#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <utility>

#include "MediaProcessing/Image/AllocatorChecks.h"
#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "Primitives/Error/Error.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

struct CmReferenceCountingImageAllocator::CmAllocatedPlane::SmBlock {
    SmBlock(std::uint64_t size, std::uint64_t blockAlignment)
        : memory(size, blockAlignment), alignment(blockAlignment) {}

    NmPixels::CmPixelMemory memory;
    std::uint64_t alignment;
    std::atomic<std::uint32_t> references{1};
};

// The stride is the row length rounded up to the alignment: 100 pixels of 3 bytes make 300 bytes,
// which become 320 for an alignment of 32. Ten rows then take 3200 bytes, including padding after
// the last row.
CmReferenceCountingImageAllocator::CmAllocatedPlane::CmAllocatedPlane(const SmPlaneLayout& layout,
                                                                      std::uint64_t alignment) {
    if (alignment == 0) alignment = DefaultAlignment;
    const std::uint64_t stride = CmImageBufferHelpers::RoundUpToMultiple(layout.width * layout.pixelStride, alignment);
    mBlock = new SmBlock(stride * layout.height, alignment);
    static_cast<CmWriteablePlane&>(*this) = CmWriteablePlane(layout.width, layout.height, layout.bytesPerPixel,
                                                             layout.pixelStride, stride, mBlock->memory.GetData());
}

// The source plane holds a reference during the call, so the count cannot reach 0 meanwhile and
// the increment needs no ordering.
CmReferenceCountingImageAllocator::CmAllocatedPlane::CmAllocatedPlane(const CmAllocatedPlane& other) noexcept
    : CmWriteablePlane(other), mBlock(other.mBlock) {
    if (mBlock != nullptr) mBlock->references.fetch_add(1, std::memory_order_relaxed);
}

CmReferenceCountingImageAllocator::CmAllocatedPlane::CmAllocatedPlane(CmAllocatedPlane&& other) noexcept
    : CmWriteablePlane(std::exchange(static_cast<CmWriteablePlane&>(other), CmWriteablePlane())),
      mBlock(std::exchange(other.mBlock, nullptr)) {}

// The parameter is already a separate plane, so the swap hands it the old block, which its
// destructor releases. Self-assignment works too: the count goes from 1 to 2 and back.
CmReferenceCountingImageAllocator::CmAllocatedPlane& CmReferenceCountingImageAllocator::CmAllocatedPlane::operator=(
    CmAllocatedPlane other) noexcept {
    std::swap(static_cast<CmWriteablePlane&>(*this), static_cast<CmWriteablePlane&>(other));
    std::swap(mBlock, other.mBlock);
    return *this;
}

CmReferenceCountingImageAllocator::CmAllocatedPlane::~CmAllocatedPlane() {
    // fetch_sub returns the count before the decrement, so 1 means that this was the last owner
    // and the block can go.
    if (mBlock != nullptr && mBlock->references.fetch_sub(1, std::memory_order_acq_rel) == 1) delete mBlock;
}

void CmReferenceCountingImageAllocator::CmAllocatedPlane::Reinterpret(std::uint64_t newWidth, std::uint64_t newHeight,
                                                                      std::uint64_t newBytesPerPixel,
                                                                      std::uint64_t newPixelStride) {
    if (mBlock == nullptr) NM_THROW(CmIntegrityError, "No image is allocated", CmIntegrityErrorCode::InvalidState);
    // Dividing the stride avoids an overflow of width times pixel stride, and the maximum with 1
    // avoids a division by 0. With a stride of 320 and 3 bytes per pixel, 106 pixels fit and 107
    // do not. The height limit is the current height, so a plane that was made lower cannot grow
    // again.
    if (newHeight > height || newWidth > rowStride / std::max<std::uint64_t>(newPixelStride, 1))
        NM_THROW(CmIntegrityError, "Previous plane is too small for new interpretation",
                 CmIntegrityErrorCode::OutOfRange);
    width = newWidth;
    height = newHeight;
    bytesPerPixel = newBytesPerPixel;
    pixelStride = newPixelStride;
}

// The acquire order makes the last owner see everything that the others did before they released the block. Only then
// may it write.
bool CmReferenceCountingImageAllocator::CmAllocatedPlane::IsShared() const {
    return mBlock->references.load(std::memory_order_acquire) > 1;
}

// If two owners do this at the same time, both may make a copy. The second one then frees the old block.
void CmReferenceCountingImageAllocator::CmAllocatedPlane::Unshare() {
    if (!IsShared()) return;
    const NmPixels::CmPixelMemory& old = mBlock->memory;
    auto block = std::make_unique<SmBlock>(old.GetSize(), mBlock->alignment);
    // Copies the whole block, not just the visible rows, so that the stride and data offset still
    // hold for a cropped plane: if mData was 670 bytes into the old block, it is 670 bytes into
    // the new one.
    std::memcpy(block->memory.GetData(), old.GetData(), old.GetSize());
    CmAllocatedPlane copy;
    static_cast<CmWriteablePlane&>(copy) = CmWriteablePlane(width, height, bytesPerPixel, pixelStride, rowStride,
                                                            block->memory.GetData() + (mData - old.GetData()));
    // Until here the unique_ptr owns the new block. The assignment below passes it to this plane
    // and drops the reference to the old one.
    copy.mBlock = block.release();
    *this = std::move(copy);
}

std::uint64_t CmReferenceCountingImageAllocator::CmAllocatedPlane::GetAlignment() const { return mBlock->alignment; }

void CmReferenceCountingImageAllocator::Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                                                 std::uint64_t alignment) {
    RequireSize(width, height, NM_LOCATION);
    if (alignment == 0) alignment = DefaultAlignment;
    if (alignment > MaximumAlignment)
        NM_THROW(CmIntegrityError, "Image alignment is out of range", CmIntegrityErrorCode::OutOfRange);
    const SmImageLayout layout = GetImageLayout(format, width, height);
    if (layout.planeCount == 0)
        NM_THROW(CmIntegrityError, "Unsupported color format", CmIntegrityErrorCode::OutOfRange);

    // The plane counts are compared too, so an empty image does not match and HasPackedRows is not
    // reached for it. The format is not compared: going from RGB24 to BGR24 at the same size keeps
    // the memory and changes only mFormat.
    const bool keepsLayout =
        std::equal(
            mPlanes, mPlanes + mPlaneCount, layout.planes, layout.planes + layout.planeCount,
            [](const CmPlane& plane, const SmPlaneLayout& wanted) {
                return wanted == SmPlaneLayout{plane.width, plane.height, plane.bytesPerPixel, plane.pixelStride};
            }) &&
        CmImageBufferHelpers::HasPackedRows(*this, alignment);
    if (!keepsLayout) {
        // If a later plane cannot be allocated, this array releases the earlier ones and the image
        // is unchanged. After the swap it releases the old planes, and entries beyond the new
        // count are empty.
        CmAllocatedPlane planes[SmImageLayout::MaximumPlanes];
        for (std::uint64_t i = 0; i < layout.planeCount; ++i) planes[i] = CmAllocatedPlane(layout.planes[i], alignment);
        std::swap(mPlanes, planes);
        mPlaneCount = layout.planeCount;
    }
    mFormat = format;
}

void CmReferenceCountingImageAllocator::Release() {
    for (CmAllocatedPlane& plane : mPlanes) plane = CmAllocatedPlane();
    mPlaneCount = 0;
    mFormat = SmColorFormat::None;
}

namespace {

using CmPlane = ImImageMemoryAllocation::CmPlane;
using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

// Copies the chroma of NV12. If the picture has an odd size, a caller's chroma plane may lack the last column and row,
// so this repeats the ones before.
void CopyPairs(const CmPlane& source, const CmWriteablePlane& destination) {
    for (std::uint64_t y = 0; y < destination.height; ++y) {
        // For a 5 x 5 picture the destination has 3 x 3 pairs, but the source may have only 2 x 2.
        // Row 2 then reads source row 1 again, and the inner loop fills pair 2 from pair 1.
        const std::uint8_t* const from = source.GetPixelAddress(0, std::min(y, source.height - 1));
        std::uint8_t* const to = destination.GetPixelAddress(0, y);
        std::memcpy(to, from, source.GetRowLength());
        for (std::uint64_t x = source.width; x < destination.width; ++x) std::memcpy(to + 2 * x, to + 2 * (x - 1), 2);
    }
}

}  // namespace

void CmReferenceCountingImageAllocator::Copy(const ImImageMemoryAllocation& source) {
    if (const auto* const counting = dynamic_cast<const CmReferenceCountingImageAllocator*>(&source)) {
        *this = *counting;
        return;
    }
    if (source.GetPlaneCount() == 0) return Release();
    const CmPlane& first = source.GetPlane(0);
    // The temporary image has blocks that nobody shares, so its mPlanes can be written without
    // Unshare. This image changes only in the final swap, which cannot throw.
    CmReferenceCountingImageAllocator copy;
    copy.Allocate(first.width, first.height, source.GetColorFormat(), 0);
    if (copy.mFormat == SmColorFormat::NV12) {
        CmImageBufferHelpers::CopyPlaneContents(first, copy.mPlanes[0]);
        CopyPairs(source.GetPlane(1), copy.mPlanes[1]);
    } else {
        CmImageBufferHelpers::CopyAllocatorContents(source, copy);
    }
    SwapPlanes(copy);
}

void CmReferenceCountingImageAllocator::Swap(ImImageMemoryAllocation& other) {
    if (auto* const counting = dynamic_cast<CmReferenceCountingImageAllocator*>(&other)) {
        SwapPlanes(*counting);
        return;
    }
    // Saves the other image's pixels before other.Copy overwrites them. If that call throws, this
    // image has not changed yet.
    CmReferenceCountingImageAllocator copy;
    copy.Copy(other);
    other.Copy(*this);
    SwapPlanes(copy);
}

void CmReferenceCountingImageAllocator::SwapPlanes(CmReferenceCountingImageAllocator& other) noexcept {
    std::swap(mPlanes, other.mPlanes);
    std::swap(mPlaneCount, other.mPlaneCount);
    std::swap(mFormat, other.mFormat);
}

SmColorFormat CmReferenceCountingImageAllocator::GetColorFormat() const {
    RequireImage(mPlaneCount, NM_LOCATION);
    return mFormat;
}

std::uint64_t CmReferenceCountingImageAllocator::GetAlignment() const {
    RequireImage(mPlaneCount, NM_LOCATION);
    // One plane speaks for all, because Allocate and ReinterpretFormat give the planes of an image
    // the same alignment. An empty image has no block to ask, hence the check.
    return mPlanes[0].GetAlignment();
}

const ImImageMemoryAllocation::CmPlane& CmReferenceCountingImageAllocator::GetPlane(std::uint64_t index) const {
    RequireImage(mPlaneCount, NM_LOCATION);
    RequirePlane(index, mPlaneCount, NM_LOCATION);
    return mPlanes[index];
}

ImImageMemoryAllocation::CmWriteablePlane& CmReferenceCountingImageAllocator::GetWriteablePlane(std::uint64_t index) {
    RequireImage(mPlaneCount, NM_LOCATION);
    RequirePlane(index, mPlaneCount, NM_LOCATION);
    // May move the plane to a new block, so pixel addresses taken earlier can still point to the
    // old one. If the image is copied afterwards, call this method again before writing, or the
    // copy changes too.
    mPlanes[index].Unshare();
    return mPlanes[index];
}

bool CmReferenceCountingImageAllocator::IsSharedPlane(std::uint64_t index) const {
    RequireImage(mPlaneCount, NM_LOCATION);
    RequirePlane(index, mPlaneCount, NM_LOCATION);
    return mPlanes[index].IsShared();
}

void CmReferenceCountingImageAllocator::ReinterpretFormat(SmColorFormat format) {
    RequireImage(mPlaneCount, NM_LOCATION);
    if (format == mFormat) return;
    const auto require = [location = NM_LOCATION](bool possible) {
        if (!possible)
            throw CmIntegrityError(location, "Invalid color format conversion", CmIntegrityErrorCode::OutOfRange);
    };
    CmAllocatedPlane& first = mPlanes[0];
    switch (format) {
        case SmColorFormat::Gray:
            require(mPlaneCount == 3);
            mPlanes[1] = mPlanes[2] = CmAllocatedPlane();
            mPlaneCount = 1;
            break;
        case SmColorFormat::RGB24:
            require(mFormat == SmColorFormat::BGR24);
            break;
        case SmColorFormat::BGR24:
            require(mFormat == SmColorFormat::RGB24);
            break;
        case SmColorFormat::RGB32:
        case SmColorFormat::BGR32:
        case SmColorFormat::RGBA:
        case SmColorFormat::BGRA:
            require(HasFourBytePixels(mFormat));
            first.Reinterpret(first.width, first.height, GetImageLayout(format, 1, 1).planes[0].bytesPerPixel,
                              first.pixelStride);
            break;
        case SmColorFormat::YCbCr420_Planar:
        case SmColorFormat::YCbCr422_Planar:
        case SmColorFormat::YCbCr444_Planar: {
            require(mFormat == SmColorFormat::Gray);
            const SmPlaneLayout chroma = GetImageLayout(format, first.width, first.height).planes[1];
            // Both planes exist before either is stored, so a failed allocation leaves the gray
            // image as it was.
            CmAllocatedPlane cb(chroma, first.GetAlignment()), cr(chroma, first.GetAlignment());
            mPlanes[1] = std::move(cb);
            mPlanes[2] = std::move(cr);
            mPlaneCount = 3;
            break;
        }
        default:
            NM_THROW(CmIntegrityError, "Unknown color format", CmIntegrityErrorCode::OutOfRange);
    }
    mFormat = format;
}

void CmReferenceCountingImageAllocator::Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width,
                                             std::uint64_t height) {
    RequireImage(mPlaneCount, NM_LOCATION);
    // Needs no Unshare, because a crop changes this image's view of the blocks and not the pixels.
    CropPlanes(mPlanes, mPlaneCount, mFormat, x, y, width, height);
}

}  // namespace NmMediaProcessing
