#include "Toolkits/MetadataSearch/Collection/RunningSearch.h"

#include <utility>

#include "Toolkits/MetadataSearch/Results/DataTransformers.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedMutexLock;

std::unique_ptr<ImDataTransformer> CreateTransformer(bool objectsTracked) {
    if (objectsTracked) return std::make_unique<CmDataConcatenator>();
    return std::make_unique<CmDataExpander>();
}

// The search has its outcome already, so a failure has nobody to be reported to.
void StopQuietly(const std::shared_ptr<CmSearchEngineQuery>& query) noexcept {
    try {
        if (query) query->Stop();
    } catch (...) {
    }
}

}  // namespace

CmRunningSearch::CmRunningSearch(std::shared_ptr<CmDataQueue> queue, std::size_t queryCount, bool objectsTracked,
                                 std::uint32_t maxResults)
    : mQueue(std::move(queue)),
      mQueryCount(queryCount),
      mObjectsTracked(objectsTracked),
      mGroup(*mQueue, queryCount, objectsTracked, maxResults),
      mUnfinished(queryCount) {}

void CmRunningSearch::StartQueries(const CmQueries& queries, std::int64_t begin, std::int64_t end) {
    try {
        for (std::size_t member = 0; member < mQueryCount; ++member) {
            queries[member]->Start(begin, end);
            const CmScopedMutexLock lock(mMutex);
            mUnfinished[member] = queries[member];
        }
    } catch (...) {
        End();
        throw;
    }
}

void CmRunningSearch::RunTask(std::size_t member) noexcept {
    std::shared_ptr<CmSearchEngineQuery> query;
    {
        const CmScopedMutexLock lock(mMutex);
        if (!mQueue->IsOpen()) return;
        query = mUnfinished[member];
        ++mBusyThreads;
    }
    try {
        try {
            PullHits(member, *query);
        } catch (...) {
            mGroup.EnqueueError(DescribeCurrentError());
            StopQuietly(TakeUnfinished(member));
        }
        mGroup.LeaveGroup(member);
    } catch (...) {
        mQueue->Cancel();  // There is no memory even for the error, but the search must not look complete.
    }
    if (!mQueue->IsOpen()) StopUnfinishedQueries();
    LeaveBusy();
}

void CmRunningSearch::PullHits(std::size_t member, CmSearchEngineQuery& query) {
    const std::unique_ptr<ImDataTransformer> transformer = CreateTransformer(mObjectsTracked);
    std::vector<SmObjectSpan> spans;
    for (bool more = true; more && mQueue->IsOpen();) {
        if (const auto hit = query.GetData()) {
            transformer->Transform(*hit, spans);
        } else {
            TakeUnfinished(member);  // The query has ended by itself and needs no Stop.
            transformer->Finish(spans);
            more = false;
        }
        for (std::size_t i = 0; i < spans.size() && mQueue->IsOpen(); ++i)
            mGroup.EnqueueData(member, std::move(spans[i]));
        spans.clear();
    }
}

void CmRunningSearch::End() noexcept {
    mQueue->Cancel();
    StopUnfinishedQueries();
}

void CmRunningSearch::Fail(const std::string& description) {
    mQueue->PushLast(std::make_unique<CmQueryError>(description));
    StopUnfinishedQueries();
}

void CmRunningSearch::Close() {
    CmQueries unfinished;
    const CmScopedMutexLock lock(mMutex);
    mQueue->Push(nullptr);
    unfinished.swap(mUnfinished);
}

void CmRunningSearch::AwaitIdle() {
    const CmScopedMutexLock lock(mMutex);
    while (mBusyThreads > 0) mIdle.Wait(mMutex);
}

void CmRunningSearch::StopUnfinishedQueries() noexcept {
    CmQueries unfinished;
    {
        const CmScopedMutexLock lock(mMutex);
        unfinished.swap(mUnfinished);
        ++mBusyThreads;
    }
    for (const auto& query : unfinished) StopQuietly(query);
    LeaveBusy();
}

std::shared_ptr<CmSearchEngineQuery> CmRunningSearch::TakeUnfinished(std::size_t member) {
    const CmScopedMutexLock lock(mMutex);
    return mUnfinished.empty() ? nullptr : std::move(mUnfinished[member]);
}

void CmRunningSearch::LeaveBusy() {
    const CmScopedMutexLock lock(mMutex);
    if (--mBusyThreads == 0) mIdle.Broadcast();
}

}  // namespace NmToolkit
