/*
 * Resizes planes and smooths them with median and Wiener filters, which run as kernels in
 * NmPixels. Resize and both filters first compare the two planes, then look up the pixel kind, and
 * only then convert the planes to the rows a kernel takes. Resizing needs two calls with matching
 * arguments: GetResizeBufferSize tells how much scratch memory to provide, and Resize works in it.
 * Mismatched planes and unsupported pixels end in CmIntegrityError, bad sizes and filters in an
 * IPP status.
 */
#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/PlaneRows.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace {

// Throws for an unknown interpolation.
NmPixels::SmFilter ChooseFilter(NmPixels::SmFilter interpolation, bool superSampling) {
    // Super sampling overrides the requested interpolation, so even an unknown value passes here.
    if (superSampling) return NmPixels::SmFilter::Area;
    switch (interpolation) {
        case NmPixels::SmFilter::Nearest:
        case NmPixels::SmFilter::Linear:
        case NmPixels::SmFilter::Area:
        case NmPixels::SmFilter::Lanczos:
            return interpolation;
    }
    NmIPP::ThrowIPPStatus(NmPixels::WrongFilter);
    return interpolation;
}

// Checks the 64-bit sides before they are narrowed. Otherwise a width of 0x100000001 would be cut
// to 1.
NmPixels::SmSize GetSize(const ImImageMemoryAllocation::CmPlane& plane) {
    constexpr std::uint64_t largest = 0x7FFFFFFF;
    if (plane.width == 0 || plane.height == 0 || plane.width > largest || plane.height > largest)
        NmIPP::ThrowIPPStatus(NmPixels::WrongSize);
    return {static_cast<std::uint32_t>(plane.width), static_cast<std::uint32_t>(plane.height)};
}

}  // namespace

std::uint64_t CmImageBufferHelpers::GetResizeBufferSize(const CmPlane& source, const CmPlane& destination,
                                                        std::uint64_t channelFactor, NmPixels::SmFilter interpolation,
                                                        bool superSampling, const NmPixels::SmPart& part) {
    const NmPixels::SmFilter filter = ChooseFilter(interpolation, superSampling);
    // Unsupported pixels get a size too. Resize then throws an error that names the problem.
    const auto pixel = GetWholePixelKind(source).value_or(NmPixels::SmPixel::Four);
    // The size for one resize is multiplied, so a channelFactor of 3 gives three times the scratch
    // memory.
    return NmPixels::ResizeScratch(GetSize(source), GetSize(destination), pixel, filter, part) * channelFactor;
}

void CmImageBufferHelpers::Resize(const CmPlane& source, const CmWriteablePlane& destination,
                                  NmPixels::SmFilter interpolation, bool superSampling, std::uint8_t* scratch,
                                  const NmPixels::SmPart& part) {
    RequireSamePixels(source, destination, NM_LOCATION);
    const auto pixel = GetWholePixelKind(source);
    if (!pixel && superSampling)
        NM_THROW(CmIntegrityError, "Resizing (super sampling) is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    if (!pixel)
        NM_THROW(CmIntegrityError, "Resizing is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
    const NmPixels::SmFilter filter = ChooseFilter(interpolation, superSampling);
    const NmPixels::SmSource from = ToPixelRows(source, *pixel);
    const NmPixels::SmTarget to = ToPixelRows(destination, *pixel);
    // A whole width of 0 means that the destination is the complete result. Otherwise it is a part
    // of a larger one, and the limit below applies to that larger size.
    const NmPixels::SmSize whole = part.whole.width == 0 ? NmPixels::SmSize{to.width, to.height} : part.whole;
    // Super sampling may keep or reduce a side but not enlarge it: from 4 by 4 to 5 by 4 is a
    // WrongSize.
    if (superSampling && (whole.width > from.width || whole.height > from.height))
        NmIPP::ThrowIPPStatus(NmPixels::WrongSize);
    if (scratch == nullptr) NmIPP::ThrowIPPStatus(NmPixels::NullPointer);
    NmPixels::Resize(from, to, *pixel, filter, scratch, part);
}

void CmImageBufferHelpers::MedianFilter(const CmPlane& source, const CmWriteablePlane& destination) {
    RequireSamePixels(source, destination, NM_LOCATION);
    if (!HaveSameSize(source, destination))
        NM_THROW(CmIntegrityError, "Source and destination planes must have identical sizes for median filtering",
                 CmIntegrityErrorCode::InvalidInput);
    const auto pixel = GetPixelKind(source);
    if (pixel) return NmPixels::Median(ToPixelRows(source, *pixel), ToPixelRows(destination, *pixel), *pixel);
    // The copy comes before the error, so the destination holds the unfiltered picture even when
    // this throws. If a side is below 3, the copy is the whole result and nothing is thrown.
    CopyPlaneContents(source, destination);
    if (source.width >= 3 && source.height >= 3)
        NM_THROW(CmIntegrityError, "Median filtering is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
}

void CmImageBufferHelpers::WienerFilter(const CmPlane& source, const CmWriteablePlane& destination) {
    RequireSamePixels(source, destination, NM_LOCATION);
    if (!HaveSameSize(source, destination))
        NM_THROW(CmIntegrityError, "Source and destination planes must have identical sizes for Wiener filtering",
                 CmIntegrityErrorCode::InvalidInput);
    // The pixel kind comes from GetWholePixelKind here, but from GetPixelKind in MedianFilter. The
    // fallback is the same: copy, then throw from 3 by 3 pixels on.
    const auto pixel = GetWholePixelKind(source);
    if (pixel) return NmPixels::Wiener(ToPixelRows(source, *pixel), ToPixelRows(destination, *pixel), *pixel);
    CopyPlaneContents(source, destination);
    if (source.width >= 3 && source.height >= 3)
        NM_THROW(CmIntegrityError, "Wiener filtering is not supported for the given pixel stride",
                 CmIntegrityErrorCode::InvalidState);
}

}  // namespace NmMediaProcessing
