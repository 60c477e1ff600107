// Makes TCP connections, over TLS when told so, and owns them until it disconnects them.
//
// A connect that was cancelled or ran out of time returns null; one that failed throws. Each address of the host is
// tried in turn, and the time-out counts for each.
//
// Threads: one at a time; others end a connect through the cancel object. Failures: CmSocketError.
#pragma once

#include <concepts>
#include <cstdint>
#include <list>
#include <string>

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
    // Disconnects everything.
    void Close();

    // The client need not be open. A negative time-out is no limit. The connection is blocking, lingers for 5 seconds
    // and belongs to the client.
    CmStreamSocketConnection* Connect(std::uint16_t port, const std::string& host, NmTimeStamp::CmTimeSpan timeout,
                                      CmSocketCancelObject* cancel = nullptr);
    // Closes and destroys a connection of this client; others are left alone.
    void Disconnect(CmStreamSocketConnection& connection);

    // TLS for all later connects; nothing turns it off again.
    void UseWinSSL() { mUseWinSSL = true; }
    // The same with options, of which only the first call's count. Takes exact bools, since a text would pass as true.
    template <std::same_as<bool> Bool>
    void EnableWinSSL(Bool verifyHostName, Bool verifyChain, const std::string& serverName) {
        SetWinSSLOptions(verifyHostName, verifyChain, serverName);
    }
    void EnableWinSSL() { SetWinSSLOptions(true, true, std::string()); }
    // Older callers name a certificate store, which has no effect: server name and both checks stay as they are.
    void EnableWinSSL(const std::string&, bool, const std::string&) { UseWinSSL(); }
    void EnableWinSSL(const std::string&, const std::string&, const std::string& = std::string()) { UseWinSSL(); }

    // The name that the server's certificate must show; when empty, the host given to Connect.
    void SetServerName(const std::string& name) { mServerName = name; }
    void SetVerifyHostName(bool verify) { mVerifyHostName = verify; }
    void SetVerifyChain(bool verify) { mVerifyChain = verify; }

private:
    enum class SmAttempt { Connected, TimedOut, Cancelled };

    // False when cancelled or out of time.
    bool ConnectToAny(std::uint16_t port, const std::string& host, NmTimeStamp::CmTimeSpan timeout,
                      CmSocketCancelObject& cancel, CmStreamSocketConnection& connection);
    SmAttempt DoConnect(const addrinfo& address, CmStreamSocketConnection& connection, const std::string& host,
                        NmTimeStamp::CmTimeSpan timeout, CmSocketCancelObject& cancel);
    SmAttempt ShakeHands(CmStreamSocketConnection& connection, const std::string& host, NmTimeStamp::CmTimeSpan timeout,
                         CmSocketCancelObject& cancel);
    static SmAttempt WaitUntilReady(int descriptor, short activity, const NmThread::CmDeadline& deadline,
                                    CmSocketCancelObject& cancel);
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
