// Helpers for server tests: a stored certificate, client connections, and a raised descriptor limit.
#pragma once

#include <sys/resource.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "Primitives/Socket/ConnectedPairForTests.h"
#include "Primitives/Socket/Tls/CertificateStore.h"
#include "Testing/TemporaryFolder.h"

namespace NmSocket {

// The only folder in which this process looks for certificates.
inline const NmTesting::CmTemporaryFolder& CertificateFolder() {
    static const NmTesting::CmTemporaryFolder folder;
    [[maybe_unused]] static const int done = setenv("OSTRAKIT_CERTIFICATES", folder.GetPath().c_str(), 1);
    return folder;
}

inline void StoreCertificate(const std::string& name, const std::string& text,
                             std::filesystem::perms rights = std::filesystem::perms::owner_read) {
    NmTesting::WriteText(CertificateFolder() / name, text);
    std::filesystem::permissions(CertificateFolder() / name, rights);
}

inline std::string ThumbprintOf(const std::string& text) {
    std::vector<std::uint8_t> bytes;
    GetCertificateThumbprint(*CmCertificate::FromPEM(text), bytes);
    std::string digits;
    for (const std::uint8_t byte : bytes) {
        digits += "0123456789ABCDEF"[byte >> 4];
        digits += "0123456789ABCDEF"[byte & 15];
    }
    return digits;
}

// Returns the thumbprint of a stored certificate for localhost.
inline const std::string& StoredThumbprint() {
    static const std::string thumbprint = [] {
        const std::string text = authority.Issue({.names = {"localhost"}});
        StoreCertificate("localhost.pem", text);
        return ThumbprintOf(text);
    }();
    return thumbprint;
}

// Raises the soft limit on descriptors, which is often only 1,024.
inline void AllowManyDescriptors() {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 65536);
    setrlimit(RLIMIT_NOFILE, &limit);
}

// Returns everything that the peer receives until the connection ends.
inline std::string ReadToTheEnd(const NmTesting::CmDescriptor& peer) {
    std::string text;
    char bytes[4096];
    for (ssize_t count; (count = recv(peer.Get(), bytes, sizeof bytes, 0)) > 0;)
        text.append(bytes, static_cast<std::size_t>(count));
    return text;
}

}  // namespace NmSocket
