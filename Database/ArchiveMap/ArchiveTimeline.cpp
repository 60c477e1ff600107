#include "Database/ArchiveMap/ArchiveTimeline.h"

#include <algorithm>
#include <utility>

#include "Database/ColumnBank/ColumnNames.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr std::size_t NotFound = static_cast<std::size_t>(-1);

bool AnyColumn(const SmArchiveColumnRange&) { return true; }

// So many archives are looked at before a search asks for an index. The column that is searched most has data in all of
// them.
constexpr std::size_t ArchivesWithoutIndex = 8;

}  // namespace

// After a split, the next table begins with the sequence that was running.
bool CmArchiveTimeline::IsContinued(const SmPlayedArchive& archive, const CmTimeSlice& firstSequence,
                                    std::uint64_t metaData) {
    return firstSequence.IsValid() && archive.sequenceEnd == firstSequence.GetBegin() &&
           archive.sequenceMetaData == metaData;
}

void CmArchiveTimeline::Add(SmArchiveTable& archive) {
    const std::size_t index = CountBegunBy(archive.slice.GetBegin());
    mArchives.insert(mArchives.begin() + static_cast<std::ptrdiff_t>(index), &archive);
    mGreatestEnds.insert(mGreatestEnds.begin() + static_cast<std::ptrdiff_t>(index), archive.slice.GetEnd());
    OnChange(index);
}

void CmArchiveTimeline::Remove(const SmArchiveTable& archive) {
    const std::size_t index = FindPosition(archive);
    if (index == mArchives.size()) return;
    mArchives.erase(mArchives.begin() + static_cast<std::ptrdiff_t>(index));
    mGreatestEnds.erase(mGreatestEnds.begin() + static_cast<std::ptrdiff_t>(index));
    OnChange(index);
}

const SmArchiveTable* CmArchiveTimeline::GetPrevious(const SmArchiveTable& archive) const {
    const std::size_t index = FindPosition(archive);
    return index == 0 ? nullptr : mArchives[index - 1];
}

// Call this after an archive has been added or removed at the index.
void CmArchiveTimeline::OnChange(std::size_t from) {
    mPlayingOrder.clear();
    mPlayingPlaces.clear();
    mIndexes.clear();
    for (std::size_t i = from; i < mArchives.size(); ++i) {
        const CmTimeStamp end = mArchives[i]->slice.GetEnd();
        const CmTimeStamp greatest = i == 0 ? end : std::max(mGreatestEnds[i - 1], end);
        if (i != from && mGreatestEnds[i] == greatest) break;  // So the rest has not changed either.
        mGreatestEnds[i] = greatest;
    }
}

const CmArchiveColumnIndex& CmArchiveTimeline::GetIndex(std::string_view column) const {
    // All archive maps share one empty timeline, for the live tables that they do not know.
    static const CmArchiveColumnIndex none({}, {});
    if (mArchives.empty()) return none;
    for (const CmArchiveColumnIndex& each : mIndexes)
        if (NmCommon::EqualsNoCase(each.GetColumn(), column)) return each;
    return mIndexes.emplace_back(mArchives, column);
}

std::size_t CmArchiveTimeline::CountBegunBy(CmTimeStamp time) const {
    const auto end = std::partition_point(mArchives.begin(), mArchives.end(), [time](const SmArchiveTable* each) {
        return each->slice.GetBegin() <= time;
    });
    return static_cast<std::size_t>(end - mArchives.begin());
}

std::size_t CmArchiveTimeline::FindFirstReaching(CmTimeStamp time) const {
    return static_cast<std::size_t>(std::lower_bound(mGreatestEnds.begin(), mGreatestEnds.end(), time) -
                                    mGreatestEnds.begin());
}

std::size_t CmArchiveTimeline::FindPosition(const SmArchiveTable& archive) const {
    for (std::size_t i = CountBegunBy(archive.slice.GetBegin()); i-- > 0;) {
        if (mArchives[i] == &archive) return i;
        if (mArchives[i]->slice.GetBegin() != archive.slice.GetBegin()) break;
    }
    return mArchives.size();
}

template <class Predicate>
std::size_t CmArchiveTimeline::SearchForward(std::size_t from, std::string_view column,
                                             const Predicate& matches) const {
    for (const std::size_t end = std::min(mArchives.size(), from + ArchivesWithoutIndex); from < end; ++from)
        if (const SmArchiveColumnRange* const range = mArchives[from]->FindColumn(column); range && matches(*range))
            return from;
    return from < mArchives.size() ? SearchForward(GetIndex(column).GetHolders(), from, column, matches) : NotFound;
}

