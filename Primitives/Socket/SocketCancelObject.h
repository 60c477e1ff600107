// Lets one thread cancel another thread's connection attempt.
//
// A cancellation stays pending until a connect sees it, and ends only that connect. The connect then returns null, or
// throws if the cancelling thread asked for that. Reads, writes and waits on a connection are not affected.
//
// Thread-safe. The only failure is the CmSocketError that the cancelling thread asked for.
#pragma once

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"

namespace NmSocket {

class CmSocketCancelObjectOS {
public:
    CmSocketCancelObjectOS() = default;
    virtual ~CmSocketCancelObjectOS() = default;
    CmSocketCancelObjectOS(const CmSocketCancelObjectOS&) = delete;
    CmSocketCancelObjectOS& operator=(const CmSocketCancelObjectOS&) = delete;

    // Has no effect if a cancellation is already pending.
    void Cancel(bool throwOnCancel);
    // Returns an event that is set while a cancellation is pending. It is always the same object.
    NmThread::CmCondition& GetCancelEvent() { return mEvent; }
    // Consumes a pending cancellation and returns true, or throws CmSocketError (Cancelled) if that was requested.
    // Returns false if none is pending.
    bool HandleCancelSignal();

private:
    NmThread::CmCriticalSection mSection;
    bool mCancelled NM_GUARDED_BY(mSection) = false;
    bool mThrowOnCancel NM_GUARDED_BY(mSection) = true;
    NmThread::CmCondition mEvent{false, false};
};

class CmSocketCancelObject : public CmSocketCancelObjectOS {};

}  // namespace NmSocket
