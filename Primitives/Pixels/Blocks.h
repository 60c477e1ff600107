// Block averaging and pixel picking, which resizing uses when all source samples have the same weight.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmPixels {

struct SmBlocks {
    const std::uint8_t* first;   // row
    std::ptrdiff_t step;         // Bytes to the next row.
    std::uint32_t across, down;  // The size of a block, which has 2 to 256 pixels.
    std::uint32_t pixelBytes;
    std::uint16_t* sums;  // Scratch memory with one element for each byte of a row.

    // Returns the distance in pixels between the starts of two blocks. Blocks overlap where that is faster than
    // stepping from one needed block to the next; picking then drops the surplus means.
    std::uint32_t GetDistance() const {
        if (across % 2 != 0 || pixelBytes == 3) return 1;
        return across == 4 && down == 4 ? 4 : 2;
    }
    // Returns the bytes in a row of means for that many source pixels. The last block must end at the last pixel.
    std::size_t CountBytes(std::size_t pixels) const { return ((pixels - across) / GetDistance() + 1) * pixelBytes; }
};

// Computes the means of all blocks in `pixels` columns, which must give at least 64 bytes. A 2x2 mean is rounded in
// each direction, like a weighted sum.
using BlockMeans = void (*)(const SmBlocks& blocks, std::uint8_t* target, std::size_t pixels);
BlockMeans GetBlockMeans() noexcept;

// Describes how to gather 16 target bytes at a time from several 16-byte loads. For example, to pick every third byte,
// the targets are at 0, 3, ... 45. Three loads at the offsets 0, 18 and 30 supply 6, 6 and 4 of them.
struct SmPicks {
    const std::uint32_t* offsets;  // The load offsets for each 16 target bytes.
    const std::uint8_t* places;    // Each target byte's index in a load, or 0x80 if it is in another load.
    std::size_t stride;            // The distance from one load to the next.
    std::uint32_t loads;
    std::uint32_t period, periodFrom;  // The pattern's length in target bytes and in source bytes.

    // A short pattern is stored for 64 target bytes and repeated. Other patterns cover the whole target.
    bool IsRepeated() const { return period <= 16; }
};

using Pick = void (*)(const SmPicks& picks, const std::uint8_t* row, std::uint8_t* target, std::size_t bytes);
Pick GetPick() noexcept;

}  // namespace NmPixels
