// Draws a picture over every frame, except where it shows one key colour: there the frame stays.
//
// Pictures are scaled without mixing neighbours, so that the key colour stays what it is.
//
// Threads: as ImImageTransformation. Failures: those of the placement and of the conversion into the frame's format; a
// frame that can't be drawn on is left as it was.
#pragma once

#include <memory>

#include "MediaProcessing/Image/Overlays/BaseOverlayTransformation.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

class CmColorKeyOverlay : public CmBaseOverlayTransformation {
public:
    // The key has the overlay's own bytes, in memory order; of a planar overlay one byte a plane. The fourth byte of
    // RGB32 and BGR32 doesn't count.
    CmColorKeyOverlay(const CmImage& overlay, const SmOverlayPlacement& placement, const NmPixels::SmColor& key);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageOverlayTransformation> CloneOverlay() const override;

private:
    // Both bring what was prepared up to date for a frame.
    void UpdateScaledOverlay(const CmImage& frame);
    void UpdateMask(const CmImage& frame);
    void Draw(CmImage& image);
    // Whether the scaled overlay still shows the key as it was given.
    bool KeepsKey(const CmImage& frame) const;

    CmImage mOverlay;  // never subsampled
    NmPixels::SmColor mKey;
    CmImage mScaledOverlay;  // in the frame's format
    CmImage mMask;           // belongs to it: 0 where the frame stays
};

}  // namespace NmMediaProcessing
