// The channels of the mobile-server client. A socket channel is one connection to a server, which can be reopened. A
// command channel and a media channel take turns on it; they borrow it and must be destroyed first.
//
// A failed exchange closes the connection, so the rest of its answer can never be taken for the next one. A connection
// that is found closed is reopened before a request is written, but a written request is never repeated.
//
// Threads: one at a time, except for Cancel. Failures: CmMobileServerChannelError.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/Thread/Deadline.h"
#include "Toolkits/MobileServerProtocol/CommandResponses.h"
#include "Toolkits/MobileServerProtocol/MediaResponse.h"

namespace NmMobileServerCommunication {

constexpr auto NoTimeout = NmTimeStamp::CmTimeSpan::FromMilliseconds(-1);

struct SmSecureChannelSettings {
    // The name that the server's certificate must have instead of the host's. It applies only if one of the other two
    // strings is set, which have no further effect.
    std::string serverName;
    std::string certificateStore, certificateName;
};

class ImBaseCommunicationChannel : public NmCommon::ImInputStream {
public:
    virtual void Open(const NmThread::CmDeadline& deadline) = 0;
    // Makes this and all later connections use TLS, with chain and name verified. The settings may be null.
    virtual void OpenSecure(const SmSecureChannelSettings* settings, const NmThread::CmDeadline& deadline) = 0;
    // Also discards buffered input. Does nothing if the channel is not connected.
    virtual void CloseConnection() noexcept = 0;
    // Returns "host:port".
    virtual std::string GetRemoteAddress() const = 0;
    virtual std::string GetRemoteIP() const = 0;

    // Writes a whole request, after reopening the connection if necessary.
    virtual void SendRequest(std::span<const std::uint8_t> request, const NmThread::CmDeadline& deadline) = 0;
    // From now on, Read and Wait fail at the deadline, or if no byte arrives for the idle time, which may be NoTimeout.
    virtual void SetReadLimits(const NmThread::CmDeadline& deadline, NmTimeStamp::CmTimeSpan idle) = 0;
    // Returns when at least one byte can be read.
    virtual void Wait() = 0;

    // Returns true if a timeout has ended a call, and no byte has arrived since.
    virtual bool HasTimedOut() const = 0;

    // Any thread may call this. It makes the current call and all later ones fail, until ClearCancel.
    virtual void Cancel() = 0;
    virtual void ClearCancel() = 0;
};

class ImCommandChannel {
public:
    virtual ~ImCommandChannel() = default;
    // An empty URI keeps the current one.
    virtual void SetRequestUri(const std::string& uri) = 0;
    virtual void SendCommandRequest(const CmCommandRequest& request, const NmThread::CmDeadline& deadline) = 0;
    // The deadline covers the whole answer, including interim ones.
    virtual std::unique_ptr<CmCommandResponse> ReceiveResponse(const NmThread::CmDeadline& deadline) = 0;
};

// Both methods are called on the media channel's receiver thread.
class ImResponseHandler {
public:
    virtual ~ImResponseHandler() = default;
    virtual void HandleResponse(std::unique_ptr<CmMediaResponse> response) = 0;
    // Reports why reception has ended. It is not called because of StopPush, and must not throw.
    virtual void HandleChannelClosed(std::exception_ptr cause) = 0;
};

// The deadlines cover the request and the headers of the answer. A body may take any time as long as bytes arrive.
class ImMediaChannel {
public:
    virtual ~ImMediaChannel() = default;
    // An empty URI keeps the current one.
    virtual void SetRequestUri(const std::string& uri) = 0;
    virtual void SetVideoId(const std::string& videoId) = 0;

    // Can be called once. The handler must live, and the socket channel must be left alone, until StopPush.
    virtual void StartPush(ImResponseHandler& handler, const NmThread::CmDeadline& deadline) = 0;
    // Returns at once, whatever the server does. It leaves the socket channel cancelled.
    virtual void StopPush() = 0;
    virtual std::unique_ptr<CmMediaResponse> PullData(const NmThread::CmDeadline& deadline) = 0;
    // Always throws.
    virtual void PullDataAsync() = 0;
};

class CmChannelFactory {
public:
    // The channel is not open yet. `peerTimeout` is how long its connection outlives a server that has vanished.
    static std::unique_ptr<ImBaseCommunicationChannel> CreateSocketChannel(const std::string& host, std::uint16_t port,
                                                                           NmTimeStamp::CmTimeSpan peerTimeout);
    // `idle` is how long an answer may pause once it has begun.
    static std::unique_ptr<ImCommandChannel> CreateCommandChannel(ImBaseCommunicationChannel& socket,
                                                                  NmTimeStamp::CmTimeSpan idle);
    static std::unique_ptr<ImMediaChannel> CreateMediaChannel(ImBaseCommunicationChannel& socket,
                                                              NmTimeStamp::CmTimeSpan idle);
};

}  // namespace NmMobileServerCommunication
