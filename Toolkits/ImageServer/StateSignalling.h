// Turns the events of an image-server connection into blocking calls with timeouts.
//
// One mutex guards the mode, the id of the request that is awaited, its answer and the break request. The connection
// sets the mode and the id through OnPlaybackRequest before it queues a request. So an answer that arrives at once
// finds them set, and one that arrives late or twice no longer matches and is dropped. Each wait tests these fields in
// a loop on one condition variable. A break request changes nothing else and is consumed by the wait that it ends.
//
// Thread-safe, but only one thread may wait at a time. The waits report failures through their results.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Mutex.h"
#include "Toolkits/Framework/Live/LiveDataQueue.h"
#include "Toolkits/ImageServerProtocol/Signalling.h"

namespace NmToolkit {

class CmImageServerStateSignalling final : public NmImageServer::CmImageServerSignalling {
public:
    using Deadline = NmThread::CmDeadline;
    using Response = NmImageServer::CmResponseBase;
    using MediaResponse = NmImageServer::CmMediaResponse;

    enum class SmWait {
        Done,
        TimedOut,
        Broken,        // Break was called.
        Disconnected,  // The connection was refused, lost or closed.
        NotLive,       // WaitForLiveData was called while no stream was running.
    };

    explicit CmImageServerStateSignalling(std::uint64_t liveQueueLimit) : mLiveQueue(liveQueueLimit) {}

    // Ends the current wait, or else the next one.
    void Break();
    // Withdraws a break request. Returns true if there was one.
    bool TakeBreak();
    // The same for the start of a new stream, which also forgets that the old one was broken off.
    void ForgetBreak();

    // Call this before the connection starts to connect.
    void StartConnect();
    SmWait WaitForConnect(const Deadline& deadline);
    // The response is a CmMediaResponse or a CmLiveStatusInfoResponse.
    SmWait WaitForLiveData(const Deadline& deadline, std::unique_ptr<Response>& response);
    // Does not wait if Break was called since the last live item. After a timeout the connection counts as lost.
    SmWait WaitForLiveStop(const Deadline& deadline);
    // Leaves live mode without an answer from the server.
    void EndLive();
    // The response is null if the server's answer was damaged.
    SmWait WaitForMoveResponse(const Deadline& deadline, std::unique_ptr<MediaResponse>& response);

    void OnConnected() override;
    void OnConnectRejected() override { OnDisconnected(); }
    void OnDisconnected() override;
    void OnResponse(std::unique_ptr<Response> response) override;
    void OnLiveStatus(std::unique_ptr<NmImageServer::CmLiveStatusInfoResponse> response) override;
    void OnMediaResponse(std::unique_ptr<MediaResponse> response) override;
    void OnPlaybackRequest(NmImageServer::SmPlaybackRequest kind, std::uint32_t requestId) override;
    void OnResponseIgnored(std::uint32_t requestId) override;

private:
    enum class SmMode { Disconnected, Connecting, Idle, Live, Stopping, Moving, Moved };
    using WakeUps = NmThread::CmConditionVariable::CmWakeUps;

    template <class IsDone>
    SmWait WaitUntil(const Deadline& deadline, IsDone isDone) NM_REQUIRES(mMutex);
    void SetMode(SmMode mode) NM_REQUIRES(mMutex);
    bool Awaits(SmMode mode, std::uint32_t requestId) const NM_REQUIRES(mMutex);
    void AnswerMove(std::unique_ptr<MediaResponse> response) NM_REQUIRES(mMutex);

    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mChanged;
    SmMode mMode NM_GUARDED_BY(mMutex) = SmMode::Disconnected;
    std::uint32_t mRequestId NM_GUARDED_BY(mMutex) = NmImageServer::NoRequestId;
    std::unique_ptr<MediaResponse> mMoveResponse NM_GUARDED_BY(mMutex);  // in the mode Moved
    // Nobody waits in the queue. It only decides what to drop when the host falls behind.
    CmLiveDataQueue<std::unique_ptr<Response>> mLiveQueue NM_GUARDED_BY(mMutex);
    bool mIsBreakRequested NM_GUARDED_BY(mMutex) = false;
    bool mIsBrokenOff NM_GUARDED_BY(mMutex) = false;  // Break was called, and no live item was delivered since.
};

}  // namespace NmToolkit
