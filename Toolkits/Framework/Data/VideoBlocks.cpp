#include "Toolkits/Framework/Data/VideoBlocks.h"

#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

bool SplitVideoBlock(CmVideoBlockConverter& converter, const CmGenericByteData& block, const CmTimeStamp& time,
                     SmPictures pictures, std::vector<CmSharedPacket>& packets) {
    return converter.Convert(block.GetData(), block.GetLength(), &time, packets, pictures);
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
