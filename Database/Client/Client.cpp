/*
 * Keeps a client's connections in a list, together with a flag that says whether new ones may be
 * made. Connect needs a preceding Open and appends to the list, and Disconnect erases one entry.
 * Close erases them all and resets the flag, after which Open works again.
 */
#include "Database/Client/Client.h"

#include "Database/Client/ClientSupport.h"

using NmError::CmError;

namespace NmDatabase {

void CmClient::Open() {
    if (mOpen)
        NM_THROW(CmClientError, "Error opening database client!", SmClientErrorKind::Client,
                 CmError(NM_LOCATION, "Client has already been opened!"));
    mOpen = true;
}

void CmClient::Close() {
    mConnections.clear();
    mOpen = false;
}

CmClientConnection* CmClient::Connect(const CmInProcessConnectionAttributes& attributes) {
    if (!mOpen)
        NM_THROW(CmClientConnectionError, "Error connecting to server", CmClientConnectionError::Connect,
                 CmError(NM_LOCATION, "Client has not been opened!"));
    // A list keeps its elements in place, so the returned pointer survives later calls of Connect
    // and the removal of other connections.
    return NmClient::Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::Connect,
                                                   "Error opening connection to server!",
                                                   [&] { return &mConnections.emplace_back(attributes); });
}

void CmClient::Disconnect(const CmClientConnection* connection) {
    const auto found = NmClient::FindByAddress(mConnections, connection);
    if (found != mConnections.end()) mConnections.erase(found);
}

}  // namespace NmDatabase
