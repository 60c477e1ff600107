/*
 * Keeps the pending flag and the event in step under one lock, so that a single connect consumes
 * each cancellation.
 */
#include "Primitives/Socket/SocketCancelObject.h"

#include "Primitives/Socket/Socket.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmSocket {

void CmSocketCancelObjectOS::Cancel(bool throwOnCancel) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (mCancelled) return;
    mThrowOnCancel = throwOnCancel;
    mCancelled = true;
    mEvent.Set();
}

bool CmSocketCancelObjectOS::HandleCancelSignal() {
    const CmScopedCriticalSectionLock lock(mSection);
    if (!mCancelled) return false;
    // Cleared before the throw, so the signal is also consumed when it ends in an exception.
    mCancelled = false;
    mEvent.Reset();
    if (mThrowOnCancel) NM_THROW(CmSocketError, "Operation has been canceled!", CmSocketError::Cancelled);
    return true;
}

}  // namespace NmSocket
