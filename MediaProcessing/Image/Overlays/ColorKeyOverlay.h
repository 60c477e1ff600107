// Draws a picture over every frame. Pixels that have the key colour are transparent.
//
// The picture is scaled with nearest neighbour, so the key colour is never blended.
//
// Threads: as ImImageTransformation. Failures: those of the placement and of converting to the frame's format. After a
// failure the frame is unchanged.
#pragma once

#include <memory>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmColorKeyOverlay : public CmBaseOverlayTransformation {
public:
    // The key is in the overlay's own format and memory order, with one byte for each plane of a planar overlay. The
    // fourth byte of RGB32 and BGR32 is ignored.
    CmColorKeyOverlay(const CmImage& overlay, const SmOverlayPlacement& placement, const NmPixels::SmColor& key);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    // Both update the prepared data if the frame requires it.
    void UpdateScaledOverlay(const CmImage& frame);
    void UpdateMask(const CmImage& frame);
    void Draw(CmImage& image);
    // Returns whether the key colour is unchanged in the scaled overlay.
    bool KeepsKey(const CmImage& frame) const;

    CmImage mOverlay;  // Never subsampled.
    NmPixels::SmColor mKey;
    CmImage mScaledOverlay;  // In the frame's format.
    CmImage mMask;           // The mask for mScaledOverlay; 0 is transparent.
};

}  // namespace NmMediaProcessing
