// An image over memory that somebody else owns: a decoder's buffer, a caller's frame, the planes of another allocator.
//
// It never allocates nor frees a pixel. Its planes exist from construction on, and Allocate only verifies that an image
// of the size and format asked for fits them. The memory must outlive the allocator and every view made from it.
//
// Threads: one at a time; two threads must not write the same pixels through different allocators. Failures:
// CmStaticImageAllocationError when an image does not fit, NmError::CmIntegrityError otherwise.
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

    // For formats of one plane.
    CmStaticImageAllocator(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t rowStride,
                           std::uint8_t* data);
    // One entry for each plane. The chroma plane of NV12 has the smaller half of an odd size here, since callers'
    // buffers need not hold more.
    CmStaticImageAllocator(std::uint64_t width, std::uint64_t height, SmColorFormat format,
                           const std::vector<SmPlaneMemory>& planes);
    // Views the writeable planes of another allocator, which un-shares them.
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
    // The row alignment that explains the row strides of all planes; 0 when there is none.
    std::uint64_t FindAlignment() const;
    bool HasRowsAlignedTo(std::uint64_t alignment) const;

    std::vector<CmWriteablePlane> mPlanes;
    SmColorFormat mFormat;
    std::uint64_t mAlignment = 0;
    bool mAllocated = false;
};

}  // namespace NmMediaProcessing
