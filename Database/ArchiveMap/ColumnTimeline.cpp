/*
 * Tells which tables hold records of one column around a time, beside a place, or next to a moment
 * in recording order. The constructor links each archive's first record to the entry in which that
 * record begins, then orders the archives with new records by their start. SetLive replaces the
 * entry behind the archives. The searches work out an index, mostly by bisection, and Describe
 * turns it into a result, which is empty for an index past the end.
 */
#include "Database/ArchiveMap/ColumnTimeline.h"

#include <algorithm>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {

CmColumnTimeline::CmColumnTimeline(const std::vector<SmPlacedArchive>& archives, const SmBrowsedColumn& column)
    : mColumn(column.live.name), mRecorded(column.recorded), mIsState(column.isState) {
    for (const auto& [archive, place] : archives)
        if (const SmArchiveColumnRange* const records = archive->FindColumn(mColumn);
            records != nullptr && mRecorded.Contains(archive->recordingPlace))
            Add({&archive->name, archive->recordingPlace, place, records, 0},
                !column.media.empty() && archive->FindColumn(column.media) == nullptr);
    mArchives = mEntries.size();
    // This needs the complete list, because the end of a record is looked up in the entries that
    // follow. A table with nothing but the rest of an earlier record is left out here.
    // FindTablesAt reaches it from the entry in which that record begins.
    for (std::size_t i = 0; i < mArchives; ++i)
        if (HasNew(i)) mByBegin.push_back({i, {}});
    const auto begin = [this](const SmBegun& each) { return mEntries[each.entry].records->first.GetBegin(); };
    const auto isEarlier = [&](const SmBegun& a, const SmBegun& b) { return begin(a) < begin(b); };
    if (!std::is_sorted(mByBegin.begin(), mByBegin.end(), isEarlier))
        std::stable_sort(mByBegin.begin(), mByBegin.end(), isEarlier);
    CmTimeStamp greatest = CmTimeStamp::FromTicks(0);
    for (SmBegun& each : mByBegin) each.greatestEnd = greatest = std::max(greatest, FindWholeEnd(each.entry));
}

void CmColumnTimeline::SetLive(const SmBrowsedColumn& column, const SmPlayingPlace& place) {
    mEntries.resize(mArchives);
    if (!column.live.first.IsValid() || !mRecorded.Contains(column.liveRecordingPlace)) return;
    // The entry holds pointers, so the name and the records are copied into members that outlive
    // the argument.
    mLiveTable = column.liveTable;
    mLiveRecords = column.live;
    Add({&mLiveTable, column.liveRecordingPlace, place, &mLiveRecords, 0}, !column.liveHasMedia);
}

// A table is empty if its sequences hold no records.
void CmColumnTimeline::Add(SmEntry entry, bool isEmpty) {
    entry.begin = mEntries.size();
    if (mIsState && !mEntries.empty()) {
        // The first piece of a sequence with a single picture lasts a millisecond, and the next one begins with it.
        const SmArchiveColumnRange& previous = *mEntries.back().records;
        const CmTimeStamp begin = entry.records->first.GetBegin();
        const bool isPoint = previous.last.GetEnd() == previous.last.GetBegin() + CmTimeSpan::FromMilliseconds(1);
        // If table 0 ends with a state and tables 1 and 2 hold only pieces of it, both are linked
        // to 0. If table 1 has further records, table 2 is linked to 1. So the links never
        // decrease from one entry to the next, and FindEndOfLast can bisect them.
        if (previous.lastMetaData == entry.records->firstMetaData &&
            (begin == previous.last.GetEnd() || (isPoint && begin == previous.last.GetBegin())))
            entry.begin = FindBeginOfLast(mEntries.size() - 1);
    }
    // A lone record without media is dropped only if it begins here. The rest of an earlier record
    // stays, because the chain of pieces would break without it.
    if (isEmpty && entry.begin == mEntries.size() && entry.records->IsSingleRecord()) return;
    mEntries.push_back(entry);
}

