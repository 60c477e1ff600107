// Certificates: a server's own one with its key, and the rules by which a peer's one is checked.
//
// Threads: any. Failures: none are thrown.
#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace NmSocket {

// A certificate with its private key and the certificates between it and its authority.
class CmCertificate {
public:
    // From PEM texts: the certificate first, then those above it; the key anywhere. Null when the certificate or its
    // key is missing, damaged or protected by a password, or when they do not belong together.
    static std::shared_ptr<const CmCertificate> FromPEM(const std::string& text);
    ~CmCertificate();
    CmCertificate(const CmCertificate&) = delete;
    CmCertificate& operator=(const CmCertificate&) = delete;

    X509* GetX509() const;
    EVP_PKEY* GetKey() const;
    // What all server sessions with this certificate share.
    SSL_CTX* GetServerContext() const { return mServerContext; }

private:
    explicit CmCertificate(SSL_CTX* serverContext) : mServerContext(serverContext) {}

    SSL_CTX* const mServerContext;  // owned
};
using SmCertificatePtr = std::shared_ptr<const CmCertificate>;

// Whether the certificate names the host: by one of its alternative names, or, when it has none at all, by its common
// name.
bool CertificateNamesHost(const X509* certificate, const std::string& host);
// Equal without regard to case and a final dot; a leading "*." of the name stands for exactly one label.
bool MatchDnsName(const std::string& name, const std::string& host);

// Two hexadecimal digits a byte, as people copy thumbprints; a single last digit counts alone.
std::vector<std::uint8_t> HexTextToBytes(const std::string& text);

}  // namespace NmSocket
