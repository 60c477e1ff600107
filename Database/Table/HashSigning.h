// Turns the pending record hashes of a master column into signature records.
#pragma once

#include <memory>

#include "Database/Column/TableColumn.h"
#include "Database/Record/Record.h"
#include "Database/Signing/Certificate.h"

namespace NmDatabase {

enum class SmSignHashes {
    // Signs once 30 seconds of record time are pending. The newest records stay unsigned, so that the end of the
    // recording always has something to sign.
    IfDue,
    // The recording has ended, or may have. The signature says so, but a later one in the same table continues from it
    // all the same, so that nobody can remove the records in between.
    All,
};

// Appends the signature to the column `signatures`, if there is something to sign. It throws nothing: if the signature
// cannot be stored, its records stay unsigned, and the next one continues from the last that was stored.
void SignPendingHashes(CmTableColumn& master, CmTableColumn& signatures, SmSignHashes which,
                       const CmCertificate& certificate);

// Returns a provisional signature for a reader that is ahead of the stored ones. It returns null if `time` lies before
// all pending hashes. Failures throw NmError::CmError.
std::unique_ptr<CmRecord> MakeUnwrittenSignatureRecord(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time,
                                                       signing_algorithm_t algorithm, const CmCertificate& certificate);

// A stored signature contains its end, but does not cover the record that begins there. This returns true if that
// record's hash is the first of the pending ones, so that a reader needs the provisional signature instead.
bool BeginsAt(const CmHashLists& pending, NmTimeStamp::CmTimeStamp time);

}  // namespace NmDatabase
