#include "Database/Engine/TableArchives.h"

#include <algorithm>
#include <optional>

#include "Database/Errors/CodedErrors.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Returns the range. Where it begins or ends in a gap, it is extended to the slice on the far side of that gap.
CmTimeSlice ReachAcrossGaps(const CmTimeSlice& range, const std::vector<CmTimeSlice>& slices) {
    CmTimeStamp begin(NmTimeStamp::SmStampKind::Minimum), end(NmTimeStamp::SmStampKind::Maximum);
    for (const CmTimeSlice& each : slices) {
        if (each.GetBegin() <= range.GetBegin()) begin = std::max(begin, std::min(each.GetEnd(), range.GetBegin()));
        if (each.GetEnd() >= range.GetEnd()) end = std::min(end, std::max(each.GetBegin(), range.GetEnd()));
    }
    return {begin, end};
}

}  // namespace

// --- Buffered records ---

void CmTableArchives::CommitArchives(CmTable& table, CmTimeStamp from) {
    if (table.GetPrebufferMode() == pre_buffer_mode_t::Disk) mMap.CommitBufferedArchives(table, from, mDatabase);
}

bool CmTableArchives::Commit(CmTable& table, CmTimeStamp from, SmSequence sequence) {
    try {
        // The older records appear first. Otherwise a reader could meanwhile pass over them, or end before them.
        CommitArchives(table, from);
    } catch (const CmError&) {
        // This must not keep the table from committing its own records. The second attempt reports the error.
    }
    try {
        mMap.NoteArrival(table);
        const bool committed = table.CommitPreBuffer(from, sequence);
        // The table may have been split since the archives were committed.
        CommitArchives(table, from);
        return committed;
    } catch (const CmTableWriteCursorError&) {
        throw;
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error committing records of table!", CmTableError::CommitRecords, error);
    }
}

void CmTableArchives::ClearBuffer(CmTable& table, SmClearBuffer clear) {
    try {
        if (table.ClearPreBuffer(clear)) mMap.ClearBufferedArchives(table.GetName(), clear, mDatabase);
    } catch (const CmError& error) {
        NM_THROW(CmTableError, "Error clearing buffer of table!", CmTableError::ClearBuffer, error);
    }
}

// --- Time ranges. A split between the two questions would hide what the table has held. ---

bool CmTableArchives::GetTimeRangesOfColumn(CmTable& table, const std::string& column, SmRangeSource source,
                                            CmTimeSlices& ranges) {
    const CmScopedCriticalSectionLock noSplit(table.GetLock());
    ranges.clear();
    if (column.empty())
        mMap.GetArchiveTimeSlicesOfTable(table.GetName(), source, ranges);
    else
        mMap.GetArchiveTimeRangesOfColumn(table.GetName(), column, ranges);
    const std::optional<CmTimeSlice> own = table.FindRange(column, source);
    if (own) ranges.push_back(*own);
    return own.has_value();
}

bool CmTableArchives::GetTimeRangesOfColumnInTimeRange(CmTable& table, const std::string& column, SmRangeSource source,
                                                       const CmTimeSlice& range, CmTimeSlices& ranges) {
    const bool hasOwn = GetTimeRangesOfColumn(table, column, source, ranges);
    const CmTimeSlice reach = ReachAcrossGaps(range, ranges);
    const bool isOwnNear = hasOwn && ranges.back().Overlaps(reach);
    std::erase_if(ranges, [&](const CmTimeSlice& each) { return !each.Overlaps(reach); });
    return isOwnNear;
}

bool CmTableArchives::GetTimeRangesOfColumnExt(CmTable& table, const std::string& column, CmTimeSlices& ranges,
                                               CmTimeSlices& innerRanges) {
    const CmScopedCriticalSectionLock noSplit(table.GetLock());
    ranges.clear();
    innerRanges.clear();
    if (column.empty()) return false;
    mMap.GetArchiveTimeRangesOfColumnExt(table.GetName(), column, ranges, innerRanges);
    const SmFirstAndLastRecord outer = table.FindOuterRecords(column);
    const CmTimeSlice own(outer.firstRecord.GetBegin(), outer.lastRecord.GetEnd());
    if (!own.IsValid()) return false;
    ranges.push_back(own);
    innerRanges.emplace_back(outer.firstRecord.GetEnd(), outer.lastRecord.GetBegin());
    return true;
}

std::vector<SmRecordedTable> CmTableArchives::GetRecordedTables(CmTable& table) {
    const CmScopedCriticalSectionLock noSplit(table.GetLock());
    std::vector<SmRecordedTable> tables = mMap.GetRecordedTables(table.GetName());
    const SmFirstAndLastRecord own = table.FindOuterRecords(MediaColumnName);
    const CmTimeSlice slice(own.firstRecord.GetBegin(), own.lastRecord.GetEnd());
    if (slice.IsValid()) tables.push_back({table.GetRecordingPlace(), slice, own.lastRecord.GetBegin()});
    return tables;
}

// A split empties the live table and adds an archive, so the number never returns to what it was.
std::uint64_t CmTableArchives::GetRevision(CmTable& table) {
    const CmScopedCriticalSectionLock noSplit(table.GetLock());
    const bool hasMedia = table.FindOuterRecords(MediaColumnName).firstRecord.IsValid();
    return 2 * mMap.GetRevision(table.GetName()) + (hasMedia ? 1 : 0);
}

}  // namespace NmDatabase