SmPlayedTable CmColumnTimeline::Describe(std::size_t entry) const {
    if (entry >= mEntries.size()) return {};
    const SmEntry& found = mEntries[entry];
    return {{*found.table, found.recordingPlace},
            found.records->first,
            found.records->last,
            found.begin != entry,
            FindWholeEnd(entry),
            static_cast<std::ptrdiff_t>(found.place.number)};
}

std::size_t CmColumnTimeline::Find(std::size_t place) const {
    // This needs place numbers that ascend with the entries. For an absent place it gives the next
    // greater one, so callers that need an exact match compare the number again.
    const auto found = std::partition_point(mEntries.begin(), mEntries.end(),
                                            [=](const SmEntry& each) { return each.place.number < place; });
    return static_cast<std::size_t>(found - mEntries.begin());
}

std::size_t CmColumnTimeline::FindBeginOfLast(std::size_t entry) const {
    // The link belongs to the first record. Unless that is also the last one, the last record
    // begins in this very table.
    return mEntries[entry].records->IsSingleRecord() ? mEntries[entry].begin : entry;
}

std::size_t CmColumnTimeline::FindEndOfLast(std::size_t entry) const {
    if (!mIsState) return entry;
    const auto after = mEntries.begin() + static_cast<std::ptrdiff_t>(entry) + 1;
    const std::size_t begin = FindBeginOfLast(entry);
    // With the links 0, 0, 0 and 3, entry 0 gives 2, because entries 1 and 2 still point to it and
    // entry 3 doesn't.
    const auto end =
        std::partition_point(after, mEntries.end(), [=](const SmEntry& each) { return each.begin <= begin; });
    return static_cast<std::size_t>(end - mEntries.begin()) - 1;
}

CmTimeStamp CmColumnTimeline::FindWholeEnd(std::size_t entry) const {
    const std::size_t end = FindEndOfLast(entry);
    return end == entry ? mEntries[entry].records->last.GetEnd() : mEntries[end].records->first.GetEnd();
}

// Returns where the last record of the entry is at the time, which is not before it.
std::size_t CmColumnTimeline::FindPieceAt(std::size_t entry, CmTimeStamp time) const {
    const auto begin = mEntries.begin() + static_cast<std::ptrdiff_t>(entry);
    const auto end = mEntries.begin() + static_cast<std::ptrdiff_t>(FindEndOfLast(entry));
    const auto next = std::partition_point(
        begin + 1, end + 1, [time](const SmEntry& each) { return each.records->first.GetBegin() <= time; });
    return static_cast<std::size_t>(next - mEntries.begin()) - 1;
}

std::size_t CmColumnTimeline::FindEntry(CmTimeStamp recordingPlace, SmPlayDirection direction) const {
    const auto isBefore = [direction](CmTimeStamp a, CmTimeStamp b) {
        return direction == SmPlayDirection::Backward ? b < a : a < b;
    };
    std::size_t next = mEntries.size();
    // The order of recording can differ from that of the entries, so this scans them all. Entries
    // at the place itself are passed over, because the comparison is strict.
    for (std::size_t i = 0; i < mEntries.size(); ++i)
        if (isBefore(recordingPlace, mEntries[i].recordingPlace) &&
            (next == mEntries.size() || isBefore(mEntries[i].recordingPlace, mEntries[next].recordingPlace)))
            next = i;
    return next;
}

SmPlayedTable CmColumnTimeline::FindRecorded(CmTimeStamp recordingPlace, SmPlayDirection direction) const {
    const std::size_t entry = FindEntry(recordingPlace, direction);
    const bool isLast = direction == SmPlayDirection::Backward && entry != mEntries.size();
    return Describe(isLast ? FindBeginOfLast(entry) : entry);
}

