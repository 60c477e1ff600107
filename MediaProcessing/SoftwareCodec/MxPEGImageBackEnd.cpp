#include "MediaProcessing/SoftwareCodec/MxPEGImageBackEnd.h"

#include <algorithm>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::MxPEGTileSize;

std::uint32_t DivideUp(std::uint32_t value, std::uint32_t divisor) { return (value + divisor - 1) / divisor; }

}  // namespace

void CmMxPEGImageBackEnd::SetSizeDivisor(std::uint32_t divisor) { mDivisor = std::clamp(divisor, 1u, MxPEGTileSize); }

void CmMxPEGImageBackEnd::BeginFrame(const NmPlatform::SmMxPEGFrame& frame) {
    if (frame.chroma != NmPlatform::SmChroma::Planar420)
        NM_THROW(NmError::CmIntegrityError, "Can only handle YUV4:2:0 format",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    mFrame = frame;
    if (!frame.key) {
        mPlanes = GetWriteablePlanes(mImage);
        return;
    }
    // If 16 is not a multiple of the divisor, the shrunken tiles cover less than the divided frame.
    mTileSide = MxPEGTileSize / mDivisor;
    const auto side = [this](std::uint32_t size) {
        return std::min(DivideUp(size, mDivisor), DivideUp(size, MxPEGTileSize) * mTileSide);
    };
    mPlanes = AllocatePlanes(mImage, side(frame.width), side(frame.height),
                             mLuminanceOnly ? SmColorFormat::Gray : SmColorFormat::YCbCr420_Planar);
    mImage.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    mImage.GetAttributes().skip = frame.damaged;  // Also in the pictures that change some of its tiles.
}

void CmMxPEGImageBackEnd::ReceiveTile(std::uint32_t column, std::uint32_t row, const NmPixels::SmSourcePlanes& tile) {
    PlaceTile(tile.y, mPlanes.y, column, row, 1);
    PlaceTile(tile.cb, mPlanes.cb, column, row, 2);
    PlaceTile(tile.cr, mPlanes.cr, column, row, 2);
}

// Drops tiles that lie outside the plane. The chroma planes of a gray picture are empty, so this drops all their tiles.
void CmMxPEGImageBackEnd::PlaceTile(const NmPixels::SmSource& tile, const NmPixels::SmTarget& plane,
                                    std::uint32_t column, std::uint32_t row, std::uint32_t subsampling) {
    const std::uint32_t left = column * mTileSide / subsampling, top = row * mTileSide / subsampling;
    if (left >= plane.width || top >= plane.height) return;
    const std::uint32_t right = std::min(DivideUp((column + 1) * mTileSide, subsampling), plane.width);
    const std::uint32_t bottom = std::min(DivideUp((row + 1) * mTileSide, subsampling), plane.height);
    mScaler.Scale(tile, {plane.Row(top) + left, plane.step, right - left, bottom - top});
}

}  // namespace NmMediaProcessing
