// Serves one TCP connection of the database, one request after the other.
//
// The socket server clones a prototype for each connection, and the clone gets a new session. That session is destroyed
// as soon as serving ends, so that other clients do not wait for what it holds. No exception of any kind leaves the
// worker's thread.
//
// The worker blocks in its reads and writes, which saves a poll for each request. Stop ends a read at once. An
// operation that has run is still answered, so that a listener gets its last event; the socket server cuts off a peer
// that does not take the answer.
//
// A further client takes the place of one that has not logged in yet if too many of those are waiting, if no thread can
// be started, or if three quarters of the process's descriptors are in use. In the last case, the client is told so and
// refused if there is nobody whose place it could take. The rest is for what the accepted ones will open. This happens
// on the server's thread, so that strangers cannot arrive faster than others make room for them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <limits>
#include <memory>
#include <optional>
#include <string>

#include "Database/Events/EventSeries.h"
#include "Database/SocketServer/PendingLogins.h"
#include "Database/SocketServer/SecureRequestHandler.h"
#include "Database/SocketServer/SocketServer.h"
#include "Primitives/Socket/ThreadSocketConnection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Deadline.h"

namespace NmDatabase {

class CmSocketWorker final : public NmSocket::CmThreadSocketConnection, private ImPeer {
public:
    // Creates a prototype, which has no session.
    CmSocketWorker(ImSessionFactory& sessions, ImEventSink& events, const SmLogins& logins,
                   const SmClientTimeouts& timeouts, std::size_t readBufferSize, std::size_t writeBufferSize);
    ~CmSocketWorker() override;
    void OnNotServed(const std::exception& error) override;

    std::unique_ptr<CmThreadSocketConnection> Clone() override;
    void Start(NmSocket::CmStreamSocketConnection& connection, NmSocket::SmFinishedConnections& owner) override;
    void OnRound() override;
    void Stop() override;
    // Throws NmError::CmError while the server is stopping, and if the client takes too long to log in.
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode) override;

private:
    CmSocketWorker(const CmSocketWorker& prototype);

    bool Serve() override;
    void OnServeStart() override;
    bool OnServeEnd() override;
    void ReadyForRead() override;

    const SmConnectionDescription* Describe() override;
    bool HasLeft() override { return HasPeerClosed(); }
    void DelayFailedLogin() override;
    bool BeginsRefusals(SmEventId event, const std::string& reason) override;

    void ThrowIfServerIsStopping() const;
    // If the system has no thread left, a client that has not logged in makes room.
    void StartThread(NmSocket::CmStreamSocketConnection& connection, NmSocket::SmFinishedConnections& owner);
    // Serves the client until it has logged in.
    void AwaitLogin();
    std::size_t ReadUntil(const NmThread::CmDeadline& deadline, void* buffer, std::size_t count);
    // Ends another client's connection if the new one, which has that descriptor, needs the room.
    void MakeRoom(int descriptor);
    // Returns the number of descriptors that the process uses. It may be too small as long as it is less than `most`.
    int CountDescriptors(int newest, int most);
    void Refuse();

    ImSessionFactory& mSessions;
    ImEventSink& mEvents;
    SmConnectionDescription mClient;  // Its host name is empty until it is needed.
    std::optional<CmSecureRequestHandler> mHandler;
    std::optional<NmThread::CmDeadline> mLoginDeadline;  // Set while the client has to log in.
    std::string mReasonToRefuse;                         // Empty if there is room for the client.

    NmThread::CmCondition mStopped{/*initiallySet=*/false, /*autoReset=*/false};

    static constexpr std::size_t MostPendingLogins = 512;

    // Shared by the workers of a server.
    struct SmShared {
        SmShared(const SmLogins& logins, const SmClientTimeouts& timeouts)
            : logins(logins),
              timeouts(timeouts),
              // An attacker may have countless addresses.
              refusals({.quiet = timeouts.refusals,
                        .longest = NmTimeStamp::CmTimeSpan::FromMinutes(60),
                        .most = 100,
                        .otherReason = "Clients were refused",
                        .otherSource = "any address"}) {}

        const SmLogins logins;
        const SmClientTimeouts timeouts;
        CmPendingLogins pendingLogins;
        CmPendingLogins refused;  // Clients that are still being told.
        CmEventSeries refusals;
        // Only the server's thread uses it. It falls while clients that do not log in use up the system's threads.
        std::size_t mostPendingLogins = MostPendingLogins;
        // What the process uses, estimated from the last count and the connections since then. Only the server's thread
        // uses it.
        int usedDescriptors = std::numeric_limits<int>::max() / 2;
    };
    const std::shared_ptr<SmShared> mShared;
};

}  // namespace NmDatabase
