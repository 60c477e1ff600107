// Blends a picture with an alpha channel over every frame. The picture's colours have to be multiplied by its alpha
// already.
//
// A frame keeps its format. Only what the picture covers is touched, and nothing where it is fully transparent.
//
// Threads: as ImImageTransformation. Failures: those of the placement; NmError::CmIntegrityError of code 2 for a
// picture without alpha. A frame that can't be drawn on is left as it was.
#pragma once

#include <memory>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"

namespace NmMediaProcessing {

class CmAlphaBlendOverlay : public CmBaseOverlayTransformation {
public:
    // The overlay is RGBA or BGRA.
    CmAlphaBlendOverlay(const CmImage& overlay, const SmOverlayPlacement& placement);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    // Brings the scaled overlay up to date for a frame.
    void UpdateScaledOverlay(const CmImage& frame);
    // The output is the input or a copy of it.
    void Blend(const CmImage& input, CmImage& output);
    // YCbCr and gray frames are blended as they are: the way to RGB and back would cost time and colours.
    void BlendPlanes(CmImage& image);
    // The place is that of the overlay within whole chroma samples, with the size of these.
    void UpdatePlanes(const SmRectangle& place, const CmImage& frame);

    const CmImage mOverlay;
    CmImage mScaledOverlay;
    // The same for YCbCr and gray frames: in the frame's format, with alpha for each sample. Transparent pixels fill up
    // the chroma samples that the overlay covers in part.
    CmImage mPlanes, mAlpha;
    SmRectangle mPlace{};
};

}  // namespace NmMediaProcessing
