// Turns the pending record hashes of a master column into a signature record. Failures throw NmError::CmError.
#pragma once

#include <memory>
#include <string>

#include "Database/Column/TableColumnSlices.h"
#include "Database/Record/Record.h"
#include "Database/Signing/Certificate.h"

namespace NmDatabase {

// Whether verifiers should expect the next signature to continue from this one.
enum class SmChain { Continues, Ends };

struct SmSignedHashes {
    std::unique_ptr<CmRecord> record;
    std::string link;  // The initial hash of the next signature in the chain.
};

SmSignedHashes SignHashes(const CmHashLists& hashes, signing_algorithm_t algorithm, const std::string& initialHash,
                          SmChain chain, const CmCertificate& certificate);

// Returns a provisional signature for a reader that is ahead of the stored ones. It returns null if `time` lies before
// all pending hashes.
std::unique_ptr<CmRecord> MakeUnwrittenSignatureRecord(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time,
                                                       signing_algorithm_t algorithm, const CmCertificate& certificate);

// A stored signature contains its end, but does not cover the record that begins there. This returns true if that
// record's hash is the first of the pending ones, so that a reader needs the provisional signature instead.
bool BeginsAt(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time);

}  // namespace NmDatabase
