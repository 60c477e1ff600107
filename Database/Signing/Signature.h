// A signature vouches for a run of records: it holds one hash per record or sub-record, keyed by time slice, and one
// DSA signature over all of them. Signatures are stored as records themselves (doc/database-signing.md).
//
// Consecutive signatures form a chain: what Sign returns is the initial hash of the next one. When archiving drops
// records, a new signature takes the remaining hashes and keeps the old signature as its source.
//
// Not thread-safe. A mismatch is reported as false. Failures throw NmError::CmError, except for an invalid hashing
// algorithm (Hashing.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "Database/Encryption/Algorithms.h"
#include "Database/Record/Record.h"
#include "Database/Signing/Certificate.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

using CmRecordHashes = std::vector<std::pair<NmTimeStamp::CmTimeSlice, std::string>>;

// Returns the time slices under which the hashes of a record are kept: one for each sub-record, or that of the whole
// record if it has none. A sub-record whose time does not rise above that of the one before it moves to the next free
// millisecond, as it does in playback, so that each keeps a hash of its own.
std::vector<NmTimeStamp::CmTimeSlice> GetHashedSlices(const CmRecord& record);

// Returns the hash of each sub-record's payload, or of the whole payload if the record has no sub-records.
CmRecordHashes CalculateRecordHashes(const CmRecord& record, signing_algorithm_t algorithm);

class CmSignature {
public:
    // Orders by begin, then by end. Unlike CmTimeSlice::operator<, it also tells invalid slices apart.
    struct CmEarlierThan {
        bool operator()(const NmTimeStamp::CmTimeSlice& a, const NmTimeStamp::CmTimeSlice& b) const {
            return a.GetBegin() != b.GetBegin() ? a.GetBegin() < b.GetBegin() : a.GetEnd() < b.GetEnd();
        }
    };
    using CmHashMap = std::map<NmTimeStamp::CmTimeSlice, std::string, CmEarlierThan>;

    // The longest chain of source signatures that can be stored and read.
    static constexpr std::size_t MaxSources = 1000;

    CmSignature() = default;
    CmSignature(CmSignature&&) = default;
    CmSignature& operator=(CmSignature&&) = default;
    virtual ~CmSignature() = default;

    // An empty string restores the default, which starts a chain.
    void SetInitialHash(const std::string& hash) { mInitialHash = hash.empty() ? DefaultInitialHash : hash; }
    const std::string& GetInitialHash() const { return mInitialHash; }
    bool HasInitialHash(const std::string& hash) const { return mInitialHash == hash; }
    bool StartsChain() const { return mInitialHash == DefaultInitialHash; }
    // Verifiers expect no link from an unchained signature to the next one.
    void SetUnchained(bool unchained) { mUnchained = unchained; }
    bool IsUnchained() const { return mUnchained; }
    void SetHashingAlgorithm(signing_algorithm_t algorithm) { mHashingAlgorithm = algorithm; }
    signing_algorithm_t GetHashingAlgorithm() const { return mHashingAlgorithm; }
    void SetSourceSignature(std::unique_ptr<CmSignature> source) { mSource = std::move(source); }
    // Adds it behind the last source, which changes the hash of hashes of all before it.
    void AddSourceSignature(std::unique_ptr<CmSignature> source);
    const CmSignature* GetSourceSignature() const { return mSource.get(); }

    const CmHashMap& GetHashes() const { return mHashes; }
    // A hash replaces an earlier one for the same time slice.
    void AddHashes(const CmRecordHashes& hashes);
    void AddHashes(const std::vector<CmRecordHashes>& hashLists);
    // Copies the hashes of `other` whose slices are not in `excluded`, a map or set, and returns their number.
    template <class Slices>
    std::size_t CopyHashesExcept(const CmSignature& other, const Slices& excluded) {
        std::size_t copied = 0;
        for (const auto& [slice, hash] : other.mHashes) {
            if (excluded.contains(slice)) continue;
            mHashes.insert_or_assign(slice, hash);
            ++copied;
        }
        return copied;
    }
    // Removes the hashes that VerifyRecord would use and returns their number. The record may be null.
    std::size_t RemoveHashesOfRecord(const CmRecord* record);

    // Returns the string that is signed.
    std::string GetHashOfHashes() const;
    // Signs, keeps the public part of the certificate, and returns the hash of hashes. A failure changes nothing.
    std::string Sign(const CmCertificate& certificate);
    // These are null and empty until the signature is signed.
    const CmPublicKeyCertificate* GetCertificate() const { return mCertificate.get(); }
    const std::string& GetSignatureBytes() const { return mSignature; }

    // Checks the signature with the certificate that it carries. Whether to trust that one is the caller's decision.
    [[nodiscard]] bool VerifySignature() const;
    // Checks the record against the hashes. A sub-record is also found under the zero-length slice at its start.
    [[nodiscard]] bool VerifyRecord(const CmRecord* record) const;

    // The record's time slice spans the signed data. Throws if the signature is unsigned or its chain has no hashes.
    std::unique_ptr<CmRecord> SerializeToRecord() const;
    // These replace every member. The bytes are not trusted, and a failure changes nothing.
    void DeserializeFromRecord(const CmRecord* record);
    void DeserializeFromByteArray(std::span<const std::uint8_t> bytes);

private:
    friend class CmArchiveReader;

    static constexpr char DefaultInitialHash[] = "InitialHash";

    CmHashMap::const_iterator FindSubRecord(const NmTimeStamp::CmTimeSlice& slice) const;

    std::string mInitialHash = DefaultInitialHash;
    CmHashMap mHashes;
    std::string mSignature;
    bool mUnchained = false;
    std::unique_ptr<CmPublicKeyCertificate> mCertificate;
    std::unique_ptr<CmSignature> mSource;
    signing_algorithm_t mHashingAlgorithm = signing_algorithm_t::Md5;
};

}  // namespace NmDatabase
