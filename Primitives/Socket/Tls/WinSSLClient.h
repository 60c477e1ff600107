// The client side of a TLS session.
//
// The server's certificate is verified during the handshake, so no application data is sent before the chain and the
// name have been checked. The trusted authorities are the system's, or those named by SSL_CERT_FILE and SSL_CERT_DIR.
// Changes to them apply to new sessions.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Socket/Tls/WinSSL.h"

namespace NmSocket {

class CmWinSSLClient : public CmWinSSLBase {
public:
    // The certificate must match serverName. The name is also sent to the server, unless it is an IP address.
    CmWinSSLClient(int socket, std::string serverName);

    // Starts the handshake. Continue it with ContinueHandshake.
    void Start(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
               const SmCertificatePtr& clientCertificate = nullptr);
    // Performs the whole handshake.
    bool Initialize(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
                    const SmCertificatePtr& clientCertificate = nullptr);

private:
    bool AcceptPeer(X509_STORE_CTX* chain) override;

    const std::string mServerName;
    bool mVerifyChain = true;
    bool mVerifyHostName = true;
};

}  // namespace NmSocket
