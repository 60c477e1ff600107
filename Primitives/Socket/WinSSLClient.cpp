/*
 * Sets up the client side of a TLS connection and decides whether to accept the server's
 * certificate. Start takes a session from the context that all clients share, configures it and
 * only then hands it to the base class. FinishHandshake drives the handshake, during which the TLS
 * library calls back into AcceptPeer, so the flags and the server name must be set before. The
 * shared context is built anew when the time of the authorities' file or folder has changed.
 */
#include "Primitives/Socket/WinSSLClient.h"

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <utility>

#include "Primitives/Socket/WinSSLContext.h"
#include "Primitives/Thread/CriticalSection.h"

namespace NmSocket {
namespace {

// All clients share a context, with the authorities that it has read: until those that the system trusts change.
class CmClientContext {
public:
    SSL* NewSession(CmWinSSLBase& owner) {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        // Taken before the context reads the files: if they change meanwhile, the older time is
        // kept and the next call builds the context again.
        const SmChanges changes{GetLastChange(X509_get_default_cert_file_env(), X509_get_default_cert_file()),
                                GetLastChange(X509_get_default_cert_dir_env(), X509_get_default_cert_dir())};
        if (mContext == nullptr || changes != mRead) {
            SSL_CTX_free(mContext);  // its sessions keep it
            mContext = NewSessionContext(TLS_client_method());
            // The next session tries again when the file could not be read, for want of descriptors perhaps.
            const bool read = changes.file == SmTime::min() || HoldsAuthorities();
            mRead = read ? changes : SmChanges();
        }
        return NmSocket::NewSession(mContext, owner);
    }

private:
    using SmTime = std::filesystem::file_time_type;
    struct SmChanges {
        SmTime file, folder;
        bool operator==(const SmChanges&) const = default;
    };

    // The earliest time when there is no such file.
    static SmTime GetLastChange(const char* variable, const char* usualPath) {
        const char* const path = secure_getenv(variable);
        std::error_code ignored;
        return std::filesystem::last_write_time(path != nullptr ? path : usualPath, ignored);
    }
    // Counts only what has been loaded, which in a new context comes from the file; certificates
    // in the folder are looked up when a chain needs them.
    bool HoldsAuthorities() const NM_REQUIRES(mSection) {
        return mContext != nullptr && sk_X509_OBJECT_num(X509_STORE_get0_objects(SSL_CTX_get_cert_store(mContext))) > 0;
    }

    NmThread::CmCriticalSection mSection{"TLS client context"};
    SSL_CTX* mContext NM_GUARDED_BY(mSection) = nullptr;
    SmChanges mRead NM_GUARDED_BY(mSection);
};

// It lives as long as the process.
CmClientContext& ClientContext() {
    static auto& context = *new CmClientContext;
    return context;
}

// A colon cannot occur in a host name, so it is enough to mark an IPv6 address.
bool IsAddress(const std::string& host) {
    in_addr ignored;
    return host.find(':') != host.npos || inet_pton(AF_INET, host.c_str(), &ignored) == 1;
}

}  // namespace

CmWinSSLClient::CmWinSSLClient(int socket, std::string serverName)
    : CmWinSSLBase(socket), mServerName(std::move(serverName)) {}

void CmWinSSLClient::Start(bool verifyChain, bool verifyHostName, const SmCertificatePtr& clientCertificate) {
    mVerifyChain = verifyChain;
    mVerifyHostName = verifyHostName;
    SSL* const session = ClientContext().NewSession(*this);
    if (session != nullptr) {
        SSL_set_connect_state(session);
        SSL_set_verify(session, SSL_VERIFY_PEER, nullptr);
        if (!IsAddress(mServerName)) {
            const bool finalDot = mServerName.ends_with('.');  // servers do not know their name with it
            // The flag counts as 1 in the subtraction: "host." has 5 characters and 4 are sent.
            // mServerName itself keeps its dot.
            SSL_set_tlsext_host_name(session, mServerName.substr(0, mServerName.size() - finalDot).c_str());
        }
        if (clientCertificate != nullptr) {
            STACK_OF(X509)* above = nullptr;
            SSL_CTX_get0_chain_certs(clientCertificate->GetServerContext(), &above);
            SSL_use_cert_and_key(session, clientCertificate->GetX509(), clientCertificate->GetKey(), above, 1);
        }
    }
    // Even a null session is passed on, so that the handshake fails instead of using an earlier
    // session.
    CmWinSSLBase::Start(session);
}

bool CmWinSSLClient::Initialize(std::int64_t timeoutMilliseconds, bool verifyChain, bool verifyHostName,
                                const SmCertificatePtr& clientCertificate) {
    Start(verifyChain, verifyHostName, clientCertificate);
    return FinishHandshake(timeoutMilliseconds);
}

// Takes the place of the library's own check, so the chain is verified only by the call at the
// end; with both flags off any certificate is accepted. The error set for a wrong name ends up in
// the line that ReportFailedHandshake writes.
bool CmWinSSLClient::AcceptPeer(X509_STORE_CTX* chain) {
    if (mVerifyHostName && !CertificateNamesHost(X509_STORE_CTX_get0_cert(chain), mServerName)) {
        X509_STORE_CTX_set_error(chain, X509_V_ERR_HOSTNAME_MISMATCH);
        return false;
    }
    return !mVerifyChain || X509_verify_cert(chain) == 1;
}

}  // namespace NmSocket
