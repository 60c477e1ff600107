/*
 * Gathers the pending hashes of a master column into one signature, signs it and serializes it to
 * a record. SignPendingHashes appends that record to the signature column and gives the link that
 * signing returns back to the master, where the next call reads it as its initial hash.
 * MakeUnwrittenSignatureRecord works on hashes passed in and stores nothing.
 */
#include "Database/Table/HashSigning.h"

#include <cstdint>
#include <string>

#include "Database/Signing/Signature.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSpan;

namespace NmDatabase {
namespace {

constexpr CmTimeSpan SignatureInterval = CmTimeSpan::FromSeconds(30);
constexpr std::uint64_t RecordsForTheEnd = 3;

CmSignature MakeSignature(const CmHashLists& hashes, signing_algorithm_t algorithm, const std::string& initialHash) {
    CmSignature signature;
    signature.SetHashingAlgorithm(algorithm);
    signature.SetInitialHash(initialHash);
    signature.AddHashes(hashes);
    return signature;
}

}  // namespace

void SignPendingHashes(CmTableColumn& master, CmTableColumn& signatures, SmSignHashes which,
                       const CmCertificate& certificate) {
    const signing_algorithm_t algorithm = master.GetHashingAlgorithm();
    if (algorithm == signing_algorithm_t::None) return;
    const bool all = which == SmSignHashes::All;
    CmHashLists hashes;
    // For All, a zero span and a zero count mean that no waiting time is required and no record is
    // held back.
    master.TakeRecordHashes(all ? CmTimeSpan() : SignatureInterval, all ? 0 : RecordsForTheEnd, hashes);
    if (hashes.empty()) return;
    try {
        CmSignature signature = MakeSignature(hashes, algorithm, master.GetSignatureHash());
        signature.SetUnchained(all);
        const std::string link = signature.Sign(certificate);
        CmScopedWriteCursor(signatures)->AddRecord(*signature.SerializeToRecord());
        // This comes after AddRecord, so that an exception while signing or storing skips it and
        // the previous link stays in place.
        master.SetSignatureHash(link);
    } catch (const CmError&) {
        // The recording matters more than its signature.
    }
}

std::unique_ptr<CmRecord> MakeUnwrittenSignatureRecord(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time,
                                                       signing_algorithm_t algorithm,
                                                       const CmCertificate& certificate) {
    // Both levels are checked for emptiness before the first time slice is read, because front()
    // on an empty list is undefined.
    if (pending.empty() || pending.front().empty() || time < pending.front().front().first.GetBegin()) return nullptr;
    // A fixed text replaces the stored link here, and the link returned by Sign is dropped, so the
    // chain of stored signatures is unaffected.
    CmSignature signature = MakeSignature(pending, algorithm, "Unwritten!");
    signature.Sign(certificate);
    return signature.SerializeToRecord();
}

bool BeginsAt(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time) {
    return !pending.empty() && !pending.front().empty() && pending.front().front().first.GetBegin() == time;
}

}  // namespace NmDatabase
