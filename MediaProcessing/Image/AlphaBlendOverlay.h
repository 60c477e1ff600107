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
    // Whether the frame's pixels can be blended as they are.
    bool HasLayoutOf(const CmImage& frame) const;
    // Blends by way of a copy of the covered part in the overlay's format.
    void BlendConverted(CmImage& image);
    void UpdateMask(const SmRectangle& overlay, const SmRectangle& covered, SmColorFormat format);

    const CmImage mOverlay;
    CmImage mScaledOverlay;
    // 255 for each sample of a covered part that the overlay changes.
    CmImage mMask;
    SmRectangle mMaskedPlace{};  // of the overlay within that part
};

}  // namespace NmMediaProcessing
