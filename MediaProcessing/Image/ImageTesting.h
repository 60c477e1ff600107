// Helpers for the tests of images.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "Primitives/Error/Error.h"
#include "Testing/GuardedMemory.h"

namespace NmMediaProcessing {

// Returns "code message" for the integrity error that the call throws, or an empty string.
template <class Call>
std::string FailureOf(Call&& call) {
    try {
        call();
    } catch (const NmError::CmIntegrityError& error) {
        return std::to_string(error.GetErrorCode()) + " " + error.what();
    }
    return {};
}

inline std::string SizeOf(const CmImage& image) {
    return std::to_string(image.GetWidth()) + "x" + std::to_string(image.GetHeight());
}

// Returns the bytes of all pixels, row by row, without padding.
inline std::vector<std::uint8_t> BytesOf(const ImImageMemoryAllocation::CmPlane& plane) {
    std::vector<std::uint8_t> bytes;
    for (std::uint64_t y = 0; y < plane.height; ++y) {
        const std::uint8_t* const row = plane.GetPixelAddress(0, y);
        bytes.insert(bytes.end(), row, row + plane.GetRowLength());
    }
    return bytes;
}

// Fills the image with a pattern that repeats only after 251 bytes.
inline void FillWithPattern(ImImageMemoryAllocation& allocator, unsigned first = 0) {
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i) {
        const ImImageMemoryAllocation::CmWriteablePlane& plane = allocator.GetWriteablePlane(i);
        for (std::uint64_t y = 0; y < plane.height; ++y)
            for (std::uint64_t x = 0; x < plane.GetRowLength(); ++x)
                plane.GetData()[y * plane.rowStride + x] = static_cast<std::uint8_t>(first++ % 251);
    }
}

// Returns a valid sub colour format for the format.
inline SmSubColorFormat AnySubFormat(SmColorFormat format) {
    return IsRGB(format) ? SmSubColorFormat::NotApplicable : SmSubColorFormat::BT601;
}

inline CmImage MakePatternImage(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
    CmImage image;
    image.Allocate(width, height, format);
    FillWithPattern(image.Allocator());
    image.GetAttributes().subColorFormat = AnySubFormat(format);
    return image;
}

// An image over external planes, each of which ends at a guard page. Its rows may be padded.
class CmGuardedImage {
public:
    CmGuardedImage(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t betweenRows = 0) {
        SmImageLayout layout = GetImageLayout(format, width, height);
        if (format == SmColorFormat::NV12) layout.planes[1] = {width / 2, height / 2, 2, 2};
        std::vector<CmStaticImageAllocator::SmPlaneMemory> planes;
        for (std::uint64_t i = 0; i < layout.planeCount; ++i) {
            const SmPlaneLayout& plane = layout.planes[i];
            const std::uint64_t stride = plane.width * plane.pixelStride + betweenRows;
            const std::uint64_t size = stride * plane.height - betweenRows;
            mMemory.push_back(std::make_unique<NmTesting::CmGuardedMemory>(size));
            planes.push_back({stride, mMemory.back()->GetEnd() - size});
        }
        image.SetAllocator(std::make_unique<CmStaticImageAllocator>(width, height, format, planes));
        FillWithPattern(image.Allocator());
        image.GetAttributes().subColorFormat = AnySubFormat(format);
    }

    CmImage image;

private:
    std::vector<std::unique_ptr<NmTesting::CmGuardedMemory>> mMemory;
};

}  // namespace NmMediaProcessing
