// Certificate elements come with a client's configuration. Any text gives a certificate or an NmError::CmError.
#include <cstdint>
#include <cstdlib>

#include "Database/Signing/Certificate.h"
#include "Primitives/Error/Error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmDatabase::CmCertificate certificate;
    try {
        certificate.ReadXMLString(std::string(data, data + size));
        certificate.CreateSignature("text");  // The self-signature does not cover the private key.
    } catch (const NmError::CmError& error) {
        // The start of every DSA private key of 1024 bits in Base64.
        if (error.GetDescription().find("AgEAMIIB") != std::string::npos) std::abort();
    }
    return 0;
}
