/*
 * Turns record payloads into hashes keyed by time slice, folds them into one hash of hashes, and
 * signs or checks that string with a certificate. Hashing, verifying and removing all take the
 * slices of sub-records from GetHashedSlices, so they agree on the keys. The hash of hashes is
 * computed anew from the current members whenever it is needed. Sign therefore has to come after
 * the last change to the hashes, the initial hash, the unchained flag, the algorithm or the
 * sources, or VerifySignature sees another string. Storing goes through the archive functions,
 * whose errors become CmError here.
 */
#include "Database/Signing/Signature.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "Database/Encryption/Hashing.h"
#include "Database/Signing/Archive.h"
#include "MediaProcessing/GenericByteData/RisingTime.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

namespace {

using NmError::CmError;
using NmTimeStamp::CmTimeSlice;

// The byte that stands for the unchained flag in the hash of hashes.
constexpr std::uint8_t ChainedByte = 0x00, UnchainedByte = 0xFF;

// The caller passes its own location, so that the error points there and not to this helper.
void RequireRecord(const CmRecord* record, const std::string& location) {
    if (record == nullptr)
        throw NmError::CmIntegrityError(location, "Invalid NULL argument given!",
                                        NmError::CmIntegrityErrorCode::OutOfRange);
}

std::string HashPayload(ImHashingAlgorithm& hashing, const CmRecord& record) {
    return hashing.Calculate(record.GetData(), record.GetDataSize());
}

// Returns the span of the hashes of the signature and its sources, or nothing if none of them has a hash.
std::optional<CmTimeSlice> GetSignedSpan(const CmSignature& signature) {
    std::optional<CmTimeSlice> span;
    // Suppose a signature holds 30-40, its source 30-40 and 50-60, and the source of that one also
    // 10-20. The span then grows from 30-40 to 30-60 and ends as 10-60.
    for (const CmSignature* each = &signature; each != nullptr; each = each->GetSourceSignature()) {
        // An empty map has no first or last entry to read.
        if (each->GetHashes().empty()) continue;
        const auto begin = each->GetHashes().begin()->first.GetBegin();
        const auto end = each->GetHashes().rbegin()->first.GetEnd();
        span = span ? CmTimeSlice(std::min(span->GetBegin(), begin), std::max(span->GetEnd(), end))
                    : CmTimeSlice(begin, end);
    }
    return span;
}

// Returns a new object, which the callers assign to themselves only once reading has succeeded.
// That is why a failure leaves their old state alone. The text of an archive error is appended to
// the message, while a CmError is passed on as the cause.
CmSignature Deserialize(std::span<const std::uint8_t> bytes, const std::string& location, const char* failure) {
    try {
        return ReadSignatureArchive(bytes);
    } catch (const CmArchiveError& error) {
        throw CmError(location, std::string(failure) + " " + error.what());
    } catch (const CmError& cause) {
        throw CmError(location, failure, cause);
    }
}

}  // namespace

std::vector<CmTimeSlice> GetHashedSlices(const CmRecord& record) {
    if (record.GetSubRecords().empty()) return {record.GetTimeSlice()};
    std::vector<CmTimeSlice> slices;
    slices.reserve(record.GetSubRecords().size());
    for (const CmRecord& each : record.GetSubRecords()) {
        CmTimeSlice slice = each.GetTimeSlice();
        if (!slices.empty()) {
            // The comparison is with the slice already moved, not with the stored time of the
            // sub-record before. Begins of 10, 10, 10 and 5 thus become 10, 11, 12 and 13.
            slice.SetBegin(NmMediaProcessing::GetRisingTime(slice.GetBegin(), slices.back().GetBegin()));
            // Moving the begin can push it past the end. A slice 10-10 moved to 11 becomes 11-11,
            // while 5-30 moved to 13 keeps its end and becomes 13-30.
            slice.SetEnd(std::max(slice.GetBegin(), slice.GetEnd()));
        }
        slices.push_back(slice);
    }
    return slices;
}

CmRecordHashes CalculateRecordHashes(const CmRecord& record, signing_algorithm_t algorithm) {
    const auto hashing = CreateHashingAlgorithm(algorithm);
    const std::vector<CmTimeSlice> slices = GetHashedSlices(record);
    // A record without sub-records counts as its own single part, so that parts and slices have
    // the same length and share the index below.
    const std::span<const CmRecord> parts =
        record.GetSubRecords().empty() ? std::span(&record, 1) : std::span(record.GetSubRecords());
    CmRecordHashes hashes;
    hashes.reserve(slices.size());
    for (std::size_t i = 0; i < slices.size(); ++i) hashes.emplace_back(slices[i], HashPayload(*hashing, parts[i]));
    return hashes;
}

// Walks to the signature that has no source and hangs the new one there. If the new one has
// sources of its own, they come along.
void CmSignature::AddSourceSignature(std::unique_ptr<CmSignature> source) {
    CmSignature* last = this;
    while (last->mSource) last = last->mSource.get();
    last->mSource = std::move(source);
}

void CmSignature::AddHashes(const CmRecordHashes& hashes) {
    // The hint makes adding hashes in rising time order cheap. In another order it only costs
    // time, because the map still sorts them.
    for (const auto& [slice, hash] : hashes) mHashes.insert_or_assign(mHashes.end(), slice, hash);
}

