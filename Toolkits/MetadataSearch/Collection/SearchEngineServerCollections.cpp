#include "Toolkits/MetadataSearch/Collection/SearchEngineServerCollections.h"

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

using NmThread::CmScopedCriticalSectionLock;
using CmBadConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;

std::shared_ptr<CmSearchEngineCollection> CmSearchEngineServerCollections::CreateCollection(
    const std::string& serverId, std::size_t maxConcurrentQueries) {
    auto collection = std::make_shared<CmSearchEngineCollection>(maxConcurrentQueries);
    const CmScopedCriticalSectionLock lock(mSection);
    if (!mCollections.emplace(serverId, collection).second)
        throw CmBadConfiguration("Search engine collection for server '" + serverId + "' does already exist!");
    return collection;
}

std::shared_ptr<CmSearchEngineCollection> CmSearchEngineServerCollections::GetCollection(const std::string& serverId) {
    const CmScopedCriticalSectionLock lock(mSection);
    const auto found = mCollections.find(serverId);
    if (found == mCollections.end())
        throw CmBadConfiguration("Search engine collection for server '" + serverId + "' does not exist!");
    return found->second;
}

void CmSearchEngineServerCollections::RemoveCollection(const std::string& serverId) {
    decltype(mCollections)::node_type removed;  // Destroyed outside the lock, because that may join threads.
    const CmScopedCriticalSectionLock lock(mSection);
    removed = mCollections.extract(serverId);
}

}  // namespace NmToolkit
