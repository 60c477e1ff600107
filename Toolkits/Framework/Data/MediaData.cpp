/*
 * Builds media data objects from a shared packet or from properties alone.
 */
#include "Toolkits/Framework/Data/MediaData.h"

#include <utility>

namespace NmToolkit {

// The packet must not be null. It is copied, not moved, because neighbouring arguments read it and
// their order is unspecified.
CmMediaData::CmMediaData(CmSharedPacket packet, const std::uint8_t* body, std::uint64_t bodySize,
                         CmSharedPropertySet properties, const NmTimeStamp::CmTimeStamp& begin,
                         const NmTimeStamp::CmTimeStamp& end)
    : CmMediaData(packet, packet->GetData(), packet->GetLength(), body, bodySize, std::move(properties), begin, end) {}

CmMediaData::CmMediaData(CmSharedPropertySet properties) : mProperties(std::move(properties)) {}

}  // namespace NmToolkit
