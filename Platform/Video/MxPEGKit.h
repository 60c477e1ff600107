// Decodes MxPEG, a motion-JPEG variant whose delta frames carry only the tiles of 16 x 16 pixels that changed, and
// hands those tiles to a receiver that keeps the picture.
//
// Not thread-safe. Failures are returned as SmDecoded; exceptions of the receiver pass through.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "Platform/Video/VideoEngine.h"

namespace NmPlatform {

inline constexpr std::uint32_t MxPEGTileSize = 16;

struct SmMxPEGFrame {
    std::uint32_t width = 0, height = 0;
    SmChroma chroma = SmChroma::Planar420;
    bool key = false;      // All tiles follow.
    bool damaged = false;  // Only key frames are checked.
};

class ImMxPEGTileReceiver {
public:
    virtual ~ImMxPEGTileReceiver() = default;
    virtual void BeginFrame(const SmMxPEGFrame& frame) = 0;
    // Called only for 4:2:0 frames. Tiles at the right and bottom edges are cut to the frame.
    virtual void ReceiveTile(std::uint32_t column, std::uint32_t row, const NmPixels::SmSourcePlanes& tile) = 0;
};

class CmMxPEGKit {
public:
    // Decodes the first frame and removes it from the bytes. Frames before the first key frame give NeedMore.
    SmDecoded Decode(std::span<const std::uint8_t>& bytes, ImMxPEGTileReceiver& receiver);
    // Waits for a key frame again.
    void Reset() { mEngine.reset(); }

private:
    std::unique_ptr<CmVideoEngine> mEngine;
};

}  // namespace NmPlatform
