// An image's memory and sizes, without its attributes (see Image.h).
//
// An image always has an allocator, which holds planes or none. A copy shares the pixels where the source's allocator
// can; an assignment keeps the kind of allocator that the target has.
//
// Threads: one at a time per image; images of different threads may share pixels. Failures: NmError::CmIntegrityError,
// code 1 for "No valid image data", and whatever the allocator throws.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"

namespace NmMediaProcessing {

class CmBaseImage {
public:
    CmBaseImage();
    CmBaseImage(const CmBaseImage& other);
    // Takes the allocator over, with the image that it holds.
    explicit CmBaseImage(std::unique_ptr<ImImageMemoryAllocation> allocator);
    CmBaseImage& operator=(const CmBaseImage& other);
    virtual ~CmBaseImage();

    // Empties the image and returns everything beside the pixels to its defaults.
    virtual void Reset();
    // Both throw when the image is empty.
    virtual ImImageMemoryAllocation& Allocator();
    virtual const ImImageMemoryAllocation& Allocator() const;

    // Whatever described the old picture is reset: set attributes and display size afterwards.
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format);
    void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment);
    // Replaces the allocator; the image becomes what the new one holds.
    void SetAllocator(std::unique_ptr<ImImageMemoryAllocation> allocator);
    // Hands the allocator over with its planes and leaves an empty image.
    std::unique_ptr<ImImageMemoryAllocation> DetachAllocator();
    // Whether writing to the image would first copy pixels that other images refer to.
    bool IsShared() const;
    // Call it before writing a whole new picture, so that images sharing the old one keep it and nothing is copied.
    void ResetIfShared();

    bool IsValid() const { return mAllocator->GetPlaneCount() > 0; }
    SmColorFormat GetColorFormat() const;
    // The default alignment while the image is empty.
    std::uint64_t GetAlignment() const;
    // For a new picture in place of this one. 0, which takes any, for a caller's memory: its rows stay where they are.
    std::uint64_t GetAlignmentToKeep() const;
    std::uint64_t GetWidth() const { return mWidth; }
    std::uint64_t GetHeight() const { return mHeight; }
    // The size at which the picture is meant to be shown; 0 follows the image.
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
    // Resets all but the allocator, which is handed out and missing until it or another one is put in its place.
    std::unique_ptr<ImImageMemoryAllocation> ResetAroundAllocator();
    // Null stands for an empty default allocator.
    void InstallAllocator(std::unique_ptr<ImImageMemoryAllocation> allocator);

    std::unique_ptr<ImImageMemoryAllocation> mAllocator;  // never null between calls
    std::uint64_t mWidth = 0, mHeight = 0;
    std::uint64_t mDisplayWidth = 0, mDisplayHeight = 0;
};

}  // namespace NmMediaProcessing
