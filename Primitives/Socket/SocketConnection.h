// One TCP connection as a byte stream, plain or over TLS.
//
// Read answers at least one byte or throws; in the non-blocking mode 0 says that nothing waits. A peer that closed the
// connection makes it throw code 12 over code 1. Write answers the full count or throws in the blocking mode and, since
// a record cannot be sent in part, always over TLS; else it may take less.
//
// Copies share the socket, its mode and its TLS session. Close ends all of them; so does the end of the last copy.
//
// Threads: one reader and one writer at a time, also over TLS; neither waits for the other. Close may be called from
// any thread: reads, writes and waits in progress end first. Failures: CmSocketError.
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
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

class CmSharedDescriptor;

class CmStreamSocketConnection : public ImSocket, public NmCommon::ImInputOutputStream {
public:
    CmStreamSocketConnection();
    // Takes over a blocking descriptor that is connected, or about to be.
    CmStreamSocketConnection(int descriptor, const sockaddr_storage& peer);
    CmStreamSocketConnection(const CmStreamSocketConnection&);
    CmStreamSocketConnection& operator=(const CmStreamSocketConnection&);
    ~CmStreamSocketConnection() override;

    int GetDescriptor() const override;
    void GetDescriptors(std::list<int>& descriptors) const override;

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override {}

    // Each flag says whether to wait for that, and afterwards whether it occurred; the answer is whether any did.
    // A negative time-out is no limit. Who waits for an exception alone is told of the end of the connection by it.
    bool Wait(bool& read, bool& write, bool& exception, NmTimeStamp::CmTimeSpan timeout);

    // 0 and 1 blocking, 2 non-blocking.
    void SetMode(int mode);
    // For reads and for writes in the blocking mode. Zero and negative spans are no limit.
    void SetTimeout(NmTimeStamp::CmTimeSpan timeout);
    void SetLingerValue(bool on, NmTimeStamp::CmTimeSpan linger);
    void SetReceiveBufferSize(std::uint32_t bytes);
    void SetSendBufferSize(std::uint32_t bytes);
    void SetTCPNoDelay(bool on);

    // The peer's name, or its address where it has none.
    std::string GetRemoteHostname() const;
    std::string GetRemoteAddress() const;
    std::string GetPeerAddress() const { return GetRemoteAddress(); }
    std::uint16_t GetRemotePort() const;

    // The client's side of TLS, to be called before any other thread uses the connection. Throws code 22.
    void InitializeSSL(const std::string& serverName, bool verifyChain, bool verifyHostName, bool useSSL,
                       std::int64_t timeoutMilliseconds);
    // The server's side; a failure closes the connection. The name and the two flags have no effect.
    void InitializeSSLServerSideConnection(const SmCertificatePtr& certificate, const std::string& name,
                                           bool verifyChain, bool verifyHostName, std::int64_t timeoutMilliseconds);
    // The same for who has other peers to wait for meanwhile: start it, then call ContinueSSLHandshake until it answers
    // Done or Failed, each time after the socket became ready for what it asks. Keeping the time-out is up to the
    // caller; the session needs it for later writes (see CmWinSSLBase::Send).
    void StartSSLServerSide(const SmCertificatePtr& certificate, std::int64_t timeoutMilliseconds);
    void StartSSLClientSide(const std::string& serverName, bool verifyChain, bool verifyHostName,
                            std::int64_t timeoutMilliseconds);
    SmHandshake ContinueSSLHandshake();
    bool IsSSLEstablished() const;

    // Tells the peer that nothing more will come, and ends the calls that are in progress. Only Close gives up the
    // descriptor; it may have to wait for such calls, and for the peer as long as the connection lingers.
    void Shutdown();
    void Close();

private:
    bool IsBlocking(std::uint32_t mode) const;
    // Null for plain connections and for closed ones, whose plain calls then fail as they should.
    CmWinSSLBase* GetSession(int descriptor) const;
    // As recv and send, but a call that is to block does so whatever the socket's own mode; EAGAIN is its time-out.
    ssize_t ReceivePlain(int descriptor, void* buffer, std::size_t count, bool blocking);
    ssize_t SendPlain(int descriptor, const void* data, std::size_t count, bool blocking);

    std::shared_ptr<CmSharedDescriptor> mSocket;
    std::shared_ptr<CmWinSSLBase> mSession;  // null without TLS
    sockaddr_storage mPeer{};
};

}  // namespace NmSocket
