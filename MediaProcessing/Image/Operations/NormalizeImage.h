// Prepares decoded images for display by making them progressive, giving them one orientation, and optionally making
// their pixels square. If the input already matches, the result shares its planes.
//
// Threads: as ImImageTransformation. Failures: those of deinterlacing and scaling.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmImageResize;

class CmNormalizeImage : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // If squarePixels is true, the image is enlarged by its pixel aspect ratio. Fields are deinterlaced by weaving.
    CmNormalizeImage(bool squarePixels, const SmImageOrientation& target);
    // Deinterlaces with a clone of the given operation.
    CmNormalizeImage(bool squarePixels, const SmImageOrientation& target, const ImImageTransformation& deinterlacer);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    // Returns null if the pixels are square or need not be.
    std::unique_ptr<CmImageResize> CreateAspectRatioResize(const CmImage& image) const;

    const bool mSquarePixels;
    const SmImageOrientation mTarget;
    const std::unique_ptr<ImImageTransformation> mDeinterlacer;
};

}  // namespace NmMediaProcessing
