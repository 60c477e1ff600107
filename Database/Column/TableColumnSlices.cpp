/*
 * Keeps an ordered list of runs, to which each new record is added at the end, either by extending
 * the last run or by starting one. Buffered runs are kept short while they are recent and are
 * joined in pairs as they age, so a long buffer needs few entries while a commit near its end
 * stays precise. Committing marks runs from the newest backwards, then joins committed neighbours
 * and recounts. The two counters must match the runs: adding, resetting and swapping keep them in
 * step, and code that edits a run directly has to call DropEmptyRuns afterwards. Lookups rely on
 * the runs being sorted by begin.
 */
#include "Database/Column/TableColumnSlices.h"

#include <algorithm>
#include <iterator>
#include <utility>

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

// The buffer time span is divided into about this many runs, which is the precision of a commit.
constexpr std::int64_t RunsPerBuffer = 300;
// Lower limit for the length of a buffered run. A buffer of 600 seconds gives runs of 2 seconds;
// one of 60 seconds would give 0.2, so 1 second is used.
constexpr NmTimeStamp::CmTimeSpan ShortestRunLimit = NmTimeStamp::CmTimeSpan::FromSeconds(1);

// Works in both directions: reverse iterators give the latest visible run. The pointer leads into
// the list and is good only until the list changes.
template <class Iterator>
const SmColumnSlice* FindVisible(Iterator begin, Iterator end, SmVisibility visibility) {
    const Iterator found = std::find_if(begin, end, [&](const SmColumnSlice& run) {
        return run.committed || visibility == SmVisibility::IncludeBuffered;
    });
    return found == end ? nullptr : &*found;
}

bool IsPoint(const CmTimeSlice& slice) { return slice.GetBegin() == slice.GetEnd(); }

}  // namespace

// The given run must directly follow this one and have the same committed state, because only the
// records, the last slice and the hashes are taken over.
void SmColumnSlice::Append(SmColumnSlice&& next) {
    records += next.records;
    last = next.last;
    hashes.insert(hashes.end(), std::make_move_iterator(next.hashes.begin()),
                  std::make_move_iterator(next.hashes.end()));
}

void CmTableColumnSlices::AddRecord(const CmTimeSlice& slice, SmCommit commit, CmRecordHashes hashes) {
    const bool committed = commit == SmCommit::Immediately || !mBuffering;
    const bool startsRun = !JoinsLastRun(slice, committed);
    // Starts with a count of zero, since the record is counted below in either case.
    if (startsRun) mRuns.push_back({committed, 0, slice, slice, {}});
    SmColumnSlice& run = mRuns.back();
    ++run.records;
    run.last = slice;
    if (!hashes.empty()) run.hashes.push_back(std::move(hashes));
    ++(committed ? mCommitted : mBuffered);
    // Must stay behind the last use of the reference to the run, because joining erases elements
    // of the vector and can leave it dangling.
    if (startsRun) MergeOldBufferedRuns();
    mIsWaiting = true;
}

bool CmTableColumnSlices::JoinsLastRun(const CmTimeSlice& slice, bool committed) const {
    if (mRuns.empty() || mRuns.back().committed != committed) return false;
    const std::int64_t limit = std::max(mBufferTimeSpan.GetTicks() / RunsPerBuffer, ShortestRunLimit.GetTicks());
    // A committed run grows without limit. A buffered one is measured from its begin to the end of
    // the new record: with a limit of 2 seconds, a run begun at second 10 takes a record that ends
    // at 12, but not one that ends at 12.1.
    return committed || (slice.GetEnd() - mRuns.back().first.GetBegin()).GetTicks() <= limit;
}

// Joins pairs of buffered runs that are older than the buffer time span.
void CmTableColumnSlices::MergeOldBufferedRuns() {
    const CmTimeStamp end = mRuns.back().last.GetEnd();
    // After a join the loop steps past the next run, so one pass joins pairs and not everything.
    // Four old runs A, B, C, D become AB and CD; a later pass can join these. The first run that
    // is young enough ends the loop, since those behind it are younger still.
    for (std::size_t next = 1; next < mRuns.size(); ++next) {
        if ((end - mRuns[next].last.GetEnd()).GetTicks() <= mBufferTimeSpan.GetTicks()) break;
        if (mRuns[next - 1].committed || mRuns[next].committed) continue;
        mRuns[next - 1].Append(std::move(mRuns[next]));
        mRuns.erase(mRuns.begin() + static_cast<std::ptrdiff_t>(next));
    }
}

