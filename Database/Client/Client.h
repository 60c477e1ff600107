// The entry to the database for code in the server's process. A client owns its connections, a connection its tables,
// and a table its cursors. Closing one of them closes everything below it.
//
// One thread at a time may use a client. Failures throw the errors of Operations/ClientErrors.h. Closing never throws.
#pragma once

#include <list>

#include "Database/Client/ClientConnection.h"

namespace NmDatabase {

class CmClient {
public:
    // Throws CmClientError if the client is already open.
    void Open();
    void Close();
    bool IsOpen() const { return mOpen; }

    // The client must be open and the server running. The connection is valid until Disconnect or Close, and the server
    // object must live until then.
    CmClientConnection* Connect(const CmInProcessConnectionAttributes& attributes);
    CmClientConnection* Connect(CmServer& server) { return Connect(CmInProcessConnectionAttributes(server)); }
    // Ignores null and the connections of other clients.
    void Disconnect(const CmClientConnection* connection);

private:
    bool mOpen = false;
    std::list<CmClientConnection> mConnections;
};

}  // namespace NmDatabase
