// A client's TCP connection to a search server. Every wait on it also watches a break signal.
//
// Threads: one thread may read while another sends, and any thread may call Shutdown. Failures: ImBreakError if a wait
// is interrupted, and NmError::CmError otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Primitives/Common/Streams.h"
#include "Primitives/Socket/Socket.h"
#include "Primitives/Socket/SocketCancelObject.h"
#include "Primitives/Socket/SocketClient.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Deadline.h"
#include "Toolkits/MetadataSearch/Clients/ClientSettings.h"

namespace NmToolkit {

// Converts a host's timeout in milliseconds. A negative or huge value gives a span that means no limit.
NmTimeStamp::CmTimeSpan ToTimeout(std::int64_t milliseconds);

// A toolkit's pending Break. It stays set until the toolkit resets it. Thread-safe.
class CmBreakSignal {
public:
    void Set();
    // Returns whether the signal was set.
    bool Reset();
    bool IsSet() { return mEvent.IsSet(); }
    void ThrowIfSet();

    NmThread::CmCondition& GetEvent() { return mEvent; }
    NmSocket::CmSocketCancelObject& GetConnectCancel() { return mConnectCancel; }

private:
    NmThread::CmCriticalSection mSection{"CmBreakSignal"};  // Keeps the two members in step.
    NmThread::CmCondition mEvent{/*initiallySet=*/false, /*autoReset=*/false};
    NmSocket::CmSocketCancelObject mConnectCancel;  // A connection attempt consumes this, but not the event.
};

// The part of a connection that the protocol code needs. Read blocks until it has at least one byte.
class ImClientConnection : public NmCommon::ImInputStream {
public:
    virtual void Send(std::string_view bytes) = 0;
    // Limits the waits of Read and Send. Call it while no other thread uses the connection.
    virtual void SetDeadline(const NmThread::CmDeadline& deadline) = 0;
    // Makes the current and all later calls fail.
    virtual void Shutdown() = 0;
};

class CmClientConnection : public ImClientConnection {
public:
    // Connects within the timeout, which is in milliseconds. The signal must outlive the connection. All calls fail
    // once the server has not done for a minute what it must.
    CmClientConnection(const SmServerAddress& server, std::int64_t timeout, CmBreakSignal& breakSignal,
                       NmSocket::SmPeerMust serverMust);

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Send(std::string_view bytes) override;
    void Shutdown() override { mSocket->Shutdown(); }

    void SetDeadline(const NmThread::CmDeadline& deadline) override { mDeadline = deadline; }
    // Like Send, but it waits without limit and ignores Break until `stopping` is set. From then on it also fails if
    // the server takes nothing for as long as `patience`.
    void SendStream(std::string_view bytes, NmThread::CmCondition& stopping, NmTimeStamp::CmTimeSpan patience);

private:
    // Sends what fits, and removes it from the bytes. Returns false if nothing did.
    bool SendSome(std::string_view& bytes);
    // The activity is POLLIN or POLLOUT. Returns false if the deadline passes.
    bool Wait(short activity, const NmThread::CmDeadline& deadline);

    CmBreakSignal& mBreak;
    NmThread::CmDeadline mDeadline = NmThread::CmDeadline::Never();
    NmSocket::CmStreamSocketClient mClient;
    NmSocket::CmStreamSocketConnection* mSocket;  // Owned by mClient.
};

}  // namespace NmToolkit
