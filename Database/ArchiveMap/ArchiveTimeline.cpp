/*
 * Searches scan only the stretch between two bisections, one over the starts and one over the
 * greatest ends. Browse orders the archives on first use after a change, tells the order about the
 * live table, and then picks or makes the column timeline for the result. Each change destroys
 * these timelines, so a reference from Browse must not outlive it.
 */
#include "Database/ArchiveMap/ArchiveTimeline.h"

#include <algorithm>
#include <iterator>
#include <tuple>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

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
    // The raw end only keeps the two vectors parallel; OnChange turns it into the greatest end.
    mGreatestEnds.insert(mGreatestEnds.begin() + static_cast<std::ptrdiff_t>(index), archive.slice.GetEnd());
    OnChange(index);
}

void CmArchiveTimeline::Remove(const SmArchiveTable& archive) {
    // The search goes by the start, so an archive's slice must not change while it is in the
    // timeline.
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
    ++mRevision;
    mPlayed.clear();
    mColumns.clear();
    // The first slot never ends the loop, because a new one holds just its own end. If the
    // greatest ends are 200, 400, 400 and an end of 500 is added at index 1, they read 200, 500,
    // 400, 400: slot 1 matches already, yet the two after it must become 500.
    for (std::size_t i = from; i < mArchives.size(); ++i) {
        const CmTimeStamp end = mArchives[i]->slice.GetEnd();
        const CmTimeStamp greatest = i == 0 ? end : std::max(mGreatestEnds[i - 1], end);
        if (i != from && mGreatestEnds[i] == greatest) break;  // So the rest has not changed either.
        mGreatestEnds[i] = greatest;
    }
}

std::size_t CmArchiveTimeline::CountBegunBy(CmTimeStamp time) const {
    const auto end = std::partition_point(mArchives.begin(), mArchives.end(), [time](const SmArchiveTable* each) {
        return each->slice.GetBegin() <= time;
    });
    return static_cast<std::size_t>(end - mArchives.begin());
}

// The greatest ends never fall, and where they first reach the time, that archive itself ends
// there or later. Ends of 200, 400, 310 give 200, 400, 400, so 350 finds index 1.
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

CmArchiveTimeline::CmArchives CmArchiveTimeline::GetOverlapping(const CmTimeSlice& slice) const {
    CmArchives result;
    for (std::size_t i = FindFirstReaching(slice.GetBegin()), end = CountBegunBy(slice.GetEnd()); i < end; ++i)
        if (mArchives[i]->slice.Overlaps(slice)) result.push_back(mArchives[i]);
    return result;
}

// --- Playing ---

const CmColumnTimeline& CmArchiveTimeline::Browse(const SmBrowsedColumn& column) {
    if (mPlayed.empty()) OrderForPlaying();
    mOrder.SetLive(column.liveRecordingPlace, column.liveSlice, column.searchedAt);
    std::list<CmColumnTimeline>& columns = mColumns[mOrder.GetLate()];
    auto found = std::find_if(columns.begin(), columns.end(), [&](const auto& each) { return each.IsOf(column); });
    if (found == columns.end()) found = columns.emplace(found, GetPlayed(), column);
    // Needed on every call, since a cached timeline still has the live data of an earlier one.
    found->SetLive(column, GetPlaceOfLive());
    return *found;
}

std::vector<SmPlacedArchive> CmArchiveTimeline::GetPlayed() const {
    std::vector<SmPlacedArchive> played;
    for (const SmArchiveTable* const archive : mPlayed) played.push_back({archive, GetPlace(*archive)});
    SortIfNeeded(played, [](const auto& a, const auto& b) { return a.place.number < b.place.number; });
    return played;
}

CmArchiveTimeline::CmArchives CmArchiveTimeline::GetRecorded() const {
    CmArchives recorded = mArchives;
    // Ends and sizes are swapped between the sides so that the greater ones come first;
    // OrderForPlaying keeps just the first of several copies.
    SortIfNeeded(recorded, [](const SmArchiveTable* a, const SmArchiveTable* b) {
        // A backup can end earlier, and other copies have been thinned.
        return std::tuple(a->recordingPlace, a->slice.GetBegin(), b->slice.GetEnd(), b->size) <
               std::tuple(b->recordingPlace, b->slice.GetBegin(), a->slice.GetEnd(), a->size);
    });
    return recorded;
}

void CmArchiveTimeline::OrderForPlaying() {
    mOrder = {};
    for (SmArchiveTable* const archive : GetRecorded()) {
        archive->place = mOrder.Add({archive->recordingPlace, archive->GetMediaSlice(), {}});
        // A copy gets the number of its original. For a, b and a copy of b the numbers are 0, 1, 1
        // while the size is 0, 1, 2, so the copy is left out.
        if (mPlayed.size() == archive->place.number) mPlayed.push_back(archive);  // It is no copy.
    }
}

}  // namespace NmDatabase
