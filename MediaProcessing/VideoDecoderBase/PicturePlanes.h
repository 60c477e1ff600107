// Moves decoded planes into images.
//
// Failures: those of CmImage::Allocate.
#pragma once

#include <cstdint>
#include <vector>

#include "MediaProcessing/Image/Image.h"
#include "Platform/Video/PictureCutter.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

SmColorFormat ToColorFormat(NmPlatform::SmChroma chroma);

// Gives the image memory that no other image shares, reusing its own if that fits, and returns the planes.
NmPixels::SmTargetPlanes AllocatePlanes(CmImage& image, std::uint32_t width, std::uint32_t height,
                                        SmColorFormat format);
// The image must be gray or planar YCbCr. Planes that are shared with other images are copied first.
NmPixels::SmTargetPlanes GetWriteablePlanes(CmImage& image);

enum class SmMatrixChange { None, FromBT709, FromFullRangeBT709 };

constexpr SmMatrixChange GetMatrixChange(bool usesBT709, bool fullRange) {
    if (!usesBT709) return SmMatrixChange::None;
    return fullRange ? SmMatrixChange::FromFullRangeBT709 : SmMatrixChange::FromBT709;
}

// Not thread-safe, because it keeps scratch memory.
class CmPlaneScaler {
public:
    // Copies the plane, or reduces it with the area filter if the target is smaller.
    void Scale(const NmPixels::SmSource& source, const NmPixels::SmTarget& target);
    // Makes the image a copy of the planes with both sides divided, rounding down but not below 1. The format is that
    // of the planes, or Gray for their luminance. The colours of BT.709 become those of BT.601, which the rest of the
    // library expects. The image's attributes are reset.
    void ToImage(const NmPixels::SmSourcePlanes& planes, SmColorFormat format, std::uint32_t divisor,
                 SmMatrixChange change, CmImage& image);

private:
    void Reduce(const NmPixels::SmSource& source, const NmPixels::SmTarget& target, std::uint32_t divisor);

    std::vector<std::uint8_t> mScratch;
};

}  // namespace NmMediaProcessing
