#include "Toolkits/Storage/Signing/SignatureGenerator.h"

namespace NmToolkit {

void CmSignatureGenerator::Add(CmHashedRecord& record) {
    constexpr auto algorithm = NmDatabase::signing_algorithm_t::Sha2;
    NmDatabase::CmSignature signature;
    signature.SetHashingAlgorithm(algorithm);
    signature.AddHashes(record.GetHashes(algorithm));
    if (mPending) signature.SetInitialHash(WritePending());
    mPending = std::move(signature);
}

void CmSignatureGenerator::Finish() {
    if (!mPending) return;
    mPending->SetUnchained(true);
    WritePending();
    mPending.reset();
}

std::string CmSignatureGenerator::WritePending() {
    std::string link = mPending->Sign(mCertificate);
    mWriter(*mPending);
    return link;
}

}  // namespace NmToolkit
