#include "Database/Merge/MergedRunsReadCursor.h"

#include <algorithm>
#include <set>
#include <utility>

#include "Primitives/TimeStamp/Recordings.h"

using NmDatabase::NmInterface::SmCursorPlace;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

CmTimeSpan GetDistance(const CmTimeSlice& slice, CmTimeStamp time) {
    if (slice.Contains(time)) return {};
    return time < slice.GetBegin() ? slice.GetBegin() - time : time - slice.GetEnd();
}

// A table that was deleted under the cursor keeps its place. A cursor that replaces another one knows only the current
// record of it.
void AddIfDeleted(std::vector<SmRecordedTable>& tables, const std::vector<SmRecordedTable>& former,
                  const SmCursorPlace& place) {
    if (std::ranges::find(tables, place.recordingPlace, &SmRecordedTable::recordingPlace) != tables.end()) return;
    const auto next =
        std::ranges::find_if(tables, [&](const auto& each) { return each.recordingPlace > place.recordingPlace; });
    const auto known = std::ranges::find(former, place.recordingPlace, &SmRecordedTable::recordingPlace);
    const CmTimeSlice current(place.time, place.time);
    tables.insert(next,
                  {place.recordingPlace, known != former.end() ? current.Unite(known->slice) : current, place.time});
}

// Returns the span that has only the run's tables. All of them are given. The last one, which is live, can be older
// than archives that came from another disk or camera.
SmRecordedSpan MakeSpan(const std::set<CmTimeStamp>& run, const std::vector<SmRecordedTable>& tables) {
    SmRecordedSpan span;
    if (run.empty()) span.last = span.first;  // No table is as old as this.
    std::vector<CmTimeStamp> recordingPlaces;
    for (const SmRecordedTable& table : tables) recordingPlaces.push_back(table.recordingPlace);
    std::ranges::sort(recordingPlaces);
    bool continues = false;
    for (const CmTimeStamp recordingPlace : recordingPlaces) {
        const bool isWanted = run.contains(recordingPlace);
        if (isWanted && !continues) span.parts.emplace_back(recordingPlace, recordingPlace);
        if (isWanted) span.parts.back().second = recordingPlace;
        continues = isWanted;
    }
    return span;
}

}  // namespace

CmMergedRunsReadCursor::CmMergedRunsReadCursor(CmFind find, CmOpen open, const SmCursorPlace& start)
    : mFind(std::move(find)), mOpen(std::move(open)), mRuns(1), mSearchedAt(start.searchedAt) {
    UpdateRuns(start);
    if (mSearchedAt == CmTimeStamp()) RenewOrder(start);
    Enter({mRun, Open(mRun)});
}

// Afterwards, the current run is the one that has the current table.
void CmMergedRunsReadCursor::UpdateRuns(const SmCursorPlace& place) {
    std::optional<CmTables> tables = mFind(mSearchedAt);
    if (!tables) return;
    const bool isSomewhere = place.recordingPlace != CmTimeStamp() && !tables->empty();
    mTables.resize(tables->size());
    if (isSomewhere) AddIfDeleted((*tables)[place.liveTable], mTables[place.liveTable], place);
    mTables = std::move(*tables);
    const SmMergedRun former = std::move(mRuns[mRun]);
    mRuns = FindMergedRuns(mTables, mSearchedAt);
    if (mRuns.empty()) mRuns.emplace_back();
    mRun = 0;
    while (isSomewhere && !mRuns[mRun].recorded[place.liveTable].only.contains(place.recordingPlace)) ++mRun;
    mIsOutdated |= former.recorded != mRuns[mRun].recorded;
}

// From now on, the runs are in the order of now.
void CmMergedRunsReadCursor::RenewOrder(const SmCursorPlace& place) {
    UpdateRuns(place);
    CmTimeStamp newest = mSearchedAt;
    if (!mTables.empty())
        for (const SmRecordedTable& table : mTables[0]) newest = std::max(newest, table.recordingPlace);
    if (std::exchange(mSearchedAt, newest) != newest) UpdateRuns(place);
}

SmCursorPlace CmMergedRunsReadCursor::GetPlace() const {
    SmCursorPlace place = mCursor->GetPlace();
    place.searchedAt = mSearchedAt;
    return place;
}

CmMergedRunsReadCursor::CmCursor CmMergedRunsReadCursor::Open(std::size_t run) const {
    std::vector<SmRecordedSpan> recorded;
    for (const SmMergedRun::SmTables& tables : mRuns[run].recorded)
        recorded.push_back(MakeSpan(tables.only, mTables[recorded.size()]));
    CmCursor cursor = mOpen(recorded);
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

bool CmMergedRunsReadCursor::Enter(SmFound found) {
    if (!found.cursor) return false;
    mRun = found.run;
    mCursor = std::move(found.cursor);
    mIsOutdated = false;
    return true;
}

bool CmMergedRunsReadCursor::MoveFirst(CmColumnId column) {
    RenewOrder(GetPlace());
    return Enter(FindFrom(column, 0, SmMoveMode::After));
}

bool CmMergedRunsReadCursor::MoveLast(CmColumnId column) {
    RenewOrder(GetPlace());
    return Enter(FindFrom(column, mRuns.size() - 1, SmMoveMode::Before));
}

bool CmMergedRunsReadCursor::MovePrevious(CmColumnId column) {
    return mCursor->MovePrevious(column) || LeaveRun(column, SmMoveMode::Before);
}

bool CmMergedRunsReadCursor::MoveNext(CmColumnId column) {
    return mCursor->MoveNext(column) || LeaveRun(column, SmMoveMode::After);
}

// The cursor has no further record in this direction, but its run may have more tables by now.
bool CmMergedRunsReadCursor::LeaveRun(CmColumnId column, SmMoveMode direction) {
    UpdateRuns(GetPlace());
    if (mIsOutdated) {
        CmCursor current = Open(mRun);
        if (current->MoveTo(column, mCursor->GetCurrentTimeStamp(), direction))
            return Enter({mRun, std::move(current)});
    }
    return Enter(FindFrom(column, direction == SmMoveMode::After ? mRun + 1 : mRun - 1, direction));
}

bool CmMergedRunsReadCursor::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    UpdateRuns(GetPlace());
    CmCursor current = OpenCurrent();
    if (current->MoveTo(column, time, mode) &&
        (mRuns.size() == 1 || GetDistance(current->GetTimeSlice(column), time) <= NmTimeStamp::LongestRecordInterval))
        return Enter({mRun, std::move(current)});

    // Those that may have the nearest record come first, and the current one before others at the same distance.
    std::vector<std::pair<CmTimeSpan, std::size_t>> runs;
    for (std::size_t run = 0; run < mRuns.size(); ++run) runs.emplace_back(GetDistance(mRuns[run].slice, time), run);
    std::swap(runs.front(), runs[mRun]);
    std::ranges::stable_sort(runs, {}, &std::pair<CmTimeSpan, std::size_t>::first);
    SmFound best;
    std::optional<CmTimeSpan> least;
    for (const auto& [nearest, run] : runs) {
        if (least && nearest >= *least) break;
        CmCursor cursor = Open(run);
        if (!cursor->MoveTo(column, time, mode)) continue;
        const CmTimeSpan distance = GetDistance(cursor->GetTimeSlice(column), time);
        if (least && distance >= *least) continue;
        least = distance;
        best = {run, std::move(cursor)};
    }
    if (!Enter(std::move(best))) return false;
    RenewOrder(GetPlace());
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
