// Splits video blocks, which hold a whole group of pictures, into packets, and joins packets into blocks. Both require
// parsing the codec's stream.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Data/MediaData.h"

namespace NmToolkit {

// Appends the packets of a block, or only its first picture if single is true. Returns false if the block cannot be
// split. The time is used for data that has none of its own.
[[nodiscard]] bool SplitVideoBlock(const NmMediaProcessing::CmGenericByteData& block,
                                   const NmTimeStamp::CmTimeStamp& time, bool single,
                                   std::vector<CmSharedPacket>& packets);

// Returns one block that owns its bytes and holds all of the packets, or null if they cannot be joined.
std::unique_ptr<NmMediaProcessing::CmGenericByteData> JoinVideoPackets(
    const std::vector<std::pair<const std::uint8_t*, std::uint64_t>>& packets, const NmTimeStamp::CmTimeStamp& begin);

}  // namespace NmToolkit
