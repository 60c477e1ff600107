// A pair of connected sockets for tests, either plain or over TLS.
#pragma once

#include <netinet/in.h>

#include <future>
#include <vector>

#include "Primitives/Socket/SocketClient.h"
#include "Testing/Network.h"
#include "Testing/TestAuthority.h"

namespace NmSocket {

// This must be initialized before any test makes the process load its trusted certificates.
inline const NmTesting::CmTestAuthority& authority = NmTesting::TrustedAuthority();

enum class SmLink { Plain, Secure };

inline SmCertificatePtr LocalhostCertificate() {
    static const SmCertificatePtr certificate = CmCertificate::FromPEM(authority.Issue({.names = {"localhost"}}));
    return certificate;
}

// Accepts the next connection and returns the server's end.
inline CmStreamSocketConnection AcceptFrom(const NmTesting::CmListener& listener, SmLink link) {
    sockaddr_storage peer{};
    CmStreamSocketConnection connection(listener.Accept().Release(), peer);
    if (link == SmLink::Secure) connection.InitializeSSLServerSideConnection(LocalhostCertificate(), "", true, true, 0);
    return connection;
}

// The codes of the socket errors in an error chain. An integrity error may be the last element.
using SmCodes = std::vector<std::uint32_t>;
template <class Call>
SmCodes CodesOf(Call&& call) {
    SmCodes codes;
    try {
        call();
    } catch (const CmSocketError& error) {
        for (const NmError::CmError* each = &error; each != nullptr; each = each->GetNestedError()) {
            if (const auto* ours = dynamic_cast<const CmSocketError*>(each)) codes.push_back(ours->GetErrorCode());
            if (const auto* integrity = dynamic_cast<const NmError::CmIntegrityError*>(each))
                codes.push_back(integrity->GetErrorCode());
        }
    }
    return codes;
}

class CmConnectedPair {
public:
    explicit CmConnectedPair(SmLink link) {
        const NmTesting::CmListener listener;
        auto accepted = std::async(std::launch::async, [&] { return AcceptFrom(listener, link); });
        if (link == SmLink::Secure) mClient.EnableWinSSL(true, true, "localhost");
        near = mClient.Connect(listener.GetPort(), "127.0.0.1", NmTimeStamp::CmTimeSpan::FromSeconds(20));
        far = accepted.get();
    }

    CmStreamSocketConnection* near = nullptr;  // The client's end.
    CmStreamSocketConnection far;

private:
    CmStreamSocketClient mClient;
};

}  // namespace NmSocket
