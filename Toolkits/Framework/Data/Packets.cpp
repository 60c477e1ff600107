/*
 * Splits a data object into packets, tests the first of them, and puts changed properties over an
 * item without altering it. The tests go through ViewFirstPacket, which relies on GetPackets to
 * treat a vector and a single item alike. The pointers and views refer to memory of the item, so
 * the item must outlive them. The functions that change properties take the item over, turn it
 * into a shared object, and return a new object that keeps it alive.
 */
#include "Toolkits/Framework/Data/Packets.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Data/SharedData.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

std::vector<const ImData*> GetPackets(const ImData& item) {
    const auto* vector = dynamic_cast<const ImMediaDataVector*>(&item);
    if (vector == nullptr) return {&item};
    std::vector<const ImData*> packets;
    // Null elements are left out, so the result can be empty for a vector, but never for a single
    // item.
    for (const ImMediaData* element : vector->GetMediaDataVector())
        if (element != nullptr) packets.push_back(element);
    return packets;
}

CmGenericByteData ViewPacket(const ImData& packet) {
    return CmGenericByteData(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
}

CmGenericByteData ViewFirstPacket(const ImData& item) {
    // Going through the elements avoids asking the vector for its own bytes, which would make a
    // CmMediaDataVector_NEW join them.
    const auto packets = GetPackets(item);
    return packets.empty() ? CmGenericByteData() : ViewPacket(*packets.front());
}

bool BeginsWithKeyFrame(const ImData& item) {
    return CmRawVideoByteDataAccess(ViewFirstPacket(item), /*lenient=*/false, nullptr).IsKeyFrame();
}

bool IsSinglePicture(const ImData& item) {
    // Images come first because they are media data too, and would otherwise be judged by their
    // bytes.
    if (dynamic_cast<const ImImage*>(&item) != nullptr) return true;
    if (dynamic_cast<const ImMediaData*>(&item) == nullptr) return false;
    const CmGenericByteData packet = ViewFirstPacket(item);
    const CmRawVideoByteDataAccess video(packet, /*lenient=*/false, nullptr);
    return video.IsValid() && video.codec == SmVideoCodec::JPEG;
}

std::unique_ptr<ImData> AddProperty(std::unique_ptr<ImData> item, const char* name, ImProperty* property) {
    const std::shared_ptr<ImData> shared = std::move(item);
    // The set is layered over the item, so the new value goes into the layer and the other
    // properties are still found in the item.
    auto properties = std::make_shared<CmPropertySetOverData>(shared);
    properties->SetProperty(name, property);
    return AddPropertiesToData(shared, std::move(properties));
}

std::unique_ptr<ImData> HideMasksOfPackets(std::unique_ptr<ImData> item) {
    const auto packets = GetPackets(*item);
    const auto hasOwnMask = [&](const ImData* packet) {
        // For a single item the only packet is the item itself. Its mask is the item's own and has
        // to stay, so it does not count.
        return packet != item.get() && packet->GetProperty(PropertyKeys::PrivacyMask) != nullptr;
    };
    if (std::none_of(packets.begin(), packets.end(), hasOwnMask)) return item;

    std::vector<CmSharedMediaElement> elements;
    for (const ImData* packet : packets) {
        // The elements belong to the old vector, so each new element needs a clone that it can
        // own.
        const std::shared_ptr<ImData> clone(packet->Clone());
        auto properties = std::make_shared<CmPropertySetHidingProperties>(new CmPropertySetOverData(clone));
        properties->HideProperty(PropertyKeys::PrivacyMask);
        std::unique_ptr<ImData> element = AddPropertiesToData(clone, std::move(properties));
        // The cast relies on AddPropertiesToData keeping the media interface of the clone. The
        // release hands the ownership to the counted pointer.
        elements.emplace_back(static_cast<ImMediaData*>(element.release()));
    }
    const std::shared_ptr<ImData> shared = std::move(item);
    using enum CmMediaDataVector_NEW::SmJoin;
    return std::make_unique<CmMediaDataVector_NEW>(CmSharedPropertySet(new CmPropertySetOverData(shared)),
                                                   std::move(elements), BeginsWithKeyFrame(*shared) ? Video : Never,
                                                   NmTimeStamp::CmTimeStamp(shared->GetBeginTimeStamp()),
                                                   NmTimeStamp::CmTimeStamp(shared->GetEndTimeStamp()));
}

}  // namespace NmToolkit
