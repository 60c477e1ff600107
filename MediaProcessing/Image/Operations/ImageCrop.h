// Cuts a rectangle out of an image. No pixels are moved where the image's memory is counted: the result shows a part of
// the same planes.
//
// Where subsampled chroma can't follow (an odd x of 4:2:2, an odd x or y of 4:2:0, with interleaved fields a y that is
// no multiple of 4) the result is YCbCr444_Planar.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError, code 2 for a size that no image has, 3 for a
// region that reaches outside the image; an image cropped in place is then unchanged.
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

    // An image over a caller's memory goes on showing that memory.
    void Execute(CmImage& image) override;
    // An output cut from a caller's memory has pixels of its own.
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    bool IsWhole(const CmImage& image) const;
    // Whether the region begins within a chroma sample.
    bool SplitsChroma(const CmImage& image) const;

    const SmRectangle mRegion;
};

}  // namespace NmMediaProcessing
