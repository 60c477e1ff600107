// Verifies a run of records, in the order in which they were signed, against the signatures that came with them
// (doc/database-export.md).
//
// The hashes of a signature belong to the records that come with it, one for one and in order. Their times are not
// signed, and can differ from those of the packets. Each signature must be genuine and link to the one before it. A
// recording may also begin a new chain, as each archive does. Signed records may be missing only before the first
// record, after the last one, before a new chain, and where PassGap or PassCut says so.
//
// Not thread-safe. A mismatch throws ImSigningError. Bytes that are no signature throw NmError::CmError, or
// std::exception for an unknown hashing algorithm. Do not use the chain after a failure.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "Toolkits/Storage/Signing/HashedRecord.h"

namespace NmToolkit {

class CmSignatureChain {
public:
    enum class SmKind {
        // A recording may be signed in places only and with changing keys, and its end may not be signed for good yet.
        Recorded,
        // An export is signed throughout, with one key and in one chain.
        Exported,
    };

    explicit CmSignatureChain(SmKind kind) : mKind(kind) {}
    CmSignatureChain(const CmSignatureChain&) = delete;
    CmSignatureChain& operator=(const CmSignatureChain&) = delete;

    // Call one of these two for every record. Verify returns false if the signature does not vouch for the record,
    // although nobody needs to have changed it.
    [[nodiscard]] bool Verify(CmHashedRecord& record, std::span<const std::uint8_t> signatureBytes);
    void PassUnsigned(NmTimeStamp::CmTimeStamp time);
    // An unknown number of signed records is left out here.
    void PassGap() { mFollowsVerifiedRecord = false; }
    // The same may be true here. MissesRecords tells whether it is.
    void PassCut() { mFollowsCut = true; }

    // After a record was verified, the first call returns its signature, unless that was returned for an earlier
    // record. Otherwise it returns null.
    const NmDatabase::CmSignature* TakeSignature();

    // Returns true once a provisional signature has been met. Nothing is verified from there on.
    bool IsAbandoned() const { return mAbandoned; }
    // Returns true if signed records are missing at a cut.
    bool MissesRecords() const { return mMissesRecords; }
    // Returns true if two signatures carry different keys.
    bool HasKeyChanged() const { return mHasKeyChanged; }

private:
    using CmHashes = NmDatabase::CmSignature::CmHashMap;
    using CmHashedPacket = NmDatabase::CmRecordHashes::value_type;

    void Adopt(NmDatabase::CmSignature signature);
    void CheckContinuation(const NmDatabase::CmSignature& signature);
    bool VerifyRecord(CmHashedRecord& record);
    // Returns the hash of a packet among those that no record has used.
    CmHashes::const_iterator FindHash(const CmHashedPacket& packet) const;
    // Returns true if signed records may be missing before the next record.
    bool MayRecordsBeMissing() const { return !mFollowsVerifiedRecord || mFollowsCut; }
    void PassMissingRecords();

    const SmKind mKind;
    std::vector<std::uint8_t> mSignatureBytes;
    std::optional<NmDatabase::CmSignature> mSignature;
    bool mIsTaken = false;                // TakeSignature has returned it.
    CmHashes::const_iterator mNextHash;   // The first one that no record has used.
    bool mFollowsVerifiedRecord = false;  // If true, no hash or link may be skipped.
    bool mFollowsUnsignedRecord = false;  // There was one since the last verified record.
    bool mFollowsCut = false;             // The same for a cut.
    std::set<std::string> mOpenLinks;     // The ends of chains that killed recorders have left.
    std::optional<NmTimeStamp::CmTimeStamp> mFirstUnsignedTime;
    bool mAbandoned = false;
    bool mMissesRecords = false;
    bool mHasKeyChanged = false;
};

}  // namespace NmToolkit
