// The server side of a TLS session. It uses TLS 1.2.
#pragma once

#include <cstdint>
#include <functional>

#include "Primitives/Socket/Tls/WinSSL.h"

namespace NmSocket {

class CmWinSSLServer : public CmWinSSLBase {
public:
    // Decides whether to accept a client's certificate. It is not called if the client presents none.
    using SmClientCheck = std::function<bool(const X509* certificate, bool chainValid)>;

    explicit CmWinSSLServer(int socket) : CmWinSSLBase(socket) {}

    // Starts the handshake. Continue it with ContinueHandshake. Without a check, clients are not asked for a
    // certificate.
    void Start(std::int64_t timeoutMilliseconds, const SmCertificatePtr& certificate, SmClientCheck check = nullptr);
    // Performs the whole handshake.
    bool Initialize(std::int64_t timeoutMilliseconds, const SmCertificatePtr& certificate, SmClientCheck check);
    bool Initialize(const SmCertificatePtr& certificate, bool requestClientCertificate,
                    std::int64_t timeoutMilliseconds);

    // Accepts any certificate. This only makes the client present one; it does not authenticate the client.
    static bool AcceptAnyClientCertificate(const X509* certificate, bool chainValid);

private:
    bool AcceptPeer(X509_STORE_CTX* chain) override;

    SmCertificatePtr mCertificate;
    SmClientCheck mCheck;
};

}  // namespace NmSocket
