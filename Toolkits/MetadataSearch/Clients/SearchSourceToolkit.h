// The search client. See doc/toolkits/metadata-search.md.
//
// Connect creates a session, either in this process or over HTTP. For each search the session fills a new queue, from
// which GetSearchResult reads.
//
// Threads: one at a time, except for Break, which is final. Failures: toolkit errors. A configuration update that fails
// over HTTP throws NmError::CmError.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstddef>
#include <memory>
#include <string>
#include <utility>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Clients/ClientConnection.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineServerCollections.h"
#include "Toolkits/MetadataSearch/Collection/SearchSession.h"

namespace NmToolkit {

class CmSearchSourceToolkit : public ImSearchSourceToolkit {
public:
    // The description is read at each Connect. The registry must outlive the toolkit.
    CmSearchSourceToolkit(std::string description, CmSearchEngineServerCollections& registry)
        : mDescription(std::move(description)), mRegistry(registry) {}

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& name, const std::string& value) override;

    void StartSearch(std::int64_t begin, std::int64_t end, std::uint32_t maximum) override;
    void StopSearch() override;
    bool GetSearchResult(ImData*& result, std::int64_t timeout) override;

private:
    std::unique_ptr<ImSearchSession> CreateSession(const SmClientSettings& settings,
                                                   const std::set<std::string>& requested, std::int64_t timeout);
    // Returns null if the toolkit is not connected.
    std::shared_ptr<ImSearchSession> GetSession();
    std::shared_ptr<ImSearchSession> RequireSession(const char* details);
    void SetSession(std::shared_ptr<ImSearchSession> session);
    void ApplyPendingConfigurationUpdates(ImSearchSession& session);
    void EndSearch(ImSearchSession& session);

    const std::string mDescription;
    CmSearchEngineServerCollections& mRegistry;
    ConfigurationList mPendingUpdates;
    std::size_t mMaxQueueSize = 0;
    NmTimeStamp::CmTimeSpan mAnswerTimeout;     // How long the server may take to end a search or to confirm an update.
    std::shared_ptr<CmDataQueue> mResultQueue;  // Null unless a search is started.
    CmBreakSignal mBreak;
    NmThread::CmCriticalSection mSection{"CmSearchSourceToolkit"};
    std::shared_ptr<ImSearchSession> mSession NM_GUARDED_BY(mSection);  // Shared with a running Break.
};

}  // namespace NmToolkit
