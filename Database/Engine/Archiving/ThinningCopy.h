// Copies a table record by record, leaving out what an archive link asks to leave out.
//
// The master column is copied first. The slices that it drops are remembered, and each signature is then recomputed
// over the remaining hashes, with the old signature as its source. All other columns are copied unchanged.
//
// A damaged record is left out, and its column reports it. Its hash stays in the signature, so that a verification
// shows that it is missing.
//
// One object serves one copy on one thread. Failures throw NmError::CmError.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/Signing/Signature.h"
#include "Database/Table/Table.h"
#include "Database/Workers/ImDatabase.h"

namespace NmDatabase {

class CmThinningCopy {
public:
    // Both tables are open, and the target has no columns yet.
    CmThinningCopy(CmTable& source, CmTable& target, const SmArchiveLink& link, ImArchiveProgressCallback& progress)
        : mSource(source), mTarget(target), mLink(link), mProgress(progress) {}

    void Run();
    // The number of records that were left out because they could not be read.
    std::uint64_t GetLostRecords() const { return mLost.size(); }
    // Tries them again, for some seconds if their disk fails. Returns true as soon as one can be read.
    bool CanReadLostRecord();

private:
    void ReportProgress();
    void CopyColumn(const std::string& name);
    bool ReadRecord(const CmTableColumn& column, CmReadCursor& reader);
    void CopyRecords(const CmTableColumn& column, CmReadCursor& reader, CmWriteCursor& writer);
    void KeepOnlyFirstSubRecord();
    bool IsKept();
    void CopySignatures(const CmTableColumn& column, CmReadCursor& reader, CmWriteCursor& writer);

    CmTable& mSource;
    CmTable& mTarget;
    const SmArchiveLink& mLink;
    ImArchiveProgressCallback& mProgress;
    std::uint64_t mTotal = 0, mDone = 0;                                  // records
    std::vector<std::pair<std::string, NmTimeStamp::CmTimeStamp>> mLost;  // With the names of their columns.
    CmRecord mRecord;
    NmTimeStamp::CmTimeStamp mNextVideo, mNextOther;  // Nothing is kept before these times.
    std::set<NmTimeStamp::CmTimeSlice, CmSignature::CmEarlierThan> mRemovedSlices;
};

}  // namespace NmDatabase
