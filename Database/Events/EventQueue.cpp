/*
 * Delivers events while holding a critical section that the same thread may enter again, which
 * lets listeners call back and these functions call each other. PostEvent traces, records and then
 * delivers. A joining listener first receives the history or the lasting problems and is then
 * entered in the list, all under one lock, so no other thread's event falls in between.
 */
#include "Database/Events/EventQueue.h"

#include <algorithm>

#include "Database/Events/DatabaseTrace.h"

namespace NmDatabase {

using NmThread::CmScopedCriticalSectionLock;

void CmEventQueue::PostEvent(const CmDatabaseEvent& event) {
    // Done before locking, so with several posting threads the trace may show a different order
    // than the listeners see.
    TraceDatabaseEvent(this, event);
    const CmScopedCriticalSectionLock lock(mLock);
    mProblems.Note(event);
    if (mHistoryLimit > 0) {
        // Stored before delivery, so a listener that joins for all events meanwhile gets this one
        // from the replay, and only once, as it is not in the copy below.
        mHistory.push_back(event);
        if (mHistory.size() > mHistoryLimit) mHistory.pop_front();
    }
    // A listener may add or remove listeners, so iterate over a copy and skip those that were removed meanwhile.
    const std::uint64_t removalsBefore = mRemovals;
    const std::vector<SmEntry> listeners = mListeners;
    for (const SmEntry& entry : listeners) {
        // The counter saves searching the list as long as nothing was removed.
        if (mRemovals != removalsBefore && !IsListenerRegistered(entry.listener)) continue;
        try {
            entry.listener->OnEvent(event);
        } catch (const std::exception&) {
            // One listener's failure must not keep the event from the others.
        }
    }
}

void CmEventQueue::CheckNewListener(const ImEventListener* listener, const std::string& location) const {
    constexpr auto code = NmError::CmIntegrityErrorCode::OutOfRange;
    if (listener == nullptr) throw NmError::CmIntegrityError(location, "Attempt to register null listener", code);
    if (IsListenerRegistered(listener))
        throw NmError::CmIntegrityError(location, "Attempt to register listener multiple times", code);
}

void CmEventQueue::AddListenerForAllEvents(ImEventListener* listener, SmListenerOwnership ownership) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckNewListener(listener, NM_LOCATION);
    const std::deque<CmDatabaseEvent> history = mHistory;  // The listener may post events while it is replayed.
    for (const CmDatabaseEvent& event : history) listener->OnEvent(event);
    mListeners.push_back({listener, ownership});
}

void CmEventQueue::AddListenerForNewEvents(ImEventListener* listener, SmListenerOwnership ownership) {
    const CmScopedCriticalSectionLock lock(mLock);
    CheckNewListener(listener, NM_LOCATION);
    for (const CmDatabaseEvent& event : mProblems.GetAll()) listener->OnEvent(event);
    mListeners.push_back({listener, ownership});
}

bool CmEventQueue::IsListenerRegistered(const ImEventListener* listener) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::any_of(mListeners.begin(), mListeners.end(),
                       [&](const SmEntry& entry) { return entry.listener == listener; });
}

void CmEventQueue::RemoveListener(ImEventListener* listener, SmListenerRemoval removal) {
    const CmScopedCriticalSectionLock lock(mLock);
    // Returning here keeps OnRemoved from being called for a listener that is not registered.
    if (std::erase_if(mListeners, [&](const SmEntry& entry) { return entry.listener == listener; }) == 0) return;
    ++mRemovals;
    if (removal == SmListenerRemoval::Notify) listener->OnRemoved();
}

void CmEventQueue::RemoveOwnedListeners() {
    const CmScopedCriticalSectionLock lock(mLock);
    // OnRemoved may change mListeners, which would invalidate the iterators. RemoveListener
    // ignores entries that are already gone.
    const std::vector<SmEntry> listeners = mListeners;
    for (const SmEntry& entry : listeners)
        if (entry.ownership == SmListenerOwnership::Owned) RemoveListener(entry.listener, SmListenerRemoval::Notify);
}

void CmEventQueue::RemoveAllListeners() {
    const CmScopedCriticalSectionLock lock(mLock);
    mListeners.clear();
    // Without this, a delivery in progress would go on calling the cleared listeners from its
    // copy.
    ++mRemovals;
}

void CmEventQueue::ClearEventHistory() {
    const CmScopedCriticalSectionLock lock(mLock);
    // The lasting problems stay and are still replayed by AddListenerForNewEvents.
    mHistory.clear();
}

}  // namespace NmDatabase
