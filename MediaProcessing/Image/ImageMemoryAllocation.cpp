/*
 * Bounds-checks the arguments of plane views before computing addresses from the pixel and row
 * strides.
 */
#include "MediaProcessing/Image/ImageMemoryAllocation.h"

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

const std::uint8_t* ImImageMemoryAllocation::CmPlane::GetPixelAddress(std::uint64_t x, std::uint64_t y) const {
    if (x >= width) NM_THROW(CmIntegrityError, "Argument x out of range", CmIntegrityErrorCode::OutOfRange);
    if (y >= height) NM_THROW(CmIntegrityError, "Argument y out of range", CmIntegrityErrorCode::OutOfRange);
    return mData + x * pixelStride + y * rowStride;
}

// Both checks precede the first assignment, so a refused region leaves the view as it was. Testing
// newWidth > width first keeps width - newWidth from wrapping.
void ImImageMemoryAllocation::CmPlane::Crop(std::uint64_t x, std::uint64_t y, std::uint64_t newWidth,
                                            std::uint64_t newHeight) {
    if (newWidth == 0 || newHeight == 0)
        NM_THROW(CmIntegrityError, "Clipping region is empty", CmIntegrityErrorCode::OutOfRange);
    // The comparisons subtract, because sums could wrap around.
    if (newWidth > width || x > width - newWidth || newHeight > height || y > height - newHeight)
        NM_THROW(CmIntegrityError, "Clipping region is outside plane", CmIntegrityErrorCode::InvalidInput);
    // The strides stay as they are. In a 10 by 10 plane of one-byte pixels, x = 2 and y = 3
    // advance mData by 2 + 3 * 10 = 32.
    mData += x * pixelStride + y * rowStride;
    width = newWidth;
    height = newHeight;
}

}  // namespace NmMediaProcessing
