#include "Toolkits/MetadataSearch/Results/DataQueue.h"

#include <utility>

namespace NmToolkit {

using NmThread::CmDeadline;
using NmThread::CmScopedMutexLock;

void CmDataQueue::Push(std::unique_ptr<ImData> item) {
    {
        const CmScopedMutexLock lock(mMutex);
        if (!mOpen) return;
        mItems.push_back(std::move(item));
        if (!mItems.back()) {
            mOpen = false;
            mRoom.Broadcast();
        }
    }
    mReady.Set();
}

void CmDataQueue::PushLast(std::unique_ptr<ImData> item) {
    const CmScopedMutexLock lock(mMutex);
    if (item) Push(std::move(item));
    Push(nullptr);
}

bool CmDataQueue::WaitForRoom(const std::function<bool()>& giveUp) {
    const CmScopedMutexLock lock(mMutex);
    while (mOpen && mItems.size() >= mCapacity) {
        if (giveUp && giveUp()) return false;
        mRoom.Wait(mMutex);
    }
    return true;
}

void CmDataQueue::WakeProducers() {
    const CmScopedMutexLock lock(mMutex);
    mRoom.Broadcast();
}

template <class Remove>
CmDataQueue::SmOutcome CmDataQueue::AwaitItems(const CmDeadline& deadline, Remove remove) {
    for (;;) {
        {
            const CmScopedMutexLock lock(mMutex);
            if (mCancelled) return SmOutcome::Cancelled;
            if (!mItems.empty()) {
                remove(mItems);
                if (mItems.size() >= mCapacity) return SmOutcome::Taken;
                break;
            }
            mReady.Reset();
        }
        if (deadline.IsOver() || !mReady.WaitUntil(deadline)) return SmOutcome::TimedOut;
    }
    mRoom.Broadcast();  // Outside the lock, which the producers need next.
    return SmOutcome::Taken;
}

CmDataQueue::SmOutcome CmDataQueue::Take(std::unique_ptr<ImData>& item, const CmDeadline& deadline) {
    return AwaitItems(deadline, [&item](Items& queued) {
        item = std::move(queued.front());
        queued.pop_front();
    });
}

CmDataQueue::SmOutcome CmDataQueue::TakeAll(Items& items, const CmDeadline& deadline) {
    return AwaitItems(deadline, [&items](Items& queued) { items.swap(queued); });
}

void CmDataQueue::Cancel() {
    const CmScopedMutexLock lock(mMutex);
    mOpen = false;
    mCancelled = true;
    mRoom.Broadcast();
    mReady.Set();
}

}  // namespace NmToolkit
