// Where servers find their certificates: PEM files, each with a certificate, its private key and those above it.
//
// They are looked for in the user's folder, then in the machine's; the environment variable OSTRAKIT_CERTIFICATES
// names a folder that stands for both. A file that every user of the machine may open holds no secret and is passed
// over.
//
// Threads: any. Failures: none are thrown.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "Primitives/Socket/Tls/Certificate.h"

namespace NmSocket {

// Calls the predicate with each certificate until it answers false. The result is whether there was a folder.
bool EnumerateStoreCertificates(const std::function<bool(const SmCertificatePtr&)>& predicate);
// The certificate with that SHA-1 thumbprint, in hexadecimal digits; null without one.
SmCertificatePtr FindCertificate(const std::string& thumbprint);

enum class SmCertificateProperty { Thumbprint = 3, FriendlyName = 11 };
// False when the certificate does not have it.
bool GetCertificateProperty(const CmCertificate& certificate, SmCertificateProperty property,
                            std::vector<std::uint8_t>& bytes);
bool GetCertificateThumbprint(const CmCertificate& certificate, std::vector<std::uint8_t>& bytes);
std::string GetCertificateFriendlyName(const CmCertificate& certificate);

}  // namespace NmSocket
