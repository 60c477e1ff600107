#include "Database/Merge/MergedTable.h"

#include <algorithm>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

constexpr auto Millisecond = NmTimeStamp::CmTimeSpan::FromMilliseconds(1);

CmTimeSlice CmMergedTable::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    return mCursor.MoveTo(column, time, mode) ? mCursor.GetTimeSlice(column) : CmTimeSlice();
}

CmTimeSlice CmMergedTable::MoveFirst(SmMergedColumn column) {
    const CmColumnId id = column == SmMergedColumn::Media ? mMedia : mSequence;
    return mCursor.MoveFirst(id) ? mCursor.GetTimeSlice(id) : CmTimeSlice();
}

CmTimeSlice CmMergedTable::MoveLast(SmMergedColumn column) {
    const CmColumnId id = column == SmMergedColumn::Media ? mMedia : mSequence;
    return mCursor.MoveLast(id) ? mCursor.GetTimeSlice(id) : CmTimeSlice();
}

std::unique_ptr<CmRecord> CmMergedTable::ReadMediaRecord() {
    SmRecordRequest request;
    mCursor.GetRecords({&mMedia, 1}, {&request, 1});
    if (!request.record) NM_THROW(NmError::CmError, "The media record no longer exists!");
    return std::move(request.record);
}

bool CmMergedTable::TrimSequenceSlice(CmTimeSlice& slice) {
    if (const CmTimeSlice cached = mTrimmedSequences.Lookup(slice); cached.IsValid()) {
        slice = cached;
        return true;
    }
    const CmTimeSlice key = slice;
    if (!MoveMediaTo(slice.GetEnd(), SmMoveMode::AtOrBefore).Overlaps(slice)) return false;
    const CmTimeSlice last = MoveMediaTo(slice.GetEnd() + Millisecond, SmMoveMode::Before);
    if (last.IsValid() && slice.Contains(last.GetEnd())) slice.SetEnd(last.GetEnd());
    const CmTimeSlice first = MoveMediaTo(slice.GetBegin() - Millisecond, SmMoveMode::After);
    if (first.IsValid() && slice.Contains(first.GetBegin())) slice.SetBegin(first.GetBegin());
    mTrimmedSequences.Insert(key, slice);
    return true;
}

CmTimeStamp CmMergedTable::FindSubRecordBoundary(CmTimeStamp time) {
    mCursor.MoveTo(mMedia, time, SmMoveMode::AtOrBefore);
    const std::unique_ptr<CmRecord> record = ReadMediaRecord();
    const std::vector<CmRecord>& parts = record->GetSubRecords();
    const auto firstCut = std::partition_point(parts.begin(), parts.end(),
                                               [&](const CmRecord& part) { return part.GetEndTime() < time; });
    return firstCut == parts.begin() ? time - Millisecond : std::prev(firstCut)->GetEndTime();
}

std::optional<CmTimeStamp> CmMergedTable::FindMediaEndBefore(CmTimeStamp time, const CmTimeSlice& bound) {
    CmTimeSlice media = MoveMediaTo(time, SmMoveMode::AtOrBefore);
    if (!media.IsValid()) return std::nullopt;
    if (media.GetBegin() == time) {
        if (!mCursor.MovePrevious(mMedia)) return std::nullopt;
        media = mCursor.GetTimeSlice(mMedia);
    } else if (media.Contains(time)) {
        return FindSubRecordBoundary(time);
    }
    if (!media.Overlaps(bound)) return std::nullopt;
    return media.GetEnd();
}

bool CmMergedTable::RaiseBeginToMedia(CmTimeStamp time, CmTimeSlice bound, CmTimeSlice& slice) {
    CmTimeSlice media = MoveMediaTo(time, SmMoveMode::AtOrBefore);
    if (!media.IsValid()) return false;
    if (media.GetEnd() <= time) {
        if (!mCursor.MoveNext(mMedia)) return false;
        media = mCursor.GetTimeSlice(mMedia);
    }
    if (!media.Overlaps(bound)) return false;
    slice.SetBegin(std::max(slice.GetBegin(), media.GetBegin()));
    return true;
}

bool CmMergedTable::LowerEndToMedia(CmTimeStamp time, CmTimeSlice bound, CmTimeSlice& slice) {
    const std::optional<CmTimeStamp> end = FindMediaEndBefore(time, bound);
    if (end) slice.SetEnd(std::min(slice.GetEnd(), *end));
    return end.has_value();
}

}  // namespace NmDatabase
