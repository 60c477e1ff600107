#include "Database/SocketServer/SocketServer.h"

#include <limits>
#include <new>

#include "Database/Documents/ServerSections.h"
#include "Database/SocketServer/SocketWorker.h"
#include "Primitives/Socket/ThreadSocketServer.h"

namespace NmDatabase {

CmSocketServer::CmSocketServer(ImSessionFactory& sessions, ImEventSink& events, NmTimeStamp::CmTimeSpan peerTimeout)
    : mSessions(sessions),
      mEvents(events),
      mPeerTimeout(peerTimeout),
      mListener(std::make_unique<NmSocket::CmThreadSocketServer>()) {
    // The workers refuse clients for whom there is no room, and tell them why.
    mListener->SetMostConnections(std::numeric_limits<std::size_t>::max());
}

CmSocketServer::~CmSocketServer() = default;

void CmSocketServer::Start(const SmSocketCommunicationSettings& settings) {
    constexpr int everyAddressFamily = 0;
    std::uint16_t methods = 0;
    if (settings.anonymousEnabled) methods |= SmAuthenticationMethod::Anonymous;
    if (settings.tokenEnabled) methods |= SmAuthenticationMethod::Token;
    const std::string& certificate = settings.serverCertificateHash;

    mEvents.LogInfo("Starting socket server.");
    mEvents.LogInfo("  Certificate    : " + (certificate.empty() ? "(none)" : certificate));
    mEvents.LogInfo("  Port           : " + std::to_string(settings.port.value_or(0)));
    mEvents.LogInfo("  Authentication : " + std::to_string(methods));
    if (!settings.port) return;

    std::unique_ptr<CmSocketWorker> prototype;
    try {
        prototype = std::make_unique<CmSocketWorker>(mSessions, mEvents, methods, settings.readCacheSize,
                                                     settings.writeCacheSize, mPeerTimeout);
    } catch (const std::bad_alloc&) {
        NM_THROW(NmError::CmError, "The cache sizes of the socket server are too large!");
    }
    mPort = mListener->Start(*settings.port, *prototype, everyAddressFamily, certificate, /*reusePort=*/false);
    mPrototype = std::move(prototype);
}

void CmSocketServer::Stop() {
    mListener->Stop();
    mPort = 0;
    mPrototype.reset();
}

}  // namespace NmDatabase
