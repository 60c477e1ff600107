// Blends a picture with premultiplied alpha over every frame.
//
// The frame keeps its format. Only pixels under the picture are changed, and none where it is fully transparent.
//
// Threads: as ImImageTransformation. Failures: those of the placement, and NmError::CmIntegrityError (OutOfRange) for a
// picture without alpha. After a failure the frame is unchanged.
#pragma once

#include <memory>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"

namespace NmMediaProcessing {

class CmAlphaBlendOverlay : public CmBaseOverlayTransformation {
public:
    // The overlay must be RGBA or BGRA.
    CmAlphaBlendOverlay(const CmImage& overlay, const SmOverlayPlacement& placement);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    // Rescales the overlay if the frame requires it.
    void UpdateScaledOverlay(const CmImage& frame);
    // The output must be the input or a copy of it.
    void Blend(const CmImage& input, CmImage& output);
    // Blends YCbCr and gray frames directly, because converting to RGB and back would be slow and lossy.
    void BlendPlanes(CmImage& image);
    // `place` is the overlay's position within the enclosing whole chroma samples, with the size of those samples.
    void UpdatePlanes(const SmRectangle& place, const CmImage& frame);

    const CmImage mOverlay;
    CmImage mScaledOverlay;
    // The overlay prepared for YCbCr and gray frames: in the frame's format, with an alpha value for each sample.
    // Partly covered chroma samples are padded with transparent pixels.
    CmImage mPlanes, mAlpha;
    SmRectangle mPlace{};
};

}  // namespace NmMediaProcessing
