// Tints the parts of a frame that a coarse mask marks. The mask has one byte for each cell and is stretched over the
// whole frame. A cell of 0 is not tinted.
//
// If the cells of a planar or gray frame are 8, 4 or 2 samples wide, any samples after the last whole cell of a row are
// left unchanged.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError (OutOfRange) for an interlaced frame, a mask
// in another orientation, or a frame that cannot be tinted (NV12 or an unknown sub colour format). Nothing is written
// then.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmSemitransparentMaskOverlay : public CmBaseOverlayTransformation {
public:
    // An opacity of 255 replaces the picture with the colour.
    CmSemitransparentMaskOverlay(const CmImage& mask, std::uint8_t red, std::uint8_t green, std::uint8_t blue,
                                 std::uint8_t opacity);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    // Throws if the frame cannot be tinted.
    NmPixels::SmTint GetTint(const CmImage& frame) const;
    // The input and output must have the same layout, and may be the same image.
    void TintPlanes(const CmImage& input, CmImage& output, const NmPixels::SmTint& tint) const;

    const CmImage mMask;
    const std::uint8_t mRed, mGreen, mBlue, mOpacity;
};

}  // namespace NmMediaProcessing
