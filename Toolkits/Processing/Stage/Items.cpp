#include "Toolkits/Processing/Stage/Items.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Playback/ImageAdapter.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

std::vector<const ImData*> GetPackets(const ImData& item) {
    const auto* vector = dynamic_cast<const ImMediaDataVector*>(&item);
    if (vector == nullptr) return {&item};
    std::vector<const ImData*> packets;
    for (const ImMediaData* element : vector->GetMediaDataVector())
        if (element != nullptr) packets.push_back(element);
    return packets;
}

CmGenericByteData ViewPacket(const ImData& packet) {
    return CmGenericByteData(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
}

CmGenericByteData ViewFirstPacket(const ImData& item) {
    const auto packets = GetPackets(item);
    return packets.empty() ? CmGenericByteData() : ViewPacket(*packets.front());
}

bool BeginsWithKeyFrame(const ImData& item) {
    return CmRawVideoByteDataAccess(ViewFirstPacket(item), /*lenient=*/false, nullptr).IsKeyFrame();
}

CmPropertySet GetPacketProperties(const ImData& item, const ImData& packet, const CmPropertyNames& names) {
    CmPropertySet properties;
    for (const std::string& name : names) {
        const ImProperty* property = packet.GetProperty(name);
        if (property == nullptr && &item != &packet) property = item.GetProperty(name);
        if (property != nullptr) properties.SetProperty(name, property->Clone());
    }
    return properties;
}

CmDataPtr HideMasksOfPackets(CmDataPtr item) {
    const auto packets = GetPackets(*item);
    const auto hasOwnMask = [&](const ImData* packet) {
        return packet != item.get() && packet->GetProperty(PropertyKeys::PrivacyMask) != nullptr;
    };
    if (std::none_of(packets.begin(), packets.end(), hasOwnMask)) return item;

    std::vector<CmSharedMediaElement> elements;
    for (const ImData* packet : packets) {
        auto properties = std::make_shared<CmPropertySetHidingProperties>(new CmPropertySetFromData(packet->Clone()));
        properties->HideProperty(PropertyKeys::PrivacyMask);
        CmDataPtr element = AddPropertiesToData(CmDataPtr(packet->Clone()), std::move(properties));
        elements.emplace_back(static_cast<ImMediaData*>(element.release()));
    }
    const std::shared_ptr<ImData> shared = std::move(item);
    using enum CmMediaDataVector_NEW::SmJoin;
    return std::make_unique<CmMediaDataVector_NEW>(CmSharedPropertySet(new CmPropertySetOverData(shared)),
                                                   std::move(elements), BeginsWithKeyFrame(*shared) ? Video : Never,
                                                   NmTimeStamp::CmTimeStamp(shared->GetBeginTimeStamp()),
                                                   NmTimeStamp::CmTimeStamp(shared->GetEndTimeStamp()));
}

CmDataPtr AddMissingProperties(CmDataPtr item, const CmPropertySet& properties, const CmPropertyNames& names) {
    const std::shared_ptr<ImData> shared = std::move(item);
    auto layered = std::make_shared<CmPropertySetFromData>(ShareData(shared).release());
    CloneProperties(properties, names, *layered);
    return AddPropertiesToData(shared, std::move(layered));
}

CmImage TakeImage(CmDataPtr item) {
    CmImage image = *CmImageAdapter(item.get()).GetImage();
    image.GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(item->GetBeginTimeStamp());
    item.reset();  // A parameter may live until the end of the caller's statement.
    return image;
}

void EmptyImage(CmImage& image) {
    const NmTimeStamp::CmTimeStamp time = image.GetAttributes().timeStamp;
    image.Reset();
    image.GetAttributes().timeStamp = time;
}

}  // namespace NmToolkit
