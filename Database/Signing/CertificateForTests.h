// The certificate of a test's database. Generating one takes time, so each test program has only one.
#pragma once

#include "Database/Signing/Certificate.h"

namespace NmTesting {

inline const NmDatabase::CmCertificate& GetTestCertificate() {
    static const NmDatabase::CmCertificate certificate = [] {
        NmDatabase::CmCertificate generated;
        generated.GenerateSorvaneCertificate("Test");
        return generated;
    }();
    return certificate;
}

}  // namespace NmTesting
