// An image over memory that someone else owns, such as a decoder's buffer, a caller's frame or another allocator.
//
// It never allocates or frees pixels. The planes are set by the constructor, and Allocate only verifies that the
// requested size and format fit them. The memory must outlive the allocator and all of its views.
//
// Threads: not thread-safe, and two threads must not write the same pixels through different allocators.
// Failures: CmStaticImageAllocationError if an image does not fit, and NmError::CmIntegrityError otherwise.
#pragma once

#include <cstdint>
#include <vector>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

struct CmStaticImageAllocationErrorCode {
    enum : std::uint32_t { Mismatch = 1 };  // The request does not fit the static buffer.
};
using CmStaticImageAllocationError =
    NmError::CmGenericErrorWithBaseErrorCode<CmStaticImageAllocationErrorCode, NmError::CmIntegrityError,
                                             NmError::CmIntegrityErrorCode::OutOfRange>;

class CmStaticImageAllocator : public ImImageMemoryAllocation {
public:
    struct SmPlaneMemory {
        std::uint64_t rowStride;
        std::uint8_t* data;
    };

    // For formats with a single plane.
    CmStaticImageAllocator(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t rowStride,
                           std::uint8_t* data);
    // Takes one entry for each plane. For an odd size, the chroma plane of NV12 is rounded down here, because a
    // caller's buffer may not be larger than that.
    CmStaticImageAllocator(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                           const std::vector<SmPlaneMemory>& planes);
    // Creates a view of another allocator's writeable planes, which makes them private if they were shared.
    explicit CmStaticImageAllocator(ImImageMemoryAllocation& allocator);

    static std::uint64_t GetBytesPerPixel(SmColorFormat format);
    static std::uint64_t GetPixelStride(SmColorFormat format);

    void AddPlane(std::uint64_t width, std::uint64_t height, std::uint64_t bytesPerPixel, std::uint64_t pixelStride,
                  std::uint64_t rowStride, std::uint8_t* data);

    using ImImageMemoryAllocation::Allocate;
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment) override;
    void Release() override { mAllocated = false; }
    void Copy(const ImImageMemoryAllocation& source) override;
    void Swap(ImImageMemoryAllocation& other) override;
    SmColorFormat GetColorFormat() const override { return mFormat; }
    std::uint64_t GetAlignment() const override;
    std::uint64_t GetDefaultAlignment() const override;
    std::uint64_t GetPlaneCount() const override { return mPlanes.size(); }
    const CmPlane& GetPlane(std::uint64_t index) const override;
    CmWriteablePlane& GetWriteablePlane(std::uint64_t index) override;
    bool IsSharedPlane(std::uint64_t) const override { return false; }
    void ReinterpretFormat(SmColorFormat format) override;
    void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) override;

private:
    // Returns the row alignment that matches the strides of all planes, or 0 if there is none.
    std::uint64_t FindAlignment() const;
    bool HasRowsAlignedTo(std::uint64_t alignment) const;

    std::vector<CmWriteablePlane> mPlanes;
    SmColorFormat mFormat;
    std::uint64_t mAlignment = 0;
    bool mAllocated = false;
};

}  // namespace NmMediaProcessing
