// Brings decoded images into the form in which they are looked at: progressive, in one orientation and, if wanted, with
// square pixels. An image that is already so shares its planes with the result.
//
// Threads: as ImImageTransformation. Failures: those of deinterlacing and scaling.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmImageResize;

class CmNormalizeImage : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // With square pixels the image is enlarged by its pixel aspect ratio. Two fields are woven.
    CmNormalizeImage(bool squarePixels, const SmImageOrientation& target);
    // Deinterlaces with a clone of the operation given.
    CmNormalizeImage(bool squarePixels, const SmImageOrientation& target, const ImImageTransformation& deinterlacer);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    // Nothing when the pixels are square or may stay as they are.
    std::unique_ptr<CmImageResize> CreateAspectRatioResize(const CmImage& image) const;

    const bool mSquarePixels;
    const SmImageOrientation mTarget;
    const std::unique_ptr<ImImageTransformation> mDeinterlacer;
};

}  // namespace NmMediaProcessing
