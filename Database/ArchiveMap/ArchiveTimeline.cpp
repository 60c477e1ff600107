#include "Database/ArchiveMap/ArchiveTimeline.h"

#include <algorithm>
#include <iterator>
#include <list>
#include <map>
#include <numeric>
#include <utility>

#include "Database/ColumnBank/ColumnNames.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

constexpr std::size_t NotFound = static_cast<std::size_t>(-1);

bool AnyColumn(const SmArchiveColumnRange&) { return true; }

// So many archives are looked at before a search asks for an index. The column that is searched most has data in all of
// them.
constexpr std::size_t ArchivesWithoutIndex = 8;

// Cameras and recorders repeat up to a whole group of pictures.
constexpr CmTimeSpan LongestGroup = CmTimeSpan::FromMinutes(1);
// Between two records that follow each other without a gap.
constexpr CmTimeSpan LongestInterval = CmTimeSpan::FromSeconds(1);

// Returns true if a host has only opened a new write cursor at the time, maybe within a group of pictures.
bool IsContinued(const CmTimeSlice& recording, CmTimeStamp time) {
    return recording.GetBegin() <= time && recording.GetEnd() <= time + LongestGroup &&
           time <= recording.GetEnd() + LongestInterval;
}

// Costs little if the elements are in order already, as they nearly always are.
template <class Elements, class Less>
void SortIfNeeded(Elements& elements, const Less& less) {
    if (!std::is_sorted(elements.begin(), elements.end(), less))
        std::stable_sort(elements.begin(), elements.end(), less);
}

}  // namespace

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

// Call this before any use of mPlayingOrder.
void CmArchiveTimeline::RequirePlayingOrder(const SmLivePlace& live) const {
    const CmSequencePoint liveBegin(live.firstSequence.GetBegin(), live.firstSequenceMetaData);
    if (!mPlayingOrder.empty() && mLiveBegin == liveBegin && mLiveEnd == live.end) return;
    mLiveBegin = liveBegin;
    mLiveEnd = live.end;
    mPlayingOrder.clear();
    mPlayingPlaces.clear();
    std::vector<std::size_t> numbers;  // For each archive, its number or that of its copy.
    for (const SmArchiveTable* const archive : mArchives) {
        const CmTimeStamp begin = archive->slice.GetBegin();
        const auto isOther = [&](const SmPlayedArchive& each) { return each.archive->slice.GetBegin() != begin; };
        const auto sameBegin = std::find_if(mPlayingOrder.rbegin(), mPlayingOrder.rend(), isOther);
        const auto copy = std::find_if(mPlayingOrder.rbegin(), sameBegin,
                                       [&](const SmPlayedArchive& each) { return AreCopies(*each.archive, *archive); });
        if (copy == sameBegin) {
            numbers.push_back(mPlayingOrder.size());
            mPlayingOrder.push_back({archive, mPlayingOrder.size()});
        } else {
            numbers.push_back(copy->number);
            if (copy->archive->size < archive->size) copy->archive = archive;  // The other one has been thinned.
        }
    }
    SortIfNeeded(mPlayingOrder, [](const SmPlayedArchive& a, const SmPlayedArchive& b) {
        return a.archive->recordingTime < b.archive->recordingTime;
    });
    for (std::size_t i = 0; i < mPlayingOrder.size(); ++i) mPlayingOrder[i].recorded = i;

    std::size_t liveRecording = 0;
    const std::vector<SmRecording> recordings = FindRecordings(live, liveRecording);
    const std::vector<std::size_t> ranks = RankRecordings(recordings);
    SortIfNeeded(mPlayingOrder, [&](const SmPlayedArchive& a, const SmPlayedArchive& b) {
        return ranks[a.recording] < ranks[b.recording];
    });

    std::vector<std::size_t> places(mPlayingOrder.size());
    mAfterLive = 0;
    for (std::size_t place = 0; place < places.size(); ++place) {
        places[mPlayingOrder[place].number] = place;
        if (ranks[mPlayingOrder[place].recording] <= ranks[liveRecording]) mAfterLive = place + 1;
    }
    for (const std::size_t number : numbers) mPlayingPlaces.push_back(places[number]);
}

// Tells each archive in mPlayingOrder its recording. Both are in the order in which they were recorded.
std::vector<CmArchiveTimeline::SmRecording> CmArchiveTimeline::FindRecordings(const SmLivePlace& place,
                                                                              std::size_t& live) const {
    std::vector<SmRecording> recordings;
    std::map<CmSequencePoint, std::size_t> earlierEnds;  // Of recordings that other archives have followed.
    CmSequencePoint latestEnd;
    std::size_t latest = 0;
    // Returns the recording to which the table belongs.
    const auto add = [&](const CmTimeSlice& slice, CmTimeStamp recordingTime, std::uint64_t firstMetaData) {
        std::size_t number = recordings.size();
        const CmSequencePoint begin(slice.GetBegin(), firstMetaData);
        if (number > 0 && begin == latestEnd)
            number = latest;
        else if (const auto end = earlierEnds.find(begin); end != earlierEnds.end())
            number = end->second;
        if (number == recordings.size()) recordings.push_back({slice, recordingTime});
        recordings[number].slice.SetEnd(slice.GetEnd());
        return number;
    };
    for (SmPlayedArchive& played : mPlayingOrder) {
        const SmArchiveTable& archive = *played.archive;
        const SmArchiveColumnRange* const sequences = archive.FindColumn(CommitSequenceColumnName);
        const CmTimeSlice slice = sequences != nullptr ? sequences->GetRange() : archive.slice;
        played.recording = add(slice, archive.recordingTime, sequences != nullptr ? sequences->firstMetaData : 0);
        if (played.recording != latest) earlierEnds.insert_or_assign(latestEnd, latest);
        latest = played.recording;
        latestEnd = {slice.GetEnd(), sequences != nullptr ? sequences->lastMetaData : 0};
    }
    const CmTimeStamp begin = place.firstSequence.IsValid() ? place.firstSequence.GetBegin() : place.end;
    live = add({begin, place.end}, place.end, place.firstSequenceMetaData);
    return recordings;
}

