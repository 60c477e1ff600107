// Passes pushed responses from the receiver thread to the host's thread through a CmLiveDataQueue, whose rules decide
// what is dropped if the host falls behind.
//
// Thread-safe, with one thread waiting at a time. Failures: only std::bad_alloc.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Live/LiveDataQueue.h"
#include "Toolkits/MobileServerClient/Channels.h"

namespace NmToolkit {

class CmLiveMediaResponseHandler final : public NmMobileServerCommunication::ImResponseHandler {
public:
    using Response = std::unique_ptr<NmMobileServerCommunication::CmMediaResponse>;
    enum class SmWait : std::uint32_t { Received = 0, TimedOut = 1, Broken = 2, Closed = 3 };

    explicit CmLiveMediaResponseHandler(std::uint32_t maxQueueSize) : mQueue(maxQueueSize) {}

    void HandleResponse(Response response) override;
    // Closing is final, and responses that are still queued are not delivered.
    void HandleChannelClosed(std::exception_ptr cause) override;

    SmWait WaitForResponse(Response& response, const NmThread::CmDeadline& deadline);
    // Returns why the channel was closed. Call it only after a wait has returned SmWait::Closed.
    std::exception_ptr GetCloseCause();
    // Ends the current wait, or else the next one.
    void Break();
    // Returns whether a break was pending, and clears it.
    bool TakeBreak();

private:
    using Lock = NmThread::CmScopedCriticalSectionLock;

    bool IsClosed();

    CmLiveDataQueue<Response> mQueue;
    NmThread::CmCriticalSection mLock{"CmLiveMediaResponseHandler"};
    bool mIsClosed NM_GUARDED_BY(mLock) = false;
    std::exception_ptr mCloseCause NM_GUARDED_BY(mLock);
    bool mIsBreakPending NM_GUARDED_BY(mLock) = false;
};

}  // namespace NmToolkit
