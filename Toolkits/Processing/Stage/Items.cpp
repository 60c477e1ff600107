#include "Toolkits/Processing/Stage/Items.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Playback/ImageAdapter.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

CmPropertySet GetPacketProperties(const ImData& item, const ImData& packet, const CmPropertyNames& names) {
    CmPropertySet properties;
    for (const std::string& name : names) {
        const ImProperty* property = packet.GetProperty(name);
        if (property == nullptr && &item != &packet) property = item.GetProperty(name);
        if (property != nullptr) properties.SetProperty(name, property->Clone());
    }
    return properties;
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