void CmSignature::AddHashes(const std::vector<CmRecordHashes>& hashLists) {
    for (const CmRecordHashes& hashes : hashLists) AddHashes(hashes);
}

// Tries the exact slice first, then the zero-length one: 30-40 also finds a hash kept under 30-30.
// VerifyRecord and RemoveHashesOfRecord share this lookup for sub-records, so they pick the same
// entries.
CmSignature::CmHashMap::const_iterator CmSignature::FindSubRecord(const CmTimeSlice& slice) const {
    const auto exact = mHashes.find(slice);
    return exact != mHashes.end() ? exact : mHashes.find({slice.GetBegin(), slice.GetBegin()});
}

std::size_t CmSignature::RemoveHashesOfRecord(const CmRecord* record) {
    if (record == nullptr) return 0;
    // A whole record is looked up by its exact slice only, as in VerifyRecord.
    if (record->GetSubRecords().empty()) return mHashes.erase(record->GetTimeSlice());
    const std::size_t sizeBefore = mHashes.size();
    for (const CmTimeSlice& slice : GetHashedSlices(*record))
        if (const auto entry = FindSubRecord(slice); entry != mHashes.end()) mHashes.erase(entry);
    return sizeBefore - mHashes.size();
}

std::string CmSignature::GetHashOfHashes() const {
    // Recurses once for each source, so a change anywhere down the chain reaches the result.
    const std::string sourceHash = mSource ? mSource->GetHashOfHashes() : std::string();
    std::vector<std::string_view> texts;
    texts.reserve(1 + mHashes.size());
    texts.emplace_back(mInitialHash);
    // The map yields the hashes in time order, whatever the order in which they were added.
    for (const auto& [slice, hash] : mHashes) texts.emplace_back(hash);
    return CalculateHashOfTextList(texts, mUnchained ? UnchainedByte : ChainedByte, sourceHash, mHashingAlgorithm);
}

std::string CmSignature::Sign(const CmCertificate& certificate) {
    try {
        std::string hash = GetHashOfHashes();
        const CmCertificate snapshot = certificate.GetSnapshot();
        // Everything that can fail comes before the members change: the public part is built
        // first, and the final move of a pointer cannot throw. Signature and public part come from
        // the same snapshot, so they belong together.
        auto publicPart = std::make_unique<CmPublicKeyCertificate>(snapshot);
        mSignature = snapshot.CreateSignature(hash);
        mCertificate = std::move(publicPart);
        return hash;
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error computing signature of hashes!", cause);
    }
}

bool CmSignature::VerifySignature() const {
    if (!mCertificate)
        NM_THROW(CmError, "Unable to verify unsigned signature! Call Sign() to generate a signature first.");
    try {
        return mCertificate->VerifySignature(mSignature, GetHashOfHashes());
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error verifying signature of hashes!", cause);
    }
}

bool CmSignature::VerifyRecord(const CmRecord* record) const {
    RequireRecord(record, NM_LOCATION);
    // Created when the first entry is found and then reused for the other sub-records. A record
    // without a matching entry needs no hashing at all.
    std::unique_ptr<ImHashingAlgorithm> hashing;
    const auto matches = [&](CmHashMap::const_iterator entry, const CmRecord& data) {
        if (entry == mHashes.end()) return false;
        if (!hashing) hashing = CreateHashingAlgorithm(mHashingAlgorithm);
        return entry->second == HashPayload(*hashing, data);
    };
    const std::vector<CmRecord>& subRecords = record->GetSubRecords();
    if (subRecords.empty()) return matches(mHashes.find(record->GetTimeSlice()), *record);
    const std::vector<CmTimeSlice> slices = GetHashedSlices(*record);
    // This needs exactly one slice for each sub-record, which GetHashedSlices provides. It stops
    // at the first mismatch. Hashes in the map that no sub-record asks for do not matter.
    return std::equal(slices.begin(), slices.end(), subRecords.begin(),
                      [&](const auto& slice, const CmRecord& each) { return matches(FindSubRecord(slice), each); });
}

std::unique_ptr<CmRecord> CmSignature::SerializeToRecord() const {
    // Checked before the missing signature, so an empty, unsigned signature is reported as having
    // no hashes.
    const std::optional<CmTimeSlice> span = GetSignedSpan(*this);
    if (!span) NM_THROW(CmError, "Error serializing signature to record without any hashes!");
    if (mSignature.empty())
        NM_THROW(CmError, "Error serializing unsigned signature to record! Call Sign() to generate a signature first.");
    try {
        const std::string archive = WriteArchive(*this);
        return std::make_unique<CmRecord>(SmRecordData{
            .begin = span->GetBegin(), .end = span->GetEnd(), .size = archive.size(), .data = archive.data()});
    } catch (const CmArchiveError& error) {
        NM_THROW(CmError, std::string("Error serializing signature to record! ") + error.what());
    }
}

void CmSignature::DeserializeFromRecord(const CmRecord* record) {
    // Must come first, because the record is dereferenced next.
    RequireRecord(record, NM_LOCATION);
    *this = Deserialize(record->GetPayload(), NM_LOCATION, "Error deserializing signature from record!");
}

void CmSignature::DeserializeFromByteArray(std::span<const std::uint8_t> bytes) {
    *this = Deserialize(bytes, NM_LOCATION, "Error deserializing signature from byte array!");
}

}  // namespace NmDatabase
