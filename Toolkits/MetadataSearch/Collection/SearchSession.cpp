#include "Toolkits/MetadataSearch/Collection/SearchSession.h"

#include <exception>
#include <utility>

namespace NmToolkit {

using NmThread::CmScopedCriticalSectionLock;

CmSearchSession::CmSearchSession(std::shared_ptr<CmSearchEngineCollection> collection,
                                 const SmClientDeclarations& client, const std::set<std::string>& requestedProperties)
    : mCollection(std::move(collection)), mObjectsTracked(client.objectsTracked) {
    mCollection->GetObjectsTracked(client.deviceId, mObjectsTracked);
    for (const auto& [name, configuration] : client.properties)
        mQueries.push_back(
            mCollection->CreateQuery(client.deviceId, mObjectsTracked, name, configuration, requestedProperties));
}

void CmSearchSession::UpdateConfiguration(const std::string& key, const std::string& value) {
    for (const auto& query : mQueries) query->UpdateConfiguration(key, value);
}

void CmSearchSession::Start(std::int64_t begin, std::int64_t end, std::uint32_t maxResults,
                            std::shared_ptr<CmDataQueue> queue) {
    if (const auto previous = GetSearch()) {
        previous->End();
        previous->AwaitIdle();
    }
    const auto search =
        std::make_shared<CmRunningSearch>(std::move(queue), mQueries.size(), mObjectsTracked, maxResults);
    search->StartQueries(mQueries, begin, end);
    {
        const CmScopedCriticalSectionLock lock(mSection);
        mSearch = search;
    }
    try {
        mCollection->AssignQueryTasks(search);
    } catch (...) {
        search->End();
        throw;
    }
}

void CmSearchSession::Stop() {
    if (const auto search = GetSearch()) search->Close();
    std::exception_ptr firstError;
    for (const auto& query : mQueries) {
        try {
            query->Stop();
        } catch (...) {
            if (!firstError) firstError = std::current_exception();
        }
    }
    if (firstError) std::rethrow_exception(firstError);
}

void CmSearchSession::End() noexcept {
    if (const auto search = GetSearch()) search->End();
}

std::shared_ptr<CmRunningSearch> CmSearchSession::GetSearch() {
    const CmScopedCriticalSectionLock lock(mSection);
    return mSearch;
}

}  // namespace NmToolkit
