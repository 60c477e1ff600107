#include "Toolkits/ImageServerConnection/CameraWriteThread.h"

namespace NmImageServer {

using NmThread::CmScopedCriticalSectionLock;

bool CmCameraWriteThread::QueueRequest(const CmRequest& request) {
    if (!mQueue.EnqueueUnique(request)) return false;
    mWake.Set();
    return true;
}

void CmCameraWriteThread::ResponseReceived(std::uint32_t requestId) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mHoldingId != requestId) return;
    mHoldingId.reset();
    if (!mQueue.IsEmpty()) mWake.Set();
}

void CmCameraWriteThread::Stop() {
    const CmScopedCriticalSectionLock lock(mLock);
    mIsStopped = true;
    mWake.Set();
}

bool CmCameraWriteThread::WaitForRequest(CmRequest& request) {
    for (;; mWake.Wait()) {
        const CmScopedCriticalSectionLock lock(mLock);
        if (mIsStopped) return false;
        if (mHoldingId || !mQueue.Dequeue(request)) continue;
        if (request.hold == SmHold::UntilAnswered) mHoldingId = request.id;
        return true;
    }
}

void CmCameraWriteThread::Work() {
    for (CmRequest request; WaitForRequest(request);)
        mSocket.Write(request.text.data(), request.text.size(), NmCommon::ImStreamTypes::Blocking);
}

}  // namespace NmImageServer
