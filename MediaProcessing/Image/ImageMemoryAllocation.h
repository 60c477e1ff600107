// The interface to an image's planes, independent of who owns or shares their memory.
//
// A plane view describes pixels and never owns them. It is valid until its allocator changes in any way, which includes
// a request for another writeable plane. Row strides are always positive; an image that is stored upside down says so
// in its orientation.
//
// Threads: use an allocator and its views from one thread at a time. Failures: NmError::CmIntegrityError. A failed call
// changes nothing unless stated otherwise.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/ColorFormat.h"

namespace NmMediaProcessing {

class ImImageMemoryAllocation {
public:
    static constexpr std::uint64_t MaximumSize = 32767;  // The largest width and height.
    static constexpr std::uint64_t MaximumAlignment = 65536;

    class CmPlane {
    public:
        CmPlane() = default;
        CmPlane(std::uint64_t planeWidth, std::uint64_t planeHeight, std::uint64_t planeBytesPerPixel,
                std::uint64_t planePixelStride, std::uint64_t planeRowStride, const std::uint8_t* data)
            : width(planeWidth),
              height(planeHeight),
              bytesPerPixel(planeBytesPerPixel),
              pixelStride(planePixelStride),
              rowStride(planeRowStride),
              mData(data) {}

        const std::uint8_t* GetData() const { return mData; }
        // Throws CmIntegrityError (OutOfRange) outside the plane. In a loop, get the address of a row once and advance
        // it.
        const std::uint8_t* GetPixelAddress(std::uint64_t x, std::uint64_t y) const;
        // Narrows the view. Throws OutOfRange for an empty region, and InvalidInput for one that extends outside the
        // plane.
        void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t newWidth, std::uint64_t newHeight);
        // Returns the row stride times the height. Do not copy that many bytes: for a cropped plane they exceed the
        // buffer.
        std::uint64_t GetDataSize() const { return rowStride * height; }
        // Returns the bytes in a row without its padding.
        std::uint64_t GetRowLength() const { return width * pixelStride; }

        std::uint64_t width = 0;          // In pixels.
        std::uint64_t height = 0;         // In rows.
        std::uint64_t bytesPerPixel = 0;  // Not counting unused bytes.
        std::uint64_t pixelStride = 0;    // Bytes from one pixel to the next.
        std::uint64_t rowStride = 0;      // Bytes from one row to the next.

    protected:
        const std::uint8_t* mData = nullptr;  // The top left pixel.
    };

    // A view that can only be created from writeable memory, so it may return non-const pointers. It can be used
    // wherever a CmPlane is expected.
    class CmWriteablePlane : public CmPlane {
    public:
        CmWriteablePlane() = default;
        CmWriteablePlane(std::uint64_t planeWidth, std::uint64_t planeHeight, std::uint64_t planeBytesPerPixel,
                         std::uint64_t planePixelStride, std::uint64_t planeRowStride, std::uint8_t* data)
            : CmPlane(planeWidth, planeHeight, planeBytesPerPixel, planePixelStride, planeRowStride, data) {}

        std::uint8_t* GetData() const { return const_cast<std::uint8_t*>(mData); }
        std::uint8_t* GetPixelAddress(std::uint64_t x, std::uint64_t y) const {
            return const_cast<std::uint8_t*>(CmPlane::GetPixelAddress(x, y));
        }
    };

    virtual ~ImImageMemoryAllocation() = default;

    // Uses the allocator's default alignment.
    virtual void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
        Allocate(width, height, format, 0);
    }
    // Allocates an image with undefined pixels. Rows start at multiples of the alignment; 0 selects the default.
    virtual void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment) = 0;
    virtual void Release() = 0;
    // Copies the source's image into this allocator. If it fails partway, some pixels may have been copied.
    virtual void Copy(const ImImageMemoryAllocation& source) = 0;
    // Swaps the images of two allocators, which may be of different kinds.
    virtual void Swap(ImImageMemoryAllocation& other) = 0;
    virtual SmColorFormat GetColorFormat() const = 0;
    virtual std::uint64_t GetAlignment() const = 0;
    virtual std::uint64_t GetDefaultAlignment() const = 0;
    // Returns 0 if there is no image.
    virtual std::uint64_t GetPlaneCount() const = 0;
    virtual const CmPlane& GetPlane(std::uint64_t index) const = 0;
    // Makes a private copy first if the memory is shared with other images. If an operation's input and output may
    // share memory, get the writeable planes before taking addresses from the input.
    virtual CmWriteablePlane& GetWriteablePlane(std::uint64_t index) = 0;
    // Returns whether another image uses the plane's current memory.
    virtual bool IsSharedPlane(std::uint64_t index) const = 0;
    // Reinterprets the same bytes as another format, if the layouts are compatible.
    virtual void ReinterpretFormat(SmColorFormat format) = 0;
    // Narrows the image to a region without moving any pixels.
    virtual void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) = 0;

protected:
    ImImageMemoryAllocation() = default;
    ImImageMemoryAllocation(const ImImageMemoryAllocation&) = default;
    ImImageMemoryAllocation& operator=(const ImImageMemoryAllocation&) = default;
};

}  // namespace NmMediaProcessing
