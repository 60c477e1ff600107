// The blocks must lie inside the payload, in order and with rising times.
#include <cstdlib>

#include "Toolkits/Export/Matroska/AACBlocks.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::vector<NmToolkit::SmBlock> blocks;
    NmToolkit::AppendAACBlocks({data, size}, 0, blocks);
    const std::uint8_t* end = data;
    std::int64_t time = -1;
    for (const NmToolkit::SmBlock& block : blocks) {
        const NmToolkit::CmByteSpan frame = block.bytes.pieces.at(0);
        if (frame.empty() || frame.data() < end || block.time <= time) std::abort();
        end = frame.data() + frame.size();
        time = block.time;
    }
    if (end != data + size) std::abort();
    return 0;
}
