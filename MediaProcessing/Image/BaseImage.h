// An image's memory and dimensions. Image.h adds the attributes.
//
// An image always has an allocator, which may be empty. A copy shares the pixels if the source's allocator supports
// that. Assignment keeps the target's kind of allocator.
//
// Threads: an image is not thread-safe, but images on different threads may share pixels. Failures:
// NmError::CmIntegrityError (InvalidState if the image is empty), and whatever the allocator throws.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"

namespace NmMediaProcessing {

class CmBaseImage {
public:
    CmBaseImage();
    CmBaseImage(const CmBaseImage& other);
    // Takes ownership of the allocator and the image in it.
    explicit CmBaseImage(std::unique_ptr<ImImageMemoryAllocation> allocator);
    CmBaseImage& operator=(const CmBaseImage& other);
    virtual ~CmBaseImage();

    // Empties the image and resets everything else to its defaults.
    virtual void Reset();
    // Both throw if the image is empty.
    virtual ImImageMemoryAllocation& Allocator();
    virtual const ImImageMemoryAllocation& Allocator() const;

    // This resets the attributes and the display size, so set them afterwards.
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format);
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment);
    // Replaces the allocator, and with it the pixels.
    void SetAllocator(std::unique_ptr<ImImageMemoryAllocation> allocator);
    // Returns the allocator with its planes, and leaves this image empty.
    std::unique_ptr<ImImageMemoryAllocation> DetachAllocator();
    // Returns true if other images share the pixels, so that writing would copy them first.
    bool IsShared() const;
    // Call this before overwriting the whole picture. Other images keep the old pixels, and nothing has to be copied.
    void ResetIfShared();

    bool IsValid() const { return mAllocator->GetPlaneCount() > 0; }
    SmColorFormat GetColorFormat() const;
    // Returns the default alignment if the image is empty.
    std::uint64_t GetAlignment() const;
    // Returns the alignment for a picture that replaces this one. For a caller's memory it is 0, which accepts any
    // alignment, because those rows cannot move.
    std::uint64_t GetAlignmentToKeep() const;
    std::uint64_t GetWidth() const { return mWidth; }
    std::uint64_t GetHeight() const { return mHeight; }
    // The size at which the picture should be displayed. Setting it to 0 selects the image's own size.
    std::uint64_t GetDisplayWidth() const { return mDisplayWidth != 0 ? mDisplayWidth : mWidth; }
    std::uint64_t GetDisplayHeight() const { return mDisplayHeight != 0 ? mDisplayHeight : mHeight; }
    void SetDisplayWidth(std::uint64_t width) { mDisplayWidth = width; }
    void SetDisplayHeight(std::uint64_t height) { mDisplayHeight = height; }

protected:
    void CopyDisplaySize(const CmBaseImage& other) {
        mDisplayWidth = other.mDisplayWidth;
        mDisplayHeight = other.mDisplayHeight;
    }

private:
    // Resets everything except the allocator, which it returns. The caller must then call InstallAllocator.
    std::unique_ptr<ImImageMemoryAllocation> ResetAroundAllocator();
    // Null installs an empty default allocator.
    void InstallAllocator(std::unique_ptr<ImImageMemoryAllocation> allocator);

    std::unique_ptr<ImImageMemoryAllocation> mAllocator;  // Never null between calls.
    std::uint64_t mWidth = 0, mHeight = 0;
    std::uint64_t mDisplayWidth = 0, mDisplayHeight = 0;
};

}  // namespace NmMediaProcessing
