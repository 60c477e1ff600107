#include "Toolkits/Storage/Signing/SignatureChain.h"

#include <algorithm>
#include <utility>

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

// A database also delivers a signature with the record that begins where the signed ones end. If the recorder was
// killed, that record has none of its own.
bool BeginsAfterHashes(const NmDatabase::CmRecordHashes& record, const CmSignature::CmHashMap& signedHashes) {
    if (signedHashes.empty()) return false;
    const NmTimeStamp::CmTimeSlice& last = signedHashes.rbegin()->first;
    return record.front().first.GetBegin() == last.GetEnd() && !last.IsEmpty();
}

// Returns true if the signature goes on from the earlier one. A thinned recording was signed anew, but its signatures
// vouch for the original ones, which its neighbours were linked to.
bool IsLinked(const CmSignature& signature, const CmSignature& earlier) {
    for (const CmSignature* later = &signature; later != nullptr; later = later->GetSourceSignature())
        for (const CmSignature* each = &earlier; each != nullptr; each = each->GetSourceSignature())
            if (later->HasInitialHash(each->GetHashOfHashes())) return true;
    return false;
}

}  // namespace

void CmSignatureChain::Verify(CmHashedRecord& record, std::span<const std::uint8_t> signatureBytes) {
    mHasUnverifiedRecords = mHasUnverifiedRecords || mAbandoned;
    if (mAbandoned) return;
    if (mFirstUnsignedTime) ThrowUnverified(*mFirstUnsignedTime);
    if (signatureBytes.empty()) ThrowUnverified(record.GetBeginTime());

    if (!std::equal(signatureBytes.begin(), signatureBytes.end(), mSignatureBytes.begin(), mSignatureBytes.end())) {
        CmSignature signature;
        signature.DeserializeFromByteArray(signatureBytes);
        mAbandoned = mKind == SmKind::Recorded && signature.HasInitialHash(ProvisionalInitialHash);
        mHasUnverifiedRecords = mHasUnverifiedRecords || mAbandoned;
        if (mAbandoned) return;
        CheckSignature(signature);
        AdoptSignature(std::move(signature));
        mSignatureBytes.assign(signatureBytes.begin(), signatureBytes.end());
    }
    VerifyRecord(record);
}

void CmSignatureChain::PassUnsigned(CmTimeStamp time) {
    mHasUnverifiedRecords = true;
    if (mKind == SmKind::Recorded) {
        // The recorder may have been killed here, and have continued the chain later.
        if (mSignature && !mFollowsUnsignedRecord) mOpenLinks.insert(mSignature->GetHashOfHashes());
        mFollowsUnsignedRecord = true;
        return;
    }
    if (mSignature) ThrowUnverified(time);
    if (!mFirstUnsignedTime) mFirstUnsignedTime = time;
}

void CmSignatureChain::CheckSignature(const CmSignature& signature) {
    if (!signature.VerifySignature()) throw CmVerificationError("Verification of signature failed!");
    if (!mSignature) return;

    const bool changesKey = mSignature->GetCertificate()->GetPublicKey() != signature.GetCertificate()->GetPublicKey();
    mHasKeyChanged = mHasKeyChanged || changesKey;
    const bool isSecondChain = mKind == SmKind::Exported && (changesKey || mSignature->IsUnchained());
    const bool mayStartChain = mSignature->IsUnchained() || mFollowsUnsignedRecord;
    const bool isLinked = IsLinked(signature, *mSignature) || (mayStartChain && signature.StartsChain()) ||
                          mOpenLinks.contains(signature.GetInitialHash());
    if (isSecondChain || (mFollowsVerifiedRecord && !isLinked))
        throw CmVerificationError("Verification of signature link failed!");
}

void CmSignatureChain::AdoptSignature(CmSignature signature) {
    if (mFollowsVerifiedRecord && mNextHash != mSignature->GetHashes().end()) {
        // The new signature must reach back to the pictures that are missing. VerifyRecord then expects them.
        const CmHashMap& next = signature.GetHashes();
        if (mKind == SmKind::Exported || next.empty() || mNextHash->first.GetBegin() < next.begin()->first.GetBegin())
            ThrowRecordsMissing();
        mOpenHashes.insert(mNextHash, mSignature->GetHashes().end());
    }
    mPrevious = std::exchange(mSignature, std::move(signature));
    mNextHash = mSignature->GetHashes().begin();
    if (mWriter) mWriter(*mSignature);
}

// Removes the hashes of the record's pictures from the open ones.
void CmSignatureChain::SettleOpenHashes(const NmDatabase::CmRecordHashes& hashes) {
    for (const auto& [slice, hash] : hashes) {
        if (mOpenHashes.empty()) return;
        const auto open = mOpenHashes.begin();
        if (slice.GetBegin() < open->first.GetBegin()) continue;
        if (slice.GetBegin() != open->first.GetBegin() || open->second != hash) ThrowRecordsMissing();
        mOpenHashes.erase(open);
    }
}

void CmSignatureChain::VerifyRecord(CmHashedRecord& record) {
    const auto end = mSignature->GetHashes().end();
    const auto isInOtherCopy = [&](const CmHashMap::value_type& skipped) {
        if (mKind == SmKind::Exported || !mPrevious) return false;
        const auto found = mPrevious->GetHashes().find(skipped.first);
        return found != mPrevious->GetHashes().end() && found->second == skipped.second;
    };
    const NmDatabase::CmRecordHashes& hashes = record.GetHashes(mSignature->GetHashingAlgorithm());
    if (mKind == SmKind::Recorded && BeginsAfterHashes(hashes, mSignature->GetHashes()))
        return PassUnsigned(record.GetBeginTime());
    SettleOpenHashes(hashes);
    bool skippedHashes = false;
    // Hashes are matched by their begin time, because a played packet has no duration even if its record had one.
    for (const auto& [slice, hash] : hashes) {
        for (; mNextHash != end && mNextHash->first.GetBegin() < slice.GetBegin(); ++mNextHash)
            skippedHashes = skippedHashes || (mFollowsVerifiedRecord && !isInOtherCopy(*mNextHash));
        if (mNextHash == end || mNextHash->first.GetBegin() != slice.GetBegin() || mNextHash->second != hash)
            ThrowUnverified(record.GetBeginTime());
        ++mNextHash;
        mFollowsVerifiedRecord = true;
    }
    mFollowsUnsignedRecord = false;
    if (skippedHashes) ThrowRecordsMissing();
}

}  // namespace NmToolkit
