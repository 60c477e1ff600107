// Keeps the events that one client asked for until the client fetches them.
//
// A handler is idle, then listening, then terminated. It is terminated when it is removed from its queue with
// notification, and it stays terminated even if StartListening is called again.
//
// Thread-safe. The handler never calls the queue while it holds its own mutex. Its owner must remove it from the queue
// before destroying it.
#pragma once

#include <cstdint>
#include <deque>
#include <set>

#include "Database/Events/EventQueue.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Mutex.h"

namespace NmDatabase {

class CmEventHandler : public ImEventListener {
public:
    explicit CmEventHandler(CmEventQueue& queue) : mQueue(queue) {}

    // Keeps at most `capacity` events, dropping the oldest. The filter holds event ids and multiples of EventGroupSize,
    // which select a whole group. An empty filter accepts everything but internal events. Throws
    // NmError::CmIntegrityError if the handler is already listening.
    void StartListening(std::uint32_t capacity, std::set<std::int32_t> filter = {});
    bool IsListening() const { return mQueue.IsListenerRegistered(this); }
    void StopListening() { mQueue.RemoveListener(this, SmListenerRemoval::Notify); }

    // Takes the oldest pending event. Returns false if there is none.
    [[nodiscard]] bool TryPopEvent(CmDatabaseEvent& event);
    // Takes the oldest pending event, waiting for one if necessary. Otherwise `event` becomes TerminateEventQueue if
    // the handler is terminated, NoEventPending if the timeout is 0, or WaitTimedOut.
    void WaitForEvent(CmDatabaseEvent& event, std::uint32_t timeoutMilliseconds);

    void OnEvent(const CmDatabaseEvent& event) override;
    void OnRemoved() override;

private:
    bool Accepts(const CmDatabaseEvent& event) const NM_REQUIRES(mMutex);
    bool PopEvent(CmDatabaseEvent& event) NM_REQUIRES(mMutex);
    bool IsTerminated() NM_EXCLUDES(mMutex);

    CmEventQueue& mQueue;
    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mChanged;
    bool mTerminated NM_GUARDED_BY(mMutex) = false;
    std::set<std::int32_t> mFilter NM_GUARDED_BY(mMutex);
    std::uint32_t mCapacity NM_GUARDED_BY(mMutex) = 0;
    std::deque<CmDatabaseEvent> mPending NM_GUARDED_BY(mMutex);
};

}  // namespace NmDatabase
