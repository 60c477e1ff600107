// Creates TCP connections, optionally over TLS, and owns them until they are disconnected.
//
// Connect returns null if it is cancelled or times out, and throws on other failures. It tries the addresses of the
// host one after the other, as RFC 8305 describes: an address that does not accept within 250 ms, or does not finish
// the TLS handshake within a second, no longer keeps the next one waiting. The first connection wins. Each address has
// the full timeout, or all have one deadline. If all fail, the error is that of the address that got furthest.
//
// Threads: not thread-safe, but other threads can end a Connect through the cancel object. Failures: CmSocketError.
#pragma once

#include <poll.h>

#include <concepts>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "Primitives/Socket/SocketAddress.h"
#include "Primitives/Socket/SocketCancelObject.h"
#include "Primitives/Socket/SocketConnection.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

class CmStreamSocketClient {
public:
    CmStreamSocketClient() = default;
    CmStreamSocketClient(const CmStreamSocketClient&) = delete;
    CmStreamSocketClient& operator=(const CmStreamSocketClient&) = delete;
    virtual ~CmStreamSocketClient();

    void Open();
    // Disconnects all connections.
    void Close();

    // The client need not be open. A negative timeout means no limit. The connection is blocking, lingers for 5
    // seconds, and is owned by the client.
    CmStreamSocketConnection* Connect(std::uint16_t port, const std::string& host, NmTimeStamp::CmTimeSpan timeout,
                                      CmSocketCancelObject* cancel = nullptr);
    // One deadline covers the name lookup, all addresses and the TLS handshake.
    CmStreamSocketConnection* Connect(std::uint16_t port, const std::string& host, const NmThread::CmDeadline& deadline,
                                      CmSocketCancelObject* cancel = nullptr);
    // Closes and destroys the connection. Does nothing if it does not belong to this client.
    void Disconnect(CmStreamSocketConnection& connection);

    // Enables TLS for all later connections. It cannot be disabled again.
    void UseWinSSL() { mUseWinSSL = true; }
    // Enables TLS with options; only the options of the first call are used. The flags must be real bools, because a
    // string literal would otherwise convert to true.
    template <std::same_as<bool> Bool>
    void EnableWinSSL(Bool verifyHostName, Bool verifyChain, const std::string& serverName) {
        SetWinSSLOptions(verifyHostName, verifyChain, serverName);
    }
    void EnableWinSSL() { SetWinSSLOptions(true, true, std::string()); }
    // For callers that name a certificate store. This enables TLS but ignores its arguments.
    void EnableWinSSL(const std::string&, bool, const std::string&) { UseWinSSL(); }
    void EnableWinSSL(const std::string&, const std::string&, const std::string& = std::string()) { UseWinSSL(); }

    // Sets the name that the server's certificate must match. If it is empty, the host passed to Connect is used.
    void SetServerName(const std::string& name) { mServerName = name; }
    void SetVerifyHostName(bool verify) { mVerifyHostName = verify; }
    void SetVerifyChain(bool verify) { mVerifyChain = verify; }

private:
    enum class SmWait { Ready, TimedOut, Cancelled };
    struct SmLimit {
        NmTimeStamp::CmTimeSpan timeout;  // For each step, unless there is a deadline.
        std::optional<NmThread::CmDeadline> deadline;
    };
    // A connection attempt whose outcome is not known yet.
    struct SmPending {
        CmStreamSocketConnection connection;
        NmThread::CmDeadline deadline;
        short activity = POLLOUT;  // What it waits for.
        bool isShakingHands = false;
    };

    CmStreamSocketConnection* ConnectWithin(std::uint16_t port, const std::string& host, const SmLimit& limit,
                                            CmSocketCancelObject* cancel);
    // Returns false if it is cancelled or times out.
    bool ConnectToAny(std::uint16_t port, const std::string& host, const SmLimit& limit, CmSocketCancelObject& cancel,
                      CmStreamSocketConnection& connection);
    static SmPending DoConnect(const addrinfo& address, std::uint16_t port, const SmLimit& limit);
    // Moves the attempt that can continue first to the front. The call times out at the deadline or at that of an
    // attempt.
    static SmWait WaitForFirst(std::vector<SmPending>& pending, NmThread::CmDeadline deadline,
                               CmSocketCancelObject& cancel);
    // Goes on without blocking, and returns whether the connection is established.
    bool Continue(SmPending& attempt, const std::string& host, const SmLimit& limit) const;
    void SetWinSSLOptions(bool verifyHostName, bool verifyChain, const std::string& serverName);

    bool mOpen = false;
    std::list<CmStreamSocketConnection> mConnections;
    std::string mServerName;
    bool mVerifyHostName = true;
    bool mVerifyChain = true;
    bool mWinSSLOptionsSet = false;
    bool mUseWinSSL = false;
};

}  // namespace NmSocket
