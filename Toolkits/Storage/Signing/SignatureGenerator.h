// Signs a run of records with one signature each, chained from the first to the last (doc/database-export.md).
//
// The last signature is marked as the end of the chain, so each one is held back until the next record or Finish.
//
// Not thread-safe. Failures: NmError::CmError from signing, and those of the writer.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "Toolkits/Storage/Signing/HashedRecord.h"

namespace NmToolkit {

using CmSignatureWriter = std::function<void(const NmDatabase::CmSignature&)>;

class CmSignatureGenerator {
public:
    CmSignatureGenerator(NmDatabase::CmCertificate certificate, CmSignatureWriter writer)
        : mCertificate(std::move(certificate)), mWriter(std::move(writer)) {}

    void Add(CmHashedRecord& record);
    // Call this between two records if the next signature goes to another place.
    void WritePending();
    void Finish();

private:
    const NmDatabase::CmCertificate mCertificate;
    const CmSignatureWriter mWriter;
    std::optional<NmDatabase::CmSignature> mPending;
    std::string mLink;  // The initial hash of the next signature.
};

}  // namespace NmToolkit
