#include "Toolkits/Storage/Signing/SignatureChain.h"

#include <algorithm>
#include <string>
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

[[noreturn]] void ThrowUnlinked() { throw CmVerificationError("Verification of signature link failed!"); }

[[noreturn]] void ThrowRecordsMissing() { throw CmVerificationError("Some hashes were not consumed from signature!"); }

// A database also delivers a signature with the record that begins where the signed ones end. If the recorder was
// killed, that record has none of its own.
bool BeginsAfterHashes(const NmDatabase::CmRecordHashes& record, const CmSignature::CmHashMap& signedHashes) {
    if (signedHashes.empty()) return false;
    const NmTimeStamp::CmTimeSlice& last = signedHashes.rbegin()->first;
    return record.front().first.GetBegin() == last.GetEnd() && !last.IsEmpty();
}

// A thinned recording was signed again, but its signatures contain the original ones as their sources, and those are
// what its neighbours were linked to.
bool IsLinked(const CmSignature& signature, const CmSignature& earlier) {
    for (const CmSignature* later = &signature; later != nullptr; later = later->GetSourceSignature())
        for (const CmSignature* each = &earlier; each != nullptr; each = each->GetSourceSignature())
            if (later->HasInitialHash(each->GetHashOfHashes())) return true;
    return false;
}

bool AreAllIn(const CmSignature::CmHashMap& hashes, const CmSignature::CmHashMap& others) {
    auto next = hashes.begin();
    for (const auto& other : others)
        if (next != hashes.end() && next->second == other.second) ++next;
    return next == hashes.end();
}

// Returns how often the records were signed again. Behind these sources, there can be one that signed later records.
int CountSources(const CmSignature& signature) {
    int count = 0;
    for (const CmSignature* each = signature.GetSourceSignature();
         each != nullptr && AreAllIn(signature.GetHashes(), each->GetHashes()); each = each->GetSourceSignature())
        ++count;
    return count;
}

}  // namespace

bool CmSignatureChain::Verify(CmHashedRecord& record, std::span<const std::uint8_t> signatureBytes) {
    if (mAbandoned) return false;
    if (mFirstUnsignedTime) ThrowUnverified(*mFirstUnsignedTime);
    if (signatureBytes.empty()) ThrowUnverified(record.GetBeginTime());

    if (!std::equal(signatureBytes.begin(), signatureBytes.end(), mSignatureBytes.begin(), mSignatureBytes.end())) {
        CmSignature signature;
        signature.DeserializeFromByteArray(signatureBytes);
        mAbandoned = mKind == SmKind::Recorded && signature.HasInitialHash(ProvisionalInitialHash);
        if (mAbandoned) return false;
        Adopt(std::move(signature));
        mSignatureBytes.assign(signatureBytes.begin(), signatureBytes.end());
    }
    return VerifyRecord(record);
}

void CmSignatureChain::PassUnsigned(CmTimeStamp time) {
    if (mKind == SmKind::Recorded) {
        if (mSignature && !mFollowsUnsignedRecord) mOpenLinks.insert(mSignature->GetHashOfHashes());
        mFollowsUnsignedRecord = true;
        return;
    }
    if (mSignature) ThrowUnverified(time);
    if (!mFirstUnsignedTime) mFirstUnsignedTime = time;
}

void CmSignatureChain::Adopt(CmSignature signature) {
    if (!signature.VerifySignature()) throw CmVerificationError("Verification of signature failed!");
    if (mSignature) CheckContinuation(signature);
    mSignature = std::move(signature);
    mIsTaken = false;
    mNextHash = mSignature->GetHashes().begin();
}

const CmSignature* CmSignatureChain::TakeSignature() {
    return std::exchange(mIsTaken, true) || !mSignature ? nullptr : &*mSignature;
}

void CmSignatureChain::CheckContinuation(const CmSignature& signature) {
    const bool changesKey = mSignature->GetCertificate()->GetPublicKey() != signature.GetCertificate()->GetPublicKey();
    mHasKeyChanged = mHasKeyChanged || changesKey;
    if (mKind == SmKind::Exported && (changesKey || mSignature->IsUnchained())) ThrowUnlinked();

    const bool isUsedUp = mNextHash == mSignature->GetHashes().end();
    if (isUsedUp && (IsLinked(signature, *mSignature) || mOpenLinks.contains(signature.GetInitialHash()))) return;
    // Each archive is a chain of its own, and an export can have left out the end of the last one. If an archive is
    // thinned while it is being read, the rest comes with the new signatures.
    const bool startsChain = mKind == SmKind::Recorded && signature.StartsChain();
    mFollowsCut = mFollowsCut || startsChain || CountSources(signature) > CountSources(*mSignature);
    if (isUsedUp && startsChain && (mSignature->IsUnchained() || mFollowsUnsignedRecord)) return;
    if (!MayRecordsBeMissing()) isUsedUp ? ThrowUnlinked() : ThrowRecordsMissing();
    PassMissingRecords();
}

void CmSignatureChain::PassMissingRecords() {
    mMissesRecords = mMissesRecords || mFollowsVerifiedRecord;
    mFollowsVerifiedRecord = false;
}

bool CmSignatureChain::VerifyRecord(CmHashedRecord& record) {
    const CmHashes& signedHashes = mSignature->GetHashes();
    const NmDatabase::CmRecordHashes& hashes = record.GetHashes(mSignature->GetHashingAlgorithm());
    const bool isBehind = mNextHash == signedHashes.end() || BeginsAfterHashes(hashes, signedHashes);
    if (mKind == SmKind::Recorded && isBehind && FindHash(hashes.front()) == signedHashes.end()) {
        PassUnsigned(record.GetBeginTime());
        return false;
    }
    for (const auto& packet : hashes) {
        const auto found = FindHash(packet);
        if (found == signedHashes.end()) ThrowUnverified(record.GetBeginTime());
        if (found != mNextHash) {
            const bool isFirst = &packet == &hashes.front();
            if (!isFirst || !MayRecordsBeMissing()) ThrowRecordsMissing();
            PassMissingRecords();
        }
        mNextHash = std::next(found);
    }
    mFollowsVerifiedRecord = true;
    mFollowsUnsignedRecord = mFollowsCut = false;
    return true;
}

// Where records may be missing, the times tell which one of several equal pictures it is. A recorder may have corrected
// the times of the camera, so they need not be equal.
CmSignatureChain::CmHashes::const_iterator CmSignatureChain::FindHash(const CmHashedPacket& packet) const {
    const CmHashes& hashes = mSignature->GetHashes();
    if (mFollowsVerifiedRecord && mNextHash != hashes.end() && mNextHash->second == packet.second) return mNextHash;
    const auto getDistance = [&](const auto& each) {
        const CmTimeStamp a = each.first.GetBegin(), b = packet.first.GetBegin();
        return std::max(a, b) - std::min(a, b);
    };
    auto found = hashes.end();
    for (auto each = mNextHash; each != hashes.end(); ++each)
        if (each->second == packet.second && (found == hashes.end() || getDistance(*each) < getDistance(*found)))
            found = each;
    return found;
}

}  // namespace NmToolkit
