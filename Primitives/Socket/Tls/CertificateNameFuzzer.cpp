// Matches host names against the certificates of peers. The input is a DER certificate, or else a certificate name and
// a host name, each on its own line.
#include <openssl/x509.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "Primitives/Socket/Tls/Certificate.h"

static long LabelsOf(const std::string& name) {
    return std::count(name.begin(), name.end(), '.') - name.ends_with('.');
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::uint8_t* next = data;
    if (X509* const certificate = d2i_X509(nullptr, &next, static_cast<long>(size))) {
        static_cast<void>(NmSocket::CertificateNamesHost(certificate, "cam.example"));
        X509_free(certificate);
        return 0;
    }
    const std::string input(reinterpret_cast<const char*>(data), size);
    const std::size_t lineEnd = std::min(input.find('\n'), size);
    const std::string name = input.substr(0, lineEnd), host = input.substr(std::min(lineEnd + 1, size));
    if (NmSocket::MatchDnsName(name, host) &&
        (LabelsOf(name) != LabelsOf(host) || name.find('\0') != std::string::npos || host.empty()))
        std::abort();
    return 0;
}
