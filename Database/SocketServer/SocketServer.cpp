/*
 * Opens the database's port and keeps the prototype from which the listener clones a worker for
 * each connection. Start turns the settings into the logins that the workers share, builds the
 * prototype, opens the port and then warns about risky logins. Stop goes the other way: the
 * listener ends before the prototype that it uses. Without a port in the settings, Start only logs
 * them, and GetPort stays 0.
 */
#include "Database/SocketServer/SocketServer.h"

#include <limits>
#include <new>

#include "Database/Documents/ServerSections.h"
#include "Database/SocketServer/SocketWorker.h"
#include "Primitives/Socket/ThreadSocketServer.h"

namespace NmDatabase {
namespace {

constexpr int EveryAddressFamily = 0;

}  // namespace

CmSocketServer::CmSocketServer(ImSessionFactory& sessions, ImEventSink& events, const SmClientTimeouts& timeouts)
    : mSessions(sessions),
      mEvents(events),
      mTimeouts(timeouts),
      mListener(std::make_unique<NmSocket::CmThreadSocketServer>()) {
    // The workers refuse clients for whom there is no room, and tell them why.
    mListener->SetMostConnections(std::numeric_limits<std::size_t>::max());
}

// It is defined here because the header only declares the worker and the listener, and their
// unique_ptr members need the complete types to destroy them.
CmSocketServer::~CmSocketServer() = default;

void CmSocketServer::CheckPort(const SmSocketCommunicationSettings& settings) {
    if (!settings.port) return;
    // The temporary server lasts only until the end of this statement, so a port that could be
    // opened is not kept.
    NmSocket::CmStreamSocketServer().Open(*settings.port, EveryAddressFamily, settings.serverCertificateHash,
                                          /*reusePort=*/false);
}

void CmSocketServer::Start(const SmSocketCommunicationSettings& settings) {
    std::uint16_t methods = 0;
    if (settings.anonymousEnabled) methods |= SmAuthenticationMethod::Anonymous;
    if (settings.tokenEnabled) methods |= SmAuthenticationMethod::Token;
    // Only the path is fixed here. The file itself is read at each login, so changes to it need no
    // restart.
    const CmTokenFile tokens(settings.tokenEnabled ? CmTokenFile::GetPathFromEnvironment() : std::string());
    const std::string& certificate = settings.serverCertificateHash;

    mEvents.LogInfo("Starting socket server.");
    mEvents.LogInfo("  Certificate    : " + (certificate.empty() ? "(none)" : certificate));
    mEvents.LogInfo("  Port           : " + std::to_string(settings.port.value_or(0)));
    mEvents.LogInfo("  Authentication : " + std::to_string(methods));
    if (!settings.port) return;

    std::unique_ptr<CmSocketWorker> prototype;
    try {
        prototype = std::make_unique<CmSocketWorker>(mSessions, mEvents, SmLogins{methods, tokens}, mTimeouts,
                                                     settings.readCacheSize, settings.writeCacheSize);
    } catch (const std::bad_alloc&) {
        // The prototype is created with both cache sizes, so sizes that cannot be allocated show
        // up here and become the CmError that callers expect.
        NM_THROW(NmError::CmError, "The cache sizes of the socket server are too large!");
    }
    mPort = mListener->Start(*settings.port, *prototype, EveryAddressFamily, certificate, /*reusePort=*/false);
    // The prototype is kept only once the port is open; if that throws, the local pointer destroys
    // it and mPort stays 0. Moving the pointer leaves the object where it is, so the listener's
    // reference stays valid.
    mPrototype = std::move(prototype);
    ReportUnsafeLogins(settings, tokens);
}

// Only warns, and the server keeps running. It comes after the port is open because the messages
// name mPort.
void CmSocketServer::ReportUnsafeLogins(const SmSocketCommunicationSettings& settings, const CmTokenFile& tokens) {
    const auto warn = [&](const std::string& message) {
        mEvents.PostEvent({SmEventId::UnsafePort, SmSeverity::Warning, message});
    };
    if (settings.anonymousEnabled)
        warn("Port " + std::to_string(mPort) +
             " is open on every address of this machine, and accepts clients without a login! Each of them is the "
             "database's administrator.");
    if (!settings.tokenEnabled) return;
    if (const std::string problem = tokens.GetProblem(); !problem.empty())
        warn("No client can log in with a token! " + problem);
    if (settings.serverCertificateHash.empty())
        warn("Clients of port " + std::to_string(mPort) +
             " send their tokens in the clear, because the document has no 'serverCertificateHash'!");
}

void CmSocketServer::Stop() {
    // This returns when the connections have ended. Until then the listener may still clone the
    // prototype, so the reset must come last.
    mListener->Stop();
    mPort = 0;
    mPrototype.reset();
}

}  // namespace NmDatabase
