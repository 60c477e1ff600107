// Means of blocks of pixels, and pixels picked out of a row: what resizing takes where all samples count the same.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmPixels {

struct SmBlocks {
    const std::uint8_t* first;   // row
    std::ptrdiff_t step;         // to the next
    std::uint32_t across, down;  // pixels of a block, 2 to 256 in all
    std::uint32_t pixelBytes;
    std::uint16_t* sums;  // scratch memory, one for each byte of a row

    // Pixels from the beginning of one block to that of the next. Blocks overlap where that is faster than to step from
    // one wanted block to the next: the means that nobody wants are left out when the others are picked.
    std::uint32_t GetDistance() const {
        if (across % 2 != 0 || pixelBytes == 3) return 1;
        return across == 4 && down == 4 ? 4 : 2;
    }
    // The length of a row of means, made of so many pixels. The last block has to end with the last pixel.
    std::size_t CountBytes(std::size_t pixels) const { return ((pixels - across) / GetDistance() + 1) * pixelBytes; }
};

// Makes the means of all blocks in `pixels` columns, at least 64 bytes of them. Means of 2x2 are rounded in each
// direction, as weighted sums are.
using BlockMeans = void (*)(const SmBlocks& blocks, std::uint8_t* target, std::size_t pixels);
BlockMeans GetBlockMeans() noexcept;

// Bytes are picked 16 at a time out of as many loads of 16 bytes as it takes. For example, every third byte of a row:
// the 16 target bytes are those at 0, 3, ... 45. Three loads have them, from the offsets 0, 18 and 30 on, and give 6, 6
// and 4 of them.
struct SmPicks {
    const std::uint32_t* offsets;  // of the loads, for every 16 bytes of the target
    const std::uint8_t* places;    // within a load for each target byte, or 0x80 where another load has it
    std::size_t stride;            // from one load to the next
    std::uint32_t loads;
    std::uint32_t period, periodFrom;  // after so many bytes of the target and of the row all begins again

    // Short patterns are given for 64 bytes of the target, others for all of it.
    bool IsRepeated() const { return period <= 16; }
};

using Pick = void (*)(const SmPicks& picks, const std::uint8_t* row, std::uint8_t* target, std::size_t bytes);
Pick GetPick() noexcept;

}  // namespace NmPixels