// The result isn't sorted by place: tables that begin after the time come first, then the earlier
// ones from the latest start backwards, then the live one. Tables of an unwanted recording don't
// narrow the search either.
std::vector<SmPlayedTable> CmColumnTimeline::FindTablesAt(CmTimeStamp time,
                                                          std::optional<std::size_t> recording) const {
    std::vector<SmPlayedTable> tables;
    const auto add = [&](std::size_t entry) {
        const bool isWanted = !recording || mEntries[entry].place.recording == *recording;
        if (isWanted) tables.push_back(Describe(entry));
        return isWanted;
    };
    const auto begin = [this](const SmBegun& each) { return mEntries[each.entry].records->first.GetBegin(); };
    const auto next = std::partition_point(mByBegin.begin(), mByBegin.end(),
                                           [&](const SmBegun& each) { return begin(each) <= time; });
    // If a table begins with the rest of a record, its first new record begins at the latest where its last one does.
    CmTimeStamp nearest(NmTimeStamp::SmStampKind::Maximum);
    for (auto each = next; each != mByBegin.end() && begin(*each) < nearest; ++each)
        if (add(each->entry))
            nearest =
                std::min(nearest, (tables.back().continues ? tables.back().last : tables.back().first).GetBegin());
    // The start of the nearest record that is known to be over by then. What has ended earlier can't be nearer.
    nearest = CmTimeStamp::FromTicks(0);
    // For the time 100, a record from 60 to 90 raises the limit to 60. The loop then stops at a
    // greatest end of 55, but still examines an entry with 70.
    for (auto each = next; each != mByBegin.begin() && (--each)->greatestEnd > nearest;) {
        // The time can fall into a later piece of the last record, and then the table of that
        // piece is reported too. The live table is left to the end of the function, so that it
        // isn't added twice.
        if (const std::size_t piece = FindPieceAt(each->entry, time); piece != each->entry && piece < mArchives)
            add(piece);
        if (!add(each->entry)) continue;
        const CmTimeStamp last = tables.back().last.GetBegin();
        if (last < time && tables.back().end <= time) nearest = std::max(nearest, last);
    }
    if (mEntries.size() > mArchives) add(mArchives);
    return tables;
}

// The rest of a record that continues in the next tables is not a new record.
bool CmColumnTimeline::HasNew(std::size_t entry) const {
    return entry == mEntries.size() || mEntries[entry].begin == entry || !mEntries[entry].records->IsSingleRecord();
}

SmPlayedTable CmColumnTimeline::FindNeighbour(std::size_t place, SmPlayDirection direction) const {
    const std::size_t entry = Find(place);  // The number of entries for NoPlace.
    if (direction == SmPlayDirection::Backward)
        return entry == 0 ? SmPlayedTable() : Describe(FindBeginOfLast(entry - 1));
    if (place == NoPlace) return Describe(0);
    if (entry == mEntries.size() || mEntries[entry].place.number != place) return Describe(entry);
    // The last record can run on through several tables. If the final one has further records, it
    // is the neighbour. If it holds only the rest, the table after it is.
    const std::size_t next = FindEndOfLast(entry);
    return Describe(next == entry || !HasNew(next) ? next + 1 : next);
}

SmWholeRecord CmColumnTimeline::FindWholeRecord(std::size_t place, const CmTimeSlice& piece) const {
    const std::size_t entry = Find(place);
    if (entry == mEntries.size() || mEntries[entry].place.number != place) return {piece, {}};
    const SmEntry& found = mEntries[entry];
    const bool isFirst = piece.GetBegin() == found.records->first.GetBegin();
    const bool isLast = piece.GetBegin() == found.records->last.GetBegin();
    // Take pieces from 10 to 20, 20 to 30 and 30 to 35 in three tables. The middle one is both
    // first and last in its table, so the result runs from 10 to 35 and names the first table.
    const std::size_t begin = isFirst ? found.begin : entry, end = isLast ? FindEndOfLast(entry) : entry;
    return {{begin == entry ? piece.GetBegin() : mEntries[begin].records->last.GetBegin(),
             end == entry ? piece.GetEnd() : mEntries[end].records->first.GetEnd()},
            Describe(begin)};
}

}  // namespace NmDatabase
