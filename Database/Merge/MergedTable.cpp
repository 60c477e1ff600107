#include "Database/Merge/MergedTable.h"

#include <algorithm>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

constexpr auto Millisecond = NmTimeStamp::CmTimeSpan::FromMilliseconds(1);

CmTimeSlice CmMergedTable::MoveTo(CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    return mCursor.MoveTo(column, time, mode) ? mCursor.GetTimeSlice(column) : CmTimeSlice();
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

CmTimeStamp CmMergedTable::FindEndBefore(const CmTimeSlice& media, CmTimeStamp time) {
    MoveMediaTo(media.GetBegin(), SmMoveMode::AtOrBefore);
    const std::unique_ptr<CmRecord> record = ReadMediaRecord();
    const std::vector<CmRecord>& parts = record->GetSubRecords();
    const auto firstCut = std::partition_point(parts.begin(), parts.end(),
                                               [&](const CmRecord& part) { return part.GetEndTime() < time; });
    return firstCut == parts.begin() ? time - Millisecond : std::prev(firstCut)->GetEndTime();
}

}  // namespace NmDatabase
