// One TCP connection as a byte stream, either plain or over TLS.
//
// Read returns at least one byte or throws; in non-blocking mode it returns 0 if no data is available. If the peer has
// closed the connection, it throws CmSocketError::Read with CmSocketError::Disconnected as the cause. In blocking mode,
// Write sends everything or throws. It always does so over TLS, because a record cannot be sent in part. Otherwise it
// may accept less.
//
// Copies share the socket, its mode and its TLS session. The socket is closed by Close on any copy, or when the last
// copy is destroyed.
//
// Threads: one thread may read while another writes, also over TLS, and neither blocks the other. Any thread may call
// Close, which first ends the reads, writes and waits in progress. Failures: CmSocketError.
#pragma once

#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/Socket/Socket.h"
#include "Primitives/Socket/Tls/WinSSL.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

class CmSharedDescriptor;

class CmStreamSocketConnection : public ImSocket, public NmCommon::ImInputOutputStream {
public:
    CmStreamSocketConnection();
    // Takes ownership of a blocking descriptor that is connected or about to be connected.
    CmStreamSocketConnection(int descriptor, const sockaddr_storage& peer);
    CmStreamSocketConnection(const CmStreamSocketConnection&);
    CmStreamSocketConnection& operator=(const CmStreamSocketConnection&);
    ~CmStreamSocketConnection() override;

    int GetDescriptor() const override;
    void GetDescriptors(std::list<int>& descriptors) const override;

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override {}

    // On entry, each flag selects an event to wait for. On return, it says whether that event occurred. Returns true if
    // any did. A negative timeout means no limit. If only `exception` is requested, a closed connection also sets it.
    bool Wait(bool& read, bool& write, bool& exception, NmTimeStamp::CmTimeSpan timeout);
    bool Wait(bool& read, bool& write, bool& exception, const NmThread::CmDeadline& deadline);

    // NonBlocking selects the non-blocking mode. Blocking and OwnMode select the blocking mode.
    void SetMode(int mode);
    // Sets the timeout of blocking reads and writes. Zero or a negative value means no limit.
    void SetTimeout(NmTimeStamp::CmTimeSpan timeout);
    // Sets how long the connection outlives a peer that vanishes without closing it, as in a power failure. Then all
    // calls fail, even a read that has no timeout. TCP notices a vanished peer by asking a silent one whether it is
    // still there. By default, a peer must answer within two minutes.
    //
    // If the peer must only answer, one that vanishes with data under way is noticed after about 15 minutes, whatever
    // the timeout. Timeouts of less than two seconds are rounded up.
    void SetPeerTimeout(NmTimeStamp::CmTimeSpan timeout, SmPeerMust must);
    void SetLingerValue(bool on, NmTimeStamp::CmTimeSpan linger);
    void SetReceiveBufferSize(std::uint32_t bytes);
    void SetSendBufferSize(std::uint32_t bytes);
    void SetTCPNoDelay(bool on);

    // Returns the peer's host name, or its address if it has no name.
    std::string GetRemoteHostname() const;
    std::string GetRemoteAddress() const;
    std::string GetPeerAddress() const { return GetRemoteAddress(); }
    std::uint16_t GetRemotePort() const;

    // Performs the client side of the TLS handshake. Call it before any other thread uses the connection. Throws
    // CmSocketError (Tls).
    void InitializeSSL(const std::string& serverName, bool verifyChain, bool verifyHostName, bool useSSL,
                       std::int64_t timeoutMilliseconds);
    // Performs the server side of the handshake, and closes the connection on failure. The name and both flags are
    // ignored.
    void InitializeSSLServerSideConnection(const SmCertificatePtr& certificate, const std::string& name,
                                           bool verifyChain, bool verifyHostName, std::int64_t timeoutMilliseconds);
    // The non-blocking form of the server handshake. After starting it, call ContinueSSLHandshake each time the socket
    // is ready for what it asked for, until it returns Done or Failed. The caller must enforce the timeout; the session
    // uses it only for later writes (see CmWinSSLBase::Send).
    void StartSSLServerSide(const SmCertificatePtr& certificate, std::int64_t timeoutMilliseconds);
    void StartSSLClientSide(const std::string& serverName, bool verifyChain, bool verifyHostName,
                            std::int64_t timeoutMilliseconds);
    SmHandshake ContinueSSLHandshake();
    std::string GetSSLHandshakeFailure() const;
    bool IsSSLEstablished() const;

    // Signals the end of the stream to the peer and ends the calls in progress. Only Close releases the descriptor; it
    // may have to wait for those calls, and for the peer during the linger time.
    void Shutdown();
    void Close();

private:
    bool IsBlocking(std::uint32_t mode) const;
    // Returns null for a plain connection, and also for a closed one so that the plain system call reports the error.
    CmWinSSLBase* GetSession(int descriptor) const;
    // These work like recv and send, but `block` overrides the socket's own mode. A timeout is reported as EAGAIN.
    ssize_t ReceivePlain(int descriptor, void* buffer, std::size_t count, bool blocking);
    ssize_t SendPlain(int descriptor, const void* data, std::size_t count, bool blocking);

    std::shared_ptr<CmSharedDescriptor> mSocket;
    std::shared_ptr<CmWinSSLBase> mSession;  // Null without TLS.
    sockaddr_storage mPeer{};
};

}  // namespace NmSocket
