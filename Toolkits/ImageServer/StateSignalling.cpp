/*
 * Runs a small state machine between a connection that reports events and a toolkit thread that
 * waits for them. A playback request selects Live, Stopping or Moving. A matching answer then
 * turns Stopping into Idle or Moving into Moved, while live data is queued without a change of
 * mode. Disconnected is final until StartConnect is called, so late events cannot revive a lost
 * connection.
 */
#include "Toolkits/ImageServer/StateSignalling.h"

#include <utility>

#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmToolkit {

using NmImageServer::SmPlaybackRequest;
using NmImageServer::SmResponseKind;
using Lock = NmThread::CmScopedMutexLock;
using SmWait = CmImageServerStateSignalling::SmWait;

void CmImageServerStateSignalling::SetMode(SmMode mode) {
    // Items of the old stream must not reach the next one, so the queue is emptied even when Live
    // follows Live.
    if (mMode == SmMode::Live) mLiveQueue.Clear();
    mMoveResponse.reset();
    mMode = mode;
}

bool CmImageServerStateSignalling::Awaits(SmMode mode, std::uint32_t requestId) const {
    return mMode == mode && mRequestId == requestId;
}

// --- The toolkit's side ---

void CmImageServerStateSignalling::Break() {
    const Lock lock(mMutex);
    // The two flags end differently: the request is consumed by one wait, while the broken-off
    // mark lasts until a live item is delivered or ForgetBreak is called.
    mIsBreakRequested = mIsBrokenOff = true;
    mChanged.Signal();
}

bool CmImageServerStateSignalling::TakeBreak() {
    const Lock lock(mMutex);
    return std::exchange(mIsBreakRequested, false);
}

void CmImageServerStateSignalling::ForgetBreak() {
    const Lock lock(mMutex);
    mIsBreakRequested = mIsBrokenOff = false;
}

template <class IsDone>
SmWait CmImageServerStateSignalling::WaitUntil(const Deadline& deadline, IsDone isDone) {
    // The state is tested before the first wait and once more after the deadline has passed, so an
    // answer that arrives just in time still counts as Done. A break takes precedence over a lost
    // connection, and both over a result.
    for (bool isOver = false;; isOver = !mChanged.WaitUntil(mMutex, deadline)) {
        if (std::exchange(mIsBreakRequested, false)) return SmWait::Broken;
        if (mMode == SmMode::Disconnected) return SmWait::Disconnected;
        if (isDone()) return SmWait::Done;
        if (isOver) return SmWait::TimedOut;
    }
}

void CmImageServerStateSignalling::StartConnect() {
    const Lock lock(mMutex);
    SetMode(SmMode::Connecting);
}

SmWait CmImageServerStateSignalling::WaitForConnect(const Deadline& deadline) {
    const Lock lock(mMutex);
    // Only Idle is to be expected here as success, since WaitUntil checks for Disconnected before
    // it calls this test.
    return WaitUntil(deadline, [&]() NM_REQUIRES(mMutex) { return mMode != SmMode::Connecting; });
}

SmWait CmImageServerStateSignalling::WaitForLiveData(const Deadline& deadline, std::unique_ptr<Response>& response) {
    const Lock lock(mMutex);
    // A pending break is let through even without a stream, so that WaitUntil consumes it and
    // returns Broken.
    if (mMode != SmMode::Live && !mIsBreakRequested) return SmWait::NotLive;
    const SmWait result =
        WaitUntil(deadline, [&]() NM_REQUIRES(mMutex) { return mLiveQueue.WaitForItem(response, {}); });
    if (result == SmWait::Done) mIsBrokenOff = false;
    return result;
}

SmWait CmImageServerStateSignalling::WaitForLiveStop(const Deadline& deadline) {
    const Lock lock(mMutex);
    if (mIsBrokenOff) return SmWait::Broken;
    const SmWait result = WaitUntil(deadline, [&]() NM_REQUIRES(mMutex) { return mMode != SmMode::Stopping; });
    // Gives up on the connection: an answer that comes later no longer matches, and later requests
    // are ignored.
    if (result == SmWait::TimedOut) SetMode(SmMode::Disconnected);
    return result;
}

