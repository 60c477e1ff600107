// Crops an image to a rectangle. With reference-counted memory no pixels are moved, and the result shares the planes.
//
// The result is YCbCr444_Planar if the crop would split subsampled chroma: an odd x for 4:2:2, an odd x or y for 4:2:0
// and NV12, or a y that is not a multiple of 4 for interleaved fields.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError, with OutOfRange for an invalid size and
// InvalidInput for a region that extends outside the image. An image that is cropped in place is then unchanged.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmImageCrop : public CmBaseImageTransformation<ImImageTransformation> {
public:
    struct SmRectangle {
        std::uint64_t x, y, width, height;

        bool operator==(const SmRectangle&) const = default;
    };

    CmImageCrop(std::uint64_t x, std::uint64_t y, std::uint64_t width, std::uint64_t height);

    // An image over a caller's memory keeps referring to that memory.
    void Execute(CmImage& image) override;
    // If the input uses a caller's memory, the output gets its own copy.
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    bool IsWhole(const CmImage& image) const;
    // Returns whether the region starts in the middle of a chroma sample.
    bool SplitsChroma(const CmImage& image) const;

    const SmRectangle mRegion;
};

}  // namespace NmMediaProcessing
