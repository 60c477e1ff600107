// A server with a thread that accepts connections and one more for each connection that it serves.
//
// Connections that fail to start are refused; the server goes on. Stop gives the connections two seconds to come to
// an end by themselves, then cuts them off.
//
// Threads: Start and Stop belong to the owner; neither may be called from a hook of a connection.
// Failures: CmThreadSocketError.
#pragma once

#include <atomic>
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

    // Answers the port; arguments as for CmStreamSocketServer::Open. The prototype is cloned for each connection. It
    // stays the caller's and must outlive the run.
    std::uint16_t Start(std::uint16_t port, CmThreadSocketConnection& prototype, int addressFamily,
                        const std::string& certificate, bool reusePort);
    // Every connection has ended and its object is destroyed afterwards.
    void Stop();

protected:
    bool ThreadFunction(void* argument) override;

private:
    class CmServing;

    // Serves the next connection, if one comes. False when the server is short of something, which takes a while.
    bool ServeNext(CmServing& serving);

    bool mStopped = true;
    std::atomic<bool> mStopping{false};
    CmStreamSocketServer mListener;
    CmThreadSocketConnection* mPrototype = nullptr;
};

}  // namespace NmSocket
