// Verifies a run of records, in order of time, against the signatures that came with them (doc/database-export.md).
//
// Each signature must be genuine and link to the one before it. A new chain may begin only where the old one has ended,
// or after records without a signature, because a recorder that was killed could not end its chain. From the first
// verified record to the last, every signed hash must belong to a record of the run.
//
// Cameras repeat a group of pictures after a reconnection. The run then holds the longer copy of it, but both copies
// were signed. So a hash also counts as used if its picture is part of the other copy.
//
// Not thread-safe. A mismatch throws ImSigningError. Bytes that are no signature throw NmError::CmError, or
// std::exception for an unknown hashing algorithm. Do not use the chain after a failure.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "Toolkits/Storage/Signing/HashedRecord.h"

namespace NmToolkit {

using CmSignatureWriter = std::function<void(const NmDatabase::CmSignature&)>;

class CmSignatureChain {
public:
    enum class SmKind {
        // A recording may be signed in places only and with changing keys, and its end may not be signed for good yet.
        Recorded,
        // An export is signed throughout, with one key and in one chain.
        Exported,
    };

    // The writer, unless it is empty, receives each signature once, after it has been checked.
    CmSignatureChain(SmKind kind, CmSignatureWriter writer) : mKind(kind), mWriter(std::move(writer)) {}
    CmSignatureChain(const CmSignatureChain&) = delete;
    CmSignatureChain& operator=(const CmSignatureChain&) = delete;

    // Call one of these three for every record.
    void Verify(CmHashedRecord& record, std::span<const std::uint8_t> signatureBytes);
    void PassUnsigned(NmTimeStamp::CmTimeStamp time);
    // A transcoded record stands for an unknown number of signed ones, so a new chain starts after it.
    void PassTranscoded() { mFollowsVerifiedRecord = false; }

    // Returns true once a provisional signature has been met. Nothing is verified from there on.
    bool IsAbandoned() const { return mAbandoned; }
    // Returns true if a record came without a signature, or after the chain was abandoned.
    bool HasUnverifiedRecords() const { return mHasUnverifiedRecords; }
    // Returns true if two signatures carry different keys.
    bool HasKeyChanged() const { return mHasKeyChanged; }

private:
    using CmHashMap = NmDatabase::CmSignature::CmHashMap;

    void CheckSignature(const NmDatabase::CmSignature& signature);
    void AdoptSignature(NmDatabase::CmSignature signature);
    void VerifyRecord(CmHashedRecord& record);
    void SettleOpenHashes(const NmDatabase::CmRecordHashes& hashes);

    const SmKind mKind;
    const CmSignatureWriter mWriter;
    std::vector<std::uint8_t> mSignatureBytes;
    std::optional<NmDatabase::CmSignature> mSignature, mPrevious;
    CmHashMap::const_iterator mNextHash;  // The first one that no record has used.
    CmHashMap mOpenHashes;                // Those of earlier signatures, whose pictures must come in a second copy.
    bool mFollowsVerifiedRecord = false;  // If true, no hash or link may be skipped.
    bool mFollowsUnsignedRecord = false;  // There was one since the last verified record.
    std::set<std::string> mOpenLinks;     // Links from signatures that were followed by unsigned records.
    std::optional<NmTimeStamp::CmTimeStamp> mFirstUnsignedTime;
    bool mAbandoned = false;
    bool mHasUnverifiedRecords = false;
    bool mHasKeyChanged = false;
};

}  // namespace NmToolkit
