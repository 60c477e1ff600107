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

// What the connections need of the server. Both methods are called from the socket server's threads, also during Start
// and Stop, so they must not wait for a lock that the caller of those two holds.
class ImSessionFactory {
public:
    virtual ~ImSessionFactory() = default;
    virtual std::unique_ptr<ImDirectRequestHandler> CreateSession() = 0;
    virtual bool IsStopping() const = 0;
};

struct SmSocketCommunicationSettings;

class CmSocketServer {
public:
    // Both must outlive this object. A connection ends this long after its client has vanished or has stopped reading
    // its response, so that others can use the tables that it held.
    CmSocketServer(ImSessionFactory& sessions, ImEventSink& events,
                   NmTimeStamp::CmTimeSpan peerTimeout = NmTimeStamp::CmTimeSpan::FromMinutes(2));
    ~CmSocketServer();

    // Logs the settings, and listens on all addresses if they have a port. It must not be listening already.
    void Start(const SmSocketCommunicationSettings& settings);
    // Returns when every connection has ended and its session is destroyed. If the factory says that the server is
    // stopping, that takes about two seconds at most, plus the operations that are under way.
    void Stop();
    // Returns the port that is open, or 0.
    std::uint16_t GetPort() const { return mPort; }

private:
    ImSessionFactory& mSessions;
    ImEventSink& mEvents;
    const NmTimeStamp::CmTimeSpan mPeerTimeout;
    std::unique_ptr<CmSocketWorker> mPrototype;
    std::unique_ptr<NmSocket::CmThreadSocketServer> mListener;  // Uses the prototype, so it is destroyed first.
    std::uint16_t mPort = 0;
};

}  // namespace NmDatabase
