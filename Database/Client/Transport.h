// How a client reaches a server in the same process: the attributes name the server, and the transport holds one of its
// sessions. The server object must outlive both. It may stop earlier; the session then refuses every call.
//
// One thread at a time may use a transport.
#pragma once

#include <memory>

#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Server/Server.h"

namespace NmDatabase {

class CmInProcessConnectionAttributes {
public:
    explicit CmInProcessConnectionAttributes(CmServer& server) : mServer(&server) {}
    bool operator==(const CmInProcessConnectionAttributes&) const = default;

    CmServer& GetServer() const { return *mServer; }

private:
    CmServer* mServer;
};

class CmDirectTransport {
public:
    // Throws CmServerError if the server is not running.
    explicit CmDirectTransport(const CmInProcessConnectionAttributes& attributes)
        : mServer(attributes.GetServer()), mSession(mServer.Connect()) {}
    ~CmDirectTransport() { mServer.Disconnect(mSession); }
    CmDirectTransport(const CmDirectTransport&) = delete;
    CmDirectTransport& operator=(const CmDirectTransport&) = delete;

    // Its operations run on the caller's thread.
    ImDirectRequestHandler& GetSession() const { return *mSession; }
    CmProtocolVersion GetVersion() const { return CmServer::GetVersion(); }

private:
    CmServer& mServer;
    const CmDirectConnection mSession;
};

}  // namespace NmDatabase
