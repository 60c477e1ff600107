/*
 * Hands pushed responses to the waiting thread. Closing and Break both wake it through
 * mQueue.Break(), and two flags under mLock tell it which of them happened.
 */
#include "Toolkits/MobileServer/LiveMediaResponseHandler.h"

#include <utility>

namespace NmToolkit {

void CmLiveMediaResponseHandler::HandleResponse(Response response) {
    // Fetched first, because the next line moves the response away.
    const CmSharedByteBuffer packet = response->GetMediaData();
    mQueue.Push(std::move(response), packet);
}

void CmLiveMediaResponseHandler::HandleChannelClosed(std::exception_ptr cause) {
    const Lock lock(mLock);
    mIsClosed = true;
    mCloseCause = std::move(cause);
    mQueue.Break();
}

CmLiveMediaResponseHandler::SmWait CmLiveMediaResponseHandler::WaitForResponse(Response& response,
                                                                               const NmThread::CmDeadline& deadline) {
    // Checked before the queue, so that a closed channel delivers nothing more.
    if (!IsClosed() && mQueue.WaitForItem(response, deadline.GetRemaining())) return SmWait::Received;
    if (IsClosed()) return SmWait::Closed;
    return TakeBreak() ? SmWait::Broken : SmWait::TimedOut;
}

std::exception_ptr CmLiveMediaResponseHandler::GetCloseCause() {
    const Lock lock(mLock);
    return mCloseCause;
}

void CmLiveMediaResponseHandler::Break() {
    const Lock lock(mLock);
    mIsBreakPending = true;
    mQueue.Break();
}

bool CmLiveMediaResponseHandler::TakeBreak() {
    const Lock lock(mLock);
    // Cleared only for a pending break, so a wake-up that came from closing alone stays in the
    // queue.
    if (mIsBreakPending) mQueue.ClearBreak();
    return std::exchange(mIsBreakPending, false);
}

bool CmLiveMediaResponseHandler::IsClosed() {
    const Lock lock(mLock);
    return mIsClosed;
}

}  // namespace NmToolkit
