// Splits video blocks, which hold a whole group of pictures, into packets, and joins packets into blocks.
//
// The time of a picture in a vector can differ from that in its packet, which keeps the bytes that were stored (see
// RisingTime.h). To decode the pictures of a vector, use packets with the pictures' times.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "MediaProcessing/StreamCollector/VideoBlockConverter.h"
#include "Toolkits/Framework/Data/MediaData.h"

namespace NmToolkit {

// Replaces `packets` with the pictures of a block or a bare JPEG image, which gets `time`. Returns false if the block
// cannot be split. The errors of the converter pass through.
[[nodiscard]] bool SplitVideoBlock(NmMediaProcessing::CmVideoBlockConverter& converter,
                                   const NmMediaProcessing::CmGenericByteData& block,
                                   const NmTimeStamp::CmTimeStamp& time, NmMediaProcessing::SmPictures pictures,
                                   std::vector<CmSharedPacket>& packets);

// Returns whether the picture's packet has another time than the picture.
bool HasOtherTimeInPacket(const ImData& picture);
// Copies the picture's packet and gives the copy the picture's time.
void CopyPacket(const ImData& picture, NmMediaProcessing::CmGenericByteData& packet);
// Puts parameter sets in front of the payload of a key frame's packet.
void AddParameterSets(std::vector<std::uint8_t> sets, NmMediaProcessing::CmGenericByteData& packet);

// Returns one block that owns its bytes and ends at the last packet, or null if the packets cannot be joined.
std::unique_ptr<NmMediaProcessing::CmGenericByteData> JoinVideoPackets(
    const std::vector<std::pair<const std::uint8_t*, std::uint64_t>>& packets, const NmTimeStamp::CmTimeStamp& begin);

}  // namespace NmToolkit
