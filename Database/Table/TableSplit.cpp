/*
 * Turns a live table's contents into an archive by exchanging the in-memory state of paired
 * columns while the caller swaps the folders. The constructor takes the table locks, pairs the
 * columns by name, locks them and suspends the pairs, whose files go into one joint save.
 * ExchangeStorage swaps the state, and Resume gives the cursors their files again. The flags for
 * suspended, exchanged and resumed record how far this got, so that cleanup after a failure
 * touches just the pairs that were suspended.
 */
#include "Database/Table/TableSplit.h"

#include <exception>
#include <memory>

using NmError::CmError;

namespace NmDatabase {
namespace {

void ThrowIfFailed(const CmTableColumn& column) {
    if (const std::unique_ptr<CmError> failure = column.GetFatalError()) throw CmError(*failure);
}

// The archive's signatures continue those that it has received. The live table begins a new chain.
void SwapChains(CmTableColumn& a, CmTableColumn& b) {
    const std::string link = a.GetSignatureHash();
    a.SetSignatureHash(b.GetSignatureHash());
    b.SetSignatureHash(link);
}

// Three swaps through an empty list exchange the two: the first takes a's runs out, the second
// trades them for b's, and the third puts b's into a.
void SwapRuns(CmTableColumn& a, CmTableColumn& b) {
    CmTableColumnSlices runs;
    a.SwapTimeSliceList(runs);
    b.SwapTimeSliceList(runs);
    a.SwapTimeSliceList(runs);
}

}  // namespace

CmTableSplit::SmColumnPair::SmColumnPair(CmTable& liveTable, CmTable& archiveTable, const std::string& name)
    : live(liveTable, liveTable.OpenTableColumn(name)),
      archive(archiveTable, archiveTable.CreateAndOpenTableColumn(name)) {}

CmTableSplit::CmTableSplit(CmTable& live, CmTable& archive)
    : mLive(live),
      mArchive(archive),
      mLiveLock(live.GetLock()),
      mArchiveLock(archive.GetLock()),
      mHasBufferedRecords(live.HasBufferedRecords()) {
    live.ThrowIfNotActive();
    live.StopDumpReader();
    for (const std::string& name : live.GetColumnNames()) mPairs.emplace_back(live, archive, name);
    // This has to precede the suspension, so that the new signature is stored with the records
    // that become the archive.
    live.CommitSignature();
    for (const SmColumnPair& pair : mPairs) {
        mColumnLocks.emplace_back(pair.live->GetLock());
        mColumnLocks.emplace_back(pair.archive->GetLock());
    }
    // A constructor that throws gets no destructor call, so the pairs suspended so far are resumed
    // here.
    try {
        // Read once, before a column changes, so that all pairs end their sequences against the
        // same range.
        const NmTimeStamp::CmTimeSlice stored = live.GetStoredTimeSlice();
        CmJointSave save;
        for (SmColumnPair& pair : mPairs) Suspend(pair, stored, save);
        save.Finish();
    } catch (...) {
        ResumeQuietly();
        throw;
    }
}

CmTableSplit::~CmTableSplit() {
    if (!mResumed) ResumeQuietly();
}

void CmTableSplit::Suspend(SmColumnPair& pair, const NmTimeStamp::CmTimeSlice& stored, CmJointSave& save) {
    CmTableColumn& column = *pair.live;
    column.SaveRepairedIndexes();
    pair.empty = column.GetNumberOfRecords(SmVisibility::IncludeBuffered) == 0;
    const bool wasRunning = column.EndOpenRecord(stored);
    column.UpdateCachedRecordValues();
    // Resume needs the end and the meta data to add the marker that continues the sequence. They
    // are read after the cache update, which follows the end of the open record.
    if (wasRunning) pair.sequence = {column.GetLatestRawTimeSlice().GetEnd(), column.GetCachedSummary().lastMetaData};

    save.Add(column.GetColumnBank());
    column.CloseCursorsTemporarily();
    pair.archive->CloseCursorsTemporarily();
    // Set before the checks below: the cursors are closed by now, and a pair that fails a check
    // must still be resumed.
    pair.suspended = true;
    ThrowIfFailed(column);
    ThrowIfFailed(*pair.archive);
}

void CmTableSplit::ExchangeStorage() {
    // Set first, so that an exchange that stops halfway already counts as one when Resume meets a
    // failure.
    mExchanged = true;
    mLive.ExchangeStorageWith(mArchive);
    for (SmColumnPair& pair : mPairs) {
        pair.live->GetColumnBank().ExchangeState(pair.archive->GetColumnBank());
        SwapRuns(*pair.live, *pair.archive);
        SwapChains(*pair.live, *pair.archive);
        // A column removes its buffered records when it is closed for the last time. This keeps it open until the
        // archive is closed.
        if (pair.archive->HasBufferedRecords()) pair.archive->Open();
    }
    if (mHasBufferedRecords) mArchive.KeepOpen(true);
}

void CmTableSplit::Resume(SmContinuity continuity) {
    // Set first, so that the destructor does not resume again if this call throws.
    mResumed = true;
    std::exception_ptr failure;
    // One column's failure must not leave the others suspended.
    const auto attempt = [&](const auto& step) {
        try {
            step();
        } catch (const CmError&) {
            if (!failure) failure = std::current_exception();
        }
    };
    for (SmColumnPair& pair : mPairs) {
        if (!pair.suspended) continue;
        // The archive has an attempt of its own, so its failure does not keep the live column from
        // reopening.
        attempt([&] { pair.archive->ReopenCursors(); });
        attempt([&] {
            pair.live->ReopenCursors();
            ThrowIfFailed(*pair.live);
            if (pair.sequence && continuity == SmContinuity::ContinueSequences)
                pair.live->AddMarkerRecord(pair.sequence->end, pair.sequence->metaData);
            pair.live->GetColumnBank().CreateFirstIndexFiles();
        });
    }
    if (!failure) return;
    // A reader may repair the columns before the recorder writes again, which must begin its sequences anew.
    mLive.DeactivateWriter();
    if (mExchanged) mLive.Deactivate();
    std::rethrow_exception(failure);
}

void CmTableSplit::ResumeQuietly() {
    try {
        Resume(SmContinuity::ContinueSequences);
    } catch (const CmError&) {
        // The caller is already handling another error. A column that failed keeps its fatal error.
    }
}

std::vector<std::string> CmTableSplit::GetEmptyColumns() const {
    std::vector<std::string> names;
    for (const SmColumnPair& pair : mPairs) {
        const SmColumnKind kind = pair.live->GetType();
        const bool servesCommits = kind == SmColumnKind::CommitSequence || kind == SmColumnKind::Signature;
        if (pair.empty && !(mHasBufferedRecords && servesCommits)) names.push_back(pair.live->GetName());
    }
    return names;
}

}  // namespace NmDatabase
