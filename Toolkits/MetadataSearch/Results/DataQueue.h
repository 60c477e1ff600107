// Passes data objects from any number of producers to one consumer: the results of a search, or the items to index.
//
// Push never blocks, and producers apply back-pressure by calling WaitForRoom separately. A producer can therefore push
// under its own lock, which fixes the order of the items, and wait outside it. The consumer can push too, without
// waiting for itself.
//
// A null item is the end mark. It closes the queue: later items are dropped and WaitForRoom no longer waits, but the
// consumer still receives what was queued. Cancel closes the queue and also ends the consumer's side.
//
// Thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <Ostrakit/Data.h>

#include <atomic>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>

#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/Mutex.h"

namespace NmToolkit {

class CmDataQueue {
public:
    using Items = std::deque<std::unique_ptr<ImData>>;
    enum class SmOutcome { Taken, TimedOut, Cancelled };

    explicit CmDataQueue(std::size_t capacity) : mCapacity(capacity) {}

    void Push(std::unique_ptr<ImData> item);
    // Pushes the item, unless it is null, and the end mark in one step.
    void PushLast(std::unique_ptr<ImData> item);
    // Waits while the queue is open and full. Returns false if giveUp returned true instead. That function runs under
    // the queue's lock; call WakeProducers when its result may have changed.
    bool WaitForRoom(const std::function<bool()>& giveUp = {});
    void WakeProducers();

    SmOutcome Take(std::unique_ptr<ImData>& item, const NmThread::CmDeadline& deadline);
    // Takes everything that is queued, which is at least one item. The list must be empty.
    SmOutcome TakeAll(Items& items, const NmThread::CmDeadline& deadline);
    // For a consumer that also waits for a socket. The event is set whenever Take would not wait, and sometimes longer.
    NmThread::CmCondition& GetReadyEvent() { return mReady; }

    void Cancel();
    bool IsOpen() const { return mOpen; }

private:
    template <class Remove>
    SmOutcome AwaitItems(const NmThread::CmDeadline& deadline, Remove remove);

    const std::size_t mCapacity;
    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mRoom;
    NmThread::CmCondition mReady{/*initiallySet=*/false, /*autoReset=*/false};  // Reset only under the lock.
    std::atomic<bool> mOpen{true};                                              // Written under the lock.
    bool mCancelled NM_GUARDED_BY(mMutex) = false;
    Items mItems NM_GUARDED_BY(mMutex);
};

}  // namespace NmToolkit
