// The server's event sink. It hands each posted event at once to every registered listener.
//
// Thread-safe. Listeners run on the posting thread under the queue's lock, so they see events one at a time and all in
// the same order. They may call back into the queue. The queue's lock is always taken before a listener's own lock.
// Once a function that removes a listener has returned, the listener is not called again and may be destroyed.
//
// An NmError::CmError thrown by a listener does not stop the delivery. Any other exception reaches the poster.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "Database/Events/EventSink.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// Says whether RemoveOwnedListeners removes the listener. The queue never deletes a listener.
enum class SmListenerOwnership { NotOwned, Owned };
// Says whether the listener's OnRemoved is called.
enum class SmListenerRemoval { Silent, Notify };

class CmEventQueue : public ImEventSink {
public:
    // The logger must outlive the queue. The queue keeps the last `historyLimit` events for listeners that come later.
    CmEventQueue(ILogger& logger, std::uint64_t historyLimit) : mLogger(logger), mHistoryLimit(historyLimit) {}

    void PostEvent(const CmDatabaseEvent& event) override;
    CmLastingProblems& GetProblems() override { return mProblems; }
    void LogInfo(const std::string& text) override { mLogger.LogInfo(text); }
    void LogError(const std::string& text) override { mLogger.LogError(text); }
    void LogFatal(const std::string& text) override { mLogger.LogFatal(text); }

    // Both throw NmError::CmIntegrityError for a listener that is null or already registered. The first one replays the
    // history to the listener, oldest event first, and the second one the problems that exist.
    void AddListenerForAllEvents(ImEventListener* listener, SmListenerOwnership ownership);
    void AddListenerForNewEvents(ImEventListener* listener, SmListenerOwnership ownership);
    bool IsListenerRegistered(const ImEventListener* listener) const;

    // Does nothing if the listener is not registered.
    void RemoveListener(ImEventListener* listener, SmListenerRemoval removal);
    // Notifies each listener that it removes.
    void RemoveOwnedListeners();
    // Notifies nobody.
    void RemoveAllListeners();

    void ClearEventHistory();

private:
    struct SmEntry {
        ImEventListener* listener;
        SmListenerOwnership ownership;
    };

    void CheckNewListener(const ImEventListener* listener, const std::string& location) const;

    ILogger& mLogger;
    const std::uint64_t mHistoryLimit;
    CmLastingProblems mProblems;
    mutable NmThread::CmCriticalSection mLock{"Database::EventQueue"};
    std::deque<CmDatabaseEvent> mHistory NM_GUARDED_BY(mLock);  // Oldest first.
    std::vector<SmEntry> mListeners NM_GUARDED_BY(mLock);
    std::uint64_t mRemovals NM_GUARDED_BY(mLock) = 0;  // Lets PostEvent notice removals during a delivery.
};

}  // namespace NmDatabase
