// A server with one thread that accepts connections, and one further thread for each connection.
//
// A connection that cannot be started is refused, and the server continues. The prototype is told of that, and of the
// first failure to accept one. Stop gives the connections two seconds to finish and then shuts them down.
//
// Threads: only the owner may call Start and Stop, and never from a connection's hook. Failures: CmThreadSocketError.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>

#include "Primitives/Socket/SocketServer.h"
#include "Primitives/Socket/ThreadSocketConnection.h"
#include "Primitives/Thread/Thread.h"

namespace NmSocket {

class CmThreadSocketServer : public NmThread::CmThread, public CmThreadSocketTypes {
public:
    CmThreadSocketServer() = default;
    ~CmThreadSocketServer() override;

    // Returns the port. The arguments are those of CmStreamSocketServer::Open. The prototype is cloned for each
    // connection; the caller owns it and must keep it alive until Stop returns.
    std::uint16_t Start(std::uint16_t port, CmThreadSocketConnection& prototype, int addressFamily,
                        const std::string& certificate, bool reusePort);
    // Returns when every connection has ended and its object has been destroyed.
    void Stop();
    // Call this before Start. The default is that of CmStreamSocketServer.
    void SetMostConnections(std::size_t count) { mListener.SetMostConnections(count); }

protected:
    bool ThreadFunction(void* argument) override;

private:
    class CmServing;

    // Serves the next connection, if one arrives. Returns false if the server is short of resources and should pause.
    bool ServeNext(CmServing& serving);

    bool mStopped = true;
    bool mCannotAccept = false;  // Only the server's thread uses it.
    std::atomic<bool> mStopping{false};
    CmStreamSocketServer mListener;
    CmThreadSocketConnection* mPrototype = nullptr;
};

}  // namespace NmSocket
