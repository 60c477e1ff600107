/*
 * Prepares a server session from the certificate's shared context and lets the caller's function
 * judge client certificates. Start stores the certificate and the check before the handshake,
 * during which AcceptPeer calls the check. The base class then drives the session, which is null
 * if there was no certificate or creation failed.
 */
#include "Primitives/Socket/Tls/WinSSLServer.h"

#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

#include <utility>

#include "Primitives/Socket/Tls/WinSSLContext.h"

namespace NmSocket {

void CmWinSSLServer::Start(std::int64_t timeoutMilliseconds, const SmCertificatePtr& certificate, SmClientCheck check) {
    mCertificate = certificate;
    mCheck = std::move(check);
    const CmOpenSSLUse use;
    SSL* const session = use && certificate != nullptr ? NewSession(certificate->GetServerContext(), *this) : nullptr;
    if (session != nullptr) {
        SSL_set_accept_state(session);
        if (mCheck) {
            // This requests a certificate without demanding one, so a client that has none can
            // still complete the handshake.
            SSL_set_verify(session, SSL_VERIFY_PEER, nullptr);
            TrustSystemAuthorities(session);
            // A client that resumes a session would not send its certificate again.
            SSL_set_options(session, SSL_OP_NO_TICKET);
        }
    }
    CmWinSSLBase::Start(session, timeoutMilliseconds);
}

bool CmWinSSLServer::Initialize(std::int64_t timeoutMilliseconds, const SmCertificatePtr& certificate,
                                SmClientCheck check) {
    Start(timeoutMilliseconds, certificate, std::move(check));
    return FinishHandshake();
}

bool CmWinSSLServer::Initialize(const SmCertificatePtr& certificate, bool requestClientCertificate,
                                std::int64_t timeoutMilliseconds) {
    return Initialize(timeoutMilliseconds, certificate,
                      requestClientCertificate ? SmClientCheck(AcceptAnyClientCertificate) : SmClientCheck());
}

bool CmWinSSLServer::AcceptAnyClientCertificate(const X509*, bool) { return true; }

bool CmWinSSLServer::AcceptPeer(X509_STORE_CTX* chain) {
    // A bad chain does not end the handshake by itself, since the check receives the verdict and
    // decides. The check is not empty here, because Start requests certificates only if it is set.
    const bool valid = X509_verify_cert(chain) == 1;
    return mCheck(X509_STORE_CTX_get0_cert(chain), valid);
}

}  // namespace NmSocket
