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

// A split can cut a record into pieces, which lie in successive archives. A piece excludes its end, because the next
// piece begins there. But a piece can also have no length, and must be found all the same.
bool PieceHolds(const CmTimeSlice& piece, CmTimeStamp time) {
    return piece.IsValid() && (time == piece.GetBegin() || (piece.GetBegin() < time && time < piece.GetEnd()));
}

// Returns the time that a cut record with this meta data may cover in the archive. Only the column's first and last
// record can be pieces of it; if both have the meta data, it may cover the whole column.
CmTimeSlice GetPiece(const SmArchiveTable& archive, std::string_view name, std::uint64_t metaData) {
    const SmArchiveColumnRange* const column = archive.FindColumn(name);
    if (column == nullptr) return {};
    if (column->firstMetaData == metaData) return column->lastMetaData == metaData ? column->GetRange() : column->first;
    return column->lastMetaData == metaData ? column->last : CmTimeSlice();
}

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
    UpdateGreatestEnds(index);
}

void CmArchiveTimeline::Remove(const SmArchiveTable& archive) {
    const auto found = std::find(mArchives.begin(), mArchives.end(), &archive);
    if (found == mArchives.end()) return;
    const auto index = static_cast<std::size_t>(found - mArchives.begin());
    mArchives.erase(found);
    UpdateGreatestEnds(index);
}

