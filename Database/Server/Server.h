// The media database as a server inside the host's process. See doc/database-server.md.
//
// It can be started again after it has stopped, or after a start has failed. Several servers may run in one process.
// Clients usually reach it through Client/ClientConnection.h, and must disconnect before it is destroyed.
//
// Thread-safe. Failures throw CmServerError.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Database/Operations/ProtocolVersion.h"
#include "Database/Server/ServerError.h"
#include "Primitives/Lock/PlainLock.h"

namespace NmDatabase {

class CmServerConfiguration;
class CmServerImpl;
class ImDirectRequestHandler;

// Without maintenance, nothing is repaired, archived or deleted in the background. That suits an export.
enum class SmMaintenance { With, Without };

// A session in the same process. The server and the client own it together.
using CmDirectConnection = std::shared_ptr<ImDirectRequestHandler>;

class CmServer {
public:
    CmServer();
    // Stops a running server, and ignores a failure of that.
    ~CmServer();
    CmServer(const CmServer&) = delete;
    CmServer& operator=(const CmServer&) = delete;

    // Takes a "database_server" document. Returns when the configured banks are loaded and all workers run.
    void Start(const std::string& configuration, SmMaintenance maintenance);
    void StartWithDefaults(SmMaintenance maintenance);
    // Waits for calls that are under way and closes the sessions, which refuse all further calls. The server has
    // stopped even if this throws. Does nothing unless the server is running.
    void Stop();
    // Returns the TCP port that is open, or 0. If the configuration names port 0, the system has chosen it.
    std::uint16_t GetPort() const;

    // Stop does not know of the session's clones, so destroy those first.
    CmDirectConnection Connect();
    // Closes the session. Does nothing if it is not an open session of this server.
    void Disconnect(const CmDirectConnection& connection);

    static CmProtocolVersion GetVersion() { return ProtocolVersion; }

private:
    void Start(const CmServerConfiguration& configuration, SmMaintenance maintenance);
    std::shared_ptr<CmServerImpl> GetImpl() const;

    mutable NmThread::CmPlainLock mLock;
    // If a start fails while a disk does not answer, the next start gets a new one.
    std::shared_ptr<CmServerImpl> mImpl NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
