// The queries of CmArchiveMap for archive cursors and for time ranges.
#include "Database/ArchiveMap/ArchiveMap.h"

#include "Database/Table/Table.h"

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;

namespace NmDatabase {

// Only the lookup happens under mLock. The returned lock is not taken here, so the caller has to
// do that. An unknown name gets a new entry. The reference points into that entry and must not be
// used after Clear, which drops the entries.
NmThread::CmReadWriteLock& CmArchiveMap::AcquireBrowseLock(const std::string& liveName) {
    const CmScopedCriticalSectionLock lock(mLock);
    return mLiveTables[liveName].browseLock;
}

// Tries the name first, then the place of the live table, then the places of the archives. If the
// live table and an archive share a recording place, the live table wins unless the name is that
// of a mapped archive. The caller must hold mLock.
std::optional<SmPlayingPlace> CmArchiveMap::FindPlayingPlace(const CmTableArchiveMap& live,
                                                             const SmBrowsedColumn& column, const SmTableKey& table) {
    if (const auto archive = live.archives.find(table.name); archive != live.archives.end())
        return live.timeline.GetPlace(archive->second);
    if (table.recordingPlace == column.liveRecordingPlace) return live.timeline.GetPlaceOfLive();
    for (const SmArchiveTable* const archive : live.timeline.GetAll())
        if (archive->recordingPlace == table.recordingPlace) return live.timeline.GetPlace(*archive);
    return std::nullopt;
}

std::vector<SmPlayedTable> CmArchiveMap::FindTablesAt(const SmBrowsedColumn& column, CmTimeStamp time,
                                                      const SmTableKey& current, SmRecordings recordings) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableArchiveMap& live = mLiveTables[column.liveTable];
    const CmColumnTimeline& timeline = live.timeline.Browse(column);
    const std::optional<SmPlayingPlace> place =
        current.name.empty() ? std::nullopt : FindPlayingPlace(live, column, current);
    std::optional<std::size_t> recording;
    // Without a known current table there is no recording to stay in, so a restricted search finds
    // nothing. Covering also demands that this recording covers the time.
    if (recordings != SmRecordings::All) {
        const bool mustCover = recordings == SmRecordings::Covering;
        if (!place || (mustCover && !live.timeline.IsCovered(place->recording, time))) return {};
        recording = place->recording;
    }
    std::vector<SmPlayedTable> tables = timeline.FindTablesAt(time, recording);
    // Makes the places relative to the current table: if that is number 5, a table at 7 gets 2.
    // Without a current table, each place is reduced by itself and becomes 0.
    for (SmPlayedTable& table : tables) table.place -= place ? static_cast<std::ptrdiff_t>(place->number) : table.place;
    return tables;
}

SmPlayedTable CmArchiveMap::FindNeighbour(const SmBrowsedColumn& column, const SmTableKey& table,
                                          SmPlayDirection direction) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableArchiveMap& live = mLiveTables[column.liveTable];
    const CmColumnTimeline& timeline = live.timeline.Browse(column);
    // An empty name means that nothing is playing yet, so the search starts from NoPlace. A table
    // that the map no longer knows is searched by its recording place instead.
    if (table.name.empty()) return timeline.FindNeighbour(CmColumnTimeline::NoPlace, direction);
    const std::optional<SmPlayingPlace> place = FindPlayingPlace(live, column, table);
    return place ? timeline.FindNeighbour(place->number, direction)
                 : timeline.FindRecorded(table.recordingPlace, direction);
}

SmWholeRecord CmArchiveMap::FindWholeRecord(const SmBrowsedColumn& column, const SmTableKey& table,
                                            const CmTimeSlice& piece) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmTableArchiveMap& live = mLiveTables[column.liveTable];
    const CmColumnTimeline& timeline = live.timeline.Browse(column);
    const std::optional<SmPlayingPlace> place = FindPlayingPlace(live, column, table);
    // If the place of the table is unknown, the piece itself has to do as the whole record.
    return place ? timeline.FindWholeRecord(place->number, piece) : SmWholeRecord{piece, {}};
}

// --- Time ranges ---

void CmArchiveMap::GetArchiveTimeRangesOfColumn(const std::string& liveName, const std::string& column,
                                                CmSlices& ranges) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetAll())
        if (const SmArchiveColumnRange* const range = archive->FindColumn(column)) ranges.push_back(range->GetRange());
}

void CmArchiveMap::GetArchiveTimeRangesOfColumnExt(const std::string& liveName, const std::string& column,
                                                   CmSlices& outer, CmSlices& inner) const {
    const CmScopedCriticalSectionLock lock(mLock);
    for (const SmArchiveTable* const archive : FindLiveTable(liveName).timeline.GetAll()) {
        const SmArchiveColumnRange* const range = archive->FindColumn(column);
        if (range == nullptr) continue;
        outer.push_back(range->GetRange());
        // The inner range leaves out the first and the last record: with 10 to 20 and 50 to 60, it
        // is 20 to 50. Both lists grow by one entry for each archive that has the column, so their
        // entries stay paired.
        inner.emplace_back(range->first.GetEnd(), range->last.GetBegin());
    }
}

void CmArchiveMap::GetArchiveTimeSlicesOfTable(const std::string& liveName, SmRangeSource source,
                                               CmSlices& slices) const {
    // Stored ranges are asked from the tables themselves, which happens after mLock is given back.
    // The copied pointers keep the tables alive if they are unregistered meanwhile.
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

}  // namespace NmDatabase