void CmTableColumnSlices::ReplaceTimeSlice(CmTimeStamp begin, const CmTimeSlice& slice) {
    const std::size_t count = CountRunsUpTo(begin);
    if (count == 0) return;
    SmColumnSlice& run = mRuns[count - 1];
    // Both tests are needed, because a run of one record has the same record as its first and
    // last. A record in the middle of a run changes nothing.
    if (run.first.GetBegin() == begin) run.first = slice;
    if (run.last.GetBegin() == begin) run.last = slice;
}

CmTimeSlice CmTableColumnSlices::CommitRecords(CmTimeStamp time) {
    // A running sequence is always committed.
    if (mKind == SmColumnKind::State && IsLastRecordOpen()) time = std::min(time, mRuns.back().last.GetBegin());

    CmTimeSlice earliest;
    // Goes from the newest run to the oldest and commits whole runs. For runs 0 to 10, 10 to 20
    // and 20 to 30 and the time 15, the last two are committed, including the records between 10
    // and 15, and the first ends the loop.
    for (std::size_t index = mRuns.size(); index-- != 0;) {
        SmColumnSlice& run = mRuns[index];
        if (run.committed) continue;
        // A run that ends exactly at the time stays buffered, unless its last record has zero
        // length and lies at that time.
        if (time >= run.last.GetEnd() && time != run.last.GetBegin()) break;
        run.committed = true;
        earliest = run.first;
    }
    DropEmptyRuns();
    mBuffering = false;
    return earliest;
}

void CmTableColumnSlices::Clear() {
    Reset({}, {}, 0);
    mBuffering = false;
}

// Leaves the buffering state and the buffer time span as they are. The hashes of the old runs are
// lost.
void CmTableColumnSlices::Reset(const CmTimeSlice& first, const CmTimeSlice& last, std::uint64_t records) {
    mRuns.clear();
    if (records != 0) mRuns.push_back({true, records, first, last, {}});
    mBuffered = 0;
    mCommitted = records;
}

void CmTableColumnSlices::Restore(CmTableColumnSlices&& before) {
    mBufferTimeSpan = before.mBufferTimeSpan;
    if (mRuns.empty()) return;
    mBuffering = before.mBuffering;
    // The counts are compared first. If they are equal, the old list has records and thus a run,
    // so its front and back may be read.
    const bool isUnchanged = mCommitted == before.mCommitted + before.mBuffered &&
                             mRuns.front().first == before.mRuns.front().first &&
                             mRuns.back().last == before.mRuns.back().last;
    // Swapping brings back the old runs with their buffered marks and hashes. Otherwise the one
    // new run receives the hashes of all old runs, so that none waiting to be signed is lost.
    if (isUnchanged)
        Swap(before);
    else
        mRuns.front().hashes = before.CopyHashes();
}

void CmTableColumnSlices::Swap(CmTableColumnSlices& other) noexcept {
    std::swap(mBuffered, other.mBuffered);
    std::swap(mCommitted, other.mCommitted);
    mRuns.swap(other.mRuns);
}

void CmTableColumnSlices::DropEmptyRuns() {
    std::vector<SmColumnSlice> runs;
    runs.reserve(mRuns.size());
    // Counted anew from the runs, because callers of GetRun change the records of a run without
    // touching the counters. Committed runs of 5 and 3 records around an emptied one become a
    // single run of 8; buffered neighbours stay separate.
    mBuffered = mCommitted = 0;
    for (SmColumnSlice& run : mRuns) {
        if (run.records == 0) continue;
        (run.committed ? mCommitted : mBuffered) += run.records;
        if (run.committed && !runs.empty() && runs.back().committed)
            runs.back().Append(std::move(run));
        else
            runs.push_back(std::move(run));
    }
    mRuns = std::move(runs);
}

bool CmTableColumnSlices::IsLastRecordOpen() const {
    return IsStateColumn(mKind) && !mRuns.empty() && IsPoint(mRuns.back().last);
}

CmTimeSlice CmTableColumnSlices::GetFirstTimeSlice(SmVisibility visibility) const {
    const SmColumnSlice* const run = FindVisible(mRuns.begin(), mRuns.end(), visibility);
    return run != nullptr ? run->first : CmTimeSlice();
}

