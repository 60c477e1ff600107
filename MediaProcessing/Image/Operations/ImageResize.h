// Scales images: to an exact size, to fit a rectangle, or to fit a rectangle whose rest becomes black.
//
// Scaling is linear, unless the flags ask for FastScaling (nearest neighbour) or HighQualityScaling (mean of areas to
// reduce, Lanczos otherwise; 4:2:0 and 4:2:2 of odd sizes then come out as 4:4:4). Interleaved fields can only be
// scaled horizontally.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError, code 2 for sizes that no image can have, 1
// for images that can't be scaled.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmImageResize : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // Unless the pixel aspect ratio is kept, it changes so that the picture is shown in the same shape. Without
    // upscaling, an image of fewer pixels than the target keeps its size.
    CmImageResize(std::uint64_t width, std::uint64_t height, bool keepPixelAspectRatio, bool allowUpscaling);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    // Makes only that part of the scaled image, which may be much larger. Images with subsampled chroma come out as
    // YCbCr444_Planar unless the part is all of it.
    void ExecutePart(const CmImage& input, const CmImageCrop::SmRectangle& part, CmImage& output);
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    CmImageCrop::SmRectangle GetWhole(const CmImage& input) const;
    void ScalePlanes(const ImImageMemoryAllocation& source, ImImageMemoryAllocation& target, NmPixels::SmFilter filter,
                     const NmPixels::SmPart& part);

    const std::uint64_t mWidth, mHeight;
    const bool mKeepPixelAspectRatio, mAllowUpscaling;
};

// Keeps the shape in which the picture is shown.
class CmImageBoundingRectangleResize : public CmBaseImageTransformation<ImImageTransformation> {
public:
    enum class SmMode : std::uint32_t {
        Fit = 0,      // as large as the rectangle holds
        FitDown = 1,  // the same, but never larger than the input
        Cover = 2     // as small as covers the rectangle
    };

    // A width or height of 0 follows from the other. The result has about the pixel aspect ratio given.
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
    // Kept while the size stays the same.
    SmSize mResizeSize{0, 0};
    std::unique_ptr<CmImageResize> mResize;
};

// Every result has exactly the size and pixel aspect ratio given, with the picture in the middle. Where a part stays
// black, 4:2:0 and 4:2:2 come out as 4:4:4 and the picture stands upright.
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
