#include "Toolkits/Framework/Data/MediaData.h"

#include <utility>

namespace NmToolkit {

CmMediaData_NEW::CmMediaData_NEW(CmSharedPacket packet, const std::uint8_t* body, std::uint64_t bodySize,
                                 CmSharedPropertySet properties, const NmTimeStamp::CmTimeStamp& begin,
                                 const NmTimeStamp::CmTimeStamp& end)
    : CmMediaData_NEW(packet, packet->GetData(), packet->GetLength(), body, bodySize, std::move(properties), begin,
                      end) {}

CmMediaData_NEW::CmMediaData_NEW(CmSharedPropertySet properties) : mProperties(std::move(properties)) {}

}  // namespace NmToolkit
