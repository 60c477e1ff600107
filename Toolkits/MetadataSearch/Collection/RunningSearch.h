// One search, from the start of its queries until its last task has left. Direct and HTTP searches both use it.
//
// StartQueries starts the queries, and the collection then queues one task for each in its CmQueryScheduler. A task
// pulls hits through its transformer into the query group, which fills the result queue.
//
// A search is over when its queue is closed: by the group (all tasks have left, or the limit is passed), by its client
// (End or Close), or by the collection (Fail). From then on a running task leaves after its current GetData, and a task
// that has not begun does nothing. The queue is always closed before a query is stopped, so that spans which Stop cut
// short never become results. None of these calls waits. Only the next search on the same queries does, in AwaitIdle,
// so that neither an old GetData nor an old Stop can reach it.
//
// Threads: thread-safe once StartQueries has returned. No lock is held during a call into a plug-in. Failures: only
// StartQueries throws; a task reports its failure as a CmQueryError in the queue.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Mutex.h"
#include "Toolkits/MetadataSearch/Collection/QueryGroup.h"
#include "Toolkits/MetadataSearch/Engine/SearchEngineObjects.h"
#include "Toolkits/MetadataSearch/Results/DataQueue.h"

namespace NmToolkit {

// The queries of one client, in the order of their property names.
using CmQueries = std::vector<std::shared_ptr<CmSearchEngineQuery>>;

class CmRunningSearch {
public:
    CmRunningSearch(std::shared_ptr<CmDataQueue> queue, std::size_t queryCount, bool objectsTracked,
                    std::uint32_t maxResults);

    // If a query fails to start, this ends the search and throws that error.
    void StartQueries(const CmQueries& queries, std::int64_t begin, std::int64_t end);
    std::size_t GetQueryCount() const { return mQueryCount; }
    bool IsOver() const { return !mQueue->IsOpen(); }
    void RunTask(std::size_t member) noexcept;

    // Cancels the queue and stops the queries whose tasks have not left.
    void End() noexcept;
    // Like End, but the client receives the queued results and then the error. Does nothing to a complete search.
    void Fail(const std::string& description);
    // Appends the end mark to the queued results. The caller must stop the queries itself.
    void Close();

    // Waits until no thread is calling a query on behalf of this search. The search must be over.
    void AwaitIdle();

private:
    void PullHits(std::size_t member, CmSearchEngineQuery& query);
    void StopUnfinishedQueries() noexcept;
    // Returns null if the query has been stopped already.
    std::shared_ptr<CmSearchEngineQuery> TakeUnfinished(std::size_t member);
    void LeaveBusy();

    const std::shared_ptr<CmDataQueue> mQueue;
    const std::size_t mQueryCount;
    const bool mObjectsTracked;
    CmQueryGroup mGroup;

    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mIdle;
    CmQueries mUnfinished NM_GUARDED_BY(mMutex);  // The queries that still need a Stop. Empty once all have had it.
    int mBusyThreads NM_GUARDED_BY(mMutex) = 0;   // Running tasks, and threads that are stopping queries.
};

}  // namespace NmToolkit