template <class Predicate>
std::size_t CmArchiveTimeline::SearchForward(const CmPositions& positions, std::size_t from, std::string_view column,
                                             const Predicate& matches) const {
    for (auto each = std::lower_bound(positions.begin(), positions.end(), from); each != positions.end(); ++each)
        if (matches(*mArchives[*each]->FindColumn(column))) return *each;
    return NotFound;
}

template <class Predicate>
std::size_t CmArchiveTimeline::SearchBackward(std::size_t before, std::string_view column,
                                              const Predicate& matches) const {
    for (const std::size_t end = before - std::min(before, ArchivesWithoutIndex); before > end;)
        if (const SmArchiveColumnRange* const range = mArchives[--before]->FindColumn(column); range && matches(*range))
            return before;
    return before > 0 ? SearchBackward(GetIndex(column).GetHolders(), before, column, matches) : NotFound;
}

template <class Predicate>
std::size_t CmArchiveTimeline::SearchBackward(const CmPositions& positions, std::size_t before, std::string_view column,
                                              const Predicate& matches) const {
    for (auto each = std::lower_bound(positions.begin(), positions.end(), before); each != positions.begin();)
        if (matches(*mArchives[*--each]->FindColumn(column))) return *each;
    return NotFound;
}

CmArchiveTimeline::CmArchives CmArchiveTimeline::GetOverlapping(const CmTimeSlice& slice) const {
    CmArchives result;
    for (std::size_t i = FindFirstReaching(slice.GetBegin()), end = CountBegunBy(slice.GetEnd()); i < end; ++i)
        if (mArchives[i]->slice.Overlaps(slice)) result.push_back(mArchives[i]);
    return result;
}

const SmArchiveTable* CmArchiveTimeline::FindFirst(std::string_view column) const {
    return At(SearchForward(0, column, AnyColumn));
}

const SmArchiveTable* CmArchiveTimeline::FindLast(std::string_view column) const {
    return At(SearchBackward(mArchives.size(), column, AnyColumn));
}

const SmArchiveTable* CmArchiveTimeline::FindNext(std::string_view column, bool skipContinuations,
                                                  CmTimeStamp time) const {
    const auto matches = [time](const SmArchiveColumnRange& range) { return time < range.last.GetBegin(); };
    const std::size_t from = FindFirstReaching(time);
    return At(skipContinuations ? SearchForward(GetIndex(column).GetBegins(), from, column, matches)
                                : SearchForward(from, column, matches));
}

const SmArchiveTable* CmArchiveTimeline::FindPrevious(std::string_view column, bool skipContinuations,
                                                      CmTimeStamp time) const {
    const auto matches = [time](const SmArchiveColumnRange& range) {
        return time >= range.first.GetEnd() && time > range.first.GetBegin();
    };
    const std::size_t before = CountBegunBy(time);
    return At(skipContinuations ? SearchBackward(GetIndex(column).GetEnds(), before, column, matches)
                                : SearchBackward(before, column, matches));
}

const SmArchiveTable* CmArchiveTimeline::FindAtOrBefore(std::string_view column, CmTimeStamp time) const {
    return At(SearchBackward(CountBegunBy(time), column,
                             [time](const SmArchiveColumnRange& range) { return range.first.GetBegin() <= time; }));
}

const SmArchiveTable* CmArchiveTimeline::FindAtOrAfter(std::string_view column, CmTimeStamp time) const {
    return At(SearchForward(FindFirstReaching(time), column, [time](const SmArchiveColumnRange& range) {
        return time < range.last.GetEnd() || time <= range.last.GetBegin();
    }));
}

const SmArchiveTable* CmArchiveTimeline::FindNearest(std::string_view column, CmTimeStamp time,
                                                     const CmTimeSlice& liveRecord) const {
    const std::size_t earlier = SearchBackward(CountBegunBy(time), column, [time](const SmArchiveColumnRange& range) {
        return range.first.GetBegin() <= time;
    });
    const SmArchiveTable* const later = At(SearchForward(earlier == NotFound ? 0 : earlier + 1, column, AnyColumn));
    if (earlier == NotFound) return later;

    const CmTimeSlice& last = mArchives[earlier]->FindColumn(column)->last;
    if (time < last.GetEnd() || time <= last.GetBegin()) return mArchives[earlier];
    const CmTimeSlice& following = later != nullptr ? later->FindColumn(column)->first : liveRecord;
    return following.IsValid() && time - last.GetEnd() >= following.GetBegin() - time ? later : mArchives[earlier];
}

