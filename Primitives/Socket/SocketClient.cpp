#include "Primitives/Socket/SocketClient.h"

#include <netinet/in.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "Primitives/Socket/HostLookup.h"
#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Thread/MultiWait.h"

using NmError::CmError;
using NmError::CmSystemError;
using NmThread::CmDeadline;
using NmThread::CmMultiWaitOS;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

// Throws if the connection attempt has failed.
static void CheckConnected(int descriptor) {
    int error = 0;
    socklen_t length = sizeof error;
    if (getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &length) != 0)
        NM_THROW(CmError, "Error getting error code of non-blocking connection!");
    if (error == 0) return;
    errno = error;
    const CmSystemError cause(NM_LOCATION, "");
    const std::string code = std::to_string(cause.GetErrorCode());
    NM_THROW(CmError, "Establishing connection using non-blocking socket failed! (" + code + ")", cause);
}

CmStreamSocketClient::~CmStreamSocketClient() {
    try {
        if (mOpen) Close();
    } catch (const CmError&) {
    }
}

void CmStreamSocketClient::Open() {
    if (mOpen) return;
    InitializeSockets();
    mOpen = true;
}

void CmStreamSocketClient::Close() {
    if (!mOpen) return;
    try {
        while (!mConnections.empty()) Disconnect(mConnections.front());
        DeinitializeSockets();
        mOpen = false;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error closing stream socket client!", CmSocketError::Close, cause);
    }
}

void CmStreamSocketClient::Disconnect(CmStreamSocketConnection& connection) {
    const auto found = std::find_if(mConnections.begin(), mConnections.end(),
                                    [&](const CmStreamSocketConnection& each) { return &each == &connection; });
    if (found == mConnections.end()) return;
    found->Close();
    mConnections.erase(found);
}

void CmStreamSocketClient::SetWinSSLOptions(bool verifyHostName, bool verifyChain, const std::string& serverName) {
    if (mWinSSLOptionsSet) return;
    mWinSSLOptionsSet = true;
    mUseWinSSL = true;
    mVerifyHostName = verifyHostName;
    mVerifyChain = verifyChain;
    mServerName = serverName;
}

CmStreamSocketConnection* CmStreamSocketClient::Connect(std::uint16_t port, const std::string& host, CmTimeSpan timeout,
                                                        CmSocketCancelObject* cancel) {
    return ConnectWithin(port, host, {timeout, std::nullopt}, cancel);
}

CmStreamSocketConnection* CmStreamSocketClient::Connect(std::uint16_t port, const std::string& host,
                                                        const CmDeadline& deadline, CmSocketCancelObject* cancel) {
    return ConnectWithin(port, host, {CmTimeSpan(), deadline}, cancel);
}

CmStreamSocketConnection* CmStreamSocketClient::ConnectWithin(std::uint16_t port, const std::string& host,
                                                              const SmLimit& limit, CmSocketCancelObject* cancel) {
    NmThread::WriteDebugLine("CmStreamSocketClient connecting to : " + host + "on port:" + std::to_string(port));
    NmThread::WriteDebugLine(mUseWinSSL ? "CmStreamSocketClient using WinSSL"
                                        : "CmStreamSocketClient NOT using WinSSL");
    const std::string hostText = RemoveAddressBrackets(host);
    CmSocketCancelObject nobody;
    try {
        CmStreamSocketConnection connection;
        if (!ConnectToAny(port, hostText, limit, cancel != nullptr ? *cancel : nobody, connection)) return nullptr;
        connection.SetMode(CmStreamSocketConnection::Blocking);
        connection.SetLingerValue(true, CmTimeSpan::FromSeconds(5));
        return &mConnections.emplace_back(connection);
    } catch (const CmSocketError&) {
        throw;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error connecting to port " + std::to_string(port) + " on server " + hostText + "!",
                 CmSocketError::Connect, cause);
    }
}

