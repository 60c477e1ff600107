// Lets one thread give up a connection attempt of another.
//
// A cancellation stays pending until a connect sees it, and ends that one connect: it returns no connection, or throws
// when the cancelling thread asked for that. Reads, writes and waits of a connection do not watch it.
//
// Threads: any. Failures: only the CmSocketError that a cancelling thread asked for.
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

    // While a cancellation is pending, further ones change nothing.
    void Cancel(bool throwOnCancel);
    // Set while a cancellation is pending. Always the same object.
    NmThread::CmCondition& GetCancelEvent() { return mEvent; }
    // Takes a pending cancellation: throws code 0 when that was asked for, else answers true. False when none is
    // pending.
    bool HandleCancelSignal();

private:
    NmThread::CmCriticalSection mSection;
    bool mCancelled NM_GUARDED_BY(mSection) = false;
    bool mThrowOnCancel NM_GUARDED_BY(mSection) = true;
    NmThread::CmCondition mEvent{false, false};
};

class CmSocketCancelObject : public CmSocketCancelObjectOS {};

}  // namespace NmSocket
