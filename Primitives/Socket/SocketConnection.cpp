#include "Primitives/Socket/SocketConnection.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/time.h>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <new>
#include <utility>

#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Socket/SocketAddress.h"
#include "Primitives/Socket/Tls/WinSSLClient.h"
#include "Primitives/Socket/Tls/WinSSLServer.h"

using NmError::CmError;
using NmError::CmSystemError;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using SmUse = NmSocket::CmSharedDescriptor::CmUse;

namespace NmSocket {
namespace {

void CheckMode(std::uint32_t mode) {
    if (mode > NmCommon::ImStreamTypes::NonBlocking)
        NM_THROW(NmError::CmIntegrityError, "Unexpected mode specified! Must be blocking or non-blocking!",
                 NmError::CmIntegrityErrorCode::InvalidState);
}

int WithinInt(std::size_t count) {
    return static_cast<int>(std::min<std::size_t>(count, std::numeric_limits<int>::max()));
}

// Uses the same format as the messages of TLS connections.
std::string GetLastErrorText() {
    return " (WSA socket error code: " + std::to_string(CmSystemError("", "").GetErrorCode()) + ")";
}

template <class Value>
bool SetOption(CmSharedDescriptor& socket, int level, int option, const Value& value) {
    const SmUse use(socket);
    return setsockopt(use.Get(), level, option, &value, sizeof value) == 0;
}

}  // namespace

CmStreamSocketConnection::CmStreamSocketConnection()
    : mSocket(std::make_shared<CmSharedDescriptor>(InvalidDescriptor)) {}
CmStreamSocketConnection::CmStreamSocketConnection(int descriptor, const sockaddr_storage& peer) try
    : mSocket(std::make_shared<CmSharedDescriptor>(descriptor)), mPeer(peer) {
} catch (const std::bad_alloc&) {
    CloseDescriptor(descriptor);  // Nobody else can have it.
}
CmStreamSocketConnection::CmStreamSocketConnection(const CmStreamSocketConnection&) = default;
CmStreamSocketConnection& CmStreamSocketConnection::operator=(const CmStreamSocketConnection& other) {
    // The destructor of `copy` ends the old session while its socket is still open.
    CmStreamSocketConnection copy(other);
    std::swap(mSocket, copy.mSocket);
    std::swap(mSession, copy.mSession);
    std::swap(mPeer, copy.mPeer);
    return *this;
}
CmStreamSocketConnection::~CmStreamSocketConnection() {
    // Close the socket first, because calls in progress still use the session.
    if (mSocket.use_count() == 1) Close();
}

int CmStreamSocketConnection::GetDescriptor() const { return mSocket->Get(); }

void CmStreamSocketConnection::GetDescriptors(std::list<int>& descriptors) const {
    descriptors.clear();
    if (GetDescriptor() != InvalidDescriptor) descriptors.push_back(GetDescriptor());
}

bool CmStreamSocketConnection::IsBlocking(std::uint32_t mode) const {
    CheckMode(mode);
    return (mode == OwnMode ? mSocket->GetMode() : mode) == Blocking;
}

CmWinSSLBase* CmStreamSocketConnection::GetSession(int descriptor) const {
    return descriptor != InvalidDescriptor ? mSession.get() : nullptr;
}

std::size_t CmStreamSocketConnection::Read(void* buffer, std::size_t count, std::uint32_t mode) {
    try {
        const bool blocking = IsBlocking(mode);
        if (count == 0) return 0;
        const SmUse use(*mSocket);
        CmWinSSLBase* const session = GetSession(use.Get());
        const auto received =
            session != nullptr
                ? session->Receive(buffer, WithinInt(count), blocking ? mSocket->GetReceiveTimeout() : CmTimeSpan())
                : ReceivePlain(use.Get(), buffer, count, blocking);
        if (received > 0) return static_cast<std::size_t>(received);
        if (received == 0) NM_THROW(CmSocketError, "Disconnected by other end!", CmSocketError::Disconnected);
        if (errno == EAGAIN && !blocking) return 0;
        if (errno == EAGAIN) errno = ETIMEDOUT;
        NM_THROW(CmSystemError, "Error receiving data from stream socket!" +
                                    (session != nullptr ? GetLastErrorText() : std::string()));
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error reading data from stream socket!", CmSocketError::Read, cause);
    }
}

ssize_t CmStreamSocketConnection::ReceivePlain(int descriptor, void* buffer, std::size_t count, bool blocking) {
    // Let the system wait if the socket is in blocking mode. It restarts the timeout after each signal, so the deadline
    // is checked here too.
    bool systemWaits = blocking && mSocket->GetMode() == Blocking;
    const CmDeadline deadline = CmDeadline::After(mSocket->GetReceiveTimeout());
    for (;;) {
        const ssize_t received = recv(descriptor, buffer, count, systemWaits ? 0 : MSG_DONTWAIT);
        if (received >= 0) return received;
        if (errno == EINTR) {
            systemWaits = false;
            continue;
        }
        if (errno != EAGAIN || systemWaits || !blocking) return -1;
        if (WaitForDescriptor(descriptor, POLLIN, deadline) == 0) {
            errno = EAGAIN;
            return -1;
        }
    }
}

std::size_t CmStreamSocketConnection::Write(const void* data, std::size_t count, std::uint32_t mode) {
    try {
        const bool blocking = IsBlocking(mode);
        const SmUse use(*mSocket);
        CmWinSSLBase* const session = GetSession(use.Get());
        const char* const bytes = static_cast<const char*>(data);
        std::size_t done = 0;
        while (done < count) {
            if (session != nullptr) {
                const int sent = session->Send(bytes + done, WithinInt(count - done));
                if (sent < 0) NM_THROW(CmSystemError, "Error sending data from WinSSL socket!" + GetLastErrorText());
                done += static_cast<std::size_t>(sent);
                continue;
            }
            const ssize_t sent = SendPlain(use.Get(), bytes + done, count - done, blocking);
            if (sent < 0) NM_THROW(CmSystemError, "Error sending data to stream socket!");
            done += static_cast<std::size_t>(sent);
            if (!blocking) break;
        }
        return done;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error writing data to stream socket!", CmSocketError::Write, cause);
    }
}

ssize_t CmStreamSocketConnection::SendPlain(int descriptor, const void* data, std::size_t count, bool blocking) {
    bool systemWaits = blocking && mSocket->GetMode() == Blocking;
    for (;;) {
        const ssize_t sent = send(descriptor, data, count, MSG_NOSIGNAL | (systemWaits ? 0 : MSG_DONTWAIT));
        if (sent >= 0) return sent;
        if (errno == EINTR) {
            systemWaits = false;
            continue;
        }
        if (errno != EAGAIN) return -1;
        if (!blocking) return 0;
        if (systemWaits || !WaitForProgress(descriptor, GetSendTimeout(descriptor))) {
            errno = ETIMEDOUT;
            return -1;
        }
    }
}

bool CmStreamSocketConnection::Wait(bool& read, bool& write, bool& exception, CmTimeSpan timeout) {
    return Wait(read, write, exception, CmDeadline::After(timeout));
}

bool CmStreamSocketConnection::Wait(bool& read, bool& write, bool& exception, const CmDeadline& deadline) {
    const SmUse use(*mSocket);
    if (use.Get() == InvalidDescriptor)
        NM_THROW(CmSocketError, "Cannot wait for activity on a closed stream socket!", CmSocketError::Wait);
    try {
        const short wanted =
            static_cast<short>((read ? POLLIN : 0) | (write ? POLLOUT : 0) | (exception ? POLLPRI : 0));
        if (wanted == 0)
            NM_THROW(NmError::CmIntegrityError, "No activity specified to wait for!",
                     NmError::CmIntegrityErrorCode::OutOfRange);

        // With TLS, the session may have buffered a whole record although the socket is not readable. The socket may
        // also be readable although only a part of a record has arrived, in which case the wait continues.
        const bool secure = read && mSession != nullptr;
        bool readable = secure && mSession->HasBufferedData();
        short activity = 0;
        if (!readable || wanted != POLLIN) {
            do {
                activity = WaitForDescriptor(use.Get(), wanted, readable ? CmDeadline::After(CmTimeSpan()) : deadline);
                if (!readable && (activity & (POLLIN | POLLHUP | POLLERR)) != 0)
                    readable = !secure || mSession->HasBufferedData();
            } while (secure && !readable && (activity & (POLLOUT | POLLPRI)) == 0 && !deadline.IsOver());
        }
        const bool ended = (activity & (POLLHUP | POLLERR)) != 0;
        read = read && readable;
        write = write && (ended || (activity & POLLOUT) != 0);
        // If only `exception` was requested, a closed connection also sets it. Otherwise the caller would call again
        // and again, and each call would return at once.
        exception = exception && ((ended && !read && !write) || (activity & POLLPRI) != 0);
        return read || write || exception;
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error waiting for activity on stream socket!", CmSocketError::Wait, cause);
    }
}

void CmStreamSocketConnection::SetMode(int mode) {
    try {
        CheckMode(static_cast<std::uint32_t>(mode));
        mSocket->SetMode(mode == NonBlocking ? NonBlocking : Blocking);
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error setting mode of stream socket!", CmSocketError::SetMode, cause);
    }
}

void CmStreamSocketConnection::SetTimeout(CmTimeSpan timeout) {
    // Round positive timeouts of less than a millisecond up, because 0 means no limit.
    const std::int64_t milliseconds = std::max<std::int64_t>(timeout.GetMilliseconds(), timeout > CmTimeSpan() ? 1 : 0);
    const timeval limit{milliseconds / 1000, milliseconds % 1000 * 1000};
    if (!SetOption(*mSocket, SOL_SOCKET, SO_RCVTIMEO, limit))
        NM_THROW(CmSocketError, "Error in setting Timeout for receive!", CmSocketError::SetReceiveTimeout);
    mSocket->SetReceiveTimeout(milliseconds);
    if (!SetOption(*mSocket, SOL_SOCKET, SO_SNDTIMEO, limit))
        NM_THROW(CmSocketError, "Error in setting Timeout for send!", CmSocketError::SetSendTimeout);
}

void CmStreamSocketConnection::SetPeerTimeout(CmTimeSpan timeout, SmPeerMust must) {
    const SmUse use(*mSocket);
    if (!NmSocket::SetPeerTimeout(use.Get(), timeout, must))
        NM_THROW(CmSocketError, "Error setting the peer timeout!", CmSocketError::SetReceiveTimeout);
}

void CmStreamSocketConnection::SetLingerValue(bool on, CmTimeSpan span) {
    const linger value{on, static_cast<std::uint16_t>(span.GetSeconds())};
    if (!SetOption(*mSocket, SOL_SOCKET, SO_LINGER, value))
        NM_THROW(CmSocketError, "Error setting linger value!", CmSocketError::SetLinger);
}

void CmStreamSocketConnection::SetReceiveBufferSize(std::uint32_t bytes) {
    if (!SetOption(*mSocket, SOL_SOCKET, SO_RCVBUF, bytes))
        NM_THROW(CmSocketError, "Error setting receive buffer size!", CmSocketError::SetReceiveBuffer);
}

void CmStreamSocketConnection::SetSendBufferSize(std::uint32_t bytes) {
    if (!SetOption(*mSocket, SOL_SOCKET, SO_SNDBUF, bytes))
        NM_THROW(CmSocketError, "Error setting send buffer size!", CmSocketError::SetSendBuffer);
}

void CmStreamSocketConnection::SetTCPNoDelay(bool on) {
    if (!SetOption(*mSocket, IPPROTO_TCP, TCP_NODELAY, int{on}))
        NM_THROW(CmSocketError, "Error setting no delay value!", CmSocketError::SetNoDelay);
}

std::string CmStreamSocketConnection::GetRemoteHostname() const {
    char name[NI_MAXHOST];
    if (getnameinfo(reinterpret_cast<const sockaddr*>(&mPeer), sizeof mPeer, name, sizeof name, nullptr, 0, 0) != 0)
        NM_THROW(CmSocketError, "Error getting remote hostname!", CmSocketError::GetAddressName);
    return name;
}

std::string CmStreamSocketConnection::GetRemoteAddress() const {
    return ConvertAddressToString(reinterpret_cast<const sockaddr*>(&mPeer), sizeof mPeer);
}

std::uint16_t CmStreamSocketConnection::GetRemotePort() const {
    return getPort(reinterpret_cast<const sockaddr*>(&mPeer));
}

void CmStreamSocketConnection::InitializeSSL(const std::string& serverName, bool verifyChain, bool verifyHostName,
                                             bool useSSL, std::int64_t timeoutMilliseconds) {
    if (!useSSL) return;
    StartSSLClientSide(serverName, verifyChain, verifyHostName, timeoutMilliseconds);
    if (!mSession->FinishHandshake()) NM_THROW(CmSocketError, "Error in initializing WinSSL!", CmSocketError::Tls);
}

void CmStreamSocketConnection::InitializeSSLServerSideConnection(const SmCertificatePtr& certificate,
                                                                 const std::string&, bool, bool,
                                                                 std::int64_t timeoutMilliseconds) {
    StartSSLServerSide(certificate, timeoutMilliseconds);
    if (mSession->FinishHandshake()) return;
    Close();
    NM_THROW(CmSocketError, "Error in initializing WinSSL!", CmSocketError::Tls);
}

void CmStreamSocketConnection::StartSSLClientSide(const std::string& serverName, bool verifyChain, bool verifyHostName,
                                                  std::int64_t timeoutMilliseconds) {
    const auto session = std::make_shared<CmWinSSLClient>(GetDescriptor(), serverName);
    mSession = session;
    session->Start(timeoutMilliseconds, verifyChain, verifyHostName);
}

void CmStreamSocketConnection::StartSSLServerSide(const SmCertificatePtr& certificate,
                                                  std::int64_t timeoutMilliseconds) {
    const auto session = std::make_shared<CmWinSSLServer>(GetDescriptor());
    mSession = session;
    session->Start(timeoutMilliseconds, certificate);
}

SmHandshake CmStreamSocketConnection::ContinueSSLHandshake() { return mSession->ContinueHandshake(); }

std::string CmStreamSocketConnection::GetSSLHandshakeFailure() const { return mSession->GetHandshakeFailure(); }

bool CmStreamSocketConnection::IsSSLEstablished() const { return mSession != nullptr && mSession->IsEstablished(); }

void CmStreamSocketConnection::Shutdown() {
    const SmUse use(*mSocket);
    if (use.Get() == InvalidDescriptor) return;
    if (mSession != nullptr) mSession->Shutdown();
    shutdown(use.Get(), SHUT_RDWR);
}

void CmStreamSocketConnection::Close() {
    if (const SmUse use(*mSocket); CmWinSSLBase* const session = GetSession(use.Get())) session->Shutdown();
    mSocket->Close();
}

}  // namespace NmSocket
