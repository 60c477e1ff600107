// The queries of one client, on which it runs one search after another.
//
// Threads: one at a time, except that any thread may call End. Failures: those of the collection and of the queries.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Collection/Declarations.h"
#include "Toolkits/MetadataSearch/Collection/RunningSearch.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineCollection.h"
#include "Toolkits/MetadataSearch/Results/DataQueue.h"

namespace NmToolkit {

class ImSearchSession {
public:
    // Ends the current search.
    virtual ~ImSearchSession() = default;

    // Call these two only between searches.
    virtual void UpdateConfiguration(const std::string& key, const std::string& value) = 0;
    // The queue receives the results, and then an end mark or a CmQueryError.
    virtual void Start(std::int64_t begin, std::int64_t end, std::uint32_t maxResults,
                       std::shared_ptr<CmDataQueue> queue) = 0;
    // Asks for an early end mark. The caller must still read the queue up to it.
    virtual void Stop() = 0;
    // Cancels the queue and abandons the search, if there is one. It does not wait.
    virtual void End() noexcept = 0;
};

// A session whose queries run in this process.
class CmSearchSession : public ImSearchSession {
public:
    CmSearchSession(std::shared_ptr<CmSearchEngineCollection> collection, const SmClientDeclarations& client,
                    const std::set<std::string>& requestedProperties);
    ~CmSearchSession() override { CmSearchSession::End(); }

    void UpdateConfiguration(const std::string& key, const std::string& value) override;
    // First waits for the tasks of the previous search that are still inside the plug-in.
    void Start(std::int64_t begin, std::int64_t end, std::uint32_t maxResults,
               std::shared_ptr<CmDataQueue> queue) override;
    // Stops every query, even if no search is running or one of them fails.
    void Stop() override;
    void End() noexcept override;

private:
    std::shared_ptr<CmRunningSearch> GetSearch();

    const std::shared_ptr<CmSearchEngineCollection> mCollection;
    bool mObjectsTracked;
    CmQueries mQueries;
    NmThread::CmCriticalSection mSection{"CmSearchSession"};
    std::shared_ptr<CmRunningSearch> mSearch NM_GUARDED_BY(mSection);  // The latest one, which may be over.
};

}  // namespace NmToolkit
