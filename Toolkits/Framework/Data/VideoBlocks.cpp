#include "Toolkits/Framework/Data/VideoBlocks.h"

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

bool SplitVideoBlock(CmVideoBlockConverter& converter, const CmGenericByteData& block, const CmTimeStamp& time,
                     SmPictures pictures, std::vector<CmSharedPacket>& packets) {
    return converter.Convert(block.GetData(), block.GetLength(), &time, packets, pictures);
}

bool HasOtherTimeInPacket(const ImData& picture) {
    const SmStreamPacketHeader header(picture.GetDataPointer(), picture.GetDataSize());
    return header.IsVideo() && header.timeStamp.GetAsMilliseconds() != picture.GetBeginTimeStamp();
}

void CopyPacket(const ImData& picture, CmGenericByteData& packet) {
    packet = CmGenericByteData(picture.GetDataPointer(), picture.GetDataSize());
    if (HasOtherTimeInPacket(picture))
        CmGenericVideoStreamDataPacket(packet.GetData(), packet.GetLength(), SmAttach::OneThread)
            .SetEndTimeStamp(CmTimeStamp(picture.GetBeginTimeStamp()));
}

std::unique_ptr<CmGenericByteData> JoinVideoPackets(
    const std::vector<std::pair<const std::uint8_t*, std::uint64_t>>& packets, const CmTimeStamp& begin) {
    try {
        return CmVideoStreamConverter().Convert(packets, begin, {.endAtLastFrame = true});
    } catch (const NmError::CmError&) {
        // The codec is not supported or the key frame is damaged. The caller is a getter, which reports no bytes.
        return nullptr;
    }
}

}  // namespace NmToolkit
