/*
 * Prepares a client session and judges the server's certificate during the handshake. Start stores
 * the two verification choices first, because AcceptPeer reads them when the library calls back,
 * then hands the session to the base class, which drives it. A session that could not be created
 * is passed on as null, so both outcomes take the same path.
 */
#include "Primitives/Socket/Tls/WinSSLClient.h"

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

#include <utility>

#include "Primitives/Socket/Tls/WinSSLContext.h"

namespace NmSocket {
namespace {

// All clients share this context, which is never freed.
SSL_CTX* ClientContext() {
    static SSL_CTX* const context = NewSessionContext(TLS_client_method());
    return context;
}

bool IsAddress(const std::string& host) {
    in_addr ignored;
    return host.find(':') != host.npos || inet_pton(AF_INET, host.c_str(), &ignored) == 1;
}

}  // namespace

CmWinSSLClient::CmWinSSLClient(int socket, std::string serverName)
    : CmWinSSLBase(socket), mServerName(std::move(serverName)) {}

void CmWinSSLClient::Start(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
                           const SmCertificatePtr& clientCertificate) {
    mVerifyChain = verifyChain;
    mVerifyHostName = verifyHostName;
    const CmOpenSSLUse use;
    SSL* const session = use ? NewSession(ClientContext(), *this) : nullptr;
    if (session != nullptr) {
        SSL_set_connect_state(session);
        TrustSystemAuthorities(session);
        SSL_set_verify(session, SSL_VERIFY_PEER, nullptr);
        if (!IsAddress(mServerName)) {
            const bool finalDot = mServerName.ends_with('.');  // Server name indication excludes the final dot.
            SSL_set_tlsext_host_name(session, mServerName.substr(0, mServerName.size() - finalDot).c_str());
        }
        if (clientCertificate != nullptr) {
            // The chain is only borrowed from the certificate's context, so it is not freed here.
            // The final 1 allows an existing certificate and key to be replaced.
            STACK_OF(X509)* above = nullptr;
            SSL_CTX_get0_chain_certs(clientCertificate->GetServerContext(), &above);
            SSL_use_cert_and_key(session, clientCertificate->GetX509(), clientCertificate->GetKey(), above, 1);
        }
    }
    CmWinSSLBase::Start(session, timeoutMilliseconds);
}

bool CmWinSSLClient::Initialize(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
                                const SmCertificatePtr& clientCertificate) {
    Start(timeoutMilliseconds, verifyChain, verifyHostName, clientCertificate);
    return FinishHandshake();
}

bool CmWinSSLClient::AcceptPeer(X509_STORE_CTX* chain) {
    // The name is checked even if the chain is not.
    if (mVerifyHostName && !CertificateNamesHost(X509_STORE_CTX_get0_cert(chain), mServerName)) {
        X509_STORE_CTX_set_error(chain, X509_V_ERR_HOSTNAME_MISMATCH);
        return false;
    }
    return !mVerifyChain || X509_verify_cert(chain) == 1;
}

}  // namespace NmSocket
