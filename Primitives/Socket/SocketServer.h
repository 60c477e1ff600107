// Accepts TCP connections on one port over IPv4 and IPv6. It uses TLS if it is opened with a certificate.
//
// Handshakes proceed concurrently, so a silent peer does not delay the others. The server holds up to 512 connections,
// unless the owner allows more. If it is full, a peer that has not finished its handshake makes room for the next one;
// otherwise further peers wait until a connection is released. The connection of a silent peer ends about two minutes
// after it vanished.
//
// Threads: not thread-safe, except that any thread may call Cancel at any time. Failures: CmSocketError, after which
// the server remains usable. If a peer's handshake failed, the cause has the code Tls.
#pragma once

#include <poll.h>

#include <cstddef>
#include <cstdint>
#include <list>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/PortSockets.h"
#include "Primitives/Socket/Socket.h"
#include "Primitives/Socket/SocketConnection.h"
#include "Primitives/Socket/Tls/Certificate.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

class CmStreamSocketServer : public ImSocket {
public:
    // The reason why Listen returned.
    enum SmActivity : std::uint32_t { WokenUp = 0, TimedOut = 1, NewConnection = 2 };

    // The timeout limits a peer's handshake, and later any TLS write during which the peer reads nothing.
    explicit CmStreamSocketServer(NmTimeStamp::CmTimeSpan handshakeTimeout = NmTimeStamp::CmTimeSpan::FromSeconds(10))
        : mHandshakeTimeout(handshakeTimeout) {}
    ~CmStreamSocketServer() override;
    CmStreamSocketServer(const CmStreamSocketServer&) = delete;
    CmStreamSocketServer& operator=(const CmStreamSocketServer&) = delete;

    // Opens the server and returns the port. If port is 0, the system chooses one. The certificate is identified by its
    // thumbprint (see CertificateStore.h); an empty string disables TLS. Several servers can share a port if all of
    // them set reusePort. On an open server, this changes only the certificate.
    std::uint16_t Open(std::uint16_t port, int addressFamily, const std::string& certificate, bool reusePort);
    // Closes all connections.
    void Close();
    // Call this before Open.
    void SetMostConnections(std::size_t count) { mMostConnections = count; }

    int GetDescriptor() const override { return mSockets.GetDescriptor(); }
    void GetDescriptors(std::list<int>& descriptors) const override { mSockets.GetDescriptors(descriptors); }

    // Returns null unless the activity is NewConnection. The connection is blocking and is owned by the server.
    CmStreamSocketConnection* Listen(const NmTimeStamp::CmTimeSpan& timeout, SmActivity& activity);
    // Ends the current call to Listen, or else the next one.
    void Cancel();
    // Closes and destroys the connection. Does nothing if it does not belong to this server.
    void ReleaseConnection(CmStreamSocketConnection* connection);

private:
    // A peer that was accepted and has not finished its handshake.
    struct SmHandshaking {
        CmStreamSocketConnection connection;
        std::string address;
        NmThread::CmDeadline deadline;
        short activity;  // The poll events that the handshake is waiting for.
        bool hasBegun = false;
    };

    // Waits for activity until the deadline, or until a handshake times out. The results are in mPolled.
    void Poll(const NmThread::CmDeadline& deadline);
    bool TakeWakeUp();
    // Both return null if no connection is ready yet.
    CmStreamSocketConnection* ContinueHandshakes();
    CmStreamSocketConnection* AcceptPeer();

    bool IsFull() const;
    // Ends a handshake, preferably one that has not begun. Returns false if there is none.
    bool MakeRoom();

    const NmTimeStamp::CmTimeSpan mHandshakeTimeout;
    std::size_t mMostConnections = 512;
    bool mOpen = false;
    CmPortSockets mSockets;
    SmCertificatePtr mCertificate;  // Null without TLS.
    std::list<CmStreamSocketConnection> mConnections;
    std::list<SmHandshaking> mHandshaking;  // The oldest comes first.
    std::vector<pollfd> mPolled;            // The wake-up event, then the listening sockets, then the handshakes.

    NmThread::CmCriticalSection mWakeUpSection{"socket server wake-up"};
    int mWakeUp NM_GUARDED_BY(mWakeUpSection) = InvalidDescriptor;  // A counting event.
};

}  // namespace NmSocket
