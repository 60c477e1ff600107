// The memory behind an image: its planes, whoever owns them and whoever shares them.
//
// A plane view describes pixels and never owns them. It is valid until its allocator is changed in any way, asking for
// another writeable plane included. Steps between rows are positive: an image stored upside down is told by its
// orientation.
//
// Threads: an allocator and its views belong to one thread at a time. Failures: NmError::CmIntegrityError; a call that
// failed has changed nothing, unless said otherwise.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/ColorFormat.h"

namespace NmMediaProcessing {

class ImImageMemoryAllocation {
public:
    static constexpr std::uint64_t MaximumSize = 32767;  // of width and height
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
        // Checked: codes 2. Loops take a row's address and go on from there.
        const std::uint8_t* GetPixelAddress(std::uint64_t x, std::uint64_t y) const;
        // Narrows the view. Code 2 for an empty region, 3 for one that reaches outside.
        void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t newWidth, std::uint64_t newHeight);
        // Row stride times height: beyond the last pixel of a cropped plane, so never a length to copy.
        std::uint64_t GetDataSize() const { return rowStride * height; }
        // The bytes of a row that belong to pixels.
        std::uint64_t GetRowLength() const { return width * pixelStride; }

        std::uint64_t width = 0;          // in pixels
        std::uint64_t height = 0;         // in rows
        std::uint64_t bytesPerPixel = 0;  // those that carry a value
        std::uint64_t pixelStride = 0;    // bytes from one pixel to the next
        std::uint64_t rowStride = 0;      // bytes from one row to the next

    protected:
        const std::uint8_t* mData = nullptr;  // the top left pixel
    };

    // Made from writeable memory only, so that handing it out again as writeable is right. It can be passed wherever a
    // plane is read.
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

    // With the allocator's default alignment.
    virtual void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
        Allocate(width, height, format, 0);
    }
    // Makes the allocator hold an image of that kind, whose pixels are undefined. Rows start at multiples of the
    // alignment; 0 stands for the default.
    virtual void Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment) = 0;
    virtual void Release() = 0;
    // Makes this allocator hold the source's image. After a failure in the middle some pixels may be copied.
    virtual void Copy(const ImImageMemoryAllocation& source) = 0;
    // Exchanges the images of two allocators, of whatever kinds.
    virtual void Swap(ImImageMemoryAllocation& other) = 0;
    virtual SmColorFormat GetColorFormat() const = 0;
    virtual std::uint64_t GetAlignment() const = 0;
    virtual std::uint64_t GetDefaultAlignment() const = 0;
    // 0 when there is no image.
    virtual std::uint64_t GetPlaneCount() const = 0;
    virtual const CmPlane& GetPlane(std::uint64_t index) const = 0;
    // Memory shared with other images is un-shared first. Where an operation's input and output may share memory, take
    // the writeable planes before the addresses of the input.
    virtual CmWriteablePlane& GetWriteablePlane(std::uint64_t index) = 0;
    // Whether writing the plane's present memory would touch the pixels of another image.
    virtual bool IsSharedPlane(std::uint64_t index) const = 0;
    // Takes the same bytes for another format, where the layouts allow it.
    virtual void ReinterpretFormat(SmColorFormat format) = 0;
    // Narrows the image to a region without moving a pixel.
    virtual void Crop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height) = 0;

protected:
    ImImageMemoryAllocation() = default;
    ImImageMemoryAllocation(const ImImageMemoryAllocation&) = default;
    ImImageMemoryAllocation& operator=(const ImImageMemoryAllocation&) = default;
};

}  // namespace NmMediaProcessing
