// The kept samples, which also seed the fuzzers. They were put together from the format with the openssl tool and not
// by our writer. Never regenerate them: they stand for what is on customers' disks.
//
// All of them use one key pair with the identity "Me". The signatures cover one record with the payload "frame".
#pragma once

#include <string>

#include "Database/Signing/Certificate.h"
#include "Primitives/Error/Error.h"
#include "Testing/TemporaryFolder.h"

namespace NmDatabase {

inline std::string ReadSample(const std::string& path) { return NmTesting::ReadText(SAMPLE_FOLDER "/" + path); }

inline CmCertificate ReadSampleCertificate() {
    CmCertificate certificate;
    certificate.ReadXMLString(ReadSample("CertificateFuzzer/sha2.xml"));
    return certificate;
}

inline std::string Replaced(std::string text, const std::string& from, const std::string& to) {
    return text.replace(text.find(from), from.size(), to);  // Throws if `from` is not there.
}

// Returns the description of the NmError::CmError that the work throws.
template <class Work>
std::string FailureOf(Work&& work) {
    try {
        work();
    } catch (const NmError::CmError& error) {
        return error.GetDescription();
    }
    return "no error";
}

}  // namespace NmDatabase
