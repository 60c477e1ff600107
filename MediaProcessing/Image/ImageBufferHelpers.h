// Operations on planes and on whole allocators: checks, then one call of a pixel kernel (Primitives/Pixels) a plane.
//
// All checks come before the first byte is written. Byte-wise operations work on whole rows of pixels, the fourth byte
// of RGB32 and BGR32 included, and never touch what lies behind a row. Pixel-wise ones accept pixels of 1, 3 and 4
// bytes, so not the chroma plane of NV12. Destinations are allocated by the caller with the layout that is expected.
//
// The sources follow the groups below: ImageBufferHelpers.cpp holds copies and channels,
// ImageBufferHelpersBlending.cpp, ImageBufferHelpersFilters.cpp and ImageBufferHelpersGeometry.cpp the others.
//
// Threads: no state; two calls must not write the same pixels. Failures: NmError::CmIntegrityError for what doesn't fit
// together, NmIPP::CmIPPError for empty planes and null pointers, std::bad_alloc.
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

    // ---- Copies, fills and channels ----

    static void CopyPlaneContents(const CmPlane& source, const CmWriteablePlane& destination);
    static void CopyAllocatorContents(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination);
    static void CopyRows(const std::uint8_t* source, std::uint64_t sourceStep, std::uint8_t* destination,
                         std::uint64_t destinationStep, std::uint32_t rowBytes, std::uint32_t rows);
    // The source at pixel (x, y) of the destination, and the value in every other byte of its rows.
    static void CopyPlaneAndFill(const CmPlane& source, std::uint8_t value, std::uint64_t x, std::uint64_t y,
                                 const CmWriteablePlane& destination);
    static void FillPlaneContents(std::uint8_t value, const CmWriteablePlane& plane);
    // Sets all bytes that belong to no sample. Only for images that were freshly allocated: behind the rows of a
    // cropped view lie its neighbour's pixels.
    static void FillPaddingBytes(std::uint8_t value, ImImageMemoryAllocation& allocator);
    // For RGB32 and BGR32 this is the byte without meaning.
    static void SetAlphaChannel(ImImageMemoryAllocation& allocator, std::uint8_t alpha);
    // Exchanges red and blue; the colour format stays as it was.
    static void SwapChannels(ImImageMemoryAllocation& allocator);
    // From a format to one with red and blue exchanged, also between 3 and 4 bytes a pixel.
    static void SwapChannels(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination);
    // Whether the rows of all planes are as short as the alignment allows; 0 asks for no alignment.
    static bool HasPackedRows(const ImImageMemoryAllocation& allocator, std::uint64_t alignment);
    static constexpr std::uint64_t RoundUpToMultiple(std::uint64_t value, std::uint64_t multiple) {
        const std::uint64_t rest = value % multiple;
        return rest == 0 ? value : value - rest + multiple;
    }
    static constexpr SmRegionSize GetRoiSize(const CmPlane& plane) {
        return {static_cast<std::int32_t>(plane.width), static_cast<std::int32_t>(plane.height)};
    }

    // ---- Blending, masking and comparison ----

    // The first plane composed with the second; both have pixels of four bytes with alpha.
    static void AlphaBlend(NmPixels::SmComposition composition, const CmPlane& first, const CmPlane& second,
                           const CmWriteablePlane& destination);
    static void BitwiseAndPlaneContents(const CmPlane& source, const CmWriteablePlane& destination);
    static void BitwiseOrPlaneContents(const CmPlane& source, const CmWriteablePlane& destination);
    static void BitwiseNotPlaneContents(const CmWriteablePlane& plane);
    // The second plane's pixel where the first's equals the key, else the first's. All bytes of a pixel count.
    static void ColorKeyOverlay(const CmPlane& first, const NmPixels::SmColor& key, const CmPlane& second,
                                const CmWriteablePlane& destination);
    // Writes those pixels of the first plane that differ from the key into the second.
    static void ColorKeyOverlay(const CmPlane& first, const NmPixels::SmColor& key, const CmWriteablePlane& second);
    // A mask of one byte a pixel: 255 where all channels stand in the relation to the constant, else 0.
    static void Compare(const CmPlane& source, const NmPixels::SmColor& constant, NmPixels::SmComparison comparison,
                        const CmWriteablePlane& destination);
    // Copies the pixels whose mask byte is not 0.
    static void CopyPlaneMasked(const CmPlane& source, const CmPlane& mask, const CmWriteablePlane& destination);
    // A mask of one plane serves all planes of the same size.
    static void CopyAllocatorMasked(const ImImageMemoryAllocation& source, const ImImageMemoryAllocation& mask,
                                    ImImageMemoryAllocation& destination);

    // ---- Resizing and filters ----

    // The scratch memory that Resize needs for these planes, filter and switch. The channel factor is 1.
    static std::uint64_t GetResizeBufferSize(const CmPlane& source, const CmPlane& destination,
                                             std::uint64_t channelFactor, NmPixels::SmFilter interpolation,
                                             bool superSampling, const NmPixels::SmPart& part = {});
    // Scales the whole source to the destination, which may be a part of the scaled plane. With super sampling, which
    // only reduces, the interpolation is not looked at.
    static void Resize(const CmPlane& source, const CmWriteablePlane& destination, NmPixels::SmFilter interpolation,
                       bool superSampling, std::uint8_t* scratch, const NmPixels::SmPart& part = {});
    // Both copy the outermost pixels, and the whole of a plane below 3x3.
    static void MedianFilter(const CmPlane& source, const CmWriteablePlane& destination);
    static void WienerFilter(const CmPlane& source, const CmWriteablePlane& destination);

    // ---- Geometry ----

    static void FlipPlaneContents(const CmPlane& source, const CmWriteablePlane& destination, NmPixels::SmAxis axis);
    static void FlipPlaneContents(const CmWriteablePlane& plane, NmPixels::SmAxis axis);
    static void FlipAllocatorContents(ImImageMemoryAllocation& allocator, NmPixels::SmAxis axis);
    static void FlipAllocatorContents(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& destination,
                                      NmPixels::SmAxis axis);
    // Destination (x, y) = source (y, x); reading or writing bottom-up makes a quarter turn of it.
    static void Transpose(const CmPlane& source, const CmWriteablePlane& destination, bool flipSource,
                          bool flipDestination);
    static CmPlane GetCroppedPlane(const CmPlane& plane, const SmRegion& region);
    static CmWriteablePlane GetCroppedPlane(const CmWriteablePlane& plane, const SmRegion& region);
    // The rows of one field of an interlaced picture.
    static CmPlane GetFieldPlane(const CmPlane& plane, SmInterlacing interlacing, SmImageOrientation orientation,
                                 SmField field);
    static CmWriteablePlane GetFieldPlane(const CmWriteablePlane& plane, SmInterlacing interlacing,
                                          SmImageOrientation orientation, SmField field);
};

}  // namespace NmMediaProcessing
