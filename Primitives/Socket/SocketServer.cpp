/*
 * Accepts TCP peers on a set of listening sockets and hands each one out as a connection, after
 * its handshake if a certificate is set. Listen repeats one round: Poll fills mPolled, TakeWakeUp
 * looks at the first entry, ContinueHandshakes reads the entries behind the listeners, and
 * AcceptPeer reads those of the listeners. The steps find their entries by position, so nothing
 * may change mHandshaking between Poll and ContinueHandshakes. With TLS, a peer moves from the
 * system's queue to mHandshaking and then to mConnections. Cancel touches only the wake-up event,
 * which mWakeUpSection guards.
 */
#include "Primitives/Socket/SocketServer.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <exception>

#include "Primitives/Socket/Crowd.h"
#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Socket/SocketAddress.h"
#include "Primitives/Socket/Tls/CertificateStore.h"
#include "Primitives/Thread/DebugLine.h"

using NmError::CmError;
using NmError::CmSystemError;
using NmThread::CmDeadline;
using NmThread::CmScopedCriticalSectionLock;
using NmThread::WriteDebugDetail;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {
namespace {

// Strangers must not use up the descriptors that the rest of the process needs.
std::size_t GetMostHandshakes() {
    rlimit descriptors{};
    getrlimit(RLIMIT_NOFILE, &descriptors);
    // An eighth of the soft limit, kept within 16 and 512: a limit of 1024 gives 128, a limit of
    // 64 gives 16 instead of 8, and no limit gives 512.
    return std::clamp<std::size_t>(descriptors.rlim_cur / 8, 16, 512);
}

void SetPortReusing(const CmNewSocket& made, bool reusePort) {
    // Allows a restarted server to use its port at once. A second server is still refused.
    if (!made.SetOption(SOL_SOCKET, SO_REUSEADDR, 1))
        NM_THROW(CmSystemError, "Error setting SO_REUSEADDR socket option!");
    // The system shares a port only among sockets that all had this option set before their bind.
    if (reusePort && !made.SetOption(SOL_SOCKET, SO_REUSEPORT, 1))
        NM_THROW(CmSystemError, "Error setting SO_REUSEPORT socket option!");
}

int DoOpen(const addrinfo& address, bool reusePort) {
    CmNewSocket made(address);
    if (made.Get() == InvalidDescriptor) NM_THROW(CmSystemError, "Error creating socket!");
    // The options must be set before bind, which is the call that checks whether the port is free.
    SetPortReusing(made, reusePort);
    SetPeerTimeout(made.Get(), DefaultPeerTimeout, SmPeerMust::Answer);  // Accepted sockets inherit it.
    // A peer may disconnect between poll() and accept(), which must not block then.
    fcntl(made.Get(), F_SETFL, O_NONBLOCK);
    if (bind(made.Get(), address.ai_addr, address.ai_addrlen) != 0)
        NM_THROW(CmSystemError, "Error binding listener socket to port!");
    // If the queue is full, the system drops the next peer's attempts, and that peer waits for seconds before it
    // repeats them.
    if (listen(made.Get(), SOMAXCONN) != 0) NM_THROW(CmSystemError, "Error listening to port!");
    return made.Release();
}

// Returns true if the error only concerns the connection that should have been accepted.
bool IsPeersError(int error) {
    // On Linux, accept also reports network errors that are already pending on the new connection.
    // They say nothing about the listener, so AcceptPeer goes on. Other codes, such as EMFILE,
    // make Listen fail.
    switch (error) {
        case EAGAIN:
        case EINTR:
        case ECONNABORTED:
        case EPERM:
        case EPROTO:
        case ENOPROTOOPT:
        case EOPNOTSUPP:
        case ENETDOWN:
        case ENETUNREACH:
        case EHOSTDOWN:
        case EHOSTUNREACH:
        case ENONET:
            return true;
        default:
            return false;
    }
}

}  // namespace

// Close may throw, and an exception that left the destructor would end the program.
CmStreamSocketServer::~CmStreamSocketServer() {
    try {
        Close();
    } catch (const std::exception&) {
    }
}

// Looks up the certificate before it changes anything, so an unknown thumbprint leaves the server
// as it was, open or closed. If the server is already open, the port argument is returned as it is
// and the listeners stay untouched.
std::uint16_t CmStreamSocketServer::Open(std::uint16_t port, int addressFamily, const std::string& certificate,
                                         bool reusePort) {
    WriteDebugDetail("CmStreamSocketServer listening on port:" + std::to_string(port));
    WriteDebugDetail(certificate.empty() ? "CmStreamSocketServer NOT using WinSSL"
                                         : "CmStreamSocketServer using WinSSL");
    SmCertificatePtr found;
    if (!certificate.empty()) {
        WriteDebugDetail("CertThumb:" + certificate);
        found = FindCertificate(certificate);
        if (found == nullptr) {
            errno = ENOENT;
            NM_THROW(CmSystemError, "Error finding/initializing certificate with Thumpprint" + certificate);
        }
        WriteDebugDetail("CertFriendlly:" + GetCertificateFriendlyName(*found));
    }
    // Affects the peers that are accepted from now on. Those in mHandshaking have already started
    // with the earlier certificate.
    mCertificate = found;
    if (mOpen) return port;

    // Only used in the error message. It keeps this value if the address lookup fails, and later
    // names the family of the address that was tried last.
    const char* families = "all available families";
    try {
        addrinfo hints{};
        // With a null host, this flag yields the wildcard addresses, on which peers can reach
        // every interface.
        hints.ai_flags = AI_PASSIVE;
        hints.ai_family = addressFamily;
        hints.ai_socktype = SOCK_STREAM;
        hints.ai_protocol = IPPROTO_TCP;
        SmAddressList own;
        if (GetAddressInfo(nullptr, std::to_string(port).c_str(), hints, own) != 0)
            NM_THROW(CmSystemError, "Error creating listener socket file descriptor!");
        const std::uint16_t bound = mSockets.Open(own.get(), port, [&](const addrinfo& address) {
            families = address.ai_family == AF_INET ? "IPv4" : "IPv6";
            return DoOpen(address, reusePort);
        });
        const CmScopedCriticalSectionLock lock(mWakeUpSection);
        // As a semaphore, the event gives up one unit per read, so two calls to Cancel end two
        // calls to Listen. Being non-blocking, a read at zero fails instead of waiting.
        mWakeUp = eventfd(0, EFD_SEMAPHORE | EFD_CLOEXEC | EFD_NONBLOCK);
        if (mWakeUp == InvalidDescriptor) NM_THROW(CmSystemError, "Error creating wake-up event!");
        InitializeSockets();
        mOpen = true;
        return bound;
    } catch (const CmError& cause) {
        // Close would return at once here, because mOpen is still false, so the listeners are
        // closed directly.
        mSockets.Close();
        NM_THROW(CmSocketError,
                 "Error opening stream socket server on port " + std::to_string(port) + " of " + families + "!",
                 CmSocketError::Open, cause);
    }
}

// Destroys all connections, so pointers that Listen returned are invalid afterwards. A second call
// has no effect.
void CmStreamSocketServer::Close() {
    if (!mOpen) return;
    for (SmHandshaking& each : mHandshaking) each.connection.Close();
    mHandshaking.clear();
    for (CmStreamSocketConnection& each : mConnections) each.Close();
    mConnections.clear();
    mSockets.Close();
    {
        const CmScopedCriticalSectionLock lock(mWakeUpSection);
        // Without the lock, Cancel could write to a descriptor number that was just closed and
        // already belongs to another file.
        close(std::exchange(mWakeUp, InvalidDescriptor));
    }
    // Set before the last step that can throw, so that the server counts as closed and can be
    // opened again even then.
    mOpen = false;
    try {
        DeinitializeSockets();
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error closing stream socket server!", CmSocketError::Close, cause);
    }
}

// Recognizes the connection by its address alone, which is stable because a std::list does not
// move its elements. The pointer is not dereferenced before it is found.
void CmStreamSocketServer::ReleaseConnection(CmStreamSocketConnection* connection) {
    const auto found = std::find_if(mConnections.begin(), mConnections.end(),
                                    [=](const CmStreamSocketConnection& each) { return &each == connection; });
    if (found == mConnections.end()) return;
    found->Close();
    mConnections.erase(found);
}

void CmStreamSocketServer::Cancel() {
    const CmScopedCriticalSectionLock lock(mWakeUpSection);
    const std::uint64_t one = 1;
    // The event adds this number to its counter, so the signal is kept even if no thread is in
    // Listen yet.
    if (write(mWakeUp, &one, sizeof one) == sizeof one) return;
    const CmSystemError cause(NM_LOCATION, "Error waking up the stream socket server!");
    NM_THROW(CmSocketError, "Error signaling cancel!", CmSocketError::SignalCancel, cause);
}

// Checks the deadline at the end of a round, so a timeout of zero still takes a pending wake-up or
// a waiting peer. If it throws, activity is not set.
CmStreamSocketConnection* CmStreamSocketServer::Listen(const CmTimeSpan& timeout, SmActivity& activity) {
    try {
        if (!mOpen) NM_THROW(CmError, "Stream socket server is not open!");
        const CmDeadline deadline = CmDeadline::After(timeout);
        for (;;) {
            Poll(deadline);
            // Check this first, because new connections may arrive without a pause.
            if (TakeWakeUp()) {
                activity = WokenUp;
                return nullptr;
            }
            // Must come before AcceptPeer, which adds to mHandshaking and may remove from it,
            // after which the positions in mPolled would no longer match.
            CmStreamSocketConnection* connection = ContinueHandshakes();
            if (connection == nullptr) connection = AcceptPeer();
            if (connection != nullptr) {
                activity = NewConnection;
                return connection;
            }
            // Poll can return earlier than this, for example when a handshake advanced or a signal
            // arrived. Then the next round waits for the remaining time.
            if (deadline.IsOver()) {
                activity = TimedOut;
                return nullptr;
            }
        }
    } catch (const CmError& cause) {
        NM_THROW(CmSocketError, "Error listening for activity on server port!", CmSocketError::Listen, cause);
    }
}

// Either limit suffices. With 1024 descriptors and the default of 512 connections, 128 handshakes
// fill the server even if nothing else is connected, and so do 500 connections with 12 handshakes.
bool CmStreamSocketServer::IsFull() const {
    return mHandshaking.size() >= GetMostHandshakes() || mConnections.size() + mHandshaking.size() >= mMostConnections;
}

// Takes the oldest handshake without hasBegun, or else the one that FindFirstOfLargestCrowd picks.
// Finished connections are not touched, so the server stays full if they alone reach the limit.
bool CmStreamSocketServer::MakeRoom() {
    auto found = std::find_if(mHandshaking.begin(), mHandshaking.end(),
                              [](const SmHandshaking& each) { return !each.hasBegun; });
    if (found == mHandshaking.end()) found = FindFirstOfLargestCrowd(mHandshaking);
    if (found == mHandshaking.end()) return false;
    found->connection.Close();
    mHandshaking.erase(found);
    return true;
}

// Rebuilds mPolled for each round. Two listeners and three handshakes give six entries: the
// wake-up event at 0, the listeners at 1 and 2, the handshakes from 3 to 5.
void CmStreamSocketServer::Poll(const CmDeadline& deadline) {
    mPolled.clear();
    {
        const CmScopedCriticalSectionLock lock(mWakeUpSection);
        // The lock is held only while the descriptor is copied. If it were held during poll,
        // Cancel would have to wait for the very call that it should end.
        mPolled.push_back({mWakeUp, POLLIN, 0});
    }
    for (const CmPortSockets::SmSocket& each : mSockets.GetAll()) mPolled.push_back({each.descriptor, POLLIN, 0});
    for (const SmHandshaking& each : mHandshaking)
        mPolled.push_back({each.connection.GetDescriptor(), each.activity, 0});

    // All handshakes get the same timeout and are appended in order, so the front one has the
    // earliest deadline.
    const CmDeadline first = mHandshaking.empty() ? deadline : std::min(deadline, mHandshaking.front().deadline);
    if (poll(mPolled.data(), mPolled.size(), first.GetPollTimeout()) >= 0) return;
    if (errno != EINTR) NM_THROW(CmSystemError, "Error waiting for socket file descriptors to change status!");
    // After an interruption there are no results, so the round goes on as if nothing had happened.
    for (pollfd& each : mPolled) each.revents = 0;
}

bool CmStreamSocketServer::TakeWakeUp() {
    std::uint64_t count;
    return mPolled.front().revents != 0 && read(mPolled.front().fd, &count, sizeof count) == sizeof count;
}

// Returns at the first handshake that is done. Later ones that are ready stay in the list, and the
// next poll reports them again.
CmStreamSocketConnection* CmStreamSocketServer::ContinueHandshakes() {
    const CmDeadline now = CmDeadline::After(CmTimeSpan());
    auto polled = mPolled.begin() + 1 + static_cast<std::ptrdiff_t>(mSockets.GetAll().size());
    for (auto next = mHandshaking.begin(); next != mHandshaking.end();) {
        // Advances before the body, because erase makes the iterator of the removed element
        // invalid.
        const auto each = next++;
        // Each handshake consumes its entry here, even if it is skipped below. Otherwise the
        // following ones would read their neighbour's events.
        const bool ready = (polled++)->revents != 0, overdue = each->deadline <= now;
        if (!ready && !overdue) continue;
        // Being overdue wins over being ready, so a peer cannot gain time by sending a little now
        // and then.
        const SmHandshake state = overdue ? SmHandshake::Failed : each->connection.ContinueSSLHandshake();
        if (state == SmHandshake::WantsRead || state == SmHandshake::WantsWrite) {
            each->hasBegun = true;
            each->activity = state == SmHandshake::WantsRead ? POLLIN : POLLOUT;
            continue;
        }
        // Copied first, because erase destroys the element that holds it.
        CmStreamSocketConnection connection = each->connection;
        mHandshaking.erase(each);
        if (state == SmHandshake::Done) return &mConnections.emplace_back(connection);
        connection.Close();
        // The failed peer is already removed and closed, so the next call to Listen carries on
        // with the others.
        NM_THROW(CmSocketError, "Error in initializing WinSSL!", CmSocketError::Tls);
    }
    return nullptr;
}

// Takes at most one peer per listener and round. Without TLS it returns the first one at once, and
// a peer at another listener stays queued for the next poll.
CmStreamSocketConnection* CmStreamSocketServer::AcceptPeer() {
    for (std::size_t i = 0; i < mSockets.GetAll().size(); ++i) {
        const pollfd& listener = mPolled[1 + i];
        if (listener.revents == 0) continue;
        // Room is made before accepting, so a peer that cannot be held stays in the system's queue
        // and can still be accepted after a release.
        if (IsFull() && !MakeRoom())
            NM_THROW(CmSocketError, "Cannot handle more than " + std::to_string(mMostConnections) + " connections!",
                     CmSocketError::Connect);
        sockaddr_storage peer{};
        socklen_t length = sizeof peer;
        // On Linux, the new socket does not inherit O_NONBLOCK from the listener, so it is
        // blocking as Listen promises.
        const int accepted = accept4(listener.fd, reinterpret_cast<sockaddr*>(&peer), &length, SOCK_CLOEXEC);
        if (accepted == InvalidDescriptor) {
            if (IsPeersError(errno)) continue;
            NM_THROW(CmSystemError, "Error accepting new connection!");
        }
        CmStreamSocketConnection connection(accepted, peer);
        if (mCertificate == nullptr) return &mConnections.emplace_back(connection);
        connection.StartSSLServerSide(mCertificate, mHandshakeTimeout.GetMilliseconds());
        // Appending keeps the oldest first, on which Poll relies. It starts with POLLIN, because
        // in TLS the client speaks first.
        mHandshaking.push_back(
            {connection, connection.GetRemoteAddress(), CmDeadline::After(mHandshakeTimeout), POLLIN});
    }
    return nullptr;
}

}  // namespace NmSocket
