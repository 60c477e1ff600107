// Operations that scale images: to an exact size, to fit a rectangle, or to fit a rectangle with black borders.
//
// Scaling is linear by default. FastScaling selects nearest neighbour. HighQualityScaling selects area averaging for
// downscaling and Lanczos otherwise, and converts 4:2:0 and 4:2:2 images of odd size to 4:4:4. Interleaved fields can
// only be scaled horizontally.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError, with OutOfRange for an invalid size and
// InvalidState for an image that cannot be scaled.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmImageResize : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // Unless keepPixelAspectRatio is true, the ratio is adjusted so that the displayed shape stays the same. If
    // upscaling is not allowed, an image with fewer pixels than the target keeps its size.
    CmImageResize(std::uint64_t width, std::uint64_t height, bool keepPixelAspectRatio, bool allowUpscaling);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    // Produces only the given part of the scaled image, which may be much larger. Subsampled images become
    // YCbCr444_Planar unless the part is the whole image.
    void ExecutePart(const CmImage& input, const CmImageCrop::SmRectangle& part, CmImage& output);
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    CmImageCrop::SmRectangle GetWhole(const CmImage& input) const;
    void ScalePlanes(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& target, NmPixels::SmFilter filter,
                     const NmPixels::SmPart& part);

    const std::uint64_t mWidth, mHeight;
    const bool mKeepPixelAspectRatio, mAllowUpscaling;
};

// Scales an image relative to a rectangle while preserving its displayed shape.
class CmImageBoundingRectangleResize : public CmBaseImageTransformation<ImImageTransformation> {
public:
    enum class SmMode : std::uint32_t {
        Fit = 0,      // The largest size that fits in the rectangle.
        FitDown = 1,  // Like Fit, but never larger than the input.
        Cover = 2     // The smallest size that covers the rectangle.
    };

    // A width or height of 0 is derived from the other. The result has approximately the given pixel aspect ratio.
    CmImageBoundingRectangleResize(std::uint64_t width, std::uint64_t height, SmMode mode, double pixelAspectRatio);

    using CmBaseImageTransformation::Execute;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    struct SmSize {
        std::uint64_t width, height;

        bool operator==(const SmSize&) const = default;
    };

    SmSize FindSize(const CmImage& input) const;

    const std::uint64_t mWidth, mHeight;
    const SmMode mMode;
    const double mPixelAspectRatio;
    // The resize operation is reused while the size stays the same.
    SmSize mResizeSize{0, 0};
    std::unique_ptr<CmImageResize> mResize;
};

// Produces exactly the given size and pixel aspect ratio, with the picture centred. If black borders are needed, 4:2:0
// and 4:2:2 become 4:4:4 and the result is upright.
class CmImageFilledRectangleResize : public CmBaseImageTransformation<ImImageTransformation> {
public:
    CmImageFilledRectangleResize(std::uint64_t width, std::uint64_t height, double pixelAspectRatio,
                                 bool allowUpscaling);

    using CmBaseImageTransformation::Execute;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    const std::uint64_t mWidth, mHeight;
    const double mPixelAspectRatio;
    const bool mAllowUpscaling;
    CmImageBoundingRectangleResize mFit;
};

}  // namespace NmMediaProcessing
