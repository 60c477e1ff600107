#include "Toolkits/Framework/Data/VideoBlocks.h"

namespace NmToolkit {

// The library has no stream collector yet, so a block is data that nobody can use: it is refused, never passed on
// half understood.

bool SplitVideoBlock(const NmMediaProcessing::CmGenericByteData&, const NmTimeStamp::CmTimeStamp&, bool,
                     std::vector<CmSharedPacket>&) {
    return false;
}

std::unique_ptr<NmMediaProcessing::CmGenericByteData> JoinVideoPackets(
    const std::vector<std::pair<const std::uint8_t*, std::uint64_t>>&, const NmTimeStamp::CmTimeStamp&) {
    return nullptr;
}

}  // namespace NmToolkit