// Returns true if the names include the archive or a copy of it.
bool CmArchiveTimeline::IsNamed(const SmArchiveTable& archive, const std::vector<std::string>& names) const {
    const CmTimeStamp begin = archive.slice.GetBegin();
    for (std::size_t i = CountBegunBy(begin); i-- > 0 && mArchives[i]->slice.GetBegin() == begin;) {
        const SmArchiveTable& each = *mArchives[i];
        if (std::find(names.begin(), names.end(), each.name) != names.end() &&
            (&each == &archive || AreCopies(each, archive)))
            return true;
    }
    return false;
}

const SmArchiveTable* CmArchiveTimeline::FindInRange(std::string_view column, const CmTimeSlice& range,
                                                     SmSearchFrom from, const std::vector<std::string>& except) const {
    const std::size_t begin = FindFirstReaching(range.GetBegin()), end = CountBegunBy(range.GetEnd());
    for (std::size_t i = begin; i < end; ++i) {
        const SmArchiveTable* const archive = mArchives[from == SmSearchFrom::Earliest ? i : begin + end - 1 - i];
        const SmArchiveColumnRange* const records = archive->FindColumn(column);
        if (records != nullptr && CmTimeSlice(records->first.GetBegin(), records->last.GetBegin()).Overlaps(range) &&
            !IsNamed(*archive, except))
            return archive;
    }
    return nullptr;
}

CmTimeSlice CmArchiveTimeline::JoinRecord(std::string_view column, CmTimeStamp time, std::uint64_t metaData,
                                          const CmTimeSlice& liveRecord, std::uint64_t liveMetaData) const {
    const CmArchiveColumnIndex& index = GetIndex(column);
    if (liveRecord.IsValid() && liveMetaData == metaData) {
        const CmTimeSlice whole = liveRecord.Unite(index.FindRecord(metaData, liveRecord.GetBegin()));
        if (whole.Contains(time)) return whole;
    }
    return index.FindRecord(metaData, time);
}

bool CmArchiveTimeline::AreCopies(const SmArchiveTable& a, const SmArchiveTable& b) {
    if (a.slice.GetBegin() != b.slice.GetBegin() || a.recordingTime != b.recordingTime) return false;
    const SmArchiveColumnRange* const first = a.FindColumn(CommitSequenceColumnName);
    const SmArchiveColumnRange* const second = b.FindColumn(CommitSequenceColumnName);
    if (first == nullptr || second == nullptr) return first == second && a.slice == b.slice;
    return first->first == second->first && first->firstMetaData == second->firstMetaData &&
           first->last == second->last && first->lastMetaData == second->lastMetaData;
}

CmArchiveTimeline::CmPlayingOrder::const_iterator CmArchiveTimeline::FindPlayed(std::size_t position) const {
    return position == mArchives.size()
               ? mPlayingOrder.cend()
               : mPlayingOrder.cbegin() + static_cast<std::ptrdiff_t>(mPlayingPlaces[position]);
}

void CmArchiveTimeline::UpdatePlayingOrder() const {
    std::vector<std::size_t> numbers;  // For each archive, its number or that of its copy.
    std::vector<std::size_t> latest;   // The last archive of each recording that a later one may continue.
    for (const SmArchiveTable* const archive : mArchives) {
        const CmTimeStamp begin = archive->slice.GetBegin();
        const auto isOther = [&](const SmPlayedArchive& each) { return each.archive->slice.GetBegin() != begin; };
        const auto sameBegin = std::find_if(mPlayingOrder.rbegin(), mPlayingOrder.rend(), isOther);
        const auto copy = std::find_if(mPlayingOrder.rbegin(), sameBegin,
                                       [&](const SmPlayedArchive& each) { return AreCopies(*each.archive, *archive); });
        numbers.push_back(copy != sameBegin ? copy->number : mPlayingOrder.size());
        if (copy != sameBegin) {
            if (copy->archive->size < archive->size) copy->archive = archive;  // The other one has been thinned.
            continue;
        }
        SmPlayedArchive played{archive, mPlayingOrder.size(), begin, archive->slice.GetEnd(), 0};
        std::erase_if(latest, [&](std::size_t each) { return mPlayingOrder[each].sequenceEnd < begin; });
        auto continued = latest.end();
        if (const SmArchiveColumnRange* const sequences = archive->FindColumn(CommitSequenceColumnName)) {
            played.sequenceEnd = sequences->last.GetEnd();
            played.sequenceMetaData = sequences->lastMetaData;
            continued = std::find_if(latest.begin(), latest.end(), [&](std::size_t each) {
                return IsContinued(mPlayingOrder[each], sequences->first, sequences->firstMetaData);
            });
        }
        if (continued != latest.end()) {
            played.recordingBegin = mPlayingOrder[*continued].recordingBegin;
            *continued = mPlayingOrder.size();
        } else {
            latest.push_back(mPlayingOrder.size());
        }
        mPlayingOrder.push_back(played);
    }
    std::stable_sort(mPlayingOrder.begin(), mPlayingOrder.end(),
                     [](const auto& a, const auto& b) { return a.recordingBegin < b.recordingBegin; });
    std::vector<std::size_t> places(mPlayingOrder.size());
    for (std::size_t place = 0; place < places.size(); ++place) places[mPlayingOrder[place].number] = place;
    for (const std::size_t number : numbers) mPlayingPlaces.push_back(places[number]);
}