void CmArchiveTimeline::UpdateGreatestEnds(std::size_t from) {
    mPlayingOrder.clear();
    mGreatestEnds.resize(mArchives.size());
    for (std::size_t i = from; i < mArchives.size(); ++i) {
        const CmTimeStamp end = mArchives[i]->slice.GetEnd();
        mGreatestEnds[i] = i == 0 ? end : std::max(mGreatestEnds[i - 1], end);
    }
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

template <class Predicate>
std::size_t CmArchiveTimeline::SearchForward(std::size_t from, std::string_view column,
                                             const Predicate& matches) const {
    for (std::size_t i = from; i < mArchives.size(); ++i)
        if (const SmArchiveColumnRange* const range = mArchives[i]->FindColumn(column); range && matches(*range))
            return i;
    return NotFound;
}

template <class Predicate>
std::size_t CmArchiveTimeline::SearchBackward(std::size_t before, std::string_view column,
                                              const Predicate& matches) const {
    for (std::size_t i = before; i-- > 0;)
        if (const SmArchiveColumnRange* const range = mArchives[i]->FindColumn(column); range && matches(*range))
            return i;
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
    const std::size_t start = FindFirstReaching(time);
    const SmArchiveTable* const before = skipContinuations ? At(SearchBackward(start, column, AnyColumn)) : nullptr;
    const SmArchiveColumnRange* previous = before != nullptr ? before->FindColumn(column) : nullptr;
    return At(SearchForward(start, column, [&](const SmArchiveColumnRange& range) {
        const bool continues = skipContinuations && previous != nullptr &&
                               range.lastMetaData == previous->lastMetaData &&
                               range.first.GetBegin() == previous->last.GetEnd();
        previous = &range;
        return time < range.last.GetBegin() && !continues;
    }));
}

const SmArchiveTable* CmArchiveTimeline::FindPrevious(std::string_view column, bool skipContinuations,
                                                      CmTimeStamp time) const {
    const std::size_t end = CountBegunBy(time);
    const SmArchiveTable* const after = skipContinuations ? At(SearchForward(end, column, AnyColumn)) : nullptr;
    const SmArchiveColumnRange* next = after != nullptr ? after->FindColumn(column) : nullptr;
    return At(SearchBackward(end, column, [&](const SmArchiveColumnRange& range) {
        const bool continues = skipContinuations && next != nullptr && range.firstMetaData == next->firstMetaData &&
                               range.last.GetEnd() == next->first.GetBegin();
        next = &range;
        return time >= range.first.GetEnd() && time > range.first.GetBegin() && !continues;
    }));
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
    CmTimeSlice record;
    // The record may continue in the archives before `begin` and in those from `end` on.
    std::size_t begin = mArchives.size();
    std::size_t end = mArchives.size();
    if (PieceHolds(liveRecord, time)) {
        if (metaData == liveMetaData) record = liveRecord;
    } else {
        for (begin = CountBegunBy(time); begin > 0 && mGreatestEnds[begin - 1] >= time && !record.IsValid();) {
            end = begin--;
            if (const CmTimeSlice piece = GetPiece(*mArchives[begin], column, metaData); PieceHolds(piece, time))
                record = piece;
        }
    }
    if (!record.IsValid()) return {};

    const auto isCopyOfNext = [&](std::size_t i) {
        return i + 1 < mArchives.size() && AreCopies(*mArchives[i], *mArchives[i + 1]);
    };
    for (; begin > 0; --begin) {
        if (isCopyOfNext(begin - 1)) continue;
        const CmTimeSlice piece = GetPiece(*mArchives[begin - 1], column, metaData);
        if (!piece.IsValid() || piece.GetEnd() != record.GetBegin()) break;
        record.SetBegin(piece.GetBegin());
    }
    for (; end < mArchives.size(); ++end) {
        if (end > 0 && isCopyOfNext(end - 1)) continue;
        const CmTimeSlice piece = GetPiece(*mArchives[end], column, metaData);
        if (!piece.IsValid() || piece.GetBegin() != record.GetEnd()) return record;
        record.SetEnd(piece.GetEnd());
    }
    if (liveRecord.IsValid() && liveRecord.GetBegin() == record.GetEnd() && liveMetaData == metaData)
        record.SetEnd(liveRecord.GetEnd());
    return record;
}

bool CmArchiveTimeline::AreCopies(const SmArchiveTable& a, const SmArchiveTable& b) {
    if (a.slice.GetBegin() != b.slice.GetBegin() || a.recordingTime != b.recordingTime) return false;
    const SmArchiveColumnRange* const first = a.FindColumn(CommitSequenceColumnName);
    const SmArchiveColumnRange* const second = b.FindColumn(CommitSequenceColumnName);
    if (first == nullptr || second == nullptr) return first == second && a.slice == b.slice;
    return first->first == second->first && first->firstMetaData == second->firstMetaData &&
           first->last == second->last && first->lastMetaData == second->lastMetaData;
}

// Returns the archive's place in playing order, or that of its copy.
CmArchiveTimeline::CmPlayingOrder::const_iterator CmArchiveTimeline::FindPlayed(const SmArchiveTable& archive) const {
    return std::find_if(mPlayingOrder.begin(), mPlayingOrder.end(), [&](const SmPlayedArchive& each) {
        return each.archive == &archive || AreCopies(*each.archive, archive);
    });
}

void CmArchiveTimeline::UpdatePlayingOrder() {
    std::vector<std::size_t> latest;  // The last archive of each recording that a later one may continue.
    for (const SmArchiveTable* const archive : mArchives) {
        const CmTimeStamp begin = archive->slice.GetBegin();
        const auto isOther = [&](const SmPlayedArchive& each) { return each.archive->slice.GetBegin() != begin; };
        const auto sameBegin = std::find_if(mPlayingOrder.rbegin(), mPlayingOrder.rend(), isOther);
        if (std::any_of(mPlayingOrder.rbegin(), sameBegin,
                        [&](const SmPlayedArchive& each) { return AreCopies(*each.archive, *archive); }))
            continue;
        SmPlayedArchive played{archive, begin, archive->slice.GetEnd(), 0};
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
}

// Returns the archive that is played after the live table.
CmArchiveTimeline::CmPlayingOrder::const_iterator CmArchiveTimeline::FindAfterLiveTable(const SmLivePlace& live) const {
    if (!live.table.first.IsValid()) return mPlayingOrder.end();
    const auto continued = std::find_if(mPlayingOrder.rbegin(), mPlayingOrder.rend(), [&](const auto& each) {
        return IsContinued(each, live.firstSequence, live.firstSequenceMetaData);
    });
    if (continued != mPlayingOrder.rend()) return continued.base();
    // The live table is a recording of its own, and comes after those that began before it.
    return std::partition_point(mPlayingOrder.begin(), mPlayingOrder.end(), [&](const SmPlayedArchive& each) {
        return each.recordingBegin <= live.table.first.GetBegin();
    });
}

SmPlayedTable CmArchiveTimeline::FindNeighbourInPlayingOrder(std::string_view column, const SmArchiveTable* archive,
                                                             SmPlayDirection direction, const SmLivePlace& live) {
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
        position = FindPlayed(*archive);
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
