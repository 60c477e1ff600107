// Reads the picture headers that both the decoders and the analyzers of coded video need.
//
// Thread-safe. A header that is invalid or cut short gives no result; nothing throws.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace NmBitStream {

struct SmPictureSize {
    std::uint32_t width = 0, height = 0;
};

// Reads an MPEG-4 video object layer (ISO/IEC 14496-2 section 6.2.3). The bytes begin after its start code. Only
// rectangular layers are supported.
std::optional<SmPictureSize> ReadMPEG4Layer(std::span<const std::uint8_t> bytes);

struct SmJpegFrame {
    SmPictureSize size;
    std::uint8_t bitsPerSample = 0;
};
// Takes the content of a frame header segment (T.81 section B.2.2).
std::optional<SmJpegFrame> ReadJpegFrame(std::span<const std::uint8_t> content);

// The tiles that an MxPEG frame carries.
struct SmMxPEGTiles {
    std::span<const std::uint8_t> mask;  // One bit for each tile, row by row, high bit first. Empty if it is cut short.
    bool isComplete = false;             // The frame carries all tiles.
};
// Takes the content of a comment segment, and returns nothing for a comment that does not list tiles.
std::optional<SmMxPEGTiles> ReadMxPEGTiles(std::span<const std::uint8_t> comment);

}  // namespace NmBitStream
