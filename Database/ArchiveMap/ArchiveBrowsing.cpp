// The queries of CmArchiveMap for archive cursors and for time ranges.
#include "Database/ArchiveMap/ArchiveMap.h"

#include "Database/Table/Table.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {
namespace {

std::string GetName(const SmArchiveTable* archive) { return archive != nullptr ? archive->name : std::string(); }

void AppendRanges(const CmArchiveTimeline::CmArchives& archives, const std::string& column,
                  std::vector<CmTimeSlice>& ranges) {
    for (const SmArchiveTable* const archive : archives)
        if (const SmArchiveColumnRange* const range = archive->FindColumn(column)) ranges.push_back(range->GetRange());
}

}  // namespace

NmThread::CmReadWriteLock& CmArchiveMap::AcquireBrowseLock(const std::string& liveName) {
    const CmScopedCriticalSectionLock lock(mLock);
    return mLiveTables[liveName].browseLock;
}

std::string CmArchiveMap::GetFirstArchiveOfColumn(const std::string& liveName, const std::string& column) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindFirst(column));
}

std::string CmArchiveMap::GetLastArchiveOfColumn(const std::string& liveName, const std::string& column) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindLast(column));
}

std::string CmArchiveMap::GetNextArchiveOfColumn(const std::string& liveName, const std::string& column,
                                                 SmContinuations continuations, CmTimeStamp time) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindNext(column, continuations == SmContinuations::Skip, time));
}

std::string CmArchiveMap::GetPreviousArchiveOfColumn(const std::string& liveName, const std::string& column,
                                                     SmContinuations continuations, CmTimeStamp time) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindPrevious(column, continuations == SmContinuations::Skip, time));
}

std::string CmArchiveMap::GetNearestArchiveOfColumn(const std::string& liveName, const std::string& column,
                                                    CmTimeStamp time, const CmTimeSlice& firstLiveRecord) {
    const CmScopedCriticalSectionLock lock(mLock);
    const CmArchiveTimeline& timeline = FindLiveTable(liveName).timeline;
    if (const SmArchiveTable* const nearest = timeline.FindNearest(column, time, firstLiveRecord)) return nearest->name;
    return timeline.FindLast(column) != nullptr ? liveName : std::string();
}

std::string CmArchiveMap::GetArchiveOfColumnAtOrBefore(const std::string& liveName, const std::string& column,
                                                       CmTimeStamp time) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindAtOrBefore(column, time));
}

std::string CmArchiveMap::GetArchiveOfColumnAtOrAfter(const std::string& liveName, const std::string& column,
                                                      CmTimeStamp time) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindAtOrAfter(column, time));
}

std::string CmArchiveMap::GetArchiveOfColumnInRange(const std::string& liveName, const std::string& column,
                                                    const CmTimeSlice& range, SmSearchFrom from,
                                                    const std::vector<std::string>& except) {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetName(FindLiveTable(liveName).timeline.FindInRange(column, range, from, except));
}

std::optional<SmPlayedTable> CmArchiveMap::GetNeighbourInPlayingOrder(const std::string& column,
                                                                      const std::string& table,
                                                                      SmPlayDirection direction,
                                                                      const SmLivePlace& live) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto entry = mLiveTables.find(live.table.name);
    if (table.empty() && entry != mLiveTables.end())
        return entry->second.timeline.FindEndOfPlayingOrder(column, direction, live);
    const bool isLive = NmCommon::EqualsNoCase(table, live.table.name);
    if (entry == mLiveTables.end()) return isLive ? std::optional(SmPlayedTable()) : std::nullopt;
    const auto archive = entry->second.archives.find(table);
    if (!isLive && archive == entry->second.archives.end()) return std::nullopt;
    return entry->second.timeline.FindNeighbourInPlayingOrder(column, isLive ? nullptr : &archive->second, direction,
                                                              live);
}

CmTimeSlice CmArchiveMap::GetRecordTimeSliceInArchives(const std::string& liveName, const std::string& column,
                                                       CmTimeStamp time, std::uint64_t metaData,
                                                       const CmTimeSlice& firstLiveRecord,
                                                       std::uint64_t firstLiveMetaData) {
    const CmScopedCriticalSectionLock lock(mLock);
    return FindLiveTable(liveName).timeline.JoinRecord(column, time, metaData, firstLiveRecord, firstLiveMetaData);
}

// --- Time ranges ---

void CmArchiveMap::GetArchiveTimeRangesOfColumn(const std::string& liveName, const std::string& column,
                                                CmSlices& ranges) const {
    const CmScopedCriticalSectionLock lock(mLock);
    AppendRanges(FindLiveTable(liveName).timeline.GetAll(), column, ranges);
}

void CmArchiveMap::GetArchiveTimeRangesOfColumnExt(const std::string& liveName, const std::string& column,
                                                   CmSlices& outer, CmSlices& inner) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetAll()) {
        const SmArchiveColumnRange* const range = archive->FindColumn(column);
        if (range == nullptr) continue;
        outer.push_back(range->GetRange());
        inner.emplace_back(range->first.GetEnd(), range->last.GetBegin());
    }
}

void CmArchiveMap::GetArchiveTimeRangesOfColumnInTimeRange(const std::string& liveName, const std::string& column,
                                                           const CmTimeSlice& range, CmSlices& ranges) const {
    const CmScopedCriticalSectionLock lock(mLock);
    AppendRanges(FindLiveTable(liveName).timeline.GetAroundOverlap(range), column, ranges);
}

void CmArchiveMap::GetArchiveTimeSlicesOfTable(const std::string& liveName, SmRangeSource source,
                                               CmSlices& slices) const {
    std::vector<CmTablePtr> tablesToAsk;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetAll()) {
            if (source == SmRangeSource::Stored)
                tablesToAsk.push_back(archive->table);
            else
                slices.push_back(archive->slice);
        }
    }
    for (const CmTablePtr& table : tablesToAsk) slices.push_back(table->GetStoredTimeSlice());
}

void CmArchiveMap::GetArchiveTimeSlicesInTimeRange(const std::string& liveName, SmRangeSource source,
                                                   const CmTimeSlice& range, CmSlices& slices) const {
    CmSlices all;
    GetArchiveTimeSlicesOfTable(liveName, source, all);
    for (const CmTimeSlice& slice : CmArchiveTimeline::SelectSlicesAround(all, range)) slices.push_back(slice);
}

}  // namespace NmDatabase
