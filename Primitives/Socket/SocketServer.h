// Accepts TCP connections on one port, for IPv4 and IPv6, over TLS when opened with a certificate.
//
// Peers that still shake hands are waited for together with everything else, so that a silent one delays nobody. Up to
// 512 connections are held; further peers wait until one is released.
//
// Threads: one at a time; only Cancel may be called from any, at any time. Failures: CmSocketError, after which the
// server goes on; over code 22 when it was a peer's handshake that failed.
#pragma once

#include <poll.h>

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
    // What ended a Listen.
    enum SmActivity : std::uint32_t { WokenUp = 0, TimedOut = 1, NewConnection = 2 };

    // A peer has that long for its handshake, and later for taking some of what is written to it over TLS.
    explicit CmStreamSocketServer(NmTimeStamp::CmTimeSpan handshakeTimeout = NmTimeStamp::CmTimeSpan::FromSeconds(10))
        : mHandshakeTimeout(handshakeTimeout) {}
    ~CmStreamSocketServer() override;
    CmStreamSocketServer(const CmStreamSocketServer&) = delete;
    CmStreamSocketServer& operator=(const CmStreamSocketServer&) = delete;

    // Answers the port, which the system chooses for 0. The certificate is named by its thumbprint (see
    // CertificateStore.h); without one there is no TLS. Servers share a port when all of them ask to reuse it.
    // On an open server only the certificate changes.
    std::uint16_t Open(std::uint16_t port, int addressFamily, const std::string& certificate, bool reusePort);
    // Closes all connections.
    void Close();

    int GetDescriptor() const override { return mSockets.GetDescriptor(); }
    void GetDescriptors(std::list<int>& descriptors) const override { mSockets.GetDescriptors(descriptors); }

    // Null unless the activity is NewConnection. The connection is blocking and belongs to the server.
    CmStreamSocketConnection* Listen(const NmTimeStamp::CmTimeSpan& timeout, SmActivity& activity);
    // Ends one Listen: the one that waits, or the next.
    void Cancel();
    // Closes and destroys a connection of this server; others are left alone.
    void ReleaseConnection(CmStreamSocketConnection* connection);

private:
    // A peer that was accepted and has not finished its handshake.
    struct SmHandshaking {
        CmStreamSocketConnection connection;
        NmThread::CmDeadline deadline;
        short activity;  // what the handshake needs
    };

    // Waits for any activity until then, or until a handshake is overdue; the answers stand in mPolled.
    void Poll(const NmThread::CmDeadline& deadline);
    bool TakeWakeUp();
    // Both answer null when no connection is complete yet.
    CmStreamSocketConnection* ContinueHandshakes();
    CmStreamSocketConnection* AcceptPeer();

    const NmTimeStamp::CmTimeSpan mHandshakeTimeout;
    bool mOpen = false;
    CmPortSockets mSockets;
    SmCertificatePtr mCertificate;  // null without TLS
    std::list<CmStreamSocketConnection> mConnections;
    std::list<SmHandshaking> mHandshaking;  // the oldest first
    std::vector<pollfd> mPolled;            // the wake-up, the sockets, the handshakes in their order

    NmThread::CmCriticalSection mWakeUpSection{"socket server wake-up"};
    int mWakeUp NM_GUARDED_BY(mWakeUpSection) = InvalidDescriptor;  // an event that counts
};

}  // namespace NmSocket
