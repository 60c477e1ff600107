#include "Database/Table/HashSigning.h"

#include <utility>

#include "Database/Signing/Signature.h"

namespace NmDatabase {

SmSignedHashes SignHashes(const CmHashLists& hashes, signing_algorithm_t algorithm, const std::string& initialHash,
                          SmChain chain, const CmCertificate& certificate) {
    CmSignature signature;
    signature.SetHashingAlgorithm(algorithm);
    signature.SetInitialHash(initialHash);
    signature.AddHashes(hashes);
    signature.SetUnchained(chain == SmChain::Ends);
    std::string link = signature.Sign(certificate);
    return {signature.SerializeToRecord(), std::move(link)};
}

std::unique_ptr<CmRecord> MakeUnwrittenSignatureRecord(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time,
                                                       signing_algorithm_t algorithm,
                                                       const CmCertificate& certificate) {
    if (pending.empty() || pending.front().empty() || time < pending.front().front().first.GetBegin()) return nullptr;
    return SignHashes(pending, algorithm, "Unwritten!", SmChain::Continues, certificate).record;
}

bool BeginsAt(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time) {
    return !pending.empty() && !pending.front().empty() && pending.front().front().first.GetBegin() == time;
}

}  // namespace NmDatabase
