/*
 * Splits the writing between the caller that queues a request and the write thread, which takes
 * its texts from WaitForText. The lock covers the shared state but not the thread's blocking
 * write. mIsWriting marks that write instead, so that a caller does not put its bytes into the
 * middle of it.
 */
#include "Toolkits/ImageServerConnection/CameraWriteThread.h"

#include <utility>

namespace NmImageServer {

using NmThread::CmScopedCriticalSectionLock;

bool CmCameraWriteThread::QueueRequest(const CmRequest& request) {
    const CmScopedCriticalSectionLock lock(mLock);
    const bool isIdle = !mIsWriting && !mHoldingId && mUnwritten.empty() && mQueue.IsEmpty();
    if (!isIdle || mSocket.IsSSLEstablished()) {
        if (!mQueue.EnqueueUnique(request)) return false;
        mWake.Set();
        return true;
    }
    const std::size_t written = WriteWithoutWaiting(request.text);
    if (request.hold == SmHold::UntilAnswered) mHoldingId = request.id;
    // If 300 of 1000 bytes fit, the other 700 become mUnwritten, which the thread writes before
    // anything queued.
    if (written == request.text.size()) return true;
    mUnwritten = request.text.substr(written);
    mWake.Set();
    return true;
}

std::size_t CmCameraWriteThread::WriteWithoutWaiting(const std::string& text) {
    try {
        return mSocket.Write(text.data(), text.size(), NmCommon::ImStreamTypes::NonBlocking);
    } catch (const NmSocket::CmSocketError&) {
        return 0;  // The thread will meet the same error and report it.
    }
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

bool CmCameraWriteThread::WaitForText(std::string& text) {
    // The wait runs after a pass has released the lock, so other threads can change the state
    // meanwhile.
    for (;; mWake.Wait()) {
        const CmScopedCriticalSectionLock lock(mLock);
        mIsWriting = false;
        if (mIsStopped) return false;
        if (!mUnwritten.empty()) {
            text = std::exchange(mUnwritten, {});
        } else {
            CmRequest request;
            // A hold stops only the queue. The rest of the holding request itself is taken above,
            // or its answer could never come.
            if (mHoldingId || !mQueue.Dequeue(request)) continue;
            if (request.hold == SmHold::UntilAnswered) mHoldingId = request.id;
            text = std::move(request.text);
        }
        mIsWriting = true;
        return true;
    }
}

void CmCameraWriteThread::Work() {
    for (std::string text; WaitForText(text);)
        mSocket.Write(text.data(), text.size(), NmCommon::ImStreamTypes::Blocking);
}

}  // namespace NmImageServer
