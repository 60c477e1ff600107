// Where video blocks, which hold a whole group of pictures, are split into packets and joined from them. Both need to
// know the codecs' streams.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Data/MediaData.h"

namespace NmToolkit {

// Appends the packets of a block, or only its first picture if single. False when the block cannot be split. The time
// is for data that carries none of its own.
[[nodiscard]] bool SplitVideoBlock(const NmMediaProcessing::CmGenericByteData& block,
                                   const NmTimeStamp::CmTimeStamp& time, bool single,
                                   std::vector<CmSharedPacket>& packets);

// One block that owns its bytes and holds all the packets; null when they cannot be joined.
std::unique_ptr<NmMediaProcessing::CmGenericByteData> JoinVideoPackets(
    const std::vector<std::pair<const std::uint8_t*, std::uint64_t>>& packets, const NmTimeStamp::CmTimeStamp& begin);

}  // namespace NmToolkit
