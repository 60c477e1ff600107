// Tints the parts of a frame that a coarse mask marks. The mask, a grid of one byte a cell, is stretched over the whole
// frame; 0 leaves a cell clear.
//
// Where the cells of a planar or gray frame are groups of 8, 4 or 2 samples, what remains of a row behind the last
// whole group stays as it is.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError of code 2 for interlaced frames, for a mask of
// another orientation and for frames that have no tint (NV12, unknown sub colour formats); nothing is written then.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmSemitransparentMaskOverlay : public CmBaseOverlayTransformation {
public:
    // An opacity of 255 replaces the picture by the colour.
    CmSemitransparentMaskOverlay(const CmImage& mask, std::uint8_t red, std::uint8_t green, std::uint8_t blue,
                                 std::uint8_t opacity);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    // Refuses frames that can't be tinted.
    NmPixels::SmTint GetTint(const CmImage& frame) const;
    // Input and output are of the same kind, or the same image.
    void TintPlanes(const CmImage& input, CmImage& output, const NmPixels::SmTint& tint) const;

    const CmImage mMask;
    const std::uint8_t mRed, mGreen, mBlue, mOpacity;
};

}  // namespace NmMediaProcessing