CmTimeSlice CmTableColumnSlices::GetLastTimeSlice(SmVisibility visibility) const {
    const SmColumnSlice* const run = FindVisible(mRuns.rbegin(), mRuns.rend(), visibility);
    return run != nullptr ? run->last : CmTimeSlice();
}

CmTimeSlice CmTableColumnSlices::GetNextCommittedTimeSlice(const CmTimeSlice& record) const {
    const auto own = mRuns.begin() + static_cast<std::ptrdiff_t>(FindRun(record));
    if (own->committed) return record;
    const SmColumnSlice* const run = FindVisible(own, mRuns.end(), SmVisibility::Committed);
    return run != nullptr ? run->first : CmTimeSlice();
}

CmTimeSlice CmTableColumnSlices::GetPreviousCommittedTimeSlice(const CmTimeSlice& record) const {
    const auto own = mRuns.begin() + static_cast<std::ptrdiff_t>(FindRun(record));
    if (own->committed) return record;
    // A reverse iterator made from a position starts at the element before it, so the search
    // begins with the run before the record's own.
    const SmColumnSlice* const run =
        FindVisible(std::make_reverse_iterator(own), mRuns.rend(), SmVisibility::Committed);
    return run != nullptr ? run->last : CmTimeSlice();
}

// Needs runs sorted by begin. If two begin at the same time, both are counted, which leads callers
// to the later one.
std::size_t CmTableColumnSlices::CountRunsUpTo(CmTimeStamp time) const {
    const auto after = std::partition_point(mRuns.begin(), mRuns.end(),
                                            [&](const SmColumnSlice& run) { return run.first.GetBegin() <= time; });
    return static_cast<std::size_t>(after - mRuns.begin());
}

// A record of zero length can lie on the border of two runs. It then belongs to the later one.
std::size_t CmTableColumnSlices::FindRun(const CmTimeSlice& record) const {
    const std::size_t count = CountRunsUpTo(record.GetBegin());
    // The count is tested first, since there is no run at index -1. A record in a gap between runs
    // ends after the run before it and is refused too.
    if (count == 0 || record.GetEnd() > mRuns[count - 1].last.GetEnd())
        NM_THROW(CmIntegrityError,
                 "Error checking whether time slice is buffered. Given time slice was not found in table column time "
                 "slices.",
                 CmIntegrityErrorCode::InvalidState);
    return count - 1;
}

CmTimeSlice CmTableColumnSlices::GetBufferedTimeSlice() const {
    CmTimeSlice span;
    for (const SmColumnSlice& run : mRuns)
        if (!run.committed) span = span.Unite(run.GetSpan());
    return span;
}

CmTimeSlice CmTableColumnSlices::FindBufferedTimeSlice(CmTimeStamp time) const {
    for (const SmColumnSlice& run : mRuns)
        if (!run.committed && run.GetSpan().Contains(time)) return run.GetSpan();
    return {};
}

CmHashLists CmTableColumnSlices::CopyHashes() const {
    CmHashLists all;
    for (const SmColumnSlice& run : mRuns) all.insert(all.end(), run.hashes.begin(), run.hashes.end());
    return all;
}

void CmTableColumnSlices::TakeHashesForSigning(CmTimeSpan minimumSpan, std::uint64_t keep, CmHashLists& output) {
    if (mRuns.empty() || !mRuns.front().committed || mRuns.front().hashes.size() <= keep) return;
    CmHashLists& hashes = mRuns.front().hashes;
    // With 10 lists and 3 to keep, the end lies at index 7, and the lists 0 to 6 are moved. Their
    // span reaches from the first record of list 0 to the last of list 6. Lists are not empty
    // here, because AddRecord does not store empty ones.
    const auto end = hashes.end() - static_cast<std::ptrdiff_t>(keep);
    const CmTimeSpan span = std::prev(end)->back().first.GetEnd() - hashes.front().front().first.GetBegin();
    if (span.GetTicks() < minimumSpan.GetTicks()) return;
    output.insert(output.end(), std::make_move_iterator(hashes.begin()), std::make_move_iterator(end));
    hashes.erase(hashes.begin(), end);
}

}  // namespace NmDatabase
