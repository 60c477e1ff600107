// The usual memory of an image: every plane lies in a counted block, and copies share the blocks until one side writes.
//
// Copying and cropping move no pixels. A plane that asks to be written gets a block of its own when another image still
// refers to the old one. Blocks come from a store of released ones (see PixelMemory.h), so that a steady stream of
// frames touches no fresh memory.
//
// Threads: one at a time per allocator; the blocks may be shared between threads.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"

namespace NmMediaProcessing {

class CmReferenceCountingImageAllocator : public ImImageMemoryAllocation {
public:
    class CmAllocatedPlane : public CmWriteablePlane {
    public:
        CmAllocatedPlane() = default;
        // Uninitialised pixels; alignment 0 stands for 32.
        CmAllocatedPlane(const SmPlaneLayout& layout, std::uint64_t alignment);
        CmAllocatedPlane(const CmAllocatedPlane& other) noexcept;
        CmAllocatedPlane(CmAllocatedPlane&& other) noexcept;
        CmAllocatedPlane& operator=(CmAllocatedPlane other) noexcept;
        ~CmAllocatedPlane();

        // Gives the plane other dimensions over the same memory. Code 1 without memory, 2 when they don't fit.
        void Reinterpret(std::uint64_t newWidth, std::uint64_t newHeight, std::uint64_t newBytesPerPixel,
                         std::uint64_t newPixelStride);
        bool IsShared() const;
        // Moves to a copy of the block when others refer to it.
        void Unshare();
        std::uint64_t GetAlignment() const;

    private:
        struct SmBlock;

        SmBlock* mBlock = nullptr;
    };

    CmReferenceCountingImageAllocator() = default;
    // Shares the planes.
    CmReferenceCountingImageAllocator(const CmReferenceCountingImageAllocator&) = default;
    CmReferenceCountingImageAllocator& operator=(const CmReferenceCountingImageAllocator&) = default;

    using ImImageMemoryAllocation::Allocate;
    // Keeps the planes, their pixels and whoever shares them when the layout stays the same: a producer that writes all
    // pixels anew calls CmBaseImage::ResetIfShared first, or the old picture is copied for nothing. Planes
    // that were cropped to this layout are kept too: their rows may start anywhere, and the last one has no padding.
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
    // Gray gains chroma planes without defined pixels when it becomes a planar format, and the reverse drops them.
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
