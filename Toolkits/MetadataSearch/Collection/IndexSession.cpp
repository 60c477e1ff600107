/*
 * Sends metadata items and configuration updates to a client's indexes along one path, which keeps
 * them in order. CreateUpdateItem packs a key and a value into an event at time 0, and Process
 * recognises that event and unpacks it, so both must agree on the time, the event type and the two
 * property keys.
 */
#include "Toolkits/MetadataSearch/Collection/IndexSession.h"

#include <Ostrakit/PropertyKeys.h>

#include <utility>

#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {

std::unique_ptr<ImData> CreateUpdateItem(const std::string& key, const std::string& value) {
    auto properties = std::make_unique<CmPropertySet>();
    properties->SetProperty(PropertyKeys::SearchKey, new CmStringProperty(key));
    properties->SetProperty(PropertyKeys::SearchValue, new CmStringProperty(value));
    return std::make_unique<CmEventData>("<update_configuration/>", NmTimeStamp::CmTimeStamp::GetEpoch(),
                                         std::move(properties));
}

void CmIndexSession::CreateIndexes(CmSearchEngineCollection& collection, const SmClientDeclarations& client) {
    for (const auto& [name, configuration] : client.properties)
        mIndexes.push_back(collection.CreateIndex(client.deviceId, client.objectsTracked, name, configuration));
}

void CmIndexSession::Process(const ImData& item) {
    if (item.GetBeginTimeStamp() != 0 || item.GetEndTimeStamp() != 0 || !dynamic_cast<const ImEventData*>(&item)) {
        for (const auto& index : mIndexes) index->Index(item);
        return;
    }
    const auto* key = dynamic_cast<const ImStringProperty*>(item.GetProperty(PropertyKeys::SearchKey));
    const auto* value = dynamic_cast<const ImStringProperty*>(item.GetProperty(PropertyKeys::SearchValue));
    // An event at time 0 that lacks either string property is dropped: it is neither indexed nor
    // applied as an update.
    if (!key || !value) return;
    for (const auto& index : mIndexes) index->UpdateConfiguration(key->GetValueReference(), value->GetValueReference());
}

}  // namespace NmToolkit
