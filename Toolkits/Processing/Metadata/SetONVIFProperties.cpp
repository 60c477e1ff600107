#include "Toolkits/Processing/Metadata/SetONVIFProperties.h"

#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

CmDataPtr CmSetONVIFProperties::Process(CmDataPtr item) {
    if (!mEnabled || GetKind(*item) != SmItemKind::CodedMedia) return item;
    const auto packets = GetPackets(*item);
    if (packets.size() != 1) return item;
    const SmStreamPacketHeader header(packets.front()->GetDataPointer(), packets.front()->GetDataSize());
    if (!header.IsValid() || header.dataType != SmPacketType::MetaDataStream) return item;

    CmPropertySet properties = CopyProperties(*item);
    if (!mParser.Parse({reinterpret_cast<const char*>(header.payload), header.payloadLength}, properties)) return item;
    return ReplaceProperties(std::move(item), std::move(properties));
}

}  // namespace NmToolkit
