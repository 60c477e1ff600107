/*
 * Buffers events between the posting threads and the client's threads. The queue calls OnEvent,
 * which filters, stores and signals; TryPopEvent and WaitForEvent take events out again, and
 * OnRemoved ends the waiting. The state is shared under mMutex, which is released before any call
 * to the queue, because the queue takes its own lock first.
 */
#include "Database/Events/EventHandler.h"

#include <utility>

#include "Primitives/Thread/Deadline.h"

namespace NmDatabase {

namespace {

using NmThread::CmScopedMutexLock;

CmDatabaseEvent MakeTerminateEvent() {
    return {SmEventId::TerminateEventQueue, SmSeverity::Info, "Terminate event queue!"};
}

}  // namespace

void CmEventHandler::StartListening(std::uint32_t capacity, std::set<std::int32_t> filter) {
    {
        const CmScopedMutexLock lock(mMutex);
        // Set before registering, because the queue replays existing problems through OnEvent at
        // once, and a capacity of 0 would drop them.
        mFilter = std::move(filter);
        mCapacity = capacity;
    }
    mQueue.AddListenerForNewEvents(this, SmListenerOwnership::Owned);
}

bool CmEventHandler::TryPopEvent(CmDatabaseEvent& event) {
    const CmScopedMutexLock lock(mMutex);
    return PopEvent(event);
}

void CmEventHandler::WaitForEvent(CmDatabaseEvent& event, std::uint32_t timeoutMilliseconds) {
    if (IsTerminated()) {
        // Undoes a repeated StartListening. Silent suffices, since the handler is already
        // terminated.
        mQueue.RemoveListener(this, SmListenerRemoval::Silent);
        event = MakeTerminateEvent();
        return;
    }
    const CmScopedMutexLock lock(mMutex);
    if (PopEvent(event)) return;
    if (timeoutMilliseconds == 0) {
        event = {SmEventId::NoEventPending, SmSeverity::Info, ""};
        return;
    }
    const auto timeout = NmTimeStamp::CmTimeSpan::FromMilliseconds(timeoutMilliseconds);
    while (!mTerminated) {
        const bool signalled = mChanged.WaitUntil(mMutex, NmThread::CmDeadline::After(timeout));
        // Tried before looking at the timeout or at mTerminated, so an event that arrived at the
        // last moment is still returned.
        if (PopEvent(event)) return;
        if (!signalled) {
            event = {SmEventId::WaitTimedOut, SmSeverity::Info, "Timeout waiting for event!"};
            return;
        }
    }
    event = MakeTerminateEvent();
}

void CmEventHandler::OnEvent(const CmDatabaseEvent& event) {
    const CmScopedMutexLock lock(mMutex);
    if (!Accepts(event)) return;
    mPending.push_back(event);
    // With capacity 2 and A, B pending, C pushes out A. With capacity 0 the new event itself goes,
    // and nobody is woken.
    if (mPending.size() > mCapacity) mPending.pop_front();
    if (!mPending.empty()) mChanged.Signal();
}

void CmEventHandler::OnRemoved() {
    const CmScopedMutexLock lock(mMutex);
    mTerminated = true;
    // Every waiter has to return now, whereas one new event serves only one.
    mChanged.Broadcast();
}

bool CmEventHandler::Accepts(const CmDatabaseEvent& event) const {
    if (mFilter.empty()) return event.GetSeverity() != SmSeverity::Internal;
    const auto id = static_cast<std::uint32_t>(event.GetId());
    // Rounds down to the start of the group: if the group size were 1000, 7001 would give 7000.
    const std::uint32_t group = id / EventGroupSize * EventGroupSize;
    return mFilter.contains(static_cast<std::int32_t>(id)) || mFilter.contains(static_cast<std::int32_t>(group)) ||
           event.GetId() == SmEventId::TerminateEventQueue;
}

bool CmEventHandler::PopEvent(CmDatabaseEvent& event) {
    if (mPending.empty()) return false;
    event = std::move(mPending.front());
    mPending.pop_front();
    return true;
}

bool CmEventHandler::IsTerminated() {
    const CmScopedMutexLock lock(mMutex);
    return mTerminated;
}

}  // namespace NmDatabase
