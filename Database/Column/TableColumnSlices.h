// The in-memory summary of a column's records: runs of consecutive records, each wholly committed or wholly buffered.
//
// Buffered records are stored like all others. This list is the only place that tells them apart, and it also keeps the
// hashes that wait to be signed. A query without an answer returns an invalid slice.
//
// Not thread-safe; the column's lock guards it. Only FindRun and the functions that look a record up throw: they raise
// NmError::CmIntegrityError if no run contains the record.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "Database/ColumnBank/ColumnNames.h"
#include "Database/Signing/Signature.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// The records that a cursor or a query sees.
enum class SmVisibility { Committed, IncludeBuffered };
// Whether a new record is buffered while the column is buffering.
enum class SmCommit { UnlessBuffering, Immediately };

// One element for each record, oldest first.
using CmHashLists = std::vector<CmRecordHashes>;

// In these columns, a last record of zero length is a sequence that is still running.
constexpr bool IsStateColumn(SmColumnKind kind) {
    return kind == SmColumnKind::State || kind == SmColumnKind::CommitSequence;
}

// One run.
struct SmColumnSlice {
    NmTimeStamp::CmTimeSlice GetSpan() const { return {first.GetBegin(), last.GetEnd()}; }
    // Takes over the records of the following run.
    void Append(SmColumnSlice&& next);

    bool committed = true;
    std::uint64_t records = 0;
    NmTimeStamp::CmTimeSlice first;
    NmTimeStamp::CmTimeSlice last;
    CmHashLists hashes;
};

class CmTableColumnSlices {
public:
    using CmTimeSlice = NmTimeStamp::CmTimeSlice;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    explicit CmTableColumnSlices(SmColumnKind kind = SmColumnKind::Ordinary, CmTimeSpan bufferTimeSpan = {})
        : mKind(kind), mBufferTimeSpan(bufferTimeSpan) {}

    // --- Changes ---

    // The record must follow all others in time. `hashes` is empty if the table is not signed.
    void AddRecord(const CmTimeSlice& slice, SmCommit commit, CmRecordHashes hashes = {});
    // Gives the record that begins at `begin` a new slice, if it is the first or the last of its run.
    void ReplaceTimeSlice(CmTimeStamp begin, const CmTimeSlice& slice);
    void BeginBuffering() {
        if (!mBuffering) mIsWaiting = false;
        mBuffering = true;
    }
    // Commits the runs from `time` on and ends buffering. Returns the first record that was committed by this call.
    CmTimeSlice CommitRecords(CmTimeStamp time);
    // Also ends buffering.
    void Clear();
    // Replaces the runs by one committed run, or by none if `records` is 0.
    void Reset(const CmTimeSlice& first, const CmTimeSlice& last, std::uint64_t records);
    // Call it after a Reset that was made from repaired indexes. Takes over what those do not know: the hashes, whether
    // the column is buffering, and which records are buffered. If the repair has found other records than before, all
    // count as committed.
    void Restore(CmTableColumnSlices&& before);
    // Exchanges the runs only.
    void Swap(CmTableColumnSlices& other) noexcept;
    void SetBufferTimeSpan(CmTimeSpan span) { mBufferTimeSpan = span; }
    // For removing records: change the runs, then call DropEmptyRuns, which also joins committed neighbours.
    SmColumnSlice& GetRun(std::size_t index) { return mRuns[index]; }
    void DropEmptyRuns();

    // --- Queries ---

    const std::vector<SmColumnSlice>& GetRuns() const { return mRuns; }
    bool IsEmpty() const { return mRuns.empty(); }
    bool IsBuffering() const { return mBuffering; }
    // Returns true between BeginBuffering and the first record after it, unless the column is empty.
    bool IsNextRecordFirstToWait() const { return mBuffering && !mIsWaiting && !mRuns.empty(); }
    std::uint64_t GetBufferedCount() const { return mBuffered; }
    std::uint64_t GetCommittedCount() const { return mCommitted; }
    bool HasBufferedRecords() const { return mBuffered != 0; }
    bool IsLastRecordOpen() const;

    // These return the slices as they are stored.
    CmTimeSlice GetFirstTimeSlice(SmVisibility visibility) const;
    CmTimeSlice GetLastTimeSlice(SmVisibility visibility) const;
    CmTimeSlice GetLastAddedTimeSlice() const { return GetLastTimeSlice(SmVisibility::IncludeBuffered); }
    // Returns the record itself if it is committed, and otherwise the nearest committed one in that direction.
    CmTimeSlice GetNextCommittedTimeSlice(const CmTimeSlice& record) const;
    CmTimeSlice GetPreviousCommittedTimeSlice(const CmTimeSlice& record) const;

    std::size_t FindRun(const CmTimeSlice& record) const;
    bool IsBuffered(const CmTimeSlice& record) const { return !mRuns[FindRun(record)].committed; }
    // From the first buffered record to the last.
    CmTimeSlice GetBufferedTimeSlice() const;
    // The span of the first buffered run that contains the time.
    CmTimeSlice FindBufferedTimeSlice(CmTimeStamp time) const;

    // --- Hashes ---

    CmHashLists CopyHashes() const;
    // If the first run is committed, moves all but its newest `keep` hash lists to the end of `output`, provided that
    // they cover at least `minimumSpan`.
    void TakeHashesForSigning(CmTimeSpan minimumSpan, std::uint64_t keep, CmHashLists& output);

private:
    bool JoinsLastRun(const CmTimeSlice& slice, bool committed) const;
    void MergeOldBufferedRuns();
    // Returns the number of runs that begin at or before the time.
    std::size_t CountRunsUpTo(CmTimeStamp time) const;

    SmColumnKind mKind;
    CmTimeSpan mBufferTimeSpan;
    bool mBuffering = false;
    bool mIsWaiting = false;  // A record has been added since buffering began.
    std::uint64_t mBuffered = 0;
    std::uint64_t mCommitted = 0;
    std::vector<SmColumnSlice> mRuns;
};

}  // namespace NmDatabase
