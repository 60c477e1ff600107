// Writes requests to the socket, in order and one at a time.
//
// A request that nothing holds up is written by the thread that queues it, which saves a context switch. The write
// thread writes what the socket has no room for, and all requests of a TLS connection, whose writes may block.
//
// A request can hold back all later ones until the response with its id has arrived. The hold has no timeout.
// All public methods are thread-safe. A failed write is reported as a lost connection.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/SocketConnection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/ThreadQueue.h"
#include "Toolkits/ImageServerConnection/Request.h"
#include "Toolkits/ImageServerConnection/StopableThread.h"

namespace NmImageServer {

class CmCameraWriteThread final : public CmStopableThread {
public:
    static constexpr std::size_t QueueCapacity = 10;

    CmCameraWriteThread(NmSocket::CmStreamSocketConnection& socket, CmImageServerConnection& connection)
        : CmStopableThread(connection, "is write"), mSocket(socket) {}

    bool IsFull() const { return mQueue.GetSize() >= QueueCapacity; }
    // Returns false if the queue is full.
    [[nodiscard]] bool QueueRequest(const CmRequest& request);
    void ResponseReceived(std::uint32_t requestId);
    // Requests that are still queued are never written.
    void Stop() override;

private:
    void Work() override;
    // Returns the number of bytes that the socket had room for.
    std::size_t WriteWithoutWaiting(const std::string& text);
    // Blocks until the thread has something to write. Returns false after Stop.
    bool WaitForText(std::string& text);

    NmSocket::CmStreamSocketConnection& mSocket;
    NmThread::CmThreadQueue<CmRequest> mQueue{QueueCapacity};
    NmThread::CmCondition mWake{/*initiallySet=*/false, /*autoReset=*/true};
    NmThread::CmCriticalSection mLock{"CmCameraWriteThread"};
    std::optional<std::uint32_t> mHoldingId NM_GUARDED_BY(mLock);
    std::string mUnwritten NM_GUARDED_BY(mLock);   // The rest of a request whose beginning has been written.
    bool mIsWriting NM_GUARDED_BY(mLock) = false;  // The thread is writing, without the lock.
    bool mIsStopped NM_GUARDED_BY(mLock) = false;
};

}  // namespace NmImageServer
