#include "Database/Workers/ArchiveThreadPool.h"

#include <memory>
#include <tuple>

namespace NmDatabase {
namespace {

using CmLock = NmThread::CmScopedCriticalSectionLock;

constexpr double Complete = 100;
constexpr char WorkerName[] = "Archive task";

}  // namespace

class CmArchiveThreadPool::CmArchiveTask final : public NmThread::ImThreadPoolTask, private ImArchiveProgressCallback {
public:
    // Registers the task. Everything that can throw comes before the first change of the pool.
    CmArchiveTask(CmArchiveThreadPool& pool, ImDatabase& database, const SmArchiveRequest& request)
        : mOwner(pool), mDatabase(database), mRequest(request) {
        CmQueuedNames name{request.name};
        std::list<const CmArchiveTask*> entry{this};
        const CmLock lock(mOwner.mLock);
        std::tie(mPair, mFirstOfPair) = mOwner.mPairs.try_emplace({request.link.source, request.link.destination});
        mName = mOwner.mQueuedNames.insert(name.extract(name.begin()));
        mEntry = entry.begin();
        mPair->second.unfinished.splice(mPair->second.unfinished.end(), entry);
        ++mPair->second.count;
    }
    ~CmArchiveTask() override {
        if (Unregister()) Report(&ImDatabase::OnArchivingCompleted);
    }

    void ReportIfFirstOfPair() {
        if (mFirstOfPair) Report(&ImDatabase::OnArchivingBegun);
    }
    double GetProgress() const { return mProgress; }
    void Execute() override {
        if (mOwner.mCancelled) return;  // The pool is stopping, and has not discarded this task yet.
        RunAndLogFailure(mOwner.mLogger, WorkerName, [this] { mDatabase.ArchiveTable(*this, mRequest); });
    }

private:
    void OnBegin() override { mProgress = 0; }
    bool OnProgress(double percent) override {
        if (mOwner.mCancelled) return false;
        mProgress = percent;
        return true;
    }
    void OnEnd() override { mProgress = Complete; }

    // Returns whether this was the last task of its pair.
    bool Unregister() {
        const CmLock lock(mOwner.mLock);
        mOwner.mQueuedNames.erase(mName);
        mPair->second.unfinished.erase(mEntry);
        if (!mPair->second.unfinished.empty()) return false;
        mOwner.mPairs.erase(mPair);
        return true;
    }
    void Report(decltype(&ImDatabase::OnArchivingBegun) event) {
        RunAndLogFailure(mOwner.mLogger, WorkerName,
                         [&] { (mDatabase.*event)(mRequest.link.source, mRequest.link.destination); });
    }

    CmArchiveThreadPool& mOwner;
    ImDatabase& mDatabase;
    const SmArchiveRequest mRequest;
    std::atomic<double> mProgress{0};
    bool mFirstOfPair = false;
    // The task's entries in the pool's containers, which Unregister removes.
    CmQueuedNames::iterator mName;
    std::map<CmBankPair, SmBankPairTasks>::iterator mPair;
    std::list<const CmArchiveTask*>::iterator mEntry;
};

void CmArchiveThreadPool::Start(ImDatabase& database, std::size_t threads) {
    const CmLock lock(mLock);
    mCancelled = false;
    mPools.Start(threads);
    mDatabase = &database;
}

void CmArchiveThreadPool::Stop() {
    {
        const CmLock lock(mLock);
        mDatabase = nullptr;
    }
    mCancelled = true;
    mPools.Stop();
}

bool CmArchiveThreadPool::AddTask(const SmArchiveRequest& request) {
    std::unique_ptr<CmArchiveTask> task;  // Declared here so that a refused task is destroyed without the lock.
    {
        const CmLock lock(mLock);
        if (mDatabase == nullptr || mQueuedNames.contains(request.archiveSource)) return false;
        task = std::make_unique<CmArchiveTask>(*this, *mDatabase, request);
    }
    // The pair cannot complete before this report, because the task is not running yet.
    task->ReportIfFirstOfPair();
    const CmLock lock(mLock);
    if (mDatabase == nullptr) return false;
    mPools.Get({request.link.source, request.link.destination}).Assign(task.get(), /*deleteWhenDone=*/true);
    task.release();
    return true;
}

bool CmArchiveThreadPool::IsQueued(const std::string& name) const {
    const CmLock lock(mLock);
    return mQueuedNames.contains(name);
}

void CmArchiveThreadPool::GetArchiveProgress(const std::string& poolName, CmArchiveProgressMap& progress) const {
    const CmLock lock(mLock);
    for (const auto& [pair, tasks] : mPairs) {
        double sum = static_cast<double>(tasks.count - tasks.unfinished.size()) * Complete;
        for (const CmArchiveTask* task : tasks.unfinished) sum += task->GetProgress();
        progress[pair][poolName] = {tasks.beginTime, sum / static_cast<double>(tasks.count)};
    }
}

}  // namespace NmDatabase
