// The default image memory. Each plane is in a reference-counted block, and copies share the blocks until one of them
// is written.
//
// Copying and cropping move no pixels. Requesting a writeable plane copies its block if another image still uses it.
// Blocks are recycled (see PixelMemory.h), so a steady stream of frames needs no fresh memory.
//
// Threads: an allocator is not thread-safe, but its blocks may be shared between threads.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"

namespace NmMediaProcessing {

class CmReferenceCountingImageAllocator : public ImImageMemoryAllocation {
public:
    class CmAllocatedPlane : public CmWriteablePlane {
    public:
        CmAllocatedPlane() = default;
        // The pixels are not initialized. An alignment of 0 means 32.
        CmAllocatedPlane(const SmPlaneLayout& layout, std::uint64_t alignment);
        CmAllocatedPlane(const CmAllocatedPlane& other) noexcept;
        CmAllocatedPlane(CmAllocatedPlane&& other) noexcept;
        CmAllocatedPlane& operator=(CmAllocatedPlane other) noexcept;
        ~CmAllocatedPlane();

        // Changes the plane's dimensions over the same memory. Throws InvalidState if it has no memory, and OutOfRange
        // if they do not fit.
        void Reinterpret(std::uint64_t newWidth, std::uint64_t newHeight, std::uint64_t newBytesPerPixel,
                         std::uint64_t newPixelStride);
        bool IsShared() const;
        // Copies the block if other planes refer to it.
        void Unshare();
        std::uint64_t GetAlignment() const;

    private:
        struct SmBlock;

        SmBlock* mBlock = nullptr;
    };

    CmReferenceCountingImageAllocator() = default;
    // The copy shares the planes.
    CmReferenceCountingImageAllocator(const CmReferenceCountingImageAllocator&) = default;
    CmReferenceCountingImageAllocator& operator=(const CmReferenceCountingImageAllocator&) = default;

    using ImImageMemoryAllocation::Allocate;
    // If the layout is unchanged, this keeps the planes with their pixels, even if they are shared. A producer that
    // overwrites all pixels should call CmBaseImage::ResetIfShared first, to avoid a needless copy. Planes that were
    // cropped to this layout are also kept; their rows may be unaligned, and the last row has no padding.
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment) override;
    void Release() override;
    void Copy(const ImImageMemoryAllocation& source) override;
    void Swap(ImImageMemoryAllocation& other) override;
    SmColorFormat GetColorFormat() const override;
    std::uint64_t GetAlignment() const override;
    std::uint64_t GetDefaultAlignment() const override { return DefaultAlignment; }
    std::uint64_t GetPlaneCount() const override { return mPlaneCount; }
    const CmPlane& GetPlane(std::uint64_t index) const override;
    CmWriteablePlane& GetWriteablePlane(std::uint64_t index) override;
    bool IsSharedPlane(std::uint64_t index) const override;
    // Going from gray to a planar format adds chroma planes with undefined pixels. The reverse drops them.
    void ReinterpretFormat(SmColorFormat format) override;
    void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) override;

private:
    static constexpr std::uint64_t DefaultAlignment = 32;

    void SwapPlanes(CmReferenceCountingImageAllocator& other) noexcept;

    CmAllocatedPlane mPlanes[SmImageLayout::MaximumPlanes];
    std::uint64_t mPlaneCount = 0;
    SmColorFormat mFormat = SmColorFormat::None;
};

}  // namespace NmMediaProcessing
