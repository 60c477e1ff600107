// The store in which servers find their certificates. Each is a PEM file with a certificate, its private key and its
// intermediates.
//
// The user's directory is searched first, then the machine's. The environment variable OSTRAKIT_CERTIFICATES replaces
// both. A file that every user of the machine can access is skipped, because its key is not secret.
//
// Thread-safe. Nothing throws.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "Primitives/Socket/Tls/Certificate.h"

namespace NmSocket {

// Calls the predicate for each certificate until it returns false. Returns whether a store directory exists.
bool EnumerateStoreCertificates(const std::function<bool(const SmCertificatePtr&)>& predicate);
// Returns the certificate with that SHA-1 or SHA-256 thumbprint, or null. The thumbprint is hexadecimal. It may be the
// line that `openssl x509 -fingerprint` prints, with a name before a '=' and colons between the bytes.
SmCertificatePtr FindCertificate(const std::string& thumbprint);

enum class SmCertificateProperty { Thumbprint = 3, FriendlyName = 11 };
// Returns false if the certificate does not have the property.
bool GetCertificateProperty(const CmCertificate& certificate, SmCertificateProperty property,
                            std::vector<std::uint8_t>& bytes);
bool GetCertificateThumbprint(const CmCertificate& certificate, std::vector<std::uint8_t>& bytes);
std::string GetCertificateFriendlyName(const CmCertificate& certificate);

}  // namespace NmSocket
