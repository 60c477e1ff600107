// Turns a request into a call of a session, and the result into a response. See doc/database-protocol.md.
//
// One thread at a time. An NmError::CmError of the session becomes a failure response, and the handler stays usable.
// Any exception that leaves the handler means that the request has no response, and the connection must end.
#pragma once

#include <memory>

#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Packets/Responses.h"
#include "Database/SocketServer/Peer.h"

namespace NmDatabase {

class CmRequestHandler {
public:
    explicit CmRequestHandler(std::unique_ptr<ImDirectRequestHandler> session) : mSession(std::move(session)) {}

    // Throws CmRequestError (Malformed) if no request has this id.
    static void CheckRequestId(SmRequestId id);
    // Reads the body of the request whose header the caller has read, and runs it.
    CmResponse HandleRequest(SmRequestId id, CmPacketReader& reader, ImPeer& peer);

private:
    const std::unique_ptr<ImDirectRequestHandler> mSession;
};

}  // namespace NmDatabase
