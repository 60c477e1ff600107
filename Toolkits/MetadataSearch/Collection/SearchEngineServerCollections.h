// The registry in which direct clients find a running server's collection by its server id. Ids are case-sensitive.
//
// Thread-safe. Failures: ImConfigurationError if an id is taken or unknown.
#pragma once

#include <cstddef>
#include <map>
#include <memory>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineCollection.h"

namespace NmToolkit {

class CmSearchEngineServerCollections {
public:
    std::shared_ptr<CmSearchEngineCollection> CreateCollection(const std::string& serverId,
                                                               std::size_t maxConcurrentQueries);
    std::shared_ptr<CmSearchEngineCollection> GetCollection(const std::string& serverId);
    // Does nothing if the id is unknown. Clients that already have the collection keep it.
    void RemoveCollection(const std::string& serverId);

private:
    NmThread::CmCriticalSection mSection{"CmSearchEngineServerCollections"};
    std::map<std::string, std::shared_ptr<CmSearchEngineCollection>> mCollections NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