void CmImageServerStateSignalling::EndLive() {
    const Lock lock(mMutex);
    if (mMode != SmMode::Disconnected) SetMode(SmMode::Idle);
}

SmWait CmImageServerStateSignalling::WaitForMoveResponse(const Deadline& deadline,
                                                         std::unique_ptr<MediaResponse>& response) {
    const Lock lock(mMutex);
    const SmWait result = WaitUntil(deadline, [&]() NM_REQUIRES(mMutex) { return mMode == SmMode::Moved; });
    // The response must be taken before the mode changes, because SetMode discards it.
    if (result == SmWait::Done) response = std::move(mMoveResponse);
    // This also runs after a timeout or a break, so a late answer to the move finds Idle and is
    // dropped.
    if (mMode != SmMode::Disconnected) SetMode(SmMode::Idle);
    return result;
}

// --- The connection's side ---

void CmImageServerStateSignalling::OnPlaybackRequest(SmPlaybackRequest kind, std::uint32_t requestId) {
    const Lock lock(mMutex);
    if (mMode == SmMode::Disconnected) return;
    SetMode(kind == SmPlaybackRequest::Live   ? SmMode::Live
            : kind == SmPlaybackRequest::Stop ? SmMode::Stopping
                                              : SmMode::Moving);
    mRequestId = requestId;
}

void CmImageServerStateSignalling::OnConnected() {
    const Lock lock(mMutex);
    if (mMode == SmMode::Connecting) SetMode(SmMode::Idle);
    mChanged.Signal();
}

void CmImageServerStateSignalling::OnDisconnected() {
    const Lock lock(mMutex);
    SetMode(SmMode::Disconnected);
    mChanged.Signal();
}

void CmImageServerStateSignalling::AnswerMove(std::unique_ptr<MediaResponse> response) {
    // The mode has to be set first, since SetMode would otherwise delete the response just stored.
    SetMode(SmMode::Moved);
    mMoveResponse = std::move(response);
}

void CmImageServerStateSignalling::OnResponse(std::unique_ptr<Response> response) {
    const Lock lock(mMutex);
    const std::uint32_t id = response->GetRequestId();
    if (response->GetKind() == SmResponseKind::Stop && Awaits(SmMode::Stopping, id))
        SetMode(SmMode::Idle);
    else if (response->GetKind() == SmResponseKind::Media && Awaits(SmMode::Moving, id))
        AnswerMove(std::unique_ptr<MediaResponse>(static_cast<MediaResponse*>(response.release())));
    else
        return;
    mChanged.Signal();
}

void CmImageServerStateSignalling::OnResponseIgnored(std::uint32_t requestId) {
    const Lock lock(mMutex);
    if (!Awaits(SmMode::Moving, requestId)) return;
    // The null response still leads to Moved, so the waiter gets Done at once and need not run
    // into its deadline.
    AnswerMove(nullptr);
    mChanged.Signal();
}

void CmImageServerStateSignalling::OnMediaResponse(std::unique_ptr<MediaResponse> response) {
    WakeUps wakeUps;  // The waiter wakes after the mutex has been released.
    // The lock must be declared after the wake-ups: locals are destroyed in reverse order, which
    // releases the mutex first.
    const Lock lock(mMutex);
    if (Awaits(SmMode::Live, response->GetRequestId())) {
        // The first packet is fetched in a statement of its own because the response is moved away
        // in the next one.
        const auto packet = response->packets.empty() ? CmSharedByteBuffer() : response->packets.front();
        mLiveQueue.Push(std::move(response), packet);
    } else if (Awaits(SmMode::Moving, response->GetRequestId())) {
        AnswerMove(std::move(response));
    } else {
        return;
    }
    wakeUps.Signal(mChanged);
}

void CmImageServerStateSignalling::OnLiveStatus(std::unique_ptr<NmImageServer::CmLiveStatusInfoResponse> response) {
    const Lock lock(mMutex);
    // A status is matched by the mode alone, without a request id.
    if (mMode != SmMode::Live) return;
    mLiveQueue.Push(std::move(response), {});
    mChanged.Signal();
}

}  // namespace NmToolkit
