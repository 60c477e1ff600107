#include "Database/Merge/MergedRunsReadCursor.h"

#include <algorithm>
#include <utility>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

CmTimeSpan GetDistance(const CmTimeSlice& slice, CmTimeStamp time) {
    if (slice.Contains(time)) return {};
    return time < slice.GetBegin() ? slice.GetBegin() - time : time - slice.GetEnd();
}

}  // namespace

CmMergedRunsReadCursor::CmMergedRunsReadCursor(CmFind find, CmOpen open)
    : mFind(std::move(find)), mOpen(std::move(open)) {
    FindRuns();
    mCursor = Open(mRun);
}

void CmMergedRunsReadCursor::FindRuns() {
    mRuns = mFind();
    if (mRuns.empty()) mRuns.emplace_back();
}

CmMergedRunsReadCursor::CmCursor CmMergedRunsReadCursor::Open(std::size_t run) const {
    CmCursor cursor = mOpen(mRuns[run].recorded);
    for (const auto& column : mNames) (void)cursor->GetColumnId(column.second);
    return cursor;
}

CmColumnId CmMergedRunsReadCursor::GetColumnId(const std::string& name) const {
    const CmColumnId id = mCursor->GetColumnId(name);
    mNames.emplace(id, name);
    return id;
}

// Returns the first or the last record of the nearest run that has one, beginning with this one.
CmMergedRunsReadCursor::SmFound CmMergedRunsReadCursor::FindFrom(CmColumnId column, std::size_t run,
                                                                 SmMoveMode direction) const {
    const bool isForward = direction == SmMoveMode::After;
    for (; run < mRuns.size(); isForward ? ++run : --run) {  // Before the first run, the number wraps around.
        CmCursor cursor = Open(run);
        if (isForward ? cursor->MoveFirst(column) : cursor->MoveLast(column)) return {run, std::move(cursor)};
    }
    return {};
}

bool CmMergedRunsReadCursor::Enter(CmColumnId column, std::size_t run, SmMoveMode direction) {
    SmFound found = FindFrom(column, run, direction);
    if (!found.cursor) return false;
    mRun = found.run;
    mCursor = std::move(found.cursor);
    return true;
}

// Returns true if more tables were recorded since the runs were found. The cursor does not have them yet.
bool CmMergedRunsReadCursor::HasGrown() {
    const std::vector<SmMergedRun> before = mRuns;
    FindRuns();
    const auto isCurrent = [&](const SmMergedRun& run) {
        const std::vector<SmRecordedSpan>& current = before[mRun].recorded;
        for (std::size_t live = 0; live < current.size() && live < run.recorded.size(); ++live)
            if (!current[live].only.empty() && run.recorded[live].only.contains(*current[live].only.begin()))
                return true;
        return false;
    };
    const auto current = std::find_if(mRuns.begin(), mRuns.end(), isCurrent);
    mRun = current == mRuns.end() ? 0 : static_cast<std::size_t>(current - mRuns.begin());
    return !std::equal(before.begin(), before.end(), mRuns.begin(), mRuns.end(),
                       [](const SmMergedRun& a, const SmMergedRun& b) { return a.recorded == b.recorded; });
}

bool CmMergedRunsReadCursor::MoveLast(CmColumnId column) {
    (void)HasGrown();
    return Enter(column, mRuns.size() - 1, SmMoveMode::Before);
}

bool CmMergedRunsReadCursor::MovePrevious(CmColumnId column) {
    return mCursor->MovePrevious(column) || Enter(column, mRun - 1, SmMoveMode::Before);
}

bool CmMergedRunsReadCursor::MoveNext(CmColumnId column) {
    if (mCursor->MoveNext(column) || Enter(column, mRun + 1, SmMoveMode::After)) return true;
    const CmTimeStamp time = mCursor->GetCurrentTimeStamp();
    if (!HasGrown()) return false;
    CmCursor cursor = Open(mRun);
    if (cursor->MoveTo(column, time, SmMoveMode::After)) {
        mCursor = std::move(cursor);
        return true;
    }
    return Enter(column, mRun + 1, SmMoveMode::After);
}

bool CmMergedRunsReadCursor::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    SmFound best;
    std::optional<CmTimeSpan> least;
    const auto consider = [&](std::size_t run) {
        if (least && GetDistance(mRuns[run].slice, time) >= *least) return;
        CmCursor cursor = Open(run);
        if (!cursor->MoveTo(column, time, mode)) return;
        const CmTimeSpan distance = GetDistance(cursor->GetTimeSlice(column), time);
        if (least && distance >= *least) return;
        least = distance;
        best = {run, std::move(cursor)};
    };
    if (mCursor->MoveTo(column, time, mode) &&
        (mRuns.size() == 1 || GetDistance(mCursor->GetTimeSlice(column), time) <= LongestInterval))
        return true;
    consider(mRun);
    for (std::size_t run = 0; run < mRuns.size(); ++run)
        if (run != mRun) consider(run);
    if (!best.cursor) return false;
    mRun = best.run;
    mCursor = std::move(best.cursor);
    return true;
}

void CmMergedRunsReadCursor::GetRecords(std::span<const CmColumnId> columns, std::span<SmRecordRequest> requests) {
    mCursor->GetRecords(columns, requests);
    const auto complete = [&](CmColumnId column, CmTimeSlice* slice, std::size_t run, SmMoveMode direction) {
        if (slice == nullptr || slice->IsValid()) return;
        if (const SmFound found = FindFrom(column, run, direction); found.cursor)
            *slice = found.cursor->GetTimeSlice(column);
    };
    for (std::size_t i = 0; i < columns.size(); ++i) {
        complete(columns[i], requests[i].previousSlice, mRun - 1, SmMoveMode::Before);
        complete(columns[i], requests[i].nextSlice, mRun + 1, SmMoveMode::After);
    }
}

}  // namespace NmDatabase
