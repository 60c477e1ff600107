/*
 * Keeps the waiting query tasks in its own list and gives the thread pool only anonymous turns,
 * each of which runs whatever task is then first. Ended searches can thus be removed before their
 * turn comes.
 */
#include "Toolkits/MetadataSearch/Collection/QueryScheduler.h"

#include <utility>

#include "Toolkits/MetadataSearch/Collection/RunningSearch.h"

namespace NmToolkit {

using NmThread::CmScopedCriticalSectionLock;

void CmQueryScheduler::Assign(const std::shared_ptr<CmRunningSearch>& search) {
    const CmScopedCriticalSectionLock lock(mSection);
    std::erase_if(mWaitingTasks, [](const SmQueryTask& task) { return task.search->IsOver(); });
    for (std::size_t member = 0; member < search->GetQueryCount(); ++member) mWaitingTasks.push_back({search, member});
    // Turns outlive removed tasks: if 4 are queued and 2 tasks remain, none is added, and the
    // surplus turns find the list empty.
    for (; mQueuedTurns < mWaitingTasks.size(); ++mQueuedTurns) mThreadPool.Assign(&mTurn, /*deleteWhenDone=*/false);
}

void CmQueryScheduler::RunFirstTask() {
    SmQueryTask task;
    {
        const CmScopedCriticalSectionLock lock(mSection);
        --mQueuedTurns;
        if (mWaitingTasks.empty()) return;
        task = std::move(mWaitingTasks.front());
        mWaitingTasks.pop_front();
    }
    task.search->RunTask(task.member);
}

}  // namespace NmToolkit
