// An image that can be drawn on: one plane of packed pixels whose rows are stored bottom-up, as a 32-bit display has
// them.
//
// It takes RGB32, BGR32, RGBA and BGRA, with rows padded to 4 bytes. Whoever draws through the canvas marks the image's
// orientation as vertically flipped.
//
// Threads: one at a time. Failures: CmVideoProcessingError for what such a display cannot hold, which is the sign to
// fall back to ordinary memory; NmError::CmIntegrityError otherwise.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/Canvas.h"
#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmMediaProcessing {

class CmWindowsGDIAllocator : public ImImageMemoryAllocation {
public:
    // The format to draw in.
    static SmColorFormat GetRecommendedColorFormat() { return SmColorFormat::BGR32; }

    // The whole bitmap, also after a crop. Valid until the allocator is changed.
    SmCanvas GetHandle() const;

    using ImImageMemoryAllocation::Allocate;
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment) override;
    void Release() override;
    void Copy(const ImImageMemoryAllocation& source) override;
    void Swap(ImImageMemoryAllocation& other) override;
    SmColorFormat GetColorFormat() const override;
    std::uint64_t GetAlignment() const override;
    std::uint64_t GetDefaultAlignment() const override { return DefaultAlignment; }
    std::uint64_t GetPlaneCount() const override { return mFormat == SmColorFormat::None ? 0 : 1; }
    const CmPlane& GetPlane(std::uint64_t index) const override;
    CmWriteablePlane& GetWriteablePlane(std::uint64_t index) override;
    bool IsSharedPlane(std::uint64_t index) const override;
    void ReinterpretFormat(SmColorFormat format) override;
    void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) override;

private:
    static constexpr std::uint64_t DefaultAlignment = 4;

    SmColorFormat mFormat = SmColorFormat::None;
    std::uint64_t mAlignment = 0;
    CmWriteablePlane mPlane;   // cropped
    CmWriteablePlane mBitmap;  // whole
    NmPixels::CmPixelMemory mMemory;
};

}  // namespace NmMediaProcessing
