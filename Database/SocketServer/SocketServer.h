// The database's TCP port. Each connection gets a thread and a session of its own.
//
// Only the owner may call Start and Stop. Failures throw NmError::CmError; the failure of a connection ends only that
// connection.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Database/Events/EventSink.h"
#include "Database/Operations/DirectRequestHandler.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {
class CmThreadSocketServer;
}

namespace NmDatabase {

class CmSocketWorker;
class CmTokenFile;

// What the connections need of the server. Both methods are called from the socket server's threads, also during Start
// and Stop, so they must not wait for a lock that the caller of those two holds.
class ImSessionFactory {
public:
    virtual ~ImSessionFactory() = default;
    virtual std::unique_ptr<ImDirectRequestHandler> CreateSession() = 0;
    virtual bool IsStopping() const = 0;
};

struct SmSocketCommunicationSettings;

struct SmClientTimeouts {
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;

    // A connection ends this long after its client has vanished or has stopped reading its response, so that others can
    // use the tables that it held.
    CmTimeSpan vanished = CmTimeSpan::FromMinutes(2);
    // A connection ends if its client has not logged in by then.
    CmTimeSpan login = CmTimeSpan::FromSeconds(10);
    // How long the answer to a failed login is held back.
    CmTimeSpan failedLogin = CmTimeSpan::FromSeconds(1);
    // The refusals of an address are reported as one series until it has been quiet for this long.
    CmTimeSpan refusals = CmTimeSpan::FromMinutes(1);
};

class CmSocketServer {
public:
    // Both references must outlive this object.
    CmSocketServer(ImSessionFactory& sessions, ImEventSink& events, const SmClientTimeouts& timeouts = {});
    ~CmSocketServer();

    // Throws if the port cannot be opened, such as because another server uses it. Call this before anything that such
    // a server may be using is touched. Clients are refused until Start.
    static void CheckPort(const SmSocketCommunicationSettings& settings);
    // Logs the settings, and listens on all addresses if they have a port. It must not be listening already. The file
    // with the tokens is the one that the environment names now.
    void Start(const SmSocketCommunicationSettings& settings);
    // Returns when every connection has ended and its session is destroyed. If the factory says that the server is
    // stopping, that takes about two seconds at most, plus the operations that are under way.
    void Stop();
    // Returns the port that is open, or 0.
    std::uint16_t GetPort() const { return mPort; }

private:
    void ReportUnsafeLogins(const SmSocketCommunicationSettings& settings, const CmTokenFile& tokens);

    ImSessionFactory& mSessions;
    ImEventSink& mEvents;
    const SmClientTimeouts mTimeouts;
    std::unique_ptr<CmSocketWorker> mPrototype;
    std::unique_ptr<NmSocket::CmThreadSocketServer> mListener;  // Uses the prototype, so it is destroyed first.
    std::uint16_t mPort = 0;
};

}  // namespace NmDatabase
