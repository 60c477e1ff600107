/*
 * Each call cuts one frame off the bytes, has the video engine decode it, and passes the receiver
 * the frame's size followed by the tiles that its mask marks as sent. The engine is the state kept
 * between calls: dropping it makes decoding wait for a key frame again.
 */
#include "Platform/Video/MxPEGKit.h"

#include <algorithm>

#include "Platform/Video/JpegDamage.h"

namespace NmPlatform {
namespace {

NmPixels::SmSource CutTile(const NmPixels::SmSource& plane, std::uint32_t column, std::uint32_t row,
                           std::uint32_t size) {
    const std::uint32_t x = column * size, y = row * size;
    // In a plane 40 pixels wide, column 2 of size 16 starts at 32 and is cut to 8 pixels. The
    // start must lie inside the plane, or the unsigned subtraction wraps.
    return {plane.Row(y) + x, plane.step, std::min(size, plane.width - x), std::min(size, plane.height - y)};
}

void SendTiles(const NmPixels::SmSourcePlanes& planes, std::span<const std::uint8_t> mask,
               ImMxPEGTileReceiver& receiver) {
    std::size_t index = 0;
    for (std::uint32_t row = 0; row * MxPEGTileSize < planes.y.height; ++row) {
        for (std::uint32_t column = 0; column * MxPEGTileSize < planes.y.width; ++column, ++index) {
            // The high bit comes first: tile 10 is bit 0x20 of byte 1. Tiles past the end of the
            // mask are sent, so an empty mask sends the whole picture.
            if (index / 8 < mask.size() && (mask[index / 8] & 0x80 >> index % 8) == 0) continue;
            receiver.ReceiveTile(
                column, row,
                {CutTile(planes.y, column, row, MxPEGTileSize), CutTile(planes.cb, column, row, MxPEGTileSize / 2),
                 CutTile(planes.cr, column, row, MxPEGTileSize / 2)});
        }
    }
}

}  // namespace

SmDecoded CmMxPEGKit::Decode(std::span<const std::uint8_t>& bytes, ImMxPEGTileReceiver& receiver) {
    if (!mEngine) mEngine = CmVideoEngine::Open(SmCodec::MxPEG, {});
    if (!mEngine) return SmDecoded::Unsupported;

    const SmCodedPicture coded = CmPictureCutter(SmCodec::MxPEG).Cut(bytes);
    const std::span<const std::uint8_t> frame = bytes.first(coded.size);
    SmUnit unit{frame, {}};
    // Removed before decoding, so that a frame that fails is consumed too and the next call starts
    // behind it.
    bytes = bytes.subspan(coded.size);
    SmPicture picture;
    const SmDecoded result = mEngine->Decode(&unit, picture);
    if (result == SmDecoded::Damaged || result == SmDecoded::Unsupported) Reset();
    if (result != SmDecoded::Picture) return result;

    receiver.BeginFrame({picture.planes.y.width, picture.planes.y.height, picture.chroma, coded.key,
                         coded.key && HasDamagedJpegData(frame)});
    if (picture.chroma == SmChroma::Planar420)
        SendTiles(picture.planes, coded.key ? std::span<const std::uint8_t>() : coded.tileMask, receiver);
    return result;
}

}  // namespace NmPlatform
