// A server's certificate with its key, and the rules for checking the name in a peer's certificate.
//
// Thread-safe. Failures are reported by return value.
#pragma once

#include <openssl/types.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace NmSocket {

// A certificate with its private key and its intermediate certificates.
class CmCertificate {
public:
    // Parses PEM data that has the certificate first, then the intermediates, and the key anywhere. Returns null if the
    // certificate or key is missing, damaged or password-protected, or if they do not match.
    static std::shared_ptr<const CmCertificate> FromPEM(const std::string& text);
    ~CmCertificate();
    CmCertificate(const CmCertificate&) = delete;
    CmCertificate& operator=(const CmCertificate&) = delete;

    X509* GetX509() const;
    EVP_PKEY* GetKey() const;
    // Returns the context that all server sessions with this certificate share.
    SSL_CTX* GetServerContext() const { return mServerContext; }

private:
    explicit CmCertificate(SSL_CTX* serverContext) : mServerContext(serverContext) {}

    SSL_CTX* const mServerContext;  // Owned.
};
using SmCertificatePtr = std::shared_ptr<const CmCertificate>;

// Returns whether one of the certificate's alternative names matches the host. The common name is used only if the
// certificate has no alternative names at all.
bool CertificateNamesHost(const X509* certificate, const std::string& host);
// Compares ignoring case and a trailing dot. A leading "*." in the name matches exactly one label, but never matches an
// IP address.
bool MatchDnsName(const std::string& name, const std::string& host);

// Decodes a hexadecimal thumbprint, two digits to a byte. An odd last digit becomes a byte of its own.
std::vector<std::uint8_t> HexTextToBytes(const std::string& text);

}  // namespace NmSocket
