#include "Toolkits/Framework/Data/MediaData.h"

#include <utility>

namespace NmToolkit {

CmMediaData_NEW::CmMediaData_NEW(CmSharedPacket packet, const std::uint8_t* body, std::uint64_t bodySize,
                                 CmSharedPropertySet properties, const NmTimeStamp::CmTimeStamp& begin,
                                 const NmTimeStamp::CmTimeStamp& end)
    : mProperties(std::move(properties)),
      mPacket(std::move(packet)),
      mData(mPacket->GetData()),
      mSize(mPacket->GetLength()),
      mBody(body),
      mBodySize(bodySize),
      mBegin(begin),
      mEnd(end) {}

CmMediaData_NEW::CmMediaData_NEW(CmSharedPropertySet properties) : mProperties(std::move(properties)) {}

}  // namespace NmToolkit
