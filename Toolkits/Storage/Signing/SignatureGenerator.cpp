/*
 * Each signature's Sign returns the link that becomes the initial hash of the one after it, with
 * mPending holding the signature not yet written.
 */
#include "Toolkits/Storage/Signing/SignatureGenerator.h"

namespace NmToolkit {

void CmSignatureGenerator::Add(CmHashedRecord& record) {
    // This comes first because it updates mLink, which is read below.
    WritePending();
    constexpr auto algorithm = NmDatabase::signing_algorithm_t::Sha2;
    mPending.emplace();
    mPending->SetHashingAlgorithm(algorithm);
    mPending->AddHashes(record.GetHashes(algorithm));
    mPending->SetInitialHash(mLink);
}

void CmSignatureGenerator::WritePending() {
    if (!mPending) return;
    mLink = mPending->Sign(mCertificate);
    mWriter(*mPending);
    mPending.reset();
}

void CmSignatureGenerator::Finish() {
    if (mPending) mPending->SetUnchained(true);
    WritePending();
}

}  // namespace NmToolkit