// Returns the archive that is played after the live table.
CmArchiveTimeline::CmPlayingOrder::const_iterator CmArchiveTimeline::FindAfterLiveTable(const SmLivePlace& live) const {
    if (!live.table.first.IsValid()) return mPlayingOrder.end();
    const CmTimeStamp time = live.firstSequence.GetBegin();
    for (std::size_t i = CountBegunBy(time), first = FindFirstReaching(time); i-- > first;)
        if (const auto played = FindPlayed(i); IsContinued(*played, live.firstSequence, live.firstSequenceMetaData))
            return played + 1;
    // The live table is a recording of its own, and comes after those that began before it.
    return std::partition_point(mPlayingOrder.begin(), mPlayingOrder.end(), [&](const SmPlayedArchive& each) {
        return each.recordingBegin <= live.table.first.GetBegin();
    });
}

SmPlayedTable CmArchiveTimeline::FindNeighbourInPlayingOrder(std::string_view column, const SmArchiveTable* archive,
                                                             SmPlayDirection direction, const SmLivePlace& live) const {
    if (mPlayingOrder.empty()) UpdatePlayingOrder();
    const auto begin = mPlayingOrder.cbegin(), end = mPlayingOrder.cend(), afterLive = FindAfterLiveTable(live);
    const auto describe = [&](const SmPlayedArchive& each) {
        const SmArchiveColumnRange* const range = each.archive->FindColumn(column);
        return range != nullptr ? SmPlayedTable{each.archive->name, range->first, range->last} : SmPlayedTable();
    };
    const auto isLiveNext = [&](CmPlayingOrder::const_iterator position) {
        return position == afterLive && archive != nullptr && live.table.first.IsValid();
    };

    const bool forward = direction == SmPlayDirection::Forward;
    auto position = afterLive;
    if (archive != nullptr) {
        position = FindPlayed(FindPosition(*archive));
        if (forward && position != end) ++position;
    }
    // The position is always between two archives: the one before it and the one to which it points.
    while (!isLiveNext(position)) {
        if (position == (forward ? end : begin)) return {};
        const SmPlayedTable neighbour = describe(forward ? *position++ : *--position);
        if (neighbour.first.IsValid()) return neighbour;
    }
    return live.table;
}

CmArchiveTimeline::CmArchives CmArchiveTimeline::GetAroundOverlap(const CmTimeSlice& range) const {
    CmArchives result;
    std::size_t i = FindFirstReaching(range.GetBegin());
    if (i == mArchives.size() || !mArchives[i]->slice.Overlaps(range)) return result;
    if (i > 0 && range.GetBegin() < mArchives[i]->slice.GetBegin()) result.push_back(mArchives[i - 1]);
    for (; i < mArchives.size(); ++i) {
        result.push_back(mArchives[i]);
        const CmTimeSlice& slice = mArchives[i]->slice;
        if (!slice.Overlaps(range) || range.GetEnd() <= slice.GetEnd()) break;
    }
    return result;
}

std::vector<CmTimeSlice> CmArchiveTimeline::SelectSlicesAround(const std::vector<CmTimeSlice>& slices,
                                                               const CmTimeSlice& range) {
    if (slices.empty()) return {};
    if (slices.back().GetBegin() <= range.GetBegin()) return {slices.back()};
    std::vector<CmTimeSlice> result;
    bool started = false;
    for (const CmTimeSlice& slice : slices) {
        if (!started && slice.GetEnd() < range.GetBegin()) {
            result.assign(1, slice);
            continue;
        }
        const bool overlaps = slice.Overlaps(range);
        if (overlaps && !started && slice.GetBegin() <= range.GetBegin()) result.clear();
        started = true;
        result.push_back(slice);
        if (!overlaps) break;
    }
    return result;
}

}  // namespace NmDatabase
