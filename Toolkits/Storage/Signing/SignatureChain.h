// Verifies a run of records, in the order in which they were signed, against the signatures that came with them
// (doc/database-export.md).
//
// The hashes of a signature belong to the records that come with it, one for one and in order. Each signature must be
// genuine and link to the one before it. A recording may also begin a new chain, as each archive does. Signed records
// may be missing only before the first record, after the last one, before a new chain, and where PassGap or PassCut
// says so.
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

    // Call one of these two for every record.
    void Verify(CmHashedRecord& record, std::span<const std::uint8_t> signatureBytes);
    void PassUnsigned(NmTimeStamp::CmTimeStamp time);
    // An unknown number of signed records is left out here.
    void PassGap() { mFollowsVerifiedRecord = false; }
    // The same may be true here. If records are missing, they count as unverified.
    void PassCut() { mFollowsCut = true; }

    // Returns true once a provisional signature has been met. Nothing is verified from there on.
    bool IsAbandoned() const { return mAbandoned; }
    // Returns true if a record came without a signature or after the chain was abandoned, or is missing at a cut.
    bool HasUnverifiedRecords() const { return mHasUnverifiedRecords; }
    // Returns true if two signatures carry different keys.
    bool HasKeyChanged() const { return mHasKeyChanged; }

private:
    using CmHashes = NmDatabase::CmSignature::CmHashMap;

    void Adopt(NmDatabase::CmSignature signature);
    void CheckContinuation(const NmDatabase::CmSignature& signature);
    void VerifyRecord(CmHashedRecord& record);
    bool MayMissRecords();

    const SmKind mKind;
    const CmSignatureWriter mWriter;
    std::vector<std::uint8_t> mSignatureBytes;
    std::optional<NmDatabase::CmSignature> mSignature;
    CmHashes::const_iterator mNextHash;   // The first one that no record has used.
    bool mFollowsVerifiedRecord = false;  // If true, no hash or link may be skipped.
    bool mFollowsUnsignedRecord = false;  // There was one since the last verified record.
    bool mFollowsCut = false;             // The same for a cut.
    std::set<std::string> mOpenLinks;     // The ends of chains that killed recorders have left.
    std::optional<NmTimeStamp::CmTimeStamp> mFirstUnsignedTime;
    bool mAbandoned = false;
    bool mHasUnverifiedRecords = false;
    bool mHasKeyChanged = false;
};

}  // namespace NmToolkit
