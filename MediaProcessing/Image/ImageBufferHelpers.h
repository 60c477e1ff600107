// Checked operations on planes and allocators. Each validates its arguments and then calls one pixel kernel (see
// Primitives/Pixels) for each plane.
//
// All checks happen before the first byte is written. Byte-wise operations process whole rows, including the fourth
// byte of RGB32 and BGR32, and never touch the padding after a row. Pixel-wise operations accept pixels of 1, 3 and 4
// bytes, which excludes the chroma plane of NV12. The caller allocates the destination with the expected layout.
//
// The first group below is implemented in ImageBufferHelpers.cpp, and the others in ImageBufferHelpersBlending.cpp,
// ImageBufferHelpersFilters.cpp and ImageBufferHelpersGeometry.cpp.
//
// Thread-safe, provided that two calls do not write the same pixels. Failures: NmError::CmIntegrityError for mismatched
// arguments, NmIPP::CmIPPError for empty planes and null pointers, and std::bad_alloc.
#pragma once

#include <cstdint>

#include "MediaProcessing/Image/ImageMemoryAllocation.h"
#include "MediaProcessing/Image/ImageOrientation.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

struct SmRegionSize {
    std::int32_t width, height;
};
struct SmRegion {
    std::int32_t x, y, width, height;
};
enum class SmField : std::uint32_t { Top = 0, Bottom = 1 };

class CmImageBufferHelpers {
public:
    using CmPlane = ImImageMemoryAllocation::CmPlane;
    using CmWriteablePlane = ImImageMemoryAllocation::CmWriteablePlane;

    CmImageBufferHelpers() = delete;

    // --- Copies, fills and channels ---

    static void CopyPlaneContents(const CmPlane& source, const CmWriteablePlane& destination);
    static void CopyAllocatorContents(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination);
    static void CopyRows(const std::uint8_t* source, std::uint64_t sourceStep, std::uint8_t* destination,
                         std::uint64_t destinationStep, std::uint32_t rowBytes, std::uint32_t rows);
    // Copies the source to position (x, y) of the destination, and fills all other bytes of the destination's rows.
    static void CopyPlaneAndFill(const CmPlane& source, std::uint8_t value, std::uint64_t x, std::uint64_t y,
                                 const CmWriteablePlane& destination);
    static void FillPlaneContents(std::uint8_t value, const CmWriteablePlane& plane);
    // Fills all bytes that are not part of a sample. Use it only on freshly allocated images, because the padding of a
    // cropped view holds other pixels.
    static void FillPaddingBytes(std::uint8_t value, ImImageMemoryAllocation& allocator);
    // For RGB32 and BGR32, this sets the unused byte.
    static void SetAlphaChannel(ImImageMemoryAllocation& allocator, std::uint8_t alpha);
    // Swaps red and blue without changing the colour format.
    static void SwapChannels(ImImageMemoryAllocation& allocator);
    // Converts to a format with red and blue swapped. The formats may differ in having 3 or 4 bytes per pixel.
    static void SwapChannels(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination);
    // Returns whether the rows of all planes are as short as the alignment allows. An alignment of 0 means none.
    static bool HasPackedRows(const ImImageMemoryAllocation& allocator, std::uint64_t alignment);
    static constexpr std::uint64_t RoundUpToMultiple(std::uint64_t value, std::uint64_t multiple) {
        const std::uint64_t rest = value % multiple;
        return rest == 0 ? value : value - rest + multiple;
    }
    static constexpr SmRegionSize GetRoiSize(const CmPlane& plane) {
        return {static_cast<std::int32_t>(plane.width), static_cast<std::int32_t>(plane.height)};
    }

    // --- Blending, masking and comparison ---

    // Composites the first plane with the second. Both must have four-byte pixels with alpha.
    static void AlphaBlend(NmPixels::SmComposition composition, const CmPlane& first, const CmPlane& second,
                           const CmWriteablePlane& destination);
    static void BitwiseAndPlaneContents(const CmPlane& source, const CmWriteablePlane& destination);
    static void BitwiseOrPlaneContents(const CmPlane& source, const CmWriteablePlane& destination);
    static void BitwiseNotPlaneContents(const CmWriteablePlane& plane);
    // Takes the second plane's pixel where the first plane's equals the key, and the first plane's elsewhere. All bytes
    // of a pixel are compared.
    static void ColorKeyOverlay(const CmPlane& first, const NmPixels::SmColor& key, const CmPlane& second,
                                const CmWriteablePlane& destination);
    // Copies the pixels of the first plane that differ from the key to the second plane.
    static void ColorKeyOverlay(const CmPlane& first, const NmPixels::SmColor& key, const CmWriteablePlane& second);
    // Writes one mask byte for each pixel: 255 if the relation to the constant holds for all channels, and 0 otherwise.
    static void Compare(const CmPlane& source, const NmPixels::SmColor& constant, NmPixels::SmComparison comparison,
                        const CmWriteablePlane& destination);
    // Copies the pixels whose mask byte is not 0.
    static void CopyPlaneMasked(const CmPlane& source, const CmPlane& mask, const CmWriteablePlane& destination);
    // A mask with a single plane is applied to all planes of the same size.
    static void CopyAllocatorMasked(const ImImageMemoryAllocation& source, const ImImageMemoryAllocation& mask,
                                    ImImageMemoryAllocation& destination);

    // --- Resizing and filters ---

    // Returns the scratch memory that Resize needs for these arguments. The channel factor is 1.
    static std::uint64_t GetResizeBufferSize(const CmPlane& source, const CmPlane& destination,
                                             std::uint64_t channelFactor, NmPixels::SmFilter interpolation,
                                             bool superSampling, const NmPixels::SmPart& part = {});
    // Scales the whole source. The destination may be only a part of the scaled plane. Super sampling works only for
    // downscaling, and ignores the interpolation argument.
    static void Resize(const CmPlane& source, const CmWriteablePlane& destination, NmPixels::SmFilter interpolation,
                       bool superSampling, std::uint8_t* scratch, const NmPixels::SmPart& part = {});
    // Both filters copy the border pixels, and any plane smaller than 3x3.
    static void MedianFilter(const CmPlane& source, const CmWriteablePlane& destination);
    static void WienerFilter(const CmPlane& source, const CmWriteablePlane& destination);

    // --- Geometry ---

    static void FlipPlaneContents(const CmPlane& source, const CmWriteablePlane& destination, NmPixels::SmAxis axis);
    static void FlipPlaneContents(const CmWriteablePlane& plane, NmPixels::SmAxis axis);
    static void FlipAllocatorContents(ImImageMemoryAllocation& allocator, NmPixels::SmAxis axis);
    static void FlipAllocatorContents(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination,
                                      NmPixels::SmAxis axis);
    // Sets destination(x, y) = source(y, x). Reading or writing bottom-up turns this into a quarter turn.
    static void Transpose(const CmPlane& source, const CmWriteablePlane& destination, bool flipSource,
                          bool flipDestination);
    static CmPlane GetCroppedPlane(const CmPlane& plane, const SmRegion& region);
    static CmWriteablePlane GetCroppedPlane(const CmWriteablePlane& plane, const SmRegion& region);
    // Returns a view of one field of an interlaced picture.
    static CmPlane GetFieldPlane(const CmPlane& plane, SmInterlacing interlacing, SmImageOrientation orientation,
                                 SmField field);
    static CmWriteablePlane GetFieldPlane(const CmWriteablePlane& plane, SmInterlacing interlacing,
                                          SmImageOrientation orientation, SmField field);
};

}  // namespace NmMediaProcessing
