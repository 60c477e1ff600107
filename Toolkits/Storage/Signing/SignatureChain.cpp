#include "Toolkits/Storage/Signing/SignatureChain.h"

#include <algorithm>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using NmDatabase::CmSignature;
using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {
namespace {

using CmVerificationError = CmSigningError<ImSigningError::VerificationFailed>;

// The initial hash of the signature that a table makes up for records that it has not signed yet.
constexpr char ProvisionalInitialHash[] = "Unwritten!";

[[noreturn]] void ThrowUnverified(CmTimeStamp time) {
    throw CmVerificationError("Could not verify record at time stamp: " + time.GetAsRFC3339String(false));
}

[[noreturn]] void ThrowRecordsMissing() { throw CmVerificationError("Some hashes were not consumed from signature!"); }

}  // namespace

void CmSignatureChain::Verify(CmHashedRecord& record, std::span<const std::uint8_t> signatureBytes) {
    if (mAbandoned) return;
    if (mFirstUnsignedTime) ThrowUnverified(*mFirstUnsignedTime);
    if (signatureBytes.empty()) ThrowUnverified(record.GetBeginTime());

    if (!std::equal(signatureBytes.begin(), signatureBytes.end(), mSignatureBytes.begin(), mSignatureBytes.end())) {
        CmSignature signature;
        signature.DeserializeFromByteArray(signatureBytes);
        mAbandoned = mKind == SmKind::Recorded && signature.HasInitialHash(ProvisionalInitialHash);
        if (mAbandoned) return;
        CheckSignature(signature);
        AdoptSignature(std::move(signature));
        mSignatureBytes.assign(signatureBytes.begin(), signatureBytes.end());
    }
    VerifyRecord(record);
}

void CmSignatureChain::PassUnsigned(CmTimeStamp time) {
    if (mKind == SmKind::Recorded) return;
    if (mSignature) ThrowUnverified(time);
    if (!mFirstUnsignedTime) mFirstUnsignedTime = time;
}

void CmSignatureChain::CheckSignature(const CmSignature& signature) const {
    if (!signature.VerifySignature()) throw CmVerificationError("Verification of signature failed!");
    const bool changesKey = mKind == SmKind::Exported && mSignature &&
                            mSignature->GetCertificate()->GetPublicKey() != signature.GetCertificate()->GetPublicKey();
    const bool mustLink = mFollowsVerifiedRecord && !mSignature->IsUnchained();
    if (changesKey || (mustLink && !signature.HasInitialHash(mSignature->GetHashOfHashes())))
        throw CmVerificationError("Verification of signature link failed!");
}

void CmSignatureChain::AdoptSignature(CmSignature signature) {
    if (mFollowsVerifiedRecord && mNextHash != mSignature->GetHashes().end()) ThrowRecordsMissing();
    mSignature = std::move(signature);
    mNextHash = mSignature->GetHashes().begin();
    if (mWriter) mWriter(*mSignature);
}

void CmSignatureChain::VerifyRecord(CmHashedRecord& record) {
    const auto end = mSignature->GetHashes().end();
    bool skippedHashes = false;
    // Hashes are matched by their begin time, because a played packet has no duration even if its record had one.
    for (const auto& [slice, hash] : record.GetHashes(mSignature->GetHashingAlgorithm())) {
        for (; mNextHash != end && mNextHash->first.GetBegin() < slice.GetBegin(); ++mNextHash)
            skippedHashes = skippedHashes || mFollowsVerifiedRecord;
        if (mNextHash == end || mNextHash->first.GetBegin() != slice.GetBegin() || mNextHash->second != hash)
            ThrowUnverified(record.GetBeginTime());
        ++mNextHash;
        mFollowsVerifiedRecord = true;
    }
    if (skippedHashes) ThrowRecordsMissing();
}

}  // namespace NmToolkit