// Returns the place of each recording in playing order. They are played as they were recorded, except that what was
// added later goes to the gap that it fills. A film of that time would otherwise end at the first picture after the
// gap.
std::vector<std::size_t> CmArchiveTimeline::RankRecordings(const std::vector<SmRecording>& recordings) {
    std::vector<std::size_t> ranks(recordings.size());
    std::iota(ranks.begin(), ranks.end(), std::size_t{0});
    const auto beginsEarlier = [](const SmRecording& a, const SmRecording& b) {
        return a.slice.GetBegin() < b.slice.GetBegin();
    };
    if (std::is_sorted(recordings.begin(), recordings.end(), beginsEarlier)) return ranks;

    struct SmGroup {  // Recordings of which each goes on where the one before it ended.
        std::size_t first, end;
        CmTimeSlice slice;
    };
    std::list<SmGroup> order;
    std::multimap<CmTimeStamp, std::list<SmGroup>::iterator> begins;
    for (std::size_t first = 0, i = 0; first < recordings.size(); first = i) {
        CmTimeSlice slice;
        do {
            slice = slice.Unite(recordings[i].slice);
        } while (++i < recordings.size() && IsContinued(recordings[i - 1].slice, recordings[i].slice.GetBegin()));

        const CmTimeSpan overlap = std::min(LongestGroup, (slice.GetEnd() - slice.GetBegin()) / 4);
        const auto later = begins.lower_bound(slice.GetEnd() - overlap);
        auto place = order.end();
        if (later != begins.end()) {
            const auto next = later->second;
            const bool isGap = next == order.begin() || std::prev(next)->slice.GetEnd() <= slice.GetBegin() + overlap;
            if (isGap) place = next;
        }
        // If the camera's clock was ahead, what was recorded next does not come before it.
        begins.emplace(std::min(slice.GetBegin(), recordings[first].recordingTime),
                       order.insert(place, {first, i, slice}));
    }
    std::size_t rank = 0;
    for (const SmGroup& group : order)
        for (std::size_t i = group.first; i < group.end; ++i) ranks[i] = rank++;
    return ranks;
}

SmPlayedTable CmArchiveTimeline::FindEndOfPlayingOrder(std::string_view column, SmPlayDirection direction,
                                                       const SmLivePlace& live) const {
    RequirePlayingOrder(live);
    if (direction == SmPlayDirection::Forward) return FindPlayed(column, 0, direction, live.table);
    // What is being recorded is the latest, even if another recorder's archives come after it.
    const bool isRecording = live.end == SmLivePlace::NotYet;
    return FindPlayed(column, isRecording ? mAfterLive : mPlayingOrder.size(), direction, live.table);
}

SmPlayedTable CmArchiveTimeline::FindNeighbourInPlayingOrder(std::string_view column, const SmArchiveTable* archive,
                                                             SmPlayDirection direction, const SmLivePlace& live) const {
    RequirePlayingOrder(live);
    const bool follows = direction == SmPlayDirection::Following;
    if (archive == nullptr) return follows ? SmPlayedTable() : FindPlayed(column, mAfterLive, direction, {});
    const std::size_t place = mPlayingPlaces[FindPosition(*archive)];
    if (follows) return FindRecordedAfter(column, mPlayingOrder[place], live.table);
    return FindPlayed(column, direction == SmPlayDirection::Forward ? place + 1 : place, direction, live.table);
}

// The position is always between two archives: the one before it and the one to which it points. The live table is
// passed over if it is invalid.
SmPlayedTable CmArchiveTimeline::FindPlayed(std::string_view column, std::size_t position, SmPlayDirection direction,
                                            const SmPlayedTable& live) const {
    const bool forward = direction == SmPlayDirection::Forward;
    for (;;) {
        if (live.first.IsValid() && position == mAfterLive) return live;
        if (position == (forward ? mPlayingOrder.size() : 0)) return {};
        const SmArchiveTable& archive = *mPlayingOrder[forward ? position++ : --position].archive;
        if (const SmArchiveColumnRange* const range = archive.FindColumn(column))
            return {archive.name, range->first, range->last};
    }
}

SmPlayedTable CmArchiveTimeline::FindRecordedAfter(std::string_view column, const SmPlayedArchive& played,
                                                   const SmPlayedTable& live) const {
    const SmPlayedArchive* next = nullptr;
    for (const SmPlayedArchive& each : mPlayingOrder)
        if (each.recorded > played.recorded && (next == nullptr || each.recorded < next->recorded) &&
            each.archive->FindColumn(column) != nullptr)
            next = &each;
    if (next == nullptr) return live.first.IsValid() ? live : SmPlayedTable();
    const SmArchiveColumnRange& range = *next->archive->FindColumn(column);
    return {next->archive->name, range.first, range.last};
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
