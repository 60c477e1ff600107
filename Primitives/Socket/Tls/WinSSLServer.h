// The server's side of a TLS session. It speaks TLS 1.2.
#pragma once

#include <cstdint>
#include <functional>

#include "Primitives/Socket/Tls/WinSSL.h"

namespace NmSocket {

class CmWinSSLServer : public CmWinSSLBase {
public:
    // Decides on a client's certificate, told whether its chain is valid. Not called for a client without one.
    using SmClientCheck = std::function<bool(const X509* certificate, bool chainValid)>;

    explicit CmWinSSLServer(int socket) : CmWinSSLBase(socket) {}

    // Only begins; go on with ContinueHandshake. Without a check no client is asked for a certificate.
    void Start(std::int64_t timeoutMilliseconds, const SmCertificatePtr& certificate, SmClientCheck check = nullptr);
    // The whole handshake.
    bool Initialize(std::int64_t timeoutMilliseconds, const SmCertificatePtr& certificate, SmClientCheck check);
    bool Initialize(const SmCertificatePtr& certificate, bool requestClientCertificate,
                    std::int64_t timeoutMilliseconds);

    // Takes any certificate: it only makes the client show one, and is no login.
    static bool AcceptAnyClientCertificate(const X509* certificate, bool chainValid);

private:
    bool AcceptPeer(X509_STORE_CTX* chain) override;

    SmCertificatePtr mCertificate;
    SmClientCheck mCheck;
};

}  // namespace NmSocket
