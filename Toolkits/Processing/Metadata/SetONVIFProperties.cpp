/*
 * Picks out an item that consists of one metadata packet, has the parser read the payload, and
 * returns the item with the properties laid over it.
 */
#include "Toolkits/Processing/Metadata/SetONVIFProperties.h"

#include <memory>
#include <string_view>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Framework/Data/SharedData.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

CmDataPtr CmSetONVIFProperties::Process(CmDataPtr item) {
    if (!mEnabled || GetKind(*item) != SmItemKind::CodedMedia) return item;
    const auto packets = GetPackets(*item);
    if (packets.size() != 1) return item;
    const SmStreamPacketHeader header(packets.front()->GetDataPointer(), packets.front()->GetDataSize());
    if (!header.IsValid() || header.dataType != SmPacketType::MetaDataStream) return item;

    // The document below is a view into the packet, so the item must stay alive during parsing.
    // The properties go into a set of their own, which is dropped if parsing fails halfway.
    const std::shared_ptr<ImData> shared = std::move(item);
    auto properties = std::make_shared<CmPropertySetOverData>(shared);
    const std::string_view document(reinterpret_cast<const char*>(header.payload), header.payloadLength);
    return mParser.Parse(document, *properties) ? AddPropertiesToData(shared, std::move(properties))
                                                : ShareData(shared);
}

}  // namespace NmToolkit
