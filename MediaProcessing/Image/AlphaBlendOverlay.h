// Blends a picture with an alpha channel over every frame. The picture's colours have to be multiplied by its alpha
// already.
//
// A frame keeps its format. Only what the picture covers is touched, and of YCbCr and gray frames only where the
// picture isn't fully transparent.
//
// Threads: as ImImageTransformation. Failures: those of the placement; NmError::CmIntegrityError of code 2 for a
// picture without alpha. A frame that can't be drawn on is left as it was.
#pragma once

#include <memory>

#include "MediaProcessing/Image/BaseOverlayTransformation.h"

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
    // By way of a copy of the covered part in the overlay's format.
    void BlendConverted(CmImage& image);
    // For an overlay at that place of a part of that size.
    void UpdateMask(const SmRectangle& overlay, const SmSize& part, SmColorFormat format);

    const CmImage mOverlay;
    CmImage mScaledOverlay;
    CmImage mMask;  // of the covered part: 0 for the samples that the overlay doesn't change
    SmRectangle mMaskedPlace{};
};

}  // namespace NmMediaProcessing
