// Assembles the tiles of an MxPEG stream into a picture, which lives on from frame to frame.
//
// A new frame size, divisor or colour takes effect at the next key frame. Until then, tiles outside the picture are
// dropped. An image that has been handed out keeps its pixels, since each frame requests the writeable planes again.
//
// Not thread-safe. BeginFrame throws NmError::CmIntegrityError for frames that are not 4:2:0.
#pragma once

#include <cstdint>

#include "MediaProcessing/VideoDecoderBase/PicturePlanes.h"
#include "Platform/Video/MxPEGKit.h"

namespace NmMediaProcessing {

class CmMxPEGImageBackEnd final : public NmPlatform::ImMxPEGTileReceiver {
public:
    void SetLuminanceOnly(bool luminanceOnly) { mLuminanceOnly = luminanceOnly; }
    // A tile cannot shrink below one pixel, so divisors above 16 count as 16.
    void SetSizeDivisor(std::uint32_t divisor);

    void BeginFrame(const NmPlatform::SmMxPEGFrame& frame) override;
    void ReceiveTile(std::uint32_t column, std::uint32_t row, const NmPixels::SmSourcePlanes& tile) override;

    const CmImage& GetImage() const { return mImage; }
    const NmPlatform::SmMxPEGFrame& GetFrame() const { return mFrame; }

private:
    void PlaceTile(const NmPixels::SmSource& tile, const NmPixels::SmTarget& plane, std::uint32_t column,
                   std::uint32_t row, std::uint32_t subsampling);

    bool mLuminanceOnly = false;
    std::uint32_t mDivisor = 1;

    NmPlatform::SmMxPEGFrame mFrame;
    CmImage mImage;
    std::uint32_t mTileSide = NmPlatform::MxPEGTileSize;  // In mImage.
    NmPixels::SmTargetPlanes mPlanes;                     // Those of mImage, for the current frame only.
    CmPlaneScaler mScaler;
};

}  // namespace NmMediaProcessing
