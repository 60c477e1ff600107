// The client's side of a TLS session.
//
// The server's certificate is checked inside the handshake: no byte of the user leaves before both checks passed.
// Trusted are the authorities of the system, or those that SSL_CERT_FILE and SSL_CERT_DIR name; a change to them counts
// from the next session on.
#pragma once

#include <cstdint>
#include <string>

#include "Primitives/Socket/Tls/WinSSL.h"

namespace NmSocket {

class CmWinSSLClient : public CmWinSSLBase {
public:
    // The name that the certificate must show, and that the server is told unless it is an address.
    CmWinSSLClient(int socket, std::string serverName);

    // Only begins; go on with ContinueHandshake.
    void Start(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
               const SmCertificatePtr& clientCertificate = nullptr);
    // The whole handshake.
    bool Initialize(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
                    const SmCertificatePtr& clientCertificate = nullptr);

private:
    bool AcceptPeer(X509_STORE_CTX* chain) override;

    const std::string mServerName;
    bool mVerifyChain = true;
    bool mVerifyHostName = true;
};

}  // namespace NmSocket
