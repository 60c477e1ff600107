// Verifies a run of records, in order of time, against the signatures that came with them (doc/database-export.md).
//
// Each signature must be genuine and link to the one before it. From the first verified record to the last, every
// signed hash must belong to a record of the run. Only the current signature is kept.
//
// Not thread-safe. A mismatch throws ImSigningError. Bytes that are no signature throw NmError::CmError, or
// std::exception for an unknown hashing algorithm. Do not use the chain after a failure.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "Toolkits/Storage/Signing/HashedRecord.h"

namespace NmToolkit {

using CmSignatureWriter = std::function<void(const NmDatabase::CmSignature&)>;

class CmSignatureChain {
public:
    enum class SmKind {
        // A recording may be signed in places only and with changing keys, and its end may not be signed for good yet.
        Recorded,
        // An export is signed throughout, and with one key.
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

private:
    void CheckSignature(const NmDatabase::CmSignature& signature) const;
    void AdoptSignature(NmDatabase::CmSignature signature);
    void VerifyRecord(CmHashedRecord& record);

    const SmKind mKind;
    const CmSignatureWriter mWriter;
    std::vector<std::uint8_t> mSignatureBytes;
    std::optional<NmDatabase::CmSignature> mSignature;
    NmDatabase::CmSignature::CmHashMap::const_iterator mNextHash;  // The first one that no record has used.
    bool mFollowsVerifiedRecord = false;                           // If true, no hash or link may be skipped.
    std::optional<NmTimeStamp::CmTimeStamp> mFirstUnsignedTime;
    bool mAbandoned = false;
};

}  // namespace NmToolkit
