// Image memory for drawing: one plane of packed pixels with bottom-up rows, as in a 32-bit display bitmap.
//
// It supports RGB32, BGR32, RGBA and BGRA, with rows padded to 4 bytes. Code that draws through the canvas must mark
// the image as vertically flipped.
//
// Threads: not thread-safe. Failures: CmVideoProcessingError if such a bitmap cannot hold the image, in which case the
// caller should use ordinary memory, and NmError::CmIntegrityError otherwise.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/Canvas.h"
#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmMediaProcessing {

class CmWindowsGDIAllocator : public ImImageMemoryAllocation {
public:
    // Returns the preferred format for drawing.
    static SmColorFormat GetRecommendedColorFormat() { return SmColorFormat::BGR32; }

    // Returns the whole bitmap, even after a crop. It is valid until the allocator changes.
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
    CmWriteablePlane mPlane;   // The cropped view.
    CmWriteablePlane mBitmap;  // The whole bitmap.
    NmPixels::CmPixelMemory mMemory;
};

}  // namespace NmMediaProcessing
