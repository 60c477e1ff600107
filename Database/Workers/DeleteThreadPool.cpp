/*
 * Turns deletion requests into tasks for the pool of their bank, and keeps the names of those that
 * wait or run. A task enters its name when constructed and removes it when destroyed, so the set
 * follows the task's life however it ends. AddDeleteTask creates the task with the lock held,
 * which the task's constructor takes again, so mLock must let one thread enter twice.
 */
#include "Database/Workers/DeleteThreadPool.h"

#include <memory>

namespace NmDatabase {

using CmLock = NmThread::CmScopedCriticalSectionLock;

class CmDeleteThreadPool::CmDeleteTask final : public NmThread::ImThreadPoolTask {
public:
    CmDeleteTask(CmDeleteThreadPool& pool, ImDatabase& database, const SmArchiveTableDeletion& request)
        : mOwner(pool), mDatabase(database), mRequest(request) {
        const CmLock lock(mOwner.mLock);
        mName = mOwner.mQueuedNames.insert(request.name);
    }
    ~CmDeleteTask() override {
        const CmLock lock(mOwner.mLock);
        mOwner.mQueuedNames.erase(mName);
    }
    void Execute() override {
        RunAndLogFailure(mOwner.mLogger, "Delete task", [this] { mDatabase.DeleteArchiveTable(mRequest); });
    }

private:
    CmDeleteThreadPool& mOwner;
    ImDatabase& mDatabase;
    const SmArchiveTableDeletion mRequest;
    CmQueuedNames::iterator mName;
};

void CmDeleteThreadPool::Start(ImDatabase& database, std::size_t threads) {
    const CmLock lock(mLock);
    mPools.Start(threads);
    mDatabase = &database;
}

void CmDeleteThreadPool::Stop() {
    {
        const CmLock lock(mLock);
        mDatabase = nullptr;
    }
    // The lock must be free here: running tasks take it in their destructors, and this call waits
    // for them.
    mPools.Stop();
}

void CmDeleteThreadPool::AddDeleteTask(const SmArchiveTableDeletion& request) {
    const CmLock lock(mLock);
    if (mDatabase == nullptr || mQueuedNames.contains(request.name)) return;
    auto task = std::make_unique<CmDeleteTask>(*this, *mDatabase, request);
    mPools.Get(request.bank).Assign(task.get(), /*deleteWhenDone=*/true);
    // Given up only after Assign has succeeded. If Assign throws, the pointer destroys the task,
    // which frees the name.
    task.release();
}

bool CmDeleteThreadPool::IsQueued(const std::string& name) const {
    const CmLock lock(mLock);
    return mQueuedNames.contains(name);
}

}  // namespace NmDatabase