bool CmStreamSocketClient::ConnectToAny(std::uint16_t port, const std::string& host, const SmLimit& limit,
                                        CmSocketCancelObject& cancel, CmStreamSocketConnection& connection) {
    if (cancel.HandleCancelSignal()) return false;
    SmAddressList addresses;
    try {
        addresses = LookUpHost(host, port, limit.deadline.value_or(CmDeadline::After(limit.timeout)), cancel);
    } catch (const CmError&) {
        // If the call was cancelled in the meantime, consume the signal. It must not cancel the next connect.
        if (cancel.HandleCancelSignal()) return false;
        throw;
    }
    for (const addrinfo* each = addresses.get(); each != nullptr; each = each->ai_next) {
        try {
            const SmAttempt attempt = DoConnect(*each, connection, host, limit, cancel);
            if (attempt != SmAttempt::TimedOut) return attempt == SmAttempt::Connected;
        } catch (const CmError& error) {
            const auto* socketError = dynamic_cast<const CmSocketError*>(&error);
            const bool cancelled = socketError != nullptr && socketError->GetErrorCode() == CmSocketError::Cancelled;
            if (cancelled || each->ai_next == nullptr) throw;
        }
    }
    return false;
}

CmStreamSocketClient::SmAttempt CmStreamSocketClient::DoConnect(const addrinfo& address,
                                                                CmStreamSocketConnection& connection,
                                                                const std::string& host, const SmLimit& limit,
                                                                CmSocketCancelObject& cancel) {
    if (cancel.HandleCancelSignal()) return SmAttempt::Cancelled;
    const int descriptor = socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol);
    if (descriptor == InvalidDescriptor) NM_THROW(CmSystemError, "Error creating socket file descriptor!");
    sockaddr_storage peer{};
    std::memcpy(&peer, address.ai_addr, std::min<std::size_t>(address.ai_addrlen, sizeof peer));
    connection = CmStreamSocketConnection(descriptor, peer);
    connection.SetMode(CmStreamSocketConnection::NonBlocking);
    connection.SetPeerTimeout(DefaultPeerTimeout, SmPeerMust::Answer);  // Also covers the TLS handshake.

    if (connect(descriptor, address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS) {
        const CmSystemError cause(NM_LOCATION, "");
        NM_THROW(CmError, "Error initialing connection on socket!", cause);
    }
    const SmAttempt attempt =
        WaitUntilReady(descriptor, POLLOUT, limit.deadline.value_or(CmDeadline::After(limit.timeout)), cancel);
    if (attempt != SmAttempt::Connected) return attempt;
    CheckConnected(descriptor);
    return mUseWinSSL ? ShakeHands(connection, host, limit, cancel) : SmAttempt::Connected;
}

CmStreamSocketClient::SmAttempt CmStreamSocketClient::ShakeHands(CmStreamSocketConnection& connection,
                                                                 const std::string& host, const SmLimit& limit,
                                                                 CmSocketCancelObject& cancel) {
    const CmDeadline deadline =
        limit.deadline.value_or(CmDeadline::After(std::max(limit.timeout, CmTimeSpan::FromSeconds(5))));
    connection.StartSSLClientSide(mServerName.empty() ? host : mServerName, mVerifyChain, mVerifyHostName,
                                  limit.timeout.GetMilliseconds());
    for (;;) {
        const SmHandshake next = connection.ContinueSSLHandshake();
        if (next == SmHandshake::Done) return SmAttempt::Connected;
        if (next == SmHandshake::Failed || deadline.IsOver()) break;
        const short activity = next == SmHandshake::WantsRead ? POLLIN : POLLOUT;
        const SmAttempt attempt = WaitUntilReady(connection.GetDescriptor(), activity, deadline, cancel);
        if (attempt == SmAttempt::Cancelled) return attempt;
        if (attempt == SmAttempt::TimedOut) break;
    }
    const std::string failure = connection.GetSSLHandshakeFailure();
    const CmError cause(NM_LOCATION, failure.empty() ? "The server did not answer the TLS handshake." : failure);
    NM_THROW(CmSocketError, "Error in initializing WinSSL!", CmSocketError::Tls, cause);
}

CmStreamSocketClient::SmAttempt CmStreamSocketClient::WaitUntilReady(int descriptor, short activity,
                                                                     const CmDeadline& deadline,
                                                                     CmSocketCancelObject& cancel) {
    for (;;) {
        const auto ready = CmMultiWaitOS::WaitAny({cancel.GetCancelEvent(), {descriptor, activity}}, deadline);
        if (!ready) return SmAttempt::TimedOut;
        if (*ready == 1) return SmAttempt::Connected;
        if (cancel.HandleCancelSignal()) return SmAttempt::Cancelled;
        // Another connect that shares the cancel object has consumed the signal. Go on.
    }
}

}  // namespace NmSocket
